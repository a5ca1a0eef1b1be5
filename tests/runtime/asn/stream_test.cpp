/*
 * Exercises ASN.1 streams with Part, a small tree of parts that is stored as a Record of the
 * sample module. PartAsnWrite and PartAsnRead form a matching pair, and the generic copy, compare,
 * hash and explore functions take them as callbacks. The same pair then runs over files, fixed
 * memory, byte stores and a read function that delivers a few bytes at a time. Where a failure is
 * expected, Errors::note serves as the stream's error hook and Errors::take hands over the numbers
 * it collected.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>

#include "runtime/asn/explore.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/asn/value_lists.h"
#include "runtime/byte_store.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "tests/runtime/asn/sample.h"

namespace quorl {
namespace {

using sample::Errors;
using sample::type;

// A record as the data model has them: Record with an id, a title and parts.
struct Part {
  // Owned by the part; null means the element is absent and is not written.
  char* title;
  // Zero stands for no score, because the writer leaves the element out then.
  double score;
  // Head of the list of child parts, which this part owns and which are linked through their next.
  Part* parts;
  Part* next;
};

// Frees a part with its children: the list function calls back here for the members, so the tree
// is taken down recursively. The part's own next is not followed, so freeing a single member of a
// list does not free its siblings. Null is accepted.
Part* PartFree(Part* part) {
  if (!part) return nullptr;
  AsnGenericUserSeqOfFree(part->parts, PartFree);
  Qel_MemFree(part->title);
  Qel_MemFree(part);
  return nullptr;
}

// Writes the elements in a fixed order, id, score, title, parts, since a structure refuses
// elements out of order. The tests pass a null type for a record that stands by itself.
bool PartAsnWrite(const Part* part, AsnIo* out, AsnType* as) {
  as = AsnLinkType(as, type("Record"));
  DataValue value{};
  // Part has no id of its own, so the alternative none is written to satisfy the type. The pointer
  // given to AsnOpenStruct is the part itself, which is how the explore functions can hand back
  // the original object.
  if (!AsnOpenStruct(out, as, part) || !AsnWriteChoice(out, type("Record.id"), 3, nullptr) ||
      !AsnWrite(out, type("Name.none"), &value)) {
    return false;
  }
  value.real_value = part->score;
  if (part->score != 0 && !AsnWrite(out, type("Record.score"), &value)) return false;
  value.pointer_value = part->title;
  if (part->title && !AsnWrite(out, type("Record.title"), &value)) return false;
  // Recursion happens here: the list writer gets PartAsnWrite itself for the children, so parts
  // may nest to any depth.
  return AsnGenericUserSeqOfAsnWrite<Part>(part->parts, PartAsnWrite, out, type("Record.parts"),
                                           type("Record.parts.E")) &&
         AsnCloseStruct(out, as, part);
}

// Reads one record and returns it, or null at the end of input or on failure. With a null type it
// reads the type's name from the stream first; otherwise the caller has already done so. This
// first AsnReadVal enters the structure, and the loop then takes one element at a time.
Part* PartAsnRead(AsnIo* in, AsnType* as) {
  if (!as) as = AsnReadId(in, nullptr, type("Record"));
  if (!as || AsnReadVal(in, as, nullptr) <= 0) return nullptr;
  // Holds the half-built part, so the early returns below free it together with what was already
  // read into it.
  Owned<Part, PartFree> part(new_record<Part>());
  while (AsnType* id = AsnReadId(in, nullptr, as)) {
    DataValue value{};
    // Meeting the structure's own type again marks its end. Nested records are consumed by their
    // own calls, so this end belongs to the current level. The part is released to the caller once
    // the end has been read successfully.
    if (id == as) return AsnReadVal(in, as, nullptr) > 0 ? part.release() : nullptr;
    if (id == type("Record.parts")) {
      bool error;
      // The flag decides whether reading failed, not the returned pointer.
      part->parts = AsnGenericUserSeqOfAsnRead(in, nullptr, id, &error, PartAsnRead, PartFree);
      if (error) return nullptr;
    } else if (id == type("Record.title") || id == type("Record.score")) {
      if (AsnReadVal(in, id, &value) <= 0) return nullptr;
      // The part takes over the string that was read, and PartFree releases it later.
      if (id == type("Record.title")) part->title = static_cast<char*>(value.pointer_value);
      if (id == type("Record.score")) part->score = value.real_value;
    } else if (!AsnSkipValue(in, id)) {
      // Elements that Part doesn't model, such as id, are passed over with everything inside them.
      return nullptr;
    }
  }
  return nullptr;
}

// Copies the title but takes over the list of parts, so the caller must not free that list.
Part* new_part(const char* title, double score, Part* parts = nullptr) {
  Part* part = new_record<Part>();
  part->title = Qel_StringSave(title);
  part->score = score;
  part->parts = parts;
  return part;
}

// Builds a parent with two children. The values cover the special cases: a score with more digits
// than the binary form keeps, one that survives exactly, and a zero that is not written.
Part* family() {
  Part* first = new_part("first", 0.5);
  first->next = new_part("second", 0);
  return new_part("parent", 1234567.25, first);
}

TEST(AsnStreams, CopiesAreWhatTheBinaryFormKeeps) {
  const Owned<Part, PartFree> original(family());
  for (bool in_file : {false, true}) {
    const Owned<Part, PartFree> copy(
        in_file ? AsnIoCopy<Part>(original.get(), PartAsnRead, PartAsnWrite)
                : AsnIoMemCopy<Part>(original.get(), PartAsnRead, PartAsnWrite));
    ASSERT_TRUE(copy);
    EXPECT_STREQ(copy->title, "parent");
    // 1234567.25 cut to six significant digits is 1.23457 times a million, hence 1234570.
    EXPECT_EQ(copy->score, 1234570);  // six digits
    EXPECT_STREQ(copy->parts->title, "first");
    EXPECT_EQ(copy->parts->score, 0.5);
    EXPECT_STREQ(copy->parts->next->title, "second");
    EXPECT_EQ(copy->parts->next->next, nullptr);
  }
  EXPECT_EQ(AsnIoMemCopy<Part>(nullptr, PartAsnRead, PartAsnWrite), nullptr);
}

TEST(AsnStreams, ComparisonAndHashSeeEveryByte) {
  const Owned<Part, PartFree> a(family()), b(family());
  EXPECT_TRUE(AsnIoMemComp<Part>(a.get(), b.get(), PartAsnWrite));
  EXPECT_EQ(AsnIoHash<Part>(a.get(), PartAsnWrite), AsnIoHash<Part>(b.get(), PartAsnWrite));
  // Turns "second" into "seconD": a single byte of the same length in the last child, so a
  // comparison of lengths or of the first parts alone would miss it.
  b->parts->next->title[5] = 'D';
  EXPECT_FALSE(AsnIoMemComp<Part>(a.get(), b.get(), PartAsnWrite));
  EXPECT_NE(AsnIoHash<Part>(a.get(), PartAsnWrite), AsnIoHash<Part>(b.get(), PartAsnWrite));
  EXPECT_EQ(AsnIoHash<Part>(nullptr, PartAsnWrite), 0u);
  // The result follows from h = h * 1103515245 + 12345 + byte, starting at 0. The byte FF counts
  // as -1 and gives 12344, and the zero byte then adds nothing. Unsigned bytes would give 12600
  // after the first step. The explicit length 2 keeps the zero byte in the string.
  EXPECT_EQ(asn_hash_binary([](AsnIo* out) {
              out->output = std::string("\xFF\0", 2);
              return true;
            }),
            12344u * 1103515245u + 12345u);  // bytes count as signed numbers
}

TEST(AsnStreams, OneFileHoldsManyRecordsInAnyForm) {
  const std::string path = Qel_TmpNam();
  for (const char* form : {"", "b"}) {
    AsnIo* out = AsnIoOpen(path.c_str(), (std::string("w") + form).c_str());
    ASSERT_TRUE(out);
    constexpr int kRecords = 500;  // more than one block
    for (int i = 0; i < kRecords; ++i) {
      const std::string title = "record " + std::to_string(i);
      const Owned<Part, PartFree> part(new_part(title.c_str(), i));
      EXPECT_TRUE(PartAsnWrite(part.get(), out, nullptr));
      // Readies the stream for another top-level value without closing it.
      AsnIoReset(out);
    }
    AsnIoClose(out);

    AsnIo* in = AsnIoOpen(path.c_str(), (std::string("r") + form).c_str());
    int64_t middle = 0;
    for (int i = 0; i < kRecords; ++i) {
      // Taken before record 250 is read. It must be the place of the next record, not of the data
      // already read ahead, or the seek below would land further on.
      if (i == kRecords / 2) middle = AsnIoTell(in);
      const Owned<Part, PartFree> part(PartAsnRead(in, nullptr));
      ASSERT_TRUE(part) << i;
      EXPECT_EQ(part->title, "record " + std::to_string(i));
      AsnIoReset(in);  // keeps what has been read ahead
    }
    // Running out of input between two records gives null but does not count as a failure, which
    // is how a reading loop knows it is done.
    EXPECT_EQ(PartAsnRead(in, nullptr), nullptr);
    EXPECT_FALSE(in->failed);
    EXPECT_EQ(AsnIoSeek(in, middle), 0);
    const Owned<Part, PartFree> part(PartAsnRead(in, nullptr));
    ASSERT_TRUE(part);
    EXPECT_EQ(part->title, "record " + std::to_string(kRecords / 2));
    AsnIoClose(in);
  }
  Qel_FileRemove(path.c_str());
}

TEST(AsnStreams, MemoryIsReadInPlaceAndWrittenUpToItsEnd) {
  const Owned<Part, PartFree> part(new_part("in memory", 0));
  char memory[100];
  AsnIoMem* out = AsnIoMemOpen("wb", memory, sizeof memory);
  EXPECT_TRUE(PartAsnWrite(part.get(), out->stream, nullptr));
  // Output is buffered, so position tells the full size only after the flush. It has to be copied
  // before the close.
  EXPECT_TRUE(AsnIoFlush(out->stream));
  const size_t size = out->position;
  AsnIoMemClose(out);

  AsnIoMem* in = AsnIoMemOpen("rb", memory, size);
  for (int i = 0; i < 3; ++i) {
    const Owned<Part, PartFree> read(PartAsnRead(in->stream, nullptr));
    ASSERT_TRUE(read);
    EXPECT_STREQ(read->title, "in memory");
    // Puts the stream back to the start of the same bytes for another round.
    EXPECT_TRUE(AsnIoMemReset(in, size));
  }
  AsnIoMemClose(in);

  // One byte too few. The result of the write is ignored because the shortage may not show before
  // the flush; after that, the stream must refuse further writes.
  out = AsnIoMemOpen("wb", memory, size - 1);
  out->stream->error_hook = Errors::note;
  PartAsnWrite(part.get(), out->stream, nullptr);
  EXPECT_FALSE(AsnIoFlush(out->stream));
  EXPECT_FALSE(PartAsnWrite(part.get(), out->stream, nullptr));
  AsnIoMemClose(out);
  EXPECT_EQ(Errors::take().front(), 79);

  // The store outlives both streams: closing the writer leaves its content for the reader, and the
  // test frees it at the end.
  ByteStore* store = Qel_BSNew(10);
  AsnIoBS* to_store = AsnIoBSOpen("w", store);
  EXPECT_TRUE(PartAsnWrite(part.get(), to_store->stream, nullptr));
  AsnIoBSClose(to_store);
  AsnIoBS* from_store = AsnIoBSOpen("r", store);
  const Owned<Part, PartFree> read(PartAsnRead(from_store->stream, nullptr));
  ASSERT_TRUE(read);
  EXPECT_STREQ(read->title, "in memory");
  AsnIoBSClose(from_store);
  Qel_BSFree(store);
}

TEST(AsnStreams, InputMayArriveInPiecesOfAnySize) {
  struct Source {
    std::string_view left;
    size_t piece;
  };
  // Hands out at most piece bytes per call and returns 0 once nothing is left, which tells the
  // stream that the input has ended.
  const auto read = [](void* data, void* buffer, size_t size) -> int64_t {
    auto* source = static_cast<Source*>(data);
    const size_t count = std::min({size, source->piece, source->left.size()});
    std::memcpy(buffer, source->left.data(), count);
    source->left.remove_prefix(count);
    return static_cast<int64_t>(count);
  };
  AsnType* record = type("Record");
  const std::string binary = sample::converted(sample::kRecord, "r", "wb", record);
  // Sizes from 1 to 11 cut names, numbers and binary headers at many different places, yet the
  // result must stay the same.
  for (size_t piece = 1; piece < 12; ++piece) {
    for (bool is_text : {true, false}) {
      Source source{is_text ? sample::kRecord : std::string_view(binary), piece};
      const auto mode = static_cast<uint8_t>(kAsnInput | (is_text ? kAsnText : kAsnBinary));
      AsnIo* in = AsnIoNew(mode, nullptr, &source, read, nullptr);
      // Without a write function the stream gathers what it writes in output.
      AsnIo* out = AsnIoNew(kAsnBinary | kAsnOutput, nullptr, nullptr, nullptr, nullptr);
      EXPECT_TRUE(sample::copy_value(in, out, record)) << piece;
      EXPECT_EQ(out->output, binary) << piece;
      AsnIoClose(in);
      AsnIoClose(out);
    }
  }
}

// The device /dev/full opens but refuses data; where it is missing, the test is skipped. The small
// record fits the buffer, so the first write succeeds and the flush reports error 79. The refused
// second write adds no further error.
TEST(AsnStreams, AFullDiskIsAnError) {
  AsnIo* out = AsnIoOpen("/dev/full", "wb");
  if (!out) GTEST_SKIP();
  out->error_hook = Errors::note;
  const Owned<Part, PartFree> part(new_part("lost", 0));
  EXPECT_TRUE(PartAsnWrite(part.get(), out, nullptr));
  EXPECT_FALSE(AsnIoFlush(out));
  EXPECT_FALSE(PartAsnWrite(part.get(), out, nullptr));
  EXPECT_EQ(Errors::take(), std::vector{79});
  AsnIoFree(out, false);
}

TEST(AsnStreams, MessagesTellFileAndPlace) {
  const std::string path = Qel_TmpNam();
  // The temporary stream closes at the end of the statement, so the text is in the file before it
  // is opened for reading. The faulty value x stands on the third line.
  std::ofstream(path) << "Record ::= {\n  id none NULL ,\n  parts { { id number x } } }\n";
  AsnIo* in = AsnIoOpen(path.c_str(), "r");
  in->error_hook = Errors::note;
  EXPECT_FALSE(sample::copy_value(in, nullptr, type("Record")));
  AsnIoClose(in);
  ASSERT_EQ(Errors::of_this_thread().texts.size(), 1u);
  EXPECT_EQ(Errors::of_this_thread().texts[0],
            path +
                "Input\nRecord.parts.E.id.<number>\n"
                "General defined values not supported yet. number on line 3");
  Errors::take();
  Qel_FileRemove(path.c_str());
}

TEST(AsnStreams, OptionsAreKeptByClassAndType) {
  AsnIo* stream = AsnIoNew(kAsnText | kAsnOutput, nullptr, nullptr, nullptr, nullptr);
  // Static because a lambda without captures can reach it and so convert to a plain function
  // pointer. It is set to 0 separately so that a repeated run starts afresh.
  static int freed;
  freed = 0;
  const auto count = [](void*) { ++freed; };
  for (int16_t option_type : {1, 2, 1}) AsnIoOptionNew(stream, -4, option_type, {}, count);
  const AsnOption* first = AsnIoOptionGet(stream, -4, 1, nullptr);
  ASSERT_TRUE(first);
  // Passing an option continues the search behind it, so the two options of type 1 are found in
  // turn and then null.
  EXPECT_TRUE(AsnIoOptionGet(stream, -4, 1, first));
  EXPECT_EQ(AsnIoOptionGet(stream, -4, 1, AsnIoOptionGet(stream, -4, 1, first)), nullptr);
  EXPECT_EQ(AsnIoOptionGet(stream, -3, 0, nullptr), nullptr);
  AsnIoOptionFree(stream, -4, 1);
  EXPECT_EQ(freed, 2);
  // Zero matches any class or type, so this finds the remaining option of type 2. Closing the
  // stream frees it as the third.
  EXPECT_TRUE(AsnIoOptionGet(stream, 0, 0, nullptr));
  AsnIoClose(stream);
  EXPECT_EQ(freed, 3);
}

TEST(AsnStreams, ListsOfValuesAreNodesOrAbsent) {
  const struct {
    const char* text;
    const char* written;
  } cases[] = {{"{ 3 , -4 }", "SET OF ::= {\n  3 ,\n  -4 }"}, {"{ }", ""}};  // the list is OPTIONAL
  AsnType* list_type = type("Record.numbers");
  for (const auto& one : cases) {
    AsnIoMem* in = AsnIoMemOpen("r", one.text, std::strlen(one.text));
    ASSERT_TRUE(AsnReadId(in->stream, nullptr, list_type));
    // Starts as true so that the test notices if a successful read fails to clear it. The empty
    // list gives a null pointer without an error, and writing null produces no output.
    bool error = true;
    ValNode* list =
        AsnGenericBaseSeqOfAsnRead(in->stream, nullptr, list_type, kAsnListInteger, &error);
    EXPECT_FALSE(error);
    AsnIoMemClose(in);
    AsnIo* out = AsnIoNew(kAsnText | kAsnOutput, nullptr, nullptr, nullptr, nullptr);
    EXPECT_TRUE(AsnGenericBaseSeqOfAsnWrite(list, kAsnListInteger, out, list_type,
                                            asn_elements(list_type)));
    EXPECT_EQ(out->output, one.written);
    AsnIoClose(out);
    AsnGenericBaseSeqOfFree(list, kAsnListInteger);
  }
}

TEST(AsnExplore, CallbacksSeeTheElementsOfTheirPath) {
  ASSERT_TRUE(type("Record"));  // loads the module
  const Owned<Part, PartFree> part(family());
  // Matches are counted from 1 in the order of writing: first is 1, second is 2, and there is no
  // third.
  EXPECT_EQ(AsnFindNthPieceOfObject<Part>(PartAsnWrite, part.get(), "Record.parts.E", 2),
            part->parts->next);
  EXPECT_EQ(AsnFindNthPieceOfObject<Part>(PartAsnWrite, part.get(), "Record", 1), part.get());
  EXPECT_EQ(AsnFindNthPieceOfObject<Part>(PartAsnWrite, part.get(), "Record.parts.E", 3), nullptr);

  // The same elements are seen when they are read, and those in a CHOICE too.
  const std::string_view text = sample::kRecord;
  // The counts belong to sample::kRecord and change with it. A path that begins with another type
  // matches wherever that type is used: Record.id.number is met once, Name.number twice.
  const struct {
    const char* path;
    int count;
  } cases[] = {{"Record.id.number", 1}, {"Name.number", 2}, {"Record.places.E.range", 2},
               {"Place.range.from", 2}, {"Record", 6},      {"Record.places.E.mix.E.whole", 1}};
  for (const auto& wanted : cases) {
    int count = 0;
    AsnIoMem* in = AsnIoMemOpen("r", text.data(), text.size());
    AsnExpOptNew(in->stream, wanted.path, &count,
                 [](AsnExpOptContext* context) { ++*static_cast<int*>(context->user_data); });
    EXPECT_TRUE(sample::copy_value(in->stream, nullptr, type("Record")));
    AsnIoMemClose(in);
    EXPECT_EQ(count, wanted.count) << wanted.path;
  }
}

}  // namespace
}  // namespace quorl
