// How it works
//
// A word hit is extended when another one lies shortly before it on its diagonal. Few hits have
// such a neighbour, so they are looked for with bits: each subject word has a row with a bit for
// every query offset that it hits. Rotated by the word's place in the subject, the bits of one
// diagonal stand below each other, and a hit has a neighbour when its bit is also set in one of the
// rows before. Long queries, whose rows would not fit into the cache, do the same with a number for
// each diagonal.
//
// This finds some hits too many and knows nothing of earlier extensions. That is put right at the
// end: for each candidate the 64 letter pairs up to its word are scored at once, which gives both
// the extension to the left and all word hits there, and with these the state of the diagonal is
// brought up to date. Nothing before that last step depends on the outcome of another candidate, so
// the processor works on several of them at a time.
#include "search_core/extend/protein_hits_avx512.h"

#include <algorithm>
#include <array>
#include <bit>
#include <vector>

#include "search_core/extend/protein_extender.h"

#ifdef __x86_64__
// The compiler takes the undefined operands of some intrinsics for a mistake.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#pragma GCC diagnostic ignored "-Wuninitialized"
#include <immintrin.h>
#pragma GCC diagnostic pop

#define QUORL_AVX512                                                                               \
  __attribute__((                                                                                  \
      target("avx512f,avx512bw,avx512dq,avx512vl,avx512vbmi,avx512vbmi2,avx512vpopcntdq,bmi,bmi2," \
             "lzcnt,popcnt")))
#define QUORL_AVX512_INLINE QUORL_AVX512 __attribute__((always_inline)) inline

namespace quorl {
namespace {

using Vector = __m512i;

constexpr int32_t kWordLength = VectorWords::kWordLength;
constexpr int32_t kLanes = 64;  // letter pairs that are scored at a time
constexpr uint64_t kAllLanes = ~uint64_t{0};

// Sums are kept in bytes. Below these limits none that matters can overflow.
constexpr int32_t kHighestSum = 84;
constexpr int32_t kHighestXdrop = 42;

alignas(64) constexpr std::array<uint8_t, kLanes> kLaneNumbers = [] {
  std::array<uint8_t, kLanes> numbers{};
  for (int32_t i = 0; i < kLanes; ++i) numbers[i] = static_cast<uint8_t>(i);
  return numbers;
}();

QUORL_AVX512_INLINE Vector lane_numbers() { return _mm512_load_si512(kLaneNumbers.data()); }
QUORL_AVX512_INLINE Vector all(int32_t value) { return _mm512_set1_epi8(static_cast<char>(value)); }

// Lane i becomes lane i + count of the source; zeros follow.
template <int kCount>
QUORL_AVX512_INLINE Vector move_down(Vector v) {
  return _mm512_maskz_permutexvar_epi8(kAllLanes >> kCount,
                                       _mm512_add_epi8(lane_numbers(), all(kCount)), v);
}

QUORL_AVX512_INLINE uint64_t lanes_from(int32_t lane) {
  return lane < kLanes ? kAllLanes << lane : 0;
}

// a or b. The compiler would often take a branch for the usual way to write it.
inline int32_t choose(bool condition, int32_t a, int32_t b) {
  return b ^ ((a ^ b) & -static_cast<int32_t>(condition));
}

struct Sum {
  QUORL_AVX512_INLINE static Vector of(Vector a, Vector b) { return _mm512_adds_epi8(a, b); }
};
struct Maximum {  // of numbers from 0 on
  QUORL_AVX512_INLINE static Vector of(Vector a, Vector b) { return _mm512_max_epi8(a, b); }
};

// Each lane joined with all before it in its quarter.
template <class Join>
QUORL_AVX512_INLINE Vector running(Vector v) {
  v = Join::of(v, _mm512_bslli_epi128(v, 1));
  v = Join::of(v, _mm512_bslli_epi128(v, 2));
  v = Join::of(v, _mm512_bslli_epi128(v, 4));
  return Join::of(v, _mm512_bslli_epi128(v, 8));
}

using FourBytes = uint32_t;  // the first one lowest

// A byte for each quarter of the lanes.
QUORL_AVX512_INLINE Vector each_quarter(const FourBytes& bytes) {
  const Vector quarter = _mm512_srli_epi16(_mm512_and_si512(lane_numbers(), all(0x30)), 4);
  return _mm512_shuffle_epi8(_mm512_set1_epi32(static_cast<int32_t>(bytes)), quarter);
}

// A word hit with another one on its diagonal that may be near enough.
struct Candidate {
  int32_t q;
  int32_t s;
};

// An extension to one side.
struct Side {
  uint8_t score;   // best sum, the starting one included
  uint8_t length;  // letters up to it
  uint8_t tried;   // letters looked at before the one that ended it
  bool is_beyond;  // too long or too good for this form
};

// What is known of a candidate before its diagonal is looked at.
struct LeftSide {
  uint64_t word_hits;   // on the diagonal: bit 61 is the candidate, bit 61 - i lies i before it
  uint8_t seed_length;  // the extension starts behind the best beginning of the word
  uint8_t xdrop;
  Side side;
};
constexpr int32_t kCandidateBit = kLanes - kWordLength;

class Finder {
 public:
  explicit Finder(const TwoHitSearch& search)
      : search_(search),
        words_(search.words),
        query_(search.query->sequence),
        subject_(search.subject->sequence),
        window_(search.diagonals->window),
        lowest_cutoff_(search.lowest_cutoff),
        extender_{LetterScores{search.matrix.first, query_}, subject_, search.subject->length,
                  search.query->length, kWordLength} {}

  // Finds the word hits by rows of bits; returns how many.
  QUORL_AVX512 int64_t scan();
  // Takes word hits in the order of the subject.
  QUORL_AVX512 void take(std::span<const QuorlWordHit> hits);

  int64_t extended() const { return extended_; }

 private:
  static constexpr int32_t kBatch = 256;       // candidates that are extended together
  static constexpr int32_t kStripGroups = 16;  // groups of rows that are scanned at a time

  template <int32_t kBlocks>
  QUORL_AVX512 int64_t scan_blocks();
  QUORL_AVX512_INLINE void take_row(Vector near, int32_t s, int32_t block);

  QUORL_AVX512 void extend_candidates();
  QUORL_AVX512_INLINE Vector pair_scores(Vector query_letters, Vector subject_letters) const;
  QUORL_AVX512_INLINE uint64_t indexed_up_to(int32_t q) const;
  QUORL_AVX512_INLINE Vector pairs_before(const Candidate& candidate, LeftSide* left) const;
  QUORL_AVX512_INLINE Vector pairs_after(const Candidate& candidate, const LeftSide& left) const;
  template <bool kToTheRight>
  QUORL_AVX512_INLINE static void extend_four(const Vector* rows, const FourBytes& starts,
                                              const FourBytes& xdrops, Side* const* sides);
  struct State {
    int32_t position;  // of the last hit, or the end of its extension
    bool is_extended;
  };
  QUORL_AVX512_INLINE State state_before(const DiagEntry& level, int32_t position,
                                         uint64_t word_hits) const;
  QUORL_AVX512_INLINE void resolve(const Candidate& candidate, const LeftSide& left,
                                   const Side& right);
  // A later hit counts again from the end of the extension on.
  int32_t after_extension(int32_t last_subject, int32_t s) const {
    return std::max(last_subject - kWordLength, s) + 1 + search_.diagonals->offset;
  }
  [[gnu::noinline]] DiagEntry extend_exactly(const Candidate& candidate, int32_t first_end);

  const TwoHitSearch& search_;
  const VectorWords& words_;
  const uint8_t* query_;
  const uint8_t* subject_;
  int32_t window_;
  int32_t lowest_cutoff_;
  Extender<LetterScores> extender_;
  int64_t extended_ = 0;
  int32_t count_ = 0;
  std::array<Candidate, kBatch + 3> candidates_;
  std::array<LeftSide, kBatch + 3> left_;
  std::array<Side, kBatch> right_;  // of those that may go on to the right
};

// The table of scores has 32 x 32 bytes: eight pairs of registers, of which the query letter's high
// bits choose one.
Vector Finder::pair_scores(Vector query_letters, Vector subject_letters) const {
  const Vector in_pair = _mm512_or_si512(
      _mm512_slli_epi16(_mm512_and_si512(query_letters, all(3)), VectorWords::kLetterBits),
      subject_letters);
  Vector found[8];
#pragma GCC unroll 8
  for (int32_t i = 0; i < 8; ++i) {
    const int8_t* const pair = &words_.scores[i * 128];
    found[i] =
        _mm512_permutex2var_epi8(_mm512_loadu_si512(pair), in_pair, _mm512_loadu_si512(pair + 64));
  }
  const uint64_t bit_2 = _mm512_test_epi8_mask(query_letters, all(4));
  const uint64_t bit_3 = _mm512_test_epi8_mask(query_letters, all(8));
  const uint64_t bit_4 = _mm512_test_epi8_mask(query_letters, all(16));
  for (int32_t i = 0; i < 4; ++i) {
    found[i] = _mm512_mask_blend_epi8(bit_2, found[2 * i], found[2 * i + 1]);
  }
  for (int32_t i = 0; i < 2; ++i) {
    found[i] = _mm512_mask_blend_epi8(bit_3, found[2 * i], found[2 * i + 1]);
  }
  return _mm512_mask_blend_epi8(bit_4, found[0], found[1]);
}

// Bit i: whether the word at q - 61 + i was indexed.
uint64_t Finder::indexed_up_to(int32_t q) const {
  const uint32_t first = q - kCandidateBit + 64;
  const uint64_t* const bits = &words_.indexed[first / 64];
  return bits[0] >> first % 64 | bits[1] << 1 << (63 - first % 64);
}

// The scores of the 64 letter pairs that end with the candidate's word, the last one first and from
// the end of the seed on. `left` receives what they tell about the words.
Vector Finder::pairs_before(const Candidate& candidate, LeftSide* left) const {
  const auto [q, s] = candidate;
  // Lanes before either sequence's start score the lowest.
  const uint64_t inside = kAllLanes << std::max(kCandidateBit - std::min(q, s), 0);
  const Vector query = _mm512_maskz_loadu_epi8(inside, query_ + q - kCandidateBit);
  const Vector subject = _mm512_maskz_loadu_epi8(inside, subject_ + s - kCandidateBit);
  const Vector scores = pair_scores(query, subject);

  const Vector word_scores =
      _mm512_adds_epi8(_mm512_adds_epi8(scores, move_down<1>(scores)), move_down<2>(scores));
  const uint64_t equal = _mm512_mask_cmpeq_epi8_mask(inside, query, subject);
  left->word_hits = (_mm512_cmpge_epi8_mask(word_scores, all(words_.threshold)) |
                     (equal & equal >> 1 & equal >> 2)) &
                    indexed_up_to(q);

  // The sum decides, then the shorter seed: both in one number, because a branch would be a guess.
  const auto word =
      static_cast<uint32_t>(_mm_extract_epi32(_mm512_extracti32x4_epi32(scores, 3), 3));
  int32_t sum = 0;
  int32_t best = kWordLength;
#pragma GCC unroll 3
  for (int32_t i = 1; i <= kWordLength; ++i) {
    sum += static_cast<int8_t>(word >> 8 * i);
    best = std::max(best, 4 * sum + kWordLength - i);
  }
  left->seed_length = static_cast<uint8_t>(kWordLength - best % 4);
  const Vector backwards =
      _mm512_sub_epi8(all(kCandidateBit + left->seed_length - 1), lane_numbers());
  return _mm512_permutexvar_epi8(backwards, scores);
}

// The scores of the 64 letter pairs behind the candidate's seed.
Vector Finder::pairs_after(const Candidate& candidate, const LeftSide& left) const {
  const int32_t q = candidate.q + left.seed_length;
  const int32_t s = candidate.s + left.seed_length;
  const int32_t room = std::min({search_.query->length - q, search_.subject->length - s, kLanes});
  const uint64_t inside = _bzhi_u64(kAllLanes, room);
  return pair_scores(_mm512_maskz_loadu_epi8(inside, query_ + q),
                     _mm512_maskz_loadu_epi8(inside, subject_ + s));
}

// Extends four candidates along their rows of scores, from the given sums on. Each has a quarter of
// the lanes and takes 16 letters at a time. To the right a sum that falls to 0 ends the extension,
// too.
template <bool kToTheRight>
void Finder::extend_four(const Vector* rows, const FourBytes& starts, const FourBytes& xdrops,
                         Side* const* sides) {
  constexpr int32_t steps = 3;
  const Vector quarters[] = {
      _mm512_shuffle_i32x4(rows[0], rows[1], 0x44), _mm512_shuffle_i32x4(rows[2], rows[3], 0x44),
      _mm512_shuffle_i32x4(rows[0], rows[1], 0xEE), _mm512_shuffle_i32x4(rows[2], rows[3], 0xEE)};
  const Vector letters[steps] = {_mm512_shuffle_i32x4(quarters[0], quarters[1], 0x88),
                                 _mm512_shuffle_i32x4(quarters[0], quarters[1], 0xDD),
                                 _mm512_shuffle_i32x4(quarters[2], quarters[3], 0x88)};
  const Vector xdrop = each_quarter(xdrops);
  Vector sum = each_quarter(starts);
  Vector best = sum;
  alignas(64) uint8_t bests[steps][4][16];
  uint64_t ends[steps];     // letters that end an extension
  uint64_t records[steps];  // letters that give a new best sum
#pragma GCC unroll 3
  for (int32_t i = 0; i < steps; ++i) {
    const Vector sums = _mm512_adds_epi8(running<Sum>(letters[i]), sum);
    const Vector best_so_far = running<Maximum>(_mm512_max_epi8(sums, best));
    ends[i] = _mm512_cmpge_epi8_mask(_mm512_subs_epi8(best_so_far, sums), xdrop);
    if (kToTheRight) ends[i] |= _mm512_cmple_epi8_mask(sums, _mm512_setzero_si512());
    records[i] = _mm512_cmpgt_epi8_mask(sums, _mm512_alignr_epi8(best_so_far, best, 15));
    _mm512_store_si512(bests[i], best_so_far);
    sum = _mm512_shuffle_epi8(sums, all(15));
    best = _mm512_shuffle_epi8(best_so_far, all(15));
  }
  for (int32_t i = 0; i < 4; ++i) {
    const auto of_candidate = [i](const uint64_t* masks) {
      return (masks[0] >> 16 * i & 0xFFFF) | (masks[1] >> 16 * i & 0xFFFF) << 16 |
             (masks[2] >> 16 * i & 0xFFFF) << 32;
    };
    constexpr int32_t last = 16 * steps - 1;
    const int32_t end = std::countr_zero(of_candidate(ends) | uint64_t{1} << last);
    const uint64_t before_end = (uint64_t{2} << end) - 1;
    Side& side = *sides[i];
    side.score = bests[end / 16][i][end % 16];
    side.length = static_cast<uint8_t>(std::bit_width(of_candidate(records) & before_end));
    side.tried = static_cast<uint8_t>(end);
    side.is_beyond =
        (end == last) | (side.score > kHighestSum) | ((xdrops >> 8 * i & 0xFF) > kHighestXdrop);
  }
}

// The diagonal's state before the candidate. The word hits since the last candidate were no
// candidates themselves: the first of them counts, unless it overlaps the last hit or lies in its
// extension, and likewise the first one a whole window later.
Finder::State Finder::state_before(const DiagEntry& level, int32_t position,
                                   uint64_t word_hits) const {
  const State last = {level.last_hit, level.flag != 0};
  const int32_t lowest = position - kCandidateBit;  // the position of bit 0
  const int32_t from =
      std::max(last.position + choose(last.is_extended, 0, kWordLength), position - window_ - 1);
  const uint64_t since = _bzhi_u64(word_hits, kCandidateBit) & lanes_from(from - lowest);
  const int32_t first = std::countr_zero(since);
  const uint64_t later = since & lanes_from(first + window_);
  const int32_t newest = lowest + choose(later != 0, std::countr_zero(later), first);
  return {choose(since != 0, newest, last.position), last.is_extended && since == 0};
}

// The rules of the two-hit method, for one word hit after the other. Nearly everything is a toss-up
// here, so all of it is computed and then chosen from, without branches.
void Finder::resolve(const Candidate& candidate, const LeftSide& left, const Side& right) {
  const auto [q, s] = candidate;
  const int32_t offset = search_.diagonals->offset;
  const int32_t position = s + offset;
  DiagEntry& level = search_.diagonals->hit_levels[(q - s) & search_.diagonals->mask];
  const State before = state_before(level, position, left.word_hits);
  const int32_t distance = position - before.position;
  const bool is_extended = !before.is_extended & (distance >= kWordLength) & (distance < window_);
  extended_ += is_extended;

  // The extension to the left must reach the end of the hit before.
  const bool to_the_right =
      is_extended & (left.side.length >= left.seed_length + distance - kWordLength);
  const bool is_last_hit = is_extended | (distance >= choose(before.is_extended, 0, window_));
  const int32_t last_hit = choose(is_last_hit, position, before.position);
  const int32_t extension_end = after_extension(s + left.seed_length + right.tried, s);
  level = {choose(to_the_right, extension_end, last_hit),
           to_the_right || (before.is_extended && !is_last_hit)};

  const int32_t score = choose(to_the_right, right.score, left.side.score);
  const bool is_beyond = left.side.is_beyond | (to_the_right & right.is_beyond);
  if (is_extended & (is_beyond | (score >= lowest_cutoff_))) [[unlikely]] {
    level = extend_exactly(candidate, before.position - offset + kWordLength);
  }
}

DiagEntry Finder::extend_exactly(const Candidate& candidate, int32_t first_end) {
  const auto [q, s] = candidate;
  const QuorlUngappedCutoffs& cutoffs = search_.cutoffs(q);
  const Extension extension = extender_.two_hit(q, s, first_end, cutoffs.xdrop);
  if (extension.hit.score >= cutoffs.cutoff_score) {
    QUORL_SaveInitialHit(search_.init_hits, q, s, extension.hit);
  }
  if (extension.to_the_right) return {after_extension(extension.last_subject, s), 1};
  return {s + search_.diagonals->offset, 0};
}

void Finder::extend_candidates() {
  if (count_ == 0) return;
  // The last group of four is filled up with what lies behind; nobody looks at the outcome.
  for (int32_t i = 0; i < 3; ++i) candidates_[count_ + i] = candidates_[0];
  for (int32_t i = 0; i < count_; i += 4) {
    Vector rows[4];
    FourBytes xdrops = 0;
    Side* sides[4];
    for (int32_t k = 0; k < 4; ++k) {
      rows[k] = pairs_before(candidates_[i + k], &left_[i + k]);
      const int32_t xdrop = std::clamp(search_.cutoffs(candidates_[i + k].q).xdrop, 0, 127);
      xdrops |= xdrop << 8 * k;
      left_[i + k].xdrop = static_cast<uint8_t>(xdrop);
      sides[k] = &left_[i + k].side;
    }
    extend_four<false>(rows, {}, xdrops, sides);
  }

  // Only an extension that reaches the word before goes on to the right. The nearest one that does
  // not overlap bounds how long it must be.
  std::array<int32_t, kBatch + 3> reaching;
  int32_t reaching_count = 0;
  for (int32_t i = 0; i < count_; ++i) {
    const uint64_t before = _bzhi_u64(left_[i].word_hits, kCandidateBit - kWordLength + 1);
    const int32_t gap = kCandidateBit - kWordLength - (63 - std::countl_zero(before | 1));
    reaching[reaching_count] = i;
    reaching_count += left_[i].side.length >= left_[i].seed_length + gap;
  }
  for (int32_t i = 0; i < 3; ++i) reaching[reaching_count + i] = 0;
  for (int32_t i = 0; i < reaching_count; i += 4) {
    Vector rows[4];
    FourBytes starts = 0;
    FourBytes xdrops = 0;
    Side* sides[4];
    for (int32_t k = 0; k < 4; ++k) {
      const int32_t index = reaching[i + k];
      rows[k] = pairs_after(candidates_[index], left_[index]);
      starts |= left_[index].side.score << 8 * k;
      xdrops |= left_[index].xdrop << 8 * k;
      sides[k] = &right_[index];
    }
    extend_four<true>(rows, starts, xdrops, sides);
  }
  for (int32_t i = 0; i < count_; ++i) resolve(candidates_[i], left_[i], right_[i]);
  count_ = 0;
}

template <int32_t kBlocks>
int64_t Finder::scan_blocks() {
  const Vector one = _mm512_set1_epi64(1);
  const Vector qwords = _mm512_set_epi64(7, 6, 5, 4, 3, 2, 1, 0);
  // The hits of the last two rows overlap with a new one. The rows before them are joined in
  // groups, of which three cover the window or a little more.
  const int32_t group_size = (window_ - 1) / 3;
  const int32_t strip_size = group_size * kStripGroups;
  Vector last[kBlocks], last_but_one[kBlocks], window[kBlocks];
  Vector group[kBlocks], group_before[kBlocks], group_before_that[kBlocks];
  for (int32_t i = 0; i < kBlocks; ++i) {
    last[i] = last_but_one[i] = group_before[i] = group_before_that[i] = window[i] =
        _mm512_setzero_si512();
  }
  Vector total = _mm512_setzero_si512();
  constexpr int32_t longest_strip = (kLongestVectorWindow - 1) / 3 * kStripGroups;
  std::array<const VectorWords::Block*, longest_strip> rows;
  Vector found[longest_strip * kBlocks];  // the hits of a row that have a neighbour
  std::array<int32_t, longest_strip * kBlocks> found_at;

  const int32_t words = search_.subject->length - kWordLength + 1;
  uint32_t word = subject_[0] << VectorWords::kLetterBits | subject_[1];
  for (int32_t strip = 0; strip < words; strip += strip_size) {
    const int32_t strip_end = std::min(strip + strip_size, words);
    for (int32_t s = strip; s < strip_end; ++s) {
      word = (word << VectorWords::kLetterBits | subject_[s + 2]) & VectorWords::kWordMask;
      rows[s - strip] = &words_.rows[words_.row_of_word[word] * kBlocks];
      if constexpr (kBlocks > 1) {  // more than the second-level cache holds
        for (int32_t i = 0; i < kBlocks; ++i) __builtin_prefetch(rows[s - strip] + i);
      }
    }
    int32_t found_count = 0;
    for (int32_t start = strip; start < strip_end; start += group_size) {
      for (int32_t i = 0; i < kBlocks; ++i) group[i] = _mm512_setzero_si512();
      for (int32_t s = start; s < std::min(start + group_size, strip_end); ++s) {
        const Vector place = _mm512_set1_epi64(s);
        const Vector low = _mm512_add_epi64(qwords, _mm512_srli_epi64(place, 6));
        const Vector high = _mm512_add_epi64(low, one);
        for (int32_t i = 0; i < kBlocks; ++i) {
          const Vector hits = _mm512_load_si512(rows[s - strip] + i);
          const __mmask8 own = i == 0 ? 0xFF : 0xFE;  // the others repeat hits of the block before
          total = _mm512_add_epi64(total, _mm512_maskz_popcnt_epi64(own, hits));
          const Vector rotated = _mm512_shrdv_epi64(_mm512_permutexvar_epi64(low, hits),
                                                    _mm512_permutexvar_epi64(high, hits), place);
          const Vector near = _mm512_and_si512(rotated, _mm512_or_si512(window[i], group[i]));
          found[found_count] = near;
          found_at[found_count] = s * kBlocks + i;
          found_count += _mm512_test_epi64_mask(near, near) != 0;
          group[i] = _mm512_or_si512(group[i], last_but_one[i]);
          last_but_one[i] = last[i];
          last[i] = rotated;
        }
      }
      for (int32_t i = 0; i < kBlocks; ++i) {
        window[i] =
            _mm512_or_si512(group[i], _mm512_or_si512(group_before[i], group_before_that[i]));
        group_before_that[i] = group_before[i];
        group_before[i] = group[i];
      }
    }
    for (int32_t i = 0; i < found_count; ++i) {
      take_row(found[i], found_at[i] / kBlocks, found_at[i] % kBlocks);
    }
  }
  extend_candidates();
  return _mm512_reduce_add_epi64(total);
}

// Rows are rotated by their place: bit i of one at s stands for the query offset i + s in the
// block.
void Finder::take_row(Vector near, int32_t s, int32_t block) {
  std::array<uint64_t, VectorWords::kBlockBits / 64> bits;
  _mm512_storeu_si512(bits.data(), near);
  for (uint32_t qwords = _mm512_test_epi64_mask(near, near); qwords != 0; qwords &= qwords - 1) {
    const int32_t qword = std::countr_zero(qwords);
    for (uint64_t rest = bits[qword]; rest != 0; rest &= rest - 1) {
      const int32_t q = (qword * 64 + std::countr_zero(rest) + s) % VectorWords::kBlockBits;
      if (block > 0 && q < VectorWords::kRepeatedBits) continue;
      candidates_[count_++] = {block * VectorWords::kBlockStep + q, s};
      if (count_ == kBatch) extend_candidates();
    }
  }
}

int64_t Finder::scan() {
  switch (words_.block_count) {
    case 1:
      return scan_blocks<1>();
    case 2:
      return scan_blocks<2>();
    case 3:
      return scan_blocks<3>();
    default:
      return scan_blocks<4>();
  }
}

// Each diagonal's entry has the position of its last hit and, in the low bits, how long ago the
// first of the hits began that follow each other within the window; up to one word's length.
// Positions are cut to what is left of 16 bits, so now and then an old hit passes for a recent one.
void Finder::take(std::span<const QuorlWordHit> hits) {
  QuorlDiagTable& diagonals = *search_.diagonals;
  diagonals.recent_hits.resize(diagonals.hit_levels.size());
  uint16_t* const recent = diagonals.recent_hits.data();
  const int32_t offset = diagonals.offset;
  const int32_t mask = diagonals.mask;
  const int32_t window = window_;
  while (!hits.empty()) {
    const size_t batch = std::min(hits.size(), static_cast<size_t>(kBatch - count_));
    Candidate* next = &candidates_[count_];
    for (const auto& [q, s] : hits.first(batch)) {
      uint16_t& entry = recent[(q - s) & mask];
      const int32_t position = s + offset;
      const int32_t distance = (position - (entry >> 2)) & 0x3FFF;
      // A product, because a branch would be a guess.
      const int32_t age = std::min((entry & 3) + distance, kWordLength) * (distance < window);
      entry = static_cast<uint16_t>(position << 2 | age);
      *next = {q, s};
      next += age == kWordLength;
    }
    count_ = static_cast<int32_t>(next - candidates_.data());
    hits = hits.subspan(batch);
    if (count_ > kBatch / 2 || hits.empty()) extend_candidates();
  }
}

}  // namespace

WordHitCounts find_two_hits_avx512(const TwoHitSearch& search) {
  Finder finder(search);
  const int64_t found = finder.scan();
  return {found, finder.extended()};
}

int64_t add_two_hits_avx512(const TwoHitSearch& search, std::span<const QuorlWordHit> hits) {
  Finder finder(search);
  finder.take(hits);
  return finder.extended();
}

}  // namespace quorl

#else

namespace quorl {

// Never called: VectorWords suits no search on other processors.
WordHitCounts find_two_hits_avx512(const TwoHitSearch&) { return {}; }
int64_t add_two_hits_avx512(const TwoHitSearch&, std::span<const QuorlWordHit>) { return 0; }

}  // namespace quorl

#endif
