/*
 * Makes, refills, flushes, resets and closes value streams, all of which come from one
 * constructor. Readers see input as the bytes between next and end, which lie either in the
 * stream's own buffer, filled piece by piece, or directly in the caller's memory. Output collects
 * in one string and goes in blocks to a write hook or the file; memory and byte store streams are
 * built on such hooks. Once a write has failed, no more output is handed on, even after a reset.
 * Closing and resetting first finish pending output, so its target must still exist then.
 */
#include "runtime/asn/stream.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "runtime/asn/explore.h"
#include "runtime/asn/stream_errors.h"
#include "runtime/asn/text_writer.h"
#include "runtime/byte_store.h"
#include "runtime/files/files.h"
#include "runtime/record.h"

namespace quorl {
namespace {

size_t default_buffer_size = 1024;

// Never destroyed, because threads may still run when the program ends.
std::string& xml_module_prefix() {
  static std::string& prefix = *new std::string;
  return prefix;
}

struct OpenMode {
  const char* name;
  uint8_t bits;
  const char* file_mode;
};
// A file for "wx" is opened with "w", because to fopen an x asks for a file that does not exist
// yet.
constexpr OpenMode kOpenModes[] = {
    {"r", kAsnText | kAsnInput, "r"},
    {"w", kAsnText | kAsnOutput, "w"},
    {"rb", kAsnBinary | kAsnInput, "rb"},
    {"wb", kAsnBinary | kAsnOutput, "wb"},
    {"wx", kAsnText | kAsnOutput | kAsnXml, "w"},
};

// Null, after a message, for any other name.
const OpenMode* find_mode(const char* name) {
  for (const OpenMode& mode : kOpenModes) {
    if (name && !std::strcmp(mode.name, name)) return &mode;
  }
  AsnIoErrorMsg(nullptr, kErrUnknownMode, {name});
  return nullptr;
}

bool report_loss(AsnIo* stream, int64_t written, size_t wanted) {
  // Unlike failed, this stays set through AsnIoReset, so later values cannot hide the gap.
  stream->output_lost = true;
  return AsnIoErrorMsg(stream, kErrWriteFailed, {written, wanted});
}

void finish_output(AsnIo* stream) {
  if (stream->mode & kAsnText) {
    stream->level_first[stream->indent_depth] = true;  // no comma after the last value
    AsnPrintNewLine(stream);
  }
  AsnIoFlush(stream);
}

void forget_value(AsnIo* stream) {
  std::fill(stream->type_stack.begin(), stream->type_stack.end(), AsnLevel());
  stream->type_level = 0;
  stream->id_pending = false;
  // A value that failed is forgiven for the next one, but lost output is not.
  stream->failed = stream->output_lost;
  stream->repeat_last = false;
  stream->indent_depth = 0;
  std::fill(stream->level_first.begin(), stream->level_first.end(), false);
  stream->level_first[0] = true;
  stream->printing_module = false;
}

void forget_input(AsnIo* stream) {
  stream->next = stream->end = nullptr;
  stream->end_position = 0;
  stream->line = {};
  stream->line_number = 0;
}

// Lets an input stream read memory in place.
void set_input(AsnIo* stream, const void* memory, size_t size) {
  forget_input(stream);
  stream->next = static_cast<const char*>(memory);
  stream->end = stream->next + size;
  stream->end_position = static_cast<int64_t>(size);
}

}  // namespace

AsnIo* AsnIoNew(uint8_t mode, FILE* file, void* callback_data, AsnIo::ReadHook read_hook,
                AsnIo::WriteHook write_hook) {
  auto* stream = new AsnIo;
  stream->mode = mode;
  stream->file = file;
  stream->callback_data = callback_data;
  stream->read_hook = read_hook;
  stream->write_hook = write_hook;
  stream->buffer_size = default_buffer_size;
  stream->type_stack.resize(10);
  stream->level_first.assign(10, false);
  stream->level_first[0] = true;
  return stream;
}

AsnIo* AsnIoFree(AsnIo* stream, bool close_file) {
  if (!stream) return nullptr;
  // Pending output needs the file or the hook's data, so it goes first; both option lists hang on
  // the stream and are freed before it.
  if (stream->mode & kAsnOutput) finish_output(stream);
  if (close_file) Qel_FileClose(stream->file);
  AsnIoOptionFree(stream, 0, 0);
  AsnExpOptFree(stream, nullptr);
  delete stream;
  return nullptr;
}

AsnIo* AsnIoOpen(const char* path, const char* mode) {
  if (!path) {
    AsnIoErrorMsg(nullptr, kErrNoFileName);
    return nullptr;
  }
  // The mode is checked before the file is opened, since opening for output would empty an
  // existing file.
  const OpenMode* open_mode = find_mode(mode);
  if (!open_mode) return nullptr;
  FILE* file = Qel_FileOpen(path, open_mode->file_mode);
  if (!file) return nullptr;
  AsnIo* stream = AsnIoNew(open_mode->bits | kAsnFile, file, nullptr, nullptr, nullptr);
  stream->file_name = path;
  return stream;
}

AsnIo* AsnIoClose(AsnIo* stream) { return AsnIoFree(stream, true); }

AsnIoMem* AsnIoMemOpen(const char* mode, const void* memory, size_t size) {
  const OpenMode* open_mode = find_mode(mode);
  if (!open_mode) return nullptr;
  auto* opened = new AsnIoMem{nullptr, static_cast<char*>(const_cast<void*>(memory)), size, 0};
  const auto write = [](void* data, const void* bytes, size_t count) -> int64_t {
    auto* to = static_cast<AsnIoMem*>(data);
    // What does not fit is cut off, and the short count makes AsnIoWriteBlock report a loss. With
    // size 100, position 90 and 16 bytes, 10 are copied and 10 is returned; when the memory is
    // full the result is -1.
    const size_t copied = std::min(count, to->size - to->position);
    if (!copied) return -1;
    std::memcpy(to->memory + to->position, bytes, copied);
    to->position += copied;
    return static_cast<int64_t>(copied);
  };
  opened->stream = AsnIoNew(open_mode->bits, nullptr, opened, nullptr, write);
  if (open_mode->bits & kAsnInput) set_input(opened->stream, memory, size);
  return opened;
}

AsnIoMem* AsnIoMemClose(AsnIoMem* memory_stream) {
  if (!memory_stream) return nullptr;
  // Closing may still call the write hook with memory_stream, so this comes before the delete.
  AsnIoClose(memory_stream->stream);
  delete memory_stream;
  return nullptr;
}

bool AsnIoMemReset(AsnIoMem* memory_stream, size_t read_size) {
  if (!memory_stream) return false;
  AsnIo* stream = memory_stream->stream;
  // Writes what is pending at the old position; setting position to 0 first would put it at the
  // start of the memory, ahead of the next value.
  AsnIoReset(stream);
  memory_stream->position = 0;
  if (stream->mode & kAsnInput) {
    memory_stream->size = read_size;
    set_input(stream, memory_stream->memory, read_size);
  }
  return true;
}

AsnIoBS* AsnIoBSOpen(const char* mode, ByteStore* store) {
  if (!store) return nullptr;
  const OpenMode* open_mode = find_mode(mode);
  if (!open_mode) return nullptr;
  Qel_BSSeek(store, 0, kSeekStart);
  const auto write = [](void* data, const void* bytes, size_t count) -> int64_t {
    return Qel_BSWrite(static_cast<ByteStore*>(data), bytes, static_cast<int32_t>(count));
  };
  AsnIo* stream = AsnIoNew(open_mode->bits, nullptr, store, nullptr, write);
  if (open_mode->bits & kAsnInput) set_input(stream, store->bytes().data(), store->bytes().size());
  return new AsnIoBS{stream, store};
}

AsnIoBS* AsnIoBSClose(AsnIoBS* store_stream) {
  if (!store_stream) return nullptr;
  AsnIoClose(store_stream->stream);
  delete store_stream;
  return nullptr;
}

void AsnIoReset(AsnIo* stream) {
  // Needs indent_depth as the value left it, so it comes before forget_value. An input stream
  // keeps its unread bytes and can go on with the next value.
  if (stream->mode & kAsnOutput) finish_output(stream);
  forget_value(stream);
}

bool AsnIoFlush(AsnIo* stream) {
  if (!(stream->mode & kAsnOutput)) return true;
  if (!AsnIoWriteBlock(stream)) return false;
  if (!stream->file || std::fflush(stream->file) == 0) return true;
  return report_loss(stream, -1, 0);
}

int64_t AsnIoTell(AsnIo* stream) {
  if (!stream->file) {
    AsnIoErrorMsg(stream, kErrTellNoFile);
    return 0;
  }
  const int64_t position = ftello(stream->file);
  // The file is behind by what is still collected: 4096 written and 100 collected give 4196.
  if (stream->mode & kAsnOutput) return position + static_cast<int64_t>(stream->output.size());
  const int64_t unread = stream->end - stream->next;
  const bool is_binary = stream->mode & kAsnBinary;
  // The file is ahead by the unread bytes, and by the header of a binary tag pushed back. At 16384
  // with 384 unread and a header of 2, the next value starts at 15998.
  return position - unread - (is_binary && stream->repeat_last ? stream->last_header_size : 0);
}

int AsnIoSeek(AsnIo* stream, int64_t position) {
  if (!(stream->mode & kAsnInput) || !stream->file) {
    AsnIoErrorMsg(stream, stream->mode & kAsnInput ? kErrSeekNoFile : kErrSeekOnOutput);
    return 0;
  }
  const int result = fseeko(stream->file, position, SEEK_SET);
  // Dropping the pushed-back token and the buffered bytes makes the next read start at the new
  // place. Both happen even if the seek failed.
  AsnIoReset(stream);
  forget_input(stream);
  return result;
}

bool AsnIoSetBufsize(AsnIo* stream, size_t size) {
  if (size == 0) return false;
  if (!stream) {
    default_buffer_size = size;
    return true;
  }
  stream->buffer_size = size;
  // An empty buffer means that nothing was read yet or that the input lies in the caller's memory,
  // which must stay readable.
  if (!stream->buffer.empty()) {
    stream->buffer.clear();
    forget_input(stream);
  }
  // Collected output is dropped, not written; a caller who wants it calls AsnIoFlush first.
  stream->output.clear();
  return true;
}

void AsnIoSetErrorMsg(AsnIo* stream, AsnIo::ErrorHook hook) { stream->error_hook = hook; }

// Moves the unread bytes to the front of the buffer and fills the room behind them, so older views
// into the buffer, such as line, no longer hold.
size_t AsnIoReadBlock(AsnIo* stream) {
  if (!stream->read_hook && !stream->file) return 0;
  const bool is_text = stream->mode & kAsnText;
  const size_t kept = static_cast<size_t>(stream->end - stream->next);
  if (stream->buffer.empty()) {
    stream->buffer.resize(is_text ? stream->buffer_size
                                  : std::max(stream->buffer_size, kAsnBlockSize));
  }
  if (kept) std::memmove(stream->buffer.data(), stream->next, kept);
  char* to = stream->buffer.data() + kept;
  const size_t room = stream->buffer.size() - kept;
  int64_t count = stream->read_hook ? stream->read_hook(stream->callback_data, to, room)
                                    : static_cast<int64_t>(std::fread(to, 1, room, stream->file));
  if (stream->file && std::ferror(stream->file)) count = -1;
  // A hook that claims more than the room it was given is treated like a failed read, or end would
  // lie beyond the buffer.
  if (count < 0 || static_cast<size_t>(count) > room) {
    AsnIoErrorMsg(stream, kErrReadFailed, {count});
    count = 0;
  }
  stream->next = stream->buffer.data();
  stream->end = to + count;
  stream->end_position += count;
  return static_cast<size_t>(count);
}

bool AsnIoGets(AsnIo* stream) {
  const auto is_line_end = [](char c) { return c == '\n' || c == '\r'; };
  const char* line_end;
  // Counts from next, not from a fixed address, because AsnIoReadBlock moves the unread bytes;
  // what has been searched is not searched again.
  for (size_t searched = 0;;) {
    const char* start = stream->next;
    const char* limit = start + std::min<size_t>(stream->end - start, stream->buffer_size);
    line_end = std::find_if(start + searched, limit, is_line_end);
    if (line_end != limit) break;
    searched = static_cast<size_t>(limit - start);
    // With a buffer_size of 1024 a line of 1023 characters passes, and 1024 without a line end are
    // refused, also for input in memory.
    if (searched == stream->buffer_size) {
      AsnIoErrorMsg(stream, kErrLineTooLong, {stream->buffer_size});
      return false;
    }
    if (AsnIoReadBlock(stream)) continue;
    if (!searched) return false;
    line_end = stream->end;  // the last line may lack its line end
    break;
  }
  stream->line = {stream->next, line_end};
  stream->next = line_end + (line_end != stream->end);
  ++stream->line_number;
  return true;
}

bool AsnIoWriteBlock(AsnIo* stream) {
  if (stream->output_lost) return false;
  if (!stream->write_hook && !stream->file) return true;  // collected in `output`
  size_t count = stream->output.size();
  if (stream->mode & kAsnText) {
    // Blanks at the end of an unfinished line may still be taken back.
    while (count && stream->output[count - 1] == ' ') --count;
  }
  if (!count) return true;
  const int64_t written =
      stream->write_hook
          ? stream->write_hook(stream->callback_data, stream->output.data(), count)
          : static_cast<int64_t>(std::fwrite(stream->output.data(), 1, count, stream->file));
  // Dropped even after a failure: part of it may have been written, and sending it again could
  // double that part.
  stream->output.erase(0, count);
  if (written == static_cast<int64_t>(count)) return true;
  return report_loss(stream, written, count);
}

void AsnIoPuts(AsnIo* stream) {
  stream->output += '\n';
  stream->line_pos = 0;
  if (stream->output.size() >= kAsnBlockSize) AsnIoWriteBlock(stream);
}

bool AsnClassTypeMatch(int16_t wanted_class, int16_t wanted_type, int16_t option_class,
                       int16_t option_type) {
  // Zero is a wildcard on the wanted side only: 0 and 5 match an option of 3 and 5, but an option
  // of class 0 is found only by asking for class 0.
  return (!wanted_class || wanted_class == option_class) &&
         (!wanted_type || wanted_type == option_type);
}

AsnOption* AsnOptionNew(AsnOption** head, int16_t option_class, int16_t option_type, DataValue data,
                        void (*free_hook)(void*)) {
  while (*head) head = &(*head)->next;
  *head = new AsnOption{option_class, option_type, data, free_hook, nullptr};
  return *head;
}

AsnOption* AsnOptionGet(AsnOption* head, int16_t option_class, int16_t option_type,
                        const AsnOption* last) {
  // Goes on behind last, so passing each result back in walks all matches; a last that is not in
  // the list ends the search with null.
  if (last) {
    while (head && head != last) head = head->next;
    if (head) head = head->next;
  }
  while (head &&
         !AsnClassTypeMatch(option_class, option_type, head->option_class, head->option_type)) {
    head = head->next;
  }
  return head;
}

void AsnOptionFree(AsnOption** head, int16_t option_class, int16_t option_type) {
  // Here head is the link that leads to the option, so removing the first one is no special case,
  // and after a removal the same link already leads to the next.
  while (AsnOption* option = *head) {
    if (!AsnClassTypeMatch(option_class, option_type, option->option_class, option->option_type)) {
      head = &option->next;
      continue;
    }
    *head = option->next;
    if (option->free_hook) option->free_hook(option->data.pointer_value);
    delete option;
  }
}

AsnOption* AsnIoOptionNew(AsnIo* stream, int16_t option_class, int16_t option_type, DataValue data,
                          void (*free_hook)(void*)) {
  if (!stream) return nullptr;
  return AsnOptionNew(&stream->options, option_class, option_type, data, free_hook);
}

AsnOption* AsnIoOptionGet(const AsnIo* stream, int16_t option_class, int16_t option_type,
                          const AsnOption* last) {
  return stream ? AsnOptionGet(stream->options, option_class, option_type, last) : nullptr;
}

void AsnIoOptionFree(AsnIo* stream, int16_t option_class, int16_t option_type) {
  if (stream) AsnOptionFree(&stream->options, option_class, option_type);
}

void AsnSetXMLmodulePrefix(const char* prefix) { xml_module_prefix() = prefix ? prefix : ""; }
void AsnSetXMLmodulePrefixToDefault() { xml_module_prefix().clear(); }
const char* AsnGetXMLmodulePrefix() { return xml_module_prefix().c_str(); }

}  // namespace quorl
