/*
 * Passes each read or write on to the text or binary functions, by the mode of the stream, and
 * keeps what both have in common. When reading, id_pending makes sure that identifying an element
 * and reading its value alternate. When writing, starts, ends and choices are turned into ordinary
 * values for AsnWrite. Explore callbacks are called from here too: after a value has been read,
 * but before one is written.
 */
#include "runtime/asn/element_io.h"

#include <string>

#include "runtime/asn/binary_reader.h"
#include "runtime/asn/binary_writer.h"
#include "runtime/asn/explore.h"
#include "runtime/asn/stream.h"
#include "runtime/asn/stream_errors.h"
#include "runtime/asn/text_reader.h"
#include "runtime/asn/text_writer.h"
#include "runtime/asn/type_stack.h"
#include "runtime/errors/error_post.h"

namespace quorl {
namespace {

int read_value(AsnIo* stream, AsnType* type, DataValue* value) {
  // Text is tested first, so it wins if both bits are set. With neither, reading fails with -1.
  const int result = stream->mode & kAsnText     ? AsnTxtReadVal(stream, type, value)
                     : stream->mode & kAsnBinary ? AsnBinReadVal(stream, type, value)
                                                 : -1;
  if (value && result > 1) value->int_value = result;  // the start or end of a structure
  return result;
}

// Shows a record and a choice number to explore callbacks while a value is written.
class Shown {
 public:
  Shown(AsnIo* stream, const void* record, int16_t choice) : context_(stream->explore_context) {
    if (!context_) return;
    context_->record = record;
    context_->choice = choice;
  }
  ~Shown() {
    // Clearing keeps a later callback from seeing a record that no longer belongs to the value
    // being written.
    if (!context_) return;
    context_->record = nullptr;
    context_->choice = kAsnNoChoice;
  }
  Shown(const Shown&) = delete;
  Shown& operator=(const Shown&) = delete;

 private:
  AsnExpOptContext* context_;
};

bool write_mark(AsnIo* stream, AsnType* type, const void* record, int32_t mark) {
  const Shown shown(stream, record, kAsnNoChoice);
  DataValue value{};
  value.int_value = mark;
  return AsnWrite(stream, type, &value);
}

}  // namespace

AsnType* AsnReadId(AsnIo* stream, AsnModule* modules, AsnType* type) {
  if (stream->id_pending) AsnIoErrorMsg(stream, kErrNoValueBeforeId);
  AsnType* found = stream->mode & kAsnText     ? AsnTxtReadId(stream, modules, type)
                   : stream->mode & kAsnBinary ? AsnBinReadId(stream, type)
                                               : nullptr;
  // A null result also clears the mark, so reading a value after a failed or finished search is
  // reported.
  stream->id_pending = found;
  return found;
}

int AsnReadVal(AsnIo* stream, AsnType* type, DataValue* value) {
  if (!stream->id_pending) AsnIoErrorMsg(stream, kErrNoIdBeforeValue);
  stream->id_pending = false;
  if (!stream->explore_options) return read_value(stream, type, value);

  // Reading changes the open levels, by which the callbacks are chosen.
  const int level = stream->type_level;
  // The value isn't known yet, so the end of a structure is told by the flag on its open level.
  // AsnCheckExpOpt can look at the value instead.
  const bool is_end =
      asn_is_structure(AsnFindBaseIsa(type)) && level > 0 && stream->type_stack[level - 1].ended;
  const auto options = asn_matching_options(stream, type, is_end);
  const int result = read_value(stream, type, value);
  DataValue mark{};
  mark.int_value = result;
  // Callbacks get a mark of their own for starts and ends, since the caller may have passed no
  // value. For other values they get the caller's pointer, which may be null.
  if (result > 0) asn_call_options(stream, options, type, result > 1 ? &mark : value);
  return result;
}

// A plain value leaves the level as it was and ends the loop at once. A structure raises it, say
// from 3 to 4, and the loop reads on through all inner elements until the end mark brings it back
// to 3.
bool AsnSkipValue(AsnIo* stream, AsnType* type) {
  const int level = stream->type_level;
  for (;;) {
    if (AsnReadVal(stream, type, nullptr) <= 0) return false;
    if (stream->type_level <= level) return true;
    type = AsnReadId(stream, nullptr, type);
    if (!type) return false;
  }
}

bool AsnWrite(AsnIo* stream, AsnType* type, const DataValue* value) {
  // Once the stream has failed, every later write is refused, so a writer may check the result at
  // its end.
  if (stream->failed) return false;
  if (stream->explore_options) AsnCheckExpOpt(stream, type, value);
  const bool written = stream->mode & kAsnText     ? AsnTxtWrite(stream, type, value)
                       : stream->mode & kAsnBinary ? AsnBinWrite(stream, type, value)
                                                   : false;
  // The stream is checked again because AsnBinWrite ignores the result of writing out a block.
  return written && !stream->failed;
}

bool AsnWriteEx(AsnIo* stream, AsnType* type, const DataValue* value,
                bool (*stream_func)(void* pointer, AsnIo* stream)) {
  // Binary form is refused: there the length stands before the content, but stream_func only
  // produces the content as it goes.
  if (stream->failed || !(stream->mode & kAsnText)) return false;
  if (stream->explore_options) AsnCheckExpOpt(stream, type, value);
  return AsnTxtWriteEx(stream, type, value, stream_func) && !stream->failed;
}

bool AsnOpenStruct(AsnIo* stream, AsnType* type, const void* record) {
  return write_mark(stream, type, record, kAsnStart);
}

bool AsnCloseStruct(AsnIo* stream, AsnType* type, const void* record) {
  int level = stream->type_level - 1;
  while (level > 0 && stream->type_stack[level].kind == kAsnChoice) --level;
  if (level < 0) return AsnIoErrorMsg(stream, kErrNothingOpen);
  const AsnType* open = stream->type_stack[level].type;
  if (open != type) return AsnIoErrorMsg(stream, kErrCloseMismatch, {type, open});
  return write_mark(stream, type, record, kAsnEnd);
}

// The number reaches only the callbacks. In the output, the alternative written next shows what
// was chosen.
bool AsnWriteChoice(AsnIo* stream, AsnType* type, int16_t choice, const void* record) {
  const Shown shown(stream, record, choice);
  const DataValue none{};
  return AsnWrite(stream, type, &none);
}

int16_t AsnGetLevel(const AsnIo* stream) { return static_cast<int16_t>(stream->type_level); }

void AsnNullValueMsg(AsnIo* stream, const AsnType* node) {
  std::string path = AsnTypeDumpStack(stream);
  if (node) {
    // The current element, in brackets, is the one before the one that is missing.
    if (path.ends_with('>')) path.erase(path.rfind('<'));
    if (!path.empty() && !path.ends_with('.')) path += '.';
    path += AsnErrGetTypeName(node->name);
  }
  constexpr int kContext = 67;
  Qel_ErrPost(kContext, 1, "NULL value passed to object loader for %s", path.c_str());
}

}  // namespace quorl
