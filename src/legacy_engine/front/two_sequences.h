// The older engine without a database: one sequence against another.
#pragma once

#include <functional>
#include <memory>

#include "legacy_engine/front/engine.h"

namespace quorl {

// Aligns two stretches and gives a chain of new alignments whose first row is the first of them.
// Without options the usual ones of the program are taken, without a program that of the options.
// `returns`, `errors` and the callback, which takes the HSPs in place of the alignments, may be
// null. With a profile the first sequence, a protein, is scored by it; see front/profile_pair.h.
SeqAlign* QuorlTwoSequencesByLoc(const SeqLoc* first, const SeqLoc* second, const char* program,
                                 QUORL_OptionsBlk* options,
                                 std::unique_ptr<QuorlOtherReturns>* returns = nullptr,
                                 QuorlErrorList* errors = nullptr,
                                 std::function<int(QuorlSearchBlk*)> results_callback = {},
                                 const QUORL_Matrix* profile = nullptr);
// Two whole sequences.
SeqAlign* QuorlTwoSequences(const Bioseq* first, const Bioseq* second, const char* program,
                            QUORL_OptionsBlk* options,
                            std::unique_ptr<QuorlOtherReturns>* returns = nullptr,
                            QuorlErrorList* errors = nullptr);

}  // namespace quorl
