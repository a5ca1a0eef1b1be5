/*
 * Rewrites the country text of a source so that the country comes first and the rest follows a
 * colon. GetCountryFix cuts the text at commas and colons, asks country_of about each segment, and
 * rebuilds the text with the right name in place. It gives up when ContainsMultipleCountryNames
 * still sees a second country in the result. A separate lookup gives the codes of US states.
 */
#include "discrepancy/country_fix.h"

#include <algorithm>

#include "discrepancy/us_states.h"
#include "record_utils/texts.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"
#include "validator/source/countries.h"

namespace quorl {
namespace {

struct OldName {
  std::string_view name;
  const char* country;
};
constexpr OldName kOldNames[] = {{"Vietnam", "Viet Nam"},
                                 {"Ivory Coast", "Cote d'Ivoire"},
                                 {"United States of America", "USA"},
                                 {"U.S.A.", "USA"},
                                 {"The Netherlands", "Netherlands"}};
constexpr std::string_view kSeparators = " ,:";

// The country that a segment names, in its right spelling; empty for none.
std::string country_of(const std::string& segment) {
  bool is_old = false, bad_capitals = false;
  // A valid name with bad capitals is replaced by its corrected form, or kept if there is none.
  if (CountryIsValid(segment.c_str(), &is_old, &bad_capitals)) {
    const char* right = bad_capitals ? GetCorrectedCountryCapitalization(segment.c_str()) : nullptr;
    return right ? right : segment;
  }
  for (const OldName& one : kOldNames) {
    // Old names must match exactly, capitals included.
    if (segment == one.name) return one.country;
  }
  return {};
}

// Does an occurrence lie inside one of a longer name: "Guinea" in "Guinea-Bissau"?
bool IsSubstringOfStringInList(std::string_view text, size_t at, std::string_view name,
                               std::span<const char* const> countries) {
  for (const std::string_view longer : countries) {
    // Only a longer name can hold this one, which also keeps a name from being found within
    // itself.
    if (longer.size() <= name.size()) continue;
    for (size_t place = text.find(longer); place != text.npos && place <= at;
         place = text.find(longer, place + 1)) {
      // The longer name begins at or before this one and must end at or behind its end. "Guinea"
      // at 10 ends at 16, as does "Papua New Guinea" from 0, so it doesn't count.
      if (place + longer.size() >= at + name.size()) return true;
    }
  }
  return false;
}

}  // namespace

bool ContainsMultipleCountryNames(std::span<const char* const> countries, std::string_view text) {
  int count = 0;
  for (const std::string_view name : countries) {
    for (size_t at = find_text(text, name, {}); at != text.npos; at = text.find(name, at + 1)) {
      const size_t end = at + name.size();
      // A letter on either side means that the name is only part of a word.
      if ((at > 0 && is_letter(text[at - 1])) || (end < text.size() && is_letter(text[end])) ||
          IsSubstringOfStringInList(text, at, name, countries)) {
        continue;
      }
      // Counts occurrences, not different names, so the same country twice is also too many.
      if (++count == 2) return true;
    }
  }
  return false;
}

std::optional<std::string> GetCountryFix(std::string_view text,
                                         std::span<const char* const> countries) {
  std::string country, whole;  // `whole` has the new name in place of an old one
  size_t start = 0, end = 0;   // of the country in it
  // "Texas, USA" gives the segments "Texas" and "USA". The second is the country, `whole` is
  // "Texas, USA" with start 7 and end 10, and the result is "USA: Texas".
  for (size_t at = 0; at < text.size();) {
    const size_t separator = std::min(text.find_first_of(",:", at), text.size());
    const std::string segment(text.substr(at, separator - at));
    const std::string found = country_of(segment);
    // Two segments that name a country leave it open which is meant, even if they name the same
    // one.
    if (!found.empty() && !country.empty()) return std::nullopt;
    if (!found.empty()) {
      country = found;
      // Positions are taken in `whole`, not in the text, because a replaced name may differ in
      // length.
      start = whole.size();
      whole += found;
      end = whole.size();
    } else {
      whole += segment;
    }
    at = text.find_first_not_of(' ', separator + 1);
    // Keeps the separator with the blanks behind it, so that `whole` differs from the text only in
    // the name.
    if (separator < text.size())
      whole += text.substr(separator, std::min(at, text.size()) - separator);
  }
  if (country.empty() || ContainsMultipleCountryNames(countries, whole)) return std::nullopt;
  std::string before = whole.substr(0, start), behind = whole.substr(end);
  // If only separators are left, find_last_not_of gives npos, and adding 1 makes it 0, so the
  // whole string is erased.
  before.erase(before.find_last_not_of(kSeparators) + 1);
  behind.erase(0, behind.find_first_not_of(kSeparators));
  if (!before.empty()) country += ": " + before;
  // What stood before the country comes first: "A, USA, B" becomes "USA: A, B", and "USA, B"
  // becomes "USA: B".
  if (!behind.empty()) country += (before.empty() ? ": " : ", ") + behind;
  return country;
}

const char* GetStateAbbreviation(const char* name) {
  // Gives the code of the first state in the table whose name matches, and null when none does.
  for (const UsState& state : us_state_abbrev_fixes) {
    if (Qel_StringICmp(state.name, name) == 0) return state.code;
  }
  return nullptr;
}

}  // namespace quorl
