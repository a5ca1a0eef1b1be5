/*
 * Checks the filter that drops hits overlapping others on the same subject, and the extents of an
 * alignment. hit() builds an ungapped alignment, filtered() chains such hits, runs the filter and
 * returns the scores of those that are left, in order. As scores are unique within a call, they
 * tell which hits stayed.
 */
#include "legacy_engine/results/overlapping_hits.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "legacy_engine/core/hsp.h"
#include "legacy_engine/core/score_set.h"
#include "objects/alignment.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// A hit without gaps; its score names it.
SeqAlign* hit(const char* subject, int32_t score, int32_t query, int32_t place, int32_t length,
              bool minus = false) {
  auto* diagonal = DenseDiagNew();
  diagonal->dim = 2;
  diagonal->len = length;
  diagonal->id = SeqIdParse("lcl|q");
  diagonal->id->next = SeqIdParse(subject);
  diagonal->starts = new_array<int32_t>(2);
  diagonal->starts[0] = query;
  diagonal->starts[1] = place;
  diagonal->strands = new_array<uint8_t>(2);
  diagonal->strands[0] = STRAND_PLUS;
  diagonal->strands[1] = minus ? STRAND_MINUS : STRAND_PLUS;
  QUORLResultHsp hsp;
  hsp.score = score;
  // The e-value falls as the score rises, so sorting by either gives the same order.
  hsp.e_value = 1.0 / score;
  diagonal->scores = GetScoreSetFromQuorlResultHsp(hsp, nullptr);
  SeqAlign* align = SeqAlignNew();
  align->dim = 2;
  align->segtype = SEGS_DENDIAG;
  align->segs = diagonal;
  return align;
}

std::vector<int> filtered(std::vector<SeqAlign*> hits, int32_t tolerance, bool sort_all = false) {
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  for (SeqAlign* align : hits) chain.append(align);
  // The filter takes over the chain, and what it returns is owned and freed here.
  const Owned<SeqAlign, SeqAlignSetFree> kept(
      QUORLFilterOverlapRegions(chain.release(), tolerance, sort_all));
  std::vector<int> scores;
  for (const SeqAlign& align : each(kept.get())) {
    scores.push_back(static_cast<DenseDiag*>(align.segs)->scores->value.int_value);
  }
  return scores;
}

TEST(OverlappingHits, OneStaysWhereAnotherBegins) {
  // The second one of "a" holds the start of the best one.
  EXPECT_EQ(filtered({hit("lcl|a", 50, 20, 120, 40), hit("lcl|b", 70, 0, 0, 90),
                      hit("lcl|a", 30, 10, 110, 30), hit("lcl|a", 20, 200, 300, 30)},
                     0),
            (std::vector{30, 20, 70}));
  // With sort_all the best hit leads, whatever its subject.
  EXPECT_EQ(filtered({hit("lcl|a", 50, 20, 120, 40), hit("lcl|b", 70, 0, 0, 90)}, 0, true),
            (std::vector{70, 50}));
  // Other strands don't meet.
  EXPECT_EQ(filtered({hit("lcl|a", 50, 20, 120, 40), hit("lcl|a", 30, 10, 110, 30, true)}, -1),
            (std::vector{50, 30}));
  // At a tolerance of -1 even distant hits on one strand meet: query positions 20 to 59 and 200 to
  // 229 share nothing, yet just one hit is kept.
  EXPECT_EQ(filtered({hit("lcl|a", 50, 20, 120, 40), hit("lcl|a", 20, 200, 300, 30)}, -1),
            (std::vector{20}));
}

TEST(HitExtents, SpanTheWholeAlignment) {
  auto* dense = DenseSegNew();
  dense->dim = 2;
  dense->numseg = 3;
  dense->ids = SeqIdParse("lcl|q");
  dense->ids->next = SeqIdParse("lcl|s");
  dense->starts = new_array<int32_t>(6);
  dense->lens = new_array<int32_t>(3);
  dense->strands = new_array<uint8_t>(6);
  // Pairs of query and subject. The subject runs on the minus strand, so its starts fall, and the
  // -1 is a gap that must not be taken for the lowest position.
  const int32_t starts[] = {0, 260, 40, -1, 50, 210}, lens[] = {40, 10, 50};
  for (int i = 0; i < 6; ++i) {
    dense->starts[i] = starts[i];
    dense->strands[i] = i % 2 ? STRAND_MINUS : STRAND_PLUS;
  }
  std::copy(lens, lens + 3, dense->lens);
  const Owned<SeqAlign, SeqAlignFree> align(SeqAlignNew());
  align->segtype = SEGS_DENSEG;
  align->segs = dense;
  const HitExtent extent = QUORLHSPSegmentFromSeqAlign(*align);
  // Extents count from 1. The query covers 0 to 99, hence 1 to 100; the subject covers 210 to 259
  // and 260 to 299, hence 211 to 300.
  EXPECT_EQ(extent.query_from, 1);
  EXPECT_EQ(extent.query_to, 100);
  EXPECT_EQ(extent.subject_from, 211);
  EXPECT_EQ(extent.subject_to, 300);
  EXPECT_EQ(extent.subject_strand, -1);
}

}  // namespace
}  // namespace quorl
