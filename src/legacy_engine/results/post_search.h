// From the results of a scan to alignment records: rescoring or traceback, the order of the
// subjects, and the limits on what is reported.
#pragma once

#include <vector>

#include "objects/forward.h"

namespace quorl {

struct QUORL_OptionsBlk;
struct QuorlSearchBlk;

// A chain of new records, best subject first. The results are used up.
SeqAlign* QUORLPostSearchLogic(QuorlSearchBlk* search, const QUORL_OptionsBlk& options);
// The same for the joined queries of a greedy search: a chain for each, null where there is none.
std::vector<SeqAlign*> query_alignments(QuorlSearchBlk* search, const QUORL_OptionsBlk& options);

}  // namespace quorl
