#include "align/viewer/named_colors.h"

#include <algorithm>
#include <utility>

#include "runtime/settings/config_values.h"

namespace quorl {
namespace {

constexpr char kSection[] = "COLORS";

const OVR_ColorEntry kStructureColors[] = {{"Highlight", {255, 255, 0}}, {"Background", {0, 0, 0}},
                                           {"Helix", {0, 255, 0}},       {"Strand", {255, 165, 0}},
                                           {"Turn", {255, 69, 0}},       {"Coil", {0, 255, 255}}};

}  // namespace

NamedColors::NamedColors(std::string file) : file_(std::move(file)) {
  keep("Highlight", {255, 255, 0});
  keep("Default", {0, 0, 0});
}

const OVR_ColorCell* NamedColors::OVR_SearchColorbyName(const std::string& name) const {
  const auto found = std::ranges::find(colors_, name, &OVR_ColorEntry::name);
  return found == colors_.end() ? nullptr : &found->cell;
}

void NamedColors::keep(const std::string& name, const OVR_ColorCell& color) {
  const auto found = std::ranges::find(colors_, name, &OVR_ColorEntry::name);
  if (found == colors_.end()) {
    colors_.push_back({name, color});
  } else {
    found->cell = color;
  }
}

bool NamedColors::OVR_SetPaletteColor(const std::string& name, const OVR_ColorCell& color) {
  keep(name, color);
  return SetAppParamLong(file_.c_str(), kSection, name.c_str(),
                         color.red << 16 | color.green << 8 | color.blue);
}

bool NamedColors::OVR_GetPaletteColor(const std::string& name, const OVR_ColorCell& usual) {
  const int32_t value = GetAppParamLong(file_.c_str(), kSection, name.c_str(), -1);
  if (value == -1) return OVR_SetPaletteColor(name, usual);
  keep(name, {uint8_t(value >> 16), uint8_t(value >> 8), uint8_t(value)});
  return true;
}

bool NamedColors::OVR_DefaultSSColor() {
  return std::ranges::all_of(kStructureColors, [this](const OVR_ColorEntry& color) {
    return OVR_SetPaletteColor(color.name, color.cell);
  });
}

bool NamedColors::OVR_LoadSSColor() {
  return std::ranges::all_of(kStructureColors, [this](const OVR_ColorEntry& color) {
    return OVR_GetPaletteColor(color.name, color.cell);
  });
}

}  // namespace quorl
