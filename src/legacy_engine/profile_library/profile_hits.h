// Alignments of a query with the profiles of a library, and the order in which they are reported.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/alignment.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

struct ProfileHit {
  int32_t profile_start, profile_end;  // 0-based; the end is one past the last aligned position
  int32_t query_start, query_end;
  std::vector<int32_t> script;  // edit operations, query first
  int32_t first_score;          // of the first alignment with this profile
  int32_t score;                // without the library's scale
  double first_evalue;          // of the first alignment with this profile
  double evalue;
  double lambda, log_k;  // of the profile, without the library's scale
  Owned<SeqId, SeqIdFree> profile_id;
  int32_t profile_number;  // in the library, from 0
};

// Best profile first; the alignments of one profile stay together.
void pro_quicksort_hits(std::vector<ProfileHit>* hits);

// The chain of scores "score", "e_value" and "bit_score".
Score* addScoresToSeqAlign(int32_t score, double evalue, double lambda, double log_k);

}  // namespace quorl
