/*
 * Answers questions about a whole chain of alignments: which sequence occurs in the most rows,
 * what stretch of a sequence is covered, and how the alignments rank. The first two just read the
 * chain; the third relinks it in place. None of them makes or frees an alignment.
 */
#include "search_api/report/display/alignment_lists.h"

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "runtime/record.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

// A score of 0 counts as none. Then the first entry of the score list is used if it is a real
// number, else the result is 0.
double score_of(const SeqAlign* align) {
  int32_t score = 0, number = 0;
  double bit_score = 0, evalue = 0;
  if (GetScoreAndEvalue(align, &score, &bit_score, &evalue, &number) && score != 0) return score;
  const Score* first = align->score;
  return first && first->choice == SCORE_REAL ? first->value.real_value : 0;
}

}  // namespace

const SeqId* make_master(const SeqAlign* aligns) {
  std::vector<std::pair<const SeqId*, int32_t>> counts;
  for (const SeqAlign& align : each(aligns)) {
    for (const SeqId& id : each(SeqIdPtrFromSeqAlign(&align))) {
      const auto known = std::ranges::find_if(
          counts, [&id](const auto& entry) { return SeqIdMatch(entry.first, &id); });
      if (known == counts.end()) {
        counts.emplace_back(&id, 1);
      } else {
        ++known->second;
      }
    }
  }
  if (counts.empty()) return nullptr;
  // Of equal counts max_element gives the first, and entries stand in the order in which they were
  // met.
  return std::ranges::max_element(counts, {}, &std::pair<const SeqId*, int32_t>::second)->first;
}

AlignedRange get_boundary(const SeqId* master, const SeqAlign* aligns) {
  AlignedRange all;
  for (const SeqAlign& align : each(aligns)) {
    AlignedRange own;
    uint8_t strand = 0;
    if (!SeqAlignStartStopById(&align, master, &own, &strand)) continue;
    // Start and stop may come in falling order: 50 and 10 together with 30 and 80 give 10 to 80.
    const auto [from, to] = std::minmax(own.start, own.stop);
    all = all.found() ? AlignedRange{std::min(all.start, from), std::max(all.stop, to)}
                      : AlignedRange{from, to};
  }
  return all;
}

SeqAlign* sort_align_by_score(SeqAlign* aligns) {
  std::vector<std::pair<double, SeqAlign*>> ranked;
  for (SeqAlign& align : each(aligns)) ranked.emplace_back(score_of(&align), &align);
  using Ranked = std::pair<double, SeqAlign*>;
  if (std::ranges::none_of(ranked, [](const Ranked& one) { return one.first > 0; })) return aligns;
  // Stable, so that equal scores keep their order. Relinking waits until the whole chain is
  // collected, since it changes the links that the walk follows.
  std::ranges::stable_sort(ranked, std::greater(), &Ranked::first);
  SeqAlign** end = &aligns;
  for (const Ranked& one : ranked) {
    *end = one.second;
    end = &one.second->next;
  }
  *end = nullptr;
  return aligns;
}

}  // namespace quorl
