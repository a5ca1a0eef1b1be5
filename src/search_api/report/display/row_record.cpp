/*
 * Fills the record of a row from its sequence and from the master. describe_row() notes identity,
 * clone name and whether the sequence goes on beyond the row. make_blocks() walks the segments of
 * a segmented master and uses segments_of() and columns_of() to find the columns where each one is
 * aligned.
 */
#include "search_api/report/display/row_record.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "objects/descriptor.h"
#include "objects/organism.h"
#include "objects/registry_hooks.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "runtime/record.h"
#include "search_api/report/display/row_access.h"
#include "seqaccess/gather/visitor.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// The first clone that descriptors name; empty for none.
std::string_view clone_in(const SeqDescr* descriptors) {
  constexpr std::string_view kModifier = "clone=";
  for (const SeqDescr& descriptor : each(descriptors)) {
    if (descriptor.choice == DESCR_SOURCE) {
      for (const SubSource& source : each(record_of<BioSource>(&descriptor)->subtype)) {
        if (source.subtype == SUBSOURCE_CLONE && source.name) return source.name;
      }
    } else if (descriptor.choice == DESCR_ORG) {
      for (const ValNode& modifier : each(record_of<OrgRef>(&descriptor)->mod)) {
        const std::string_view text = record_of<char>(&modifier);
        // Of an organism's modifiers only those that begin with "clone=" count, and the name is
        // what follows it.
        if (text.starts_with(kModifier)) return text.substr(kModifier.size());
      }
    }
  }
  return {};
}

// Looks through the whole entry that holds the sequence, not just its own descriptors. The first
// name found stays, and it is copied because the view points into the records.
std::string clone_of(const Bioseq* sequence) {
  std::string_view name;
  const auto look = [&name](const auto& record) {
    if (name.empty()) name = clone_in(record.descr);
  };
  walk_entry(top_entry_of(sequence), look, look);
  return std::string(name);
}

// Numbers what is aligned of the positions from..to.
void make_one_block(AlignNode& row, const std::vector<AlignSeg>& segments, int32_t from, int32_t to,
                    int32_t number) {
  // The block spans the aligned segments that overlap from..to, including gaps between them. If
  // none does, right stays -1 and no block is added.
  int32_t left = INT32_MAX, right = -1;
  for (const AlignSeg& segment : segments) {
    if (segment.kind != AlignSeg::kAligned || segment.to < from || segment.from > to) continue;
    const FeatInterval columns = columns_of(row, segment, from, to);
    left = std::min(left, columns.from);
    right = std::max(right, columns.to);
  }
  if (right < 0) return;
  RowBlock& block = row.record.blocks.emplace_back(RowBlock{left, right, number});
  // The edge is marked on the side with the highest aligned positions, which is the left one in a
  // reversed row.
  if (row.sequence.reversed()) {
    if (left == row.column) block.edge = RowBlock::kLeft;
  } else if (right == row.end_column() - 1) {
    block.edge = RowBlock::kRight;
  }
}

}  // namespace

void describe_row(Bioseq* sequence, AlignNode& row) {
  const AlignedRow& aligned = row.sequence;
  RowRecord& record = row.record;
  // The item numbers are read from the index right below, so they have to be assigned first.
  number_items(sequence);
  record.sequence = {sequence->index.entity_id, sequence->index.item_id, OBJ_BIOSEQ};
  // A value that was set earlier from the master's history must survive.
  record.has_history |= sequence->hist && sequence->hist->assembly;
  if (aligned.id->choice == SEQID_KX) record.clone_name = clone_of(sequence);
  record.goes_on_left = aligned.from > 0;
  record.goes_on_right = aligned.to < sequence->length - 1;
  // The two were found by position. For 10..99 of a sequence of 100 it goes on before 10, which a
  // reversed row shows on the right.
  if (aligned.reversed()) std::swap(record.goes_on_left, record.goes_on_right);
}

void make_blocks(AlignNode& row, const Bioseq* master) {
  if (master->repr != REPR_SEG) return;
  const bool is_master = SeqIdForSameBioseq(row.sequence.id, master->id);
  const std::vector<AlignSeg> segments = segments_of(row);
  int32_t number = 0, next = 0;
  for (const SeqLoc& segment : each(sequence_segments(master))) {
    // Segments without a block in this row count too, so a number means the same segment in all
    // rows.
    ++number;
    const int32_t first = next;
    // A negative length counts as zero, so the start of later segments doesn't move back.
    next += std::max(SeqLocLen(&segment), 0);
    if (is_master) {
      make_one_block(row, segments, first, next - 1, number);
    } else if (SeqIdForSameBioseq(SeqLocId(&segment), row.sequence.id)) {
      make_one_block(row, segments, SeqLocStart(&segment), SeqLocStop(&segment), number);
    }
  }
}

}  // namespace quorl
