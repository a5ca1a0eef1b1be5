// A small module with every kind of type, values of it, and copying any value between streams.
#pragma once

#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/asn/element_io.h"
#include "runtime/asn/module_text.h"
#include "runtime/asn/stream.h"
#include "runtime/asn/type_path.h"
#include "runtime/asn/type_tree.h"

namespace quorl::sample {

// Tests name elements by path, such as Record.count, and spell out the tag numbers in octets, so
// changing a number or an order here changes the encodings they expect. Only id is required in a
// Record. Place contains itself through mix and Record through parts, which allows nesting of any
// depth.
inline constexpr std::string_view kModule = R"(
Test-Mod DEFINITIONS ::=
BEGIN
EXPORTS Record, Place;   -- the rest is private

Record ::= SEQUENCE {
  id [0] Name,
  count [1] INTEGER OPTIONAL,
  kind [2] INTEGER { none(0), some(3), many(200) } DEFAULT none,
  strand [3] Strand OPTIONAL,
  is-good [4] BOOLEAN DEFAULT TRUE,
  score [5] REAL OPTIONAL,
  bytes [6] OCTET STRING OPTIONAL,
  text [7] StringStore OPTIONAL,
  large [8] BigInt OPTIONAL,
  places [9] SEQUENCE OF Place OPTIONAL,
  numbers [10] SET OF INTEGER OPTIONAL,
  title [11] VisibleString OPTIONAL,
  parts [12] SEQUENCE OF Record OPTIONAL }

Name ::= CHOICE { number [0] INTEGER, word [1] VisibleString, none [2] NULL }

Strand ::= ENUMERATED { plus(1), minus(2), other(255) }

Place ::= CHOICE {
  whole [0] Name,
  range [1] SEQUENCE { from [0] INTEGER, to [1] INTEGER, strand [2] Strand OPTIONAL },
  mix [2] SEQUENCE OF Place }

Point ::= SEQUENCE { x [0] INTEGER, y [1] INTEGER }

END
)";

// One value with all of that, as the writer lays it out.
inline constexpr std::string_view kRecord = R"(Record ::= {
  id
    word "a ""quoted"" name" ,
  count -129 ,
  kind some ,
  strand minus ,
  is-good FALSE ,
  score { 15, 10, -1 } ,
  bytes '0AFF'H ,
  text "stored" ,
  large 9007199254740993 ,
  places {
    whole
      number 5 ,
    range {
      from 0 ,
      to 128 ,
      strand plus } ,
    mix {
      whole
        none NULL ,
      mix {
        range {
          from 70000 ,
          to -1 } } } } ,
  numbers {
    0 ,
    255 ,
    -2147483648 } ,
  parts {
    {
      id
        number 1 ,
      count 2 } ,
    {
      id
        none NULL } } }
)";

inline AsnType* type(const char* path) {
  // The static makes the module load once, on the first call, however many threads ask; a second
  // load would define the same types again.
  static const bool loaded = [] {
    AsnModule* modules = AsnModulesFromText("test.h", {&kModule, 1});
    return AsnTreeLoad("test.h", nullptr, nullptr, &modules);
  }();
  // After a failed load each call returns null.
  return loaded ? AsnTypeFind(nullptr, path) : nullptr;
}

// The errors of streams whose hook is `note`.
struct Errors {
  std::vector<int> numbers;
  std::vector<std::string> texts;
  static Errors& of_this_thread() {
    // The hook is a plain function with no data pointer, so the errors need a place outside the
    // stream. One list per thread keeps parallel conversions apart.
    static thread_local Errors errors;
    return errors;
  }
  static void note(int number, const char* text) {
    of_this_thread().numbers.push_back(number);
    of_this_thread().texts.push_back(text);
  }
  static std::vector<int> take() {
    std::vector<int> numbers;
    // Swapping with an empty vector hands over the numbers and clears the list in one step; the
    // texts are dropped with them.
    numbers.swap(of_this_thread().numbers);
    of_this_thread().texts.clear();
    return numbers;
  }
};

// Reads one value of the type and writes it to `out`, if there is one.
inline bool copy_value(AsnIo* in, AsnIo* out, AsnType* type) {
  // The first call names the type that must come; later calls go on from the element just read.
  AsnType* id = AsnReadId(in, AsnAllModPtr(), type);
  while (id) {
    DataValue value{};
    const int result = AsnReadVal(in, id, &value);
    if (result <= 0) return false;
    const bool written = !out || AsnWrite(out, id, &value);
    // Done before `written` is looked at, so a failed write does not leak the value's memory.
    if (result == 1 && AsnFindBaseIsa(id) != kAsnChoice) AsnKillValue(id, &value);
    if (!written) return false;
    // Level 0 means the whole value is complete. Returning here keeps the loop from asking for
    // another id, which would begin the next value in the stream or meet its end.
    if (AsnGetLevel(in) == 0) return true;
    id = AsnReadId(in, nullptr, id);
  }
  // No further id before level 0 means that the input ended or was faulty.
  return false;
}

// The value in another form, or "" with the errors in Errors.
inline std::string converted(std::string_view value, const char* from, const char* to,
                             AsnType* type, uint8_t nonprint_mode = kAsnNonprintReport) {
  AsnIoMem* in = AsnIoMemOpen(from, value.data(), value.size());
  std::string result;
  // Captures nothing, so that it can be passed as a function pointer; the string travels through
  // the data pointer. Returning the full size reports that everything was taken.
  const auto append = [](void* data, const void* bytes, size_t size) -> int64_t {
    static_cast<std::string*>(data)->append(static_cast<const char*>(bytes), size);
    return static_cast<int64_t>(size);
  };
  const bool binary = !std::strcmp(to, "wb");
  // "wx" is text with the XML flag added, while "w" is plain text.
  const auto mode = static_cast<uint8_t>(kAsnOutput | (binary ? kAsnBinary : kAsnText) |
                                         (std::strcmp(to, "wx") ? 0 : kAsnXml));
  AsnIo* out = AsnIoNew(mode, nullptr, &result, nullptr, append);
  for (AsnIo* stream : {in->stream, out}) {
    // Both streams report to the same list, so an error may come from reading or from writing.
    stream->error_hook = Errors::note;
    stream->nonprint_mode = nonprint_mode;
  }
  const bool complete = copy_value(in->stream, out, type);
  AsnIoMemClose(in);
  // The stream holds a pointer to `result`, so it is closed while that string still exists.
  AsnIoClose(out);
  // What was written before a failure is thrown away, so callers can take "" to mean that no
  // complete value was converted.
  return complete ? result : "";
}

}  // namespace quorl::sample
