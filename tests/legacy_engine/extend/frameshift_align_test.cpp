/*
 * Tests alignment of a protein with the reading frames of a nucleotide sequence, where the frame
 * may shift on the way. Random cases are checked against a plain matrix computation, and records
 * made from tracebacks are scored again from their segments and compared with the aligner's score.
 * Fixed operation lists then pin down where a shift divides a record. The fixture holds the
 * scoring settings and makes frames in which entry k is the residue of the codon that begins at
 * nucleotide k.
 */
#include "legacy_engine/extend/frameshift_align.h"

#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/results/identities.h"
#include "tests/legacy_engine/alignment_text.h"
#include "tests/search_core/extend/alignment_fixture.h"

namespace quorl {
namespace {

using testing::Letters;

class LegacyFrameshiftTest : public testing::AlignmentTest {
 protected:
  LegacyFrameshiftTest() : query(SeqIdParse("lcl|dna")), subject(SeqIdParse("lcl|protein")) {
    align.gap_open = 11;
    align.gap_extend = 1;
    align.shift_penalty = 12;
    align.x_dropoff = 50;
    align.scores = PairScores(&proteins);
    align.out_of_frame = true;
  }

  // Frames in which each residue's codon begins at one of these nucleotides, and noise elsewhere;
  // with the margins that the frames of a query have.
  Letters frames_of(const Letters& protein, const std::vector<int32_t>& codons, int32_t length) {
    constexpr int32_t kMargin = QuorlQueryDNAP::kMargin;
    Letters frames = random_letters(length + 9, 1, 20);
    std::fill_n(frames.begin(), kMargin, 0);
    // A codon needs three nucleotides, so the last two starts hold none: with length 30, entry 27
    // is the last one that may be filled. The real codons are written after the noise and the
    // zeros, because they have to replace the noise.
    std::fill(frames.begin() + kMargin + length - 2, frames.end(), 0);
    for (size_t i = 0; i < codons.size(); ++i) {
      frames[static_cast<size_t>(codons[i] + kMargin)] = protein[i];
    }
    return frames;
  }
  // Where the codons of a protein begin when the gene has a mutation about every 20th codon: a
  // nucleotide lost or added, or a codon added.
  std::vector<int32_t> mutated_gene(size_t residues, int32_t at) {
    std::vector<int32_t> codons;
    for (size_t i = 0; i < residues; ++i, at += 3) {
      // Three of the 61 values change something: 0 makes the next codon begin 2 nucleotides after
      // the last, 1 makes it 4, and 2 makes it 6, which adds a codon. The first codon is left
      // alone so that the gene begins where the caller asked.
      if (const int32_t change = random(0, 60); change < 3 && i > 0)
        at += change == 2 ? 3 : 2 * change - 1;
      codons.push_back(at);
    }
    return codons;
  }

  GapAlignBlk align;
  Owned<SeqId, SeqIdFree> query, subject;
};

// The best score of all cells, without a band. A gap opens behind a pair only.
template <class Pair>
int32_t align_all_cells(int32_t letters, int32_t columns, Pair pair, const GapAlignBlk& align) {
  // Far below any real score, yet far enough from the limit of int32_t that penalties can be
  // subtracted without overflow.
  constexpr int32_t kNever = -100'000'000;
  struct Cell {
    int32_t best = kNever, letter_gap = kNever;
  };
  const int32_t first_gap = align.gap_open + align.gap_extend;
  int32_t found = 0;
  std::vector<Cell> above(static_cast<size_t>(columns + 1)), row(above.size());
  // Before the first letter only whole codons can be skipped, so every third column is filled:
  // with costs 11 and 1, column 6 starts at -13. Columns below the allowed drop stay unreachable.
  for (int32_t k = 0; k <= columns; k += 3) {
    const int32_t score = k == 0 ? 0 : -align.gap_open - k / 3 * align.gap_extend;
    if (score >= -align.x_dropoff) above[k] = {score, score - first_gap};
  }
  for (int32_t j = 1; j <= letters; ++j) {
    // A gap over codons moves three columns at a time, so each of the three frames carries its own
    // open gap along the row.
    int32_t codon_gaps[3] = {kNever, kNever, kNever};
    for (int32_t k = 0; k <= columns; ++k) {
      int32_t& codon_gap = codon_gaps[k % 3];
      const auto from = [&](int32_t step) { return k < step ? kNever : above[k - step].best; };
      // A pair normally follows three nucleotides after the last one. Coming from two or four
      // columns back is a shift and costs the penalty.
      const int32_t step = std::max(from(3), std::max(from(2), from(4)) - align.shift_penalty);
      const int32_t aligned = step + (k > 1 ? pair(j, k) : 0);
      const int32_t gap = std::max(codon_gap, above[k].letter_gap);
      const int32_t score = std::max(aligned, gap);
      // After the swap this row still holds cells from two letters ago, so it must be cleared
      // before a dropped cell skips the rest.
      row[k] = {};
      if (found - score > align.x_dropoff) continue;
      found = std::max(found, score);
      // Neither kind of gap may open where a gap scored better than the pair, which keeps one gap
      // from directly following another.
      const int32_t opened = aligned >= gap ? score - first_gap : kNever;
      codon_gap = std::max(codon_gap - align.gap_extend, opened);
      row[k] = {score, std::max(above[k].letter_gap - align.gap_extend, opened)};
    }
    std::swap(above, row);
  }
  return found;
}

TEST_F(LegacyFrameshiftTest, FindsWhatTheWholeMatrixHolds) {
  for (int round = 0; round < 600; ++round) {
    const int32_t length = random(1, 60), nucleotides = 3 * length + random(0, 40);
    const Letters protein = random_letters(length, 1, 20);
    const Letters frames = frames_of(protein, {}, nucleotides);
    align.gap_open = random(0, 12);
    align.gap_extend = random(1, 3);
    align.shift_penalty = random(1, 20);
    // At least the cost of a gap of one, so that the drop-off does not rule out every gap from the
    // start.
    align.x_dropoff = random(align.gap_open + align.gap_extend, 60);
    const uint8_t* begin = frames.data() + QuorlQueryDNAP::kMargin;
    const auto score = [&](int32_t letter, int32_t codon) {
      return proteins.matrix[protein[static_cast<size_t>(letter)]][begin[codon]];
    };
    // The forward call counts both sequences from one, hence the pointers one before their
    // beginning. The matrix has two more columns than nucleotides, so that with k - 3 it also
    // covers the codon starts up to the last nucleotide.
    EXPECT_EQ(OOF_SEMI_G_ALIGN(protein.data() - 1, begin - 1, length, nucleotides, nullptr, &align,
                               0, false)
                  .score,
              align_all_cells(
                  length, nucleotides + 2,
                  [&](int32_t j, int32_t k) { return score(j - 1, k - 3); }, align));
    // Backwards, letter j is length - j and column k is the codon that begins at nucleotides - k.
    // Fewer than three nucleotides hold no codon, so those columns get the lowest score.
    EXPECT_EQ(OOF_SEMI_G_ALIGN(protein.data(), begin, length, nucleotides, nullptr, &align, 0, true)
                  .score,
              align_all_cells(
                  length, nucleotides,
                  [&](int32_t j, int32_t k) {
                    return k < 3 ? kScoreMin : score(length - j, nucleotides - k);
                  },
                  align));
  }
}

TEST_F(LegacyFrameshiftTest, AlignmentRecordsHoldThePairsThatWereScored) {
  int shifts_seen = 0;
  for (int round = 0; round < 300; ++round) {
    const Letters protein = random_letters(90, 1, 20);
    std::vector<int32_t> codons = mutated_gene(protein.size(), 20);
    const int32_t nucleotides = codons.back() + random(3, 30);
    const Letters frames = frames_of(protein, codons, nucleotides);
    // In the aligner the protein is the query and the frames are the subject. The record has them
    // the other way round, with the nucleotides in its first row under the id dna.
    align.query = protein.data();
    align.subject = frames.data() + QuorlQueryDNAP::kMargin;
    align.query_length = 90;
    align.subject_length = nucleotides;
    align.q_start = random(0, 89);
    // Starting from the codon of the chosen residue makes the seed a true pair, whatever mutations
    // came before it.
    align.s_start = codons[static_cast<size_t>(align.q_start)];
    align.subject_frame = 1;
    align.shift_penalty = round % 3 == 0 ? 1 : 10;  // cheap ones follow each other
    ASSERT_TRUE(PerformGappedAlignmentWithTraceback(&align));
    GapXEditBlock& block = *align.edit_block;
    block.original_length2 = 90;
    const testing::OwnedAlign made(
        OOFGapXEditBlockToSeqAlign(block, subject.get(), query.get(), nucleotides));

    int32_t score = 0, identical = 0;
    for (const GapXEditScript& run : block.script) {
      if (run.op_type != kInFrame && run.op_type != kLetterGap && run.op_type != kCodonGap) {
        score -= align.shift_penalty;
        ++shifts_seen;
      }
    }
    // A stretch of nucleotides before a shift is one shorter or longer.
    for (const StdSeg& segment : each(static_cast<const StdSeg*>(made->segs))) {
      const SeqLoc* dna = segment.loc;
      const SeqLoc* residues = dna->next;
      if (dna->choice == SEQLOC_EMPTY || residues->choice == SEQLOC_EMPTY) {
        // A gap over n codons may be one nucleotide shorter or longer when a shift follows; adding
        // one before dividing gives n each time, so 5, 6 and 7 all count as 2.
        const int32_t letters =
            dna->choice == SEQLOC_EMPTY ? SeqLocLen(residues) : (SeqLocLen(dna) + 1) / 3;
        score -= align.gap_open + letters * align.gap_extend;
        continue;
      }
      // Counts residues and not nucleotides, since the nucleotide length need not be three times
      // the number of pairs.
      for (int32_t i = 0; i < SeqLocLen(residues); ++i) {
        const uint8_t a = align.query[SeqLocStart(residues) + i];
        const uint8_t b = align.subject[SeqLocStart(dna) + 3 * i];
        score += proteins.matrix[a][b];
        identical += a == b;
      }
    }
    EXPECT_EQ(OOFQuorlHSPGetNumIdentical(align.query + align.query_start,
                                         align.subject + align.subject_start, block)
                  .identical,
              identical);
    EXPECT_EQ(score, align.score) << testing::text_of(made.get());
    // Kept aside because the run without traceback writes its own score into the same field. Both
    // runs must agree.
    const int32_t traced = align.score;
    PerformGappedAlignment(&align);
    EXPECT_EQ(align.score, traced);
  }
  // Makes sure that the random genes really led to shifts; without them the comparisons above
  // would prove little.
  EXPECT_GT(shifts_seen, 100);
}

TEST_F(LegacyFrameshiftTest, AShiftTakesPlaceInTheSegmentBeforeIt) {
  GapXEditBlock block;
  block.start1 = 5;
  block.start2 = 30;
  block.original_length2 = 100;
  block.frame2 = 2;
  const auto text = [&](std::vector<int32_t> operations) {
    // The lengths are ample, so no operation is cut off, and only the script is taken. The starts
    // come from the block above.
    block.script = OOFTracebackToGapXEditBlock(100, 400, operations, 0, 0)->script;
    const testing::OwnedAlign made(
        OOFGapXEditBlockToSeqAlign(block, subject.get(), query.get(), 300));
    return testing::text_of(made.get());
  };
  EXPECT_EQ(text({3, 3, 3}), "dna:30-38+ protein:5-7\n");
  // The first two pairs cover 7 nucleotides, 30-36, because the step of 4 lengthens the stretch
  // before it. The 4 also stands for a pair of its own, so the second segment has three residues,
  // 7-9.
  EXPECT_EQ(text({3, 3, 4, 3, 3}), "dna:30-36+ protein:5-6\ndna:37-45+ protein:7-9\n");
  EXPECT_EQ(text({3, 3, 2, 3}), "dna:30-34+ protein:5-6\ndna:35-40+ protein:7-8\n");
  // The pair that a shift leads to also counts before a gap and at the end.
  EXPECT_EQ(text({3, 4, 0, 0, 3, 2}),
            "dna:30-33+ protein:5-5\ndna:34-36+ protein:6-6\ndna:. protein:7-8\n"
            "dna:37-38+ protein:9-9\ndna:39-41+ protein:10-10\n");
  EXPECT_EQ(text({3, 2, 6, 6, 3}),
            "dna:30-31+ protein:5-5\ndna:32-34+ protein:6-6\ndna:35-40+ protein:.\n"
            "dna:41-43+ protein:7-7\n");
  // On the minus strand positions count back from the 300 nucleotides: 299 - 30 = 269, and the
  // first 7 nucleotides are 263-269.
  block.frame2 = -1;
  block.reverse = true;
  EXPECT_EQ(text({3, 3, 4, 3}), "protein:5-6 dna:263-269-\nprotein:7-8 dna:257-262-\n");
}

}  // namespace
}  // namespace quorl
