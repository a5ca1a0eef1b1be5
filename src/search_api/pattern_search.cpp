/*
 * Runs one database search for the query, divides its hits by pattern occurrence and turns each
 * share that has alignments into its own chain. The database, its source and the hit lists sit in
 * owners that free them on the way out. The list of chains reaches the caller only after the last
 * share is done.
 */
#include "search_api/pattern_search.h"

#include <cstdlib>
#include <memory>
#include <utility>

#include "objects/alignment.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "search_api/db_source.h"
#include "search_api/hit_alignments.h"
#include "search_api/run_search.h"
#include "search_api/search_summary.h"
#include "search_core/engine/options.h"
#include "search_core/engine/query_pattern.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/hsp/hit_list.h"
#include "seqdb/reader.h"

namespace quorl {

int16_t PHIQuorlRunSearch(const SeqLoc* queries, const char* database_name, const ValNode* masks,
                          const SQuorlOptions* options, ValNode** aligns_out, ValNode** masks_out,
                          Quorl_SummaryReturn* summary) {
  // A return here leaves the caller's pointer as it was; after later failures it is null.
  if (!options || !queries || !database_name || !summary || !aligns_out) return -1;
  *aligns_out = nullptr;
  const OwnedReadDB database(readdb_new(database_name, options->program == kPhiQuorlp));
  const Owned<QuorlSeqSrc, QuorlSeqSrcFree> source(ReaddbQuorlSeqSrcAttach(database.get()));
  if (!usable_source(source.get(), SEV_WARNING, options->believe_query, summary)) return -1;

  Quorl_HSPResults* found = nullptr;
  const int16_t status = Quorl_RunSearch(queries, nullptr, source.get(), masks, options, nullptr,
                                         &found, masks_out, summary);
  // Takes ownership before the status is examined, so that results left by a failed search are
  // freed too.
  const Owned<Quorl_HSPResults, Quorl_HSPResultsFree> results(found);
  if (status != 0) return status;

  Quorl_HSPResults** split = PHIQuorl_HSPResultsSplit(found, summary->pattern_info);
  // A null split gives no rounds, and the call succeeds with an empty list.
  const int32_t count = split ? summary->pattern_info->count : 0;
  ListBuilder<PHIQuorlResultsFree> aligns;
  for (int32_t i = 0; i < count; ++i) {
    SQuorlSeqalignArray* array = nullptr;
    QUORL_ResultsToSeqAlign(options->program, &split[i], queries, database.get(), nullptr,
                            options->score_options->gapped, false, &array);
    if (array && array->array[0]) {
      // The exchange takes the chain out, so that freeing the array below does not reach it.
      aligns.add(uint8_t(i + 1), std::exchange(array->array[0], nullptr));
    }
    SQuorlSeqalignArrayFree(array);
  }
  free(split);
  *aligns_out = aligns.release();
  return 0;
}

ValNode* PHIQuorlResultsFree(ValNode* aligns) {
  for (ValNode& node : each(aligns)) {
    // Has to come before the node is freed, since the node leads to the alignments.
    SeqAlignSetFree(record_of<SeqAlign>(&node));
    Qel_MemFree(&node);
  }
  return nullptr;
}

}  // namespace quorl
