// What each thread keeps for itself: named properties, such as "ProgramName", and a buffer that is
// used again and again. It is made on first use and released when the thread ends.
#pragma once

#include <cstddef>
#include <cstdint>

namespace quorl {

// The value is the caller's: it is never freed here. Setting gives the value that it replaces.
void* Qel_SetAppProperty(const char* name, void* value);
void* Qel_GetAppProperty(const char* name);
void* Qel_RemoveAppProperty(const char* name);
// Calls for each property, by name, until the callback gives false; gives the number of calls.
// Inside, values can be replaced, but no property added or removed.
int Qel_EnumAppProperties(bool (*callback)(const char* name, void* value));

void Qel_InitAppContext();
void Qel_ReleaseAppContext();

// At least `size` bytes, with their contents when the buffer was large enough; 0 frees it.
void* Qel_GetScratchBuffer(size_t size);

int32_t Qel_GetAppProcessID();

}  // namespace quorl
