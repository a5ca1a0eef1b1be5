// The X-drop aligner with sixteen or thirty-two columns at a time.
//
// It gives what the plain form gives, to the last traceback operation on an alignment's path. What
// makes that possible: a score below the drop-off limit can never come back above it, because gaps
// only lose and the limit only rises. So it does not matter how gaps go on from dropped cells, and
// a row's gaps can be found by a prefix scan. Only the dropping itself depends on the order of the
// cells, in the few blocks where the best score rises.
#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <limits>

#include "search_core/engine/instructions.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/extend/xdrop_core.h"

#ifdef __x86_64__
#include <immintrin.h>

#define QUORL_AVX2 __attribute__((target("avx2")))
#define QUORL_AVX2_INLINE __attribute__((target("avx2"), always_inline)) inline

namespace quorl {

namespace {

using Vector = __m256i;

QUORL_AVX2_INLINE uint32_t byte_mask(Vector v) {
  return static_cast<uint32_t>(_mm256_movemask_epi8(v));
}

// Cells of one byte, enough for matrices that are not scaled: the live cells of a row lie close
// together.
struct Bytes {
  using Cell = int8_t;
  static constexpr int32_t kHighestScore = 20;  // of a pair; others need words

  QUORL_AVX2_INLINE static Vector all(int32_t value) {
    return _mm256_set1_epi8(static_cast<int8_t>(value));
  }
  QUORL_AVX2_INLINE static Vector lane_numbers() {
    return _mm256_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19,
                            20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31);
  }
  QUORL_AVX2_INLINE static Vector add(Vector a, Vector b) { return _mm256_adds_epi8(a, b); }
  QUORL_AVX2_INLINE static Vector subtract(Vector a, Vector b) { return _mm256_subs_epi8(a, b); }
  QUORL_AVX2_INLINE static Vector max(Vector a, Vector b) { return _mm256_max_epi8(a, b); }
  QUORL_AVX2_INLINE static Vector greater(Vector a, Vector b) { return _mm256_cmpgt_epi8(a, b); }
  QUORL_AVX2_INLINE static Vector equal(Vector a, Vector b) { return _mm256_cmpeq_epi8(a, b); }

  // Each lane as high as the highest up to it in its half of the vector.
  QUORL_AVX2_INLINE static Vector running_max_of_halves(Vector v, Vector lowest) {
    v = max(v, _mm256_alignr_epi8(v, lowest, 15));
    v = max(v, _mm256_alignr_epi8(v, lowest, 14));
    v = max(v, _mm256_alignr_epi8(v, lowest, 12));
    return max(v, _mm256_alignr_epi8(v, lowest, 8));
  }

  // One row of the score matrix, for the letters 0 to 15 and 16 to 31.
  struct Scores {
    Vector lower, upper;

    QUORL_AVX2_INLINE Scores(Vector low_letters, Vector high_letters) {
      const Vector scores =
          _mm256_permute4x64_epi64(_mm256_packs_epi16(low_letters, high_letters), 0xD8);
      lower = _mm256_permute2x128_si256(scores, scores, 0x00);
      upper = _mm256_permute2x128_si256(scores, scores, 0x11);
    }
    QUORL_AVX2_INLINE Vector of(const uint8_t* letters) const {
      const Vector codes = _mm256_load_si256(reinterpret_cast<const Vector*>(letters));
      const Vector is_upper = _mm256_slli_epi16(codes, 3);  // bit 4 of each letter as its sign
      return _mm256_blendv_epi8(_mm256_shuffle_epi8(lower, codes),
                                _mm256_shuffle_epi8(upper, codes), is_upper);
    }
  };

  QUORL_AVX2_INLINE static void store_trace(uint8_t* to, Vector bytes) {
    _mm256_storeu_si256(reinterpret_cast<Vector*>(to), bytes);
  }
};

// Cells of two bytes, for all else.
struct Words {
  using Cell = int16_t;
  static constexpr int32_t kHighestScore = 8000;

  QUORL_AVX2_INLINE static Vector all(int32_t value) {
    return _mm256_set1_epi16(static_cast<int16_t>(value));
  }
  QUORL_AVX2_INLINE static Vector lane_numbers() {
    return _mm256_setr_epi16(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
  }
  QUORL_AVX2_INLINE static Vector add(Vector a, Vector b) { return _mm256_adds_epi16(a, b); }
  QUORL_AVX2_INLINE static Vector subtract(Vector a, Vector b) { return _mm256_subs_epi16(a, b); }
  QUORL_AVX2_INLINE static Vector max(Vector a, Vector b) { return _mm256_max_epi16(a, b); }
  QUORL_AVX2_INLINE static Vector greater(Vector a, Vector b) { return _mm256_cmpgt_epi16(a, b); }
  QUORL_AVX2_INLINE static Vector equal(Vector a, Vector b) { return _mm256_cmpeq_epi16(a, b); }

  QUORL_AVX2_INLINE static Vector running_max_of_halves(Vector v, Vector lowest) {
    v = max(v, _mm256_alignr_epi8(v, lowest, 14));
    v = max(v, _mm256_alignr_epi8(v, lowest, 12));
    return max(v, _mm256_alignr_epi8(v, lowest, 8));
  }

  // The low and the high bytes of the scores.
  struct Scores {
    __m128i low[2], high[2];

    QUORL_AVX2_INLINE Scores(Vector low_letters, Vector high_letters) {
      const Vector byte = all(0xFF);
      split(_mm256_packus_epi16(_mm256_and_si256(low_letters, byte),
                                _mm256_and_si256(high_letters, byte)),
            low);
      split(_mm256_packus_epi16(_mm256_srli_epi16(low_letters, 8),
                                _mm256_srli_epi16(high_letters, 8)),
            high);
    }
    QUORL_AVX2_INLINE Vector of(const uint8_t* letters) const {
      const __m128i codes = _mm_load_si128(reinterpret_cast<const __m128i*>(letters));
      const __m128i is_upper = _mm_slli_epi16(codes, 3);
      const __m128i low_bytes = select(low, codes, is_upper);
      const __m128i high_bytes = select(high, codes, is_upper);
      return _mm256_set_m128i(_mm_unpackhi_epi8(low_bytes, high_bytes),
                              _mm_unpacklo_epi8(low_bytes, high_bytes));
    }

   private:
    QUORL_AVX2_INLINE static void split(Vector packed, __m128i* halves) {
      const Vector ordered = _mm256_permute4x64_epi64(packed, 0xD8);
      halves[0] = _mm256_castsi256_si128(ordered);
      halves[1] = _mm256_extracti128_si256(ordered, 1);
    }
    QUORL_AVX2_INLINE static __m128i select(const __m128i* halves, __m128i codes,
                                            __m128i is_upper) {
      return _mm_blendv_epi8(_mm_shuffle_epi8(halves[0], codes), _mm_shuffle_epi8(halves[1], codes),
                             is_upper);
    }
  };

  QUORL_AVX2_INLINE static void store_trace(uint8_t* to, Vector words) {
    const Vector bytes = _mm256_permute4x64_epi64(_mm256_packus_epi16(words, words), 0x08);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), _mm256_castsi256_si128(bytes));
  }
};

template <XDropMode kMode, class Lanes>
class VectorAligner {
 public:
  VectorAligner(const XDropProblem& problem, GapDPMemory* memory)
      : problem_(problem), memory_(*memory), blocks_(memory->blocks) {
    // A dropped cell must stay below the limit whatever the next pair scores, and no sum that
    // matters may pass the highest value.
    lowest_best_ = Lanes::kHighestScore + problem.x_dropoff - kHighest;
    highest_best_ = kHighest - Lanes::kHighestScore -
                    std::max(kLanes * problem.gap_next - problem.gap_first, 0);
    best_ = lowest_best_;
    base_ = -best_;
  }

  // False when the cells cannot hold the scores.
  QUORL_AVX2 bool run(XDropResult* result) {
    if (problem_.x_dropoff > kHighest || kLanes * problem_.gap_next > kHighest ||
        highest_best_ - lowest_best_ < 2 * Lanes::kHighestScore) {
      return false;
    }
    fill_first_row();
    for (int32_t row = 1; row <= problem_.row_count; ++row) {
      const int32_t last_column =
          row == 1 ? last_live_ : std::min(last_live_ + 1, problem_.column_count);
      prepare_blocks(std::min(last_column + 1, problem_.column_count));
      if (kMode == XDropMode::kTraceback && fence_column_ <= last_column + 1) {
        result_.fence_hit = true;
        break;
      }
      const int32_t* scores = problem_.rows[row];
      const bool row_gaps = kMode != XDropMode::kRestricted || row % kRestrictedMultiple == 0;
      if (!(row_gaps ? fill_row<true>(row, last_column, scores)
                     : fill_row<false>(row, last_column, scores))) {
        break;
      }
      if (best_ > highest_best_) rebase();
    }
    if (score_too_high_) return false;
    result_.score = base_ + best_;
    *result = result_;
    return true;
  }

 private:
  using Cell = typename Lanes::Cell;
  using Scores = typename Lanes::Scores;
  static constexpr int32_t kLanes = sizeof(Vector) / sizeof(Cell);
  static constexpr int32_t kHighest = std::numeric_limits<Cell>::max();
  static constexpr Cell kDead = std::numeric_limits<Cell>::min();

  static Cell* cells(uint8_t* bytes) { return reinterpret_cast<Cell*>(bytes); }

  // The lanes moved up by one; `before` gives its last one to the first.
  QUORL_AVX2_INLINE static Vector shift_up(Vector v, Vector before) {
    return _mm256_alignr_epi8(v, _mm256_permute2x128_si256(before, v, 0x21), 16 - sizeof(Cell));
  }
  QUORL_AVX2_INLINE static Vector broadcast_last(Vector v) {
    const Vector last = _mm256_permute4x64_epi64(v, 0xFF);
    return _mm256_shuffle_epi8(last, _mm256_set1_epi16(sizeof(Cell) == 1 ? 0x0707 : 0x0706));
  }
  // Each lane as high as the highest up to it.
  QUORL_AVX2_INLINE static Vector running_max(Vector v) {
    const Vector dead = Lanes::all(kDead);
    v = Lanes::running_max_of_halves(v, dead);
    const Vector lower_half = _mm256_permute2x128_si256(v, dead, 0x02);
    return Lanes::max(
        v, _mm256_shuffle_epi8(lower_half, _mm256_set1_epi16(sizeof(Cell) == 1 ? 0x0F0F : 0x0F0E)));
  }

  static bool has_column_gaps(int32_t column) {
    return kMode != XDropMode::kRestricted || column % kRestrictedMultiple == 0;
  }
  // Which columns of a block that is.
  QUORL_AVX2_INLINE static Vector gap_columns(int32_t begin) {
    constexpr int32_t kPeriod = 5 * kLanes;
    alignas(32) static constexpr auto kMasks = [] {
      std::array<Cell, kPeriod> masks{};
      for (size_t i = 0; i < masks.size(); i += kRestrictedMultiple) masks[i] = -1;
      return masks;
    }();
    return _mm256_load_si256(
        reinterpret_cast<const Vector*>(&kMasks[static_cast<size_t>(begin % kPeriod)]));
  }

  // Scalar access to one cell, for the first two rows.
  void set_cell(int32_t column, int32_t score) {
    GapDPBlock& block = blocks_[static_cast<size_t>(column / kLanes)];
    cells(block.best)[column % kLanes] = static_cast<Cell>(score - base_);
    if (has_column_gaps(column)) {
      const int32_t gap = std::max(score - base_ - problem_.gap_first, int32_t{kDead});
      cells(block.best_gap)[column % kLanes] = static_cast<Cell>(gap);
    }
  }

  // Makes the blocks up to a column ready: no live cells yet, and a copy of the letters, which need
  // not have anything readable around them.
  void prepare_blocks(int32_t column) {
    const int32_t count = problem_.column_count;
    for (; ready_ <= column / kLanes; ++ready_) {
      if (blocks_.size() <= static_cast<size_t>(ready_)) {
        blocks_.resize(2 * static_cast<size_t>(ready_) + 16);
      }
      GapDPBlock& block = blocks_[static_cast<size_t>(ready_)];
      std::fill_n(cells(block.best), kLanes, kDead);
      std::fill_n(cells(block.best_gap), kLanes, kDead);
      const int32_t begin = ready_ * kLanes;
      const int32_t from = std::max(begin, 1);
      const int32_t to = std::min(begin + kLanes - 1, count);
      if (from > begin || to < begin + kLanes - 1) std::fill_n(block.letters, kLanes, uint8_t{0});
      for (int32_t k = from; k <= to; ++k) {
        block.letters[k - begin] = problem_.columns[problem_.column_step * k];
      }
      if constexpr (kMode == XDropMode::kTraceback) {
        const auto* fence = static_cast<const uint8_t*>(
            std::memchr(block.letters, kFenceCode, static_cast<size_t>(kLanes)));
        if (fence) {
          fence_column_ =
              std::min(fence_column_, begin + static_cast<int32_t>(fence - block.letters));
        }
        if (to == count && problem_.columns[problem_.column_step * (count + 1)] == kFenceCode) {
          fence_column_ = std::min(fence_column_, count + 1);
        }
      }
    }
  }

  void fill_first_row() {
    prepare_blocks(0);
    set_cell(0, 0);
    last_live_ = 0;
    for (int32_t score = -problem_.gap_first;
         last_live_ < problem_.column_count && score >= -problem_.x_dropoff;
         score -= problem_.gap_next) {
      prepare_blocks(++last_live_);
      set_cell(last_live_, score);
      first_row_end_score_ = score;
    }
    if constexpr (kMode == XDropMode::kTraceback) {
      const auto bytes = static_cast<size_t>(last_live_ + 1);
      uint8_t* trace = memory_.state_list.reserve(bytes);
      std::fill_n(trace, bytes, uint8_t{OpDel});
      memory_.state_list.take(bytes);
      memory_.trace_rows.push_back({trace, 0});
    }
  }

  // The scores of a row for all letters.
  QUORL_AVX2_INLINE Scores load_scores(const int32_t* row) {
    const auto* from = reinterpret_cast<const Vector*>(row);
    // Rows end after 28 letters, so the last four come with four that are already there.
    const Vector last =
        _mm256_permutevar8x32_epi32(_mm256_loadu_si256(reinterpret_cast<const Vector*>(row + 20)),
                                    _mm256_setr_epi32(4, 5, 6, 7, 4, 5, 6, 7));
    const Vector low_letters = _mm256_permute4x64_epi64(
        _mm256_packs_epi32(_mm256_loadu_si256(from), _mm256_loadu_si256(from + 1)), 0xD8);
    const Vector high_letters =
        _mm256_permute4x64_epi64(_mm256_packs_epi32(_mm256_loadu_si256(from + 2), last), 0xD8);
    if (byte_mask(_mm256_cmpgt_epi16(_mm256_max_epi16(low_letters, high_letters),
                                     _mm256_set1_epi16(Lanes::kHighestScore)))) {
      score_too_high_ = true;
    }
    return Scores(low_letters, high_letters);
  }

  // The columns from first_block_ to last_column, and further as far as a gap leads. False when no
  // cell is live.
  template <bool kRowGaps>
  QUORL_AVX2 bool fill_row(int32_t row, int32_t last_column, const int32_t* score_row) {
    const Scores scores = load_scores(score_row);
    if (score_too_high_) return false;
    const Vector dead = Lanes::all(kDead);
    const Vector gap_first = Lanes::all(problem_.gap_first);
    const Vector gap_next = Lanes::all(problem_.gap_next);
    const Vector gap_over_block = Lanes::all(kLanes * problem_.gap_next);
    const Vector lane = Lanes::lane_numbers();
    const Vector gap_to_lane = gap_to_lane_vector();
    const Vector dropoff = Lanes::all(problem_.x_dropoff);
    Vector best = Lanes::all(best_);
    Vector limit = Lanes::subtract(best, dropoff);

    Vector left_block = dead;  // the previous row's scores, one block to the left
    Vector gap_before = dead;  // the best gap that leads into the block, see below
    int32_t first_live_block = -1;
    int32_t last_live = 0;

    uint8_t* trace = nullptr;
    uint8_t* trace_start = nullptr;
    if constexpr (kMode == XDropMode::kTraceback) {
      const int32_t gap_reach =
          problem_.gap_next > 0 ? problem_.x_dropoff / problem_.gap_next : problem_.column_count;
      trace = trace_start = memory_.state_list.reserve(
          static_cast<size_t>(last_column - first_block_ * kLanes + gap_reach + 3 * kLanes));
      memory_.trace_rows.push_back({trace, first_block_ * kLanes});
    }

    for (int32_t at = first_block_;; ++at) {
      const int32_t begin = at * kLanes;
      GapDPBlock& block = blocks_[static_cast<size_t>(at)];
      auto* const best_cells = reinterpret_cast<Vector*>(block.best);
      auto* const gap_cells = reinterpret_cast<Vector*>(block.best_gap);

      const Vector above = _mm256_load_si256(best_cells);
      Vector diagonal = shift_up(above, left_block);
      left_block = above;
      if (row == 1) {
        // The first row has no cell past its end from which the diagonal could go on.
        const Vector past_end =
            Lanes::greater(lane, Lanes::all(std::min(last_column - begin, kLanes)));
        diagonal = _mm256_blendv_epi8(diagonal, dead, past_end);
      }
      diagonal = Lanes::add(diagonal, scores.of(block.letters));
      const Vector column_gap = _mm256_load_si256(gap_cells);
      Vector score = Lanes::max(diagonal, column_gap);
      const Vector without_row_gap = score;
      Vector row_gap = dead;
      if constexpr (kRowGaps) {
        // Measured against a line that falls like a gap, gaps keep their height.
        const Vector opened =
            running_max(Lanes::add(Lanes::subtract(score, gap_first), gap_to_lane));
        row_gap = Lanes::max(shift_up(opened, dead), gap_before);
        row_gap = Lanes::add(Lanes::subtract(row_gap, gap_to_lane), gap_next);
        gap_before =
            Lanes::subtract(Lanes::max(broadcast_last(opened), gap_before), gap_over_block);
        score = Lanes::max(score, row_gap);
      }
      if (begin + kLanes > problem_.column_count) {
        const Vector past_end = Lanes::greater(lane, Lanes::all(problem_.column_count - begin));
        score = _mm256_blendv_epi8(score, dead, past_end);
      }

      if (byte_mask(Lanes::greater(score, best))) {
        // Each cell is held against the best one up to it.
        const Vector running = running_max(Lanes::max(score, best));
        best = broadcast_last(running);
        result_.row = row;
        result_.column =
            begin + std::countr_zero(byte_mask(Lanes::equal(score, best))) / int{sizeof(Cell)};
        limit = Lanes::subtract(running, dropoff);
      }
      const Vector dropped = Lanes::greater(limit, score);
      limit = Lanes::subtract(best, dropoff);

      const Vector opened = Lanes::subtract(score, gap_first);
      const Vector continued = Lanes::subtract(column_gap, gap_next);
      Vector next_column_gap = Lanes::max(continued, opened);
      if constexpr (kMode == XDropMode::kRestricted) {
        next_column_gap = _mm256_blendv_epi8(dead, next_column_gap, gap_columns(begin));
      }
      _mm256_store_si256(gap_cells, next_column_gap);
      _mm256_store_si256(best_cells, _mm256_blendv_epi8(score, dead, dropped));
      if (const uint32_t live = ~byte_mask(dropped)) {
        if (first_live_block < 0) first_live_block = at;
        last_live = begin + (31 - std::countl_zero(live)) / int{sizeof(Cell)};
      }

      if constexpr (kMode == XDropMode::kTraceback) {
        const Vector takes_column_gap = Lanes::greater(column_gap, diagonal);
        const Vector takes_row_gap = Lanes::greater(row_gap, without_row_gap);
        const Vector column_opens = Lanes::greater(opened, continued);
        const Vector row_opens = Lanes::greater(opened, Lanes::subtract(row_gap, gap_next));
        Vector cell = _mm256_blendv_epi8(Lanes::all(OpSub), Lanes::all(OpIns), takes_column_gap);
        cell = _mm256_andnot_si256(takes_row_gap, cell);
        cell = _mm256_or_si256(
            cell, _mm256_andnot_si256(column_opens, Lanes::all(kTraceColumnGapContinues)));
        cell = _mm256_or_si256(cell,
                               _mm256_andnot_si256(row_opens, Lanes::all(kTraceRowGapContinues)));
        Lanes::store_trace(trace, cell);
        trace += kLanes;
      }

      const int32_t next = begin + kLanes;
      if (next > last_column) {
        if (!kRowGaps || next > problem_.column_count ||
            byte_mask(Lanes::greater(limit, Lanes::add(gap_before, gap_next)))) {
          break;
        }
        prepare_blocks(next);
      }
    }

    best_ = static_cast<Cell>(_mm256_extract_epi16(best, 0));
    if constexpr (kMode == XDropMode::kTraceback) {
      memory_.state_list.take(static_cast<size_t>(trace - trace_start));
    }
    if (first_live_block < 0) return false;
    if (kMode == XDropMode::kRestricted && row == 1 && last_live == last_column) {
      last_live = extend_restricted_row(last_column);
    }
    first_block_ = first_live_block;
    last_live_ = last_live;
    return true;
  }

  // What a gap has lost from the first lane to each other one.
  QUORL_AVX2_INLINE Vector gap_to_lane_vector() const {
    alignas(32) Cell losses[kLanes];
    for (int32_t i = 0; i < kLanes; ++i) losses[i] = static_cast<Cell>(i * problem_.gap_next);
    return _mm256_load_si256(reinterpret_cast<const Vector*>(losses));
  }

  // Without row gaps the first row goes on with what the diagonal would have given past its end.
  int32_t extend_restricted_row(int32_t last_column) {
    int32_t column = last_column;
    if (column == problem_.column_count) return column;
    const uint8_t letter = problem_.columns[problem_.column_step * (column + 1)];
    for (int32_t score = first_row_end_score_ + problem_.rows[1][letter];
         column < problem_.column_count && score >= base_ + best_ - problem_.x_dropoff;
         score -= problem_.gap_next) {
      prepare_blocks(++column);
      set_cell(column, score);
    }
    return column;
  }

  // Moves the cells down, so that the best score can go on rising.
  QUORL_AVX2 void rebase() {
    const int32_t shift = std::min(best_ - lowest_best_, kHighest);
    const Vector shifts = Lanes::all(shift);
    for (int32_t at = first_block_; at < ready_; ++at) {
      GapDPBlock& block = blocks_[static_cast<size_t>(at)];
      for (uint8_t* bytes : {block.best, block.best_gap}) {
        auto* const vector = reinterpret_cast<Vector*>(bytes);
        _mm256_store_si256(vector, Lanes::subtract(_mm256_load_si256(vector), shifts));
      }
    }
    base_ += shift;
    best_ -= shift;
  }

  const XDropProblem& problem_;
  GapDPMemory& memory_;
  std::vector<GapDPBlock>& blocks_;
  XDropResult result_{};
  int32_t ready_ = 0;        // blocks that are ready for use
  int32_t first_block_ = 0;  // the first one with a live cell
  int32_t last_live_ = 0;    // the last column with one
  int32_t base_;             // what the scores of the cells are relative to
  int32_t best_;             // best score, relative to it
  int32_t lowest_best_;      // the range in which it can be at the start of a row
  int32_t highest_best_;
  int32_t first_row_end_score_ = 0;
  int32_t fence_column_ = INT32_MAX;
  bool score_too_high_ = false;
};

template <XDropMode kMode>
bool align(const XDropProblem& problem, GapDPMemory* memory, XDropResult* result) {
  if (VectorAligner<kMode, Bytes>(problem, memory).run(result)) return true;
  memory->forget_trace();
  return VectorAligner<kMode, Words>(problem, memory).run(result);
}

}  // namespace

bool xdrop_align_avx2(const XDropProblem& problem, XDropMode mode, GapDPMemory* memory,
                      XDropResult* result) {
  constexpr size_t kLettersLoaded = 28;
  if (usable_instructions < Instructions::kAvx2 || problem.rows.scores.stride < kLettersLoaded)
    return false;
  memory->forget_trace();
  switch (mode) {
    case XDropMode::kScore:
      return align<XDropMode::kScore>(problem, memory, result);
    case XDropMode::kRestricted:
      return align<XDropMode::kRestricted>(problem, memory, result);
    default:
      return align<XDropMode::kTraceback>(problem, memory, result);
  }
}

}  // namespace quorl

#else

namespace quorl {

bool xdrop_align_avx2(const XDropProblem&, XDropMode, GapDPMemory*, XDropResult*) { return false; }

}  // namespace quorl

#endif
