/*
 * Checks the header of a profile file, lays a view over its words and copies score rows out of it.
 * The view may only be used after read_profile_file has returned true.
 */
#include "search_core/lookup/profile_file.h"

#include <algorithm>

#include "runtime/files/part_reader.h"

namespace quorl {

int32_t alphabet_size_of(std::span<const int32_t> file) {
  if (file.empty()) return 0;
  return file[0] == 7702 ? 26 : file[0] == 7703 ? 28 : 0;
}

ScoreRows ProfileFileView::read_rows(int32_t first, int32_t count, int32_t* to) const {
  const std::span<const int32_t> from = cells.subspan(cells_of(first), cells_of(count));
  const auto offset = static_cast<int64_t>((first_cell + cells_of(first)) * sizeof(int32_t));
  // Without a reader, or when reading fails, the rows come from the mapped file.
  if (!parts || !parts->read(offset, from.size_bytes(), to)) std::ranges::copy(from, to);
  return ScoreRows(to, static_cast<size_t>(alphabet_size));
}

bool read_profile_file(const QuorlProfileDbInfo& info, ProfileFileView* view) {
  constexpr size_t first_start = 2;
  const std::span<const int32_t> file = info.profile_file;
  view->alphabet_size = alphabet_size_of(file);
  if (view->alphabet_size == 0 || file.size() <= first_start || file[1] < 0) return false;
  // One more than the profiles, as the total length stands behind their starts.
  const size_t start_count = static_cast<size_t>(file[1]) + 1;
  if (file.size() < first_start + start_count) return false;
  view->starts = file.subspan(first_start, start_count);
  view->first_cell = first_start + start_count;
  view->cells = file.subspan(view->first_cell);
  view->parts = info.profile_parts;
  // Starts that are in order from zero or above make the total length non-negative too, so its
  // conversion to a size cannot wrap.
  return view->starts.front() >= 0 && std::ranges::is_sorted(view->starts) &&
         view->cells_of(view->total_length()) <= view->cells.size();
}

}  // namespace quorl
