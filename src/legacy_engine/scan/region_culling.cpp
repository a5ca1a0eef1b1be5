/*
 * Keeps a bounded list of the best HSPs for each stretch of the query. The stretches lie side by
 * side from letter 0 to INT32_MAX and are split where an accepted HSP begins or ends. Both halves
 * then hold the same places, so a subject's count rises with each split and falls with each place
 * lost.
 */
#include "legacy_engine/scan/region_culling.h"

#include <algorithm>

#include "legacy_engine/core/hsp.h"

namespace quorl {

RegionCulling::RegionCulling(int32_t hits_per_stretch)
    : hits_per_stretch_(static_cast<size_t>(hits_per_stretch)), heaps_{{INT32_MAX, {}}} {}

bool RegionCulling::better(const Place& a, const Place& b) {
  if (a.e_value != b.e_value) return a.e_value < b.e_value;
  if (a.score != b.score) return a.score > b.score;
  return a.subject->subject_id > b.subject->subject_id;
}

// Divides a heap: the letters up to `cut_position` get one of their own.
void RegionCulling::QuorlInsertWholeHeap(size_t heap, int32_t cut_position) {
  for (const Place& place : heaps_[heap].items) ++place.subject->num_references;
  heaps_.insert(heaps_.begin() + static_cast<ptrdiff_t>(heap), {cut_position, heaps_[heap].items});
}

bool RegionCulling::QuorlInsertList2Heap(QUORLResultHitlist* subject,
                                         const std::vector<CoveredStretch>& stretches) {
  bool displaced = false;
  for (size_t i = 0; i < stretches.size(); ++i) {
    const auto [from, to] = stretches[i];
    const QUORLResultHsp& hsp = subject->hsp_array[i];
    const Place place{hsp.e_value, hsp.score, subject};
    const auto first = std::partition_point(
        heaps_.begin(), heaps_.end(),
        [from](const QuorlCullHeap& heap) { return heap.cut_position < from; });
    auto h = static_cast<size_t>(first - heaps_.begin());
    do {
      const std::vector<Place>& now = heaps_[h].items;
      if (now.size() == hits_per_stretch_ && !better(place, now.back())) continue;
      // Only the part that the HSP covers changes.
      const int32_t start = h == 0 ? 0 : heaps_[h - 1].cut_position + 1;
      // With a single heap, an HSP over letters 50 to 120 leaves three: up to 49, up to 120, and
      // the rest.
      if (start < from) QuorlInsertWholeHeap(h++, from - 1);
      if (heaps_[h].cut_position > to) QuorlInsertWholeHeap(h, to);

      // Taken anew, since a split may have moved the heaps in memory.
      std::vector<Place>& items = heaps_[h].items;
      items.insert(std::upper_bound(items.begin(), items.end(), place, better), place);
      ++subject->num_references;
      if (items.size() > hits_per_stretch_) {
        // The new place is counted first and never stands last here, so the subject in hand can't
        // reach zero.
        if (--items.back().subject->num_references == 0) displaced = true;
        items.pop_back();
      }
    } while (heaps_[h++].cut_position < to);
  }
  return displaced;
}

}  // namespace quorl
