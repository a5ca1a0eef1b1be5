/*
 * Searches and fills lists of colors, which are plain vectors read from front to back. The request
 * functions keep a color or a name from being entered twice. The searches give pointers into the
 * vector, which a later request can make invalid by growing it.
 */
#include "align/viewer/color_palette.h"

#include <algorithm>
#include <utility>

namespace quorl {

const OVR_ColorEntry* OVR_SearchColor(const ColorPalette& palette, const OVR_ColorCell& color) {
  const auto found = std::ranges::find_if(
      palette, [&](const OVR_ColorEntry& entry) { return entry.cell.has_color_of(color); });
  return found == palette.end() ? nullptr : &*found;
}

const OVR_ColorEntry* OVR_SearchColorbyName(const ColorPalette& palette, const std::string& name) {
  const auto found = std::ranges::find(palette, name, &OVR_ColorEntry::name);
  return found == palette.end() ? nullptr : &*found;
}

void OVR_RequestColor(ColorPalette* palette, const OVR_ColorCell& color) {
  if (OVR_SearchColor(*palette, color)) return;
  palette->push_back({.cell = {color.red, color.green, color.blue}});
}

void OVR_RequestColorbyName(ColorPalette* palette, OVR_ColorEntry entry) {
  // The new entry takes over the old one's place but brings its own index, which stands until
  // OVR_SetColorChoice numbers the list again.
  const auto found = std::ranges::find(*palette, entry.name, &OVR_ColorEntry::name);
  if (found == palette->end()) {
    palette->push_back(std::move(entry));
  } else {
    *found = std::move(entry);
  }
}

int32_t OVR_SetColorChoice(ColorPalette* palette) {
  int32_t count = 0;
  for (OVR_ColorEntry& entry : *palette) entry.index = count++;
  return count;
}

int32_t OVR_ColorIndex(const ColorPalette& palette, const OVR_ColorCell& color) {
  const OVR_ColorEntry* entry = OVR_SearchColor(palette, color);
  // The first entry has number 0 too; OVR_SearchColor tells it from a missing color.
  return entry ? entry->index : 0;
}

}  // namespace quorl
