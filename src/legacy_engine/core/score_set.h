// The scores that result alignments carry into reports.
#pragma once

#include "objects/forward.h"

namespace quorl {

struct QUORLResultHsp;

// With an entry for each of the kx numbers under which the subject may be reported.
Score* GetScoreSetFromQuorlResultHsp(const QUORLResultHsp& hsp, const SeqId* allowed_kxs);
void add_allowed_kxs(const SeqId* allowed_kxs, Score** scores);

}  // namespace quorl
