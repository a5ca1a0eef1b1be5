/*
 * Prints a list of pairwise alignments as text or HTML, one at a time. For each alignment the
 * score header goes into a string, then the rows are laid out, given their letters and colours,
 * and appended, and the string is written to the file in one piece. A pair that can't be laid out
 * directly is laid out from the index of a copy. One ReportedSequences serves the whole list.
 */
#include "search_api/report/display/discontinuous_pairs.h"

#include <string>
#include <utility>

#include "align/alignment_edits.h"
#include "align/display_index/build.h"
#include "align/viewer/display_text.h"
#include "align/viewer/pair_display.h"
#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "search_api/report/aligned_letters.h"
#include "search_api/report/display_matrix.h"
#include "search_api/report/score_header.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

constexpr int32_t kLineWidth = 60;

bool is_html(uint8_t view) { return view > 1; }

// View 1 gets a name column, comparison lines and lower case for what isn't aligned. View 2 is
// HTML that still has comparison lines; from 3 up they are gone.
uint32_t display_flags(uint8_t view) {
  uint32_t flags = kColoredLetters | kPlainLetters | kPositions | kQueryAndSubject | kPlainNames;
  if (view == kTextView) flags |= kLowerUnaligned;
  if (view <= 2) flags |= kComparisonLines;
  return flags | (is_html(view) ? kHtmlDisplay : kNameColumn);
}

// An index rewrites its alignment, but the original goes on to the next round and into files.
Owned<SeqAlign, SeqAlignFree> indexed_copy(const SeqAlign* align) {
  Owned<SeqAlign, SeqAlignFree> copy(SeqAlignDup(align));
  if (!copy) return nullptr;
  // Discontinuous alignments are indexed as a whole, others through the call for a single child.
  // If that fails, the copy is freed here and the caller gets null.
  const bool indexed = copy->segtype == SEGS_DISC ? AlnMgrIndexSingleSeqAlign(copy.get())
                                                  : AlnMgrIndexSingleChildSeqAlign(copy.get());
  return indexed ? std::move(copy) : nullptr;
}

bool OVR_DisplayNewQUORL(const SeqAlign* align, ReportedSequences& sequences, const ValNode* masks,
                         const DisplayMatrix* matrix, uint8_t view, std::string* text) {
  OvrDisplayList display;
  Owned<SeqAlign, SeqAlignFree> indexed;
  if (!lay_out_pair(*align, kLineWidth, &display)) {
    indexed = indexed_copy(align);
    if (!indexed || !OVR_CreateDisplayFromIndex(indexed.get(), &display, kLineWidth,
                                                OVR_InitDefSAPdispStyles_QUORL)) {
      return false;
    }
  }
  for (const DisplayRow& row : display.rows) {
    // Letters grow by one entry per row, so this holds for the first row only: the layout has to
    // put the query there.
    const bool is_query = display.letters.empty();
    Bioseq* sequence = is_query ? sequences.query(row.id.get()) : sequences.subject(row.id.get());
    if (!sequence) return false;
    const Span range = ZENTIK_GetBspRangeinPGPList(row.paragraphs);
    display.letters.emplace_back(sequence, range.from, range.to);
  }
  const OvrColorSchema scheme = OVR_QuorlGetColorSchema(view);
  const Owned<OVR_ColorGlobal, OVR_DeleteColorGlobal> colors(
      is_html(view) && scheme.use_colors ? OVR_CreateColorGlobal(true, align) : nullptr);
  // Needs the letters that the loop has added. Without colours, as in the text view, this is
  // skipped and the masks have no effect.
  if (colors) mark_letters(display, scheme, masks, matrix, colors.get());
  *text += OVR_AffichageParaG(
      display, {.flags = display_flags(view), .matrix = matrix, .colors = colors.get()});
  return true;
}

}  // namespace

bool OVR_DisplayQuorlPairList(const SeqAlign* aligns, const ValNode* masks, std::FILE* file,
                              bool is_na, uint32_t options, uint8_t view) {
  if (!aligns || !file) return false;
  // Null for nucleotides concerns only the rows: the score header below gets the default matrix in
  // either case.
  const DisplayMatrix* matrix = is_na ? nullptr : &load_default_matrix();
  const bool html = is_html(view);
  ReportedSequences sequences;
  const SeqId* previous = nullptr;
  std::string text;
  for (const SeqAlign& align : each(aligns)) {
    const SeqId* subject = TxGetSubjectIdFromSeqAlign(&align);
    // Compared with the alignment just before, so those of one subject have to be adjacent in the
    // list to count as followers.
    const bool follower = previous && has_same_spelling(subject, previous);
    previous = subject;
    text.clear();
    if (html) text += "<pre>\n<HR WIDTH=\"400\">";
    const bool has_header =
        FormatScoreFromSeqAlign(&align, sequences, options, load_default_matrix(), follower, text);
    if (has_header && html) text += "</pre>\n";
    const bool shown =
        has_header && OVR_DisplayNewQUORL(&align, sequences, masks, matrix, view, &text);
    // Written even when the rows failed, so a header may already stand in the file when false is
    // returned.
    fwrite(text.data(), 1, text.size(), file);
    if (!shown) return false;
  }
  return true;
}

}  // namespace quorl
