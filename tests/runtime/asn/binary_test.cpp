/*
 * Checks the binary form of ASN.1 values, mostly by converting them to and from text with
 * sample::converted, and by calling the stream functions directly where a single step matters.
 * Wanted encodings are written as hexadecimal and turned into octets by bytes(). Stream errors
 * reach the list in Errors through a hook, and Errors::take() empties it. A test that provokes
 * errors must take them, or they would show up in a later check on the same thread. The last tests
 * feed deep nesting and randomly damaged records to the same conversions.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cfloat>
#include <random>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "runtime/asn/stream_copy.h"
#include "runtime/asn/value_lists.h"
#include "runtime/byte_store.h"
#include "runtime/memory.h"
#include "tests/runtime/asn/sample.h"

namespace quorl {
namespace {

using sample::converted;
using sample::Errors;
using sample::type;

std::string bytes(const char* hexadecimal) {
  std::string octets = hexadecimal;
  // The conversion writes over its own input, which works because two digits make one octet and
  // the output never overtakes the reading. The count it returns cuts off what is left of the
  // digits.
  octets.resize(static_cast<size_t>(
      AsnTypeStringToHex(octets.data(), octets.size(), octets.data(), nullptr)));
  return octets;
}

TEST(AsnBinary, ValuesAreEncodedAsFilesHaveThem) {
  // A1 is the tag [1] around the element, 80 leaves its length open, and 00 00 closes it. Integers
  // take the fewest octets that keep the sign: 128 is 00 80, since 80 alone would be -128, and
  // -129 is FF 7F. A real is a zero octet and decimal text, so { 1, 10, -1 } becomes "0.1", or 30
  // 2E 31.
  const struct {
    const char* element;
    const char* encoded;  // inside the element's tag
  } cases[] = {
      {"count -1", "A1 80 02 01 FF 00 00"},
      {"count 0", "A1 80 02 01 00 00 00"},
      {"count 128", "A1 80 02 02 00 80 00 00"},
      {"count -129", "A1 80 02 02 FF 7F 00 00"},
      {"count -2147483648", "A1 80 02 04 80 00 00 00 00 00"},
      {"is-good TRUE", "A4 80 01 01 01 00 00"},
      {"score { 1, 10, -1 }", "A5 80 09 04 00 30 2E 31 00 00"},
      {"bytes '0AFF'H", "A6 80 04 02 0A FF 00 00"},
      {"text \"a\"", "A7 80 41 01 61 00 00"},
      {"large 4294967296", "A8 80 42 05 01 00 00 00 00 00 00"},
      {"places { whole number 5 }", "A9 80 30 80 A0 80 A0 80 02 01 05 00 00 00 00 00 00 00 00"},
      {"numbers { 1 }", "AA 80 31 80 02 01 01 00 00 00 00"},
      {"title \"\"", "AB 80 1A 00 00 00"},
  };
  for (const auto& wanted : cases) {
    // The id is the one element a Record cannot leave out, so each row carries the shortest one,
    // and its octets stand before the wanted ones.
    const std::string text = std::string("Record ::= { id none NULL , ") + wanted.element + " }";
    EXPECT_EQ(converted(text, "r", "wb", type("Record")),
              bytes("30 80 A0 80 A2 80 05 00 00 00 00 00") + bytes(wanted.encoded) + bytes("00 00"))
        << wanted.element;
  }
  // 200 does not fit the short length form, which ends at 127, so the length becomes 81 C8: one
  // length octet follows, and it holds 200.
  const std::string name(200, 'n');
  const std::string text = "Record ::= { id word \"" + name + "\" }";
  EXPECT_EQ(converted(text, "r", "wb", type("Record")),
            bytes("30 80 A0 80 A1 80 1A 81 C8") + name + bytes("00 00 00 00 00 00"));
}

TEST(AsnBinary, LargeTagNumbersTakeSeveralOctets) {
  const std::string_view text =
      "Tags DEFINITIONS ::= BEGIN Tagged ::= CHOICE { a [31] NULL, b [200] NULL, c [20000] NULL } "
      "END";
  AsnModule* modules = AsnModulesFromText("tags.h", {&text, 1});
  ASSERT_TRUE(modules);
  AsnType* tagged = modules->first_type;
  // From 31 on, the first octet is BF and the number follows in groups of seven bits, with the
  // high bit set on all but the last. 200 is 1 * 128 + 72, giving 81 48; 20000 is 1 * 16384 + 28 *
  // 128 + 32, giving 81 9C 20.
  const struct {
    const char* value;
    const char* encoded;
  } cases[] = {{"Tagged ::= a NULL", "BF 1F 80 05 00 00 00"},
               {"Tagged ::= b NULL", "BF 81 48 80 05 00 00 00"},
               {"Tagged ::= c NULL", "BF 81 9C 20 80 05 00 00 00"}};
  for (const auto& wanted : cases) {
    const std::string binary = converted(wanted.value, "r", "wb", tagged);
    EXPECT_EQ(binary, bytes(wanted.encoded));
    EXPECT_EQ(converted(binary, "rb", "w", tagged), wanted.value + std::string("\n"));
  }
}

TEST(AsnBinary, DefiniteLengthsReadAnywhere) {
  const std::string wanted = "Point ::= {\n  x 1 ,\n  y -1 }\n";
  // Open and definite lengths may be mixed at each level. In the third row 81 0D is 13 in the long
  // form: 7 octets for x with its end mark and 6 for y, whose FF FF is -1 with an octet more than
  // needed.
  for (const char* encoded : {
           "30 0A A0 03 02 01 01 A1 03 02 01 FF",
           "30 80 A0 03 02 01 01 A1 80 02 01 FF 00 00 00 00",
           "30 81 0D A0 80 02 01 01 00 00 A1 04 02 02 FF FF",
           "30 0C A0 80 02 01 01 00 00 A1 03 02 01 FF",
       }) {
    EXPECT_EQ(converted(bytes(encoded), "rb", "w", type("Point")), wanted) << encoded;
  }
  EXPECT_EQ(Errors::take(), std::vector<int>());
}

TEST(AsnBinary, FaultsAreReportedByNumber) {
  // Error 7 is a missing element, 6 one out of order and 5 a tag the type does not have. Error 8
  // is a length that reaches past the value around it, such as 9 octets inside 5. Error 17 is
  // input that ends too early, including lengths near 2^31 and 2^64 with a single octet behind
  // them, which must not lead to a huge allocation or a wrapped sum.
  const struct {
    const char* encoded;
    int error;
  } cases[] = {
      {"02 01 01", 2},
      {"30 80 A1 80 02 01 01 00 00 00 00", 7},
      {"30 80 A0 80 02 01 01 00 00 A0 80 02 01 01 00 00 00 00", 6},
      {"30 80 A0 80 02 01 01 00 00 00 00", 7},
      {"30 80 A5 80 02 01 01", 5},
      {"30 80 A0 80 01 01 01 00 00", 2},
      {"30 80 A0 80 02 01 01 02 01 01", 3},
      {"30 80 A0 80 02 05 01 01", 17},
      {"30 80 A0 80 02 84 7F FF FF FF 01", 17},
      {"30 80 A0 80 02 88 FF FF FF FF FF FF FF FF 01", 17},
      {"30 80 A0 80 02", 17},
      {"30 80 A0 80 02 80 01 00 00", 11},
      {"30 80 A0 03 02 05 01 01 01 01 01", 8},
      {"30 05 A0 09 02 01 01", 8},
      {"30 80", 17},
  };
  for (const auto& wanted : cases) {
    EXPECT_EQ(converted(bytes(wanted.encoded), "rb", "w", type("Point")), "") << wanted.encoded;
    const std::vector<int> errors = Errors::take();
    // Reading stops at the first fault, so one damaged value gives one error and not a series.
    ASSERT_EQ(errors.size(), 1u) << wanted.encoded;
    EXPECT_EQ(errors.front(), wanted.error) << wanted.encoded;
  }
  // Empty input is the plain end of a stream: nothing is read and nothing is reported.
  EXPECT_EQ(converted("", "rb", "w", type("Point")), "");
  EXPECT_EQ(Errors::take(), std::vector<int>());
}

TEST(AsnBinary, PrimitiveValuesAreCheckedAgainstTheirType) {
  // Error 108 is a number too large for its type. 00 80 00 00 00 is 2147483648, one above the
  // limit, and 01 00 00 00 07 would pass for 7 if the top octet were dropped. Extra leading octets
  // are accepted while the value fits. Reals do not fail that way: 1e400 is read as DBL_MAX and
  // 1e-400 as 0.
  const struct {
    const char* element;
    const char* encoded;
    int error;  // 0: the value below is read
    double value;
  } cases[] = {
      {"Record.count", "02 02 00 FF", 0, 255},
      {"Record.count", "02 05 00 7F FF FF FF", 0, 2147483647},
      {"Record.count", "02 05 FF 80 00 00 00", 0, -2147483648.0},
      {"Record.count", "02 05 00 80 00 00 00", 108, 0},
      {"Record.count", "02 05 FF 7F FF FF FF", 108, 0},
      {"Record.count", "02 05 01 00 00 00 07", 108, 0},
      {"Record.large", "42 09 00 80 00 00 00 00 00 00 00", 108, 0},
      {"Record.strand", "0A 01 07", 12, 0},
      {"Record.is-good", "01 02 01 01", 13, 0},
      {"Record.score", "09 02 03 31", 15, 0},
      {"Record.score", "09 00", 15, 0},
      {"Record.score", "09 06 00 31 65 34 30 30", 0, DBL_MAX},
      {"Record.score", "09 07 00 31 65 2D 34 30 30", 0, 0},
      {"Record.score", "09 07 00 31 45 2D 34 30 30", 0, 0},  // 1E-400
      {"Name.none", "05 01 00", 16, 0},
  };
  for (const auto& wanted : cases) {
    const std::string encoded = bytes(wanted.encoded);
    AsnIoMem* in = AsnIoMemOpen("rb", encoded.data(), encoded.size());
    in->stream->error_hook = Errors::note;
    AsnType* element = type(wanted.element);
    DataValue value{};
    // The tag has to be read before the value, and naming the element itself as the expected type
    // lets it stand without a Record around it.
    ASSERT_EQ(AsnReadId(in->stream, nullptr, element), element);
    EXPECT_EQ(AsnReadVal(in->stream, element, &value), wanted.error ? 0 : 1) << wanted.encoded;
    AsnIoMemClose(in);
    EXPECT_EQ(Errors::take(), wanted.error ? std::vector{wanted.error} : std::vector<int>());
    if (wanted.error) continue;
    // The base type decides which member holds the result; the integers in the table are small
    // enough for a double to hold exactly.
    const bool is_real = AsnFindBaseIsa(element) == kAsnReal;
    EXPECT_EQ(is_real ? value.real_value : value.int_value, wanted.value) << wanted.encoded;
  }
}

// Gives its text in short pieces.
struct Pieces {
  std::string_view rest;
  size_t size;
  // Hands out at most `size` octets per call and returns 0 once the text is used up, which the
  // stream takes as the end. With a size of 1, tags, lengths and values are all split between
  // calls.
  static int64_t read(void* data, void* buffer, size_t room) {
    auto* pieces = static_cast<Pieces*>(data);
    const size_t size = pieces->rest.copy(static_cast<char*>(buffer), std::min(pieces->size, room));
    pieces->rest.remove_prefix(size);
    return static_cast<int64_t>(size);
  }
};

TEST(AsnBinary, ListsOfNumbersReadLikeTheirElements) {
  const std::string_view text =
      "Lists DEFINITIONS ::= BEGIN Reals ::= SEQUENCE OF REAL Integers ::= SET OF INTEGER END";
  AsnType* reals = AsnModulesFromText("lists.h", {&text, 1})->first_type;
  // The length is a single octet in the short form, so an element must stay below 128 octets.
  const auto encoded = [](char tag, std::vector<std::string> elements) {
    std::string list;
    for (const std::string& element : elements) {
      (list += tag) += static_cast<char>(element.size());
      list += element;
    }
    return list;
  };
  using std::string_literals::operator""s;
  // The suffix keeps the zero octets inside the strings. An octal escape ends after three digits,
  // so "\0000.0527958" is a zero octet and then "0.0527958". The list mixes plain numbers with odd
  // spellings, an overflow and the malformed "1.2.3".
  const std::string some_reals = encoded(
      9, {"\0000"s, "\0000.0527958"s, "\000-1.5"s, "\0001e-05"s, "\000 12"s, "\000.5"s, "\0007."s,
          "\0001234567890.1234"s, "\0000.30000000000000004"s, "\0001E400"s, "\0001.2.3"s});
  // These are 0, -1, 258 and -2147483648.
  const std::string some_integers = encoded(2, {"\0"s, "\377"s, "\1\2"s, "\200\0\0\0"s});
  const struct {
    AsnType* list;
    std::string encoded;
    bool complete;
  } cases[] = {
      {reals, "\x30\x80"s + some_reals + "\0\0"s, true},
      {reals, "\x30"s + static_cast<char>(some_reals.size()) + some_reals, true},
      {reals, "\x30"s + static_cast<char>(some_reals.size() - 1) + some_reals, false},
      {reals, "\x30\x80"s + some_reals + some_integers + "\0\0"s, false},
      {reals, "\x30\x80"s + some_reals, false},
      {reals->next, "\x31\x80"s + some_integers + "\0\0"s, true},
      {reals->next, "\x31\x80"s + some_integers + "\2\5\1\0\0\0\0" + "\0\0"s, false},
  };
  for (const auto& c : cases) {
    for (const size_t size : {1, 7, 1000}) {
      // Opens a fresh stream for each way of reading and returns the numbers together with the
      // errors, so the two ways are compared on both.
      const auto read = [&](auto read_list) {
        Pieces pieces{c.encoded, size};
        AsnIo* in = AsnIoNew(kAsnBinary | kAsnInput, nullptr, &pieces, Pieces::read, nullptr);
        in->error_hook = Errors::note;
        std::vector<double> numbers;
        EXPECT_EQ(AsnReadId(in, nullptr, c.list), c.list);
        EXPECT_EQ(read_list(in, &numbers), c.complete);
        AsnIoClose(in);
        return std::pair(numbers, Errors::take());
      };
      // Reading element by element is the yardstick; returning false from the callback ends the
      // list.
      const auto one_by_one = read([&](AsnIo* in, std::vector<double>* numbers) {
        return AsnReadList(in, nullptr, c.list, [&](AsnType* element) {
          DataValue value{};
          if (AsnReadVal(in, element, &value) <= 0) return false;
          numbers->push_back(c.list == reals ? value.real_value : value.int_value);
          return true;
        });
      });
      if (c.complete) {
        EXPECT_EQ(one_by_one.first.size(), c.list == reals ? 11u : 4u);
      }
      // The fast reader must give the same numbers and errors even for a broken list, including
      // what it had read before the fault.
      EXPECT_EQ(read([&](AsnIo* in, std::vector<double>* numbers) {
                  return AsnReadNumbers(in, c.list, numbers);
                }),
                one_by_one);
    }
  }
}

TEST(AsnBinary, WritingChecksTheOrderOfElements) {
  // The stream is closed before the errors are taken, so anything reported on closing is counted
  // too.
  const auto errors_of = [](auto write) {
    AsnIo* out = AsnIoNew(kAsnBinary | kAsnOutput, nullptr, nullptr, nullptr, nullptr);
    out->error_hook = Errors::note;
    write(out);
    AsnIoClose(out);
    return Errors::take();
  };
  AsnType *point = type("Point"), *x = type("Point.x"), *y = type("Point.y");
  DataValue one{};
  one.int_value = 1;
  using Numbers = std::vector<int>;
  const auto write_all = [&](std::vector<AsnType*> elements) {
    // Captures by copy, because `elements` is gone by the time errors_of calls the returned
    // function.
    return [=](AsnIo* out) {
      AsnOpenStruct(out, point, nullptr);
      for (AsnType* element : elements) AsnWrite(out, element, &one);
      AsnCloseStruct(out, point, nullptr);
    };
  };
  EXPECT_EQ(errors_of(write_all({x, y})), Numbers());
  // The same error stands for x left out before y and, further down, for y left out before the
  // close. An element written twice in a row has its own number, 24, while going back to x after y
  // is 6.
  EXPECT_EQ(errors_of(write_all({y})), Numbers({7}));
  EXPECT_EQ(errors_of(write_all({x, y, x})), Numbers({6}));
  EXPECT_EQ(errors_of(write_all({x, x, y})), Numbers({24}));
  EXPECT_EQ(errors_of(write_all({x})), Numbers({7}));
  // Only the first error is compared, since the close that follows may report more.
  EXPECT_EQ(errors_of(write_all({type("Record.count")})).front(), 22);
  EXPECT_EQ(errors_of([&](AsnIo* out) { AsnCloseStruct(out, point, nullptr); }), Numbers({20}));
  EXPECT_EQ(errors_of([&](AsnIo* out) {
              AsnOpenStruct(out, point, nullptr);
              AsnCloseStruct(out, type("Record"), nullptr);
            }),
            Numbers({21}));
}

// The text of a record that is written is corrected like what is written.
TEST(AsnBinary, OddCharactersBecomeNumberSigns) {
  // An array and not a literal, because AsnWrite puts the number signs into the caller's own text.
  char text[] = "a\tb\x7F-and more than eight\x80";
  DataValue value{};
  value.pointer_value = text;
  AsnIo* out = AsnIoNew(kAsnBinary | kAsnOutput, nullptr, nullptr, nullptr, nullptr);
  out->error_hook = Errors::note;
  EXPECT_TRUE(AsnWrite(out, type("Record.title"), &value));
  EXPECT_STREQ(text, "a#b#-and more than eight#");
  EXPECT_NE(out->output.find(text), std::string::npos);
  AsnIoClose(out);
  // Three characters were replaced, the tab, 7F and 80, but the string is reported once.
  EXPECT_EQ(Errors::take(), std::vector{106});
}

TEST(AsnHostile, NestingHasALimit) {
  const auto nested = [](int depth) {
    std::string value = "Place ::= ";
    for (int i = 0; i < depth; ++i) value += "mix {\n";
    value += "whole none NULL";
    for (int i = 0; i < depth; ++i) value += " }\n";
    return value;
  };
  // A depth of 200 must work in both directions, so that the limit does not refuse reasonable
  // data.
  const std::string deep = converted(nested(200), "r", "wb", type("Place"));
  EXPECT_NE(deep, "");
  EXPECT_NE(converted(deep, "rb", "w", type("Place")), "");
  EXPECT_EQ(converted(nested(100000), "r", "wb", type("Place")), "");
  EXPECT_EQ(Errors::take().front(), 107);
  std::string endless;
  // Each round opens one more "mix" and the list inside it, and nothing is ever closed. The limit
  // has to stop this before the input runs out, which would be reported as 17.
  for (int i = 0; i < 100000; ++i) endless += bytes("A2 80 30 80");
  EXPECT_EQ(converted(endless, "rb", "w", type("Place")), "");
  EXPECT_EQ(Errors::take().front(), 107);
}

// Changed, cut and mixed-up records give an error or another value, never more.
TEST(AsnHostile, RandomChangesDoNoHarm) {
  AsnType* record = type("Record");
  const std::string text(sample::kRecord);
  const std::string binary = converted(text, "r", "wb", record);
  // The fixed seed repeats the same changes on each run, so the index in a failure message leads
  // back to the same input.
  std::mt19937 random(1);
  const auto upto = [&](size_t limit) { return random() % limit; };
  const auto changed = [&](std::string value) {
    // Makes one to four changes. The loop also stops at an empty text, which cutting or erasing
    // can produce, because upto() would then divide by zero.
    for (size_t changes = 1 + upto(4); changes && !value.empty(); --changes) {
      const size_t at = upto(value.size()), other = upto(value.size());
      switch (upto(5)) {
        case 0:
          value[at] = static_cast<char>(random());
          break;
        case 1:
          // The shift comes before the exclusive or, so this flips one bit.
          value[at] = static_cast<char>(value[at] ^ 1 << upto(8));
          break;
        case 2:
          value.erase(at, 1 + upto(8));
          break;
        case 3:
          // substr makes its own copy, so inserting a piece of the text into itself is well
          // defined.
          value.insert(at, value.substr(other, upto(40)));
          break;
        case 4:
          value.resize(at);
          break;
      }
    }
    return value;
  };
  int good = 0;
  for (int i = 0; i < 20000; ++i) {
    // Text and binary input take turns, and each is converted to the other form, so both readers
    // and both writers are exercised.
    const bool is_text = i % 2;
    const std::string value = changed(is_text ? text : binary);
    const std::string result = converted(value, is_text ? "r" : "rb", is_text ? "wb" : "w", record);
    const std::vector<int> errors = Errors::take();
    // Silence about a value that was not read would be a failure taken for the end of the input.
    EXPECT_TRUE(!result.empty() || !errors.empty() || value.size() < 3) << i;
    good += !result.empty();
  }
  // Some changed records must still be readable; otherwise the loop would have tested little more
  // than early errors.
  EXPECT_GT(good, 100);
}

}  // namespace
}  // namespace quorl
