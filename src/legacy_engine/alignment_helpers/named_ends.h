// Stretches of named sequences where alignments end, in lists that merge what overlaps.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace quorl {

struct SimEndsRecord {
  int32_t from, to;  // 0-based, both inclusive
  uint8_t strand;
  std::string name;  // of the sequence
  double first_score, second_score;
  int32_t merged = 1;  // how many lists had it
};
using SimEndsList = std::vector<SimEndsRecord>;

// Inserts before the first record with a smaller first score, or second.
void LoadNewEnds(SimEndsRecord record, bool by_second, SimEndsList* list);

void SortEndsList(SimEndsList* list);  // by position
// Sorts, and joins neighbours that touch; the better scores stay.
void CleanNewList(SimEndsList* list);
// Adds a list to another, joining each record with the first that it touches.
void merge_two_list(SimEndsList added, SimEndsList* list);

}  // namespace quorl
