// The places where enzymes cut a sequence. On a restriction map each enzyme is a feature, and its
// sites are the points of that.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// Puts a point in its place by order.
void PackSeqPntInsert(PackSeqPnt* points, int32_t point);
// Removes the point with that number, from 0. Gives the points, or null when that was the last one.
PackSeqPnt* PackSeqPntDelete(PackSeqPnt* points, int32_t number);

// False when the sequence is no map of this kind. An enzyme that cuts nowhere yet becomes part of
// the map, and one that no longer does leaves it.
bool insert_new_rsite(Bioseq* map, const char* enzyme, int32_t position);
bool delete_rsite(Bioseq* map, const char* enzyme, int32_t number);

// A fragment of a circular sequence. Ends below 0 count from its end; a fragment over the origin
// has two parts.
SeqLoc* make_range(int32_t from, int32_t to, int32_t length, const SeqId* id);

}  // namespace quorl
