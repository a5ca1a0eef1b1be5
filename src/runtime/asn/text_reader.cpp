/*
 * Reads a record in text form through two functions called in turn: AsnTxtReadId finds what comes
 * next and enters it on the type stack, and AsnTxtReadVal reads its value, or opens or closes a
 * structure. They share `type_stack` and `type_level`: the entry at the level is the current
 * element, the one before it the structure around it. For "T ::= { a 5 }", with a an integer, the
 * ids are T, a and T again, and the values return kAsnStart, 1 and kAsnEnd. Errors are reported
 * where they are found and come back as null or 0.
 */
#include "runtime/asn/text_reader.h"

#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <string>
#include <utility>

#include "runtime/asn/printable.h"
#include "runtime/asn/stream.h"
#include "runtime/asn/stream_errors.h"
#include "runtime/asn/text_lexer.h"
#include "runtime/asn/type_stack.h"
#include "runtime/asn/type_tree.h"
#include "runtime/byte_store.h"
#include "runtime/math/special_functions.h"
#include "runtime/memory.h"
#include "runtime/text/text_number.h"

namespace quorl {
namespace {

void enter(AsnIo* stream, AsnType* element) {
  AsnLevel& current = stream->type_stack[stream->type_level];
  // Elements follow each other in the same slot. An `ended` left there by one structure would make
  // AsnTxtReadVal take a structure inside the next one for its end.
  current = {};
  current.type = element;
  current.kind = AsnFindBaseIsa(element);
}

// Any defined type of the modules: its name and "::=".
AsnType* read_any_top_id(AsnIo* stream, const AsnModule* modules) {
  const int token = AsnLexWord(stream);
  // The end of the input in place of a record is no error: null comes back without a message.
  if (token == kAsnTokenEnd) return nullptr;
  if (token != kAsnTokenReference) return AsnIoErrorMsg(stream, kErrTextNoDefinedType);
  for (const AsnModule* module = modules; module; module = module->next) {
    // The first module in the chain that has the name wins.
    if (AsnType* type = AsnLexFindElement(stream, module->first_type)) {
      if (AsnLexWord(stream) != kAsnTokenAssign) return AsnIoErrorMsg(stream, kErrTextNoAssignment);
      return type;
    }
  }
  return AsnIoErrorMsg(stream, kErrTextTypeNotFound);
}

// The expected type. An element stands after its name, but alone at the start of the input.
AsnType* read_top_id(AsnIo* stream, AsnType* type) {
  // A capital first letter tells a defined type from an element.
  const bool is_defined = type->name && *type->name >= 'A' && *type->name <= 'Z';
  if (is_defined && stream->skip_to_start) {
    return AsnLexScan(stream, type->name) == kAsnTokenAssign ? type : nullptr;
  }
  if (!type->name || (!is_defined && stream->line_number == 0)) return type;
  const int token = AsnLexWord(stream);
  if (token == kAsnTokenEnd) return nullptr;
  if (stream->token != type->name) return AsnIoErrorMsg(stream, kErrTextWrongStart, {type});
  if (is_defined && AsnLexWord(stream) != kAsnTokenAssign)
    return AsnIoErrorMsg(stream, kErrTextNoAssignment);
  return type;
}

// The named value that the last token is.
bool named_value(const AsnIo* stream, AsnType* type, int32_t& number) {
  const AsnValueNode* named = asn_named_values(type);
  while (named && stream->token != named->name) named = named->next;
  // `number` is left alone when no name matches.
  if (named) number = named->number;
  return named;
}

bool number_from(std::string_view token, int64_t& number) {
  const char* end = token.data() + token.size();
  // A number token is at most a minus and digits, so it is used up whole and the error code is
  // enough. It also catches what exceeds 64 bits.
  return std::from_chars(token.data(), end, number).ec == std::errc();
}

bool read_integer(AsnIo* stream, AsnType* type, int16_t kind, DataValue* value) {
  const int token = AsnLexWord(stream);
  int64_t number = 0;
  if (token == kAsnTokenNumber) {
    // kAsnBigInt keeps all 64 bits; the other kinds must fit in 32, so 3000000000 is refused for
    // them.
    if (!number_from(stream->token, number) ||
        (kind != kAsnBigInt && !std::in_range<int32_t>(number))) {
      return asn_refuse_number(stream, type);
    }
  } else if (token == kAsnTokenIdentifier) {
    int32_t named = 0;
    // Names stand for numbers in the 32-bit kinds alone. An unknown name is an invalid value for
    // an enumerated type, but an unsupported defined value for the integers.
    if (kind == kAsnBigInt || !named_value(stream, type, named)) {
      const bool is_enumerated = kind == kAsnEnumerated;
      return AsnIoErrorMsg(stream, is_enumerated ? kErrTextInvalidValue : kErrTextDefinedValue,
                           {type});
    }
    number = named;
  } else {
    return AsnIoErrorMsg(stream, kErrTextNoInteger, {type});
  }
  if (kind == kAsnBigInt) {
    value->bigint_value = number;
  } else {
    value->int_value = static_cast<int32_t>(number);
  }
  return true;
}

bool read_number(const std::string& text, double& number) {
  return real_from_chars(text.data(), text.data() + text.size(), number).ec == std::errc();
}

// { mantissa, base, exponent }
bool read_real(AsnIo* stream, const AsnType* type, double& value) {
  static constexpr int kParts[] = {kAsnTokenOpen,  kAsnTokenNumber, kAsnTokenComma, kAsnTokenNumber,
                                   kAsnTokenComma, kAsnTokenNumber, kAsnTokenClose};
  std::string digits;
  double mantissa = 0;
  int64_t base = 0, exponent = 0;
  // A wrong token at part i gives message 49 + i, and one more from part 4 on, because 53 is taken
  // by the value of the base. So a missing comma after the mantissa (i = 2) gives 51, and one
  // after the base (i = 4) gives 54.
  for (int i = 0; i < 7; ++i) {
    bool is_good = AsnLexWord(stream) == kParts[i];
    const std::string_view token = stream->token;
    if (i == 1 && is_good) {
      digits = token;
      // The mantissa is read as a real, and its digits are kept as text, so it may be longer than
      // a 64-bit integer allows.
      is_good = read_number(digits, mantissa);
    }
    if (i == 3 && is_good) is_good = number_from(token, base);
    if (i == 5 && is_good) is_good = number_from(token, exponent);
    // The messages stand in the order of the parts; behind the base is one for its value.
    if (!is_good) return AsnIoErrorMsg(stream, kErrTextReal + i + (i > 3), {type});
    if (i == 3 && base != 2 && base != 10)
      return AsnIoErrorMsg(stream, kErrTextReal + i + 1, {type});
  }
  constexpr double kLargest = std::numeric_limits<double>::max();
  // Exponents far outside the range of a double are settled first: { 5, 10, 400 } becomes the
  // largest double, { -5, 10, 400 } its negative, and { 5, 10, -400 } becomes 0.
  if (base == 10 && exponent > std::numeric_limits<double>::max_exponent10) {
    value = std::copysign(kLargest, mantissa);
  } else if (base == 10 && exponent < std::numeric_limits<double>::min_exponent10) {
    value = 0;
  } else if (base == 10) {
    // The nearest number to what is written, which a product may miss.
    if (!read_number(digits + "e" + std::to_string(exponent), value)) {
      // Overflow ends here, as with { 17, 10, 308 }: the exponent passes the test above, but the
      // number is beyond the largest double, about 1.8e308.
      value = std::copysign(kLargest, mantissa);
    }
  } else {
    constexpr int64_t kMost = 100000;  // far beyond what a power of 2 can reach
    const auto power = static_cast<int32_t>(std::clamp(exponent, -kMost, kMost));
    // Zero is handled apart because 0 times an infinite power would be NaN, which the test below
    // doesn't catch. { 3, 2, 4 } gives 3 * 16 = 48.
    value = mantissa == 0 ? 0 : mantissa * Qel_Powi(2.0, power);
    if (std::isinf(value)) value = std::copysign(kLargest, mantissa);
  }
  return true;
}

bool read_primitive(AsnIo* stream, AsnType* type, int16_t kind, DataValue* value) {
  switch (kind) {
    case kAsnBoolean:
      // TRUE, FALSE and NULL are no tokens of their own; with their capital letters they arrive as
      // references.
      if (AsnLexWord(stream) != kAsnTokenReference ||
          (stream->token != "TRUE" && stream->token != "FALSE")) {
        return AsnIoErrorMsg(stream, kErrTextNoBoolean, {type});
      }
      value->bool_value = stream->token == "TRUE";
      return true;
    case kAsnInteger:
    case kAsnEnumerated:
    case kAsnBigInt:
      return read_integer(stream, type, kind, value);
    case kAsnNull:
      return (AsnLexWord(stream) == kAsnTokenReference && stream->token == "NULL") ||
             AsnIoErrorMsg(stream, kErrTextNoNull, {type});
    case kAsnReal:
      return read_real(stream, type, value->real_value);
    case kAsnOctetString: {
      // Octets and strings are gathered in a buffer of the stream, and the value then gets storage
      // newly made from it, which AsnKillValue releases.
      std::string& octets = stream->gathered;
      if (AsnLexWord(stream) != kAsnTokenApostrophe)
        return AsnIoErrorMsg(stream, kErrTextNoApostrophe, {type});
      if (!AsnLexReadOctets(stream, type, octets)) return false;
      value->pointer_value = asn_new_store(octets);
      return true;
    }
    // The string kinds end up here, since AsnTxtReadVal lets none but primitive kinds in.
    default: {
      std::string& text = stream->gathered;
      if (AsnLexWord(stream) != kAsnTokenQuote)
        return AsnIoErrorMsg(stream, kErrTextNoQuote, {type});
      if (!AsnLexReadString(stream, type, text)) return false;
      if (kind == kAsnStringStore) {
        // Works on the gathered text in place, so it has to come before the store is made from
        // that text.
        asn_make_printable(stream, text.data(), text.size());
        value->pointer_value = asn_new_store(text);
      } else {
        value->pointer_value = asn_new_string(stream, text);
      }
      return true;
    }
  }
}

}  // namespace

// `modules` and `type` matter at level 0 only; further in, the enclosing structure says what may
// come.
AsnType* AsnTxtReadId(AsnIo* stream, AsnModule* modules, AsnType* type) {
  if (stream->type_level == 0) {
    AsnType* found = type ? read_top_id(stream, type) : read_any_top_id(stream, modules);
    if (found) enter(stream, found);
    return found;
  }

  AsnLevel& enclosing = stream->type_stack[stream->type_level - 1];
  const AsnType* current = stream->type_stack[stream->type_level].type;
  const int16_t kind = enclosing.kind;
  int token = AsnLexWord(stream);
  // `current` is null before the first element, which therefore has no comma in front and may be
  // missing altogether, as in "{ }". After that a comma must follow, unless the structure closes.
  if (current && token == kAsnTokenComma) {
    token = AsnLexWord(stream);
  } else if (current && token != kAsnTokenClose) {
    return AsnIoErrorMsg(stream, kErrTextNoComma);
  }
  // A choice has no braces of its own, so this can't end one. `ended` tells the next AsnTxtReadVal
  // to close the structure instead of opening one, and the caller gets the same type as at its
  // start.
  if (token == kAsnTokenClose && kind != kAsnChoice) {
    enclosing.ended = true;
    return enclosing.type;
  }

  AsnType* elements = asn_elements(enclosing.type);
  if (asn_is_list(kind)) {
    // List items have no identifiers, so the token just read already belongs to the value and is
    // put back.
    stream->repeat_last = true;
    enter(stream, elements);
    return elements;
  }
  if (token == kAsnTokenEnd) return AsnIoErrorMsg(stream, kErrPrematureEnd);
  if (token != kAsnTokenIdentifier) return AsnIoErrorMsg(stream, kErrTextNoIdentifier);
  AsnType* element = AsnLexFindElement(stream, elements);
  if (!element) return AsnIoErrorMsg(stream, kErrTextNoSuchElement, {enclosing.type});
  // Just a sequence fixes the order of its elements; `current` is the one before, or null for the
  // first.
  if (kind == kAsnSequence && !asn_check_order(stream, enclosing.type, current, element)) {
    return nullptr;
  }
  enter(stream, element);
  return element;
}

int AsnTxtReadVal(AsnIo* stream, AsnType* type, DataValue* value) {
  const int16_t kind = AsnFindBaseIsa(type);
  const int level = stream->type_level;
  if (kind < 0) return asn_report_open_type(stream, type);
  // A choice is written as the name and value of its alternative alone, so the level changes but
  // no token is read.
  if (kind == kAsnChoice) return AsnTypeSetIndent(true, stream);
  if (asn_is_structure(kind)) {
    if (level > 0 && stream->type_stack[level - 1].ended) {
      // Fetched before the level goes back, after which another entry would be the current one.
      // The null passed below stands for the end of the sequence in place of a next element.
      const AsnType* last = stream->type_stack[level].type;
      if (kind == kAsnSequence && !asn_check_order(stream, type, last, nullptr)) return 0;
      AsnTypeSetIndent(false, stream);
      return kAsnEnd;
    }
    if (AsnLexWord(stream) != kAsnTokenOpen) return AsnIoErrorMsg(stream, kErrTextNoBrace);
    // The level may be refused, and then the caller gets 0 although the brace has been read.
    return AsnTypeSetIndent(true, stream) ? kAsnStart : 0;
  }
  if (!asn_is_primitive(kind)) return AsnIoErrorMsg(stream, kErrTextUnreadableType, {type});
  DataValue read{};
  if (!read_primitive(stream, type, kind, &read)) return 0;
  // Without a place for the value it is still read, since the input has to move past it, and its
  // storage is released at once.
  if (value) {
    *value = read;
  } else {
    AsnKillValue(type, &read);
  }
  // A choice holds one value and has no closing brace to wait for, so its level is left as soon as
  // that value is read.
  if (level > 0 && stream->type_stack[level - 1].kind == kAsnChoice) {
    AsnTypeSetIndent(false, stream);
  }
  return 1;
}

}  // namespace quorl
