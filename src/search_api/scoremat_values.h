// The lists of numbers in position-specific score matrices.
#pragma once

#include <cstdint>
#include <span>

#include "objects/score_matrix.h"

namespace quorl {

enum class ScorematList { kTooShort, kComplete, kTooLong };

// Calls visit(position, letter, value) for each pair of a position and one of `letters` letters, in
// the order of the record, as far as the list goes.
template <class Visit>
ScorematList visit_scoremat_values(const Pssm& pssm, int32_t letters, std::span<const double> list,
                                   Visit visit) {
  const int32_t outer = pssm.byRow ? letters : pssm.numColumns;
  const int32_t inner = pssm.byRow ? pssm.numColumns : letters;
  auto value = list.begin();
  for (int32_t i = 0; i < outer; ++i) {
    for (int32_t j = 0; j < inner; ++j, ++value) {
      if (value == list.end()) return ScorematList::kTooShort;
      pssm.byRow ? visit(j, i, *value) : visit(i, j, *value);
    }
  }
  return value == list.end() ? ScorematList::kComplete : ScorematList::kTooLong;
}

}  // namespace quorl
