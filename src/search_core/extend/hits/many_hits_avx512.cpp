// Hits are held against their diagonals sixteen at a time. One that starts an extension waits, and
// with it all later ones on its diagonal, until there are enough to be extended side by side. Then
// the later ones are held against their diagonals again. What a byte cannot hold goes the plain
// way. Searches that compare proteins (quorlp, quorlx, tquorln) take 30 to 40 % less time than with
// AVX2, those in profile databases (qdomain) 5 %.
#include <algorithm>
#include <array>
#include <bit>
#include <limits>
#include <utility>

#include "search_core/extend/hits/few_hits.h"
#include "search_core/extend/hits/many_hits.h"
#include "search_core/extend/hits/profile_finder.h"
#include "search_core/extend/hits/word_lists.h"

#ifdef __x86_64__
#include "search_core/engine/avx512.h"
#include "search_core/engine/four_entries.h"
#include "search_core/extend/hits/byte_extender_avx512.h"

namespace quorl {
namespace {

constexpr int32_t kEnoughWait = 512;  // hits, to be extended together
constexpr int32_t kFewWait = 32;      // fewer are faster one by one
constexpr int32_t kRow = 1024;        // hits that are visited together, and may all have to wait
static_assert(kEnoughWait + kRow <= kMostLanes);

template <class Index>
QUORL_AVX512_INLINE Vector load_each(const int32_t* from, const Index* index) {
  return join({load_four(from, index), load_four(from, index + 4), load_four(from, index + 8),
               load_four(from, index + 12)});
}
template <class Index>
QUORL_AVX512_INLINE void store_each(Vector v, int32_t* to, const Index* index) {
  store_four(_mm512_castsi512_si128(v), to, index);
  store_four(_mm512_extracti32x4_epi32(v, 1), to, index + 4);
  store_four(_mm512_extracti32x4_epi32(v, 2), to, index + 8);
  store_four(_mm512_extracti32x4_epi32(v, 3), to, index + 12);
}

// The first ones of a vector's numbers, as many as `count` or all.
QUORL_AVX512_INLINE __mmask16 first_numbers(int32_t count) {
  return static_cast<__mmask16>(_bzhi_u32(0xFFFF, std::min(count, kNumbers)));
}

template <class Finder>
class alignas(kLanes) ManyHits {
 public:
  QUORL_AVX512 explicit ManyHits(Finder* plain);
  bool can_score() const { return extender_.fits(); }

  // Adds all hits of successive subject words, the first one at s. Each entry of the diagonal table
  // must have a number of the offsets' type, and each word a number in a byte. Offsets count from
  // `begin` on.
  QUORL_AVX512 void add_words(std::span<const std::span<const uint16_t>> words, int32_t s,
                              uint16_t begin = 0);
  // The same for a stretch of a long query (StretchLists), with any number of diagonals.
  QUORL_AVX512 void add_stretch(std::span<const std::span<const uint16_t>> words, int32_t s,
                                int32_t begin);
  // The same where most words have none or few. Returns how many there were.
  QUORL_AVX512 int64_t add_few_hits(const QuorlAaLookupTable& table, const uint8_t* letters,
                                    int32_t s, int32_t count);
  void finish();

 private:
  static constexpr int32_t kSomeWait = Finder::kSomeWait;
  static constexpr HitRules kRules = Finder::kRules;
  using Extender = ByteExtender<decltype(Finder::extender.scores), kRules>;
  using Score = Extender::Score;
  static constexpr int32_t kHighestSum = LaneSums<Score>::kHighest;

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
  template <class Index, class Number>
  struct Row {
    Index diagonal[kRow];  // its entry in the table
    Number word[kRow];     // from the first one in the row
  };
  // Calls visit(row, length) with the hits of successive words, whose positions are taken from
  // their offsets.
  template <class Number, class Visit>
  QUORL_AVX512_INLINE void lay_out(std::span<const std::span<const uint16_t>> words,
                                   int32_t position, int32_t mask, const Visit& visit);
  template <class Hits>
  QUORL_AVX512 void visit(const Hits& row, int32_t length, int32_t first_word);
  void visit_few();

  struct Visited {
    __mmask16 waits;
    Vector level;  // what the diagonals held
  };
  template <class Index>
  QUORL_AVX512_INLINE static Visited visit(const Diagonals& diagonals, const Index* index, Vector s,
                                           int32_t count);
  [[gnu::always_inline]] void wait(int32_t diagonal, int32_t s, int32_t level);
  bool enough_wait() const { return std::max(first_.count, later_count_) >= kEnoughWait; }

  QUORL_AVX512 void extend_waiting();
  void extend_one_by_one();
  void set_xdrops();
  QUORL_AVX512 void find_distances(int8_t* distance, HitSet* in_hsp) const;
  QUORL_AVX512 void store_levels(const HitSet& right, const HitSet& plain);
  void count_extensions(const HitSet& without);
  void add_plainly(const HitSet& hits);
  QUORL_AVX512 void visit_later();

  Finder& plain_;
  Extender extender_;
  const ContextIndex::Limits& limits_;
  const int8_t* xdrops_ = nullptr;  // by query offset, where they differ
  Score cutoff_;                    // what reaches it may be worth keeping
  Score highest_;                   // what reaches it is left to the plain finder

  HitRow<kRow> few_;

  // The waiting hits that found their diagonals free, what those held, and the hits behind them on
  // the same diagonals.
  Extender::Lanes& first_ = extender_.hits();
  alignas(kLanes) int32_t levels_[kMostLanes];
  int32_t later_count_ = 0;
  alignas(kLanes) int32_t later_diagonals_[kMostLanes];
  alignas(kLanes) int32_t later_s_[kMostLanes];
};

template <class Finder>
ManyHits<Finder>::ManyHits(Finder* plain)
    : plain_(*plain), extender_(plain->extender), limits_(plain->cutoffs.limits()) {
  // With a larger X-drop all go the plain way.
  const bool fits = limits_.highest_xdrop <= kHighestSum;
  highest_ = static_cast<Score>(fits ? kHighestSum : 0);
  cutoff_ = static_cast<Score>(std::clamp<int32_t>(limits_.lowest_cutoff, 0, highest_));
  if (fits && limits_.lowest_xdrop != limits_.highest_xdrop) xdrops_ = plain_.cutoffs.xdrops();
  first_.count = 0;
}

template <class Finder>
template <class Number, class Visit>
void ManyHits<Finder>::lay_out(std::span<const std::span<const uint16_t>> words, int32_t position,
                               int32_t mask, const Visit& visit) {
  constexpr int32_t kHalf = kLanes / 2;  // offsets in a vector
  const Vector masks = _mm512_set1_epi16(static_cast<int16_t>(mask));
  Row<uint16_t, Number> row;
  int32_t length = 0;
  for (size_t word = 0; word < words.size(); ++word) {
    const Vector positions = _mm512_set1_epi16(static_cast<int16_t>(position + word));
    const uint16_t* offsets = words[word].data();
    // Whether a list fills a vector, or two, is a coin toss, so two are copied always.
    static_assert(kLanes <= OffsetLists::kSpare);
    auto left = static_cast<int32_t>(words[word].size());
    do {
      for (int32_t i = 0; i < kLanes; i += kHalf) {
        const Vector q = _mm512_loadu_si512(offsets + i);
        _mm512_storeu_si512(row.diagonal + length + i,
                            _mm512_and_si512(_mm512_sub_epi16(q, positions), masks));
      }
      std::fill_n(row.word + length, kLanes, static_cast<Number>(word));
      length += std::min(left, kLanes);
      offsets += kLanes;
      left -= kLanes;
      if (length > kRow - kLanes) visit(row, std::exchange(length, 0));
    } while (left > 0);
  }
  visit(row, length);
}

template <class Finder>
void ManyHits<Finder>::add_words(std::span<const std::span<const uint16_t>> words, int32_t s,
                                 uint16_t begin) {
  lay_out<uint8_t>(words, begin + s, plain_.diagonals.mask,
                   [&](const auto& row, int32_t length) { visit(row, length, s); });
}

template <class Finder>
void ManyHits<Finder>::add_stretch(std::span<const std::span<const uint16_t>> words, int32_t s,
                                   int32_t begin) {
  const int32_t last = static_cast<int32_t>(words.size()) - 1;
  const Vector lowest = numbers(begin - s - last), mask = numbers(plain_.diagonals.mask);
  const auto visit_row = [&](const Row<uint16_t, uint16_t>& row, int32_t length) QUORL_AVX512 {
    Row<int32_t, uint16_t> in_table;
    for (int32_t i = 0; i < length; i += kNumbers) {
      const Vector diagonal = _mm512_add_epi32(load_numbers(row.diagonal + i), lowest);
      _mm512_storeu_si512(in_table.diagonal + i, _mm512_and_si512(diagonal, mask));
    }
    std::copy_n(row.word, length, in_table.word);
    visit(in_table, length, s);
  };
  lay_out<uint16_t>(words, -last, UINT16_MAX, visit_row);
}

template <class Finder>
int64_t ManyHits<Finder>::add_few_hits(const QuorlAaLookupTable& table, const uint8_t* letters,
                                       int32_t s, int32_t count) {
  return few_.add(table, letters, s, count, plain_.diagonals.mask, [this] { visit_few(); });
}

template <class Finder>
void ManyHits<Finder>::visit_few() {
  visit(few_, std::exchange(few_.length, 0), few_.first_word);
}

template <class Finder>
inline void ManyHits<Finder>::wait(int32_t diagonal, int32_t s, int32_t level) {
  // Which of the two it is nobody can foretell, so it is written to both places.
  const bool is_first = level != kSomeWait;
  first_.q[first_.count] = (diagonal + s) & plain_.diagonals.mask;
  first_.s[first_.count] = s;
  levels_[first_.count] = level;
  first_.count += is_first;
  later_diagonals_[later_count_] = diagonal;
  later_s_[later_count_] = s;
  later_count_ += !is_first;
}

template <class Finder>
template <class Hits>
void ManyHits<Finder>::visit(const Hits& row, int32_t length, int32_t first_word) {
  const Diagonals diagonals(plain_);
  alignas(kLanes) int32_t levels[kRow];
  uint16_t waiting[kRow + kNumbers];  // their places in the row
  int32_t count = 0;
  __m256i places = _mm256_set_epi16(15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0);
  for (int32_t i = 0; i < length; i += kNumbers) {
    const Vector s = _mm512_add_epi32(load_numbers(row.word + i), numbers(first_word));
    const auto [waits, level] = visit(diagonals, row.diagonal + i, s, length - i);
    store(levels + i, level);
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(waiting + count),
                        _mm256_maskz_compress_epi16(waits, places));
    count += static_cast<int32_t>(_mm_popcnt_u32(waits));
    places = _mm256_add_epi16(places, _mm256_set1_epi16(kNumbers));
  }
  for (int32_t i = 0; i < count; ++i) {
    const uint16_t place = waiting[i];
    wait(row.diagonal[place], first_word + row.word[place], levels[place]);
  }
  while (enough_wait()) extend_waiting();
}

// As PlainHitFinder::add_two_hit, for up to sixteen of `count` hits.
template <class Finder>
template <class Index>
typename ManyHits<Finder>::Visited ManyHits<Finder>::visit(const Diagonals& diagonals,
                                                           const Index* index, Vector s,
                                                           int32_t count) {
  const Vector some_wait = numbers(kSomeWait), half_reach = _mm512_srli_epi32(diagonals.reach, 1);
  const Vector position = diagonals.position(s), entries = load_numbers(index);
  const __mmask16 hits = first_numbers(count);
  Vector level = count < kNumbers ? _mm512_mask_i32gather_epi32(some_wait, hits, entries,
                                                                diagonals.levels, sizeof(DiagEntry))
                                  : load_each(diagonals.levels, index);
  __mmask16 waits;
  Vector next;
  const auto find_next = [&]() QUORL_AVX512 {
    const Vector behind = _mm512_add_epi32(_mm512_sub_epi32(position, level), diagonals.reach);
    // Rolled by a bit, what an extension left is larger than any reach.
    const __mmask16 extends = _mm512_cmplt_epu32_mask(_mm512_ror_epi32(behind, 1), half_reach);
    waits = extends | _mm512_cmpeq_epi32_mask(level, some_wait);
    const __mmask16 is_last_hit = _mm512_cmpge_epi32_mask(behind, diagonals.reach);
    next = _mm512_mask_mov_epi32(
        _mm512_mask_add_epi32(level, is_last_hit, position, diagonals.window), waits, some_wait);
  };
  find_next();

  // A later hit on the same diagonal finds what the one before it leaves.
  Vector before = _mm512_maskz_conflict_epi32(hits, entries);  // a bit for each earlier hit
  const __mmask16 later = _mm512_test_epi32_mask(before, before);
  if (later != 0) [[unlikely]] {
    const Vector last = _mm512_sub_epi32(numbers(31), _mm512_lzcnt_epi32(before));
    do {
      level = _mm512_mask_permutexvar_epi32(level, later, last, next);
      find_next();
      before = _mm512_and_si512(before, _mm512_sub_epi32(before, numbers(1)));
    } while (_mm512_test_epi32_mask(before, before) != 0);
  }

  if (count < kNumbers) {
    _mm512_mask_i32scatter_epi32(diagonals.levels, hits, entries, next, sizeof(DiagEntry));
  } else {
    store_each(next, diagonals.levels, index);
  }
  return {static_cast<__mmask16>(waits & hits), level};
}

template <class Finder>
void ManyHits<Finder>::finish() {
  visit_few();
  while (first_.count > 0) extend_waiting();
}

// For few diagonals. Where two sequences agree over long stretches, most hits lie on one, and going
// through all of them again after each extension would take long.
template <class Finder>
void ManyHits<Finder>::extend_one_by_one() {
  for (int32_t i = 0; i < first_.count; ++i) {
    const QuorlWordHit hit = {first_.q[i], first_.s[i]};
    plain_.diagonals.at(hit).value = levels_[i];
    plain_.add_two_hit({&hit, 1});
  }
  for (int32_t i = 0; i < later_count_; ++i) {
    const int32_t s = later_s_[i];
    const QuorlWordHit hit = {(later_diagonals_[i] + s) & plain_.diagonals.mask, s};
    plain_.add_two_hit({&hit, 1});
  }
  first_.count = later_count_ = 0;
}

template <class Finder>
void ManyHits<Finder>::extend_waiting() {
  if (first_.count < kFewWait) return extend_one_by_one();
  alignas(kLanes) int8_t distance[kMostLanes];
  HitSet in_hsp = {};
  find_distances(distance, &in_hsp);
  set_xdrops();
  extender_.extend_left();

  const auto waiting = [&](int32_t lane) {
    return ~0ull >> (kLanes - std::min(first_.count - lane, kLanes));
  };
  const auto reaches = [&](int32_t score, int32_t lane) QUORL_AVX512 {
    return ~is_above(LaneSums<Score>::all(score), load_sums(first_.best + lane));
  };
  // What scores too much or is too long is left to the plain finder.
  const auto is_plain = [&](int32_t lane) QUORL_AVX512 {
    return reaches(highest_, lane) |
           _mm512_cmpeq_epi8_mask(load(first_.stop + lane), bytes(kBlock * kMostBlocks));
  };
  HitSet plain = {}, right = {}, good = {}, counted_later = {};
  for (int32_t lane = 0; lane < first_.count; lane += kLanes) {
    const int32_t i = lane / kLanes;
    plain[i] = waiting(lane) & (in_hsp[i] | is_plain(lane));
    // Only a left half that reaches the last hit is worth a right one.
    right[i] = _mm512_mask_cmpge_epi8_mask(waiting(lane) & ~plain[i], load(first_.letters + lane),
                                           load(distance + lane));
  }
  extender_.extend_right(right);
  for (int32_t lane = 0; lane < first_.count; lane += kLanes) {
    const int32_t i = lane / kLanes;
    plain[i] |= right[i] & is_plain(lane);
    good[i] = waiting(lane) & ~plain[i] & reaches(cutoff_, lane);
    counted_later[i] = plain[i] | good[i];
  }

  store_levels(right, plain);
  count_extensions(counted_later);
  visit_set(good, [&](int32_t i) {
    const int32_t q = first_.q[i];
    plain_.save({q, first_.s[i]}, {levels_[i]}, extender_.extended(i), plain_.cutoffs(q));
  });
  add_plainly(plain);
  first_.count = 0;
  visit_later();
}

template <class Finder>
void ManyHits<Finder>::set_xdrops() {
  if (!xdrops_) {
    std::fill_n(first_.xdrop, first_.count,
                static_cast<Score>(std::min(limits_.lowest_xdrop, kHighestSum)));
    return;
  }
  for (int32_t i = 0; i < first_.count; ++i) first_.xdrop[i] = xdrops_[first_.q[i]];
}

// How far left an extension must reach and, with kOlder, whether there is to be none.
template <class Finder>
void ManyHits<Finder>::find_distances(int8_t* distance, HitSet* in_hsp) const {
  const Diagonals diagonals(plain_);
  for (int32_t i = 0; i < first_.count; i += kNumbers) {
    const Vector s = load(first_.s + i), position = diagonals.position(s);
    const Vector twice =
        _mm512_sub_epi32(_mm512_add_epi32(position, diagonals.window), load(levels_ + i));
    Vector letters = _mm512_srai_epi32(twice, 1);
    if constexpr (kRules == HitRules::kOlder) {
      letters = _mm512_add_epi32(letters, numbers(1));
      const __mmask16 hits = first_numbers(first_.count - i);
      const Vector hsp_end =
          _mm512_mask_i32gather_epi32(s, hits, diagonals.index(load(first_.q + i), s),
                                      plain_.diagonals.hsp_ends.data(), sizeof(int32_t));
      const uint64_t lies_inside =
          _mm512_mask_cmplt_epi32_mask(hits, _mm512_srai_epi32(position, 1), hsp_end);
      (*in_hsp)[i / kLanes] |= lies_inside << i % kLanes;
    }
    _mm_store_si128(reinterpret_cast<__m128i*>(distance + i), _mm512_cvtsepi32_epi8(letters));
  }
}

// What the extensions leave on their diagonals, as PlainHitFinder::extend_two_hit. The plain finder
// gets its ones as they were.
template <class Finder>
void ManyHits<Finder>::store_levels(const HitSet& right, const HitSet& plain) {
  const Diagonals diagonals(plain_);
  const Vector word_length = numbers(plain_.extender.word_length);
  const int8_t* const last = kRules == HitRules::kOlder ? first_.letters : first_.stop;
  for (int32_t i = 0; i < first_.count; i += kNumbers) {
    const auto part = [&](const HitSet& hits) {
      return static_cast<__mmask16>(hits[i / kLanes] >> i % kLanes);
    };
    const Vector s = load(first_.s + i);
    const Vector position = diagonals.position(s);
    const Vector letters = _mm512_sub_epi32(
        _mm512_cvtepi8_epi32(_mm_load_si128(reinterpret_cast<const __m128i*>(last + i))),
        word_length);
    const Vector index = diagonals.index(load(first_.q + i), s);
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
    level = _mm512_mask_mov_epi32(level, part(plain), load(levels_ + i));
    _mm512_mask_i32scatter_epi32(diagonals.levels, first_numbers(first_.count - i), index, level,
                                 sizeof(DiagEntry));
  }
}

// Counts all but some, which is faster than to pick out the many others.
template <class Finder>
void ManyHits<Finder>::count_extensions(const HitSet& without) {
  if (!plain_.extensions && plain_.first_counted == 0) {
    plain_.counts.extended += first_.count;
    for (const uint64_t part : without) plain_.counts.extended -= std::popcount(part);
    return;
  }
  const auto count = [&](int32_t i, int32_t times) {
    const int32_t q = first_.q[i];
    plain_.counts.extended += q >= plain_.first_counted ? times : 0;
    if (plain_.extensions) plain_.extensions[q] += static_cast<uint32_t>(times);
  };
  for (int32_t i = 0; i < first_.count; ++i) count(i, 1);
  visit_set(without, [&](int32_t i) { count(i, -1); });
}

template <class Finder>
void ManyHits<Finder>::add_plainly(const HitSet& hits) {
  visit_set(hits, [&](int32_t i) {
    const QuorlWordHit hit = {first_.q[i], first_.s[i]};
    plain_.add_two_hit({&hit, 1});
  });
}

// They may have to wait again.
template <class Finder>
void ManyHits<Finder>::visit_later() {
  const Diagonals diagonals(plain_);
  const int32_t count = std::exchange(later_count_, 0);
  for (int32_t i = 0; i < count; i += kNumbers) {
    const auto [waits, level] =
        visit(diagonals, later_diagonals_ + i, load(later_s_ + i), count - i);
    alignas(kLanes) int32_t levels[kNumbers];
    store(levels, level);
    for (uint32_t rest = waits; rest != 0; rest &= rest - 1) {
      const int32_t k = std::countr_zero(rest);
      wait(later_diagonals_[i + k], later_s_[i + k], levels[k]);
    }
  }
}

}  // namespace

template <class Finder>
bool find_many_hits_avx512(const LookupTableWrap* lookup_wrap, const QuorlSequenceBlk* subject,
                           Finder* finder) {
  const auto& table = *lookup_table<QuorlAaLookupTable>(lookup_wrap);
  const bool is_narrow = table.cell_width == eNarrowCells;
  if (is_narrow ? finder->diagonals.mask > std::numeric_limits<uint16_t>::max()
                : table.stretches.count == 0) {
    return false;
  }
  ManyHits<Finder> many(finder);
  if (!many.can_score()) return false;
  if (has_few_hits(table)) {
    find_few_hits(table, subject, finder, &many);
  } else if (is_narrow) {
    find_in_words(table, subject, finder, &many);
  } else {
    find_in_stretches(table, subject, finder, &many);
  }
  return true;
}
template bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*,
                                    PlainHitFinder<HitRules::kCore>*);
template bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*,
                                    PlainHitFinder<HitRules::kOlder>*);
template bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*,
                                    PositionHitFinder*);

bool find_in_profiles_avx512(const QuorlSequenceBlk& query, ProfileWords* words,
                             ProfileHitFinder* finder) {
  ManyHits<ProfileHitFinder> many(finder);
  if (!many.can_score()) return false;
  find_in_profiles<uint16_t>(query, words, &many);
  return true;
}

}  // namespace quorl

#else

namespace quorl {
template <class Finder>
bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*, Finder*) {
  return false;
}
template bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*,
                                    PlainHitFinder<HitRules::kCore>*);
template bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*,
                                    PlainHitFinder<HitRules::kOlder>*);
template bool find_many_hits_avx512(const LookupTableWrap*, const QuorlSequenceBlk*,
                                    PositionHitFinder*);
bool find_in_profiles_avx512(const QuorlSequenceBlk&, ProfileWords*, ProfileHitFinder*) {
  return false;
}
}  // namespace quorl

#endif
