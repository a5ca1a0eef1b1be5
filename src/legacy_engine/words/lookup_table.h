// The words of a query, for the word finders of the older engine to look up in the subjects.
//
// A search makes a word finder, enters the words of each context (words/query_words.h) and finishes
// the table. From then on any number of threads read it.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

namespace quorl {

struct LookupTable;  // words/word_tables.h

struct QUORL_WordFinder {
  ~QUORL_WordFinder();

  int32_t word_size;                    // of the search, in letters
  int32_t compression;                  // subject letters in a byte: 1, or 4 for nucleotides
  std::unique_ptr<LookupTable> lookup;  // null: the search has no words
  std::once_flag finished;              // of finish_words
};

// The alphabet is that of the subject's bytes, 256 for nucleotides. With `round_down` the table has
// shorter words, so that every match of the word size holds one that starts a byte. When the words
// are too long for a table there is none, and a message says so.
std::shared_ptr<QUORL_WordFinder> QUORL_WordFinderNew(int32_t alphabet_size, int32_t word_size,
                                                      int32_t compression, bool round_down);

// Finishes a table: to be called once, after the last word. False for null.
bool lookup_position_aux_destruct(LookupTable* table);
// The same from any thread, when the table is needed after all.
void finish_words(QUORL_WordFinder* finder);

}  // namespace quorl
