// Everything that the qualifiers of a feature say, slot by slot: from the feature itself, its gene,
// its product and its cross-references.
#pragma once

#include "flatfile/features/collect.h"
#include "flatfile/features/qual_values.h"
#include "flatfile/job.h"

namespace quorl {

// A feature as it is shown.
struct ShownFeature {
  ShownFeature(FFJob& job, const FFSection& section, const FFFeatBlock& block,
               const SeqFeat& feature, const FeatureIndexContext& context)
      : job(job), section(section), block(block), feature(feature), context(context) {}

  FFJob& job;
  const FFSection& section;
  const FFFeatBlock& block;
  const SeqFeat& feature;
  FeatureIndexContext context;
  const SeqFeat* coding_region = nullptr;  // of a protein's feature on nucleotides
  Owned<SeqLoc, SeqLocFree> placed;        // null when it is the feature's own location
  const SeqLoc* location = nullptr;        // that is printed

  bool reference_collection = false;  // is the record of it?
  bool international = false;         // does it have an accession of the databases?
  bool embl_or_ddbj = false;
  bool product_set = false;      // a genome with its products
  bool on_protein_page = false;  // of the database style
  bool on_nucleotides = false;
};

void gather_values(const ShownFeature& shown, QualValueArray& values);

}  // namespace quorl
