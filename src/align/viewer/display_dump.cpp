/*
 * Prints a plain listing of a display, row by row: a heading for the sequence, then the paragraphs
 * with their nominal column ranges and their runs. One stream, chosen before the first row, takes
 * the whole listing.
 */
#include "align/viewer/display_dump.h"

#include <cstdio>

#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"

namespace quorl {

namespace {

void print_row(const DisplayRow& row, size_t number, int32_t line_width, std::FILE* file) {
  constexpr size_t kLongestName = 14;
  // A row whose sequence can't be had goes without this heading but still has its paragraphs
  // listed.
  if (const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(row.id.get())); sequence) {
    char name[kLongestName];
    SeqIdWrite(row.id.get(), name, SEQID_TEXT_ACCESSION, sizeof name);
    std::fprintf(file, "[%5u] %s , size: %d, IsAA :%d \n", unsigned(number), name, sequence->length,
                 sequence->mol == MOL_AA);
  }
  int block = 0;
  for (const ParaG& paragraph : row.paragraphs) {
    // Counted from 1 in full blocks: with a width of 70 the second paragraph reads 71..140, even
    // if its runs, summed up in Total, fill less.
    const int32_t first = block * line_width + 1;
    std::fprintf(file, "  ->ParaG[%d] , range (%7d..%7d):\n", ++block, first,
                 first + line_width - 1);
    unsigned place = 0;
    int32_t total = 0;
    for (const MsaTxtDisp& run : paragraph.run_list) {
      std::fprintf(file, "    (%4u): range(%7d..%7d) (%2d), Gap: %2d, Strand(%d)\n", ++place,
                   run.from, run.to, run.width(), run.is_gap(), run.strand);
      total += run.width();
    }
    std::fprintf(file, "            Total = %d.\n", total);
  }
  std::fputc('\n', file);
}

}  // namespace

int32_t display_ParaG_content(const OvrDisplayList& display, int32_t line_width) {
  line_width = usable_line_width(line_width);
  // Returning before fopen keeps the listing of an earlier call, which "w" would empty.
  if (display.rows.empty()) return line_width;
  std::FILE* own = std::fopen("zpgplist.txt", "w");
  for (size_t row = 0; row < display.rows.size(); ++row) {
    print_row(display.rows[row], row, line_width, own ? own : stdout);
  }
  if (own) std::fclose(own);
  return line_width;
}

}  // namespace quorl
