// The command line of the database search, and the search options that it stands for.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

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

inline int32_t integer(SearchArgument argument) { return myargs[argument].intvalue; }
inline double real(SearchArgument argument) { return myargs[argument].floatvalue; }
inline const char* text(SearchArgument argument) { return myargs[argument].strvalue; }

// Ends the program with a message; what it gives is its exit status.
int16_t stop(const std::string& message);
void warn(const std::string& message);

// How the alignments of proteins are scored again.
struct Rescoring {
  uint8_t composition_mode = 0;   // 0 none, 1 statistics, 2 and 3 scores
  bool unified_p_values = false;  // which count the compositions, too
  bool smith_waterman = false;
};
// What -C and -s ask for, none when the search can't do it. The usual mode is the engine's: those
// above it are experimental.
std::optional<Rescoring> wanted_rescoring(bool is_possible, bool is_quorlp, uint8_t usual_mode);

// Fills a handle that has the program's defaults.
void s_FillOptions(SQuorlOptions* options);

}  // namespace quorl
