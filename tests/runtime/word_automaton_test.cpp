/*
 * Builds automata from word lists and checks which words they report at each byte of a text. The
 * main test compares them with a slow search that tries each piece of the text, on random words
 * from very few letters, so that words often overlap, contain each other or repeat. Both sides
 * write their finds in the same form and order, which lets the strings be compared directly.
 */
#include "runtime/text/word_automaton.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "runtime/record.h"

namespace quorl {
namespace {

using Fsa = Owned<TextFsa, TextFsaFree>;

Fsa fsa_of(const std::vector<std::string>& words) {
  Fsa fsa(TextFsaNew());
  for (const std::string& word : words) TextFsaAdd(fsa.get(), word);
  return fsa;
}

// "end:word" for each word found.
std::string found_in(TextFsa* fsa, const std::string& text) {
  std::string found;
  // The search starts in state 0 and carries the state from byte to byte, so words are found
  // across the single calls.
  int32_t state = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    const TextFsaMatch* words = nullptr;
    state = TextFsaNext(fsa, state, text[i], &words);
    for (const TextFsaMatch& match : each(words)) {
      found += std::to_string(i) + ":" + std::string(match.word) + " ";
    }
  }
  return found;
}

std::string found_by_comparing(const std::vector<std::string>& words, const std::string& text) {
  std::string found;
  for (size_t end = 0; end < text.size(); ++end) {
    // Starts from the left, so the longest word with this end comes first, the order in which the
    // automaton lists its matches.
    for (size_t start = 0; start <= end; ++start) {
      const std::string piece = text.substr(start, end + 1 - start);
      if (std::ranges::find(words, piece) != words.end()) {
        found += std::to_string(end) + ":" + piece + " ";
      }
    }
  }
  return found;
}

TEST(WordAutomaton, FindsWhatComparingEachPlaceFinds) {
  // A fixed seed makes each run repeat the same words.
  std::mt19937 random(1);
  const auto text = [&](size_t longest, int letters) {
    std::string made(1 + random() % longest, ' ');
    for (char& c : made) c = char('a' + random() % letters);
    return made;
  };
  for (int run = 0; run < 300; ++run) {
    const int letters = 1 + run % 4;
    std::vector<std::string> words(1 + random() % 12);
    for (std::string& word : words) word = text(6, letters);
    const std::string searched = text(60, letters + 1);  // one letter is in no word
    EXPECT_EQ(found_in(fsa_of(words).get(), searched), found_by_comparing(words, searched));
  }
}

TEST(WordAutomaton, TakesBytesAsTheyAre) {
  std::vector<std::string> words;
  // Includes the zero byte, so words must be taken by length and not as C strings.
  for (int byte = 0; byte < 256; ++byte) words.push_back(std::string{char(byte), 'x'});
  const Fsa fsa = fsa_of(words);
  for (const std::string& word : words) {
    EXPECT_TRUE(has_word_of(fsa.get(), "--" + word)) << int(uint8_t(word[0]));
  }
  EXPECT_FALSE(has_word_of(fsa.get(), "aX"));
}

TEST(WordAutomaton, NumbersItsWords) {
  const Fsa fsa = fsa_of({"sea", "seawater"});
  EXPECT_EQ(TextFsaAdd(fsa.get(), "water"), 2);
  // A word added again keeps its first number, and the empty word is refused with -1.
  EXPECT_EQ(TextFsaAdd(fsa.get(), "sea"), 0);
  EXPECT_EQ(TextFsaAdd(fsa.get(), ""), -1);
  EXPECT_EQ(found_in(fsa.get(), "seawater"), "2:sea 7:seawater 7:water ");
  EXPECT_EQ(TextFsaGetStats(fsa.get()).words, 3);
  EXPECT_EQ(TextFsaGetStats(fsa.get()).longest, 8u);
  EXPECT_FALSE(has_word_of(fsa_of({}).get(), "anything"));
}

}  // namespace
}  // namespace quorl
