#include "runtime/asn/binary_writer.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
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

void put(AsnIo* stream, int octet) { stream->output += static_cast<char>(octet); }

void put_tag(AsnIo* stream, const AsnType* type, uint8_t constructed) {
  const int first = type->tag_class | constructed;
  const int number = type->tag_number;
  if (number < 31) {
    put(stream, first | number);
    return;
  }
  put(stream, first | 0x1F);
  if (number >= 128 * 128) put(stream, 0x80 | number >> 14);
  if (number >= 128) put(stream, 0x80 | (number >> 7 & 0x7F));
  put(stream, number & 0x7F);
}

void AsnEnBinStartIndef(AsnIo* stream) { put(stream, 0x80); }
void AsnEnBinEndIndef(AsnIo* stream) { stream->output.append(2, '\0'); }

void AsnEnBinLen(AsnIo* stream, size_t length) {
  if (length < 128) {
    put(stream, static_cast<int>(length));
    return;
  }
  int octets = 1;
  while (length >> 8 * octets) ++octets;
  put(stream, 0x80 | octets);
  while (octets--) put(stream, static_cast<int>(length >> 8 * octets & 0xFF));
}

// The tag that an element has around its value.
bool has_own_tag(const AsnType* type) { return type->tag_class >= kAsnApplication; }
void AsnEnBinTags(AsnIo* stream, const AsnType* type) {
  if (!has_own_tag(type)) return;
  put_tag(stream, type, kConstructed);
  AsnEnBinStartIndef(stream);
}

// Closes the tags of the value at a level, and of every CHOICE that ends with it.
void close_tags(AsnIo* stream, int level) {
  const auto& stack = stream->type_stack;
  if (has_own_tag(stack[level].type)) AsnEnBinEndIndef(stream);
  while (level > 0 && AsnFindBaseIsa(stack[level - 1].type) == kAsnChoice) {
    if (has_own_tag(stack[--level].type)) AsnEnBinEndIndef(stream);
  }
}

void put_value(AsnIo* stream, const AsnType* built_in, std::string_view content) {
  put_tag(stream, built_in, 0);
  AsnEnBinLen(stream, content.size());
  stream->output += content;
}

// The shortest two's complement, high octet first.
void put_integer(AsnIo* stream, const AsnType* built_in, int64_t value) {
  char octets[8];
  int count = 0;
  int64_t rest = value;
  do {
    octets[7 - count++] = static_cast<char>(rest);
    rest >>= 8;
  } while (rest != (octets[8 - count] < 0 ? -1 : 0));
  put_value(stream, built_in, {octets + 8 - count, static_cast<size_t>(count)});
}

void put_real(AsnIo* stream, const AsnType* built_in, double value) {
  char text[40] = "";  // a zero octet, then decimal text
  const int length = std::snprintf(text + 1, sizeof text - 1, "%lg", value);
  put_value(stream, built_in, {text, static_cast<size_t>(length) + 1});
}

// The record's own text is corrected too, so that record and file agree.
void put_string(AsnIo* stream, const AsnType* built_in, char* text) {
  const size_t length = text ? std::strlen(text) : 0;
  if (length) asn_make_printable(stream, text, length);
  put_value(stream, built_in, {text ? text : "", length});
}

void put_store(AsnIo* stream, const AsnType* built_in, const ByteStore* store) {
  if (!store) return put_value(stream, built_in, {});
  const auto bytes = store->bytes();
  put_value(stream, built_in, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

bool put_primitive(AsnIo* stream, const AsnType* built_in, const DataValue* value) {
  switch (built_in->kind) {
    case kAsnBoolean:
      put_value(stream, built_in, value->bool_value ? "\1" : std::string_view("\0", 1));
      return true;
    case kAsnInteger:
    case kAsnEnumerated:
      put_integer(stream, built_in, value->int_value);
      return true;
    case kAsnBigInt:
      put_integer(stream, built_in, value->bigint_value);
      return true;
    case kAsnNull:
      put_value(stream, built_in, {});
      return true;
    case kAsnReal:
      put_real(stream, built_in, value->real_value);
      return true;
    case kAsnOctetString:
    case kAsnStringStore:
      put_store(stream, built_in, static_cast<const ByteStore*>(value->pointer_value));
      return true;
    default:
      if (!asn_is_string(built_in->kind)) return false;
      put_string(stream, built_in, static_cast<char*>(value->pointer_value));
      return true;
  }
}

void close_structure(AsnIo* stream, AsnType* type) {
  AsnEnBinEndIndef(stream);
  close_tags(stream, stream->type_level - 1);
  AsnTypeSetIndent(false, stream, type);
}

}  // namespace

bool AsnBinWrite(AsnIo* stream, AsnType* type, const DataValue* value) {
  if (!AsnTypeValidateOut(stream, type, value)) return false;
  const AsnType* built_in = AsnFindBaseType(type)->refers_to;
  const int16_t kind = built_in->kind;
  const int level = stream->type_level;
  if (stream->output.size() >= kAsnBlockSize) AsnIoWriteBlock(stream);

  if (asn_is_structure(kind)) {
    if (value->int_value == kAsnEnd) {
      close_structure(stream, type);
      return true;
    }
    if (value->int_value != kAsnStart) {
      return AsnIoErrorMsg(stream, kErrEndTooLate);
    }
    AsnEnBinTags(stream, type);
    put_tag(stream, built_in, kConstructed);
    AsnEnBinStartIndef(stream);
    return AsnTypeSetIndent(true, stream, type);
  }
  AsnEnBinTags(stream, type);
  if (kind == kAsnChoice) return AsnTypeSetIndent(true, stream, type);
  if (!put_primitive(stream, built_in, value)) {
    return AsnIoErrorMsg(stream, kErrUnwritableType, {type});
  }
  close_tags(stream, level);
  if (level > 0 && AsnFindBaseIsa(stream->type_stack[level - 1].type) == kAsnChoice) {
    AsnTypeSetIndent(false, stream, type);
  }
  return true;
}

}  // namespace quorl
