#include "legacy_engine/front/query_record.h"

#include <vector>

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objmgr/bioseq_index.h"
#include "runtime/byte_store.h"
#include "runtime/lists/value_node.h"
#include "seqaccess/ids/new_ids.h"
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
  // The index finds records by identifier, so the identifier is set first.
  SeqMgrAddToBioseqIndex(fake);
  return fake;
}

Bioseq* QuorlDeleteFakeBioseq(Bioseq* fake) {
  if (!fake) return nullptr;
  // An empty record overwrites the shared pointers with nulls. Without this, BioseqFree would free
  // residues and descriptors that still belong to the original.
  share({}, fake);
  return BioseqFree(fake);
}

Owned<Bioseq, BioseqFree> QuorlMakeTempProteinBioseq(std::span<const uint8_t> residues) {
  Owned<Bioseq, BioseqFree> protein(BioseqNew());
  protein->repr = REPR_RAW;
  protein->mol = MOL_AA;
  protein->length = int32_t(residues.size());
  protein->seq_data_type = SEQCODE_ZORVSTDAA;
  ByteStore* store = Qel_BSNew(protein->length);
  Qel_BSWrite(store, residues.data(), protein->length);
  protein->seq_data = store;
  // A fresh identifier for each record keeps several temporary proteins apart in the index when
  // they exist at once.
  protein->id = ValNodeAddPointer(nullptr, SEQID_LOCAL, UniqueLocalId());
  SeqMgrAddToBioseqIndex(protein.get());
  return protein;
}

std::string QuorlGetSequenceFromBioseq(const Bioseq* sequence) {
  if (!sequence) return "";
  const bool nucleotides = is_nucleotide(sequence->mol);
  // From 0 to -1 stands for the whole sequence.
  const OwnedSeqPort port(SeqPortNew(const_cast<Bioseq*>(sequence), 0, -1,
                                     nucleotides ? STRAND_PLUS : STRAND_UNKNOWN,
                                     nucleotides ? SEQCODE_IUPACNA : SEQCODE_ZORVEAA));
  if (!port) return "";
  const std::vector<uint8_t> letters = remaining_residues(port.get());
  return std::string(letters.begin(), letters.end());
}

}  // namespace quorl
