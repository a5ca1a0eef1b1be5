// A file that is closed by itself.
#pragma once

#include <cstdio>

#include "runtime/files/files.h"
#include "runtime/record.h"

namespace quorl {

using OwnedFile = Owned<std::FILE, Qel_FileClose>;

}  // namespace quorl
