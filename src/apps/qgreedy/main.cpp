// qgreedy: searches a nucleotide database for sequences that are nearly identical to the queries.
#include <string>

#include "apps/qgreedy/core_search.h"
#include "apps/qgreedy/greedy_arguments.h"
#include "apps/qgreedy/legacy_search.h"
#include "objects/entry.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/process_main.h"
#include "runtime/record.h"
#include "runtime/settings/data_directory.h"
#include "runtime/version.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

int16_t refuse(const std::string& message) {
  post_error("qgreedy", SEV_FATAL, 1, 0, "%s", message.c_str());
  return 1;
}

// Searches that are restricted to a list of kx numbers need the older engine.
bool readdb_use_new_quorl(const ReadDBFILE* database) {
  for (const ReadDBFILE& volume : each(database)) {
    if (volume.kx_list) return false;
  }
  return true;
}

}  // namespace

int16_t Qel_Main() {
  const std::string banner = std::string("qgreedy ") + QuorlGetVersionNumber();
  if (!Qel_GetArgs(banner.c_str(), kArgCount, myargs)) return 1;
  UseLocalAsnloadDataAndErrMsg();
  if (!SeqEntryLoad()) return 1;
  ErrSetMessageLevel(SEV_WARNING);

  for (GreedyArgument output : {kArgOutput, kArgAsnOutput, kArgMaskedQuery}) {
    if (is_same_file(text(output), text(kArgQuery))) {
      return refuse(std::string("The output would replace the queries in ") + text(kArgQuery));
    }
  }
  const OwnedReadDB database(readdb_new(text(kArgDatabase), /*protein=*/false));
  if (!database) return refuse(std::string("Unable to open ") + text(kArgDatabase));
  const bool core_output = integer(kArgOutputKind) >= kOutputReport && !text(kArgMaskedQuery);
  if (!integer(kArgForceOld) && core_output && !text(kArgKxList) &&
      readdb_use_new_quorl(database.get())) {
    return Main_new();
  }
  return Main_old();
}

}  // namespace quorl
