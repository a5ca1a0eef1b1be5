// The first stage of searches against a profile database. The profiles are the text that is
// indexed, and each query is scanned as a subject.
#pragma once

#include <cstdint>
#include <span>

#include "search_core/engine/messages.h"
#include "search_core/engine/program_kind.h"

namespace quorl {

struct LookupTableWrap;
struct QUORL_GapAlignStruct;
struct QuorlExtensionParameters;
struct QuorlHitSavingParameters;
struct QuorlHSPStream;
struct QuorlInitialWordParameters;
struct QuorlQueryInfo;
struct QuorlScoringParameters;
struct QuorlSequenceBlk;

struct ProfileSearch {
  QuorlProgramNumber program;
  const QuorlSequenceBlk* query;
  const QuorlQueryInfo* query_info;
  QUORL_GapAlignStruct* gap_align;
  const QuorlScoringParameters* score_params;
  const LookupTableWrap* lookup_wrap;
  const QuorlInitialWordParameters* word_params;
  const QuorlExtensionParameters* ext_params;
  const QuorlHitSavingParameters* hit_params;
  QuorlHSPStream* hsp_stream;
  Quorl_Diagnostics* diagnostics;  // may be null
  QuorlInterrupt interrupt;
  SQuorlProgress* progress;
};

// Writes the HSPs of all queries to the streams. Several searches with the same database and
// options are done together, which reads the profiles only once. The first one has the interrupt. 0
// or a failure status.
int16_t search_profiles(std::span<const ProfileSearch> searches, int32_t thread_count);

}  // namespace quorl
