// All features and descriptors that apply to one sequence, each by itself and beside the others.
#pragma once

#include <vector>

#include "objects/location.h"
#include "seqaccess/features/ranges.h"
#include "validator/sequence/context.h"

namespace quorl {

// `info` is null when no MolInfo applies.
void ValidateBioseqContextIndexed(BioseqValidState* record, const MolInfo* info);

// The checks below get all features of the sequence, in the order of their places.
using PlacedFeatures = std::vector<FeatureIndexContext>;
inline bool is_on_minus(const FeatureIndexContext& one) { return one.strand == STRAND_MINUS; }

// duplicates.cpp
struct DuplicateRules {
  bool distinct_products;  // every CDS, and every mRNA, has a product of its own
  bool is_drosophila, is_viral;
  uint8_t tech;  // TECH_...
};
// Features that are there twice, and peptides that overlap.
void check_neighbours(const BioseqValidState& record, const PlacedFeatures& features,
                      const DuplicateRules& rules);

// rna_order.cpp
void check_utrs(const BioseqValidState& record, const PlacedFeatures& features);
void check_rrna_order(const BioseqValidState& record, const PlacedFeatures& features);

// gaps.cpp
void check_gap_features(const BioseqValidState& record, const PlacedFeatures& features);
void CheckBioseqForFeatsInGap(const BioseqValidState& record, const PlacedFeatures& features);

// transcripts.cpp
struct FeatureCounts {
  int genes = 0, cds = 0, mrnas = 0;
};
void ValidateCDSmRNAmatch(const BioseqValidState& record, const PlacedFeatures& features,
                          const FeatureCounts& counts);
// What the local identifiers in the cross-references of a feature name.
std::vector<SeqFeat*> cross_referenced(const SeqFeat* feature);

}  // namespace quorl
