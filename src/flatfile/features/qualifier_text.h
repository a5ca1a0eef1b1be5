// The qualifier lines of a feature.
#pragma once

#include "flatfile/exchange/exchange_record.h"
#include "flatfile/features/gather_values.h"

namespace quorl {

// Appends a line for each qualifier and notes where it begins.
void FormatFeatureBlockQuals(const ShownFeature& shown, const QualValueArray& values,
                             FFString& text, QualifierStarts& starts);

}  // namespace quorl
