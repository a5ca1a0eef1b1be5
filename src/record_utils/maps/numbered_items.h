// The features and the alignments of a sequence by their place, from 0, in its first annotation
// that has some.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

SeqFeat* get_bsp_feat(const Bioseq* sequence, int32_t place = 0);  // null for none
SeqAlign* get_bsp_align(const Bioseq* sequence, int32_t place = 0);

// Take one out of the record and free it. False when there is none.
bool DelNthFeat(Bioseq* sequence, int32_t place);
bool DeleteNthAlign(Bioseq* sequence, int32_t place);

}  // namespace quorl
