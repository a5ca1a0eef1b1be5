// Alignments in order, the best of them, and scores for those that lack some.
#pragma once

#include <cstdint>
#include <functional>

#include "objects/alignment.h"

namespace quorl {

// These relink the list and give its new head. The comparison gives a negative number, 0 or a
// positive one.
SeqAlign* SeqAlignSort(SeqAlign* aligns,
                       const std::function<int(const SeqAlign*, const SeqAlign*)>& compare);
SeqAlign* SeqAlignSortByLength(SeqAlign* aligns);  // the longest first
SeqAlign* SeqAlignSortByScore(SeqAlign* aligns);   // the best first, as the next one
SeqAlign* SeqAlignSortByEvalue(SeqAlign* aligns);
SeqAlign* SeqAlignSortByStart(SeqAlign* aligns, int16_t row);      // by where a row begins
SeqAlign* SeqAlignSortByRegion(SeqAlign* aligns, int16_t row);     // by its middle
SeqAlign* find_best_align(SeqAlign* aligns, int32_t* best_score);  // null for none above 0

// The scores of a nucleotide search: raw, e-value and bits. Raw scores are `scale` times too high.
Score* MakeQuorlnStyleScore(int32_t score, double search_space, int32_t scale);
// Adds what is missing of them, by the alignment's own raw score if it has one.
SeqAlign* SeqAlignScoreFix(SeqAlign* align, double score, double search_space, int32_t scale);

}  // namespace quorl
