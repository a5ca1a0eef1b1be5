// Lists of 32-bit numbers, mostly kx numbers that restrict a database.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

namespace quorl {

struct Int4List {
  std::vector<int32_t> values;
};

void Int4ListMakeUnique(Int4List* list);  // sorted, each value once

// What either of two restrictions allows. A missing list restricts nothing, so the result is
// missing when one of them is; an empty list allows nothing.
std::shared_ptr<Int4List> Int4ListConcat(std::shared_ptr<Int4List> a, std::shared_ptr<Int4List> b);

// What both allow, in ascending order.
std::shared_ptr<Int4List> Int4ListIntersect(std::shared_ptr<Int4List> a,
                                            std::shared_ptr<Int4List> b);

// The place of a value in a sorted list, or -1.
int32_t Int4ListBSearch(const Int4List* list, int32_t value);

}  // namespace quorl
