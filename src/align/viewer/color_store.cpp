/*
 * Stores a cell of color and style for each residue in three levels: rows, stretches of positions
 * within a row, and the cells of a stretch. A request finds or makes the row with
 * OVR_GetMediaInfo, then finds or makes the stretch with color_at, and picks the cell by its
 * offset. The vectors own the rows and stretches, while the bags just index them with keys that
 * lie inside those records, so both must be changed together. Colors that are put into cells are
 * also entered in the palette of colors in use.
 */
#include "align/viewer/color_store.h"

#include <algorithm>
#include <limits>

#include "align/id_order.h"
#include "objects/features/feature_definitions.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"

namespace quorl {

namespace {

constexpr char kModule[] = "viewer", kDefault[] = "Default";

// Both ends belong to the range, and `last` must stay below the size of feature_colors.
struct FeatureColor {
  uint8_t first, last;  // subtypes
  OVR_ColorCell color;
};
constexpr OVR_ColorCell kGrey{128, 128, 128}, kBlue{0, 0, 255}, kPink{255, 150, 255},
    kGreen{0, 128, 0}, kOchre{210, 154, 14};
constexpr FeatureColor kFeatureColors[] = {
    {FEATDEF_GENE, FEATDEF_GENE, kGrey},
    {FEATDEF_CDS, FEATDEF_CDS, kPink},
    {FEATDEF_PROT, FEATDEF_PROT, kGreen},
    {FEATDEF_PRERNA, FEATDEF_OTHERRNA, kBlue},
    {FEATDEF_EXON, FEATDEF_EXON, kPink},
    {FEATDEF_INTRON, FEATDEF_INTRON, kPink},
    {FEATDEF_MAT_PEPTIDE, FEATDEF_MAT_PEPTIDE, kGreen},
    {FEATDEF_MISC_RNA, FEATDEF_MISC_RNA, kBlue},
    {FEATDEF_MUTATION, FEATDEF_MUTATION, kOchre},
    {FEATDEF_PRECURSOR_RNA, FEATDEF_PRIM_TRANSCRIPT, kBlue},
    {FEATDEF_SIG_PEPTIDE, FEATDEF_SIG_PEPTIDE, kGreen},
    {FEATDEF_TRANSIT_PEPTIDE, FEATDEF_TRANSIT_PEPTIDE, kGreen},
    {FEATDEF_VARIATION, FEATDEF_VARIATION, kOchre},
    {FEATDEF_REGION, FEATDEF_REGION, kOchre},
    {FEATDEF_BOND, FEATDEF_BOND, {255, 92, 255}},
    {FEATDEF_SITE, FEATDEF_SITE, {255, 0, 0}},
    {FEATDEF_PSEC_STR, FEATDEF_PSEC_STR, {104, 201, 220}},
    {FEATDEF_HET, FEATDEF_HET, {128, 128, 0}},
    {FEATDEF_PREPROTEIN, FEATDEF_TRANSIT_PEPTIDE_AA, kGreen},
};

void post_invalid_call(const char* function) {
  post_error(kModule, SEV_ERROR, 0, 0, "Invalid call on %s", function);
}

// A sequence with row 0 or a number from 1 without a sequence will do; a sequence together with
// row 2, or neither of the two, names no row.
bool names_row(const SeqId* id, int32_t row) { return id ? row <= 0 : row > 0; }
bool can_be_asked(const OVR_ColorGlobal* colors, const SeqId* id, int32_t row,
                  const char* function) {
  // A bad row is passed on as missing colors, so both mistakes are reported by the same error.
  return has_colors(names_row(id, row) ? colors : nullptr, function);
}

// SAM_OrderSeqID orders some kinds by text in one direction only, which loses keys in a bag.
int32_t order_sequences(const void* a, const void* b) {
  const auto *first = static_cast<const SeqId*>(a), *second = static_cast<const SeqId*>(b);
  // The kinds are compared first, so SAM_OrderSeqID is asked only about two identifiers of the
  // same kind.
  return first->choice != second->choice ? first->choice - second->choice
                                         : SAM_OrderSeqID(first, second);
}

OVR_Color* stretch_at(const OVR_MediaInfo& info, int32_t position) {
  // A range of a single position equals the stretch that holds it in the order of
  // OVR_ComparePosition. This finds one answer because stretches don't overlap.
  const Span place{position, position};
  return static_cast<OVR_Color*>(B_GetBag(info.by_position.get(), &place));
}

// Ends before the stretches that it reaches, or begins behind them; none when one covers it.
bool add_default_color(OVR_ColorGlobal* colors, OVR_MediaInfo* info, Span range) {
  // With stretches 0 to 99 and 1000 to 1100, a request for 50 to 1074 is cut to 100 to 999. One
  // that lies inside a stretch needs no new cells and counts as done.
  for (const auto& other : info->colors) {
    switch (SAM_RangeOverlap(range.from, range.to, other->range.from, other->range.to)) {
      case RANGE_INSIDE:
        return true;
      case RANGE_OVER_START:
        range.to = other->range.from - 1;
        break;
      case RANGE_OVER_END:
        range.from = other->range.to + 1;
        break;
      default:
        break;
    }
  }
  OVR_Color* color = OVR_CreateDefaultColor(colors, range.from, range.to);
  if (!color) {
    post_error(kModule, SEV_ERROR, 0, 0, "Unable to create pColor in OVR_DefaultMediaInfoByLen");
    return false;
  }
  info->colors.emplace_back(color);
  // The key is the range inside the stretch itself. It stays where it is when the vector grows,
  // since the vector holds pointers, but it must not be changed while it is in the bag.
  B_Insert(info->by_position.get(), &color->range, color);
  return true;
}

// The stretch that holds a position, made when there is none.
OVR_Color* color_at(OVR_ColorGlobal* colors, OVR_MediaInfo* info, int32_t position) {
  constexpr int32_t kMore = 1024, kLast = std::numeric_limits<int32_t>::max();
  if (OVR_Color* color = stretch_at(*info, position)) return color;
  // Makes cells ahead, as neighbors are likely to be asked for next: position 500 gives 500 to
  // 1524. Near the largest int32_t the sum would overflow, so the stretch ends at that value.
  const int32_t to = position > kLast - kMore ? kLast : position + kMore;
  // No stretch holds the position, so trimming moves just the end and the second search finds the
  // new stretch.
  return add_default_color(colors, info, {position, to}) ? stretch_at(*info, position) : nullptr;
}

template <class Visit>
void each_cell(OVR_ColorGlobal* colors, Visit visit) {
  for (const auto& info : colors->media_infos) {
    for (const auto& color : info->colors) std::ranges::for_each(color->cells, visit);
  }
}

}  // namespace

bool OVR_DeleteColor(OVR_Color* color) {
  delete color;
  return color != nullptr;
}

bool OVR_DeleteMediaInfo(OVR_MediaInfo* info) {
  delete info;
  return info != nullptr;
}

// The caller owns the result until it passes it on, for example to OVR_AddColorGlobal.
OVR_ColorGlobal* OVR_CreateColorGlobal(bool default_first, const void* object) {
  auto* colors = new OVR_ColorGlobal;
  colors->default_first = default_first;
  colors->object = object;
  // "Default" must be there before cells are asked for: OVR_CreateDefaultColor makes none without
  // it.
  colors->named = {{{255, 255, 0}, "Highlight"}, {{0, 0, 0}, kDefault}};
  colors->by_id.reset(B_NewGlobal(order_sequences, 0));
  colors->by_row.reset(B_NewGlobal(OVR_CompareRow, 0));
  for (const FeatureColor& feature : kFeatureColors) {
    // std::fill stops before its end, so + 1 includes the last subtype. Subtypes outside the table
    // keep an empty cell.
    std::fill(&colors->feature_colors[feature.first], &colors->feature_colors[feature.last] + 1,
              feature.color);
  }
  return colors;
}

bool OVR_DeleteColorGlobal(OVR_ColorGlobal* colors) {
  delete colors;
  return true;
}

bool has_colors(const OVR_ColorGlobal* colors, const char* function) {
  if (!colors) post_invalid_call(function);
  return colors != nullptr;
}

OVR_ColorCell* OVR_GetColor(OVR_ColorGlobal* colors, const SeqId* id, int32_t row,
                            int32_t position) {
  if (!can_be_asked(colors, id, row, "OVR_GetColor")) return nullptr;
  OVR_Color* color = color_at(colors, OVR_GetMediaInfo(colors, id, row), position);
  return color ? OVR_GetCellByPosition(color, position) : nullptr;
}

RowCells::RowCells(OVR_ColorGlobal* colors, size_t row)
    : colors_(colors), info_(OVR_GetMediaInfo(colors, nullptr, int32_t(row) + 1)) {}

OVR_ColorCell* RowCells::find(int32_t position) {
  // Remembers the stretch, so that at() answers for the next positions in it without a search in
  // the bag.
  stretch_ = info_ ? color_at(colors_, info_, position) : nullptr;
  return stretch_ ? OVR_GetCellByPosition(stretch_, position) : nullptr;
}

bool OVR_SetColor(OVR_ColorGlobal* colors, const SeqId* id, int32_t row, int32_t position,
                  const OVR_ColorCell& cell) {
  return can_be_asked(colors, id, row, "OVR_SetColor") &&
         OVR_SetColorInMediaInfo(colors, OVR_GetMediaInfo(colors, id, row), position, cell);
}

bool OVR_SetColorInMediaInfo(OVR_ColorGlobal* colors, OVR_MediaInfo* info, int32_t position,
                             const OVR_ColorCell& cell) {
  if (!has_colors(info ? colors : nullptr, "OVR_SetColorInMediaInfo")) return false;
  OVR_Color* color = color_at(colors, info, position);
  // The palette is touched only once the cell has been set, so a failed call adds no color.
  if (!color || !OVR_SetCellByPosition(color, position, cell)) return false;
  OVR_RequestColor(&colors->palette, cell);
  return true;
}

OVR_ColorCell OVR_GetFeatColor(const OVR_ColorGlobal& colors, uint8_t subtype) {
  // The table has 97 entries; a subtype from 97 on gets an empty cell instead of a read past the
  // end.
  return subtype < colors.feature_colors.size() ? colors.feature_colors[subtype] : OVR_ColorCell{};
}

bool OVR_DefaultColor(OVR_ColorGlobal* colors) {
  if (!has_colors(colors, "OVR_DefaultColor")) return false;
  const OVR_ColorEntry* usual = OVR_SearchColorbyName(colors->named, kDefault);
  if (!usual) return false;
  // `usual` points into `named`, so it stays good when `palette` grows here.
  OVR_RequestColor(&colors->palette, usual->cell);
  each_cell(colors, [usual](OVR_ColorCell& cell) { cell = usual->cell; });
  return true;
}

bool OVR_Clear2Default(OVR_ColorGlobal* colors) {
  if (!has_colors(colors, "OVR_Clear2Default")) return false;
  const OVR_ColorEntry* usual = OVR_SearchColorbyName(colors->named, kDefault);
  if (!usual) return false;
  each_cell(colors, [&color = usual->cell](OVR_ColorCell& cell) {
    // Built from the three color parts and the cell's own style, which a plain assignment would
    // overwrite.
    cell = {color.red, color.green, color.blue, cell.style};
  });
  return true;
}

bool OVR_ClearColor(OVR_ColorGlobal* colors) {
  if (!has_colors(colors, "OVR_ClearColor")) return false;
  for (const auto& info : colors->media_infos) {
    // The bag points at the stretches, so it is replaced before they are freed. The rows stay,
    // with their visibility, and get new cells when they are next asked for.
    info->by_position.reset(B_NewGlobal(OVR_ComparePosition, 0));
    info->colors.clear();
  }
  return true;
}

bool OVR_DefaultMediaInfo(OVR_ColorGlobal* colors, const SeqId* id) {
  if (!can_be_asked(colors, id, 0, "OVR_DefaultMediaInfo")) return false;
  // Owned unlocks the sequence on every way out, once its length has been read.
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(id));
  if (!sequence) {
    post_error(kModule, SEV_ERROR, 0, 0, "BioseqLockById failed in OVR_DefaultMediaInfo");
    return false;
  }
  // Positions count from 0, so a length of 500 gives 0 to 499. An empty sequence gives an end of
  // -1, which the call below rejects with an error.
  return OVR_DefaultMediaInfoByLen(colors, id, 0, 0, sequence->length - 1);
}

bool OVR_DefaultMediaInfoByLen(OVR_ColorGlobal* colors, const SeqId* id, int32_t row, int32_t from,
                               int32_t to) {
  // An empty range is reported like missing colors, and before OVR_GetMediaInfo could make a row
  // for it.
  if (!can_be_asked(to < from ? nullptr : colors, id, row, "OVR_DefaultMediaInfoByLen")) {
    return false;
  }
  return add_default_color(colors, OVR_GetMediaInfo(colors, id, row), {from, to});
}

OVR_Color* OVR_CreateDefaultColor(OVR_ColorGlobal* colors, int32_t from, int32_t to) {
  if (!colors || to < from) {
    post_invalid_call("OVR_CreateDefaultColor");
    return nullptr;
  }
  const OVR_ColorEntry* usual = OVR_SearchColorbyName(colors->named, kDefault);
  if (!usual) return nullptr;
  OVR_RequestColor(&colors->palette, usual->cell);
  // Both ends are included: 10 to 12 needs 3 cells. The count is worked out in size_t, since 0 to
  // the largest int32_t would overflow an int32_t.
  return new OVR_Color{{from, to}, std::vector(size_t(to) - from + 1, usual->cell)};
}

OVR_ColorCell* OVR_GetCellByPosition(OVR_Color* color, int32_t position) {
  // Cells are found by their distance from the start: position 105 in a stretch from 100 is cell
  // 5.
  return color->range.holds(position) ? &color->cells[size_t(position) - color->range.from]
                                      : nullptr;
}

bool OVR_SetCellByPosition(OVR_Color* color, int32_t position, const OVR_ColorCell& cell) {
  OVR_ColorCell* place = OVR_GetCellByPosition(color, position);
  if (place) *place = cell;
  return place != nullptr;
}

// Never null for a valid row, on which the callers that have already checked their arguments rely.
// A row made here is visible and has no cells yet.
OVR_MediaInfo* OVR_GetMediaInfo(OVR_ColorGlobal* colors, const SeqId* id, int32_t row) {
  if (!can_be_asked(colors, id, row, "OVR_GetMediaInfo")) return nullptr;
  void* known = id ? B_GetBag(colors->by_id.get(), id) : B_GetBag(colors->by_row.get(), &row);
  if (known) return static_cast<OVR_MediaInfo*>(known);
  OVR_MediaInfo* info = OVR_NewMediaInfo(id, row, nullptr, true);
  OVR_AddMediaInfo(colors, info);
  return info;
}

// Takes over `first`, but copies the identifiers, so the caller keeps its own. For an invalid call
// it returns null and `first` still belongs to the caller.
OVR_MediaInfo* OVR_NewMediaInfo(const SeqId* id, int32_t row, OVR_Color* first, bool visible) {
  if (!names_row(id, row)) {
    post_invalid_call("OVR_NewMediaInfo");
    return nullptr;
  }
  auto* info = new OVR_MediaInfo;
  if (id) info->ids.reset(SeqIdSetDup(id));
  info->row = row;
  info->visible = visible;
  info->by_position.reset(B_NewGlobal(OVR_ComparePosition, 0));
  if (first) {
    info->colors.emplace_back(first);
    B_Insert(info->by_position.get(), &first->range, first);
  }
  return info;
}

bool OVR_AddMediaInfo(OVR_ColorGlobal* colors, OVR_MediaInfo* info) {
  if (!colors || !info) {
    post_invalid_call("OVR_AddMediaInfo");
    return false;
  }
  colors->media_infos.emplace_back(info);
  // A row goes into one of the two bags, depending on whether it has identifiers. The key lies in
  // the record, so its number or identifiers must not change from here on.
  if (info->ids) {
    B_Insert(colors->by_id.get(), info->ids.get(), info);
  } else {
    B_Insert(colors->by_row.get(), &info->row, info);
  }
  return true;
}

bool OVR_RemoveMediaInfo(OVR_ColorGlobal* colors, const SeqId* id, int32_t row) {
  if (!can_be_asked(colors, id, row, "OVR_RemoveMediaInfo")) return false;
  const auto found = std::ranges::find_if(
      colors->media_infos, [=](const auto& info) { return OVR_CompareAllIds(id, row, *info); });
  if (found == colors->media_infos.end()) return false;
  // The bag's key lies in the record that erase() frees, so it has to go first.
  remove_from_bag((id ? colors->by_id : colors->by_row).get(), found->get());
  colors->media_infos.erase(found);
  return true;
}

std::vector<const SeqId*> OVR_IdList(const OVR_ColorGlobal& colors) {
  // The pointers belong to the rows and last as long as these do; rows known by number are left
  // out.
  std::vector<const SeqId*> ids;
  for (const auto& info : colors.media_infos) {
    if (info->ids) ids.push_back(info->ids.get());
  }
  return ids;
}

bool OVR_IsVisible(OVR_ColorGlobal* colors, const SeqId* id, int32_t row) {
  // An invalid call posts an error and counts as visible. Asking about a valid row that is not
  // there yet makes it.
  return !can_be_asked(colors, id, row, "OVR_IsVisible") ||
         OVR_GetMediaInfo(colors, id, row)->visible;
}

bool OVR_SetVisible(OVR_ColorGlobal* colors, const SeqId* id, int32_t row, bool visible) {
  if (!can_be_asked(colors, id, row, "OVR_SetVisible")) return false;
  OVR_GetMediaInfo(colors, id, row)->visible = visible;
  return true;
}

bool OVR_CompareAllIds(const SeqId* id, int32_t row, const OVR_MediaInfo& info) {
  return id ? SeqIdIn(id, info.ids.get()) : !info.ids && info.row == row;
}

int32_t OVR_CompareRow(const void* row_a, const void* row_b) {
  if (!row_a || !row_b) return 1;
  // Row numbers in the bag start at 1, so the difference can't overflow. Null keys equal nothing,
  // not even each other.
  return *static_cast<const int32_t*>(row_a) - *static_cast<const int32_t*>(row_b);
}

int32_t OVR_ComparePosition(const void* span_a, const void* span_b) {
  if (!span_a || !span_b) return 0;
  const auto *a = static_cast<const Span*>(span_a), *b = static_cast<const Span*>(span_b);
  const RangeOverlap overlap = SAM_RangeOverlap(a->from, a->to, b->from, b->to);
  // 5 to 5 against 0 to 1024 gives 0, which lets a single position find its stretch; against 10 to
  // 20 it gives -1.
  return overlap == RANGE_BEFORE ? -1 : overlap == RANGE_AFTER ? 1 : 0;
}

}  // namespace quorl
