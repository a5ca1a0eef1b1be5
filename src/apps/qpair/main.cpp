// qpair: aligns two sequences with each other.
#include <string>

#include "apps/qpair/core_search.h"
#include "apps/qpair/legacy_search.h"
#include "apps/qpair/pair_arguments.h"
#include "runtime/process_main.h"
#include "search_api/program_start.h"

namespace quorl {

int16_t Qel_Main() {
  if (!start_program(with_version("qpair"), myargs)) return 1;
  const char* file = endangered_input({text(kArgOutput), text(kArgAsnOutput)},
                                      {text(kArgFirst), text(kArgSecond)});
  if (file && !integer(kArgAccessions)) {
    return stop(std::string("The report would replace the sequence in ") + file);
  }
  return integer(kArgForceOld) ? Main_old() : Main_new();
}

}  // namespace quorl
