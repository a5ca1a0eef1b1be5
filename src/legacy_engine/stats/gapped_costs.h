// Gapped parameters by matrix (or reward and penalty) and gap costs, from the tables of the core
// engine, with messages into the older engine's list. The rows of a matrix, the ungapped one first,
// are those of Quorl_GetMatrixValues.
#pragma once

#include <cstdint>

#include "legacy_engine/core/messages.h"
#include "search_core/stats/gapped_params.h"
#include "search_core/stats/karlin.h"

namespace quorl {

// Default gap costs and their parameters; null stands for BLOSUM62. False for an unknown matrix.
bool QuorlKarlinGetDefaultMatrixValues(const char* matrix, int32_t* gap_open, int32_t* gap_extend,
                                       Quorl_KarlinBlk* block);

// 0, 1 unknown matrix, 2 unsupported costs, -1 no name. `decline` is the cost of declining to
// align, kNoGaps for never. `block` may be null, and so may `messages`, which say what is
// supported.
int16_t QuorlKarlinBlkGappedCalcEx(Quorl_KarlinBlk* block, int32_t gap_open, int32_t gap_extend,
                                   int32_t decline, const char* matrix, QuorlErrorList* messages);
int16_t QuorlKarlinBlkGappedCalc(Quorl_KarlinBlk* block, int32_t gap_open, int32_t gap_extend,
                                 const char* matrix, QuorlErrorList* messages);

// Of the length adjustment; gap costs of 0 and 0 stand for the default ones. Left as they are when
// matrix or gap costs are not in the tables.
void getAlphaBeta(const char* matrix, double* alpha, double* beta, bool gapped, int32_t gap_open,
                  int32_t gap_extend);

// Nucleotides: 0, 1 unsupported costs, -1 unsupported reward and penalty. Multiples of a supported
// pair are not supported. Costs beyond the tables have the ungapped parameters.
int16_t QuorlKarlinBlkNuclGappedCalc(Quorl_KarlinBlk* block, int32_t gap_open, int32_t gap_extend,
                                     int32_t reward, int32_t penalty,
                                     const Quorl_KarlinBlk* ungapped, bool* round_down,
                                     QuorlErrorList* messages);
int16_t QuorlKarlinGetNuclAlphaBeta(int32_t reward, int32_t penalty, int32_t gap_open,
                                    int32_t gap_extend, const Quorl_KarlinBlk* ungapped,
                                    bool gapped, double* alpha, double* beta);

}  // namespace quorl
