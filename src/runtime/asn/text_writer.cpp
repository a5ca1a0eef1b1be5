/*
 * Prints one value per call, as value notation or, in XML mode, through asn_write_xml.
 * AsnTxtWriteEx has the value validated, closes the line left open by the value before it, then
 * prints the name and an opening, a closing or a primitive value. The unfinished line stays at the
 * end of `output` with its length in `line_pos`, so blanks can still be cut and words moved.
 * `level_first` holds a flag per indentation depth; while it is false, the next value there first
 * ends the line with a comma.
 */
#include "runtime/asn/text_writer.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <string>

#include "runtime/asn/printable.h"
#include "runtime/asn/stream.h"
#include "runtime/asn/stream_errors.h"
#include "runtime/asn/type_stack.h"
#include "runtime/asn/type_tree.h"
#include "runtime/asn/xml_writer.h"
#include "runtime/byte_store.h"
#include "runtime/math/special_functions.h"
#include "runtime/text/text_number.h"

namespace quorl {
namespace {

constexpr int kIndentStep = 2;

bool is_silent(const AsnIo* stream) { return stream->mode & kAsnNoOutput; }
bool is_xml(const AsnIo* stream) { return stream->mode & kAsnXml; }

void put(AsnIo* stream, std::string_view text) {
  if (is_silent(stream)) return;
  stream->output += text;
  stream->line_pos += static_cast<int64_t>(text.size());
}

// `length` must not exceed `line_pos`, and the part to remove must still be in `output`. With
// `line_pos` 12 and `length` 10 the last two characters go.
void cut_line(AsnIo* stream, int64_t length) {
  stream->output.resize(stream->output.size() - static_cast<size_t>(stream->line_pos - length));
  stream->line_pos = length;
}

void indent_line(AsnIo* stream) {
  const int64_t missing = stream->indent_depth * kIndentStep - stream->line_pos;
  if (missing > 0) put(stream, std::string(static_cast<size_t>(missing), ' '));
}

// Length of the current line without the blanks at its end, which never leave the buffer early.
int64_t text_length(const AsnIo* stream) {
  int64_t length = stream->line_pos;
  for (auto c = stream->output.rbegin(); length && c != stream->output.rend() && *c == ' '; ++c) {
    --length;
  }
  return length;
}

bool is_list_at(const AsnIo* stream, int level) {
  return asn_is_list(stream->type_stack[level].kind);
}

// How many levels of indentation end with the value at a level, because it is the alternative of a
// CHOICE. A CHOICE is indented unless it stands at the top or directly in a list.
int ending_choices(const AsnIo* stream, int level) {
  // A value at level 3, under CHOICEs at 2 and 1 and a SEQUENCE at 0, gives 2. With a list at
  // level 0 the CHOICE at 1 was not indented, and the result is 1.
  int count = 0;
  while (--level >= 0 && stream->type_stack[level].kind == kAsnChoice) {
    if (level > 0 && !is_list_at(stream, level - 1)) ++count;
  }
  return count;
}

void lower_indent(AsnIo* stream, int levels) {
  if (levels == 0) return;
  const int old_indent = stream->indent_depth * kIndentStep;
  stream->indent_depth = std::max(0, stream->indent_depth - levels);
  if (stream->indent_depth == 0) stream->level_first[0] = true;
  // A line as long as the old indentation may be nothing but blanks: from depth 3 to 2, six blanks
  // become four. Text of that length survives, because text_length limits the cut.
  if (stream->line_pos == old_indent) {
    cut_line(stream, std::max<int64_t>(text_length(stream), stream->indent_depth * kIndentStep));
  }
}

// Breaks the current line in front of the last word of a text that begins at `start`, or at its end
// if it is a single word. Strings go on at the very beginning of a line.
void break_line(AsnIo* stream, int64_t start) {
  const auto length = static_cast<size_t>(stream->line_pos - start);
  std::string& output = stream->output;
  const std::string_view text = std::string_view(output).substr(output.size() - length);
  size_t at = text.find_last_of(" \t\r\n");
  if (at != text.npos) at = text.find_last_not_of(" \t\r\n", at);
  // In `one two` this gives 3, so ` two` moves to the next line together with its blank and the
  // string loses no character.
  at = at == text.npos ? length : at + 1;
  // This must be a copy, as `text` is a view into `output`, which the next calls change.
  const std::string rest(text.substr(at));
  cut_line(stream, start + static_cast<int64_t>(at));
  AsnIoPuts(stream);
  put(stream, rest);
}

void print_wrapped(AsnIo* stream, std::string_view text) {
  // Marks where this text begins, so that break_line leaves the name and the opening quote in
  // front of it alone. After a break the text owns the whole line, hence 0.
  int64_t start = stream->line_pos;
  while (!text.empty()) {
    if (stream->line_pos >= stream->line_width) {
      break_line(stream, start);
      start = 0;
    }
    const auto room = static_cast<size_t>(stream->line_width - stream->line_pos);
    // A quote is written twice, so `ab"cd` becomes `ab""cd`. The second one follows without a
    // width check, which keeps the pair on one line but may exceed `line_width` by one; the `>=`
    // above allows for that.
    const size_t quote = text.substr(0, room).find('"');
    const bool has_quote = quote != text.npos;
    const size_t length = has_quote ? quote + 1 : std::min(room, text.size());
    put(stream, text.substr(0, length));
    if (has_quote) put(stream, "\"");
    text.remove_prefix(length);
  }
}

// Long values are printed in pieces of this many characters, which also are what is looked at to
// break a line between words.
constexpr size_t kPiece = 100;

void print_text(AsnIo* stream, std::string_view text) {
  std::string corrected;
  // The copy is needed because the caller's text is const. This comes before the silent check, so
  // text is examined even on a stream without output.
  if (stream->nonprint_mode != kAsnNonprintKeep &&
      asn_find_nonprinting(text.data(), text.size()) != text.size()) {
    corrected = text;
    asn_make_printable(stream, corrected.data(), corrected.size());
    text = corrected;
  }
  if (is_silent(stream)) return;
  if (!is_xml(stream)) return print_wrapped(stream, text);
  asn_print_escaped(stream, text);
  // The content of an element stays on one line, however long.
  if (stream->output.size() >= kAsnBlockSize) AsnIoWriteBlock(stream);
}

void print_store(AsnIo* stream, const ByteStore* store) {
  const auto bytes = store ? store->bytes() : std::span<const uint8_t>();
  const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  for (size_t at = 0; at < text.size(); at += kPiece) print_text(stream, text.substr(at, kPiece));
}

void print_octets(AsnIo* stream, const ByteStore* store) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string digits;
  for (uint8_t octet : store ? store->bytes() : std::span<const uint8_t>()) {
    digits += kDigits[octet >> 4];
    digits += kDigits[octet & 15];
    if (digits.size() < kPiece) continue;
    print_text(stream, digits);
    digits.clear();
  }
  print_text(stream, digits);
}

// Formats with nine significant digits and reads the result back: 0.1 returns unchanged, a third
// does not.
bool has_nine_digits(double number) {
  char digits[32];
  const char* end =
      std::to_chars(digits, std::end(digits), number, std::chars_format::scientific, 8).ptr;
  double same = 0;
  real_from_chars(digits, end, same);
  return same == number;
}

// { mantissa, 10, exponent } with at most nine digits. Further ones are cut off, not rounded.
void print_real(AsnIo* stream, double value) {
  // For 1234.5 the power is 5 and the scaled value 123450000. Dropping four zeros raises the
  // exponent from -5 to -1, giving { 12345, 10, -1 }. Zero enters neither branch and prints { 0,
  // 10, 0 }.
  int64_t mantissa = 0;
  int exponent = 0;
  const double size = std::fabs(value);
  if (std::isinf(value)) {
    mantissa = 1;
    exponent = 309;
  } else if (size > 0) {
    const double digits = std::log10(size);
    // The power puts nine digits in front of the decimal point: 0.05 has a logarithm of about
    // -1.3, so it becomes 2 + 8 = 10 and scales to 500000000.
    const int power =
        digits >= 0 ? 8 - static_cast<int>(digits) : static_cast<int>(std::ceil(-digits)) + 8;
    const double scaled = size * Qel_Powi(10.0, power);
    constexpr double kOverflow = 1.79e308;
    if (scaled >= kOverflow) {
      mantissa = 2147483647;
    } else {  // the product of a short number may lie just below what it says
      mantissa = has_nine_digits(size) ? std::llround(scaled) : static_cast<int64_t>(scaled);
    }
    exponent = -power;
    for (; mantissa && mantissa % 10 == 0; mantissa /= 10) ++exponent;
  }
  if (value < 0) mantissa = -mantissa;
  put(stream, "{ " + std::to_string(mantissa) + ", 10, " + std::to_string(exponent) + " }");
}

bool print_value(AsnIo* stream, AsnType* type, int16_t kind, const DataValue* value,
                 AsnStreamFunc stream_func) {
  switch (kind) {
    case kAsnBoolean:
      put(stream, value->bool_value ? "TRUE" : "FALSE");
      return true;
    case kAsnInteger:
    case kAsnEnumerated:
      if (const char* name = asn_value_name(type, value->int_value)) {
        put(stream, name);
      } else {
        AsnPrintInteger(value->int_value, stream);
      }
      return true;
    case kAsnBigInt:
      AsnPrintInteger(value->bigint_value, stream);
      return true;
    case kAsnNull:
      put(stream, "NULL");
      return true;
    case kAsnReal:
      print_real(stream, value->real_value);
      return true;
    default: {
      const bool is_octets = kind == kAsnOctetString;
      put(stream, is_octets ? "'" : "\"");
      if (!asn_print_content(stream, kind, value, stream_func)) return false;
      put(stream, is_octets ? "'H" : "\"");
      return true;
    }
  }
}

}  // namespace

AsnType* asn_shown_type(AsnType* type) {
  // A name counts as that of a defined type unless it starts with a lower-case letter. If the
  // chain has none, its last type is returned, whose name may be null.
  const auto is_defined = [](const AsnType* one) {
    return one->name && !(*one->name >= 'a' && *one->name <= 'z');
  };
  AsnType* shown = type;
  while (shown->refers_to && !is_defined(shown)) shown = shown->refers_to;
  return shown;
}

const char* asn_value_name(AsnType* type, int32_t number) {
  const AsnValueNode* named = asn_named_values(type);
  while (named && named->number != number) named = named->next;
  return named ? named->name : nullptr;
}

bool asn_print_content(AsnIo* stream, int16_t kind, const DataValue* value,
                       AsnStreamFunc stream_func) {
  void* pointer = value->pointer_value;
  // Stores are handled before `stream_func` is looked at, so it has no effect on them. A null
  // store counts as empty, while a null pointer fails in the other cases.
  if (kind == kAsnOctetString || kind == kAsnStringStore) {
    const auto* store = static_cast<const ByteStore*>(pointer);
    (kind == kAsnOctetString ? print_octets : print_store)(stream, store);
    return true;
  }
  if (stream_func) return pointer && stream_func(pointer, stream);
  return AsnPrintString(static_cast<const char*>(pointer), stream);
}

bool AsnTxtWrite(AsnIo* stream, AsnType* type, const DataValue* value) {
  return AsnTxtWriteEx(stream, type, value, nullptr);
}

bool AsnTxtWriteEx(AsnIo* stream, AsnType* type, const DataValue* value,
                   AsnStreamFunc stream_func) {
  const int level = stream->type_level;
  const bool is_first = level == 0 && !stream->type_stack[0].type;
  if (!AsnTypeValidateOut(stream, type, value)) return false;
  const int16_t kind = AsnFindBaseIsa(type);
  if (is_xml(stream)) return asn_write_xml(stream, type, kind, value, stream_func, is_first);

  // The end arrives at the level of the members, so the structure itself is at `level - 1`. If it
  // is the alternative of an indented CHOICE, 1 + 1 = 2 levels of indentation end here.
  if (asn_is_structure(kind) && value->int_value == kAsnEnd) {
    put(stream, " }");
    lower_indent(stream, 1 + ending_choices(stream, level - 1));
    AsnTypeSetIndent(false, stream);
    return true;
  }
  // A value leaves its line open, because only the next one shows whether a comma is needed.
  if (!stream->level_first[stream->indent_depth]) AsnPrintNewLine(stream);
  stream->level_first[stream->indent_depth] = false;
  if (is_first) {
    put(stream, AsnErrGetTypeName(asn_shown_type(type)->name));
    put(stream, " ::= ");
  } else if (type->name) {
    put(stream, type->name);
    put(stream, " ");
  }

  if (kind == kAsnChoice) {
    // A CHOICE prints no braces. At the top or in a list its alternative continues the same line;
    // elsewhere it gets a new, indented one.
    const bool is_indented = level > 0 && !is_list_at(stream, level - 1);
    if (is_indented) AsnPrintIndent(true, stream);
    if (!AsnTypeSetIndent(true, stream)) return false;
    if (is_indented) AsnPrintNewLine(stream);
    stream->level_first[stream->indent_depth] = true;
    return true;
  }
  if (asn_is_structure(kind)) {
    if (value->int_value != kAsnStart) return AsnIoErrorMsg(stream, kErrEndTooLate);
    put(stream, "{");
    AsnPrintIndent(true, stream);
    if (!AsnTypeSetIndent(true, stream)) return false;
    AsnPrintNewLine(stream);
    // AsnPrintNewLine has just cleared this flag. Without setting it again the first member would
    // start with a comma.
    stream->level_first[stream->indent_depth] = true;
    return true;
  }
  if (!asn_is_primitive(kind)) return AsnIoErrorMsg(stream, kErrUnwritableType, {type});
  if (!print_value(stream, type, kind, value, stream_func)) return false;
  // No end value follows a primitive alternative, so the indentation of its CHOICEs is taken back
  // here. The count reads the type stack and therefore comes before AsnTypeSetIndent.
  if (level > 0 && stream->type_stack[level - 1].kind == kAsnChoice) {
    lower_indent(stream, ending_choices(stream, level));
    AsnTypeSetIndent(false, stream);
  }
  return true;
}

bool AsnPrintString(const char* text, AsnIo* stream) {
  if (!text) return AsnIoErrorMsg(stream, kErrNonprinting, {0, ""});
  print_text(stream, text);
  return true;
}

void AsnPrintChar(char c, AsnIo* stream) { put(stream, {&c, 1}); }

void AsnPrintCharBlock(std::string_view text, AsnIo* stream) {
  if (is_silent(stream)) return;
  // A block is not split: at position 70 of a line of 78, one of 10 characters moves whole to the
  // next line.
  const int64_t end = stream->line_pos + static_cast<int64_t>(text.size());
  if (!is_xml(stream) && stream->line_pos > 0 && end > stream->line_width) AsnIoPuts(stream);
  put(stream, text);
}

void AsnPrintInteger(int64_t number, AsnIo* stream) { put(stream, std::to_string(number)); }

void AsnPrintIndent(bool increase, AsnIo* stream) {
  if (!increase) return lower_indent(stream, 1);
  const auto depth = static_cast<size_t>(++stream->indent_depth);
  if (depth >= stream->level_first.size()) stream->level_first.resize(depth * 2);
  stream->level_first[depth] = true;
  indent_line(stream);
}

void AsnPrintNewLine(AsnIo* stream) {
  if (stream->line_pos == 0) return;
  const int64_t length = text_length(stream);
  // A line of blanks is indented afresh instead of ended, so a second call adds neither an empty
  // line nor a comma.
  if (length == 0) {
    cut_line(stream, 0);
    indent_line(stream);
    return;
  }
  const bool is_last = stream->level_first[stream->indent_depth];
  if (is_last || is_xml(stream)) {
    cut_line(stream, length);
  } else {
    put(stream, " ,");
  }
  AsnIoPuts(stream);
  if (stream->indent_depth > 0) stream->level_first[stream->indent_depth] = false;
  indent_line(stream);
}

}  // namespace quorl
