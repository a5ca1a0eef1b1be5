// The rows of an alignment while it is edited: which residue stands in which column, which rows are
// shown and in which order.
//
// All rows have the same columns, and each column is aligned or not. Edits move residues and gaps;
// a row keeps its residues in their order. Rows have numbers from 0, as the display had them when
// editing began; lines count the rows that are shown.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "align/viewer/display_list.h"

namespace quorl {

// Copies share their positions until one of them is changed.
class EditedRow {
 public:
  // `id` names the sequence, whose record is `entity`; null and zeros when unknown.
  EditedRow(std::vector<int32_t> positions, uint8_t strand, const SeqId* id, RowEntity entity);
  // Of each column, kNone for a gap.
  const std::vector<int32_t>& positions() const { return *positions_; }
  std::vector<int32_t>& edit();
  bool is_gap(int32_t column) const { return (*positions_)[size_t(column)] == kNone; }
  uint8_t strand() const { return strand_; }
  const SeqId* id() const { return id_.get(); }
  const RowEntity& entity() const { return entity_; }

 private:
  std::shared_ptr<std::vector<int32_t>> positions_;
  uint8_t strand_;
  std::shared_ptr<const SeqId> id_;
  RowEntity entity_;
};

struct PLAXOR_Model {
  std::vector<EditedRow> rows;
  std::vector<bool> aligned;       // each column
  std::vector<bool> visible;       // each row
  std::vector<int32_t> row_order;  // rows that are not shown have a place, too
  int32_t first_align_index = 0;   // the alignment's column in which the first aligned one stands
  int32_t columns() const { return int32_t(aligned.size()); }
};

PLAXOR_Model PLAXOR_New(const OvrDisplayList& display);
// The lines as they are now, with their ruler: a display of its own that can be printed.
OvrDisplayList PLAXOR_PopListNew(const PLAXOR_Model& model);
// The first aligned column of a display, and where it stands in the alignment; kNone without one.
int32_t PLAXOR_GetFirstDisplayCoord(const OvrDisplayList& display);
int32_t PLAXOR_GetFirstAlignIndex(const OvrDisplayList& display);

std::vector<int32_t> rows_by_line(const PLAXOR_Model& model);
int32_t PLAXOR_GetNumVisibleRows(const PLAXOR_Model& model);
int32_t PLAXOR_GetRowOrder(const PLAXOR_Model& model, int32_t row);     // its place, kNone for none
int32_t PLAXOR_GetDisplayRow(const PLAXOR_Model& model, int32_t row);   // its line, kNone for none
bool PLAXOR_IsBefore(const PLAXOR_Model& model, int32_t a, int32_t b);  // also for a row and itself
// The line on which a row that is not shown would come.
int32_t PLAXOR_GetInsertRow(const PLAXOR_Model& model, int32_t row);
// False when they change nothing.
bool PLAXOR_HideRow(PLAXOR_Model* model, int32_t row);
bool PLAXOR_ShowRow(PLAXOR_Model* model, int32_t row);
void PLAXOR_HideAllRows(PLAXOR_Model* model);
void PLAXOR_ShowAllRows(PLAXOR_Model* model);
bool PLAXOR_MoveRow(PLAXOR_Model* model, int32_t from_line, int32_t to_line);
void PLAXOR_RestoreRowOrder(PLAXOR_Model* model);

// The row on a line; null for a line that there isn't.
const EditedRow* row_on(const PLAXOR_Model& model, int32_t line);
EditedRow* row_on(PLAXOR_Model* model, int32_t line);
int32_t PLAXOR_GetNumResidues(const PLAXOR_Model& model, int32_t line);  // from first to last
// A line as a display shows it; empty for none.
ParaG PLAXOR_GetParaGPtr(const PLAXOR_Model& model, int32_t line);
std::vector<RulerDescr> PLAXOR_ReMakeRuler(const PLAXOR_Model& model);
// Are both unaligned, or the same columns of the alignment?
bool PLAXOR_AreSimilarRulerDescrs(const RulerDescr& a, const RulerDescr& b);
// Which stretch of a ruler has a column, and how many blocks come before it; nothing outside.
struct RulerPlace {
  int32_t blocks_before;
  bool is_unaligned;
  int32_t offset, width;  // of the column in the stretch, and of that
};
std::optional<RulerPlace> PLAXOR_IsColValid(const std::vector<RulerDescr>& ruler, int32_t column);
// Do the aligned stretches have the same widths and places in the alignment? Unaligned ones may
// differ, and miss at the ends. Else *first and *second say where the rulers part, kNone at an end.
bool PLAXOR_AreSimilarRulers(const std::vector<RulerDescr>& a, const std::vector<RulerDescr>& b,
                             int32_t* first, int32_t* second);

}  // namespace quorl
