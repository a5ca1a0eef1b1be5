// A compact form of dense alignments: one position for each row, and only a flag for each of its
// segments. It lives in memory only.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "objects/forward.h"

namespace quorl {

// The segment type of these alignments. The data model doesn't know it, so that no file can bring
// one, and they must be freed by the functions below.
inline constexpr uint8_t SEGS_BOOLEAN = 100;

struct BoolSeg {
  int16_t dim;
  int32_t numseg;
  SeqId* ids;        // one for each row
  int32_t* from;     // the first residue of each row; on the minus strand, one behind it
  int32_t* lens;     // of each segment
  uint8_t* present;  // dim x numseg, segment after segment: 1 for residues, 0 for a gap
  uint8_t* strands;  // laid out like `present`, or null
  Score* scores;
};

// Between both forms. The scores move to the new alignment. A row keeps the strand of its first
// segment. Null for other kinds and for rows that would leave the possible positions.
SeqAlign* SeqAlignDenseSegToBoolSeg(SeqAlign* align);
SeqAlign* SeqAlignBoolSegToDenseSeg(SeqAlign* align);
// All alignments of an annotation; an annotation that has the wanted form already is given back.
SeqAnnot* SeqAnnotDenseSegToBoolSeg(SeqAnnot* annotation);
SeqAnnot* SeqAnnotBoolSegToDenseSeg(SeqAnnot* annotation);
// Copies of the columns `first` to `last`, counted from 0.
SeqAnnot* SeqAlignBoolSegCpy(const SeqAnnot* annotation, int32_t first, int32_t last);

// Columns `first` to `last` of a row as text, with "-" for gaps. `residues` are those of the row
// from the first column on; the text ends with them. Nothing after a message.
std::optional<std::string> ReadBufferFromSap(std::string_view residues, const SeqAlign* align,
                                             const SeqId* id, int32_t first, int32_t last);

SeqAlign* CompSeqAlignFree(SeqAlign* aligns);
// Frees the compact alignments of an annotation, which stays; one with dense alignments is freed
// as a whole.
SeqAnnot* CompSeqAnnotFree(SeqAnnot* annotation);
void CompSeqAlignPrint(const SeqAlign* align);  // for debugging: into the file "LogFile"

// The stretches of one row that are aligned with the first other row; null `id`: of the first row.
SeqLoc* SeqLocMixFromSeqAlign(const SeqAlign* align, const SeqId* id);
// Every sequence of the alignments once, as a whole interval in a list node.
ValNode* SeqLocListOfBioseqsFromSeqAlign(const SeqAlign* aligns);
int32_t SeqAlignBestScore(const SeqAlign* align);

}  // namespace quorl
