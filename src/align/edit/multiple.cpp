#include "align/edit/multiple.h"

#include <algorithm>
#include <map>
#include <utility>

#include "align/alignment_access.h"
#include "align/alignment_edits.h"
#include "align/boolean_segments.h"
#include "align/edit/diagonals.h"
#include "align/segment_table.h"
#include "objects/annotation.h"
#include "objects/ids/seqid.h"
#include "objects/registry_hooks.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/registry.h"
#include "objmgr/types_procs.h"
#include "objmgr/user_data.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

constexpr int32_t kMostColumns = 50000;
constexpr size_t kMostRows = 500;

DenseSeg* dense_of(const SeqAlign& align) { return static_cast<DenseSeg*>(align.segs); }
bool takes_part(const SeqAlign& align) {
  return align.type != ALIGN_NOT_SET && editable_segments(&align);
}

// A stretch of a row, by the column in which it begins.
struct RowPiece {
  int32_t column, length;
  SegmentTable::Cell cell;
  RowPiece part(int32_t offset, int32_t count) const {
    RowPiece piece{column + offset, count, cell};
    piece.cell.start += cell.strand == STRAND_MINUS ? length - offset - count : offset;
    return piece;
  }
};

// The columns of a master with room for what its partners have beside it.
class MasterColumns {
 public:
  explicit MasterColumns(int32_t length) : length_(length) {}

  // Partners are added once for their insertions, and once for their pieces.
  void make_room(const SegmentTable& pair) {
    visit(pair, [&](int32_t position, int32_t used, int32_t length, const SegmentTable::Cell*) {
      if (used != kAligned) {
        int32_t& room = insertions_[position];
        room = std::max(room, used + length);
      }
    });
  }
  void lay_out() {
    int32_t all = 0;
    for (auto& [position, room] : insertions_) {
      starts_[position] = position + all;
      all += room;
    }
    columns_ = length_ + all;
    rows_.push_back({});
    add_aligned(0, length_, {0, STRAND_PLUS});
  }
  void add(const SegmentTable& pair) {
    rows_.push_back({});
    visit(pair,
          [&](int32_t position, int32_t used, int32_t length, const SegmentTable::Cell* partner) {
            if (!partner) return;
            if (used == kAligned) {
              add_aligned(position, length, *partner);
            } else {
              rows_.back().push_back({starts_[position] + used, length, *partner});
            }
          });
  }

  SegmentTable table() const {
    std::vector<int32_t> bounds{0, columns_};
    for (const auto& row : rows_) {
      for (const RowPiece& piece : row) {
        bounds.push_back(piece.column);
        bounds.push_back(piece.column + piece.length);
      }
    }
    std::ranges::sort(bounds);
    bounds.erase(std::ranges::unique(bounds).begin(), bounds.end());
    SegmentTable table(int(rows_.size()));
    std::vector<size_t> next(rows_.size());  // the piece that each row has or waits for
    std::vector<SegmentTable::Cell> cells(rows_.size());
    for (size_t i = 0; i + 1 < bounds.size(); ++i) {
      const int32_t length = bounds[i + 1] - bounds[i];
      for (size_t row = 0; row < rows_.size(); ++row) {
        const auto& pieces = rows_[row];
        size_t& at = next[row];
        while (at < pieces.size() && pieces[at].column + pieces[at].length <= bounds[i]) ++at;
        cells[row] = {-1, pieces.empty() ? uint8_t{STRAND_UNKNOWN} : pieces[0].cell.strand};
        if (at == pieces.size() || pieces[at].column > bounds[i]) continue;
        cells[row] = pieces[at].part(bounds[i] - pieces[at].column, length).cell;
      }
      table.append(length, cells);
    }
    return table;
  }

 private:
  static constexpr int32_t kAligned = -1;

  // What only the partner has before the first residue of the master.
  static int32_t overhang(const SegmentTable& pair) {
    int32_t columns = 0;
    for (size_t i = 0; i < pair.size() && pair.cell(i, 0).is_gap(); ++i) {
      if (!pair.cell(i, 1).is_gap()) columns += pair.length(i);
    }
    return columns;
  }

  // Calls visit(position, used, length, partner) for each segment: the master's position, and for
  // insertions before it how many columns there are taken. The partner is null for its gaps.
  template <class Visit>
  void visit(const SegmentTable& pair, Visit visit) const {
    int32_t position = pair.range(0).from;
    // What a partner has before the aligned part stands right beside it.
    const auto room = insertions_.find(position);
    int32_t used = room == insertions_.end() ? 0 : std::max(room->second - overhang(pair), 0);
    for (size_t i = 0; i < pair.size(); ++i) {
      const SegmentTable::Cell &master = pair.cell(i, 0), &partner = pair.cell(i, 1);
      const int32_t length = pair.length(i);
      if (master.is_gap()) {
        if (partner.is_gap()) continue;
        visit(position, used, length, &partner);
        used += length;
      } else {
        visit(master.start, kAligned, length, partner.is_gap() ? nullptr : &partner);
        position = master.start + length;
        used = 0;
      }
    }
  }

  // Residues beside master positions, which insertions of others may part.
  void add_aligned(int32_t position, int32_t length, const SegmentTable::Cell& cell) {
    const RowPiece whole{0, length, cell};
    for (int32_t offset = 0; offset < length;) {
      const int32_t at = position + offset;
      const auto behind = insertions_.upper_bound(at);
      int32_t column = at;
      if (behind != insertions_.begin()) {
        const auto& [inserted, room] = *std::prev(behind);
        column = starts_.at(inserted) + room + at - inserted;
      }
      const int32_t left = length - offset;
      const int32_t count = behind == insertions_.end() ? left : std::min(left, behind->first - at);
      RowPiece piece = whole.part(offset, count);
      piece.column = column;
      rows_.back().push_back(piece);
      offset += count;
    }
  }

  const int32_t length_;
  int32_t columns_ = 0;
  std::map<int32_t, int32_t> insertions_;  // columns before a position of the master
  std::map<int32_t, int32_t> starts_;      // the first of them
  std::vector<std::vector<RowPiece>> rows_;
};

SegmentTable with_master_forwards(const DenseSeg& pair) {
  SegmentTable table(pair);
  if (table.is_minus(0)) table.reverse();
  return table;
}

// A copy of the best identifier of a sequence; null when it can't be had.
SeqId* best_id(const SeqId* id) {
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(id));
  return sequence ? SeqIdDup(SeqIdFindBest(sequence->id, 0)) : nullptr;
}

SeqAnnot* refuse(const char* text) {
  post_error("salsap", SEV_ERROR, 0, 0, "%s", text);
  return nullptr;
}

bool is_pair_or_diagonal(const SeqAlign& align) {
  return align.segtype == SEGS_DENDIAG || row_count(&align) == 2;
}
// In another row than the first?
bool has_partner(const SeqAlign& align, const SeqId* id) {
  return SeqIdOrderInBioseqIdList(id, SeqIdPtrFromSeqAlign(&align)) > 1;
}

}  // namespace

SeqAnnot* multseqalign_from_pairseqalign(const SeqAlign* aligns) {
  const SeqId* master = nullptr;
  ListBuilder<SeqIdSetFree> ids;
  std::vector<SegmentTable> pairs;
  for (const SeqAlign& align : each(aligns)) {
    if (!takes_part(align)) continue;
    pairs.push_back(with_master_forwards(*dense_of(align)));
    const SegmentTable& pair = pairs.back();
    const SeqId* own = dense_of(align)->ids;
    if (pair.rows() != 2 || pair.range(0).empty() || !own || !own->next) return nullptr;
    if (!master && !ids.append(best_id(master = own))) return nullptr;
    if (!ids.append(best_id(own->next))) return nullptr;
    if (pairs.size() >= kMostRows || int64_t{pair.range(0).from} + pair.columns() > kMostColumns) {
      return refuse("Too long alignment.\n Wait for next Tarvix version");
    }
  }
  const int32_t length = master ? sequence_length(master, true) : -1;
  if (length < 0) return nullptr;
  MasterColumns columns(length);
  for (const SegmentTable& pair : pairs) columns.make_room(pair);
  columns.lay_out();
  for (const SegmentTable& pair : pairs) columns.add(pair);
  return SeqAnnotForSeqAlign(new_dense_align(columns.table(), ids.head()));
}

SeqAlign* PairSeqAlign2MultiSeqAlign(const SeqAlign* aligns) {
  if (!is_dim2seqalign(aligns)) return nullptr;
  const Owned<SeqAnnot, SeqAnnotFree> annotation(multseqalign_from_pairseqalign(aligns));
  return annotation ? static_cast<SeqAlign*>(std::exchange(annotation->data, nullptr)) : nullptr;
}

int16_t MultSeqAlignFromPairSeqAlign(ObjMgrProcControl* control) {
  if (!control || !control->proc || control->input_itemtype != OBJ_SEQALIGN ||
      !control->input_data) {
    return OMRET_ERROR;
  }
  SeqAlign* copy = SeqAlignListDup(static_cast<const SeqAlign*>(control->input_data));
  SeqAnnot* annotation;
  if (is_dim2seqalign(copy)) {
    const Owned<SeqAlign, SeqAlignSetFree> sorted(SortSeqAlign(&copy));
    annotation = multseqalign_from_pairseqalign(sorted.get());
  } else {
    annotation = SeqAnnotForSeqAlign(copy);
  }
  if (!annotation) return OMRET_DONE;
  control->output_data = annotation;
  control->output_itemtype = OBJ_SEQANNOT;
  control->output_entityID = ObjMgrRegister(OBJ_SEQANNOT, annotation);
  if (control->output_entityID) ObjMgrSendMsg(OMMSG_UPDATE, control->output_entityID, 0, 0);
  return OMRET_DONE;
}

SeqAlign* multseqalign_to_pairseqalign(SeqAlign* align) {
  DenseSeg* dense = editable_segments(align);
  if (!dense || is_dim2seqalign(align)) return align;
  const SegmentTable table(*dense);
  if (table.rows() < 2) return nullptr;
  ListBuilder<SeqAlignSetFree, SeqAlign> pairs;
  int row = 1;
  for (const SeqId& id : each(dense->ids ? dense->ids->next : nullptr)) {
    if (row == table.rows()) break;
    SegmentTable pair(2);
    for (size_t i = 0; i < table.size(); ++i) {
      const SegmentTable::Cell cells[] = {table.cell(i, 0), table.cell(i, row)};
      pair.append(table.length(i), cells);
    }
    SeqId first = *dense->ids, second = id;
    first.next = &second;
    second.next = nullptr;
    SeqAlign* made = new_dense_align(pair, &first);
    pairs.append(row == 1 ? made : Compact(made));
    ++row;
  }
  if (pairs.empty()) return align;
  // The record itself becomes the first pair; what followed it still does.
  SeqAlign* first = pairs.release();
  std::swap(align->segs, first->segs);
  std::swap(align->saip, first->saip);
  align->type = ALIGN_PARTIAL;
  align->dim = 2;
  ScoreSetFree(std::exchange(align->score, nullptr));
  SeqAlign* others = std::exchange(first->next, nullptr);
  SeqAlignFree(first);
  align->next = SeqAlignLink(others, align->next);
  return align;
}

SeqAnnot* LocalAlignToSeqAnnotDimn(const std::vector<std::string>& rows, const SeqId* ids,
                                   const std::vector<int32_t>& positions,
                                   const std::vector<uint8_t>& strands, bool trims_end) {
  if (rows.empty()) return nullptr;
  const size_t length = rows[0].size();
  if (std::ranges::any_of(rows, [&](const auto& row) { return row.size() != length; })) {
    return refuse("Sequence alignment of different lengths");
  }
  if (rows.size() > kMostRecordRows) return refuse("Too many sequences in one alignment");
  std::vector<int32_t> next(rows.size());
  std::ranges::copy_n(positions.begin(), std::min(positions.size(), next.size()), next.begin());
  SegmentTable table(int(rows.size()));
  for (size_t first = 0, end; first < length; first = end) {
    const auto goes_on = [&](size_t column) {
      return std::ranges::all_of(rows, [&](const std::string& row) {
        return (row[column] == '-') == (row[first] == '-');
      });
    };
    end = first + 1;
    while (end < length && goes_on(end)) ++end;
    const int32_t count = int32_t(end - first);
    std::vector<SegmentTable::Cell> cells(rows.size());
    for (size_t row = 0; row < rows.size(); ++row) {
      if (row < strands.size()) cells[row].strand = strands[row];
      if (rows[row][first] == '-') continue;
      const bool minus = cells[row].strand == STRAND_MINUS;
      cells[row].start = minus ? next[row] -= count : next[row];
      if (!minus) next[row] += count;
    }
    table.append(count, cells);
  }
  const auto is_empty = [&](size_t segment) {
    return std::ranges::all_of(table.segment(segment), &SegmentTable::Cell::is_gap);
  };
  while (trims_end && !table.empty() && is_empty(table.size() - 1)) {
    table.erase(table.size() - 1, table.size());
  }
  return table.empty() ? nullptr : SeqAnnotForSeqAlign(new_dense_align(table, ids));
}

SeqAlign* SortSeqAlign(SeqAlign** aligns) {
  std::vector<SeqAlign*> sorted;
  for (SeqAlign& align : each(std::exchange(*aligns, nullptr))) {
    align.next = nullptr;
    sorted.push_back(&align);
  }
  std::ranges::stable_sort(sorted, {}, [](const SeqAlign* align) {
    const DenseSeg* dense = editable_segments(align);
    return dense ? SegmentTable(*dense).range(0).from : 0;
  });
  ListBuilder<SeqAlignSetFree, SeqAlign> kept;
  for (SeqAlign* align : sorted) {
    const SeqId* partner = SeqAlignId(align, 1);
    const bool is_new = partner && sequence_length(partner, true) >= 0 &&
                        std::ranges::none_of(each(kept.head()), [&](const SeqAlign& other) {
                          return SeqIdForSameBioseq(SeqAlignId(&other, 1), partner);
                        });
    if (is_new) {
      kept.append(align);
    } else {
      SeqAlignFree(align);
    }
  }
  return *aligns = kept.release();
}

SeqAlign* SortSeqAlignFromList(const SeqAlign* align, const std::vector<int16_t>& order) {
  if (!align || align->segtype != SEGS_BOOLEAN || !align->segs) return nullptr;
  const auto& old = *static_cast<const BoolSeg*>(align->segs);
  const size_t rows = size_t(old.dim), segments = size_t(old.numseg);
  std::vector<size_t> sources(rows, rows);  // the old row of each new one
  for (size_t row = 0; row < std::min(rows, order.size()); ++row) {
    if (order[row] >= 1 && size_t(order[row]) <= rows) sources[size_t(order[row]) - 1] = row;
  }
  if (std::ranges::find(sources, rows) != sources.end()) return nullptr;
  auto* segs = new_record<BoolSeg>();
  segs->dim = old.dim;
  segs->numseg = old.numseg;
  segs->from = new_array<int32_t>(rows);
  segs->lens = new_array<int32_t>(segments);
  std::copy_n(old.lens, segments, segs->lens);
  segs->present = new_array<uint8_t>(rows * segments);
  if (old.strands) segs->strands = new_array<uint8_t>(rows * segments);
  ListBuilder<SeqIdSetFree> ids;
  for (size_t row = 0; row < rows; ++row) {
    const size_t source = sources[row];
    const SeqId* id = old.ids;
    for (size_t i = 0; id && i < source; ++i) id = id->next;
    ids.append(SeqIdDup(id));
    segs->from[row] = old.from[source];
    for (size_t i = 0; i < segments; ++i) {
      segs->present[i * rows + row] = old.present[i * rows + source];
      if (old.strands) segs->strands[i * rows + row] = old.strands[i * rows + source];
    }
  }
  segs->ids = ids.release();
  return SAM_NewSeqAlign(align->type, align->segtype, segs, align->dim);
}

bool SeqAlignIDCache(SeqAlign* aligns, const SeqId* id) {
  bool changed = false;
  for (SeqAlign& align : each(aligns)) {
    if (!has_partner(align, id)) continue;
    const auto is_it = [id](const SeqId& other) { return SeqIdForSameBioseq(&other, id); };
    const auto rows = std::ranges::count_if(each(SeqIdPtrFromSeqAlign(&align)), is_it);
    const DenseSeg* dense = align.segtype == SEGS_DENSEG ? dense_of(align) : nullptr;
    if (is_pair_or_diagonal(align) || row_count(&align) - rows < 2) {
      align.type = ALIGN_NOT_SET;
    } else if (dense) {
      SeqAlign* next = std::exchange(align.next, nullptr);
      SeqAlignBioseqDeleteById(&align, id);
      align.next = next;
    } else {
      continue;
    }
    changed = true;
  }
  return changed;
}

SeqAlign* SeqAlignIDUncache(SeqAlign* aligns, const SeqId* id) {
  for (SeqAlign& align : each(aligns)) {
    if (is_pair_or_diagonal(align) && has_partner(align, id)) align.type = ALIGN_PARTIAL;
  }
  return aligns;
}

SeqAlign* SeqAlignIDUncacheAll(SeqAlign* aligns) {
  for (SeqAlign& align : each(aligns)) {
    if (is_pair_or_diagonal(align) && align.type == ALIGN_NOT_SET) align.type = ALIGN_PARTIAL;
  }
  return aligns;
}

}  // namespace quorl
