#include "align/alignment_access.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "align/boolean_segments.h"
#include "align/rename_sequence.h"
#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/entry.h"
#include "objects/general.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "seqaccess/gather/align_rows.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/records/align_pieces.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

constexpr char kModule[] = "salpacc";

// The records behind an alignment, by its kind. All have data when they are asked for.
const DenseDiag* diagonals(const SeqAlign* align) {
  return static_cast<const DenseDiag*>(align->segs);
}
const DenseSeg* dense(const SeqAlign* align) { return static_cast<const DenseSeg*>(align->segs); }
const StdSeg* standard(const SeqAlign* align) { return static_cast<const StdSeg*>(align->segs); }
const PackSeg* packed(const SeqAlign* align) { return static_cast<const PackSeg*>(align->segs); }
const SeqAlign* members(const SeqAlign* align) { return static_cast<const SeqAlign*>(align->segs); }
const BoolSeg* boolean(const SeqAlign* align) { return static_cast<const BoolSeg*>(align->segs); }

bool has_segments(const SeqAlign* align) { return align && align->segs; }

template <class T>
T* nth(T* chain, int place) {
  for (; chain && place > 0; --place) chain = chain->next;
  return chain;
}

template <class T>
int32_t count(const T* chain) {
  return int32_t(std::ranges::distance(each(chain)));
}

// Of damaged alignments as many as there can be.
int32_t columns_of(const int32_t* lengths, int32_t segments) {
  return clamped_position(std::accumulate(lengths, lengths + segments, int64_t{0}));
}

void complain_of_kind(const char* text, uint8_t kind) {
  post_error(kModule, SEV_WARNING, 0, 0, "%s%d\n", text, int(kind));
}

// The identifier of a row: a null gap has none, but another segment may. Else that of all gaps.
SeqId* id_of_row(const StdSeg* segments, int row) {
  for (const StdSeg& segment : each(segments)) {
    const SeqLoc* location = nth(segment.loc, row);
    if (const SeqId* id = location ? SeqLocId(location) : nullptr) return SeqIdDup(id);
  }
  post_error(kModule, SEV_WARNING, 0, 0, "SeqLoc in StdSeg has NULL SeqLocId()\n");
  const Owned<SeqLoc, SeqLocFree> gap(GapToSeqLocEx(1, false));
  return SeqIdDup(SeqLocId(gap.get()));
}

SeqId* ids_of_standard(StdSeg* first) {
  const int32_t known = count(first->ids), rows = count(first->loc);
  if (known > 0 && (known == rows_of(first->dim) || known == rows)) return first->ids;
  if (rows != rows_of(first->dim)) {
    post_error(kModule, SEV_WARNING, 0, 0, "Number of SeqLocs differs from SeqAlign ssp->dim\n");
    first->dim = int16_t(rows);
  }
  SeqIdSetFree(first->ids);
  ListBuilder<SeqIdSetFree> ids;
  for (int row = 0; row < rows; ++row) ids.append(id_of_row(first, row));
  return first->ids = ids.release();
}

uint8_t strand_of_standard(const SeqAlign* align, int row) {
  uint8_t strand = STRAND_UNKNOWN;
  for (const StdSeg& segment : each(standard(align))) {
    const SeqLoc* location = nth(segment.loc, row);
    const uint8_t own = location ? SeqLocStrand(location) : uint8_t{STRAND_UNKNOWN};
    if (own != STRAND_UNKNOWN) {
      strand = strand == STRAND_UNKNOWN || strand == own ? own : uint8_t{STRAND_BOTH};
    }
    if (align->type != ALIGN_DIAGS) break;
  }
  return strand;
}

// Where a row begins and ends, in the direction of the alignment.
struct RowEnds {
  int32_t start = -1, stop = -1;

  // One more piece at the end.
  void add(const AlignPiece& piece, bool minus) {
    if (start == -1) start = minus ? piece.stop : piece.start;
    stop = minus ? piece.start : piece.stop;
  }
};

RowEnds row_ends(const SeqAlign* align, int16_t row);

RowEnds ends_in_members(const SeqAlign* align, int16_t row) {
  const bool minus = SeqAlignStrand(members(align), row) == STRAND_MINUS;
  auto best = [](int32_t a, int32_t b, bool highest) {
    if (a == -1 || b == -1) return std::max(a, b);
    return highest ? std::max(a, b) : std::min(a, b);
  };
  RowEnds ends;
  for (const SeqAlign& member : each(members(align))) {
    const RowEnds own = row_ends(&member, row);
    ends.start = best(ends.start, own.start, minus);
    ends.stop = best(ends.stop, own.stop, !minus);
  }
  return ends;
}

RowEnds row_ends(const SeqAlign* align, int16_t row) {
  RowEnds ends;
  if (!has_segments(align) || row < 0) return ends;
  switch (align->segtype) {
    case SEGS_DENDIAG:
      if (row < rows_of(diagonals(align)->dim)) {
        ends.add(diagonal_piece(*diagonals(align), row), false);
      }
      break;
    case SEGS_DENSEG: {
      const DenseTable table{*dense(align)};
      if (row >= table.rows) break;
      const bool minus = SeqAlignStrand(align, row) == STRAND_MINUS;
      for (int i = 0; i < table.dense.numseg; ++i) {
        if (table.has_letters(i, row)) ends.add(table.piece(i, row), minus);
      }
      break;
    }
    case SEGS_STD:
      for (const StdSeg& segment : each(standard(align))) {
        const SeqLoc* location = nth(segment.loc, row);
        if (!location || SeqLocStart(location) < 0) continue;
        const AlignPiece piece = piece_of(location);
        ends.add(piece, piece.strand == STRAND_MINUS);
      }
      break;
    case SEGS_DISC:
      return ends_in_members(align, row);
    case SEGS_BOOLEAN: {
      const BoolSeg* segments = boolean(align);
      if (row >= segments->dim) break;
      ends.start = ends.stop = segments->from[row];
      for (int i = 0; i < segments->numseg; ++i) {
        if (segments->present[i * segments->dim + row]) ends.stop += segments->lens[i];
      }
      break;
    }
    default:
      break;
  }
  return ends;
}

void widen(AlignedRange* range, int32_t start, int32_t stop) {
  if (!range || start == -1 || stop == -1) return;
  range->start = range->found() ? std::min(range->start, start) : start;
  range->stop = std::max(range->stop, stop);
}

SeqLoc* row_location(const SeqAlign* align, int16_t row, const SeqId* id) {
  return SeqLocIntNew(SeqAlignStart(align, row), SeqAlignStop(align, row),
                      SeqAlignStrand(align, row), id);
}

bool is_pairwise_dense(const SeqAlign* align) {
  return align->segtype == SEGS_DENSEG && align->segs && rows_of(dense(align)->dim) == 2;
}

}  // namespace

SeqId* SeqIdPtrFromSeqAlign(const SeqAlign* align) {
  if (!has_segments(align)) return nullptr;
  switch (align->segtype) {
    case SEGS_DENDIAG:
      return diagonals(align)->id;
    case SEGS_DENSEG:
      return dense(align)->ids;
    case SEGS_STD:
      return ids_of_standard(static_cast<StdSeg*>(align->segs));
    case SEGS_PACKED:
      return packed(align)->ids;
    case SEGS_DISC:
      return SeqIdPtrFromSeqAlign(members(align));
    case SEGS_BOOLEAN:
      return boolean(align)->ids;
    default:
      complain_of_kind("Undefined Seqalign segtype=", align->segtype);
      return nullptr;
  }
}

SeqId* SeqAlignId(const SeqAlign* align, int16_t row) {
  return nth(SeqIdPtrFromSeqAlign(align), row);
}

int32_t row_count(const SeqAlign* align) { return count(SeqIdPtrFromSeqAlign(align)); }

bool SeqAlignFindSeqId(const SeqAlign* aligns, const SeqId* id) {
  return id && std::ranges::any_of(each(aligns), [id](const SeqAlign& align) {
           return row_of(SeqIdPtrFromSeqAlign(&align), id) != kNoRow;
         });
}

SeqAlign* SeqAlignIdReplace(SeqAlign* align, int16_t row, const SeqId* id) {
  if (!has_segments(align) || !id || row < 0) return align;
  const auto replace = [row, id](SeqId** place) {
    for (int left = row; *place && left > 0; --left) place = &(*place)->next;
    if (*place) SeqIdReplaceID(place, id);
  };
  if (align->segtype == SEGS_DENSEG) {
    replace(&static_cast<DenseSeg*>(align->segs)->ids);
  } else if (align->segtype == SEGS_DENDIAG) {
    for (DenseDiag& diagonal : each(static_cast<DenseDiag*>(align->segs))) replace(&diagonal.id);
  }
  return align;
}

uint8_t SeqAlignMolType(const SeqAlign* align) {
  if (!has_segments(align)) return 0;
  int16_t rows;
  switch (align->segtype) {
    case SEGS_DENDIAG:
      rows = diagonals(align)->dim;
      break;
    case SEGS_DENSEG:
      rows = dense(align)->dim;
      break;
    case SEGS_STD:
      rows = standard(align)->dim;
      break;
    case SEGS_DISC:
      return SeqAlignMolType(members(align));
    default:
      return 0;
  }
  uint8_t molecule = 0;
  int left = rows_of(rows);
  for (const SeqId& id : each(SeqIdPtrFromSeqAlign(align))) {
    if (left-- == 0) break;
    Bioseq* sequence = BioseqLockById(&id);
    if (!sequence) continue;
    const uint8_t own = sequence->mol;
    BioseqUnlock(sequence);
    if (molecule == 0) {
      molecule = own;
    } else if ((own == MOL_AA) != (molecule == MOL_AA)) {
      post_error(kModule, SEV_ERROR, 0, 0, "All Source Bioseq's are not Nucleotide");
      return 0;
    }
  }
  return molecule;
}

int32_t SeqAlignStart(const SeqAlign* align, int16_t row) { return row_ends(align, row).start; }
int32_t SeqAlignStop(const SeqAlign* align, int16_t row) { return row_ends(align, row).stop; }

uint8_t SeqAlignStrand(const SeqAlign* align, int16_t row) {
  if (!has_segments(align) || row < 0) return STRAND_UNKNOWN;
  switch (align->segtype) {
    case SEGS_DENDIAG:
      for (const DenseDiag& diagonal : each(diagonals(align))) {
        if (!diagonal.strands || row >= rows_of(diagonal.dim)) continue;
        if (diagonal.strands[row] != STRAND_UNKNOWN) return diagonal.strands[row];
      }
      return STRAND_UNKNOWN;
    case SEGS_DENSEG: {
      const DenseTable table{*dense(align)};
      for (int i = 0; row < table.rows && i < table.dense.numseg; ++i) {
        if (table.strand(i, row) != STRAND_UNKNOWN) return table.strand(i, row);
      }
      return STRAND_UNKNOWN;
    }
    case SEGS_STD:
      return strand_of_standard(align, row);
    case SEGS_DISC:
      // Each member lines up one more sequence with the first.
      return row < 2 ? SeqAlignStrand(members(align), row)
                     : SeqAlignStrand(nth(members(align), row - 1), 1);
    default:
      return STRAND_UNKNOWN;
  }
}

int32_t SeqAlignLength(const SeqAlign* align) {
  if (!has_segments(align)) return 0;
  switch (align->segtype) {
    case SEGS_DENDIAG:
      return diagonals(align)->len;
    case SEGS_DENSEG:
      return columns_of(dense(align)->lens, dense(align)->numseg);
    case SEGS_BOOLEAN:
      return columns_of(boolean(align)->lens, boolean(align)->numseg);
    default:
      return 0;
  }
}

int32_t SeqAlignLengthForId(const SeqAlign* align, const SeqId* id) {
  if (!has_segments(align) || !id || align->segtype != SEGS_DENSEG) return 0;
  const DenseTable table{*dense(align)};
  const int row = row_of(table.dense.ids, id, table.rows);
  if (row == kNoRow) return 0;
  int64_t length = 0;
  for (int i = 0; i < table.dense.numseg; ++i) {
    if (table.has_letters(i, row)) length += table.length(i);
  }
  return clamped_position(length);
}

int32_t SeqAlignCountSegs(const SeqAlign* align) {
  if (!has_segments(align)) return 0;
  switch (align->segtype) {
    case SEGS_DENDIAG:
      return count(diagonals(align));
    case SEGS_DENSEG:
      return dense(align)->numseg;
    case SEGS_STD:
      return count(standard(align)->loc);
    case SEGS_PACKED:
      return packed(align)->numseg;
    case SEGS_DISC: {
      int32_t sum = 0;
      for (const SeqAlign& member : each(members(align))) sum += SeqAlignCountSegs(&member);
      return sum;
    }
    case SEGS_BOOLEAN:
      return boolean(align)->numseg;
    default:
      complain_of_kind("Undefined Seqalign segtype=", align->segtype);
      return 0;
  }
}

ValNode* SeqLocListFromSeqAlign(const SeqAlign* aligns) {
  ListBuilder<ValNodeFree> locations;
  for (const SeqAlign& align : each(aligns)) {
    int16_t row = 0;
    for (const SeqId& id : each(SeqIdPtrFromSeqAlign(&align))) {
      locations.add(0, row_location(&align, row++, &id));
    }
  }
  return locations.release();
}

SeqLoc* SeqLocFromSeqAlign(const SeqAlign* align, const SeqId* id) {
  const SeqId* ids = SeqIdPtrFromSeqAlign(align);
  const int row = row_of(ids, id ? SeqIdFindBest(id, 0) : nullptr);
  return row == kNoRow ? nullptr : row_location(align, int16_t(row), nth(ids, row));
}

bool SeqAlignSeqLocComp(const SeqAlign* aligns, const ValNode* locations) {
  return std::ranges::any_of(each(locations), [aligns](const ValNode& node) {
    const auto* location = record_of<SeqLoc>(&node);
    return location && SeqAlignFindSeqId(aligns, SeqLocId(location));
  });
}

int32_t BioseqOrderInSeqIdList(const SeqId* ids, const Bioseq* sequence) {
  int32_t row = 0;
  for (const SeqId& id : each(ids)) {
    if (BioseqMatch(sequence, &id)) return row;
    ++row;
  }
  return -1;
}

RowPair SeqAlignBioseqsOrder(const SeqAlign* align, const Bioseq* first, const Bioseq* second) {
  RowPair rows;
  if (!align) return rows;
  const SeqId* ids = SeqIdPtrFromSeqAlign(align);
  const bool pairwise = row_count(align) == 2;
  if (second) rows.second = BioseqOrderInSeqIdList(ids, second);
  if (rows.second == -1 && pairwise) rows.second = 1;
  if (first) rows.first = BioseqOrderInSeqIdList(ids, first);
  if (rows.first == 1 && rows.second == 1) rows.second = pairwise ? 0 : -1;
  if (rows.first == -1) {
    if (rows.second > 0) rows.first = 0;
    if (rows.second == 0 && pairwise) rows.first = 1;
  }
  // A sequence that is aligned with itself has both rows.
  const bool in_both = rows.first == 0 && rows.second == 0 && pairwise;
  if (in_both && BioseqMatch(second, ids->next)) rows.second = 1;
  return rows;
}

bool SeqAlignStartStop(AlignedRange* first_range, AlignedRange* second_range, const SeqAlign* align,
                       const Bioseq* first, const Bioseq* second) {
  const RowPair rows = SeqAlignBioseqsOrder(align, first, second);
  if (rows.first == -1 || rows.second == -1) return false;
  if (first_range) *first_range = {};
  if (second_range) *second_range = {};
  auto add = [&](AlignedRange* range, const AlignPiece& piece) {
    widen(range, piece.start, piece.stop);
  };
  switch (align->segtype) {
    case SEGS_DENDIAG:
      for (const DenseDiag& diagonal : each(diagonals(align))) {
        if (std::max(rows.first, rows.second) >= rows_of(diagonal.dim)) continue;
        add(first_range, diagonal_piece(diagonal, rows.first));
        add(second_range, diagonal_piece(diagonal, rows.second));
      }
      break;
    case SEGS_DENSEG: {
      const DenseTable table{*dense(align)};
      if (std::max(rows.first, rows.second) >= table.rows) break;
      for (int i = 0; i < table.dense.numseg; ++i) {
        if (table.has_letters(i, rows.first)) add(first_range, table.piece(i, rows.first));
        if (table.has_letters(i, rows.second)) add(second_range, table.piece(i, rows.second));
      }
      break;
    }
    case SEGS_STD:
    case SEGS_PACKED:
      complain_of_kind("SeqAlignStartStop : Not yet SeqAlign Type=", align->segtype);
      break;
    case SEGS_DISC:
      SeqAlignListStartStop(first_range, second_range, members(align), first, second);
      break;
    default:
      complain_of_kind("SeqAlignStartStop : Unsupported SeqAlign Type=", align->segtype);
      break;
  }
  return (!first_range || first_range->found()) && (!second_range || second_range->found());
}

void SeqAlignListStartStop(AlignedRange* first_range, AlignedRange* second_range,
                           const SeqAlign* aligns, const Bioseq* first, const Bioseq* second) {
  if (first_range) *first_range = {};
  if (second_range) *second_range = {};
  for (const SeqAlign& align : each(aligns)) {
    AlignedRange one, other;
    if (!SeqAlignStartStop(&one, &other, &align, first, second)) continue;
    widen(first_range, one.start, one.stop);
    widen(second_range, other.start, other.stop);
  }
}

bool SeqAlignStartStopById(const SeqAlign* align, const SeqId* id, AlignedRange* range,
                           uint8_t* strand) {
  *range = {};
  return has_segments(align) && align->segtype != SEGS_DISC &&
         get_align_ends(align, id, &range->start, &range->stop, strand);
}

AlignScores SeqAlignScoreRead(const SeqAlign* align) {
  AlignScores scores;
  if (!align) return scores;
  for (const Score& entry : each(align->score)) {
    const char* name = entry.id ? entry.id->str : nullptr;
    if (!name) continue;
    if (strcmp(name, "e_value") == 0 || strcmp(name, "sum_e") == 0) {
      scores.evalue = entry.value.real_value;
    } else if (strcmp(name, "score") == 0) {
      scores.score = entry.value.int_value;
    } else if (strcmp(name, "bit_score") == 0) {
      scores.bit_score = entry.value.real_value;
    }
  }
  return scores;
}

Score* SeqAlignScorePtrGet(const SeqAlign* align) {
  if (!align || align->score || !align->segs) return align ? align->score : nullptr;
  switch (align->segtype) {
    case SEGS_DENDIAG:
      return diagonals(align)->scores;
    case SEGS_DENSEG:
      return dense(align)->scores;
    case SEGS_STD:
      return standard(align)->scores;
    case SEGS_PACKED:
      return packed(align)->scores;
    default:
      return nullptr;
  }
}

double ScoreRead(const Score* score) {
  if (!score) return 0;
  switch (score->choice) {
    case SCORE_INT:
      return score->value.int_value;
    case SCORE_REAL:
      return score->value.real_value;
    default:
      return 0;
  }
}

SeqAlign* SAM_NewSeqAlign(uint8_t type, uint8_t segtype, void* segments, int16_t rows) {
  SeqAlign* align = SeqAlignNew();
  align->type = type;
  align->segtype = segtype;
  align->dim = rows;
  align->segs = segments;
  return align;
}

DenseSeg* SAM_NewDenseSeg(int rows, size_t segments, bool with_strands) {
  DenseSeg* dense = DenseSegNew();
  dense->dim = int16_t(rows);
  dense->numseg = int32_t(segments);
  dense->starts = new_array<int32_t>(size_t(rows) * segments);
  dense->lens = new_array<int32_t>(segments);
  if (with_strands) dense->strands = new_array<uint8_t>(size_t(rows) * segments);
  return dense;
}

int32_t SeqAlignCount(const SeqAlign* aligns) { return count(aligns); }

SeqAlign* SeqAlignLink(SeqAlign* aligns, SeqAlign* more) {
  if (!aligns) return more;
  SeqAlign* last = aligns;
  while (last->next) last = last->next;
  last->next = more;
  return aligns;
}

SeqAlign* SeqAlignListFree(SeqAlign* aligns) { return SeqAlignSetFree(aligns); }

SeqAlign* SAM_SeqAlignExtract(SeqAlign** aligns, SeqAlign* align) {
  SeqAlign** link = aligns;
  while (*link && *link != align) link = &(*link)->next;
  if (!*link) return nullptr;
  *link = std::exchange(align->next, nullptr);
  return align;
}

SeqAlign* SeqAlignExtractByIds(SeqAlign** aligns, const SeqId* first, const SeqId* second) {
  SeqAlign* extracted = nullptr;
  SeqAlign** end = &extracted;
  for (SeqAlign** link = aligns; *link;) {
    SeqAlign* align = *link;
    const SeqId* ids = align->segtype == SEGS_DENSEG && align->segs ? dense(align)->ids : nullptr;
    if (ids && SeqIdMatch(ids, first) && SeqIdMatch(ids->next, second)) {
      *link = std::exchange(align->next, nullptr);
      *end = align;
      end = &align->next;
    } else {
      link = &align->next;
    }
  }
  return extracted;
}

SeqAnnot* SeqAnnotForSeqAlign(SeqAlign* aligns) {
  if (!aligns) return nullptr;
  SeqAnnot* annotation = SeqAnnotNew();
  annotation->type = ANNOT_ALIGN;
  annotation->data = aligns;
  return annotation;
}

void SeqAlignAddInSeqEntry(SeqEntry* entry, SeqAnnot* annotation) {
  if (!entry || !entry->data.pointer_value || !annotation || !annotation->data) return;
  SeqAnnot** end = entry->choice == ENTRY_SEQ   ? &record_of<Bioseq>(entry)->annot
                   : entry->choice == ENTRY_SET ? &record_of<BioseqSet>(entry)->annot
                                                : nullptr;
  if (!end) return;
  while (*end) end = &(*end)->next;
  *end = annotation;
}

void* is_salp_in_sap(const SeqAnnot* annotations, uint8_t type) {
  for (const SeqAnnot& annotation : each(annotations)) {
    if (annotation.type == type) return annotation.data;
  }
  return nullptr;
}

bool SeqAlignWrite(SeqAlign* aligns, const char* path) {
  const Owned<SeqAnnot, SeqAnnotFree> annotation(SeqAnnotForSeqAlign(aligns));
  if (!annotation) {
    post_error(kModule, SEV_WARNING, 0, 0, "NULL SeqAnnot from Non-NULL SeqAlign\n");
    return false;
  }
  bool written = false;
  if (AsnIo* stream = AsnIoOpen(path, "w")) {
    written = SeqAnnotAsnWrite(annotation.get(), stream, nullptr);
    AsnIoReset(stream);
    written = AsnIoFlush(stream) && written;
    AsnIoClose(stream);
  }
  annotation->data = nullptr;  // the list stays with the caller
  return written;
}

bool is_dim1seqalign(const SeqAlign* align) { return align && row_count(align) == 1; }

bool is_dim2seqalign(const SeqAlign* aligns) {
  if (!aligns || !aligns->next || !is_pairwise_dense(aligns)) return false;
  const SeqId* first = dense(aligns)->ids;
  return std::ranges::all_of(each(aligns->next), [first](const SeqAlign& align) {
    return is_pairwise_dense(&align) && SeqIdForSameBioseq(dense(&align)->ids, first);
  });
}

bool is_fasta_seqalign(const SeqAlign* align) {
  if (!has_segments(align) || align->segtype != SEGS_DENSEG) return false;
  const DenseTable table{*dense(align)};
  if (table.rows <= 2) return false;
  bool any_gap = false;
  for (int row = 0; row < table.rows; ++row) {
    bool in_gap = false;
    for (int i = 0; i < table.dense.numseg; ++i) {
      const bool letters = table.has_letters(i, row);
      if (letters && in_gap) return false;
      in_gap = !letters;
      any_gap |= in_gap;
    }
  }
  return any_gap;
}

}  // namespace quorl
