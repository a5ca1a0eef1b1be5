// Finding the features that reach a place without a look at all others.
//
// Features are sorted by their left end, so those that begin at a place are quickly found. Those
// that begin before it and reach it are found from one to the next: each is linked to the last one
// before it that overlaps it and everything between them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "seqaccess/features/index_block.h"

namespace quorl {

// For a selection in position order.
void link_overlaps(FeatureSelection* selection);

// The item itself when it reaches the place, else the next linked one that does; -1 for none.
inline int32_t find_reaching(const FeatureSelection& selection, int32_t item, int32_t place) {
  while (item != -1 && selection.items[item]->right < place) item = selection.wider_links[item];
  return item;
}

// Visits, from item `start` on and in their order, all that touch left..right, until visit(item)
// gives false.
template <class Visit>
void visit_touching(const FeatureSelection& selection, int32_t start, int32_t left, int32_t right,
                    Visit visit) {
  const auto& items = selection.items;
  const auto first_inside =
      std::partition_point(items.begin() + start, items.end(),
                           [=](const IndexedFeature* item) { return item->left < left; });
  const auto inside = int32_t(first_inside - items.begin());
  std::vector<int32_t> before;
  int32_t item = inside > start ? find_reaching(selection, inside - 1, left) : -1;
  for (; item >= start; item = find_reaching(selection, selection.links[item], left)) {
    before.push_back(item);
  }
  for (size_t i = before.size(); i-- > 0;) {
    if (!visit(before[i])) return;
  }
  for (int32_t i = inside; i < std::ssize(items) && items[i]->left <= right; ++i) {
    if (!visit(i)) return;
  }
}

}  // namespace quorl
