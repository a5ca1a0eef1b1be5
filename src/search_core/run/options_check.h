// Contradictions among the options, each with the message that the user sees.
#pragma once

#include "search_core/engine/options.h"

namespace quorl {

struct Quorl_Message;

// The first contradiction among the options, as a status and a message; 0 when there is none.
int16_t QUORL_ValidateOptions(QuorlProgramNumber program, const QuorlExtensionOptions* ext,
                              const QuorlScoringOptions* score, const LookupTableOptions* lookup,
                              const QuorlInitialWordOptions* word, const QuorlHitSavingOptions* hit,
                              Quorl_Message** message_out);
int16_t PSIQuorlOptionsValidate(const PSIQuorlOptions* options, Quorl_Message** message_out);

}  // namespace quorl
