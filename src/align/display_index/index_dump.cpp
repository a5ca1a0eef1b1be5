#include "align/display_index/index_dump.h"

#include <algorithm>
#include <cstdio>

#include "align/display_index/queries.h"

namespace quorl {

namespace {

void print_numbers(const std::vector<int32_t>& numbers) {
  for (const int32_t number : numbers) std::printf("%d ", number);
}

void print_child(const SAIndex& index) {
  std::printf("\naligncoords: ");
  print_numbers(index.segments.aligncoords);
  int row = 0;
  for (const RowSegments& segments : index.segments.rows) {
    std::printf("\nSequence %d:", row++);
    print_numbers(segments.sect);
  }
}

void print_starts(const AMAlignIndex& index) {
  std::printf("Starts: ");
  if (index.arrangement == Arrangement::kSegmented) {
    std::printf("Segmented\n");
    return;
  }
  constexpr int32_t kNobody = -3;  // no child has the segment
  const int32_t children = int32_t(index.saps.size());
  for (int32_t segment = 0; segment < int32_t(index.lens.size()); ++segment) {
    std::vector<int32_t> starts(children);
    if (index.arrangement == Arrangement::kMerged) {
      for (int32_t child = 0; child < children; ++child)
        starts[child] = index.start(segment, child);
      const auto is_outside = [](int32_t start) { return start < 0; };
      if (std::ranges::all_of(starts, is_outside)) std::ranges::fill(starts, kNobody);
    }
    print_numbers(starts);
    std::printf("\n");
  }
}

// The segments in which a sequence has a row.
std::vector<int32_t> segments_of(const AMAlignIndex& index, const AMAlignDat& sequence) {
  std::vector<int32_t> segments;
  for (int32_t segment = 0; segment < int32_t(index.lens.size()); ++segment) {
    const auto takes_part = [&](const SeqAlign* child) {
      const auto place = std::ranges::find(index.saps, child) - index.saps.begin();
      if (index.arrangement == Arrangement::kMerged) return index.start(segment, place) >= 0;
      return std::ranges::any_of(index.rowsource, [&](const RowSource& row) {
        return row.slots[segment].child == int32_t(place);
      });
    };
    if (std::ranges::any_of(sequence.saps, takes_part)) segments.push_back(segment);
  }
  return segments;
}

void print_parent(SeqAlign* align, const AMAlignIndex& index) {
  if (align->type == ALIGN_PARTIAL) std::printf("SAT_PARTIAL\n");
  if (align->type == ALIGN_DISC) std::printf("SAT_MASTERSLAVE\n");
  const auto children = std::ranges::distance(each(children_of(align)));
  std::printf("Parent info:\nnumbsqs = %zu\nnumsaps = %td\nalnsaps = %zu\nnumseg = %zu\n",
              index.sequences.size(), children, index.saps.size(), index.lens.size());
  int number = 0;
  for (const AMAlignDat& sequence : index.sequences) {
    std::printf("Sequence %d: %zu saps\n", number++, sequence.saps.size());
  }
  print_starts(index);
  std::printf("\nTotal Length: %d \nAlignment Length: %d\n", AlnMgrGetAlnLength(align, true),
              AlnMgrGetAlnLength(align, false));
  if (!index.lens.empty()) {
    std::printf("lens: ");
    print_numbers(index.lens);
    std::printf("\naligncoords: ");
    print_numbers(index.aligncoords);
    std::printf("\n");
  }
  for (const AMAlignDat& sequence : index.sequences) {
    std::printf("Segments: ");
    print_numbers(segments_of(index, sequence));
    std::printf("\n");
  }
  if (!index.rowsource.empty()) std::printf("Rowsource arrays:\n");
  number = 1;
  for (const RowSource& row : index.rowsource) {
    std::printf("row %d  ", number++);
    for (const ChildRow& slot : row.slots) {
      std::printf("%d: %d   ", slot.child + 1, slot.row);  // children count from 1 here
    }
    std::printf("\n");
  }
}

}  // namespace

void am_print_seqalign_indexes(SeqAlign* aligns) {
  for (SeqAlign& align : each(aligns)) {
    if (const SAIndex* index = child_index(&align)) print_child(*index);
    if (const AMAlignIndex* index = parent_index(&align)) {
      print_parent(&align, *index);
      am_print_seqalign_indexes(children_of(&align));
    }
  }
  std::fflush(stdout);
}

}  // namespace quorl
