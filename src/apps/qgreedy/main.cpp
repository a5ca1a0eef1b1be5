// qgreedy: searches a nucleotide database for sequences that are nearly identical to the queries.
#include <string>

#include "apps/qgreedy/core_search.h"
#include "apps/qgreedy/greedy_arguments.h"
#include "apps/qgreedy/legacy_search.h"
#include "runtime/errors/error_post.h"
#include "runtime/process_main.h"
#include "search_api/program_run.h"
#include "search_api/program_start.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

// Some outputs only accompany a report.
void warn_of_missing_report(bool for_core) {
  // The core search accepts the additional files only with a report. With the older engine, the
  // kinds from kOutputAsnText up pass without a warning as well.
  const int32_t kind = integer(kArgOutputKind);
  if (kind == kOutputReport || (!for_core && kind >= kOutputAsnText)) return;
  for (const Arg& option : {myargs[kArgAsnOutput], myargs[kArgMaskedQuery]}) {
    if (!option.strvalue) continue;
    post_error("qgreedy", SEV_WARNING, 1, 0, "The option -%c has no effect without -D 2",
               option.tag);
  }
}

void warn_of_ignored_identity() {
  if (integer(kArgOutputKind) != kOutputEndpoints || real(kArgIdentity) <= 0) return;
  post_error("qgreedy", SEV_WARNING, 1, 0,
             "The option -p has no effect with -D 0: all hits are listed");
}

}  // namespace

int16_t Qel_Main() {
  if (!start_program(with_version("qgreedy"), myargs)) return 1;
  const int32_t kind = integer(kArgOutputKind);
  if (kind < kOutputEndpoints || kind > kOutputAsnBinary) {
    return stop("Unknown type of output: -D " + std::to_string(kind));
  }
  // Stands before either engine opens an output, because opening a file for writing would already
  // empty it.
  if (!keeps_files({text(kArgOutput), text(kArgAsnOutput), text(kArgMaskedQuery)},
                   {text(kArgQuery), text(kArgKxList)}, text(kArgDatabase))) {
    return 1;
  }
  // Opened here to test the database and to choose the engine; the older engine is given only its
  // name and opens it itself.
  const OwnedReadDB database = open_searched(text(kArgDatabase), /*is_protein=*/false);
  if (!database) return stop(std::string("Unable to open ") + text(kArgDatabase));
  // Lines of hits, masked queries, a list of sequences and the explicit request go to the older
  // engine. The database is asked last, when nothing else has decided.
  const bool for_core = kind >= kOutputReport && !text(kArgMaskedQuery) && !integer(kArgForceOld) &&
                        !text(kArgKxList) && readdb_use_new_quorl(database.get());
  warn_of_missing_report(for_core);
  warn_of_ignored_identity();
  return for_core ? Main_new() : Main_old();
}

}  // namespace quorl
