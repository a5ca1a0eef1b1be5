/*
 * Renders indexed alignments. AlnMgr2PrintSeqAlign prepares the letters of the rows once and then
 * goes through blocks of columns, asking AlnMgr2GetNextAlnBit for the pieces of each row in the
 * block. am_print_sa_index prints the lists of a child's index, and AlnMgr2DumpIndexedAlnToFile
 * writes the alignments themselves, where one failure makes the result false but the rest is still
 * tried.
 */
#include "align/index/index_print.h"

#include <algorithm>
#include <span>
#include <vector>

#include "align/aligned_text.h"
#include "align/index/index_queries.h"
#include "align/index/index_walk.h"
#include "align/row_letters.h"
#include "objects/ids/seqid.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/asn/stream.h"

namespace quorl {

namespace {

struct PrintedRow {
  std::string name;  // as wide as its column
  RowLetters letters;
};

PrintedRow read_row(const SeqAlign* align, int32_t row) {
  constexpr size_t kNameColumns = 12;
  const auto id = AlnMgr2GetNthSeqIdPtr(align, row);
  std::string name = seqid_text(id.get(), SEQID_TEXT_FASTA_SHORT);
  // Pads short names and cuts long ones, so that the letters of all rows begin in the same column.
  name.resize(kNameColumns, ' ');
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(id.get()));
  if (!sequence) return {std::move(name), {}};
  const Span range = AlnMgr2GetNthSeqRangeInSA(align, row);
  return {std::move(name), RowLetters(sequence.get(), range.from, range.to)};
}

void add_numbers(std::span<const int32_t> numbers, std::string* text) {
  for (const int32_t number : numbers) *text += std::to_string(number) + " ";
  *text += "\n";
}

bool write_with_rows(const SeqAlign* align, int32_t rows, AsnIo* out) {
  // A shallow copy, so that the number of rows can differ in the output while the original stays
  // as it is. It shares its pointers with the original and must not be freed.
  SeqAlign written = *align;
  written.dim = int16_t(rows);
  return SeqAlignAsnWrite(&written, out, nullptr);
}

}  // namespace

std::string AlnMgr2PrintSeqAlign(const SeqAlign* align, int32_t line_length) {
  constexpr int32_t kLongestLine = 200;
  const IndexedSegments segments = indexed_segments(align);
  if (line_length < 1 || line_length > kLongestLine || !segments || !is_readable(*segments.dense)) {
    return "";
  }
  const int32_t columns = AlnMgr2GetAlnLength(align);
  std::vector<PrintedRow> rows;
  for (int32_t row = 1; row <= AlnMgr2GetNumRows(align); ++row) {
    rows.push_back(read_row(align, row));
  }
  std::string text;
  for (int32_t from = 0; from < columns; from += line_length) {
    // 130 columns in lines of 60 give 0 - 59, 60 - 119 and 120 - 129.
    const int32_t to = std::min(from + line_length, columns) - 1;
    text += std::to_string(from) + " - " + std::to_string(to) + "\n";
    for (size_t row = 0; row < rows.size(); ++row) {
      text += rows[row].name;
      // The piece is both the question and the place reached: each call moves it on, so a row
      // needs a fresh one per block. Rows count from 1 here, but from 0 in the vector.
      AlnMsg2 piece{.from_aln = from, .to_aln = to, .row_num = int32_t(row) + 1};
      while (AlnMgr2GetNextAlnBit(align, &piece)) {
        if (piece.is_gap) {
          text.append(size_t(piece.length()), '-');
        } else {
          rows[row].letters.add(piece.from_row, piece.to_row, piece.strand, &text);
        }
      }
      text += "\n";
    }
    text += "\n\n";
  }
  return text;
}

std::string am_print_sa_index(const SeqAlign* align) {
  const SAIndex2* index = child_index2(align);
  if (!index) return "";
  std::string text = "Rows: " + std::to_string(index->rowdata.size()) +
                     "\nSegments: " + std::to_string(index->aligncoords.size()) +
                     "\nAnchor: " + std::to_string(index->anchor) + "\nAlignment coordinates: ";
  add_numbers(index->aligncoords, &text);
  text += "\n";
  for (size_t row = 0; row < index->rowdata.size(); ++row) {
    const SARowDat2& segments = index->rowdata[row];
    text += "row " + std::to_string(row + 1) + "\n";
    const auto add_list = [&](const char* name, const std::vector<int32_t>& numbers) {
      text += name + (": " + std::to_string(numbers.size())) + "\n";
      add_numbers(numbers, &text);
    };
    add_list("numsect", segments.sect);
    add_list("numunsect", segments.unsect);
    add_list("numinsect", segments.insect);
  }
  return text;
}

bool AlnMgr2DumpIndexedAlnToFile(const SeqAlign* align, const char* path) {
  const AMAlignIndex2* parent = parent_index2(align);
  // Asked before the file is opened, since mode "w" would empty an existing one.
  if (!parent && !child_index2(align)) return false;
  AsnIo* out = AsnIoOpen(path, "w");
  if (!out) return false;
  bool written = true;
  const auto write = [&](const SeqAlign* one, int32_t rows) {
    // The call stands before `written`, or a first failure would skip all later alignments.
    written = write_with_rows(one, rows, out) && written;
    AsnIoReset(out);
  };
  if (parent && parent->sharedaln) write(parent->sharedaln, 0);
  for (const SeqAlign* one = align; one; one = parent ? one->next : nullptr) {
    // An alignment with dim 0 is written with the number of rows from its index, and a negative
    // answer counts as 0.
    write(one, one->dim ? one->dim : std::max(AlnMgr2GetNumRows(one), 0));
  }
  // Flushed before closing, so that a failure of the last output still counts.
  written = AsnIoFlush(out) && written;
  AsnIoClose(out);
  return written;
}

}  // namespace quorl
