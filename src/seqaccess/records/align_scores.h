// The rows, scores and coordinates of alignment records, as reports need them.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"

namespace quorl {

SeqId* TxGetQueryIdFromSeqAlign(const SeqAlign* align);    // row 0
SeqId* TxGetSubjectIdFromSeqAlign(const SeqAlign* align);  // row 1
SeqId* TxGetIdFromSeqAlign(const SeqAlign* align, int32_t row);

// The best scores of an alignment. False unless both a score and an e-value are known; without a
// bit score the raw score stands in for it.
bool GetScoreAndEvalue(const SeqAlign* align, int32_t* score, double* bit_score, double* evalue,
                       int32_t* number);
// The same from one score set, each value compared with the one that the caller holds already.
bool GetBestScoreAndEvalueFromScorePtr(const Score* scores, int32_t* score, double* bit_score,
                                       double* evalue, int32_t* number);

// Turns coordinates within the two locations into coordinates on their sequences, for the whole
// chain. The subject's may be null.
void AdjustOffSetsInSeqAlign(SeqAlign* align, const SeqLoc* query, const SeqLoc* subject);

// The alignment annotations of the sequence's entity that have it in a row.
std::vector<SeqAnnot*> FindAlignSeqAnnotsForBioseq(Bioseq* sequence);

}  // namespace quorl
