/*
 * Reads lines from files, and trims, searches and rewrites C strings. Nothing is kept between
 * calls; replacement is built on the search, which it resumes behind each match. Trimming and
 * recapitalizing work in the caller's buffer and never lengthen the text, while replacement frees
 * the old string and stores a new pointer.
 */
#include "record_utils/texts.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "runtime/memory.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// Letters beyond ASCII belong to words, too; their case stays.
bool is_in_word(char c) { return is_letter(c) || static_cast<unsigned char>(c) >= 128; }

}  // namespace

std::optional<std::string> MyFGetLine(std::FILE* file) {
  std::string line;
  int c = std::getc(file);
  // An empty line gives an empty string; none comes back only if no character could be read at
  // all.
  if (c == EOF) return std::nullopt;
  for (; c != EOF && c != '\n' && c != '\r'; c = std::getc(file)) line += char(c);
  if (c == '\r') {
    // A lone CR ends a line too, so the character behind it goes back: "a\rb" gives "a", then "b".
    const int next = std::getc(file);
    if (next != '\n' && next != EOF) std::ungetc(next, file);
  }
  return line;
}

std::optional<std::string> AbstractReadFunction(std::FILE* const* file) {
  return file && *file ? MyFGetLine(*file) : std::nullopt;
}

void TrimSpacesAndJunkFromEnds(char* text, bool allow_ellipsis) {
  if (!text) return;
  constexpr std::string_view kEllipsis = "...";
  std::string_view kept = text;
  const auto is_junk = [](char c) { return is_space(c) || c == ',' || c == ';' || c == '~'; };
  while (!kept.empty() && is_space(kept.front())) kept.remove_prefix(1);
  // Junk and ellipses may alternate, so both are tried again after each cut: unless ellipses are
  // allowed, "a, ...;" shrinks to "a, ...", "a, " and at last "a".
  while (!kept.empty()) {
    if (is_junk(kept.back())) {
      kept.remove_suffix(1);
    } else if (!allow_ellipsis && kept.ends_with(kEllipsis)) {
      kept.remove_suffix(kEllipsis.size());
    } else {
      break;
    }
  }
  // Source and target overlap when blanks in front were cut, which memcpy doesn't allow.
  std::memmove(text, kept.data(), kept.size());
  text[kept.size()] = '\0';
}

bool SerialNumberInString(const char* text) {
  std::string_view rest = text ? text : "";
  for (size_t open; (open = rest.find('[')) != std::string_view::npos;) {
    rest.remove_prefix(open + 1);
    const size_t end = rest.find_first_not_of("0123456789,- ");
    // Without a digit, "[]" and "[ - ]" would pass as well.
    const bool has_digit = std::ranges::any_of(rest.substr(0, end), is_digit);
    if (has_digit && end != std::string_view::npos && rest[end] == ']') return true;
  }
  return false;
}

size_t find_text(std::string_view text, std::string_view wanted, FindHow how, size_t start) {
  const auto same = [how](char a, char b) {
    return how.case_sensitive ? a == b : to_upper(a) == to_upper(b);
  };
  for (auto at = text.begin() + std::ssize(text.substr(0, start)); !wanted.empty(); ++at) {
    at = std::search(at, text.end(), wanted.begin(), wanted.end(), same);
    if (at == text.end()) break;
    const auto end = at + std::ssize(wanted);
    // The neighbours are taken from the whole text, even in front of `start`. As a whole word,
    // "cat" is found at 7 in "concat cat", not at 3.
    const bool is_word = (at == text.begin() || !is_alphanumeric(at[-1])) &&
                         (end == text.end() || !is_alphanumeric(*end));
    if (is_word || !how.whole_word) return size_t(at - text.begin());
  }
  return std::string_view::npos;
}

bool FindReplaceString(char** text, const char* find, const char* replace, FindHow how) {
  const std::string_view wanted = find ? find : "", whole = *text ? *text : "";
  size_t at = find_text(whole, wanted, how);
  if (at == std::string_view::npos) return false;
  std::string changed;
  size_t done = 0;
  for (; at != std::string_view::npos; at = find_text(whole, wanted, how, done)) {
    changed.append(whole.substr(done, at - done)).append(replace ? replace : "");
    done = at + wanted.size();
  }
  changed.append(whole.substr(done));
  // `whole` looks into the old string, so that can go only after its last piece is copied.
  Qel_MemFree(*text);
  *text = Qel_StringSave(changed.c_str());
  return true;
}

// Except in last names, an apostrophe leaves `inside` as it was: "DON'T" becomes "Don't", not
// "Don'T".
void FixCapitalizationInElement(char* text, bool last_name) {
  bool inside = false;  // of a word, behind its first letter
  for (; text && *text; ++text) {
    if (is_in_word(*text)) {
      *text = inside ? to_lower(*text) : to_upper(*text);
      inside = true;
    } else if (last_name || *text != '\'') {
      inside = false;
    }
  }
}

}  // namespace quorl
