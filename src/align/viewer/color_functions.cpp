/*
 * Keeps a queue of coloring functions in an OVR_ColorGlobal and runs those that are asked for,
 * handing them the colors and two values of the caller's. A run empties the palette, may then
 * reset the cells to "Default", and goes through the queue twice. The colors hang on the object
 * manager's entity of a record as user data of type kColorData, so a later call with an object of
 * the same entity finds them again.
 */
#include "align/viewer/color_functions.h"

#include <algorithm>
#include <utility>

#include "objmgr/entries.h"
#include "objmgr/user_data.h"

namespace quorl {

namespace {

constexpr uint16_t kColorData = 14;  // the type of an entity's user data

void* OVR_FreeUserData(void* colors) {
  OVR_DeleteColorGlobal(static_cast<OVR_ColorGlobal*>(colors));
  return nullptr;
}

}  // namespace

bool OVR_AddColorFunc(OVR_ColorGlobal* colors, OVR_ColorQueue entry) {
  if (!has_colors(colors, "OVR_AddColorQueue")) return false;
  colors->queue.push_back(std::move(entry));
  return true;
}

bool OVR_DeleteColorFunc(OVR_ColorGlobal* colors,
                         void (*function)(OVR_ColorGlobal* colors, void* value1, void* value2)) {
  if (!has_colors(colors, "OVR_DeleteColorQueue")) return false;
  const auto found = std::ranges::find(colors->queue, function, &OVR_ColorQueue::function);
  if (found == colors->queue.end()) return false;
  colors->queue.erase(found);
  return true;
}

bool OVR_ColorExecute(OVR_ColorGlobal* colors, void* value1, void* value2,
                      const std::string& name) {
  if (!has_colors(colors, "OVR_ColorExecute")) return false;
  colors->palette.clear();  // the functions fill it again
  if (colors->default_first) OVR_DefaultColor(colors);
  const auto run = [&](auto is_asked) {
    // The copy is made anew for each pass, so an entry that a function adds in the first pass can
    // still run in the second.
    const std::vector<OVR_ColorQueue> queue = colors->queue;  // functions may change it
    for (const OVR_ColorQueue& entry : queue) {
      if (is_asked(entry)) entry.function(colors, value1, value2);
    }
  };
  run([](const OVR_ColorQueue& entry) { return entry.always; });
  // Sorted after the first pass, so that entries added during it are placed too. Equal priorities
  // keep their order: 5, 1, 5 becomes 1, 5, 5.
  std::ranges::stable_sort(colors->queue, {}, &OVR_ColorQueue::priority);
  run([&](const OVR_ColorQueue& entry) { return entry.name == name; });
  return true;
}

bool OVR_AddColorGlobal(OVR_ColorGlobal* colors, const void* object) {
  const uint16_t entity = ObjMgrGetEntityIDForPointer(object);
  ObjMgrUserData* data = entity ? ObjMgrAddUserData(entity, 0, kColorData, 0) : nullptr;
  if (!data) return false;
  data->data.pointer_value = colors;
  data->freefunc = OVR_FreeUserData;
  return true;
}

OVR_ColorGlobal* OVR_GetColorGlobal(const void* object) {
  const uint16_t entity = ObjMgrGetEntityIDForPointer(object);
  const ObjMgrUserData* data = entity ? ObjMgrGetUserData(entity, 0, kColorData, 0) : nullptr;
  return data ? static_cast<OVR_ColorGlobal*>(data->data.pointer_value) : nullptr;
}

OVR_ColorGlobal* OVR_GetColorGlobalEx(const void* object) {
  if (OVR_ColorGlobal* known = OVR_GetColorGlobal(object)) return known;
  // Owned frees the new colors if they can't be attached; release() leaves them to the entity,
  // whose freefunc deletes them.
  Owned<OVR_ColorGlobal, OVR_DeleteColorGlobal> colors(OVR_CreateColorGlobal(false, object));
  return OVR_AddColorGlobal(colors.get(), object) ? colors.release() : nullptr;
}

}  // namespace quorl
