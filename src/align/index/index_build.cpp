/*
 * Builds indexes in steps: alignments become dense segments, index_segments lists the segments of
 * each row, and AlnMgr2SetUnaln adds where a row skips part of its sequence. AlnMgr2IndexLite does
 * this for the children of a parent and links both ways. The result is stored in saip, from which
 * an old index is freed first.
 */
#include "align/index/index_build.h"

#include <algorithm>
#include <set>
#include <utility>

#include "align/index/flatten.h"
#include "align/segment_table.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

void AlnMgr2SetUnaln(const DenseSeg& dense, SAIndex2* index) {
  const DenseTable table{dense};
  std::set<int32_t> breaks;
  for (int row = 0; row < table.rows; ++row) {
    SARowDat2& data = index->rowdata[row];
    for (size_t i = 1; i < data.sect.size(); ++i) {
      const AlignPiece before = table.piece(data.sect[i - 1], row);
      const AlignPiece behind = table.piece(data.sect[i], row);
      // On plus, 0-9 and then 15-20 is a break, as 9 + 1 isn't 15, and the earlier segment is
      // noted. On minus, 30-39 and then 20-29 continues, as 29 + 1 is 30.
      const bool continues = before.strand == STRAND_MINUS ? behind.stop + 1 == before.start
                                                           : before.stop + 1 == behind.start;
      if (!continues) data.unaln.push_back(data.sect[i - 1]);
    }
    breaks.insert(data.unaln.begin(), data.unaln.end());
  }
  index->unaln.assign(breaks.begin(), breaks.end());
}

}  // namespace

SeqAlign* AlnMgr2IndexSingleDenseSegSA(SeqAlign* align) {
  if (!align || align->segtype != SEGS_DENSEG || !align->segs) return align;
  auto* dense = static_cast<DenseSeg*>(align->segs);
  AMAlignIndexFreeEitherIndex(align);
  // The old index is gone by now, so an alignment that isn't sound ends up with none instead of a
  // stale one.
  if (!is_sound(*dense)) return align;
  fill_strands(dense);
  SegmentIndex segments = index_segments(*dense);
  auto* index = new SAIndex2;
  index->aligncoords = std::move(segments.aligncoords);
  for (RowSegments& row : segments.rows) index->rowdata.push_back({std::move(row), {}, {}});
  AlnMgr2SetUnaln(*dense, index);
  align->saip = index;
  return align;
}

bool AlnMgr2IndexSingleChildSeqAlign(SeqAlign* align) {
  if (!align || parent_index2(align) || align->segtype == SEGS_DISC) return false;
  // Detached so that only this alignment is converted; the rest goes back behind the last one that
  // its diagonals made.
  SeqAlign* next = std::exchange(align->next, nullptr);
  AlnMgr2ConvertAllToDenseSeg(align);
  SeqAlign** end = &align->next;
  AlnMgr2IndexSingleDenseSegSA(align);
  for (; *end; end = &(*end)->next) AlnMgr2IndexSingleDenseSegSA(*end);
  *end = next;
  return true;
}

bool AlnMgr2IndexLite(SeqAlign* align) {
  if (!AlnMgr2UnpackSeqAlign(align)) return false;
  AMAlignIndexFreeEitherIndex(align);
  auto* index = new AMAlignIndex2;
  align->saip = index;
  SeqAlign* children = AlnMgr2ConvertAllToDenseSeg(static_cast<SeqAlign*>(align->segs));
  for (SeqAlign& child : each(children)) {
    SAIndex2* own = child_index2(AlnMgr2IndexSingleDenseSegSA(&child));
    // Such a child gets no number: if the second of three has no index, the third becomes number
    // 2.
    if (!own) continue;
    index->saps.push_back(&child);
    own->childnum = int32_t(index->saps.size());
    own->parent = align;
  }
  index->aligned.assign(index->saps.size(), true);
  return true;
}

}  // namespace quorl
