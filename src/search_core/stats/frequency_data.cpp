/*
 * Builds frequency tables for BLOSUM and PAM matrices at compile time and finds them by name.
 * expand unpacks a triangle of joint probabilities and sums its rows into background frequencies;
 * derive_ratios divides the joint values by the products of these backgrounds, for every pair of
 * letter codes except the gap. kMatrices ties each name to its tables, and the lookups that return
 * pointers point into these constants, so callers must not free them.
 */
#include "search_core/stats/frequency_data.h"

#include <cstdio>
#include <string_view>

#include "search_core/stats/joint_probabilities.h"

namespace quorl {
namespace {

constexpr MatrixFrequencyData expand(const JointTriangle& triangle) {
  MatrixFrequencyData data{};
  size_t next = 0;
  for (int i = 0; i < kTrueAminoAcids; ++i) {
    // The triangle is stored row by row up to the diagonal, so pair (2, 1) is value 4. Both halves
    // are filled, since the sums below run over full rows.
    for (int j = 0; j <= i; ++j) {
      data.joint_probs[i][j] = data.joint_probs[j][i] = triangle[next++] / 100000;
    }
  }
  for (int i = 0; i < kTrueAminoAcids; ++i) {
    for (double p : data.joint_probs[i]) data.background[i] += p;
  }
  return data;
}

// The amino acids that a letter can stand for, as places in kAminoAcidOrder.
struct Members {
  int first = -1;
  int second = -1;
};
// B gives places 3 and 2, for D and N; A gives 0 and -1. For the gap, X, U, O and the stop both
// places are -1.
constexpr Members members_of(uint8_t letter) {
  constexpr auto pair = [](char a, char b) {
    return Members{kResiduePlace[protein_code(a)], kResiduePlace[protein_code(b)]};
  };
  if (letter == kResidueB) return pair('D', 'N');
  if (letter == kResidueZ) return pair('E', 'Q');
  if (letter == kResidueJ) return pair('I', 'L');
  return {kResiduePlace[letter], -1};
}

// Of letters that stand for no amino acid.
constexpr double kUnknownRatio = 0.75;  // X, U and O
constexpr double kStopAgainstStop = 1.333;

constexpr _PSIMatrixFrequencyRatios derive_ratios(const MatrixFrequencyData& data,
                                                  double stop_ratio, int32_t bit_scale,
                                                  double multiplier = 1) {
  // Row and column 0, the gap, keep the ratio 0, since both loops start at 1.
  _PSIMatrixFrequencyRatios table{{}, bit_scale};
  for (uint8_t a = 1; a < kAminoAcidCodes; ++a) {
    for (uint8_t b = 1; b < kAminoAcidCodes; ++b) {
      const Members rows = members_of(a);
      const Members columns = members_of(b);
      double ratio = kUnknownRatio;
      // Tested first because the stop has no place among the amino acids and would otherwise get
      // the ratio for unknown letters. A stop against X therefore gets stop_ratio as well.
      if (a == kResidueStop || b == kResidueStop) {
        ratio = a == b ? kStopAgainstStop : stop_ratio;
      } else if (rows.first >= 0 && columns.first >= 0) {
        double joint = 0;
        double row_sum = 0;
        double column_sum = 0;
        // A letter for two amino acids counts as their union, so both backgrounds are added up,
        // and all joint values between the members of the two letters.
        for (int i : {rows.first, rows.second}) {
          if (i >= 0) row_sum += data.background[i];
        }
        for (int j : {columns.first, columns.second}) {
          if (j < 0) continue;
          column_sum += data.background[j];
          for (int i : {rows.first, rows.second}) {
            if (i >= 0) joint += data.joint_probs[i][j];
          }
        }
        // 1 means that the pair occurs as often as chance predicts. A joint value of 0.004 with
        // sums of 0.1 and 0.05 gives 0.8.
        ratio = joint / (row_sum * column_sum);
      }
      // The multiplier also applies to the fixed ratios: with 0.9666, the 0.75 of unknown letters
      // becomes 0.725.
      table.ratios[a][b] = ratio * multiplier;
    }
  }
  return table;
}

constexpr MatrixFrequencyData kBlosum45 = expand(kBlosum45Joint);
constexpr MatrixFrequencyData kBlosum50 = expand(kBlosum50Joint);
constexpr MatrixFrequencyData kBlosum62 = expand(kBlosum62Joint);
constexpr MatrixFrequencyData kBlosum80 = expand(kBlosum80Joint);
constexpr MatrixFrequencyData kBlosum90 = expand(kBlosum90Joint);
constexpr MatrixFrequencyData kPam30 = expand(kPam30Joint);
constexpr MatrixFrequencyData kPam70 = expand(kPam70Joint);
constexpr MatrixFrequencyData kPam250 = expand(kPam250Joint);

// Stored profiles depend on these bit scales, also on those of BLOSUM50 and PAM250, whose scores
// are in thirds of a bit.
constexpr _PSIMatrixFrequencyRatios kBlosum45Ratios = derive_ratios(kBlosum45, 0.29, 3);
constexpr _PSIMatrixFrequencyRatios kBlosum50Ratios = derive_ratios(kBlosum50, 0.29, 2);
constexpr _PSIMatrixFrequencyRatios kBlosum62Ratios = derive_ratios(kBlosum62, 0.25, 2);
constexpr _PSIMatrixFrequencyRatios kBlosum62A = derive_ratios(kBlosum62, 0.25, 2, 0.9666);
constexpr _PSIMatrixFrequencyRatios kBlosum62B = derive_ratios(kBlosum62, 0.25, 2, 0.9344);
constexpr _PSIMatrixFrequencyRatios kBlosum80Ratios = derive_ratios(kBlosum80, 0.14, 2);
constexpr _PSIMatrixFrequencyRatios kBlosum90Ratios = derive_ratios(kBlosum90, 0.12, 2);
constexpr _PSIMatrixFrequencyRatios kPam30Ratios = derive_ratios(kPam30, 0.003, 2);
constexpr _PSIMatrixFrequencyRatios kPam70Ratios = derive_ratios(kPam70, 0.02, 2);
constexpr _PSIMatrixFrequencyRatios kPam250Ratios = derive_ratios(kPam250, 0.17, 2);

struct Entry {
  std::string_view name;
  const _PSIMatrixFrequencyRatios* ratios;
  const MatrixFrequencyData* data;  // null for the scaled forms
};
// The BLOSUM62_20 names have ratios but no joint probabilities, so find_frequency_ratios succeeds
// for them while find_frequency_data returns null.
constexpr Entry kMatrices[] = {
    {"BLOSUM62", &kBlosum62Ratios, &kBlosum62}, {"BLOSUM62_20", &kBlosum62Ratios, nullptr},
    {"BLOSUM62_20A", &kBlosum62A, nullptr},     {"BLOSUM62_20B", &kBlosum62B, nullptr},
    {"BLOSUM45", &kBlosum45Ratios, &kBlosum45}, {"BLOSUM50", &kBlosum50Ratios, &kBlosum50},
    {"BLOSUM80", &kBlosum80Ratios, &kBlosum80}, {"BLOSUM90", &kBlosum90Ratios, &kBlosum90},
    {"PAM30", &kPam30Ratios, &kPam30},          {"PAM70", &kPam70Ratios, &kPam70},
    {"PAM250", &kPam250Ratios, &kPam250},
};

const Entry* find_entry(const char* matrix) {
  for (const Entry& entry : kMatrices) {
    // The name must match exactly, including case. Null is tested first because it cannot be
    // compared as a string.
    if (matrix && entry.name == matrix) return &entry;
  }
  return nullptr;
}

const MatrixFrequencyData* find_or_report(const char* matrix) {
  const MatrixFrequencyData* data = find_frequency_data(matrix);
  // Reached for unknown names and for the scaled forms alike. A null name is printed as an empty
  // string, as %s must not be given null.
  if (!data) {
    std::fprintf(stderr, "matrix %s is not supported for RE based adjustment\n",
                 matrix ? matrix : "");
  }
  return data;
}

}  // namespace

const MatrixFrequencyData* find_frequency_data(const char* matrix) {
  const Entry* entry = find_entry(matrix);
  return entry ? entry->data : nullptr;
}

// The pointer turns into true when there are joint probabilities, so BLOSUM62_20 gives false.
bool Quorl_FrequencyDataIsAvailable(const char* matrix) { return find_frequency_data(matrix); }

const AminoAcidFrequencies* Quorl_GetMatrixBackgroundFreq(const char* matrix) {
  const MatrixFrequencyData* data = find_or_report(matrix);
  return data ? &data->background : nullptr;
}

int32_t Quorl_GetJointProbsForMatrix(JointProbabilities* probs, AminoAcidFrequencies* row_sums,
                                     AminoAcidFrequencies* column_sums, const char* matrix) {
  const MatrixFrequencyData* data = find_or_report(matrix);
  // The three outputs are left untouched in this case.
  if (!data) return -1;
  *probs = data->joint_probs;
  *row_sums = *column_sums = data->background;  // the table is symmetric
  return 0;
}

// Unlike the two functions above, this prints nothing for an unknown name, so the caller has to
// handle null.
const _PSIMatrixFrequencyRatios* find_frequency_ratios(const char* matrix) {
  const Entry* entry = find_entry(matrix);
  return entry ? entry->ratios : nullptr;
}

}  // namespace quorl
