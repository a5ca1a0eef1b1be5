// The hits that a profile database's lookup file has for the words of some queries. They are read
// at once, as each word's stand in a page of their own: to map the pages would cost more than the
// rest of a small search.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "search_core/engine/memory.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/lookup/profile_table.h"

namespace quorl {

class ProfileWordHits {
 public:
  ProfileWordHits(const RPSLookupTable& table, std::span<const QuorlSequenceBlk* const> queries,
                  int32_t thread_count);
  ProfileWordHits(const ProfileWordHits&) = delete;
  ProfileWordHits& operator=(const ProfileWordHits&) = delete;

  // All of one of the queries' words but the first, which stands in its cell. Their places are
  // within 32 bits from data().
  std::span<const int32_t> of(int32_t word) const {
    const auto [begin, end] = places_[static_cast<size_t>(word)];
    return {hits_ + begin, hits_ + end};
  }
  const int32_t* data() const { return hits_; }

 private:
  struct Place {
    uint32_t begin, end;
  };
  bool read(const RPSLookupTable& table, std::vector<int32_t> words, int32_t thread_count);

  std::vector<Place> places_;  // by word
  const int32_t* hits_;
  UnclearedVector<int32_t> read_;  // empty when they are those of the mapped file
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
