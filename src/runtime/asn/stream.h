// Streams of ASN.1 values: text (value notation), binary (BER) or, for output only, XML, over a
// file, a block of memory, a ByteStore or a pair of callbacks.
//
// Record readers and writers use element_io.h; here are opening, closing and what a stream consists
// of. Modes are "r" and "w" for text, "rb" and "wb" for binary, "wx" for XML.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/types.h"

namespace quorl {

struct AsnExpOpt;
struct AsnExpOptContext;

// AsnIo::mode
inline constexpr uint8_t kAsnText = 0x01;
inline constexpr uint8_t kAsnBinary = 0x02;
inline constexpr uint8_t kAsnInput = 0x04;
inline constexpr uint8_t kAsnOutput = 0x08;
inline constexpr uint8_t kAsnFile = 0x10;
inline constexpr uint8_t kAsnNoOutput = 0x20;  // values are checked and shown to callbacks only
inline constexpr uint8_t kAsnXml = 0x40;       // together with text and output

// AsnIo::nonprint_mode: what happens to characters outside 32 to 126 in character strings.
inline constexpr uint8_t kAsnNonprintReport = 0;  // becomes "#", with an error message
inline constexpr uint8_t kAsnNonprintReplace = 1;
inline constexpr uint8_t kAsnNonprintKeep = 2;
inline constexpr uint8_t kAsnNonprintFatal = 3;  // becomes "#", with a fatal message

// A value attached to a stream or a type, for whoever knows its class and type.
struct AsnOption {
  int16_t option_class;
  int16_t option_type;
  DataValue data;
  void (*free_hook)(void*);  // called with the data's pointer when the option is removed, or null
  AsnOption* next;
};

// One level of the structures that are open on a stream.
struct AsnLevel {
  AsnType* type = nullptr;  // at the innermost level: the element read or written last, or null
  int16_t kind = -1;        // the built-in kind that the type comes down to
  bool ended = false;       // input: the end of the structure has been read
  // Binary input only, as positions in the input:
  int64_t limit = 0;      // nothing inside reaches beyond it
  int64_t tag_end = 0;    // where the element's own tag ends, kOpenEnd or kNoTag
  int64_t value_end = 0;  // where the structure in it ends, or kOpenEnd

  static constexpr int64_t kOpenEnd = -1;  // at an end mark still to come
  static constexpr int64_t kNoTag = -2;
};

// Nested deeper than this, a value is refused: records are read, written and freed recursively.
inline constexpr int kAsnMaxLevel = 500;

// Output is handed on in blocks of about this size, binary input is read in such blocks.
inline constexpr size_t kAsnBlockSize = 16 * 1024;

struct AsnIo {
  using ErrorHook = void (*)(int number, const char* text);
  // These give the number of bytes read or written, a negative one after an error.
  using ReadHook = int64_t (*)(void* data, void* buffer, size_t size);
  using WriteHook = int64_t (*)(void* data, const void* bytes, size_t size);

  uint8_t mode = 0;
  bool failed = false;  // set by an error, or by a reader that gives up; every write fails then
  int16_t format_version = 0;  // of the records to write; 0 is the newest
  uint8_t nonprint_mode = kAsnNonprintReport;
  bool skip_to_start = false;  // text input: skip what stands before the expected type's name
  int32_t line_number = 0;     // text input: lines read so far
  std::string file_name;       // for messages

  FILE* file = nullptr;
  ErrorHook error_hook = nullptr;  // gets the errors, which are then not posted
  void* callback_data = nullptr;
  ReadHook read_hook = nullptr;
  WriteHook write_hook = nullptr;
  AsnOption* options = nullptr;
  AsnExpOptContext* explore_context = nullptr;
  AsnExpOpt* explore_options = nullptr;

  // The open structures. type_stack[0] is the outermost value, type_stack[type_level] the element
  // read or written last inside the innermost open structure.
  std::vector<AsnLevel> type_stack;
  int type_level = 0;
  bool id_pending = false;  // an identifier has been read, its value not yet

  // Input. What is unread lies between `next` and `end`, in `buffer` or in the caller's memory.
  const char* next = nullptr;
  const char* end = nullptr;
  int64_t end_position = 0;  // of `end` in the input
  std::vector<char> buffer;
  size_t buffer_size = 0;  // a text line must be shorter than this

  // Text input (text_lexer.h)
  std::string_view line;   // the rest of the current line
  std::string_view token;  // the text of the last token; valid until the next one is read
  int last_token = 0;
  bool repeat_last = false;  // the last token, or binary tag, has been pushed back

  // Binary input (binary_reader.h): the last tag with its length
  uint8_t last_class = 0;
  int32_t last_tag = 0;
  int64_t last_length = 0;  // -1: indefinite
  int last_header_size = 0;
  std::string gathered;  // a value that did not lie in the buffer in one piece

  // Output
  std::string output;             // not yet handed to the file or the hook
  bool output_lost = false;       // a write has failed
  int64_t line_pos = 0;           // text: characters in the current line
  int indent_depth = 0;           // text
  int line_width = 78;            // text: strings are broken here
  std::vector<bool> level_first;  // text, by depth: no item has been written yet
  bool printing_module = false;   // text: a type tree is printed, not a value
};

// The constructor behind all others, for a mode made of the kAsn... bits. A file is not closed by
// AsnIoFree unless asked.
AsnIo* AsnIoNew(uint8_t mode, FILE* file, void* callback_data, AsnIo::ReadHook read_hook,
                AsnIo::WriteHook write_hook);
AsnIo* AsnIoFree(AsnIo* stream, bool close_file);  // null

AsnIo* AsnIoOpen(const char* path, const char* mode);
AsnIo* AsnIoClose(AsnIo* stream);  // null

// Over memory, which must be writable for an output mode. Input is read in place.
struct AsnIoMem {
  AsnIo* stream;
  char* memory;
  size_t size;
  size_t position;  // output: bytes written
};
AsnIoMem* AsnIoMemOpen(const char* mode, const void* memory, size_t size);
AsnIoMem* AsnIoMemClose(AsnIoMem* memory_stream);  // null
// Starts again at the beginning of `memory`, which may have been changed, with `read_size` bytes of
// it when reading. One stream can so read many short blocks.
bool AsnIoMemReset(AsnIoMem* memory_stream, size_t read_size);

// Over a byte store from its start. The store is not freed; while it is read it must not change.
struct AsnIoBS {
  AsnIo* stream;
  ByteStore* store;
};
AsnIoBS* AsnIoBSOpen(const char* mode, ByteStore* store);
AsnIoBS* AsnIoBSClose(AsnIoBS* store_stream);  // null

// Forgets the value that was read or written, ready for the next top-level one. Writes out what
// there is.
void AsnIoReset(AsnIo* stream);
bool AsnIoFlush(AsnIo* stream);  // false if anything could not be written so far

// Position of the next value in the file, and going to one. File streams only, seeking on input.
int64_t AsnIoTell(AsnIo* stream);
int AsnIoSeek(AsnIo* stream, int64_t position);  // 0 on success

// The buffer size of a stream, which drops what the buffer holds; for null, that of later streams.
bool AsnIoSetBufsize(AsnIo* stream, size_t size);
void AsnIoSetErrorMsg(AsnIo* stream, AsnIo::ErrorHook hook);

// Options of a stream. A class or type of 0 matches any.
AsnOption* AsnIoOptionNew(AsnIo* stream, int16_t option_class, int16_t option_type, DataValue data,
                          void (*free_hook)(void*));
AsnOption* AsnIoOptionGet(const AsnIo* stream, int16_t option_class, int16_t option_type,
                          const AsnOption* last);
void AsnIoOptionFree(AsnIo* stream, int16_t option_class, int16_t option_type);
// The same for any list of options.
AsnOption* AsnOptionNew(AsnOption** head, int16_t option_class, int16_t option_type, DataValue data,
                        void (*free_hook)(void*));
AsnOption* AsnOptionGet(AsnOption* head, int16_t option_class, int16_t option_type,
                        const AsnOption* last);
void AsnOptionFree(AsnOption** head, int16_t option_class, int16_t option_type);
bool AsnClassTypeMatch(int16_t wanted_class, int16_t wanted_type, int16_t option_class,
                       int16_t option_type);

// The text before file names in XML document type lines, for the whole process; null for none.
void AsnSetXMLmodulePrefix(const char* prefix);
void AsnSetXMLmodulePrefixToDefault();
const char* AsnGetXMLmodulePrefix();

// For the readers and writers of this folder.
size_t AsnIoReadBlock(AsnIo* stream);  // the next piece of the input; 0 at its end
bool AsnIoWriteBlock(AsnIo* stream);   // hands all output to the file or the hook
bool AsnIoGets(AsnIo* stream);         // the next line of the input, into stream->line
void AsnIoPuts(AsnIo* stream);         // ends a line of output

}  // namespace quorl
