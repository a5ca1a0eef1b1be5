/*
 * Aligns a stretch of a protein query with a mutated relative, with the ordinary matrix or with
 * one that has scores or frequencies for each query position, and compares scores, bits and
 * e-values between such runs. A profile counts when it has a row for each position of the stretch
 * or of the whole sequence. With the other lengths tried here, the search posts a message and
 * scores as it does without a profile.
 */
#include "legacy_engine/front/profile_pair.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/front/two_sequences.h"
#include "objects/alignment.h"
#include "search_core/engine/residue_codes.h"
#include "seqaccess/records/align_scores.h"
#include "tests/collected_posts.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// The subject is made from letters 30-149 of the query, so the aligned stretch starts at an
// offset, and a profile of the whole sequence has to be trimmed to it.
class ProfilePairs : public ::testing::Test {
 protected:
  // What the positions of these letters score in the ordinary matrix, times a factor.
  static QUORL_Matrix profile_of(const std::string& letters, int32_t factor = 1) {
    QUORL_Matrix profile = *QUORL_MatrixFetch("BLOSUM62");
    profile.pos_matrix = SQuorlScoreMatrix(letters.size(), 28);
    for (size_t i = 0; i < letters.size(); ++i) {
      const int32_t* row = profile.base_matrix[AMINOACID_TO_ZORVSTDAA[uint8_t(letters[i])]];
      for (int code = 0; code < 28; ++code) {
        // kScoreMin is copied and not multiplied, so that it stays recognisable at any factor.
        profile.pos_matrix[i][code] = row[code] == kScoreMin ? kScoreMin : row[code] * factor;
      }
    }
    return profile;
  }

  // The defaults stand for no alignment: score 0 and e-value 1.
  struct Found {
    int32_t score = 0;
    double bits = 0, evalue = 1;
  };
  // The scale must be the factor that the profile's scores were multiplied by. Only the first
  // alignment of the result is read.
  Found align(const QUORL_Matrix* profile, double scale = 1, bool whole_query = false) const {
    const OwnedOptions options(QUORLOptionNew("quorlp", true));
    options->matrix_scale = scale;
    const OwnedLocation query(whole_query ? whole_location(sequence_of(query_)->id)
                                          : interval("lcl|query", 30, 149));
    const OwnedLocation subject(interval("lcl|subject", 0, 119));
    const Owned<SeqAlign, SeqAlignSetFree> aligns(QuorlTwoSequencesByLoc(
        query.get(), subject.get(), "quorlp", options.get(), nullptr, nullptr, {}, profile));
    Found found;
    int32_t number = 0;
    if (aligns) GetScoreAndEvalue(aligns.get(), &found.score, &found.bits, &found.evalue, &number);
    return found;
  }

  // Order matters: members are initialised from top to bottom, and the later ones draw on those
  // above them.
  testing::RandomSequences random_;
  const std::string letters_ = random_.protein(200);
  const std::string relative_ = random_.mutate(letters_.substr(30, 120), 50);
  const OwnedEntry query_ = make_sequence("lcl|query", letters_, false);
  const OwnedEntry subject_ = make_sequence("lcl|subject", relative_, false);
};

TEST_F(ProfilePairs, ScoreWhatThePositionsSay) {
  const Found ordinary = align(nullptr);
  ASSERT_GT(ordinary.score, 100);
  // The profile may be that of the stretch or of its whole sequence.
  for (const std::string& letters : {letters_.substr(30, 120), letters_}) {
    const QUORL_Matrix same = profile_of(letters);
    EXPECT_EQ(align(&same).score, ordinary.score) << letters.size();
  }
  // These rows are made for the subject's own letters, so each of its positions scores as an
  // identity and the total must rise by more than half.
  const QUORL_Matrix better = profile_of(relative_);
  EXPECT_GT(align(&better).score, ordinary.score * 3 / 2);
}

TEST_F(ProfilePairs, MakeTheirScoresFromFrequencies) {
  QUORL_Matrix profile = *QUORL_MatrixFetch("BLOSUM62");
  profile.position_freqs = ScoreTable<double>(120, 28);
  const Found without = align(&profile);  // any: the positions score as their letters do
  EXPECT_NEAR(without.score, align(nullptr).score, 15);
  QUORL_Matrix whole = profile, longer = profile;
  whole.position_freqs = ScoreTable<double>(letters_.size(), 28);
  EXPECT_NEAR(align(&whole).score, without.score, 15);
  // 250 rows fit neither the stretch of 120 nor the sequence of 200.
  longer.position_freqs = ScoreTable<double>(letters_.size() + 50, 28);
  {
    const CollectedPosts posts;
    EXPECT_EQ(align(&longer).score, align(nullptr).score);
    EXPECT_NE(posts.lines().find("Could not create or obtain PSSM"), std::string::npos);
  }
  for (size_t i = 0; i < relative_.size(); ++i) {
    for (const char letter : std::string_view("ACDEFGHIKLMNPQRSTVWY")) {
      // The 19 other letters at 0.02 and the subject's letter at 0.62 add up to 1 in each row.
      profile.position_freqs[i][AMINOACID_TO_ZORVSTDAA[uint8_t(letter)]] = 0.02;
    }
    profile.position_freqs[i][AMINOACID_TO_ZORVSTDAA[uint8_t(relative_[i])]] = 0.62;
  }
  EXPECT_GT(align(&profile).score, without.score * 3 / 2);
}

TEST_F(ProfilePairs, MeanTheSameWithFinerScores) {
  const QUORL_Matrix plain = profile_of(letters_), fine = profile_of(letters_, 32);
  const Found expected = align(&plain), found = align(&fine, 32);
  EXPECT_NEAR(found.score, expected.score, 0.15 * expected.score);
  EXPECT_NEAR(found.bits, expected.bits, 0.15 * expected.bits);
  EXPECT_LT(found.evalue, 1e-6);
  // Only a K that is known of the profile counts for its finer scores.
  QUORL_Matrix known = fine;
  known.karlin_k = 0.041;
  // Bits are (lambda * S - ln K) / ln 2, so a K that is 1.2 times as large costs log2(1.2), about
  // 0.26 bits.
  EXPECT_NEAR(found.bits - align(&known, 32).bits, std::log2(1.2), 0.01);
}

TEST_F(ProfilePairs, FindInManySubjectsWhatEachHasAlone) {
  const QUORL_Matrix profile = profile_of(relative_);
  const OwnedEntry other = make_sequence("lcl|other", random_.protein(80), false);
  const OwnedLocation query(interval("lcl|query", 30, 149));
  const OwnedLocation first(interval("lcl|subject", 0, 119)), none(interval("lcl|other", 0, 79));
  const OwnedOptions options(QUORLOptionNew("quorlp", true));
  const SeqLoc* const subjects[] = {none.get(), first.get(), none.get(), first.get()};
  // Results stand at the index of their subject, so 1 and 3 belong to the relative, which is given
  // twice.
  const std::vector<SeqAlign*> aligns =
      Q2SPssmMultipleQueries(query.get(), profile, subjects, *options);
  ASSERT_EQ(aligns.size(), 4u);
  const Found alone = align(&profile);
  for (const size_t i : {1, 3}) {
    Found found;
    int32_t number = 0;
    GetScoreAndEvalue(aligns[i], &found.score, &found.bits, &found.evalue, &number);
    EXPECT_EQ(found.score, alone.score);
    // A ratio, because the difference of two tiny e-values would pass at almost any error.
    EXPECT_NEAR(found.evalue / alone.evalue, 1, 1e-6);
  }
  // The vector holds plain pointers, so the chains have to be freed here.
  for (SeqAlign* chain : aligns) SeqAlignSetFree(chain);
}

TEST_F(ProfilePairs, LeaveOutProfilesOfOtherSequences) {
  // 80 rows are too few for the stretch; the 300 below are more than even the whole query has.
  const QUORL_Matrix shorter = profile_of(letters_.substr(0, 80));
  const QUORL_Matrix longer = profile_of(testing::RandomSequences().protein(300));
  const CollectedPosts posts;
  EXPECT_EQ(align(&shorter).score, align(nullptr).score);
  EXPECT_NE(posts.lines().find("Ignoring PSSM"), std::string::npos);
  EXPECT_EQ(align(&longer, 1, /*whole_query=*/true).score, align(nullptr, 1, true).score);
  EXPECT_NE(posts.lines().find("cannot trim matrix"), std::string::npos);
}

}  // namespace
}  // namespace quorl
