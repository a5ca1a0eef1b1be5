// A stretch of positions or columns, which is what most questions to an alignment are answered
// with.
#pragma once

#include <algorithm>
#include <cstdint>

namespace quorl {

inline constexpr int32_t kNone = -1;  // no row, segment, column or position

struct Span {
  int32_t from = 0, to = -1;  // inclusive
  bool empty() const { return to < from; }
  int32_t length() const { return to - from + 1; }
  bool holds(int32_t place) const { return from <= place && place <= to; }
  Span common(const Span& other) const {
    return {std::max(from, other.from), std::min(to, other.to)};
  }
  // Covers the other one, too, and what lies between them.
  void extend(const Span& other) {
    if (other.empty()) return;
    *this = empty() ? other : Span{std::min(from, other.from), std::max(to, other.to)};
  }
  bool operator==(const Span&) const = default;
};

}  // namespace quorl
