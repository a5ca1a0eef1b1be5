// qpair: aligns two sequences with each other.
#include <string>

#include "apps/qpair/core_search.h"
#include "apps/qpair/legacy_search.h"
#include "apps/qpair/pair_arguments.h"
#include "runtime/process_main.h"
#include "search_api/program_start.h"

namespace quorl {

// Nothing may read an option before start_program has parsed them. With -A the inputs are names of
// sequences, not files, so null goes to keeps_files in their place.
int16_t Qel_Main() {
  if (!start_program(with_version("qpair"), myargs)) return 1;
  const bool has_files = !integer(kArgAccessions);
  if (!keeps_files(
          {text(kArgOutput), text(kArgAsnOutput)},
          {has_files ? text(kArgFirst) : nullptr, has_files ? text(kArgSecond) : nullptr})) {
    return 1;
  }
  return integer(kArgForceOld) ? Main_old() : Main_new();
}

}  // namespace quorl
