// Enters the words of a query into the table of the search's current word finder: for nucleotides
// the words themselves, for proteins all that score well enough against one.
//
// To be called once for each context that the search uses, in their order. Words lie between
// `start` and `end` (one past the last letter) and in the context's indexed stretches. The results:
// 0, 1 when there was no word, below 0 when the search has no table or the context is too long for
// it.
#pragma once

#include <cstdint>

namespace quorl {

struct QuorlSearchBlk;

int16_t QuorlNtFindWords(QuorlSearchBlk* search, int32_t start, int32_t end, int32_t context);

// Words that score `threshold` or more against one of the query, and the query's own. When the
// search has a list of words, only those.
int16_t QuorlFindWords(QuorlSearchBlk* search, int32_t start, int32_t end, int32_t threshold,
                       int32_t context);

// The same by the position-specific matrix of the score block. Masks don't matter, nor does it
// matter which letters the query has.
int16_t QuorlNewFindWords(QuorlSearchBlk* search, int32_t start, int32_t end, int32_t threshold,
                          int32_t context);
// By that matrix, too, but with masks and the query's own words, as QuorlFindWords.
int16_t QuorlNewFindWords_Old(QuorlSearchBlk* search, int32_t start, int32_t end, int32_t threshold,
                              int32_t context);

// Adds to the search's messages what such a result means. False when the search can't go on.
bool report_words(QuorlSearchBlk* search, int32_t context, int16_t status);

}  // namespace quorl
