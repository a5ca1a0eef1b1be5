// Gapped scoring of one subject: from its ungapped HSPs to gapped ones with their e-values. A quick
// test comes first, which finds out whether the subject deserves the work.
#pragma once

#include <cstdint>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "search_core/extend/pair_scores.h"

namespace quorl {

// The scores of the search: those of its positions, if it has them, else of its matrix.
PairScores pair_scores_of(const QuorlSearchBlk& search);

// The search space that the HSP's e-value refers to.
double search_space_of(const QuorlSearchBlk& search, const QUORL_HSP& hsp);

// How many times the length of one subject the search has to compare. Subjects that are translated
// count in bases.
double GetDbSubjRatio(const QuorlSearchBlk& search, int32_t subject_length);

// Gives the search's gapped aligner its costs and scores, and makes it when it is the first time.
GapAlignBlk* prepare_gap_align(QuorlSearchBlk* search, int32_t x_dropoff);
// Gives it both sequences of an HSP. An alignment that may change its frame has the subject as its
// first one.
void set_sequences(const QuorlSearchBlk& search, const QUORL_HSP& hsp, const uint8_t* subject,
                   int32_t subject_length, GapAlignBlk* align);

// Both tests mark the hit list of a subject that is worth gapped scoring, and then return true. The
// list is sorted by score. A frame other than 0 takes only the HSPs of that subject frame.
bool QuorlPreliminaryGappedScore(QuorlSearchBlk* search, const uint8_t* subject,
                                 int32_t subject_length, int16_t frame);
bool QuorlNTPreliminaryGappedScore(QuorlSearchBlk* search, const uint8_t* packed_subject,
                                   int32_t subject_length);

// Replace the HSPs of a marked hit list by gapped ones, and empty one that isn't marked.
void QuorlGetGappedScore(QuorlSearchBlk* search, int32_t subject_length, const uint8_t* subject,
                         int16_t frame);
void QuorlNTGetGappedScore(QuorlSearchBlk* search, int32_t subject_length,
                           const uint8_t* packed_subject);
// The first one for a protein of the search's database. False when it can't be read.
bool QuorlGetGappedScoreWithReaddb(QuorlSearchBlk* search, int32_t oid);

// The position in the query where the gapped extension of an HSP starts best. That in the subject
// lies on the same diagonal.
int32_t GetStartForGappedAlignment(const QUORL_HSP& hsp, const uint8_t* query,
                                   const uint8_t* subject, const PairScores& scores);
// Whether the letters around the HSP's own gapped start score above 0.
bool CheckStartForGappedAlignment(const QUORL_HSP& hsp, const uint8_t* query,
                                  const uint8_t* subject, const PairScores& scores);

// Moves the HSP's gapped start into an area of the aligner's sequences. False when no pair of it is
// known there.
bool move_start_into(const AlignedArea& area, const GapAlignBlk& align, QUORL_HSP* hsp);

// Whether an HSP lies inside another one, on the same strands.
bool lies_within(const QUORL_HSP& inner, const QUORL_HSP& outer);
// Removes every HSP that lies inside an earlier one of its context, or out of frame of any.
void QUORLCheckHSPInclusion(QUORL_HitList* hits, bool out_of_frame);

// Appends the stretches of the query that the HSPs of a result cover, on its plus strand.
void QuorlHitRangeLoad(const QuorlSearchBlk& search, const QUORLResultHitlist& result,
                       std::vector<SSeqRange>* ranges);

}  // namespace quorl
