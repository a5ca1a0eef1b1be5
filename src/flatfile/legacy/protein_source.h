// DBSOURCE: the records that a protein comes from.
#pragma once

#include "flatfile/legacy/entries.h"

namespace quorl {

void PrintDBSourceLine(Awp& run, VQEntry& entry);

}  // namespace quorl
