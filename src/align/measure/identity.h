// How alike two aligned sequences are: equal pairs, gaps, and how much of them could be aligned.
// Counts are those of dense segments, or of the members of a set; other kinds have none, after a
// warning.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "align/span.h"
#include "objects/alignment.h"

namespace quorl {

struct IdentityCounts {
  int32_t align_len = 0;  // columns
  int32_t matches = 0, mismatches = 0;
  int32_t partials = 0;  // mismatches whose codes share a base; all of a protein
  int32_t gap_len = 0;   // columns with a gap
  // 100 for nothing to compare.
  double percent_ungapped() const { return percent(int64_t{matches} + mismatches); }
  double percent_gapped() const { return percent(int64_t{matches} + mismatches + gap_len); }
  IdentityCounts& operator+=(const IdentityCounts& other);

 private:
  double percent(int64_t all) const { return all == 0 ? 100 : 100.0 * matches / double(all); }
};

// The sequences of the first two rows; without them there are no matches or mismatches.
IdentityCounts DenseSegStats(const DenseSeg& dense, Bioseq* first, Bioseq* second);
IdentityCounts SeqAlignSimpleStats(const SeqAlign* align, Bioseq* first, Bioseq* second);
// The same of one alignment or of a list; those that lack one of the sequences count nothing, after
// a warning.
IdentityCounts SeqAlignCountMismatches(const SeqAlign* align, Bioseq* first, Bioseq* second);
IdentityCounts SeqAlignListCountMismatches(const SeqAlign* aligns, Bioseq* first, Bioseq* second);
// Of the alignment that reaches farthest on the second sequence; nothing after a warning.
std::optional<IdentityCounts> BestSeqAlignStats(const SeqAlign* aligns, Bioseq* first,
                                                Bioseq* second);

std::vector<int32_t> SeqAlignGapList(const SeqAlign* align);  // the length of each gap
std::vector<int32_t> SeqAlignListGapList(const SeqAlign* aligns);
int32_t SeqAlignGapCount(const SeqAlign* align);  // gaps of all rows, in columns

struct LongestSegment {
  int32_t length;
  int32_t start1, start2;
  uint8_t strand1, strand2;
};
std::optional<LongestSegment> SeqAlignLongestSegment(const SeqAlign* align);
std::optional<LongestSegment> SeqAlignListLongestSegment(const SeqAlign* aligns);

// How many positions two stretches share when one is laid over the other as the longest segment
// tells.
int32_t overlap_length(const SeqAlign* align, const Span& first, const Span& second);
int32_t SeqAlignOverlapLen(const SeqAlign* align, const Bioseq* first, const Bioseq* second);
int32_t SeqAlignOverlapLenByLoc(const SeqAlign* align, const SeqLoc* first, const SeqLoc* second);

// Matches as a share of that overlap, at most 100 percent.
struct Alignability {
  double percent = 0;
  int32_t overlap_len = 0;
  IdentityCounts counts = {};
  int32_t unaligned() const { return overlap_len - counts.matches; }
};
Alignability SeqAlignAlignability(const SeqAlign* align, Bioseq* first, Bioseq* second);
Alignability AlignabilityByLoc(const SeqAlign* align, const SeqLoc* first, const SeqLoc* second);

}  // namespace quorl
