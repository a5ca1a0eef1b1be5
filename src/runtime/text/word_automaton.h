// Finding any number of words in a text at once, letter by letter.
//
//   int32_t state = 0;
//   for (const char c : text) {
//     const TextFsaMatch* words;  // that end with this letter
//     state = TextFsaNext(fsa, state, c, &words);
//     for (const TextFsaMatch& match : each(words)) found(match.word);
//   }
//
// Bytes are compared as they are. The first step prepares the search: add all words before it. From
// then on any number of threads may use the automaton together.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace quorl {

struct TextFsa;

struct TextFsaMatch {
  std::string_view word;
  int32_t number;  // of the word, as TextFsaAdd gave it
  const TextFsaMatch* next;
};

TextFsa* TextFsaNew();
TextFsa* TextFsaFree(TextFsa* fsa);
// Gives the word's number, from 0; a word that is there already keeps its own. An empty word is
// none: -1.
int32_t TextFsaAdd(TextFsa* fsa, std::string_view word);
// The state behind `c`; 0 is the state to begin with. `matches` receives the words that end here,
// the longest first, or null; it may be null itself.
int32_t TextFsaNext(TextFsa* fsa, int32_t state, char c, const TextFsaMatch** matches);

struct TextFsaStats {
  int32_t words;
  size_t longest;  // length of the longest word
};
TextFsaStats TextFsaGetStats(const TextFsa* fsa);

// Is any of the words in the text?
bool has_word_of(TextFsa* fsa, std::string_view text);

}  // namespace quorl
