// Colors that displays know by name, such as those of a protein's structure. They are settings of
// section "COLORS", which a program and its users share.
#pragma once

#include <string>
#include <vector>

#include "align/viewer/styles.h"

namespace quorl {

struct OVR_ColorEntry {
  std::string name;
  OVR_ColorCell cell;
};

class NamedColors {
 public:
  // `file`: of the settings, as config_values.h names it.
  explicit NamedColors(std::string file);

  // The color of that name; null for none.
  const OVR_ColorCell* OVR_SearchColorbyName(const std::string& name) const;
  // Both give the color a name. The first one writes it to the settings, the second one takes it
  // from there when they have it. False when it could not be written.
  bool OVR_SetPaletteColor(const std::string& name, const OVR_ColorCell& color);
  bool OVR_GetPaletteColor(const std::string& name, const OVR_ColorCell& usual);

  // The colors of helices, strands, turns and coils: the usual ones, or those of the settings.
  bool OVR_DefaultSSColor();
  bool OVR_LoadSSColor();

 private:
  void keep(const std::string& name, const OVR_ColorCell& color);

  std::string file_;
  std::vector<OVR_ColorEntry> colors_;
};

}  // namespace quorl
