// Removing and inserting residues, with the features that lie there.
//
// Sequences with residues of their own, virtual sequences and maps can be edited; for others these
// functions give false and change nothing. Locations, products, code breaks and anticodons follow
// in the whole entity, whose feature index is dropped. Alignments are the caller's.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// Appends nucleotide letters in capitals: U as T, X and others that are no nucleotide as N.
// What is no letter is left out, with a message.
void AddBasesToByteStore(ByteStore* store, const char* letters);

// Removes from..to. With `features`, those wholly inside go, others shift or shrink; `split` leaves
// two parts of one that lay across.
bool BioseqDelete(const SeqId* id, int32_t from, int32_t to, bool features, bool split);
// Removes what the location covers, on each of its sequences.
bool SeqDeleteByLoc(const SeqLoc* location, bool features, bool split);

inline constexpr int32_t kToLastResidue = -1;  // as the end of a stretch
inline constexpr int32_t kBehindLast = -2;     // as a place to insert at

// Puts from..to of the source before `position` of the target, in the target's alphabet; on the
// minus strand its reverse complement. The source's features come as copies, the target's shift.
// One that spans the place grows, or with `split` gets two parts.
bool BioseqInsert(const SeqId* source, int32_t from, int32_t to, uint8_t strand,
                  const SeqId* target, int32_t position, bool source_features, bool target_features,
                  bool split);

// Copies the source's features within from..to to the target; `from` lands on `offset`.
bool SeqFeatsCopy(Bioseq* target, Bioseq* source, int32_t from, int32_t to, int32_t offset);

}  // namespace quorl
