/*
 * Checks which alignments of a chain are left after pruning by subject numbers or by e-value, and
 * which named scores a result HSP turns into. The pruning tests build a chain by hand, pass it as
 * a raw pointer to the pruning function and let OwnedAlign free what comes back. They then compare
 * the subjects that are left, in order.
 */
#include "legacy_engine/results/pruning.h"

#include <gtest/gtest.h>

#include "legacy_engine/core/hsp.h"
#include "legacy_engine/core/score_set.h"
#include "search_api/hit_alignments.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// The second id that make_dense parsed is freed and replaced, so that the subject can be any id
// SeqIdParse reads. The integer score goes in as the last argument, the real e-value as the one
// before it.
SeqAlign* align_with(const char* subject, double evalue) {
  SeqAlign* align = make_dense({"q", "s"}, {0, 0}, {9});
  auto* dense = static_cast<DenseSeg*>(align->segs);
  SeqIdSetFree(dense->ids->next);
  dense->ids->next = SeqIdParse(subject);
  MakeQuorlScore(&align->score, "score", 0, 50);
  MakeQuorlScore(&align->score, "e_value", evalue, 0);
  return align;
}

SeqAlign* chain(std::initializer_list<SeqAlign*> aligns) {
  ListBuilder<SeqAlignSetFree, SeqAlign> builder;
  for (SeqAlign* align : aligns) builder.append(align);
  return builder.release();
}

std::vector<std::string> subjects(const OwnedAlign& aligns) {
  std::vector<std::string> subjects;
  for (const SeqAlign& align : each(aligns.get())) {
    subjects.push_back(
        seqid_text(static_cast<const DenseSeg*>(align.segs)->ids->next, SEQID_TEXT_FASTA_SHORT));
  }
  return subjects;
}

TEST(Pruning, KeepsSubjectsOfAList) {
  const OwnedEntry loaded = make_sequence("kx|8|lcl|named", "ACGT");
  const auto aligns = [] {
    return chain({align_with("kx|7", 0), align_with("lcl|named", 0), align_with("kx|5", 0),
                  align_with("lcl|unknown", 0), align_with("kx|7", 1)});
  };
  // The entry loaded above ties lcl|named to number 8, so that alignment stays for the 8. The 9
  // matches nothing, and both alignments of kx|7 stay.
  EXPECT_EQ(subjects(OwnedAlign(QuorlPruneSeqAlignByKxList(aligns(), {8, 9, 7}))),
            (std::vector<std::string>{"kx|7", "lcl|named", "kx|7"}));
  const int32_t sorted[] = {5, 8};
  EXPECT_EQ(subjects(OwnedAlign(QuorlPruneSeqAlignBySortedKxList(aligns(), sorted))),
            (std::vector<std::string>{"lcl|named", "kx|5"}));
  // An empty list leaves no alignment, and the result is null.
  EXPECT_EQ(QuorlPruneSeqAlignByKxList(aligns(), {}), nullptr);
}

// Only 1e-3 and 1e-2 lie between 1e-4 and 1. For kx|2, 1e-8 is too low and 5 too high, so it goes
// altogether. For kx|1 the better 1e-9 is left out, which its first remaining alignment tells by a
// warning with the lower limit as its value.
TEST(Pruning, WarnsWhereABetterAlignmentIsLeftOut) {
  const OwnedAlign kept(QuorlPruneSeqAlignByEvalueRange(
      chain({align_with("kx|1", 1e-9), align_with("kx|2", 1e-8), align_with("kx|1", 1e-3),
             align_with("kx|1", 1e-2), align_with("kx|2", 5)}),
      1e-4, 1));
  ASSERT_EQ(subjects(kept), (std::vector<std::string>{"kx|1", "kx|1"}));
  const auto has_warning = [](const SeqAlign* align) {
    for (const Score& score : each(align->score)) {
      if (score.id->str == std::string("warning")) return score.value.real_value == 1e-4;
    }
    return false;
  };
  EXPECT_TRUE(has_warning(kept.get()));
  EXPECT_FALSE(has_warning(kept->next));
}

TEST(ScoreSet, TellsHowHitsWereLinkedAndUnderWhichNumbersTheyMayBeReported) {
  const auto text = [](const QUORLResultHsp& hsp, const char* allowed) {
    const Owned<SeqId, SeqIdSetFree> kxs(SeqIdParse(allowed));
    const Owned<Score, ScoreSetFree> scores(GetScoreSetFromQuorlResultHsp(hsp, kxs.get()));
    std::string text;
    for (const Score& score : each(scores.get())) {
      // The values are cut to whole numbers below, so 1e-200 is shown as 0.
      const double value =
          score.choice == SCORE_INT ? score.value.int_value : score.value.real_value;
      text += std::string(score.id->str) + " " + std::to_string(int(value)) + " ";
    }
    return text;
  };
  QUORLResultHsp hsp;
  hsp.score = 40;
  hsp.e_value = 1e-200;
  hsp.bit_score = 20;
  EXPECT_EQ(text(hsp, "kx|7"), "score 40 e_value 0 bit_score 20 use_this_kx 7 ");
  // With three linked HSPs the e-value is named sum_e and sum_n gives their number. The ordering
  // method then decides between small_gap and splice_junction.
  hsp.number = 3;
  hsp.e_value = 2;
  EXPECT_EQ(text(hsp, ""), "score 40 sum_n 3 sum_e 2 bit_score 20 small_gap 1 ");
  hsp.ordering_method = 4;
  EXPECT_EQ(text(hsp, ""), "score 40 sum_n 3 sum_e 2 bit_score 20 splice_junction 1 ");
}

}  // namespace
}  // namespace quorl
