// qmain: searches a sequence database with the queries of a FASTA file.
#include <string>

#include "apps/qmain/core_search.h"
#include "apps/qmain/legacy_search.h"
#include "apps/qmain/search_arguments.h"
#include "objects/entry.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/process_main.h"
#include "runtime/settings/data_directory.h"
#include "runtime/text/text.h"
#include "runtime/version.h"
#include "search_api/program_names.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

// Searches that are restricted to a list of kx numbers need the older engine.
bool has_kx_list(const ReadDBFILE* database) {
  for (; database; database = database->next) {
    if (database->kx_list) return true;
  }
  return false;
}

// A database that can't be opened may only be one of the other kind.
void warn_of_other_kind(const char* name, bool wants_nucleotides) {
  if (!OwnedReadDB(readdb_new(name, wants_nucleotides))) return;
  post_error("qmain", SEV_WARNING, 1, 0,
             wants_nucleotides ? "%s holds proteins, but this search needs nucleotides"
                               : "%s holds nucleotides, but this search needs proteins",
             name);
}

int16_t refuse(const std::string& text) {
  post_error("qmain", SEV_FATAL, 1, 0, "%s", text.c_str());
  return 1;
}

}  // namespace

int16_t Qel_Main() {
  const std::string banner = std::string("qmain ") + QuorlGetVersionNumber();
  if (!Qel_GetArgs(banner.c_str(), kArgCount, myargs)) return 1;
  UseLocalAsnloadDataAndErrMsg();
  if (!SeqEntryLoad()) return 1;
  ErrSetMessageLevel(SEV_WARNING);

  const char* queries = myargs[kArgQuery].strvalue;
  for (SearchArgument output : {kArgOutput, kArgAsnOutput}) {
    if (is_same_file(myargs[output].strvalue, queries)) {
      return refuse(std::string("The report would replace the queries in ") + queries);
    }
  }
  const char* program = myargs[kArgProgram].strvalue;
  if (Qel_StringCmp(program, "filter") == 0) return Main_old();  // which needs no database
  bool query_is_nucleotide = false, database_is_nucleotide = false;
  if (!QuorlGetTypes(program, &query_is_nucleotide, &database_is_nucleotide)) return 1;
  const char* name = myargs[kArgDatabase].strvalue;
  const OwnedReadDB database(readdb_new(name, !database_is_nucleotide));
  if (!database) {
    warn_of_other_kind(name, database_is_nucleotide);
    return refuse(std::string("Unable to open ") + name);
  }
  const bool needs_old =
      myargs[kArgForceOld].intvalue || myargs[kArgKxList].strvalue || has_kx_list(database.get());
  return needs_old ? Main_old() : Main_new();
}

}  // namespace quorl
