/*
 * Prints the closing part of an entry: base counts, the ORIGIN line, the residues and "//".
 * GetNumOfSeqBlks gives the number of residue paragraphs, PrintSeqBlk prints the one at
 * run.paragraph_index, and PrintSeqRegion prints all residues at once. Both fetch their letters
 * through residues and lay them out with PrintSequence. When the job has a location, its letters
 * are kept in entry.letters from one paragraph to the next.
 */
#include "flatfile/legacy/residue_paragraphs.h"

#include <algorithm>

#include "flatfile/legacy/entry_descriptors.h"
#include "flatfile/legacy/lines.h"
#include "flatfile/legacy/messages.h"
#include "flatfile/sequence/base_counts.h"
#include "flatfile/sequence/residue_lines.h"
#include "objects/database_blocks.h"
#include "objects/sequence.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

constexpr int32_t kBlock = 600;  // residues of a paragraph
constexpr uint32_t kStream = STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL;

std::string residues(const Awp& run, VQEntry& entry, int32_t from, int32_t count) {
  std::string letters;
  if (run.location) {
    // The stretch is streamed once and later paragraphs cut their share from it, so entry.letters
    // must belong to this run.location.
    if (entry.letters.empty()) entry.letters = streamed_letters(run.location, kStream);
    // A start beyond the end would make substr throw; the letters stay empty instead.
    if (size_t(from) < entry.letters.size())
      letters = entry.letters.substr(size_t(from), size_t(count));
  } else {
    // With length 1450, from 1200 and count 600, last is 1200 + 250 - 1 = 1449. Taking the minimum
    // first also keeps a count of INT32_MAX from overflowing.
    const int32_t last = from + std::min(count, entry.length - from) - 1;
    const int32_t read = SeqPortStreamInt(
        entry.sequence, from, last, 0, kStream, &letters,
        [](char* block, void* data) { *static_cast<std::string*>(data) += block; });
    if (read < 0) letters.clear();  // a part is missing: the others would stand in its place
  }
  if (run.flags.plain_residues && entry.sequence->mol == MOL_AA) {
    std::ranges::replace_if(
        letters, [](char c) { return c == '*' || c == '-'; }, 'X');
  }
  return letters;
}

// As a paragraph of lines that are laid out already.
void PrintSequence(const Awp& run, int32_t position, std::string_view letters) {
  if (letters.empty()) return;
  ResidueLines lines(is_embl_layout(run) ? ResidueLines::embl : ResidueLines::database, position);
  lines.add(letters);
  lines.finish();
  std::string text = lines.take();
  text.pop_back();  // the last line ends with the paragraph
  ff_StartPrint(0, 0, 80, nullptr);
  print_text(text);
  ff_EndPrint();
}

}  // namespace

int32_t GetNumOfSeqBlks(const Awp& run, const VQEntry& entry) {
  const int32_t length = run.location ? SeqLocLen(run.location) : entry.length;
  // Rounds up: 1450 residues give 2 + 1 = 3 paragraphs, 1200 give 2, and a length of 0 or less
  // gives none.
  return std::max(length, 0) / kBlock + (length > 0 && length % kBlock > 0);
}

void PrintBaseCount(Awp& run, VQEntry& entry) {
  begin_lines(run, "BASE COUNT", "SQ");
  ff_AddString(base_counts(entry.sequence, run.location, is_embl_layout(run)));
  ff_EndPrint();
}

void PrintOriginLine(Awp& run, VQEntry& entry) {
  constexpr size_t kLongest = 66;
  begin_lines(run, "ORIGIN", nullptr);
  const auto block = nearest_descriptor<VQBlock>(entry, DESCR_MARDECK);
  const std::string_view origin = block ? view(block->origin) : std::string_view();
  // Without an origin text the paragraph is still begun and ended, and run.item stays as it was.
  if (!origin.empty()) {
    run.item = block.item;
    if (origin.size() > kLongest) {
      post_error(kLegacyFlat, SEV_WARNING, 7, 4, "ORIGIN is cut to %d letters", int(kLongest));
    }
    print_text(CheckEndPunctuation(origin.substr(0, kLongest), '.'));
  }
  ff_EndPrint();
}

void PrintSeqBlk(Awp& run, VQEntry& entry) {
  run.item = entry.item;
  const int32_t from = run.paragraph_index * kBlock;
  PrintSequence(run, from, residues(run, entry, from, kBlock));
  if (run.last_block) PrintTerminator(run, entry);
}

void PrintSeqRegion(Awp& run, VQEntry& entry) {
  run.item = entry.item;
  // INT32_MAX asks for everything; residues cuts it down to what is there.
  PrintSequence(run, 0, residues(run, entry, 0, INT32_MAX));
  PrintTerminator(run, entry);
}

void PrintTerminator(Awp&, VQEntry&) {
  ff_StartPrint(0, 0, 0, nullptr);
  ff_AddString("//");
  ff_EndPrint();
}

}  // namespace quorl
