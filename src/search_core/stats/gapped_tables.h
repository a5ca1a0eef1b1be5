// Extreme-value parameters of gapped alignments. They cannot be computed; each row was measured
// once on random sequences. Both search engines read these tables.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace quorl {

inline constexpr int32_t kNoGaps = 32767;  // both costs of the ungapped row of a protein matrix

struct GappedParameters {
  int32_t open, extend;  // gap costs; a gap of k letters costs open + k * extend
  double Lambda, K, H;
  double alpha, beta;  // of the length adjustment
};

struct ProteinGapTable {
  std::string_view name;
  std::span<const GappedParameters> rows;  // the first is the ungapped one
  int32_t default_row;
  int32_t older_default_row;  // of the older engine
};

// For a reward and penalty without a common divisor.
struct NucleotideGapTable {
  int32_t reward, penalty;
  std::span<const GappedParameters> rows;  // a first row with costs 0 and 0 is the ungapped one
  int32_t default_open, default_extend;    // also the least costs for which no row is needed
  bool round_down;                         // the statistics hold for even scores only
};

std::span<const ProteinGapTable> protein_gap_tables();  // in the order in which messages list them
std::span<const NucleotideGapTable> nucleotide_gap_tables();

}  // namespace quorl
