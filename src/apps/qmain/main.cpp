// qmain: searches a sequence database with the queries of a FASTA file.
#include <string>

#include "apps/qmain/core_search.h"
#include "apps/qmain/legacy_search.h"
#include "apps/qmain/search_arguments.h"
#include "runtime/process_main.h"
#include "runtime/text/text.h"
#include "search_api/program_names.h"
#include "search_api/program_run.h"
#include "search_api/program_start.h"
#include "seqdb/reader.h"

namespace quorl {

// Each early return gives exit status 1, as stop does; past these checks the status is that of the
// engine chosen.
int16_t Qel_Main() {
  if (!start_program(with_version("qmain"), myargs)) return 1;
  if (!keeps_files({text(kArgOutput), text(kArgAsnOutput)},
                   {text(kArgQuery), text(kArgKxList), text(kArgCheckpoint)}, text(kArgDatabase))) {
    return 1;
  }
  const char* program = text(kArgProgram);
  if (Qel_StringCmp(program, "filter") == 0) return Main_old();  // which needs no database
  bool query_is_nucleotide = false, database_is_nucleotide = false;
  if (!QuorlGetTypes(program, &query_is_nucleotide, &database_is_nucleotide)) return 1;
  const char* name = text(kArgDatabase);
  // The handle stays open during either engine's run, because the return value is computed before
  // its owner is destroyed.
  const OwnedReadDB database = open_searched(name, !database_is_nucleotide);
  if (!database) return stop(std::string("Unable to open ") + name);
  // One of the three is enough for the older engine: -V T, a given -l, or a database that
  // readdb_use_new_quorl turns down. The database isn't asked when an option has already decided.
  const bool needs_old =
      integer(kArgForceOld) || text(kArgKxList) || !readdb_use_new_quorl(database.get());
  return needs_old ? Main_old() : Main_new();
}

}  // namespace quorl
