// Sequences under each other as text, in blocks of so many columns: each row has its label, the
// position of its first letter and that of its last.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "search_api/report/aligned_letters.h"
#include "search_api/report/display/row_record.h"
#include "search_api/report/display_matrix.h"

namespace quorl {

// Letters that have no column in the display; they are shown below the row. Without letters, the
// row passes over a part of its sequence, and goes on from `position`.
struct Insertion {
  int32_t column;  // they belong before it
  std::string letters;
  int32_t position = 0;  // of the first letter, on the sequence of the row; not of translated ones
};

// On the sequence of a row, 0-based, inclusive.
struct FeatInterval {
  int32_t from, to;
  bool operator==(const FeatInterval&) const = default;
};

// What is marked below the letters of a row: signs for its parts, "~" for what lies between them.
struct FeatNode {
  std::string label;
  char mark = '*';
  uint8_t strand = 0;  // STRAND_...
  std::vector<FeatInterval> parts;
  std::string codons = {};  // of a protein from its first letter on: in place of signs, three lines
  uint8_t subtype = 0;      // FEATDEF_...
  ItemNumbers item = {};    // zeros for a mark that isn't a record's feature
  int32_t from() const { return std::ranges::min(parts, {}, &FeatInterval::from).from; }
  int32_t to() const { return std::ranges::max(parts, {}, &FeatInterval::to).to; }
};

// A sequence of an alignment as a row. Besides "-", the letters may hold the marks of a shifted
// frame: a "/" for each base that is passed over, a "\" for each that is read twice. Blanks in the
// other row stand against them.
struct AlignNode {
  std::string label;
  bool is_numbered = true;  // with the positions of its first and last letter
  AlignedRow sequence;
  int32_t column = 0;  // of its first letter
  std::vector<Insertion> insertions = {};
  std::vector<FeatNode> features = {};  // not of translated sequences
  RowRecord record = {};                // empty in reports of searches
  int32_t end_column() const { return column + int32_t(sequence.letters.size()); }
};

struct AlignNodes {
  AlignNode master;                         // over the whole width of the display
  std::vector<AlignNode> others;            // shown by column
  bool is_protein = false;                  // the letters are amino acids
  const DisplayMatrix* matrix = nullptr;    // of proteins; null: their letters aren't weighed
  const PositionScores* profile = nullptr;  // of a protein master, in place of the matrix
  bool master_last = false;
  bool out_of_frame = false;  // frames may shift
  // A line above them. Such rows are shown only in blocks where the others have letters.
  std::string heading = {};
};

// The columns before the letters.
struct TextLayout {
  size_t label_width, number_width;
  bool has_strands;
  int16_t margin() const { return int16_t(label_width + number_width + (has_strands ? 5 : 2)); }
};

// `options` are ReportOption bits. Several groups of rows have the same columns, and stand below
// each other in every block.
TextLayout layout_of(std::span<const AlignNodes> groups, uint32_t options);

// A line of the text, for viewers whose users point at it.
struct TextAlignBuf {
  ItemNumbers item;  // the sequence or feature that it shows
  bool is_feature;
  std::string letters;  // or the marks of the feature
};
// The lines are only listed if asked for.
void add_rows(std::span<const AlignNodes> groups, const TextLayout& layout, int16_t line_len,
              uint32_t options, std::string& text, std::vector<TextAlignBuf>* lines = nullptr);

}  // namespace quorl
