#include "search_core/composition/subject_residues.h"

#include <algorithm>

#include "search_core/engine/residue_codes.h"
#include "search_core/mask/mask_locations.h"

namespace quorl {
namespace {

constexpr double kMinFractionNearIdentical = 0.98;

bool s_TestNearIdentical(const QuorlCompo_Window& window, const uint8_t* subject,
                         const QuorlCompo_Alignment& match) {
  const uint8_t* query = window.query->residues.data + (match.query_start - window.query->origin);
  subject += match.subject_start - window.subject_range.begin;
  const int32_t length = match.query_end - match.query_start;
  int32_t identical = 0;
  for (int32_t i = 0; i < length; ++i) identical += query[i] == subject[i];
  return static_cast<double>(identical) / length >= kMinFractionNearIdentical;
}

}  // namespace

void SubjectResidues::take_protein(std::span<const uint8_t> letters, std::string* notes) {
  bytes_.assign(letters.size() + 2, 0);
  std::ranges::copy(letters, bytes_.begin() + 1);
  for (size_t i = 1; i <= letters.size(); ++i) {
    if (bytes_[i] != kResidueU) continue;
    bytes_[i] = kResidueX;
    *notes += "Selenocysteine (U) at position " + std::to_string(i) + " replaced by X\n";
  }
}

int32_t SubjectResidues::mask_low_complexity(const QuorlCompo_Window& window,
                                             const QuorlCompo_Alignment& match,
                                             bool may_be_near_identical) {
  uint8_t* letters = bytes_.data() + 1;
  const auto length = static_cast<int32_t>(bytes_.size()) - 2;
  if (may_be_near_identical && s_TestNearIdentical(window, letters, match)) return 0;
  SegParameters params = kSegProteinParameters;
  params.window = 10;
  params.locut = 1.8;
  params.hicut = 2.1;
  params.overlaps = true;
  QuorlSeqLoc* mask = nullptr;
  const int16_t status = SeqBufferSeg(letters, length, 0, &params, &mask, filter_);
  if (status == 0) Quorl_MaskTheResidues(letters, length, false, mask, false, 0);
  QuorlSeqLocFree(mask);
  return status;
}

}  // namespace quorl
