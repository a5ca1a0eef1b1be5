/*
 * Reads FASTA entries until none is left, runs the filter on each and prints the masked parts as
 * pairs of numbers under a ">" line. An entry is released before the next one is read.
 */
#include "apps/qmain/masking_listing.h"

#include "legacy_engine/front/query_filter.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "runtime/record.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

int QuorlGetMaskingLoc(std::FILE* queries, std::FILE* out, const char* filter) {
  if (!queries || !out || !filter) return 1;
  while (
      const Owned<SeqEntry, SeqEntryFree> entry{FastaToSeqEntryEx(queries, true, nullptr, true)}) {
    const auto* sequence = record_of<Bioseq>(entry.get());
    fprintf(out, ">%s\n", seqid_text(sequence->id, SEQID_TEXT_FASTA_LONG).c_str());
    const Owned<SeqLoc, SeqLocSetFree> masked(QuorlBioseqFilter(sequence, filter));
    for (const SeqLoc& location : each(masked.get())) {
      for (const SeqLoc& part : parts_of(&location)) {
        // The locations count from 0 and include their last letter, so a part from 0 to 9 is
        // printed as "1 10".
        fprintf(out, "%d %d\n", SeqLocStart(&part) + 1, SeqLocStop(&part) + 1);
      }
    }
  }
  return 0;
}

}  // namespace quorl
