// Reads an annotated record, tells what a curator would object to, and prints its page.
//
//   records record.asn
#include <cstdio>

#include "flatfile/report.h"
#include "objects/entry.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/settings/command_line.h"
#include "validator/driver.h"

using namespace quorl;

int main(int argc, char** argv) {
  Qel_SetupArguments(argc, argv);  // messages begin with the program's name
  ErrSetMessageLevel(SEV_INFO);    // show all findings, not errors only
  ErrSetFatalLevel(SEV_MAX);       // go on after a damaged record

  AsnIo* in = argc == 2 ? AsnIoOpen(argv[1], "r") : nullptr;
  if (!in) {
    std::fprintf(stderr, "Usage: records FILE\n");
    return 1;
  }
  const Owned<SeqEntry, SeqEntryFree> entry(SeqEntryAsnRead(in, nullptr));
  AsnIoClose(in);
  if (!entry) return 1;

  const Owned<ValidStruct, ValidStructFree> findings(ValidStructNew());
  ValidateSeqEntry(entry.get(), findings.get());
  return SeqEntryToVqbk(entry.get(), nullptr, {.format = FLAT_MARDECK}, stdout) ? 0 : 1;
}
