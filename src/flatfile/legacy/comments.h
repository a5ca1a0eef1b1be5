// The comments of an entry: COMMENT paragraphs, or CC lines.
#pragma once

#include <cstdint>

#include "flatfile/legacy/entries.h"

namespace quorl {

// Fill the entry's comments and give how many there are.
int32_t VQ_GetSeqDescrComms(Awp& run, VQEntry& entry);
int32_t YT_GetSeqDescrComms(Awp& run, VQEntry& entry);  // of a protein

void PrintFirstComment(Awp& run, VQEntry& entry);
void PrintCommentByNumber(Awp& run, VQEntry& entry);  // at the paragraph's index
void VQDescrComFeat(Awp& run, VQEntry& entry);        // the comments of comment features

}  // namespace quorl
