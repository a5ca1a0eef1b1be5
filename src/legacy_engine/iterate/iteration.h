// The iterated search between two rounds: from the alignments of one to the position-specific
// matrix of the next.
#pragma once

#include <cstdint>
#include <vector>

#include "legacy_engine/core/messages.h"
#include "objects/forward.h"
#include "search_api/checkpoint_reader.h"
#include "search_core/pssm/pssm.h"
#include "search_core/pssm/pssm_scaling.h"

namespace quorl {

struct QuorlSearchBlk;

// What is known of a matrix besides its scores, an entry for each query position.
struct ProfileColumns {
  std::vector<double> posInfoContent;       // bits
  ScoreTable<double> posWeightedFreqs;      // observed letter frequencies
  std::vector<double> posDistinctSums;      // distinct letters of the columns judged with it
  std::vector<uint32_t> posIntervalLength;  // those columns
  std::vector<double> posRealWeightSum;     // of the sequences without a gap
  std::vector<uint32_t> posRowDepth;        // sequences aligned, the query among them
  std::vector<double> pseudocount;
};

// What an iterated search keeps from round to round.
struct posSearchItems {
  std::vector<int32_t> posThreshOids;  // ordinal ids, in order, of the subjects behind the matrix
  ProfileColumns columns;              // empty when the matrix was restored
};

// Where a new matrix is written, if anywhere.
struct CheckpointTarget {
  const char* filename = nullptr;
  CheckpointFormat format = kCheckpointFile;
  Bioseq* query = nullptr;  // and what follows: for the ASN.1 formats
  int32_t gap_open = 0, gap_extend = 0;
};

// Gives the search the matrix of the subjects that pass its inclusion e-value. After a pattern
// search `posThreshOids` is known already. The exponent is that of the sequences' weights. False,
// with a message, when there can be none or the checkpoint could not be written.
bool CposComputation(posSearchItems* pos, QuorlSearchBlk* search, const SeqAlign* alignments,
                     bool included_is_known, const CheckpointTarget& checkpoint,
                     double weight_exponent = 1);
// The same from an alignment that was made already.
bool compute_profile(posSearchItems* pos, QuorlSearchBlk* search, const PSIMsa& alignment,
                     const CheckpointTarget& checkpoint, double weight_exponent = 1);
// The scores alone, for a caller who keeps the profile: those of the subjects that pass the
// inclusion e-value, whose target frequencies go to `target_freqs`, or without alignments those of
// the frequencies there. Only the statistics of the search become the profile's. Empty after a
// message.
SQuorlScoreMatrix WposComputation(QuorlSearchBlk* search, const SeqAlign* alignments,
                                  ScoreTable<double>* target_freqs);
// Gives the search the matrix of a checkpoint. False after a message.
bool restore_profile(QuorlSearchBlk* search, const char* filename, CheckpointFormat format);

// Whether another round would find nothing new. In a round behind the first one that is so when
// every subject that passes the inclusion e-value was behind the matrix already; kInModel is set in
// the mark of each alignment with such a subject. The first one had no matrix: its subjects tell
// nothing new when the query has a copy in each of them.
bool posConvergenceTest(const posSearchItems& pos, const QuorlSearchBlk& search,
                        const SeqAlign* alignments, int32_t round, std::vector<int16_t>* marks);

}  // namespace quorl
