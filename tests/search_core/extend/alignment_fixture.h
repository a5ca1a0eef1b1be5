// What the tests of the aligners share: random related sequences, a workspace with its parameters,
// and a plain exhaustive alignment to compare with.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

#include "search_core/engine/residue_codes.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/greedy/align.h"
#include "search_core/hsp/edit_script.h"
#include "search_core/hsp/interval_tree.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/matrix_fill.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/score_block.h"
#include "tests/search_core/exhaustive_score.h"

namespace quorl::testing {

using Letters = std::vector<uint8_t>;

class AlignmentTest : public ::testing::Test {
 protected:
  AlignmentTest() : proteins(kZorvstdaa, 1), nucleotides(kQuorlna, 1) {
    proteins.matrix_name = "BLOSUM62";
    Quorl_ScoreBlkMatrixFill(&proteins, nullptr);
    nucleotides.match_reward = 1;
    nucleotides.mismatch_penalty = -3;
    Quorl_ScoreBlkMatrixFill(&nucleotides, nullptr);
    score_options.gapped = true;
    score_params.options = &score_options;
    ext_params.options = &ext_options;
    ext_options.prelim_method = kExtendGreedy;
    set_gap_costs(11, 1);
    workspace = new_workspace(&proteins);
  }
  ~AlignmentTest() override { QUORL_GapAlignStructFree(workspace); }

  QUORL_GapAlignStruct* new_workspace(QuorlScoreBlk* sbp) {
    QUORL_GapAlignStruct* made = nullptr;
    QUORL_GapAlignStructNew(&score_params, &ext_params, 1000, sbp, &made);
    return made;
  }
  void use_nucleotides(int16_t reward, int16_t penalty) {
    score_params.reward = reward;
    score_params.penalty = penalty;
    nucleotides.match_reward = reward;
    nucleotides.mismatch_penalty = penalty;
    Quorl_ScoreBlkMatrixFill(&nucleotides, nullptr);
    QUORL_GapAlignStructFree(workspace);
    workspace = new_workspace(&nucleotides);
  }
  void set_gap_costs(int32_t open, int32_t extend) {
    score_params.gap_open = open;
    score_params.gap_extend = extend;
  }

  // The same on every machine, which the distributions of the standard library are not.
  int32_t random(int32_t low, int32_t high) {
    return low + static_cast<int32_t>(uint64_t{generator()} * uint64_t(high - low + 1) >> 32);
  }
  Letters random_letters(int32_t length, uint8_t first, uint8_t last) {
    Letters letters(static_cast<size_t>(length));
    for (uint8_t& letter : letters) letter = static_cast<uint8_t>(random(first, last));
    return letters;
  }
  // A copy with about one change in `every` letters, a third of them gaps.
  Letters mutate(const Letters& from, int32_t every, uint8_t first, uint8_t last) {
    Letters copy;
    for (size_t i = 0; i < from.size(); ++i) {
      const int32_t change = random(1, 3 * every);
      if (change <= 2) {
        copy.push_back(static_cast<uint8_t>(random(first, last)));
      } else if (change == 3 && random(0, 1)) {
        const Letters inserted = random_letters(random(1, 8), first, last);
        copy.insert(copy.end(), inserted.begin(), inserted.end());
      } else if (change == 3) {
        i += static_cast<size_t>(random(0, 7));
      } else {
        copy.push_back(from[i]);
      }
    }
    return copy;
  }

  // What the operations of a script score on the sequences from these positions on.
  int32_t script_score(const GapEditScript& script, const Letters& query, int32_t q,
                       const Letters& subject, int32_t s, const QuorlScoreBlk& sbp,
                       int32_t* query_end = nullptr, int32_t* subject_end = nullptr) const {
    int32_t score = 0;
    for (int32_t run = 0; run < script.size; ++run) {
      const int32_t count = script.counts[run];
      if (script.ops[run] == OpSub) {
        for (int32_t i = 0; i < count; ++i) score += sbp.matrix[query[q + i]][subject[s + i]];
      } else {
        score -= score_params.gap_open + count * score_params.gap_extend;
      }
      if (script.ops[run] != OpDel) q += count;
      if (script.ops[run] != OpIns) s += count;
    }
    if (query_end) *query_end = q;
    if (subject_end) *subject_end = s;
    return score;
  }

  // The best score of an alignment, from the start of both sequences to any place or, when it is
  // local, from any place on.
  int32_t exhaustive_score(const Letters& a, const Letters& b, const QuorlScoreBlk& sbp,
                           bool local) const {
    return testing::exhaustive_score(
        a, b, [&sbp](uint8_t x, uint8_t y) { return sbp.matrix[x][y]; },
        {score_params.gap_open, score_params.gap_extend},
        local ? Alignment::kLocal : Alignment::kExtension);
  }

  std::mt19937 generator{12345};
  QuorlScoreBlk proteins;
  QuorlScoreBlk nucleotides;
  QuorlScoringOptions score_options{};
  QuorlScoringParameters score_params{};
  QuorlExtensionOptions ext_options{};
  QuorlExtensionParameters ext_params{};
  QUORL_GapAlignStruct* workspace = nullptr;
};

}  // namespace quorl::testing
