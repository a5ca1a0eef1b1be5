/*
 * Extends HSPs again with longer gaps, in order of falling score, and sorts out those that end up
 * inside another alignment. An HSP is first tested against the alignments already lengthened, then
 * extended by the callback, then compared with the best scores known at its new start and end. One
 * that gains is overwritten in place, while the slots of those to drop are returned.
 */
#include "legacy_engine/extend/longer_gaps.h"

#include <algorithm>
#include <array>
#include <map>
#include <utility>

#include "legacy_engine/extend/hsps_by_place.h"
#include "legacy_engine/extend/subject_scoring.h"

namespace quorl {

namespace {

// The best score of the HSPs that begin, or end, at each place.
class Corners {
 public:
  explicit Corners(int32_t QUORL_Seg::*side) : side_(side) {}

  int32_t score_at(const QUORL_HSP& hsp) const {
    const auto found = scores_.find(corner_of(hsp));
    return found != scores_.end() ? found->second : 0;
  }
  void add(const QUORL_HSP& hsp) {
    int32_t& score = scores_[corner_of(hsp)];
    score = std::max(score, hsp.score);
  }

 private:
  using Corner = std::array<int32_t, 3>;  // context and place in both sequences
  Corner corner_of(const QUORL_HSP& hsp) const {
    return {hsp.context, hsp.query.*side_, hsp.subject.*side_};
  }

  int32_t QUORL_Seg::*const side_;
  std::map<Corner, int32_t> scores_;
};

// Whether the alignment pairs these letters.
bool leads_through(const GapXEditBlock& block, int32_t query, int32_t subject) {
  // Walks the runs with q and s at the next letter of either sequence. From 10 and 20, a run of
  // five pairs joins query 12 to subject 22, both being 2 further on. A query letter opposite a
  // gap is stepped over, and q > query then ends the walk.
  int32_t q = block.start1, s = block.start2;
  for (const auto& [kind, count] : block.script) {
    if (q > query) return false;
    if (kind == kPairs && query < q + count) return query - q == subject - s;
    if (kind != kSecondOnly) q += count;
    if (kind != kFirstOnly) s += count;
  }
  return false;
}

// Whether the other alignment leads through the pair before the start point: greedy extensions
// start behind a match.
bool is_part(const QUORL_HSP& hsp, const QUORL_HSP& other) {
  return other.context == hsp.context && lies_within(hsp, other) &&
         leads_through(*other.gap_info, hsp.query.gapped_start - 1, hsp.subject.gapped_start - 1);
}

}  // namespace

std::vector<QUORL_HSP**> follow_longer_gaps(std::vector<QUORL_HSP**> slots,
                                            const LongerHsp& longer_hsp) {
  std::ranges::stable_sort(slots, std::greater(), [](QUORL_HSP** slot) { return (*slot)->score; });
  std::vector<QUORL_HSP*> hsps;
  for (QUORL_HSP** slot : slots) hsps.push_back(*slot);
  HspsByPlace longer_ones(hsps);
  Corners starts(&QUORL_Seg::offset), ends(&QUORL_Seg::end);
  std::vector<QUORL_HSP**> parts;
  for (size_t i = 0; i < hsps.size(); ++i) {
    QUORL_HSP& hsp = *hsps[i];
    if (longer_ones.any_over(hsp.subject.offset,
                             [&](const QUORL_HSP& other) { return is_part(hsp, other); })) {
      parts.push_back(slots[i]);
      continue;
    }
    if (std::optional<QUORL_HSP> longer = longer_hsp(hsp)) {
      const int32_t at_start = starts.score_at(*longer), at_end = ends.score_at(*longer);
      // Reaching the best score known at both corners counts as the same alignment found again.
      if (longer->score == at_start && longer->score == at_end) {  // found already
        parts.push_back(slots[i]);
        continue;
      }
      // A better HSP at either corner, or no gain in score, leaves the short form in place.
      if (longer->score > std::max({hsp.score, at_start, at_end})) {
        hsp = std::move(*longer);
        longer_ones.add(i);
      }
    }
    starts.add(hsp);
    ends.add(hsp);
  }
  return parts;
}

}  // namespace quorl
