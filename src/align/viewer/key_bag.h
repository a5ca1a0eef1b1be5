// Pairs of a key and its data in the order of the keys. Keys that compare as equal need not be the
// same: with ranges that compare as equal when they overlap, a single position finds its range.
#pragma once

#include <cstdint>
#include <vector>

#include "runtime/record.h"

namespace quorl {

struct B_Global {
  struct Pair {
    const void* key;
    void* data;
  };
  int32_t (*compare)(const void* a, const void* b);  // negative, 0 or positive
  int32_t grow_by;                                   // places that are added when all are taken
  std::vector<Pair> pairs;                           // keys and data are the caller's
  int32_t last_hit = -1;  // questions often repeat: this pair is tried first
};

// 64 places at a time when `grow_by` is 0. Null without a comparison.
B_Global* B_NewGlobal(int32_t (*compare)(const void* a, const void* b), int32_t grow_by);
bool B_DeleteGlobal(B_Global* bag);  // false for null
using KeyBag = Owned<B_Global, B_DeleteGlobal>;

// The place of a pair with that key, and for B_GetFirst that of the first one. Without any B_Get
// gives the last place where it looked and B_GetFirst the one where the key belongs; without a bag
// or key both give the smallest number.
int32_t B_Get(B_Global* bag, const void* key, bool* not_found);
int32_t B_GetFirst(B_Global* bag, const void* key, bool* not_found);
// Null for none.
void* B_GetBag(B_Global* bag, const void* key);

// In front of equal keys. Gives the place that B_GetFirst found, 0 without a bag or key.
int32_t B_Insert(B_Global* bag, const void* key, void* data);
void remove_from_bag(B_Global* bag, const void* data);

}  // namespace quorl
