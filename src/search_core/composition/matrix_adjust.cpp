/*
 * Fits a scoring matrix to the amino acid compositions of two sequences, either by rescaling the
 * standard scores with one factor or by deriving new pair frequencies. Quorl_MatrixInfoNew and
 * Quorl_CompositionWorkspaceInit prepare the standard data; Quorl_AdjustScores then picks the way
 * for a pair of compositions and writes an integer matrix. Rescaling goes through a score
 * distribution and its lambda, new frequencies through the workspace's FrequencyOptimizer. For
 * matrices that are not position-based, both end in s_SetXUOScores and round_matrix. The workspace
 * keeps the standard frequencies between pairs, while its score tables are scratch memory.
 */
#include "search_core/composition/matrix_adjust.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <limits>

#include "search_core/composition/adjust_rule.h"
#include "search_core/composition/profile_scaling.h"
#include "search_core/engine/numeric.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/standard_matrices.h"

namespace quorl {
namespace {

constexpr int N = kTrueAminoAcids;
// Relative to x * (1 - x) with x = exp(-lambda), so that it tightens near both ends of the range.
constexpr double kLambdaErrorTolerance = 1e-7;
constexpr double kLambdaFunctionTolerance = 1e-5;
constexpr int kLambdaIterationLimit = 100;
constexpr double kCompoAdjustErrTolerance = 1e-8;
constexpr int kCompoAdjustIterationLimit = 2000;
constexpr double kFixedReBlosum62 = 0.44;  // nats, as BLOSUM62 has in standard compositions
// Letters that are left out next to a stop when a composition range is widened.
constexpr int32_t kCompositionMargin = 20;
// Worth as many observed letters: a sequence of 20 letters is mixed half and half with the
// background.
constexpr double kReMatrixAdjustmentPseudocounts = 20;
// Scaling never shrinks scores below half of the standard ones.
constexpr double kLeastLambdaRatio = 0.5;
constexpr double kLambdaForNone = 0.034;  // stands for compositions without a lambda

// Goes from indexing by letter code to the order of kOrderedResidues, which the 20 x 20 tables
// use. Other letters are dropped.
AminoAcidFrequencies true_amino_acids(const LetterProbabilities& letters) {
  AminoAcidFrequencies freqs;
  for (int i = 0; i < N; ++i) freqs[i] = letters[kOrderedResidues[i]];
  return freqs;
}

// The logarithm of a zero ratio is minus infinity, which must become the finite kScoreMin before
// any averaging or rounding.
double score_of(double log_ratio, double lambda) {
  return std::isinf(log_ratio) ? kScoreMin : log_ratio / lambda;
}

// Clamps before rounding, because a double below the int32_t range has no valid conversion. There
// is no such clamp at the upper end.
int32_t rounded(double score) {
  constexpr int32_t kLowest = std::numeric_limits<int32_t>::min();
  return score < kLowest ? kLowest : QUORL_Nint(score);
}

// Stops keep their standard scores whatever was computed for them: the loop restores their column,
// the copy after it their row.
void round_matrix(const ScoreTable<double>& scores, const SQuorlScoreMatrix& start_matrix,
                  SQuorlScoreMatrix* matrix) {
  for (int i = 0; i < kAminoAcidCodes; ++i) {
    for (int j = 0; j < kAminoAcidCodes; ++j) (*matrix)[i][j] = rounded(scores[i][j]);
    (*matrix)[i][kResidueStop] = start_matrix[i][kResidueStop];
  }
  std::copy_n(start_matrix[kResidueStop], kAminoAcidCodes, (*matrix)[kResidueStop]);
}

// X, U and O get the score that is to be expected of an unknown letter, but never a good one.
void s_SetXUOScores(const LetterProbabilities& rows, const LetterProbabilities& columns,
                    ScoreTable<double>* scores) {
  // Reads the rows and columns of the amino acids and of B, Z and J, so these must be filled
  // before the call. The averages run over trueCharPositions only, so pair letters in the
  // compositions are not counted twice.
  auto& M = *scores;
  auto row_average = [&](int i) {
    double sum = 0;
    for (uint8_t j : trueCharPositions) sum += M[i][j] * columns[j];
    return sum;
  };
  auto column_average = [&](int j) {
    double sum = 0;
    for (uint8_t i : trueCharPositions) sum += M[i][j] * rows[i];
    return sum;
  };

  // Sums the row averages, weighted by the row composition, to the mean score of two random
  // letters, which X against X gets.
  double expected = 0;
  for (uint8_t i : trueCharPositions) {
    const double average = row_average(i);
    expected += average * rows[i];
    M[i][kResidueX] = std::min(average, kMaximumXscore);
    M[kResidueX][i] = std::min(column_average(i), kMaximumXscore);
  }
  M[kResidueX][kResidueX] = std::min(expected, kMaximumXscore);
  // The pair letters have scores of their own against amino acids, but against X they need the
  // same kind of average.
  for (uint8_t pair : {kResidueB, kResidueZ, kResidueJ}) {
    M[pair][kResidueX] = std::min(row_average(pair), kMaximumXscore);
    M[kResidueX][pair] = std::min(column_average(pair), kMaximumXscore);
  }
  // Must come last, since it copies the finished row and column of X. Filling the column for every
  // row also sets the crossings, so that U against O equals X against X.
  for (uint8_t rare : {kResidueU, kResidueO}) {
    std::copy_n(M[kResidueX], kAminoAcidCodes, M[rare]);
    for (int i = 0; i < kAminoAcidCodes; ++i) M[i][rare] = M[i][kResidueX];
  }
}

// A letter that stands for two amino acids occurs as often as both.
void add_pair_letters(auto* values) {
  // Works on anything indexed by letter code. With 0.05 for D and 0.04 for N, B gets 0.09.
  auto& v = *values;
  v[kResidueB] = v[protein_code('D')] + v[protein_code('N')];
  v[kResidueZ] = v[protein_code('E')] + v[protein_code('Q')];
  v[kResidueJ] = v[protein_code('I')] + v[protein_code('L')];
}

// The matrix of new target frequencies and the compositions that they have.
void s_ScoresStdAlphabet(const PairVector& frequencies, const AminoAcidFrequencies& query,
                         const AminoAcidFrequencies& subject, const Quorl_MatrixInfo& info,
                         ScoreTable<double>* scores, SQuorlScoreMatrix* matrix) {
  LetterProbabilities rows{};
  LetterProbabilities columns{};
  double total = 0;
  // The optimiser meets its constraints only within a tolerance, so the frequencies are divided by
  // their actual sum.
  for (double f : frequencies) total += f;

  std::array<LetterProbabilities, kAminoAcidCodes> targets{};
  for (int i = 0; i < N; ++i) {
    const uint8_t letter = kOrderedResidues[i];
    rows[letter] = query[i];
    columns[letter] = subject[i];
    for (int j = 0; j < N; ++j) {
      targets[letter][kOrderedResidues[j]] = frequencies[i * N + j] / total;
    }
    // Fills the pair columns first. The later pass over all columns then adds up rows, so that B
    // against B becomes the sum of its four D and N combinations.
    add_pair_letters(&targets[letter]);
  }
  add_pair_letters(&rows);
  add_pair_letters(&columns);
  for (int j = 0; j < kAminoAcidCodes; ++j) {
    LetterProbabilities column;
    for (int i = 0; i < kAminoAcidCodes; ++i) column[i] = targets[i][j];
    add_pair_letters(&column);
    for (uint8_t pair : {kResidueB, kResidueZ, kResidueJ}) targets[pair][j] = column[pair];
  }

  for (int i = 0; i < kAminoAcidCodes; ++i) {
    for (int j = 0; j < kAminoAcidCodes; ++j) {
      // Letters without frequencies have a zero here and often a zero composition too; the test
      // avoids both log(0) and 0 / 0. Otherwise a pair that is twice as frequent as chance gets
      // log(2) / lambda, about 2.2 for a lambda of 0.32.
      const double target = targets[i][j];
      (*scores)[i][j] = target == 0
                            ? kScoreMin
                            : std::log(target / (rows[i] * columns[j])) / info.ungapped_lambda;
    }
  }
  s_SetXUOScores(rows, columns, scores);
  round_matrix(*scores, info.start_matrix, matrix);
}

// How likely each score of a standard matrix is for the pair.
ScoreDistribution score_probabilities(const SQuorlScoreMatrix& matrix,
                                      const LetterProbabilities& query,
                                      const LetterProbabilities& subject,
                                      std::vector<double>* storage) {
  // The result points into storage, which must stay unchanged for as long as the distribution is
  // used.
  const auto [lowest, highest] = range_of_scores(matrix);
  storage->assign(highest - lowest + 1, 0.0);
  // Shifted so that a score is its own index: with a lowest score of -4, prob[-4] is the first
  // element of storage.
  double* prob = storage->data() - lowest;
  for (uint8_t i : trueCharPositions) {
    if (query[i] == 0) continue;
    for (uint8_t j : trueCharPositions) {
      // Scores below the reported range have no place in the array and are left out, so the
      // probabilities may then add up to less than 1.
      if (matrix[i][j] >= lowest) prob[matrix[i][j]] += query[i] * subject[j];
    }
  }
  double average = 0;
  for (int32_t s = lowest; s <= highest; ++s) average += s * prob[s];
  return {storage->data(), lowest, highest, average};
}

// The entropy is in nats, and each log ratio is the natural logarithm of a frequency over the
// product of its row and column sums.
struct EntropyAndScores {
  double entropy;
  PairVector log_ratios;
};

// The relative entropy of target frequencies to their own compositions.
EntropyAndScores Quorl_TargetFreqEntropy(const PairVector& frequencies) {
  // Needs frequencies above 0, as a zero would put 0 times minus infinity into the sum. A
  // frequency of 0.02 with row and column sums of 0.1 has the log ratio log(2) = 0.693 and adds
  // 0.0139 to the entropy.
  AminoAcidFrequencies rows{};
  AminoAcidFrequencies columns{};
  for (int k = 0; k < N * N; ++k) {
    rows[k / N] += frequencies[k];
    columns[k % N] += frequencies[k];
  }
  EntropyAndScores result{0, {}};
  for (int k = 0; k < N * N; ++k) {
    result.log_ratios[k] = std::log(frequencies[k] / rows[k / N] / columns[k % N]);
    result.entropy += frequencies[k] * result.log_ratios[k];
  }
  return result;
}

// What that entropy becomes when the same scores are used in other compositions; none when they
// have no lambda there.
std::optional<double> Quorl_EntropyOldFreqNewContext(const PairVector& frequencies,
                                                     const AminoAcidFrequencies& rows,
                                                     const AminoAcidFrequencies& columns) {
  // Taken as scores, the log ratios have lambda 1 in their own compositions. In others the lambda
  // differs, and p * q * exp(lambda * score) gives the frequencies implied there, whose entropy
  // the loop sums.
  const PairVector scores = Quorl_TargetFreqEntropy(frequencies).log_ratios;
  const double lambda = Quorl_CalcLambdaFullPrecision(scores, rows, columns);
  if (lambda < 0) return std::nullopt;
  double entropy = 0;
  for (int k = 0; k < N * N; ++k) {
    const double scaled = lambda * scores[k];
    entropy += scaled * std::exp(scaled) * rows[k / N] * columns[k % N];
  }
  return entropy;
}

// Mixes in standard frequencies, the more the shorter the sequence.
void Quorl_ApplyPseudocounts(int32_t observations, const AminoAcidFrequencies& background,
                             AminoAcidFrequencies* probabilities) {
  // An all-zero input is divided by 1 instead of 0 and ends up as the weighted background alone.
  double sum = 0;
  for (double p : *probabilities) sum += p;
  if (sum == 0) sum = 1;
  // With 180 observations the weight is 20 / 200 = 0.1, so a letter that is missing from the
  // sequence but has a background of 0.05 gets 0.005. This keeps compositions above 0 where the
  // background is.
  const double weight =
      kReMatrixAdjustmentPseudocounts / (observations + kReMatrixAdjustmentPseudocounts);
  for (int i = 0; i < N; ++i) {
    (*probabilities)[i] = (1 - weight) * (*probabilities)[i] / sum + weight * background[i];
  }
}

// Appends, so the text gathers the reports of all failures until the caller empties it.
void append_probabilities(int sequence, int32_t length, const AminoAcidFrequencies& probabilities,
                          std::string* text) {
  char line[80];
  std::snprintf(line, sizeof line, "bad probabilities from sequence %d, length %d\n", sequence,
                length);
  *text += line;
  for (double p : probabilities) {
    std::snprintf(line, sizeof line, "%15.12f\n", p);
    *text += line;
  }
}

const PairVector& blosum62_scores() {
  // Built on the first call and shared afterwards. These are integer scores, not log ratios, so a
  // lambda computed from them is per score unit.
  static const PairVector BLOS62 = [] {
    PairVector scores;
    for (int k = 0; k < N * N; ++k) {
      scores[k] =
          ZORVSM_GetScore(&ZORVSM_Blosum62, kOrderedResidues[k / N], kOrderedResidues[k % N]);
    }
    return scores;
  }();
  return BLOS62;
}

}  // namespace

Quorl_ResidueComposition Quorl_ReadAaComposition(const uint8_t* letters, int32_t length) {
  // One counter for every possible byte, so that no letter code can index outside.
  std::array<int32_t, 256> counts{};
  for (int32_t i = 0; i < length; ++i) ++counts[letters[i]];
  Quorl_ResidueComposition composition;
  for (uint8_t code : trueCharPositions) composition.true_count += counts[code];
  // Without any amino acid there is nothing to divide by; callers recognise this case by a
  // true_count of 0.
  if (composition.true_count == 0) return composition;
  for (uint8_t code : trueCharPositions) {
    // Divides by the amino acids only: of 50 letters with 10 X among them, each count is divided
    // by 40.
    composition.prob[code] = static_cast<double>(counts[code]) / composition.true_count;
  }
  return composition;
}

void Quorl_GetCompositionRange(int32_t* left, int32_t* right, const uint8_t* letters,
                               int32_t length, int32_t start, int32_t finish) {
  // Walks outward from the alignment to the nearest stops. With a stop at 99 and start 150, i is
  // 100 and left becomes 120; with start 110 the margin would cut into the alignment, so left
  // stays 110. An end of the sequence needs no margin.
  int32_t i = start;
  while (i > 0 && letters[i - 1] != kResidueStop) --i;
  *left = i == 0 ? 0 : std::min(i + kCompositionMargin, start);
  // Here finish is exclusive: a stop at 300 gives 280 for finish 250, but 290 for finish 290.
  int32_t j = finish;
  while (j < length && letters[j] != kResidueStop) ++j;
  *right = j == length ? length : std::max(j - kCompositionMargin, finish);
}

std::optional<Quorl_MatrixInfo> Quorl_MatrixInfoNew(const std::string& matrix_name,
                                                    double ungapped_lambda) {
  // An unknown name is reported by an empty result, not by an error message.
  const _PSIMatrixFrequencyRatios* standard = find_frequency_ratios(matrix_name.c_str());
  if (!standard) return std::nullopt;
  Quorl_MatrixInfo info;
  info.matrix_name = matrix_name;
  info.ungapped_lambda = ungapped_lambda;
  info.log_ratios = ScoreTable<double>(kAminoAcidCodes, kAminoAcidCodes);
  for (int i = 0; i < kAminoAcidCodes; ++i) {
    for (int j = 0; j < kAminoAcidCodes; ++j) {
      // Zero ratios become minus infinity here, which score_of later turns into kScoreMin.
      info.log_ratios[i][j] = std::log(standard->ratios[i][j]);
    }
  }
  // Uses the lambda and log ratios in info, so both must be set before.
  Quorl_Int4MatrixFromFreq(&info);
  return info;
}

void Quorl_Int4MatrixFromFreq(Quorl_MatrixInfo* info) {
  // Takes the number of rows from the table, so that it also serves one that does not have a row
  // for each letter code.
  const size_t rows = info->log_ratios.row_count();
  info->start_matrix = SQuorlScoreMatrix(rows, kAminoAcidCodes);
  for (size_t i = 0; i < rows; ++i) {
    for (int j = 0; j < kAminoAcidCodes; ++j) {
      info->start_matrix[i][j] = rounded(score_of(info->log_ratios[i][j], info->ungapped_lambda));
    }
  }
}

int32_t Quorl_CompositionWorkspaceInit(Quorl_CompositionWorkspace* workspace,
                                       const char* matrix_name) {
  JointProbabilities joint;
  AminoAcidFrequencies columns;
  // Of the two compositions that the call fills in, only the first is kept; both sequences take
  // their pseudocounts from it.
  if (Quorl_GetJointProbsForMatrix(&joint, &workspace->background, &columns, matrix_name) != 0) {
    std::fprintf(stderr, "Matrix %s not currently supported for RE based adjustment\n",
                 matrix_name);
    return -1;
  }
  // Logarithms and inverses are computed once here because the optimiser needs them for every
  // pair. This requires joint probabilities above 0.
  for (int k = 0; k < N * N; ++k) {
    const double probability = joint[k / N][k % N];
    workspace->joint.values[k] = probability;
    workspace->joint.logs[k] = std::log(probability);
    workspace->joint.inverses[k] = 1 / probability;
  }
  return 0;
}

int32_t Quorl_AdjustScores(SQuorlScoreMatrix* matrix, const Quorl_ResidueComposition& query,
                           int32_t query_length, const Quorl_ResidueComposition& subject,
                           int32_t subject_length, const Quorl_MatrixInfo& info,
                           CompositionMode mode, bool with_p_value, ScoreLambda lambda,
                           Quorl_CompositionWorkspace* workspace, AdjustedPair* pair) {
  // Returns 1 before anything is written, so matrix and pair keep their old contents.
  if (query.true_count == 0 || subject.true_count == 0) return 1;
  const AminoAcidFrequencies query_freqs = true_amino_acids(query.prob);
  const AminoAcidFrequencies subject_freqs = true_amino_acids(subject.prob);
  if (with_p_value) {
    // Always uses BLOSUM62, whatever matrix is being adjusted. A negative lambda means that none
    // exists and is replaced by kLambdaForNone.
    const double blosum_lambda =
        Quorl_CalcLambdaFullPrecision(blosum62_scores(), query_freqs, subject_freqs);
    pair->composition_p_value =
        Quorl_CompositionPvalue(blosum_lambda < 0 ? kLambdaForNone : blosum_lambda);
  }

  pair->rule = kRuleScaleOldMatrix;
  // Position-based matrices and the mode kCompoStats are only ever scaled. In the other cases the
  // chosen rule may still turn out to be scaling.
  if (!info.position_based && mode != kCompoStats) {
    pair->rule = Quorl_ChooseMatrixAdjustRule(query_length, subject_length, query_freqs,
                                              subject_freqs, info.matrix_name.c_str(), mode);
  }
  if (pair->rule == kRuleScaleOldMatrix) {
    Quorl_CompositionBasedStats(matrix, &pair->lambda_ratio, info, query, subject, lambda,
                                with_p_value, workspace);
    return 0;
  }
  // The new scores are already in units of the standard lambda, so no ratio is left to account
  // for. If the optimisation fails, 1 is returned with rule and ratio set but the matrix
  // unwritten.
  pair->lambda_ratio = 1;
  return Quorl_CompositionMatrixAdj(matrix, pair->rule, query, subject, kFixedReBlosum62, info,
                                    workspace);
}

void Quorl_CompositionBasedStats(SQuorlScoreMatrix* matrix, double* lambda_ratio,
                                 const Quorl_MatrixInfo& info,
                                 const Quorl_ResidueComposition& query,
                                 const Quorl_ResidueComposition& subject, ScoreLambda lambda,
                                 bool with_p_value, Quorl_CompositionWorkspace* workspace) {
  std::vector<double>* const storage = &workspace->score_probabilities;
  // A profile has its rows' scores prepared in info and needs only the subject's composition; a
  // standard matrix needs both.
  const ScoreDistribution distribution =
      info.position_based
          ? info.profile_scores.distribution(subject.prob, storage)
          : score_probabilities(info.start_matrix, query.prob, subject.prob, storage);
  // Compares the lambda in these compositions with the standard one. For 0.24 against 0.32 the
  // ratio is 0.75, and a score of 4 becomes 3.
  double ratio = lambda(distribution, info.ungapped_lambda) / info.ungapped_lambda;
  // Without a p-value, scores may shrink but not grow. The lower bound that follows also catches a
  // negative lambda, which becomes a ratio of 0.5.
  if (!with_p_value) ratio = std::min(ratio, 1.0);
  *lambda_ratio = ratio = std::max(ratio, kLeastLambdaRatio);
  // Dividing log ratios by lambda / ratio multiplies the scores by the ratio. Starting from log
  // ratios rather than from start_matrix avoids rounding twice.
  const double scaled_lambda = info.ungapped_lambda / ratio;

  if (!info.position_based) {
    ScoreTable<double>& scores = workspace->scores;
    for (int i = 0; i < kAminoAcidCodes; ++i) {
      for (int j = 0; j < kAminoAcidCodes; ++j) {
        scores[i][j] = score_of(info.log_ratios[i][j], scaled_lambda);
      }
    }
    s_SetXUOScores(query.prob, subject.prob, &scores);
    round_matrix(scores, info.start_matrix, matrix);
    return;
  }
  scale_profile({info.log_ratios, info.close_ratios, info.start_matrix}, scaled_lambda,
                subject.prob, matrix);
}

int32_t Quorl_CompositionMatrixAdj(SQuorlScoreMatrix* matrix, QuorlCompo_AdjustRule rule,
                                   const Quorl_ResidueComposition& query,
                                   const Quorl_ResidueComposition& subject,
                                   double specified_entropy, const Quorl_MatrixInfo& info,
                                   Quorl_CompositionWorkspace* workspace) {
  // Copies, because the pseudocounts are mixed in later while the entropy is computed from the
  // observed compositions.
  AminoAcidFrequencies rows = true_amino_acids(query.prob);
  AminoAcidFrequencies columns = true_amino_acids(subject.prob);
  std::optional<double> entropy;
  switch (rule) {
    case kRuleUnconstrained:
      break;
    case kRuleOldMatrixNewContext:
      // Stays empty if the standard scores have no lambda in these compositions; the problem is
      // then solved without an entropy constraint.
      entropy = Quorl_EntropyOldFreqNewContext(workspace->joint.values, rows, columns);
      break;
    case kRuleOldMatrixOldContext:
      entropy = Quorl_TargetFreqEntropy(workspace->joint.values).entropy;
      break;
    case kRuleFixedEntropy:
      entropy = specified_entropy;
      break;
    // Includes kRuleScaleOldMatrix, which Quorl_AdjustScores handles itself. Any such rule ends
    // the whole program.
    default:
      std::fputs("Unknown flag for setting relative entropyin composition matrix adjustment",
                 stderr);
      std::exit(1);
  }

  Quorl_ApplyPseudocounts(query.true_count, workspace->background, &rows);
  Quorl_ApplyPseudocounts(subject.true_count, workspace->background, &columns);
  // Holds references, so rows and columns must have their pseudocounts by now and must outlive the
  // call of solve.
  const FrequencyOptimizer::Problem problem{workspace->joint, rows, columns, entropy};
  // On failure the frequencies are incomplete, so the matrix is left alone and the compositions go
  // to the diagnostics, 1 for the query and 2 for the subject.
  if (!workspace->optimizer.solve(problem, kCompoAdjustErrTolerance, kCompoAdjustIterationLimit)) {
    append_probabilities(1, query.true_count, rows, &workspace->diagnostics);
    append_probabilities(2, subject.true_count, columns, &workspace->diagnostics);
    return 1;
  }
  s_ScoresStdAlphabet(workspace->optimizer.frequencies(), rows, columns, info, &workspace->scores,
                      matrix);
  return 0;
}

double Quorl_GetRelativeEntropy(const AminoAcidFrequencies& a, const AminoAcidFrequencies& b) {
  // The square root of the Jensen-Shannon divergence in nats: 0 for equal compositions, and
  // sqrt(log(2)) = 0.833 for two that share no letter. Zero probabilities add nothing, which is
  // the limit of p * log(p).
  double sum = 0;
  for (int i = 0; i < N; ++i) {
    const double mean = (a[i] + b[i]) / 2;
    if (mean <= 0) continue;
    if (a[i] > 0) sum += a[i] * std::log(a[i] / mean) / 2;
    if (b[i] > 0) sum += b[i] * std::log(b[i] / mean) / 2;
  }
  // Rounding can make the sum for nearly equal compositions slightly negative.
  return sum < 0 ? 0 : std::sqrt(sum);
}

// Newton's method within a bracket, on x = exp(-lambda).
double Quorl_CalcLambdaFullPrecision(const PairVector& scores, const AminoAcidFrequencies& rows,
                                     const AminoAcidFrequencies& columns) {
  // Only pairs that can occur count. A positive lambda needs a score above 0 and a negative
  // average; otherwise -1 says that there is none.
  double highest = kScoreMin;
  double average = 0;
  for (int k = 0; k < N * N; ++k) {
    const double p = rows[k / N] * columns[k % N];
    if (p == 0) continue;
    highest = std::max(highest, scores[k]);
    average += p * scores[k];
  }
  if (highest <= 0 || average >= 0) return -1;

  // Seeks the x with sum(p * x^(highest - score)) = x^highest. For score 1 with 0.25 and score -1
  // with 0.75 that is 0.25 + 0.75 * x^2 = x, so x = 1/3 and lambda = log(3). The other root, x =
  // 1, is lambda 0 and not wanted.
  double x = 0.367879441171;  // lambda 1
  double left = 0;
  double right = 1;
  double f = 4;
  bool newton = false;
  for (int k = 0; k < kLambdaIterationLimit; ++k) {
    const double previous = f;
    const double lambda = -std::log(x);
    const double x_highest = std::exp(-highest * lambda);
    f = -x_highest;
    double slope = highest * f / x;
    for (int i = 0; i < N * N; ++i) {
      const double p = rows[i / N] * columns[i % N];
      if (p == 0) continue;
      // Never negative, as highest is the maximum over these pairs, so each term is at most p and
      // cannot overflow.
      const double difference = highest - scores[i];
      const double term = difference == 0 ? p : p * std::exp(-lambda * difference);
      f += term;
      slope += difference * term / x;
    }

    // The quotient is sum(p * exp(lambda * score)) - 1, the error of the equation itself. Both
    // ways to converge require it to be small besides a narrow bracket or a short step.
    const bool function_converged = std::fabs(f / x_highest) <= kLambdaFunctionTolerance;
    if (f == 0) return -std::log(x);
    (f > 0 ? left : right) = x;
    if (right - left <= 2 * left * (1 - right) * kLambdaErrorTolerance && function_converged) {
      return -std::log((left + right) / 2);
    }
    const double step = -f / slope;
    // Once a Newton step was taken, f must fall by at least a tenth each time. Otherwise, or when
    // the slope points to the root at 1 or the step leaves the bracket, the bracket is halved.
    const bool too_slow = newton && std::fabs(f) > 0.9 * std::fabs(previous);
    if (too_slow || slope >= 0 || x + step <= left || x + step >= right) {
      x = (left + right) / 2;
      continue;
    }
    newton = true;
    x += step;
    if (std::fabs(step) <= kLambdaErrorTolerance * x * (1 - x) && function_converged) {
      return -std::log(x);
    }
  }
  // Running out of iterations looks to callers the same as having no lambda.
  return -1;
}

}  // namespace quorl
