// qpair: aligns two sequences with each other.
#include <string>

#include "apps/qpair/core_search.h"
#include "apps/qpair/legacy_search.h"
#include "apps/qpair/pair_arguments.h"
#include "objects/entry.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/process_main.h"
#include "runtime/settings/data_directory.h"
#include "runtime/version.h"

namespace quorl {

namespace {

// Would a report replace one of the sequences? Gives its file, else null.
const char* endangered_input() {
  if (integer(kArgAccessions)) return nullptr;
  for (PairArgument output : {kArgOutput, kArgAsnOutput}) {
    for (PairArgument input : {kArgFirst, kArgSecond}) {
      if (is_same_file(text(output), text(input))) return text(input);
    }
  }
  return nullptr;
}

}  // namespace

int16_t Qel_Main() {
  const std::string banner = std::string("qpair ") + QuorlGetVersionNumber();
  if (!Qel_GetArgs(banner.c_str(), kArgCount, myargs)) return 1;
  UseLocalAsnloadDataAndErrMsg();
  if (!SeqEntryLoad()) return 1;
  ErrSetMessageLevel(SEV_WARNING);
  if (const char* file = endangered_input()) {
    return stop(std::string("The report would replace the sequence in ") + file);
  }
  return integer(kArgForceOld) ? Main_old() : Main_new();
}

}  // namespace quorl
