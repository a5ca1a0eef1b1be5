// Reading and writing any record in memory, for tests.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <set>
#include <string>

#include "objects/codec/codec.h"
#include "objects/codec/descriptions.h"
#include "objects/entry_selection.h"
#include "objects/exchange/project.h"
#include "runtime/asn/stream.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_record.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "tests/collected_posts.h"

namespace quorl {

inline const Record* const kAllDescriptions[] = {
#define RECORD_ADDRESS(T) &k##T,
    QUORL_RECORDS(RECORD_ADDRESS) QUORL_CHOICES(RECORD_ADDRESS)
#undef RECORD_ADDRESS
};

inline std::string element_name(const Member& member) {
  std::string name = member.name;
  std::ranges::replace(name, '_', '-');
  return name;
}

// The optional members that records write in any case, as "Type.member".
inline std::set<std::string> always_written() {
  std::set<std::string> names;
  for (const Record* description : kAllDescriptions) {
    for (const Member& m : description->members()) {
      if (m.always) names.insert(std::string(description->asn_name()) + "." + element_name(m));
    }
  }
  return names;
}

// Modes as for streams: "w" text, "wb" binary, "wx" XML.
template <class Write>
std::string written_by(Write&& write, const char* mode = "w", int16_t version = 0) {
  ByteStore* store = Qel_BSNew(100);
  AsnIoBS* out = AsnIoBSOpen(mode, store);
  out->stream->format_version = version;
  const bool good = write(out->stream);
  AsnIoBSClose(out);
  std::string bytes(store->content.begin(), store->content.end());
  Qel_BSFree(store);
  return good ? bytes : "(failed)";
}
inline std::string written(const Record& description, const void* record, const char* mode = "w") {
  return written_by([&](AsnIo* out) { return description.write_one(record, out, nullptr); }, mode);
}

// `Read` takes the stream.
template <class Read>
auto read_from(const std::string& bytes, Read&& read, const char* mode = "r") {
  AsnIoMem* in = AsnIoMemOpen(mode, bytes.data(), bytes.size());
  auto* record = read(in->stream);
  AsnIoMemClose(in);
  return record;
}
inline void* read(const Record& description, const std::string& bytes, const char* mode = "r") {
  return read_from(
      bytes, [&](AsnIo* in) { return description.read_new(in, nullptr); }, mode);
}

// A record that a text describes, by the functions that everybody uses: Parsed<SeqLoc, SeqLocFree>.
template <class T, auto Free>
class Parsed {
 public:
  Parsed(AsnReader<T> reader, const std::string& text)
      : record_(read_from(text, [&](AsnIo* in) { return reader(in, nullptr); })) {}
  T* get() const { return record_.get(); }
  T* operator->() const { return get(); }
  explicit operator bool() const { return get(); }

 private:
  Owned<T, Free> record_;
};
// Text with single blanks between its tokens.
inline std::string one_line(const std::string& text) {
  std::string plain;
  bool blank = false;
  for (char c : text) {
    if (c == '\n' || c == ' ') {
      blank = true;
      continue;
    }
    if (blank) plain += ' ';
    blank = false;
    plain += c;
  }
  return plain;
}

// A record's text on one line, for a version of the format.
template <class T>
std::string text_of(const T* record, std::type_identity_t<AsnWriter<T>> writer,
                    int16_t version = 0) {
  return one_line(
      written_by([&](AsnIo* out) { return writer(record, out, nullptr); }, "w", version));
}

// What a label function writes, and how many characters it says it wrote.
template <class Label>
std::string label_text(Label&& label, int16_t size = 200) {
  std::string buffer(static_cast<size_t>(size), '~');
  const int16_t count = label(buffer.data(), size);
  return std::string(buffer.c_str()) + "/" + std::to_string(count);
}

// Tests of records: all modules are loaded, and fatal messages don't end the program.
class RecordTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    ASSERT_TRUE(AllObjLoad());
    ASSERT_TRUE(objprojAsnLoad());
    for (const Record* description : kAllDescriptions) ASSERT_TRUE(description->unit().load());
  }
  void SetUp() override { ErrSetFatalLevel(SEV_MAX); }

  // All that has been posted since the test began.
  static std::string messages() { return CollectedPosts::lines(); }

 private:
  const CollectedPosts posts_;
};

}  // namespace quorl
