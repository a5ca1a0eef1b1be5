/*
 * Gives six HSPs to follow_longer_gaps, with a callback that plays the longer alignment from a
 * table keyed by score, and checks which HSPs are replaced and which slots come back as parts of
 * another.
 */
#include "legacy_engine/extend/longer_gaps.h"

#include <gtest/gtest.h>

#include <map>

namespace quorl {
namespace {

// From a place on, pairs, then letters of the query alone, then pairs.
struct Shape {
  int32_t score, query, subject, pairs, gap = 0, more_pairs = 0;
  int16_t context = 0;
};

QUORL_HSP hsp_of(const Shape& shape) {
  QUORL_HSP hsp;
  hsp.score = shape.score;
  hsp.context = shape.context;
  const int32_t pairs = shape.pairs + shape.more_pairs;
  // The gap lengthens the query's side alone: the table's first entry runs from 100 to 610 there
  // and from 100 to 600 in the subject.
  hsp.query.set_extent(shape.query, shape.query + pairs + shape.gap);
  hsp.subject.set_extent(shape.subject, shape.subject + pairs);
  hsp.query.gapped_start = shape.query + 20;
  hsp.subject.gapped_start = shape.subject + 20;
  hsp.gap_info = GapXEditBlockNew(shape.query, shape.subject);
  hsp.gap_info->script = {{kPairs, shape.pairs}};
  if (shape.gap > 0) {
    hsp.gap_info->script.insert(hsp.gap_info->script.end(),
                                {{kFirstOnly, shape.gap}, {kPairs, shape.more_pairs}});
  }
  return hsp;
}

TEST(LongerGaps, JoinHitsButLoseNone) {
  // What each hit becomes, by its score.
  const std::map<int32_t, Shape> longer = {
      {300, {460, 100, 100, 300, 10, 200}},  // takes in the next one
      {90, {400, 40, 90, 90, 60, 420}},      // runs into the first, at a loss
      {80, {130, 900, 900, 80, 9, 90}},
  };
  std::vector<QUORL_HSP> hsps;
  for (const Shape& shape : {Shape{300, 100, 100, 300},
                             {200, 410, 400, 200},
                             {190, 410, 400, 200, 0, 0, 2},  // of another query
                             {90, 40, 90, 90},
                             {80, 900, 900, 80},
                             {60, 700, 200, 60}}) {
    hsps.push_back(hsp_of(shape));
  }
  std::vector<QUORL_HSP*> list;
  for (QUORL_HSP& hsp : hsps) list.push_back(&hsp);
  // The slots point into list, which points into hsps, so each vector has to be complete before
  // addresses in it are taken.
  std::vector<QUORL_HSP**> slots;
  for (QUORL_HSP*& hsp : list) slots.push_back(&hsp);

  const auto parts = follow_longer_gaps(slots, [&](const QUORL_HSP& hsp) {
    const auto found = longer.find(hsp.score);
    return found != longer.end() ? std::optional(hsp_of(found->second)) : std::nullopt;
  });
  // The 200 lies inside the 460, as both end at 610 and 600. The 190 has the same place but
  // context 2. The 90 would end there too, but its 400 is less than 460, so it keeps its old
  // score.
  EXPECT_EQ(parts, std::vector{slots[1]});
  std::vector<int32_t> scores;
  for (const QUORL_HSP& hsp : hsps) scores.push_back(hsp.score);
  EXPECT_EQ(scores, (std::vector{460, 200, 190, 90, 130, 60}));
}

}  // namespace
}  // namespace quorl
