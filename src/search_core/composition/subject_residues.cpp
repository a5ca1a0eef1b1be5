#include "search_core/composition/subject_residues.h"

#include <algorithm>
#include <array>
#include <functional>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <utility>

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

int16_t mask_letters(std::span<uint8_t> letters, SegForm filter) {
  SegParameters params = kSegProteinParameters;
  params.window = 10;
  params.locut = 1.8;
  params.hicut = 2.1;
  params.overlaps = true;
  const auto length = static_cast<int32_t>(letters.size());
  QuorlSeqLoc* mask = nullptr;
  const int16_t status = SeqBufferSeg(letters.data(), length, 0, &params, &mask, filter);
  if (status == 0) Quorl_MaskTheResidues(letters.data(), length, false, mask, false, 0);
  QuorlSeqLocFree(mask);
  return status;
}

// What became of the subjects that were masked lately. The queries and rounds of a run find much
// the same ones.
class MaskedSubjects {
 public:
  int16_t mask(std::span<uint8_t> letters, SegForm filter) {
    const std::string_view text(reinterpret_cast<const char*>(letters.data()), letters.size());
    Subject& place = places_[std::hash<std::string_view>()(text) % places_.size()];
    {
      const std::lock_guard hold(lock_);
      if (place.filter == filter && place.letters == text) {
        std::ranges::copy(place.masked, letters.begin());
        return 0;
      }
    }
    std::string before(text);
    if (const int16_t status = mask_letters(letters, filter)) return status;
    std::string after(text);
    const std::lock_guard hold(lock_);
    place = {filter, std::move(before), std::move(after)};
    return 0;
  }

 private:
  struct Subject {
    SegForm filter{};
    std::string letters, masked;
  };
  std::array<Subject, 4096> places_;
  std::mutex lock_;
};

}  // namespace

void SubjectResidues::take_protein(std::span<const uint8_t> letters) {
  bytes_.assign(1, 0);
  bytes_.insert(bytes_.end(), letters.begin(), letters.end());
  bytes_.push_back(0);
  std::ranges::replace(bytes_, kResidueU, kResidueX);
}

int32_t SubjectResidues::mask_low_complexity(const QuorlCompo_Window& window,
                                             const QuorlCompo_Alignment& match,
                                             bool may_be_near_identical) {
  if (!window.is_masked) return 0;
  const std::span<uint8_t> letters(bytes_.data() + 1, bytes_.size() - 2);
  if (may_be_near_identical && s_TestNearIdentical(window, letters.data(), match)) return 0;
  // Never destroyed: a fatal message ends the program while other threads still search.
  static MaskedSubjects& masked = *new MaskedSubjects;
  return masked.mask(letters, filter_);
}

}  // namespace quorl
