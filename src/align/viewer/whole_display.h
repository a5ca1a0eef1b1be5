// Alignments as text, with all that a display of them needs: index, layout and letters.
#pragma once

#include <cstdint>
#include <string>

#include "align/aligned_text.h"
#include "align/viewer/display_list.h"

namespace quorl {

// Reads what the rows show. False when a sequence can't be had.
bool read_row_letters(OvrDisplayList* display);

struct DefaultDisplay {
  uint32_t flags = 0;  // DisplayFlag
  int32_t line_width = 70;
  OvrDispStyles styles = OVR_InitDefSAPdispStyles;
  const LetterScores* matrix = nullptr;
  int32_t kx_number = 0;  // for links between pages
};
// Columns that begin at a multiple of ten; less than all of them are a page. Empty when the
// alignment can't be shown. It gets an index.
std::string OVR_DisplayDefaultAlign(SeqAlign* align, DisplayColumns columns,
                                    const DefaultDisplay& settings);

// All alignments of a record, each list of pairs as one multiple alignment, with "//" behind each.
std::string SeqAlignToBS(uint16_t entity);

}  // namespace quorl
