/*
 * Takes a chain of alignments apart, gathers the hits of each subject, thins them out and links
 * the rest into a new chain. Each alignment is owned by a FilterAlign along with its extent and
 * scores, so a dropped hit is freed by resetting its owner. The position test works on extents
 * alone, with no look at the alignments themselves.
 */
#include "legacy_engine/results/overlapping_hits.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "runtime/record.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

struct FilterAlign {
  Owned<SeqAlign, SeqAlignFree> align;
  HitExtent extent;
  int32_t score = 0;
  double evalue = 0;
};

FilterAlign take_hit(SeqAlign* align) {
  FilterAlign hit{Owned<SeqAlign, SeqAlignFree>(align), QUORLHSPSegmentFromSeqAlign(*align)};
  double bits = 0;
  int32_t number = 0;
  GetScoreAndEvalue(align, &hit.score, &bits, &hit.evalue, &number);
  return hit;
}

// The higher score wins, and the lower e-value decides between equal scores.
bool is_better(const FilterAlign& a, const FilterAlign& b) {
  return a.score != b.score ? a.score > b.score : a.evalue < b.evalue;
}

// The hits of a subject, best first.
void QUORLFilterSapArray(std::vector<FilterAlign>* hits, int32_t tolerance) {
  for (size_t i = 1; i < hits->size(); ++i) {
    for (size_t j = 0; j < i; ++j) {
      FilterAlign& earlier = (*hits)[j];
      // Dropped hits stay in the array as null, so that the indices of the others hold.
      if (!earlier.align) continue;
      if (QUORLTestHSPPosition((*hits)[i].extent, earlier.extent, tolerance)) continue;
      earlier.align.reset();
      break;
    }
  }
}

}  // namespace

bool QUORLTestHSPPosition(const HitExtent& a, const HitExtent& b, int32_t tolerance) {
  if (a.query_strand != b.query_strand || a.subject_strand != b.subject_strand) return true;
  const auto holds = [](int32_t from, int32_t to, int32_t start) {
    return from <= start && start <= to;
  };
  // On a minus strand a hit starts at its upper end: one from 40 to 90 starts at 90, which a hit
  // from 10 to 50 doesn't hold.
  const int32_t query_start = b.query_strand < 0 ? b.query_to : b.query_from;
  const int32_t subject_start = b.subject_strand < 0 ? b.subject_to : b.subject_from;
  if (holds(a.query_from, a.query_to, query_start) &&
      holds(a.subject_from, a.subject_to, subject_start)) {
    return false;
  }
  // The tolerance counts only by its sign, it doesn't widen the ranges.
  return tolerance >= 0;
}

SeqAlign* QUORLFilterOverlapRegions(SeqAlign* chain, int32_t tolerance, bool sort_all) {
  std::vector<FilterAlign> hits;
  while (chain) {
    SeqAlign* align = std::exchange(chain, chain->next);
    // The link is cut because the hits are chained again in another order.
    align->next = nullptr;
    hits.push_back(take_hit(align));
  }
  if (sort_all) std::ranges::stable_sort(hits, is_better);

  ListBuilder<SeqAlignSetFree, SeqAlign> kept;
  for (auto begin = hits.begin(); begin != hits.end();) {
    // The partition moves the owners but not the alignments they point to, so this identifier
    // stays valid meanwhile.
    const SeqId* subject = TxGetSubjectIdFromSeqAlign(begin->align.get());
    const auto end = std::stable_partition(begin, hits.end(), [subject](const FilterAlign& hit) {
      return SeqIdComp(TxGetSubjectIdFromSeqAlign(hit.align.get()), subject) == SEQID_COMP_SAME;
    });
    std::vector<FilterAlign> group(std::make_move_iterator(begin), std::make_move_iterator(end));
    std::ranges::stable_sort(group, is_better);
    QUORLFilterSapArray(&group, tolerance);
    for (FilterAlign& hit : group) {
      // Releasing the owner hands the alignment to the new chain; without that it would be freed
      // with the group.
      if (hit.align) kept.append(hit.align.release());
    }
    begin = end;
  }
  return kept.release();
}

}  // namespace quorl
