#include "apps/qcluster/protein_stretches.h"

#include <algorithm>

#include "apps/qcluster/sequence_list.h"

namespace quorl {

namespace {

constexpr uint32_t kWords = words_that_begin_with(0);

// Calls found(word, place) for each word. Those that a sequence ends in have other letters behind
// their first ones, so that shorter words are found there, too.
template <class Found>
void each_word(std::span<const uint8_t> letters, const Found& found) {
  uint32_t word = 0;
  for (size_t i = kMostLetters - 1; i < letters.size(); ++i) {
    const size_t place = i + 1 - kMostLetters;
    word = (word * kStretchLetters + std::min(letters[i], kUnknownLetter)) % kWords;
    if (letters[place] == kNoLetter || letters[place + kFewestLetters - 1] == kNoLetter) continue;
    found(word, static_cast<uint32_t>(place));
  }
}

}  // namespace

ProteinStretches::ProteinStretches(const ReadDBFILE* database, std::span<const int32_t> sequences)
    : sequences_(sequences), letters_(kStep, kNoLetter), lists_(kWords + 2) {
  for (const int32_t sequence : sequences) {
    begins_.push_back(static_cast<uint32_t>(letters_.size()));
    const std::span all = letters_of(database, sequence);
    if (std::ranges::any_of(all, is_one_of_two)) unclear_.push_back(begins_.size() - 1);
    for (const uint8_t residue : all) {
      letters_.push_back(stretch_letter(residue));
    }
    letters_.resize((letters_.size() + kMostLetters + kStep - 1) / kStep * kStep, kNoLetter);
    sequence_.resize(letters_.size() / kStep, static_cast<uint32_t>(begins_.size() - 1));
  }
  begins_.push_back(static_cast<uint32_t>(letters_.size()));
  each_word(letters_, [this](uint32_t word, uint32_t) { ++lists_[word + 2]; });
  for (size_t i = 2; i < lists_.size(); ++i) lists_[i] += lists_[i - 1];
  places_.resize(lists_.back());
  each_word(letters_,
            [this](uint32_t word, uint32_t place) { places_[lists_[word + 1]++] = place; });
}

void ProteinStretches::find(const QueryStretches& query, size_t first, size_t last,
                            std::vector<int32_t>* found) const {
  struct Hit {
    const QueryStretches::Word* word;
    uint32_t place;
  };
  static thread_local std::vector<Hit> hits;
  static thread_local std::vector<bool> is_found;  // of all sequences; none between two calls
  is_found.resize(std::max(is_found.size(), sequences_.size()));
  const size_t before = found->size();
  for (const size_t sequence : unclear_) {
    if (sequence < first || sequence >= last) continue;
    is_found[sequence] = true;
    found->push_back(static_cast<int32_t>(sequence));
  }
  const uint32_t span = words_that_begin_with(query.word_length());
  const uint32_t begin = begins_[first], size = begins_[last] - begin;
  const auto judge = [&] {
    for (const auto& [word, place] : hits) {
      if (!query.is_common(*word, &letters_[place])) continue;
      const uint32_t sequence = sequence_[place / kStep];
      if (is_found[sequence]) continue;
      is_found[sequence] = true;
      found->push_back(static_cast<int32_t>(sequence));
    }
    hits.clear();
  };
  constexpr size_t kWordsAtOnce = 256, kHitsAtOnce = 4096;  // repeats have any number of hits
  const std::span words = query.words();
  for (size_t w = 0; w < words.size(); w += kWordsAtOnce) {
    // What will be read next is on the way from memory meanwhile.
    const auto some = words.subspan(w, std::min(kWordsAtOnce, words.size() - w));
    for (const auto& word : some) __builtin_prefetch(&lists_[word.number]);
    for (const auto& word : some) __builtin_prefetch(&places_[lists_[word.number]]);
    for (const auto& word : some) {
      const uint32_t end = lists_[word.number + span];
      for (uint32_t i = lists_[word.number]; i < end; ++i) {
        if (places_[i] - begin >= size) continue;
        hits.push_back({&word, places_[i]});
        __builtin_prefetch(&letters_[places_[i]]);
        if (hits.size() == kHitsAtOnce) judge();
      }
    }
    judge();
  }
  for (int32_t& sequence : std::span(*found).subspan(before)) {
    is_found[sequence] = false;
    sequence = sequences_[sequence];
  }
}

}  // namespace quorl
