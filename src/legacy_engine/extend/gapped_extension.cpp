/*
 * Extends a seed pair of two sequences to both sides and leaves score, inclusive ends and, if
 * asked for, an edit script in the record that also brought the input. An alignment of unpacked
 * sequences is put together from a left half, a run of pairs behind the seed and a right half,
 * whose scores are added. In frame the seed falls to the left half, out of frame to the right one.
 * Packed nucleotide subjects have an extension of their own, which gives score and ends only, and
 * a limit that tells beforehand how much it can score.
 */
#include "legacy_engine/extend/gapped_extension.h"

#include <algorithm>

#include "legacy_engine/extend/frameshift_align.h"
#include "legacy_engine/extend/xdrop_align.h"
#include "search_core/extend/gapped_limits.h"

namespace quorl {

namespace {

// From the seed, which takes part, to the left. Sets where the alignment starts.
int32_t extend_left(GapAlignBlk* align, std::vector<int32_t>* operations) {
  const int32_t q = align->q_start;
  const int32_t s = align->s_start;
  if (align->out_of_frame) {
    // Here the seed belongs to the right part.
    const XDropExtent left =
        OOF_SEMI_G_ALIGN(align->query, align->subject, q, s, operations, align, q, true);
    // The extent counts the letters that were used. With s at 30 and one codon aligned,
    // left.second is 3 and the alignment starts at 27.
    align->query_start = q - left.first;
    align->subject_start = s - left.second;
    return left.score;
  }
  // Lengths of q + 1 and s + 1 take in the seed itself. If nothing else aligns, left.first is 1
  // and the start is q again.
  const XDropExtent left = SEMI_G_ALIGN_EX(align->query, align->subject, q + 1, s + 1, operations,
                                           align, q, false, true);
  align->query_start = q + 1 - left.first;
  align->subject_start = s + 1 - left.second;
  return left.score;
}

// From behind the seed and its run to the right. Sets where the alignment stops.
int32_t extend_right(GapAlignBlk* align, std::vector<int32_t>* operations) {
  // The last pair of the run, or the seed when the run is empty.
  const int32_t q = align->q_start + align->seed_run;
  const int32_t s = align->s_start + align->seed_run;
  const int32_t q_rest = align->query_length - q;
  const int32_t s_rest = align->subject_length - s;
  // last_q and last_s lie just before the first letters that the right half may take, so an empty
  // extent makes them the inclusive ends.
  const auto stop = [align](int32_t last_q, int32_t last_s, const XDropExtent& right) {
    align->query_stop = last_q + right.first;
    align->subject_stop = last_s + right.second;
    return right.score;
  };
  // Without a letter left on one side, the ends fall one before q and s and the score is 0.
  if (q_rest <= 0 || s_rest <= 0) return stop(q - 1, s - 1, {});
  if (align->out_of_frame) {
    // The aligner takes its first letter one behind the pointer, so this half begins with q and s
    // themselves. One codon aligned at s = 30 gives a stop of 29 + 3 = 32, its last nucleotide.
    return stop(q - 1, s - 1,
                OOF_SEMI_G_ALIGN(align->query + q - 1, align->subject + s - 1, q_rest, s_rest,
                                 operations, align, q - 1, false));
  }
  // The pair at q and s has been scored by the left half or by score_run, so only the letters
  // behind it are offered.
  return stop(q, s,
              SEMI_G_ALIGN_EX(align->query + q, align->subject + s, q_rest - 1, s_rest - 1,
                              operations, align, q, false, false));
}

int32_t score_run(const GapAlignBlk& align) {
  int32_t sum = 0;
  // Starts at 1 because the seed itself doesn't belong to the run; an empty run scores 0.
  for (int32_t i = 1; i <= align.seed_run; ++i) {
    sum += align.scores(align.query, align.q_start + i, align.subject[align.s_start + i]);
  }
  return sum;
}

// Left of the seed, turned around, each frame shift stands behind the pair that it leads to. Moves
// every one a pair on, and the last one to the first pair right of the seed, at `right`.
void move_frame_shifts(std::vector<int32_t>* operations, size_t right) {
  const auto is_gap = [](int32_t operation) {
    return operation == kLetterGap || operation == kCodonGap;
  };
  // The operation of the last pair passed, which the next pair is to take over. Gaps between them
  // stay where they are.
  int32_t before = kInFrame;
  for (size_t i = 0; i < operations->size(); ++i) {
    int32_t& operation = (*operations)[i];
    if (is_gap(operation)) continue;
    if (i >= right) {
      // Joins the shift carried over with the pair's own operation: a carried 2 and a pair in
      // frame give 3 + 2 - 3 = 2. Without a shift carried, nothing changes.
      operation += before - kInFrame;
      return;
    }
    // The pairs 3, 4, 3 become 3, 3, 4, and the last 3 is carried to the right part.
    std::swap(operation, before);
  }
}

}  // namespace

bool PerformGappedAlignment(GapAlignBlk* align) {
  if (!align) return false;
  const int32_t q = align->q_start;
  const int32_t s = align->s_start;
  if (!align->out_of_frame && q > 0 && s > 0) {
    // The left extent counts the seed, hence q + 1 below; the right one begins behind the run.
    const auto [left, right] = align_both_ways(align);
    align->query_start = q + 1 - left.first;
    align->subject_start = s + 1 - left.second;
    align->query_stop = q + align->seed_run + right.first;
    align->subject_stop = s + align->seed_run + right.second;
    align->score = left.score + score_run(*align) + right.score;
    return true;
  }
  // Set beforehand, because extend_left is left out when the seed stands at the first letter of
  // either sequence.
  align->query_start = q;
  align->subject_start = s;
  const int32_t left = q > 0 && s > 0 ? extend_left(align, nullptr) : 0;
  align->score = left + score_run(*align) + extend_right(align, nullptr);
  return true;
}

bool PerformGappedAlignmentWithTraceback(GapAlignBlk* align) {
  if (!align) return false;
  std::vector<int32_t>& operations = align->operations;
  operations.clear();
  const int32_t left = extend_left(align, &operations);
  // The left half lists its operations from the seed outward. They must be turned before the run
  // and the right half are appended, which read from left to right already.
  std::reverse(operations.begin(), operations.end());
  // Where the left part ends; move_frame_shifts needs this border.
  const size_t seed = operations.size();
  operations.insert(operations.end(), static_cast<size_t>(align->seed_run), kAlignedPair);
  align->score = left + score_run(*align) + extend_right(align, &operations);

  const int32_t length1 = align->query_stop - align->query_start + 1;
  const int32_t length2 = align->subject_stop - align->subject_start + 1;
  if (align->out_of_frame) {
    // Must come before the conversion, which takes the number of nucleotides from each operation
    // and begins a new run at a shift.
    move_frame_shifts(&operations, seed);
    align->edit_block = OOFTracebackToGapXEditBlock(length1, length2, operations,
                                                    align->query_start, align->subject_start);
  } else {
    align->edit_block = TracebackToGapXEditBlock(length1, length2, operations, align->query_start,
                                                 align->subject_start);
  }
  GapXEditBlock& block = *align->edit_block;
  block.frame1 = align->query_frame;
  block.frame2 = align->subject_frame;
  block.length1 = align->query_length;
  block.length2 = align->subject_length;
  block.translate1 = align->translate1;
  block.translate2 = align->translate2;
  block.discontinuous = align->discontinuous;
  return true;
}

// Moves the record into the area, runs the traceback there and moves the results back to whole
// sequences. The seed must be given in whole-sequence positions.
void align_within(const AlignedArea& area, GapAlignBlk* align) {
  const PairScores scores = align->scores;
  const int32_t query_length = align->query_length, subject_length = align->subject_length;
  // Scores by position have to begin at the same query letter as the shifted pointer.
  align->scores = scores.from(area.query_begin);
  align->query += area.query_begin;
  align->subject += area.subject_begin;
  align->query_length = area.query_end - area.query_begin;
  align->subject_length = area.subject_end - area.subject_begin;
  align->q_start -= area.query_begin;
  align->s_start -= area.subject_begin;
  PerformGappedAlignmentWithTraceback(align);
  align->scores = scores;
  align->query -= area.query_begin;
  align->subject -= area.subject_begin;
  align->query_length = query_length;
  align->subject_length = subject_length;
  GapXEditBlock& block = *align->edit_block;
  // Ends and block starts were counted from the area. A start of 5 in an area that begins at 200
  // becomes 205.
  for (int32_t* position : {&align->query_start, &align->query_stop, &block.start1}) {
    *position += area.query_begin;
  }
  for (int32_t* position : {&align->subject_start, &align->subject_stop, &block.start2}) {
    *position += area.subject_begin;
  }
  // The traceback has entered the lengths of the area here.
  block.length1 = query_length;
  block.length2 = subject_length;
}

bool PerformNtGappedAlignment(GapAlignBlk* align) {
  if (!align) return false;
  const int32_t q = align->q_start;
  const int32_t s = align->s_start;
  align->query_start = q;
  align->subject_start = s;
  align->score = 0;
  if (q >= 0 && s >= 0) {
    // Only letters from query_begin on are offered, so the left half can't run into the other
    // strand. The seed is the last of them.
    const XDropExtent left = ALIGN_packed_nucl(align->query + align->query_begin, align->subject,
                                               q + 1 - align->query_begin, s + 1, align, true);
    align->query_start = q + 1 - left.first;
    align->subject_start = s + 1 - left.second;
    align->score = left.score;
  }
  align->query_stop = q - 1;
  align->subject_stop = s - 1;
  if (q < align->query_length && s < align->subject_length) {
    // Dividing s finds the byte that holds the seed; the lengths leave the seed out, since the
    // left half has scored it.
    const XDropExtent right =
        ALIGN_packed_nucl(align->query + q, align->subject + s / kBasesPerByte,
                          align->query_length - q - 1, align->subject_length - s - 1, align, false);
    align->query_stop = q + right.first;
    align->subject_stop = s + right.second;
    align->score += right.score;
  }
  return true;
}

int32_t limit_of_nt_alignment(const GapAlignBlk& align) {
  const int32_t gap_first = align.gap_open + align.gap_extend;
  // Raised to the price of a first gap, so that a drop-off set lower doesn't rule out every gap.
  const int32_t x_dropoff = std::max(align.x_dropoff, gap_first);
  const GappedLimits find_limits(align.scores.rows, gap_first, align.gap_extend, x_dropoff);
  const PackedBases subject = {align.subject, align.subject_length};
  const int32_t q = align.q_start, s = align.s_start;
  const auto matches = [&](int32_t i) {
    return q + i < align.query_length && s + i < subject.length &&
           align.query[q + i] == subject[s + i];
  };
  // A half may leave a first pair unaligned that doesn't match, and with such a price any.
  if (!find_limits.has_limits() || align.decline_align <= x_dropoff || q < align.query_begin ||
      s < 0 || !matches(0) || !matches(1)) {
    return GappedLimits::kUnknown;
  }
  // The start is given as counts of letters up to and including the seed: q = 107 with query_begin
  // = 100 gives 8.
  const ExtensionStart start = {align.query + align.query_begin,
                                align.query_length - align.query_begin, q + 1 - align.query_begin,
                                s + 1};
  return find_limits(subject, {&start, 1})[0];
}

}  // namespace quorl
