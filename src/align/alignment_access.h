// Questions to an alignment, whatever kind of segments it has: which sequences it lines up, from
// where to where and on which strand, and with which scores.
//
// Rows count from 0, positions too; -1 stands for no position. Lists of alignments are chains.
#pragma once

#include <cstddef>
#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// The identifiers of the rows, which belong to the alignment. Standard segments that don't have one
// for each row get them from their locations first.
SeqId* SeqIdPtrFromSeqAlign(const SeqAlign* align);
SeqId* SeqAlignId(const SeqAlign* align, int16_t row);  // the list from that row on
int32_t row_count(const SeqAlign* align);               // whatever its `dim` tells, if it does
bool SeqAlignFindSeqId(const SeqAlign* aligns, const SeqId* id);
// Puts a copy of `id` in the place of a row's identifier; only in dense segments and diagonals.
SeqAlign* SeqAlignIdReplace(SeqAlign* align, int16_t row, const SeqId* id);
uint8_t SeqAlignMolType(const SeqAlign* align);  // MOL_... of the sequences, 0 when they disagree

// Where a row begins and ends in the direction of the alignment: on the minus strand the start is
// the higher position. Of diagonals, the first one.
int32_t SeqAlignStart(const SeqAlign* align, int16_t row);
int32_t SeqAlignStop(const SeqAlign* align, int16_t row);
uint8_t SeqAlignStrand(const SeqAlign* align, int16_t row);
int32_t SeqAlignLength(const SeqAlign* align);                        // in columns
int32_t SeqAlignLengthForId(const SeqAlign* align, const SeqId* id);  // columns with its residues
int32_t SeqAlignCountSegs(const SeqAlign* align);

// The rows as intervals from their start to their stop, one in each node of the list.
ValNode* SeqLocListFromSeqAlign(const SeqAlign* aligns);
SeqLoc* SeqLocFromSeqAlign(const SeqAlign* align, const SeqId* id);  // null `id`: the first row
// Does a row belong to the sequence of one of the locations in the list?
bool SeqAlignSeqLocComp(const SeqAlign* aligns, const ValNode* locations);

// The lowest and the highest aligned position of a sequence.
struct AlignedRange {
  int32_t start = -1, stop = -1;
  bool found() const { return start != -1; }
};

// Which rows two sequences occupy; -1 for none. Either may be null: in a pairwise alignment it is
// the row that the other one leaves.
struct RowPair {
  int32_t first = -1, second = -1;
};
int32_t BioseqOrderInSeqIdList(const SeqId* ids, const Bioseq* sequence);  // -1 for none
RowPair SeqAlignBioseqsOrder(const SeqAlign* align, const Bioseq* first, const Bioseq* second);
// The ranges of both sequences; a range that nobody asks for may be null. True when all that were
// asked for were found. Diagonals and dense segments only.
bool SeqAlignStartStop(AlignedRange* first_range, AlignedRange* second_range, const SeqAlign* align,
                       const Bioseq* first, const Bioseq* second);
// The same over a list.
void SeqAlignListStartStop(AlignedRange* first_range, AlignedRange* second_range,
                           const SeqAlign* aligns, const Bioseq* first, const Bioseq* second);
// The range and strand of one sequence, of the first row for a null `id`.
bool SeqAlignStartStopById(const SeqAlign* align, const SeqId* id, AlignedRange* range,
                           uint8_t* strand);

// The alignment's own scores; 0, 0 and 2147483647 where there is none.
struct AlignScores {
  int32_t score = 0;
  double bit_score = 0;
  double evalue = 2147483647;
};
AlignScores SeqAlignScoreRead(const SeqAlign* align);
Score* SeqAlignScorePtrGet(const SeqAlign* align);  // its own, else those of its first segment
double ScoreRead(const Score* score);

// A new alignment of segments, which it takes over. The kinds are ALIGN_... and SEGS_...
SeqAlign* SAM_NewSeqAlign(uint8_t type, uint8_t segtype, void* segments, int16_t rows);
// New dense segments whose starts, lengths and strands are 0; no strands if they aren't wanted.
DenseSeg* SAM_NewDenseSeg(int rows, size_t segments, bool with_strands);

int32_t SeqAlignCount(const SeqAlign* aligns);
SeqAlign* SeqAlignLink(SeqAlign* aligns, SeqAlign* more);  // appends a list
SeqAlign* SeqAlignListFree(SeqAlign* aligns);
SeqAlign* SAM_SeqAlignExtract(SeqAlign** aligns, SeqAlign* align);  // unlinks one; null without it
// Unlinks the pairwise dense alignments of the two identifiers, and gives them as a new list.
SeqAlign* SeqAlignExtractByIds(SeqAlign** aligns, const SeqId* first, const SeqId* second);

SeqAnnot* SeqAnnotForSeqAlign(SeqAlign* aligns);  // takes the list over; null for none
void SeqAlignAddInSeqEntry(SeqEntry* entry, SeqAnnot* annotation);
void* is_salp_in_sap(const SeqAnnot* annotations, uint8_t type);  // data of the first of that type
bool SeqAlignWrite(SeqAlign* aligns, const char* path);  // as ASN.1 text; false if that failed

bool is_dim1seqalign(const SeqAlign* align);  // one row only?
// Is it a list of pairwise dense alignments on one first sequence?
bool is_dim2seqalign(const SeqAlign* aligns);
// Is it a multiple alignment whose gaps all lie at the ends of rows?
bool is_fasta_seqalign(const SeqAlign* align);

}  // namespace quorl
