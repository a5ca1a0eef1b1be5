// Picks alignments of two sequences that don't claim the same residues.
#pragma once

#include <array>
#include <cstdint>

#include "align/alignment_access.h"
#include "objects/alignment.h"

namespace quorl {

// Keeps the longest alignment and, by length, all on its strands that use no residue more than
// `most` times. Gives them by where the first row begins. The others go to *rejected, or are freed
// without it. A list of one stays as it is.
SeqAlign* SeqAlignNonOverlap(SeqAlign* aligns, const Bioseq* first, const Bioseq* second,
                             SeqAlign** rejected, int32_t most);
// The same for one use, and takes back what doesn't overlap any kept one, whatever its strands.
SeqAlign* SeqAlignNonRedundant(SeqAlign* aligns, const Bioseq* first, const Bioseq* second,
                               SeqAlign** rejected);
// How many residues two alignments share of each sequence, from their ranges on it.
using RangePair = std::array<AlignedRange, 2>;
std::array<int32_t, 2> SeqAlignStartStopOverlap(const RangePair& a, const RangePair& b);

SeqAlign* SelectLongestSeqAlign(SeqAlign* aligns);  // frees all others

// A set for each run of alignments with the same two sequences.
SeqAlign* SeqAlignSameIdMerge(SeqAlign* aligns);

}  // namespace quorl
