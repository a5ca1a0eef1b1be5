// Walks over what a single item of a record holds: the identifiers in its locations and alignments,
// its user objects, the authors of its publications.
//
// Each calls the callback, if there is one, with its data, and returns how many items there are.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// Each node that names a sequence, nested parts and both points of a bond included. The callback
// may exchange what the node holds.
int32_t VisitSeqIdsInSeqLoc(SeqLoc* location, void* data, void (*visit)(SeqId*, void*));
// Of all rows, also those of the members of a discontinuous alignment.
int32_t VisitSeqIdsInSeqAlign(SeqAlign* alignment, void* data, void (*visit)(SeqId*, void*));

// The object, those that it is chained to, and all that their fields hold.
int32_t VisitUserObjectsInUop(UserObject* object, void* data, void (*visit)(UserObject*, void*));
int32_t VisitUserFieldsInUop(UserObject* object, void* data, void (*visit)(UserField*, void*));
// The first of them that has this type, or null.
UserObject* FindUopByTag(UserObject* object, const char* type);

// The names in parts (last name, initials) of all authors.
int32_t VisitAuthorsInPub(Pubdesc* publication, void* data, void (*visit)(NameStd*, void*));

}  // namespace quorl
