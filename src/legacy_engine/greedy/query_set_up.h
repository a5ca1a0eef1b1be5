// Puts many queries into one greedy search: both strands of each stand behind each other in one
// sequence, whose words are looked up together.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

struct QUORL_OptionsBlk;
struct QuorlSearchBlk;

// The contexts of a chain of queries: 2q and 2q + 1 are the strands of query q, those that are not
// searched are empty.
void QgreedyGetFirstAndLastContext(const SeqLoc* queries, uint8_t strands, int16_t* first,
                                   int16_t* last);

// Fills the contexts, masks, identifiers and offsets of the search. Queries that are shorter than a
// word stay empty. The first context goes on over all others: its own length is its source length.
void set_greedy_contexts(QuorlSearchBlk* search, const SeqLoc* queries,
                         const QUORL_OptionsBlk& options);

// Statistics, lengths, cutoffs and words; scores and common parameters are there. False, with a
// message, when there is nothing to search.
bool finish_greedy_set_up(QuorlSearchBlk* search, const QUORL_OptionsBlk& options);

// The number of the query that has this place among the letters of all.
int32_t greedy_query_at(const QuorlSearchBlk& search, int32_t place);

}  // namespace quorl
