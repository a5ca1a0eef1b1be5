// The command line of the search for nearly identical nucleotide sequences.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/settings/arguments.h"

namespace quorl {

// The places of the options in the table.
enum GreedyArgument {
  kArgDatabase,
  kArgQuery,
  kArgEvalue,
  kArgView,
  kArgOutput,
  kArgFilter,
  kArgXdrop,
  kArgShowKx,
  kArgMismatch,
  kArgMatch,
  kArgDescriptions,
  kArgAlignments,
  kArgOutputKind,
  kArgThreads,
  kArgAsnOutput,
  kArgBelieveQuery,
  kArgBatchLetters,
  kArgWordSize,
  kArgDbLength,
  kArgSearchSpace,
  kArgWordPositions,
  kArgStrand,
  kArgHtml,
  kArgKxList,
  kArgGapOpen,
  kArgGapExtend,
  kArgMinScore,
  kArgMaskedQuery,
  kArgFullIds,
  kArgLowerCase,
  kArgLog,
  kArgIdentity,
  kArgQueryLocation,
  kArgWindow,
  kArgXdropUngapped,
  kArgXdropFinal,
  kArgTemplateLength,
  kArgEveryBase,
  kArgDynamicProgramming,
  kArgTemplateType,
  kArgMaxHsps,
  kArgForceOld,
  kArgCount
};

extern Arg myargs[kArgCount];

// What -D selects.
enum GreedyOutput : int32_t {
  kOutputEndpoints = 0,
  kOutputSegments = 1,
  kOutputReport = 2,
  kOutputTabular = 3,
  kOutputAsnText = 4,
  kOutputAsnBinary = 5,
};

inline int32_t integer(GreedyArgument argument) { return myargs[argument].intvalue; }
inline double real(GreedyArgument argument) { return myargs[argument].floatvalue; }
inline const char* text(GreedyArgument argument) { return myargs[argument].strvalue; }

// Ends the program with a message; what it gives is its exit status.
int16_t stop(const std::string& message);

// Why alignment records are refused.
inline constexpr char kNeedsBelief[] =
    "-J option must be TRUE to produce ASN.1 output; before changing -J to TRUE please also ensure "
    "that all query sequence identifiers are unique";

}  // namespace quorl
