/*
 * Finds masks for nucleotide queries in two ways and gives both as lists of locations. Low
 * complexity is looked for in residues that are encoded already, query by query and on several
 * threads when there are many. Repeats come from a complete search of the queries against a repeat
 * database, with options of its own, whose hits are turned into ranges. Either way the ranges are
 * gathered in a QuorlMaskLoc with two contexts for a query, which is converted to locations and
 * then freed.
 */
#include "search_api/query_filters.h"

#include <span>

#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/threads/workers.h"
#include "search_api/db_source.h"
#include "search_api/mask_locations.h"
#include "search_api/query_setup.h"
#include "search_api/run_search.h"
#include "search_api/search_messages.h"
#include "search_api/search_options.h"
#include "search_api/search_summary.h"
#include "search_core/engine/filter_options.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/hsp/hit_list.h"
#include "search_core/hsp/hsp.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/mask/dust.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

constexpr int32_t kRepeatLink = 5;  // repeats closer than this are masked as one

// Positions count from the start of the context, not of the whole block. Each range is hung on the
// last link, so the chain keeps the order of DustSegs(); it is null when nothing is found.
QuorlSeqLoc* dust(const QuorlSequenceBlk* query, const QuorlContextInfo& context,
                  const SDustOptions& options) {
  const std::span residues(query->sequence + context.query_offset, size_t(context.query_length));
  QuorlSeqLoc* ranges = nullptr;
  QuorlSeqLoc** end = &ranges;
  for (const auto [from, to] : DustSegs(residues, options.level, options.window, options.linker)) {
    QuorlSeqLocNew(end, from, to);
    end = &(*end)->next;
  }
  return ranges;
}

// Changes only these fields; the others keep what SQuorlOptionsNew() chose for "quorln". The
// mismatch penalty is a negative score, while the gap costs are positive.
void set_repeat_options(SQuorlOptions* options) {
  SQuorlOptionsSetEvalue(options, 0.1);
  SQuorlOptionsSetWordSize(options, 11);
  SQuorlOptionsSetFilterString(options, "F");
  options->lookup_options->table_kind = eStandardNaTable;
  options->score_options->penalty = -1;
  options->score_options->gap_open = 2;
  options->score_options->gap_extend = 1;
  options->word_options->x_dropoff = 40.0;
  options->ext_options->gap_xdrop_final = 90.0;
}

// What the hits cover, on the plus strand of each query.
ValNode* covered_by_hits(const SeqLoc* queries, const Quorl_HSPResults* results) {
  // Two contexts for each query, of which only the even one, the plus strand, is filled.
  QuorlMaskLoc* mask = QuorlMaskLocNew(2 * results->query_count);
  int32_t index = 0;
  for (const SeqLoc& query : each(queries)) {
    const int32_t length = SeqLocLen(&query);
    QuorlSeqLoc** ranges = &mask->context_locs[2 * index];
    QuorlSeqLoc** end = ranges;  // a chromosome has repeats by the hundred thousand
    // The index moves on even when a query has no hit list, so that lists and queries stay in
    // step.
    const Quorl_HitList* hits = results->hit_lists[index++];
    for (int32_t i = 0; hits && i < hits->list_count; ++i) {
      const Quorl_HSPList* list = hits->lists[i];
      for (int32_t j = 0; j < list->hsp_count; ++j) {
        const Quorl_HSP* hsp = list->hsps[j];
        // The end of a hit lies behind its last letter, but a masked range includes its last
        // letter.
        const int32_t from = hsp->query.offset, to = hsp->query.end - 1;
        // When the frames differ, the range is mirrored: in a query of 100 letters a hit with
        // offset 10 and end 20 covers 10 to 19 and becomes 80 to 89.
        if (hsp->query.frame == hsp->subject.frame) {
          QuorlSeqLocNew(end, from, to);
        } else {
          QuorlSeqLocNew(end, length - 1 - to, length - 1 - from);
        }
        end = &(*end)->next;
      }
    }
    // Done once for each query, after the hits of all its subjects are in, because these can
    // overlap and come in no order of position.
    QuorlSeqLocCombine(ranges, kRepeatLink);
  }
  ValNode* masks = QuorlMaskLocToSeqLoc(kQuorln, mask, queries);
  QuorlMaskLocFree(mask);
  return masks;
}

}  // namespace

ValNode* Quorl_FindDustSeqLoc(const SeqLoc* queries, const QuorlSequenceBlk* query,
                              const QuorlQueryInfo* info, const SQuorlOptions* options) {
  const SQuorlFilterOptions* filters = options->query_options->filter_options;
  if (!filters || !filters->dust_options) return nullptr;
  QuorlMaskLoc* mask = QuorlMaskLocNew(info->last_context + 1);
  const int32_t threads = query->length >= kManyResidues ? idle_workers() : 1;
  // One piece of work is one query, that is two contexts. Each piece writes only to the list of
  // its own context, so the threads need no lock.
  share_work(threads, size_t(info->last_context + 1) / 2, [&](size_t number) {
    // The minus strand is looked at only when it alone is searched.
    const int32_t plus = 2 * int32_t(number);
    const int32_t context = info->contexts[plus].query_length > 0 ? plus : plus + 1;
    QuorlSeqLoc*& ranges = mask->context_locs[context];
    ranges = dust(query, info->contexts[context], *filters->dust_options);
    // Ranges found along the minus strand count from the other end of the query, so they are
    // mirrored within its length.
    if (context != plus) QuorlSeqLocReverse(ranges, info->contexts[context].query_length);
  });
  ValNode* masks = QuorlMaskLocToSeqLoc(kQuorln, mask, queries);
  QuorlMaskLocFree(mask);
  return masks;
}

int16_t Quorl_FindRepeatFilterSeqLoc(const SeqLoc* queries, const char* filter, ValNode** masks_out,
                                     SQuorlMessage** messages_out) {
  *masks_out = nullptr;
  if (!filter) return 0;
  SQuorlFilterOptions* parsed = nullptr;
  const int16_t parse_status = QuorlFilteringOptionsFromString(kQuorln, filter, &parsed, nullptr);
  // Owned before the status is looked at, so that whatever a failed parse leaves is freed too.
  const Owned<SQuorlFilterOptions, SQuorlFilterOptionsFree> filters(parsed);
  // A filter string that asks for no repeats ends here with status 0 and no masks.
  if (parse_status != 0 || !filters || !filters->repeat_filter_options) return parse_status;

  const Owned<Quorl_SummaryReturn, Quorl_SummaryReturnFree> summary(Quorl_SummaryReturnNew());
  SQuorlOptions* made = nullptr;
  SQuorlOptionsNew("quorln", &made, summary.get());
  const Owned<SQuorlOptions, SQuorlOptionsFree> options(made);
  set_repeat_options(options.get());
  const Owned<QuorlSeqSrc, QuorlSeqSrcFree> source(
      ReaddbQuorlSeqSrcInit(filters->repeat_filter_options->database, false, 0, 0));
  if (!usable_source(source.get(), SEV_ERROR, options->believe_query, summary.get())) {
    // The error is taken out of the summary, which would otherwise free it on return. From here on
    // it is the caller's.
    if (messages_out) *messages_out = std::exchange(summary->error, nullptr);
    return -1;
  }
  Quorl_HSPResults* results = nullptr;
  const int16_t status = Quorl_RunSearch(queries, nullptr, source.get(), nullptr, options.get(),
                                         nullptr, &results, nullptr, summary.get());
  // A failed search leaves the masks null, as they were set at the start.
  if (status == 0 && results) *masks_out = covered_by_hits(queries, results);
  Quorl_HSPResultsFree(results);
  return status;
}

}  // namespace quorl
