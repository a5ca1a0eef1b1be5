#include "runtime/asn/binary_reader.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <string>
#include <string_view>

#include "runtime/asn/printable.h"
#include "runtime/asn/stream.h"
#include "runtime/asn/stream_errors.h"
#include "runtime/asn/type_stack.h"
#include "runtime/asn/type_tree.h"
#include "runtime/byte_store.h"
#include "runtime/memory.h"
#include "runtime/text/text_number.h"

namespace quorl {
namespace {

constexpr int64_t kIndefinite = -1;

int64_t position(const AsnIo* stream) {
  return stream->end_position - (stream->end - stream->next);
}

bool at_input_end(AsnIo* stream) { return stream->next == stream->end && !AsnIoReadBlock(stream); }

// The next octet, or -1 at the end of the input.
int next_octet(AsnIo* stream) {
  if (at_input_end(stream)) return -1;
  return static_cast<uint8_t>(*stream->next++);
}

// The rest of a tag number of 31 or more: base 128, high digits first. A number that no type can
// have stays too large, and so matches none.
int32_t long_tag_number(AsnIo* stream) {
  int32_t number = 0;
  int octet;
  do {
    octet = next_octet(stream);
    if (octet < 0) return -1;
    number = std::min(number, 1 << 16) * 128 + (octet & 0x7F);
  } while (octet & 0x80);
  return number;
}

// A length that follows in so many octets; kept below the largest that can be added to a position.
int64_t long_length(AsnIo* stream, int octets) {
  constexpr int64_t kMost = std::numeric_limits<int64_t>::max() / 1024;
  int64_t length = 0;
  while (octets--) {
    const int octet = next_octet(stream);
    if (octet < 0) return -2;
    length = std::min(length * 256 + octet, kMost);
  }
  return length;
}

// A tag with its length, in any form; false when the input ends in it.
bool scan_long_tag(AsnIo* stream) {
  const int64_t start = position(stream);
  const int first = next_octet(stream);
  stream->last_class = first & 0xC0;
  stream->last_tag = first & 0x1F;
  if (stream->last_tag == 0x1F) stream->last_tag = long_tag_number(stream);
  const int length = next_octet(stream);
  stream->last_length = length <= 0x80 ? length : long_length(stream, length - 0x80);
  if (length == 0x80) stream->last_length = kIndefinite;
  stream->last_header_size = static_cast<int>(position(stream) - start);
  return length >= 0 && stream->last_length >= kIndefinite;
}

// Reads one tag with its length into the last_... fields, or takes back the last one. `limit` is
// where the enclosing value ends. False, after a message, for a value that is cut off.
bool AsnDeBinScanTag(AsnIo* stream, int64_t limit) {
  if (stream->repeat_last) {
    stream->repeat_last = false;
    return true;
  }
  const char* start = stream->next;
  if (stream->end - start >= 2 && (start[0] & 0x1F) != 0x1F &&
      static_cast<uint8_t>(start[1]) <= 0x80) {  // nearly always
    stream->last_class = start[0] & 0xC0;
    stream->last_tag = start[0] & 0x1F;
    stream->last_length = start[1] & 0x80 ? kIndefinite : start[1];
    stream->last_header_size = 2;
    stream->next += 2;
  } else if (!scan_long_tag(stream)) {
    return AsnIoErrorMsg(stream, kErrPrematureEnd);
  }
  if (position(stream) + std::max<int64_t>(stream->last_length, 0) > limit) {
    return AsnIoErrorMsg(stream, kErrLengthExceeded, {stream->type_level});
  }
  return true;
}

// Goes past an end mark, two zero octets, if one comes next.
bool take_end_mark(AsnIo* stream) {
  while (stream->end - stream->next < 2) {
    if (!AsnIoReadBlock(stream)) return false;
  }
  if (stream->next[0] || stream->next[1]) return false;
  stream->next += 2;
  return true;
}

bool has_tag(const AsnIo* stream, const AsnType* type) {
  return stream->last_class == type->tag_class && stream->last_tag == type->tag_number;
}

// The built-in type whose tag the value itself has.
const AsnType* built_in(AsnType* type) {
  const AsnType* base = AsnFindBaseType(type);
  return base ? base->refers_to : nullptr;
}

// Can the last tag be that of an element without a tag of its own? Any alternative of a CHOICE may
// follow; which, shows later. So does an import that is still open: its unit may be loaded on the
// way to its value.
bool begins_value(const AsnIo* stream, AsnType* element) {
  const AsnType* type = built_in(element);
  return !type || type->kind == kAsnChoice || has_tag(stream, type);
}

AsnType* AsnDeBinFindElement(const AsnIo* stream, AsnType* structure) {
  const AsnType* base = AsnFindBaseType(structure);
  if (stream->last_class == kAsnContext && stream->last_tag < base->member_row) {
    return base->members + stream->last_tag;
  }
  AsnType* element = base->members;
  while (element && !has_tag(stream, element) &&
         !(element->tag_class == kAsnUntagged && begins_value(stream, element))) {
    element = element->next;
  }
  return element;
}

// Makes an element the current one. If it has no tag of its own it begins with that of its value,
// which so is read again.
AsnType* enter(AsnIo* stream, AsnType* element, int64_t limit) {
  AsnLevel& current = stream->type_stack[stream->type_level];
  current.type = element;
  current.kind = AsnFindBaseIsa(element);
  current.ended = false;
  current.limit = limit;
  if (element->tag_class == kAsnUntagged || stream->type_level == 0) {
    stream->repeat_last = true;
    current.tag_end = AsnLevel::kNoTag;
  } else if (stream->last_length == kIndefinite) {
    current.tag_end = AsnLevel::kOpenEnd;
  } else {
    current.tag_end = current.limit = position(stream) + stream->last_length;
  }
  return element;
}

AsnType* read_top_id(AsnIo* stream, AsnType* type) {
  if (!type) {
    return AsnIoErrorMsg(stream, kErrNoType);
  }
  constexpr int64_t kNoLimit = std::numeric_limits<int64_t>::max();
  stream->type_stack[0] = {};
  if (!stream->repeat_last && at_input_end(stream)) return nullptr;
  if (!AsnDeBinScanTag(stream, kNoLimit)) return nullptr;
  const AsnType* base = built_in(type);
  const bool matches =
      base && (base->kind == kAsnChoice ? AsnDeBinFindElement(stream, type) != nullptr
                                        : has_tag(stream, base));
  if (!matches) {
    return AsnIoErrorMsg(stream, kErrTagMismatch, {type});
  }
  return enter(stream, type, kNoLimit);
}

// Reads up to the end of the tag that an element has around its value.
bool close_tag(AsnIo* stream, const AsnLevel& level) {
  if (level.tag_end == AsnLevel::kNoTag) return true;
  const bool closed = level.tag_end == AsnLevel::kOpenEnd ? take_end_mark(stream)
                                                          : position(stream) == level.tag_end;
  return closed || AsnIoErrorMsg(stream, kErrEndMissing, {level.type});
}

// Closes the value at a level, and every CHOICE that ends with it.
bool close_value(AsnIo* stream, int level) {
  const auto& stack = stream->type_stack;
  if (!close_tag(stream, stack[level])) return false;
  while (level > 0 && stack[level - 1].kind == kAsnChoice) {
    if (!close_tag(stream, stack[--level])) return false;
  }
  return true;
}

int open_structure(AsnIo* stream) {
  AsnLevel& level = stream->type_stack[stream->type_level];
  if (stream->last_length == kIndefinite) {
    level.value_end = AsnLevel::kOpenEnd;
  } else {
    level.value_end = level.limit = position(stream) + stream->last_length;
  }
  return AsnTypeSetIndent(true, stream) ? kAsnStart : 0;
}

int close_structure(AsnIo* stream, AsnType* type, int16_t kind) {
  const int level = stream->type_level;
  if (kind == kAsnSequence &&
      !asn_check_order(stream, type, stream->type_stack[level].type, nullptr)) {
    return 0;
  }
  if (!close_value(stream, level - 1)) return 0;
  AsnTypeSetIndent(false, stream);
  return kAsnEnd;
}

// The content octets of the value whose tag was read last, in one piece that is good until the next
// read. What does not lie in the buffer is gathered as it arrives: the length may be a lie.
const char* read_content(AsnIo* stream) {
  const auto length = static_cast<size_t>(stream->last_length);
  const char* content = stream->next;
  if (static_cast<size_t>(stream->end - stream->next) >= length) {
    stream->next += length;
    return content;
  }
  std::string& gathered = stream->gathered;
  gathered.clear();
  while (gathered.size() < length) {
    if (at_input_end(stream)) {
      return AsnIoErrorMsg(stream, kErrPrematureEnd);
    }
    const size_t part = std::min<size_t>(stream->end - stream->next, length - gathered.size());
    gathered.append(stream->next, part);
    stream->next += part;
  }
  return gathered.data();
}

// Two's complement, high octet first. False for a number that doesn't fit; more octets than needed
// only repeat the sign.
template <class Integer>
bool integer_from(std::string_view content, Integer& value) {
  const Integer sign = !content.empty() && static_cast<int8_t>(content[0]) < 0 ? -1 : 0;
  while (content.size() > sizeof value && static_cast<int8_t>(content[0]) == sign) {
    content.remove_prefix(1);
  }
  auto bits = static_cast<std::make_unsigned_t<Integer>>(sign);
  for (char c : content) bits = bits << 8 | static_cast<uint8_t>(c);
  value = static_cast<Integer>(bits);
  return content.size() <= sizeof value && (value < 0) == (sign < 0);
}

// Digits with or without a point. One division of two exact numbers gives the nearest one.
bool plain_decimal(std::string_view text, double& value) {
  constexpr std::array kPowers = {1e0, 1e1, 1e2,  1e3,  1e4,  1e5,  1e6, 1e7,
                                  1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14};
  if (text.empty() || text.size() > kPowers.size()) return false;
  int64_t digits = 0;
  size_t decimals = 0, behind_point = 0;
  for (const char c : text) {
    if (c >= '0' && c <= '9') {
      digits = digits * 10 + (c - '0');
      decimals += behind_point;
    } else if (c == '.' && behind_point == 0) {
      behind_point = 1;
    } else {
      return false;
    }
  }
  value = static_cast<double>(digits) / kPowers[decimals];
  return true;
}

// Decimal text behind a zero octet.
bool real_from(std::string_view content, double& value) {
  constexpr size_t kLongest = 100;
  if (content.empty() || content[0] != 0 || content.size() > kLongest) return false;
  if (plain_decimal(content.substr(1), value)) return true;
  const char* text = content.data() + 1;
  const char* end = content.data() + content.size();
  while (text < end && (*text == ' ' || *text == '+')) ++text;
  if (text == end) return false;
  const char* e = std::find_if(text, end, [](char c) { return c == 'e' || c == 'E'; });
  const bool is_small = end - e > 1 && e[1] == '-';
  int exponent = 0;
  if (e != end) std::from_chars(e + (end - e > 1 && e[1] == '+' ? 2 : 1), end, exponent);
  value = 0;
  if (exponent < std::numeric_limits<double>::min_exponent10) return true;
  const bool does_not_fit = exponent > std::numeric_limits<double>::max_exponent10 ||
                            real_from_chars(text, end, value).ec == std::errc::result_out_of_range;
  if (does_not_fit && !is_small) {
    value = std::copysign(std::numeric_limits<double>::max(), *text == '-' ? -1 : 1);
  }
  return true;
}

bool read_primitive(AsnIo* stream, AsnType* type, int16_t kind, DataValue* value) {
  // A length beyond 2 GiB is refused here, because no record can hold it.
  if (stream->last_length > std::numeric_limits<int32_t>::max() - 1) {
    return AsnIoErrorMsg(stream, kErrPrematureEnd);
  }
  const char* octets = read_content(stream);
  if (!octets) return false;
  const std::string_view content(octets, static_cast<size_t>(stream->last_length));
  switch (kind) {
    case kAsnBoolean:
      if (content.size() != 1) return AsnIoErrorMsg(stream, kErrBooleanLength, {type});
      value->bool_value = content[0] != 0;
      return true;
    case kAsnInteger:
      return integer_from(content, value->int_value) || asn_refuse_number(stream, type);
    case kAsnEnumerated: {
      int32_t number = 0;
      if (!integer_from(content, number)) return asn_refuse_number(stream, type);
      const AsnValueNode* named = asn_named_values(type);
      while (named && named->number != number) named = named->next;
      if (!named) {
        return AsnIoErrorMsg(stream, kErrInvalidEnumerated, {number, type});
      }
      value->int_value = number;
      return true;
    }
    case kAsnBigInt:
      return integer_from(content, value->bigint_value) || asn_refuse_number(stream, type);
    case kAsnNull:
      return content.empty() || AsnIoErrorMsg(stream, kErrNullLength, {type});
    case kAsnReal:
      return real_from(content, value->real_value) ||
             AsnIoErrorMsg(stream, kErrRealNotDecimal, {type});
    case kAsnOctetString:
    case kAsnStringStore:
      value->pointer_value = asn_new_store(content);
      return true;
    default:
      value->pointer_value = asn_new_string(stream, content);
      return true;
  }
}

}  // namespace

AsnType* AsnBinReadId(AsnIo* stream, AsnType* type) {
  if (stream->type_level == 0) return read_top_id(stream, type);
  AsnLevel& enclosing = stream->type_stack[stream->type_level - 1];
  const AsnType* current = stream->type_stack[stream->type_level].type;
  const int16_t kind = enclosing.kind;
  if (kind != kAsnChoice &&
      (enclosing.value_end == AsnLevel::kOpenEnd ? take_end_mark(stream)
                                                 : enclosing.value_end == position(stream))) {
    enclosing.ended = true;
    return enclosing.type;
  }
  if (!AsnDeBinScanTag(stream, enclosing.limit)) return nullptr;

  if (asn_is_list(kind)) {
    AsnType* element = asn_elements(enclosing.type);
    if (!element || !begins_value(stream, element)) {
      return AsnIoErrorMsg(stream, kErrListTagMismatch, {enclosing.type});
    }
    return enter(stream, element, enclosing.limit);
  }
  AsnType* element = AsnDeBinFindElement(stream, enclosing.type);
  if (!element) return AsnIoErrorMsg(stream, kErrNoSuchElement, {enclosing.type});
  if (kind == kAsnSequence && !asn_check_order(stream, enclosing.type, current, element)) {
    return nullptr;
  }
  return enter(stream, element, enclosing.limit);
}

int AsnBinReadVal(AsnIo* stream, AsnType* type, DataValue* value) {
  const AsnType* base = built_in(type);
  if (!base) return asn_report_open_type(stream, type);
  const int16_t kind = base->kind;
  const int level = stream->type_level;
  if (kind == kAsnChoice) return AsnTypeSetIndent(true, stream);
  if (asn_is_structure(kind) && level > 0 && stream->type_stack[level - 1].ended) {
    return close_structure(stream, type, kind);
  }
  if (!asn_is_structure(kind) && !asn_is_primitive(kind))
    return AsnIoErrorMsg(stream, kErrUnreadableType, {type});

  if (!AsnDeBinScanTag(stream, stream->type_stack[level].limit)) return 0;
  if (!has_tag(stream, base)) return AsnIoErrorMsg(stream, kErrTagMismatch, {type});
  if (asn_is_structure(kind)) return open_structure(stream);
  if (stream->last_length == kIndefinite) return AsnIoErrorMsg(stream, kErrUnreadableType, {type});

  DataValue read{};
  const bool complete = read_primitive(stream, type, kind, &read) && close_value(stream, level);
  if (!complete || !value) AsnKillValue(type, &read);
  if (!complete) return 0;
  if (value) *value = read;
  if (level > 0 && stream->type_stack[level - 1].kind == kAsnChoice) {
    AsnTypeSetIndent(false, stream);
  }
  return 1;
}

void AsnBinReadNumbers(AsnIo* stream, std::vector<double>* numbers) {
  constexpr size_t kHeader = 2;  // a tag and a length, an octet each
  const AsnLevel& level = stream->type_stack[stream->type_level];
  const AsnType* type = built_in(level.type);
  if (level.tag_end != AsnLevel::kNoTag || stream->repeat_last) return;
  const int64_t room = std::min(stream->end - stream->next, level.limit - position(stream));
  std::string_view rest(stream->next, static_cast<size_t>(std::max<int64_t>(room, 0)));
  while (rest.size() >= kHeader && rest[0] == static_cast<char>(type->tag_number)) {
    const auto length = static_cast<uint8_t>(rest[1]);
    if (length >= 0x80 || rest.size() - kHeader < length) break;
    const std::string_view content = rest.substr(kHeader, length);
    double value = 0;
    int32_t integer = 0;
    if (!(type->kind == kAsnInteger ? integer_from(content, integer) : real_from(content, value))) {
      break;
    }
    if (type->kind == kAsnInteger) value = integer;
    numbers->push_back(value);
    rest.remove_prefix(kHeader + length);
  }
  stream->next = rest.data();
}

}  // namespace quorl
