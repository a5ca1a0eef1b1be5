#include "search_core/extend/smith_waterman.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "search_core/engine/sequence_block.h"
#include "search_core/engine/translation.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/xdrop_core.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/stats/parameters.h"

namespace quorl {

namespace {

// The best score of any local alignment between the rows' sequence and the letters.
int32_t best_local_score(const XDropRows& rows, int32_t row_count, const uint8_t* letters,
                         int32_t letter_count, const QuorlScoringParameters& score_params,
                         std::vector<GapDPCell>& cells) {
  const int32_t gap_next = score_params.gap_extend;
  const int32_t gap_first = score_params.gap_open + gap_next;
  cells.assign(static_cast<size_t>(letter_count), {0, 0});
  int32_t best = 0;
  for (int32_t row = 1; row <= row_count; ++row) {
    const int32_t* scores = rows[row];
    int32_t diagonal = 0;
    int32_t left = 0;
    int32_t row_gap = 0;
    for (int32_t k = 0; k < letter_count; ++k) {
      GapDPCell& cell = cells[static_cast<size_t>(k)];
      cell.best_gap = std::max(cell.best - gap_first, cell.best_gap - gap_next);
      row_gap = std::max(left - gap_first, row_gap - gap_next);
      const int32_t score = std::max({diagonal + scores[letters[k]], 0, row_gap, cell.best_gap});
      best = std::max(best, score);
      diagonal = std::exchange(cell.best, score);
      left = score;
    }
  }
  return best;
}

}  // namespace

int16_t QUORL_SmithWatermanGetGappedScore(const SearchStage& stage, const QuorlSequenceBlk* subject,
                                          QUORL_GapAlignStruct* gap_align, const QuorlInitHitList*,
                                          Quorl_HSPList** hsp_list, QuorlGappedStats*) {
  const auto& [program, query, query_info, score_params, ext_params, hit_params] = stage;
  if (!*hsp_list) *hsp_list = Quorl_HSPListNew(0);

  const bool nucleotide = compares_nucleotides(program);
  const PairScores& scores = gap_align->scores;
  const bool profiles = Quorl_ProgramIsQdomain(program);
  int32_t profile_cutoff = 0;
  if (profiles) {
    int32_t context = subject->ordinal_id;
    if (program == kRpsTquorln) {
      context = context * kFrameCount + QUORL_FrameToContext(subject->frame, program);
    }
    profile_cutoff = hit_params->context_cutoffs[context].cutoff_score;
  }

  for (int32_t i = query_info->first_context; i <= query_info->last_context; ++i) {
    const QuorlContextInfo& context = query_info->contexts[i];
    if (!context.valid) continue;
    const int32_t cutoff = profiles ? profile_cutoff : hit_params->context_cutoffs[i].cutoff_score;
    int32_t score;
    if (nucleotide) {
      const XDropRows rows{gap_align->score_block->matrix, subject->sequence, -1, 1,
                           XDropRows::kPackedBases};
      score = best_local_score(rows, subject->length, query->sequence + context.query_offset,
                               context.query_length, *score_params, gap_align->dp.cells);
    } else {
      const XDropRows rows{scores.rows, query->sequence, context.query_offset - 1, 1,
                           scores.by_position ? XDropRows::kPositions : XDropRows::kLetters};
      score = best_local_score(rows, context.query_length, subject->sequence, subject->length,
                               *score_params, gap_align->dp.cells);
    }
    if (score < cutoff) continue;
    Quorl_HSP* hsp;
    Quorl_HSPInit(0, context.query_length, 0, subject->length, 0, 0, i, context.frame,
                  subject->frame, score, nullptr, &hsp);
    Quorl_HSPListSaveHSP(*hsp_list, hsp);
  }
  return 0;
}

// ---- All alignments with traceback

namespace {

// Trace bytes: the operation that gave the cell its score, and flags.
constexpr uint8_t kRowGapOpened = 0x10;
constexpr uint8_t kColumnGapOpened = 0x20;
constexpr uint8_t kReported = 0x40;  // an alignment that ends here was saved

// The highest score on the way of an alignment since it began.
struct Peak {
  int32_t score;
  int32_t row, column;
};

struct TraceColumn {
  int32_t best;      // of an alignment that ends in this column of the row before
  int32_t best_gap;  // the same, with a gap that consumes the outer sequence
  Peak peak;
};

class AllLocalAlignments {
 public:
  AllLocalAlignments(const XDropRows& rows, int32_t row_count, const uint8_t* letters,
                     int32_t letter_count, const QuorlScoringParameters& score_params)
      : rows_(rows),
        row_count_(row_count),
        letters_(letters),
        letter_count_(letter_count),
        gap_open_(score_params.gap_open),
        gap_next_(score_params.gap_extend),
        row_size_(static_cast<size_t>(letter_count) + 1),
        trace_(std::make_unique_for_overwrite<uint8_t[]>((static_cast<size_t>(row_count) + 1) *
                                                         row_size_)) {}

  // Calls save(peak) for every alignment that reaches the cutoff, once it cannot get better. Its
  // operations can then be had from trace_back().
  template <class Save>
  void run(int32_t cutoff, Save save) {
    const auto report = [&](const Peak& peak) {
      if (peak.score < cutoff) return;
      uint8_t& byte = trace(peak.row, peak.column);
      if (byte & kReported) return;
      byte |= kReported;
      save(peak);
    };
    std::fill_n(trace_.get(), row_size_, uint8_t{OpDel});
    std::vector<TraceColumn> columns(row_size_);
    const int32_t gap_first = gap_open_ + gap_next_;
    for (int32_t row = 1; row <= row_count_; ++row) {
      const int32_t* scores = rows_[row];
      trace(row, 0) = OpIns;
      int32_t left = 0;
      int32_t row_gap = 0;
      Peak left_peak{};
      for (int32_t k = 1; k <= letter_count_; ++k) {
        TraceColumn& column = columns[static_cast<size_t>(k)];
        TraceColumn& before = columns[static_cast<size_t>(k) - 1];
        uint8_t flags = 0;
        column.best_gap -= gap_next_;
        if (column.best - gap_first > column.best_gap) {
          column.best_gap = column.best - gap_first;
          flags |= kColumnGapOpened;
        }
        row_gap -= gap_next_;
        if (left - gap_first > row_gap) {
          row_gap = left - gap_first;
          flags |= kRowGapOpened;
        }

        int32_t score = std::max(before.best + scores[letters_[k - 1]], 0);
        uint8_t op = OpSub;
        Peak peak = before.peak;
        if (row_gap > score) {
          score = row_gap;
          op = OpDel;
          peak = left_peak;
        }
        if (column.best_gap >= score) {
          score = column.best_gap;
          op = OpIns;
          peak = column.peak;
        }
        trace(row, k) = op | flags;
        if (score == 0) {
          report(peak);
          peak = {};
        }
        if (score > peak.score) peak = {score, row, k};
        before.best = std::exchange(left, score);
        before.peak = std::exchange(left_peak, peak);
      }
      columns.back().best = left;
      columns.back().peak = left_peak;
      report(left_peak);
    }
    for (size_t k = 1; k + 1 < columns.size(); ++k) {
      if (columns[k].best != 0) report(columns[k].peak);
    }
  }

  // Adds the operations from the end back to the start, which is returned as the peak's position.
  Peak trace_back(const Peak& end, GapPrelimEditBlock* edit_block) {
    Peak at = end;
    int32_t op = trace(at.row, at.column) & kTraceOperation;
    while (at.score != 0) {
      GapPrelimEditBlockAdd(edit_block, op, 1);
      const uint8_t byte = trace(at.row, at.column);
      if (op == OpSub) {
        at.score -= rows_[at.row][letters_[at.column - 1]];
      } else {
        at.score += gap_next_;
      }
      const bool opened = byte & (op == OpDel ? kRowGapOpened : kColumnGapOpened);
      if (op != OpDel) --at.row;
      if (op != OpIns) --at.column;
      if (op != OpSub && !opened) continue;
      if (op != OpSub) at.score += gap_open_;
      op = trace(at.row, at.column) & kTraceOperation;
    }
    return at;
  }

 private:
  uint8_t& trace(int32_t row, int32_t column) {
    return trace_[static_cast<size_t>(row) * row_size_ + static_cast<size_t>(column)];
  }

  XDropRows rows_;
  int32_t row_count_;
  const uint8_t* letters_;
  int32_t letter_count_;
  int32_t gap_open_;
  int32_t gap_next_;
  size_t row_size_;
  std::unique_ptr<uint8_t[]> trace_;
};

}  // namespace

void SmithWatermanScoreWithTraceback(const SearchStage& stage, std::span<const uint8_t> query,
                                     std::span<const uint8_t> subject,
                                     const Quorl_HSP& template_hsp, int32_t cutoff_score,
                                     QUORL_GapAlignStruct* gap_align, Quorl_HSPList* list) {
  const auto query_length = static_cast<int32_t>(query.size());
  const auto subject_length = static_cast<int32_t>(subject.size());
  // The longer sequence makes the rows, unless these are positions of the query.
  const PairScores& scores = gap_align->scores;
  const bool swapped = !scores.by_position && query_length < subject_length;
  const XDropRows rows{scores.rows, (swapped ? subject : query).data(), -1, 1,
                       scores.by_position ? XDropRows::kPositions : XDropRows::kLetters};
  AllLocalAlignments alignments(rows, swapped ? subject_length : query_length,
                                (swapped ? query : subject).data(),
                                swapped ? query_length : subject_length, *stage.score_params);
  alignments.run(cutoff_score, [&](const Peak& end) {
    GapPrelimEditBlock* block = gap_align->fwd_prelim;
    GapPrelimEditBlockReset(block);
    const Peak start = alignments.trace_back(end, block);
    if (swapped) {
      for (GapPrelimEditOp& run : block->edit_ops) {
        if (run.op != OpSub) run.op = run.op == OpIns ? OpDel : OpIns;
      }
    }
    const GapPrelimEditBlock nothing_before;
    GapEditScript* script = Quorl_PrelimEditBlockToGapEditScript(&nothing_before, block);
    int32_t q_start = start.row, q_end = end.row;
    int32_t s_start = start.column, s_end = end.column;
    if (swapped) {
      std::swap(q_start, s_start);
      std::swap(q_end, s_end);
    }
    Quorl_HSP* hsp;
    Quorl_HSPInit(q_start, q_end, s_start, s_end, q_start, s_start, template_hsp.context,
                  template_hsp.query.frame, template_hsp.subject.frame, end.score, &script, &hsp);
    if (Quorl_HSPTestIdentityAndLength(stage.program, hsp, query.data(), subject.data(),
                                       stage.score_params->options, stage.hit_params->options)) {
      Quorl_HSPFree(hsp);
      return;
    }
    Quorl_HSPListSaveHSP(list, hsp);
  });
}

}  // namespace quorl
