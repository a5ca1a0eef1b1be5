#include "align/editor/block_display.h"

#include "align/editor/row_model.h"

namespace quorl {

namespace {

ColumnStretch region_stretch(SeqAlign* align, int32_t region, Justify side) {
  const ColumnStretch::Kind kind = region == 0 ? ColumnStretch::kLeftTail
                                   : region == AlnMgrGetNumAlnBlocks(align)
                                       ? ColumnStretch::kRightTail
                                       : ColumnStretch::kRegion;
  return unaligned_stretch(align, {.kind = kind, .place = region, .justify = side});
}

void populate(SeqAlign* align, const std::vector<ColumnStretch>& stretches, int32_t first_column,
              OvrDisplayList* display) {
  int32_t width = 1;
  for (const ColumnStretch& stretch : stretches) width += stretch.width;
  OVR_PopulateDisplay(align, display, width, OVR_InitPLAXORSAPdispStyles, stretches);
  PLAXOR_Model model = PLAXOR_New(*display);
  model.first_align_index = first_column;
  display->ruler = PLAXOR_ReMakeRuler(model);
}

}  // namespace

bool PLAXOR_CreateDisplayForBlock(SeqAlign* align, int32_t block, OvrDisplayList* display) {
  if (block < 0 || block >= AlnMgrGetNumAlnBlocks(align)) return false;
  const Span columns = AlnMgrGetNthBlockRange(align, block + 1);
  populate(align,
           {region_stretch(align, block, Justify::kRight),
            {.width = columns.length(), .place = columns.from},
            region_stretch(align, block + 1, Justify::kLeft)},
           columns.from, display);
  return true;
}

bool PLAXOR_CreateDisplayForUnAligned(SeqAlign* align, int32_t region, OvrDisplayList* display) {
  if (region < 0 || region > AlnMgrGetNumAlnBlocks(align)) return false;
  populate(align, {region_stretch(align, region, Justify::kLeft)}, 0, display);
  return true;
}

}  // namespace quorl
