// Printing what a database holds: sequences by identifier, organisms, identifier lists, or facts
// about the database itself.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

#include "seqdb/reader.h"

namespace quorl {

enum SeqdbfetchDump : int { kNoDump, kDumpFasta, kDumpKxNumbers, kDumpAccessions };

struct SeqdbfetchRequest {
  const char* ids = nullptr;        // separated by blanks or commas
  const char* id_file = nullptr;    // the same in a file, read when there are no `ids`
  const char* databases = nullptr;  // null: "nr"
  int molecule = kAnyDb;
  bool all_accessions = false;  // every sequence that has the accession, not the first alone
  int32_t line_length = 80;
  bool target_only = false;      // definition lines show the requested kx alone
  bool keep_separators = false;  // definition lines are joined by Ctrl-A, not " >"
  int dump = kNoDump;            // the whole database, in place of identifiers
  const char* range = nullptr;   // "start,stop" from 1, 0 for the ends
  uint8_t strand = 0;
  bool taxonomy = false;   // organisms in place of sequences
  bool info_only = false;  // facts about the database
  int32_t pig = -1;        // the sequence of this protein identity group
};

enum SeqdbfetchStatus : int {
  kFetchOk = 0,
  kFetchBadInput = 1,  // the file of identifiers, the range, or databases of both molecules
  kFetchNoDatabase = 2,
  kFetchNotFound = 3,
  kFetchNoTaxonomy = 4,
};
int Seqdbfetch_Search_ex(const SeqdbfetchRequest& request, std::FILE* out);

// One entry of a request.
struct SDFAccession {
  std::string text;   // in lower case
  std::string given;  // as it was written, which tells "gene1" from "GENE1"
  int32_t kx = 0;     // 0 for an accession
};
// Invalid entries are reported, counted and left out; none is left when there are too many.
std::vector<SDFAccession> GetAccList(const char* text, int* invalid);

}  // namespace quorl
