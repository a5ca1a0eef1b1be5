// Making, listing and exploring directories.
#pragma once

#include "runtime/types.h"

namespace quorl {

bool Qel_CreateDir(const char* path);  // true also when it is there already

// The names in a directory, sorted, without those that begin with "."; choice 1 is a directory.
// Freed with ValNodeFreeData.
ValNode* Qel_DirCatalog(const char* path);

// Calls `visit` for each file whose name has `suffix`, for the first time, at its end and whose
// path contains `filter` (null or blank: any), and returns the number of calls.
int32_t Qel_DirExplore(const char* directory, const char* filter, const char* suffix,
                       bool recursive, void (*visit)(const char* path, void* data), void* data);

}  // namespace quorl
