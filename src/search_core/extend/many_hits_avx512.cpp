// Hits are held against their diagonals sixteen at a time. One that starts an extension waits, and
// with it all later ones on its diagonal, until there are enough to be extended side by side: each
// in a byte of its own, one pair of letters a step. What a byte cannot hold goes the plain way.
#include <algorithm>
#include <array>
#include <bit>

#include "search_core/extend/many_hits.h"
#include "search_core/extend/word_lists.h"

#ifdef __x86_64__
// The compiler takes the undefined operands of some intrinsics for a mistake.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#pragma GCC diagnostic ignored "-Wuninitialized"
#include <immintrin.h>
#pragma GCC diagnostic pop

#define QUORL_AVX512 __attribute__((target("avx512f,avx512bw,avx512vl,avx512vbmi,bmi,bmi2,popcnt")))
#define QUORL_AVX512_INLINE                                                      \
  __attribute__((target("avx512f,avx512bw,avx512vl,avx512vbmi,bmi,bmi2,popcnt"), \
                 always_inline)) inline

namespace quorl {
namespace {

using Vector = __m512i;

constexpr int32_t kLanes = 64;    // bytes in a vector
constexpr int32_t kNumbers = 16;  // 32-bit numbers in a vector
// Hits that are extended together: two vectors, so that the work on one hides the other's delays.
constexpr int32_t kWaiting = 2 * kLanes;

// Up to so many hits a word it is as fast to look up each alone.
constexpr double kFewHits = 3;

constexpr size_t kLongList = 1024;  // bytes of a list that are fetched ahead

// What bytes can hold: the score of a pair of letters, so that a whole word fits, and that of an
// extension.
constexpr int32_t kHighestScore = 18;
constexpr int32_t kHighestSum = 100;

template <class T>
QUORL_AVX512_INLINE Vector load(const T* from) {
  return _mm512_load_si512(from);
}
template <class T>
QUORL_AVX512_INLINE void store(T* to, Vector v) {
  _mm512_store_si512(to, v);
}
QUORL_AVX512_INLINE Vector bytes(int32_t value) {
  return _mm512_set1_epi8(static_cast<int8_t>(value));
}
QUORL_AVX512_INLINE Vector numbers(int32_t value) { return _mm512_set1_epi32(value); }
QUORL_AVX512_INLINE Vector zero() { return _mm512_setzero_si512(); }

constexpr std::array<uint8_t, kLanes> kBackwards = [] {
  std::array<uint8_t, kLanes> places{};
  for (int32_t i = 0; i < kLanes; ++i) places[i] = static_cast<uint8_t>(kLanes - 1 - i);
  return places;
}();

// One bit for each of the waiting hits.
using HitSet = std::array<uint64_t, 2>;

// Extensions in one direction.
struct Lanes {
  Vector sum, best;
  Vector xdrop;
  Vector floor;    // a sum not above it ends the extension
  Vector letters;  // up to the best sum
  Vector stop;     // letters before the one that ended it
  __mmask64 going;

  QUORL_AVX512_INLINE void step(Vector scores, Vector place) {
    sum = _mm512_adds_epi8(sum, scores);
    letters = _mm512_mask_mov_epi8(letters, _mm512_mask_cmpgt_epi8_mask(going, sum, best), place);
    best = _mm512_mask_max_epi8(best, going, best, sum);
    going = _mm512_mask_cmplt_epi8_mask(going, _mm512_subs_epi8(best, sum), xdrop);
    going = _mm512_mask_cmpgt_epi8_mask(going, sum, floor);
    stop = _mm512_mask_mov_epi8(stop, going, place);
  }
};

template <HitRules kRules>
class alignas(kLanes) ManyHits {
 public:
  QUORL_AVX512 explicit ManyHits(PlainHitFinder<kRules>* plain);
  // Whether all scores are as small as they must be here.
  bool can_score() const { return highest_score_ <= kHighestScore; }

  // Adds the hits of successive subject words, the first one at s, that lie before `query_end`, and
  // takes them from the words' lists. A list without hits there may be left out for good.
  template <class Offset>
  QUORL_AVX512 void add_words(std::span<std::span<const Offset>> words, int32_t s,
                              int32_t query_end = INT32_MAX);
  // Adds hits of any words, one by one.
  void add(std::span<const QuorlWordHit> hits);
  void finish() {
    if (waiting_ != 0) extend_waiting();
  }

 private:
  static constexpr int32_t kSomeWait = PlainHitFinder<kRules>::kSomeWait;

  // The diagonal table as vectors.
  struct Diagonals {
    int32_t* levels;
    Vector mask, offset, window, reach;

    QUORL_AVX512_INLINE explicit Diagonals(const PlainHitFinder<kRules>& plain)
        : levels(&plain.diagonals.hit_levels.data()->value),
          mask(numbers(plain.diagonals.mask)),
          offset(numbers(2 * plain.diagonals.offset)),
          window(numbers(2 * plain.diagonals.window)),
          reach(numbers(plain.reach())) {}
    QUORL_AVX512_INLINE Vector index(Vector q, Vector s) const {
      return _mm512_and_si512(_mm512_sub_epi32(q, s), mask);
    }
    QUORL_AVX512_INLINE Vector position(Vector s) const {
      return _mm512_add_epi32(_mm512_add_epi32(s, s), offset);
    }
  };

  // Up to sixteen hits of one word, so that no two are on one diagonal.
  struct Hits {
    Vector q, s, index, level;
    __mmask16 which;

    QUORL_AVX512_INLINE Hits(const Diagonals& diagonals, Vector query_offsets, Vector at,
                             __mmask16 lanes)
        : q(query_offsets),
          s(at),
          index(diagonals.index(q, s)),
          level(_mm512_mask_i32gather_epi32(s, lanes, index, diagonals.levels, sizeof(DiagEntry))),
          which(lanes) {}
  };

  QUORL_AVX512_INLINE void add_hits(const Diagonals& diagonals, const Hits& hits, int32_t* waiting);
  QUORL_AVX512_INLINE Vector score(Vector query, Vector subject) const;
  QUORL_AVX512 void score_to_the_left();
  QUORL_AVX512 void score_to_the_right(int32_t first_lane, uint64_t which);
  QUORL_AVX512 void transpose();
  QUORL_AVX512_INLINE void skip_letters(const Vector (&count)[2]);
  // Where extensions begin: how many letters of the word each half leaves out, and the score.
  struct Seeds {
    Vector left[2], right[2], score[2];
  };
  QUORL_AVX512_INLINE void find_seeds(Seeds* seeds) const;
  QUORL_AVX512_INLINE void extend(Lanes* low, Lanes* high) const;
  QUORL_AVX512 void extend_waiting();
  QUORL_AVX512 HitSet find_first_hits(int8_t* distance, HitSet* in_hsp) const;
  QUORL_AVX512 void store_levels(const HitSet& first, const HitSet& right, const HitSet& plain,
                                 const int8_t* stop);
  void add_plainly(const HitSet& hits);

  int8_t scores_[28 * 32];            // of a query and a subject letter
  int8_t rows_[kWaiting][kLanes];     // scores along each waiting hit's diagonal
  int8_t columns_[kLanes][kWaiting];  // the same, turned
  int8_t xdrop_[kWaiting], cutoff_[kWaiting];
  int32_t q_[kWaiting], s_[kWaiting], level_[kWaiting];  // the hits, and what their diagonals held
  int32_t waiting_ = 0;
  int32_t highest_score_;
  PlainHitFinder<kRules>& plain_;
};

template <HitRules kRules>
ManyHits<kRules>::ManyHits(PlainHitFinder<kRules>* plain) : plain_(*plain) {
  const int32_t* const matrix = plain->extender.scores.matrix;
  Vector highest = zero();
  for (size_t i = 0; i < sizeof scores_; i += kNumbers) {
    const Vector scores = load(matrix + i);
    highest = _mm512_max_epi32(highest, scores);
    _mm_store_si128(reinterpret_cast<__m128i*>(scores_ + i), _mm512_cvtsepi32_epi8(scores));
  }
  highest_score_ = _mm512_reduce_max_epi32(highest);
}

template <HitRules kRules>
template <class Offset>
void ManyHits<kRules>::add_words(std::span<std::span<const Offset>> words, int32_t s,
                                 int32_t query_end) {
  const Diagonals diagonals(plain_);
  int32_t waiting = waiting_;
  for (std::span<const Offset>& offsets : words) {
    const Vector at = numbers(s++);
    const auto take_hits = [&]() QUORL_AVX512 {
      const int32_t count = static_cast<int32_t>(std::min<size_t>(offsets.size(), kNumbers));
      __mmask16 which = static_cast<__mmask16>(_bzhi_u32(0xFFFF, count));
      Vector q;
      if constexpr (sizeof(Offset) == sizeof(uint16_t)) {
        q = _mm512_cvtepu16_epi32(_mm256_maskz_loadu_epi16(which, offsets.data()));
      } else {
        q = _mm512_maskz_loadu_epi32(which, offsets.data());
        which = _mm512_mask_cmplt_epi32_mask(which, q, numbers(query_end));
      }
      offsets = offsets.subspan(_mm_popcnt_u32(which));
      return Hits(diagonals, q, at, which);
    };
    for (bool more = !offsets.empty(); more;) {
      const Hits hits = take_hits();
      more = hits.which == 0xFFFF && !offsets.empty();
      // To look up more before these are stored hides half of the delay.
      if (more && waiting <= kWaiting - 3 * kNumbers) {
        const Hits next = take_hits();
        more = next.which == 0xFFFF && !offsets.empty();
        add_hits(diagonals, hits, &waiting);
        add_hits(diagonals, next, &waiting);
      } else {
        add_hits(diagonals, hits, &waiting);
      }
    }
    if constexpr (sizeof(Offset) > sizeof(uint16_t)) prefetch(offsets.data(), kLongList);
  }
  waiting_ = waiting;
}

template <HitRules kRules>
void ManyHits<kRules>::add(std::span<const QuorlWordHit> hits) {
  plain_.template visit_two_hits<true>(hits, [&](const QuorlWordHit& hit, DiagEntry level) {
    if (waiting_ == kWaiting) {
      extend_waiting();
      plain_.add_two_hit({&hit, 1});
      return plain_.diagonals.at(hit);
    }
    q_[waiting_] = hit.query_offset;
    s_[waiting_] = hit.subject_offset;
    level_[waiting_++] = level.value;
    return DiagEntry{kSomeWait};
  });
}

// As PlainHitFinder::visit_two_hits.
template <HitRules kRules>
void ManyHits<kRules>::add_hits(const Diagonals& diagonals, const Hits& hits, int32_t* waiting) {
  const auto& [q, s, index, level, which] = hits;
  const Vector position = diagonals.position(s);
  const Vector behind = _mm512_add_epi32(_mm512_sub_epi32(position, level), diagonals.reach);
  // Rolled by a bit, what an extension left is larger than any reach.
  const __mmask16 extends = _mm512_mask_cmplt_epu32_mask(which, _mm512_ror_epi32(behind, 1),
                                                         _mm512_srli_epi32(diagonals.reach, 1));
  const __mmask16 waits = extends | _mm512_mask_cmpeq_epi32_mask(which, level, numbers(kSomeWait));
  const __mmask16 is_last_hit = _mm512_mask_cmpge_epi32_mask(which, behind, diagonals.reach);
  const Vector next = _mm512_mask_mov_epi32(_mm512_add_epi32(position, diagonals.window), waits,
                                            numbers(kSomeWait));
  _mm512_mask_i32scatter_epi32(diagonals.levels, is_last_hit | waits, index, next,
                               sizeof(DiagEntry));

  _mm512_storeu_si512(q_ + *waiting, _mm512_maskz_compress_epi32(waits, q));
  _mm512_storeu_si512(s_ + *waiting, _mm512_maskz_compress_epi32(waits, s));
  _mm512_storeu_si512(level_ + *waiting, _mm512_maskz_compress_epi32(waits, level));
  *waiting += _mm_popcnt_u32(waits);
  if (*waiting > kWaiting - kNumbers) [[unlikely]] {
    waiting_ = *waiting;
    extend_waiting();
    *waiting = 0;
  }
}

// How 64 pairs of letters score. Two registers hold the rows of four query letters, so the letter's
// lowest bits take part in the lookup and the others choose among its results.
template <HitRules kRules>
Vector ManyHits<kRules>::score(Vector query, Vector subject) const {
  const Vector pair =
      _mm512_or_si512(_mm512_and_si512(_mm512_slli_epi16(query, 5), bytes(3 << 5)), subject);
  const auto look_up = [&](int32_t first_letter) QUORL_AVX512 {
    const int8_t* const rows = scores_ + 32 * first_letter;
    return _mm512_permutex2var_epi8(load(rows), pair, load(rows + kLanes));
  };
  const __mmask64 odd_four = _mm512_test_epi8_mask(query, bytes(4));
  const __mmask64 odd_eight = _mm512_test_epi8_mask(query, bytes(8));
  const __mmask64 from_16 = _mm512_test_epi8_mask(query, bytes(16));
  const Vector low =
      _mm512_mask_blend_epi8(odd_eight, _mm512_mask_blend_epi8(odd_four, look_up(0), look_up(4)),
                             _mm512_mask_blend_epi8(odd_four, look_up(8), look_up(12)));
  const Vector high = _mm512_mask_blend_epi8(
      odd_eight, _mm512_mask_blend_epi8(odd_four, look_up(16), look_up(20)), look_up(24));
  return _mm512_mask_blend_epi8(from_16, low, high);
}

// From the word's last letter backwards. What lies outside the sequences ends any extension.
template <HitRules kRules>
void ManyHits<kRules>::score_to_the_left() {
  const int32_t word_length = plain_.extender.word_length;
  const uint8_t* const query = plain_.extender.scores.query + word_length - kLanes;
  const uint8_t* const subject = plain_.extender.subject + word_length - kLanes;
  const Vector backwards = _mm512_loadu_si512(kBackwards.data());
  for (int32_t i = 0; i < waiting_; ++i) {
    const ptrdiff_t q = q_[i], s = s_[i];
    const ptrdiff_t room = std::min(q, s) + word_length;
    const __mmask64 inside = room >= kLanes ? ~0ull : ~(~0ull >> room);
    const Vector scores = score(_mm512_maskz_loadu_epi8(inside, query + q),
                                _mm512_maskz_loadu_epi8(inside, subject + s));
    store(rows_[i], _mm512_permutexvar_epi8(backwards,
                                            _mm512_mask_mov_epi8(bytes(INT8_MIN), inside, scores)));

    const QuorlUngappedCutoffs& limits = plain_.cutoffs(q_[i]);
    const bool fits = limits.xdrop <= kHighestSum;
    xdrop_[i] = static_cast<int8_t>(fits ? limits.xdrop : 1);
    cutoff_[i] = static_cast<int8_t>(fits ? std::min(limits.cutoff_score, kHighestSum) : 0);
  }
}

// From the word's first letter on.
template <HitRules kRules>
void ManyHits<kRules>::score_to_the_right(int32_t first_lane, uint64_t which) {
  const auto& extender = plain_.extender;
  for (; which != 0; which &= which - 1) {
    const int32_t i = first_lane + static_cast<int32_t>(_tzcnt_u64(which));
    const ptrdiff_t q = q_[i], s = s_[i];
    const ptrdiff_t room = std::min(extender.query_length - q, extender.subject_length - s);
    const __mmask64 inside = room >= kLanes ? ~0ull : (1ull << room) - 1;
    const Vector scores = score(_mm512_maskz_loadu_epi8(inside, extender.scores.query + q),
                                _mm512_maskz_loadu_epi8(inside, extender.subject + s));
    store(rows_[i], _mm512_mask_mov_epi8(bytes(INT8_MIN), inside, scores));
  }
}

template <HitRules kRules>
void ManyHits<kRules>::transpose() {
  constexpr int32_t kBlock = 16;  // rows whose quarters become columns by four perfect shuffles
  alignas(kLanes) Vector blocks[kWaiting / kBlock][kBlock];
  for (int32_t block = 0; block * kBlock < waiting_; ++block) {
    Vector rows[kBlock], mixed[kBlock];
#pragma GCC unroll 16
    for (int32_t i = 0; i < kBlock; ++i) rows[i] = load(rows_[block * kBlock + i]);
#pragma GCC unroll 4
    for (int32_t shuffle = 0; shuffle < 4; ++shuffle) {
#pragma GCC unroll 8
      for (int32_t i = 0; i < kBlock / 2; ++i) {
        mixed[2 * i] = _mm512_unpacklo_epi8(rows[i], rows[i + kBlock / 2]);
        mixed[2 * i + 1] = _mm512_unpackhi_epi8(rows[i], rows[i + kBlock / 2]);
      }
#pragma GCC unroll 16
      for (int32_t i = 0; i < kBlock; ++i) rows[i] = mixed[i];
    }
#pragma GCC unroll 16
    for (int32_t i = 0; i < kBlock; ++i) blocks[block][i] = rows[i];
  }
  // Four blocks make 64 lanes.
  for (int32_t lane = 0; lane < waiting_; lane += kLanes) {
    const Vector(*const four)[kBlock] = blocks + lane / kBlock;
    for (int32_t i = 0; i < kBlock; ++i) {
      const Vector a = _mm512_shuffle_i32x4(four[0][i], four[1][i], 0x44);
      const Vector b = _mm512_shuffle_i32x4(four[2][i], four[3][i], 0x44);
      const Vector c = _mm512_shuffle_i32x4(four[0][i], four[1][i], 0xEE);
      const Vector d = _mm512_shuffle_i32x4(four[2][i], four[3][i], 0xEE);
      store(columns_[i] + lane, _mm512_shuffle_i32x4(a, b, 0x88));
      store(columns_[i + kBlock] + lane, _mm512_shuffle_i32x4(a, b, 0xDD));
      store(columns_[i + 2 * kBlock] + lane, _mm512_shuffle_i32x4(c, d, 0x88));
      store(columns_[i + 3 * kBlock] + lane, _mm512_shuffle_i32x4(c, d, 0xDD));
    }
  }
}

// The first letters, which belong to the other direction, count nothing.
template <HitRules kRules>
void ManyHits<kRules>::skip_letters(const Vector (&count)[2]) {
  for (int32_t i = 0; i < plain_.extender.word_length; ++i) {
    for (int32_t half = 0; half < 2; ++half) {
      int8_t* const column = columns_[i] + half * kLanes;
      const __mmask64 counts = _mm512_cmple_epi8_mask(count[half], bytes(i));
      store(column, _mm512_maskz_mov_epi8(counts, load(column)));
    }
  }
}

template <HitRules kRules>
void ManyHits<kRules>::extend(Lanes* low, Lanes* high) const {
  Lanes a = *low, b = *high;
  Vector place = zero();
  for (int32_t i = 0; i < kLanes && (a.going | b.going) != 0; i += 8) {
#pragma GCC unroll 8
    for (int32_t k = i; k < i + 8; ++k) {
      place = _mm512_add_epi8(place, bytes(1));
      a.step(load(columns_[k]), place);
      b.step(load(columns_[k] + kLanes), place);
    }
  }
  *low = a;
  *high = b;
}

// As Extender::two_hit.
template <HitRules kRules>
void ManyHits<kRules>::find_seeds(Seeds* seeds) const {
  const int32_t word_length = plain_.extender.word_length;
  const Vector word = bytes(word_length);
  for (int32_t half = 0; half < 2; ++half) {
    Vector sum = zero(), best = zero();
    if constexpr (kRules == HitRules::kOlder) {
      Vector skipped = zero(), first = word, end = zero();
      for (int32_t i = 0; i < word_length; ++i) {
        sum = _mm512_adds_epi8(sum, load(columns_[i] + half * kLanes));
        const __mmask64 is_best = _mm512_cmpgt_epi8_mask(sum, best);
        first = _mm512_mask_mov_epi8(first, is_best, bytes(i + 1));
        end = _mm512_mask_mov_epi8(end, is_best, skipped);
        best = _mm512_max_epi8(best, sum);
        const __mmask64 goes_on = _mm512_cmpgt_epi8_mask(sum, zero());
        sum = _mm512_maskz_mov_epi8(goes_on, sum);
        skipped = _mm512_mask_mov_epi8(bytes(i + 1), goes_on, skipped);
      }
      seeds->left[half] = first;
      seeds->right[half] = _mm512_sub_epi8(word, end);
      seeds->score[half] = best;
    } else {
      Vector seed = zero();
      for (int32_t i = 1; i <= word_length; ++i) {
        sum = _mm512_adds_epi8(sum, load(columns_[word_length - i] + half * kLanes));
        seed = _mm512_mask_mov_epi8(seed, _mm512_cmpgt_epi8_mask(sum, best), bytes(i));
        best = _mm512_max_epi8(best, sum);
      }
      seeds->left[half] = _mm512_sub_epi8(word, seed);
      seeds->right[half] = seed;
      seeds->score[half] = zero();
    }
  }
}

template <HitRules kRules>
void ManyHits<kRules>::extend_waiting() {
  alignas(kLanes) int8_t distance[kWaiting];
  HitSet in_hsp = {};
  const HitSet first = find_first_hits(distance, &in_hsp);

  score_to_the_left();
  transpose();
  Seeds seeds;
  find_seeds(&seeds);
  const auto& [left, skipped, score] = seeds;
  skip_letters(left);
  Lanes low = {score[0], score[0], load(xdrop_), bytes(INT8_MIN), left[0], zero(), first[0]};
  Lanes high = {score[1], score[1], load(xdrop_ + kLanes), bytes(INT8_MIN), left[1],
                zero(),   first[1]};
  extend(&low, &high);

  // What may be worth keeping, or is too long for a row, is left to the plain finder.
  const Vector cutoff[2] = {load(cutoff_), load(cutoff_ + kLanes)};
  HitSet plain = {
      first[0] & (low.going | in_hsp[0] | _mm512_cmpge_epi8_mask(low.best, cutoff[0])),
      first[1] & (high.going | in_hsp[1] | _mm512_cmpge_epi8_mask(high.best, cutoff[1]))};
  // Only a left half that reaches the last hit is worth a right one.
  const HitSet right = {
      _mm512_mask_cmpge_epi8_mask(first[0] & ~plain[0], low.letters, load(distance)),
      _mm512_mask_cmpge_epi8_mask(first[1] & ~plain[1], high.letters, load(distance + kLanes))};
  score_to_the_right(0, right[0]);
  score_to_the_right(kLanes, right[1]);
  transpose();
  skip_letters(skipped);
  low = {low.best, low.best, low.xdrop, zero(), skipped[0], zero(), right[0]};
  high = {high.best, high.best, high.xdrop, zero(), skipped[1], zero(), right[1]};
  extend(&low, &high);
  plain[0] |= right[0] & (low.going | _mm512_cmpge_epi8_mask(low.best, cutoff[0]));
  plain[1] |= right[1] & (high.going | _mm512_cmpge_epi8_mask(high.best, cutoff[1]));

  alignas(kLanes) int8_t stop[kWaiting];
  store(stop, kRules == HitRules::kOlder ? low.letters : low.stop);
  store(stop + kLanes, kRules == HitRules::kOlder ? high.letters : high.stop);
  store_levels(first, right, plain, stop);
  add_plainly(plain);
  const HitSet all = {~0ull >> (kLanes - std::min(waiting_, kLanes)),
                      waiting_ <= kLanes ? 0 : ~0ull >> (kWaiting - waiting_)};
  add_plainly({all[0] & ~first[0], all[1] & ~first[1]});
  plain_.counts.extended +=
      _mm_popcnt_u64(first[0] & ~plain[0]) + _mm_popcnt_u64(first[1] & ~plain[1]);
  waiting_ = 0;
}

// Those that found their diagonal free, how far left an extension must reach, and, with kOlder,
// whether there is to be one. The others come after them.
template <HitRules kRules>
HitSet ManyHits<kRules>::find_first_hits(int8_t* distance, HitSet* in_hsp) const {
  const Diagonals diagonals(plain_);
  HitSet first = {};
  for (int32_t i = 0; i < waiting_; i += kNumbers) {
    const Vector level = load(level_ + i);
    const auto waits = static_cast<__mmask16>(_bzhi_u32(0xFFFF, std::min(waiting_ - i, kNumbers)));
    const uint64_t is_first = _mm512_mask_cmpneq_epi32_mask(waits, level, numbers(kSomeWait));
    first[i / kLanes] |= is_first << i % kLanes;
    const Vector s = load(s_ + i), position = diagonals.position(s);
    const Vector twice = _mm512_sub_epi32(_mm512_add_epi32(position, diagonals.window), level);
    Vector letters = _mm512_srai_epi32(twice, 1);
    if constexpr (kRules == HitRules::kOlder) {
      letters = _mm512_add_epi32(letters, numbers(1));
      const Vector hsp_end =
          _mm512_mask_i32gather_epi32(s, waits, diagonals.index(load(q_ + i), s),
                                      plain_.diagonals.hsp_ends.data(), sizeof(int32_t));
      const uint64_t lies_inside =
          _mm512_mask_cmplt_epi32_mask(waits, _mm512_srai_epi32(position, 1), hsp_end);
      (*in_hsp)[i / kLanes] |= lies_inside << i % kLanes;
    }
    _mm_store_si128(reinterpret_cast<__m128i*>(distance + i), _mm512_cvtsepi32_epi8(letters));
  }
  return first;
}

// What the extensions leave on their diagonals, as PlainHitFinder::extend_two_hit. The plain finder
// gets its ones as they were.
template <HitRules kRules>
void ManyHits<kRules>::store_levels(const HitSet& first, const HitSet& right, const HitSet& plain,
                                    const int8_t* stop) {
  const Diagonals diagonals(plain_);
  const Vector word_length = numbers(plain_.extender.word_length);
  for (int32_t i = 0; i < waiting_; i += kNumbers) {
    const auto part = [&](const HitSet& hits) {
      return static_cast<__mmask16>(hits[i / kLanes] >> i % kLanes);
    };
    const Vector s = load(s_ + i);
    const Vector position = diagonals.position(s);
    const Vector letters = _mm512_sub_epi32(
        _mm512_cvtepi8_epi32(_mm_load_si128(reinterpret_cast<const __m128i*>(stop + i))),
        word_length);
    const Vector index = diagonals.index(load(q_ + i), s);
    Vector level = _mm512_add_epi32(position, diagonals.window);
    if constexpr (kRules == HitRules::kOlder) {
      const Vector end =
          _mm512_add_epi32(_mm512_srai_epi32(position, 1), _mm512_add_epi32(letters, numbers(1)));
      level = _mm512_mask_mov_epi32(level, part(right), zero());
      _mm512_mask_i32scatter_epi32(plain_.diagonals.hsp_ends.data(),
                                   static_cast<__mmask16>(part(right) & ~part(plain)), index, end,
                                   sizeof(int32_t));
    } else {
      const Vector end = _mm512_add_epi32(position, _mm512_add_epi32(letters, letters));
      level = _mm512_mask_or_epi32(level, part(right), end, numbers(1));
    }
    level = _mm512_mask_mov_epi32(level, part(plain), load(level_ + i));
    _mm512_mask_i32scatter_epi32(diagonals.levels, part(first), index, level, sizeof(DiagEntry));
  }
}

template <HitRules kRules>
void ManyHits<kRules>::add_plainly(const HitSet& hits) {
  for (int32_t half = 0; half < 2; ++half) {
    for (uint64_t rest = hits[half]; rest != 0; rest &= rest - 1) {
      const int32_t i = half * kLanes + std::countr_zero(rest);
      const QuorlWordHit hit = {q_[i], s_[i]};
      plain_.add_two_hit({&hit, 1});
    }
  }
}

}  // namespace

template <HitRules kRules>
bool find_many_hits_avx512(const LookupTableWrap* lookup_wrap, const QuorlSequenceBlk* subject,
                           std::span<QuorlWordHit> buffer, PlainHitFinder<kRules>* finder) {
  ManyHits<kRules> many(finder);
  if (!many.can_score()) return false;
  const auto& table = *lookup_table<QuorlAaLookupTable>(lookup_wrap);
  if (static_cast<double>(table.offset_count) / table.backbone_size < kFewHits) {
    for (int32_t offset = 0; offset <= subject->length - table.word_length;) {
      const int32_t count = table.scan_routine(lookup_wrap, subject, &offset, buffer.data(),
                                               static_cast<int32_t>(buffer.size()));
      finder->counts.found += count;
      many.add(buffer.first(count));
    }
    many.finish();
  } else if (table.cell_width == eNarrowCells) {
    find_in_words(table.narrow, table, subject, finder, &many);
  } else {
    find_in_words(table.wide, table, subject, finder, &many);
  }
  return true;
}
template bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*,
                                    std::span<QuorlWordHit>, PlainHitFinder<HitRules::kCore>*);
template bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*,
                                    std::span<QuorlWordHit>, PlainHitFinder<HitRules::kOlder>*);

}  // namespace quorl

#else

namespace quorl {
template <HitRules kRules>
bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*, std::span<QuorlWordHit>,
                           PlainHitFinder<kRules>*) {
  return false;
}
template bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*,
                                    std::span<QuorlWordHit>, PlainHitFinder<HitRules::kCore>*);
template bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*,
                                    std::span<QuorlWordHit>, PlainHitFinder<HitRules::kOlder>*);
}  // namespace quorl

#endif
