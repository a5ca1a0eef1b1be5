/*
 * Set operations on lists in which null means "no restriction" and an empty list means "nothing
 * allowed", so the two must never be swapped.
 */
#include "seqdb/int_list.h"

#include <algorithm>
#include <iterator>

namespace quorl {

void Int4ListMakeUnique(Int4List* list) {
  if (!list) return;
  // `std::unique` drops equal neighbours only, hence the sorting first.
  std::sort(list->values.begin(), list->values.end());
  list->values.erase(std::unique(list->values.begin(), list->values.end()), list->values.end());
}

std::shared_ptr<Int4List> Int4ListConcat(std::shared_ptr<Int4List> a, std::shared_ptr<Int4List> b) {
  if (!a || !b) return nullptr;
  // Copies, so that neither input changes; order and duplicates stay.
  auto both = std::make_shared<Int4List>(*a);
  both->values.insert(both->values.end(), b->values.begin(), b->values.end());
  return both;
}

std::shared_ptr<Int4List> Int4ListIntersect(std::shared_ptr<Int4List> a,
                                            std::shared_ptr<Int4List> b) {
  // The other list comes back as the same shared object, neither copied nor sorted.
  if (!a || !b) return a ? a : b;
  Int4List left = *a, right = *b;
  Int4ListMakeUnique(&left);
  Int4ListMakeUnique(&right);
  auto common = std::make_shared<Int4List>();
  std::set_intersection(left.values.begin(), left.values.end(), right.values.begin(),
                        right.values.end(), std::back_inserter(common->values));
  return common;
}

int32_t Int4ListBSearch(const Int4List* list, int32_t value) {
  if (!list) return -1;
  const auto& values = list->values;
  const auto at = std::lower_bound(values.begin(), values.end(), value);
  // In {2, 5, 5, 9}, 5 gives 1, its first place; 6 stops at the 9 and gives -1.
  return at != values.end() && *at == value ? static_cast<int32_t>(at - values.begin()) : -1;
}

}  // namespace quorl
