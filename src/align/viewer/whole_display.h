// Alignments as text, with all that a display of them needs: index, layout and letters.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

#include "align/aligned_text.h"
#include "align/viewer/display_list.h"
#include "align/viewer/display_text.h"

namespace quorl {

// Reads the letters of a display and prints it. False when a sequence can't be had, or the text not
// be written.
bool OVR_DumpSAPInAFile(OvrDisplayList* display, const DisplayText& settings, std::FILE* file);

struct DefaultDisplay {
  uint32_t flags = 0;  // DisplayFlag
  int32_t line_width = 70;
  OvrDispStyles styles = OVR_InitDefSAPdispStyles;
  const DisplayMatrix* matrix = nullptr;
  int32_t kx_number = 0;  // for links between pages
};
// Prints columns that begin at a multiple of ten; less than all of them are a page. False when the
// alignment can't be shown. It gets an index.
bool OVR_DisplayDefaultAlign(SeqAlign* align, const DisplayColumns& columns,
                             const DefaultDisplay& settings, std::FILE* file);

// All alignments of a record in memory, one after the other. `type` is OBJ_SEQENTRY, OBJ_BIOSEQ,
// OBJ_BIOSEQSET or OBJ_SEQALIGN; for a chain of OBJ_SEQANNOT only the first one of each.
std::vector<SeqAlign*> OVR_GetSeqAlign(void* record, uint16_t type);
// As text, each list of pairs as one multiple alignment, with "//" behind each.
std::string SeqAlignToBS(uint16_t entity);

}  // namespace quorl
