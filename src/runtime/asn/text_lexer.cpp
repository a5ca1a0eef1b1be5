/*
 * Works through the input line by line: `stream->line` holds what is left of the current line, and
 * the functions cut their part off its front and call AsnIoGets when it runs out. AsnLexWord
 * returns the kind of a token and leaves its text in `stream->token`. It takes just the opening
 * mark of a string or of octets; a caller that wants the contents goes on with AsnLexReadString or
 * AsnLexReadOctets.
 */
#include "runtime/asn/text_lexer.h"

#include <algorithm>

#include "runtime/asn/stream.h"
#include "runtime/asn/stream_errors.h"
#include "runtime/asn/type_tree.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

// Goes on to the next character that is neither white space nor comment; false at the end.
bool skip_blanks(AsnIo* stream) {
  // A reference, so that the line which AsnIoGets brings is the one the next pass looks at.
  std::string_view& line = stream->line;
  for (;;) {
    while (!line.empty() && static_cast<unsigned char>(line[0]) <= ' ') line.remove_prefix(1);
    if (line.empty()) {
      if (!AsnIoGets(stream)) return false;
    } else if (line.starts_with("--")) {
      // A comment ends with the next "--", or with the line.
      const size_t end = line.find("--", 2);
      // The search began at 2 to pass the opening dashes. In "--a-- b" it finds 3, so 5 characters
      // go and " b" is left.
      line.remove_prefix(end == line.npos ? line.size() : end + 2);
    } else {
      return true;
    }
  }
}

struct Mark {
  char c;
  AsnToken token;
};
constexpr Mark kMarks[] = {
    {'"', kAsnTokenQuote},      {'\'', kAsnTokenApostrophe}, {',', kAsnTokenComma},
    {'{', kAsnTokenOpen},       {'}', kAsnTokenClose},       {'(', kAsnTokenOpenRound},
    {')', kAsnTokenCloseRound}, {'[', kAsnTokenOpenSquare},  {']', kAsnTokenCloseSquare},
    {';', kAsnTokenSemicolon},
};

int take(AsnIo* stream, size_t length, int token) {
  stream->token = stream->line.substr(0, length);
  stream->line.remove_prefix(length);
  return stream->last_token = token;
}

// The character stays in the line. It enters the message as a number, its code, which %c turns
// back into a character.
int unrecognized(AsnIo* stream, char c) {
  AsnIoErrorMsg(stream, kErrTextUnrecognized, {c});
  return stream->last_token = kAsnTokenError;
}

template <class Belongs>
size_t length_while(std::string_view text, Belongs belongs) {
  return static_cast<size_t>(std::find_if_not(text.begin(), text.end(), belongs) - text.begin());
}

}  // namespace

int AsnLexWord(AsnIo* stream) {
  // A token that was put back is handed out once more, with its text still in `stream->token`.
  // There is room for one such token.
  if (stream->repeat_last) {
    stream->repeat_last = false;
    return stream->last_token;
  }
  if (!skip_blanks(stream)) return stream->last_token = kAsnTokenEnd;
  const std::string_view line = stream->line;
  const char first = line[0];
  if (is_letter(first)) {
    const size_t length = length_while(line, [](char c) { return is_alphanumeric(c) || c == '-'; });
    // `first` is known to be a letter, and in ASCII the capitals come before the small letters.
    const bool is_reference = first <= 'Z';
    return take(stream, length, is_reference ? kAsnTokenReference : kAsnTokenIdentifier);
  }
  // A minus belongs to a number only with a digit right behind it. For "-12," the length is 1 for
  // the sign plus 2 for the digits.
  if (is_digit(first) || (first == '-' && line.size() > 1 && is_digit(line[1]))) {
    return take(stream, 1 + length_while(line.substr(1), is_digit), kAsnTokenNumber);
  }
  if (line.starts_with("::=")) return take(stream, 3, kAsnTokenAssign);
  for (const Mark& mark : kMarks) {
    if (mark.c == first) return take(stream, 1, mark.token);
  }
  return unrecognized(stream, first);
}

int AsnLexScan(AsnIo* stream, const char* name) {
  static constexpr AsnType kSkipped{};
  std::string previous;
  for (;;) {
    const int token = AsnLexWord(stream);
    if (token == kAsnTokenEnd || token == kAsnTokenError) return token;
    // The first "::=" decides: a wrong word before it is an error, not a reason to search on.
    if (token == kAsnTokenAssign) return previous == name ? token : unrecognized(stream, '=');
    previous = stream->token;
    // A string is passed over as a whole, so that a "::=" inside it isn't taken for the
    // assignment. kSkipped just gives the message a type to name if the closing quote is missing.
    if (token == kAsnTokenQuote) {
      std::string skipped;
      if (!AsnLexReadString(stream, &kSkipped, skipped)) return kAsnTokenError;
    }
  }
}

bool AsnLexReadString(AsnIo* stream, const AsnType* type, std::string& text) {
  text.clear();
  std::string_view& line = stream->line;
  for (;;) {
    const size_t quote = line.find('"');
    if (quote == line.npos) {
      text += line;
      line = {};
      if (AsnIoGets(stream)) continue;
      return AsnIoErrorMsg(stream, kErrTextNoEndQuote, {type});
    }
    // Two quotes in a row stand for one in the text.
    const bool is_doubled = quote + 1 < line.size() && line[quote + 1] == '"';
    // With a""b" the first pass appends a" and cuts off 3 characters; the second appends b, cuts
    // off 2 and ends.
    text += line.substr(0, quote + is_doubled);
    line.remove_prefix(quote + 1 + is_doubled);
    if (!is_doubled) return true;
  }
}

bool AsnLexReadOctets(AsnIo* stream, const AsnType* type, std::string& octets) {
  octets.clear();
  std::string_view& line = stream->line;
  std::string digits;  // of this line, behind an unpaired one of the line before
  for (;;) {
    // Without an apostrophe `end` is the length of the line, by which `is_last` below knows that
    // the octets go on in the next line.
    const size_t end = std::min(line.find('\''), line.size());
    digits += line.substr(0, end);
    size_t left;
    const int64_t count = AsnTypeStringToHex(digits.data(), digits.size(), digits.data(), &left);
    if (count < 0) return AsnIoErrorMsg(stream, kErrTextNoHexDigit, {type});
    octets.append(digits, 0, static_cast<size_t>(count));
    // Keeps an unpaired digit for the next line: ABC gives the byte AB and leaves C, which a next
    // line starting with D completes to CD.
    digits.erase(0, digits.size() - left);
    const bool is_last = end < line.size();
    line.remove_prefix(is_last ? end + 1 : end);
    if (is_last) break;
    if (!AsnIoGets(stream)) return AsnIoErrorMsg(stream, kErrTextNoEndOfOctets, {type});
  }
  if (skip_blanks(stream) && line[0] == 'H') {
    line.remove_prefix(1);
    return true;
  }
  // A letter such as X makes the kind of string unknown, while B or the end of the input is
  // reported as a missing H.
  return AsnIoErrorMsg(
      stream, !line.empty() && line[0] != 'B' ? kErrTextNotHex : kErrTextNoEndOfOctets, {type});
}

// Compares whole names, case included, and passes over unnamed entries. The types of a module are
// chained by `next` as well, so the text reader uses this for them too.
AsnType* AsnLexFindElement(const AsnIo* stream, AsnType* first) {
  while (first && (!first->name || stream->token != first->name)) first = first->next;
  return first;
}

}  // namespace quorl
