#include "align/display_index/records.h"

#include <utility>

#include "align/display_index/shared_columns.h"

namespace quorl {

namespace {

enum : uint8_t { kChildIndex = 1, kParentIndex = 2 };

// The functions also tell these indexes from those of other kinds.
template <class Index>
bool free_as(AlignIndex* index) {
  delete static_cast<Index*>(index);
  return true;
}

template <class Index>
Index* index_as(const SeqAlign* align) {
  const bool is_it = align && align->saip && align->saip->freefunc == free_as<Index>;
  return is_it ? static_cast<Index*>(align->saip) : nullptr;
}

}  // namespace

SAIndex::SAIndex() : AlignIndex{kChildIndex, free_as<SAIndex>} {}
AMAlignIndex::AMAlignIndex() : AlignIndex{kParentIndex, free_as<AMAlignIndex>} {}

SAIndex* child_index(const SeqAlign* align) { return index_as<SAIndex>(align); }
AMAlignIndex* parent_index(const SeqAlign* align) {
  AMAlignIndex* index =
      align && align->segtype == SEGS_DISC ? index_as<AMAlignIndex>(align) : nullptr;
  // A neat index can list a chain that begins with a set.
  const bool is_of_chain = index && !index->saps.empty() && index->saps[0] == align;
  return is_of_chain ? nullptr : index;
}
AMAlignIndex* neat_index(const SeqAlign* align) {
  AMAlignIndex* index = index_as<AMAlignIndex>(align);
  return index && index->arrangement == Arrangement::kNeat ? index : nullptr;
}

void free_index(SeqAlign* align) { SeqAlignIndexFree(std::exchange(align->saip, nullptr)); }

void AMFreeAllIndexes(SeqAlign* align) {
  const bool is_parent = parent_index(align);
  for (SeqAlign& one : each(is_parent ? children_of(align) : align)) {
    leave_shared_columns(&one);
    free_index(&one);
  }
  if (is_parent) free_index(align);
}

}  // namespace quorl
