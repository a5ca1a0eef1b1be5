// Lists of colors: those that a display uses, and those that have names.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "align/viewer/styles.h"

namespace quorl {

struct OVR_ColorEntry {
  OVR_ColorCell cell;
  std::string name = {};  // empty for a color in use
  int32_t index = 0;      // among the choices of a menu
};
using ColorPalette = std::vector<OVR_ColorEntry>;

// The first entry with that color, whatever its style, or with exactly that name; null for none.
const OVR_ColorEntry* OVR_SearchColor(const ColorPalette& palette, const OVR_ColorCell& color);
const OVR_ColorEntry* OVR_SearchColorbyName(const ColorPalette& palette, const std::string& name);

// Adds a color that is not there yet. A new entry takes the place of the one with its name.
void OVR_RequestColor(ColorPalette* palette, const OVR_ColorCell& color);
void OVR_RequestColorbyName(ColorPalette* palette, OVR_ColorEntry entry);

// Numbers the entries from 0 and gives their count; the number of a color, 0 also for none.
int32_t OVR_SetColorChoice(ColorPalette* palette);
int32_t OVR_ColorIndex(const ColorPalette& palette, const OVR_ColorCell& color);

}  // namespace quorl
