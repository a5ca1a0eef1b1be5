// The lines that close an entry: counts, ORIGIN, residues and "//".
#pragma once

#include "flatfile/legacy/entries.h"

namespace quorl {

// The paragraphs of 600 residues that an entry, or the job's location, has.
int32_t GetNumOfSeqBlks(const Awp& run, const VQEntry& entry);

void PrintBaseCount(Awp& run, VQEntry& entry);
void PrintOriginLine(Awp& run, VQEntry& entry);
void PrintSeqBlk(Awp& run, VQEntry& entry);     // the block at the paragraph's index
void PrintSeqRegion(Awp& run, VQEntry& entry);  // all of the job's location
void PrintTerminator(Awp& run, VQEntry& entry);

}  // namespace quorl
