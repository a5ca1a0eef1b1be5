/*
 * Reads the scores of alignments in a linked chain, and appends to, sorts and cuts such chains by
 * relinking their next pointers; no alignment is copied. Cutting sorts first, so what it frees is
 * the tail.
 */
#include "legacy_engine/alignment_helpers/align_lists.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <vector>

#include "objects/alignment.h"
#include "runtime/record.h"

namespace quorl {

bool get_align_score(const SeqAlign* alignment, double* score) {
  if (!alignment->score) return false;
  *score = alignment->score->value.real_value;
  return true;
}

SeqAlign* link_align(SeqAlign* alignment, SeqAlign* chain) {
  SeqAlign** end = &chain;
  while (*end) end = &(*end)->next;
  *end = alignment;
  return chain;
}

SeqAlign* sort_align_list(SeqAlign* chain) {
  std::vector<SeqAlign*> alignments;
  for (SeqAlign& alignment : each(chain)) alignments.push_back(&alignment);
  std::ranges::stable_sort(alignments, std::greater(), [](const SeqAlign* alignment) {
    // An alignment without scores gets the lowest double, so it sorts behind the scored ones.
    double score = std::numeric_limits<double>::lowest();
    get_align_score(alignment, &score);
    return score;
  });
  SeqAlign** end = &chain;
  for (SeqAlign* alignment : alignments) {
    *end = alignment;
    end = &alignment->next;
  }
  *end = nullptr;
  return chain;
}

SeqAlign* get_top_K_alignment(SeqAlign* chain, int32_t count, double threshold) {
  chain = sort_align_list(chain);
  SeqAlign** end = &chain;
  for (; *end && count > 0; --count, end = &(*end)->next) {
    double score = 0;
    // The chain is sorted, so the first alignment below the threshold ends the walk: with scores
    // 90, 50, 30 and threshold 40, two stay.
    if (threshold > 0 && (!get_align_score(*end, &score) || score < threshold)) break;
  }
  *end = SeqAlignSetFree(*end);
  return chain;
}

}  // namespace quorl
