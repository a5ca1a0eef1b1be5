/*
 * Turns alignments into text, taken from a caller's list or from the records of an entity. lay_out
 * fills the row list and the print settings, read_row_letters then fetches what those rows show,
 * and OVR_AffichageParaG makes the text, so the steps can't change places. OVR_DisplayDefaultAlign
 * sends the result to a file, SeqAlignToBS to a string. Gapped FASTA leaves this path after the
 * layout, and whole sequences need no layout.
 */
#include "align/viewer/whole_display.h"

#include "align/alignment_edits.h"
#include "align/edit/multiple.h"
#include "align/viewer/display_fasta.h"
#include "objects/registry_hooks.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/entries.h"

namespace quorl {

namespace {

bool write_text(const std::string& text, std::FILE* file) {
  return std::fwrite(text.data(), 1, text.size(), file) == text.size();
}

// Lays out the columns; *text tells how they are printed.
bool lay_out(SeqAlign* align, DisplayColumns columns, const DefaultDisplay& settings,
             OvrDisplayList* display, DisplayText* text) {
  if (settings.line_width <= 0) return false;
  // One negative end is enough to ask for the whole alignment; both assignments belong to the if.
  if (columns.first < 0 || columns.last < 0) columns.first = 0, columns.last = -1;
  // The start moves down to a multiple of ten while the end stays: 27 to 96 becomes 20 to 96.
  columns.first -= columns.first % 10;
  if (!OVR_CreateDisplayFromIndex(align, display, settings.line_width, settings.styles, columns)) {
    return false;
  }
  // Pages count from 1, and 0 means no page. Columns 140 to 209 at width 70 are a page if the
  // alignment has more than 70 columns, and 140 / 70 + 1 gives page 3.
  const bool is_page = !AlnMgrIsSAPDiscAli(align) && columns.last >= 0 &&
                       columns.last - columns.first + 1 < display->aln_length;
  *text = {.flags = settings.flags,
           .matrix = settings.matrix,
           .page = is_page ? columns.first / settings.line_width + 1 : 0,
           .line_width = settings.line_width,
           .kx_number = settings.kx_number};
  return true;
}

// Reads what the rows show. False when a sequence can't be had.
bool read_row_letters(OvrDisplayList* display) {
  display->letters.clear();
  for (const DisplayRow& row : display->rows) {
    // The lock lasts for one turn of the loop, so it is released on the failing return as well.
    const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(row.id.get()));
    if (!sequence) return false;
    const Span range = ZENTIK_GetBspRangeinPGPList(row.paragraphs);
    display->letters.emplace_back(sequence.get(), range.from, range.to);
  }
  return true;
}

// The type is tested before the cast because data is untyped. Visitors get the head of a list and
// must follow the chain themselves.
template <class Visit>
void each_alignment_list(SeqAnnot* annotations, Visit visit) {
  for (const SeqAnnot& annotation : each(annotations)) {
    if (annotation.type == ANNOT_ALIGN && annotation.data) {
      visit(static_cast<SeqAlign*>(annotation.data));
    }
  }
}

}  // namespace

bool OVR_DumpSAPInAFile(OvrDisplayList* display, const DisplayText& settings, std::FILE* file) {
  return read_row_letters(display) && write_text(OVR_AffichageParaG(*display, settings), file);
}

bool OVR_DisplayDefaultAlign(SeqAlign* align, const DisplayColumns& columns,
                             const DefaultDisplay& settings, std::FILE* file) {
  if (settings.flags & kWholeSequences) {
    OVR_GetFullFASTAforIdxAli(align, file);
    return true;
  }
  OvrDisplayList display;
  DisplayText text;
  if (!lay_out(align, columns, settings, &display, &text)) return false;
  if (!(settings.flags & kGappedFasta)) return OVR_DumpSAPInAFile(&display, text, file);
  OVR_GetFullGapFASTAforIdxAli(display, file);
  return true;
}

std::vector<SeqAlign*> OVR_GetSeqAlign(void* record, uint16_t type) {
  std::vector<SeqAlign*> aligns;
  const auto add_all = [&](auto& owner) {
    each_alignment_list(owner.annot, [&](SeqAlign* list) {
      for (SeqAlign& align : each(list)) aligns.push_back(&align);
    });
  };
  switch (type) {
    case OBJ_SEQENTRY:
      walk_entry(static_cast<SeqEntry*>(record), add_all, add_all);
      break;
    case OBJ_BIOSEQ:
    case OBJ_BIOSEQSET: {
      SeqEntry wrapper = {};
      wrapper.choice = type == OBJ_BIOSEQ ? ENTRY_SEQ : ENTRY_SET;
      // Wrapping the record in an entry on the stack lets the same walk serve; the pointers
      // returned lead into the caller's record.
      wrapper.data.pointer_value = record;
      walk_entry(&wrapper, add_all, add_all);
      break;
    }
    case OBJ_SEQALIGN:
      aligns.push_back(static_cast<SeqAlign*>(record));
      break;
    case OBJ_SEQANNOT:
      each_alignment_list(static_cast<SeqAnnot*>(record),
                          [&](SeqAlign* list) { aligns.push_back(list); });
      break;
  }
  return aligns;
}

std::string SeqAlignToBS(uint16_t entity) {
  constexpr DefaultDisplay kSettings{.flags = kNumberScale | kGroupedLetters | kDottedLetters |
                                              kNameColumn | kStrandColumn | kPositions,
                                     .line_width = 50};
  std::string text;
  const auto add_all = [&](auto& record) {
    each_alignment_list(record.annot, [&](const SeqAlign* aligns) {
      // The layout adds an index to its alignment, so it works on a new one: the merged pairs or,
      // when the merge gives none, a copy of the list.
      Owned<SeqAlign, SeqAlignSetFree> shown(PairSeqAlign2MultiSeqAlign(aligns));
      if (!shown) shown.reset(SeqAlignListDup(aligns));
      OvrDisplayList display;
      DisplayText settings;
      if (lay_out(shown.get(), {}, kSettings, &display, &settings) && read_row_letters(&display)) {
        text += OVR_AffichageParaG(display, settings);
      }
      text += "\n//\n";
    });
  };
  for (SeqEntry* entry : top_entries(entity)) walk_entry(entry, add_all, add_all);
  return text;
}

}  // namespace quorl
