// How results name their subjects, and under which kx numbers a restricted search may report them.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

struct QuorlSearchBlk;
struct QUORLResultHitlist;
struct ReadDBFILE;

// The identifiers of a subject as alignments give them, a new chain: that of its first definition
// line, or with `all_ids` one for each line. With `local_id` it is the subject's number in the
// database, if there is one. Never null.
SeqId* QuorlGetSubjectId(const QuorlSearchBlk& search, const QUORLResultHitlist& result,
                         bool all_ids, bool local_id = false);

// The kx numbers under which the subject may be reported, as a new chain of identifiers; null when
// the search has no restriction that names them.
SeqId* QuorlGetAllowedKxs(const QuorlSearchBlk& search, int32_t oid);

// The kx of the subject's first definition line that belongs to the subset of the database, as a
// new identifier; null when there is no subset, or the line has none.
SeqId* QuorlGetFirstKxofSubset(const ReadDBFILE* database, int32_t oid);

}  // namespace quorl
