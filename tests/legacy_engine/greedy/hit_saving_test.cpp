/*
 * Splits a chain of alignments into one list for each query of the search and checks the order in
 * them. The chain is made by hand, with a score on each alignment, and the lists are turned into
 * text for the comparison.
 */
#include "legacy_engine/greedy/hit_saving.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "legacy_engine/core/edit_script.h"
#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "search_api/hit_alignments.h"
#include "seqaccess/records/align_scores.h"
#include "tests/legacy_engine/hand_made_search.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(GreedyAlignments, ArePackedByQueryWithTheBestSubjectFirst) {
  testing::HandMadeSearch search(kLegacyQuorln);
  // The second query has no alignments but still gets its empty place, so that lists and queries
  // keep the same numbers.
  for (const char* id : {"lcl|a", "lcl|none", "lcl|b"}) {
    search.query_ids.emplace_back(parse_id(id).release());
  }
  struct Case {
    const char *query, *subject;
    int32_t score;
  };
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  // The id "gone" belongs to none of the queries, so its alignment is left out despite the highest
  // score.
  for (const Case& c : std::vector<Case>{{"lcl|b", "lcl|s1", 20},
                                         {"lcl|a", "lcl|s1", 30},
                                         {"lcl|b", "lcl|s1", 50},
                                         {"lcl|b", "lcl|s2", 70},
                                         {"lcl|gone", "lcl|s2", 90},
                                         {"lcl|b", "lcl|s2", 10},
                                         {"lcl|b", "lcl|s3", 60}}) {
    SeqAlign* align = GapXEditBlockToSeqAlign(SimpleIntervalToGapXEditBlock(0, 0, c.score).get(),
                                              parse_id(c.subject).get(), parse_id(c.query).get());
    MakeQuorlScore(&align->score, "score", 0, c.score);
    chain.append(align);
  }
  std::vector<std::string> packed;
  for (SeqAlign* list : QgreedyPackAlignmentsByQuery(search, chain.release())) {
    const Owned<SeqAlign, SeqAlignSetFree> aligns(list);
    packed.emplace_back();
    for (const SeqAlign& align : each(list)) {
      packed.back() += seqid_text(TxGetSubjectIdFromSeqAlign(&align), SEQID_TEXT_LOCUS) + ":" +
                       std::to_string(align.score->value.int_value) + " ";
    }
  }
  // Subjects are ordered by their best score and stay together: s2:10 follows s2:70, ahead of
  // s3:60.
  EXPECT_EQ(packed, (std::vector<std::string>{"s1:30 ", "", "s2:70 s2:10 s3:60 s1:50 s1:20 "}));
}

}  // namespace
}  // namespace quorl
