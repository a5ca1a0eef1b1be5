// Small records for the tests of sequence access.
#pragma once

#include <string>
#include <string_view>

#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/registry_hooks.h"
#include "objects/residue_codes.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/byte_store.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

using OwnedId = Owned<SeqId, SeqIdSetFree>;
using OwnedLocation = Owned<SeqLoc, SeqLocFree>;
using OwnedEntry = Owned<SeqEntry, SeqEntryFree>;

// The result owns the whole chain of identifiers that the text gives.
inline OwnedId parse_id(const char* text) { return OwnedId(SeqIdParse(text)); }

// Stores one letter per byte. The caller owns the store until it is put into a sequence.
inline ByteStore* store_of(std::string_view text) {
  ByteStore* store = Qel_BSNew(0);
  store->content.assign(text.begin(), text.end());
  return store;
}

// A sequence that can be found by its identifier while the entry lives.
inline OwnedEntry make_sequence(const char* id, std::string_view letters, bool nucleotide = true) {
  Bioseq* sequence = BioseqNew();
  sequence->id = SeqIdParse(id);
  sequence->repr = REPR_RAW;
  sequence->mol = nucleotide ? MOL_DNA : MOL_AA;
  sequence->length = int32_t(letters.size());
  sequence->seq_data_type = nucleotide ? SEQCODE_IUPACNA : SEQCODE_ZORVEAA;
  sequence->seq_data = store_of(letters);
  // From here the entry is the owner: freeing it frees the sequence stored in it.
  OwnedEntry entry(SeqEntryNew());
  entry->choice = ENTRY_SEQ;
  entry->data.pointer_value = sequence;
  // Ties the sequence to its entry and then enters it in the index. The identifier has to be set
  // before this, since the sequence is looked up by it.
  SeqMgrSeqEntry(OBJ_BIOSEQ, sequence, entry.get());
  SeqMgrAddToBioseqIndex(sequence);
  return entry;
}

inline Bioseq* sequence_of(const OwnedEntry& entry) { return record_of<Bioseq>(entry.get()); }

// A sequence that is put together from parts in place of residues of its own: a chain of locations
// for REPR_SEG, of delta pieces for REPR_DELTA.
inline OwnedEntry make_assembled(const char* id, uint8_t repr, ValNode* parts, int32_t length) {
  // Starts as an empty raw sequence, already registered under its identifier, and is then turned
  // into an assembled one. The entry takes over the parts.
  OwnedEntry entry = make_sequence(id, "");
  Bioseq* sequence = sequence_of(entry);
  // The empty store must go, because the sequence now gets its letters from the parts.
  sequence->seq_data = Qel_BSFree(static_cast<ByteStore*>(sequence->seq_data));
  sequence->seq_data_type = 0;
  sequence->repr = repr;
  sequence->seq_ext_type = repr == REPR_SEG ? SEQEXT_SEG : SEQEXT_DELTA;
  sequence->seq_ext = parts;
  // Not worked out from the parts: the caller has to pass their total.
  sequence->length = length;
  return entry;
}

// Ten residues, a gap of five and ten more.
inline OwnedEntry sequence_with_gap() {
  ListBuilder<DeltaSeqSetFree> pieces;
  for (int32_t length : {10, 5, 10}) {
    SeqLit* literal = SeqLitNew();
    literal->length = length;
    // The literal of length 5 gets no residues, and that makes it the gap.
    if (length == 10) {
      literal->seq_data_type = SEQCODE_IUPACNA;
      literal->seq_data = store_of("ACGTACGTAC");
    }
    pieces.add(DELTA_LITERAL, literal);
  }
  // 10 + 5 + 10 = 25.
  return make_assembled("lcl|delta", REPR_DELTA, pieces.release(), 25);
}

// Both ends are included and count from zero, so 10 to 19 covers ten residues. The parsed
// identifier is freed when the statement ends; the location can't rely on that object.
inline SeqLoc* interval(const char* id, int32_t from, int32_t to, uint8_t strand = STRAND_PLUS) {
  return SeqLocIntNew(from, to, strand, parse_id(id).get());
}

// Takes over the bare pointers and chains them in the order given, so a part must not have another
// owner. A location held by a wrapper has to be released into the call.
template <class... Parts>
OwnedLocation several(uint8_t choice, Parts... parts) {
  ListBuilder<SeqLocSetFree> chain;
  (chain.append(parts), ...);
  SeqLoc* location = ValNodeAddPointer(nullptr, choice, chain.release());
  return OwnedLocation(location);
}

inline SeqLoc* null_location() { return ValNodeAddPointer(nullptr, SEQLOC_NULL, nullptr); }

}  // namespace quorl
