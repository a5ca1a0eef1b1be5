// Starts an iterated search from a multiple alignment that the user has made.
//
// The text stands in blocks, divided by blank lines, with a line for each sequence in the same
// order: a name and the next columns of letters and "-". One of the sequences is the query. Its
// lower-case letters are positions that the alignment says nothing about.
#pragma once

#include <optional>

#include "legacy_engine/core/messages.h"
#include "legacy_engine/iterate/iteration.h"
#include "search_core/pssm/pssm.h"

namespace quorl {

// Gives the search the matrix of the alignment in a file. False after a message.
bool BposComputation(posSearchItems* pos, QuorlSearchBlk* search, const char* filename,
                     const CheckpointTarget& checkpoint);

// The alignment over the positions of the query, whose row comes first; none after a message.
std::optional<PSIMsa> read_restart_alignment(const char* filename, const uint8_t* query,
                                             int32_t query_length, QuorlErrorList* messages);

}  // namespace quorl
