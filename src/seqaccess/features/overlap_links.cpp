#include "seqaccess/features/overlap_links.h"

namespace quorl {

void link_overlaps(FeatureSelection* selection) {
  const IndexedFeatures& items = selection->items;
  const auto count = int32_t(items.size());
  // The first feature behind item i that it doesn't overlap. One base in common is enough: else the
  // search at that base would miss the item.
  const auto reach = [&](int32_t i) {
    const auto first_beyond = std::partition_point(
        items.begin() + i + 1, items.end(),
        [right = items[i]->right](const IndexedFeature* other) { return other->left <= right; });
    return int32_t(first_beyond - items.begin());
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
