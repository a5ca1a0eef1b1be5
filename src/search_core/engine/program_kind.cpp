/*
 * Translates between program numbers and names through one table, which also defines validity: a
 * number is valid exactly if it has an entry.
 */
#include "search_core/engine/program_kind.h"

#include <strings.h>

#include "search_core/engine/memory.h"

namespace quorl {
namespace {

struct ProgramName {
  const char* name;
  QuorlProgramNumber program;
};

constexpr ProgramName kProgramNames[] = {
    {"quorln", kQuorln},         {"quorlp", kQuorlp},       {"quorlx", kQuorlx},
    {"tquorln", kTquorln},       {"tquorlx", kTquorlx},     {"qdomain", kQdomain},
    {"rpstquorln", kRpsTquorln}, {"psiquorl", kPsiQuorl},   {"psitquorln", kPsiTquorln},
    {"phiquorln", kPhiQuorln},   {"phiquorlp", kPhiQuorlp},
};

const char* program_name(QuorlProgramNumber program) {
  for (const ProgramName& entry : kProgramNames) {
    if (entry.program == program) return entry.name;
  }
  return nullptr;
}

}  // namespace

bool Quorl_ProgramIsValid(QuorlProgramNumber program) { return program_name(program) != nullptr; }

// `out` is written first and must not be null. An unknown name also returns 0 and shows only as
// kProgramUndefined; 1 means that there was no name.
int16_t QuorlProgram2Number(const char* name, QuorlProgramNumber* out) {
  *out = kProgramUndefined;
  if (!name) return 1;
  for (const ProgramName& entry : kProgramNames) {
    // Case is ignored, so "QuorlP" gives kQuorlp.
    if (strcasecmp(entry.name, name) == 0) {
      *out = entry.program;
      break;
    }
  }
  return 0;
}

int16_t QuorlNumber2Program(QuorlProgramNumber program, char** out) {
  if (!out) return 1;
  // A number without an entry yields the text "unknown" and still status 0.
  const char* name = program_name(program);
  *out = core_text(name ? name : "unknown");
  return 0;
}

}  // namespace quorl
