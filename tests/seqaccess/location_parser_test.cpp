/*
 * Feeds feature locations in flat-file notation to Qel_gbparseint and compares the locations,
 * uncertain ends and error messages that come back. Most tables go through read(), which turns a
 * result into one line of text, so that a case is a pair of strings. Error and range handlers are
 * installed for the whole process, so the test that sets them also puts them back. A last pass
 * over random word sequences checks the contract between result, error count and flags rather than
 * exact locations.
 */
#include "seqaccess/flat_terms/location_parser.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "objects/general.h"
#include "seqaccess/flat_terms/amino_acid_names.h"
#include "seqaccess/locations/location_text.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// The location as text, "~" for a null part, with "!" behind it when the text says more.
std::string read(std::string_view text, AccessionVersion version = AccessionVersion::in_accession) {
  const OwnedId id = parse_id("lcl|a");
  LocationReading reading;
  const OwnedLocation location(Qel_gbparseint(text, id.get(), &reading, version));
  // A missing location must be explained by an error or by the sites flag, and a location must
  // come without errors. The comparison checks both directions at once.
  EXPECT_EQ(location == nullptr && !reading.sites, reading.errors > 0) << text;
  // A failed reading becomes its number of errors, so "1" in the tables is a count and not a
  // position.
  if (!location) return reading.errors > 0 ? std::to_string(reading.errors) : "none";
  std::string parts = location->choice == SEQLOC_EQUIV ? "one-of " : "";
  for (const SeqLoc& part : parts_of(location.get())) {
    parts += (part.choice == SEQLOC_NULL ? "~" : location_text(&part)) + " ";
  }
  return parts + (reading.keep_raw ? "!" : "") + (reading.sites ? "sites" : "");
}

TEST(FlatFileLocations, AreRead) {
  const CollectedPosts posts;
  struct Case {
    const char *text, *location;
  };
  // Numbers count from 1 on both sides. A complement turns the order of the parts round as well as
  // their strands, so join(1..10,20..30) becomes c30-20 and then c10-1. A choice of positions such
  // as one-of(5,8)..100 takes the first, 5, and sets keep_raw, since the location alone no longer
  // says all that the text did.
  const Case cases[] = {
      {"join(1..10,20..30)", "lcl|a:1-10 lcl|a:20-30 "},
      {"order(1..10,20..30)", "lcl|a:1-10 ~ lcl|a:20-30 "},
      {"group(1..10,20..30)", "lcl|a:1-10 lcl|a:20-30 !"},
      {"complement(join(1..10,20..30))", "lcl|a:c30-20 lcl|a:c10-1 "},
      {"<1..>400", "lcl|a:<1->400 "},
      {"5..5", "lcl|a:5 "},
      {"5", "lcl|a:5 "},
      {" 1 5 ~\n", "lcl|a:1-5 "},
      {"one-of(5,8)..100", "lcl|a:5-100 !"},
      {"1..one-of(98,100)", "lcl|a:1-98 !"},
      {"one-of(5,,8 9)..100", "lcl|a:5-100 !"},
      {"one-of(1..5,8..10)", "one-of lcl|a:1-5 lcl|a:8-10 "},
      {"AB123456.2:1..10", "vq|AB123456.2|:1-10 "},
      {"NZ_ABCD01000001:5", "vq|NZ_ABCD01000001|:5 "},
      {"kx|17:3..4", "kx|17:3-4 "},
      {"join(1..10,gap(100),20..30)", "lcl|a:1-10 gnl|SeqLit|0:1-100 lcl|a:20-30 "},
      {"join(1,gap(unk100),gap(),3)", "lcl|a:1 gnl|UnkSeqLit|0:1-100 ~ lcl|a:3 "},
      {"(bases 1 to 100)", "lcl|a:1-100 "},
      {"site;1..10", "lcl|a:1-10 sites"},
      {"(sites)", "none"},
      {"replace(100..200,\"atc\")", "lcl|a:100-200 !"},
      // What ends too early, or overflows.
      {"(site", "1"},
      {"replac", "1"},
      {"kx|12", "1"},
      {"join(1..2,\"", "1"},
      {"5..0", "1"},
      {"5..99999999999", "1"},
      {"", "1"},
  };
  for (const Case& test : cases) EXPECT_EQ(read(test.text), test.location) << test.text;

  EXPECT_EQ(read("AB123456.2:1..10", AccessionVersion::separate), "vq|AB123456.2|:1-10 ");
  // This is again a count of errors: with no version allowed, the text can't be read as an
  // accession and a range.
  EXPECT_EQ(read("AB123456.2:1..10", AccessionVersion::none), "20");
  // Nesting this deep must not exhaust the stack. Either a location or an error count will do, but
  // not a silent null.
  std::string nested;
  for (int i = 0; i < 100000; ++i) nested += "complement(";
  EXPECT_NE(read(nested), "none");
}

TEST(FlatFileLocations, KeepUncertainEnds) {
  struct Case {
    const char* text;
    int32_t position;
    uint8_t kind;  // FUZZ_...
    int32_t a, b;
  };
  // Positions are stored from 0, so 5 in the text is 4 here. A range keeps its upper bound in a
  // and its lower bound in b: 5^8 gives 7 and 4. Neighbours such as 5^6 are a limit instead,
  // placed at position 5 and pointing to its left.
  const Case cases[] = {
      {"5^6", 5, FUZZ_LIM, LIM_TL, 0},
      {"5^8", 4, FUZZ_RANGE, 7, 4},
      {"(5.8)..100", 4, FUZZ_RANGE, 7, 4},
      {"<5", 4, FUZZ_LIM, LIM_LT, 0},
  };
  const OwnedId id = parse_id("lcl|a");
  for (const Case& test : cases) {
    const OwnedLocation location(Qel_gbparseint(test.text, id.get(), nullptr));
    ASSERT_TRUE(location) << test.text;
    // A single position carries its uncertainty itself, while an interval has one for each end;
    // these cases all concern the lower end.
    const IntFuzz* fuzz = location->choice == SEQLOC_PNT
                              ? record_of<SeqPnt>(location.get())->fuzz
                              : record_of<SeqInt>(location.get())->if_from;
    ASSERT_TRUE(fuzz) << test.text;
    EXPECT_EQ(SeqLocStart(location.get()), test.position) << test.text;
    EXPECT_EQ(fuzz->choice, test.kind) << test.text;
    EXPECT_EQ(fuzz->a, test.a) << test.text;
    EXPECT_EQ(fuzz->b, test.b) << test.text;
  }
  // The far end takes the upper bound of its range, 100, which is stored as 99. The near end above
  // took the lower bound.
  const OwnedLocation to(Qel_gbparseint("1..(98.100)", id.get(), nullptr));
  EXPECT_EQ(SeqLocStop(to.get()), 99);
}

// The handler below captures nothing, so it reaches the string of the running test through this
// pointer. It must be set before the handler can be called.
std::string* messages;

TEST(FlatFileLocations, TellWhatIsWrongWithThem) {
  std::string heard;
  messages = &heard;
  const auto previous =
      Qel_install_gbparse_error_handler([](const char* message, const char* context) {
        *messages += std::string(message) + " at " + context + "|";
      });
  struct Case {
    const char *text, *messages;
  };
  // The context shows the tokens up to the trouble, each followed by a space. It is empty when the
  // first token is already wrong, which leaves two spaces after "at". A word that can't be split
  // into tokens shows just its first letter.
  const Case cases[] = {
      {"jion(1..2)", "\"join\" misspelled at j|"},
      {"join(1..2))",
       "mismatched parentheses (-1) at join ( 1 .. 2 ) ) |"
       "text after last legal right parenthesis at join ( 1 .. 2 ) ) |"},
      {"1..2 3", "text after end at 1 .. 2 3 |"},
      {"join(1..2,)", "unexpected end of usable tokens at join ( 1 .. 2 , ) |"},
      {"gap(100)", "illegal initial token at  |"},
      {"ABC12345:5", "ACCESSION missing \":\" at A|"},
      {"1.5", "problem with 2nd number at 1 . |text after end at 1 . |"},
  };
  for (const Case& test : cases) {
    heard.clear();
    EXPECT_EQ(Qel_gbparseint(test.text, nullptr, nullptr), nullptr);
    EXPECT_EQ(heard, test.messages) << test.text;
  }
  const OwnedId id = parse_id("lcl|a");
  // Every sequence is said to be 5 long, so the end at 10 lies outside.
  const auto of_length_5 = [](void*, const SeqId*) { return 5; };
  Qel_install_gbparse_range_func({of_length_5, nullptr});
  heard.clear();
  EXPECT_EQ(Qel_gbparseint("1..10", id.get(), nullptr), nullptr);
  EXPECT_EQ(heard, "range error at 1 .. 10 |");
  // Both handlers outlive this test unless they are reset: later tests would have ranges checked
  // against length 5, and errors would be written through a pointer to a dead string.
  Qel_install_gbparse_range_func({});
  Qel_install_gbparse_error_handler(previous);

  const CollectedPosts posts;
  Qel_gbparseint("join(1..2", id.get(), nullptr);
  // With the earlier handler back, the message arrives among the posts, in the same wording.
  EXPECT_EQ(CollectedPosts::texts().front(), "unexpected end of usable tokens at join ( 1 .. 2 ");
}

TEST(FlatFileLocations, MayBeAnyText) {
  const char* const words[] = {
      "join(", "order(", "complement(", "one-of(", "(",     ")",     ",",       "..",       "1",
      "7",     "^",      "<",           ">",       ".",     "gap(",  "gap(unk", "replace(", "\"a\"",
      "(site", " ",      "AB12:",       "kx|",     "group", "bases", "to",      "12"};
  // The fixed seed repeats the same texts in each run, so a failure can be reproduced. A text has
  // 0 to 11 words.
  std::mt19937 random(3);
  const CollectedPosts posts;
  const OwnedId id = parse_id("lcl|a");
  for (int run = 0; run < 20000; ++run) {
    std::string text;
    for (size_t i = random() % 12; i > 0; --i) text += words[random() % std::size(words)];
    LocationReading reading;
    const OwnedLocation location(Qel_gbparseint(text, id.get(), &reading));
    EXPECT_TRUE(!location || reading.errors == 0) << text;
    EXPECT_TRUE(location || reading.errors > 0 || reading.sites) << text;
    // Posts pile up across rounds otherwise, as one collector serves all 20000.
    CollectedPosts::texts().clear();
  }
}

TEST(AminoAcidNames, GiveTheirLetter) {
  // Three-letter names match in either case, single letters only as capitals: "W" is known but "w"
  // becomes X.
  EXPECT_EQ(ValidAminoAcid("aLa"), 'A');
  EXPECT_EQ(ValidAminoAcid("term"), '*');
  EXPECT_EQ(ValidAminoAcid("W"), 'W');
  for (const char* other : {"w", "AB", "", "OTHER"}) EXPECT_EQ(ValidAminoAcid(other), 'X') << other;
  EXPECT_FALSE(amino_acid_letter("Alanine"));
  char text[] = "a \t  ";
  // Only blanks are cut, and the tab stops the cutting: "a", blank and tab remain, which makes 3.
  EXPECT_EQ(DelTailBlank(text), 3u);
}

}  // namespace
}  // namespace quorl
