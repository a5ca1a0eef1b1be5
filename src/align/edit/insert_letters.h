// Letters that are typed into sequences, and sequences made of letters.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "objects/forward.h"

namespace quorl {

// A new sequence of nucleotide or extended protein letters, which can be found by its identifier
// while it lives. It takes `id` over. Molecules are MOL_...
SeqEntry* entry_of_letters(std::string_view letters, SeqId* id, uint8_t molecule);

// The same from what a user wrote: letters that none of its kind has are left out, and those from a
// ";" on. Null when no letter is left.
SeqEntry* StringToSeqEntry(std::string_view letters, const SeqId* id, uint8_t molecule);

// The letters as sequences of the molecule are written: small for nucleotides, else capitals.
// Nothing when one of them is no letter of that kind.
std::optional<std::string> char_to_insert(std::string_view letters, uint8_t molecule);

// Puts letters before a position of the sequence, or kBehindLast, with its features as
// BioseqInsert() does. False when that is not possible.
bool insertchar(std::string_view letters, int32_t position, const SeqId* target, uint8_t molecule,
                bool split);

// The first nucleotide sequence, or other sequence, of an entry.
SeqEntry* getfirst_sep(SeqEntry* entry, uint8_t molecule);

}  // namespace quorl
