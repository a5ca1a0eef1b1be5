// Position-specific score matrices: from an alignment of sequences on a query, or from target
// frequencies that were stored.
#pragma once

#include <cstdint>
#include <vector>

#include "search_core/stats/score_table.h"

namespace quorl {

struct PSIQuorlOptions;
struct QuorlScoreBlk;

// Results of the construction.
enum PssmStatus : int32_t {
  kPssmSuccess = 0,
  kPssmScalingFailed = 1,  // of a profile at fine resolution
  kPssmBadParameter = -1,
  kPssmOutOfMemory = -2,
  kPssmBadWeights = -3,       // the sequence weights of a column do not add up to 1
  kPssmPositiveAverage = -5,  // the matrix has a positive average score, so no lambda
  kPssmGapInQuery = -7,
  kPssmUnalignedColumn = -8,
  kPssmColumnOfGaps = -9,
  kPssmStartingGap = -10,
  kPssmEndingGap = -11,
  kPssmUnknownError = -255,
};

struct PSIMsaResidue {
  uint8_t residue;  // 0 for a gap
  bool aligned;     // the sequence takes part in the alignment here
};

// A multiple alignment whose columns are the positions of the query.
class PSIMsa {
 public:
  PSIMsa(uint32_t query_length, uint32_t num_seqs)  // not counting the query
      : query_length_(query_length),
        num_seqs_(num_seqs),
        cells_(static_cast<size_t>(query_length) * (num_seqs + 1)) {}

  uint32_t query_length() const { return query_length_; }
  uint32_t num_seqs() const { return num_seqs_; }
  PSIMsaResidue* operator[](uint32_t row) {  // row 0 is the query
    return cells_.data() + static_cast<size_t>(row) * query_length_;
  }
  const PSIMsaResidue* operator[](uint32_t row) const {
    return cells_.data() + static_cast<size_t>(row) * query_length_;
  }

 private:
  uint32_t query_length_;
  uint32_t num_seqs_;
  std::vector<PSIMsaResidue> cells_;
};

struct PSIMatrix {
  SQuorlScoreMatrix pssm;               // [query position][letter code]
  double lambda = 0, kappa = 0, h = 0;  // gapped
  double lambda_ungapped = 0, kappa_ungapped = 0, h_ungapped = 0;
};

// Intermediate results that a caller can ask for.
struct PSIDiagnosticsRequest {
  bool information_content = false;
  bool residue_freqs = false;
  bool weighted_residue_freqs = false;
  bool frequency_ratios = false;
  bool gapless_column_weights = false;
  bool sigma = false;
  bool interval_sizes = false;
  bool num_matching_seqs = false;
};
// The frequency ratios; with `full_report` all but the plain residue frequencies.
PSIDiagnosticsRequest PSIDiagnosticsRequestNewEx(bool full_report);

// An entry for each query position; what was not asked for is empty.
struct PSIDiagnosticsResponse {
  std::vector<double> information_content;  // bits
  ScoreTable<uint32_t> residue_freqs;       // sequences with that letter
  ScoreTable<double> weighted_residue_freqs;
  ScoreTable<double> frequency_ratios;         // target frequencies
  std::vector<double> gapless_column_weights;  // of the sequences without a gap there
  std::vector<double> sigma;                   // distinct letters over the aligned block
  std::vector<uint32_t> interval_sizes;        // length of the aligned block
  std::vector<uint32_t> num_matching_seqs;
};

// The matrix of an alignment. The block's first position-specific parameters become those of the
// new matrix. Request and diagnostics may be null.
int32_t PSICreatePssmWithDiagnostics(const PSIMsa* msa, const PSIQuorlOptions* options,
                                     QuorlScoreBlk* block, const PSIDiagnosticsRequest* request,
                                     PSIMatrix* pssm, PSIDiagnosticsResponse* diagnostics);
int32_t PSICreatePssm(const PSIMsa* msa, const PSIQuorlOptions* options, QuorlScoreBlk* block,
                      PSIMatrix* pssm);

// The matrix of target frequencies, one row of letter codes for each query position. A scaling
// factor other than 1 gives scores that many times finer.
int32_t PSICreatePssmFromFrequencyRatios(const uint8_t* query, uint32_t query_length,
                                         QuorlScoreBlk* block,
                                         const ScoreTable<double>& freq_ratios,
                                         double scaling_factor, PSIMatrix* pssm);

}  // namespace quorl
