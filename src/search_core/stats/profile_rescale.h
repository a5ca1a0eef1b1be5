// Fits the matrix of a database profile to the composition of a query, so that its scores keep
// their statistical meaning.
#pragma once

#include <cstdint>
#include <optional>

#include "search_core/stats/score_table.h"

namespace quorl {

struct QuorlScoreBlk;

// The ungapped lambda of a built-in matrix, 0 for any other.
double RPSfindUngappedLambda(const char* matrix);

// The lambda of a profile for letters drawn from a query, searched from `initial_lambda` on. -1
// when there is none, or a score is out of range.
double find_profile_lambda(const ScoreRows& profile, int32_t profile_length, const uint8_t* query,
                           int32_t query_length, double initial_lambda);

// The profile's scores times a factor; those of unknown residues stay.
SQuorlScoreMatrix scale_profile(const ScoreRows& profile, int32_t profile_length, double factor);

// The profile's rows times the ratio of its lambda under the query's composition to that of the
// matrix it was built with. None when the query leaves no lambda or a score is out of range.
std::optional<SQuorlScoreMatrix> RPSRescalePssm(double scale_factor, int32_t query_length,
                                                const uint8_t* query, int32_t profile_length,
                                                const ScoreRows& profile,
                                                const QuorlScoreBlk& block);

}  // namespace quorl
