/*
 * Joins the searched strands of all queries into one array of letters, parted by sentinels, and
 * prepares the search that runs over it. set_greedy_contexts comes first: a QueryJoiner finds a
 * place for each strand, filters and encodes the queries in threads and hands the array to the
 * first context. finish_greedy_set_up then derives statistics, effective lengths and X-drops, in
 * this order because each step reads what the one before it stored, and builds the word table.
 * Entry i of query_offsets is where context i starts, and greedy_query_at goes the other way, from
 * a place to its query.
 */
#include "legacy_engine/greedy/query_set_up.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/front/mask_locations.h"
#include "legacy_engine/front/query_contexts.h"
#include "legacy_engine/front/query_filter.h"
#include "legacy_engine/greedy/lookup_table.h"
#include "legacy_engine/greedy/organism_repeats.h"
#include "legacy_engine/greedy/parameters.h"
#include "legacy_engine/scan/database_scan.h"
#include "legacy_engine/stats/parameters.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/ids/seqid.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/held_posts.h"
#include "runtime/record.h"
#include "runtime/threads/workers.h"
#include "search_api/mask_locations.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/stats/parameters.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

using OwnedLoc = Owned<SeqLoc, SeqLocFree>;

// A query on its way into the search.
struct JoinedQuery {
  const SeqId* id;
  Owned<Bioseq, BioseqUnlock> sequence;
  int32_t start, length;
  const SeqLoc* lower_case;  // or null
  int32_t context;           // of its plus strand

  Owned<SeqLoc, SeqLocSetFree> mask = nullptr;
  bool words_only = false;                    // the mask leaves the letters as they are
  std::vector<SSeqRange> without_words = {};  // in all letters
  std::vector<ErrorDescription> posts = {};

  // Filters see a random base in place of each ambiguous one. So that any number of threads gets
  // the same ones, such queries are filtered one after the other.
  bool draws_bases() const { return sequence && sequence->seq_data_type != SEQCODE_ZORV2NA; }
};

// Joins the queries, one after the other. Threads share the work.
class QueryJoiner {
 public:
  QueryJoiner(QuorlSearchBlk* search, const QUORL_OptionsBlk& options)
      : search_(*search), options_(options) {
    if (options.qgreedy_flag_b) repeats_.emplace();
  }

  // Each add() writes only to its own query, its contexts and its stretch of letters_, so the
  // threads need no lock. What belongs to the whole search is gathered afterwards on one thread,
  // in the order of the queries, so that messages and masks don't depend on the number of threads.
  void run(const SeqLoc* queries) {
    make_room(queries);
    for (JoinedQuery& query : queries_) {
      if (query.draws_bases()) add(&query);
    }
    share_work(std::max<int32_t>(options_.thread_count, 1), queries_.size(), [this](size_t i) {
      if (!queries_[i].draws_bases()) add(&queries_[i]);
    });
    ListBuilder<Quorl_ValNodeMaskListFree> masks;
    std::vector<SSeqRange> without_words;
    for (JoinedQuery& query : queries_) {
      for (const ErrorDescription& post : query.posts) post_again(post);
      std::ranges::copy(query.without_words, std::back_inserter(without_words));
      if (query.mask && !query.words_only) masks.add(0, query.mask.release());
    }
    search_.residue_masks = masks.release();
    set_contexts();
    // Has to follow set_contexts, which makes the first context's length that of all letters; the
    // ranges count over all of them.
    QUORLContext& first = search_.contexts[search_.first_context];
    first.indexed = QuorlSeqLocFillDoubleInt(std::move(without_words), first.query->length);
  }

 private:
  // Lists the queries and finds their places among the letters.
  void make_room(const SeqLoc* queries) {
    const SeqLoc* lower_case = options_.lowercase_mask;  // of the queries that have any
    search_.query_offsets = {0};
    for (const SeqLoc& query : each(queries)) {
      const SeqId* id = SeqLocId(&query);
      search_.query_ids.emplace_back(SeqIdDup(id));
      // Only the head of the chain is compared, so the masks have to stand in the order of their
      // queries. A query without a mask leaves the head for the next one.
      const bool has_lower_case =
          lower_case && SeqIdComp(SeqLocId(lower_case), id) == SEQID_COMP_SAME;
      const SeqLoc* mask = has_lower_case ? std::exchange(lower_case, lower_case->next) : nullptr;
      const int32_t length = SeqLocLen(&query);
      const bool is_short = length < options_.word_length;
      if (is_short) {
        post_error(
            "", SEV_WARNING, 0, 0, "Query sequence %s removed: length %ld is less than wordsize %d",
            seqid_text(id, SEQID_TEXT_FASTA_LONG).c_str(), long(length), options_.word_length);
      } else {
        queries_.push_back({id, Owned<Bioseq, BioseqUnlock>(BioseqLockById(id)),
                            SeqLocStart(&query), length, mask,
                            static_cast<int32_t>(search_.query_offsets.size()) - 1});
      }
      // A query that is too short gets its two entries as well, so that context / 2 stays the
      // number of the query. A strand takes its length and a sentinel: queries of 100 and 50
      // bases, with both strands, give the offsets 0, 101, 202, 253 and 304.
      for (const uint8_t strand : {STRAND_PLUS, STRAND_MINUS}) {
        const bool is_empty = is_short || !searches(strand);
        search_.query_offsets.push_back(search_.query_offsets.back() + (is_empty ? 0 : length + 1));
      }
    }
    // One byte more for the sentinel in front, 305 in that example. Those between the strands are
    // in place from here on, as add_strand writes only letters.
    letters_.assign(static_cast<size_t>(search_.query_offsets.back()) + 1, kNuclSentinel);
  }

  bool searches(uint8_t strand) const {
    return strand == STRAND_PLUS ? search_.first_context == 0 : search_.last_context % 2 == 1;
  }

  void add(JoinedQuery* query) {
    // Threads finish in no fixed order, so the messages are held until run() posts them query by
    // query.
    HeldPosts held;
    const int32_t stop = query->start + query->length - 1;
    const OwnedLoc stretch(SeqLocIntNew(query->start, stop, STRAND_PLUS, query->id));
    std::string filter = options_.filter_spec ? options_.filter_spec : "";
    if (repeats_) filter += repeats_->filter_of(query->id);
    const Owned<SeqLoc, SeqLocSetFree> found(QuorlSeqLocFilterEx(
        stretch.get(), filter.c_str(), &query->words_only, query->sequence.get()));
    // A copy of the head, so that cutting its next pointer leaves the chain of the options whole.
    SeqLoc lower_case = {};
    if (query->lower_case) lower_case = *query->lower_case;
    lower_case.next = nullptr;  // those of other queries
    query->mask = quorlMergeFilterLocs(query->id, {0, INT32_MAX},
                                       {found.get(), query->lower_case ? &lower_case : nullptr});
    for (const uint8_t strand : {STRAND_PLUS, STRAND_MINUS}) {
      if (!searches(strand)) continue;
      add_strand(query, strand,
                 streamed_letters(query->sequence.get(), query->start, stop, strand,
                                  STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL));
    }
    query->posts = held.take();
  }

  void add_strand(JoinedQuery* query, uint8_t strand, const std::string& letters) {
    const bool reverse = strand == STRAND_MINUS;
    const int32_t offset = search_.query_offsets[query->context + reverse];
    const std::span codes(letters_.data() + 1 + offset, size_t(query->length));
    const size_t count = std::min(letters.size(), codes.size());
    // If fewer letters come than the query is long, the rest become N, and no sentinel is left
    // inside a strand.
    std::ranges::fill(codes.subspan(count), kBaseN);
    for (size_t i = 0; i < count; ++i) codes[i] = IUPACNA_TO_QUORLNA[uint8_t(letters[i])];
    const auto masked = masked_ranges(query->mask.get(), query->start, query->length, reverse);
    // Hidden letters don't score, but are as identical as others.
    if (!masked.empty() && !query->words_only) {
      // Has to be taken before the loop below writes N over the masked letters.
      search_.contexts[query->context + reverse].query->unmasked.assign(codes.begin(), codes.end());
    }
    for (const auto [from, to] : masked) {
      if (query->words_only) {
        // Both ends belong to the range. In a strand at offset 101, 10 to 19 becomes 111 to 120.
        query->without_words.push_back({offset + from, offset + to});
      } else {
        std::ranges::fill(codes.subspan(from, to - from + 1), kBaseN);
      }
    }
  }

  // The first context takes all letters, the others point into them.
  void set_contexts() {
    // Leaves out the sentinels at both ends: 305 bytes hold 303 places. When all queries are too
    // short there is a single byte, and max gives 0 instead of -1.
    const int32_t total = std::max(int32_t(letters_.size()) - 2, 0);
    QUORLContext& first = search_.contexts[search_.first_context];
    first.query->buffer = std::move(letters_);
    const uint8_t* letters = first.query->buffer.data() + 1;
    for (int32_t i = search_.first_context; i <= search_.last_context; ++i) {
      const int32_t start = search_.query_offsets[i];
      // An empty strand starts where the next one does, which would give -1.
      const int32_t length = std::max(search_.query_offsets[i + 1] - start - 1, 0);
      QuorlSequenceAddSequence(search_.contexts[i].query.get(), letters + start, length, length);
    }
    // Comes after the loop, which gave this context the length of its own strand. The first
    // context starts at offset 0 even when only minus strands are searched, so the greater length
    // reaches over all letters.
    first.query->length = total;
  }

  QuorlSearchBlk& search_;
  const QUORL_OptionsBlk& options_;
  std::optional<OrganismRepeats> repeats_;  // in a search for near relatives
  std::vector<JoinedQuery> queries_;        // but for those that are too short
  std::vector<uint8_t> letters_;            // a sentinel, then each strand and another
};

void complain(QuorlSearchBlk* search, const char* text) {
  QuorlConstructErrorMessage("QUORLSetUpSearch", text, kQuorlError, &search->error_list);
}

// The parameters of every strand, with and without gaps. False when no strand has any.
bool set_statistics(QuorlSearchBlk* search) {
  QUORL_ScoreBlk& block = *search->score_block;
  bool any_letters = false, any_valid = false;
  for (int32_t i = search->first_context; i <= search->last_context; ++i) {
    const QUORL_SequenceBlk& query = *search->contexts[i].query;
    if (query.source_length == 0) continue;
    any_letters = true;
    any_valid |= QuorlScoreBlkFill(&block, query.sequence, query.source_length, i) == 0;
    // Gapped scores use the same parameters as ungapped ones.
    block.kbp_gap_std[i] = block.kbp_std[i];
  }
  block.kbp = block.kbp_std;
  block.kbp_gap = block.kbp_gap_std;
  if (!any_letters) {
    complain(search,
             "All queries are shorter than word size or completely masked, no search performed");
  } else if (!any_valid) {
    complain(search, "Could not calculate extreme-value parameters, check the query sequence");
  }
  return any_valid;
}

// For each query the adjustment of its first strand serves the whole database. The footer tells
// that of the first one.
void set_effective_lengths(QuorlSearchBlk* search) {
  // 1,000,000 letters in 1,000 sequences with an adjustment of 20 leave 980,000. The least is 1,
  // so that a large adjustment can't make the search space zero or negative.
  const auto db_length = [search](int32_t adjustment) {
    return std::max<int64_t>(search->db_length - int64_t(search->db_seq_count) * adjustment, 1);
  };
  int32_t last_query = -1;
  int64_t own_db_length = 0;
  for (int32_t i = search->first_context; i <= search->last_context; ++i) {
    const Quorl_KarlinBlk& karlin = search->score_block->kbp[i];
    QUORL_SequenceBlk& query = *search->contexts[i].query;
    if (query.source_length == 0 || karlin.Lambda <= 0) continue;
    int32_t adjustment = 0;
    QuorlComputeLengthAdjustment(karlin.K, karlin.logK, 1 / karlin.H, 0, query.source_length,
                                 search->db_length, search->db_seq_count, &adjustment);
    // A query shorter than its adjustment still counts for 1 / K letters: 30 letters, an
    // adjustment of 40 and a K of 0.5 give 2, not -10.
    query.effective_length = std::max(query.source_length - adjustment, int32_t(1 / karlin.K));
    if (last_query < 0) search->length_adjustment = adjustment;
    // exchange returns the query of the strand handled before, so this holds once for each query,
    // at its first strand with statistics. If contexts 0, 1 and 3 have them, the length is
    // computed at 0 and 3, and context 1 takes that of 0. The line above has to come first, as it
    // needs last_query still at -1.
    if (std::exchange(last_query, i / 2) != i / 2) own_db_length = db_length(adjustment);
    search->contexts[i].search_space = double(own_db_length) * query.effective_length;
  }
  search->db_length_eff = db_length(search->length_adjustment);
}

void set_extension(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  QUORL_ParameterBlk& parameters = search->parameters;
  // X-drops are given as points of score where a match counts 1. Those are worth two bits at most;
  // the rest keeps them from falling below the score that was given.
  constexpr double kXdropUnit = 2.04;
  constexpr double kLowest = 0.01;  // in place of that of scores that have none
  const double lambda =
      std::max(QuorlKarlinBlkStandardCalcEx(*search->score_block).Lambda, kLowest);
  const auto raw = [lambda](double xdrop) {
    return gapped_xdrop_score(kXdropUnit * xdrop, lambda);
  };
  parameters.gap_x_dropoff = raw(options.gapped_xdrop);
  // The final extension never gets a smaller X-drop than the one before it.
  parameters.gap_x_dropoff_final = std::max(raw(options.final_xdrop), parameters.gap_x_dropoff);
  parameters.dropoff = parameters.dropoff_first = parameters.dropoff_second =
      -raw(options.ungapped_xdrop);

  constexpr double kHugeSearch = 1e20;
  constexpr int32_t kHspsPerStrand = 50;
  const int32_t letters = search->contexts[search->first_context].query->length;
  // Only a search without a limit of its own gets one. The product is a double, since 1e20 is
  // beyond 64-bit integers. 1e12 effective letters against 200,000,000 of the queries make 2e20;
  // for two queries, with a last context of 3, the limit is then 50 * 4 = 200.
  if (parameters.hsp_num_max == 0 && double(search->db_length_eff) * letters > kHugeSearch) {
    parameters.hsp_num_max = kHspsPerStrand * (search->last_context + 1);
    post_error("", SEV_WARNING, 0, 0, "Limiting the number of HSPs per database sequence to %d",
               parameters.hsp_num_max);
  }
}

}  // namespace

void QgreedyGetFirstAndLastContext(const SeqLoc* queries, uint8_t strands, int16_t* first,
                                   int16_t* last) {
  QuorlGetFirstAndLastContext(kLegacyQuorln, queries, strands, first, last);
  const auto all = each(queries);
  // Two contexts more for each further query, which keeps the parity that searches() goes by.
  // Three queries with both strands end at 1 + 2 * 2 = 5. An empty chain would count as -1 further
  // queries, hence the max.
  const auto further = std::ranges::distance(all.begin(), all.end()) - 1;
  *last = int16_t(*last + 2 * std::max<ptrdiff_t>(further, 0));
}

void set_greedy_contexts(QuorlSearchBlk* search, const SeqLoc* queries,
                         const QUORL_OptionsBlk& options) {
  QueryJoiner(search, options).run(queries);
  search->query_location = queries;
  // Needs a chain of at least one query, as front() has no meaning for an empty vector.
  search->query_id.reset(SeqIdDup(search->query_ids.front().get()));
}

bool finish_greedy_set_up(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  search->parameters.gapped = true;
  search->parameters.greedy_params = std::make_shared<QgreedyParameterBlk>(options);
  if (!set_statistics(search)) return false;
  set_effective_lengths(search);
  set_extension(search, options);
  // Queries without letters get a record too, so that the index is the query's number.
  for (size_t i = 0; i < search->query_ids.size(); ++i) {
    search->query_results.push_back(std::make_shared<QUORLResultsStruct>(search->result_size));
  }
  // Needs a name to live until the function returns; the destructor of a jthread then asks it to
  // stop and joins it.
  const std::jthread watcher = start_index_thread(*search);
  if (QgreedyBuildLookupTable(search)) return true;
  complain(search, "Failed to construct a lookup table");
  return false;
}

// The last offset that isn't beyond the place gives the context, and half of that the query. With
// the offsets 0, 101, 202, 253 and 304, place 260 is in context 3 and so in query 1. An empty
// context shares its offset with the next, and upper_bound passes over it. The place has to lie
// before the last offset.
int32_t greedy_query_at(const QuorlSearchBlk& search, int32_t place) {
  const auto next = std::ranges::upper_bound(search.query_offsets, place);
  return static_cast<int32_t>(next - search.query_offsets.begin() - 1) / 2;
}

}  // namespace quorl
