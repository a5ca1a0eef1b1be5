/*
 * Opens, frames and closes the output of a report, and turns a view number into options for
 * showing alignments. A ReportOutput holds either a file or a record stream, depending on the view
 * that open() was given, and close() returns it to its initial state. Alignments are lent to a
 * temporary Annotation while they are displayed or written, and remain the caller's afterwards.
 */
#include "search_api/report/report_view.h"

#include "objects/annotation.h"
#include "runtime/asn/stream.h"
#include "runtime/files/files.h"
#include "search_api/report/display/alignment_text.h"
#include "search_api/report/display/annotation_marks.h"
#include "search_api/report/report_options.h"
#include "search_api/report/subject_pruning.h"
#include "seqdb/fetch_procedure.h"

namespace quorl {

namespace {

constexpr size_t kFileBuffer = 1 << 16;

// Alignments as displays and streams take them.
class Annotation {
 public:
  Annotation(SeqAlign* aligns, uint8_t search_type) : annotation_(SeqAnnotNew()) {
    annotation_->type = ANNOT_ALIGN;
    annotation_->data = aligns;
    AddAlignInfoToSeqAnnot(annotation_, search_type);
  }
  // The alignments must be detached first, or freeing the annotation would free the caller's chain
  // with it. Copying is ruled out below because two objects would free the same annotation.
  ~Annotation() {
    annotation_->data = nullptr;
    SeqAnnotFree(annotation_);
  }
  Annotation(const Annotation&) = delete;
  Annotation& operator=(const Annotation&) = delete;
  SeqAnnot* get() const { return annotation_; }

 private:
  SeqAnnot* annotation_;
};

}  // namespace

bool ReportOutput::open(int32_t view, const char* name) {
  switch (view) {
    case kViewXml:
      stream = AsnIoOpen(name, "wx");
      break;
    case kViewAsnText:
      stream = AsnIoOpen(name, "w");
      break;
    case kViewAsnBinary:
      stream = AsnIoOpen(name, "wb");
      break;
    default:
      file = Qel_FileOpen(name, "w");
      // A buffer can only be set before the first output to a file. Standard output may have been
      // used already and keeps its own.
      if (file && file != stdout) setvbuf(file, nullptr, _IOFBF, kFileBuffer);
  }
  return file || stream;
}

void ReportOutput::begin_lines() {
  // Does nothing for plain output or when a block is already open, so callers may repeat it. The
  // page head is written once; later calls only open a new block.
  if (!page_title || has_lines_) return;
  if (!has_page_) {
    fprintf(file,
            "<HTML>\n<TITLE>%s</TITLE>\n"
            "<BODY BGCOLOR=\"#FFFFFF\" LINK=\"#0000FF\" VLINK=\"#660099\" ALINK=\"#660099\">\n",
            page_title);
  }
  fputs("<PRE>\n", file);
  has_page_ = has_lines_ = true;
}

void ReportOutput::end_lines() {
  if (has_lines_) fputs("</PRE>\n", file);
  has_lines_ = false;
}

bool ReportOutput::close() {
  // The open block has to end before the page does. A page that no line ever began gets no closing
  // tags either.
  end_lines();
  if (has_page_) fputs("</BODY>\n</HTML>\n", file);
  bool written = !file || Qel_FileClose(file);
  if (stream) {
    // Both the flush and the failure mark are needed for the result, and both must be taken before
    // the stream is closed.
    written = AsnIoFlush(stream) && !stream->failed;
    AsnIoClose(stream);
  }
  *this = {};
  return written;
}

// With null databases nothing is switched on, and the destructor, which checks the same flag,
// switches nothing off. A genetic code of 0 leaves that setting alone.
SubjectAccess::SubjectAccess(const char* databases, bool are_nucleotides, int32_t genetic_code)
    : enabled_(databases != nullptr) {
  if (!enabled_) return;
  ReadDBBioseqFetchEnable("quorl", databases, are_nucleotides, true);
  ReadDBBioseqLeaveLongOut();
  if (genetic_code != 0) ReadDBBioseqSetDbGeneticCode(genetic_code);
}

SubjectAccess::~SubjectAccess() {
  if (enabled_) ReadDBBioseqFetchDisable();
}

void write_alignments(SeqAlign* aligns, uint8_t search_type, AsnIo* stream) {
  const Annotation annotation(aligns, search_type);
  SeqAnnotAsnWrite(annotation.get(), stream, nullptr);
  AsnIoReset(stream);
}

// Starts from what all text views share and adds by view. For example, kViewFlatBlunt gets
// kAnchored, kFlatInsertions and kBluntEnds, while kViewPairwise gets matches and labels and is
// not anchored.
uint32_t alignment_options(int32_t view) {
  uint32_t options = kCompress | kEndNumbers;
  if (view == kViewPairwise) {
    options |= kShowMatches | kQuerySubjectLabels;
  } else {
    options |= kAnchored;
  }
  if (view == kViewAnchoredIdentities || view == kViewFlatIdentities) options |= kShowIdentities;
  if (view == kViewFlatIdentities || view == kViewFlat || view == kViewFlatBlunt) {
    options |= kFlatInsertions;
  }
  if (view == kViewAnchoredBlunt || view == kViewFlatBlunt) options |= kBluntEnds;
  return options;
}

// The table is indexed by the old number less 1. The flags are only ever set to true, so the
// caller must initialise them. A compress that is already true adds kCompress: view 2 gives 0x8022
// without it and 0x8062 with it.
uint32_t GetTxAlignOptionValue(int32_t old_view, bool* compress, bool* has_pairs,
                               bool* has_end_numbers) {
  constexpr uint32_t kWide = kAnchored | kRuler | kStrandMarks;
  constexpr uint32_t kFlat = kAnchored | kFlatInsertions | kCompress | kEndNumbers;
  constexpr uint32_t kPairs = kShowMatches | kTranslatedPairs | kQuerySubjectLabels | kEndNumbers;
  constexpr uint32_t kOptions[] = {kWide | kShowIdentities, kWide, kFlat | kShowIdentities, kFlat,
                                   kPairs};
  const bool is_known = old_view >= 1 && old_view <= 5;
  const uint32_t options = kOptions[is_known ? old_view - 1 : 0];
  if (options == kPairs) *compress = *has_pairs = true;
  if (options & kEndNumbers) *has_end_numbers = true;
  return *compress ? options | kCompress : options;
}

void print_alignments(SeqAlign* aligns, const AlignmentText& text, std::FILE* file) {
  if (text.subjects <= 0) return;
  const QuorlPruneSapStruct shown = QuorlPruneHitsFromSeqAlign(aligns, text.subjects);
  // Alignments that shift frames have a display of their own, which takes the chain directly,
  // without an annotation or masks.
  if (text.shifts_frames) {
    OOFShowQuorlAlignment(aligns, file, text.options, text.matrix);
    return;
  }
  const Annotation annotation(aligns, text.search_type);
  ShowTextAlignFromAnnot(annotation.get(), file,
                         {.options = text.options | kTranslatedPairs,
                          .matrix = text.matrix,
                          .masks = text.masks,
                          .score_lines = text.view == kViewPairwise});
}

}  // namespace quorl
