#include "legacy_engine/front/query_record.h"

#include <vector>

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "seqaccess/residues/seq_port.h"

namespace quorl {

namespace {

// What a substitute has from the original.
void share(const Bioseq& from, Bioseq* to) {
  to->descr = from.descr;
  to->seq_data_type = from.seq_data_type;
  to->seq_data = from.seq_data;
  to->seq_ext_type = from.seq_ext_type;
  to->seq_ext = from.seq_ext;
}

}  // namespace

Bioseq* QuorlMakeFakeBioseq(const Bioseq* sequence, const char* name) {
  if (!sequence) return nullptr;
  Bioseq* fake = BioseqNew();
  share(*sequence, fake);
  fake->repr = sequence->repr;
  fake->mol = sequence->mol;
  fake->length = sequence->length;
  fake->id = local_id_make(name ? name : "QUERY");
  SeqMgrAddToBioseqIndex(fake);
  return fake;
}

Bioseq* QuorlDeleteFakeBioseq(Bioseq* fake) {
  if (!fake) return nullptr;
  share({}, fake);
  return BioseqFree(fake);
}

std::string QuorlGetSequenceFromBioseq(const Bioseq* sequence) {
  if (!sequence) return "";
  const bool nucleotides = is_nucleotide(sequence->mol);
  const OwnedSeqPort port(SeqPortNew(const_cast<Bioseq*>(sequence), 0, -1,
                                     nucleotides ? STRAND_PLUS : STRAND_UNKNOWN,
                                     nucleotides ? SEQCODE_IUPACNA : SEQCODE_ZORVEAA));
  if (!port) return "";
  const std::vector<uint8_t> letters = remaining_residues(port.get());
  return std::string(letters.begin(), letters.end());
}

}  // namespace quorl
