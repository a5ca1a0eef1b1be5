// What records tell of a row that was collected from them (collected_rows.h).
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "align/editor/selection_records.h"

namespace quorl {

struct AlignNode;  // text_rows.h

// On physical maps some rows stand for work that is going on, not for letters.
enum class RowStatus : uint8_t { kNone, kMapping, kSequencing };

// A numbered part of a row: that work, or what belongs to one segment of the master.
struct RowBlock {
  int32_t left, right;  // columns, inclusive
  int32_t number;
  enum Edge : uint8_t { kNone, kRight, kLeft } edge = kNone;  // where the row's sequence ends
};

// Where a row has another letter than the master.
struct Mismatch {
  int32_t column;
  bool is_ambiguous;  // a code for several bases, which may be the same after all
};

struct RowRecord {
  ItemNumbers alignment = {};     // OBJ_SEQALIGN or OBJ_SEQHIST_ALIGN; zeros for a master
  ItemNumbers sequence = {};      // zeros when it can't be had
  uint32_t annotation = 0;        // item that has the alignment; 0 for the history of a sequence
  uint16_t order = 0, chain = 0;  // as in AlignData
  RowStatus status = RowStatus::kNone;
  bool goes_on_left = false, goes_on_right = false;  // the sequence, beyond what is aligned
  bool has_history = false;  // it was put together from others, or the master's history names it
  std::string clone_name = {};
  std::vector<RowBlock> blocks = {};
  std::vector<Mismatch> mismatches = {};
};

void describe_row(Bioseq* sequence, AlignNode& row);  // from the record of its sequence
// Gives it a block for each segment of a segmented master: in the master's own row where the
// segment lies, in others where the segment's sequence is aligned.
void make_blocks(AlignNode& row, const Bioseq* master);

}  // namespace quorl
