/*
 * Picks the scanner that was compiled for a table's template type, so that template lengths and
 * masks are constants in the scanning loop. The run-time type is compared with one compile-time
 * type after another until they match. The scanner then cuts each template's word out of the same
 * window of bases and leaves the lookup to the shared loop.
 */
#include "search_core/lookup/template_scan.h"

#include "search_core/lookup/word_scan.h"

namespace quorl {
namespace {

template <int32_t kType, bool kTwoTemplates>
int32_t scan_subject(const LookupTableWrap* lookup_wrap, const PackedBases& subject, int32_t start,
                     QuorlWordHit* offset_pairs, int32_t max_hits, int32_t* end_offset) {
  constexpr int32_t length = kWordTemplates[kType].length;
  constexpr uint32_t first = kWordTemplates[kType].care;
  // The bool counts as 0 or 1: with one template this repeats the first mask and goes unused.
  constexpr uint32_t second = kWordTemplates[kType + kTwoTemplates].care;
  return scan_packed<1 + kTwoTemplates, false>(
      LargeWords(*lookup_table<QuorlQGLookupTable>(lookup_wrap)), subject, {start, *end_offset, 1},
      false,
      [](uint64_t bases, int32_t i) {
        const uint64_t window = bases >> (64 - 2 * length);
        // The mark above the 24 word bits sends the lookup to the second template's lists.
        return i == 0 ? template_word<first>(window)
                      : template_word<second>(window) | LargeWords::kSecond;
      },
      offset_pairs, max_hits, end_offset);
}

template <int32_t kType = 1>
NaScanRoutine scan_of_type(int32_t type, bool two_templates) {
  if constexpr (kType < kTemplateTypes) {
    if (type != kType) return scan_of_type<kType + 1>(type, two_templates);
    // Coding templates may be followed by the other one of their size.
    if (kType % 2 == 1 && two_templates) return &scan_subject<kType, true>;
  }
  return &scan_subject<kType, false>;
}

}  // namespace

NaScanRoutine choose_template_scan(const QuorlQGLookupTable& table) {
  return scan_of_type(table.template_type, table.two_templates);
}

}  // namespace quorl
