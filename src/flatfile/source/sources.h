// A source feature of a page: one for each organism or sample that the sequence comes from.
#pragma once

#include <string>

#include "flatfile/job.h"

namespace quorl {

struct FFSourceBlock : FFBlock {
  FFSourceBlock() : FFBlock(BLOCK_SOURCEFEAT) {}
  Owned<SeqLoc, SeqLocFree> location;
  int32_t left = 0, right = 0;
  bool is_focus = false;
  bool is_synthetic = false;
  std::string identity;  // the same for two sources that say the same
};

}  // namespace quorl
