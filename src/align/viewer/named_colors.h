// Colors that displays know by name, such as those of a protein's structure. They are settings of
// section "COLORS", which a program and its users share; `file` is the one of the settings, as
// config_values.h names it.
#pragma once

#include <string>

#include "align/viewer/color_store.h"

namespace quorl {

// Both give a color its name and write it to the settings; the second one takes it from there when
// they have it. False when it could not be written.
bool OVR_SetPaletteColor(OVR_ColorGlobal* colors, const std::string& name, const char* file,
                         const OVR_ColorCell& color);
bool OVR_GetPaletteColor(OVR_ColorGlobal* colors, const std::string& name, const char* file,
                         const OVR_ColorCell& usual);

// The colors of helices, strands, turns and coils: the usual ones, or those of the settings.
bool OVR_DefaultSSColor(OVR_ColorGlobal* colors, const char* file);
bool OVR_LoadSSColor(OVR_ColorGlobal* colors, const char* file);

}  // namespace quorl
