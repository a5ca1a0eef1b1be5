// Clusters the subjects of a search, which are often relatives of each other: subjects that the
// query meets in the same place are compared, and those that are alike become one cluster.
#pragma once

#include "objects/forward.h"

namespace quorl {

struct QUORL_OptionsBlk;

struct HitClusterLimits {
  double length_threshold = 0.9;   // part of the subjects that their alignment covers
  double score_density = 1.6;      // its bits for each letter
  double overlap_threshold = 0.5;  // part of the query's stretches that both subjects have met
  bool both_lengths = true;        // both subjects must be covered, else one is enough
};

// The alignments of the first subject of each cluster, as new records in the order of the chain. To
// the identifiers of its first alignment those of the other subjects are added. The chain stays as
// it is. The subjects are read from the database, or without one must be loaded.
SeqAlign* QuorlClusterHitsFromSeqAlign(const SeqAlign* chain, const char* program,
                                       const char* database, const QUORL_OptionsBlk& options,
                                       const HitClusterLimits& limits = {});

}  // namespace quorl
