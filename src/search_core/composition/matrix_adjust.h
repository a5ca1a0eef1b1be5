// Score matrices fitted to the amino-acid compositions of one query and one subject.
//
// Composition-based statistics keep the relative scores of a matrix and rescale them to the lambda
// that holds for the pair (Schaffer et al. 2001). Matrix adjustment computes new scores from new
// target frequencies (Altschul et al. 2005). Nothing here keeps state between calls or allocates
// for a pair: what a thread needs is in its Quorl_CompositionWorkspace.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "search_core/composition/freq_optimizer.h"
#include "search_core/composition/profile_scores.h"
#include "search_core/stats/frequency_data.h"
#include "search_core/stats/karlin.h"
#include "search_core/stats/score_table.h"

namespace quorl {

// What the user asks for.
enum CompositionMode : int32_t {
  kCompoNone = 0,
  kCompoStats = 1,              // composition-based statistics
  kCompoMatrixConditional = 2,  // matrix adjustment where a test on the pair favours it
  kCompoMatrixUnconditional = 3,
};

// What is done for a pair.
enum QuorlCompo_AdjustRule : int32_t {
  kRuleNone = -1,
  kRuleScaleOldMatrix = 0,  // composition-based statistics
  // Matrix adjustment, by the relative entropy that the new matrix gets:
  kRuleUnconstrained = 1,
  kRuleOldMatrixNewContext = 2,  // that of the old matrix in the new compositions
  kRuleOldMatrixOldContext = 3,  // that of the old matrix
  kRuleFixedEntropy = 4,         // a given one
};

struct Quorl_ResidueComposition {
  LetterProbabilities prob{};  // by letter code; 0 for all but the 20 amino acids
  int32_t true_count = 0;      // amino acids counted
};

Quorl_ResidueComposition Quorl_ReadAaComposition(const uint8_t* letters, int32_t length);

// In a translated subject, the part around a match (start to finish) that no stop codon separates
// from it, over which the composition is counted.
void Quorl_GetCompositionRange(int32_t* left, int32_t* right, const uint8_t* letters,
                               int32_t length, int32_t start, int32_t finish);

// The matrix that adjustment starts from, in the scaled units of the realignment.
struct Quorl_MatrixInfo {
  std::string matrix_name;
  SQuorlScoreMatrix start_matrix;  // 28 rows, or one for each query position
  ScoreTable<double> log_ratios;   // logarithms of its frequency ratios; -infinity for a ratio of 0
  bool position_based = false;
  ProfileScores profile_scores;    // of a position-based start_matrix
  ScoreTable<float> close_ratios;  // log_ratios of a position-based one
  double ungapped_lambda = 0;      // of start_matrix
};

// Starts from a standard matrix, whose scores get this lambda. Nothing when its frequency ratios
// are not known.
std::optional<Quorl_MatrixInfo> Quorl_MatrixInfoNew(const std::string& matrix_name,
                                                    double ungapped_lambda);

// start_matrix from log_ratios and ungapped_lambda.
void Quorl_Int4MatrixFromFreq(Quorl_MatrixInfo* info);

// Lambda of a distribution of scores; the search engine supplies it.
using ScoreLambda = double (*)(const ScoreDistribution& scores, double initial_lambda);

struct Quorl_CompositionWorkspace {
  StartFrequencies joint;  // how often pairs of amino acids are aligned, for the start matrix
  AminoAcidFrequencies background;
  FrequencyOptimizer optimizer;
  ScoreTable<double> scores{kAminoAcidCodes, kAminoAcidCodes};
  std::vector<double> score_probabilities;
  std::string diagnostics;  // for standard error; the caller prints and clears it
};

// Loads the frequencies of the matrix, which only matrix adjustment needs. -1, with a message on
// standard error, when it has none.
int32_t Quorl_CompositionWorkspaceInit(Quorl_CompositionWorkspace* workspace,
                                       const char* matrix_name);

struct AdjustedPair {
  QuorlCompo_AdjustRule rule = kRuleNone;
  double lambda_ratio = 1;
  double composition_p_value = -1;  // how unlike the compositions are; -1 unless it was asked for
};

// Writes the matrix for one pair. 0, or 1 when the pair cannot be scored: it has no amino acids, or
// the adjustment failed. The lengths decide the rule only.
int32_t Quorl_AdjustScores(SQuorlScoreMatrix* matrix, const Quorl_ResidueComposition& query,
                           int32_t query_length, const Quorl_ResidueComposition& subject,
                           int32_t subject_length, const Quorl_MatrixInfo& info,
                           CompositionMode mode, bool with_p_value, ScoreLambda lambda,
                           Quorl_CompositionWorkspace* workspace, AdjustedPair* pair);

// The two ways by themselves. The second returns 1 when there is no solution.
void Quorl_CompositionBasedStats(SQuorlScoreMatrix* matrix, double* lambda_ratio,
                                 const Quorl_MatrixInfo& info,
                                 const Quorl_ResidueComposition& query,
                                 const Quorl_ResidueComposition& subject, ScoreLambda lambda,
                                 bool with_p_value, Quorl_CompositionWorkspace* workspace);
int32_t Quorl_CompositionMatrixAdj(SQuorlScoreMatrix* matrix, QuorlCompo_AdjustRule rule,
                                   const Quorl_ResidueComposition& query,
                                   const Quorl_ResidueComposition& subject,
                                   double specified_entropy, const Quorl_MatrixInfo& info,
                                   Quorl_CompositionWorkspace* workspace);

// The square root of the Jensen-Shannon divergence.
double Quorl_GetRelativeEntropy(const AminoAcidFrequencies& a, const AminoAcidFrequencies& b);

// Lambda of a matrix in two compositions, to the last digits; -1 when there is none or the
// iteration ended at its limit.
double Quorl_CalcLambdaFullPrecision(const PairVector& scores, const AminoAcidFrequencies& rows,
                                     const AminoAcidFrequencies& columns);

}  // namespace quorl
