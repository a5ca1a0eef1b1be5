// The command line of the comparison of two sequences.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/settings/arguments.h"

namespace quorl {

// The places of the options in the table.
enum PairArgument {
  kArgFirst,
  kArgSecond,
  kArgProgram,
  kArgGapped,
  kArgOutput,
  kArgDbLength,
  kArgAsnOutput,
  kArgGapOpen,
  kArgGapExtend,
  kArgXdrop,
  kArgWordSize,
  kArgMatrix,
  kArgMismatch,
  kArgMatch,
  kArgFilter,
  kArgEvalue,
  kArgStrand,
  kArgHtml,
  kArgGreedy,
  kArgSearchSpace,
  kArgLongestIntron,
  kArgFirstRange,
  kArgSecondRange,
  kArgTabular,
  kArgLowerCase,
  kArgAccessions,
  kArgForceOld,
  kArgCount
};

extern Arg myargs[kArgCount];

inline int32_t integer(PairArgument argument) { return myargs[argument].intvalue; }
inline double real(PairArgument argument) { return myargs[argument].floatvalue; }
inline const char* text(PairArgument argument) { return myargs[argument].strvalue; }

// Are the identifiers of the sequences their own? Else reports show their titles.
inline bool believes_ids() { return text(kArgAsnOutput) || integer(kArgAccessions); }

// Ends the program with a message; what it gives is its exit status.
int16_t stop(const std::string& message);

}  // namespace quorl
