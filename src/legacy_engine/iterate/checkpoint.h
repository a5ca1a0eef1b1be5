// Checkpoints of the iterated search: the query with its target frequencies, from which a later
// search goes on and profile libraries are made.
//
// A binary checkpoint holds the length of the query as 4 bytes, its letters, and for each of them
// the frequencies of the 20 amino acids as doubles. The other kinds are ASN.1 records.
#pragma once

#include <cstdint>

#include "legacy_engine/core/messages.h"
#include "objects/forward.h"
#include "search_api/checkpoint_reader.h"
#include "search_core/pssm/pssm_scaling.h"

namespace quorl {

struct QUORL_ScoreBlk;

// False after a message when not all could be written.
bool posTakeCheckpoint(const ScoreTable<double>& target_freqs, const uint8_t* query,
                       const char* filename, QuorlErrorList* messages);
bool posTakeScoremat(const ScoreTable<double>& target_freqs, const char* filename,
                     CheckpointFormat format, Bioseq* query, const char* matrix, int32_t gap_open,
                     int32_t gap_extend, QuorlErrorList* messages);

// Restore the matrix of a query, whose length is that of `profile`, with the statistics in `block`.
// False after a message.
bool posReadCheckpoint(_PSIInternalPssmData* profile, const uint8_t* query, QUORL_ScoreBlk* block,
                       const char* filename, CheckpointFormat format, QuorlErrorList* messages);
// The same for a profile library, whose scores are also wanted at `scaling_factor` times the
// ordinary resolution: in `scaled_pssm`.
bool profscanReadCheckpoint(_PSIInternalPssmData* profile, const uint8_t* query,
                            QUORL_ScoreBlk* block, const char* filename, double scaling_factor);

}  // namespace quorl
