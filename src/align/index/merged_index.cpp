#include "align/index/merged_index.h"

#include <algorithm>
#include <array>
#include <map>
#include <span>
#include <utility>

#include "align/alignment_access.h"
#include "align/alignment_edits.h"
#include "align/id_order.h"
#include "align/index/id_numbers.h"
#include "align/index/index_build.h"
#include "align/index/index_queries.h"
#include "align/index/merge_order.h"
#include "align/index/merged_rows.h"
#include "align/index/sub_align.h"
#include "align/index/whole_edits.h"
#include "align/rename_sequence.h"
#include "align/segment_table.h"
#include "objects/ids/seqid.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/heap_sort.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

const DenseSeg& segments_of(const SeqAlign* align) {
  return *static_cast<const DenseSeg*>(align->segs);
}

// The multiple alignment of the pairs in their order, behind those that are merged already; those
// that share nothing with it are left out. `along` as in MergedRows::add().
bool merge_pairs(AMAlignIndex2* index, const std::vector<SeqAlign*>& pairs, bool condenses,
                 const SeqId* along = nullptr) {
  MergedRows rows;
  std::vector<SeqAlign*> merged;
  if (!index->is_lite()) {
    rows = MergedRows(segments_of(index->sharedaln));
    merged = index->saps;
  }
  const size_t before = merged.size();
  for (SeqAlign* pair : pairs) {
    if (rows.add(segments_of(pair), along)) merged.push_back(pair);
  }
  if (merged.size() == before) return false;
  if (condenses) rows.condense();
  DenseSeg* dense = rows.segments();
  SeqAlign* shared = SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_DENSEG, dense, dense->dim);
  SeqAlignFree(std::exchange(index->sharedaln, AlnMgr2IndexSingleDenseSegSA(shared)));
  index->aligned.assign(merged.size(), true);
  index->saps = std::move(merged);
  return true;
}

bool merge_children(SeqAlign* parent) {
  if (!AlnMgr2DecomposeToPairwise(parent)) return false;
  AlnMgr2HidePairwiseConflicts(parent);
  const AMAlignIndex2* index = parent_index2(parent);
  std::vector<SeqAlign*> used;
  for (size_t i = 0; i < index->saps.size(); ++i) {
    const bool is_pair = AlnMgr2GetNumRows(index->saps[i]) == 2;
    if (index->aligned[i] && is_pair) used.push_back(index->saps[i]);
  }
  return merge_pairs(parent_index2(parent), merge_order(used), true);
}

// A parent of its own for a run of children.
SeqAlign* parent_of(const std::vector<SeqAlign*>& children) {
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  for (SeqAlign* child : children) chain.append(child);
  SeqAlign* parent = SAM_NewSeqAlign(ALIGN_NOT_SET, SEGS_DISC, chain.release(), 0);
  AlnMgr2IndexLite(parent);
  return parent;
}

// Leaves one of two children out of the merge; of equal ones the second.
void AlnMgr2TossWorse(AMAlignIndex2* index, size_t first, size_t second) {
  const bool first_is_worse = AlnMgr2CompareByScore(index->saps[first], index->saps[second]) > 0;
  index->aligned[first_is_worse ? first : second] = false;
}

struct Pair {
  size_t child;
  bool is_turned;  // it has the two sequences the other way round
  std::array<Span, 2> ranges;
};

bool contradict(const Span& a, const Span& b) {
  return (a.from < b.from && b.to < a.to) || (b.from <= a.from && a.from < b.to && b.to < a.to) ||
         (b.from < a.from && a.to < b.to);
}

// Among pairs of the same two sequences.
void hide_conflicts(AMAlignIndex2* index, std::span<const Pair> pairs) {
  std::vector<bool>& used = index->aligned;
  for (; !pairs.empty(); pairs = pairs.subspan(1)) {
    const Pair& one = pairs[0];
    std::vector<size_t> hidden;
    for (const Pair& other : pairs.subspan(1)) {
      if (!used[one.child]) break;
      const Span& range = other.ranges[one.is_turned != other.is_turned];
      if (!used[other.child] || !contradict(one.ranges[0], range)) continue;
      AlnMgr2TossWorse(index, one.child, other.child);
      if (!used[other.child]) hidden.push_back(other.child);
    }
    // A pair that is not used itself hides no others.
    if (used[one.child]) continue;
    for (const size_t child : hidden) used[child] = true;
  }
}

// The first identifier of the first child that all others have, too.
const SeqId* common_sequence(const std::vector<SeqAlign*>& children) {
  for (const SeqId& id : each(segments_of(children[0]).ids)) {
    const auto has_it = [&](const SeqAlign* child) {
      return AlnMgr2GetFirstNForSip(child, &id) != kNone;
    };
    if (std::ranges::all_of(children, has_it)) return &id;
  }
  return nullptr;
}

}  // namespace

bool AlnMgr2DecomposeToPairwise(SeqAlign* parent) {
  if (!parent_index2(parent)) return false;
  const std::vector<SeqAlign*> listed = parent_index2(parent)->saps;
  SeqAlign* others = detach_children(parent);
  ListBuilder<SeqAlignSetFree, SeqAlign> pairs;
  std::vector<int32_t> numbers;  // pairnum of each
  for (SeqAlign* child : listed) {
    const int32_t rows = AlnMgr2GetNumRows(child);
    if (rows < 3) {
      pairs.append(child);
      numbers.push_back(0);
      continue;
    }
    const SegmentTable table(segments_of(child));
    for (int row = 1; row < rows; ++row) {
      const int both[] = {0, row};
      ListBuilder<SeqIdSetFree> ids;
      for (const int one : both) ids.append(AlnMgr2GetNthSeqIdPtr(child, one + 1).release());
      pairs.append(new_dense_align(table.only_rows(both), ids.head()))->type = ALIGN_NOT_SET;
      numbers.push_back(row);
    }
    SeqAlignFree(child);
  }
  pairs.append(others);
  parent->segs = pairs.release();
  if (!AlnMgr2IndexLite(parent)) return false;
  const auto& saps = parent_index2(parent)->saps;
  for (size_t i = 0; i < saps.size() && i < numbers.size(); ++i) {
    child_index2(saps[i])->pairnum = numbers[i];
  }
  return true;
}

void AlnMgr2SortBySeqId(SeqAlign* parent) {
  AMAlignIndex2* index = parent_index2(parent);
  if (!index) return;
  sort_children(index, [](const SeqAlign* a, const SeqAlign* b) {
    const int order = AlnMgr2OrderSeqIds(segments_of(a).ids, segments_of(b).ids);
    return order ? order : AlnMgr2CompareByScore(a, b);
  });
}

void AlnMgr2HidePairwiseConflicts(SeqAlign* parent) {
  AMAlignIndex2* index = parent_index2(parent);
  if (!index) return;
  AlnMgr2SortBySeqId(parent);
  IdNumbers numbers;
  std::map<std::pair<int32_t, int32_t>, std::vector<Pair>> pairs;  // by their sequences
  for (size_t i = 0; i < index->saps.size(); ++i) {
    const SeqAlign* child = index->saps[i];
    const SeqId* ids = segments_of(child).ids;
    if (!index->aligned[i] || !ids->next) continue;
    const int32_t a = numbers.number_of(ids), b = numbers.number_of(ids->next);
    pairs[std::minmax(a, b)].push_back(
        {i, a > b, {AlnMgr2GetNthSeqRangeInSA(child, 1), AlnMgr2GetNthSeqRangeInSA(child, 2)}});
  }
  for (const auto& [sequences, same] : pairs) hide_conflicts(index, same);
}

bool AlnMgr2AddInNewPairwiseSA(SeqAlign* parent, SeqAlign* pair) {
  AMAlignIndex2* index = parent_index2(parent);
  if (!index || !pair || pair->segtype != SEGS_DENSEG || !pair->segs) return false;
  const auto refuse = [](const char* format, int32_t number) {
    post_error("alnmgr2", SEV_ERROR, 0, 0, format, number);
    return false;
  };
  const DenseSeg& dense = segments_of(pair);
  if (rows_of(dense.dim) != 2) {
    return refuse("AlnMgr2AddInNewPairwiseSA: dsp->dim (=%d) should be 2.", dense.dim);
  }
  if (dense.numseg < 1) {
    return refuse("AlnMgr2AddInNewPairwiseSA: dsp->numseg (=%d) should be > 0.", dense.numseg);
  }
  return merge_pairs(index, {pair}, false);
}

bool AlnMgr2IndexSeqAlign(SeqAlign* align) { return AlnMgr2IndexSeqAlignEx(align, true); }

bool AlnMgr2IndexSeqAlignEx(SeqAlign* align, bool replace_numbers) {
  if (!align) return false;
  if (child_index2(align) || parent_index2(align)) return true;
  if (replace_numbers) SAM_ReplaceGI(align);
  if (!align->next && align->segtype == SEGS_DENSEG) return AlnMgr2IndexSingleChildSeqAlign(align);
  return AlnMgr2IndexLite(align) && merge_children(align);
}

bool AlnMgr2ReIndexSeqAlign(SeqAlign* align) {
  if (child_index2(align)) return true;
  const AMAlignIndex2* index = parent_index2(align);
  if (!index) return AlnMgr2IndexSeqAlign(align);
  for (SeqAlign& child : each(static_cast<SeqAlign*>(align->segs))) {
    if (!child.saip) AlnMgr2IndexSingleChildSeqAlign(&child);
  }
  return !index->is_lite() || merge_children(align);
}

bool AlnMgr2IndexIndexedChain(SeqAlign* align) {
  return child_index2(align) && AlnMgr2IndexLite(align) && merge_children(align);
}

bool AlnMgr2IndexAsRows(SeqAlign* align, uint8_t strand, bool truncate) {
  if (!align || !AlnMgr2IndexLite(align) || !AlnMgr2DecomposeToPairwise(align)) return false;
  std::vector<SeqAlign*> children = parent_index2(align)->saps;
  if (children.empty()) return false;
  const Owned<SeqId, SeqIdFree> common(SeqIdDup(common_sequence(children)));
  if (!common) return false;
  const auto set_anchor_row = [&](SeqAlign* child) {
    child_index2(child)->anchorrow = AlnMgr2GetFirstNForSip(child, common.get());
  };
  const auto partner = [](const SeqAlign* child) {
    const SeqId* ids = segments_of(child).ids;
    return child_index2(child)->anchorrow == 1 && ids->next ? ids->next : ids;
  };
  const auto anchor_range = [](const SeqAlign* child) {
    return AlnMgr2GetNthSeqRangeInSA(child, child_index2(child)->anchorrow);
  };
  std::ranges::for_each(children, set_anchor_row);
  heap_sort(children, [&](const SeqAlign* a, const SeqAlign* b) {
    if (const int order = AlnMgr2OrderSeqIds(partner(a), partner(b))) return order;
    if (const int order = AlnMgr2CompareByScore(a, b)) return order;
    const Span x = anchor_range(a), y = anchor_range(b);
    if (x.from != y.from) return x.from < y.from ? -1 : 1;
    return (x.to < y.to) - (x.to > y.to);
  });

  SeqAlign* others = detach_children(align);
  std::vector<SeqAlign*> rows;
  for (size_t first = 0, end; first < children.size(); first = end) {
    const SeqId* sequence = partner(children[first]);
    end = first + 1;
    while (end < children.size() && SeqIdMatch(sequence, partner(children[end]))) ++end;
    const Owned<SeqAlign, SeqAlignFree> run(
        parent_of({children.begin() + ptrdiff_t(first), children.begin() + ptrdiff_t(end)}));
    AlnMgr2RemoveInconsistentAlnsFromSet(run.get(), truncate ? -1 : 0);
    const std::vector<SeqAlign*> kept = parent_index2(run.get())->saps;
    detach_children(run.get());
    rows.insert(rows.end(), kept.begin(), kept.end());
  }

  const bool minus = strand == STRAND_MINUS;
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  for (SeqAlign* child : rows) {
    set_anchor_row(child);
    const int32_t row = child_index2(child)->anchorrow;
    if ((AlnMgr2GetNthStrand(child, row) == STRAND_MINUS) != minus) {
      SeqAlignListReverseStrand(child);
      AlnMgr2IndexSingleDenseSegSA(child);
      set_anchor_row(child);
    }
    child_index2(child)->parent = align;
    chain.append(child);
  }
  chain.append(others);
  align->segs = chain.release();
  // Those that were dropped must not be listed, even when nothing can be merged.
  AMAlignIndex2* index = parent_index2(align);
  index->saps = rows;
  index->aligned.assign(rows.size(), true);
  return merge_pairs(index, rows, true, common.get());
}

}  // namespace quorl
