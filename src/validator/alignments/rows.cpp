#include "validator/alignments/rows.h"

#include <algorithm>
#include <string>

#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/byte_store.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_stream.h"
#include "validator/features/product.h"

namespace quorl {
namespace {

constexpr int32_t rows_in(int16_t dim) { return dim == 0 ? 2 : std::max<int32_t>(dim, 0); }

std::vector<const SeqId*> list_of(const SeqId* ids) {
  std::vector<const SeqId*> list;
  for (const SeqId& id : each(ids)) list.push_back(&id);
  return list;
}

AlignRows from_diagonal(const DenseDiag& diagonal) {
  AlignRows rows{list_of(diagonal.id), {}, rows_in(diagonal.dim)};
  AlignSegment segment{diagonal.len, {}, {}};
  for (int32_t row = 0; diagonal.starts && row < rows.dim; ++row) {
    segment.starts.push_back(diagonal.starts[row]);
    segment.strands.push_back(diagonal.strands ? diagonal.strands[row] : uint8_t(STRAND_UNKNOWN));
  }
  rows.segments.push_back(std::move(segment));
  return rows;
}

AlignRows from_dense(const DenseSeg& dense) {
  AlignRows rows{list_of(dense.ids), {}, rows_in(dense.dim)};
  for (int32_t i = 0; dense.starts && dense.lens && i < dense.numseg; ++i) {
    AlignSegment segment{dense.lens[i], {}, {}};
    for (int32_t row = 0; row < rows.dim; ++row) {
      const int64_t place = int64_t(i) * rows.dim + row;
      segment.starts.push_back(dense.starts[place]);
      segment.strands.push_back(dense.strands ? dense.strands[place] : uint8_t(STRAND_UNKNOWN));
    }
    rows.segments.push_back(std::move(segment));
  }
  return rows;
}

AlignRows from_standard(const StdSeg& standard) {
  AlignRows rows{{}, {}, rows_in(standard.dim)};
  AlignSegment segment;
  for (const SeqLoc& location : each(standard.loc)) {
    rows.ids.push_back(SeqLocId(&location));
    const bool is_gap = location.choice == SEQLOC_NULL || location.choice == SEQLOC_EMPTY;
    segment.starts.push_back(is_gap ? -1 : SeqLocStart(&location));
    segment.strands.push_back(is_gap ? uint8_t(STRAND_UNKNOWN) : SeqLocStrand(&location));
    if (!is_gap) segment.length = std::max(segment.length, SeqLocLen(&location));
  }
  rows.segments.push_back(std::move(segment));
  return rows;
}

AlignRows from_packed(const PackSeg& packed) {
  AlignRows rows{list_of(packed.ids), {}, rows_in(packed.dim)};
  if (!packed.starts || !packed.lens) return rows;
  std::vector<int32_t> next(packed.starts, packed.starts + rows.dim);
  const auto is_present = [&](int64_t bit) {  // missing bits are 0
    const size_t byte = size_t(bit / 8);
    return packed.present && byte < packed.present->content.size() &&
           (packed.present->content[byte] >> (7 - bit % 8) & 1);
  };
  for (int32_t i = 0; i < packed.numseg; ++i) {
    AlignSegment segment{packed.lens[i], {}, {}};
    for (int32_t row = 0; row < rows.dim; ++row) {
      const bool is_there = is_present(int64_t(i) * rows.dim + row);
      segment.starts.push_back(is_there ? next[size_t(row)] : -1);
      segment.strands.push_back(packed.strands ? packed.strands[row] : uint8_t(STRAND_UNKNOWN));
      if (is_there) next[size_t(row)] += std::max(packed.lens[i], 0);
    }
    rows.segments.push_back(std::move(segment));
  }
  return rows;
}

// ---- Identity

char complement(char base) {
  switch (base) {
    case 'A':
      return 'T';
    case 'T':
      return 'A';
    case 'C':
      return 'G';
    case 'G':
      return 'C';
    default:
      return base;
  }
}

// What both letters can be; 0 for nothing.
char common_letter(char a, char b) {
  struct Ambiguity {
    char letter;
    const char* bases;
  };
  constexpr Ambiguity kAmbiguities[] = {{'R', "AG"},  {'Y', "CT"}, {'M', "AC"},  {'K', "GT"},
                                        {'S', "CG"},  {'W', "AT"}, {'H', "ACT"}, {'B', "CGT"},
                                        {'V', "ACG"}, {'D', "AGT"}};
  if (a == b) return a;
  for (const Ambiguity& one : kAmbiguities) {
    const std::string bases(one.bases);
    if (one.letter == a && bases.find(b) != bases.npos) return b;
    if (one.letter == b && bases.find(a) != bases.npos) return a;
  }
  return 0;
}

struct RowLetters {
  std::string letters;         // of the whole sequence
  size_t first = 0, last = 0;  // segments between which it has residues, inclusive
};

}  // namespace

std::vector<AlignRows> rows_of(const SeqAlign* alignment) {
  std::vector<AlignRows> all;
  if (!alignment->segs) return all;
  switch (alignment->segtype) {
    case SEGS_DENDIAG:
      for (const DenseDiag& one : each(static_cast<const DenseDiag*>(alignment->segs))) {
        all.push_back(from_diagonal(one));
      }
      break;
    case SEGS_DENSEG:
      all.push_back(from_dense(*static_cast<const DenseSeg*>(alignment->segs)));
      break;
    case SEGS_STD:
      for (const StdSeg& one : each(static_cast<const StdSeg*>(alignment->segs))) {
        all.push_back(from_standard(one));
      }
      break;
    case SEGS_PACKED:
      all.push_back(from_packed(*static_cast<const PackSeg*>(alignment->segs)));
      break;
    default:
      break;
  }
  return all;
}

int alignment_percent_identity(const AlignRows& rows, bool internal_gaps) {
  const size_t count = std::min(rows.ids.size(), size_t(rows.dim));
  std::vector<RowLetters> sequences(count);
  for (size_t row = 0; row < count; ++row) {
    const ProductSequence sequence(rows.ids[row], nullptr, true);
    if (!sequence.sequence()) return -1;
    sequences[row].letters = letters_of(sequence.sequence());
    const auto has_row = [&](const AlignSegment& one) { return one.starts[row] >= 0; };
    const auto first = std::ranges::find_if(rows.segments, has_row);
    if (first == rows.segments.end()) return -1;
    sequences[row].first = size_t(first - rows.segments.begin());
    sequences[row].last =
        size_t(rows.segments.rend() -
               std::find_if(rows.segments.rbegin(), rows.segments.rend(), has_row)) -
        1;
  }
  int64_t identical = 0, columns = 0;
  for (size_t i = 0; i < rows.segments.size(); ++i) {
    const AlignSegment& segment = rows.segments[i];
    for (int32_t column = 0; column < segment.length; ++column) {
      char common = 'N';
      for (size_t row = 0; row < count && common; ++row) {
        const RowLetters& own = sequences[row];
        if (i < own.first || i > own.last) continue;
        if (segment.starts[row] < 0) {
          if (internal_gaps) common = 0;
          continue;
        }
        const bool is_minus = segment.strands[row] == STRAND_MINUS;
        const int64_t position =
            int64_t(segment.starts[row]) + (is_minus ? segment.length - 1 - column : column);
        if (position >= std::ssize(own.letters)) {
          common = 0;
          continue;
        }
        const char letter =
            is_minus ? complement(own.letters[size_t(position)]) : own.letters[size_t(position)];
        if (letter != 'N') common = common == 'N' ? letter : common_letter(common, letter);
      }
      ++columns;
      identical += common != 0;
    }
  }
  return columns > 0 ? int(identical * 100 / columns) : -1;
}

}  // namespace quorl
