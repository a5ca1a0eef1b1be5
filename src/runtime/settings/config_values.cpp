/*
 * Answers questions about settings from two layers in memory: transient values, which win, and one
 * loaded file, which is swapped when another base name is asked for. Environment variables join in
 * through Qel_GetEnvParamEx, which stores its answer as a transient value. Changes go to the
 * loaded file and are written at once, or later while caching is on. The shared state is used
 * under corelibMutex, and some functions call others while holding it, so the same thread must be
 * able to take that lock again.
 */
#include "runtime/settings/config_values.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "runtime/settings/config_file.h"
#include "runtime/text/text.h"
#include "runtime/threads/locks.h"

namespace quorl {

namespace {

// Values that were set for this run and cover those of the file.
struct TransientSection {
  std::string file, section;
  // Once set, keys missing from this section count as unset, and the file isn't asked.
  bool replaces;                // hides the whole section of the file
  std::vector<ConfigKey> keys;  // the newest first
};

// The last file that was asked for, and all transient values.
struct Settings {
  // None until the first load. It is set even if no file was found, so that a missing file isn't
  // searched for at each question.
  std::optional<std::string> base;
  std::string path;  // empty: there is no such file
  ConfigFile file;
  // The file in memory holds changes that have not been written.
  bool changed = false;
  bool caching = false;
  std::vector<TransientSection> transient;
};

// Never destroyed, because threads may still run when the program exits.
Settings& settings() {
  static Settings& all = *new Settings;
  return all;
}

bool has_text(const char* text) { return text && *text; }

bool is_same(const std::string& name, const char* other) {
  return Qel_StringICmp(name.c_str(), other) == 0;
}

// True also when there was nothing to write. The mark is cleared whether or not the write
// succeeds.
bool save() {
  Settings& all = settings();
  return !std::exchange(all.changed, false) || save_config(all.file, all.path);
}

// A file that is going to be written is read from there first, even where settings of the user's
// own are not to be used: it must not lose what it holds.
void load(const char* base, bool to_write = false) {
  Settings& all = settings();
  // A file already in memory isn't read again, so edits made on disk meanwhile go unseen. The
  // exception is a write after a search that found nothing: it still needs a path.
  if (all.base && is_same(*all.base, base) && !(to_write && all.path.empty())) return;
  // Cached changes belong to the old file and would be lost when it is replaced below.
  save();
  all.base = base;
  all.path = to_write ? config_file_to_write(base) : find_config_file(base);
  all.file = {};
  if (all.path.empty()) return;
  std::ifstream in(all.path);
  all.file = read_config(in);
}

TransientSection* find_transient(const char* file, const char* section) {
  auto& all = settings().transient;
  auto found = std::ranges::find_if(all, [&](const TransientSection& each) {
    return is_same(each.file, file) && is_same(each.section, section);
  });
  return found == all.end() ? nullptr : &*found;
}

const std::string* find_transient_value(const char* file, const char* section, const char* key) {
  const TransientSection* in = find_transient(file, section);
  if (!in) return nullptr;
  auto found = std::ranges::find_if(in->keys, [&](auto& each) { return is_same(each.name, key); });
  return found == in->keys.end() ? nullptr : &found->value;
}

void set_transient(TransientSection& in, const char* key, const char* value) {
  std::erase_if(in.keys, [&](const ConfigKey& each) { return is_same(each.name, key); });
  // A null value is stored as empty text. The key then still covers the file and reads as empty,
  // not as the default.
  in.keys.insert(in.keys.begin(), {{}, key, value ? value : ""});
}

// Null when the key is set nowhere.
const char* find_value(const char* file, const char* section, const char* key) {
  if (const std::string* value = find_transient_value(file, section, key)) return value->c_str();
  if (const auto* covering = find_transient(file, section); covering && covering->replaces) {
    return nullptr;
  }
  load(file);
  ConfigSection* in = settings().file.find(section);
  const ConfigKey* found = in ? in->find(key) : nullptr;
  return found ? found->value.c_str() : nullptr;
}

// Each key with a NUL and a further NUL at the end, cut to the buffer.
void list_keys(const char* file, const char* section, char* buffer, size_t size) {
  std::string list;
  auto add = [&](const std::vector<ConfigKey>& keys) {
    for (const ConfigKey& key : keys) list.append(key.name).push_back('\0');
  };
  const TransientSection* covering = find_transient(file, section);
  if (covering) add(covering->keys);
  if (!covering || !covering->replaces) {
    load(file);
    if (const ConfigSection* in = settings().file.find(section)) add(in->keys);
  }
  // Even an empty list needs its place, and the caller has already put a NUL at the start.
  if (size < 2) return;
  if (list.size() > size - 1) {
    // The string's own NUL serves as the second one. Keys "ab" and "cd" take 6 bytes and that NUL;
    // with a size of 6 the list is cut to 5 bytes, the last made NUL, which leaves "ab" and "c".
    list.resize(size - 1);
    list.back() = '\0';
  }
  std::memcpy(buffer, list.c_str(), list.size() + 1);
}

// Asks the password database by user number, then by login name if that gives no directory. The
// variable HOME plays no part.
std::string find_home() {
  const passwd* user = getpwuid(getuid());
  if (!user || !has_text(user->pw_dir)) {
    const char* login = getlogin();
    user = login ? getpwnam(login) : nullptr;
  }
  return user && user->pw_dir ? user->pw_dir : "";
}

}  // namespace

size_t Qel_GetAppParam(const char* file, const char* section, const char* key,
                       const char* default_value, char* buffer, size_t size) {
  if (!buffer || size == 0) return 0;
  buffer[0] = '\0';
  MutexGuard hold(corelibMutex);
  const bool is_named = has_text(file) && has_text(section);
  if (!has_text(key)) {
    if (is_named) list_keys(file, section, buffer, size);
  } else {
    const char* value = is_named ? find_value(file, section, key) : nullptr;
    Qel_StringNCpy_0(buffer, value ? value : default_value, size);
  }
  // For a list of keys this is the length of the first key alone, as strlen stops at its NUL.
  return std::strlen(buffer);
}

bool GetAppParamBoolean(const char* file, const char* section, const char* key,
                        bool default_value) {
  char value[32];
  if (Qel_GetAppParam(file, section, key, "", value, sizeof value) == 0) return default_value;
  // Only the first character decides, so "Yes" and "10" are both true, while "on" gives the
  // default. The value isn't empty here, which matters because strchr would find a NUL in any
  // text.
  if (std::strchr("1yYtT", value[0])) return true;
  if (std::strchr("0nNfF", value[0])) return false;
  return default_value;
}

int32_t GetAppParamLong(const char* file, const char* section, const char* key,
                        int32_t default_value) {
  char value[32];
  if (Qel_GetAppParam(file, section, key, "", value, sizeof value) == 0) return default_value;
  // Reading stops at the first character that isn't part of a number: "12ab" gives 12, and "ab"
  // gives 0, not the default.
  return static_cast<int32_t>(std::strtol(value, nullptr, 10));
}

bool Qel_FindPath(const char* file, const char* section, const char* key, char* buffer,
                  size_t size) {
  if (!buffer || size == 0) return false;
  buffer[0] = '\0';
  if (size == 1 || !has_text(file) || !has_text(section) || !has_text(key)) return false;
  // One byte is held back for the slash: with a size of 10, "/data/db" takes 8 bytes, then the
  // slash and the NUL fill the buffer.
  const size_t length = Qel_GetAppParam(file, section, key, "", buffer, size - 1);
  if (length == 0) return false;
  if (buffer[length - 1] != '/') Qel_StringCpy(buffer + length, "/");
  return true;
}

size_t Qel_GetEnvParam(const char* file, const char* section, const char* name, char* buffer,
                       size_t size, const char* default_value) {
  return Qel_GetEnvParamEx(file, section, name, name, buffer, size, default_value);
}

size_t Qel_GetEnvParamEx(const char* file, const char* section, const char* env_name,
                         const char* key, char* buffer, size_t size, const char* default_value) {
  if (!buffer || size == 0) return 0;
  buffer[0] = '\0';
  if (!has_text(file)) file = "zorv";
  if (!has_text(section)) section = "ZORV";
  // Held from the lookup to the storing of the answer, so that two threads asking at once can't
  // settle on different values.
  MutexGuard hold(corelibMutex);
  if (has_text(key)) {
    if (const std::string* value = find_transient_value(file, section, key)) {
      Qel_StringNCpy_0(buffer, value->c_str(), size);
      return std::strlen(buffer);
    }
  }
  const char* variable = has_text(env_name) ? std::getenv(env_name) : nullptr;
  // A variable that doesn't fit is passed over whole, not cut: a size of 8 takes at most 7
  // characters.
  if (has_text(variable) && std::strlen(variable) < size) {
    Qel_StringCpy(buffer, variable);
  } else if (has_text(key)) {
    Qel_GetAppParam(file, section, key, default_value, buffer, size);
  }
  // From here on the answer is fixed, even if it was the default; a later call with another
  // default gets this one. Empty answers aren't stored and are looked up again.
  if (*buffer && has_text(key)) Qel_TransientSetAppParam(file, section, key, buffer);
  return std::strlen(buffer);
}

bool Qel_SetAppParam(const char* file, const char* section, const char* key, const char* value) {
  if (!has_text(file) || !has_text(section)) return false;
  MutexGuard hold(corelibMutex);
  Settings& all = settings();
  TransientSection* covering = find_transient(file, section);
  const bool is_hidden = covering && covering->replaces;
  // This must come before the change, since it fills in the file and the path that save uses. It
  // leaves the transient list alone, so the pointer found above stays good.
  load(file, true);
  if (has_text(key)) {
    // The file's section can't be seen in this run, so the new value is also put in front of it.
    // In a section that isn't hidden, an older transient value of the key goes on covering the
    // file.
    if (is_hidden) set_transient(*covering, key, value);
    all.file.set(section, key, value);
  } else {
    if (is_hidden) all.transient.erase(all.transient.begin() + (covering - all.transient.data()));
    if (ConfigSection* deleted = all.file.find(section)) {
      // The entry stays in the list without a name, so that its comment is still written.
      deleted->name.reset();
      deleted->keys.clear();
    }
  }
  all.changed = true;
  // While caching, true means only that the change was taken in; a failed write shows at the
  // flush.
  return all.caching || save();
}

bool SetAppParamBoolean(const char* file, const char* section, const char* key, bool value) {
  return Qel_SetAppParam(file, section, key, value ? "Yes" : "No");
}

bool SetAppParamLong(const char* file, const char* section, const char* key, int32_t value) {
  return Qel_SetAppParam(file, section, key, std::to_string(value).c_str());
}

bool Qel_TransientSetAppParam(const char* file, const char* section, const char* key,
                              const char* value) {
  if (!has_text(file) || !has_text(section)) return false;
  MutexGuard hold(corelibMutex);
  TransientSection* in = find_transient(file, section);
  if (!in) in = &settings().transient.emplace_back(TransientSection{file, section, false, {}});
  if (has_text(key)) {
    set_transient(*in, key, value);
  } else {
    in->keys.clear();
    // Values set later in this section are added to it, but the file's keys stay hidden until the
    // section is deleted or everything is forgotten.
    in->replaces = true;
  }
  return true;
}

bool Qel_CacheAppParam(bool cache) {
  MutexGuard hold(corelibMutex);
  // Changes must not be left waiting once caching ends. The result tells the previous mode, not
  // whether this write worked.
  if (!cache) save();
  return std::exchange(settings().caching, cache);
}

bool Qel_FlushAppParam() {
  MutexGuard hold(corelibMutex);
  return save();
}

void Qel_FreeConfigStruct() {
  MutexGuard hold(corelibMutex);
  save();
  // Transient values go too, and caching is off again.
  settings() = {};
}

bool Qel_GetHome(char* buffer, size_t size) {
  // Looked up once and kept for the run, since the password functions share static storage between
  // calls. The result tells whether a home is known, even without a buffer.
  static const std::string& home = *new std::string(find_home());
  if (buffer && size > 0) Qel_StringNCpy_0(buffer, home.c_str(), size);
  return !home.empty();
}

}  // namespace quorl
