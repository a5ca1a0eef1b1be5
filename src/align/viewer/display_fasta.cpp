/*
 * Writes FASTA from displays and from alignments. The two display writers hold a row's sequence
 * while they write its title, read the letters between the lowest and highest position that the
 * row shows, and let the paragraphs take their text from these. The third writer takes just the
 * ids of the rows from the alignment and writes whole sequences, whatever part of them is aligned.
 */
#include "align/viewer/display_fasta.h"

#include <string>

#include "align/viewer/paragraphs.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/text/text.h"
#include "seqaccess/fasta/fasta_writer.h"
#include "seqaccess/titles/title.h"

namespace quorl {

namespace {

using LockedSequence = Owned<Bioseq, BioseqUnlock>;

constexpr size_t kTitleSize = 255;

void write_title(Bioseq* sequence, std::FILE* file) {
  char id[kTitleSize], title[kTitleSize];
  FastaId(sequence, id, sizeof id);
  CreateDefLine(nullptr, sequence, title, sizeof title, 0, nullptr, nullptr);
  std::fprintf(file, ">%s %s\n", id, title);
}

// One range over all paragraphs lets a single RowLetters serve the whole row. A row of nothing but
// gaps has an empty range, for which no sequence is read.
RowLetters letters_of(const DisplayRow& row, Bioseq* sequence) {
  const Span range = ZENTIK_GetBspRangeinPGPList(row.paragraphs);
  return range.empty() ? RowLetters() : RowLetters(sequence, range.from, range.to);
}

}  // namespace

bool OVR_DumpSAPInFastaFile(const OvrDisplayList& display, int32_t line_width, bool gapped,
                            std::FILE* file) {
  constexpr int32_t kUsualWidth = 70;
  if (line_width <= 0) line_width = kUsualWidth;
  for (const DisplayRow& row : display.rows) {
    const LockedSequence sequence(BioseqLockById(row.id.get()));
    // The rows before this one are already in the file when the caller gets false.
    if (!sequence) return false;
    write_title(sequence.get(), file);
    const RowLetters letters = letters_of(row, sequence.get());
    std::string text;
    for (const ParaG& paragraph : row.paragraphs) {
      text += OVR_GetSequenceFromParaG(paragraph, letters);
    }
    // Has to come before the text is cut into lines; taking gaps out afterwards would leave lines
    // of uneven length.
    if (!gapped) std::erase_if(text, [](char letter) { return !is_letter(letter); });
    for (size_t from = 0; from < text.size(); from += size_t(line_width)) {
      // The precision caps the line, so 150 letters at a width of 70 give lines of 70, 70 and 10.
      std::fprintf(file, "%.*s\n", line_width, text.c_str() + from);
    }
  }
  return true;
}

void OVR_GetFullGapFASTAforIdxAli(const OvrDisplayList& display, std::FILE* file) {
  for (const DisplayRow& row : display.rows) {
    const LockedSequence sequence(BioseqLockById(row.id.get()));
    if (!sequence) continue;
    write_title(sequence.get(), file);
    const RowLetters letters = letters_of(row, sequence.get());
    for (const ParaG& paragraph : row.paragraphs) {
      std::fprintf(file, "%s\n", OVR_GetSequenceFromParaG(paragraph, letters).c_str());
    }
  }
  std::fputc('\n', file);
}

void OVR_GetFullFASTAforIdxAli(SeqAlign* align, std::FILE* file) {
  for (int32_t row = 1; row <= AlnMgrGetNumRows(align); ++row) {
    const LockedSequence sequence(BioseqLockById(AlnMgrGetNthSeqIdPtr(align, row).get()));
    if (sequence) BioseqToFasta(sequence.get(), file, is_nucleotide(sequence->mol));
  }
}

}  // namespace quorl
