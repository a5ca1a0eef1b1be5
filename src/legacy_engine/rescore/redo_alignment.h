// Rescoring of protein searches with the older engine: the alignments of all results are made and
// judged again, with scores fitted to the compositions of each pair, or exhaustively.
#pragma once

#include "objects/forward.h"

namespace quorl {

struct QUORL_OptionsBlk;
struct QuorlSearchBlk;

// A chain of new alignments, best subject first; null when there is none, or, after a message, when
// the matrix is none that can be adjusted. The composition mode and the method are those of the
// options, and so is the e-value that decides: `user_expect_value`. On as many threads as the
// search has, which doesn't change the result.
SeqAlign* RedoAlignmentCore(QuorlSearchBlk* search, const QUORL_OptionsBlk& options);

}  // namespace quorl
