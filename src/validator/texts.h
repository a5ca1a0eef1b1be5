// Checks of free texts by a speller of the caller's, of "et al." among authors, and two services:
// mending residues that no alphabet has, and the identifiers by which a report names an entry.
#pragma once

#include <string>

#include "validator/state.h"

namespace quorl {

void SpellCheckSeqDescr(ValidStruct* state, const SeqDescr* descriptor);
void SpellCheckSeqFeat(ValidStruct* state, const SeqFeat* feature);
// A callback for spellers: posts a word on the validation that the thread is running.
void SpellCallBack(char* word);
void set_spelling_state(ValidStruct* state);  // the thread's; null when it ends

// Unknown residues take the place of invalid ones. True when the data was made anew.
bool PatchBadSequence(Bioseq* sequence);
std::string FindIDForEntry(SeqEntry* entry);  // of its first sequence; empty for none

}  // namespace quorl
