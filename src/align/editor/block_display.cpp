#include "align/editor/block_display.h"

#include <limits>

#include "align/editor/row_model.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/registry.h"
#include "seqaccess/gather/gather.h"

namespace quorl {

namespace {

ColumnStretch region_stretch(SeqAlign* align, int32_t region, Justify side) {
  const ColumnStretch::Kind kind = region == 0 ? ColumnStretch::kLeftTail
                                   : region == AlnMgrGetNumAlnBlocks(align)
                                       ? ColumnStretch::kRightTail
                                       : ColumnStretch::kRegion;
  return unaligned_stretch(align, {.kind = kind, .place = region, .justify = side});
}

// The block between the regions that it parts.
std::vector<ColumnStretch> UABuildDescriptorForBlockEditor(SeqAlign* align, int32_t block) {
  if (block < 0 || block >= AlnMgrGetNumAlnBlocks(align)) return {};
  const Span columns = AlnMgrGetNthBlockRange(align, block + 1);
  return {region_stretch(align, block, Justify::kRight),
          {.width = columns.length(), .place = columns.from},
          region_stretch(align, block + 1, Justify::kLeft)};
}

bool populate(SeqAlign* align, const std::vector<ColumnStretch>& stretches, int32_t line_width,
              OvrDisplayList* display) {
  return !stretches.empty() && OVR_PopulateDisplayForDisc(align, display, line_width,
                                                          OVR_InitPLAXORSAPdispStyles, stretches);
}

constexpr int32_t kOneParagraph = std::numeric_limits<int32_t>::max();

}  // namespace

bool PLAXOR_CreateDisplayForBlock(SeqAlign* align, int32_t block, OvrDisplayList* display) {
  return populate(align, UABuildDescriptorForBlockEditor(align, block), kOneParagraph, display);
}

bool PLAXOR_CreateDisplayForUnAligned(SeqAlign* align, int32_t region, OvrDisplayList* display) {
  return region >= 0 && region <= AlnMgrGetNumAlnBlocks(align) &&
         populate(align, {region_stretch(align, region, Justify::kLeft)}, kOneParagraph, display);
}

bool PLAXOR_CreateDisplay(SeqAlign* align, int32_t number, bool unaligned,
                          OvrDisplayList* display) {
  if (unaligned ? !PLAXOR_CreateDisplayForUnAligned(align, number, display)
                : !PLAXOR_CreateDisplayForBlock(align, number, display)) {
    return false;
  }
  display->entities = OVR_BuildBspEntitiesTbl(display->rows);
  PLAXOR_Model model = PLAXOR_New(*display);
  model.first_align_index = unaligned ? 0 : AlnMgrGetNthBlockRange(align, number + 1).from;
  display->ruler = PLAXOR_ReMakeRuler(model);
  return true;
}

bool OVR_BuildDisp_BlockEditor(SeqAlign* align, OvrDisplayList* display, int32_t block) {
  constexpr int32_t kLineWidth = 10000;
  return AlnMgrIsSAPDiscAli(align) &&
         populate(align, UABuildDescriptorForBlockEditor(align, block), kLineWidth, display);
}

std::vector<RowEntity> OVR_BuildBspEntitiesTbl(const std::vector<DisplayRow>& rows) {
  std::vector<RowEntity> entities;
  for (const DisplayRow& row : rows) {
    RowEntity& entity = entities.emplace_back();
    const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(row.id.get()));
    if (!sequence) continue;
    entity.entity_id = ObjMgrGetEntityIDForPointer(sequence.get());
    entity.item_id = GetItemIDGivenPointer(entity.entity_id, OBJ_BIOSEQ, sequence.get());
  }
  return entities;
}

}  // namespace quorl
