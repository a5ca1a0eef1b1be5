/*
 * Finds the statistics for a scoring matrix and a pair of gap costs by searching a fixed table for
 * an exact match. Nothing is interpolated, so costs without a row of their own are an error. The
 * caller gets either a filled block or a message; the other of the two stays as it was.
 */
#include "search_core/stats/pattern_statistics.h"

#include <cmath>

#include "search_core/stats/karlin.h"

namespace quorl {
namespace {

struct PatternStatistics {
  const char* matrix;
  int32_t gap_open, gap_extend;
  double Lambda, K, paramC;
};

// A pair of gap costs occurs only once for a matrix, so the order of the rows doesn't affect a
// result. paramC is the same in all rows of a matrix.
constexpr PatternStatistics kPatternStatistics[] = {
    {"BLOSUM62", 7, 2, 0.243, 0.032, 0.5},  {"BLOSUM62", 8, 2, 0.265, 0.046, 0.5},
    {"BLOSUM62", 9, 2, 0.285, 0.075, 0.5},  {"BLOSUM62", 10, 1, 0.25, 0.033, 0.5},
    {"BLOSUM62", 11, 1, 0.27, 0.047, 0.5},  {"BLOSUM62", 12, 1, 0.281, 0.057, 0.5},
    {"PAM30", 5, 2, 0.263, 0.077, 0.3},     {"PAM30", 6, 2, 0.292, 0.13, 0.3},
    {"PAM30", 7, 2, 0.306, 0.15, 0.3},      {"PAM30", 8, 1, 0.27, 0.07, 0.3},
    {"PAM30", 9, 1, 0.295, 0.13, 0.3},      {"PAM30", 10, 1, 0.309, 0.15, 0.3},
    {"PAM70", 6, 2, 0.269, 0.079, 0.35},    {"PAM70", 7, 2, 0.287, 0.095, 0.35},
    {"PAM70", 8, 2, 0.303, 0.13, 0.35},     {"PAM70", 9, 1, 0.269, 0.058, 0.35},
    {"PAM70", 10, 1, 0.291, 0.089, 0.35},   {"PAM70", 11, 1, 0.307, 0.13, 0.35},
    {"BLOSUM80", 6, 2, 0.271, 0.051, 0.4},  {"BLOSUM80", 7, 2, 0.295, 0.077, 0.4},
    {"BLOSUM80", 8, 2, 0.308, 0.089, 0.4},  {"BLOSUM80", 9, 1, 0.277, 0.046, 0.4},
    {"BLOSUM80", 10, 1, 0.3, 0.072, 0.4},   {"BLOSUM80", 11, 1, 0.314, 0.096, 0.4},
    {"BLOSUM45", 10, 3, 0.182, 0.029, 0.6}, {"BLOSUM45", 11, 3, 0.193, 0.037, 0.6},
    {"BLOSUM45", 12, 3, 0.203, 0.049, 0.6}, {"BLOSUM45", 12, 2, 0.177, 0.023, 0.6},
    {"BLOSUM45", 13, 3, 0.209, 0.057, 0.6}, {"BLOSUM45", 13, 2, 0.19, 0.032, 0.6},
    {"BLOSUM45", 14, 2, 0.199, 0.04, 0.6},  {"BLOSUM45", 15, 2, 0.206, 0.049, 0.6},
    {"BLOSUM45", 16, 1, 0.183, 0.024, 0.6}, {"BLOSUM45", 17, 1, 0.195, 0.034, 0.6},
    {"BLOSUM45", 18, 1, 0.202, 0.041, 0.6}, {"BLOSUM45", 19, 1, 0.209, 0.049, 0.6},
};

}  // namespace

int16_t find_pattern_statistics(const std::string& matrix, int32_t gap_open, int32_t gap_extend,
                                Quorl_KarlinBlk* block, std::string* problem) {
  // Tells the two failures apart. BLOSUM62 with costs 11 and 2 meets rows of its matrix but none
  // that fits, which gives -1; a name without rows gives -2.
  bool matrix_known = false;
  for (const PatternStatistics& row : kPatternStatistics) {
    // Compares the text, so upper and lower case differ.
    if (matrix != row.matrix) continue;
    matrix_known = true;
    if (row.gap_open != gap_open || row.gap_extend != gap_extend) continue;
    *block = {row.Lambda, row.K, std::log(row.K), 1.0, row.paramC};
    return 0;
  }
  *problem = matrix_known ? "The combination " + std::to_string(gap_open) +
                                " for gap opening cost and " + std::to_string(gap_extend) +
                                " for gap extension is not supported in PHI-QUORL with matrix " +
                                matrix + "\n"
                          : "Matrix " + matrix + " not allowed in PHI-QUORL\n";
  return matrix_known ? -1 : -2;
}

}  // namespace quorl
