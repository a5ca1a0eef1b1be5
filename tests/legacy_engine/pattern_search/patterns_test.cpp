/*
 * Follows seed patterns from their text to their listed places: reading them from files, compiling
 * them, finding them in sequences and printing the parts that matched. The fixture prepares the
 * letter codes once, and compile() replaces the pattern that find() and listing() then use, so it
 * has to be called before them. SeedBases runs the same steps with nucleotide codes.
 */
#include "legacy_engine/pattern_search/patterns.h"

#include <gtest/gtest.h>

#include "legacy_engine/pattern_search/occurrences.h"
#include "legacy_engine/pattern_search/output.h"

namespace quorl {
namespace {

class SeedPatterns : public testing::Test {
 protected:
  explicit SeedPatterns(bool is_nucleotide = false) {
    initProbs(&params);
    init_order(is_nucleotide, &params);
  }

  bool compile(const std::string& text) {
    // Errors of an earlier pattern are dropped, so a test can count from 0 after each call.
    errors.clear();
    return init_pattern(text, params, &pattern, &errors);
  }
  std::vector<uint8_t> encode(std::string_view text) const {
    std::vector<uint8_t> residues;
    for (const char letter : text) {
      residues.push_back(params.letter_codes[static_cast<uint8_t>(letter)]);
    }
    return residues;
  }
  std::vector<PatternHit> find(std::string_view text) {
    const std::vector<uint8_t> residues = encode(text);
    std::vector<PatternHit> hits;
    find_hits(&hits, residues.data(), static_cast<int32_t>(residues.size()), false, pattern);
    return hits;
  }
  // The "HI" lines of all occurrences.
  std::string listing(std::string_view text) {
    const std::vector<uint8_t> residues = encode(text);
    std::string lines;
    for (const PatternHit& hit : find(text)) lines += pat_output(residues.data(), hit, pattern);
    return lines;
  }

  SeedSearchParams params;
  CompiledPattern pattern;
  QuorlErrorList errors;
};

// Puts the text into a temporary file, which disappears when it is closed, and goes back to its
// start, since the reader begins where the file stands.
std::vector<SeedPattern> read(const std::string& text, SeedMode mode = SeedMode::kSearch) {
  std::FILE* file = std::tmpfile();
  std::fputs(text.c_str(), file);
  std::rewind(file);
  const std::vector<SeedPattern> patterns = read_patterns(file, mode);
  std::fclose(file);
  return patterns;
}

TEST_F(SeedPatterns, AreReadFromPatternFiles) {
  const std::vector<SeedPattern> patterns = read(
      "CC  Two patterns\nID  first; PATTERN.\nAC  P1;\nPA   C-x(2,4)-\r\nPA   [st]-x.\nDE  No\n"
      "/\nPA C-C" +
      std::string(200, '-') + "H");
  ASSERT_EQ(patterns.size(), 2u);
  EXPECT_EQ(patterns[0].name, " first; PATTERN.\n");
  EXPECT_EQ(patterns[0].text, "C-x(2,4)-[ST]-x.");
  EXPECT_EQ(patterns[1].name, "No pattern name given\n");
  EXPECT_TRUE(patterns[1].text.ends_with("-H"));  // however long the line is
  EXPECT_TRUE(read("ID  a\n/\n").empty());
}

TEST_F(SeedPatterns, AreReadFromHitFilesWithTheirPlaces) {
  // From each HI line only the first number of the first pair is kept, here 12 and 4. Patterns
  // without such lines are left out. A number that is too large becomes INT32_MAX, and a line
  // without one gives 0.
  const std::vector<SeedPattern> patterns = read(
      "ID  one\nPA  C-x-\nC\nHI (12 15) (17 18)\nHI (4 4)\n\nID  none\nPA  C\nID  two\nPA  H\n"
      "HI (99999999999 4)\nH\nID  last\nPA  K\n",
      SeedMode::kHitFile);
  ASSERT_EQ(patterns.size(), 2u);
  EXPECT_EQ(patterns[0].name, "one\n");
  EXPECT_EQ(patterns[0].text, "  C-x-C");
  EXPECT_EQ(patterns[0].places, (std::vector<int32_t>{12, 4}));
  EXPECT_EQ(patterns[1].name, "two\n");
  EXPECT_EQ(patterns[1].places, (std::vector<int32_t>{INT32_MAX, 0}));  // no places of any query
}

TEST_F(SeedPatterns, HaveTheirProbabilityAndVariations) {
  ASSERT_TRUE(compile("C-x(2,4)-C"));
  // Every variation is written out in full: 2, 3 or 4 wildcards between two letters make 4 + 5 + 6
  // = 15 positions.
  EXPECT_EQ(pattern.positions.size(), 15u);
  EXPECT_EQ(pattern.min_match_length, 4);
  EXPECT_EQ(pattern.wildcard_product, 3);
  EXPECT_DOUBLE_EQ(pattern.probability, 2 * 0.019 * 0.019);
  // A hit is its last place and then its first, both counted from 0. The C at 3 ends one
  // occurrence and begins the next.
  EXPECT_EQ(find("CAACAAAC"), (std::vector<PatternHit>{{3, 0}, {7, 3}}));

  // A variable wildcard at the start belongs to the occurrence, one at the end does not.
  ASSERT_TRUE(compile("x(0,2)-C-x(0,2)"));
  EXPECT_EQ(find("AAAACAAA"), (std::vector<PatternHit>{{4, 3}}));
  ASSERT_TRUE(compile("x(5,2)-C"));
  // When the upper limit is below the lower one, the lower one counts: five letters and then the
  // C.
  EXPECT_EQ(find("AAAAAC"), (std::vector<PatternHit>{{5, 0}}));
}

TEST_F(SeedPatterns, ThatCannotBeUsedAreNamed) {
  const std::string thousands(1001, '-');
  for (const std::string& text : {std::string("C-[S1]"), std::string("C-{S"), std::string("C-x(2"),
                                  std::string("x(0,3)"), std::string("A(330)"), thousands + "C"}) {
    EXPECT_FALSE(compile(text)) << text;
    // First the reason and then the pattern it concerns, so both are there for each unusable
    // pattern.
    ASSERT_EQ(errors.size(), 2u) << text;
    EXPECT_EQ(errors[1].msg, "Left out: " + text);
  }
  compile("C-[S1]");
  EXPECT_EQ(errors[0].msg,
            "init_pattern: your pattern description has a non-alphabetic character inside a "
            "bracket");
  compile("A(330)");
  EXPECT_EQ(errors[0].msg, "init_pattern: pattern too long");
}

TEST_F(SeedPatterns, AreListedWithoutTheirWildcards) {
  ASSERT_TRUE(compile("C-H-x(2,4)-C-x"));
  // Places are counted from 1. The second C-H, at 9, is followed by four letters and a C, but the
  // last wildcard finds no letter behind it, so this one isn't listed.
  EXPECT_EQ(listing("ACHAACAACHAAAAC"), "HI (2 3) (6 6) \n");
  ASSERT_TRUE(compile("x-C-x(2)-H"));
  // The wildcard in front leaves an empty pair, which ends before it begins: (2 1).
  EXPECT_EQ(listing("AACAAH"), "HI (2 1) (3 3) (6 6)\n");
  // Too many variations to write out: words with gaps between them.
  ASSERT_TRUE(compile("C-C-x(1,30)-H-x(0,30)-K-K"));
  ASSERT_EQ(pattern.kind, kPatternVeryLong);
  EXPECT_EQ(listing("ACCAAAHAAKKA"), "HI (2 3)(7 7)(10 11)\n");
}

struct SeedBases : SeedPatterns {
  SeedBases() : SeedPatterns(true) {}
};

TEST_F(SeedBases, AreNeverWrittenOutBeyondOneWord) {
  // 29 letters and the C fill 30 positions, which still fit one word; one more doesn't.
  ASSERT_TRUE(compile("A(29)-C"));
  EXPECT_EQ(pattern.kind, kPatternOneWord);
  ASSERT_TRUE(compile("A(30)-C"));
  EXPECT_EQ(pattern.kind, kPatternVeryLong);
  ASSERT_TRUE(compile("G-R"));  // letters for several bases
  // R stands for A or G, so G-A and G-G are found. The N in the sequence doesn't count as a match
  // for it.
  EXPECT_EQ(find("GCGAGNGG"), (std::vector<PatternHit>{{3, 2}, {7, 6}}));
}

TEST(SeedProgramWords, TellModeAndMolecule) {
  EXPECT_EQ(convertProgramToFlag("patseedp").mode, SeedMode::kSearch);
  EXPECT_FALSE(convertProgramToFlag("patseedp").is_nucleotide);
  EXPECT_EQ(convertProgramToFlag("pattern").mode, SeedMode::kListDatabase);
  EXPECT_TRUE(convertProgramToFlag("pattern").is_nucleotide);
}

}  // namespace
}  // namespace quorl
