/*
 * Finds the installed data by probing for two known files beside the running program, then one
 * directory up. The first place that has either file supplies the settings and ends the search;
 * the message path is left alone when valid.msg is absent.
 */
#include "runtime/settings/data_directory.h"

#include <filesystem>

#include "runtime/settings/command_line.h"
#include "runtime/settings/config_values.h"

namespace quorl {

namespace {

namespace fs = std::filesystem;

bool is_there(const fs::path& file) {
  std::error_code ignored;
  return fs::exists(file, ignored);
}

void set_directory(const char* section, const char* key, const fs::path& directory) {
  // Joining with an empty path adds a trailing separator: "/opt/q/data" is stored as
  // "/opt/q/data/".
  Qel_TransientSetAppParam("zorv", section, key, (directory / "").c_str());
}

bool use_directories_in(const fs::path& place) {
  if (!is_there(place / "data/seqcode.val") && !is_there(place / "data/objprt.prt")) return false;
  set_directory("zorv", "asnload", place / "asnload");
  set_directory("zorv", "data", place / "data");
  if (is_there(place / "errmsg/valid.msg"))
    set_directory("ErrorProcessing", "MsgPath", place / "errmsg");
  return true;
}

}  // namespace

bool UseLocalAsnloadDataAndErrMsg() {
  char program[4096];
  Qel_ProgramPath(program, sizeof program);
  const fs::path beside = fs::path(program).parent_path();
  return !beside.empty() &&
         (use_directories_in(beside) || use_directories_in(beside.parent_path()));
}

}  // namespace quorl
