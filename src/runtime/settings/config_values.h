// Settings, from configuration files, from the environment and from values set while the program
// runs. A file holds sections of keys; the runtime's own is "zorv". Names are compared without
// regard to case. Lengths are those of the text in the buffer.
#pragma once

#include <cstddef>
#include <cstdint>

namespace quorl {

// The value, or the default when there is none. Without a key: the keys of the section, each
// followed by a NUL.
size_t Qel_GetAppParam(const char* file, const char* section, const char* key,
                       const char* default_value, char* buffer, size_t size);
bool GetAppParamBoolean(const char* file, const char* section, const char* key, bool default_value);
int32_t GetAppParamLong(const char* file, const char* section, const char* key,
                        int32_t default_value);
// A directory, with "/" at its end; false when there is none.
bool Qel_FindPath(const char* file, const char* section, const char* key, char* buffer,
                  size_t size);
// An environment variable, else the setting; the first answer holds for the rest of the run.
size_t Qel_GetEnvParam(const char* file, const char* section, const char* name, char* buffer,
                       size_t size, const char* default_value);
size_t Qel_GetEnvParamEx(const char* file, const char* section, const char* env_name,
                         const char* key, char* buffer, size_t size, const char* default_value);

// Changes the file; a null value removes the key, without a key the section is deleted. False when
// the file could not be written.
bool Qel_SetAppParam(const char* file, const char* section, const char* key, const char* value);
bool SetAppParamBoolean(const char* file, const char* section, const char* key, bool value);
bool SetAppParamLong(const char* file, const char* section, const char* key, int32_t value);
// Covers the file's value for the rest of the run; without a key the whole section.
bool Qel_TransientSetAppParam(const char* file, const char* section, const char* key,
                              const char* value);

// Keeps changes in memory until the flush; gives the previous setting.
bool Qel_CacheAppParam(bool cache);
bool Qel_FlushAppParam();
void Qel_FreeConfigStruct();  // flushes and forgets everything

bool Qel_GetHome(char* buffer, size_t size);  // the user's home directory

}  // namespace quorl
