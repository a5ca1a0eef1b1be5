#include "align/display_index/shared_columns.h"

#include <utility>

#include "align/blocks/merged_columns.h"
#include "align/display_index/build.h"
#include "align/display_index/child_rows.h"
#include "align/segment_table.h"

namespace quorl {

void share_columns(const std::vector<SeqAlign*>& children) {
  if (children.size() < 2) return;
  const auto master_of = [](const SeqAlign* child) { return child_index(child)->master - 1; };
  const int master = master_of(children[0]);
  MergedColumns merged(SegmentTable(*dense_of(children[0])));
  for (size_t i = 1; i < children.size(); ++i) {
    const SegmentTable other(*dense_of(children[i]));
    if (!merged.add(master, other, master_of(children[i]))) return;
  }
  const SegmentTable table = merged.table();
  if (table.empty()) return;  // there are no residues

  // The merged rows are those of the first child, then those of the others without the master.
  int next = 0;
  for (SeqAlign* child : children) {
    std::vector<int> rows;
    for (int row = 0; row < child_rows(child); ++row) {
      const bool is_shared = child != children[0] && row == master_of(child);
      rows.push_back(is_shared ? master : next++);
    }
    SegmentTable own(*dense_of(child));
    table.only_rows(rows).store(dense_of(child));
    reindex_child(child);
    child_index(child)->own_segments = std::move(own);
  }
}

void leave_shared_columns(SeqAlign* child) {
  const SAIndex* index = child_index(child);
  if (!index || !index->own_segments) return;
  index->own_segments->store(dense_of(child));
  reindex_child(child);
}

}  // namespace quorl
