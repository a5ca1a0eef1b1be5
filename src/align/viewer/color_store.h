// A color and style for each residue of the rows of a display.
//
// A row is named either by its sequence (with row 0) or by its number from 1 (without a sequence).
// Its cells are made when they are first asked for, a stretch at a time, and have the color named
// "Default". Calls without colors, or that name no row, post an error and give null or false.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "align/span.h"
#include "align/viewer/color_palette.h"
#include "align/viewer/key_bag.h"
#include "align/viewer/styles.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

// The cells of a stretch of positions.
struct OVR_Color {
  Span range;
  std::vector<OVR_ColorCell> cells;
};
bool OVR_DeleteColor(OVR_Color* color);  // false for null

struct OVR_MediaInfo {
  Owned<SeqId, SeqIdSetFree> ids;  // null for a row that is known by its number
  int32_t row = 0;
  std::vector<Owned<OVR_Color, OVR_DeleteColor>> colors;  // as they were made; none overlap
  KeyBag by_position;                                     // the same
  bool visible = true;
};
bool OVR_DeleteMediaInfo(OVR_MediaInfo* info);  // false for null

struct OVR_ColorGlobal;
struct OVR_ColorQueue {  // a function that colors residues, see color_functions.h
  std::string name;
  void (*function)(OVR_ColorGlobal* colors, void* value1, void* value2);
  int32_t priority = 0;
  bool always = false;  // whatever name is asked for
  int16_t extra = 0;    // the caller's own
};

struct OVR_ColorGlobal {
  std::vector<Owned<OVR_MediaInfo, OVR_DeleteMediaInfo>> media_infos;
  bool default_first = false;  // coloring begins with "Default" everywhere
  std::vector<OVR_ColorQueue> queue;
  ColorPalette palette;  // the colors in use
  ColorPalette named;
  KeyBag by_id, by_row;                               // the rows
  std::array<OVR_ColorCell, 97> feature_colors = {};  // by FEATDEF_...
  const void* object = nullptr;                       // that is displayed
};
OVR_ColorGlobal* OVR_CreateColorGlobal(bool default_first, const void* object);
bool OVR_DeleteColorGlobal(OVR_ColorGlobal* colors);  // true also for null
// Posts an error for a function that is called without colors.
bool has_colors(const OVR_ColorGlobal* colors, const char* function);

// The cell of a position. The pointer stays good until the row's colors are cleared.
OVR_ColorCell* OVR_GetColor(OVR_ColorGlobal* colors, const SeqId* id, int32_t row,
                            int32_t position);
bool OVR_SetColor(OVR_ColorGlobal* colors, const SeqId* id, int32_t row, int32_t position,
                  const OVR_ColorCell& cell);
bool OVR_SetColorInMediaInfo(OVR_ColorGlobal* colors, OVR_MediaInfo* info, int32_t position,
                             const OVR_ColorCell& cell);
// The same for a numbered row of which many positions are asked for, one after the other.
class RowCells {
 public:
  RowCells(OVR_ColorGlobal* colors, size_t row);  // counted from 0 here
  OVR_ColorCell* at(int32_t position) {
    const bool is_here = stretch_ && stretch_->range.holds(position);
    return is_here ? &stretch_->cells[size_t(position) - stretch_->range.from] : find(position);
  }

 private:
  OVR_ColorCell* find(int32_t position);

  OVR_ColorGlobal* colors_;
  OVR_MediaInfo* info_;
  OVR_Color* stretch_ = nullptr;  // that had the last position
};
OVR_ColorCell OVR_GetFeatColor(const OVR_ColorGlobal& colors, uint8_t subtype);

// All cells get the color and style of "Default", or its color alone, or are forgotten.
bool OVR_DefaultColor(OVR_ColorGlobal* colors);
bool OVR_Clear2Default(OVR_ColorGlobal* colors);
bool OVR_ClearColor(OVR_ColorGlobal* colors);

// Cells with the color "Default" for a whole sequence, or for what has none yet at the beginning of
// a stretch.
bool OVR_DefaultMediaInfo(OVR_ColorGlobal* colors, const SeqId* id);
bool OVR_DefaultMediaInfoByLen(OVR_ColorGlobal* colors, const SeqId* id, int32_t row, int32_t from,
                               int32_t to);
OVR_Color* OVR_CreateDefaultColor(OVR_ColorGlobal* colors, int32_t from, int32_t to);
OVR_ColorCell* OVR_GetCellByPosition(OVR_Color* color, int32_t position);  // null outside
bool OVR_SetCellByPosition(OVR_Color* color, int32_t position, const OVR_ColorCell& cell);

// Rows. OVR_GetMediaInfo makes what is missing; a new record belongs to the caller until it is
// added.
OVR_MediaInfo* OVR_GetMediaInfo(OVR_ColorGlobal* colors, const SeqId* id, int32_t row);
OVR_MediaInfo* OVR_NewMediaInfo(const SeqId* id, int32_t row, OVR_Color* first, bool visible);
bool OVR_AddMediaInfo(OVR_ColorGlobal* colors, OVR_MediaInfo* info);
bool OVR_RemoveMediaInfo(OVR_ColorGlobal* colors, const SeqId* id, int32_t row);
std::vector<const SeqId*> OVR_IdList(const OVR_ColorGlobal& colors);
bool OVR_IsVisible(OVR_ColorGlobal* colors, const SeqId* id, int32_t row);
bool OVR_SetVisible(OVR_ColorGlobal* colors, const SeqId* id, int32_t row, bool visible);

// Is it the row of the sequence, by any of its identifiers, or else the one with that number?
bool OVR_CompareAllIds(const SeqId* id, int32_t row, const OVR_MediaInfo& info);
// Orders of keys, for key_bag.h: of row numbers, and of ranges, where those that overlap are equal.
int32_t OVR_CompareRow(const void* row_a, const void* row_b);
int32_t OVR_ComparePosition(const void* span_a, const void* span_b);

}  // namespace quorl
