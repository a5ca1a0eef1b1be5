// The command line of the database search, and the search options that it stands for.
#pragma once

#include <cstdint>

#include "runtime/settings/arguments.h"

namespace quorl {

struct SQuorlOptions;

// The places of the options in the table.
enum SearchArgument {
  kArgProgram,
  kArgDatabase,
  kArgQuery,
  kArgEvalue,
  kArgView,
  kArgOutput,
  kArgFilter,
  kArgGapOpen,
  kArgGapExtend,
  kArgXdrop,
  kArgShowKx,
  kArgMismatch,
  kArgMatch,
  kArgDescriptions,
  kArgAlignments,
  kArgThreshold,
  kArgGapped,
  kArgQueryGeneticCode,
  kArgDbGeneticCode,
  kArgThreads,
  kArgAsnOutput,
  kArgBelieveQuery,
  kArgMatrix,
  kArgWordSize,
  kArgDbLength,
  kArgCulling,
  kArgSingleHit,
  kArgSearchSpace,
  kArgStrand,
  kArgHtml,
  kArgKxList,
  kArgLowerCase,
  kArgXdropUngapped,
  kArgXdropFinal,
  kArgCheckpoint,
  kArgGreedy,
  kArgQueryLocation,
  kArgWindow,
  kArgFrameShiftPenalty,
  kArgLongestIntron,
  kArgConcatenated,
  kArgForceOld,
  kArgComposition,
  kArgSmithWaterman,
  kArgCount
};

extern Arg myargs[kArgCount];

// Fills a handle that has the program's defaults.
void s_FillOptions(SQuorlOptions* options);

}  // namespace quorl
