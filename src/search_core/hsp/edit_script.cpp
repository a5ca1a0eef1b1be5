/*
 * Builds, copies and joins edit scripts, and manages the chunks for traceback bytes. Preliminary
 * blocks grow run by run and are then joined into one script of fixed size, in a single
 * allocation.
 */
#include "search_core/hsp/edit_script.h"

#include <algorithm>

#include "search_core/engine/memory.h"

namespace quorl {

// The record and its two arrays are one block.
GapEditScript* GapEditScriptNew(int32_t size) {
  if (size < 1) return nullptr;
  const size_t runs = static_cast<size_t>(size);
  auto* block = core_array<std::byte>(sizeof(GapEditScript) + 2 * runs * sizeof(int32_t));
  auto* script = reinterpret_cast<GapEditScript*>(block);
  // With 3 runs, the kinds follow the record directly and the lengths start 12 bytes after them.
  // One free() releases everything, so neither array may be freed by itself.
  script->ops = reinterpret_cast<int32_t*>(script + 1);
  script->counts = script->ops + runs;
  script->size = size;
  return script;
}

GapEditScript* GapEditScriptDelete(GapEditScript* script) {
  std::free(script);
  return nullptr;
}

GapEditScript* GapEditScriptDup(const GapEditScript* script) {
  if (!script) return nullptr;
  GapEditScript* copy = GapEditScriptNew(script->size);
  GapEditScriptPartialCopy(copy, 0, script, 0, script->size - 1);
  return copy;
}

int GapEditScriptPartialCopy(GapEditScript* destination, int32_t offset,
                             const GapEditScript* source, int32_t start, int32_t stop) {
  if (!destination || !source) return -1;
  // Copying runs 2 to 4 is 3 runs, which at offset 1 need a destination of at least 4. The range
  // must lie within the source.
  const int32_t count = stop - start + 1;
  if (destination->size < offset + count) return -1;
  std::copy_n(source->ops + start, count, destination->ops + offset);
  std::copy_n(source->counts + start, count, destination->counts + offset);
  return 0;
}

GapPrelimEditBlock* GapPrelimEditBlockNew() {
  auto* block = new GapPrelimEditBlock;
  block->edit_ops.reserve(200);
  return block;
}

GapPrelimEditBlock* GapPrelimEditBlockFree(GapPrelimEditBlock* block) {
  delete block;
  return nullptr;
}

void GapPrelimEditBlockReset(GapPrelimEditBlock* block) { block->edit_ops.clear(); }

void GapPrelimEditBlockAppend(GapPrelimEditBlock* destination, const GapPrelimEditBlock* source) {
  for (const GapPrelimEditOp& run : source->edit_ops) {
    // Adding run by run merges equal kinds where the blocks meet. The two blocks must differ, as
    // adding may move the vector that is being read.
    GapPrelimEditBlockAdd(destination, run.op, run.count);
  }
}

GapEditScript* Quorl_PrelimEditBlockToGapEditScript(const GapPrelimEditBlock* left,
                                                    const GapPrelimEditBlock* right) {
  if (!left || !right) return nullptr;
  const std::vector<GapPrelimEditOp>& before = left->edit_ops;
  const std::vector<GapPrelimEditOp>& after = right->edit_ops;
  // The last run of either block touches the start point. Left {Sub 10} and right {Sub 4, Ins 2,
  // Sub 7} give Sub 17, Ins 2, Sub 4. Two empty blocks both report OpNone, which must not count as
  // a match.
  const bool merge = !before.empty() && left->last_op() == right->last_op();
  GapEditScript* script =
      GapEditScriptNew(static_cast<int32_t>(before.size() + after.size()) - (merge ? 1 : 0));
  if (!script) return nullptr;
  int32_t at = 0;
  for (const GapPrelimEditOp& run : before) {
    script->ops[at] = run.op;
    script->counts[at++] = run.count;
  }
  if (merge) script->counts[at - 1] += after.back().count;
  for (auto run = after.rbegin() + (merge ? 1 : 0); run != after.rend(); ++run) {
    script->ops[at] = run->op;
    script->counts[at++] = run->count;
  }
  return script;
}

void GapStateList::advance(size_t needed) {
  constexpr size_t kFirstChunk = 1 << 16;
  constexpr size_t kLargeChunk = 1 << 21;
  while (current_ < chunks_.size() && chunks_[current_].room() < needed) ++current_;
  if (current_ == chunks_.size()) {
    const size_t next =
        chunks_.empty() ? kFirstChunk : std::min(2 * chunks_.back().length, kLargeChunk);
    // After a chunk of 65536 bytes, a need of 150000 gets 200000, as doubling gives only 131072.
    // Pieces handed out before stay where they are, since only the chunk records move when the
    // vector grows.
    const size_t length = std::max(needed + needed / 3, next);
    chunks_.push_back({length, 0, std::make_unique_for_overwrite<uint8_t[]>(length)});
  }
}

void GapStateList::purge() {
  // Pieces handed out earlier will be overwritten from here on.
  for (Chunk& chunk : chunks_) chunk.used = 0;
  current_ = 0;
}

}  // namespace quorl
