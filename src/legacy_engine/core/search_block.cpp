/*
 * Builds, copies and takes down the state of a search. QuorlSearchBlkNewExtra makes the score
 * block, the word finders and an empty query block for each context in use; queries, cutoffs and
 * results are filled in afterwards. Then blocks_of_helpers makes the blocks of further threads
 * through QuorlSearchBlkDuplicate, which shares the large parts and leaves the state of the
 * subject in hand fresh. Counters start at 0 in each block, so SearchCounters::add can sum them
 * without counting anything twice.
 */
#include "legacy_engine/core/search_block.h"

#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/stats/score_block.h"
#include "legacy_engine/words/extend_word.h"
#include "legacy_engine/words/lookup_table.h"
#include "runtime/lists/value_node.h"
#include "search_core/stats/alphabet.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

constexpr int16_t kProteinWordUnit = 1;
constexpr int16_t kPackedWordUnit = 4;  // letters of a byte of a packed subject

}  // namespace

// Nothing is copied and `buffer` isn't touched, so the residues must outlive their use through the
// block. The sentinel has to stand right before `sequence`, as `sequence_start` is set to that
// byte without a look at it.
void QuorlSequenceAddSequence(QUORL_SequenceBlk* block, const uint8_t* sequence, int32_t length,
                              int32_t source_length) {
  block->sequence = sequence;
  block->sequence_start = sequence - 1;
  block->length = length;
  block->source_length = source_length;
}

// A new counter has to be added here too, or it is missing from the sums. The fields are plain
// integers: two threads must not add to the same object at once.
void SearchCounters::add(const SearchCounters& other) {
  first_pass_hits += other.first_pass_hits;
  second_pass_hits += other.second_pass_hits;
  second_pass_sequences += other.second_pass_sequences;
  first_pass_extensions += other.first_pass_extensions;
  second_pass_extensions += other.second_pass_extensions;
  first_pass_good_extensions += other.first_pass_good_extensions;
  second_pass_good_extensions += other.second_pass_good_extensions;
  sequences_better += other.sequences_better;
  prelim_gap_no_contest += other.prelim_gap_no_contest;
  prelim_gap_passed += other.prelim_gap_passed;
  prelim_gap_attempts += other.prelim_gap_attempts;
  real_gap_number += other.real_gap_number;
  searched_length += other.searched_length;
}

QuorlThrInfo::QuorlThrInfo() = default;
QuorlThrInfo::~QuorlThrInfo() = default;

// Constructor and destructor stand here because the header only declares GapAlignBlk and
// QUORL_ExtendWord, and unique_ptr needs the whole types to destroy them.
QuorlSearchBlk::QuorlSearchBlk() = default;

QuorlSearchBlk::~QuorlSearchBlk() {
  // Each node holds a set of locations that is freed before the node itself. Whoever takes a list
  // over must set the member to null, or it is freed twice.
  for (ValNode* list : {residue_masks, lookup_only_masks}) {
    for (ValNode& node : each(list)) SeqLocSetFree(record_of<SeqLoc>(&node));
    ValNodeFree(list);
  }
  ValNodeFree(greedy_masks);
}

std::unique_ptr<QuorlSearchBlk> QuorlSearchBlkNewExtra(const SearchBlockRequest& request) {
  auto search = std::make_unique<QuorlSearchBlk>();
  if (request.program) search->program_name = request.program;
  search->program = QuorlGetProgramNumber(request.program);
  const bool nucleotides = search->program == kLegacyQuorln;
  if (request.database) {
    const bool protein = !nucleotides && !translates_subject(search->program);
    search->database.reset(request.reader ? readdb_attach(request.reader)
                                          : readdb_new(request.database, protein));
    if (!search->database) return nullptr;
  }
  search->first_context = request.first_context;
  search->last_context = request.last_context;
  search->result_size = request.result_size;
  search->thread_info = std::make_shared<QuorlThrInfo>();
  // Contexts are stored by number, so those before `first_context` get an entry without a query:
  // with 1 as first and last there are two entries, and the query of contexts[0] stays null.
  const int32_t contexts = request.last_context + 1;
  search->score_block.reset(
      QUORL_ScoreBlkNew(nucleotides ? kQuorlna : kZorvstdaa, int16_t(contexts)));

  // A nucleotide search gets a finder for the second pass only, over the 256 values of a packed
  // byte. A protein search uses one finder for both passes, and has none when the threshold is 0.
  if (nucleotides) {
    search->second_pass_finder = QUORL_WordFinderNew(256, request.word_size, kPackedWordUnit,
                                                     /*round_down=*/!request.multiple_hits);
  } else if (request.threshold > 0) {
    search->first_pass_finder = QUORL_WordFinderNew(search->score_block->alphabet_size,
                                                    request.word_size, kProteinWordUnit, false);
    search->second_pass_finder = search->first_pass_finder;
  }
  search->contexts.resize(contexts);
  for (int32_t i = request.first_context; i < contexts; ++i) {
    search->contexts[i].query = std::make_shared<QUORL_SequenceBlk>();
    search->contexts[i].query->frame = ContextToFrame(search->program, i);
  }
  return search;
}

// A field that isn't named here keeps its default in the copy. The mask lists must stay out: the
// destructor frees them, and a second owner would free them again.
std::unique_ptr<QuorlSearchBlk> QuorlSearchBlkDuplicate(const QuorlSearchBlk& from) {
  auto copy = std::make_unique<QuorlSearchBlk>();
  if (from.database) copy->database.reset(readdb_attach(from.database.get()));
  copy->program = from.program;
  copy->program_name = from.program_name;
  copy->position_based = from.position_based;
  copy->first_context = from.first_context;
  copy->last_context = from.last_context;
  copy->context_factor = from.context_factor;
  copy->parameters = from.parameters;
  copy->score_block = from.score_block;
  copy->first_pass_finder = from.first_pass_finder;
  copy->second_pass_finder = from.second_pass_finder;
  copy->current_finder = from.current_finder;

  copy->query_location = from.query_location;
  copy->query_id.reset(SeqIdDup(from.query_id.get()));
  for (const auto& id : from.query_ids) copy->query_ids.emplace_back(SeqIdDup(id.get()));
  copy->query_offsets = from.query_offsets;
  copy->query_dnap = from.query_dnap;
  copy->query_genetic_code = from.query_genetic_code;
  copy->db_genetic_code = from.db_genetic_code;
  copy->whole_query = from.whole_query;
  copy->required_start = from.required_start;
  copy->required_end = from.required_end;

  copy->db_length = from.db_length;
  copy->db_length_eff = from.db_length_eff;
  copy->db_seq_count = from.db_seq_count;
  copy->length_adjustment = from.length_adjustment;
  copy->search_space = from.search_space;

  copy->result_size = from.result_size;
  copy->results = from.results;
  copy->query_results = from.query_results;
  copy->results_callback = from.results_callback;
  copy->output_file = from.output_file;
  // The same object, not a copy: its locks and the count of subjects still to hand out work only
  // when all threads use one.
  copy->thread_info = from.thread_info;

  // The vector is copied, but its entries point to the same query blocks, so a change to one shows
  // in every thread.
  copy->contexts = from.contexts;
  return copy;
}

std::vector<std::unique_ptr<QuorlSearchBlk>> blocks_of_helpers(const QuorlSearchBlk& search,
                                                               size_t threads) {
  std::vector<std::unique_ptr<QuorlSearchBlk>> blocks(threads);
  for (auto& block : blocks) block = QuorlSearchBlkDuplicate(search);
  return blocks;
}

int16_t ContextToFrame(uint8_t program, int32_t context) {
  if (program == kLegacyQuorln) return context % 2 ? -1 : 1;
  // Contexts 0, 1, 2 give 1, 2, 3, and contexts 3, 4, 5 give 2 - 3 = -1, then -2 and -3.
  if (translates_query(program)) return int16_t(context < 3 ? context + 1 : 2 - context);
  return 0;
}

}  // namespace quorl
