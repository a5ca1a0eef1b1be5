// What the search programs do on the core engine: the queries of a file are searched in batches
// against a database, and each batch is reported while others are read and searched.
#pragma once

#include <cstdint>
#include <optional>

#include "search_api/query_reader.h"
#include "search_api/report/report_driver.h"

namespace quorl {

struct Quorl_PsiCheckpointLoc;
struct ReadDBFILE;
struct SQuorlOptions;

// Hits that are written as soon as they are found, in place of a report.
struct HitStream {
  int32_t kind = 0;     // a QuorlTabularKind; 0 for a report
  bool binary = false;  // of alignment records
  bool show_accession = false;
  bool ids_in_header = false;
};

struct ProgramRun {
  const char* program;      // whose run this is, in messages
  const char* search_name;  // such as "quorln"
  const SQuorlOptions* options;
  const char* database;
  const char* queries;  // file names
  const char* output;
  const char* asn_output = nullptr;            // takes the alignments, besides the report
  std::optional<int32_t> asn_alignments = {};  // most of a query there, as in the report when unset
  const char* filter = nullptr;
  const Quorl_PsiCheckpointLoc* checkpoint = nullptr;
  QueryBatchOptions batches = {};
  bool mask_lower_case = false;
  int32_t view = kViewPairwise;
  ReportSettings report = {};
  HitStream stream = {};
  bool log_queries = false;  // the last line counts them
};

// Can the core engine search this database? One that is restricted to a list of kx numbers needs
// the older engine.
bool readdb_use_new_quorl(const ReadDBFILE* database);

// Gives the exit status of the program. Failures have been posted.
int16_t run_program(const ProgramRun& run);

}  // namespace quorl
