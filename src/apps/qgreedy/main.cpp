// qgreedy: searches a nucleotide database for sequences that are nearly identical to the queries.
#include <string>

#include "apps/qgreedy/core_search.h"
#include "apps/qgreedy/greedy_arguments.h"
#include "apps/qgreedy/legacy_search.h"
#include "runtime/process_main.h"
#include "search_api/program_run.h"
#include "search_api/program_start.h"
#include "seqdb/reader.h"

namespace quorl {

int16_t Qel_Main() {
  if (!start_program(with_version("qgreedy"), myargs)) return 1;
  if (const char* queries = endangered_input(
          {text(kArgOutput), text(kArgAsnOutput), text(kArgMaskedQuery)}, {text(kArgQuery)})) {
    return stop(std::string("The output would replace the queries in ") + queries);
  }
  const OwnedReadDB database(readdb_new(text(kArgDatabase), /*protein=*/false));
  if (!database) return stop(std::string("Unable to open ") + text(kArgDatabase));
  const bool core_output = integer(kArgOutputKind) >= kOutputReport && !text(kArgMaskedQuery);
  if (!integer(kArgForceOld) && core_output && !text(kArgKxList) &&
      readdb_use_new_quorl(database.get())) {
    return Main_new();
  }
  return Main_old();
}

}  // namespace quorl
