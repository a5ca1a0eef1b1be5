#include "search_core/extend/gapped_limits.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "search_core/engine/instructions.h"

// How it works: both halves of an extension begin with the bases that match at once, up to the
// first that don't. No alignment gains anything by a gap before them. From there on all alignments
// are tried in a band of sixteen diagonals, for some rows. They are those of the X-drop aligner and
// some that it would drop sooner, so none of its alignments scores more. Where one is left at the
// end of the rows or at the edge of the band, nothing is known.
//
// A half has the cells of every other diagonal in eight neighbouring bytes, since the cells with
// the same sum of row and column depend on those of the two sums before, but not on each other.

// All functions that take or give vectors are inlined, so it doesn't matter how they would do it.
#pragma GCC diagnostic ignored "-Wpsabi"

namespace quorl {
namespace {

constexpr int32_t kLanes = 8;  // cells of a half
constexpr int32_t kRows = 20;  // hardly any alignment that will fail is left by then
constexpr int32_t kWords = 3;  // of eight letters each: those of all rows, and half the band
constexpr size_t kMostHalves = 2 * GappedLimits::kMost;
static_assert(kWords * kLanes >= kRows + kLanes / 2);

constexpr uint64_t kAllBytes = 0x0101010101010101;
constexpr uint8_t kNoBase = 0x40;  // matches nothing
constexpr uint64_t kAmbiguous = 0x0C * kAllBytes;

// Registers for two halves and more.
struct Bytes16 {
  typedef int8_t Cells __attribute__((vector_size(16)));
  typedef uint64_t Words __attribute__((vector_size(16)));
};
struct Bytes32 {
  typedef int8_t Cells __attribute__((vector_size(32)));
  typedef uint64_t Words __attribute__((vector_size(32)));
};
struct Bytes64 {
  typedef int8_t Cells __attribute__((vector_size(64)));
  typedef uint64_t Words __attribute__((vector_size(64)));
};

// Eight bases of two bits to a byte each.
uint64_t spread(uint64_t bases) {
  bases = (bases | bases << 24) & 0x000000FF000000FF;
  bases = (bases | bases << 12) & 0x000F000F000F000F;
  return (bases | bases << 6) & 0x0303030303030303;
}

// The same with the last base first.
uint64_t reversed(uint64_t bases) {
  bases = __builtin_bswap64(bases);
  bases = (bases >> 4 & 0x0F0F0F0F0F0F0F0F) | (bases & 0x0F0F0F0F0F0F0F0F) << 4;
  return (bases >> 2 & 0x3333333333333333) | (bases & 0x3333333333333333) << 2;
}

// What lies on one side of an extension's start, the nearest letter in the lowest bits.
template <bool kToTheRight>
struct Side {
  const PackedBases& subject;
  const ExtensionStart& start;

  uint64_t subject_bases(int32_t i) const {
    const int32_t s = start.subject_offset;
    return kToTheRight ? reversed(subject.from(s + i)) : subject.before(s - i);
  }
  int32_t query_room(int32_t i) const {
    const int32_t q = start.query_offset;
    return (kToTheRight ? start.query_length - q : q) - i;
  }
  uint64_t query_word(int32_t i) const {
    const uint8_t* const from = start.query + start.query_offset + (kToTheRight ? i : -i - kLanes);
    uint64_t word;
    if (query_room(i) >= kLanes) [[likely]] {
      std::memcpy(&word, from, sizeof word);
    } else {
      std::array<uint8_t, kLanes> letters;
      letters.fill(kNoBase);
      for (int32_t k = 0; k < query_room(i); ++k) {
        const int32_t at = kToTheRight ? k : kLanes - 1 - k;
        letters[at] = from[at];
      }
      std::memcpy(&word, letters.data(), sizeof word);
    }
    return kToTheRight ? word : __builtin_bswap64(word);
  }
  int32_t matches() const {  // up to the first other pair
    const int32_t s = start.subject_offset;
    const int32_t room = std::min(query_room(0), kToTheRight ? subject.length - s : s);
    for (int32_t count = 0; count < room; count += kLanes) {
      const uint64_t differences = query_word(count) ^ spread(subject_bases(count) & 0xFFFF);
      if (differences != 0) return std::min(room, count + std::countr_zero(differences) / 8);
    }
    return room;
  }
};

}  // namespace

struct GappedLimits::Halves {
  // Letters behind the first matches.
  alignas(64) uint64_t query[kWords][kMostHalves];
  alignas(64) uint64_t subject[kWords][kMostHalves];
  // What the rows gain, and whether alignments are left behind them.
  alignas(64) uint64_t gain[kMostHalves];
  alignas(64) uint64_t goes_on[kMostHalves];

  // Returns how many bases match at once, or -1 when there are ambiguous letters.
  template <bool kToTheRight>
  int32_t set(size_t half, const Side<kToTheRight>& side) {
    const int32_t matches = side.matches();
    const uint64_t bases = side.subject_bases(matches);
    uint64_t letters = 0;
    for (int32_t i = 0; i < kWords; ++i) {
      letters |= query[i][half] = side.query_word(matches + i * kLanes);
      subject[i][half] = spread(bases >> 16 * i & 0xFFFF);
    }
    return (letters & kAmbiguous) == 0 ? matches : -1;
  }
};

GappedLimits::GappedLimits(ScoreRows matrix, int32_t gap_first, int32_t gap_next,
                           int32_t x_dropoff) {
  constexpr int32_t kBases = 4;
  const int32_t match = matrix[0][0], mismatch = matrix[0][1];
  const int32_t dropped = -x_dropoff - 2 * match - 1;  // stays below for two rows
  has_limits_ = match > 0 && mismatch < 0 && gap_next >= 0 && gap_first >= gap_next &&
                (kRows + 1) * match <= INT8_MAX && x_dropoff <= INT8_MAX &&
                dropped + mismatch - std::max(-mismatch, gap_first) >= INT8_MIN;
  for (int32_t i = 0; i < kBases * kBases; ++i) {
    const int32_t q = i / kBases, s = i % kBases;
    has_limits_ = has_limits_ && matrix[q][s] == (q == s ? match : mismatch);
  }
  if (!has_limits_) return;
  costs_ = {static_cast<int8_t>(match),
            static_cast<int8_t>(mismatch),
            static_cast<int8_t>(gap_first - gap_next),
            static_cast<int8_t>(gap_next),
            static_cast<int8_t>(-x_dropoff),
            static_cast<int8_t>(dropped)};
}

// Aligns as many halves as there are words in a register.
template <class Register>
[[gnu::always_inline]] inline void GappedLimits::align(const Costs& costs, Halves* halves,
                                                       size_t first) {
  using Cells = Register::Cells;
  using Words = Register::Words;
  const auto load = [first](const uint64_t(&from)[kMostHalves]) __attribute__((always_inline)) {
    Words words;
    std::memcpy(&words, from + first, sizeof words);
    return words;
  };
  const auto higher = [](const Cells& a, const Cells& b) __attribute__((always_inline)) {
    return a > b ? a : b;
  };
  const auto all = [](int8_t value) __attribute__((always_inline)) {
    return (Cells)(Words{} + static_cast<uint8_t>(value) * kAllBytes);
  };
  const Cells match = all(costs.match), mismatch = all(costs.mismatch);
  const Cells open = all(costs.gap_open), next = all(costs.gap_next);
  const Cells lowest = all(costs.lowest), dropped = all(costs.dropped);
  const Words lowest_lane = Words{} + 0xFF, highest_lane = lowest_lane << 56;
  const Words dropped_first = (Words)dropped & lowest_lane;
  const Words dropped_last = (Words)dropped & highest_lane;

  // Of each sum of row and column: the best scores, and those of gaps in either sequence. Even sums
  // have the diagonals -8, -6, .. 6, odd ones -7, -5, .. 7.
  struct Scores {
    Cells best, query_gap, subject_gap, highest;
  };
  const Words start = Words{} + (uint64_t{0xFF} << 8 * kLanes / 2);
  Scores even = {(Cells)((Words)dropped & ~start), dropped, dropped, dropped};
  Scores odd = {dropped, dropped, dropped, dropped};
  even.highest = even.best;

  // The letters of the cells: the query's go up with the diagonals, the subject's down.
  Words query_letters = load(halves->query[0]), subject_letters = load(halves->subject[0]);
  Words query = query_letters << 40, subject = Words{};
  query_letters >>= 24;
  const auto next_subject = [&]() __attribute__((always_inline)) {
    subject = subject << 8 | (subject_letters & 0xFF);
    subject_letters >>= 8;
  };
  for (int32_t i = 0; i < kLanes / 2; ++i) next_subject();
  const auto extend = [&](Scores * scores, bool drops) __attribute__((always_inline)) {
    const Cells pair = (Cells)query == (Cells)subject ? match : mismatch;
    const Cells best = higher(scores->best + pair, higher(scores->query_gap, scores->subject_gap));
    scores->best = drops ? (best >= lowest ? best : dropped) : best;
    scores->highest = higher(scores->highest, scores->best);
  };
#pragma GCC unroll 32
  for (int32_t row = 0; row < kRows; ++row) {
    if ((row + 3) % kLanes == 0) query_letters = load(halves->query[(row + 3) / kLanes]);
    if ((row + 4) % kLanes == 0) subject_letters = load(halves->subject[(row + 4) / kLanes]);

    query = query >> 8 | query_letters << 56;
    query_letters >>= 8;
    const Cells from_even = even.best - open;
    odd.query_gap = higher(even.query_gap, from_even) - next;
    odd.subject_gap =
        (Cells)((Words)higher(even.subject_gap, from_even) >> 8 | dropped_last) - next;
    extend(&odd, row % 2 == 0);

    next_subject();
    const Cells from_odd = odd.best - open;
    even.query_gap = (Cells)((Words)higher(odd.query_gap, from_odd) << 8 | dropped_first) - next;
    even.subject_gap = higher(odd.subject_gap, from_odd) - next;
    extend(&even, row % 2 == 1);
  }

  const auto lives = [&](const Cells& cells) __attribute__((always_inline)) {
    return (Words)(cells >= lowest);
  };
  const Words goes_on = lives(even.best) | lives(odd.best) | (lives(even.highest) & lowest_lane) |
                        (lives(odd.highest) & highest_lane);
  Words gain = (Words)higher(even.highest, odd.highest);
  for (const int32_t bits : {32, 16, 8}) gain = (Words)higher((Cells)gain, (Cells)(gain >> bits));
  gain &= lowest_lane;
  std::memcpy(halves->gain + first, &gain, sizeof gain);
  std::memcpy(halves->goes_on + first, &goes_on, sizeof goes_on);
}

// The same source in wider registers saves searches with thousands of reads (quorln) 4 % of their
// time.
#ifdef __x86_64__
__attribute__((target("avx2"))) void GappedLimits::align_avx2(const Costs& costs, Halves* halves,
                                                              size_t count) {
  for (size_t i = 0; i < count; i += 4) align<Bytes32>(costs, halves, i);
}
__attribute__((target("avx512bw,avx512vl"))) void GappedLimits::align_avx512(const Costs& costs,
                                                                             Halves* halves) {
  align<Bytes64>(costs, halves, 0);
}
#endif

GappedLimits::Limits GappedLimits::operator()(const PackedBases& subject,
                                              std::span<const ExtensionStart> starts) const {
  Limits limits;
  Halves halves{};
  for (size_t i = 0; i < starts.size(); ++i) {
    const int32_t left = halves.set(2 * i, Side<false>{subject, starts[i]});
    const int32_t right = halves.set(2 * i + 1, Side<true>{subject, starts[i]});
    limits[i] = left < 0 || right < 0 ? kUnknown : (left + right) * costs_.match;
  }
  const size_t count = 2 * starts.size();
#ifdef __x86_64__
  if (usable_instructions >= Instructions::kAvx512) {
    align_avx512(costs_, &halves);
  } else if (usable_instructions >= Instructions::kAvx2) {
    align_avx2(costs_, &halves, count);
  } else
#endif
  {
    for (size_t i = 0; i < count; i += 2) align<Bytes16>(costs_, &halves, i);
  }
  for (size_t i = 0; i < starts.size(); ++i) {
    if (limits[i] == kUnknown) continue;
    const bool is_known = (halves.goes_on[2 * i] | halves.goes_on[2 * i + 1]) == 0;
    limits[i] = is_known
                    ? limits[i] + static_cast<int32_t>(halves.gain[2 * i] + halves.gain[2 * i + 1])
                    : kUnknown;
  }
  return limits;
}

}  // namespace quorl
