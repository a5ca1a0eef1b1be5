// The records of the XML report: a search, its queries, their subjects, and the aligned segments of
// each.
//
// Texts and lists are owned; a null text is not written. An optional number is written when it is
// not 0 or its bit in `present_bits` is set: the optional numbers of a record have the bits 0, 1,
// ... in the order of its fields.
#pragma once

#include <cstdint>

#include "runtime/types.h"

namespace quorl {

struct Hsp {
  Hsp* next;
  uint32_t present_bits;
  int32_t num;  // from 1 within the subject
  double bit_score, score, evalue;
  int32_t query_from, query_to;  // 1-based; from is above to where the minus strand is aligned
  int32_t hit_from, hit_to;
  int32_t pattern_from, pattern_to;
  int32_t query_frame, hit_frame;  // 1 and -1 for the strands of nucleotides
  int32_t identity, positive, gaps, align_len;
  int32_t density;              // not computed
  char *qseq, *hseq, *midline;  // the alignment, and which of its letters match
};

struct Hit {
  Hit* next;
  uint32_t present_bits;
  int32_t num;  // from 1 within the query
  char *id, *def, *accession;
  int32_t len;
  Hsp* hsps;
};

struct Statistics {
  uint32_t present_bits;
  int32_t db_num;
  int64_t db_len;
  int32_t hsp_len;
  double eff_space, kappa, lambda, entropy;
};

struct Iteration {
  Iteration* next;
  uint32_t present_bits;
  int32_t iter_num;
  char *query_ID, *query_def;
  int32_t query_len;
  Hit* hits;
  Statistics* stat;
  char* message;
};

struct Parameters {
  uint32_t present_bits;
  char* matrix;
  double expect, include;
  int32_t sc_match, sc_mismatch, gap_open, gap_extend;
  char *filter, *pattern, *ostrel_query;
};

struct QuorlOutput {
  uint32_t present_bits;
  char *program, *version, *reference, *db, *query_ID, *query_def;
  int32_t query_len;
  char* query_seq;
  Parameters* param;
  Iteration* iterations;
  Statistics* qgstat;
};

bool qxmlobjAsnLoad();
AsnType* xml_report_type();  // QuorlOutput, once it is loaded

QuorlOutput* QuorlOutputNew();
QuorlOutput* QuorlOutputFree(QuorlOutput* report);
QuorlOutput* QuorlOutputAsnRead(AsnIo* in, AsnType* type);
bool QuorlOutputAsnWrite(const QuorlOutput* report, AsnIo* out, AsnType* type);

Parameters* ParametersNew();
Parameters* ParametersFree(Parameters* parameters);
Parameters* ParametersAsnRead(AsnIo* in, AsnType* type);
bool ParametersAsnWrite(const Parameters* parameters, AsnIo* out, AsnType* type);

Iteration* IterationNew();
Iteration* IterationFree(Iteration* iteration);
Iteration* IterationAsnRead(AsnIo* in, AsnType* type);
bool IterationAsnWrite(const Iteration* iteration, AsnIo* out, AsnType* type);

Statistics* StatisticsNew();
Statistics* StatisticsFree(Statistics* statistics);
Statistics* StatisticsAsnRead(AsnIo* in, AsnType* type);
bool StatisticsAsnWrite(const Statistics* statistics, AsnIo* out, AsnType* type);

Hit* HitNew();
Hit* HitFree(Hit* hit);
Hit* HitAsnRead(AsnIo* in, AsnType* type);
bool HitAsnWrite(const Hit* hit, AsnIo* out, AsnType* type);

Hsp* HspNew();
Hsp* HspFree(Hsp* hsp);
Hsp* HspAsnRead(AsnIo* in, AsnType* type);
bool HspAsnWrite(const Hsp* hsp, AsnIo* out, AsnType* type);

}  // namespace quorl
