// Functions that color the residues of a display, run by name in the order of their priorities, and
// the colors that belong to an object in memory.
#pragma once

#include <string>

#include "align/viewer/color_store.h"

namespace quorl {

bool OVR_AddColorFunc(OVR_ColorGlobal* colors, OVR_ColorQueue entry);
// The first entry of the function; false for none.
bool OVR_DeleteColorFunc(OVR_ColorGlobal* colors,
                         void (*function)(OVR_ColorGlobal* colors, void* value1, void* value2));

// Colors anew: first the functions that always run, as they were added, then those of that name,
// the lowest priority first.
bool OVR_ColorExecute(OVR_ColorGlobal* colors, void* value1, void* value2, const std::string& name);

// Gives the colors to a record in memory, with which they are freed. False when it has no entity.
bool OVR_AddColorGlobal(OVR_ColorGlobal* colors, const void* object);
OVR_ColorGlobal* OVR_GetColorGlobal(const void* object);    // null for none
OVR_ColorGlobal* OVR_GetColorGlobalEx(const void* object);  // made when there are none

}  // namespace quorl
