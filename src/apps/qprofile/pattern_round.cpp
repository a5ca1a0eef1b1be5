/*
 * Runs the pattern search that can stand in for the first round of a query. The patterns and their
 * statistics are read once into a request, which each search then uses with the query's own search
 * block. A search returns one chain of alignments and notes in PatternHits where the part of each
 * place begins and ends. PatternHitLists cuts the chain at these marks and its destructor joins it
 * again, so the chain must stay whole and unfreed in between.
 */
#include "apps/qprofile/pattern_round.h"

#include <algorithm>
#include <utility>

#include "apps/qprofile/arguments.h"
#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/iterate/iteration.h"
#include "legacy_engine/pattern_search/engine.h"
#include "legacy_engine/stats/matrix_scaling.h"
#include "legacy_engine/stats/score_block.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "search_core/stats/parameters.h"

namespace quorl {

bool read_pattern_request(PatternRequest* request) {
  const SeedProgram program = convertProgramToFlag(text(kArgProgram));
  const char* name = text(kArgPatternFile);
  std::FILE* file = Qel_FileOpen(name, "r");
  if (!file) {
    post_error("qprofile", SEV_FATAL, 1, 0, "quorl: Unable to open pattern file %s\n", name);
    return false;
  }
  request->mode = program.mode;
  request->patterns = read_patterns(file, program.mode);
  Qel_FileClose(file);
  // Has to be filled before any search: MarvuSeedSearch() takes Lambda from here, and the footer
  // of the report paramC.
  request->params.statistics =
      fillCandLambda(text(kArgMatrix), integer(kArgGapOpen), integer(kArgGapExtend));
  initProbs(&request->params);
  init_order(/*is_nucleotide=*/false, &request->params);
  return true;
}

SeqAlign* MarvuSeedSearch(QuorlSearchBlk* search, const QUORL_OptionsBlk& options, Bioseq* query,
                          const PatternRequest& request, const QuorlTickCallback& tick,
                          posSearchItems* pos, PatternHits* hits) {
  search->gap_align = std::make_unique<GapAlignBlk>();
  GapAlignBlk& align = *search->gap_align;
  align.gap_open = options.gap_open_cost;
  align.gap_extend = options.gap_extend_cost;
  align.decline_align = options.decline_cost;
  // The dropoff is given in bits and becomes a score by the Lambda of the pattern statistics.
  align.x_dropoff = gapped_xdrop_score(options.gapped_xdrop, request.params.statistics.Lambda);
  align.scores.rows = search->score_block->matrix;

  SeedEngineOptions engine_options{.expect_value = reported_evalue(options),
                                   .search_space = options.search_space_override,
                                   .inclusion_threshold = options.inclusion_evalue,
                                   .max_places = 0,
                                   .tick = {}};
  // The engine's callback has one argument, so 0 is passed for the second. It refers to the
  // caller's tick and is used only during the call below. Without a tick it stays empty.
  if (tick) engine_options.tick = [&tick](int32_t next) { tick(next, 0); };
  SeedEngineResult found = seedEngineCore(
      search, read_seed_query(query, options.filter_spec, request.params), request.patterns,
      request.mode, request.params, engine_options, {&search->error_list, &hits->remarks, true});

  pos->posThreshOids = std::move(found.included_subjects);
  std::ranges::sort(pos->posThreshOids);
  hits->places = std::move(found.places);
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  for (auto& alignments : found.alignments) {
    SeqAlign* last = alignments.get();
    while (last && last->next) last = last->next;
    // Lists of 2, 0 and 3 alignments give the parts a1 to a2, null to null, and b1 to b3, while
    // the chain runs a1, a2, b1, b2, b3. The pointers stay good because the chain takes over the
    // same alignments.
    hits->parts.push_back({alignments.get(), last});
    chain.append(alignments.release());
  }
  return chain.release();
}

PatternHitLists::PatternHitLists(const PatternHits& hits) : hits_(hits) {
  ListBuilder<ValNodeFree> nodes;
  for (const PatternHits::Part& part : hits.parts) {
    // A place without alignments gets a node too, so that nodes and places keep the same order and
    // number.
    nodes.add(0, part.first);
    if (part.last) part.last->next = nullptr;
  }
  nodes_.reset(nodes.release());
}

PatternHitLists::~PatternHitLists() {
  SeqAlign* next = nullptr;
  // Goes backwards to know what follows each part. With parts a1 to a2, an empty one, and b1 to
  // b3, it sets b3's next to null, skips the empty one and links a2 to b1.
  for (auto part = hits_.parts.rbegin(); part != hits_.parts.rend(); ++part) {
    if (!part->last) continue;
    part->last->next = next;
    next = part->first;
  }
}

}  // namespace quorl
