// What the report on one record and that on many files gather in the same way.
#pragma once

#include "discrepancy/gathered_values.h"

namespace quorl {

inline constexpr const char *kMissingLocusTags = "%d genes have no locus tags.",
                            *kDuplicateLocusTags = "%d genes have duplicate locus tags.",
                            *kOneDuplicateLocusTag = "%d genes have locus tag %s.",
                            *kLocusTagPrefix = "%d features have locus tag prefix %s.",
                            *kBadProteinIds = "%d proteins have invalid IDs.",
                            *kProteinIdPrefix = "%d sequences have protein ID prefix %s.";

// Of genes that work: with a locus tag, or without.
void CheckGeneLocusTag(SeqFeat* feature, GatheredValues* tags, GatheredValues* missing);
// Of proteins: with the database that names them, or without.
void FindProteinIDCallback(Bioseq* sequence, GatheredValues* databases, GatheredValues* missing);
// Genes beside another one with the same tag. The tags are sorted, and their objects still records.
void FindAdjacentDuplicateLocusTagGenes(ItemList* items, const GatheredValues& tags);

// The products of a set of a genome and its products: their identifiers, or none.
struct ProductSetValues {
  GatheredValues protein_ids, missing_proteins, transcript_ids, missing_transcripts;
};
void CheckGenProdSetsInSeqEntry(SeqEntry* entry, ProductSetValues* values);

}  // namespace quorl
