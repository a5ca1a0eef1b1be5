/*
 * Reads the two numbers of a range from a text and warns, without failing, when the text holds
 * anything else.
 */
#include "search_api/query_range.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "runtime/errors/error_post.h"

namespace quorl {

namespace {

// Moves the text behind the number. Where there is none, the result is 0 and the text stays where
// it is.
int32_t read_number(const char** text) {
  char* end;
  const long number = strtol(*text, &end, 10);
  *text = end;
  return int32_t(std::clamp<long>(number, INT32_MIN, INT32_MAX));
}

// Of "10-200" only the first number counts.
void warn_of_rest(const char* text, int32_t from, int32_t to) {
  static const char* told = nullptr;  // each query may ask for the same text again
  if (std::exchange(told, text) == text) return;
  post_error("range", SEV_WARNING, 1, 0,
             "The range \"%s\" is read as %d,%d: a comma stands between its numbers", text, from,
             to);
}

}  // namespace

bool sGetLoc(const char* text, int32_t* from, int32_t* to) {
  if (!from || !to) return false;
  *from = *to = 0;
  if (!text) return true;
  constexpr char kSeparators[] = " ,;";
  const char* rest = text + strspn(text, kSeparators);
  const char* const end = rest + strcspn(rest, kSeparators);
  *from = read_number(&rest);
  // The number must fill everything up to the separator. In "10-200" it stops at the hyphen, so
  // the result is 10,0 with a warning, while "10,200" passes.
  bool is_whole = rest == end;
  if (*end) {
    rest = end + 1;
    *to = read_number(&rest);
    is_whole &= rest[strspn(rest, kSeparators)] == 0;
  }
  if (!is_whole) warn_of_rest(text, *from, *to);
  return true;
}

}  // namespace quorl
