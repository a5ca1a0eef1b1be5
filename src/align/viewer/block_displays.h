// Displays that are made from a list of blocks, without an index of the alignment.
#pragma once

#include <cstdint>

#include "align/blocks/blocks.h"
#include "align/span.h"
#include "align/viewer/display_list.h"

namespace quorl {

// The lines of the first row, without an extra one; all others have one line.
enum BlockFormat : uint8_t { kOneLine = 1, kTwoLines = 2, kNoLine = 4 };

struct BlockLayout {
  uint8_t format = kNoLine;
  bool extra_line = true;  // of the first row
  int32_t line_width = 70;
  Span columns = {};  // all when empty
};
// Shows the visible rows of the visible blocks. False when a row doesn't fill the columns of its
// block.
bool OVR_PopDisplay(const BlockList& blocks, const BlockLayout& layout, OvrDisplayList* display);

// The whole alignment; false when it has no blocks.
bool OVR_CreateDisplay(SeqAlign* align, OvrDisplayList* display);

// Prints columns first to last on standard output, as a DisplayFlag set says; `first` is rounded
// down to a multiple of ten, a `last` below 1 means the end. False when there is nothing to show.
bool OVR_ShowSeqAlign(const SeqAlign* align, int32_t kx_number, int32_t first, int32_t last,
                      uint32_t flags);

// Counts the columns of the paragraphs from 0, so many each.
void OVR_ResetParaGSeqAlignCoord(OvrDisplayList* display, int32_t line_width);

}  // namespace quorl
