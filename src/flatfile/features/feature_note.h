// The qualifier /note: all that a feature says and has no qualifier of its own for.
#pragma once

#include "flatfile/features/gather_values.h"

namespace quorl {

FFString feature_note(const ShownFeature& shown, const QualValueArray& values);

}  // namespace quorl
