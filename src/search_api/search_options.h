// All options of a search in one handle, with the defaults of its kind. The setters check their
// values: 0 on success, -1 without a handle, another status for a value that can't be used; then
// nothing has changed.
//
// What qmain, qpair and qgreedy add is theirs. The one that changes most answers: qmain adjusts
// scores of proteins to their compositions, which a new handle leaves out.
//
//   const OwnedSearchOptions options = new_search_options("quorlp");
//   options->ext_options->composition_mode = 2;  // as qmain does for quorlp and tquorln
#pragma once

#include <cstdint>

#include "runtime/record.h"
#include "search_core/engine/options.h"

namespace quorl {

struct Quorl_SummaryReturn;

int16_t SQuorlOptionsNew(const char* program_name, SQuorlOptions** out,
                         Quorl_SummaryReturn* summary);
using OwnedSearchOptions = Owned<SQuorlOptions, SQuorlOptionsFree>;
// The options of a search with their defaults; null after a message.
OwnedSearchOptions new_search_options(const char* program_name);

int16_t SQuorlOptionsSetEvalue(SQuorlOptions* options, double evalue);
int16_t SQuorlOptionsSetWordSize(SQuorlOptions* options, int32_t word_size);
// 0 stands for the value that suits the matrix. Nucleotide queries have neither of the two.
int16_t SQuorlOptionsSetThreshold(SQuorlOptions* options, double threshold);
int16_t SQuorlOptionsSetWindowSize(SQuorlOptions* options, int32_t window);
int16_t SQuorlOptionsSetDiscMbParams(SQuorlOptions* options, int32_t template_length,
                                     int32_t template_type);
// Negative gap costs stand for the defaults of the matrix, or of reward and penalty.
int16_t SQuorlOptionsSetMatrixAndGapCosts(SQuorlOptions* options, const char* matrix,
                                          int32_t gap_open, int32_t gap_extend);
int16_t SQuorlOptionsSetRewardPenaltyAndGapCosts(SQuorlOptions* options, int32_t reward,
                                                 int32_t penalty, int32_t gap_open,
                                                 int32_t gap_extend, bool greedy);
int16_t SQuorlOptionsSetFilterString(SQuorlOptions* options, const char* text);
int16_t SQuorlOptionsSetDbGeneticCode(SQuorlOptions* options, int32_t code);  // 0 changes nothing
bool SQuorlOptionsGetMaskAtHash(const SQuorlOptions* options);
int16_t SQuorlOptionsSetBelieveQuery(SQuorlOptions* options, bool believe);
bool SQuorlOptionsGetBelieveQuery(const SQuorlOptions* options);

// What command lines ask for. Strands are 1 top, 2 bottom, 3 both.
// Scores may be some that only a search without gaps can use: others refuse them when they begin.
void set_nucleotide_scores(SQuorlOptions* options, int32_t reward, int32_t penalty,
                           int32_t gap_open, int32_t gap_extend, bool greedy);
int16_t set_query_filter(SQuorlOptions* options, const char* filter, uint8_t strands);
int64_t effective_length(double wanted);  // in letters; 0 stands for the real one
void set_thread_count(SQuorlOptions* options, int32_t wanted);
void set_effective_lengths(SQuorlOptions* options, double database, double search_space);

}  // namespace quorl
