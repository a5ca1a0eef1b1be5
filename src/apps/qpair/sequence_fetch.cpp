/*
 * Gets a sequence by the name the user typed. BioseqFromAccession asks the local databases first,
 * those of the wanted kind before the others, and turns to the remote service when they have
 * nothing. Whatever is found is checked for its kind in one place at the end, then wrapped in an
 * entry. Each source hands over a sequence that the caller owns.
 */
#include "apps/qpair/sequence_fetch.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "apps/qpair/pair_arguments.h"
#include "net/remote_fetch.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/entries.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/residues/convert.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

// What the user calls a sequence: a kx number, or an accession with or without a version.
struct SequenceName {
  // Only a name made of digits alone is a kx number: "1234" is one, "1ABC" stays an accession.
  // Numbers too large for int32_t are held at INT32_MAX.
  explicit SequenceName(const char* name) : text(name) {
    // The names of structures begin with a digit, too.
    if (text.find_first_not_of("0123456789") != text.npos) return;
    kx = int32_t(std::min<long>(strtol(name, nullptr, 10), INT32_MAX));
  }
  std::string text;
  int32_t kx = 0;  // 0 for an accession
};

// A database that can't be opened counts as one without the sequence, so the search goes on
// elsewhere.
Bioseq* from_database(const char* databases, bool is_protein, const SequenceName& name) {
  const OwnedReadDB reader(readdb_new(databases, is_protein));
  if (!reader) return nullptr;
  readdb_prefer_kx(reader.get(), name.kx);
  const int32_t oid = name.kx > 0 ? readdb_kx2seq(reader.get(), name.kx)
                                  : readdb_acc2fasta(reader.get(), name.text.c_str());
  return oid < 0 ? nullptr : readdb_get_bioseq(reader.get(), oid);
}

// The databases of the other kind are asked last: what they have can't be compared, and the user
// will hear why.
Bioseq* from_databases(bool is_nucleotide, const SequenceName& name) {
  // For a nucleotide name this asks "nucl_dbs", then "prot_dbs"; for a protein the other way
  // round.
  for (const bool nucleotides : {is_nucleotide, !is_nucleotide}) {
    Bioseq* found = from_database(nucleotides ? "nucl_dbs" : "prot_dbs", !nucleotides, name);
    if (found) return found;
  }
  return nullptr;
}

// An accession doesn't tell its source, so it's tried with one prefix after the other, and the
// first that yields a number other than 0 wins.
int32_t remote_kx(const SequenceName& name) {
  if (name.kx > 0) return name.kx;
  for (const char* kind : {"vq|", "sp|", "pir|", "prf|", "tvl|", "pdb|"}) {
    const Owned<SeqId, SeqIdSetFree> id(SeqIdParse((kind + name.text).c_str()));
    if (const int32_t kx = id ? VORNAFindSeqId(id.get()) : 0) return kx;
  }
  return 0;
}

// Every path after a successful enable runs down to the matching disable, so don't add a return in
// between.
Bioseq* from_service(const SequenceName& name) {
  if (!VORNABioseqFetchEnable("qpair", true)) {
    post_error("qpair", SEV_WARNING, 0, 0, "Sequence %s not found\n", name.text.c_str());
    stop("Ostrel access interface currently unavailable\n");
    return nullptr;
  }
  Bioseq* copy = nullptr;
  SeqId id{};
  id.choice = SEQID_KX;
  id.data.int_value = remote_kx(name);
  if (Bioseq* sequence = id.data.int_value > 0 ? BioseqLockById(&id) : nullptr) {
    // A deep copy, made by writing the record and reading it back, because the fetched one is
    // dropped from the index and unlocked right after.
    copy = AsnIoMemCopy<Bioseq>(sequence, BioseqAsnRead, BioseqAsnWrite);
    SeqMgrDeleteFromBioseqIndex(sequence);
    BioseqUnlock(sequence);
    BioseqPack(copy);
  } else {
    post_error("qpair", SEV_WARNING, 0, 0, "Sequence %s not found\n", name.text.c_str());
  }
  VORNABioseqFetchDisable();
  return copy;
}

}  // namespace

SeqEntry* BioseqFromAccession(const char* text, bool is_nucleotide) {
  const SequenceName name(text);
  Owned<Bioseq, BioseqFree> sequence(from_databases(is_nucleotide, name));
  if (!sequence) sequence.reset(from_service(name));
  if (!sequence) return nullptr;
  // The qualified name is needed: the parameter is_nucleotide hides the function.
  if (quorl::is_nucleotide(sequence->mol) != is_nucleotide) {
    stop(name.text + (is_nucleotide ? " is a protein sequence, program requires nucleotide"
                                    : " is a nucleotide sequence, program requires protein"));
    return nullptr;
  }
  // The entry takes the sequence over; until here an early return frees it.
  return new_entry_of(sequence.release());
}

}  // namespace quorl
