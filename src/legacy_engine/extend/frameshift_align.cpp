#include "legacy_engine/extend/frameshift_align.h"

#include <algorithm>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/gapped_extension.h"
#include "search_api/frameshift_alignments.h"
#include "search_core/extend/xdrop_core.h"

namespace quorl {

namespace {

constexpr int32_t kCodonLength = 3;
constexpr int32_t kLongestStep = kShiftForward;  // of a pair, in nucleotides

// Traceback bytes hold the operation that ends in a cell, and whether the gaps that lead on from it
// continue an older one.
constexpr uint8_t kOperation = 7;
constexpr uint8_t kCodonGapContinues = 8;
constexpr uint8_t kLetterGapContinues = 16;

constexpr bool is_frame_shift(int32_t operation) { return operation % kCodonLength != 0; }

struct FrameshiftProblem {
  XDropRows protein;
  int32_t letters;
  const uint8_t* frames;  // the codon of column k is frames[step * k]
  int32_t step;           // 1 forward, -1 backward
  int32_t nucleotides;
  int32_t gap_first, gap_next;
  int32_t shift;
  int32_t x_dropoff;

  // Codons on both sides of the start point pair with nothing when they are read backward.
  uint8_t codon(int32_t column) const {
    return step < 0 && column < kCodonLength ? 0 : frames[step * column];
  }
};

// Rows are letters of the protein, columns nucleotides. A pair leads three columns on, or two or
// four with a frame shift; a codon against a gap three. Otherwise this is the X-drop alignment of
// search_core/extend/xdrop_align.cpp.
template <bool kTraceback>
class FrameshiftAligner {
 public:
  FrameshiftAligner(const FrameshiftProblem& problem, GapDPMemory* memory)
      : problem_(problem), memory_(*memory), cells_(memory->cells) {
    const int32_t codons = problem.gap_next > 0 ? problem.x_dropoff / problem.gap_next + 1
                                                : problem.nucleotides / kCodonLength + 1;
    most_growth_ = codons * kCodonLength + kLongestStep;
  }

  XDropResult run() {
    XDropResult best{};
    memory_.forget_trace();
    begin_row(0);
    fill_first_row();
    int32_t first = 0;  // the band, its end exclusive
    for (int32_t row = 1; row <= problem_.letters; ++row) {
      begin_row(first);
      codon_gaps_.fill(kGapMinusInfinity);
      const int32_t last_live = fill_row(row, &first, &best);
      if (first == band_end_) break;
      end_row(last_live, best.score - problem_.x_dropoff);
    }
    return best;
  }

 private:
  // The best scores of the row before, by how many columns they lie to the left.
  using Above = std::array<int32_t, kLongestStep + 1>;

  // Gives the last live column.
  int32_t fill_row(int32_t row, int32_t* first, XDropResult* best) {
    const int32_t* scores = problem_.protein[row];
    const int32_t row_first = *first;
    int32_t last_live = row_first;
    Above above;
    above.fill(kGapMinusInfinity);
    for (int32_t k = row_first; k < band_end_; ++k) {
      GapDPCell& cell = cells_[static_cast<size_t>(k)];
      int32_t& codon_gap = codon_gaps_[static_cast<size_t>(k % kCodonLength)];
      uint8_t operation = best_step(above);
      int32_t score = above[operation] + scores[problem_.codon(k)];
      if (operation != kInFrame) score -= problem_.shift;
      std::copy_backward(above.begin() + 1, above.end() - 1, above.end());
      above[1] = cell.best;

      const int32_t gap = std::max(codon_gap, cell.best_gap);
      const bool is_gap = score < gap;
      if (is_gap) {
        score = gap;
        operation = codon_gap > cell.best_gap ? kCodonGap : kLetterGap;
      }
      if (best->score - score > problem_.x_dropoff) {
        if (k == *first) {
          ++*first;
        } else {
          cell.best = kGapMinusInfinity;
        }
      } else {
        last_live = k;
        cell.best = score;
        if (score > best->score) *best = {score, row, k, false};
        // A gap goes on from any cell, and opens behind a pair.
        const int32_t opened = is_gap ? kGapMinusInfinity : score - problem_.gap_first;
        if (extend_gap(&codon_gap, opened)) operation |= kCodonGapContinues;
        if (extend_gap(&cell.best_gap, opened)) operation |= kLetterGapContinues;
      }
      if constexpr (kTraceback) trace_[k - row_first] = operation;
    }
    return last_live;
  }

  // From where a pair goes on best: in frame, unless a shift is worth its price.
  uint8_t best_step(const Above& above) const {
    const uint8_t shifted = above[kShiftBack] >= above[kShiftForward] ? kShiftBack : kShiftForward;
    return above[kInFrame] >= above[shifted] - problem_.shift ? uint8_t{kInFrame} : shifted;
  }

  bool extend_gap(int32_t* gap, int32_t opened) const {
    const int32_t continued = *gap - problem_.gap_next;
    *gap = std::max(continued, opened);
    return continued >= opened;
  }

  // A gap from the start point on, as far as it may fall.
  void fill_first_row() {
    band_end_ = 0;
    add_cell({0, -problem_.gap_first});
    codon_gaps_ = {-problem_.gap_first, kGapMinusInfinity, kGapMinusInfinity};
    end_row(0, -problem_.x_dropoff);
  }

  void begin_row(int32_t first) {
    if constexpr (kTraceback) {
      trace_ = memory_.state_list.reserve(static_cast<size_t>(band_end_ - first + most_growth_));
      trace_first_ = first;
      memory_.trace_rows.push_back({trace_, first});
    }
  }

  // Codons against a gap may lead out of the band, in any of the frames.
  void end_row(int32_t last_live, int32_t limit) {
    if (std::ranges::max(codon_gaps_) < limit) band_end_ = last_live + 1;
    while (std::ranges::max(codon_gaps_) >= limit && band_end_ <= problem_.nucleotides) {
      if constexpr (kTraceback) trace_[band_end_ - trace_first_] = kCodonGap;
      int32_t& gap = codon_gaps_[static_cast<size_t>(band_end_ % kCodonLength)];
      add_cell(gap >= limit ? GapDPCell{gap, gap - problem_.gap_first} : kDeadCell);
      gap -= problem_.gap_next;
    }
    if constexpr (kTraceback) {
      memory_.state_list.take(static_cast<size_t>(band_end_ - trace_first_));
    }
    // Where the last pairs may lead.
    const int32_t end = std::min(band_end_ + kLongestStep, problem_.nucleotides + 1);
    while (band_end_ < end) add_cell(kDeadCell);
  }

  void add_cell(GapDPCell cell) {
    const auto at = static_cast<size_t>(band_end_++);
    if (at >= cells_.size()) cells_.resize(2 * at + 100);
    cells_[at] = cell;
  }

  static constexpr GapDPCell kDeadCell{kGapMinusInfinity, kGapMinusInfinity};

  const FrameshiftProblem& problem_;
  GapDPMemory& memory_;
  std::vector<GapDPCell>& cells_;
  int32_t most_growth_;  // columns by which a row can grow
  int32_t band_end_ = 0;
  std::array<int32_t, kCodonLength> codon_gaps_;  // the next codon against a gap, by column mod 3
  uint8_t* trace_ = nullptr;
  int32_t trace_first_ = 0;
};

// The operations from the start point to the best cell.
void append_operations(const XDropResult& end, const GapDPMemory& memory,
                       std::vector<int32_t>* operations) {
  const auto begin = static_cast<ptrdiff_t>(operations->size());
  int32_t row = end.row;
  int32_t column = end.column;
  int32_t operation = kInFrame;
  while (row > 0 || column > 0) {
    const GapTraceRow& trace = memory.trace_rows[static_cast<size_t>(row)];
    const uint8_t byte = trace.bytes[column - trace.first_column];
    const bool gap_continues = (operation == kCodonGap && (byte & kCodonGapContinues)) ||
                               (operation == kLetterGap && (byte & kLetterGapContinues));
    if (!gap_continues) operation = byte & kOperation;
    operations->push_back(operation);
    if (operation == kCodonGap) {
      column -= kCodonLength;
    } else {
      --row;
      column -= operation;
    }
  }
  std::reverse(operations->begin() + begin, operations->end());
}

}  // namespace

XDropExtent OOF_SEMI_G_ALIGN(const uint8_t* protein, const uint8_t* frames, int32_t protein_length,
                             int32_t frames_length, std::vector<int32_t>* operations,
                             GapAlignBlk* align, int32_t query_offset, bool reverse_sequence) {
  if (protein_length < 1 || frames_length < 1) return {};
  const PairScores& scores = align->scores;
  const int32_t step = reverse_sequence ? -1 : 1;
  FrameshiftProblem problem;
  problem.protein = {scores.rows, protein, reverse_sequence ? protein_length : 0, step,
                     XDropRows::kLetters};
  if (scores.by_position) {
    problem.protein.kind = XDropRows::kPositions;
    if (!reverse_sequence) problem.protein.first = query_offset;
  }
  problem.letters = protein_length;
  problem.step = step;
  // The codon that leads to a column forward begins two positions before it.
  constexpr int32_t kCodonReach = kCodonLength - 1;
  problem.frames = reverse_sequence ? frames + frames_length : frames - kCodonReach;
  problem.nucleotides = reverse_sequence ? frames_length : frames_length + kCodonReach;
  problem.gap_first = align->gap_open + align->gap_extend;
  problem.gap_next = align->gap_extend;
  problem.shift = align->shift_penalty;
  problem.x_dropoff = std::max(align->x_dropoff, problem.gap_first);

  XDropResult result;
  if (operations) {
    result = FrameshiftAligner<true>(problem, &align->dp).run();
    append_operations(result, align->dp, operations);
  } else {
    result = FrameshiftAligner<false>(problem, &align->dp).run();
  }
  return {result.score, result.row, result.column};
}

std::unique_ptr<GapXEditBlock> OOFTracebackToGapXEditBlock(int32_t letters, int32_t nucleotides,
                                                           std::span<const int32_t> operations,
                                                           int32_t start1, int32_t start2) {
  auto block = GapXEditBlockNew(start1, start2);
  block->out_of_frame = true;
  std::vector<GapXEditScript>& script = block->script;
  for (const int32_t operation : operations) {
    if (letters <= 0 || nucleotides <= 0) break;
    if (operation != kCodonGap) --letters;
    nucleotides -= operation == kCodonGap ? kCodonLength : operation;
    const auto type = static_cast<uint8_t>(operation);
    if (!script.empty() && script.back().op_type == type && !is_frame_shift(type)) {
      ++script.back().count;
      continue;
    }
    // A run of pairs behind a shift has the pair that the shift leads to as well.
    const bool counts_shifted =
        type == kInFrame && !script.empty() && is_frame_shift(script.back().op_type);
    script.push_back({type, counts_shifted ? 2 : 1});
  }
  return block;
}

SeqAlign* OOFGapXEditBlockToSeqAlign(const GapXEditBlock& block, const SeqId* subject_id,
                                     const SeqId* query_id, int32_t nucleotide_length) {
  std::vector<GapPrelimEditOp> runs;
  for (const auto& [type, count] : block.script) runs.push_back({type, count});
  return frameshift_alignment({query_id, subject_id, nucleotide_length, block.original_length2,
                               block.start2, block.start1, block.frame2 < 0, !block.reverse},
                              runs);
}

std::shared_ptr<const QuorlQueryDNAP> QuorlCreateQueryDNAP(const QuorlSearchBlk& search,
                                                           int32_t nucleotide_length) {
  if (search.contexts.empty()) return nullptr;
  constexpr size_t kMargins = 9;
  auto frames = std::make_shared<QuorlQueryDNAP>();
  frames->length = nucleotide_length;
  for (int32_t context = search.first_context; context <= search.last_context; ++context) {
    const QUORL_SequenceBlk& letters = *search.contexts[static_cast<size_t>(context)].query;
    std::vector<uint8_t>& strand = frames->buffers[letters.frame < 0];
    strand.resize(static_cast<size_t>(nucleotide_length) + kMargins);
    auto at = static_cast<size_t>(QuorlQueryDNAP::kMargin + std::abs(letters.frame) - 1);
    for (int32_t i = 0; i < letters.length; ++i, at += kCodonLength) {
      strand[at] = letters.sequence[i];
    }
  }
  return frames;
}

}  // namespace quorl
