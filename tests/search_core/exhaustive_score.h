// The best scores of two sequences by the textbook recurrences, which look at every alignment.
// Slow, and plain enough to be believed.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "search_core/stats/standard_matrices.h"

namespace quorl::testing {

struct GapCosts {
  int open, extend;
};

inline int blosum62(char a, char b) { return ZORVSM_GetScore(&ZORVSM_Blosum62, a, b); }

enum class Alignment {
  kLocal,      // from anywhere to anywhere
  kExtension,  // from the first letters of both sequences to anywhere
};

template <class Letters, class PairScore>
int exhaustive_score(const Letters& a, const Letters& b, PairScore pair, GapCosts gap,
                     Alignment kind = Alignment::kLocal) {
  constexpr int kNever = -1000000;
  const bool local = kind == Alignment::kLocal;
  const int first_gap = gap.open + gap.extend;
  std::vector<int> row(b.size() + 1, 0), gap_in_b(b.size() + 1, kNever);
  for (size_t j = 1; j <= b.size() && !local; ++j) {
    row[j] = -gap.open - gap.extend * static_cast<int>(j);
  }
  int best = 0;
  for (size_t i = 1; i <= a.size(); ++i) {
    int diagonal = row[0];
    int gap_in_a = kNever;
    if (!local) row[0] = -gap.open - gap.extend * static_cast<int>(i);
    for (size_t j = 1; j <= b.size(); ++j) {
      gap_in_b[j] = std::max(gap_in_b[j] - gap.extend, row[j] - first_gap);
      gap_in_a = std::max(gap_in_a - gap.extend, row[j - 1] - first_gap);
      const int aligned = diagonal + pair(a[i - 1], b[j - 1]);
      diagonal = row[j];
      row[j] = std::max({aligned, gap_in_a, gap_in_b[j]});
      if (local) row[j] = std::max(row[j], 0);
      best = std::max(best, row[j]);
    }
  }
  return best;
}

}  // namespace quorl::testing
