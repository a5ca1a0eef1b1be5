// Fits the matrix of a database profile to the composition of a query, so that its scores keep
// their statistical meaning.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "search_core/stats/profile_lambda.h"
#include "search_core/stats/score_table.h"

namespace quorl {

struct QuorlScoreBlk;

// The ungapped lambda of a built-in matrix, 0 for any other.
double RPSfindUngappedLambda(const char* matrix);

// The profile's scores times a factor; those of unknown residues stay. They go into a matrix that
// is no longer needed, if it has as many rows.
SQuorlScoreMatrix scale_profile(const ScoreRows& profile, int32_t profile_length, double factor,
                                SQuorlScoreMatrix memory = {});

// For each profile the ratio of its lambda under the query's composition to that of the matrix it
// was built with. Negative when the query leaves no lambda or a score is out of range.
void find_profile_factors(std::span<const ProfileAndQuery> pairs, double scale_factor,
                          const QuorlScoreBlk& block, double* factors);

// One profile's rows times that; none when it is negative.
std::optional<SQuorlScoreMatrix> RPSRescalePssm(double scale_factor, int32_t query_length,
                                                const uint8_t* query, int32_t profile_length,
                                                const ScoreRows& profile,
                                                const QuorlScoreBlk& block);

}  // namespace quorl
