// The title of the searched database, kept with the alignments that it gave.
#pragma once

#include "objects/annotation.h"

namespace quorl {

// Adds it as a descriptor, which is given back.
AnnotDesc* QUORLAddQuorlDBTitleToSeqAnnot(SeqAnnot* annotation, const char* title,
                                          bool value = true);
// The stored title, which belongs to the annotation, or null.
const char* QUORLGetDatabaseTitleFromSeqAnnot(const SeqAnnot* annotation);

}  // namespace quorl
