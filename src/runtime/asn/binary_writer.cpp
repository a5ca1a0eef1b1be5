/*
 * Encodes one value per call and appends it to the stream's output. A call first has the value
 * validated against the type tree, then gathers tags and length in a small buffer and adds the
 * content last. Structures and own tags open with an indefinite length, so nothing is measured
 * ahead. Each such length needs one end mark later, and the type stack tells which marks are due
 * when a value ends.
 */
#include "runtime/asn/binary_writer.h"

#include <cstdio>
#include <cstring>
#include <span>
#include <string>
#include <string_view>

#include "runtime/asn/printable.h"
#include "runtime/asn/stream.h"
#include "runtime/asn/stream_errors.h"
#include "runtime/asn/type_stack.h"
#include "runtime/asn/type_tree.h"
#include "runtime/byte_store.h"

namespace quorl {
namespace {

constexpr uint8_t kConstructed = 0x20;

// The tags and the length of a value, put together before they go to the output.
class Head {
 public:
  // There is no check for space, as the longest head takes 18 octets: own tag 4 and its length 1,
  // built-in tag 4, then a length of 9, or one of 1 with 8 octets of integer.
  void put(int octet) { octets_[size_++] = static_cast<char>(octet); }
  operator std::string_view() const { return {octets_, size_}; }

 private:
  char octets_[32];
  size_t size_ = 0;
};

// Numbers up to 30 share the first octet with the class. Larger ones follow in groups of seven
// bits, high group first, with the top bit set on all but the last: class 0x80, constructed,
// number 200 gives BF 81 48. Three groups hold numbers below 2097152.
void put_tag(Head& head, const AsnType* type, uint8_t constructed) {
  const int first = type->tag_class | constructed;
  const int number = type->tag_number;
  if (number < 31) return head.put(first | number);
  head.put(first | 0x1F);
  if (number >= 128 * 128) head.put(0x80 | number >> 14);
  if (number >= 128) head.put(0x80 | (number >> 7 & 0x7F));
  head.put(number & 0x7F);
}

constexpr int kIndefinite = 0x80;
// The size is given because a view of the bare literal would end at its first zero octet and be
// empty.
constexpr std::string_view kEndMark("\0\0", 2);

// The tag that an element has around its value.
bool has_own_tag(const AsnType* type) { return type->tag_class >= kAsnApplication; }
void AsnEnBinTags(Head& head, const AsnType* type) {
  if (!has_own_tag(type)) return;
  put_tag(head, type, kConstructed);
  head.put(kIndefinite);
}

// From 128 on, the first octet counts the length octets that follow: 300 becomes 82 01 2C.
void AsnEnBinLen(Head& head, size_t length) {
  if (length < 128) return head.put(static_cast<int>(length));
  int octets = 1;
  while (length >> 8 * octets) ++octets;
  head.put(0x80 | octets);
  while (octets--) head.put(static_cast<int>(length >> 8 * octets & 0xFF));
}

// Closes the tags of the value at a level, and of every CHOICE that ends with it.
void close_tags(AsnIo* stream, int level) {
  const AsnLevel* at = &stream->type_stack[level];
  if (has_own_tag(at->type)) stream->output += kEndMark;
  // No call ends a CHOICE by itself: it ends with its alternative, and nested ones end together. A
  // structure stops the loop, since more elements may follow in it.
  for (; level > 0 && at[-1].kind == kAsnChoice; --level) {
    if (has_own_tag((--at)->type)) stream->output += kEndMark;
  }
}

void put_value(AsnIo* stream, Head& head, const AsnType* built_in, std::string_view content) {
  put_tag(head, built_in, 0);
  AsnEnBinLen(head, content.size());
  stream->output += head;
  stream->output += content;
}

// The shortest two's complement, high octet first.
void AsnEnBinInteger(AsnIo* stream, Head& head, const AsnType* built_in, int64_t value) {
  // Octets are added until all bits from the sign bit up are equal. 128 >> 7 is 1, so 128 takes
  // two octets, 00 80; -128 >> 7 is -1, so one is enough, 80.
  int octets = 1;
  while (octets < 8 && value >> (8 * octets - 1) != 0 && value >> (8 * octets - 1) != -1) ++octets;
  put_tag(head, built_in, 0);
  head.put(octets);
  while (octets--) head.put(static_cast<int>(value >> 8 * octets & 0xFF));
  stream->output += head;
}

void AsnEnBinReal(AsnIo* stream, Head& head, const AsnType* built_in, double value) {
  char text[40] = "";  // a zero octet, then decimal text
  // Six significant digits are kept: 3.14159265 goes out as 3.14159.
  const int length = std::snprintf(text + 1, sizeof text - 1, "%lg", value);
  put_value(stream, head, built_in, {text, static_cast<size_t>(length) + 1});
}

bool put_primitive(AsnIo* stream, Head& head, const AsnType* built_in, const DataValue* value) {
  switch (built_in->kind) {
    case kAsnBoolean:
      AsnEnBinInteger(stream, head, built_in, value->bool_value);
      return true;
    case kAsnInteger:
    case kAsnEnumerated:
      AsnEnBinInteger(stream, head, built_in, value->int_value);
      return true;
    case kAsnBigInt:
      AsnEnBinInteger(stream, head, built_in, value->bigint_value);
      return true;
    case kAsnNull:
      put_value(stream, head, built_in, {});
      return true;
    case kAsnReal:
      AsnEnBinReal(stream, head, built_in, value->real_value);
      return true;
    case kAsnOctetString:
    case kAsnStringStore: {
      const auto* store = static_cast<const ByteStore*>(value->pointer_value);
      // A null store is written as a value of length 0, not left out.
      const auto bytes = store ? store->bytes() : std::span<const uint8_t>();
      put_value(stream, head, built_in,
                {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
      return true;
    }
    default: {
      if (!asn_is_string(built_in->kind)) return false;
      auto* text = static_cast<char*>(value->pointer_value);
      const size_t length = text ? std::strlen(text) : 0;
      // The record's own text is corrected too, so that record and file agree.
      if (length) asn_make_printable(stream, text, length);
      put_value(stream, head, built_in, {text, length});
      return true;
    }
  }
}

}  // namespace

bool AsnBinWrite(AsnIo* stream, AsnType* type, const DataValue* value) {
  if (!AsnTypeValidateOut(stream, type, value)) return false;
  if (stream->output.size() >= kAsnBlockSize) AsnIoWriteBlock(stream);
  const AsnType* built_in = AsnFindBaseType(type)->refers_to;
  const int16_t kind = built_in->kind;
  const int level = stream->type_level;
  const bool is_structure = asn_is_structure(kind);

  // The structure itself lies at level - 1. Its end mark precedes that of its own tag, which lies
  // around it, so a tagged SEQUENCE ends in four zero octets.
  if (is_structure && value->int_value == kAsnEnd) {
    stream->output += kEndMark;
    close_tags(stream, level - 1);
    return AsnTypeSetIndent(false, stream);
  }
  if (is_structure && value->int_value != kAsnStart) return AsnIoErrorMsg(stream, kErrEndTooLate);

  Head head;
  AsnEnBinTags(head, type);
  if (is_structure) {
    put_tag(head, built_in, kConstructed);
    head.put(kIndefinite);
  }
  if (is_structure || kind == kAsnChoice) {
    stream->output += head;
    return AsnTypeSetIndent(true, stream);
  }
  if (!put_primitive(stream, head, built_in, value)) {
    return AsnIoErrorMsg(stream, kErrUnwritableType, {type});
  }
  close_tags(stream, level);
  if (level > 0 && stream->type_stack[level - 1].kind == kAsnChoice) {
    AsnTypeSetIndent(false, stream);
  }
  return true;
}

}  // namespace quorl
