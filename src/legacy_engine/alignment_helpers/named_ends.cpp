/*
 * Keeps lists of scored sequence stretches, either ordered by a score or ordered by position with
 * overlaps joined. Joining widens the range to cover both records and takes the higher of each
 * score. merge_two_list cleans the incoming list first, matches it against the old records and
 * sorts the result again.
 */
#include "legacy_engine/alignment_helpers/named_ends.h"

#include <algorithm>
#include <cstddef>
#include <tuple>
#include <utility>

namespace quorl {

namespace {

bool overlap(const SimEndsRecord& a, const SimEndsRecord& b) {
  // The inclusive ranges must share a position: 0 to 9 overlaps 9 to 15 but not 10 to 15.
  return a.strand == b.strand && a.name == b.name && b.to >= a.from && a.to >= b.from;
}

void absorb(const SimEndsRecord& other, SimEndsRecord* record) {
  record->from = std::min(record->from, other.from);
  record->to = std::max(record->to, other.to);
  record->first_score = std::max(record->first_score, other.first_score);
  record->second_score = std::max(record->second_score, other.second_score);
}

}  // namespace

void LoadNewEnds(SimEndsRecord record, bool by_second, SimEndsList* list) {
  const auto key = by_second ? &SimEndsRecord::second_score : &SimEndsRecord::first_score;
  // This keeps a list in descending order if it was so before; a record goes behind those with an
  // equal score.
  const auto place =
      std::ranges::find_if(*list, [&](const auto& other) { return other.*key < record.*key; });
  list->insert(place, std::move(record));
}

void SortEndsList(SimEndsList* list) {
  std::ranges::stable_sort(
      *list, {}, [](const SimEndsRecord& record) { return std::tuple(record.from, record.to); });
}

void CleanNewList(SimEndsList* list) {
  SortEndsList(list);
  SimEndsList joined;
  for (SimEndsRecord& record : *list) {
    if (!joined.empty() && overlap(joined.back(), record)) {
      absorb(record, &joined.back());
    } else {
      joined.push_back(std::move(record));
    }
  }
  *list = std::move(joined);
}

void merge_two_list(SimEndsList added, SimEndsList* list) {
  CleanNewList(&added);
  const size_t old_size = list->size();
  for (SimEndsRecord& record : added) {
    // Only the records present at the start are searched. Their end is computed anew for each
    // record, since push_back can move the storage.
    const auto old_end = list->begin() + static_cast<std::ptrdiff_t>(old_size);
    const auto match = std::find_if(list->begin(), old_end, [&record](const SimEndsRecord& old) {
      return overlap(old, record);
    });
    if (match == old_end) {
      list->push_back(std::move(record));
    } else {
      absorb(record, &*match);
      ++match->merged;
    }
  }
  SortEndsList(list);
}

}  // namespace quorl
