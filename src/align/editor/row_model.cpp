/*
 * Turns a display into rows of one position per column, which edits can change, and builds
 * paragraphs and a ruler from them again. A row is named either by its number, which stays the
 * same, or by its line, which depends on row_order and visible. Functions that take a line look it
 * up through rows_by_line, which is worked out anew on each call, so hiding or moving rows leaves
 * nothing else to update. The column flags in aligned hold for all rows together.
 */
#include "align/editor/row_model.h"

#include <algorithm>
#include <iterator>
#include <numeric>
#include <tuple>
#include <utility>

#include "align/viewer/paragraphs.h"
#include "objects/ids/seqid.h"

namespace quorl {

namespace {

int32_t place_of(const std::vector<int32_t>& rows, int32_t row) {
  const auto found = std::ranges::find(rows, row);
  return found == rows.end() ? kNone : int32_t(found - rows.begin());
}

const RulerDescr* first_aligned(const std::vector<RulerDescr>& ruler) {
  const auto found = std::ranges::find(ruler, false, &RulerDescr::is_unaligned);
  return found == ruler.end() ? nullptr : &*found;
}

bool set_visible(PLAXOR_Model* model, int32_t row, bool visible) {
  // A number outside the rows counts as no change.
  if (row < 0 || row >= int32_t(model->rows.size()) || model->visible[row] == visible) return false;
  model->visible[row] = visible;
  return true;
}

}  // namespace

EditedRow::EditedRow(std::vector<int32_t> positions, uint8_t strand, const SeqId* id,
                     RowEntity entity)
    : positions_(std::make_shared<std::vector<int32_t>>(std::move(positions))),
      strand_(strand),
      id_(SeqIdDup(id), SeqIdFree),
      entity_(entity) {}

std::vector<int32_t>& EditedRow::edit() {
  // Positions shared with a copy of the row are cloned before the first write. The reference given
  // is good for writing only until the row is copied again; after that it would change both, so
  // call this anew.
  if (positions_.use_count() > 1) {
    positions_ = std::make_shared<std::vector<int32_t>>(*positions_);
  }
  return *positions_;
}

PLAXOR_Model PLAXOR_New(const OvrDisplayList& display) {
  PLAXOR_Model model;
  for (const DisplayRow& row : display.rows) {
    std::vector<int32_t> positions;
    for (const ParaG& paragraph : row.paragraphs) {
      const std::vector<int32_t> part = positions_of(paragraph);
      positions.insert(positions.end(), part.begin(), part.end());
      if (!model.rows.empty()) continue;  // the columns are those of the first row
      for (const MsaTxtDisp& run : paragraph.run_list) {
        model.aligned.insert(model.aligned.end(), size_t(run.width()), !run.is_unaligned);
      }
    }
    // Shorter rows are filled up with gaps and longer ones cut, so that each row has a position
    // for every column, as is_gap and the loops over columns() need.
    positions.resize(model.aligned.size(), kNone);
    const size_t number = model.rows.size();
    model.rows.emplace_back(
        std::move(positions), ZENTIK_GetStrandinPGPList(row.paragraphs), row.id.get(),
        number < display.entities.size() ? display.entities[number] : RowEntity{});
  }
  model.visible.assign(model.rows.size(), true);
  // The size must be set first, because PLAXOR_RestoreRowOrder only fills the places that are
  // there.
  model.row_order.resize(model.rows.size());
  PLAXOR_RestoreRowOrder(&model);
  // Never below 0, since PLAXOR_ReMakeRuler counts the aligned columns up from here.
  model.first_align_index = std::max(PLAXOR_GetFirstAlignIndex(display), 0);
  return model;
}

OvrDisplayList PLAXOR_PopListNew(const PLAXOR_Model& model) {
  OvrDisplayList display;
  display.aln_length = model.columns();
  display.ruler = PLAXOR_ReMakeRuler(model);
  // Hidden rows are left out and the others come in line order, so a model made from this display
  // numbers its rows by the present lines. Entities are added in step with the rows, because
  // PLAXOR_New pairs them by index.
  for (const int32_t number : rows_by_line(model)) {
    const EditedRow& row = model.rows[number];
    const int32_t line = int32_t(display.rows.size());
    DisplayRow& shown = display.rows.emplace_back();
    shown.id.reset(SeqIdDup(row.id()));
    shown.paragraphs.push_back(PLAXOR_GetParaGPtr(model, line));
    display.entities.push_back(row.entity());
  }
  return display;
}

int32_t PLAXOR_GetFirstDisplayCoord(const OvrDisplayList& display) {
  const RulerDescr* stretch = first_aligned(display.ruler);
  return stretch ? stretch->disp_start : kNone;
}

int32_t PLAXOR_GetFirstAlignIndex(const OvrDisplayList& display) {
  const RulerDescr* stretch = first_aligned(display.ruler);
  return stretch ? stretch->align_start : kNone;
}

std::vector<int32_t> rows_by_line(const PLAXOR_Model& model) {
  std::vector<int32_t> rows;
  std::ranges::copy_if(model.row_order, std::back_inserter(rows),
                       [&](int32_t row) { return model.visible[row]; });
  return rows;
}

int32_t PLAXOR_GetNumVisibleRows(const PLAXOR_Model& model) {
  return int32_t(std::ranges::count(model.visible, true));
}

int32_t PLAXOR_GetRowOrder(const PLAXOR_Model& model, int32_t row) {
  return place_of(model.row_order, row);
}

int32_t PLAXOR_GetDisplayRow(const PLAXOR_Model& model, int32_t row) {
  return place_of(rows_by_line(model), row);
}

bool PLAXOR_IsBefore(const PLAXOR_Model& model, int32_t a, int32_t b) {
  const int32_t place = PLAXOR_GetRowOrder(model, a), other = PLAXOR_GetRowOrder(model, b);
  // A row without a place comes before none, and one with a place comes before any that has none.
  return place != kNone && (other == kNone || place <= other);
}

int32_t PLAXOR_GetInsertRow(const PLAXOR_Model& model, int32_t row) {
  const std::vector<int32_t> lines = rows_by_line(model);
  const auto behind = std::ranges::find_if(
      lines, [&](int32_t shown) { return PLAXOR_IsBefore(model, row, shown); });
  return int32_t(behind - lines.begin());
}

bool PLAXOR_HideRow(PLAXOR_Model* model, int32_t row) { return set_visible(model, row, false); }

bool PLAXOR_ShowRow(PLAXOR_Model* model, int32_t row) { return set_visible(model, row, true); }

void PLAXOR_HideAllRows(PLAXOR_Model* model) { model->visible.assign(model->rows.size(), false); }

void PLAXOR_ShowAllRows(PLAXOR_Model* model) { model->visible.assign(model->rows.size(), true); }

bool PLAXOR_MoveRow(PLAXOR_Model* model, int32_t from_line, int32_t to_line) {
  const std::vector<int32_t> lines = rows_by_line(*model);
  const int32_t count = int32_t(lines.size());
  if (from_line < 0 || to_line < 0 || from_line >= count || to_line >= count) return false;
  const auto order = model->row_order.begin();
  const int32_t from = PLAXOR_GetRowOrder(*model, lines[from_line]);
  const int32_t to = PLAXOR_GetRowOrder(*model, lines[to_line]);
  if (to < from) {
    std::rotate(order + to, order + from, order + from + 1);
  } else {
    std::rotate(order + from, order + from + 1, order + to + 1);
  }
  return true;
}

void PLAXOR_RestoreRowOrder(PLAXOR_Model* model) {
  // Visibility is not touched, so hidden rows stay hidden.
  std::iota(model->row_order.begin(), model->row_order.end(), 0);
}

const EditedRow* row_on(const PLAXOR_Model& model, int32_t line) {
  const std::vector<int32_t> rows = rows_by_line(model);
  return line < 0 || line >= int32_t(rows.size()) ? nullptr : &model.rows[rows[line]];
}

EditedRow* row_on(PLAXOR_Model* model, int32_t line) {
  // The cast only gives back the write access that the caller's model already had.
  return const_cast<EditedRow*>(row_on(*model, line));
}

int32_t PLAXOR_GetNumResidues(const PLAXOR_Model& model, int32_t line) {
  const EditedRow* row = row_on(model, line);
  if (!row) return 0;
  Span range;
  for (const int32_t position : row->positions()) {
    // Only the outermost positions matter, so residues between them that stand in no column are
    // counted as well.
    if (position != kNone) range.extend({position, position});
  }
  return range.length();
}

ParaG PLAXOR_GetParaGPtr(const PLAXOR_Model& model, int32_t line) {
  const EditedRow* const found = row_on(model, line);
  if (!found) return {};
  const EditedRow& row = *found;
  // On the minus strand positions fall from column to column.
  const int32_t step = row.strand() == STRAND_MINUS ? -1 : 1;
  const std::vector<int32_t>& positions = row.positions();
  ParaG paragraph{.last_letter = model.columns() - 1, .number = 1, .first_line = line};
  int32_t end;
  for (int32_t column = 0; column < model.columns(); column = end) {
    const bool is_gap = row.is_gap(column), is_unaligned = !model.aligned[column];
    for (end = column + 1; end < model.columns(); ++end) {
      // Residues go on as long as each position follows the one before by a step. On the plus
      // strand, aligned columns with 3, 4, gap, 5 give three runs: residues 3 to 4, a gap in
      // column 2, and residue 5. A jump in the positions also begins a new run, even without a
      // gap.
      const bool continues = is_gap ? row.is_gap(end) : positions[end] == positions[end - 1] + step;
      if (!continues || model.aligned[end] == is_unaligned) break;
    }
    MsaTxtDisp run{.from = column,
                   .to = end - 1,
                   .is_unaligned = is_unaligned,
                   .text_style = !is_gap        ? TextStyle::kResidues
                                 : is_unaligned ? TextStyle::kPadding
                                                : TextStyle::kGap,
                   .strand = row.strand()};
    // Gaps keep their columns as the range, while residues get sequence positions, lowest first:
    // 9, 8, 7 on the minus strand become 7 to 9.
    if (!is_gap) std::tie(run.from, run.to) = std::minmax(positions[column], positions[end - 1]);
    paragraph.run_list.push_back(run);
  }
  return paragraph;
}

std::vector<RulerDescr> PLAXOR_ReMakeRuler(const PLAXOR_Model& model) {
  std::vector<RulerDescr> ruler;
  int32_t align_column = model.first_align_index;
  for (int32_t column = 0; column < model.columns(); ++column) {
    const bool is_unaligned = !model.aligned[column];
    // A stretch begins only where the kind changes, so aligned and unaligned ones alternate. Two
    // unaligned columns, three aligned, one unaligned and one aligned give 0-1, 2-4, 5 and 6; with
    // first_align_index 0 the aligned ones start at 0 and 3 in the alignment.
    if (ruler.empty() || ruler.back().is_unaligned != is_unaligned) {
      ruler.push_back({.disp_start = column,
                       .disp_stop = column,
                       .align_start = is_unaligned ? kNone : align_column,
                       .is_unaligned = is_unaligned});
    }
    ruler.back().disp_stop = column;
    align_column += !is_unaligned;
  }
  return ruler;
}

bool PLAXOR_AreSimilarRulerDescrs(const RulerDescr& a, const RulerDescr& b) {
  // Unaligned stretches match whatever their widths. Aligned ones may stand in different display
  // columns, as only the place in the alignment and the width count.
  if (a.is_unaligned || b.is_unaligned) return a.is_unaligned == b.is_unaligned;
  return a.align_start == b.align_start && a.disp_stop - a.disp_start == b.disp_stop - b.disp_start;
}

std::optional<RulerPlace> PLAXOR_IsColValid(const std::vector<RulerDescr>& ruler, int32_t column) {
  int32_t blocks = 0;
  for (const RulerDescr& stretch : ruler) {
    if (column >= stretch.disp_start && column <= stretch.disp_stop) {
      return RulerPlace{blocks, stretch.is_unaligned, column - stretch.disp_start,
                        stretch.disp_stop - stretch.disp_start + 1};
    }
    // Counted after the test, so a column inside a block does not count that block itself.
    blocks += !stretch.is_unaligned;
  }
  return std::nullopt;
}

bool PLAXOR_AreSimilarRulers(const std::vector<RulerDescr>& a, const std::vector<RulerDescr>& b,
                             int32_t* first, int32_t* second) {
  *first = *second = kNone;
  auto own = a.begin(), other = b.begin();
  if (own != a.end() && own->is_unaligned) ++own;
  if (other != b.end() && other->is_unaligned) ++other;
  for (; own != a.end() && other != b.end(); ++own, ++other) {
    if (!PLAXOR_AreSimilarRulerDescrs(*own, *other)) break;
  }
  const auto ends = [](auto place, const std::vector<RulerDescr>& ruler) {
    // A single unaligned stretch left at the end does not count as a difference.
    return place == ruler.end() || (place->is_unaligned && place + 1 == ruler.end());
  };
  if (ends(own, a) && ends(other, b)) return true;
  // If one ruler has a block of five columns at 0 and the other two unaligned columns before a
  // block of four, they part at 0 and 2.
  if (own != a.end()) *first = own->disp_start;
  if (other != b.end()) *second = other->disp_start;
  return false;
}

}  // namespace quorl
