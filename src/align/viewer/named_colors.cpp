/*
 * Keeps named colors both in a palette in memory and in the COLORS section of a settings file.
 * Setting a color writes to both; getting one reads the file and then sets the result, so a color
 * the file lacks is added to it with its usual value.
 */
#include "align/viewer/named_colors.h"

#include <algorithm>

#include "runtime/errors/error_post.h"
#include "runtime/settings/config_values.h"

namespace quorl {
namespace {

constexpr char kSection[] = "COLORS";

const OVR_ColorEntry kStructureColors[] = {{{255, 255, 0}, "Highlight"}, {{0, 0, 0}, "Background"},
                                           {{0, 255, 0}, "Helix"},       {{255, 165, 0}, "Strand"},
                                           {{255, 69, 0}, "Turn"},       {{0, 255, 255}, "Coil"}};

// Both functions for these colors have one message.
bool can_have_structure_colors(const OVR_ColorGlobal* colors) {
  if (!colors) post_error("viewer", SEV_ERROR, 0, 0, "Invalid Call on OVR_DefaultSSColor");
  return colors;
}

}  // namespace

bool OVR_SetPaletteColor(OVR_ColorGlobal* colors, const std::string& name, const char* file,
                         const OVR_ColorCell& color) {
  if (!colors || !file) return false;
  OVR_RequestColorbyName(&colors->named, {color, name});
  // Packed into one number: 255, 165, 0 becomes 255 * 65536 + 165 * 256 + 0 = 16753920. Other
  // fields of the cell are not stored.
  return SetAppParamLong(file, kSection, name.c_str(),
                         color.red << 16 | color.green << 8 | color.blue);
}

bool OVR_GetPaletteColor(OVR_ColorGlobal* colors, const std::string& name, const char* file,
                         const OVR_ColorCell& usual) {
  if (!colors) return false;
  // -1 stands for a missing entry. It cannot be a packed color, as these run from 0 to 16777215.
  const int32_t value = GetAppParamLong(file, kSection, name.c_str(), -1);
  const OVR_ColorCell known{uint8_t(value >> 16), uint8_t(value >> 8), uint8_t(value)};
  return OVR_SetPaletteColor(colors, name, file, value == -1 ? usual : known);
}

bool OVR_DefaultSSColor(OVR_ColorGlobal* colors, const char* file) {
  // Stops at the first color that fails; those before it stay set.
  return can_have_structure_colors(colors) &&
         std::ranges::all_of(kStructureColors, [=](const OVR_ColorEntry& color) {
           return OVR_SetPaletteColor(colors, color.name, file, color.cell);
         });
}

bool OVR_LoadSSColor(OVR_ColorGlobal* colors, const char* file) {
  return can_have_structure_colors(colors) &&
         std::ranges::all_of(kStructureColors, [=](const OVR_ColorEntry& color) {
           return OVR_GetPaletteColor(colors, color.name, file, color.cell);
         });
}

}  // namespace quorl
