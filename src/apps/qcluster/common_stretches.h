// Tells of most pairs of proteins without an alignment that they can't be linked. One that links
// them is so good all along that somewhere ten letters in a row, without a gap, score high;
// proteins that are not related have hardly ever such a stretch in common.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "apps/qcluster/link_scores.h"

namespace quorl {

// The stretches of some queries.
class CommonStretches {
 public:
  using Letters = std::span<const uint8_t>;

  CommonStretches(const LinkScores& scores, const ClusterParameters& wanted,
                  std::span<const Letters> queries);

  // False when an alignment that links the query could do without such a stretch.
  bool tell_of(size_t query) const { return needed_[query] > 0; }

  // Calls found(i) for each query that they tell of and that has one in common with the subject;
  // more than once, maybe.
  template <class Found>
  void find(Letters subject, const Found& found) const {
    // Words of queries are looked up together, so that they are on the way from memory.
    static thread_local std::vector<Place> places;
    places.resize(std::max(places.size(), subject.size()));
    size_t count = 0;
    uint32_t word = 0;
    for (size_t i = 0; i < subject.size(); ++i) {
      word = (word << kLetterBits | subject[i]) & kWordMask;
      const uint32_t bit = hash(word);
      places[count] = {bit, int32_t(i + 1 - kWord)};
      count += bits_[bit / 64] >> bit % 64 & 1;  // a jump could not be foreseen
    }
    const std::span<Place> known(places.data(), count);
    for (Place& place : known) {
      place.bit = list_of(place.bit);
      __builtin_prefetch(&lists_[place.bit]);
    }
    for (const Place& place : known) __builtin_prefetch(&entries_[lists_[place.bit]]);
    for (const auto& [list, offset] : known) {
      if (offset < 0) continue;
      for (int32_t e = lists_[list]; e < lists_[list + 1]; ++e) {
        const int32_t place = entries_[e];
        const int32_t query = queries_[size_t(place) / kStep];
        if (is_common(place, needed_[query], subject, offset)) found(query);
      }
    }
  }

  // Whether letters that stand for several amino acids, or none, are among them: nothing is known
  // of their words.
  static bool has_others(Letters letters);

 private:
  static constexpr size_t kWord = 5;
  static constexpr size_t kStretch = 2 * kWord;
  static constexpr size_t kStep = 32;
  static constexpr int kLetterBits = 5;
  static constexpr uint32_t kWordMask = (1u << kWord * kLetterBits) - 1;
  static constexpr int kBits = 21;  // of a word's hash

  // A word that can be one half of a stretch in common, where the query has another one.
  struct Entry {
    uint32_t word;
    int32_t place;  // of the query's word in letters_
  };
  struct Place {  // of a subject's word that may have entries
    uint32_t bit;
    int32_t offset;
  };
  struct Partner {
    uint8_t letter;
    int32_t score;
  };

  // The highest bits depend on all letters.
  static uint32_t hash(uint32_t word) { return word * 0x9E3779B1u >> (32 - kBits); }
  uint32_t list_of(uint32_t bit) const {
    return lists_before_[bit / 64] + count_bits(bits_[bit / 64] & ((uint64_t{1} << bit % 64) - 1));
  }
  // Not all processors have an instruction for it, and std::popcount calls a function then.
  static uint32_t count_bits(uint64_t bits) {
    bits -= bits >> 1 & 0x5555555555555555;
    bits = (bits & 0x3333333333333333) + (bits >> 2 & 0x3333333333333333);
    return uint32_t(((bits + (bits >> 4)) & 0x0F0F0F0F0F0F0F0F) * 0x0101010101010101 >> 56);
  }
  int32_t score_of(size_t place, const uint8_t* subject) const {
    int32_t score = 0;
    for (size_t i = 0; i < kWord; ++i) score += pairs_[letters_[place + i]][subject[i]];
    return score;
  }
  bool is_common(int32_t place, int32_t needed, Letters subject, int32_t offset) const;

  int32_t needed_stretch(std::span<const int32_t> sums, double coverage) const;
  bool needs_stretch(std::span<const int32_t> sums, size_t covered, int32_t score) const;
  void add_query(int32_t query, Letters letters, std::span<const int32_t> sums);
  void add_words(const Entry& begun, size_t length, int32_t needed);
  void list_words();

  const LinkScores& scores_;
  std::array<std::array<int32_t, 32>, 32> pairs_;
  std::array<std::array<Partner, 20>, kAminoAcidCodes> partners_;  // of each letter, best first
  std::vector<int32_t> needed_;         // by a stretch of each query; 0 when they don't tell of it
  std::vector<uint8_t> letters_;        // of all queries, each from a whole step on
  std::vector<int32_t> queries_;        // of each step there
  std::vector<Entry> words_;            // until they are listed
  std::vector<uint64_t> bits_;          // which hashes have a list
  std::vector<uint32_t> lists_before_;  // the lists of the bits before each 64
  std::vector<int32_t> lists_;          // where each begins
  std::vector<int32_t> entries_;        // places in letters_
};

}  // namespace quorl
