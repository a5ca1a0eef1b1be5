// qmain: searches a sequence database with the queries of a FASTA file.
#include <string>

#include "apps/qmain/core_search.h"
#include "apps/qmain/search_arguments.h"
#include "objects/entry.h"
#include "runtime/errors/error_post.h"
#include "runtime/process_main.h"
#include "runtime/settings/data_directory.h"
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

std::string why_unopened(const std::string& name, bool wants_nucleotides) {
  const std::string text = "Unable to open " + name;
  const OwnedReadDB other_kind(readdb_new(name.c_str(), wants_nucleotides));
  if (!other_kind) return text;
  return text + (wants_nucleotides ? ": it holds proteins, this search needs nucleotides"
                                   : ": it holds nucleotides, this search needs proteins");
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

  bool query_is_nucleotide = false, database_is_nucleotide = false;
  if (!QuorlGetTypes(myargs[kArgProgram].strvalue, &query_is_nucleotide, &database_is_nucleotide)) {
    return 1;
  }
  if (myargs[kArgForceOld].intvalue || myargs[kArgKxList].strvalue) {
    return refuse("The options -V and -l are not available yet");
  }
  const char* name = myargs[kArgDatabase].strvalue;
  const OwnedReadDB database(readdb_new(name, !database_is_nucleotide));
  if (!database) return refuse(why_unopened(name, database_is_nucleotide));
  if (has_kx_list(database.get())) {
    return refuse("Databases that are restricted to a list of KX's are not available yet");
  }
  return Main_new();
}

}  // namespace quorl
