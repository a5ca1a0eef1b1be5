// Sorted lists, cut where something else begins: most tests report what is the same in one item.
#pragma once

#include <algorithm>
#include <functional>
#include <span>
#include <vector>

#include "discrepancy/items.h"

namespace quorl {

// Each run has the neighbours that are the same as its first one.
template <class List, class Same>
auto runs_of(const List& sorted, Same same) {
  std::vector<std::span<const typename List::value_type>> runs;
  for (auto at = sorted.begin(), end = at; at != sorted.end(); at = end) {
    end = std::find_if(at + 1, sorted.end(), [&](const auto& other) { return !same(*at, other); });
    runs.emplace_back(at, end);
  }
  return runs;
}

// `object` gives that of an element, or is its member.
template <class Run, class Object>
ObjectList objects_in(const Run& run, Object object) {
  ObjectList objects;
  for (const auto& one : run) objects.push_back(std::invoke(object, one));
  return objects;
}

}  // namespace quorl
