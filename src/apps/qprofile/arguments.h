// The command line of the iterated profile search, and the search options that it stands for.
#pragma once

#include <cstdint>

#include "legacy_engine/core/options.h"
#include "runtime/settings/arguments.h"

namespace quorl {

// The places of the options in the table.
enum ProfileArgument {
  kArgDatabase,
  kArgQuery,
  kArgWindow,
  kArgThreshold,
  kArgEvalue,
  kArgView,
  kArgOutput,
  kArgXdropUngapped,
  kArgSingleHit,
  kArgFilter,
  kArgGapOpen,
  kArgGapExtend,
  kArgXdrop,
  kArgGapTrigger,
  kArgQueryStart,
  kArgQueryEnd,
  kArgThreads,
  kArgShowKx,
  kArgInclusion,
  kArgPseudocount,
  kArgRounds,
  kArgBelieveQuery,
  kArgXdropFinal,
  kArgAsnOutput,
  kArgMatrix,
  kArgDescriptions,
  kArgAlignments,
  kArgCheckpoint,
  kArgRestart,
  kArgWordSize,
  kArgDbLength,
  kArgCulling,
  kArgSmithWaterman,
  kArgSearchSpace,
  kArgProgram,
  kArgPatternFile,
  kArgHtml,
  kArgMatrixOutput,
  kArgAlignmentRestart,
  kArgKxList,
  kArgLowerCase,
  kArgComposition,
  kArgScorematInput,
  kArgScorematOutput,
  kArgDeclineCost,
  kArgCount
};

extern Arg myargs[kArgCount];

inline int32_t integer(ProfileArgument argument) { return myargs[argument].intvalue; }
inline double real(ProfileArgument argument) { return myargs[argument].floatvalue; }
inline const char* text(ProfileArgument argument) { return myargs[argument].strvalue; }

// Whether the query is known by its identifier. That of a score matrix file always is.
bool believes_query();
// Whether nobody sees under which identifiers the queries are searched.
bool hides_query_ids();
// Whether none of a query's letters lie where -S and -H have words taken. Patterns need no words.
bool misses_region(int32_t query_length);

// False after a message about options that don't go together, or would write over an input.
bool check_arguments();
// The options of the engine; null after the reasons why there are none.
OwnedOptions MarvuReadQuorlOptions();

}  // namespace quorl
