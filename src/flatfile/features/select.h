// Which features a page shows.
#pragma once

#include "flatfile/job.h"

namespace quorl {

// The feature itself, and what a mode or the caller hides.
bool is_wanted_kind(const FFWork& work, const SeqFeat& feature, uint8_t subtype);

// What a release asks of a feature: a name for a gene, a product for a coding region ... A coding
// region without one makes the report unfit for a release.
bool meets_requirements(FFWork& work, const SeqFeat& feature, uint8_t subtype);

bool IsPELMAX(const SeqFeat& feature);  // does it come from the domain search?

}  // namespace quorl
