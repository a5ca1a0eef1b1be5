// Residue data from one alphabet into another, and into the smallest that loses nothing.
//
// Data is a ByteStore in one of the alphabets. A conversion that succeeds takes the store and gives
// a new one; one that fails leaves it with its owner.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

ByteStore* BSConvertSeq(ByteStore* data, uint8_t to, uint8_t from, int32_t length);
// Two bits a residue for nucleotides without ambiguity, else four. The alphabet goes to *packed,
// which may be null.
ByteStore* BSPack(ByteStore* data, uint8_t code, int32_t length, uint8_t* packed);

// The same for a whole sequence or literal, in place.
bool BioseqRawConvert(Bioseq* sequence, uint8_t to);
bool BioseqConvert(Bioseq* sequence, uint8_t to);
bool BioseqRawPack(Bioseq* sequence);
bool BioseqPack(Bioseq* sequence);
bool SeqLitPack(SeqLit* literal);
// Every sequence of an entry's tree; packs when the alphabet is 0. True when any was changed.
bool SeqEntryConvert(SeqEntry* entry, uint8_t to);

}  // namespace quorl
