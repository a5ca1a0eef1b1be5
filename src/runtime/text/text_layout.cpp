/*
 * Turns free text into lines of a fixed width. Qel_text2stream first reduces the text to words
 * with single blanks; Qel_stream2text then tells how many characters the next line takes, and
 * Qel_rule_line sets such a piece in a new line padded with blanks. No state is kept between
 * calls, so the caller moves through the stream by the returned counts.
 */
#include "runtime/text/text_layout.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "runtime/memory.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

bool is_white(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

std::string_view trimmed(std::string_view text) {
  constexpr std::string_view kWhite = " \t\n\r";
  const size_t start = text.find_first_not_of(kWhite);
  if (start == text.npos) return {};
  return text.substr(start, text.find_last_not_of(kWhite) + 1 - start);
}

// Where the line that ends before `width` may end earlier: the index of its last character, or 0.
size_t find_break(const char* text, size_t width) {
  // Going backwards finds the latest break. For "one two" and width 6 it passes "tw", meets the
  // blank and returns 2, the index of the "e".
  for (size_t at = width - 1; at > 0; --at) {
    if (is_white(text[at])) {
      while (at > 0 && is_white(text[at])) --at;
      return at;
    }
    if (can_break(text[at], text[at + 1])) return at;
  }
  return 0;
}

// Needs trimmed text with at least one gap and no longer than `width`: otherwise text[i - 1] or
// the division by `gaps` would fail.
void justify(std::string_view text, char* to, size_t width) {
  size_t gaps = 0;
  size_t blanks = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    if (!is_white(text[i])) continue;
    ++blanks;
    gaps += !is_white(text[i - 1]);
  }
  const size_t spread = width - text.size() + blanks;
  size_t gap = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    if (!is_white(text[i])) {
      *to++ = text[i];
    } else if (!is_white(text[i - 1])) {
      // The line is already filled with blanks, so skipping is enough. The first gaps take the
      // remainder: "a b c" in width 8 has 5 blanks for 2 gaps, which get 3 and 2.
      to += spread / gaps + (gap++ < spread % gaps);
    }
  }
}

}  // namespace

bool can_break(char before, char after) {
  const auto is_one_of = [](char c, std::string_view set) { return set.find(c) != set.npos; };
  if (!after || is_white(after) || is_white(before) || is_one_of(after, "([{")) return true;
  // Keeps runs such as "?!" together; the next rule does so only for equal characters, such as
  // "--".
  if (is_one_of(before, "!.?")) return !is_one_of(after, "!.?");
  if (is_one_of(before, "&)+-=]|}")) return after != before;
  return is_one_of(before, "*,/:;\\");
}

// Copies exactly `count` characters and adds no NUL.
void x_memcpy(char* to, const char* from, size_t count) {
  std::replace_copy_if(from, from + count, to, is_white, ' ');
}

char* Qel_text2stream(const char* text) {
  if (!text) return nullptr;
  std::string stream;
  bool gap = false;
  bool line_end = false;
  for (; *text; ++text) {
    if (is_white(*text)) {
      gap = true;
      line_end |= *text == '\n';
      continue;
    }
    // The blank waits for the next word, so white space at either end of the text leaves none.
    if (gap && !stream.empty()) {
      const size_t length = stream.size();
      // "exam-\nple" becomes "example", while "a- b" keeps its hyphen because no line ended there.
      if (line_end && length >= 2 && stream[length - 1] == '-' && is_letter(stream[length - 2])) {
        stream.pop_back();
      } else {
        stream += ' ';
      }
    }
    gap = line_end = false;
    stream += *text;
  }
  return Qel_StringSaveNoNull(stream.c_str());
}

size_t Qel_stream2text(const char* text, size_t width, bool* hyphen) {
  *hyphen = false;
  // If the rest is shorter than the line, `next` is its NUL, where can_break agrees, and all of it
  // is taken.
  width = text ? strnlen(text, width) : 0;
  if (width == 0) return 0;
  const char last = text[width - 1];
  const char next = text[width];
  if (can_break(last, next)) return width;

  const size_t candidate = find_break(text, width);
  // Without an earlier break the full width is used, so that the caller still gets ahead.
  if (candidate == 0) {
    *hyphen = width > 2 && is_letter(last) && is_letter(next);
    return width;
  }
  // A word that has enough letters on both sides is rather cut.
  size_t before = 0;
  while (before < width && is_letter(text[width - 1 - before])) ++before;
  const bool goes_on = is_letter(next);
  if (before >= 3 && goes_on) {
    *hyphen = true;
    return width;
  }
  // Here the word ends with the line, but a sign that may not be parted from it follows. One
  // letter goes along with the sign: "my word," in width 7 gives "my wor" with a hyphen, then
  // "d,".
  if (before >= 4) {
    *hyphen = true;
    return width - 1;
  }
  return candidate + 1;
}

char* Qel_rule_line(const char* text, size_t width, int method) {
  if (method < kAlignLeft || method > kJustify) return nullptr;
  auto* line = static_cast<char*>(Qel_MemGet(width + 1, kMemPost));
  std::fill_n(line, width, ' ');
  line[width] = '\0';

  const std::string_view words = trimmed(text ? text : "");
  const bool has_gaps = std::any_of(words.begin(), words.end(), is_white);
  if (words.size() >= width) {
    x_memcpy(line, words.data(), width);
  } else if (method == kJustify && has_gaps) {
    justify(words, line, width);
  } else {
    const size_t spare = width - words.size();
    // When centring, an odd blank goes to the right: 3 spare blanks put 1 in front.
    const size_t start = method == kAlignLeft ? 0 : method == kAlignRight ? spare : spare / 2;
    x_memcpy(line + start, words.data(), words.size());
  }
  return line;
}

}  // namespace quorl
