// Pairwise alignments on one master as a multiple alignment, and back.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "objects/alignment.h"

namespace quorl {

struct ObjMgrProcControl;

// The whole master comes first, on the plus strand, and then the partner of each alignment. Their
// insertions at one place share columns. Alignments of type 0 don't take part. Null for none, after
// a message for too many columns or rows, and when the master can't be had.
SeqAnnot* multseqalign_from_pairseqalign(const SeqAlign* aligns);
SeqAlign* PairSeqAlign2MultiSeqAlign(const SeqAlign* aligns);  // the same, for is_dim2seqalign()
// A procedure of the object manager. Registers the result of it as a record of its own, or a copy
// of what can't be merged.
int16_t MultSeqAlignFromPairSeqAlign(ObjMgrProcControl* control);

// Pairs of the first row with each other one, in place of the alignment. Gives the list; null, and
// nothing changes, for a single row.
SeqAlign* multseqalign_to_pairseqalign(SeqAlign* align);

// Texts of the same length as an alignment; "-" is a gap. Each row begins at its first position, or
// at 0; on the minus strand this is the position above the first residue. Null for nothing, and
// after a message for different lengths.
SeqAnnot* LocalAlignToSeqAnnotDimn(const std::vector<std::string>& rows, const SeqId* ids,
                                   const std::vector<int32_t>& positions,
                                   const std::vector<uint8_t>& strands, bool trims_end);

// By where the first row begins. Of alignments with the same partner the first one stays; the
// others, and those whose partner can't be had, are freed.
SeqAlign* SortSeqAlign(SeqAlign** aligns);
// A new compact alignment; `order` has the new place of each row, from 1.
SeqAlign* SortSeqAlignFromList(const SeqAlign* align, const std::vector<int16_t>& order);

// Take alignments with a sequence out of the conversion, or only its row from others; true when
// there are any. And back in.
bool SeqAlignIDCache(SeqAlign* aligns, const SeqId* id);
SeqAlign* SeqAlignIDUncache(SeqAlign* aligns, const SeqId* id);
SeqAlign* SeqAlignIDUncacheAll(SeqAlign* aligns);

}  // namespace quorl
