// Brings a position-specific matrix to scores that mean the same as those of the standard matrix,
// and gives pattern searches their statistics.
#pragma once

#include <cstdint>
#include <span>

#include "search_core/pssm/pssm_scaling.h"

namespace quorl {

struct QUORL_ScoreBlk;

// Fills `scaled_pssm` from the target frequencies; positions without them take the scores of the
// standard matrix. Ends the program for a matrix whose frequencies aren't known.
void posFreqsToMatrix(_PSIInternalPssmData* matrix, const uint8_t* query,
                      const QUORL_ScoreBlk& block);

// Fills `pssm` from `scaled_pssm` so that its lambda is the ideal one, and sets the block's first
// position-specific parameters. A matrix that cannot have it ends the program.
void QuorlScaleMatrix(_PSIInternalPssmData* matrix, const uint8_t* query, QUORL_ScoreBlk* block);
// The same for a substitution matrix whose scores are kPSIScaleFactor times finer: its lambda is
// that of a search with the query.
SQuorlScoreMatrix QuorlScaleMatrix(const SQuorlScoreMatrix& finer, std::span<const uint8_t> query,
                                   QUORL_ScoreBlk* block);

// Fills `pssm` and turns `scaled_pssm` into scores at `scaling_factor` times its resolution; with
// `search` so that their lambda is the ideal one. False when that can't be.
bool profscanScaling(_PSIInternalPssmData* matrix, const uint8_t* query, double scaling_factor,
                     bool search, QUORL_ScoreBlk* block);

// The statistics of alignments that contain a pattern, the constant of the matrix in `paramC`. A
// matrix or gap costs without them end the program.
Quorl_KarlinBlk fillCandLambda(const char* matrix, int32_t gap_open, int32_t gap_extend);

}  // namespace quorl
