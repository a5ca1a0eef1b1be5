// Masks of the query: locations on its sequence, as ranges of the buffers that are searched, and
// between nucleotides and reading frames.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "objects/forward.h"
#include "search_core/engine/sequence_block.h"

namespace quorl {

// What a chain of masks covers of a buffer of `length` letters that holds a sequence from position
// `start` on, in the order of the masks. With `reverse` the buffer holds the other strand.
std::vector<SSeqRange> masked_ranges(const SeqLoc* masks, int32_t start, int32_t length,
                                     bool reverse);
// What the ranges leave of a buffer, in ascending order: where a context may have words.
std::vector<SSeqRange> unmasked_ranges(std::vector<SSeqRange> masked, int32_t length);

// Overwrites what masked_ranges gives.
void QuorlMaskTheResidues(std::span<uint8_t> residues, uint8_t letter, const SeqLoc* masks,
                          int32_t start, bool reverse);
// The same for letters, which become small ones.
void QuorlLCaseMaskTheResidues(std::span<uint8_t> letters, const SeqLoc* masks, int32_t start,
                               bool reverse);

// What alignments cover of their first sequence: an interval on its plus strand for each. A chain
// of new locations.
SeqLoc* MaskSeqLocFromSeqAlign(const SeqAlign* alignments);

// Turn the intervals of a chain or of packed intervals, in place, from positions on a reading frame
// to those on the nucleotide sequence and back. False when a part is no interval.
bool QuorlConvertProteinSeqLoc(SeqLoc* intervals, int16_t frame, int32_t nucleotide_length);
bool QuorlConvertDNASeqLoc(SeqLoc* intervals, int16_t frame, int32_t nucleotide_length);

}  // namespace quorl
