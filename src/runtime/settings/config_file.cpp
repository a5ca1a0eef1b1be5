/*
 * Turns a settings file into sections and keys in memory and back into text, and decides which
 * path on disk belongs to a base name. A change goes from find_config_file or config_file_to_write
 * through read_config and ConfigFile::set to save_config. Comments travel with the section or key
 * they stand before, so they survive the round trip, while blank lines and the spacing around "="
 * are not kept.
 */
#include "runtime/settings/config_file.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <istream>
#include <ostream>
#include <string_view>
#include <utility>

#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"
#include "runtime/threads/thread_context.h"

namespace quorl {

namespace {

namespace fs = std::filesystem;

std::string_view trim(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t");
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(" \t") - first + 1);
}

std::string file_name(const std::string& base) {
  std::string name = "." + base;
  // A dot among the last four characters counts as an ending: "demo.ini" gives ".demo.ini", but
  // "zorv" gives ".zorvrc". The leading dot counts too, so "abc" stays ".abc".
  const size_t last_characters = name.size() - std::min<size_t>(name.size(), 4);
  if (name.find('.', last_characters) == name.npos) name += "rc";
  std::ranges::transform(name, name.begin(), to_lower);
  return name;
}

std::string in_home(const std::string& name) {
  char home[1024];
  return Qel_GetHome(home, sizeof home) ? std::string(home) + "/" + name : name;
}

// Mostly there is no such file. Then no stream is made: a program's first one has much to set up.
bool is_readable(const std::string& path) {
  std::error_code error;
  const fs::file_status status = fs::status(path, error);
  // Opening a directory for reading can succeed on Unix, so directories are ruled out first.
  return fs::exists(status) && !fs::is_directory(status) && std::ifstream(path).is_open();
}

}  // namespace

ConfigKey* ConfigSection::find(const char* key) {
  auto found = std::ranges::find_if(
      keys, [&](auto& each) { return Qel_StringICmp(each.name.c_str(), key) == 0; });
  return found == keys.end() ? nullptr : &*found;
}

// Deleted sections have no name and are passed over. Of several sections with one name the first
// is found; the pointer holds until sections are added or removed.
ConfigSection* ConfigFile::find(const char* section) {
  auto found = std::ranges::find_if(sections, [&](auto& each) {
    return each.name && Qel_StringICmp(each.name->c_str(), section) == 0;
  });
  return found == sections.end() ? nullptr : &*found;
}

// A missing section is created even if the value is null. Removing takes out each key of that name
// together with its comment; changing touches only the first, which is the one that find returns,
// and keeps its comment.
void ConfigFile::set(const char* section, const char* key, const char* value) {
  ConfigSection* in = find(section);
  if (!in) in = &sections.emplace_back(ConfigSection{{}, section, {}});
  if (!value) {
    std::erase_if(in->keys, [&](const ConfigKey& each) {
      return Qel_StringICmp(each.name.c_str(), key) == 0;
    });
  } else if (ConfigKey* entry = in->find(key)) {
    entry->value = value;
  } else {
    in->keys.push_back({{}, key, value});
  }
}

ConfigFile read_config(std::istream& in) {
  ConfigFile file;
  std::string comment;
  for (std::string line; std::getline(in, line);) {
    if (!line.empty() && line.back() == '\r') line.pop_back();
    const std::string_view text = trim(line);
    if (text.empty()) continue;
    // The marks count only in the first column: an indented ";" or "[" makes the line a key. Since
    // the trimmed text isn't empty, line[0] exists.
    if (line[0] == ';') {
      comment += line + "\n";
    } else if (line[0] == '[') {
      // For "[ab]" the bracket is at 3, so two characters are taken. Without a bracket the length
      // becomes huge and substr stops at the end of the line.
      const std::string_view name = std::string_view(line).substr(1, line.find(']') - 1);
      file.sections.push_back({std::exchange(comment, {}), std::string(name), {}});
    } else if (!file.sections.empty()) {
      // A line without "=" is both key and value.
      const size_t equals = text.find('=');
      file.sections.back().keys.push_back(
          {std::exchange(comment, {}), std::string(trim(text.substr(0, equals))),
           std::string(trim(text.substr(equals == text.npos ? 0 : equals + 1)))});
    }
  }
  file.last_comment = std::move(comment);
  return file;
}

void write_config(const ConfigFile& file, std::ostream& out) {
  for (const ConfigSection& section : file.sections) {
    out << section.comment;
    // A deleted section leaves just its comment behind.
    if (!section.name) continue;
    out << '[' << *section.name << "]\n";
    for (const ConfigKey& key : section.keys) {
      out << key.comment << key.name << '=' << key.value << '\n';
    }
    out << '\n';
  }
  out << file.last_comment;
}

std::string find_config_file(const std::string& base) {
  const std::string name = file_name(base);
  // The variable's presence is enough, even with an empty value. The order of the searches is the
  // order of precedence: current directory, home, then the ZORV directory, there without the
  // leading dot first.
  if (!std::getenv("ZORV_DONT_USE_LOCAL_CONFIG")) {
    for (const std::string& path : {name, in_home(name)}) {
      if (is_readable(path)) return path;
    }
  }
  if (const char* directory = std::getenv("ZORV"); directory && *directory) {
    for (const std::string& each : {name.substr(1), name}) {
      const std::string path = std::string(directory) + "/" + each;
      if (is_readable(path)) return path;
    }
  }
  return {};
}

std::string config_file_to_write(const std::string& base) {
  const std::string present = find_config_file(base);
  return present.empty() ? in_home(file_name(base)) : present;
}

bool save_config(const ConfigFile& file, const std::string& path) {
  // The file itself, should the path be a link to it.
  std::error_code error;
  const fs::path target = fs::weakly_canonical(path, error);
  if (error) return false;
  // The new text is written in the same directory, so that the rename stays within one file system
  // and replaces the old file in one step. The process number keeps two programs from writing to
  // the same neighbour.
  const fs::path neighbour = target.string() + "." + std::to_string(Qel_GetAppProcessID());
  {
    std::ofstream out(neighbour);
    write_config(file, out);
    // Closing flushes the buffer, so a full disk shows up in the test below, before the old file
    // is touched.
    out.close();
    if (!out) {
      fs::remove(neighbour, error);
      return false;
    }
  }
  if (const fs::file_status old = fs::status(target, error); fs::exists(old)) {
    // The rename brings the new file's permissions along, so the old ones are copied first. A
    // failure here doesn't stop the save.
    fs::permissions(neighbour, old.permissions(), error);
  }
  fs::rename(neighbour, target, error);
  if (!error) return true;
  std::error_code ignored;
  fs::remove(neighbour, ignored);
  return false;
}

}  // namespace quorl
