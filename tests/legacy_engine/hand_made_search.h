// A search that tests fill with HSPs by hand.
#pragma once

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/scan/region_culling.h"
#include "legacy_engine/stats/score_block.h"
#include "search_core/stats/alphabet.h"

namespace quorl::testing {

// One side of an HSP, as a half-open range: {10, 40} covers 30 letters.
struct Side {
  int32_t offset, end;
  int16_t frame = 0;
};

// The constructor sets lengths, scores and statistics but no letters, so a test that reads
// sequences has to supply them itself.
struct HandMadeSearch : QuorlSearchBlk {
  // Letters that are equal score 5 and others -4.
  explicit HandMadeSearch(uint8_t kind, int32_t query_length = 1000) {
    program = kind;
    // This gives two contexts for quorln, six for programs that translate the query and one for
    // the others.
    last_context = kind == kLegacyQuorln ? 1 : translates_query(kind) ? 5 : 0;
    const bool nucleotides = kind == kLegacyQuorln;
    const auto context_count = static_cast<size_t>(last_context) + 1;
    score_block.reset(QUORL_ScoreBlkNew(nucleotides ? kQuorlna : kZorvstdaa,
                                        static_cast<int16_t>(context_count)));
    const size_t letters = nucleotides ? 16 : 28;
    score_block->matrix = SQuorlScoreMatrix(letters, letters);
    for (size_t i = 0; i < letters; ++i) {
      std::fill_n(score_block->matrix[i], letters, -4);
      score_block->matrix[i][i] = 5;
    }
    score_block->match_reward = 5;
    // The third value is the logarithm of the second, so the two have to change together. Gapped
    // and ungapped statistics are the same here.
    score_block->kbp_std.assign(context_count, {0.3, 0.1, std::log(0.1), 0.4, 0});
    score_block->kbp = score_block->kbp_gap = score_block->kbp_std;

    contexts.resize(context_count);
    for (QUORLContext& context : contexts) {
      context.query = std::make_shared<QUORL_SequenceBlk>();
      context.query->length = query_length;
      // The same 30 as in length_adjustment below: 1000 letters count as 970.
      context.query->effective_length = query_length - 30;
    }
    // One place lies between neighbouring contexts: 1000 letters give 0, 1001 and 2002.
    query_offsets = {0, query_length + 1, 2 * query_length + 2};
    subject.length = 9000;
    length_adjustment = 30;
    db_length_eff = 100'000'000;
    // Close to 970 * 100,000,000 = 9.7e10, but a fixed number: it doesn't follow another
    // query_length.
    search_space = 1e11;
    parameters.cutoff_e = 10;
    thread_info = std::make_shared<QuorlThrInfo>();
    hit_list = std::make_unique<QUORL_HitList>(&hsp_pool);
  }

  // Takes the HSP from the search's own pool and appends it to the hit list, in the order of the
  // calls. The returned pointer lets a test change the HSP afterwards. Context and frames are
  // stored as given; neither is derived from the other.
  QUORL_HSP* add(int32_t score, const Side& query, const Side& subject_side, int16_t context = 0) {
    QUORL_HSP* hsp = hsp_pool.take();
    hsp->score = score;
    hsp->context = context;
    const auto side = [](const Side& from) {
      // {10, 40} becomes offset 10, length 30 and end 40, with 10 once more as the last field.
      return QUORL_Seg{from.frame, from.offset, from.end - from.offset, from.end, from.offset};
    };
    hsp->query = side(query);
    hsp->subject = side(subject_side);
    hit_list->hsp_array.push_back(hsp);
    return hsp;
  }

  const std::vector<QUORL_HSP*>& hsps() const { return hit_list->hsp_array; }
};

}  // namespace quorl::testing
