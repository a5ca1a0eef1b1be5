/*
 * Recognizes enzyme numbers in text and looks them up in lists from the user's files. The lists
 * are read on the first lookup, shared through shared_lists, and kept until forget_ec_numbers
 * drops them together with the mark that they were compared.
 */
#include "validator/ec_numbers.h"

#include <atomic>
#include <string>
#include <string_view>
#include <unordered_set>

#include "runtime/text/text.h"
#include "validator/data_files.h"

namespace quorl {
namespace {

using Numbers = std::unordered_set<std::string>;

struct Lists {
  Numbers live, deleted, replaced;
};

Numbers read_list(const char* file) {
  Numbers numbers;
  for (const std::string& line : data_file_lines(file).value_or(std::vector<std::string>())) {
    numbers.insert(line.substr(0, line.find('\t')));
  }
  return numbers;
}

// The numbers that leave the last fields of a specific one open.
void add_ambiguous(const std::string& number, Numbers* numbers) {
  constexpr std::string_view kOpen[] = {".-", ".n"};
  size_t end = number.size();
  for (int open = 1; open <= 3; ++open) {
    end = number.rfind('.', end - 1);
    if (end == std::string::npos || end == 0) return;
    // "-" fields come before "n" fields.
    for (int dashes = 0; dashes <= open; ++dashes) {
      std::string form = number.substr(0, end);
      for (int field = 0; field < open; ++field) form += kOpen[field >= dashes];
      numbers->insert(form);
    }
  }
}

Lists read_lists() {
  Lists lists;
  lists.live = read_list("ecnum_specific.txt");
  // An empty list means that there is no verdict. Adding ambiguous numbers to it would make all
  // specific ones look unlisted.
  if (!lists.live.empty()) {
    Numbers ambiguous = read_list("ecnum_ambiguous.txt");
    if (ambiguous.empty()) {
      for (const std::string& number : lists.live) add_ambiguous(number, &ambiguous);
    }
    lists.live.merge(ambiguous);
  }
  lists.deleted = read_list("ecnum_deleted.txt");
  lists.replaced = read_list("ecnum_replaced.txt");
  return lists;
}

SharedContents<Lists> shared_lists;
std::atomic<bool> are_compared = false;

const Lists& lists() { return shared_lists.get(read_lists); }

// Words may come before the number, as in "EC 1.1.1.1".
bool has_number(const Numbers& numbers, const std::string& text) {
  // Without a space rfind gives npos, and adding 1 wraps to 0, so the whole text is taken.
  return numbers.contains(text.substr(text.rfind(' ') + 1));
}

constexpr bool is_open(char c) { return c == '-' || c == 'n'; }

}  // namespace

bool LookForECnumberPattern(const char* text) {
  if (Qel_StringHasNoText(text)) return false;
  int periods = 0, digits = 0, open = 0;
  bool was_open = false;
  const auto is_complete = [&] {
    return periods == 3 && ((digits > 0 && open == 0) || (digits == 0 && open == 1));
  };
  for (; *text; ++text) {
    if (is_digit(*text)) {
      ++digits;
      // A digit after an open field starts the number over: "1.-.3.4" is no match, "1.2.-.-" is.
      if (was_open) {
        was_open = false;
        periods = open = 0;
      }
    } else if (is_open(*text)) {
      ++open;
      was_open = true;
    } else if (*text == '.') {
      ++periods;
      // A field has to be either digits or a single open character.
      if ((digits > 0) == (open > 0) || open > 1) {
        was_open = false;
        periods = 0;
      }
      digits = open = 0;
    } else {
      if (is_complete()) return true;
      periods = digits = open = 0;
      was_open = false;
    }
  }
  return is_complete();
}

bool ECnumberNotInList(const char* number) {
  return !lists().live.empty() && !has_number(lists().live, number);
}
bool ECnumberWasDeleted(const char* number) { return has_number(lists().deleted, number); }
bool ECnumberWasReplaced(const char* number) { return has_number(lists().replaced, number); }
// The flag is taken only while no lists are made, and exchange lets a single thread win.
bool must_compare_ec_numbers() { return !shared_lists.is_made() && !are_compared.exchange(true); }
void forget_ec_numbers() {
  shared_lists.forget();
  are_compared = false;
}

}  // namespace quorl
