// Extends many word hits without gaps side by side: each in a byte of its own, or in two for its
// scores if they are large, one pair of letters a step. Most extensions are short, so the letters
// are scored in blocks, and those that go on after a block move together.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "search_core/engine/avx512.h"
#include "search_core/extend/hits/protein_extender.h"
#include "search_core/extend/lane_sums_avx512.h"

namespace quorl {

inline constexpr int32_t kLanes = 64;        // bytes in a vector
inline constexpr int32_t kNumbers = 16;      // 32-bit numbers in a vector
inline constexpr int32_t kMostLanes = 1536;  // hits that can be extended together
inline constexpr int32_t kBlock = 16;        // letters that are scored at a time
inline constexpr int32_t kMostBlocks = 7;    // of the longest extension
static_assert(kBlock * kMostBlocks <= ShortRowScores::kMargin);

// What bytes can hold as the score of a pair of letters, so that a whole word fits.
inline constexpr int32_t kHighestScore = ShortRowScores::kHighestByte;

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
QUORL_AVX512_INLINE Vector load_numbers(const uint8_t* from) {
  return _mm512_cvtepu8_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from)));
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
inline constexpr uint8_t kEndLetter = 31;

// One bit for each hit.
using HitSet = std::array<uint64_t, kMostLanes / kLanes>;

// Calls visit(number) for each hit of the set.
template <class Visit>
void visit_set(const HitSet& hits, const Visit& visit) {
  for (size_t part = 0; part < hits.size(); ++part) {
    for (uint64_t rest = hits[part]; rest != 0; rest &= rest - 1) {
      visit(static_cast<int32_t>(part) * kLanes + std::countr_zero(rest));
    }
  }
}

// Extensions in one direction, a hit in each lane.
template <class Score>
struct alignas(kLanes) Lanes {
  static constexpr int32_t kRoom = kMostLanes + kLanes;  // whole vectors are stored
  int32_t count;
  alignas(kLanes) int32_t q[kRoom];
  alignas(kLanes) int32_t s[kRoom];
  alignas(kLanes) Score xdrop[kRoom];
  alignas(kLanes) Score sum[kRoom];
  alignas(kLanes) Score best[kRoom];
  alignas(kLanes) int8_t letters[kRoom];  // up to the best sum
  alignas(kLanes) int8_t stop[kRoom];     // letters before the one that ended it
  HitSet moved;                           // hits that go on in other lanes
};

// Scores sixteen successive pairs of letters for each of four hits: from query position q on, where
// `inside` says so, against subject letters that are kEndLetter elsewhere.
template <class Scores>
class FourBlocks;
// Such scores in 16 bits.
struct WideBlocks {
  Vector first, second;  // of eight letters each
};

template <>
class alignas(kLanes) FourBlocks<LetterScores> {
 public:
  using Score = int8_t;
  QUORL_AVX512 explicit FourBlocks(const LetterScores& scores) : query_(scores.query) {
    Vector highest = zero();
    for (size_t i = 0; i < sizeof scores_; i += kNumbers) {
      const Vector numbers = load(scores.matrix + i);
      highest = _mm512_max_epi32(highest, numbers);
      _mm_store_si128(reinterpret_cast<__m128i*>(scores_ + i), _mm512_cvtsepi32_epi8(numbers));
    }
    fits_ = _mm512_reduce_max_epi32(highest) <= kHighestScore;
    for (size_t row = 0; row < sizeof scores_; row += 32) scores_[row + kEndLetter] = INT8_MIN;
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
  using Score = int8_t;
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

template <>
class FourBlocks<ProfileRowScores> {
 public:
  using Score = int16_t;
  explicit FourBlocks(const ProfileRowScores& scores) : scores_(scores) {}
  bool fits() const { return scores_.highest <= ProfileRowScores::kHighest; }

  QUORL_AVX512_INLINE WideBlocks operator()(const ptrdiff_t (&q)[4], const __mmask16 (&)[4],
                                            const __m128i (&subject)[4]) const {
    constexpr int32_t kHalf = kBlock / 2;
    __m128i first[4], second[4];
#pragma GCC unroll 4
    for (int32_t i = 0; i < 4; ++i) {
      const int16_t* const rows = scores_.rows + ProfileRowScores::kStride * q[i];
      first[i] = score(rows, _mm_cvtepu8_epi16(subject[i]));
      second[i] = score(rows + ProfileRowScores::kStride * kHalf,
                        _mm_cvtepu8_epi16(_mm_srli_si128(subject[i], kHalf)));
    }
    return {join(first), join(second)};
  }

 private:
  // Two registers hold two rows.
  QUORL_AVX512_INLINE static __m128i score(const int16_t* rows, __m128i subject) {
    const auto look_up = [&](Vector pairs, __mmask32 two) QUORL_AVX512 {
      const Vector even = _mm512_load_si512(rows);
      const Vector odd = _mm512_load_si512(rows + ProfileRowScores::kStride);
      rows += 2 * ProfileRowScores::kStride;
      return _mm512_mask2_permutex2var_epi16(even, pairs, two, odd);
    };
    const __m128i row = _mm_set1_epi32(ProfileRowScores::kStride << 16);  // of each second letter
    Vector pairs = _mm512_zextsi128_si512(_mm_or_si128(subject, row));
    pairs = look_up(pairs, 0x03);
    pairs = look_up(pairs, 0x0C);
    pairs = look_up(pairs, 0x30);
    return _mm512_castsi512_si128(look_up(pairs, 0xC0));
  }

  const ProfileRowScores scores_;
};

template <class Scores, HitRules kRules>
class alignas(kLanes) ByteExtender {
 public:
  using Score = FourBlocks<Scores>::Score;
  using Sums = LaneSums<Score>::Type;
  using Lanes = quorl::Lanes<Score>;

  QUORL_AVX512 explicit ByteExtender(const Extender<Scores>& extender)
      : extender_(extender), scores_(extender.scores) {}
  // Whether all scores of pairs are as small as they must be here.
  bool fits() const { return scores_.fits(); }

  // The hits to be extended: their number, positions and X-drops.
  Lanes& hits() { return lanes_[0]; }
  // From the second of two words, as Extender::two_hit. Sets for each hit the best score, the
  // letters up to it and where the extension stopped.
  QUORL_AVX512 void extend_left() { extend<true>(&lanes_[0], 0); }
  // Goes on with some of them; the letters are then those to the right.
  QUORL_AVX512 void extend_right(const HitSet& which);
  // What a hit has become after both. Exact unless the score is the highest of a sum, or the
  // extension is as long as all blocks.
  QuorlUngappedHit extended(int32_t i) const {
    const Lanes& all = lanes_[0];
    const int32_t start = extender_.word_length - left_letters_[i];
    return {all.q[i] + start, all.s[i] + start, all.letters[i] - start, all.best[i]};
  }

 private:
  template <bool kLeft>
  QUORL_AVX512_INLINE void score_block(const Lanes& lanes, int32_t first, int32_t block,
                                       Sums* columns) const;
  QUORL_AVX512_INLINE void find_seeds(const Sums* columns, int32_t first);
  template <bool kLeft>
  QUORL_AVX512 void extend(Lanes* lanes, int32_t block);
  QUORL_AVX512 static void move(Lanes* from, int32_t first, uint64_t which, Lanes* to);
  QUORL_AVX512 static void take_back(Lanes* lanes, const Lanes& moved);

  const Extender<Scores> extender_;
  const FourBlocks<Scores> scores_;
  Lanes lanes_[kMostBlocks + 1];  // the hits, then those that go on in other lanes
  // Letters of their words that the right half leaves out.
  alignas(kLanes) int8_t skipped_[kMostLanes];
  alignas(kLanes) int8_t left_letters_[kMostLanes];  // up to the best sum there
};

// How 64 pairs of letters score. Two registers hold the rows of four query letters, so the letter's
// lowest bits take part in the lookup and the others choose among its results.
inline Vector FourBlocks<LetterScores>::score(Vector query, Vector subject) const {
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

// Turns the quarters of as many vectors as a quarter has numbers, by perfect shuffles.
template <class Number, size_t kCount>
QUORL_AVX512_INLINE void turn(Vector (&rows)[kCount]) {
  static_assert(kCount * sizeof(Number) == sizeof(__m128i));
#pragma GCC unroll 4
  for (size_t shuffled = 1; shuffled < kCount; shuffled *= 2) {
    Vector mixed[kCount];
#pragma GCC unroll 8
    for (size_t i = 0; i < kCount / 2; ++i) {
      const Vector a = rows[i], b = rows[i + kCount / 2];
      constexpr bool kBytes = sizeof(Number) == 1;
      mixed[2 * i] = kBytes ? _mm512_unpacklo_epi8(a, b) : _mm512_unpacklo_epi16(a, b);
      mixed[2 * i + 1] = kBytes ? _mm512_unpackhi_epi8(a, b) : _mm512_unpackhi_epi16(a, b);
    }
#pragma GCC unroll 16
    for (size_t i = 0; i < kCount; ++i) rows[i] = mixed[i];
  }
}

// Scores the next letters of 64 hits, from the word's last letter backwards or from its first one
// on, and turns them so that each step has a column.
template <class Scores, HitRules kRules>
template <bool kLeft>
void ByteExtender<Scores, kRules>::score_block(const Lanes& lanes, int32_t first, int32_t block,
                                               Sums* columns) const {
  const int32_t passed = kBlock * block;
  const ptrdiff_t start = kLeft ? extender_.word_length - passed - kBlock : passed;
  const uint8_t* const subject = extender_.subject + start;
  // Which letters of the block lie inside the sequences.
  alignas(kLanes) int32_t inside[kLanes];
  for (int32_t i = 0; i < kLanes; i += kNumbers) {
    const Vector q = load(lanes.q + first + i), s = load(lanes.s + first + i);
    const Vector room =
        kLeft ? _mm512_add_epi32(_mm512_min_epi32(q, s), numbers(extender_.word_length))
              : _mm512_min_epi32(_mm512_sub_epi32(numbers(extender_.query_length), q),
                                 _mm512_sub_epi32(numbers(extender_.subject_length), s));
    const Vector count = _mm512_max_epi32(
        _mm512_min_epi32(_mm512_sub_epi32(room, numbers(passed)), numbers(kBlock)), zero());
    store(inside + i,
          kLeft ? _mm512_srlv_epi32(numbers(~0xFFFF), count)
                : _mm512_srlv_epi32(numbers(0xFFFF), _mm512_sub_epi32(numbers(kBlock), count)));
  }
  const __m128i outside = _mm_set1_epi8(kEndLetter);
  // Of four hits, so many lanes apart.
  const auto score = [&](int32_t lane, int32_t apart) QUORL_AVX512 {
    ptrdiff_t q[4];
    __mmask16 is_inside[4];
    __m128i letters[4];
#pragma GCC unroll 4
    for (int32_t quarter = 0; quarter < 4; ++quarter, lane += apart) {
      q[quarter] = lanes.q[first + lane] + start;
      is_inside[quarter] = static_cast<__mmask16>(inside[lane]);
      letters[quarter] =
          _mm_mask_loadu_epi8(outside, is_inside[quarter], subject + lanes.s[first + lane]);
    }
    return scores_(q, is_inside, letters);
  };
  if constexpr (std::is_same_v<Score, int8_t>) {
    const Vector backwards =
        _mm512_broadcast_i32x4(_mm_set_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15));
    Vector rows[kBlock];
    for (int32_t i = 0; i < kBlock; ++i) {
      rows[i] = score(i, kBlock);
      if (kLeft) rows[i] = _mm512_shuffle_epi8(rows[i], backwards);
    }
    turn<int8_t>(rows);
#pragma GCC unroll 16
    for (int32_t i = 0; i < kBlock; ++i) columns[i] = rows[i];
  } else {
    constexpr int32_t kHalf = kBlock / 2;
    for (Vector Sums::*const half : {&Sums::first, &Sums::second}) {
      const int32_t lane = half == &Sums::first ? 0 : kInHalf;
      Vector rows[2][kHalf];
      for (int32_t i = 0; i < kHalf; ++i) {
        const WideBlocks blocks = score(lane + i, kHalf);
        rows[0][i] = blocks.first;
        rows[1][i] = blocks.second;
      }
      turn<int16_t>(rows[0]);
      turn<int16_t>(rows[1]);
#pragma GCC unroll 16
      for (int32_t i = 0; i < kBlock; ++i) {
        columns[kLeft ? kBlock - 1 - i : i].*half = rows[i / kHalf][i % kHalf];
      }
    }
  }
}

// As Extender::two_hit: where extensions begin, and the score.
template <class Scores, HitRules kRules>
void ByteExtender<Scores, kRules>::find_seeds(const Sums* columns, int32_t lane) {
  const int32_t word_length = extender_.word_length;
  const Vector word = bytes(word_length);
  const Sums nothing = LaneSums<Score>::all(0);
  Vector left, right;
  Sums sum = nothing, best = nothing, score = nothing;
  if constexpr (kRules == HitRules::kOlder) {
    Vector skipped = zero(), first = word, end = zero();
    for (int32_t i = 0; i < word_length; ++i) {
      sum = add(sum, columns[i]);
      const __mmask64 is_best = is_above(sum, best);
      first = _mm512_mask_mov_epi8(first, is_best, bytes(i + 1));
      end = _mm512_mask_mov_epi8(end, is_best, skipped);
      best = higher(best, sum);
      const __mmask64 goes_on = is_above(sum, nothing);
      sum = keep(goes_on, sum);
      skipped = _mm512_mask_mov_epi8(bytes(i + 1), goes_on, skipped);
    }
    left = first;
    right = _mm512_sub_epi8(word, end);
    score = best;
  } else {
    right = zero();
    for (int32_t i = 1; i <= word_length; ++i) {
      sum = add(sum, columns[word_length - i]);
      right = _mm512_mask_mov_epi8(right, is_above(sum, best), bytes(i));
      best = higher(best, sum);
    }
    left = _mm512_sub_epi8(word, right);
  }
  Lanes& lanes = lanes_[0];
  store(lanes.letters + lane, left);
  store_sums(lanes.sum + lane, score);
  store_sums(lanes.best + lane, score);
  store(skipped_ + lane, right);
}

// Moves some of 64 hits behind the others there.
template <class Scores, HitRules kRules>
void ByteExtender<Scores, kRules>::move(Lanes* from, int32_t first, uint64_t which, Lanes* to) {
  from->moved[first / kLanes] = which;
  int32_t end = to->count;
#pragma GCC unroll 3
  for (auto sums : {&Lanes::xdrop, &Lanes::sum, &Lanes::best}) {
    compress(which, (from->*sums) + first, (to->*sums) + end);
  }
#pragma GCC unroll 2
  for (auto bytes : {&Lanes::letters, &Lanes::stop}) {
    compress(which, (from->*bytes) + first, (to->*bytes) + end);
  }
#pragma GCC unroll 4
  for (int32_t i = 0; i < kLanes; i += kNumbers) {
    const auto part = static_cast<__mmask16>(which >> i);
    _mm512_storeu_si512(to->q + end, _mm512_maskz_compress_epi32(part, load(from->q + first + i)));
    _mm512_storeu_si512(to->s + end, _mm512_maskz_compress_epi32(part, load(from->s + first + i)));
    end += _mm_popcnt_u32(part);
  }
  to->count = end;
}

// Gives the hits that were moved what became of them.
template <class Scores, HitRules kRules>
void ByteExtender<Scores, kRules>::take_back(Lanes* lanes, const Lanes& moved) {
  int32_t next = 0;
  for (int32_t first = 0; first < lanes->count; first += kLanes) {
    const uint64_t which = lanes->moved[first / kLanes];
    expand(which, moved.best + next, lanes->best + first);
    expand(which, moved.letters + next, lanes->letters + first);
    expand(which, moved.stop + next, lanes->stop + first);
    next += static_cast<int32_t>(_mm_popcnt_u64(which));
  }
}

// Extends from the given block on.
template <class Scores, HitRules kRules>
template <bool kLeft>
void ByteExtender<Scores, kRules>::extend(Lanes* lanes, int32_t block) {
  const int32_t count = lanes->count;
  // The last lanes repeat a hit.
  const int32_t end = (count + kLanes - 1) / kLanes * kLanes;
  std::fill(lanes->q + count, lanes->q + end, lanes->q[0]);
  std::fill(lanes->s + count, lanes->s + end, lanes->s[0]);
  Lanes* const next = block + 1 < kMostBlocks ? lanes + 1 : nullptr;
  if (next) next->count = 0;
  const Sums floor = LaneSums<Score>::all(kLeft ? std::numeric_limits<Score>::min() : 0);
  for (int32_t first = 0; first < count; first += kLanes) {
    alignas(kLanes) Sums columns[kBlock];
    score_block<kLeft>(*lanes, first, block, columns);
    if (block == 0) {
      if (kLeft) find_seeds(columns, first);
      // The first letters, which belong to the other direction, count nothing.
      const Vector skipped = load(lanes->letters + first);
      for (int32_t i = 0; i < extender_.word_length; ++i) {
        columns[i] = keep(_mm512_cmple_epi8_mask(skipped, bytes(i)), columns[i]);
      }
    }
    const Sums xdrop = load_sums(lanes->xdrop + first);
    Sums sum = load_sums(lanes->sum + first), best = load_sums(lanes->best + first);
    Sums last_best = best;
    Vector letters = load(lanes->letters + first);
    Vector stop = block == 0 ? zero() : load(lanes->stop + first);
    Vector place = bytes(kBlock * block);
    __mmask64 going = ~0ull >> (kLanes - std::min(count - first, kLanes));
    // The sums run on behind an extension's end, so that no step waits for the last one's mask.
#pragma GCC unroll 16
    for (int32_t i = 0; i < kBlock; ++i) {
      place = _mm512_add_epi8(place, bytes(1));
      sum = add(sum, columns[i]);
      const __mmask64 is_best = is_above(sum, best);
      best = higher(best, sum);
      const __mmask64 goes_on = is_above(xdrop, subtract(best, sum)) & is_above(sum, floor);
      letters = _mm512_mask_mov_epi8(letters, going & is_best, place);
      going &= goes_on;
      last_best = choose(last_best, going, best);
      stop = _mm512_mask_mov_epi8(stop, going, place);
    }
    store_sums(lanes->sum + first, sum);
    store_sums(lanes->best + first, last_best);
    store(lanes->letters + first, letters);
    store(lanes->stop + first, stop);
    if (next) move(lanes, first, going, next);
  }
  if (!next || next->count == 0) return;
  extend<kLeft>(next, block + 1);
  take_back(lanes, *next);
}

template <class Scores, HitRules kRules>
void ByteExtender<Scores, kRules>::extend_right(const HitSet& which) {
  Lanes& all = lanes_[0];
  Lanes& to_the_right = lanes_[1];
  to_the_right.count = 0;
  for (int32_t lane = 0; lane < all.count; lane += kLanes) {
    store(left_letters_ + lane, load(all.letters + lane));
    store(all.letters + lane, load(skipped_ + lane));
    store_sums(all.sum + lane, load_sums(all.best + lane));
    move(&all, lane, which[lane / kLanes], &to_the_right);
  }
  if (to_the_right.count == 0) return;
  extend<false>(&to_the_right, 0);
  take_back(&all, to_the_right);
}

}  // namespace quorl
