/*
 * Adds up the segment lengths in which one row has letters, then reads that many residues of the
 * row's sequence in one go from the first such start.
 */
#include "legacy_engine/results/aligned_residues.h"

#include <string>

#include "objects/ids/seqid.h"
#include "objects/residue_codes.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/records/align_pieces.h"
#include "seqaccess/residues/seq_port.h"

namespace quorl {

std::vector<uint8_t> GetSequenceWithDenseSeg(const DenseSeg* segments, bool first_row,
                                             int32_t* start) {
  const DenseTable table{*segments};
  const int row = first_row ? 0 : 1;
  int32_t length = 0;
  // Gaps in the row are skipped, and the other pieces are taken to follow one another: starts 10
  // and 15 with lengths 5 and 8 give residues 10 to 22. `start` is left alone when the row has no
  // letters.
  for (int i = 0; i < segments->numseg; ++i) {
    if (!table.has_letters(i, row)) continue;
    if (length == 0) *start = table.piece(i, row).start;
    length += table.length(i);
  }
  if (length == 0) return {};
  const SeqId* id = first_row ? segments->ids : segments->ids->next;
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(id));
  if (!sequence) {
    post_error("quorl", SEV_WARNING, 0, 0, "Failed to retrieve sequence %s",
               seqid_text(id, SEQID_TEXT_FASTA_LONG).c_str());
    return {};
  }
  // The port's end is inclusive, hence the - 1.
  const OwnedSeqPort port(
      SeqPortNew(sequence.get(), *start, *start + length - 1, STRAND_UNKNOWN, SEQCODE_ZORVSTDAA));
  return port ? remaining_residues(port.get()) : std::vector<uint8_t>();
}

}  // namespace quorl
