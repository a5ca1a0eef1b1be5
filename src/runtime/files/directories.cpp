/*
 * Creates directories, lists them and walks through them. Qel_DirExplore builds on Qel_DirCatalog:
 * it takes the sorted list of one directory, calls itself for the subdirectories marked there and
 * passes the other entries that match to the visitor.
 */
#include "runtime/files/directories.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr uint8_t kSubdirectory = 1;  // the choice of a catalogue entry

// Links are not followed: one that leads back up would never end an exploration.
bool is_directory(DIR* parent, const char* name) {
  struct stat status;
  return fstatat(dirfd(parent), name, &status, AT_SYMLINK_NOFOLLOW) == 0 && S_ISDIR(status.st_mode);
}

// Only the first place where the suffix occurs counts: with ".c", "a.c" matches but "a.c.c" does
// not.
bool ends_in_first(const char* name, const char* suffix) {
  const char* found = Qel_StringStr(name, suffix);
  return found && !found[std::strlen(suffix)];
}

}  // namespace

bool Qel_CreateDir(const char* path) {
  if (!path || !*path) return false;
  std::string name(path);
  if (name.size() > 1 && name.back() == '/') name.pop_back();
  // The umask may take bits from the mode given to mkdir: with 077 the directory starts as 0700,
  // and chmod makes it 0755. One that exists already keeps its mode.
  if (mkdir(name.c_str(), 0755) == 0) return chmod(name.c_str(), 0755) == 0;
  struct stat status;
  return errno == EEXIST && stat(name.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

ValNode* Qel_DirCatalog(const char* path) {
  DIR* directory = path && *path ? opendir(path) : nullptr;
  if (!directory) return nullptr;
  std::vector<std::pair<std::string, uint8_t>> entries;
  while (const dirent* entry = readdir(directory)) {
    const char* name = entry->d_name;
    if (*name == '.') continue;
    // A link to a directory gets choice 0, so an exploration treats it like a file.
    entries.emplace_back(name, is_directory(directory, name) ? kSubdirectory : 0);
  }
  closedir(directory);
  std::sort(entries.begin(), entries.end());

  ListBuilder<ValNodeFreeData> catalogue;
  for (const auto& [name, choice] : entries) catalogue.add(choice, Qel_StringSave(name.c_str()));
  return catalogue.release();
}

int32_t Qel_DirExplore(const char* directory, const char* filter, const char* suffix,
                       bool recursive, void (*visit)(const char* path, void* data), void* data) {
  if (!visit || Qel_StringHasNoText(directory)) return 0;
  std::string root(directory);
  if (root.back() != '/') root += '/';

  int32_t visited = 0;
  // The list is complete and the directory closed before the first visit, so `visit` may add or
  // remove files here, and deep recursion holds no directories open.
  const Owned<ValNode, ValNodeFreeData> catalogue(Qel_DirCatalog(directory));
  for (const ValNode& entry : each(catalogue.get())) {
    const auto* name = static_cast<const char*>(entry.data.pointer_value);
    const std::string path = root + name;
    if (entry.choice == kSubdirectory) {
      if (recursive) {
        visited += Qel_DirExplore((path + '/').c_str(), filter, suffix, recursive, visit, data);
      }
      continue;
    }
    if (Qel_StringDoesHaveText(suffix) && !ends_in_first(name, suffix)) continue;
    // The filter sees the whole path, not just the name: "old" accepts every file below a
    // directory "old".
    if (Qel_StringDoesHaveText(filter) && !std::strstr(path.c_str(), filter)) continue;
    visit(path.c_str(), data);
    ++visited;
  }
  return visited;
}

}  // namespace quorl
