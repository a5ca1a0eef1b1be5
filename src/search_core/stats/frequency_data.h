// What the protein matrices were made from: how often each pair of amino acids is aligned, and what
// follows from it.
#pragma once

#include <array>
#include <cstdint>

#include "search_core/stats/alphabet.h"

namespace quorl {

// By place in kAminoAcidOrder.
using AminoAcidFrequencies = std::array<double, kTrueAminoAcids>;
using JointProbabilities = std::array<AminoAcidFrequencies, kTrueAminoAcids>;

struct MatrixFrequencyData {
  JointProbabilities joint_probs;   // symmetric, sum 1
  AminoAcidFrequencies background;  // its row sums
};

// By exact name, such as "BLOSUM62"; null for any other.
const MatrixFrequencyData* find_frequency_data(const char* matrix);
bool Quorl_FrequencyDataIsAvailable(const char* matrix);

// These report an unknown matrix on standard error and give null or -1.
const AminoAcidFrequencies* Quorl_GetMatrixBackgroundFreq(const char* matrix);
int32_t Quorl_GetJointProbsForMatrix(JointProbabilities* probs, AminoAcidFrequencies* row_sums,
                                     AminoAcidFrequencies* column_sums, const char* matrix);

// How much more often two letters are aligned than by chance.
struct _PSIMatrixFrequencyRatios {
  std::array<std::array<double, kAminoAcidCodes>, kAminoAcidCodes> ratios;  // by letter codes
  int32_t bit_scale;  // scores are in units of 1 / bit_scale bit
};

// By exact name, also of the three scaled forms of BLOSUM62; null for any other.
const _PSIMatrixFrequencyRatios* find_frequency_ratios(const char* matrix);

}  // namespace quorl
