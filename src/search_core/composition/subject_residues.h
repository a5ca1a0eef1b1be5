// The letters of a subject as realignment reads them: a copy whose low-complexity stretches are
// masked, between two bytes that can be read too.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "search_core/composition/realign.h"
#include "search_core/mask/seg.h"

namespace quorl {

class SubjectResidues {
 public:
  explicit SubjectResidues(SegForm filter = SegForm::kNewerEngine) : filter_(filter) {}

  // Takes a whole protein. Selenocysteines become X.
  void take_protein(std::span<const uint8_t> letters);
  // Takes a translation; its first and its last byte are the spare ones.
  void take_translation(std::vector<uint8_t> translation) { bytes_ = std::move(translation); }

  QuorlCompo_Residues letters() const {
    return {bytes_.data() + 1, static_cast<int32_t>(bytes_.size()) - 2};
  }
  // Masks them unless the match, without gaps, pairs almost only equal letters, which counts only
  // where it `may_be_near_identical`. 0, or a failure.
  int32_t mask_low_complexity(const QuorlCompo_Window& window, const QuorlCompo_Alignment& match,
                              bool may_be_near_identical);

 private:
  SegForm filter_;
  std::vector<uint8_t> bytes_{0, 0};
};

}  // namespace quorl
