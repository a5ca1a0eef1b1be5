#include "align/boolean_segments.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <set>
#include <vector>

#include "align/alignment_access.h"
#include "align/segment_table.h"
#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/general.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

constexpr char kModule[] = "salsap";

template <class T>
T* copy_array(const T* values, size_t count) {
  if (!values) return nullptr;
  T* copy = new_array<T>(count);
  std::copy_n(values, count, copy);
  return copy;
}

BoolSeg* free_segments(BoolSeg* segments) {
  SeqIdSetFree(segments->ids);
  for (void* block :
       {static_cast<void*>(segments->from), static_cast<void*>(segments->lens),
        static_cast<void*>(segments->present), static_cast<void*>(segments->strands)}) {
    Qel_MemFree(block);
  }
  ScoreSetFree(segments->scores);
  Qel_MemFree(segments);
  return nullptr;
}

// The row's position behind `residues` of its letters, in the direction of the alignment.
int32_t position_behind(const BoolSeg* segments, int row, int32_t residues) {
  const bool minus = segments->strands && segments->strands[row] == STRAND_MINUS;
  return minus ? segments->from[row] - residues : segments->from[row] + residues;
}

// Are there positions for all residues of each row when they follow each other?
bool can_be_compact(const DenseSeg& dense) {
  const SegmentTable table(dense);
  for (int row = 0; row < table.rows(); ++row) {
    int64_t from = -1, residues = 0;
    bool minus = false;
    for (size_t i = 0; i < table.size(); ++i) {
      const SegmentTable::Cell& cell = table.cell(i, row);
      if (cell.is_gap()) continue;
      if (from < 0) {
        minus = cell.strand == STRAND_MINUS;
        from = minus ? int64_t{cell.start} + table.length(i) : cell.start;
      }
      residues += table.length(i);
    }
    if (minus ? residues > from : from + residues > INT32_MAX) return false;
  }
  return true;
}

BoolSeg* compact(const DenseSeg* dense) {
  const DenseTable table{*dense};
  const size_t cells = size_t(table.rows) * dense->numseg;
  auto* segments = new_record<BoolSeg>();
  segments->dim = int16_t(table.rows);
  segments->numseg = dense->numseg;
  segments->ids = SeqIdSetDup(dense->ids);
  segments->strands = copy_array(dense->strands, cells);
  segments->lens = copy_array(dense->lens, dense->numseg);
  segments->from = new_array<int32_t>(table.rows);
  segments->present = new_array<uint8_t>(cells);
  for (int row = 0; row < table.rows; ++row) {
    int first = 0;
    while (first < dense->numseg && !table.has_letters(first, row)) ++first;
    if (first == dense->numseg) continue;
    const AlignPiece piece = table.piece(first, row);
    segments->from[row] = piece.strand == STRAND_MINUS ? piece.stop + 1 : piece.start;
    for (int i = 0; i < dense->numseg; ++i) {
      const int cell = i * table.rows + row;
      segments->present[cell] = table.has_letters(i, row);
      // Readers ask the first segment for the strand of the row, whatever gaps had.
      if (!segments->present[cell] && segments->strands) segments->strands[cell] = piece.strand;
    }
  }
  return segments;
}

DenseSeg* expand(const BoolSeg* segments) {
  const int rows = segments->dim;
  const size_t count = size_t(segments->numseg);
  DenseSeg* dense = SAM_NewDenseSeg(rows, count, segments->strands);
  dense->ids = SeqIdSetDup(segments->ids);
  std::copy_n(segments->lens, count, dense->lens);
  if (segments->strands) std::copy_n(segments->strands, size_t(rows) * count, dense->strands);
  for (int row = 0; row < rows; ++row) {
    const bool minus = segments->strands && segments->strands[row] == STRAND_MINUS;
    int32_t passed = 0;
    for (int i = 0; i < segments->numseg; ++i) {
      const int cell = i * rows + row;
      const int32_t length = segments->present[cell] ? segments->lens[i] : 0;
      dense->starts[cell] = segments->present[cell]
                                ? position_behind(segments, row, passed + (minus ? length : 0))
                                : -1;
      passed += length;
    }
  }
  return dense;
}

SeqAlign* aligns_of(const SeqAnnot* annotation) {
  return annotation && annotation->type == ANNOT_ALIGN ? static_cast<SeqAlign*>(annotation->data)
                                                       : nullptr;
}

SeqAnnot* convert(SeqAnnot* annotation, uint8_t from, uint8_t to,
                  SeqAlign* (*convert_one)(SeqAlign*)) {
  SeqAlign* aligns = aligns_of(annotation);
  if (!aligns) return nullptr;
  if (aligns->segtype == to) return annotation;
  if (aligns->segtype != from) return nullptr;
  SeqAlign* converted = nullptr;
  SeqAlign** end = &converted;
  for (SeqAlign& align : each(aligns)) {
    if (align.segtype != from || !align.segs) continue;
    *end = convert_one(&align);
    if (*end) end = &(*end)->next;
  }
  return SeqAnnotForSeqAlign(converted);
}

// Columns first to last; null when the alignment is shorter.
BoolSeg* copy_columns(const BoolSeg* source, int32_t first, int32_t last) {
  const int rows = source->dim;
  std::vector<int32_t> passed(rows);  // residues of each row before the first column
  std::vector<int32_t> lengths;
  int begin = -1;
  int32_t column = 0;
  for (int i = 0; i < source->numseg && column <= last; column += source->lens[i++]) {
    const int32_t cut = std::max(first - column, 0);
    const int32_t length = std::min(source->lens[i], last - column + 1) - cut;
    if (length > 0) {
      if (begin < 0) begin = i;
      lengths.push_back(length);
    }
    for (int row = 0; row < rows; ++row) {
      if (source->present[i * rows + row]) passed[row] += std::min(cut, source->lens[i]);
    }
  }
  if (lengths.empty()) return nullptr;
  auto* copy = new_record<BoolSeg>();
  const size_t at = size_t(begin) * rows, cells = lengths.size() * rows;
  copy->dim = source->dim;
  copy->numseg = int32_t(lengths.size());
  copy->ids = SeqIdSetDup(source->ids);
  copy->lens = copy_array(lengths.data(), lengths.size());
  copy->present = copy_array(source->present + at, cells);
  copy->strands = source->strands ? copy_array(source->strands + at, cells) : nullptr;
  copy->from = new_array<int32_t>(rows);
  for (int row = 0; row < rows; ++row) {
    copy->from[row] = position_behind(source, row, passed[row]);
  }
  return copy;
}

}  // namespace

SeqAlign* SeqAlignDenseSegToBoolSeg(SeqAlign* align) {
  const DenseSeg* dense = editable_segments(align);
  if (!dense || !can_be_compact(*dense)) return nullptr;
  SeqAlign* converted = SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_BOOLEAN, compact(dense), align->dim);
  converted->score = std::exchange(align->score, nullptr);
  return converted;
}

SeqAlign* SeqAlignBoolSegToDenseSeg(SeqAlign* align) {
  if (!align || align->segtype != SEGS_BOOLEAN || !align->segs) return nullptr;
  SeqAlign* converted = SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_DENSEG,
                                        expand(static_cast<BoolSeg*>(align->segs)), align->dim);
  converted->score = std::exchange(align->score, nullptr);
  return converted;
}

SeqAnnot* SeqAnnotDenseSegToBoolSeg(SeqAnnot* annotation) {
  return convert(annotation, SEGS_DENSEG, SEGS_BOOLEAN, SeqAlignDenseSegToBoolSeg);
}

SeqAnnot* SeqAnnotBoolSegToDenseSeg(SeqAnnot* annotation) {
  return convert(annotation, SEGS_BOOLEAN, SEGS_DENSEG, SeqAlignBoolSegToDenseSeg);
}

SeqAnnot* SeqAlignBoolSegCpy(const SeqAnnot* annotation, int32_t first, int32_t last) {
  const SeqAlign* aligns = aligns_of(annotation);
  const char* fault = !annotation || annotation->type != ANNOT_ALIGN ? "[1]"
                      : !aligns                                      ? "[1-2]"
                      : aligns->segtype != SEGS_BOOLEAN              ? "[2]"
                                                                     : nullptr;
  if (fault) {
    post_error(kModule, SEV_WARNING, 0, 0, "fail in SeqAlignBoolSegCpy %s", fault);
    return nullptr;
  }
  SeqAlign* copies = nullptr;
  SeqAlign** end = &copies;
  for (const SeqAlign& align : each(aligns)) {
    if (align.segtype != SEGS_BOOLEAN || !align.segs) continue;
    BoolSeg* columns = copy_columns(static_cast<const BoolSeg*>(align.segs), first, last);
    if (!columns) continue;
    *end = SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_BOOLEAN, columns, align.dim);
    end = &(*end)->next;
  }
  return SeqAnnotForSeqAlign(copies);
}

std::optional<std::string> ReadBufferFromSap(std::string_view residues, const SeqAlign* align,
                                             const SeqId* id, int32_t first, int32_t last) {
  const auto fail = [](const char* text) {
    post_error(kModule, SEV_ERROR, 0, 0, "%s", text);
    return std::nullopt;
  };
  if (!align) return fail("fail in ReadBufferFromSap [1]\n");
  if (align->segtype != SEGS_BOOLEAN) return fail("fatal fail in ReadBufferFromSap");
  const auto* segments = static_cast<const BoolSeg*>(align->segs);
  if (!segments) return fail("fail in ReadBufferFromSap [3-2]\n");
  const int row = SeqIdOrderInBioseqIdList(id, segments->ids) - 1;
  if (row < 0 || row >= segments->dim) return fail("fail in ReadBufferFromSap [3-4]");
  if (first < 0 || first >= SeqAlignLength(align)) return fail("fail in ReadBufferFromSap [4]\n");
  if (last <= first) {
    post_error(kModule, SEV_ERROR, 0, 0, "fail in ReadBufferFromSap [6] %d %d %d\n", 0, last,
               first);
    return std::nullopt;
  }
  std::string text;
  int32_t column = 0;
  for (int i = 0; i < segments->numseg && column <= last; column += segments->lens[i++]) {
    const int32_t end = std::min(column + segments->lens[i], last + 1);
    const int32_t count = end - std::max(column, first);
    if (count <= 0) continue;
    if (!segments->present[i * segments->dim + row]) {
      text.append(size_t(count), '-');
      continue;
    }
    const std::string_view part = residues.substr(0, size_t(count));
    text += part;
    if (part.size() < size_t(count)) break;
    residues.remove_prefix(part.size());
  }
  return text;
}

SeqAlign* CompSeqAlignFree(SeqAlign* aligns) {
  for (SeqAlign& align : each(aligns)) {
    if (align.segtype == SEGS_BOOLEAN && align.segs) {
      free_segments(static_cast<BoolSeg*>(std::exchange(align.segs, nullptr)));
    }
  }
  return SeqAlignSetFree(aligns);
}

SeqAnnot* CompSeqAnnotFree(SeqAnnot* annotation) {
  if (!annotation) return nullptr;
  SeqAlign* aligns = aligns_of(annotation);
  if (annotation->type != ANNOT_ALIGN) {
    post_error(kModule, SEV_WARNING, 0, 0, "fail in CompSeqAnnotFree [1] %d", annotation->type);
  } else if (!aligns) {
    post_error(kModule, SEV_WARNING, 0, 0, "fail in CompSeqAnnotFree [2]");
  } else if (aligns->segtype == SEGS_BOOLEAN) {
    annotation->data = CompSeqAlignFree(aligns);
  } else if (aligns->segtype == SEGS_DENSEG) {
    SeqAnnotFree(annotation);
  } else {
    post_error(kModule, SEV_WARNING, 0, 0, "fail in CompSeqAnnotFree [3] %d", aligns->segtype);
  }
  return nullptr;
}

void CompSeqAlignPrint(const SeqAlign* align) {
  if (!align || align->segtype != SEGS_BOOLEAN || !align->segs) return;
  const auto* segments = static_cast<const BoolSeg*>(align->segs);
  std::FILE* file = std::fopen("LogFile", "w");
  if (!file) return;
  std::fputc('\n', file);
  int row = 0;
  for (const SeqId& id : each(segments->ids)) {
    char text[121];
    SeqIdWrite(&id, text, SEQID_TEXT_FASTA_LONG, sizeof text);
    std::fprintf(file, "%d %s \n", ++row, text);
  }
  std::fputc('\n', file);
  for (row = 0; row < segments->dim; ++row) std::fprintf(file, " %d ", segments->from[row]);
  std::fputc('\n', file);
  for (int i = 0; i < segments->numseg; ++i) {
    std::fprintf(file, "%3d lg %6d ", i, segments->lens[i]);
    for (row = 0; row < segments->dim; ++row) {
      std::fprintf(file, " %d", segments->present[i * segments->dim + row]);
    }
    std::fputc('\n', file);
  }
  std::fputc('\n', file);
  std::fclose(file);
}

SeqLoc* SeqLocMixFromSeqAlign(const SeqAlign* align, const SeqId* id) {
  if (!align || align->segtype != SEGS_DENSEG || !align->segs) return nullptr;
  const DenseTable table{*static_cast<const DenseSeg*>(align->segs)};
  if (id) id = SeqIdFindBest(id, 0);
  const int row = row_of(table.dense.ids, id, table.rows);
  if (row == kNoRow) return nullptr;
  if (!id) id = table.dense.ids;
  const int other = row == 0 ? 1 : 0;
  if (other >= table.rows) return nullptr;
  ListBuilder<SeqLocSetFree> intervals;
  for (int i = 0; i < table.dense.numseg; ++i) {
    if (!table.has_letters(i, row) || !table.has_letters(i, other)) continue;
    const AlignPiece piece = table.piece(i, row);
    intervals.append(SeqLocIntNew(piece.start, piece.stop, STRAND_PLUS, id));
  }
  if (intervals.empty() || !intervals.head()->next) return intervals.release();
  return ValNodeAddPointer(nullptr, SEQLOC_MIX, intervals.release());
}

ValNode* SeqLocListOfBioseqsFromSeqAlign(const SeqAlign* aligns) {
  ListBuilder<ValNodeFree> locations;
  std::set<std::string> known;  // identifiers that were seen, and the best ones of sequences
  const auto is_new = [&](const SeqId* id) {
    return known.insert(single_id_text(*id, SEQID_TEXT_FASTA_LONG)).second;
  };
  for (const SeqAlign& align : each(aligns)) {
    if (align.segtype != SEGS_DENDIAG && align.segtype != SEGS_DENSEG) continue;
    for (const SeqId& id : each(SeqIdPtrFromSeqAlign(&align))) {
      if (!is_new(&id)) continue;
      const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(&id));
      const SeqId* best = sequence ? SeqIdFindBest(sequence->id, 0) : nullptr;
      if (!best || (!SeqIdMatch(best, &id) && !is_new(best))) continue;
      locations.add(0, SeqLocIntNew(0, BioseqGetLen(sequence.get()) - 1, STRAND_PLUS, &id));
    }
  }
  return locations.release();
}

int32_t SeqAlignBestScore(const SeqAlign* align) {
  int32_t best = 0;
  if (!align || align->segtype != SEGS_DENSEG) return best;
  for (const Score& score : each(align->score)) {
    if (score.choice == SCORE_INT && score.id && score.id->str && strstr(score.id->str, "score")) {
      best = score.value.int_value;
    }
  }
  return best;
}

}  // namespace quorl
