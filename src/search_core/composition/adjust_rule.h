// Whether the score matrix of a pair is only rescaled or computed anew, and p-values that say how
// unusual the pair's compositions are.
#pragma once

#include <cstdint>

#include "search_core/composition/matrix_adjust.h"

namespace quorl {

QuorlCompo_AdjustRule Quorl_ChooseMatrixAdjustRule(int32_t length1, int32_t length2,
                                                   const AminoAcidFrequencies& composition1,
                                                   const AminoAcidFrequencies& composition2,
                                                   const char* matrix_name, CompositionMode mode);

// From the lambda that the BLOSUM62 scores have in the two compositions.
double Quorl_CompositionPvalue(double lambda);
double Quorl_Overall_P_Value(double p1, double p2);

}  // namespace quorl
