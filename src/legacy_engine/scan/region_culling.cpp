#include "legacy_engine/scan/region_culling.h"

#include <algorithm>

#include "legacy_engine/core/hsp.h"

namespace quorl {

RegionCulling::RegionCulling(int32_t hits_per_stretch)
    : hits_per_stretch_(static_cast<size_t>(hits_per_stretch)), regions_{{INT32_MAX, {}}} {}

bool RegionCulling::better(const Place& a, const Place& b) {
  if (a.e_value != b.e_value) return a.e_value < b.e_value;
  if (a.score != b.score) return a.score > b.score;
  return a.subject->subject_id > b.subject->subject_id;
}

// Divides a region: its first part ends with `last`.
void RegionCulling::split(size_t region, int32_t last) {
  for (const Place& place : regions_[region].best) ++place.subject->num_references;
  regions_.insert(regions_.begin() + static_cast<ptrdiff_t>(region), {last, regions_[region].best});
}

bool RegionCulling::offer(QUORLResultHitlist* subject, const std::vector<QueryStretch>& stretches) {
  bool displaced = false;
  for (size_t i = 0; i < stretches.size(); ++i) {
    const auto [from, to] = stretches[i];
    const QUORLResultHsp& hsp = subject->hsp_array[i];
    const Place place{hsp.e_value, hsp.score, subject};
    const auto first =
        std::partition_point(regions_.begin(), regions_.end(),
                             [from](const Region& region) { return region.last < from; });
    auto r = static_cast<size_t>(first - regions_.begin());
    do {
      const std::vector<Place>& now = regions_[r].best;
      if (now.size() == hits_per_stretch_ && !better(place, now.back())) continue;
      // Only the part that the HSP covers changes.
      const int32_t start = r == 0 ? 0 : regions_[r - 1].last + 1;
      if (start < from) split(r++, from - 1);
      if (regions_[r].last > to) split(r, to);

      std::vector<Place>& best = regions_[r].best;
      best.insert(std::upper_bound(best.begin(), best.end(), place, better), place);
      ++subject->num_references;
      if (best.size() > hits_per_stretch_) {
        if (--best.back().subject->num_references == 0) displaced = true;
        best.pop_back();
      }
    } while (regions_[r++].last < to);
  }
  return displaced;
}

}  // namespace quorl
