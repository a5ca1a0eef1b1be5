/*
 * Keeps pairs sorted by a comparison that the caller supplies, and finds them by binary search.
 * Lookups and inserts all go through B_Get, which also remembers its last hit; B_GetFirst narrows
 * that result to the first of several equal keys, where B_Insert puts new pairs.
 */
#include "align/viewer/key_bag.h"

#include <algorithm>
#include <limits>

namespace quorl {

namespace {

constexpr int32_t kNowhere = std::numeric_limits<int32_t>::min();

}  // namespace

B_Global* B_NewGlobal(int32_t (*compare)(const void* a, const void* b), int32_t grow_by) {
  constexpr int32_t kUsualGrowth = 64;
  if (!compare) return nullptr;
  return new B_Global{
      .compare = compare, .grow_by = grow_by > 0 ? grow_by : kUsualGrowth, .pairs = {}};
}

bool B_DeleteGlobal(B_Global* bag) {
  delete bag;
  return bag != nullptr;
}

int32_t B_Get(B_Global* bag, const void* key, bool* not_found) {
  *not_found = !bag || !key;
  if (*not_found) return kNowhere;
  const auto order_at = [&](int32_t place) {
    return bag->compare(key, bag->pairs[size_t(place)].key);
  };
  // An insert can shift pairs, so the remembered place may hold another one by now. It is
  // therefore compared again before it is used.
  if (bag->last_hit >= 0 && order_at(bag->last_hit) == 0) return bag->last_hit;
  const int32_t last = int32_t(bag->pairs.size()) - 1;
  // With keys 10, 20 and 30, a search for 25 looks at place 1, then at 2, and gives 2 as not
  // found. The limits are kept within the list, so middle stays a valid place. An empty bag skips
  // the loop and gives 0.
  int32_t low = 0, high = last, middle = 0;
  while (last >= 0) {
    middle = (low + high) / 2;
    const int32_t order = order_at(middle);
    if (order == 0) return bag->last_hit = middle;
    if (low >= high) break;
    if (order < 0) {
      high = std::max(middle - 1, 0);
    } else {
      low = std::min(middle + 1, last);
    }
  }
  *not_found = true;
  return middle;
}

int32_t B_GetFirst(B_Global* bag, const void* key, bool* not_found) {
  const int32_t place = B_Get(bag, key, not_found);
  if (place == kNowhere || bag->pairs.size() < 2) return place;
  const auto first = std::ranges::partition_point(
      bag->pairs, [&](const B_Global::Pair& pair) { return bag->compare(key, pair.key) > 0; });
  return int32_t(first - bag->pairs.begin());
}

void* B_GetBag(B_Global* bag, const void* key) {
  bool not_found;
  const int32_t place = B_Get(bag, key, &not_found);
  return not_found ? nullptr : bag->pairs[size_t(place)].data;
}

int32_t B_Insert(B_Global* bag, const void* key, void* data) {
  bool not_found;
  const int32_t place = B_GetFirst(bag, key, &not_found);
  if (place == kNowhere) return 0;
  auto& pairs = bag->pairs;
  if (pairs.size() == pairs.capacity()) pairs.reserve(pairs.size() + size_t(bag->grow_by));
  // The only pair is found whether the key belongs before or behind it.
  const bool behind = place < int32_t(pairs.size()) && bag->compare(key, pairs[place].key) > 0;
  pairs.insert(pairs.begin() + place + behind, {key, data});
  return place;
}

void remove_from_bag(B_Global* bag, const void* data) {
  std::erase_if(bag->pairs, [data](const B_Global::Pair& pair) { return pair.data == data; });
  // The list has become shorter, and the remembered place could lie beyond its end.
  bag->last_hit = -1;
}

}  // namespace quorl
