/*
 * Compares the identifiers of a sequence with those that the repository holds under the same kx
 * number. Both lists are reduced to a KnownIds; the number is settled and checked first, then the
 * accessions and the general ids are compared in pairs. Differences are only posted, and neither
 * list is changed.
 */
#include "validator/sequence/repository.h"

#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objmgr/kx_cache.h"
#include "objmgr/sequence_hooks.h"
#include "validator/records.h"

namespace quorl {
namespace {

struct KnownIds {
  explicit KnownIds(const SeqId* ids) : number(kx_number(ids)) {
    for (const SeqId& id : each(ids)) {
      if (id.choice == SEQID_MARDECK) accession = &id;
      if (id.choice == SEQID_GENERAL) general = &id;
    }
  }
  int32_t number;
  const SeqId *accession = nullptr, *general = nullptr;  // the last of each kind
};

// Takes just the two kinds that KnownIds keeps: whatever isn't SEQID_MARDECK is read as a Dbtag.
std::string name_of(const SeqId* id) {
  if (id->choice == SEQID_MARDECK) return seqid_text(id, SEQID_TEXT_FASTA_SHORT);
  char label[129] = "";
  DbtagLabel(record_of<Dbtag>(id), label, sizeof label);
  return label;
}

// `what`: "accession", which both may have.
void compare(ValidStruct* state, const char* what, const SeqId* ours, const SeqId* theirs,
             int32_t number) {
  // Two ids have to match, one alone is a gain or a loss, and none on either side is silent.
  if (ours && theirs) {
    if (SeqIdMatch(ours, theirs)) return;
    ValidErr(state, SEV_WARNING, InstError::UnexpectedIdentifierChange,
             "New %s (%s) does not match one in Zorv sequence repository (%s) on kx (%d)", what,
             name_of(ours).c_str(), name_of(theirs).c_str(), number);
  } else if (ours || theirs) {
    ValidErr(state, SEV_WARNING, InstError::UnexpectedIdentifierChange,
             "%s of %s (%s) on kx (%d) compared to the Zorv sequence repository",
             ours ? "Gain" : "Loss", what, name_of(ours ? ours : theirs).c_str(), number);
  }
}

}  // namespace

void ValidateIDSetAgainstDb(ValidStruct* state, const Bioseq* sequence) {
  const KnownIds ours(sequence->id);
  // The accession stands in for a missing number. The comparison below uses this number, not
  // ours.number, which may still be unset.
  const int32_t number =
      ours.number > 0 || !ours.accession ? ours.number : GetKXForSeqId(ours.accession);
  const Owned<SeqId, SeqIdSetFree> stored(number > 0 ? GetSeqIdSetForKX(number) : nullptr);
  if (!stored) return;
  const KnownIds theirs(stored.get());
  if (theirs.number != number) {
    ValidErr(state, SEV_ERROR, InstError::UnexpectedIdentifierChange,
             "New kx number (%d) does not match one in Zorv sequence repository (%d)", number,
             theirs.number);
  }
  compare(state, "accession", ours.accession, theirs.accession, number);
  compare(state, "general ID", ours.general, theirs.general, number);
}

}  // namespace quorl
