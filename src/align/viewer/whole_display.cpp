#include "align/viewer/whole_display.h"

#include <algorithm>

#include "align/alignment_edits.h"
#include "align/edit/multiple.h"
#include "align/viewer/display_text.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/entries.h"

namespace quorl {

bool read_row_letters(OvrDisplayList* display) {
  display->letters.clear();
  for (const DisplayRow& row : display->rows) {
    const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(row.id.get()));
    if (!sequence) return false;
    const Span range = ZENTIK_GetBspRangeinPGPList(row.paragraphs);
    display->letters.emplace_back(sequence.get(), range.from, range.to);
  }
  return true;
}

std::string OVR_DisplayDefaultAlign(SeqAlign* align, DisplayColumns columns,
                                    const DefaultDisplay& settings) {
  columns.first -= columns.first % 10;
  OvrDisplayList display;
  if (!OVR_CreateDisplayFromIndex(align, &display, settings.line_width, settings.styles, columns) ||
      !read_row_letters(&display)) {
    return "";
  }
  const bool is_page =
      !AlnMgrIsSAPDiscAli(align) && display.aln_length < AlnMgrGetAlnLength(align, false);
  return OVR_AffichageParaG(display, {.flags = settings.flags,
                                      .matrix = settings.matrix,
                                      .page = is_page ? columns.first / settings.line_width + 1 : 0,
                                      .line_width = settings.line_width,
                                      .kx_number = settings.kx_number});
}

std::string SeqAlignToBS(uint16_t entity) {
  constexpr DefaultDisplay kSettings{.flags = kNumberScale | kGroupedLetters | kDottedLetters |
                                              kNameColumn | kStrandColumn | kPositions,
                                     .line_width = 50};
  std::string text;
  const auto add_all = [&](auto& record) {
    for (const SeqAnnot& annotation : each(record.annot)) {
      if (annotation.type != ANNOT_ALIGN || !annotation.data) continue;
      const auto* aligns = static_cast<const SeqAlign*>(annotation.data);
      Owned<SeqAlign, SeqAlignSetFree> shown(PairSeqAlign2MultiSeqAlign(aligns));
      if (!shown) shown.reset(SeqAlignListDup(aligns));
      text += OVR_DisplayDefaultAlign(shown.get(), {}, kSettings) + "\n//\n";
    }
  };
  walk_entry(GetTopSeqEntryForEntityID(entity), add_all, add_all);
  return text;
}

}  // namespace quorl
