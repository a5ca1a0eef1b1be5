// Is a text a well-formed accession of a sequence?
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

enum AccessionFault : int16_t {
  ACCN_VALID = 0,
  ACCN_NO_CAPITAL = -1,  // at the start
  ACCN_PATTERN = -2,     // letters and digits that no database gives out
  ACCN_EMPTY = -3,
  ACCN_TOO_LONG = -4,
  ACCN_NO_VERSION = -5,
  ACCN_BEHIND_VERSION = -6,  // something that doesn't belong there
};
int16_t ValidateAccn(const char* text);
int16_t ValidateAccnDotVer(const char* text);  // "AB123456.1"
int16_t ValidateSeqID(const SeqId* id);        // its accession

// A value of the qualifier /compare. A record of the international databases names only records of
// theirs.
bool ValidateCompareQual(const char* text, bool has_international_accession);

}  // namespace quorl
