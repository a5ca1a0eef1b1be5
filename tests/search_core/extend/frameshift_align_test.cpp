/*
 * Aligns random proteins with made-up translations of a strand through the out-of-frame aligner,
 * and checks score, ends and script against the codon positions that were planted. The fixture
 * turns the shared workspace to out-of-frame scoring. `translated` builds the subject with a
 * margin of three zeros, so the tests hand over a pointer three letters in, where position 0 is
 * the codon at nucleotide 0. Two tests run the full alignment with traceback, one compares the
 * one-sided routine with and without a script, and the last joins two half scripts made by hand.
 */
#include "search_core/extend/frameshift_align.h"

#include "search_core/extend/gapped_extension.h"
#include "tests/search_core/extend/alignment_fixture.h"

namespace quorl {
namespace {

// A protein against the interleaved frames of a strand: every third letter belongs to one frame.
class FrameshiftAlignTest : public testing::AlignmentTest {
 protected:
  // The base class has built the workspace by now, so the drop-off is written into it directly.
  // One shift costs 15, which a drop-off of 60 leaves room for, so an extension can go on into the
  // new frame.
  FrameshiftAlignTest() {
    score_options.out_of_frame = true;
    score_options.program = kTquorln;
    score_params.frame_shift_penalty = 15;
    workspace->gap_x_dropoff = 60;
  }
  // Position i holds the codon that begins at nucleotide i; what the true frame does not hold is
  // noise. `frames` tells where each residue's codon begins.
  testing::Letters translated(const testing::Letters& protein, const std::vector<int32_t>& frames,
                              int32_t length) {
    // `length` letters of noise end up between three zeros in front and three behind. Every
    // frames[i] must lie below `length`, or its residue would overwrite the margin.
    testing::Letters letters = random_letters(length + 3, 1, 20);
    std::fill_n(letters.begin(), 3, 0);
    letters.insert(letters.end(), 3, 0);
    // Two residues may have the same position, and then the later one stays.
    for (size_t i = 0; i < frames.size(); ++i)
      letters[static_cast<size_t>(frames[i]) + 3] = protein[i];
    return letters;
  }
  int32_t self_score(const testing::Letters& protein) const {
    int32_t score = 0;
    for (const uint8_t letter : protein) score += proteins.matrix[letter][letter];
    return score;
  }
};

TEST_F(FrameshiftAlignTest, ShiftsAreFoundPaidForAndWrittenDown) {
  struct Case {
    int32_t shift;  // nucleotides by which the second half is displaced
    int32_t op;
  };
  for (const Case& c : {Case{0, OpSub},
                        {1, OpShiftFwd1},
                        {2, OpShiftFwd2},
                        {-1, OpShiftBack1},
                        {-2, OpShiftBack2}}) {
    const testing::Letters protein = random_letters(80, 1, 20);
    std::vector<int32_t> frames;
    // Residue 39 has its codon at 147 and residue 40 at 150 plus the shift: 148 for -2, 152 for 2.
    for (int32_t i = 0; i < 80; ++i) frames.push_back(30 + 3 * i + (i >= 40 ? c.shift : 0));
    const testing::Letters subject = translated(protein, frames, 330);
    // The start, residue 20 at nucleotide 90, is in the half that is not displaced, so the shift
    // has to be crossed on the way to the end.
    QUORL_GappedAlignmentWithTraceback(kTquorln, protein.data(), subject.data() + 3, workspace,
                                       &score_params, 20, frames[20], 80, 330, nullptr);
    const int32_t expected = self_score(protein) - (c.shift ? score_params.frame_shift_penalty : 0);
    EXPECT_EQ(workspace->score, expected) << c.shift;
    EXPECT_EQ(workspace->query_start, 0);
    EXPECT_EQ(workspace->subject_start, frames[0]);
    const GapEditScript* script = workspace->edit_script;
    ASSERT_NE(script, nullptr);
    int32_t pairs = 0;
    // Without a shift the expected operation is OpSub, so a run of any other kind fails the
    // comparison below.
    bool found = c.shift == 0;
    for (int32_t run = 0; run < script->size; ++run) {
      if (script->ops[run] == OpSub) {
        pairs += script->counts[run];
      } else {
        EXPECT_EQ(script->ops[run], c.op);
        EXPECT_EQ(script->counts[run], 1);
        found = true;
      }
    }
    EXPECT_TRUE(found);
    // The pair that a shift leads to is counted in the run of pairs after it, so the sum is 80
    // with a shift too.
    EXPECT_EQ(pairs, 80);
  }
}

TEST_F(FrameshiftAlignTest, ScoresWithAndWithoutTracebackAgree) {
  for (int round = 0; round < 200; ++round) {
    const testing::Letters protein = random_letters(random(2, 60), 1, 20);
    const auto length = static_cast<int32_t>(protein.size());
    std::vector<int32_t> frames;
    int32_t at = 0;
    for (int32_t i = 0; i < length; ++i) {
      frames.push_back(at);
      // About one step in sixteen is anything from 1 to 12 nucleotides instead of 3.
      at += 3 + (random(0, 15) == 0 ? random(-2, 9) : 0);
    }
    const testing::Letters subject = translated(protein, frames, at + 3);
    for (const bool reverse : {true, false}) {
      const uint8_t* p = protein.data() + (reverse ? length : 0) - (reverse ? 0 : 1);
      const uint8_t* t = subject.data() + 3 + (reverse ? at : -1);
      // Forward, both pointers stand one letter before the first: `t` on the last zero of the
      // margin, `p` on a zero put in front of a copy, as the protein itself has no letter there.
      testing::Letters with_margin = protein;
      with_margin.insert(with_margin.begin(), 0);
      if (!reverse) p = with_margin.data();
      int32_t p_score_only, t_score_only, p_traced, t_traced;
      GapPrelimEditBlock block;
      const int32_t score =
          s_OutOfFrameSemiGappedAlignWrap(p, t, length, at, &p_score_only, &t_score_only, true,
                                          nullptr, workspace, &score_params, 0, reverse, false);
      EXPECT_EQ(score, s_OutOfFrameSemiGappedAlignWrap(p, t, length, at, &p_traced, &t_traced,
                                                       false, &block, workspace, &score_params, 0,
                                                       reverse, false));
      EXPECT_EQ(p_score_only, p_traced);
      EXPECT_EQ(t_score_only, t_traced);
      int32_t residues = 0;
      for (const GapPrelimEditOp& run : block.edit_ops) {
        // In this block a shift also stands for the residue it leads to, so its run is added; an
        // OpIns run uses up nucleotides alone.
        if (run.op != OpIns) residues += run.count;
      }
      EXPECT_EQ(residues, p_traced);
    }
  }
}

// Wherever the extension starts: on a gap, between two shifts or beside the end. With cheap shifts
// an alignment may end with one, which can add a single nucleotide to it.
TEST_F(FrameshiftAlignTest, ScriptsAreWorthTheScore) {
  int32_t ends_with_shift = 0;
  for (int round = 0; round < 4000; ++round) {
    // At 2 a shift is cheaper than any gap, at 20 dearer than a gap of one, which costs 12.
    score_params.frame_shift_penalty = round % 2 == 0 ? 2 : 20;
    const int32_t length = random(10, 60);
    const testing::Letters protein = random_letters(length, 1, 20);
    std::vector<int32_t> frames;
    int32_t at = random(3, 20);
    for (int32_t i = 0; i < length; ++i) {
      frames.push_back(at);
      // A step of 0 puts two residues on one codon, a step of 12 leaves three codons between them.
      at += random(0, 8) == 0 ? random(0, 12) : 3;
    }
    const testing::Letters subject = translated(protein, frames, at + 20);
    const uint8_t* const codons = subject.data() + 3;
    const int32_t start = random(1, length - 2);
    QUORL_GappedAlignmentWithTraceback(kTquorln, protein.data(), codons, workspace, &score_params,
                                       start, frames[start], length, at + 20, nullptr);
    const GapEditScript& script = *workspace->edit_script;
    int32_t residue = workspace->query_start;
    int32_t nucleotide = workspace->subject_start;
    int32_t score = 0;
    for (int32_t run = 0; run < script.size; ++run) {
      const int32_t op = script.ops[run];
      const int32_t count = script.counts[run];
      int32_t pairs = op == OpSub ? count : 0;
      if (op == OpDel || op == OpIns) {
        (op == OpDel ? residue : nucleotide) += op == OpDel ? count : 3 * count;
        score -= score_params.gap_open + count * score_params.gap_extend;
      } else if (op != OpSub) {  // a shift leads to a pair, which pairs that follow have counted
        nucleotide += op - OpSub;
        score -= score_params.frame_shift_penalty;
        // A shift at the end of the script or before a gap has no run of pairs behind it that
        // holds its pair, so one is added here.
        pairs = run + 1 == script.size || script.ops[run + 1] != OpSub;
        // Going two back and then pairing three nucleotides ends one further on: from 60 to 58,
        // then to 61.
        ends_with_shift += run + 1 == script.size && op == OpShiftBack2;
      }
      for (; pairs > 0; --pairs, ++residue, nucleotide += 3) {
        score += proteins.matrix[protein[residue]][codons[nucleotide]];
      }
    }
    ASSERT_EQ(score, workspace->score) << round;
  }
  EXPECT_GT(ends_with_shift, 0);
}

// Shifts on both sides of the start point add up, to more than a codon with two wide ones.
TEST_F(FrameshiftAlignTest, ShiftsAroundTheStartPointKeepEveryResidueAndNucleotide) {
  // The range takes in OpSub, so sides without a shift are tried as well.
  for (int32_t before = OpShiftBack2; before <= OpShiftFwd2; ++before) {
    for (int32_t after = OpShiftBack2; after <= OpShiftFwd2; ++after) {
      GapPrelimEditBlock left, right;
      GapPrelimEditBlockAdd(&left, OpSub, 4);
      GapPrelimEditBlockAdd(&left, before, 1);
      GapPrelimEditBlockAdd(&right, OpSub, 4);
      GapPrelimEditBlockAdd(&right, after, 1);
      GapEditScript* script = s_QuorlOOFTracebackToGapEditScript(&left, &right, 0);
      int32_t residues = 0;
      int32_t nucleotides = 0;
      for (int32_t run = 0; run < script->size; ++run) {
        const int32_t op = script->ops[run];
        int32_t pairs = op == OpSub ? script->counts[run] : 0;
        if (op == OpDel) residues += script->counts[run];
        if (op == OpIns) nucleotides += 3 * script->counts[run];
        // OpDel, OpSub and OpIns are multiples of 3, and the shifts are the numbers between them.
        if (op % 3 != 0) {
          ASSERT_TRUE(op >= OpShiftBack2 && op <= OpShiftFwd2) << before << ' ' << after;
          nucleotides += op - OpSub;
          pairs = run + 1 == script->size || script->ops[run + 1] != OpSub;
        }
        residues += pairs;
        nucleotides += 3 * pairs;
      }
      // Four pairs and the one from the added operation make five residues on either side.
      EXPECT_EQ(residues, 10) << before << ' ' << after;
      // Ten pairs take 30 nucleotides, and either side adds its operation minus OpSub, which is 3.
      // Two shifts of two forward, 5 and 5, give 34; two of two back, 1 and 1, give 26.
      EXPECT_EQ(nucleotides, 24 + before + after) << before << ' ' << after;
      GapEditScriptDelete(script);
    }
  }
}

}  // namespace
}  // namespace quorl
