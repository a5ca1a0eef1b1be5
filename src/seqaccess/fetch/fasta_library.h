// Sequences from FASTA files that have no index: a library is searched from its start for the
// definition line that begins with the identifier.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// False when none of the files is used: with `open_now` those that can't be opened are left out.
bool FastaLibBioseqFetchEnable(const std::vector<std::string>& libraries, bool open_now);
void FastaLibBioseqFetchDisable();

// Is it a stretch of nucleotides? `others`, which may be null, receives the number of letters that
// are no bases: a quarter makes a protein.
bool CheckDnaResidue(std::string_view text, int32_t* others);

// The record whose definition line begins with the text, the first one for an empty text, as an
// entry with the wanted identifier beside its own. Null when there is none.
SeqEntry* read_library_record(std::FILE* file, std::string_view text, const SeqId* wanted);

}  // namespace quorl
