/*
 * Sets up gapped extensions as problems of rows and columns for the X-drop core and turns its
 * results back into extents and edit operations. The entry points differ in what a row is (a
 * letter, a position of a profile or a packed base), in the direction, and in whether a path is
 * traced; costs and column layout come from one shared helper. The working memory and the run list
 * live in the caller's GapAlignBlk and are reused from call to call, so two extensions must not
 * use the same block at once.
 */
#include "legacy_engine/extend/xdrop_align.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "legacy_engine/extend/gapped_extension.h"
#include "search_core/extend/xdrop_core.h"

namespace quorl {

namespace {

// Columns count from 1. Forward, `columns` points one letter before the first; backwards, it
// points one past the last and the step is -1, so that with 5 letters column 1 is index 4.
XDropProblem make_problem(const XDropRows& rows, int32_t row_count, const uint8_t* columns,
                          int32_t column_count, bool reverse, const GapAlignBlk& align) {
  XDropProblem problem;
  problem.rows = rows;
  problem.row_count = row_count;
  problem.columns = reverse ? columns + column_count : columns;
  problem.column_step = reverse ? -1 : 1;
  problem.column_count = column_count;
  // Nothing is gained by a gap, and sums of costs still hold.
  const auto cost = [](int32_t given) { return std::clamp(given, 0, 1 << 28); };
  // The first letter of a gap pays for opening and extending. With all costs at the cap, gap_first
  // is 2^29 and decline_at_start 3 * 2^28, which still fits an int32_t.
  problem.gap_first = cost(align.gap_open) + cost(align.gap_extend);
  problem.gap_next = cost(align.gap_extend);
  // The drop-off is raised to the price of a gap of one letter, or a path could not open one at
  // the start point. With costs of 11 and 1, a drop-off of 5 becomes 12.
  problem.x_dropoff = std::max(align.x_dropoff, problem.gap_first);
  problem.decline = cost(align.decline_align);
  problem.decline_at_start = problem.gap_first + problem.decline;
  return problem;
}

// How many letters of a profile's sequence come before one of code 0, in the direction of the walk.
// Each extension asks for all that lie ahead of it, of which it may need only a few.
int32_t letters_to_align(std::span<const uint8_t> letters, bool reverse) {
  // The nearest 0 in the direction of the walk counts: the last one of the stretch backwards, the
  // first one forward.
  const void* const found = reverse ? memrchr(letters.data(), 0, letters.size())
                                    : std::memchr(letters.data(), 0, letters.size());
  if (!found) return static_cast<int32_t>(letters.size());
  const auto* const zero = static_cast<const uint8_t*>(found);
  // With 10 letters and a 0 at index 6, the walk backwards has 9 - 6 = 3 letters before it, the
  // one forward 6.
  return static_cast<int32_t>(reverse ? &letters.back() - zero : zero - letters.data());
}

// See SEMI_G_ALIGN_EX.
XDropProblem protein_problem(const uint8_t* first, const uint8_t* second, int32_t first_length,
                             int32_t second_length, bool traces, const GapAlignBlk& align,
                             int32_t query_offset, bool reversed, bool reverse_sequence) {
  const PairScores& scores = align.scores;
  // Rows follow the same rule as columns: backwards they start at first_length and step down, so
  // row 1 is the last letter of the stretch.
  XDropRows rows{scores.rows, first, reverse_sequence ? first_length : 0, reverse_sequence ? -1 : 1,
                 XDropRows::kLetters};
  int32_t row_count = first_length;
  if (scores.by_position) {
    const bool backward = reversed || reverse_sequence;
    // A profile needs no letters, just the number of its row. With `reversed` alone the rows run
    // backwards while the columns still run forward, as the second sequence has been turned round
    // already.
    rows = {scores.rows, nullptr, backward ? first_length : query_offset, backward ? -1 : 1,
            XDropRows::kPositions};
    // Without a traceback the rows end before a letter of code 0. A negative length is raised to 0
    // first, since it would become a huge size_t.
    if (!traces) {
      const auto length = static_cast<size_t>(std::max(first_length, 0));
      row_count =
          letters_to_align({reverse_sequence ? first : first + 1, length}, reverse_sequence);
    }
  }
  return make_problem(rows, row_count, second, second_length, reverse_sequence, align);
}

XDropExtent extent_of(const XDropResult& result) {
  return {result.score, result.row, result.column};
}

// An aligned or declined pair takes one entry each, a gap one entry for its whole length, whose
// sign tells OpDel from OpIns. Runs stored as Sub 3, Del 2, Sub 4 append four pairs, then 2, then
// three pairs.
void append_operations(const GapPrelimEditBlock& runs, std::vector<int32_t>* operations) {
  // The runs come from the far end.
  for (auto run = runs.edit_ops.rbegin(); run != runs.edit_ops.rend(); ++run) {
    switch (run->op) {
      case OpSub:
        operations->insert(operations->end(), static_cast<size_t>(run->count), kAlignedPair);
        break;
      case OpDeclined:
        operations->insert(operations->end(), static_cast<size_t>(run->count), kDeclinedPair);
        break;
      case OpDel:
        operations->push_back(run->count);
        break;
      case OpIns:
        operations->push_back(-run->count);
        break;
    }
  }
}

}  // namespace

XDropExtent SEMI_G_ALIGN_EX(const uint8_t* first, const uint8_t* second, int32_t first_length,
                            int32_t second_length, std::vector<int32_t>* operations,
                            GapAlignBlk* align, int32_t query_offset, bool reversed,
                            bool reverse_sequence) {
  // With nothing to align on one side the extent is all zeros, and `operations` stays as it was.
  if (first_length < 1 || second_length < 1) return {};
  const XDropProblem problem =
      protein_problem(first, second, first_length, second_length, operations != nullptr, *align,
                      query_offset, reversed, reverse_sequence);
  const XDropResult result =
      xdrop_align(problem, operations ? XDropMode::kTraceback : XDropMode::kScore, &align->dp);
  if (operations) {
    // The run list outlives the call, so it is emptied before the trace. The trace reads what
    // xdrop_align left in align->dp, which nothing may reuse in between.
    align->runs.edit_ops.clear();
    xdrop_trace_back(result, align->dp, &align->runs);
    append_operations(align->runs, operations);
  }
  return extent_of(result);
}

// The left side includes the seed's letter, the right side begins behind its run. With q_start 10
// and seed_run 3, the left takes query letters 0 to 10 and the right starts at 14, so the pairs at
// 11 to 13 are in neither extent.
std::pair<XDropExtent, XDropExtent> align_both_ways(GapAlignBlk* align) {
  const int32_t q = align->q_start, s = align->s_start;
  const int32_t last_q = q + align->seed_run, last_s = s + align->seed_run;
  const XDropProblem left =
      protein_problem(align->query, align->subject, q + 1, s + 1, false, *align, q, false, true);
  const XDropProblem right = protein_problem(
      align->query + last_q, align->subject + last_s, align->query_length - last_q - 1,
      align->subject_length - last_s - 1, false, *align, last_q, false, false);
  const XDropBothWays found = xdrop_align_both_ways(left, right, &align->dp);
  return {extent_of(found.left), extent_of(found.right)};
}

XDropExtent SEMI_G_ALIGN(const uint8_t* first, const uint8_t* second, int32_t first_length,
                         int32_t second_length, std::vector<int32_t>* operations,
                         GapAlignBlk* align, int32_t query_offset, bool reversed) {
  return SEMI_G_ALIGN_EX(first, second, first_length, second_length, operations, align,
                         query_offset, reversed, false);
}

XDropExtent ALIGN_packed_nucl(const uint8_t* query, const uint8_t* packed_subject,
                              int32_t query_length, int32_t subject_length, GapAlignBlk* align,
                              bool reverse) {
  // Rows are bases of the subject. Forward, the first one is that of the byte after the start
  // point's.
  const XDropRows rows{align->scores.rows, packed_subject, reverse ? subject_length : 3,
                       reverse ? -1 : 1, XDropRows::kPackedBases};
  XDropProblem problem = make_problem(rows, subject_length, query, query_length, reverse, *align);
  // Looking up the first pair needs a letter on both sides, hence the test.
  if (query_length > 0 && subject_length > 0) {
    // The pair at the start point is declined at the price of a gap. Unless it scores badly, that
    // makes no difference.
    const int32_t first_pair = rows[1][problem.columns[problem.column_step]];
    // This leaves out the decline cost that make_problem added. With a gap_next of 2, a first pair
    // of -3 gets here and one of -2 does not.
    if (first_pair < -problem.gap_next) problem.decline_at_start = problem.gap_first;
  }
  const XDropResult result = xdrop_align(problem, XDropMode::kScore, &align->dp);
  // Rows are the subject here, so row and column swap places to put the query first.
  return {result.score, result.column, result.row};
}

}  // namespace quorl
