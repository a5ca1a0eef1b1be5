/*
 * Opens a port over a whole sequence and reads stretches from it, seeking anew for each one.
 */
#include "align/viewer/sequence_reader.h"

#include "objects/location.h"
#include "objects/sequence.h"
#include "seqaccess/residues/alphabet.h"

namespace quorl {

SeqPort* OVR_OpenBspFullSeqPort(Bioseq* sequence, uint8_t strand) {
  constexpr int32_t kEnd = -1;
  if (!sequence) return nullptr;
  return is_nucleotide(sequence->mol)
             ? SeqPortNew(sequence, 0, kEnd, strand, SEQCODE_IUPACNA)
             : SeqPortNew(sequence, 0, kEnd, STRAND_UNKNOWN, SEQCODE_ZORVSTDAA);
}

std::vector<uint8_t> OVR_ReadSeqGivenSpp(SeqPort* port, int32_t from, int32_t to) {
  constexpr int16_t kFromStart = 0;
  if (!port || from < 0 || to < from || to >= port->length) return {};
  // A minus port counts from the far end. Of 100 residues, positions 10 to 19 begin at 100 - 1 -
  // 19 = 80 and come out from 19 down to 10.
  const int32_t first = port->strand == STRAND_MINUS ? port->length - 1 - to : from;
  if (SeqPortSeek(port, first, kFromStart) != 0) return {};
  std::vector<uint8_t> residues(size_t(to) - from + 1);
  for (uint8_t& residue : residues) {
    const uint8_t code = SeqPortGetResidue(port);
    if (code < SEQPORT_VIRT) residue = code;
  }
  return residues;
}

}  // namespace quorl
