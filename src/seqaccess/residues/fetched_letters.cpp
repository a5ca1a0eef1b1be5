#include "seqaccess/residues/fetched_letters.h"

#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"
#include "seqaccess/ids/accession_ids.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

std::string GetSequenceByIdOrAccnDotVer(const SeqId* id, const char* accession, bool nucleotide) {
  const Owned<SeqId, SeqIdSetFree> named(id ? nullptr : SeqIdFromAccessionDotVersion(accession));
  if (!id) id = named.get();
  const Owned<Bioseq, BioseqUnlock> sequence(id ? BioseqLockById(id) : nullptr);
  const bool fits =
      sequence && (nucleotide ? is_nucleotide(sequence->mol) : sequence->mol == MOL_AA);
  return fits ? streamed_letters(sequence.get(), STREAM_EXPAND_GAPS) : "";
}

std::string GetDNAbyAccessionDotVersion(const char* accession) {
  return GetSequenceByIdOrAccnDotVer(nullptr, accession, true);
}

}  // namespace quorl
