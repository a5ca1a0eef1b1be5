/*
 * Answers questions about a row's runs: a piece of one, the range of positions they cover, and
 * their strand. Gaps are left out of ranges and strands because their numbers are columns, not
 * positions in the sequence.
 */
#include "align/viewer/display_rows.h"

#include <algorithm>

namespace quorl {

// On the minus strand the first column shows the highest position. For 100..109, part(0, 4) is
// 106..109 and part(4, 6) is 100..105; on the plus strand they are 100..103 and 104..109. The
// caller keeps the columns within the run.
MsaTxtDisp MsaTxtDisp::part(int32_t column, int32_t columns) const {
  MsaTxtDisp run = *this;
  if (!is_gap() && strand == STRAND_MINUS) {
    run.to = to - column;
    run.from = run.to - columns + 1;
  } else {
    run.from = from + column;
    run.to = run.from + columns - 1;
  }
  return run;
}

Span ZENTIK_ComputeBspCoordRangeinPGP(const ParaG& paragraph) {
  Span range;
  for (const MsaTxtDisp& run : paragraph.run_list) {
    if (!run.is_gap()) range.extend({run.from, run.to});
  }
  return range;
}

Span ZENTIK_GetBspRangeinPGPList(const std::vector<ParaG>& paragraphs) {
  Span range;
  for (const ParaG& paragraph : paragraphs) {
    range.extend(ZENTIK_ComputeBspCoordRangeinPGP(paragraph));
  }
  return range;
}

uint8_t ZENTIK_GetStrandinPGP(const ParaG& paragraph) {
  const auto& runs = paragraph.run_list;
  const auto run = std::ranges::find(runs, false, &MsaTxtDisp::is_gap);
  return run == runs.end() ? uint8_t{STRAND_UNKNOWN} : run->strand;
}

uint8_t ZENTIK_GetStrandinPGPList(const std::vector<ParaG>& paragraphs) {
  for (const ParaG& paragraph : paragraphs) {
    // Passes over paragraphs that hold only gaps, which have no strand to give.
    if (!ZENTIK_ComputeBspCoordRangeinPGP(paragraph).empty()) {
      return ZENTIK_GetStrandinPGP(paragraph);
    }
  }
  return STRAND_UNKNOWN;
}

}  // namespace quorl
