#include "search_api/query_range.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace quorl {

namespace {

int32_t number(const char* text) {
  return int32_t(std::clamp<long>(strtol(text, nullptr, 10), INT32_MIN, INT32_MAX));
}

}  // namespace

bool sGetLoc(const char* text, int32_t* from, int32_t* to) {
  if (!from || !to) return false;
  *from = *to = 0;
  if (!text) return true;
  constexpr char kSeparators[] = " ,;";
  const char* first = text + strspn(text, kSeparators);
  const char* end = first + strcspn(first, kSeparators);
  *from = number(first);
  if (*end) *to = number(end + 1);
  return true;
}

}  // namespace quorl
