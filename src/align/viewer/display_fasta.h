// Writes the rows of displays and alignments as FASTA.
#pragma once

#include <cstdint>
#include <cstdio>

#include "align/viewer/display_list.h"

namespace quorl {

// The letters that a display shows, with or without what stands for gaps. The letters of its rows
// are read here. No line width means 70. False when a sequence can't be had, which ends the output.
bool OVR_DumpSAPInFastaFile(const OvrDisplayList& display, int32_t line_width, bool gapped,
                            std::FILE* file);
// The same with gaps, a line for each paragraph. Rows whose sequence can't be had are left out.
void OVR_GetFullGapFASTAforIdxAli(const OvrDisplayList& display, std::FILE* file);
// The whole sequence of each row that can be had.
void OVR_GetFullFASTAforIdxAli(SeqAlign* align, std::FILE* file);

}  // namespace quorl
