#include "search_core/extend/greedy_align.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <memory>
#include <numeric>
#include <utility>
#include <vector>

#include "search_core/engine/parameters.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/extend/gap_workspace.h"

namespace quorl {

namespace {

constexpr int32_t kMostDifferences = 1000;
constexpr int32_t kUnreachable = -2;

// How far a path with gap costs leads on one diagonal, as offsets in the second sequence.
struct GreedyOffsetCell {
  int32_t ins;    // ending with a letter of the first sequence against a gap
  int32_t match;  // ending with a pair
  int32_t del;    // ending with a letter of the second sequence against a gap
};
constexpr GreedyOffsetCell kUnreachableCell{kUnreachable, kUnreachable, kUnreachable};

// Four diagonals at a time.
using Lanes [[gnu::vector_size(16)]] = int32_t;
constexpr int32_t kLanes = 4;
constexpr Lanes kNone = {kUnreachable, kUnreachable, kUnreachable, kUnreachable};

inline Lanes most(Lanes a, Lanes b) { return a > b ? a : b; }

// The same for all diagonals that can be reached, and some beside them: unreachable ones need no
// test.
struct WideRow {
  static constexpr int32_t kMiddle = kMostDifferences + 2 * kLanes;

  struct Offsets {  // by diagonal
    std::array<int32_t, 2 * kMiddle> of;

    Lanes from(int32_t diagonal) const {
      Lanes lanes;
      std::memcpy(&lanes, &of[diagonal], sizeof lanes);
      return lanes;
    }
    void set(int32_t diagonal, Lanes lanes) { std::memcpy(&of[diagonal], &lanes, sizeof lanes); }
  };
  Offsets ins, match, del;

  WideRow() { clear(0, 2 * kMiddle - kLanes); }
  // Also clears the next diagonals up to a multiple of kLanes.
  void clear(int32_t first, int32_t last) {
    for (int32_t k = first; k <= last; k += kLanes) {
      ins.set(k, kNone);
      match.set(k, kNone);
      del.set(k, kNone);
    }
  }
  GreedyOffsetCell cell(int32_t diagonal) const {
    return {ins.of[diagonal], match.of[diagonal], del.of[diagonal]};
  }
};

// Rows of cells that a traceback needs, in chunks that are kept.
template <class Cell>
class CellPool {
 public:
  void reset() {
    for (Chunk& chunk : chunks_) chunk.used = 0;
    current_ = 0;
  }
  Cell* take(size_t count) {
    while (current_ < chunks_.size() && chunks_[current_].size - chunks_[current_].used < count) {
      ++current_;
    }
    if (current_ == chunks_.size()) {
      const size_t size = std::max<size_t>(count, 1000000);
      chunks_.push_back({std::make_unique_for_overwrite<Cell[]>(size), size, 0});
    }
    Chunk& chunk = chunks_[current_];
    return chunk.cells.get() + std::exchange(chunk.used, chunk.used + count);
  }

 private:
  struct Chunk {
    std::unique_ptr<Cell[]> cells;
    size_t size;
    size_t used;
  };
  std::vector<Chunk> chunks_;
  size_t current_ = 0;
};

// One row of the search: how far each diagonal from `first` on leads.
template <class Cell>
struct GreedyRow {
  Cell* cells = nullptr;
  int32_t first = 0;
  int32_t lower = INT32_MAX / 2;  // live diagonals; none when lower > upper
  int32_t upper = INT32_MIN / 2;

  Cell& operator[](int32_t diagonal) const { return cells[diagonal - first]; }
  bool empty() const { return lower > upper; }
};

}  // namespace

// The rows live as long as the workspace; a score-only search goes round in a few of them.
struct QuorlGreedyAlignMem {
  CellPool<int32_t> offsets;
  CellPool<GreedyOffsetCell> affine_offsets;
  std::vector<GreedyRow<int32_t>> rows;
  std::vector<GreedyRow<GreedyOffsetCell>> affine_rows;
  // The last ones, in turn, made when they are needed; all cleared between two searches.
  std::vector<std::unique_ptr<WideRow>> wide_rows;
  WideRow empty_row;
  std::vector<int32_t> max_score;
};

QuorlGreedyAlignMem* s_QuorlGreedyAlignMemAlloc() { return new QuorlGreedyAlignMem; }

QuorlGreedyAlignMem* s_QuorlGreedyAlignsFree(QuorlGreedyAlignMem* memory) {
  delete memory;
  return nullptr;
}

namespace {

template <class Word>
Word load(const uint8_t* from) {
  Word word;
  std::memcpy(&word, from, sizeof word);
  return word;
}

// The four bases of a packed byte, a byte each, as they lie in memory.
constexpr std::array<uint32_t, 256> kUnpacked = [] {
  std::array<uint32_t, 256> table{};
  for (size_t i = 0; i < table.size(); ++i) {
    table[i] = std::bit_cast<uint32_t>(
        std::array<uint8_t, 4>{static_cast<uint8_t>(i >> 6), static_cast<uint8_t>(i >> 4 & 3),
                               static_cast<uint8_t>(i >> 2 & 3), static_cast<uint8_t>(i & 3)});
  }
  return table;
}();

// Both sequences from the start point on, in the direction of the extension.
template <bool kReverse, bool kPacked>
struct SequencePair {
  const uint8_t* seq1;
  int32_t len1;
  const uint8_t* seq2;
  int32_t len2;
  int32_t remainder;  // base of the first packed byte that the second sequence starts with
  bool* fence_hit;

  // How many letters match exactly from these offsets on. Ambiguous ones never do.
  int32_t exact_run(int32_t offset1, int32_t offset2) const {
    const int32_t run = matches(offset1, offset2, std::min(len1 - offset1, len2 - offset2));
    if constexpr (!kPacked) {
      const int32_t j = offset2 + run;
      if (fence_hit && j < len2 && seq2[kReverse ? len2 - 1 - j : j] == kFenceCode) {
        *fence_hit = true;
      }
    }
    return run;
  }

 private:
  static constexpr int32_t kAtOnce = 8;

  int32_t matches(int32_t i, int32_t j, int32_t most) const {
    int32_t run = 0;
    for (; run + kAtOnce <= most; run += kAtOnce) {
      if (const uint64_t found = differences(i + run, j + run)) return run + first_letter(found);
    }
    const int32_t left = most - run;
    if (left <= 0) return run;
    // The last letters are compared together with those before them.
    if (const int32_t before = left - kAtOnce; i + run + before >= 0 && j + run + before >= 0) {
      const uint64_t found = differences(i + run + before, j + run + before);
      const uint64_t own = kReverse ? found << -8 * before : found >> -8 * before;
      return own ? run + first_letter(own) : most;
    }
    while (run < most && same_letter(i + run, j + run)) ++run;
    return run;
  }

  // Not 0 in the bytes of those letters from these offsets on that differ.
  uint64_t differences(int32_t i, int32_t j) const {
    const auto letters = load<uint64_t>(seq1 + (kReverse ? len1 - kAtOnce - i : i));
    const int32_t from = kReverse ? len2 - kAtOnce - j : j;
    if constexpr (kPacked) return letters ^ unpacked(from + remainder);
    constexpr uint64_t kAmbiguous = 0xFCFCFCFCFCFCFCFC;
    return (letters ^ load<uint64_t>(seq2 + from)) | (letters & kAmbiguous);
  }
  static int32_t first_letter(uint64_t differences) {
    return (kReverse ? std::countl_zero(differences) : std::countr_zero(differences)) / 8;
  }
  // Eight bases of the second sequence, a byte each.
  uint64_t unpacked(int32_t base) const {
    const uint8_t* bytes = seq2 + base / 4;
    const uint8_t last = seq2[(base + kAtOnce - 1) / 4];  // the second or the third byte
    const uint32_t bases = (bytes[0] << 16 | bytes[1] << 8 | last) >> (8 - 2 * (base % 4));
    return kUnpacked[bases >> 8 & 0xFF] | uint64_t{kUnpacked[bases & 0xFF]} << 32;
  }

  bool same_letter(int32_t i, int32_t j) const {
    const uint8_t letter = seq1[kReverse ? len1 - 1 - i : i];
    if constexpr (!kPacked) return letter < 4 && letter == seq2[kReverse ? len2 - 1 - j : j];
    const int32_t base = kReverse ? len2 - 1 - j : j + remainder;
    return letter == ((seq2[base / 4] >> (6 - 2 * (base % 4))) & 3);
  }
};

// Costs of an extension, all positive. Half a match is lost with each gapped letter.
struct GreedyCosts {
  int32_t match;
  int32_t mismatch;
  int32_t gap_open;
  int32_t gap_extend;
  int32_t xdrop;

  int32_t half_match() const { return match / 2; }
};

// The best end of an extension so far.
struct GreedyBest {
  int32_t distance;
  int32_t diagonal;
  int32_t extent1;
  int32_t extent2;

  int32_t letters() const { return extent1 + extent2; }
};

// The best score up to each row, of both forms.
class RowScores {
 public:
  // `rows_back` is how many rows ago a path had to be better for the drop-off to matter.
  RowScores(std::vector<int32_t>& max_score, const GreedyCosts& costs, int32_t unit,
            int32_t difference_cost, GreedyBest start)
      : max_score_(max_score), costs_(costs), unit_(unit), best_(start) {
    const int32_t rows_back = (costs.xdrop + costs.half_match()) / difference_cost;
    max_score_.assign(static_cast<size_t>(rows_back) + 1, 0);
    max_score_.push_back(start.extent1 * costs.match);
  }

  // The least sum of both offsets with which a path of the next row, `distance`, has not fallen too
  // low.
  int32_t least_sum(int32_t distance) const {
    // The first element belongs to the row rows_back + 1 before row 0.
    const int32_t loss =
        max_score_[static_cast<size_t>(distance)] + unit_ * distance - costs_.xdrop;
    const int32_t half = costs_.half_match();
    return loss > 0 ? (loss + half - 1) / half : loss / half;
  }
  // `furthest` is the cell with the largest sum of offsets, the first one of several.
  void end_row(const GreedyBest& furthest) {
    const int32_t score = furthest.letters() * costs_.half_match() - unit_ * furthest.distance;
    if (score > max_score_.back()) best_ = furthest;
    max_score_.push_back(std::max(score, max_score_.back()));
  }
  void add_empty_row() { max_score_.push_back(best_score()); }

  // Whether a row from `distance` on may score better when the paths of the first of them cover at
  // most `most_letters` of both sequences.
  bool may_improve(int32_t distance, int32_t most_letters) const {
    return most_letters * costs_.half_match() - unit_ * distance > max_score_.back();
  }

  const GreedyBest& best() const { return best_; }
  int32_t best_score() const { return max_score_.back(); }

 private:
  std::vector<int32_t>& max_score_;
  const GreedyCosts& costs_;
  int32_t unit_;  // cost of one step from row to row
  GreedyBest best_;
};

template <class Pair>
int32_t follow_run(const Pair& pair, int32_t offset1, int32_t offset2, GreedySeed* seed) {
  const int32_t run = pair.exact_run(offset1, offset2);
  if (run > seed->length) *seed = {offset1, offset2, run};
  return run;
}

int32_t most_differences(int32_t length) { return std::min(length / 2 + 1, kMostDifferences); }

// A mismatch and a gapped letter cost the same. Gives the number of differences.
template <class Pair>
int32_t align_linear(const Pair& pair, const GreedyCosts& costs, int32_t first_run,
                     int32_t* extent1, int32_t* extent2, QuorlGreedyAlignMem* memory,
                     GapPrelimEditBlock* edit_block, GreedySeed* seed) {
  const int32_t max_dist = most_differences(pair.len2);
  const int32_t origin = max_dist + 2;
  const int32_t difference_cost = costs.match + costs.mismatch;
  RowScores scores(memory->max_score, costs, difference_cost, difference_cost,
                   {0, origin, first_run, first_run});

  // A row has room for the two diagonals on either side that the next one marks. Without a
  // traceback two rows take turns.
  memory->offsets.reset();
  std::vector<GreedyRow<int32_t>>& rows = memory->rows;
  rows.clear();
  const auto add_row = [&](int32_t lower, int32_t upper) -> GreedyRow<int32_t>& {
    GreedyRow<int32_t> row{nullptr, lower - 2, lower, upper};
    if (edit_block) {
      row.cells = memory->offsets.take(static_cast<size_t>(upper - lower + 5));
    } else {
      row.cells = rows.size() < 2 ? memory->offsets.take(static_cast<size_t>(2 * max_dist + 8))
                                  : rows[rows.size() - 2].cells;
    }
    return rows.emplace_back(row);
  };
  add_row(origin, origin)[origin] = first_run;

  int32_t lower = origin - 1;
  int32_t upper = origin + 1;
  bool end1_reached = false;
  bool end2_reached = false;
  for (int32_t d = 1; d <= max_dist; ++d) {
    const GreedyRow<int32_t> row = add_row(lower, upper);
    const GreedyRow<int32_t>& previous = rows[static_cast<size_t>(d) - 1];
    for (const int32_t k : {lower - 1, lower, upper, upper + 1}) previous[k] = kUnreachable;
    const int32_t least_sum = scores.least_sum(d);
    GreedyBest furthest = {d, 0, 0, 0};
    int32_t longest_rest = 0;  // that a later run may match
    for (int32_t k = row.lower; k <= row.upper; ++k) {
      int32_t offset2 = std::max(previous[k - 1], std::max(previous[k], previous[k + 1]) + 1);
      int32_t offset1 = offset2 + k - origin;
      if (offset2 < 0 || offset1 + offset2 < least_sum) {
        if (k == lower) {
          ++lower;
        } else {
          row[k] = kUnreachable;
        }
        continue;
      }
      const int32_t run = follow_run(pair, offset1, offset2, seed);
      offset1 += run;
      offset2 += run;
      row[k] = offset2;
      if (offset1 + offset2 > furthest.letters()) furthest = {d, k, offset1, offset2};
      longest_rest = std::max(longest_rest, std::min(pair.len1 - offset1, pair.len2 - offset2));
      upper = k;
      if (offset2 == pair.len2) {
        lower = k + 1;
        end2_reached = true;
      }
      if (offset1 == pair.len1) {
        upper = k - 1;
        end1_reached = true;
      }
    }
    scores.end_row(furthest);
    if (upper < lower) break;
    if (!end2_reached) --lower;
    if (!end1_reached) ++upper;
    const int32_t most_letters =
        std::min(2 * pair.len1 - (lower - origin), 2 * pair.len2 + (upper - origin));
    if (!scores.may_improve(d + 1, most_letters) && (edit_block || longest_rest <= seed->length)) {
      break;
    }
  }
  const GreedyBest& best = scores.best();
  *extent1 = best.extent1;
  *extent2 = best.extent2;
  if (!edit_block || (pair.fence_hit && *pair.fence_hit)) return best.distance;

  int32_t k = best.diagonal;
  int32_t offset = best.extent2;
  for (int32_t d = best.distance; d > 0; --d) {
    const GreedyRow<int32_t>& previous = rows[static_cast<size_t>(d) - 1];
    const int32_t before = previous[k - 1];
    const int32_t same = previous[k];
    const int32_t after = previous[k + 1];
    if (before > std::max(same, after)) {
      GapPrelimEditBlockAdd(edit_block, OpSub, offset - before);
      GapPrelimEditBlockAdd(edit_block, OpIns, 1);
      offset = before;
      --k;
    } else if (after >= same) {
      GapPrelimEditBlockAdd(edit_block, OpSub, offset - after - 1);
      GapPrelimEditBlockAdd(edit_block, OpDel, 1);
      offset = after;
      ++k;
    } else {
      GapPrelimEditBlockAdd(edit_block, OpSub, offset - same);
      offset = same;
    }
  }
  GapPrelimEditBlockAdd(edit_block, OpSub, first_run);
  return best.distance;
}

// Rows count cost, in units of the greatest common divisor of all costs. Gives the best score.
template <class Pair>
class AffineGreedyAligner {
 public:
  AffineGreedyAligner(const Pair& pair, const GreedyCosts& costs, QuorlGreedyAlignMem* memory)
      : pair_(pair), costs_(costs), memory_(*memory), rows_(memory->affine_rows) {
    mismatch_ = costs.match + costs.mismatch;
    gap_open_ = costs.gap_open;
    gap_extend_ = costs.half_match() + costs.gap_extend;
    unit_ = std::gcd(mismatch_, std::gcd(gap_open_, gap_extend_));
    mismatch_ /= unit_;
    gap_open_ /= unit_;
    gap_extend_ /= unit_;
    gap_first_ = gap_open_ + gap_extend_;
    max_penalty_ = std::max(mismatch_, gap_first_);
    last_distance_ = gap_extend_ * most_differences(pair.len2);
  }

  int32_t run(int32_t first_run, int32_t* extent1, int32_t* extent2, GapPrelimEditBlock* edit_block,
              GreedySeed* seed) {
    RowScores scores(memory_.max_score, costs_, unit_, unit_, {0, kStart, first_run, first_run});
    memory_.affine_offsets.reset();
    const size_t wide_rows =
        std::bit_ceil(static_cast<size_t>(std::min(max_penalty_, last_distance_)) + 1);
    if (memory_.wide_rows.size() < wide_rows) memory_.wide_rows.resize(wide_rows);
    rows_.assign(static_cast<size_t>(max_penalty_), {});  // rows before the first are empty
    rows_.push_back({nullptr, kStart, kStart, kStart});
    wide_row(0).match.of[kStart] = first_run;
    if (edit_block) keep(0);

    int32_t lowest = INT32_MIN;  // where the sequences end, for all later rows
    int32_t highest = INT32_MAX;
    int32_t last_filled = 0;
    int32_t last_open = 0;      // with a path that a longer run than the seed may follow
    int32_t leftmost = kStart;  // of all diagonals
    int32_t rightmost = kStart;
    for (int32_t d = 1; d <= last_distance_ && d - last_filled <= max_penalty_; ++d) {
      const Row& opened = row_at(d - gap_first_);
      const Row& extended = row_at(d - gap_extend_);
      const Row& substituted = row_at(d - mismatch_);
      const int32_t first =
          std::max(lowest, std::min(std::min(opened.lower, extended.lower) - 1, substituted.lower));
      const int32_t last = std::min(
          highest, std::max(std::max(opened.upper, extended.upper) + 1, substituted.upper));
      forget(d - static_cast<int32_t>(memory_.wide_rows.size()));
      if (first > last) {
        rows_.push_back({});
        scores.add_empty_row();
        continue;
      }
      WideRow& row = wide_row(d);
      step(d, first, last, scores.least_sum(d), &row);

      Row range = {nullptr, first, first, first - 1};
      GreedyBest furthest = {d, 0, 0, 0};
      for (int32_t k = first; k <= last; ++k) {
        int32_t offset2 = row.match.of[k];
        if (offset2 == kUnreachable) {
          range.lower += k == range.lower;
          continue;
        }
        int32_t offset1 = offset2 + k - kStart;
        const int32_t run = follow_run(pair_, offset1, offset2, seed);
        offset1 += run;
        offset2 += run;
        row.match.of[k] = offset2;
        if (offset1 + offset2 > furthest.letters()) furthest = {d, k, offset1, offset2};
        if (std::min(pair_.len1 - offset1, pair_.len2 - offset2) > seed->length) last_open = d;
        range.upper = k;
        if (offset1 == pair_.len1) highest = k - 1;
        if (offset2 == pair_.len2) {
          range.lower = k;
          lowest = k + 1;
        }
      }
      scores.end_row(furthest);
      if (range.empty()) {
        row.clear(first, last);
        rows_.push_back({});
      } else {
        const int32_t dropped = (range.lower - first + kLanes - 1) / kLanes * kLanes;
        row.clear(range.lower - dropped, range.lower - 1);
        row.clear(range.upper + 1, last + kLanes - 1);
        rows_.push_back(range);
        last_filled = d;
        if (edit_block) keep(d);
        leftmost = std::min(leftmost, range.lower);
        rightmost = std::max(rightmost, range.upper);
      }

      // Each gapped letter costs more than the half match that the next diagonal may give.
      const int32_t most_letters = std::min(2 * pair_.len1 - (leftmost - 1 - kStart),
                                            2 * pair_.len2 + (rightmost + 1 - kStart));
      if (!scores.may_improve(d + 1, most_letters) &&
          (edit_block || d - last_open >= max_penalty_)) {
        break;
      }
    }
    const auto end = static_cast<int32_t>(rows_.size()) - max_penalty_;
    for (int32_t d = end - static_cast<int32_t>(memory_.wide_rows.size()); d < end; ++d) forget(d);

    const GreedyBest& best = scores.best();
    *extent1 = best.extent1;
    *extent2 = best.extent2;
    if (edit_block) {
      trace_back(best, edit_block);
      GapPrelimEditBlockAdd(edit_block, OpSub, first_run);
    }
    return scores.best_score();
  }

 private:
  static constexpr int32_t kStart = WideRow::kMiddle;  // the diagonal of the start point
  using Row = GreedyRow<GreedyOffsetCell>;

  Row& row_at(int32_t d) { return rows_[static_cast<size_t>(d + max_penalty_)]; }
  bool has(int32_t d, int32_t k) { return row_at(d).lower <= k && k <= row_at(d).upper; }
  GreedyOffsetCell at(int32_t d, int32_t k) { return has(d, k) ? row_at(d)[k] : kUnreachableCell; }

  WideRow& wide_row(int32_t d) {
    auto& row = memory_.wide_rows[static_cast<size_t>(d) & (memory_.wide_rows.size() - 1)];
    if (!row) row = std::make_unique<WideRow>();
    return *row;
  }
  const WideRow& source(int32_t d) { return row_at(d).empty() ? memory_.empty_row : wide_row(d); }
  void forget(int32_t d) {
    if (d >= 0 && !row_at(d).empty()) wide_row(d).clear(row_at(d).lower, row_at(d).upper);
  }
  // For the traceback.
  void keep(int32_t d) {
    Row& row = row_at(d);
    const WideRow& wide = wide_row(d);
    row.cells = memory_.affine_offsets.take(static_cast<size_t>(row.upper - row.lower + 1));
    row.first = row.lower;
    for (int32_t k = row.lower; k <= row.upper; ++k) row[k] = wide.cell(k);
  }

  // Where the paths of a row begin, before the runs that follow. Those that have fallen too low
  // count as unreachable, but gaps may go on there.
  void step(int32_t d, int32_t first, int32_t last, int32_t least_sum, WideRow* row) {
    const WideRow& opened = source(d - gap_first_);
    const WideRow& extended = source(d - gap_extend_);
    const WideRow& substituted = source(d - mismatch_);
    for (int32_t k = first; k <= last; k += kLanes) {
      const Lanes ins = most(opened.match.from(k - 1), extended.ins.from(k - 1));
      Lanes del = most(opened.match.from(k + 1), extended.del.from(k + 1));
      del -= del != kNone;  // true is -1
      const Lanes offset2 = most(most(del, ins), substituted.match.from(k) + 1);
      const Lanes sum = 2 * offset2 + (Lanes{0, 1, 2, 3} + (k - kStart));
      row->ins.set(k, ins);
      row->del.set(k, del);
      row->match.set(k, (offset2 >= 0) & (sum >= least_sum) ? offset2 : kNone);
    }
  }

  void trace_back(const GreedyBest& best, GapPrelimEditBlock* edit_block) {
    int32_t d = best.distance;
    int32_t k = best.diagonal;
    int32_t offset = best.extent2;
    int32_t state = OpSub;
    while (d > 0) {
      if (state == OpSub) {
        const GreedyOffsetCell cell = at(d, k);
        int32_t before;
        if (has(d - mismatch_, k) && at(d - mismatch_, k).match >= std::max(cell.ins, cell.del)) {
          d -= mismatch_;
          before = at(d, k).match;
        } else if (cell.del < cell.ins) {
          state = OpIns;
          before = cell.ins;
        } else {
          state = OpDel;
          before = cell.del;
        }
        GapPrelimEditBlockAdd(edit_block, OpSub, offset - before);
        offset = before;
        continue;
      }
      GapPrelimEditBlockAdd(edit_block, state, 1);
      k += state == OpIns ? -1 : 1;
      if (state == OpDel) --offset;
      const GreedyOffsetCell extended = at(d - gap_extend_, k);
      const int32_t gap = state == OpIns ? extended.ins : extended.del;
      if (!has(d - gap_first_, k) || gap >= at(d - gap_first_, k).match) {
        d -= gap_extend_;
      } else {
        d -= gap_first_;
        state = OpSub;
      }
    }
  }

  const Pair& pair_;
  const GreedyCosts& costs_;
  QuorlGreedyAlignMem& memory_;
  std::vector<GreedyRow<GreedyOffsetCell>>& rows_;
  int32_t mismatch_, gap_open_, gap_extend_, gap_first_;  // in units
  int32_t unit_;
  int32_t max_penalty_;
  int32_t last_distance_;
};

template <class Pair>
int32_t align(const Pair& pair, const GreedyCosts& costs, bool affine, int32_t* extent1,
              int32_t* extent2, QuorlGreedyAlignMem* memory, GapPrelimEditBlock* edit_block,
              GreedySeed* seed) {
  const int32_t first_run = pair.exact_run(0, 0);
  *seed = {0, 0, first_run};
  *extent1 = *extent2 = first_run;
  if (first_run == pair.len1 || first_run == pair.len2) {
    if (edit_block) GapPrelimEditBlockAdd(edit_block, OpSub, first_run);
    return affine ? first_run * costs.match : 0;
  }
  if (!affine) {
    return align_linear(pair, costs, first_run, extent1, extent2, memory, edit_block, seed);
  }
  return AffineGreedyAligner(pair, costs, memory)
      .run(first_run, extent1, extent2, edit_block, seed);
}

}  // namespace

int32_t QUORL_AffineGreedyAlign(const uint8_t* seq1, int32_t len1, const uint8_t* seq2,
                                int32_t len2, bool reverse, int32_t xdrop, int32_t match_cost,
                                int32_t mismatch_cost, int32_t gap_open, int32_t gap_extend,
                                int32_t* extent1, int32_t* extent2, QuorlGreedyAlignMem* memory,
                                GapPrelimEditBlock* edit_block, int32_t remainder, bool* fence_hit,
                                GreedySeed* seed) {
  const bool affine = gap_open != 0 || gap_extend != 0;
  const int32_t factor = match_cost % 2 == 1 ? 2 : 1;  // so that half a match is a whole number
  const GreedyCosts costs{factor * match_cost, factor * mismatch_cost, factor * gap_open,
                          factor * gap_extend, factor * xdrop};
  const auto run = [&]<bool kReverse, bool kPacked>() {
    const SequencePair<kReverse, kPacked> pair{seq1, len1, seq2, len2, remainder, fence_hit};
    return align(pair, costs, affine, extent1, extent2, memory, edit_block, seed);
  };
  const bool packed = remainder != kGreedyUnpacked;
  if (reverse) {
    return packed ? run.template operator()<true, true>() : run.template operator()<true, false>();
  }
  return packed ? run.template operator()<false, true>() : run.template operator()<false, false>();
}

int32_t QUORL_GreedyAlign(const uint8_t* seq1, int32_t len1, const uint8_t* seq2, int32_t len2,
                          bool reverse, int32_t xdrop, int32_t match_cost, int32_t mismatch_cost,
                          int32_t* extent1, int32_t* extent2, QuorlGreedyAlignMem* memory,
                          GapPrelimEditBlock* edit_block, int32_t remainder, bool* fence_hit,
                          GreedySeed* seed) {
  return QUORL_AffineGreedyAlign(seq1, len1, seq2, len2, reverse, xdrop, match_cost, mismatch_cost,
                                 0, 0, extent1, extent2, memory, edit_block, remainder, fence_hit,
                                 seed);
}

int16_t QUORL_GreedyGappedAlignment(const uint8_t* query, const uint8_t* subject,
                                    int32_t query_length, int32_t subject_length,
                                    QUORL_GapAlignStruct* gap_align,
                                    const QuorlScoringParameters* score_params, int32_t q,
                                    int32_t s, bool subject_packed, bool with_traceback,
                                    bool* fence_hit) {
  GapPrelimEditBlock* right_block = nullptr;
  GapPrelimEditBlock* left_block = nullptr;
  if (with_traceback) {
    right_block = gap_align->fwd_prelim;
    left_block = gap_align->rev_prelim;
    GapPrelimEditBlockReset(right_block);
    GapPrelimEditBlockReset(left_block);
  }
  const int32_t reward = score_params->reward;
  const int32_t penalty = score_params->penalty;
  struct Half {
    int32_t result;
    int32_t query_extent;
    int32_t subject_extent;
    GreedySeed seed;
  };
  const auto extend = [&](const uint8_t* from, int32_t from_length, const uint8_t* to,
                          int32_t to_length, bool reverse, int32_t remainder,
                          GapPrelimEditBlock* edit_block) {
    Half half;
    half.result = QUORL_AffineGreedyAlign(
        from, from_length, to, to_length, reverse, gap_align->gap_x_dropoff, reward, -penalty,
        score_params->gap_open, score_params->gap_extend, &half.query_extent, &half.subject_extent,
        gap_align->greedy_mem, edit_block, remainder, fence_hit, &half.seed);
    return half;
  };
  const Half right =
      extend(query + q, query_length - q, subject + (subject_packed ? s / 4 : s),
             subject_length - s, false, subject_packed ? s % 4 : kGreedyUnpacked, right_block);
  const Half left =
      extend(query, q, subject, s, true, subject_packed ? 0 : kGreedyUnpacked, left_block);

  int32_t score = left.result + right.result;
  if (score_params->gap_open == 0 && score_params->gap_extend == 0) {
    const int32_t letters =
        left.query_extent + left.subject_extent + right.query_extent + right.subject_extent;
    score = reward * letters / 2 - (reward - penalty) * score;
  } else if (reward % 2 == 1) {
    score /= 2;
  }
  gap_align->score = score;
  gap_align->query_start = q - left.query_extent;
  gap_align->subject_start = s - left.subject_extent;
  gap_align->query_stop = q + right.query_extent;
  gap_align->subject_stop = s + right.subject_extent;
  gap_align->greedy_query_seed = q;
  gap_align->greedy_subject_seed = s;
  if (with_traceback) {
    GapEditScriptDelete(gap_align->edit_script);
    gap_align->edit_script = Quorl_PrelimEditBlockToGapEditScript(left_block, right_block);
    return 0;
  }

  // The next stage starts on the same diagonal, half the longest exact run further on.
  int32_t right_shift = 0;
  int32_t left_shift = 0;
  const int32_t q_right = q + right.seed.start1;
  const int32_t s_right = s + right.seed.start2;
  if (q_right < gap_align->query_stop && s_right < gap_align->subject_stop) {
    right_shift = std::min({right.seed.length, gap_align->query_stop - q_right,
                            gap_align->subject_stop - s_right}) /
                  2;
  }
  const int32_t q_left = q - left.seed.start1;
  const int32_t s_left = s - left.seed.start2;
  if (q_left > gap_align->query_start && s_left > gap_align->subject_start) {
    left_shift = std::min({left.seed.length, q_left - gap_align->query_start,
                           s_left - gap_align->subject_start}) /
                 2;
  }
  const int32_t shift = right_shift > left_shift ? right_shift : -left_shift;
  gap_align->greedy_query_seed += shift;
  gap_align->greedy_subject_seed += shift;
  return 0;
}

}  // namespace quorl
