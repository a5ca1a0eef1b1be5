/*
 * Measures how far the rows of an alignment agree. ColumnReader takes the first part that rows_of
 * gives, fetches the sequences and hands out one string per column, with a letter, a gap or
 * another mark for each row. The public functions judge these columns with is_identical or
 * share_of and add up or collect the results. A reader that can't do its work has the length 0,
 * which must be checked before reading, as the percentages divide by it.
 */
#include "validator/alignments/identity.h"

#include <algorithm>
#include <deque>
#include <string>
#include <string_view>

#include "align/row_letters.h"
#include "objects/alignment.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/errors/messages.h"
#include "validator/alignments/rows.h"
#include "validator/features/product.h"

namespace quorl {
namespace {

// What a row can have in a column beside a letter.
constexpr char kGap = '-', kOutside = ' ', kPastTheEnd = '\0';

// Anything but the four bases comes back as it is, the mark for a place past the end included.
char ComplementChar(char base) {
  constexpr std::string_view kBases = "ACGT", kPartners = "TGCA";
  const size_t at = kBases.find(base);
  return at == kBases.npos ? base : kPartners[at];
}

// Reads an alignment column by column, and its sequences piece by piece.
class ColumnReader {
 public:
  ColumnReader(const SeqAlign* align, bool quiet) : own_(align ? align->index.entity_id : 0) {
    if (!align || (align->segtype != SEGS_DENSEG && align->segtype != SEGS_DENDIAG)) return;
    std::vector<AlignRows> parts = rows_of(align);
    if (parts.empty()) return;
    segments_ = std::move(parts[0].segments);
    // Segments have starts for at most dim rows, so identifiers beyond that number can't be looked
    // up in them.
    const size_t count = std::min(parts[0].ids.size(), size_t(parts[0].dim));
    for (size_t row = 0; row < count; ++row) {
      // Leaving here keeps length_ at 0, though some rows have been added already.
      if (!add_row(parts[0].ids[row], row)) {
        if (!quiet) Qel_Message(kMessageErrorNotice, "Unable to locate Bioseq in alignment");
        return;
      }
    }
    for (const AlignSegment& segment : segments_) length_ += std::max(segment.length, 0);
    // A damaged one may have any number of columns, but no letters to fill them.
    int64_t letters = 0;
    // A column needs a letter from at least one row, so two sequences of 100 letters can fill 200
    // columns at most; with 201 the length becomes 0.
    for (const Row& row : rows_) letters += row.sequence.sequence()->length;
    if (length_ > letters) length_ = 0;
  }
  int64_t length() const { return length_; }  // 0 when nothing can be told

  // Calls visit(letters) for each of the columns, with one letter for each row.
  template <class Visit>
  void read(int64_t first, int64_t last, Visit visit) {
    // The column at which segment i begins. For segments of 10 and 20 columns and the range 5 to
    // 14, the first gives its places 5 to 9; the second begins at column 10 and gives 0 to 4.
    int64_t column = 0;
    for (size_t i = 0; i < segments_.size(); ++i) {
      const int32_t length = std::max(segments_[i].length, 0);
      const auto start = int32_t(std::clamp<int64_t>(first - column, 0, length));
      const auto end = int32_t(std::clamp<int64_t>(last + 1 - column, 0, length));
      for (int32_t at = start; at < end; at += kPiece) {
        read_piece(i, at, std::min(kPiece, end - at), visit);
      }
      column += length;
    }
  }

 private:
  // Limits how much text is held for each row: a segment of 5000 columns is read as 4096 and 904.
  static constexpr int32_t kPiece = 4096;  // columns that are read at once
  struct Row {
    Row(const SeqId* id, size_t first, size_t last)
        : sequence(id, nullptr, true), first(first), last(last) {}
    ProductSequence sequence;
    size_t first, last;  // segments between which it has letters, inclusive
  };

  bool add_row(const SeqId* id, size_t row) {
    const auto has_letters = [&](const AlignSegment& one) { return one.starts[row] >= 0; };
    const auto first = std::ranges::find_if(segments_, has_letters);
    const auto last = std::find_if(segments_.rbegin(), segments_.rend(), has_letters);
    // A row of gaps lies outside of every column.
    rows_.emplace_back(id, size_t(first - segments_.begin()), size_t(segments_.rend() - last));
    // The reverse search yields the index behind the last segment with letters. For the starts -1,
    // 5, -1 that is 2, so last becomes 1, the same as first. For a row of gaps first is the number
    // of segments, which no index reaches.
    if (last != segments_.rend()) --rows_.back().last;
    return rows_.back().sequence.sequence();
  }

  // Fetches the text row by row and turns it into columns. One string serves for all columns of
  // the piece, so a visitor must not keep the view.
  template <class Visit>
  void read_piece(size_t segment, int32_t offset, int32_t count, Visit visit) {
    std::vector<std::string> lines;
    for (size_t row = 0; row < rows_.size(); ++row) {
      lines.push_back(letters(row, segment, offset, count));
    }
    std::string column(rows_.size(), kOutside);
    for (size_t i = 0; i < size_t(count); ++i) {
      for (size_t row = 0; row < lines.size(); ++row) column[row] = lines[row][i];
      visit(std::string_view(column));
    }
  }

  std::string letters(size_t row, size_t number, int32_t offset, int32_t count) const {
    const Row& own = rows_[row];
    const AlignSegment& segment = segments_[number];
    // Comes before the test for gaps, so that gaps at the ends of a row are told from those
    // within.
    if (number < own.first || number > own.last) return std::string(size_t(count), kOutside);
    if (segment.starts[row] < 0) return std::string(size_t(count), kGap);
    // A minus row runs backwards through its segment. With start 100, length 10 and pieces of 4,
    // the first piece is 106 to 109 and the second 102 to 105.
    const bool is_minus = segment.strands[row] == STRAND_MINUS;
    const int64_t from =
        int64_t{segment.starts[row]} + (is_minus ? segment.length - offset - count : offset);
    Bioseq* sequence = own.sequence.sequence();
    const int64_t to = std::min<int64_t>(from + count, sequence->length) - 1;
    std::string text =
        from <= to ? read_letters(sequence, int32_t(from), int32_t(to), STRAND_PLUS) : "";
    // Fills up before the reversal, so that in a minus row the places past the end come first,
    // where they belong.
    text.resize(size_t(count), kPastTheEnd);
    if (is_minus) {
      std::ranges::reverse(text);
      std::ranges::transform(text, text.begin(), ComplementChar);
    }
    return text;
  }

  // Stands before rows_, so it is set up before the sequences are fetched and outlasts them.
  const EntityScope own_;
  std::vector<AlignSegment> segments_;
  // A deque builds rows in place and doesn't move them as it grows.
  std::deque<Row> rows_;
  int64_t length_ = 0;
};

// What both letters can be; 0 for nothing.
char AmbiguousMatch(char a, char b) {
  struct Ambiguity {
    char letter;
    std::string_view bases;
  };
  constexpr Ambiguity kAmbiguities[] = {{'R', "AG"},  {'Y', "CT"}, {'M', "AC"},  {'K', "GT"},
                                        {'S', "CG"},  {'W', "AT"}, {'H', "ACT"}, {'B', "CGT"},
                                        {'V', "ACG"}, {'D', "AGT"}};
  // Either letter may be the ambiguous one, while the other has to be a plain base: 'R' with 'A'
  // and 'A' with 'R' both give 'A'.
  for (const Ambiguity& one : kAmbiguities) {
    if (one.letter == a && one.bases.find(b) != one.bases.npos) return b;
    if (one.letter == b && one.bases.find(a) != one.bases.npos) return a;
  }
  return 0;
}

bool is_identical(std::string_view column, bool internal_gaps) {
  // 'N' stands for "no letter yet". The common letter narrows on the way: after 'R' and 'A' it is
  // 'A', so a 'G' in the next row fails, though it would have matched the 'R'. A column of nothing
  // but 'N' and end gaps counts as identical.
  char common = 'N';
  for (const char letter : column) {
    if (letter == kGap && internal_gaps) return false;
    if (letter == common || letter == 'N' || letter == kOutside || letter == kGap) continue;
    if (common == 'N') {
      if (letter != kPastTheEnd) common = letter;
    } else if (!(common = AmbiguousMatch(common, letter))) {
      return false;
    }
  }
  return true;
}

// For "AAC-" the share is 2/3, or 2/4 when gaps count. Gaps enlarge the total but can't be the
// most frequent; ambiguous letters and places outside a row enter neither number.
double share_of(std::string_view column, bool count_gaps) {
  int32_t counts[4] = {}, gaps = 0;
  for (const char letter : column) {
    const size_t base = std::string_view("ACGT").find(letter);
    if (base < 4) ++counts[base];
    gaps += count_gaps && letter == kGap;
  }
  const int32_t total = counts[0] + counts[1] + counts[2] + counts[3] + gaps;
  return total > 0 ? double(std::ranges::max(counts)) / total : 0;
}

}  // namespace

int AlignmentPercentIdentity(const SeqAlign* align, bool internal_gaps, bool quiet) {
  ColumnReader columns(align, quiet);
  if (columns.length() == 0) return -1;
  int64_t identical = 0;
  columns.read(0, columns.length() - 1,
               [&](std::string_view column) { identical += is_identical(column, internal_gaps); });
  // Rounds down: 2 of 3 columns give 66.
  return int(identical * 100 / columns.length());
}

std::vector<double> GetAlignmentColumnPercentIdentities(const SeqAlign* align, int32_t start,
                                                        int32_t stop, bool count_gaps) {
  std::vector<double> shares;
  if (start < 0 || stop < start) return shares;
  ColumnReader columns(align, false);
  if (columns.length() == 0) return shares;
  columns.read(start, stop,
               [&](std::string_view column) { shares.push_back(share_of(column, count_gaps)); });
  // Columns behind the end of the alignment get 0: with 10 columns, the range 5 to 14 has five
  // measured shares and five zeros. The sum is done in 64 bits, as 0 to INT32_MAX has one column
  // more than an int32_t holds.
  shares.resize(size_t(int64_t{stop} - start + 1));
  return shares;
}

int WeightedAlignmentPercentIdentity(const SeqAlign* align, bool count_gaps) {
  ColumnReader columns(align, false);
  if (columns.length() == 0) return -1;
  double sum = 0;
  columns.read(0, columns.length() - 1,
               [&](std::string_view column) { sum += share_of(column, count_gaps); });
  // Shares of 1 and 0.5 in two columns make 75; fractions are cut off.
  return int(100 * sum / double(columns.length()));
}

}  // namespace quorl
