/*
 * Hides the masked letters of an aligned query. The constructor gathers the mask intervals by
 * frame, then sorts and joins them, and the binary search in MaskWithLowComplexity() relies on
 * that order. That function turns sequence positions into places among the letters and skips gaps
 * while it overwrites.
 */
#include "search_api/report/display/query_masks.h"

#include <algorithm>

#include "objects/location.h"
#include "runtime/record.h"
#include "search_api/mask_locations.h"

namespace quorl {

MaskedRanges::MaskedRanges(const ValNode* masks) {
  for (const ValNode& mask : each(masks)) {
    if (mask.choice >= by_frame_.size()) continue;
    for (const SeqLoc& part : each(record_of<SeqLoc>(record_of<SeqLoc>(&mask)))) {
      const auto* interval = record_of<SeqInt>(&part);
      by_frame_[mask.choice].push_back({interval->from, interval->to});
    }
  }
  for (std::vector<Range>& ranges : by_frame_) {
    // Sorted by start, a range can overlap only the last one kept: 3..8 and 5..12 become 3..12,
    // while 13..20 stays apart. The ends then rise as well, which the search by `to` needs.
    std::ranges::sort(ranges, {}, &Range::from);
    size_t kept = 0;
    for (const Range& range : ranges) {
      if (kept > 0 && range.from <= ranges[kept - 1].to) {
        ranges[kept - 1].to = std::max(ranges[kept - 1].to, range.to);
      } else {
        ranges[kept++] = range;
      }
    }
    ranges.resize(kept);
  }
}

void MaskWithLowComplexity(AlignedRow& query, const MaskedRanges& masks, bool is_protein) {
  const auto& ranges = masks.by_frame_[FrameToDefine(query.frame)];
  auto range = std::ranges::lower_bound(ranges, query.from, {}, &MaskedRanges::Range::to);
  if (range == ranges.end() || range->from > query.to) return;

  const int32_t width = query.translated() ? 3 : 1;
  const bool reversed = query.reversed();
  std::vector<bool> masked((query.to - query.from) / width + 1);  // by letter, gaps left out
  for (; range != ranges.end() && range->from <= query.to; ++range) {
    const int32_t from = std::max(range->from, query.from), to = std::min(range->to, query.to);
    // A reversed row starts at its highest position. For codons on 10..39, a mask of 10..12 gives
    // (39 - 12) / 3 = 9, the last of ten letters.
    const int32_t first = (reversed ? query.to - to : from - query.from) / width;
    const int32_t last = (reversed ? query.to - from : to - query.from) / width;
    std::fill_n(masked.begin() + first, last - first + 1, true);
  }
  size_t place = 0;
  for (char& letter : query.letters) {
    if (letter != '-' && place < masked.size() && masked[place++]) letter = is_protein ? 'X' : 'N';
  }
}

}  // namespace quorl
