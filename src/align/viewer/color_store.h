// A color and style for each residue of the rows of a display. Residues that nobody has marked are
// black.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "align/viewer/styles.h"

namespace quorl {

class OVR_ColorGlobal {
 public:
  // The cell of a position; rows count from 1. It stays where it is.
  OVR_ColorCell& cell(int32_t row, int32_t position);

 private:
  static constexpr int32_t kBlock = 1024;  // positions
  struct Row {
    std::map<int32_t, std::array<OVR_ColorCell, kBlock>> blocks;
    int32_t last_number = -1;  // most questions are about the block of the one before
    OVR_ColorCell* last_block = nullptr;
  };
  std::vector<Row> rows_;
};

}  // namespace quorl
