/*
 * Reads a genetic code as a chain of ValNodes told apart by their choice. Two lookups go from a
 * code's number to its letters or name, and the third goes from a coding region's own code back to
 * a number.
 */
#include "validator/genetic_codes.h"

#include <algorithm>

#include "objects/genetic_code.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

const ValNode* find_entry(const GeneticCode* code, uint8_t kind) {
  for (const ValNode& entry : each(code ? record_of<ValNode>(code) : nullptr)) {
    if (entry.choice == kind) return &entry;
  }
  return nullptr;
}

}  // namespace

const char* genetic_code_letters(int id) {
  if (id <= 0) return nullptr;
  const ValNode* entry = find_entry(GeneticCodeFind(id, nullptr), GENCODE_ZORVEAA);
  const char* letters = entry ? record_of<char>(entry) : nullptr;
  // Any other length counts as an unknown code, so a non-null result can be indexed from 0 to 63.
  return Qel_StringLen(letters) == 64 ? letters : nullptr;
}

std::string genetic_code_name(int id) {
  const ValNode* entry = id > 0 ? find_entry(GeneticCodeFind(id, nullptr), GENCODE_NAME) : nullptr;
  if (!entry || !entry->data.pointer_value) return "?";
  std::string name = record_of<char>(entry);
  std::ranges::replace(name, '/', '-');
  name.erase(0, name.find_first_not_of(" ;"));
  const size_t end = name.find(';');
  return end == std::string::npos ? name : name.substr(0, end) + ", etc.";
}

int genetic_code_of(const GeneticCode* code) {
  for (const ValNode& entry : each(code ? record_of<ValNode>(code) : nullptr)) {
    if (entry.choice == GENCODE_ID) return entry.data.int_value;
    // A name that is not found lets the loop go on, while any other kind of entry ends it with
    // 255.
    if (entry.choice != GENCODE_NAME) return 255;
    const ValNode* id = find_entry(GeneticCodeFind(0, record_of<char>(&entry)), GENCODE_ID);
    if (id) return id->data.int_value;
  }
  return 0;
}

}  // namespace quorl
