// The profile of an iterated search against one that is computed from the definitions.
#include "legacy_engine/iterate/iteration.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <string>
#include <vector>

#include "legacy_engine/core/edit_script.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/iterate/alignment_restart.h"
#include "legacy_engine/stats/gapped_costs.h"
#include "legacy_engine/stats/matrix_file.h"
#include "legacy_engine/stats/parameters.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/alignment.h"
#include "search_api/hit_alignments.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/frequency_data.h"
#include "search_core/stats/residue_freqs.h"
#include "seqdb/write/writer.h"
#include "tests/collected_posts.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

using Rows = std::vector<std::string>;  // '-' is a gap, '.' not aligned; the first is the query

std::vector<uint8_t> codes(const std::string& letters) {
  std::vector<uint8_t> result;
  for (char letter : letters) result.push_back(protein_code(letter));
  return result;
}

// The width comes from the query in row 0, so no row may be longer. PSIMsa is told the number of
// the other rows only, but has a row 0 for the query as well.
PSIMsa alignment(const Rows& rows) {
  PSIMsa msa(uint32_t(rows[0].size()), uint32_t(rows.size()) - 1);
  for (uint32_t row = 0; row < rows.size(); ++row) {
    for (uint32_t p = 0; p < rows[row].size(); ++p) {
      // A '-' is stored as an aligned cell with the code of a gap, while a '.' leaves the cell as
      // it was made. The two count differently: a gap takes part in the column, an unaligned cell
      // doesn't.
      if (rows[row][p] != '.') msa[row][p] = {protein_code(rows[row][p]), true};
    }
  }
  return msa;
}

// A search that is ready for a profile.
struct Search : QuorlSearchBlk {
  // Sets up scores and statistics in the order in which they build on each other: the matrix, the
  // query's letters, the statistics from both, and then the copies for the profile. The gap
  // statistics are those of BLOSUM62 even if another matrix is asked for.
  explicit Search(const std::string& query, const char* matrix = "BLOSUM62") {
    score_block.reset(QUORL_ScoreBlkNew(kZorvstdaa, 1));
    QUORL_ScoreBlk& block = *score_block;
    block.matrix_from_file = true;
    QuorlScoreBlkMatFill(&block, matrix);
    contexts.resize(1);
    contexts[0].query = std::make_shared<QUORL_SequenceBlk>();
    QUORL_SequenceBlk& sequence = *contexts[0].query;
    sequence.buffer = codes(query);
    // Points into the buffer of the same block, so the buffer must not be filled anew after this.
    sequence.sequence = sequence.buffer.data();
    sequence.length = int32_t(query.size());
    QuorlScoreBlkFill(&block, sequence.sequence, sequence.length, 0);
    QuorlKarlinBlkGappedCalc(&block.kbp_gap_std[0], 11, 1, "BLOSUM62", nullptr);
    block.kbp_gap_psi = block.kbp_gap_std;
    block.kbp_ideal = QuorlKarlinBlkStandardCalcEx(block);
  }
  // There is a pssm only after a profile has been computed and stored, so call this after
  // compute_profile() has succeeded.
  const ScoreTable<double>& target_freqs() const { return score_block->pssm->freq_ratios; }
};

// What the alignment says of one position, step by step.
class PlainColumn {
 public:
  // Collects the rows that are aligned at the position and narrows the block of columns to what
  // all of them cover. The query doesn't narrow it. At least one other row has to be aligned here,
  // because only narrow() brings right_ down to the width of the alignment. The rows are kept by
  // reference and must outlive the object.
  PlainColumn(const Rows& rows, int position, double weight_exponent)
      : rows_(rows), position_(position), weight_exponent_(weight_exponent) {
    for (size_t row = 0; row < rows.size(); ++row) {
      if (rows[row][position] == '.') continue;
      taking_part_.push_back(row);
      if (row > 0) narrow(rows[row]);
    }
  }

  std::array<double, kAminoAcidCodes> target() const {
    const auto& p = QUORL_GetStandardAaProbabilities();
    const auto& ratios = find_frequency_ratios("BLOSUM62")->ratios;
    std::array<double, kAminoAcidCodes> observed = observed_freqs(), target{};
    const double o = observations();
    const double c = pseudocount(observed, o);
    for (uint8_t a : kOrderedResidues) {
      double expected = 0;
      for (uint8_t b : kOrderedResidues) expected += observed[b] * ratios[a][b];
      // A mean of what was seen and what the matrix leads one to expect, weighted by o and c. With
      // o = 3 and c = 1, three quarters come from the column; with o = 0 all of it comes from the
      // matrix.
      target[a] = (o * observed[a] + c * expected * p[a]) / (o + c);
    }
    return target;
  }

 private:
  // Walks from the position to both ends of the row's aligned stretch and keeps the part common to
  // all rows so far. In "..MKV-A." position 4 gives 2 to 6, since a gap doesn't end the stretch.
  void narrow(const std::string& row) {
    int left = position_, right = position_;
    while (left > 0 && row[left - 1] != '.') --left;
    while (right + 1 < int(row.size()) && row[right + 1] != '.') ++right;
    left_ = std::max(left_, left);
    right_ = std::min(right_, right);
  }
  // The letters come in the order of taking_part_, so letter i belongs to weight i in
  // observed_freqs().
  std::string column(int at) const {
    std::string letters;
    for (size_t row : taking_part_) letters += rows_[row][at];
    return letters;
  }
  // Takes a copy, because it sorts and erases. "AAC-X" has 4 different characters, but 2 if only
  // amino acids count. Sorting comes first because unique() only joins equal neighbours.
  static int distinct(std::string letters, bool amino_acids_only) {
    if (amino_acids_only) std::erase_if(letters, [](char c) { return c == '-' || c == 'X'; });
    std::ranges::sort(letters);
    return int(std::ranges::unique(letters).begin() - letters.begin());
  }

  // Position-based weights: each column of the block shares out a total of 1, equally among its
  // different letters and then among the rows with the same letter. In a column "AAC" both A rows
  // get 1 / (2 * 2) = 0.25 and the C row gets 0.5. Gaps count as a letter here.
  std::array<double, kAminoAcidCodes> observed_freqs() const {
    std::vector<double> weights(taking_part_.size());
    for (int at = left_; at <= right_; ++at) {
      const std::string letters = column(at);
      for (size_t i = 0; i < letters.size(); ++i) {
        weights[i] +=
            1.0 / (distinct(letters, false) * int(std::ranges::count(letters, letters[i])));
      }
    }
    double sum = 0;
    // An exponent above 1 favours rows that are already heavy: with 2.5, the weights 0.25, 0.25
    // and 0.5 turn into shares of about 0.13, 0.13 and 0.74. The sum is taken after the power, so
    // the shares add up to 1.
    for (double& weight : weights) sum += weight = std::pow(weight, weight_exponent_);
    std::array<double, kAminoAcidCodes> freqs{};
    for (size_t i = 0; i < weights.size(); ++i) {
      freqs[protein_code(rows_[taking_part_[i]][position_])] += weights[i] / sum;
    }
    // Code 0 is the gap. Its share is spread over the amino acids by their background frequencies.
    for (uint8_t a : kOrderedResidues) freqs[a] += freqs[0] * QUORL_GetStandardAaProbabilities()[a];
    return freqs;
  }

  // Independent sequences that would show as many letters, but for the query.
  double observations() const {
    std::vector<int> numbers;
    for (int at = left_; at <= right_; ++at) numbers.push_back(distinct(column(at), true));
    std::ranges::sort(numbers, std::greater());
    // Half the columns of the block, rounded up: 5 columns give 3, and 4 give 2. After the sorting
    // these are the ones with the most different letters.
    const int half = std::max(1, (right_ - left_ + 2) / 2);
    double mean = 0;
    for (int i = 0; i < half; ++i) mean += double(numbers[i]) / half;
    // The number of different letters to expect from n independent draws: each letter is missing
    // with a chance of (1 - b) to the power of n. The value rises towards 20, so the loop below
    // ends as long as the mean is under 20.
    const auto expected = [](int n) {
      double letters = 20;
      for (double b : *Quorl_GetMatrixBackgroundFreq("BLOSUM62")) letters -= std::pow(1 - b, n);
      return letters;
    };
    int n = 1;
    while (expected(n) <= mean) ++n;
    // Here n is the first number that gives more letters than the mean, and the estimate lies on a
    // straight line between n - 1 and n. A mean halfway between the values for 3 and 4 gives 3.5.
    const double estimate = n - (expected(n) - mean) / (expected(n) - expected(n - 1));
    // There can't be more independent sequences than rows. The query is taken off at the end, so
    // 3.5 becomes 2.5, and the result doesn't go below 0.
    return std::max(0.0, std::min(estimate, double(taking_part_.size())) - 1);
  }

  // The more a column differs from the background, the fewer pseudocounts it gets: an entropy of
  // 0.5 gives about 43, and one of 1 about 24.
  static double pseudocount(const std::array<double, kAminoAcidCodes>& observed, double o) {
    const AminoAcidFrequencies& b = *Quorl_GetMatrixBackgroundFreq("BLOSUM62");
    double entropy = 0;
    for (int k = 0; k < 20; ++k) {
      // The background frequencies are stored in the order of kOrderedResidues, while the observed
      // ones are found by residue code, so k has to be translated for one of them. Mixing in 5.5
      // parts of background keeps q above 0, as the logarithm needs.
      const double q = (5.5 * b[k] + o * observed[kOrderedResidues[k]]) / (5.5 + o);
      entropy += q * std::log(q / b[k]);
    }
    const double x = 0.0457 / std::pow(entropy, 0.8);
    return 500 * x / (1 - x);
  }

  const Rows& rows_;
  const int position_;
  const double weight_exponent_;
  // Wider than any alignment at first, so that the first narrow() sets the real limits.
  int left_ = 0, right_ = 1 << 30;
  std::vector<size_t> taking_part_;
};

TEST(ProfileOfAnAlignment, IsThatOfAPlainComputation) {
  testing::RandomSequences random;
  Rows rows = {random.protein(60)};
  for (int i = 0; i < 7; ++i) rows.push_back(random.mutate(rows[0], 50));
  // These rows make the blocks differ along the query: rows 1 and 2 limit position 5 to columns 0
  // to 39, position 20 to 12 to 39, and position 50 to 12 to 59. Row 3 adds gaps inside its
  // aligned part.
  rows[1].replace(0, 12, 12, '.');
  rows[2].replace(40, 20, 20, '.');
  rows[3].replace(20, 5, "-----");
  // Done after the other rows were derived from the query, so they still have real letters in both
  // columns.
  rows[0][30] = rows[0][31] = 'X';  // masked: the position behind it is judged anew
  Search search(rows[0]);
  posSearchItems pos;
  // Both rounds use the same pos and search, so nothing from the first may show in the second.
  for (const double weight_exponent : {1.0, 2.5}) {
    ASSERT_TRUE(compute_profile(&pos, &search, alignment(rows), {}, weight_exponent));
    for (int i = 0; i < 60; ++i) {
      const bool masked = rows[0][i] == 'X';
      const auto expected = PlainColumn(rows, i, weight_exponent).target();
      for (uint8_t letter : kOrderedResidues) {
        EXPECT_NEAR(search.target_freqs()[i][letter], masked ? 0 : expected[letter], 1e-9)
            << i << kZORVstdaa[letter];
      }
      // The scores are their logarithms.
      const uint8_t own = protein_code(rows[0][i]);
      const double ratio = expected[own] / QUORL_GetStandardAaProbabilities()[own];
      if (!masked) {
        // The tolerance of 1 leaves room for rounding and for the scaling of the matrix.
        EXPECT_NEAR(search.score_block->pssm->pssm[i][own],
                    std::log(ratio) / search.score_block->kbp_ideal->Lambda, 1.0);
      }
    }
  }
}

TEST(ProfileOfAnAlignment, NeedsAMatrixWithKnownFrequencies) {
  const std::string query = "MKVLAAGIVGLPNVGKSTLFNAL";
  Search search(query, "BLOSUM62_20");
  posSearchItems pos;
  // The alignment is the query with itself, so nothing but the matrix stands in the way of a
  // profile.
  EXPECT_FALSE(compute_profile(&pos, &search, alignment({query, query}), {}));
  EXPECT_EQ(search.error_list.back().msg,
            "CposComputation: matrix BLOSUM62_20 is not supported for RE based adjustment");
}

// A database whose subjects s0, s1 and so on have hits in the query.
class IncludedSubjects : public InTestDirectory {
 protected:
  // The place in the list decides the id, s0, s1 and so on, and add_hit() builds the same ids from
  // its numbers. The two must stay in step.
  static void write_database(const Rows& subjects) {
    auto options = SDMOptionsNew({.input = "none", .base_name = "subjects", .parse_ids = true});
    OwnedSDMWriter writer = SeqdbmakeInit(&*options);
    for (size_t i = 0; i < subjects.size(); ++i) {
      const std::string id = "lcl|s" + std::to_string(i);
      const OwnedEntry entry = make_sequence(id.c_str(), subjects[i], /*nucleotide=*/false);
      ASSERT_EQ(SDMAddBioseq(writer.get(), sequence_of(entry)), kSdmAdded);
    }
    // The writer has to be closed before a test opens the database.
    ASSERT_EQ(SeqdbmakeClose(std::move(writer)), 0);
  }
  // From position `first` of the query on.
  void add_hit(int subject, int32_t first, int32_t subject_first, int32_t length, double evalue) {
    // The temporary edit block and ids live until the end of this statement, and so for the whole
    // call. The alignment is one stretch without gaps.
    SeqAlign* hit = GapXEditBlockToSeqAlign(
        SimpleIntervalToGapXEditBlock(first, subject_first, length).get(),
        parse_id(("lcl|s" + std::to_string(subject)).c_str()).get(), parse_id("lcl|query").get());
    MakeQuorlScore(&hit->score, "e_value", evalue, 0);
    // From here on the list owns the hit.
    hits_.append(hit);
  }

  testing::RandomSequences random_;
  ListBuilder<SeqAlignSetFree, SeqAlign> hits_;
};

TEST_F(IncludedSubjects, EndTheFirstRoundWhenAllAreCopiesOfTheQuery) {
  const std::string query = random_.protein(50);
  std::string relative = query;
  relative[20] = relative[20] == 'A' ? 'C' : 'A';
  // The subjects are a copy, a copy with letters around it, one with another letter at position
  // 20, and one that lacks the last letter.
  write_database({query, "MK" + query + "L", relative, query.substr(0, 49)});
  Search search(query);
  search.database.reset(readdb_new("subjects", true));
  search.parameters.inclusion_evalue = 0.002;
  std::vector<int16_t> marks;
  const auto has_converged = [&](int32_t round) {
    return posConvergenceTest({}, search, hits_.head(), round, &marks);
  };
  add_hit(0, 0, 0, 50, 1e-20);
  add_hit(1, 0, 2, 50, 1e-20);
  // An e-value of 0.1 is above the limit of 0.002, so the differing subject has no say in the
  // first check.
  add_hit(2, 0, 0, 50, 0.1);  // is not included
  EXPECT_TRUE(has_converged(1));
  EXPECT_FALSE(has_converged(2));  // none of them was behind a matrix
  // This subject agrees wherever it is aligned, but it covers only 49 of the 50 positions, and
  // that is enough to go on.
  add_hit(3, 0, 0, 49, 1e-20);
  EXPECT_FALSE(has_converged(1));
  // Empties the list, so that the differing subject, now with a good e-value, is the only one that
  // counts.
  SeqAlignSetFree(hits_.release());
  add_hit(2, 0, 0, 50, 1e-20);
  EXPECT_FALSE(has_converged(1));
}

TEST_F(IncludedSubjects, GiveTheSameScoresWithAndWithoutTheSearch) {
  const std::string query = random_.protein(60);
  Rows subjects;
  for (int i = 0; i < 5; ++i) subjects.push_back(random_.mutate(query, 50));
  write_database(subjects);
  // Two searches, because CposComputation() leaves its profile in the score block of the first,
  // while the test wants to see the second one stay without.
  Search search(query), other(query);
  for (Search* each_search : {&search, &other}) {
    each_search->database.reset(readdb_new("subjects", true));
    each_search->parameters.inclusion_evalue = 0.002;
  }
  // The last hit has an e-value of 1 and is therefore missing from the expected subjects 0 to 3.
  for (int i = 0; i < 5; ++i) add_hit(i, 0, 0, 60, i == 4 ? 1 : 1e-9);
  posSearchItems pos;
  ASSERT_TRUE(CposComputation(&pos, &search, hits_.head(), false, {}));
  EXPECT_EQ(pos.posThreshOids, (std::vector<int32_t>{0, 1, 2, 3}));

  ScoreTable<double> freqs;
  const SQuorlScoreMatrix scores = WposComputation(&other, hits_.head(), &freqs);
  EXPECT_FALSE(other.score_block->pssm);
  // Without hits the scores are made from the frequencies that the call before has stored in
  // freqs, so the order of the two calls matters.
  const SQuorlScoreMatrix again = WposComputation(&other, nullptr, &freqs);
  ASSERT_EQ(scores.row_count(), 60u);
  for (int i = 0; i < 60; ++i) {
    for (uint8_t letter : kOrderedResidues) {
      EXPECT_EQ(scores[i][letter], search.score_block->pssm->pssm[i][letter]);
      EXPECT_EQ(again[i][letter], scores[i][letter]);
    }
  }
}

class AlignmentFiles : public InTestDirectory {
 protected:
  // The rows as read, in the form of Rows; or what was said against the file.
  std::string rows(const std::string& text, const std::string& query = "MKVXL") {
    write("rows", text);
    const CollectedPosts posts;
    const std::vector<uint8_t> letters = codes(query);
    const auto msa =
        read_restart_alignment("rows", letters.data(), int32_t(letters.size()), nullptr);
    if (!msa) return posts.lines();
    std::string result;
    // Row 0 is the query and isn't counted by num_seqs(), hence the <=.
    for (uint32_t row = 0; row <= msa->num_seqs(); ++row) {
      for (uint32_t p = 0; p < msa->query_length(); ++p) {
        const PSIMsaResidue cell = (*msa)[row][p];
        result += cell.aligned ? kZORVstdaa[cell.residue] : '.';
      }
      result += ' ';
    }
    return result;
  }
};

TEST_F(AlignmentFiles, GiveTheColumnsOfTheQuery) {
  // The gaps of b lie before its first and behind its last letter, so they become unaligned cells
  // and not gaps.
  EXPECT_EQ(rows("q MKVXL\na MRIAV\nb ---C-\n"), "MKVXL MRIAV ...C. ");
  // The query may be any row; its own gaps are no positions.
  EXPECT_EQ(rows("a MRWIAV\nb M-WVC-\nq MK-VUL\n"), "MKVXL M-VC. MRIAV ");
  // Blocks, an indented remark, lower case in other rows, lines that go on behind the query.
  EXPECT_EQ(rows("\nq  MK\na\tmr\n\n a remark\nq  VXLWW\na  iavww\n\n\n"), "MKVXL MRIAV ");
  // Lower case in the query: positions that no row contributes to.
  EXPECT_EQ(rows("q MkvXL\na MRIAV\n"), "M..XL M..AV ");
  // Their letters still tell inner gaps from those at an end.
  EXPECT_EQ(rows("q mKVXL\na R--AV\nb ---AV\n"), ".KVXL .--AV ...AV ");
}

TEST_F(AlignmentFiles, ThatCantBeUsedAreRefused) {
  const auto refuses = [&](const std::string& text, const std::string& reason) {
    EXPECT_NE(rows(text).find(reason), std::string::npos) << text;
  };
  refuses("q MK\na MR\n\nq VXL\n", "first block has 2 while block 2 has 1 sequences");
  // Sequences are counted from 1 with the query among them, so row a is number 2.
  refuses("q MKVXL\na MR1AV\n",
          "Invalid character or wrong number of characters in sequence index 2");
  refuses("q MKVXL\na MRI\n",
          "Invalid character or wrong number of characters in sequence index 2");
  // The rows are well formed here, but "MKVX" is one letter short of the query.
  refuses("q MKVX\na MRIA\n", "None of the alignment sequences equals the query sequence");
  refuses("", "Could not recover block structure from checkpoint");
  refuses("q\na\n", "Could not recover alignment structure from checkpoint");
}

}  // namespace
}  // namespace quorl
