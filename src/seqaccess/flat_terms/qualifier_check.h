// Checks the qualifiers of a feature against its key and the forms of their values, and repairs the
// list.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

enum QualifierFault {
  QUALIFIERS_SOUND = 0,
  QUALIFIER_WITHOUT_TEXT = 1,
  QUALIFIERS_REPAIRED = 2,  // or only faulty, without corrections
  QUALIFIER_MISSING = 3,    // one that the key must have
};

// `citations` may stand for the qualifier of that name. The key is a number of feature_keys.h. With
// corrections, what can't be repaired is removed. Values such as "([1],[2])" are always split into
// a qualifier each. Qualifiers named "gsdb_id" are left alone.
int VQFeatKeyQualValid(const PubSet* citations, int16_t key_number, VQQual** qualifiers,
                       bool error_msgs, bool perform_corrections);

void SplitMultiValQual(VQQual** qualifiers);

// The name of a fault that a validator counts, from 1: "MissMandQual".
const char* VQFeatErrSpec(uint8_t number);

}  // namespace quorl
