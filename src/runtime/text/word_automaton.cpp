#include "runtime/text/word_automaton.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <deque>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

namespace quorl {

// The words as a tree of states, one for each beginning of a word. A text that leaves the tree goes
// on at its longest end that is a beginning of a word, too (A. V. Aho and M. J. Corasick 1975).
// These steps are worked out beforehand, so that each letter takes one look into a table.
struct TextFsa {
  int32_t add(std::string_view word);
  int32_t next(int32_t state, char c, const TextFsaMatch** found) {
    if (!ready.load(std::memory_order_acquire)) prepare();
    state = steps[size_t(state) * columns + column[uint8_t(c)]];
    if (found) *found = ends[size_t(state)];
    return state;
  }

  std::deque<std::string> words;
  std::unordered_map<std::string_view, int32_t> numbers;

 private:
  void prepare();
  void choose_columns();
  void plant_words();
  void link_states();
  int32_t& step(int32_t state, size_t of) { return steps[size_t(state) * columns + of]; }

  std::atomic<bool> ready = false;
  std::mutex preparing;
  // Letters that no word has share the first column.
  std::array<uint16_t, 256> column{};
  size_t columns = 1;
  std::vector<int32_t> steps;             // a row for each state
  std::vector<const TextFsaMatch*> ends;  // by state
  std::vector<TextFsaMatch> matches;      // by number of the word
};

int32_t TextFsa::add(std::string_view word) {
  if (word.empty()) return -1;
  if (const auto known = numbers.find(word); known != numbers.end()) return known->second;
  const auto number = int32_t(words.size());
  numbers.emplace(words.emplace_back(word), number);
  ready = false;
  return number;
}

void TextFsa::prepare() {
  const std::lock_guard one_at_a_time(preparing);
  if (ready) return;
  choose_columns();
  plant_words();
  link_states();
  ready.store(true, std::memory_order_release);
}

void TextFsa::choose_columns() {
  column.fill(0);
  columns = 1;
  for (const std::string& word : words) {
    for (const char c : word) {
      uint16_t& own = column[uint8_t(c)];
      if (own == 0) own = uint16_t(columns++);
    }
  }
}

void TextFsa::plant_words() {
  steps.assign(columns, 0);
  ends.assign(1, nullptr);
  matches.clear();
  matches.reserve(words.size());
  for (const std::string& word : words) {
    int32_t state = 0;
    for (const char c : word) {
      const size_t of = column[uint8_t(c)];
      if (step(state, of) == 0) {
        step(state, of) = int32_t(ends.size());
        steps.resize(steps.size() + columns);
        ends.push_back(nullptr);
      }
      state = step(state, of);
    }
    matches.push_back({word, int32_t(matches.size()), nullptr});
    ends[size_t(state)] = &matches.back();
  }
}

// From short beginnings to long ones, since each takes over the steps of a shorter one.
void TextFsa::link_states() {
  std::vector<int32_t> shorter(ends.size(), 0);
  std::vector<int32_t> in_order{0};
  in_order.reserve(ends.size());
  for (size_t i = 0; i < in_order.size(); ++i) {
    const int32_t state = in_order[i], other = shorter[size_t(state)];
    for (size_t of = 1; of < columns; ++of) {
      int32_t& target = step(state, of);
      const int32_t fallback = state == 0 ? 0 : step(other, of);
      if (target == 0) {
        target = fallback;
        continue;
      }
      in_order.push_back(target);
      shorter[size_t(target)] = fallback;
      // Words that end here, and are shorter than the state's own, end there, too.
      const TextFsaMatch*& words_here = ends[size_t(target)];
      const TextFsaMatch* shorter_words = ends[size_t(fallback)];
      if (words_here) {
        matches[size_t(words_here->number)].next = shorter_words;
      } else {
        words_here = shorter_words;
      }
    }
  }
}

TextFsa* TextFsaNew() { return new TextFsa; }
TextFsa* TextFsaFree(TextFsa* fsa) {
  delete fsa;
  return nullptr;
}
int32_t TextFsaAdd(TextFsa* fsa, std::string_view word) { return fsa->add(word); }
int32_t TextFsaNext(TextFsa* fsa, int32_t state, char c, const TextFsaMatch** matches) {
  return fsa->next(state, c, matches);
}

TextFsaStats TextFsaGetStats(const TextFsa* fsa) {
  size_t longest = 0;
  for (const std::string& word : fsa->words) longest = std::max(longest, word.size());
  return {int32_t(fsa->words.size()), longest};
}

bool has_word_of(TextFsa* fsa, std::string_view text) {
  int32_t state = 0;
  return std::ranges::any_of(text, [&](char c) {
    const TextFsaMatch* words;
    state = TextFsaNext(fsa, state, c, &words);
    return words != nullptr;
  });
}

}  // namespace quorl
