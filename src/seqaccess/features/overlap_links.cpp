#include "seqaccess/features/overlap_links.h"

namespace quorl {

void link_overlaps(FeatureSelection* selection) {
  const IndexedFeatures& items = selection->items;
  const auto count = int32_t(items.size());
  // The end of the run of features that lie at the same place, from each.
  std::vector<int32_t> same_place_end(items.size());
  for (int32_t i = count - 1; i >= 0; --i) {
    const bool goes_on = i + 1 < count && items[i]->left == items[i + 1]->left &&
                         items[i]->right == items[i + 1]->right;
    same_place_end[i] = goes_on ? same_place_end[i + 1] : i + 1;
  }
  // The first feature behind item i that it doesn't overlap. One base at its very end still counts.
  const auto reach = [&](int32_t i) {
    const IndexedFeature& item = *items[i];
    const auto first_beyond =
        std::partition_point(items.begin() + i + 1, items.end(),
                             [&](const IndexedFeature* other) { return other->left < item.right; });
    const auto end = int32_t(first_beyond - items.begin());
    const bool base_at_end = end < count && item.left < item.right &&
                             items[end]->left == item.right && items[end]->right == item.right;
    return base_at_end ? same_place_end[end] : end;
  };
  struct Open {
    int32_t item, reach;
  };
  std::vector<Open> open;  // the earlier items, but for those that have ended for good
  std::vector<int32_t>&links = selection->links, &wider_links = selection->wider_links;
  links.resize(items.size());
  wider_links.resize(items.size());
  for (int32_t i = 0; i < count; ++i) {
    while (!open.empty() && open.back().reach <= i) open.pop_back();
    links[i] = open.empty() ? -1 : open.back().item;
    open.push_back({i, reach(i)});
    int32_t wider = links[i];
    while (wider != -1 && items[wider]->right <= items[i]->right) wider = wider_links[wider];
    wider_links[i] = wider;
  }
}

}  // namespace quorl
