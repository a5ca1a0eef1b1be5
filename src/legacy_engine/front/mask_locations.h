// Masks of the query: locations on its sequence, as ranges of the buffers that are searched, and
// between nucleotides and reading frames.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <vector>

#include "objects/location.h"
#include "runtime/record.h"
#include "search_core/engine/sequence_block.h"

namespace quorl {

// What a chain of masks covers of a buffer of `length` letters that holds a sequence from position
// `start` on, in the order of the masks. With `reverse` the buffer holds the other strand.
std::vector<SSeqRange> masked_ranges(const SeqLoc* masks, int32_t start, int32_t length,
                                     bool reverse);
// What the ranges leave of a buffer, in ascending order: where a context may have words.
std::vector<SSeqRange> QuorlSeqLocFillDoubleInt(std::vector<SSeqRange> masked, int32_t length);

// Ranges in ascending order, joined where they overlap or where the next one begins no more than
// `link_distance` behind the last letter.
std::vector<SSeqRange> QuorlIntervalSort(std::vector<SSeqRange> ranges, int32_t link_distance);

// Overwrites what masked_ranges gives.
void QuorlMaskTheResidues(std::span<uint8_t> residues, uint8_t letter, const SeqLoc* masks,
                          int32_t start, bool reverse);
// The same for letters, which become small ones.
void QuorlLCaseMaskTheResidues(std::span<uint8_t> letters, const SeqLoc* masks, int32_t start,
                               bool reverse);

// What alignments cover of their first sequence: an interval on its plus strand for each. A chain
// of new locations.
SeqLoc* MaskSeqLocFromSeqAlign(const SeqAlign* alignments);

// Several masks, each a chain or null, as packed intervals of one sequence; null for none. They are
// moved by `shift` and cut to what lies `within`; of that, parts with fewer letters than `shortest`
// are left out.
Owned<SeqLoc, SeqLocSetFree> quorlMergeFilterLocs(const SeqId* id, SSeqRange within,
                                                  std::initializer_list<const SeqLoc*> masks,
                                                  int32_t shift = 0, int32_t shortest = 1);

// Gives the intervals of a packed mask, or of none, to another sequence.
void QUORLUpdateSeqIdInSeqInt(SeqLoc* packed, const SeqId* id);

// Turn the intervals of a chain or of packed intervals, in place, from positions on a reading frame
// to those on the nucleotide sequence and back. False when a part is no interval.
bool QuorlConvertProteinSeqLoc(SeqLoc* intervals, int16_t frame, int32_t nucleotide_length);
bool QuorlConvertDNASeqLoc(SeqLoc* intervals, int16_t frame, int32_t nucleotide_length);

}  // namespace quorl
