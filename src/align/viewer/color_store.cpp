#include "align/viewer/color_store.h"

namespace quorl {

OVR_ColorCell& OVR_ColorGlobal::cell(int32_t row, int32_t position) {
  if (row > int32_t(rows_.size())) rows_.resize(row);
  Row& cells = rows_[row - 1];
  const int32_t number = position / kBlock;
  if (number != cells.last_number) {
    cells.last_number = number;
    cells.last_block = cells.blocks[number].data();
  }
  return cells.last_block[position % kBlock];
}

}  // namespace quorl
