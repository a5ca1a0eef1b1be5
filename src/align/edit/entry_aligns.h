// The alignments of a record: found, replaced, and moved from proteins to their coding regions.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/alignment.h"

namespace quorl {

// Puts alignments into the place of those of the first annotation of that type; true when there is
// one, which then owns them.
bool sap_replace(SeqAnnot* annotations, SeqAlign* aligns, uint8_t type);
// The same in the record that holds an item: the annotations of its innermost set of more than one
// record, else those of its sequences. False when none took the list, which stays the caller's.
bool ReplaceSeqAlignInSeqEntry(uint16_t entity, uint32_t item, SeqAlign* aligns);

// The first alignment with the entry's sequence, or any for a set, and its annotation; null for
// none.
struct AlignmentInEntry {
  SeqAlign* align = nullptr;
  SeqAnnot* annotation = nullptr;
};
AlignmentInEntry FindSeqAlignInSeqEntry(const SeqEntry* entry);
bool IsIdInAlignment(const SeqId* id, const SeqAlign* align);  // also in the members of a set

// Turns protein alignments into those of their coding regions, in place: each row begins at three
// times its position, moved by its reading frame (1 to 3; the last one counts for all that follow).
// `ids` name the rows of one alignment: those before it that have more or fewer rows stay as they
// are, those behind it get new identifiers, as all do without any.
SeqAlign* aaSeqAlign_to_dnaSeqAlign(SeqAlign* aligns, const SeqId* ids,
                                    const std::vector<uint8_t>& frames);
// Appends them to the annotations; the given ones stay as they are.
SeqAnnot* aaSeqAnnot_to_dnaSeqAnnotFunc(SeqAnnot** annotations, const SeqAlign* aligns,
                                        const SeqId* ids, const std::vector<uint8_t>& frames);

// Turns alignments round whose first row is on the minus strand. Those that have no minus strand at
// all do without strands.
SeqAlign* CleanStrandsSeqAlign(SeqAlign* aligns);

}  // namespace quorl
