/*
 * Indexes a module's message file once for each thread and fetches explanations from it later,
 * when they are asked for. read_table() notes for each code and subcode its name, its severity and
 * the byte range of its explanation; ErrGetExplanation() opens the file again, reads that range
 * and keeps the text. The ranges hold only as long as the file stays unchanged after indexing.
 * Tables live in a list and entries in maps, so the pointers that posts keep to them stay valid
 * while others are added.
 */
#include "runtime/errors/error_texts.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string_view>

#include "runtime/errors/error_record.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// With ".msg" a file name has at most 31 characters.
constexpr size_t kMaxModuleName = 27;  // longer names are cut for the file
constexpr std::string_view kBlanks = " \t\r\n";
constexpr std::string_view kBlanksAndCommas = " \t\r\n,";

// The position of a keyword is its severity, so the order must match the enum: "SEV_ERROR" is at
// 3. The empty keyword at 0 stands for a line that names none.
constexpr std::array<std::string_view, 7> kSeverityKeywords = {
    "", "SEV_INFO", "SEV_WARNING", "SEV_ERROR", "SEV_REJECT", "SEV_FATAL", "SEV_MAX"};

std::string next_token(std::string_view& line, std::string_view separators) {
  // When only separators are left, the search gives npos. The minimum turns that into the length
  // of the line, and the token comes out empty.
  line.remove_prefix(std::min(line.find_first_not_of(separators), line.size()));
  const std::string_view token = line.substr(0, line.find_first_of(separators));
  line.remove_prefix(token.size());
  return std::string(token);
}

// The message file of a module, which most don't have: then it is "".
std::string find_message_file(const std::string& module) {
  std::string name = module.substr(0, kMaxModuleName) + ".msg";
  std::ranges::transform(name, name.begin(), to_lower);
  // The current directory is tried first. The names are simply joined, which is why the configured
  // directory must end with "/".
  for (const std::string& path : {name, error_record().message_directory + name}) {
    std::error_code error;
    if (std::filesystem::is_regular_file(path, error) &&
        std::filesystem::file_size(path, error) > 0 && access(path.c_str(), R_OK) == 0) {
      return path;
    }
  }
  return "";
}

// The line with the name of the module, behind the comments at the top. Gives the lines read, 0
// when the file begins with something else.
int read_header(std::istream& file, const std::string& module) {
  std::string line;
  for (int count = 1; std::getline(file, line); ++count) {
    // The file is read in binary mode, so an empty line with a Windows ending arrives as "\r".
    if (line.empty() || line[0] == '#' || line[0] == '\r') continue;
    if (!line.starts_with("MODULE")) {
      Qel_ErrLogPrintf("Syntax error: \"MODULE\" expected, line %d\n", count);
      return 0;
    }
    std::string_view rest = line;
    next_token(rest, kBlanks);
    const std::string declared = next_token(rest, kBlanks);
    // A wrong name is only logged; the table is read all the same.
    if (declared != module) {
      Qel_ErrLogPrintf("Context string mismatch (%s vs %s)\n", module.c_str(), declared.c_str());
    }
    return count;
  }
  return 0;
}

// Adds the code or subcode that a line defines. A number that is already there keeps its first
// definition, and the lines that follow go to `lost`.
template <class Text>
Text* define(std::map<int32_t, Text>& texts, std::string_view line, int line_number, Text* lost) {
  // Drops the "$$" or "$^". From "$$ NoFile, 12, SEV_ERROR" the tokens are then "NoFile", "12" and
  // "SEV_ERROR", which gives number 12 and severity 3.
  line.remove_prefix(2);
  const std::string name = next_token(line, kBlanksAndCommas);
  // A missing number, or one that isn't numeric, becomes 0.
  const int32_t number = std::atoi(next_token(line, kBlanksAndCommas).c_str());
  const auto keyword = std::ranges::find(kSeverityKeywords, next_token(line, kBlanksAndCommas));
  const auto [entry, is_new] = texts.try_emplace(number);
  if (!is_new) {
    Qel_ErrLogPrintf("Code %d duplicated, line %d\n", number, line_number);
    *lost = {};
    // Handing out a scratch entry keeps the explanation and the subcodes below a duplicate from
    // being mixed into the first definition.
    return lost;
  }
  entry->second.name = name;
  if (keyword != kSeverityKeywords.end()) {
    entry->second.severity = static_cast<int>(keyword - kSeverityKeywords.begin());
  }
  return &entry->second;
}

void read_table(ErrorTextTable& table) {
  const std::string path = find_message_file(table.module);
  if (path.empty()) return;
  std::ifstream file(path, std::ios::binary);
  int line_number = read_header(file, table.module);
  if (line_number == 0) return;

  ErrorCodeText lost_code;
  ErrorText lost_subcode;
  ErrorCodeText* code = nullptr;
  ErrorText* entry = nullptr;  // what the explanation at hand belongs to
  int64_t start = -1;          // of the explanation, -1 before its first line
  // Gives the bytes from `start` up to `end` to the current entry and makes ready for the next
  // one. Without an entry or a first line nothing is stored, and the size stays 0.
  auto close_explanation = [&](int64_t end) {
    if (entry && start >= 0) {
      entry->start = start;
      entry->size = end - start;
    }
    start = -1;
  };

  int64_t position = file.tellg();
  for (std::string line; std::getline(file, line);) {
    ++line_number;
    const bool defines_code = line.starts_with("$$");
    if (defines_code || line.starts_with("$^")) {
      // `position` is still the beginning of this line, so the explanation ends just before it.
      // This must come before `entry` moves on.
      close_explanation(position);
      if (defines_code) {
        entry = code = define(table.codes, line, line_number, &lost_code);
      } else if (code) {
        entry = define(code->subcodes, line, line_number, &lost_subcode);
      }
    } else if (!line.starts_with("#") && start < 0) {
      // Comment lines are skipped only ahead of an explanation. Once it has begun, a line with "#"
      // falls within its byte range and becomes part of it.
      start = position;
    }
    // getline() removes the line feed, so it is counted here, unless the last line ended without
    // one. If "$$ A, 1" begins at byte 12, its 7 characters and the line feed put the explanation
    // at 20; a single line "Bad" then ends it at 24, with size 4.
    position += static_cast<int64_t>(line.size()) + !file.eof();
  }
  close_explanation(position);
}

}  // namespace

ErrorTextTable* ErrGetMsgRoot(const char* module) {
  if (!module || !*module) return nullptr;
  auto& tables = error_record().tables;
  auto found = std::ranges::find(tables, module, &ErrorTextTable::module);
  if (found != tables.end()) return &*found;
  // The table is added before reading and stays when there is no file, so that the search isn't
  // repeated for every post of such a module.
  ErrorTextTable& table = tables.emplace_back();
  table.module = module;
  read_table(table);
  return &table;
}

const char* ErrGetExplanation(const ErrorTextTable* table, ErrorText* entry) {
  if (!table || !entry || entry->size <= 0) return nullptr;
  if (entry->explanation.empty()) {
    std::string text(static_cast<size_t>(entry->size), '\0');
    std::ifstream file(find_message_file(table->module), std::ios::binary);
    file.seekg(entry->start);
    // A failed read stores nothing, so the next call tries again.
    if (!file.read(text.data(), entry->size)) return nullptr;
    entry->explanation = std::move(text);
  }
  return entry->explanation.c_str();
}

const char* Qel_GetErrLongText(const char* module, int32_t code, int32_t subcode) {
  ErrorTextTable* table = ErrGetMsgRoot(module);
  if (!table) return nullptr;
  const auto of_code = table->codes.find(code);
  if (of_code == table->codes.end()) return nullptr;
  auto& subcodes = of_code->second.subcodes;
  const auto of_subcode = subcodes.find(subcode);
  // Only an unknown subcode falls back to the code. A known one without an explanation gives null.
  return of_subcode == subcodes.end() ? ErrGetExplanation(table, &of_code->second)
                                      : ErrGetExplanation(table, &of_subcode->second);
}

// Tables that were already made, empty ones included, are not read again; the new directory counts
// for file searches from now on.
void Qel_ErrPathReset() {
  char directory[1024];
  Qel_FindPath("zorv", "ErrorProcessing", "MsgPath", directory, sizeof directory);
  error_record().message_directory = directory;
}

}  // namespace quorl
