#include "apps/qcluster/common_words.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "apps/qcluster/sequence_list.h"
#include "search_core/stats/alphabet.h"

namespace quorl {

namespace {

constexpr uint32_t count_words(int length) {
  return length == 0 ? 1 : kTrueAminoAcids * count_words(length - 1);
}

// Calls found(word) for each word of amino acids.
template <class Found>
void each_word(std::span<const uint8_t> letters, int length, const Found& found) {
  const uint32_t count = count_words(length);
  uint32_t word = 0;
  int known = 0;  // amino acids in a row
  for (const uint8_t letter : letters) {
    const int place = kResiduePlace[letter];
    known = place < 0 ? 0 : known + 1;
    word = (word * kTrueAminoAcids + std::max(place, 0)) % count;
    if (known >= length) found(word);
  }
}

int32_t count_unknown(std::span<const uint8_t> letters) {
  return static_cast<int32_t>(
      std::ranges::count_if(letters, [](uint8_t letter) { return kResiduePlace[letter] < 0; }));
}

}  // namespace

IdentityLimits::IdentityLimits(const ClusterParameters& wanted, bool masks)
    : both_sides(wanted.both_sides),
      covered(std::max(wanted.length_threshold, 0.0)),
      differing(1 - wanted.score_threshold / 100),
      masks(masks) {}

// Each letter that differs is in as many words as these have letters.
double IdentityLimits::common_words(int word_length, double aligned) const {
  constexpr double kRounding = 0.001;
  const double words = aligned + 1 - word_length * (1 + differing * aligned);
  return std::ceil(words - kRounding);
}

int IdentityLimits::word_length(int32_t letters) const {
  constexpr double kFewest = 3;
  for (const int length : {5, 4, 3}) {
    if (common_words(length, covered * letters) >= kFewest) return length;
  }
  return 0;
}

CommonWords::CommonWords(const IdentityLimits& limits, const ReadDBFILE* database,
                         std::span<const int32_t> proteins)
    : limits_(limits),
      word_length_(limits.word_length(readdb_get_sequence_length(database, proteins.front()))),
      numbers_(proteins.begin(), proteins.end()) {
  std::ranges::sort(numbers_);
  if (word_length_ == 0) return;

  lists_.resize(count_words(word_length_) + 1);
  std::vector<uint32_t> last(lists_.size());  // protein that had each word, from 1 on
  const auto each_new_word = [&](uint32_t i, const auto& found) {
    const std::span protein = letters_of(database, numbers_[i]);
    each_word(protein, word_length_, [&](uint32_t word) {
      if (std::exchange(last[word], i + 1) != i + 1) found(word);
    });
    return protein;
  };
  for (uint32_t i = 0; i < numbers_.size(); ++i) {
    const auto protein = each_new_word(i, [this](uint32_t word) { ++lists_[word]; });
    const double aligned = limits.covered * double(protein.size());
    proteins_.push_back({count_unknown(protein), limits.common_words(word_length_, aligned)});
  }
  for (size_t i = 1; i < lists_.size(); ++i) lists_[i] += lists_[i - 1];
  places_.resize(lists_.back());
  std::ranges::fill(last, 0);
  for (uint32_t i = 0; i < numbers_.size(); ++i) {
    each_new_word(i, [&](uint32_t word) { places_[--lists_[word]] = i; });
  }
}

void CommonWords::find(int32_t query, std::span<const uint8_t> letters,
                       std::vector<int32_t>* found) const {
  const auto behind = std::ranges::upper_bound(numbers_, query);
  if (word_length_ == 0) {
    found->insert(found->end(), behind, numbers_.end());
    return;
  }
  const auto first = static_cast<uint32_t>(behind - numbers_.begin());
  const std::span<const int32_t> counts = count(letters, first);
  const double aligned = limits_.covered * double(letters.size());
  const double needed = limits_.common_words(word_length_, aligned);
  const int32_t unknown = limits_.masks ? INT32_MAX : count_unknown(letters);
  for (uint32_t i = first; i < numbers_.size(); ++i) {
    const Protein& protein = proteins_[i];
    const int32_t hidden = word_length_ * std::min(protein.unknown, unknown);
    const double least =
        limits_.both_sides ? std::max(needed, protein.needed) : std::min(needed, protein.needed);
    if (counts[i] + hidden >= least) found->push_back(numbers_[i]);
  }
}

// How many of the query's words each protein has, from one of them on.
std::span<const int32_t> CommonWords::count(std::span<const uint8_t> query, uint32_t first) const {
  static thread_local std::vector<uint32_t> words;
  static thread_local std::vector<int32_t> counts;
  words.clear();
  each_word(query, word_length_, [](uint32_t word) { words.push_back(word); });
  std::ranges::sort(words);
  // What will be read is on the way from memory meanwhile.
  for (const uint32_t word : words) __builtin_prefetch(&lists_[word]);
  for (const uint32_t word : words) __builtin_prefetch(places_.data() + lists_[word]);
  counts.assign(numbers_.size(), 0);
  for (size_t i = 0, next = 0; i < words.size(); i = next) {
    while (next < words.size() && words[next] == words[i]) ++next;
    const auto same = static_cast<int32_t>(next - i);
    const uint32_t end = lists_[words[i] + 1];
    for (uint32_t place = lists_[words[i]]; place < end && places_[place] >= first; ++place) {
      counts[places_[place]] += same;
    }
  }
  return counts;
}

}  // namespace quorl
