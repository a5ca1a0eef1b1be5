#include "legacy_engine/greedy/lesser_ways.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <ranges>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

#include "legacy_engine/core/hsp.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "legacy_engine/greedy/extension.h"

namespace quorl {

namespace {

enum class Inclusion { kNone, kOfFirst, kOfSecond, kFarApart };

int32_t diagonal(const QUORL_HSP& hsp) { return hsp.query.offset - hsp.subject.offset; }

int diag_compare_hsps(const QUORL_HSP* a, const QUORL_HSP* b) {
  if (a->context != b->context) return a->context - b->context;
  const int32_t first = diagonal(*a), second = diagonal(*b);
  return (first > second) - (first < second);
}

using Path = std::vector<LongPaths::Run>;

Path path_of(const QUORL_HSP& hsp) {
  return paired_runs(hsp.query.offset, hsp.subject.offset, hsp.gap_info->script);
}

// Whether most pairs of a path belong to the other one, too. That of a repeat has few or none.
bool leads_along(const Path& path, const Path& other) {
  int64_t pairs = 0, common = 0;
  for (const LongPaths::Run& run : path) pairs += run.count;
  for (auto a = path.begin(), b = other.begin(); a != path.end() && b != other.end();) {
    const int32_t a_end = a->query + a->count, b_end = b->query + b->count;
    if (a->query - a->subject == b->query - b->subject) {
      common += std::max(std::min(a_end, b_end) - std::max(a->query, b->query), 0);
    }
    ++(a_end < b_end ? a : b);
  }
  return 2 * common > pairs;
}

constexpr int32_t kFarApart = 60;  // diagonals

// Which of two HSPs adds nothing to the other.
Inclusion QUORL_HSPInclusionTest(const QUORL_HSP& a, const QUORL_HSP& b) {
  if (a.context != b.context || std::abs(diagonal(a) - diagonal(b)) >= kFarApart) {
    return Inclusion::kFarApart;
  }
  const bool a_in_b = lies_within(a, b), b_in_a = lies_within(b, a);
  if (a_in_b && a.score <= b.score) return Inclusion::kOfFirst;
  if (b_in_a && b.score <= a.score) return Inclusion::kOfSecond;
  return Inclusion::kNone;
}

// Sorts the HSPs by query and diagonal, and drops those that lie in better ones near by.
void QuorlSortUniqHspArray(QUORL_HitList* hits) {
  constexpr int32_t kMostNeighbours = 20;
  std::vector<QUORL_HSP*>& hsps = hits->hsp_array;
  sort_each_query(&hsps, diag_compare_hsps);
  for (size_t i = 1; i < hsps.size(); ++i) {
    int32_t seen = 0;
    for (size_t j = i; j-- > 0 && hsps[i] && seen < kMostNeighbours;) {
      if (!hsps[j]) continue;
      ++seen;
      const Inclusion inclusion = QUORL_HSPInclusionTest(*hsps[i], *hsps[j]);
      if (inclusion == Inclusion::kFarApart) break;
      if (inclusion == Inclusion::kOfFirst) hits->drop(hsps[i]);
      if (inclusion == Inclusion::kOfSecond) hits->drop(hsps[j]);
    }
  }
  HspArrayPurge(&hits->hsp_array);
}

// Of two HSPs with a common corner, whether the first is the second with other gaps. One that goes
// on much further can be the only one there.
bool is_variant(const QUORL_HSP& hsp, const QUORL_HSP& other) {
  constexpr int32_t kMuchFurther = 60;
  return hsp.query.length < other.query.length + kMuchFurther &&
         hsp.subject.length < other.subject.length + kMuchFurther &&
         (leads_along(path_of(hsp), path_of(other)) || leads_along(path_of(other), path_of(hsp)));
}

using Corner = std::array<int32_t, 3>;  // context and place in both sequences

Corner start_of(const QUORL_HSP& hsp) {
  return {hsp.context, hsp.query.offset, hsp.subject.offset};
}
Corner end_of(const QUORL_HSP& hsp) { return {hsp.context, hsp.query.end, hsp.subject.end}; }

// The same alignment can be found from several matches, with other gaps. The best stays.
void drop_variants(QUORL_HitList* hits, Corner (*corner)(const QUORL_HSP&)) {
  std::vector<const QUORL_HSP*> ranked(hits->hsp_array.begin(), hits->hsp_array.end());
  std::erase_if(ranked, [](const QUORL_HSP* hsp) { return !hsp->gap_info; });
  std::ranges::stable_sort(ranked, {}, [&](const QUORL_HSP* hsp) {
    return std::tuple(corner(*hsp), -hsp->score, -hsp->query.length);
  });
  std::set<const QUORL_HSP*> variants;
  for (size_t i = 1; i < ranked.size(); ++i) {
    for (size_t j = i; j-- > 0 && corner(*ranked[j]) == corner(*ranked[i]);) {
      if (!variants.contains(ranked[j]) && is_variant(*ranked[i], *ranked[j])) {
        variants.insert(ranked[i]);
        break;
      }
    }
  }
  drop_all(variants, hits);
}

// Gaps can lead an alignment far from its first diagonal. Drops the HSPs that only repeat a part of
// such a one. They are sorted by diagonal.
void drop_parts(QUORL_HitList* hits) {
  const std::vector<QUORL_HSP*>& sorted = hits->hsp_array;
  const auto place = [](const QUORL_HSP* hsp) { return std::pair(hsp->context, diagonal(*hsp)); };
  std::set<const QUORL_HSP*> parts;
  for (const QUORL_HSP* whole : sorted) {
    if (!whole->gap_info) continue;
    const Path path = path_of(*whole);
    const auto [lowest, highest] = std::ranges::minmax(
        path | std::views::transform([](const auto& run) { return run.query - run.subject; }));
    if (highest - lowest < kFarApart) continue;
    const auto begin =
        std::ranges::lower_bound(sorted, std::pair(whole->context, lowest - kFarApart), {}, place);
    for (auto at = begin; at != sorted.end(); ++at) {
      const QUORL_HSP& part = **at;
      if (place(&part) > std::pair(whole->context, highest + kFarApart)) break;
      if (part.gap_info && part.score <= whole->score && lies_within(part, *whole) &&
          !lies_within(*whole, part) && leads_along(path_of(part), path)) {
        parts.insert(&part);
      }
    }
  }
  drop_all(parts, hits);
}

}  // namespace

void drop_lesser_ways(QUORL_HitList* hits) {
  QuorlSortUniqHspArray(hits);
  drop_variants(hits, start_of);
  drop_variants(hits, end_of);
  drop_parts(hits);
}

}  // namespace quorl
