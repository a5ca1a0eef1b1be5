#include "validator/data_files.h"

#include <fstream>

#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"
#include "validator/ec_numbers.h"
#include "validator/source/countries.h"
#include "validator/source/vouchers.h"

namespace quorl {

std::optional<std::vector<std::string>> data_file_lines(const char* name) {
  char directory[4096];
  if (!Qel_FindPath("zorv", "zorv", "data", directory, sizeof directory)) return std::nullopt;
  // A missing file is no fault, so nothing is posted.
  std::ifstream file(std::string(directory) + name, std::ios::binary);
  if (!file) return std::nullopt;
  std::vector<std::string> lines;
  for (std::string text; std::getline(file, text);) {
    // Lines may also end in CR, or CR and LF.
    for (size_t start = 0; start <= text.size();) {
      const size_t end = std::min(text.find('\r', start), text.size());
      std::string line = text.substr(start, end - start);
      if (Qel_StringDoesHaveText(line.c_str())) lines.push_back(std::move(line));
      start = end + 1;
    }
  }
  return lines;
}

void ECNumberFSAFreeAll() {
  forget_ec_numbers();
  forget_country_boxes();
  forget_institution_codes();
}

}  // namespace quorl
