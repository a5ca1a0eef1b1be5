// One configuration file: sections of "key = value" lines, with the comments that stand before
// them. Names and keys are found without regard to case.
#pragma once

#include <iosfwd>
#include <optional>
#include <string>
#include <vector>

namespace quorl {

struct ConfigKey {
  std::string comment;  // the lines before it, with their line ends
  std::string name;
  std::string value;
};

struct ConfigSection {
  std::string comment;
  std::optional<std::string> name;  // none once it is deleted; its comment stays
  std::vector<ConfigKey> keys;

  ConfigKey* find(const char* key);
};

struct ConfigFile {
  std::vector<ConfigSection> sections;
  std::string last_comment;

  ConfigSection* find(const char* section);
  void set(const char* section, const char* key, const char* value);  // null removes the key
};

ConfigFile read_config(std::istream& in);
void write_config(const ConfigFile& file, std::ostream& out);

// Where the settings of a base name stand: ".zorvrc" for "zorv", in the current directory, the home
// directory or the one that the variable ZORV names. Empty when there is no such file.
std::string find_config_file(const std::string& base);
// The same, or the place for a new file.
std::string config_file_to_write(const std::string& base);
// All or nothing: false leaves the old file as it was.
bool save_config(const ConfigFile& file, const std::string& path);

}  // namespace quorl
