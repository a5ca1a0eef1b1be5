// The contexts of a query: its letters as they are searched, strand by strand or frame by frame,
// with what the filters mask.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

struct QUORL_OptionsBlk;
struct QuorlSearchBlk;

// Fills the contexts, the masks, the identifier and the strand offsets of the search from a
// location of one sequence, whose length is given. False, with a message, when there is nothing to
// search.
bool set_query_contexts(QuorlSearchBlk* search, const SeqLoc* query, int32_t length,
                        const QUORL_OptionsBlk& options);

// The contexts of a program that are searched, by the strand of the query (null: both) or, from 1
// on, by the strand option.
void QuorlGetFirstAndLastContext(uint8_t program, const SeqLoc* query, uint8_t strands,
                                 int16_t* first, int16_t* last);

}  // namespace quorl
