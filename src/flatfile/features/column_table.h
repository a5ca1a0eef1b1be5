// Features as a table of five columns, separated by tabs: start, stop, key, qualifier, value.
#pragma once

#include <string>

#include "flatfile/job.h"

namespace quorl {

// A line for each interval of the location, with the key on the first.
std::string PrintFtableIntervals(Bioseq* sequence, const SeqLoc* location, const std::string& key);

std::string PrintFtableLocAndQuals(FFJob& job, Bioseq* sequence, const SeqFeat& feature,
                                   const FeatureIndexContext& context);
std::string PrintBioSourceFtableEntry(const BioSource& source);

}  // namespace quorl
