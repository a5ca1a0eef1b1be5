// Hits that are made by hand, as alignment records.
#include "search_api/hit_alignments.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "runtime/record.h"
#include "search_core/hsp/edit_script.h"
#include "search_core/hsp/hsp.h"

namespace quorl {
namespace {

using Runs = std::vector<std::pair<int32_t, int32_t>>;  // a GapAlignOpType and its count

// Builds a hit from query place 10 and subject place 20 and turns it into an alignment record. The
// ends follow from the runs: OpDel moves only the subject on, OpIns only the query, the other
// kinds both. Runs of 5 OpSub, 3 OpDel and 4 OpSub end at 19 and 32.
Owned<SeqAlign, SeqAlignFree> alignment_of(const Runs& runs, int16_t subject_frame) {
  GapEditScript* script = GapEditScriptNew(int32_t(runs.size()));
  int32_t query_end = 10, subject_end = 20;
  for (size_t i = 0; i < runs.size(); ++i) {
    const auto [op, count] = runs[i];
    script->ops[i] = op;
    script->counts[i] = count;
    if (op != OpDel) query_end += count;
    if (op != OpIns) subject_end += count;
  }
  Quorl_HSP* made = nullptr;
  Quorl_HSPInit(10, query_end, 20, subject_end, 10, 20, 0, 1, subject_frame, 50, &script, &made);
  const Owned<Quorl_HSP, Quorl_HSPFree> hsp(made);
  const Owned<SeqId, SeqIdFree> query(SeqIdParse("lcl|q")), subject(SeqIdParse("lcl|s"));
  return Owned<SeqAlign, SeqAlignFree>(
      QuorlHSPToSeqAlign(kQuorln, hsp.get(), subject.get(), query.get(), 100, 100));
}

// Starts of both rows and length of each segment.
std::vector<int32_t> segments_of(const SeqAlign& align) {
  EXPECT_EQ(align.segtype, SEGS_DENSEG);
  const auto* dense = static_cast<const DenseSeg*>(align.segs);
  std::vector<int32_t> all;
  for (int32_t i = 0; i < dense->numseg; ++i) {
    // A row that has a gap in the segment has -1 as its start.
    all.insert(all.end(), {dense->starts[2 * i], dense->starts[2 * i + 1], dense->lens[i]});
  }
  return all;
}

TEST(HitAlignments, DeclinedPairsDivideAnAlignment) {
  const Runs plain = {{OpSub, 5}, {OpDel, 3}, {OpSub, 4}};
  EXPECT_EQ(segments_of(*alignment_of(plain, 1)), (std::vector{10, 20, 5, -1, 25, 3, 15, 28, 4}));

  struct Case {
    Runs runs;
    int16_t subject_frame;
    std::vector<std::vector<int32_t>> parts;
  };
  // Two declined pairs after the first five make the next part start at 17 and 27. On the minus
  // strand subject places count from the other end of its 100 letters: 100 - 25 = 75 and 100 - 31
  // = 69. In the last case the three inserted letters move behind the declined pairs, to 17, and
  // the pairs after them start at 20.
  const Case cases[] = {{{{OpSub, 5}, {OpDeclined, 2}, {OpSub, 4}}, 1, {{10, 20, 5}, {17, 27, 4}}},
                        {{{OpSub, 5}, {OpDeclined, 2}, {OpSub, 4}}, -1, {{10, 75, 5}, {17, 69, 4}}},
                        // The gap goes with the pairs behind it.
                        {{{OpSub, 5}, {OpIns, 3}, {OpDeclined, 2}, {OpSub, 4}},
                         1,
                         {{10, 20, 5}, {17, -1, 3, 20, 27, 4}}}};
  for (const auto& [runs, frame, parts] : cases) {
    const auto align = alignment_of(runs, frame);
    // Has to hold before the cast below, as the segment type tells what segs points to.
    ASSERT_EQ(align->segtype, SEGS_DISC);
    std::vector<std::vector<int32_t>> found;
    for (const SeqAlign& part : each(static_cast<const SeqAlign*>(align->segs))) {
      found.push_back(segments_of(part));
    }
    EXPECT_EQ(found, parts);
  }
}

}  // namespace
}  // namespace quorl
