// The two writers of an HSP stream: the collector keeps the best hits of every query for the
// traceback, the queue passes each HSP list on to a thread that reports it at once.
#pragma once

#include <cstdint>

#include "search_core/engine/program_kind.h"

namespace quorl {

struct QuorlHSPWriterInfo;
struct QuorlHitSavingOptions;
struct Quorl_HSPList;

struct QuorlHSPCollectorParams {
  QuorlProgramNumber program;
  int32_t prelim_list_size;  // subjects kept for each query
  int32_t max_hsps;          // HSPs kept for each subject and query
};

QuorlHSPCollectorParams* QuorlHSPCollectorParamsNew(const QuorlHitSavingOptions* hit_options,
                                                    int32_t comp_based_stats, bool gapped);
int16_t QuorlHSPCollectorParamsFree(QuorlHSPCollectorParams* params);
QuorlHSPWriterInfo* QuorlHSPCollectorInfoNew(QuorlHSPCollectorParams* params);

struct QuorlHSPQueueParams;  // the queue has none

QuorlHSPQueueParams* QuorlHSPQueueParamsNew();  // always null
int16_t QuorlHSPQueueParamsFree(QuorlHSPQueueParams* params);
QuorlHSPWriterInfo* QuorlHSPQueueInfoNew(QuorlHSPQueueParams* params);
// Waits for the next list. `queue_data` is the `data` of the stream's writer. 1 when writing has
// finished and nothing is left.
int QuorlHSPQueueRead(void* queue_data, Quorl_HSPList** hsp_list);

}  // namespace quorl
