// Numbers the words that occur, in their order, where there are millions of possible words and few
// of them occur.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <new>
#include <span>
#include <utility>
#include <vector>

#include "runtime/threads/workers.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/lookup/offset_lists.h"

namespace quorl {

// How many bits are set. std::popcount is a call where the compiler can't count on the processor's
// own instruction.
inline uint32_t count_bits(uint64_t bits) {
  bits -= bits >> 1 & 0x5555555555555555;
  bits = (bits & 0x3333333333333333) + (bits >> 2 & 0x3333333333333333);
  bits = (bits + (bits >> 4)) & 0x0f0f0f0f0f0f0f0f;
  return static_cast<uint32_t>(bits * 0x0101010101010101 >> 56);
}

class WordNumbers {
 public:
  struct Block {
    uint64_t present;  // a bit for each of 64 words
    uint32_t first;    // number of the first one
  };

  WordNumbers() = default;
  explicit WordNumbers(size_t possible_words) : blocks_(possible_words / 64 + 1) {}

  void add(size_t word) { blocks_[word / 64].present |= uint64_t{1} << word % 64; }
  // To be called after the last word; returns how many there are.
  size_t finish() {
    uint32_t count = 0;
    for (Block& block : blocks_) {
      block.first = count;
      count += count_bits(block.present);
    }
    return count;
  }

  // Sets bit (word & 31) of bits[word >> shift] for every word; shift is 5 at least.
  void mark(std::vector<uint32_t>* bits, int32_t shift) const {
    for (size_t i = 0; i < blocks_.size(); ++i) {
      const uint64_t present = blocks_[i].present;
      if (present == 0) continue;
      (*bits)[64 * i >> shift] |= static_cast<uint32_t>(present);
      (*bits)[(64 * i + 32) >> shift] |= static_cast<uint32_t>(present >> 32);
    }
  }

  bool contains(size_t word) const { return blocks_[word / 64].present >> word % 64 & 1; }
  size_t operator[](size_t word) const {
    const Block& block = blocks_[word / 64];
    return block.first + count_bits(block.present & ((uint64_t{1} << word % 64) - 1));
  }
  void prefetch(size_t word) const { __builtin_prefetch(&blocks_[word / 64]); }
  std::span<const Block> blocks() const { return blocks_; }
  size_t memory() const { return blocks_.size() * sizeof(Block); }

 private:
  std::vector<Block> blocks_;
};

// The positions of a sequence that words begin at, in parts for the threads that have nothing else
// to do. A short sequence is one part. Each part begins at a multiple of eight.
class WordParts {
 public:
  explicit WordParts(int32_t positions)
      : positions_(positions), threads_(positions < kMany ? 1 : all_workers()) {}

  int32_t threads() const { return threads_; }
  size_t count() const { return static_cast<size_t>(threads_); }
  SSeqRange operator[](size_t part) const { return {begin(part), begin(part + 1) - 1}; }

 private:
  static constexpr int32_t kMany = 1 << 18;

  int32_t begin(size_t part) const {
    if (part == count()) return positions_;
    return static_cast<int32_t>(int64_t{positions_} * static_cast<int64_t>(part) / threads_) & ~7;
  }

  int32_t positions_;
  int32_t threads_;
};

// The offsets of such words.
template <class Offset>
struct BasicSparseOffsetLists {
  WordNumbers numbers;
  BasicOffsetLists<Offset> offsets;  // by number

  // Collects what `add_part(part, add)` adds as add(word, position), part after part. Each is run
  // twice. The lists hold what `offset_of` makes of the positions.
  template <class AddPart, class OffsetOf = std::identity>
  BasicSparseOffsetLists(size_t possible_words, const WordParts& parts, const AddPart& add_part,
                         const OffsetOf& offset_of = {})
      : numbers(possible_words) {
    // Words come in any order, and each would miss the cache. So they are first divided into ranges
    // of words that fit into it.
    struct Entry {
      uint32_t word;
      int32_t position;
    };
    constexpr size_t kRange = 1 << 16;
    const size_t ranges = possible_words / kRange + 1;
    std::vector<std::vector<size_t>> places(parts.count());
    share_work(parts.threads(), places.size(), [&](size_t part) {
      std::vector<size_t> counts(ranges);
      add_part(parts[part], [&](size_t word, int32_t) { ++counts[word / kRange]; });
      places[part] = std::move(counts);
    });
    size_t total = 0;
    for (size_t range = 0; range < ranges; ++range) {
      for (auto& of_part : places) total += std::exchange(of_part[range], total);
    }
    if (total > INT32_MAX) throw std::bad_alloc();
    offsets.offsets = uncleared_vector<Offset>(total, offsets.kSpare);
    // New memory takes long to get. So the entries lie where the lists will, if there is room.
    constexpr bool kInPlace = sizeof(Offset) >= sizeof(Entry);
    WorkBuffer buffer;
    if (!kInPlace) buffer.reserve(total * sizeof(Entry));
    void* const room = kInPlace ? static_cast<void*>(offsets.offsets.data()) : buffer.bytes();
    const std::span entries(static_cast<Entry*>(room), total);
    share_work(parts.threads(), places.size(), [&](size_t part) {
      size_t* const next = places[part].data();
      add_part(parts[part], [&](size_t word, int32_t position) {
        entries[next[word / kRange]++] = {static_cast<uint32_t>(word), position};
      });
    });

    // Now the last part's places are the ends of the ranges, which have nothing in common.
    const auto visit_ranges = [&](const auto& visit) {
      share_work(parts.threads(), ranges, [&](size_t range) {
        const size_t begin = range == 0 ? 0 : places.back()[range - 1];
        const size_t end = places.back()[range];
        if (begin < end) visit(range, begin, entries.subspan(begin, end - begin));
      });
    };
    visit_ranges([this](size_t, size_t, std::span<const Entry> own) {
      for (const Entry& entry : own) numbers.add(entry.word);
    });
    const size_t count = numbers.finish();
    offsets.bounds = uncleared_vector<int32_t>(count + 1);
    offsets.bounds[0] = 0;
    visit_ranges([&](size_t range, size_t begin, std::span<const Entry> own) {
      std::vector<Entry> copy;
      if (kInPlace) {
        copy.assign(own.begin(), own.end());
        own = copy;
      }
      const size_t next_range = (range + 1) * kRange;
      const size_t first = numbers[range * kRange];
      const size_t last = next_range < possible_words ? numbers[next_range] : count;
      const std::span ends(offsets.bounds.data() + 1 + first, last - first);
      std::ranges::fill(ends, 0);
      for (const Entry& entry : own) ++ends[numbers[entry.word] - first];
      auto place = static_cast<int32_t>(begin);
      for (int32_t& end : ends) place += std::exchange(end, place);
      for (const Entry& entry : own) {
        offsets.offsets[ends[numbers[entry.word] - first]++] = offset_of(entry.position);
      }
    });
  }
  BasicSparseOffsetLists() = default;

  // For a word whose list will be asked for soon. As a call it would be left out: it gives nothing.
  [[gnu::always_inline]] void prefetch(size_t word) const {
    __builtin_prefetch(offsets.bounds.data() + numbers[word]);
  }
  // Empty for a word that does not occur.
  std::span<const Offset> operator[](size_t word) const {
    return numbers.contains(word) ? offsets[numbers[word]] : std::span<const Offset>();
  }
};
using SparseOffsetLists = BasicSparseOffsetLists<int32_t>;

}  // namespace quorl
