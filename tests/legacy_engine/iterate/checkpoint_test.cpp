// Checkpoints give back the search that wrote them, or say why they can't.
#include "legacy_engine/iterate/checkpoint.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "legacy_engine/stats/gapped_costs.h"
#include "legacy_engine/stats/matrix_file.h"
#include "legacy_engine/stats/matrix_scaling.h"
#include "legacy_engine/stats/parameters.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/residue_freqs.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

// 32 letters. The tests below rely on the W at position 2, counted from 0.
constexpr std::string_view kLetters = "MKWVTFISLLFLFSSAYSRGVFRRDAHKSEVA";

// Holds a made-up profile, its query and the score block that both writing and reading need. The
// files have plain relative names, because each test works in a directory of its own.
class Checkpoints : public InTestDirectory {
 protected:
  Checkpoints() : profile_(kLetters.size()), query_(codes(kLetters)), block_(kZorvstdaa, 1) {
    block_.matrix_from_file = true;
    QuorlScoreBlkMatFill(&block_, "BLOSUM62");
    QuorlScoreBlkFill(&block_, query_.data(), int32_t(query_.size()), 0);
    QuorlKarlinBlkGappedCalc(&block_.kbp_gap_std[0], 11, 1, "BLOSUM62", nullptr);
    // The gapped statistics for costs 11 and 1 start out as those of the profile too, so that a
    // test can tell whether a reader puts them back.
    block_.kbp_gap_psi = block_.kbp_gap_std;
    block_.kbp_ideal = QuorlKarlinBlkStandardCalcEx(block_);
    // Each position likes its own letter and the one behind it.
    const auto& background = QUORL_GetStandardAaProbabilities();
    for (size_t i = 0; i < query_.size(); ++i) {
      for (uint8_t letter : trueCharPositions)
        profile_.freq_ratios[i][letter] = 0.4 * background[letter];
      // Each liked letter gets 0.3 on top of the 0.4 shared out by background, which makes about 1
      // in all. The last position takes the first letter as its neighbour. Where both letters are
      // the same, as with the L at positions 8 and 9, position 8 gives 0.6 to L alone.
      for (size_t liked : {i, (i + 1) % query_.size()})
        profile_.freq_ratios[i][query_[liked]] += 0.3;
    }
  }

  static std::vector<uint8_t> codes(std::string_view letters) {
    std::vector<uint8_t> codes;
    for (char letter : letters) codes.push_back(protein_code(letter));
    return codes;
  }
  std::string save() {
    EXPECT_TRUE(posTakeCheckpoint(profile_.freq_ratios, query_.data(), "saved", nullptr));
    return read("saved");
  }
  // What the reader says of a file's content; "" when it takes it.
  std::string refusal(const std::string& content, std::string_view query = kLetters) {
    // The content goes through a file of its own, so "saved" stays as it was. A file that is taken
    // can still cause remarks, and these come back without the "refused: " in front.
    write("changed", content);
    const CollectedPosts posts;
    QuorlErrorList messages;
    // Sized for the query that is passed in, which may be longer than the stored one.
    _PSIInternalPssmData restored(query.size());
    if (posReadCheckpoint(&restored, codes(query).data(), &block_, "changed", kCheckpointFile,
                          &messages)) {
      return posts.lines();
    }
    EXPECT_EQ(messages.back().msg, "posReadCheckpoint: Data recovery failed\n");
    EXPECT_EQ(messages[1].msg, "posReadPosFreqsStandard: Failed to recover data\n");
    return "refused: " + posts.lines();
  }

  _PSIInternalPssmData profile_;
  std::vector<uint8_t> query_;
  QUORL_ScoreBlk block_;
};

// Writes one set of frequencies in three formats, computes the matrix directly from the same
// frequencies, and expects each file to lead to exactly that matrix.
TEST_F(Checkpoints, OfAllKindsGiveTheSameMatrix) {
  save();
  const OwnedEntry entry = make_sequence("lcl|query", kLetters, false);
  for (const CheckpointFormat format : {kCheckpointAsnText, kCheckpointAsnBinary}) {
    const char* name = format == kCheckpointAsnText ? "text" : "binary";
    ASSERT_TRUE(posTakeScoremat(profile_.freq_ratios, name, format, sequence_of(entry), "BLOSUM62",
                                11, 1, nullptr));
  }
  posFreqsToMatrix(&profile_, query_.data(), block_);
  QuorlScaleMatrix(&profile_, query_.data(), &block_);
  // Position 0 likes M and K, its own letter and the one behind it, so both must score well there.
  EXPECT_GT(profile_.pssm[0][query_[0]], 2);
  EXPECT_GT(profile_.pssm[0][query_[1]], 2);
  // Scaling brings the matrix to the Lambda of the ideal statistics, whatever the frequencies gave
  // at first.
  EXPECT_NEAR(block_.kbp_psi[0].Lambda, block_.kbp_ideal->Lambda, 0.01);

  const Quorl_KarlinBlk own = block_.kbp_gap_psi[0];
  for (const auto& [name, format] : {std::pair{"saved", kCheckpointFile},
                                     {"text", kCheckpointAsnText},
                                     {"binary", kCheckpointAsnBinary}}) {
    // Cleared before each round, so the K compared below can only come from this read and not from
    // the fixture or the round before.
    block_.kbp_gap_psi[0] = {};
    _PSIInternalPssmData restored(query_.size());
    QuorlErrorList messages;
    ASSERT_TRUE(posReadCheckpoint(&restored, query_.data(), &block_, name, format, &messages));
    EXPECT_EQ(messages.back().msg, "posReadCheckpoint: Data recovered successfully\n");
    EXPECT_EQ(block_.kbp_gap_psi[0].K, own.K);
    for (size_t i = 0; i < query_.size(); ++i) {
      EXPECT_TRUE(std::equal(profile_.pssm[i], profile_.pssm[i] + 28, restored.pssm[i])) << name;
    }
  }
}

TEST_F(Checkpoints, OfAnotherQueryOrCutOnesAreRefused) {
  const std::string whole = save();
  // The file has 4 bytes in front, one byte for each letter, and 20 doubles, or 160 bytes, for
  // each position: 4 + 32 * 161 = 5156.
  ASSERT_EQ(whole.size(), 4 + kLetters.size() * 161);
  EXPECT_EQ(refusal(whole), "");
  // The cuts leave nothing at all, part of the first 4 bytes, all letters but one (35 bytes), and
  // all but the last byte of the last number.
  for (const size_t size : {size_t{0}, size_t{3}, 4 + kLetters.size() - 1, whole.size() - 1}) {
    EXPECT_EQ(refusal(whole.substr(0, size)), "refused: ") << size;
  }
  std::string damaged = whole;
  damaged.replace(damaged.size() - 8, 8, 8, '\xFF');  // not a number
  EXPECT_EQ(refusal(damaged), "refused: ");

  // The lengths are compared before the letters: the first 32 letters agree, and yet only the
  // lengths are named.
  std::string longer_query(kLetters);
  longer_query += 'A';
  EXPECT_EQ(refusal(whole, longer_query),
            "refused: Invalid usage of checkpoint recovery; old query has length 32, new query has "
            "length 33\n");
  std::string other_query(kLetters);
  other_query[2] = 'A';
  EXPECT_EQ(refusal(whole, other_query),
            "refused: Stored query has a W at position 2, while new query has a A there\n");
  // An X in the new query may come from filtering, so this refusal carries a hint that the one for
  // an A doesn't.
  other_query[2] = 'X';
  EXPECT_EQ(refusal(whole, other_query),
            "refused: \nStored query has a W at position 2, while new query has a X there.\n"
            "X appears in query sequence: The query could be filtered. Run with \"-F F\" option to "
            "turn the filter off.\n");
  std::string masked = whole;
  // The letters begin behind the first 4 bytes, so this is position 2. An X in the stored query
  // only causes a remark and the file is still taken, hence no "refused: " in the expected text.
  masked[4 + 2] = 'X';
  EXPECT_EQ(refusal(masked),
            "Stored query has a X at position 2, while new query has a W there\n"
            "X appears in the stored query: The stored query may be filtered. Run qprofile with "
            "\"-F F\" option to turn the filter off\n");
}

TEST_F(Checkpoints, ThatCannotBeSavedAreReported) {
  const CollectedPosts posts;
  QuorlErrorList messages;
  // On Linux /dev/full can be opened, but writing to it fails for lack of space. That reaches the
  // error behind the opening, while the path in the next call fails at the opening itself.
  EXPECT_FALSE(posTakeCheckpoint(profile_.freq_ratios, query_.data(), "/dev/full", &messages));
  EXPECT_FALSE(posTakeCheckpoint(profile_.freq_ratios, query_.data(), "none/saved", &messages));
  ASSERT_EQ(messages.size(), 2);
  EXPECT_EQ(messages[0].msg, "posTakeCheckpoint: Could not write checkpoint file");
  EXPECT_EQ(messages[1].msg, "posTakeCheckpoint: Could not open checkpoint file");
}

TEST_F(Checkpoints, OfLibrariesGiveFinerScores) {
  save();
  _PSIInternalPssmData fine(query_.size());
  // With a factor of 100 the scaled scores keep two more digits. Divided by 100 they may differ
  // from the plain ones by the rounding, which is half a unit at most; 0.51 leaves a little room.
  ASSERT_TRUE(profscanReadCheckpoint(&fine, query_.data(), &block_, "saved", 100));
  for (size_t i = 0; i < query_.size(); ++i) {
    for (uint8_t letter : trueCharPositions) {
      EXPECT_NEAR(fine.scaled_pssm[i][letter] / 100.0, fine.pssm[i][letter], 0.51);
    }
  }
  const CollectedPosts posts;
  // At 2000, plain scores that lie 5 apart are already 10000 apart when scaled, which is the limit
  // named in the message. At 100 they would have to lie 100 apart.
  EXPECT_FALSE(profscanReadCheckpoint(&fine, query_.data(), &block_, "saved", 2000));
  EXPECT_NE(posts.lines().find("difference is >= allowed score range 10000"), std::string::npos);
}

}  // namespace
}  // namespace quorl
