/*
 * Remembers the argument vector a program was started with, derives the program's full path from
 * its first element, and turns a single text into an argument vector of its own.
 * Qel_SetupArguments has to come first: until then the path is empty and the recorded count is 0.
 * The path is worked out anew at each request, so for a relative name it follows the current
 * directory of that moment.
 */
#include "runtime/settings/command_line.h"

#include <limits.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/files/files.h"
#include "runtime/memory.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/threads/locks.h"
#include "runtime/threads/thread_context.h"

namespace quorl {

namespace {

int recorded_argc = 0;
char** recorded_argv = nullptr;

// A path seen from a directory: the "./" and "../" at its head are worked in.
std::string seen_from(std::string directory, std::string_view path) {
  // Each round strips one leading part until a plain name is left: "/a/b" with "../c" becomes "/a"
  // with "c", then "/a/c". At the root, "../" leaves an empty directory and the last step puts the
  // slash back.
  for (;;) {
    if (path.starts_with("../")) {
      if (const size_t slash = directory.rfind('/'); slash != directory.npos) {
        directory.resize(slash);
      }
      path.remove_prefix(3);
    } else if (path.starts_with("./")) {
      path.remove_prefix(2);
    } else if (path.starts_with("/")) {
      path.remove_prefix(1);
    } else {
      return (directory.ends_with('/') ? directory : directory + "/") + std::string(path);
    }
  }
}

// Where the shell found a program that was started by its bare name; the name itself when the
// search path doesn't tell.
std::string found_in_path(const std::string& name) {
  const char* path = std::getenv("PATH");
  std::string_view rest = path ? path : "";
  while (!rest.empty()) {
    const std::string_view directory = rest.substr(0, rest.find(':'));
    // The last directory has no colon behind it, so the step is held to what is left.
    rest.remove_prefix(std::min(directory.size() + 1, rest.size()));
    const std::string candidate = (directory.empty() ? "." : std::string(directory)) + "/" + name;
    if (access(candidate.c_str(), X_OK) == 0) return candidate;
  }
  return name;
}

std::string program_path() {
  if (!recorded_argv || !recorded_argv[0]) return {};
  std::string path = recorded_argv[0];
  if (path.find('/') == path.npos) path = found_in_path(path);
  char directory[PATH_MAX];
  // A hit in PATH can be relative too, as "./demo", and then goes through seen_from as well.
  if (path.starts_with('/') || !getcwd(directory, sizeof directory)) return path;
  return seen_from(directory, path);
}

std::vector<std::string_view> split(std::string_view line, bool ignore_quotes) {
  std::vector<std::string_view> arguments;
  for (size_t at = 0; at < line.size();) {
    const char first = line[at];
    if (is_space(first)) {
      ++at;
    } else if (!ignore_quotes && (first == '"' || first == '\'')) {
      // Without a closing quote the argument runs to the end of the line. A quote counts only
      // where an argument starts: a"b c" gives the two arguments a"b and c".
      const size_t end = std::min(line.find(first, at + 1), line.size());
      arguments.push_back(line.substr(at + 1, end - at - 1));
      at = end + 1;
    } else {
      const size_t start = at;
      while (at < line.size() && !is_space(line[at])) ++at;
      arguments.push_back(line.substr(start, at - start));
    }
  }
  return arguments;
}

}  // namespace

void Qel_SetupArguments(int argc, char** argv) {
  MutexGuard hold(corelibMutex);
  const char* name = argc > 0 ? Qel_FileNameFind(argv[0]) : "";
  Qel_MemFree(Qel_SetAppProperty("ProgramName", Qel_StringSave(name)));
  recorded_argc = argc;
  // Only the pointer is kept, so the vector must outlive its later uses.
  recorded_argv = argv;
}

int Qel_GetArgc() { return recorded_argc; }
char** Qel_GetArgv() { return recorded_argv; }

void Qel_ProgramPath(char* buffer, size_t size) {
  MutexGuard hold(corelibMutex);
  Qel_ProgramPath_ST(buffer, size);
}

void Qel_ProgramPath_ST(char* buffer, size_t size) {
  if (buffer && size > 0) Qel_StringNCpy_0(buffer, program_path().c_str(), size);
}

bool Qel_ParseCmdLineArguments(const char* program, const char* command_line, int* argc,
                               char*** argv, bool ignore_quotes) {
  if (!argc || !argv) return false;
  if (!program) program = static_cast<const char*>(Qel_GetAppProperty("ProgramName"));
  if (!program) program = "";
  const auto arguments = split(command_line ? command_line : "", ignore_quotes);

  // One block holds all texts; the first element owns it.
  size_t size = std::strlen(program) + 1;
  for (std::string_view argument : arguments) size += argument.size() + 1;
  // For "demo" and the text -i "a b" this is 5 + 3 + 4 = 12 bytes, with an argc of 3 and four
  // pointers.
  char* text = new_array<char>(size);
  *argc = static_cast<int>(arguments.size()) + 1;
  *argv = new_array<char*>(arguments.size() + 2);
  (*argv)[0] = text;
  text = Qel_StringMove(text, program) + 1;
  for (size_t i = 0; i < arguments.size(); ++i) {
    (*argv)[i + 1] = text;
    // copy writes no NUL, so the end of each text, like the null after the last pointer, rests on
    // new_array giving zeroed memory.
    text += arguments[i].copy(text, arguments[i].size()) + 1;
  }
  return true;
}

// argv[0] must still be the pointer that the split put there, since freeing it frees all the
// texts.
void Qel_FreeCmdLineArguments(char** argv) {
  if (!argv) return;
  Qel_MemFree(argv[0]);
  Qel_MemFree(argv);
}

char* Qel_GetOpSysString() { return Qel_StringSave("SOLARIS INTEL UNIX"); }

}  // namespace quorl
