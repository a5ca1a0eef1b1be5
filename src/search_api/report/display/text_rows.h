// Sequences under each other as text, in blocks of so many columns: each row has its label, the
// position of its first letter and that of its last.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "search_api/report/aligned_letters.h"
#include "search_api/report/display_matrix.h"

namespace quorl {

// Letters that have no column in the display; they are shown below the row.
struct Insertion {
  int32_t column;  // they belong before it
  std::string letters;
};

// Besides "-", the letters may hold the marks of a shifted frame: a "/" for each base that is
// passed over, a "\" for each that is read twice. Blanks in the other row stand against them.
struct TextRow {
  std::string label;
  AlignedRow sequence;
  int32_t column = 0;  // of its first letter
  std::vector<Insertion> insertions = {};
};

// Stars below the master's letters.
struct MarkedStretch {
  std::string label;
  int32_t from, to;  // on the master's sequence, 0-based, inclusive
};

struct TextRows {
  TextRow master;               // over the whole width of the display
  std::vector<TextRow> others;  // by column
  std::optional<MarkedStretch> marked = {};
  bool is_protein = false;                // the letters are amino acids
  const DisplayMatrix* matrix = nullptr;  // of proteins; null: their letters aren't weighed
  bool master_last = false;
  bool out_of_frame = false;  // frames may shift
};

// The columns before the letters.
struct TextLayout {
  size_t label_width, number_width;
  bool has_strands;
  int16_t margin() const { return int16_t(label_width + number_width + (has_strands ? 5 : 2)); }
};

// `options` are ReportOption bits.
TextLayout layout_of(const TextRows& rows, uint32_t options);
void add_rows(const TextRows& rows, const TextLayout& layout, int16_t line_len, uint32_t options,
              std::string& text);

}  // namespace quorl
