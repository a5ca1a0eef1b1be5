#include "legacy_engine/front/engine.h"

#include <algorithm>

#include "legacy_engine/core/options.h"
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

constexpr double kLongSearch = 2e12;  // search space from which on silence is broken

// The databases of the search, with what a restriction left of them in front.
TxDfDbInfo* database_list(const QuorlSearchBlk& search) {
  if (!search.database) return nullptr;
  ListBuilder<TxDfDbInfoDestruct, TxDfDbInfo> list;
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
    info->total_length = volume.alias_length ? volume.alias_length : int64_t(volume.total_length);
    info->number_seqs = volume.alias_num_seqs ? volume.alias_num_seqs : volume.num_seqs;
  }
  return list.release();
}

// A database that the caller has opened is there: then the set-up has said what is wrong.
void report_missing_database(const EngineQuery& what, QuorlErrorList* errors) {
  if (what.reader) return;
  QuorlConstructErrorMessage(
      nullptr, std::string("Database ") + what.database + " was not found or does not exist",
      kQuorlFatal, errors);
}

// Stretches of the query that lie no further apart than this become one.
constexpr int32_t kRangeLink = 5;

// What the hits of the results cover of the query's plus strand, in order.
std::vector<SSeqRange> covered_ranges(const QuorlSearchBlk& search) {
  std::vector<SSeqRange> ranges;
  for (const auto& result : search.results->results) {
    for (const QUORLResultHsp& hsp : result->hsp_array) {
      const int32_t end = hsp.query_offset + hsp.query_length;
      const int32_t length = search.contexts[hsp.context].query->source_length;
      ranges.push_back(hsp.query_frame < 0 ? SSeqRange{length - end, length - hsp.query_offset - 1}
                                           : SSeqRange{hsp.query_offset, end - 1});
    }
  }
  std::ranges::sort(ranges, {}, &SSeqRange::left);
  return ranges;
}

// The ranges as locations, moved by `offset`.
SeqLoc* HitRangeToSeqLoc(std::span<const SSeqRange> ranges, const SeqId* id, int32_t offset) {
  ListBuilder<SeqLocSetFree, SeqLoc> locations;
  for (size_t i = 0; i < ranges.size();) {
    SSeqRange joined = ranges[i];
    for (++i; i < ranges.size() && ranges[i].left <= joined.right + kRangeLink; ++i) {
      joined.right = std::max(joined.right, ranges[i].right);
    }
    locations.append(SeqLocIntNew(joined.left + offset, joined.right + offset, STRAND_PLUS, id));
  }
  return locations.release();
}

// Gives the search the scores of the checkpoint that its options name. False after messages.
bool restore_profile(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  const QUORL_SequenceBlk& query = *search->contexts[search->first_context].query;
  _PSIInternalPssmData profile(query.length);
  if (!posReadCheckpoint(&profile, query.sequence, search->score_block.get(),
                         options.checkpoint_file, kCheckpointFile, &search->error_list)) {
    QuorlConstructErrorMessage("BioseqQuorlEngineByLocEx", "Error recovering from checkpoint",
                               kQuorlFatal, &search->error_list);
    return false;
  }
  SPsiQuorlScoreMatrix& matrix = search->score_block->pssm.emplace();
  matrix.pssm = std::move(profile.pssm);
  matrix.freq_ratios = std::move(profile.freq_ratios);
  return true;
}

// Alignments of a stretch of the query, as positions on its whole sequence.
void place_on_sequence(SeqAlign* alignments, const SeqLoc* query) {
  if (query->choice != SEQLOC_WHOLE) AdjustOffSetsInSeqAlign(alignments, query, nullptr);
}

void scan_database(QuorlSearchBlk* search) {
  std::unique_ptr<ProgressWatcher> watcher;
  if (search->search_space > kLongSearch) {
    watcher = std::make_unique<ProgressWatcher>(search->thread_info, ProgressWatcher::kSearching);
  }
  search->batch ? search->batch->scan(search) : do_the_quorl_run(search);
}

bool can_search(const EngineQuery& what, const QUORL_OptionsBlk& options, QuorlErrorList* errors) {
  return what.program && QUORLOptionValidateEx(&options, what.program, errors) == 0 && what.query &&
         what.database;
}

// Searches a profile database with the whole sequence that the query lies on.
SeqAlign* search_profile_database(const EngineQuery& what, QUORL_OptionsBlk* options,
                                  std::unique_ptr<QuorlOtherReturns>* returns,
                                  QuorlErrorList* errors) {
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
  if (!what.program) return;
  OwnedOptions usual;
  if (!options) {
    usual.reset(QUORLOptionNew(what.program, true));
    options = usual.get();
  }
  if (!can_search(what, *options, errors)) return;
  const auto search = what.batch ? what.batch->next(what, options)
                                 : QUORLSetUpSearchByLocWithReadDbEx(what, options, callbacks.tick);
  if (!search) return report_missing_database(what, errors);
  search->thread_info->tick_callback = search->thread_info->awake_callback = callbacks.tick;
  search->results_callback = callbacks.results;
  search->output_file = options->greedy_output;
  run(search.get(), *options);
  if (errors) std::ranges::move(search->error_list, std::back_inserter(*errors));
  if (returns) *returns = QuorlOtherReturnsPrepare(search.get());
}

}  // namespace

QuorlOtherReturns::~QuorlOtherReturns() {
  for (ValNode& node : each(masks)) SeqLocSetFree(record_of<SeqLoc>(&node));
  ValNodeFree(masks);
  SeqLocSetFree(greedy_masks);
}

std::unique_ptr<QuorlOtherReturns> QuorlOtherReturnsPrepare(QuorlSearchBlk* search) {
  auto returns = std::make_unique<QuorlOtherReturns>();
  returns->databases.reset(database_list(*search));
  const int32_t first = search->first_context;
  if (!search->score_block->kbp.empty()) returns->ungapped = search->score_block->kbp[first];
  if (search->parameters.gapped && !search->score_block->kbp_gap.empty()) {
    returns->gapped = search->score_block->kbp_gap[first];
  }
  if (!search->query_invalid) returns->parameters = FormatQuorlParameters(*search);
  returns->matrix = QUORL_MatrixFill(*search->score_block);
  returns->masks = std::exchange(search->residue_masks, nullptr);
  returns->search_space =
      double(search->db_length_eff) * search->contexts[first].query->effective_length;
  returns->length_adjustment = search->length_adjustment;
  returns->greedy_masks = std::exchange(search->greedy_masks, nullptr);
  return returns;
}

SeqAlign* BioseqQuorlEngineCore(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  if (!search || search->query_invalid) return nullptr;
  if (search->score_block->pssm && !use_position_scores(search, options)) return nullptr;
  scan_database(search);
  if (search->query_invalid || search->results_callback) return nullptr;
  return QUORLPostSearchLogic(search, options);
}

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
  if (options && options->profile_db_search) {
    return can_search(what, *options, errors)
               ? search_profile_database(what, options, returns, errors)
               : nullptr;
  }
  SeqAlign* alignments = nullptr;
  with_search(what, options, returns, errors, callbacks,
              [&](QuorlSearchBlk* search, const QUORL_OptionsBlk& used) {
                const bool needs_profile = used.from_checkpoint && !search->query_invalid;
                if (needs_profile && !restore_profile(search, used)) return;
                alignments = BioseqQuorlEngineCore(search, used);
              });
  place_on_sequence(alignments, what.query);
  return alignments;
}

std::vector<SeqAlign*> BioseqQgreedyEngineByLoc(const EngineQuery& what, QUORL_OptionsBlk* options,
                                                std::unique_ptr<QuorlOtherReturns>* returns,
                                                QuorlErrorList* errors,
                                                const EngineCallbacks& callbacks) {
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
    const bool has_range =
        locations.empty() && options && (options->query_from >= 1 || options->query_to >= 1);
    if (!has_range) {
      locations.append(whole_location(id));
      continue;
    }
    const int32_t last = query->length - 1;
    const int32_t from = std::max(options->query_from, 0);
    const int32_t to = options->query_to < 0 ? last : std::min(options->query_to, last);
    if (from > last) {
      post_error("", SEV_FATAL, 1, 0, "Location outside of the query sequence range\n");
      return {};
    }
    if (from >= to) {
      post_error("", SEV_FATAL, 1, 0, "Empty query location provided\n");
      return {};
    }
    locations.append(SeqLocIntNew(from, to, options->strands, id));
  }
  EngineQuery located = what;
  located.query = locations.head();
  return BioseqQgreedyEngineByLoc(located, options, returns, errors, callbacks);
}

SeqLoc* BioseqHitRangeEngineByLoc(const EngineQuery& what, QUORL_OptionsBlk* options,
                                  QuorlErrorList* errors) {
  if (QUORLOptionValidateEx(options, what.program, errors) != 0) return nullptr;
  const auto search = QUORLSetUpSearchByLocWithReadDbEx(what, options);
  if (!search) {
    report_missing_database(what, errors);
    return nullptr;
  }
  SeqLoc* covered = nullptr;
  if (!search->query_invalid && search->program == kLegacyQuorln && options->gapped) {
    do_the_quorl_run(search.get());
    trace_back_results(search.get(), search->results->results, {});
    covered =
        HitRangeToSeqLoc(covered_ranges(*search), search->query_id.get(), SeqLocStart(what.query));
  }
  if (errors) std::ranges::move(search->error_list, std::back_inserter(*errors));
  return covered;
}

}  // namespace quorl
