/*
 * Tells from a sequence's representation and its neighbours in the record whether it holds its own
 * residues, has its parts beside it or is put together from other sequences; IsContigRecord
 * combines the other tests.
 */
#include "seqaccess/flat_terms/sequence_makeup.h"

#include <algorithm>

#include "objects/entry.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "runtime/record.h"

namespace quorl {

bool DeltaLitOnly(const Bioseq* sequence) {
  if (!sequence || sequence->repr != REPR_DELTA || sequence->seq_ext_type != SEQEXT_DELTA) {
    return false;
  }
  const auto pieces = each(static_cast<const DeltaSeq*>(sequence->seq_ext));
  return std::none_of(pieces.begin(), pieces.end(),
                      [](const DeltaSeq& piece) { return piece.choice == DELTA_LOC; });
}

// Only the entry right behind the sequence is looked at, so a parts set further on isn't found.
const BioseqSet* GetSegParts(const Bioseq* sequence) {
  if (!sequence || sequence->repr != REPR_SEG || !sequence->entry) return nullptr;
  const SeqEntry* next = sequence->entry->next;
  if (!next || next->choice != ENTRY_SET) return nullptr;
  const auto* set = record_of<BioseqSet>(next);
  return set && set->class_ == SETCLASS_PARTS ? set : nullptr;
}

bool SegHasParts(const Bioseq* sequence) { return GetSegParts(sequence) != nullptr; }

// Unlike the other tests, this one needs a sequence that isn't null.
bool IsContigRecord(const Bioseq* sequence) {
  return (sequence->repr == REPR_SEG && !SegHasParts(sequence)) ||
         (sequence->repr == REPR_DELTA && !DeltaLitOnly(sequence));
}

}  // namespace quorl
