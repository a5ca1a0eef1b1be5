// A feature on a page, and how it came there.
#pragma once

#include "flatfile/job.h"

namespace quorl {

// How the location that is printed follows from the feature's own.
enum class Placement : uint8_t {
  own,                   // it is that
  from_protein,          // of a protein's feature, on the nucleotides that code for it
  coding_on_protein,     // of a coding region, on its protein
  transcript_on_genome,  // of a transcript's coding region, on the genome
  gene_on_transcript,    // all of the transcript
  protein_on_itself,     // all of the protein
};

struct FFFeatBlock : FFBlock {
  explicit FFFeatBlock(const ItemRef& from) : FFBlock(BLOCK_FEATURE) { item = from; }
  Placement placement = Placement::own;
  uint8_t subtype = 0;              // FEATDEF_...
  ItemRef coding_region;            // that a protein's feature is shown with
  const GapFeature* gap = nullptr;  // of the section, when that is shown
};

// The text of a feature that is at hand.
std::string FormatFeatureBlockEx(FFJob& job, FFSection& section, const FFFeatBlock& block,
                                 const SeqFeat& feature, const FeatureIndexContext& context);

// The key from column 5, the location and the qualifiers from column 21.
inline constexpr ParagraphLayout kFeatureLayout = {.column = 5,
                                                   .continuation = 21,
                                                   .unbroken = 21,
                                                   .code = "FT",
                                                   .embl_continuation = 21,
                                                   .separator = false};

SeqId* SeqLocIdForProduct(const SeqLoc* product);  // the first that is there
Bioseq* loaded_product(const SeqFeat& feature);    // null when it isn't in memory

}  // namespace quorl
