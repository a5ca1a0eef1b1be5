#include "align/aligned_text.h"

#include <numeric>
#include <utility>

#include "align/alignment_access.h"
#include "align/row_letters.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"
#include "search_core/stats/standard_matrices.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

constexpr int32_t kManyColumns = 1'000'000;
constexpr std::string_view kNucleotides = "-ACGT";
constexpr std::string_view kAminoAcids = "-ABCDEFGHIKLMNPQRSTVWXYZU*";

std::string row_text(const SegmentTable& table, int row, Bioseq* sequence) {
  const Span range = table.range(row);
  const RowLetters letters(sequence, range.from, range.to);
  std::string text;
  for (size_t i = 0; i < table.size(); ++i) {
    const SegmentTable::Cell& cell = table.cell(i, row);
    if (cell.is_gap()) {
      text.append(table.length(i), '-');
    } else {
      letters.add(cell.start, cell.start + table.length(i) - 1, cell.strand, &text);
    }
  }
  return text;
}

}  // namespace

bool can_fill_columns(const SeqId* rows, int64_t columns) {
  int64_t residues = 0;
  for (const SeqId& id : each(rows)) {
    const int32_t length = sequence_length(&id, true);
    residues += length < 0 ? kManyColumns : length;
  }
  return columns <= residues;
}

bool is_readable(const DenseSeg& dense) {
  if (!has_possible_range(dense)) return false;
  // Only long alignments are worth a look at their sequences.
  const int32_t columns = std::accumulate(dense.lens, dense.lens + dense.numseg, 0);
  return columns <= kManyColumns || can_fill_columns(dense.ids, columns);
}

AlignedText read_rows(const DenseSeg& dense) {
  AlignedText text;
  if (!is_readable(dense)) return text;
  const SegmentTable table(dense);
  for (const SeqId& id : each(dense.ids)) {
    const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(&id));
    const int row = int(text.rows.size());
    if (row == table.rows()) break;
    if (row == 0 && sequence) text.is_protein = !is_nucleotide(sequence->mol);
    text.rows.push_back(sequence ? row_text(table, row, sequence.get()) : "");
  }
  return text;
}

AlignedText read_pair(const DenseSeg& dense, Bioseq* first, Bioseq* second) {
  if (rows_of(dense.dim) < 2 || !is_readable(dense)) return {};
  const int32_t row = BioseqOrderInSeqIdList(dense.ids, first);
  const bool is_turned = row == 1 || (row == -1 && BioseqOrderInSeqIdList(dense.ids, second) == 0);
  if (is_turned) std::swap(first, second);
  const SegmentTable table(dense);
  return {{row_text(table, 0, first), row_text(table, 1, second)}, !is_nucleotide(first->mol)};
}

int residue_class(char letter, bool is_protein) {
  const std::string_view classes = is_protein ? kAminoAcids : kNucleotides;
  const size_t place = classes.find(letter);
  if (place != std::string_view::npos) return int(place);
  return is_protein ? int(kAminoAcids.find('X')) : int(kNucleotides.size());
}

int AlnMgr2GetScoreForPair(char a, char b, bool is_protein) {
  if (a == '-' || b == '-') return 0;
  if (!is_protein) return a == b ? 1 : -3;
  const auto known = [](char letter) { return letter == 'U' ? '*' : letter; };
  return ZORVSM_GetScore(&ZORVSM_Blosum62, known(a), known(b));
}

}  // namespace quorl
