// The qualifier /note: all that a feature says and has no qualifier of its own for.
#pragma once

#include <string>

#include "flatfile/features/gather_values.h"

namespace quorl {

std::string feature_note(const ShownFeature& shown, const QualValueArray& values);

}  // namespace quorl
