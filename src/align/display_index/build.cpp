/*
 * Builds the indexes that display works on, and frees them when an arrangement fails. Raw
 * alignments pass through normalise, which turns them into a set of dense children with an index
 * each; arranged then makes rows and strands alike, lists the children by sequence, lays out the
 * columns and tells each child its parent. Reindexing and indexed chains skip the conversion and
 * enter at arranged. The light form stops after normalise and lists the children without columns.
 */
#include "align/display_index/build.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <utility>

#include "align/display_index/arrange.h"
#include "align/display_index/child_rows.h"
#include "align/display_index/shared_columns.h"
#include "align/index/flatten.h"
#include "objects/ids/seqid.h"
#include "runtime/lists/heap_sort.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// Without the alignments behind it.
template <class Index>
bool index_alone(SeqAlign* align, Index index) {
  // The rest of the chain is set aside so that indexing sees this alignment alone. It is hung on
  // again at the end of whatever chain is there afterwards, not directly behind the alignment, so
  // records that indexing linked in are not lost.
  SeqAlign* next = std::exchange(align->next, nullptr);
  const bool indexed = index(align);
  SeqAlign** end = &align->next;
  while (*end) end = &(*end)->next;
  *end = next;
  return indexed;
}

bool index_child(SeqAlign* align) {
  // The old index goes first, so a failure leaves the alignment with none, not with an outdated
  // one.
  free_index(align);
  if (align->segtype != SEGS_DENSEG || !align->segs || !is_sound(*dense_of(align))) {
    return false;
  }
  fill_strands(dense_of(align));
  auto* index = new SAIndex;
  index->segments = index_segments(*dense_of(align));
  align->saip = index;
  return true;
}

// The rows of a child that belong to the rows of another one; none unless both have the same
// sequences, each once.
std::vector<int> rows_like(const SeqAlign* other, const SeqAlign* child) {
  std::vector<int> rows;
  for (const SeqId& id : each(dense_of(other)->ids)) {
    // AlnMgrContainsID counts rows from 1 and gives 0 for none. For sequences A, B and a child
    // with B, A the result is 1, 0.
    const int row = AlnMgrContainsID(child, &id) - 1;
    if (row < 0 || std::ranges::find(rows, row) != rows.end()) return {};
    rows.push_back(row);
  }
  // The count catches a child that has further rows besides the shared ones.
  return child_rows(child) == int32_t(rows.size()) ? rows : std::vector<int>();
}

// Children may have their rows in another order than the first one, or begin at the other end.
// Neither says anything about the sequences: they get its order, and run like those before them.
void turn_alike(SeqAlign* children) {
  std::vector<SeqAlign*> waiting;
  for (SeqAlign& child : each(children)) {
    const std::vector<int> rows = rows_like(children, &child);
    if (rows.empty()) continue;
    waiting.push_back(&child);
    // Rising numbers mean that the child already has the order of the first one.
    if (std::ranges::is_sorted(rows)) continue;
    // The table is reordered first and the ids are replaced after it, so both agree again before
    // the index is rebuilt from them.
    SegmentTable(*dense_of(&child)).only_rows(rows).store(dense_of(&child));
    SeqIdSetFree(std::exchange(dense_of(&child)->ids, SeqIdSetDup(dense_of(children)->ids)));
    index_child(&child);
  }
  // The strands that the settled children agree on, by row. The first child sets them, and each
  // later one may add rows that had only gaps so far. Passes are repeated until one settles
  // nobody, since a child may have to wait for another that shares a row with it.
  std::vector<uint8_t> strands(size_t(child_rows(children)), STRAND_UNKNOWN);
  // False while none of its rows has a strand to follow.
  const auto runs_alike = [&](SeqAlign* child) {
    SegmentTable table(*dense_of(child));
    int alike = 0, turned = 0;
    for (int row = 0; row < table.rows(); ++row) {
      if (strands[row] == STRAND_UNKNOWN || table.range(row).empty()) continue;
      ++((strands[row] == STRAND_MINUS) == table.is_minus(row) ? alike : turned);
    }
    if (child != children && alike + turned == 0) return false;
    // Turned only if every comparable row disagrees. Against plus, minus a child with minus, plus
    // is reversed; one with plus, plus disagrees in a single row, which reversing would only swap
    // for the other, so it stays.
    if (turned > 0 && alike == 0) {
      table.reverse();
      table.store(dense_of(child));
      index_child(child);
    }
    for (int row = 0; row < table.rows(); ++row) {
      if (strands[row] != STRAND_UNKNOWN || table.range(row).empty()) continue;
      strands[row] = table.is_minus(row) ? STRAND_MINUS : STRAND_PLUS;
    }
    return true;
  };
  while (std::erase_if(waiting, runs_alike) > 0) continue;
}

bool arranged(SeqAlign* parent, bool force) {
  // Comes before the lists by sequence, because turning changes the strands by which those are
  // sorted.
  turn_alike(children_of(parent));
  AlnMgrIndexParentSA(parent);
  // The sum of columns is checked before any are made, as they are counted in 32 bits.
  if (!can_be_laid_out(children_of(parent)) || !AlnMgrMakeFakeMultipleEx(parent, force)) {
    free_index(parent);
    return false;
  }
  for (SeqAlign& child : each(children_of(parent))) child_index(&child)->parent = parent;
  return true;
}

// Diagonals become children with scores of their own: those of all together belong to none.
void forget_common_scores(SeqAlign* children) {
  for (SeqAlign& child : each(children)) {
    const bool is_chain = child.segtype == SEGS_DENDIAG && child.segs;
    // Looks at the first diagonal as a sample for the chain. This must happen while the children
    // are still diagonals, before they are converted to dense segments.
    if (is_chain && static_cast<const DenseDiag*>(child.segs)->scores) {
      child.score = ScoreSetFree(child.score);
    }
  }
}

// Makes it a parent of indexed children.
bool normalise(SeqAlign* align) {
  free_index(align);
  if (!AlnMgr2UnpackSeqAlign(align) || !align->segs) return false;
  forget_common_scores(children_of(align));
  return AlnMgrIndexLinkedSegs(AlnMgr2ConvertAllToDenseSeg(children_of(align)));
}

}  // namespace

bool AlnMgrIndexSeqAlign(SeqAlign* align) {
  if (!align) return false;
  // A light index counts as well, so such a parent is not arranged by this call.
  if (child_index(align) || parent_index(align)) return true;
  return normalise(align) && arranged(align, false);
}

bool AlnMgrIndexSingleSeqAlign(SeqAlign* align) {
  return !align || index_alone(align, AlnMgrIndexSeqAlign);
}

bool AlnMgrIndexSingleChildSeqAlign(SeqAlign* align) {
  if (!align || align->segtype == SEGS_DISC) return false;
  if (align->segtype == SEGS_DENDIAG) return AlnMgrIndexSingleSeqAlign(align);
  return index_child(align);
}

bool AlnMgrReIndexSeqAlign(SeqAlign* parent) {
  if (!parent_index(parent)) return false;
  free_index(parent);
  if (!parent->segs) return false;
  for (SeqAlign& child : each(children_of(parent))) {
    // Children that have an index keep it, and only newcomers get one. This is how a block that
    // was just linked in becomes usable. After a failure the parent has no index.
    if (!child_index(&child) && !index_child(&child)) return false;
    leave_shared_columns(&child);
  }
  return arranged(parent, false);
}

void reindex_child(SeqAlign* child) {
  // index_child puts a fresh index in place of the old one, so master and parent are carried over
  // by hand. The child must have an index already.
  const int32_t master = child_index(child)->master;
  SeqAlign* parent = child_index(child)->parent;
  index_child(child);
  child_index(child)->master = master;
  child_index(child)->parent = parent;
}

SeqAlign* AlnMgrIndexIndexedChain(SeqAlign* aligns) {
  if (!aligns) return nullptr;
  for (const SeqAlign& align : each(aligns)) {
    if (!child_index(&align)) return nullptr;
  }
  Owned<SeqAlign, SeqAlignFree> parent(SeqAlignNew());
  parent->segtype = SEGS_DISC;
  parent->segs = aligns;
  std::ranges::for_each(each(aligns), [](SeqAlign& align) { leave_shared_columns(&align); });
  if (arranged(parent.get(), true)) return parent.release();
  // On failure the chain stays the caller's: it is taken out before the temporary parent is freed.
  parent->segs = nullptr;
  return nullptr;
}

bool AlnMgrIndexLite(SeqAlign* align) {
  if (!align) return false;
  if (child_index(align) || parent_index(align)) return true;
  if (!normalise(align) || !can_be_laid_out(children_of(align))) return false;
  auto* index = new AMAlignIndex;
  index->arrangement = Arrangement::kLite;
  for (SeqAlign& child : each(children_of(align))) {
    index->saps.push_back(&child);
    child_index(&child)->parent = align;
  }
  align->saip = index;
  return true;
}

SeqAlign* AlnMgrGetParent(SeqAlign* align) {
  if (parent_index(align)) return align;
  const SAIndex* index = child_index(align);
  return index ? index->parent : nullptr;
}

Indexed AlnMgrCheckAlignForParent(SeqAlign* align) {
  // An alignment without an index is given one here, if it is a set or dense. A lone dense one
  // thereby becomes a parent with a child of its own.
  if (child_index(align)) return Indexed::kChild;
  if (neat_index(align)) return Indexed::kNot;
  if (!parent_index(align)) {
    const bool can_be =
        align && align->segs && (align->segtype == SEGS_DISC || align->segtype == SEGS_DENSEG);
    if (!can_be || !AlnMgrIndexSeqAlign(align)) return Indexed::kNot;
  }
  return parent_index(align)->arrangement == Arrangement::kLite ? Indexed::kNot : Indexed::kParent;
}

bool can_be_laid_out(const SeqAlign* children) {
  // Added up in 64 bits, because two children of 1.5 billion columns would already overflow the
  // type that is being checked for.
  int64_t columns = 0;
  for (const SeqAlign& child : each(children)) columns += child_length(&child);
  return columns <= std::numeric_limits<int32_t>::max();
}

bool AlnMgrIndexLinkedSegs(SeqAlign* children) {
  bool indexed = children;
  // index_child stands first, so the remaining children are still indexed after one has failed. An
  // empty list gives false.
  for (SeqAlign& child : each(children)) indexed = index_child(&child) && indexed;
  return indexed;
}

int AlnMgrCompareIncreasingBySeqIdPtr(const SeqAlign* a, const SeqAlign* b, const SeqId* id) {
  const int32_t row_a = AlnMgrContainsID(a, id), row_b = AlnMgrContainsID(b, id);
  // A child without the sequence comes before one that has it.
  if (!row_a || !row_b) return row_a ? 1 : -1;
  const bool minus = strand_in_child(a, row_a) == STRAND_MINUS;
  if (minus != (strand_in_child(b, row_b) == STRAND_MINUS)) return 0;
  const Span range_a = range_in_child(a, row_a), range_b = range_in_child(b, row_b);
  // Follows the strand: starts 10 and 50 give -1 on plus and 1 on minus. With equal starts the
  // shorter range comes first on either strand.
  if (range_a.from != range_b.from) return (range_a.from < range_b.from) != minus ? -1 : 1;
  return range_a.to < range_b.to ? -1 : range_a.to > range_b.to;
}

AMAlignIndex* AlnMgrIndexParentSA(SeqAlign* parent) {
  auto index = std::make_unique<AMAlignIndex>();
  for (SeqAlign& child : each(children_of(parent))) {
    for (const SeqId& id : each(dense_of(&child)->ids)) {
      auto& known = index->sequences;
      auto sequence = std::ranges::find_if(
          known, [&](const AMAlignDat& other) { return SeqIdMatch(other.sip.get(), &id); });
      if (sequence == known.end()) {
        known.push_back({OwnedSeqId(SeqIdDup(&id)), {}});
        sequence = known.end() - 1;
      }
      auto& saps = sequence->saps;
      // A child may have the same sequence in several rows but is listed once. Children are
      // visited one after the other, so a repetition can only be the last entry.
      if (saps.empty() || saps.back() != &child) saps.push_back(&child);
    }
  }
  for (AMAlignDat& sequence : index->sequences) {
    heap_sort(sequence.saps, [id = sequence.sip.get()](const SeqAlign* a, const SeqAlign* b) {
      return AlnMgrCompareIncreasingBySeqIdPtr(a, b, id);
    });
  }
  free_index(parent);
  // The parent takes ownership here, after the lists are complete and the old index is gone.
  parent->saip = index.get();
  return index.release();
}

}  // namespace quorl
