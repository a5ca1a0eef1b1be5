/*
 * Runs a search from a description of query, database and program, and hands back alignments,
 * covered ranges and statistics. The entry points check the request, set up a search block, scan
 * the database and then build results, with a shared helper doing the steps around the scan.
 * Profile databases and batches take paths of their own before that helper is reached. Positions
 * are found relative to the searched stretch and are moved to the whole sequence at the end.
 * Messages gather in the search block and reach the caller's list after the run.
 */
#include "legacy_engine/front/engine.h"

#include <algorithm>
#include <thread>

#include "legacy_engine/core/options.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "legacy_engine/front/mask_locations.h"
#include "legacy_engine/front/profile_databases.h"
#include "legacy_engine/front/query_batch.h"
#include "legacy_engine/iterate/checkpoint.h"
#include "legacy_engine/results/footer.h"
#include "legacy_engine/results/post_search.h"
#include "legacy_engine/results/traceback.h"
#include "legacy_engine/scan/database_scan.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

// The databases of the search, with what a restriction left of them in front.
TxDfDbInfo* database_list(const QuorlSearchBlk& search) {
  if (!search.database) return nullptr;
  ListBuilder<TxDfDbInfoDestruct, TxDfDbInfo> list;
  // With a sequence list the first entry stands for the restricted set: it carries the totals of
  // the search but no name, and the full volumes follow it.
  if (search.thread_info->kx_list) {
    TxDfDbInfo* subset = list.append(TxDfDbInfoNew(nullptr));
    subset->subset = true;
    subset->total_length = search.db_length;
    subset->number_seqs = search.db_seq_count;
  }
  for (const ReadDBFILE& volume : each<const ReadDBFILE>(search.database.get())) {
    TxDfDbInfo* info = list.append(TxDfDbInfoNew(nullptr));
    const char* name = readdb_get_filename(&volume);
    const char* title = readdb_get_title(&volume);
    info->is_protein = volume.is_protein;
    info->name = Qel_StringSave(name);
    info->definition = Qel_StringSave(title ? title : name);
    info->date = Qel_StringSave(readdb_get_date(&volume));
    // Sizes that an alias states take precedence; zero means that it states none.
    info->total_length = volume.alias_length ? volume.alias_length : int64_t(volume.total_length);
    info->number_seqs = volume.alias_num_seqs ? volume.alias_num_seqs : volume.num_seqs;
  }
  return list.release();
}

// When the database is there the set-up has said what is wrong.
void report_missing_database(const EngineQuery& what, QuorlErrorList* errors) {
  const uint8_t program = QuorlGetProgramNumber(what.program);
  const bool are_proteins = program == kLegacyQuorlp || program == kLegacyQuorlx;
  // The database is opened once more just to see whether it is there, and closed at once. A reader
  // from the caller already proves that it is.
  if (what.reader || OwnedReadDB(readdb_new(what.database, are_proteins))) return;
  QuorlConstructErrorMessage(
      nullptr, std::string("Database ") + what.database + " was not found or does not exist",
      kQuorlFatal, errors);
}

// Stretches of the query that lie no further apart than this become one.
constexpr int32_t kRangeLink = 5;

// The ranges as locations, moved by `offset`.
SeqLoc* HitRangeToSeqLoc(std::vector<SSeqRange> ranges, const SeqId* id, int32_t offset) {
  ListBuilder<SeqLocSetFree, SeqLoc> locations;
  for (const auto [from, to] : QuorlIntervalSort(std::move(ranges), kRangeLink)) {
    // The offset is the start of the searched stretch: with 100, a range of 0 to 9 becomes 100 to
    // 109.
    locations.append(SeqLocIntNew(from + offset, to + offset, STRAND_PLUS, id));
  }
  return locations.release();
}

// Gives the search the scores of the checkpoint that its options name. False after messages.
bool restore_profile(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  const QUORL_SequenceBlk& query = *search->contexts[search->first_context].query;
  _PSIInternalPssmData profile(query.length);
  // The checkpoint is read against the query of the first context, so the profile must have
  // exactly that query's length.
  if (!posReadCheckpoint(&profile, query.sequence, search->score_block.get(),
                         options.checkpoint_file, kCheckpointFile, &search->error_list)) {
    QuorlConstructErrorMessage("BioseqQuorlEngineByLocEx", "Error recovering from checkpoint",
                               kQuorlFatal, &search->error_list);
    return false;
  }
  // A filled pssm is what makes BioseqQuorlEngineCore switch to position scores, so it is set only
  // after the read succeeded. The tables are moved because the local profile ends here.
  SPsiQuorlScoreMatrix& matrix = search->score_block->pssm.emplace();
  matrix.pssm = std::move(profile.pssm);
  matrix.freq_ratios = std::move(profile.freq_ratios);
  return true;
}

// What to search, with a whole sequence as the query.
class WholeQuery {
 public:
  // Without a sequence the query becomes null, even if `what` had one, and the search is then
  // refused. The location belongs to this object, which must outlive the search that uses query().
  WholeQuery(const Bioseq* sequence, const EngineQuery& what) : query_(what) {
    if (sequence) location_.reset(whole_location(SeqIdFindBest(sequence->id, SEQID_KX)));
    query_.query = location_.get();
  }
  const EngineQuery& query() const { return query_; }

 private:
  Owned<SeqLoc, SeqLocFree> location_;
  EngineQuery query_;
};

// Alignments of a stretch of the query, as positions on its whole sequence.
void place_on_sequence(SeqAlign* alignments, const SeqLoc* query) {
  // Alignments of a whole sequence already have the right positions.
  if (alignments && query->choice != SEQLOC_WHOLE) {
    AdjustOffSetsInSeqAlign(alignments, query, nullptr);
  }
}

void scan_database(QuorlSearchBlk* search) {
  // The watcher needs a name: its destructor joins the thread, so a temporary would end before the
  // scan began. As a local it watches the whole scan and is gone before the search block can be.
  const std::jthread watcher = QuorlStartAwakeThread(*search);
  do_the_quorl_run(search);
}

bool can_search(const EngineQuery& what, const QUORL_OptionsBlk& options, QuorlErrorList* errors) {
  // The program is tested first because validation needs it. Validation comes before the query and
  // database tests, so faults in the options are told even when one of those is missing.
  return what.program && QUORLOptionValidateEx(&options, what.program, errors) == 0 && what.query &&
         what.database;
}

// Searches a profile database with the whole sequence that the query lies on.
SeqAlign* search_profile_database(const EngineQuery& what, QUORL_OptionsBlk* options,
                                  std::unique_ptr<QuorlOtherReturns>* returns,
                                  QuorlErrorList* errors) {
  // The lock keeps the sequence in place until the search is over. Only the id of the query
  // location counts, not its bounds, so the alignments need no moving afterwards.
  const Owned<Bioseq, BioseqUnlock> query(BioseqLockById(SeqLocId(what.query)));
  if (!query) return nullptr;
  const bool is_protein = query->mol == MOL_AA;
  const std::unique_ptr<RPSInfo> profiles = RPSInitEx(what.database, is_protein, options);
  if (!profiles) {
    post_error("", SEV_ERROR, 0, 0, "Failure to initialize RPS: %s %s",
               is_protein ? "quorlp" : "tquorln", what.database);
    return nullptr;
  }
  const Owned<SeqLoc, SeqLocFree> whole(whole_location(SeqIdFindBest(query->id, SEQID_KX)));
  return RPSQuorlSearch(*profiles, whole.get(), *options, returns, errors);
}

// Makes the search that is asked for and calls run(search, options), unless there can be none. Then
// tells what the search had to say.
template <class Run>
void with_search(const EngineQuery& what, QUORL_OptionsBlk* options,
                 std::unique_ptr<QuorlOtherReturns>* returns, QuorlErrorList* errors,
                 const EngineCallbacks& callbacks, Run run) {
  // Without a program there would be no usual options to make, so this comes before everything
  // else.
  if (!what.program) return;
  // Declared out here because the options must last through set-up and run, not just through the
  // block that makes them.
  OwnedOptions usual;
  if (!options) {
    usual.reset(QUORLOptionNew(what.program, true));
    options = usual.get();
  }
  if (!can_search(what, *options, errors)) return;
  auto search = QUORLSetUpSearchByLocWithReadDbEx(what, options, callbacks.tick);
  if (!search) return report_missing_database(what, errors);
  search->thread_info->tick_callback = search->thread_info->awake_callback = callbacks.tick;
  search->results_callback = callbacks.results;
  search->output_file = options->greedy_output;
  run(search.get(), *options);
  // Taken over after the run, so messages from the scan and from a failed checkpoint arrive as
  // well, even when `run` stopped early.
  if (errors) std::ranges::move(search->error_list, std::back_inserter(*errors));
  // This comes last because it takes the masks out of the search, which the run may still need.
  if (returns) *returns = QuorlOtherReturnsPrepare(search.get(), what.has_statistics);
}

// Tells what the next search of a batch has found.
SeqAlign* tell_result(const EngineQuery& what, QUORL_OptionsBlk* options,
                      std::unique_ptr<QuorlOtherReturns>* returns, QuorlErrorList* errors,
                      const QuorlTickCallback& tick) {
  // The options are read without a test for null, so a batch needs them from its caller; no usual
  // ones are made as in with_search.
  if (!can_search(what, *options, errors)) return nullptr;
  // The first call searches for the whole batch and later ones only pick up the next result.
  // Callers must therefore ask in the order of the queries, as the result is placed by the
  // location in `what`.
  if (!what.batch->is_searched()) {
    what.batch->begin(what, options);
    what.batch->search(tick);
  }
  QueryBatch::Result result = what.batch->next_result();
  // A result without returns means that its search could not be set up.
  if (!result.returns) {
    report_missing_database(what, errors);
    return nullptr;
  }
  if (result.progress) {
    result.progress->tick_callback = result.progress->awake_callback = tick;
    show_progress(result.progress.get(), INT32_MAX);
  }
  if (errors) std::ranges::move(result.errors, std::back_inserter(*errors));
  if (returns) *returns = std::move(result.returns);
  place_on_sequence(result.alignments.get(), what.query);
  return result.alignments.release();
}

}  // namespace

QuorlOtherReturns::~QuorlOtherReturns() {
  // The locations hang on the nodes, so they are freed first; once the nodes are gone nothing
  // would lead to them.
  for (ValNode& node : each(masks)) SeqLocSetFree(record_of<SeqLoc>(&node));
  ValNodeFree(masks);
  SeqLocSetFree(greedy_masks);
}

std::unique_ptr<QuorlOtherReturns> QuorlOtherReturnsPrepare(QuorlSearchBlk* search,
                                                            bool has_statistics) {
  auto returns = std::make_unique<QuorlOtherReturns>();
  // The masks change owner and the search is left with none, so a second call for the same search
  // would return no masks.
  returns->masks = std::exchange(search->residue_masks, nullptr);
  returns->greedy_masks = std::exchange(search->greedy_masks, nullptr);
  if (!has_statistics) return returns;
  returns->databases.reset(database_list(*search));
  // Statistics are those of the first context in use, not of every frame or strand.
  const int32_t first = search->first_context;
  if (!search->score_block->kbp.empty()) returns->ungapped = search->score_block->kbp[first];
  if (search->parameters.gapped && !search->score_block->kbp_gap.empty()) {
    returns->gapped = search->score_block->kbp_gap[first];
  }
  if (!search->query_invalid) returns->parameters = FormatQuorlParameters(*search);
  returns->matrix = QUORL_MatrixFill(*search->score_block);
  // One factor is made a double before the product, which could overflow an integer for a large
  // database.
  returns->search_space =
      double(search->db_length_eff) * search->contexts[first].query->effective_length;
  returns->length_adjustment = search->length_adjustment;
  return returns;
}

SeqAlign* BioseqQuorlEngineCore(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  // An invalid query gives null without a message from here; what set the flag has to tell the
  // reason.
  if (!search || search->query_invalid) return nullptr;
  if (search->score_block->pssm && !use_position_scores(search, options)) return nullptr;
  scan_database(search);
  // Tested again because the scan itself can make the query invalid. With a results callback no
  // alignments are built at the end.
  if (search->query_invalid || search->results_callback) return nullptr;
  return QUORLPostSearchLogic(search, options);
}

// Gives one chain for each query in their order, on which BioseqQgreedyEngineByLoc relies. Output
// of endpoints alone, or a results callback, leaves the vector empty.
std::vector<SeqAlign*> BioseqQgreedyEngineCore(QuorlSearchBlk* search,
                                               const QUORL_OptionsBlk& options) {
  if (!search || search->query_invalid) return {};
  scan_database(search);
  const bool has_alignments =
      options.greedy_output_kind != kGreedyEndpoints && !search->results_callback;
  if (search->query_invalid || !has_alignments) return {};
  return query_alignments(search, options);
}

SeqAlign* BioseqQuorlEngineByLoc(const EngineQuery& what, QUORL_OptionsBlk* options,
                                 std::unique_ptr<QuorlOtherReturns>* returns,
                                 QuorlErrorList* errors, const EngineCallbacks& callbacks) {
  // Profile databases need a search of their own and come first, so a batch in the same request is
  // ignored.
  if (options && options->profile_db_search) {
    return can_search(what, *options, errors)
               ? search_profile_database(what, options, returns, errors)
               : nullptr;
  }
  if (what.batch) return tell_result(what, options, returns, errors, callbacks.tick);
  SeqAlign* alignments = nullptr;
  with_search(what, options, returns, errors, callbacks,
              [&](QuorlSearchBlk* search, const QUORL_OptionsBlk& used) {
                // An invalid query is left to the core, which gives null for it, instead of adding
                // a checkpoint error.
                const bool needs_profile = used.from_checkpoint && !search->query_invalid;
                // Returning leaves the alignments null, while with_search still passes on the
                // messages and returns.
                if (needs_profile && !restore_profile(search, used)) return;
                alignments = BioseqQuorlEngineCore(search, used);
              });
  // Harmless after a refused search: with null alignments the query, which may be null too, is not
  // looked at.
  place_on_sequence(alignments, what.query);
  return alignments;
}

SeqAlign* BioseqQuorlEngine(const Bioseq* query, const EngineQuery& what, QUORL_OptionsBlk* options,
                            std::unique_ptr<QuorlOtherReturns>* returns, QuorlErrorList* errors,
                            const EngineCallbacks& callbacks) {
  const WholeQuery whole(query, what);
  return BioseqQuorlEngineByLoc(whole.query(), options, returns, errors, callbacks);
}

std::vector<SeqAlign*> BioseqQgreedyEngineByLoc(const EngineQuery& what, QUORL_OptionsBlk* options,
                                                std::unique_ptr<QuorlOtherReturns>* returns,
                                                QuorlErrorList* errors,
                                                const EngineCallbacks& callbacks) {
  // Made here and not left to with_search, whose usual options come from a different call than the
  // one for greedy searches.
  OwnedOptions usual;
  if (!options) {
    usual.reset(QUORLOptionNewEx(what.program, true, true));
    options = usual.get();
  }
  std::vector<SeqAlign*> alignments;
  with_search(what, options, returns, errors, callbacks,
              [&](QuorlSearchBlk* search, const QUORL_OptionsBlk& used) {
                alignments = BioseqQgreedyEngineCore(search, used);
              });
  const SeqLoc* query = what.query;
  // Chains and query locations advance in step, so there must be no more chains than locations. A
  // null chain still uses up its query.
  for (SeqAlign* chain : alignments) {
    place_on_sequence(chain, query);
    query = query->next;
  }
  return alignments;
}

std::vector<SeqAlign*> BioseqQgreedyEngine(std::span<Bioseq* const> queries,
                                           const EngineQuery& what, QUORL_OptionsBlk* options,
                                           std::unique_ptr<QuorlOtherReturns>* returns,
                                           QuorlErrorList* errors,
                                           const EngineCallbacks& callbacks) {
  ListBuilder<SeqLocSetFree, SeqLoc> locations;
  for (const Bioseq* query : queries) {
    const SeqId* id = SeqIdFindBest(query->id, SEQID_KX);
    // A range in the options applies to the first query alone; the others are searched whole. With
    // both bounds at zero or below there is no range.
    const bool has_range =
        locations.empty() && options && (options->query_from >= 1 || options->query_to >= 1);
    if (!has_range) {
      locations.append(whole_location(id));
      continue;
    }
    const int32_t last = query->length - 1;
    const int32_t from = std::max(options->query_from, 0);
    // Bounds count from zero and include the last base. For 500 bases, 100 to -1 becomes 100 to
    // 499, and so does 100 to 900.
    const int32_t to = options->query_to < 0 ? last : std::min(options->query_to, last);
    if (from > last) {
      post_error("", SEV_FATAL, 1, 0, "Location outside of the query sequence range\n");
      return {};
    }
    // Equal bounds are refused as well, so a range must hold at least two bases.
    if (from >= to) {
      post_error("", SEV_FATAL, 1, 0, "Empty query location provided\n");
      return {};
    }
    locations.append(SeqLocIntNew(from, to, options->strands, id));
  }
  EngineQuery located = what;
  // Only borrowed: the builder keeps the locations and frees them on return, after the search is
  // done.
  located.query = locations.head();
  return BioseqQgreedyEngineByLoc(located, options, returns, errors, callbacks);
}

SeqLoc* BioseqHitRangeEngineByLoc(const EngineQuery& what, QUORL_OptionsBlk* options,
                                  std::unique_ptr<QuorlOtherReturns>* returns,
                                  QuorlErrorList* errors, const EngineCallbacks& callbacks) {
  SeqLoc* covered = nullptr;
  with_search(what, options, returns, errors, callbacks,
              [&](QuorlSearchBlk* search, const QUORL_OptionsBlk&) {
                // Runs only once can_search has found a query, so its start can be read. The id
                // belongs to the search block, so the locations are made while that still exists.
                covered = HitRangeToSeqLoc(BioseqHitRangeEngineCore(search), search->query_id.get(),
                                           SeqLocStart(what.query));
              });
  return covered;
}

SeqLoc* BioseqHitRangeEngine(const Bioseq* query, const EngineQuery& what,
                             QUORL_OptionsBlk* options, std::unique_ptr<QuorlOtherReturns>* returns,
                             QuorlErrorList* errors, const EngineCallbacks& callbacks) {
  const WholeQuery whole(query, what);
  return BioseqHitRangeEngineByLoc(whole.query(), options, returns, errors, callbacks);
}

// The ranges are neither sorted nor joined and count from the start of the searched stretch;
// HitRangeToSeqLoc sees to both. The search must not be null.
std::vector<SSeqRange> BioseqHitRangeEngineCore(QuorlSearchBlk* search) {
  // Other programs and searches without gaps give no ranges, and no scan is made for them.
  const bool is_possible = search->program == kLegacyQuorln && search->parameters.gapped;
  if (search->query_invalid || !is_possible) return {};
  scan_database(search);
  if (search->query_invalid) return {};
  // The traceback works on the stored results in place and has to come before the ranges are read
  // from them.
  QuorlGetGapAlgnTbckWithReaddb(search, search->results->results);
  std::vector<SSeqRange> ranges;
  for (const auto& result : search->results->results) QuorlHitRangeLoad(*search, *result, &ranges);
  return ranges;
}

}  // namespace quorl
