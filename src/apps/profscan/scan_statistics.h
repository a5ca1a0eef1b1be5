// How significant a score against a profile of a library is, and what a scan tells at its end.
#pragma once

#include <cstdint>
#include <cstdio>
#include <span>
#include <string>

#include "search_api/profile_parameters.h"
#include "search_core/stats/karlin.h"

namespace quorl {

struct ScanDemographics {
  std::string matrix_name;      // that the library was made with
  int32_t profiles_tested = 0;  // all of the library
  int32_t profiles_better = 0;  // with an alignment below the expectation threshold
  int32_t align_calls = 0;      // gapped alignments tried
  int32_t query_length = 0;     // with masked residues
  int64_t total_length = 0;     // of the profiles
  double effective_length = 0;  // of the library
  double search_space = 0;
  double initial_xdrop = 0;  // bits
};

// Finds the search space of a query, whose masked residues are X. The length of the library is
// `db_length`; 0 stands for the sum of its profiles, a negative one for what its parameters say.
void computeL(const ProfileParameters& library, std::span<const uint8_t> query, int32_t db_length,
              ScanDemographics* demographics);

double scoreToEvalue(double search_space, int32_t score, const Quorl_KarlinBlk& profile);
// For scores that will be multiplied by the ratio.
double estimateEvalue(double search_space, int32_t score, double ratio,
                      const Quorl_KarlinBlk& profile);

void printDemographics(const ScanDemographics& demographics, std::FILE* file, double threshold);

}  // namespace quorl
