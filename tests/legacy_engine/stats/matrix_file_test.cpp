// Score matrices of the older engine: from files, built in, and from reward and penalty.
#include "legacy_engine/stats/matrix_file.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <string_view>

#include "legacy_engine/stats/matrix_export.h"
#include "legacy_engine/stats/score_block.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/matrix_fill.h"
#include "tests/collected_posts.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

// A block that reads its matrices from files, in a directory of its own. QUORLMAT is cleared
// before and after, so neither the user's environment nor an earlier test decides which file is
// found.
class MatrixFiles : public InTestDirectory {
 protected:
  MatrixFiles() : block_(kZorvstdaa, 1) {
    block_.matrix_from_file = true;
    unsetenv("QUORLMAT");
  }
  ~MatrixFiles() override { unsetenv("QUORLMAT"); }

  int32_t score(char a, char b) const { return block_.matrix[protein_code(a)][protein_code(b)]; }
  int16_t fill_from(const std::string& content) {
    // The name is in capitals because matrix names are turned into capitals before the file is
    // looked for.
    write("MINE", content);
    return QuorlScoreBlkMatFill(&block_, "MINE");
  }

  QUORL_ScoreBlk block_;
};

TEST_F(MatrixFiles, HoldScoresByLetters) {
  // Only the comment before the header is kept: neither the one behind the columns nor the one
  // between the rows shows up in the comments. The word na stands for -10000, which also becomes
  // the lowest score of the block.
  ASSERT_EQ(fill_from("# made up\n\n   A  R X # columns\nA 4 -1.5 na\n# no comment of the matrix\n"
                      "R -1 1000 -2\nX -1 -1\n"),
            0);
  EXPECT_EQ(score('A', 'A'), 4);
  EXPECT_EQ(score('A', 'R'), -2);  // halves away from zero
  EXPECT_EQ(score('A', 'X'), -10000);
  EXPECT_EQ(score('R', 'R'), 1000);
  EXPECT_EQ(score('X', 'X'), kScoreMin);  // the row ends before
  EXPECT_EQ(score('A', 'W'), kScoreMin);
  EXPECT_EQ(block_.min_score, -10000);
  EXPECT_EQ(block_.max_score, 1000);
  EXPECT_EQ(block_.comments, std::vector<std::string>{" made up"});
}

TEST_F(MatrixFiles, ThatAreMalformedAreRefused) {
  std::string long_header = "  ";
  // Makes 49 columns. Rows may have fewer values than there are columns, as the X row above has,
  // so it is the header that is refused.
  for (int i = 0; i < 49; ++i) long_header += " A";
  // The value 1000.4 would round to the allowed 1000 and is refused all the same, so the limit
  // holds for the value as written.
  for (const std::string& content : {
           // All that is wrong here is the missing line break at the end.
           std::string("A R\nA 1 2\nR 1 2"),      // cut off
           std::string("# nothing else\n"),       // no header
           std::string("A\nA 1\nR 1\n"),          // one column
           std::string("A R\nA 1 2\n"),           // one row
           std::string("A R\nA 1 2 3\nR 1 2\n"),  // more values than columns
           std::string("A R\nA\nR 1 2\n"),        // a row without values
           std::string("A R\nA 1 1000.4\nR 1 2\n"),
           std::string("A R\nA 1 2x\nR 1 2\n"),
           std::string("A R\nA 1 2\n? 1 2\n"),  // no letter
           long_header + "\nA 1 2\nR 1 2\n",
       }) {
    EXPECT_EQ(fill_from(content), 2) << content;
  }
}

TEST_F(MatrixFiles, AreSearchedInTheUsersDirectoriesFirst) {
  // The score of A with A tells which file was read.
  const auto file = [](int score) {
    const std::string value = std::to_string(score);
    return "A R\nA " + value + " -1\nR -1 " + value + "\n";
  };
  const auto found = [this] {
    EXPECT_EQ(QuorlScoreBlkMatFill(&block_, "blosum62"), 0);  // the name counts in capitals
    return score('A', 'A');
  };
  // From here on each new file has to win over those written before it, so the order of the steps
  // is the order of precedence from the lowest up: built in, the directory in QUORLMAT, its aa
  // directory, data, and the current directory.
  EXPECT_EQ(found(), 4);  // built in
  std::filesystem::create_directories("matrices/aa");
  setenv("QUORLMAT", "matrices", 1);
  write("matrices/BLOSUM62", file(11));
  EXPECT_EQ(found(), 11);
  write("matrices/aa/BLOSUM62", file(12));
  EXPECT_EQ(found(), 12);
  std::filesystem::create_directory("data");
  write("data/BLOSUM62", file(13));
  EXPECT_EQ(found(), 13);
  write("BLOSUM62", "");  // an empty file counts as none
  EXPECT_EQ(found(), 13);
  write("BLOSUM62", file(14));
  EXPECT_EQ(found(), 14);
}

TEST_F(MatrixFiles, ThatAreMissingAreNamed) {
  // A directory of the right name must not be taken for the matrix; the status is 4 and the
  // message has the name in capitals.
  std::filesystem::create_directory("NONE");  // not a file
  const CollectedPosts posts;
  EXPECT_EQ(QuorlScoreBlkMatFill(&block_, "none"), 4);
  EXPECT_EQ(posts.lines(), "Unable to open NONE\n");
}

TEST_F(MatrixFiles, OfBuiltInNamesScoreAsInTheNewerEngine) {
  QuorlScoreBlk newer(kZorvstdaa, 1);
  for (const char* name : {"BLOSUM45", "BLOSUM62", "BLOSUM80", "PAM30", "PAM250"}) {
    newer.matrix_name = name;
    ASSERT_EQ(Quorl_ScoreBlkMatrixFill(&newer, nullptr), 0);
    ASSERT_EQ(QuorlScoreBlkMatFill(&block_, name), 0);
    for (char a : std::string_view("ARNDCQEGHILKMFPSTWYVBJZX*")) {
      for (char b : std::string_view("ARNDCQEGHILKMFPSTWYVBJZX*")) {
        ASSERT_EQ(score(a, b), newer.matrix[protein_code(a)][protein_code(b)]) << name << a << b;
      }
    }
    // U and O are not among the letters compared above: U scores like X, while O has no scores.
    EXPECT_EQ(score('U', 'W'), score('X', 'W'));
    EXPECT_EQ(score('O', 'W'), kScoreMin);
  }
}

// R is A or G, so A with R is the mean of a match and a mismatch: (1 - 3) / 2 = -1, and (2 - 3) /
// 2 = -0.5 becomes 0. N is any base: (1 - 9) / 4 = -2, and (2 - 9) / 4 = -1.75 becomes -1.
TEST(NucleotideMatrix, RoundsAveragesTowardsZero) {
  QUORL_ScoreBlk block(kQuorlna, 1);
  const auto scores = [&](int reward, int penalty) {
    block.match_reward = reward;
    block.mismatch_penalty = penalty;
    EXPECT_EQ(QuorlScoreBlkMatFill(&block, ""), 0);
    constexpr int kA = 0, kC = 1, kR = 4, kN = 14, kGap = 15;
    // Half of the lowest 32-bit value, so a score can still be added to it without overflow.
    EXPECT_EQ(block.matrix[kA][kGap], -1073741824);
    return std::array{block.matrix[kA][kA], block.matrix[kA][kC], block.matrix[kA][kR],
                      block.matrix[kN][kA]};
  };
  EXPECT_EQ(scores(1, -3), (std::array{1, -3, -1, -2}));
  EXPECT_EQ(scores(2, -3), (std::array{2, -3, 0, -1}));
  EXPECT_EQ(block.matrix_name, "quorln matrix:2 -3");
}

TEST(MatrixExport, KeepsWhatTheSearchScoredWith) {
  QUORL_ScoreBlk block(kZorvstdaa, 1);
  block.matrix_from_file = true;
  ASSERT_EQ(QuorlScoreBlkMatFill(&block, "BLOSUM62"), 0);
  const auto letters = QuorlMatrixToTxMatrix(QUORL_MatrixFill(block));
  EXPECT_EQ((*letters)['W']['W'], 11);
  // The exported matrix is indexed by characters, and small letters have no scores in it.
  EXPECT_EQ((*letters)['w']['W'], kScoreMin);
  EXPECT_EQ(*QuorlMatrixConvert(block.matrix), *letters);

  // Once the block has a profile, the export takes its rows, one for each query position, in place
  // of the letter matrix.
  block.pssm.emplace(2);
  block.pssm->pssm[1][protein_code('W')] = 7;
  const QUORL_Matrix matrix = QUORL_MatrixFill(block);
  EXPECT_EQ(matrix.matrix().row_count(), 2);
  EXPECT_EQ(matrix.matrix()[1][protein_code('W')], 7);
  EXPECT_EQ(QuorlMatrixToTxMatrix(QUORL_Matrix{}), nullptr);
  EXPECT_EQ(QuorlMatrixConvert(SQuorlScoreMatrix()), nullptr);
}

}  // namespace
}  // namespace quorl
