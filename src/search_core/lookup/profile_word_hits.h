// Where the words of some queries stand in the stretches of a profile database.
//
// Its lookup file has a long list for each word. The lists are read at once, since each lies in
// pages of its own: to map those would cost more than the rest of a small search. They are kept in
// half of their size, as the last 16 bits tell the places in a stretch apart.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <tuple>
#include <vector>

#include "search_core/engine/memory.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/lookup/profile_stretches.h"
#include "search_core/lookup/profile_table.h"

namespace quorl {

class ProfileWordHits {
 public:
  // `window` is that of the two-hit method.
  ProfileWordHits(const RPSLookupTable& table, std::span<const QuorlSequenceBlk* const> queries,
                  std::span<const ProfileStretch> stretches, int32_t window, int32_t thread_count);
  ProfileWordHits(const ProfileWordHits&) = delete;
  ProfileWordHits& operator=(const ProfileWordHits&) = delete;

  // Whether 16 bits are enough for all diagonals of a stretch; otherwise all 32 are kept.
  bool are_short() const { return are_short_; }

  // The hits of one of the queries' words in a stretch, run-up and all, in their order: positions
  // of its last letter among all profiles, or the last bits of that. Behind them kSpare more can be
  // read.
  template <class Offset>
  std::span<const Offset> of(size_t stretch, int32_t word) const {
    const auto [begin, end] = places_[stretch * word_count_ + numbers_[static_cast<size_t>(word)]];
    const Offset* const all = std::get<UnclearedVector<Offset>>(offsets_).data();
    return {all + begin, all + end};
  }
  static constexpr size_t kSpare = 64;

 private:
  struct Place {
    uint32_t begin, end;
  };
  struct Part;

  std::vector<Part> lay_out(const RPSLookupTable& table, std::vector<int32_t> words);
  template <class Offset>
  void store(const RPSLookupTable& table, std::span<const Part> parts,
             std::span<const ProfileStretch> stretches, int32_t thread_count);
  template <class Offset>
  void store_word(int32_t word, uint32_t place, std::span<const int32_t> hits,
                  std::span<const ProfileStretch> stretches);

  bool are_short_;
  size_t word_count_ = 0, hit_count_ = 0;
  std::vector<uint16_t> numbers_;  // of the queries' words, by word
  UnclearedVector<Place> places_;  // by stretch and number
  std::tuple<UnclearedVector<uint16_t>, UnclearedVector<uint32_t>> offsets_;  // one of them
};

// Calls visit(word, s) for the words that begin at `first` and up to `count` places behind it.
template <class Visit>
void for_each_profile_word(const QuorlSequenceBlk& query, int32_t first, int32_t count,
                           Visit visit) {
  const uint8_t* const last_letters = query.sequence + RPSLookupTable::wordsize - 1;
  int32_t word = query.sequence[first] << RPSLookupTable::charsize | query.sequence[first + 1];
  for (int32_t s = first; s < first + count; ++s) {
    word = (word << RPSLookupTable::charsize | last_letters[s]) & RPSLookupTable::mask;
    visit(word, s);
  }
}

}  // namespace quorl
