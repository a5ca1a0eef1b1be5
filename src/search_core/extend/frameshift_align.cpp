#include "search_core/extend/frameshift_align.h"

#include <algorithm>
#include <array>
#include <utility>

#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/xdrop_core.h"
#include "search_core/stats/parameters.h"

namespace quorl {

namespace {

// A cell whose best score ends with a gap carries this bit beside the gap's kind.
constexpr uint8_t kTraceGapCell = 8;
// In this aligner a gap along the row is a codon against a gap, OpIns, and a gap along the column a
// protein letter against a gap, OpDel.
constexpr uint8_t kTraceCodonGapContinues = 64;
constexpr uint8_t kTraceLetterGapContinues = 16;

constexpr bool is_gap(int32_t op) { return op == OpDel || op == OpIns; }
constexpr bool is_frame_shift(int32_t op) { return op % 3 != 0; }

struct FrameshiftProblem {
  XDropRows protein;
  int32_t protein_length;
  const uint8_t* translated;
  int32_t translated_length;
  bool reverse;
  int32_t gap_first;
  int32_t gap_next;
  int32_t frame_shift;
  int32_t x_dropoff;

  // The codon of a column, which lies at most two positions before the start point.
  uint8_t letter(int32_t column) const {
    return reverse ? translated[-column] : translated[column - 2];
  }
};

// Rows are protein letters, columns are nucleotides, so that a codon leads three columns on. A
// shift of the frame makes that step one, two, four or five columns, at a price.
template <bool kTraceback>
class FrameshiftAligner {
 public:
  FrameshiftAligner(const FrameshiftProblem& problem, GapDPMemory* memory)
      : problem_(problem), memory_(*memory), cells_(memory->cells) {
    band_reserve_ = problem.gap_next > 0 ? problem.x_dropoff / problem.gap_next * 3 + 15
                                         : problem.translated_length + 5;
  }

  XDropResult run() {
    XDropResult result{};
    fill_first_row();
    int32_t first = 0;
    for (int32_t row = 1; row <= problem_.protein_length; ++row) {
      const int32_t row_first = first;
      uint8_t* trace = nullptr;
      if constexpr (kTraceback) {
        trace = memory_.state_list.reserve(size_t(band_end_ - first + band_reserve_));
        memory_.trace_rows.push_back({trace, first});
      }
      const int32_t* scores = problem_.protein[row];
      std::array<int32_t, 3> codon_gap;  // by column modulo 3
      codon_gap.fill(kGapMinusInfinity);
      // The previous row's best, behind columns that it doesn't have.
      above_.resize(std::max(above_.size(), size_t(kReach + band_end_ - first)));
      for (int32_t k = first; k < band_end_; ++k) above_[kReach + k - first] = cells_[k].best;
      int32_t last_live = first;

      for (int32_t k = first; k < band_end_; ++k) {
        GapDPCell& cell = cells_[k];
        int32_t& row_gap = codon_gap[k % 3];
        const Step step = best_step(&above_[kReach + k - row_first], (k - row_first) % 3 == 1);
        int32_t score = step.score + scores[problem_.letter(k)];
        const int32_t gap = std::max(row_gap, cell.best_gap);
        const bool is_gap_cell = score < gap;
        const bool takes_row_gap =
            (k - row_first) % 3 == 0 ? row_gap >= cell.best_gap : row_gap > cell.best_gap;
        uint8_t byte = step.op;
        if (is_gap_cell) {
          score = gap;
          byte = kTraceGapCell | (takes_row_gap ? OpIns : OpDel);
        }

        if (result.score - score > problem_.x_dropoff) {
          if (k == first) {
            ++first;
          } else {
            cell.best = kGapMinusInfinity;
          }
        } else {
          last_live = k;
          cell.best = score;
          row_gap -= problem_.gap_next;
          cell.best_gap -= problem_.gap_next;
          if (!is_gap_cell) {
            if (score > result.score) result = {score, row, k, false};
            const int32_t opened = score - problem_.gap_first;
            if (row_gap >= opened) byte |= kTraceCodonGapContinues;
            if (cell.best_gap > opened) byte |= kTraceLetterGapContinues;
            row_gap = std::max(row_gap, opened);
            cell.best_gap = std::max(cell.best_gap, opened);
          }
        }
        if constexpr (kTraceback) trace[k - row_first] = byte;
      }
      if (first == band_end_) break;

      if (last_live < band_end_ - 1) {
        band_end_ = last_live + 1;
      } else {
        extend_band(codon_gap, result.score, trace, row_first);
      }
      if constexpr (kTraceback) memory_.state_list.take(size_t(band_end_ - row_first));
      band_end_ = std::min(band_end_, problem_.translated_length + 1);
      const int32_t end = band_end_;
      while (band_end_ < std::min(end + 4, problem_.translated_length + 3)) {
        add_cell({kGapMinusInfinity, kGapMinusInfinity});
      }
      band_end_ = end;
    }
    return result;
  }

 private:
  struct Step {
    int32_t score;
    uint8_t op;
  };

  // Where the codon of a column goes on from best. Of equal shifts the pair of two and five columns
  // wins, or in the middle column of each three the pair of one and four.
  Step best_step(const int32_t* above, bool middle_column) const {
    const int32_t shifted =
        std::max(std::max(above[-1], above[-2]), std::max(above[-4], above[-5])) -
        problem_.frame_shift;
    if (!kTraceback || above[-OpSub] >= shifted) return {std::max(above[-OpSub], shifted), OpSub};
    const uint8_t even = above[-2] >= above[-5] ? OpShiftBack1 : OpShiftFwd2;
    const uint8_t odd = above[-1] >= above[-4] ? OpShiftBack2 : OpShiftFwd1;
    const bool take_even = middle_column ? above[-even] > above[-odd] : above[-even] >= above[-odd];
    return {shifted, take_even ? even : odd};
  }

  void add_cell(GapDPCell cell) {
    const auto at = static_cast<size_t>(band_end_++);
    if (at >= cells_.size()) cells_.resize(2 * at + 100);
    cells_[at] = cell;
  }

  void fill_first_row() {
    band_end_ = 0;
    add_cell({0, -problem_.gap_first});
    int32_t end = 3;
    for (int32_t score = -problem_.gap_first; end <= problem_.translated_length + 2; end += 3) {
      add_cell({kGapMinusInfinity, kGapMinusInfinity});
      add_cell({kGapMinusInfinity, kGapMinusInfinity});
      add_cell({score, score - problem_.gap_first});
      if (score < -problem_.x_dropoff) break;
      score -= problem_.gap_next;
    }
    if constexpr (kTraceback) {
      const auto bytes = static_cast<size_t>(end);
      uint8_t* trace = memory_.state_list.reserve(bytes);
      std::fill_n(trace, bytes, uint8_t{OpIns});
      memory_.state_list.take(bytes);
      memory_.trace_rows.push_back({trace, 0});
    }
    // The last codon fell too low, or lies past the end of the sequence.
    band_end_ = end - 2;
  }

  // Codons against a gap may lead out of the band, in any of the frames.
  void extend_band(std::array<int32_t, 3>& codon_gap, int32_t best, uint8_t* trace,
                   int32_t row_first) {
    int32_t highest = *std::max_element(codon_gap.begin(), codon_gap.end());
    while (highest >= best - problem_.x_dropoff && band_end_ <= problem_.translated_length) {
      for (int32_t i = 0; i < 3; ++i) {
        if constexpr (kTraceback) trace[band_end_ - row_first] = kTraceGapCell | OpIns;
        int32_t& gap = codon_gap[band_end_ % 3];
        add_cell({gap, gap - problem_.gap_first});
        gap -= problem_.gap_next;
      }
      highest -= problem_.gap_next;
    }
  }

  const FrameshiftProblem& problem_;
  GapDPMemory& memory_;
  std::vector<GapDPCell>& cells_;
  static constexpr int32_t kReach = 5;  // columns that a step leads on at most
  std::vector<int32_t> above_ = std::vector<int32_t>(kReach, kGapMinusInfinity);
  int32_t band_reserve_;
  int32_t band_end_;
};

void trace_back(const XDropResult& end, const GapDPMemory& memory, GapPrelimEditBlock* edit_block) {
  int32_t row = end.row;
  int32_t column = end.column;
  int32_t op = OpNone;
  while (row > 0 || column > 0) {
    const GapTraceRow& trace = memory.trace_rows[static_cast<size_t>(row)];
    const uint8_t byte = trace.bytes[column - trace.first_column];
    const bool gap_continues =
        (op == OpIns && (byte & (kTraceCodonGapContinues | kTraceGapCell))) ||
        (op == OpDel && (byte & (kTraceLetterGapContinues | kTraceGapCell)));
    if (!gap_continues) op = byte & kTraceOperation;
    if (op == OpIns) {
      column -= 3;
    } else {
      --row;
      column -= op;
    }
    GapPrelimEditBlockAdd(edit_block, op, 1);
  }
}

// `protein` comes first whatever the program.
int32_t s_OutOfFrameGappedAlign(const uint8_t* protein, const uint8_t* translated, int32_t M,
                                int32_t N, int32_t* a_offset, int32_t* b_offset, bool score_only,
                                GapPrelimEditBlock* edit_block, QUORL_GapAlignStruct* gap_align,
                                const QuorlScoringParameters* score_params, int32_t query_offset,
                                bool reverse_sequence) {
  *a_offset = 0;
  *b_offset = 0;
  if (M < 1 || N < 1) return 0;
  const PairScores& scores = gap_align->scores;
  const int32_t step = reverse_sequence ? -1 : 1;
  FrameshiftProblem problem;
  problem.protein = scores.by_position
                        ? XDropRows{scores.rows, nullptr, reverse_sequence ? M : query_offset - 1,
                                    step, XDropRows::kPositions}
                        : XDropRows{scores.rows, protein, 0, step, XDropRows::kLetters};
  problem.protein_length = M;
  problem.translated = translated;
  problem.translated_length = N;
  problem.reverse = reverse_sequence;
  problem.gap_first = score_params->gap_open + score_params->gap_extend;
  problem.gap_next = score_params->gap_extend;
  problem.frame_shift = score_params->frame_shift_penalty;
  problem.x_dropoff = std::max(gap_align->gap_x_dropoff, problem.gap_first);

  XDropResult result;
  if (score_only) {
    result = FrameshiftAligner<false>(problem, &gap_align->dp).run();
  } else {
    gap_align->dp.forget_trace();
    result = FrameshiftAligner<true>(problem, &gap_align->dp).run();
    trace_back(result, gap_align->dp, edit_block);
  }
  *a_offset = result.row;
  *b_offset = result.column;
  // Forward, a column stands for the codon that begins two positions before it.
  if (!reverse_sequence) *b_offset -= 2;
  return result.score;
}

}  // namespace

int32_t s_OutOfFrameSemiGappedAlignWrap(const uint8_t* A, const uint8_t* B, int32_t M, int32_t N,
                                        int32_t* a_offset, int32_t* b_offset, bool score_only,
                                        GapPrelimEditBlock* edit_block,
                                        QUORL_GapAlignStruct* gap_align,
                                        const QuorlScoringParameters* score_params,
                                        int32_t query_offset, bool reverse_sequence,
                                        bool switch_seq) {
  if (switch_seq) {
    std::swap(A, B);
    std::swap(M, N);
    std::swap(a_offset, b_offset);
  }
  return s_OutOfFrameGappedAlign(A, B, M, N, a_offset, b_offset, score_only, edit_block, gap_align,
                                 score_params, query_offset, reverse_sequence);
}

GapEditScript* s_QuorlOOFTracebackToGapEditScript(const GapPrelimEditBlock* left,
                                                  GapPrelimEditBlock* right,
                                                  int32_t nucleotide_length) {
  // Walked backward, a shift was met after the pair that it leads to. Move each one pair on.
  GapPrelimEditBlock joined;
  int32_t op = OpSub;
  int32_t pending = 1;
  for (const GapPrelimEditOp& run : left->edit_ops) {
    if (run.op == op) {
      pending += run.count;
    } else if (!is_gap(run.op)) {
      GapPrelimEditBlockAdd(&joined, op, pending);
      op = run.op;
      pending = run.count;
    } else {
      GapPrelimEditBlockAdd(&joined, op, pending - 1);
      GapPrelimEditBlockAdd(&joined, run.op, run.count);
      pending = 1;
    }
  }
  GapPrelimEditBlockAdd(&joined, op, pending - 1);

  // A shift at the start point belongs to the first pair of the right half.
  while (op != OpSub && !right->edit_ops.empty()) {
    GapPrelimEditOp& run = right->edit_ops.back();
    if (is_gap(run.op)) {
      GapPrelimEditBlockAdd(&joined, run.op, run.count);
      right->edit_ops.pop_back();
      continue;
    }
    op += run.op - OpSub;
    if (--run.count == 0) right->edit_ops.pop_back();
    // Two shifts can come to a whole codon: one that is skipped, or one that is read twice and
    // leaves the pair's residue alone.
    if (op < OpShiftBack2) {
      GapPrelimEditBlockAdd(&joined, OpDel, 1);
      op += 3;
      continue;
    }
    if (op > OpShiftFwd2) {
      GapPrelimEditBlockAdd(&joined, OpIns, 1);
      op -= 3;
    }
    GapPrelimEditBlockAdd(&joined, op, 1);
    break;
  }

  // Join the halves, cut at the end of the alignment, with every shift on its own and followed by
  // the pair that it leads to.
  GapEditScript* whole = Quorl_PrelimEditBlockToGapEditScript(&joined, right);
  if (!whole) return nullptr;
  std::vector<GapPrelimEditOp> runs;
  int32_t nucleotides = 0;
  for (int32_t i = 0; i < whole->size; ++i) {
    GapPrelimEditOp run{whole->ops[i], whole->counts[i]};
    const int32_t unit = run.op == OpIns ? 3 : run.op;
    const bool reaches_end =
        nucleotide_length > 0 && nucleotides + run.count * unit >= nucleotide_length;
    if (reaches_end) run.count = (nucleotide_length - nucleotides + unit - 1) / unit;
    nucleotides += run.count * unit;
    if (is_frame_shift(run.op)) {
      runs.insert(runs.end(), static_cast<size_t>(run.count), {run.op, 1});
    } else {
      if (run.op == OpSub && !runs.empty() && is_frame_shift(runs.back().op)) ++run.count;
      runs.push_back(run);
    }
    if (reaches_end) break;
  }
  GapEditScriptDelete(whole);
  GapEditScript* script = GapEditScriptNew(static_cast<int32_t>(runs.size()));
  for (size_t i = 0; i < runs.size(); ++i) {
    script->ops[i] = runs[i].op;
    script->counts[i] = runs[i].count;
  }
  return script;
}

int32_t frameshift_script_score(const GapEditScript& script, const uint8_t* protein,
                                int32_t residue, const uint8_t* translated, int32_t position,
                                const PairScores& scores,
                                const QuorlScoringParameters& score_params) {
  int32_t score = 0;
  for (int32_t run = 0; run < script.size; ++run) {
    const int32_t op = script.ops[run];
    const int32_t count = script.counts[run];
    int32_t pairs = op == OpSub ? count : 0;
    if (is_gap(op)) {
      (op == OpDel ? residue : position) += op == OpDel ? count : 3 * count;
      score -= score_params.gap_open + count * score_params.gap_extend;
    } else if (is_frame_shift(op)) {
      position += op - OpSub;
      score -= score_params.frame_shift_penalty;
      // A shift leads to a pair, which pairs that follow have counted.
      pairs = run + 1 == script.size || script.ops[run + 1] != OpSub;
    }
    for (; pairs > 0; --pairs, ++residue, position += 3) {
      score += scores(protein, residue, translated[position]);
    }
  }
  return score;
}

}  // namespace quorl
