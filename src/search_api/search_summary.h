// What a search tells about itself: its statistics and parameters, its counters and its messages.
// Report footers are made of it.
#pragma once

#include <cstdint>

#include "search_api/search_messages.h"
#include "search_core/engine/program_kind.h"

namespace quorl {

struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct QuorlSeqSrc;
struct Quorl_Diagnostics;
struct SPHIQueryInfo;
struct SQuorlOptions;

struct QuorlKAParameters {
  double lambda, k, h;
  double c;  // of gapped alignments, 0 for ungapped ones
};

// Lengths of the query are 0 for a search with several queries.
struct QuorlDatabaseStats {
  int32_t dbnum;  // sequences
  int64_t dblength, eff_dblength;
  int32_t qlen, eff_qlen;
  int32_t length_adjustment;
  int64_t eff_searchsp, eff_searchsp_used;
};

// What the e-values of one query rest on.
struct QuorlQuerySpace {
  int32_t length_adjustment;
  int64_t eff_searchsp;
  QuorlKAParameters ka_params;  // of ungapped alignments, which depend on the query's letters
};

struct QuorlSearchParameters {
  bool gapped_search;
  int32_t gap_open, gap_extension;
  char* filter_string;  // owned, like all texts here
  char* matrix;
  double expect;
  int32_t match, mismatch;
  char* pattern;
  char* entrez_query;  // a restriction of the database; never set
  double threshold;
  int32_t window_size;
};

struct Quorl_SummaryReturn {
  QuorlKAParameters* ka_params;  // owned, like all members
  QuorlKAParameters* ka_params_gap;
  QuorlDatabaseStats* db_stats;
  QuorlQuerySpace* query_spaces;  // one for each query; null in the summary of all batches
  QuorlSearchParameters* search_params;
  Quorl_Diagnostics* diagnostics;
  SQuorlMessage* error;
  SPHIQueryInfo* pattern_info;
};

Quorl_SummaryReturn* Quorl_SummaryReturnNew();
void Quorl_SummaryReturnClean(Quorl_SummaryReturn* summary);
Quorl_SummaryReturn* Quorl_SummaryReturnFree(Quorl_SummaryReturn* summary);
// `filter` is the filter as the user asked for it. Takes the diagnostics over and clears the
// caller's pointer.
int16_t Quorl_SummaryReturnFill(const SQuorlOptions& options, const QuorlScoreBlk* sbp,
                                const QuorlQueryInfo* query_info, const QuorlSeqSrc* source,
                                Quorl_Diagnostics** diagnostics, Quorl_SummaryReturn* summary);
// Makes *total describe this batch, with the counters of all batches so far.
int16_t Quorl_SummaryReturnUpdate(const Quorl_SummaryReturn* batch, Quorl_SummaryReturn** total);
// The parameters for a report's footer, each line after a "~"; null when something is missing.
char* Quorl_GetParametersBuffer(QuorlProgramNumber program, const Quorl_SummaryReturn* summary);

}  // namespace quorl
