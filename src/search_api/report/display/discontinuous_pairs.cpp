#include "search_api/report/display/discontinuous_pairs.h"

#include <string>

#include "align/alignment_edits.h"
#include "align/display_index/build.h"
#include "align/segment_table.h"
#include "align/viewer/display_text.h"
#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "search_api/report/aligned_letters.h"
#include "search_api/report/display_matrix.h"
#include "search_api/report/score_header.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

constexpr int32_t kLineWidth = 60;

uint32_t display_flags(uint8_t view) {
  uint32_t flags = kColoredLetters | kPlainLetters | kPositions | kQueryAndSubject | kPlainNames;
  if (view <= 2) flags |= kComparisonLines;
  return flags | (view <= 1 ? kNameColumn : kHtmlDisplay);
}

// An alignment of dense segments, or a set of them, to be indexed: the original goes on to the next
// round and into files.
SeqAlign* copied_segments(const SeqAlign* align) {
  if (align->segtype == SEGS_DENSEG) {
    const auto* dense = static_cast<const DenseSeg*>(align->segs);
    return new_dense_align(SegmentTable(*dense), dense->ids);
  }
  if (align->segtype != SEGS_DISC) return SeqAlignDup(align);
  ListBuilder<SeqAlignSetFree, SeqAlign> members;
  for (const SeqAlign& member : each(static_cast<const SeqAlign*>(align->segs))) {
    members.append(copied_segments(&member));
  }
  SeqAlign* set = SeqAlignNew();
  set->segtype = SEGS_DISC;
  set->segs = members.release();
  return set;
}

bool OVR_DisplayNewQUORL(const SeqAlign* align, ReportedSequences& sequences, const ValNode* masks,
                         const LetterScores* matrix, uint8_t view, std::string* text) {
  const Owned<SeqAlign, SeqAlignFree> shown(copied_segments(align));
  if (!shown) return false;
  const bool indexed = shown->segtype == SEGS_DISC ? AlnMgrIndexSingleSeqAlign(shown.get())
                                                   : AlnMgrIndexSingleChildSeqAlign(shown.get());
  OvrDisplayList display;
  if (!indexed || !OVR_CreateDisplayFromIndex(shown.get(), &display, kLineWidth,
                                              OVR_InitDefSAPdispStyles_QUORL)) {
    return false;
  }
  for (const DisplayRow& row : display.rows) {
    const bool is_query = display.letters.empty();
    Bioseq* sequence = is_query ? sequences.query(row.id.get()) : sequences.subject(row.id.get());
    if (!sequence) return false;
    const Span range = ZENTIK_GetBspRangeinPGPList(row.paragraphs);
    display.letters.emplace_back(sequence, range.from, range.to);
  }
  const OvrColorSchema scheme = OVR_QuorlGetColorSchema(view);
  const Owned<OVR_ColorGlobal, OVR_DeleteColorGlobal> colors(
      scheme.use_colors ? OVR_CreateColorGlobal(true, shown.get()) : nullptr);
  if (colors) mark_letters(display, scheme, masks, matrix, colors.get());
  *text += OVR_AffichageParaG(
      display, {.flags = display_flags(view), .matrix = matrix, .colors = colors.get()});
  return true;
}

}  // namespace

bool OVR_DisplayQuorlPairList(const SeqAlign* aligns, const ValNode* masks, std::FILE* file,
                              bool is_na, uint32_t options, uint8_t view) {
  if (!aligns || !file) return false;
  const LetterScores* matrix = is_na ? nullptr : &load_default_matrix();
  const bool html = display_flags(view) & kHtmlDisplay;
  ReportedSequences sequences;
  const SeqId* previous = nullptr;
  for (const SeqAlign& align : each(aligns)) {
    const SeqId* subject = TxGetSubjectIdFromSeqAlign(&align);
    const bool follower = previous && SeqIdMatch(subject, previous);
    previous = subject;
    std::string text;
    if (html) text += "<pre>\n<HR WIDTH=\"400\">";
    const bool has_header =
        FormatScoreFromSeqAlign(&align, sequences, options, load_default_matrix(), follower, text);
    if (has_header && html) text += "</pre>\n";
    const bool shown =
        has_header && OVR_DisplayNewQUORL(&align, sequences, masks, matrix, view, &text);
    fwrite(text.data(), 1, text.size(), file);
    if (!shown) return false;
  }
  return true;
}

}  // namespace quorl
