// Scores the HSPs of a greedy search again, with the matrix and the subject's ambiguities. The
// extension only counts matches and differences, and knows the queries as one sequence.
#pragma once

#include <cstdint>

namespace quorl {

struct QUORL_HSP;
struct QuorlSearchBlk;

// Moves each HSP of the subject in hand to its own query and strand, cuts it to its best part and
// drops what is too weak or there twice. False when the subject can't be read.
bool QgreedyReevaluateWithAmbiguities(QuorlSearchBlk* search);

// The same for one HSP that has an alignment and lies on its query's strand. `subject` are its own
// letters. False when it is too weak.
bool ReevaluateScoreWithAmbiguities(const QuorlSearchBlk& search, const uint8_t* subject,
                                    QUORL_HSP* hsp);

}  // namespace quorl
