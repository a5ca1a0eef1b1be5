/*
 * Checks what is worked out from a chain of pairwise alignments: the sequence most of them share,
 * the range they cover on it, and their order by score. The chains are built from short tables,
 * one ungapped segment for each alignment.
 */
#include "search_api/report/display/alignment_lists.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "objects/alignment.h"
#include "search_api/hit_alignments.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

using OwnedAligns = Owned<SeqAlign, SeqAlignSetFree>;

// Both rows begin at the same start, counted from 0. A score of 0 means that the alignment gets no
// scores at all, not a score of zero.
struct Pair {
  const char *first, *second;
  int32_t start, length;
  int32_t score = 0;
};

// The returned owner frees the whole chain; ids, starts and lengths are allocated separately for
// each alignment.
OwnedAligns chain_of(const std::vector<Pair>& pairs) {
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  for (const Pair& pair : pairs) {
    DenseSeg* segments = DenseSegNew();
    segments->dim = 2;
    segments->numseg = 1;
    segments->ids = SeqIdParse(pair.first);
    segments->ids->next = SeqIdParse(pair.second);
    segments->starts = new_array<int32_t>(2);
    segments->starts[0] = segments->starts[1] = pair.start;
    segments->lens = new_array<int32_t>(1);
    segments->lens[0] = pair.length;
    SeqAlign* align = chain.append(SeqAlignNew());
    align->dim = 2;
    align->segtype = SEGS_DENSEG;
    align->segs = segments;
    if (pair.score == 0) continue;
    MakeQuorlScore(&align->score, "score", 0, pair.score);
    MakeQuorlScore(&align->score, "e_value", 0.1, 0);
  }
  return OwnedAligns(chain.release());
}

TEST(AlignmentLists, HaveTheMasterThatMostAlignmentsShare) {
  // Here a, b and c each occur in two alignments, and the tie goes to a, the first one met.
  const OwnedAligns even =
      chain_of({{"lcl|a", "lcl|b", 0, 9}, {"lcl|a", "lcl|c", 0, 9}, {"lcl|b", "lcl|c", 0, 9}});
  EXPECT_EQ(seqid_text(make_master(even.get()), SEQID_TEXT_LOCUS), "a");
  // The shared b is the second row in both, so the position within a pair doesn't decide.
  const OwnedAligns second = chain_of({{"lcl|a", "lcl|b", 20, 9}, {"lcl|c", "lcl|b", 5, 30}});
  const SeqId* master = make_master(second.get());
  EXPECT_EQ(seqid_text(master, SEQID_TEXT_LOCUS), "b");
  EXPECT_EQ(make_master(nullptr), nullptr);

  // The range spans both segments, 20 to 28 and 5 to 34, and its stop is the last position itself:
  // 5 + 30 - 1 = 34.
  const AlignedRange range = get_boundary(master, second.get());
  EXPECT_EQ(range.start, 5);
  EXPECT_EQ(range.stop, 34);
  EXPECT_FALSE(get_boundary(parse_id("lcl|x").get(), second.get()).found());
}

TEST(AlignmentLists, AreSortedByScore) {
  const auto lengths = [](const SeqAlign* aligns) {
    std::vector<int32_t> lengths;
    for (const SeqAlign& align : each(aligns)) {
      lengths.push_back(static_cast<const DenseSeg*>(align.segs)->lens[0]);
    }
    return lengths;
  };
  // The lengths serve as names. The two alignments with score 30 keep their order, 1 before 4, and
  // the one without scores goes last.
  OwnedAligns scored = chain_of({{"lcl|a", "lcl|b", 0, 1, 30},
                                 {"lcl|a", "lcl|b", 0, 2},
                                 {"lcl|a", "lcl|b", 0, 3, 50},
                                 {"lcl|a", "lcl|b", 0, 4, 30}});
  // Sorting relinks the chain and may change its head, so ownership is given up for the call and
  // taken again from the result.
  scored.reset(sort_align_by_score(scored.release()));
  EXPECT_EQ(lengths(scored.get()), (std::vector<int32_t>{3, 1, 4, 2}));
}

}  // namespace
}  // namespace quorl
