// Hits are held against their diagonals sixteen at a time. One that starts an extension waits, and
// with it all later ones on its diagonal, until there are enough to be extended side by side: each
// in a byte of its own, one pair of letters a step. Then the later ones are held against their
// diagonals again. Most extensions are short, so the letters are scored in blocks, and those that
// go on after a block move together. What a byte cannot hold goes the plain way.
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

#define QUORL_AVX512_TARGET \
  target("avx512f,avx512bw,avx512cd,avx512vl,avx512vbmi,avx512vbmi2,bmi,bmi2,popcnt")
#define QUORL_AVX512 __attribute__((QUORL_AVX512_TARGET))
#define QUORL_AVX512_INLINE __attribute__((QUORL_AVX512_TARGET, always_inline)) inline

namespace quorl {
namespace {

using Vector = __m512i;

constexpr int32_t kLanes = 64;     // bytes in a vector
constexpr int32_t kNumbers = 16;   // 32-bit numbers in a vector
constexpr int32_t kWaiting = 512;  // hits that are extended together
constexpr int32_t kFewWait = 16;   // fewer are faster one by one
constexpr int32_t kBlock = 16;     // letters that are scored at a time
constexpr int32_t kBlocks = 4;     // of the longest extension
static_assert(kBlock * kBlocks <= ShortRowScores::kMargin);

// Up to so many hits a word it is as fast to look up each alone.
constexpr double kFewHits = 1.5;

constexpr size_t kLongList = 1024;  // bytes of a list that are fetched ahead

// What bytes can hold: the score of a pair of letters, so that a whole word fits, and that of an
// extension.
constexpr int32_t kHighestScore = ShortRowScores::kHighestByte;
constexpr int32_t kHighestSum = 100;

template <class T>
QUORL_AVX512_INLINE Vector load(const T* from) {
  return _mm512_load_si512(from);
}
template <class T>
QUORL_AVX512_INLINE void store(T* to, Vector v) {
  _mm512_store_si512(to, v);
}
QUORL_AVX512_INLINE Vector load_numbers(const int32_t* from) { return _mm512_loadu_si512(from); }
QUORL_AVX512_INLINE Vector load_numbers(const uint16_t* from) {
  return _mm512_cvtepu16_epi32(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(from)));
}
QUORL_AVX512_INLINE Vector bytes(int32_t value) {
  return _mm512_set1_epi8(static_cast<int8_t>(value));
}
QUORL_AVX512_INLINE Vector numbers(int32_t value) { return _mm512_set1_epi32(value); }
QUORL_AVX512_INLINE Vector zero() { return _mm512_setzero_si512(); }

QUORL_AVX512_INLINE Vector join(const __m128i (&parts)[4]) {
  const __m256i low = _mm256_inserti128_si256(_mm256_castsi128_si256(parts[0]), parts[1], 1);
  const __m256i high = _mm256_inserti128_si256(_mm256_castsi128_si256(parts[2]), parts[3], 1);
  return _mm512_inserti64x4(_mm512_castsi256_si512(low), high, 1);
}

// A subject letter that no sequence has; it ends any extension.
constexpr uint8_t kOutside = 31;

// One bit for each of the waiting hits.
using HitSet = std::array<uint64_t, kWaiting / kLanes>;

// Extensions in one direction, a hit in each lane.
struct alignas(kLanes) Lanes {
  static constexpr int32_t kRoom = kWaiting + kLanes;  // whole vectors are stored
  int32_t count;
  alignas(kLanes) int32_t q[kRoom];
  alignas(kLanes) int32_t s[kRoom];
  alignas(kLanes) int8_t xdrop[kRoom];
  alignas(kLanes) int8_t sum[kRoom];
  alignas(kLanes) int8_t best[kRoom];
  alignas(kLanes) int8_t letters[kRoom];  // up to the best sum
  alignas(kLanes) int8_t stop[kRoom];     // letters before the one that ended it
  HitSet moved;                           // hits that go on in other lanes
};

// Scores sixteen successive pairs of letters for each of four hits: from query position q on, where
// `inside` says so, against subject letters that are kOutside elsewhere.
template <class Scores>
class FourBlocks;

template <>
class alignas(kLanes) FourBlocks<LetterScores> {
 public:
  QUORL_AVX512 explicit FourBlocks(const LetterScores& scores) : query_(scores.query) {
    Vector highest = zero();
    for (size_t i = 0; i < sizeof scores_; i += kNumbers) {
      const Vector numbers = load(scores.matrix + i);
      highest = _mm512_max_epi32(highest, numbers);
      _mm_store_si128(reinterpret_cast<__m128i*>(scores_ + i), _mm512_cvtsepi32_epi8(numbers));
    }
    fits_ = _mm512_reduce_max_epi32(highest) <= kHighestScore;
    for (size_t row = 0; row < sizeof scores_; row += 32) scores_[row + kOutside] = INT8_MIN;
  }
  // Whether all scores are as small as they must be here.
  bool fits() const { return fits_; }

  QUORL_AVX512_INLINE Vector operator()(const ptrdiff_t (&q)[4], const __mmask16 (&inside)[4],
                                        const __m128i (&subject)[4]) const {
    __m128i query[4];
#pragma GCC unroll 4
    for (int32_t i = 0; i < 4; ++i) query[i] = _mm_maskz_loadu_epi8(inside[i], query_ + q[i]);
    return score(join(query), join(subject));
  }

 private:
  QUORL_AVX512_INLINE Vector score(Vector query, Vector subject) const;

  int8_t scores_[28 * 32];  // of a query and a subject letter
  const uint8_t* query_;
  bool fits_;
};

template <>
class FourBlocks<ShortRowScores> {
 public:
  explicit FourBlocks(const ShortRowScores& scores) : rows_(scores.bytes) {}
  bool fits() const { return rows_ != nullptr; }

  QUORL_AVX512_INLINE Vector operator()(const ptrdiff_t (&q)[4], const __mmask16 (&)[4],
                                        const __m128i (&subject)[4]) const {
    __m128i scores[4];
#pragma GCC unroll 4
    for (int32_t i = 0; i < 4; ++i) scores[i] = score(rows_ + 32 * q[i], subject[i]);
    return join(scores);
  }

 private:
  // Two registers hold four rows, so that many letters become scores at a time.
  QUORL_AVX512_INLINE static __m128i score(const int8_t* rows, __m128i subject) {
    const auto look_up = [&](Vector pairs, __mmask64 four) QUORL_AVX512 {
      const Vector low = _mm512_loadu_si512(rows), high = _mm512_loadu_si512(rows + kLanes);
      rows += 2 * kLanes;
      return _mm512_mask2_permutex2var_epi8(low, pairs, four, high);
    };
    const __m128i row = _mm_set1_epi32(0x60402000);  // of each letter among its four
    Vector pairs = _mm512_zextsi128_si512(_mm_or_si128(subject, row));
    pairs = look_up(pairs, 0x000F);
    pairs = look_up(pairs, 0x00F0);
    pairs = look_up(pairs, 0x0F00);
    return _mm512_castsi512_si128(look_up(pairs, 0xF000));
  }

  const int8_t* rows_;
};

template <class Finder>
class alignas(kLanes) ManyHits {
 public:
  QUORL_AVX512 explicit ManyHits(Finder* plain);
  bool can_score() const { return scores_.fits(); }

  // Adds the hits of successive subject words, the first one at s, that lie before `query_end`, and
  // takes them from the words' lists. A list without hits there may be left out for good.
  template <class Offset>
  QUORL_AVX512 void add_words(std::span<std::span<const Offset>> words, int32_t s,
                              int32_t query_end = INT32_MAX);
  // Adds hits of any words, one by one.
  void add(std::span<const QuorlWordHit> hits);
  void finish();

 private:
  static constexpr int32_t kSomeWait = Finder::kSomeWait;
  static constexpr HitRules kRules = Finder::kRules;

  // The diagonal table as vectors.
  struct Diagonals {
    int32_t* levels;
    Vector mask, offset, window, reach;

    QUORL_AVX512_INLINE explicit Diagonals(const Finder& plain)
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

  // The hits of successive words, one behind the other, so that they fill whole vectors.
  template <class Offset>
  struct Row {
    static constexpr int32_t kSize = 1024;
    static constexpr int32_t kCopied = kLanes / sizeof(Offset);  // at a time
    Offset q[kSize];
    uint16_t word[kSize];  // from the first one in the row
  };
  template <class Offset>
  QUORL_AVX512 void visit(const Row<Offset>& row, int32_t length, int32_t first_word);
  QUORL_AVX512_INLINE int32_t visit(const Diagonals& diagonals, Vector q, Vector s, int32_t count,
                                    int32_t* waiting);

  template <bool kLeft>
  QUORL_AVX512_INLINE void score_block(const Lanes& lanes, int32_t first, int32_t block,
                                       Vector* columns) const;
  QUORL_AVX512_INLINE void find_seeds(const Vector* columns, int32_t first);
  template <bool kLeft>
  QUORL_AVX512 void extend(Lanes* lanes, const HitSet* which, int32_t block);
  QUORL_AVX512 static void move(Lanes* from, int32_t first, uint64_t which, Lanes* to);
  QUORL_AVX512 static void take_back(Lanes* lanes, const Lanes& moved);
  void set_xdrops();
  QUORL_AVX512 void extend_waiting();
  QUORL_AVX512 HitSet find_first_hits(int8_t* distance, HitSet* in_hsp) const;
  QUORL_AVX512 void store_levels(const HitSet& first, const HitSet& right, const HitSet& plain,
                                 const int8_t* stop);
  void add_plainly(const HitSet& hits);

  const FourBlocks<decltype(Finder::extender.scores)> scores_;
  // The waiting hits, then those that go on in other lanes.
  Lanes lanes_[kBlocks + 1];
  int32_t level_[kWaiting + kNumbers];  // what the waiting hits' diagonals held
  int8_t skipped_[kWaiting];            // letters of their words that the right half leaves out
  int32_t waiting_ = 0;
  ContextCutoffs::Limits limits_;
  const int8_t* xdrops_ = nullptr;  // by query offset, where they differ
  int8_t cutoff_;                   // what reaches it is left to the plain finder
  Finder& plain_;
};

template <class Finder>
ManyHits<Finder>::ManyHits(Finder* plain)
    : scores_(plain->extender.scores), limits_(plain->cutoffs.limits()), plain_(*plain) {
  // With a larger X-drop all go the plain way.
  const bool fits = limits_.highest_xdrop <= kHighestSum;
  cutoff_ = static_cast<int8_t>(fits ? std::min(limits_.lowest_cutoff, kHighestSum) : 0);
  if (fits && limits_.lowest_xdrop != limits_.highest_xdrop) xdrops_ = plain_.cutoffs.xdrops();
}

template <class Finder>
template <class Offset>
void ManyHits<Finder>::add_words(std::span<std::span<const Offset>> words, int32_t s,
                                 int32_t query_end) {
  Row<Offset> row;
  int32_t length = 0;
  for (size_t word = 0; word < words.size(); ++word) {
    std::span<const Offset>& offsets = words[word];
    const Vector number = _mm512_set1_epi16(static_cast<int16_t>(word));
    for (bool more = !offsets.empty(); more;) {
      const Vector q = _mm512_loadu_si512(offsets.data());
      size_t count = std::min<size_t>(offsets.size(), row.kCopied);
      if constexpr (sizeof(Offset) > sizeof(uint16_t)) {
        const uint32_t before_end = _mm512_cmplt_epi32_mask(q, numbers(query_end));
        count = _mm_popcnt_u32(_bzhi_u32(before_end, static_cast<uint32_t>(count)));
      }
      _mm512_storeu_si512(row.q + length, q);
      _mm512_storeu_si512(row.word + length, number);
      length += static_cast<int32_t>(count);
      offsets = offsets.subspan(count);
      more = count == row.kCopied && !offsets.empty();
      if (length > row.kSize - kLanes) {
        visit(row, length, s);
        length = 0;
      }
    }
    if constexpr (sizeof(Offset) > sizeof(uint16_t)) prefetch(offsets.data(), kLongList);
  }
  visit(row, length, s);
}

template <class Finder>
void ManyHits<Finder>::add(std::span<const QuorlWordHit> hits) {
  plain_.template visit_two_hits<true>(hits, [&](const QuorlWordHit& hit, DiagEntry level) {
    if (waiting_ == kWaiting) {
      finish();
      plain_.add_two_hit({&hit, 1});
      return plain_.diagonals.at(hit);
    }
    lanes_[0].q[waiting_] = hit.query_offset;
    lanes_[0].s[waiting_] = hit.subject_offset;
    level_[waiting_++] = level.value;
    return DiagEntry{kSomeWait};
  });
}

template <class Finder>
template <class Offset>
void ManyHits<Finder>::visit(const Row<Offset>& row, int32_t length, int32_t first_word) {
  const Diagonals diagonals(plain_);
  int32_t waiting = waiting_;
  for (int32_t i = 0; i < length;) {
    const Vector s = _mm512_add_epi32(load_numbers(row.word + i), numbers(first_word));
    i += visit(diagonals, load_numbers(row.q + i), s, length - i, &waiting);
    while (waiting > kWaiting - kNumbers) {
      waiting_ = waiting;
      extend_waiting();
      waiting = waiting_;
    }
  }
  waiting_ = waiting;
}

// As PlainHitFinder::visit_two_hits, for up to sixteen of `count` hits. Returns how many.
template <class Finder>
int32_t ManyHits<Finder>::visit(const Diagonals& diagonals, Vector q, Vector s, int32_t count,
                                int32_t* waiting) {
  const Vector some_wait = numbers(kSomeWait);
  const Vector index = diagonals.index(q, s);
  uint32_t visited = _bzhi_u32(0xFFFF, std::min(count, kNumbers));
  // The second of two hits on one diagonal is left to the next vector.
  const Vector same = _mm512_conflict_epi32(index);
  const uint32_t later = _mm512_test_epi32_mask(same, same);
  if ((later & visited) != 0) [[unlikely]] {
    visited = _blsmsk_u32(later) >> 1;
  }

  const auto lanes = static_cast<__mmask16>(visited);
  const Vector level =
      _mm512_mask_i32gather_epi32(some_wait, lanes, index, diagonals.levels, sizeof(DiagEntry));
  const Vector position = diagonals.position(s);
  const Vector behind = _mm512_add_epi32(_mm512_sub_epi32(position, level), diagonals.reach);
  // Rolled by a bit, what an extension left is larger than any reach.
  const __mmask16 extends =
      _mm512_cmplt_epu32_mask(_mm512_ror_epi32(behind, 1), _mm512_srli_epi32(diagonals.reach, 1));
  const __mmask16 waits = lanes & (extends | _mm512_cmpeq_epi32_mask(level, some_wait));
  const __mmask16 is_last_hit = _mm512_cmpge_epi32_mask(behind, diagonals.reach);
  const Vector next = _mm512_mask_mov_epi32(
      _mm512_mask_add_epi32(level, is_last_hit, position, diagonals.window), waits, some_wait);
  // Levels that stay are stored, too: a mask of those that change would hold the scatter up.
  _mm512_mask_i32scatter_epi32(diagonals.levels, lanes, index, next, sizeof(DiagEntry));

  _mm512_storeu_si512(lanes_[0].q + *waiting, _mm512_maskz_compress_epi32(waits, q));
  _mm512_storeu_si512(lanes_[0].s + *waiting, _mm512_maskz_compress_epi32(waits, s));
  _mm512_storeu_si512(level_ + *waiting, _mm512_maskz_compress_epi32(waits, level));
  *waiting += static_cast<int32_t>(_mm_popcnt_u32(waits));
  return static_cast<int32_t>(_mm_popcnt_u32(visited));
}

// A few hits are extended one by one.
template <class Finder>
void ManyHits<Finder>::finish() {
  while (waiting_ >= kFewWait) extend_waiting();
  for (int32_t i = 0; i < waiting_; ++i) {
    const QuorlWordHit hit = {lanes_[0].q[i], lanes_[0].s[i]};
    if (level_[i] != kSomeWait) plain_.diagonals.at(hit).value = level_[i];
    plain_.add_two_hit({&hit, 1});
  }
  waiting_ = 0;
}

// How 64 pairs of letters score. Two registers hold the rows of four query letters, so the letter's
// lowest bits take part in the lookup and the others choose among its results.
Vector FourBlocks<LetterScores>::score(Vector query, Vector subject) const {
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

// Scores the next letters of 64 hits, from the word's last letter backwards or from its first one
// on, and turns them so that each step has a column.
template <class Finder>
template <bool kLeft>
void ManyHits<Finder>::score_block(const Lanes& lanes, int32_t first, int32_t block,
                                   Vector* columns) const {
  const auto& extender = plain_.extender;
  const int32_t passed = kBlock * block;
  const ptrdiff_t start = kLeft ? extender.word_length - passed - kBlock : passed;
  const uint8_t* const subject = extender.subject + start;
  // Which letters of the block lie inside the sequences.
  alignas(kLanes) int32_t inside[kLanes];
  for (int32_t i = 0; i < kLanes; i += kNumbers) {
    const Vector q = load(lanes.q + first + i), s = load(lanes.s + first + i);
    const Vector room =
        kLeft ? _mm512_add_epi32(_mm512_min_epi32(q, s), numbers(extender.word_length))
              : _mm512_min_epi32(_mm512_sub_epi32(numbers(extender.query_length), q),
                                 _mm512_sub_epi32(numbers(extender.subject_length), s));
    const Vector count = _mm512_max_epi32(
        _mm512_min_epi32(_mm512_sub_epi32(room, numbers(passed)), numbers(kBlock)), zero());
    store(inside + i,
          kLeft ? _mm512_srlv_epi32(numbers(~0xFFFF), count)
                : _mm512_srlv_epi32(numbers(0xFFFF), _mm512_sub_epi32(numbers(kBlock), count)));
  }
  const __m128i outside = _mm_set1_epi8(kOutside);
  const Vector backwards =
      _mm512_broadcast_i32x4(_mm_set_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15));
  Vector rows[kBlock], mixed[kBlock];
  for (int32_t i = 0; i < kBlock; ++i) {
    ptrdiff_t q[4];
    __mmask16 is_inside[4];
    __m128i letters[4];
#pragma GCC unroll 4
    for (int32_t quarter = 0; quarter < 4; ++quarter) {
      const int32_t lane = kBlock * quarter + i;
      q[quarter] = lanes.q[first + lane] + start;
      is_inside[quarter] = static_cast<__mmask16>(inside[lane]);
      letters[quarter] =
          _mm_mask_loadu_epi8(outside, is_inside[quarter], subject + lanes.s[first + lane]);
    }
    rows[i] = scores_(q, is_inside, letters);
    if (kLeft) rows[i] = _mm512_shuffle_epi8(rows[i], backwards);
  }
  // Four perfect shuffles turn the quarters.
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
  for (int32_t i = 0; i < kBlock; ++i) columns[i] = rows[i];
}

// As Extender::two_hit: where extensions begin, and the score.
template <class Finder>
void ManyHits<Finder>::find_seeds(const Vector* columns, int32_t lane) {
  const int32_t word_length = plain_.extender.word_length;
  const Vector word = bytes(word_length);
  Vector left, right, score = zero();
  Vector sum = zero(), best = zero();
  if constexpr (kRules == HitRules::kOlder) {
    Vector skipped = zero(), first = word, end = zero();
    for (int32_t i = 0; i < word_length; ++i) {
      sum = _mm512_adds_epi8(sum, columns[i]);
      const __mmask64 is_best = _mm512_cmpgt_epi8_mask(sum, best);
      first = _mm512_mask_mov_epi8(first, is_best, bytes(i + 1));
      end = _mm512_mask_mov_epi8(end, is_best, skipped);
      best = _mm512_max_epi8(best, sum);
      const __mmask64 goes_on = _mm512_cmpgt_epi8_mask(sum, zero());
      sum = _mm512_maskz_mov_epi8(goes_on, sum);
      skipped = _mm512_mask_mov_epi8(bytes(i + 1), goes_on, skipped);
    }
    left = first;
    right = _mm512_sub_epi8(word, end);
    score = best;
  } else {
    right = zero();
    for (int32_t i = 1; i <= word_length; ++i) {
      sum = _mm512_adds_epi8(sum, columns[word_length - i]);
      right = _mm512_mask_mov_epi8(right, _mm512_cmpgt_epi8_mask(sum, best), bytes(i));
      best = _mm512_max_epi8(best, sum);
    }
    left = _mm512_sub_epi8(word, right);
  }
  Lanes& lanes = lanes_[0];
  store(lanes.letters + lane, left);
  store(lanes.sum + lane, score);
  store(lanes.best + lane, score);
  store(skipped_ + lane, right);
}

// Moves some of 64 hits behind the others there.
template <class Finder>
void ManyHits<Finder>::move(Lanes* from, int32_t first, uint64_t which, Lanes* to) {
  from->moved[first / kLanes] = which;
  const int32_t end = to->count;
  for (auto bytes : {&Lanes::xdrop, &Lanes::sum, &Lanes::best, &Lanes::letters, &Lanes::stop}) {
    _mm512_storeu_si512((to->*bytes) + end,
                        _mm512_maskz_compress_epi8(which, load((from->*bytes) + first)));
  }
  for (int32_t i = 0; i < kLanes; i += kNumbers) {
    const auto part = static_cast<__mmask16>(which >> i);
    _mm512_storeu_si512(to->q + to->count,
                        _mm512_maskz_compress_epi32(part, load(from->q + first + i)));
    _mm512_storeu_si512(to->s + to->count,
                        _mm512_maskz_compress_epi32(part, load(from->s + first + i)));
    to->count += _mm_popcnt_u32(part);
  }
}

// Gives the hits that were moved what became of them.
template <class Finder>
void ManyHits<Finder>::take_back(Lanes* lanes, const Lanes& moved) {
  int32_t next = 0;
  for (int32_t first = 0; first < lanes->count; first += kLanes) {
    const uint64_t which = lanes->moved[first / kLanes];
    for (auto bytes : {&Lanes::best, &Lanes::letters, &Lanes::stop}) {
      int8_t* const to = (lanes->*bytes) + first;
      store(to,
            _mm512_mask_expand_epi8(load(to), which, _mm512_loadu_si512((moved.*bytes) + next)));
    }
    next += static_cast<int32_t>(_mm_popcnt_u64(which));
  }
}

// Extends from the given block on; of the first one only the hits that are named.
template <class Finder>
template <bool kLeft>
void ManyHits<Finder>::extend(Lanes* lanes, const HitSet* which, int32_t block) {
  const int32_t count = lanes->count;
  // The last lanes repeat a hit.
  const int32_t end = (count + kLanes - 1) / kLanes * kLanes;
  std::fill(lanes->q + count, lanes->q + end, lanes->q[0]);
  std::fill(lanes->s + count, lanes->s + end, lanes->s[0]);
  Lanes* const next = block + 1 < kBlocks ? lanes + 1 : nullptr;
  if (next) next->count = 0;
  const Vector floor = kLeft ? bytes(INT8_MIN) : zero();
  for (int32_t first = 0; first < count; first += kLanes) {
    alignas(kLanes) Vector columns[kBlock];
    score_block<kLeft>(*lanes, first, block, columns);
    if (block == 0) {
      if (kLeft) find_seeds(columns, first);
      // The first letters, which belong to the other direction, count nothing.
      const Vector skipped = load(lanes->letters + first);
      for (int32_t i = 0; i < plain_.extender.word_length; ++i) {
        columns[i] = _mm512_maskz_mov_epi8(_mm512_cmple_epi8_mask(skipped, bytes(i)), columns[i]);
      }
    }
    const Vector xdrop = load(lanes->xdrop + first);
    Vector sum = load(lanes->sum + first), best = load(lanes->best + first);
    Vector last_best = best, letters = load(lanes->letters + first);
    Vector stop = block == 0 ? zero() : load(lanes->stop + first);
    Vector place = bytes(kBlock * block);
    __mmask64 going = ~0ull >> (kLanes - std::min(count - first, kLanes));
    if (which) going &= (*which)[first / kLanes];
      // The sums run on behind an extension's end, so that no step waits for the last one's mask.
#pragma GCC unroll 16
    for (int32_t i = 0; i < kBlock; ++i) {
      place = _mm512_add_epi8(place, bytes(1));
      sum = _mm512_adds_epi8(sum, columns[i]);
      const __mmask64 is_best = _mm512_cmpgt_epi8_mask(sum, best);
      best = _mm512_max_epi8(best, sum);
      const __mmask64 goes_on = _mm512_cmplt_epi8_mask(_mm512_subs_epi8(best, sum), xdrop) &
                                _mm512_cmpgt_epi8_mask(sum, floor);
      letters = _mm512_mask_mov_epi8(letters, going & is_best, place);
      going &= goes_on;
      last_best = _mm512_mask_mov_epi8(last_best, going, best);
      stop = _mm512_mask_mov_epi8(stop, going, place);
    }
    store(lanes->sum + first, sum);
    store(lanes->best + first, last_best);
    store(lanes->letters + first, letters);
    store(lanes->stop + first, stop);
    if (next) move(lanes, first, going, next);
  }
  if (!next || next->count == 0) return;
  extend<kLeft>(next, nullptr, block + 1);
  take_back(lanes, *next);
}

template <class Finder>
void ManyHits<Finder>::set_xdrops() {
  int8_t* const xdrop = lanes_[0].xdrop;
  if (!xdrops_) {
    std::fill_n(xdrop, waiting_, static_cast<int8_t>(std::min(limits_.lowest_xdrop, kHighestSum)));
    return;
  }
  for (int32_t i = 0; i < waiting_; ++i) xdrop[i] = xdrops_[lanes_[0].q[i]];
}

template <class Finder>
void ManyHits<Finder>::extend_waiting() {
  alignas(kLanes) int8_t distance[kWaiting];
  HitSet in_hsp = {};
  const HitSet first = find_first_hits(distance, &in_hsp);

  Lanes& all = lanes_[0];
  all.count = waiting_;
  set_xdrops();
  extend<true>(&all, &first, 0);

  // What may be worth keeping, or is too long, is left to the plain finder.
  const auto is_plain = [&](int32_t lane) QUORL_AVX512 {
    return _mm512_cmpge_epi8_mask(load(all.best + lane), bytes(cutoff_)) |
           _mm512_cmpeq_epi8_mask(load(all.stop + lane), bytes(kBlock * kBlocks));
  };
  HitSet plain = {}, right = {};
  Lanes& to_the_right = lanes_[1];
  to_the_right.count = 0;
  for (int32_t lane = 0; lane < waiting_; lane += kLanes) {
    const int32_t i = lane / kLanes;
    plain[i] = first[i] & (in_hsp[i] | is_plain(lane));
    // Only a left half that reaches the last hit is worth a right one.
    right[i] = _mm512_mask_cmpge_epi8_mask(first[i] & ~plain[i], load(all.letters + lane),
                                           load(distance + lane));
    store(all.letters + lane, load(skipped_ + lane));
    store(all.sum + lane, load(all.best + lane));
    move(&all, lane, right[i], &to_the_right);
  }
  if (to_the_right.count > 0) {
    extend<false>(&to_the_right, nullptr, 0);
    take_back(&all, to_the_right);
  }
  for (int32_t lane = 0; lane < waiting_; lane += kLanes) {
    plain[lane / kLanes] |= right[lane / kLanes] & is_plain(lane);
  }

  store_levels(first, right, plain, kRules == HitRules::kOlder ? all.letters : all.stop);
  add_plainly(plain);
  // The others come after them, and may have to wait again.
  Lanes& others = lanes_[1];
  others.count = 0;
  for (int32_t lane = 0; lane < waiting_; lane += kLanes) {
    const int32_t i = lane / kLanes;
    plain_.counts.extended += _mm_popcnt_u64(first[i] & ~plain[i]);
    if (plain_.extensions) {
      for (uint64_t rest = first[i] & ~plain[i]; rest != 0; rest &= rest - 1) {
        ++plain_.extensions[all.q[lane + std::countr_zero(rest)]];
      }
    }
    move(&all, lane, ~first[i] & ~0ull >> (kLanes - std::min(waiting_ - lane, kLanes)), &others);
  }
  waiting_ = 0;
  const Diagonals diagonals(plain_);
  for (int32_t i = 0; i < others.count;) {
    i += visit(diagonals, load_numbers(others.q + i), load_numbers(others.s + i), others.count - i,
               &waiting_);
  }
}

// Those that found their diagonal free, how far left an extension must reach, and, with kOlder,
// whether there is to be one. The others come after them.
template <class Finder>
HitSet ManyHits<Finder>::find_first_hits(int8_t* distance, HitSet* in_hsp) const {
  const Diagonals diagonals(plain_);
  HitSet first = {};
  for (int32_t i = 0; i < waiting_; i += kNumbers) {
    const Vector level = load(level_ + i);
    const auto waits = static_cast<__mmask16>(_bzhi_u32(0xFFFF, std::min(waiting_ - i, kNumbers)));
    const uint64_t is_first = _mm512_mask_cmpneq_epi32_mask(waits, level, numbers(kSomeWait));
    first[i / kLanes] |= is_first << i % kLanes;
    const Vector s = load(lanes_[0].s + i), position = diagonals.position(s);
    const Vector twice = _mm512_sub_epi32(_mm512_add_epi32(position, diagonals.window), level);
    Vector letters = _mm512_srai_epi32(twice, 1);
    if constexpr (kRules == HitRules::kOlder) {
      letters = _mm512_add_epi32(letters, numbers(1));
      const Vector hsp_end =
          _mm512_mask_i32gather_epi32(s, waits, diagonals.index(load(lanes_[0].q + i), s),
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
template <class Finder>
void ManyHits<Finder>::store_levels(const HitSet& first, const HitSet& right, const HitSet& plain,
                                    const int8_t* stop) {
  const Diagonals diagonals(plain_);
  const Vector word_length = numbers(plain_.extender.word_length);
  for (int32_t i = 0; i < waiting_; i += kNumbers) {
    const auto part = [&](const HitSet& hits) {
      return static_cast<__mmask16>(hits[i / kLanes] >> i % kLanes);
    };
    const Vector s = load(lanes_[0].s + i);
    const Vector position = diagonals.position(s);
    const Vector letters = _mm512_sub_epi32(
        _mm512_cvtepi8_epi32(_mm_load_si128(reinterpret_cast<const __m128i*>(stop + i))),
        word_length);
    const Vector index = diagonals.index(load(lanes_[0].q + i), s);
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

template <class Finder>
void ManyHits<Finder>::add_plainly(const HitSet& hits) {
  for (size_t part = 0; part < hits.size(); ++part) {
    for (uint64_t rest = hits[part]; rest != 0; rest &= rest - 1) {
      const int32_t i = static_cast<int32_t>(part) * kLanes + std::countr_zero(rest);
      const QuorlWordHit hit = {lanes_[0].q[i], lanes_[0].s[i]};
      plain_.add_two_hit({&hit, 1});
    }
  }
}

}  // namespace

template <class Finder>
bool find_many_hits_avx512(const LookupTableWrap* lookup_wrap, const QuorlSequenceBlk* subject,
                           std::span<QuorlWordHit> buffer, Finder* finder) {
  ManyHits<Finder> many(finder);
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
template bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*,
                                    std::span<QuorlWordHit>, PositionHitFinder*);

}  // namespace quorl

#else

namespace quorl {
template <class Finder>
bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*, std::span<QuorlWordHit>,
                           Finder*) {
  return false;
}
template bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*,
                                    std::span<QuorlWordHit>, PlainHitFinder<HitRules::kCore>*);
template bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*,
                                    std::span<QuorlWordHit>, PlainHitFinder<HitRules::kOlder>*);
template bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*,
                                    std::span<QuorlWordHit>, PositionHitFinder*);
}  // namespace quorl

#endif
