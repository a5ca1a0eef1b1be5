/*
 * Translates between program names and numbers through one table, in which the number is the
 * position plus one. That leaves 0 free to mean an unknown name.
 */
#include "search_api/program_names.h"

#include <iterator>

#include "runtime/errors/error_post.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

struct ProgramName {
  const char* name;
  bool query_is_nucleotide, database_is_nucleotide;
};
// The order of the rows defines the numbers, so new programs belong at the end.
constexpr ProgramName kPrograms[] = {
    {"quorln", true, true},   {"quorlp", false, false}, {"quorlx", true, false},
    {"tquorln", false, true}, {"tquorlx", true, true},  {"psitquorln", false, true},
};

}  // namespace

uint8_t QuorlGetProgramNumber(const char* name) {
  for (const ProgramName& program : kPrograms) {
    // Ignores case. "TQUORLN" matches the row at index 3 and gives 4.
    if (Qel_StringICmp(name, program.name) == 0) return uint8_t(&program - kPrograms + 1);
  }
  return 0;
}

const char* QuorlGetProgramName(uint8_t number) {
  return number >= 1 && number <= std::size(kPrograms) ? kPrograms[number - 1].name : nullptr;
}

// Both outputs stay untouched when the name is unknown, so callers must test for 0 before they use
// them.
uint8_t QuorlGetTypes(const char* name, bool* query_is_nucleotide, bool* database_is_nucleotide) {
  const uint8_t number = QuorlGetProgramNumber(name);
  if (number == 0) {
    post_error("SearchAPI", SEV_ERROR, 0, 0, "Program name undefined: \"%s\"", name ? name : "");
    return 0;
  }
  *query_is_nucleotide = kPrograms[number - 1].query_is_nucleotide;
  *database_is_nucleotide = kPrograms[number - 1].database_is_nucleotide;
  return number;
}

}  // namespace quorl
