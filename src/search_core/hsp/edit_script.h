// Edit scripts: how two sequences are aligned, as runs of pairs, gaps and frame shifts.
//
// The aligners collect operations into preliminary blocks while they walk an alignment back; two
// such blocks, left and right of the start point, become the script that an HSP owns.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace quorl {

// The kinds of operation, seen from the first sequence: the query, or in out-of-frame alignments
// the protein, whose partner is the translated sequence. A kind from 1 to 5 moves the translated
// sequence by (kind - 3) nucleotides more than a codon.
enum GapAlignOpType : int32_t {
  OpDel = 0,         // subject letters against gaps in the query
  OpShiftBack2 = 1,  // frame shifts of the translated sequence, in nucleotides
  OpShiftBack1 = 2,
  OpSub = 3,  // aligned pairs
  OpShiftFwd1 = 4,
  OpShiftFwd2 = 5,
  OpIns = 6,       // query letters against gaps in the subject
  OpDeclined = 7,  // pairs that stay unaligned; only in alignments of the older engine
  OpNone = 8,      // no operation yet; never in a script
};

struct GapEditScript {
  int32_t* ops;     // kind of each run, a GapAlignOpType
  int32_t* counts;  // length of each run in letters, pairs or codons
  int32_t size;     // number of runs, at least 1
};

GapEditScript* GapEditScriptNew(int32_t size);  // all runs zero; null when size < 1
GapEditScript* GapEditScriptDelete(GapEditScript* script);
GapEditScript* GapEditScriptDup(const GapEditScript* script);
// Copies the runs start..stop, both included, to the destination's runs from `offset` on. -1 when
// they do not fit.
int GapEditScriptPartialCopy(GapEditScript* destination, int32_t offset,
                             const GapEditScript* source, int32_t start, int32_t stop);

struct GapPrelimEditOp {
  int32_t op;  // a GapAlignOpType
  int32_t count;
};

// Runs in the order in which an aligner found them.
struct GapPrelimEditBlock {
  std::vector<GapPrelimEditOp> edit_ops;

  int32_t last_op() const { return edit_ops.empty() ? OpNone : edit_ops.back().op; }
};

GapPrelimEditBlock* GapPrelimEditBlockNew();
GapPrelimEditBlock* GapPrelimEditBlockFree(GapPrelimEditBlock* block);
void GapPrelimEditBlockReset(GapPrelimEditBlock* block);  // empties it and keeps its room
void GapPrelimEditBlockAppend(GapPrelimEditBlock* destination, const GapPrelimEditBlock* source);

// Adds `count` operations, to the last run when that is of the same kind.
inline void GapPrelimEditBlockAdd(GapPrelimEditBlock* block, int32_t op, int32_t count) {
  if (count == 0) return;
  if (block->last_op() == op) {
    block->edit_ops.back().count += count;
  } else {
    block->edit_ops.push_back({op, count});
  }
}

// Joins the halves of an alignment. The left block is in alignment order, the right one reversed;
// runs of one kind that meet at the start point become one. Null when there is no run at all.
GapEditScript* Quorl_PrelimEditBlockToGapEditScript(const GapPrelimEditBlock* left,
                                                    const GapPrelimEditBlock* right);

// The traceback bytes of the dynamic-programming aligners: large chunks that are emptied, never
// freed, between alignments.
class GapStateList {
 public:
  // Room for at least `needed` bytes in one piece; take() hands out the part that was used.
  uint8_t* reserve(size_t needed) {
    if (current_ == chunks_.size() || chunks_[current_].room() < needed) [[unlikely]]
      advance(needed);
    return chunks_[current_].state_array.get() + chunks_[current_].used;
  }
  void take(size_t used) { chunks_[current_].used += used; }
  void purge();

 private:
  struct Chunk {
    size_t length;
    size_t used;
    std::unique_ptr<uint8_t[]> state_array;

    size_t room() const { return length - used; }
  };
  void advance(size_t needed);  // to a chunk with as much room

  std::vector<Chunk> chunks_;
  size_t current_ = 0;  // the chunk of the last reserve()
};

}  // namespace quorl
