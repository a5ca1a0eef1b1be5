/*
 * Searches a database of profiles with options and results in the older engine's terms. RPSInitEx
 * opens the database and enables sequence fetching, which the destructor of RPSInfo turns off
 * again, so an RPSInfo has to outlive the searches that use it. Each search call builds its own
 * ProfileSearch, which translates the options, prepares the query, runs a whole DatabaseSearch or
 * one of its two stages, and then hands over messages, alignments and statistics. RPSQuorlSearchMT
 * does this in a loop, passing the results of one query to a callback before it reads the next.
 */
#include "legacy_engine/front/profile_databases.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <string>
#include <utility>

#include "legacy_engine/core/options.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/front/query_record.h"
#include "legacy_engine/stats/gapped_costs.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/load_cache.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "search_api/genetic_codes.h"
#include "search_api/hit_alignments.h"
#include "search_api/mask_locations.h"
#include "search_api/profile_parameters.h"
#include "search_api/profile_setup.h"
#include "search_api/run_search.h"
#include "search_api/search_options.h"
#include "search_api/search_summary.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/options.h"
#include "search_core/lookup/profile_file.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqdb/fetch_procedure.h"

namespace quorl {

namespace {

constexpr int32_t kQueriesBetweenCleanings = 1000;

// The same wishes for the core engine.
OwnedSearchOptions core_options(const QUORL_OptionsBlk& from, bool query_is_protein) {
  // The matrix and the gap costs of `from` are not carried over: a profile database is searched
  // with its own.
  OwnedSearchOptions options = new_search_options(query_is_protein ? "qdomain" : "rpstquorln");
  const QuorlProgramNumber program = options->program;
  // A filter_spec that is given, even an empty one, wins over filter_bits. Empty text from either
  // becomes "F".
  std::string filter =
      from.filter_spec ? from.filter_spec : QuorlConstructFilterString(from.filter_bits);
  if (filter.empty()) filter = "F";
  if (SQuorlOptionsSetFilterString(options.get(), filter.c_str()) != 0) {
    // The search tells what is wrong with it.
    __sfree(&options->query_options->filter_text);
    options->query_options->filter_text = core_text(filter.c_str());
  }
  QUORL_FillInitialWordOptions(options->word_options, program, 0, from.ungapped_xdrop);
  options->word_options->window = std::min(from.two_hit_window, kWidestWindow);
  QUORL_FillExtensionOptions(options->ext_options, program, false, from.gapped_xdrop,
                             from.final_xdrop);
  options->score_options->gapped = from.gapped;
  QUORL_FillHitSavingOptions(options->hit_options, reported_evalue(from), from.max_subjects,
                             from.gapped, 0, 0);
  options->hit_options->score_cutoff = from.cutoff_s;
  set_effective_lengths(options.get(), double(from.db_length_override), from.search_space_override);
  set_thread_count(options.get(), from.thread_count);
  if (!query_is_protein) {
    // A code of 0 or less counts as 1. One that can't be registered leaves the code that
    // new_search_options has set.
    const int32_t code = std::max(from.query_gencode, 1);
    if (register_genetic_code(code) == 0) options->query_options->genetic_code = code;
  }
  return options;
}

// Masks that the caller has made for the query, whatever they call it.
class QueryMasks {
 public:
  // Each mask is copied before its identifier is replaced, so the caller's list stays as it was.
  // In a batch, search_query may have given the query a name such as QUERY_0 that its masks don't
  // carry.
  QueryMasks(const SeqLoc* masks, const SeqLoc* query) {
    ListBuilder<SeqLocSetFree> renamed;
    for (const SeqLoc& mask : each(masks)) {
      renamed.append(SeqLocReplaceID(SeqLocCopy(&mask), SeqLocId(query)));
    }
    masks_.reset(renamed.release());
    node_.data.pointer_value = masks_.get();
  }
  const ValNode* list() const { return masks_ ? &node_ : nullptr; }

 private:
  Owned<SeqLoc, SeqLocSetFree> masks_;
  ValNode node_{};
};

Quorl_KarlinBlk karlin_of(const QuorlKAParameters& parameters) {
  return {parameters.lambda, parameters.k, std::log(parameters.k), parameters.h, parameters.c};
}

// What the summary lacks keeps the defaults of QuorlOtherReturns. The masks come as a bare
// pointer, so the caller must give up its own hold on them.
std::unique_ptr<QuorlOtherReturns> returns_of(const RPSInfo& info, const SQuorlOptions& options,
                                              const Quorl_SummaryReturn& summary, ValNode* masks) {
  auto returns = std::make_unique<QuorlOtherReturns>();
  returns->databases.reset(Quorl_GetDbInfo(info.database.get()));
  returns->masks = masks;
  if (summary.ka_params) returns->ungapped = karlin_of(*summary.ka_params);
  if (summary.ka_params_gap) returns->gapped = karlin_of(*summary.ka_params_gap);
  const Owned<char> footer(Quorl_GetParametersBuffer(options.program, &summary));
  if (footer) returns->parameters = footer.get();
  if (summary.db_stats) {
    returns->search_space = double(summary.db_stats->eff_searchsp);
    returns->length_adjustment = summary.db_stats->length_adjustment;
  }
  return returns;
}

// One query on its way through a profile database.
class ProfileSearch {
 public:
  // steps_ is handed pointers to options_ and summary_, so both must stay declared before it:
  // members are built in that order and destroyed in reverse. `info` is held by reference and has
  // to outlive the object.
  ProfileSearch(const RPSInfo& info, const SeqLoc* query, const QUORL_OptionsBlk& options)
      : info_(info),
        options_(core_options(options, info.query_is_protein)),
        summary_(Quorl_SummaryReturnNew()),
        lower_case_(options.lowercase_mask, query),
        steps_(query, info.database.get(), options_.get(), summary_.get(), info.profiles) {}
  ~ProfileSearch() { Quorl_ValNodeMaskListFree(masks_); }
  ProfileSearch(const ProfileSearch&) = delete;
  ProfileSearch& operator=(const ProfileSearch&) = delete;

  // Calls search(steps), whose status it looks at, when the query can be searched.
  template <class Run>
  void run(Run search) {
    // Both steps return 0 for success. A failed prepare skips the search; found_ is then false,
    // and take_alignments makes no alignments but still delivers messages and statistics.
    found_ = steps_.prepare(lower_case_.list(), nullptr, &masks_) == 0 && search(steps_) == 0;
  }

  void take_messages(QuorlErrorList* errors) const {
    for (const SQuorlMessage& message : each(summary_->error)) {
      const int level = std::clamp<int>(message.severity - SEV_INFO, kQuorlInfo, kQuorlFatal);
      QuorlConstructErrorMessage(nullptr, message.text ? message.text : "", int16_t(level), errors);
    }
  }

  // To be called once, after run(). Messages are collected after the alignments are made, so that
  // any added by that step are included.
  SeqAlign* take_alignments(std::unique_ptr<QuorlOtherReturns>* returns, QuorlErrorList* errors) {
    SQuorlSeqalignArray* made = nullptr;
    if (found_) {
      warn_of_unscorable_profiles();
      steps_.make_alignments(&made);
    }
    const Owned<SQuorlSeqalignArray, SQuorlSeqalignArrayFree> alignments(made);
    take_messages(errors);
    // Filled after a failed search, too, which search_query relies on when it dereferences its
    // returns. Without `returns` the masks stay here for the destructor to free.
    if (returns) {
      *returns = returns_of(info_, *options_, *summary_, std::exchange(masks_, nullptr));
    }
    // A search has one query, so its chain is the first of the array. Null takes its place, or
    // freeing the array would also free what the caller now owns.
    return alignments ? std::exchange(alignments->array[0], nullptr) : nullptr;
  }

 private:
  void warn_of_unscorable_profiles() const {
    for (const int32_t profile : steps_.unscorable_profiles()) {
      SeqId* ids = nullptr;
      char* title = nullptr;
      readdb_get_descriptor(info_.database.get(), profile, &ids, &title);
      const Owned<SeqId, SeqIdSetFree> owned_ids(ids);
      const Owned<char> owned_title(title);
      post_error("", SEV_WARNING, 0, profile, "BAD matrix for the sequence %s %s",
                 seqid_text(ids, SEQID_TEXT_FASTA_LONG).c_str(), title ? title : "");
    }
  }

  const RPSInfo& info_;
  const OwnedSearchOptions options_;
  const Owned<Quorl_SummaryReturn, Quorl_SummaryReturnFree> summary_;
  const QueryMasks lower_case_;
  DatabaseSearch steps_;
  ValNode* masks_ = nullptr;
  bool found_ = false;
};

// The stretch of a protein that the options ask for, from 0; the whole sequence when there is none.
SeqLoc* wanted_stretch(const Bioseq& query, const QUORL_OptionsBlk& options) {
  const SeqId* id = SeqIdFindBest(query.id, SEQID_KX);
  const int32_t last = query.length - 1;
  const int32_t from = std::max(options.query_from, 0);
  // Positions count from 0, and a query_to below 1 means the end. In a protein of 100 letters, 10
  // and 0 give 10-99, and so do 10 and 500.
  const int32_t to = options.query_to < 1 ? last : std::min(options.query_to, last);
  if (query.mol != MOL_AA || (from == 0 && to == last)) return whole_location(id);
  if (from <= to) return SeqLocIntNew(from, to, STRAND_UNKNOWN, id);
  // Reached when the range starts after it ends: a query_from of 120 in 100 letters gives 120-99,
  // since only the end is cut to the length.
  post_error("", SEV_ERROR, 0, 0,
             "Incorrect range restriction (%ld-%ld) for query sequence (length %ld). Ignoring "
             "range restriction.",
             long(from), long(to), long(query.length));
  return whole_location(id);
}

// For a database that doesn't say with what it was made: what the options ask for.
ProfileParameters usual_parameters(const ReadDBFILE* sequences, const QUORL_OptionsBlk& options) {
  // Profiles are searched with more than the K that a database states for them.
  constexpr double kSearchedToStated = 1.2;
  ProfileParameters usual;
  usual.matrix = options.matrix_name;
  usual.gap_open = options.gap_open_cost;
  usual.gap_extend = options.gap_extend_cost;
  Quorl_KarlinBlk gapped{};
  QuorlKarlinBlkGappedCalc(&gapped, usual.gap_open, usual.gap_extend, options.matrix_name, nullptr);
  // Each sequence gets the same K, since nothing here tells the profiles apart. A gapped K of
  // 0.041 is stored as 0.041 / 1.2, about 0.0342.
  usual.profiles.assign(size_t(readdb_get_num_entries_total(sequences)),
                        {0, gapped.K / kSearchedToStated});
  return usual;
}

// Numbers the queries of all batches that don't believe in their names.
std::string next_query_name() {
  // Atomic, so batches in several threads draw different numbers. The count runs on through the
  // process: after a batch of three, the next starts at QUERY_3.
  static std::atomic<int32_t> count = 0;
  return "QUERY_" + std::to_string(count++);
}

void search_query(const RPSBatch& batch, const RPSInfo& info, Bioseq* sequence,
                  SeqLoc* lower_case) {
  // Declared before the location that names it, and so destroyed after it.
  const Owned<Bioseq, QuorlDeleteFakeBioseq> renamed(
      batch.believe_query ? nullptr : QuorlMakeFakeBioseq(sequence, next_query_name().c_str()));
  const OwnedOptions options(QUORLOptionCopy(*batch.options));
  options->lowercase_mask = lower_case;
  const Owned<SeqLoc, SeqLocFree> query(wanted_stretch(renamed ? *renamed : *sequence, *options));
  std::unique_ptr<QuorlOtherReturns> returns;
  QuorlErrorList errors;
  const Owned<SeqAlign, SeqAlignSetFree> alignments(
      RPSQuorlSearch(info, query.get(), *options, &returns, &errors));
  QuorlErrorPrint(errors);
  // Alignments and statistics are freed when this function returns, so the callback has to copy
  // what it wants to keep.
  batch.take(alignments.get(), *returns);
}

}  // namespace

// Options, when given, are read and then written: their matrix and costs serve as the fallback for
// a database that states none, and are replaced by those of the profiles. Without options the
// quorlp defaults are the fallback.
std::unique_ptr<RPSInfo> RPSInitEx(const char* database, bool query_is_protein,
                                   QUORL_OptionsBlk* options) {
  OwnedReadDB sequences(readdb_new(database, true));
  if (!sequences) return nullptr;
  const OwnedOptions protein_options(options ? nullptr : QUORLOptionNew("quorlp", true));
  const ProfileParameters usual =
      usual_parameters(sequences.get(), options ? *options : *protein_options);
  auto profiles = std::make_shared<const ProfileDatabase>(sequences.get(), &usual);
  if (options) {
    const QuorlProfileDbInfo& info = profiles->info();
    Qel_MemFree(options->matrix_name);
    options->matrix_name = Qel_StringSave(info.matrix);
    options->gap_open_cost = info.gap_open;
    options->gap_extend_cost = info.gap_extend;
    options->matrix_scale = info.scale_factor;
  }
  // Comes after the early return for a missing database, so a failed opening leaves no fetching
  // enabled.
  ReadDBBioseqFetchEnable("qdomain", database, false, true);
  return std::unique_ptr<RPSInfo>(
      new RPSInfo{std::move(sequences), std::move(profiles), query_is_protein});
}

RPSInfo::~RPSInfo() {
  ReadDBBioseqFetchDisable();
  ObjMgrFreeCache(kAllUnlocked);  // the next database may use the same identifiers
}

SeqAlign* RPSQuorlSearch(const RPSInfo& info, const SeqLoc* query, const QUORL_OptionsBlk& options,
                         std::unique_ptr<QuorlOtherReturns>* returns, QuorlErrorList* errors) {
  ProfileSearch search(info, query, options);
  search.run([](DatabaseSearch& steps) { return steps.search(nullptr); });
  return search.take_alignments(returns, errors);
}

ScannedSubjects RPSQuorlSearchEx(const RPSInfo& info, const SeqLoc* query,
                                 const QUORL_OptionsBlk& options, QuorlErrorList* errors) {
  ScannedSubjects found;
  ProfileSearch search(info, query, options);
  // Nothing is scanned when prepare fails, so an empty result can also mean a failure.
  search.run([&found](DatabaseSearch& steps) { return steps.scan(&found); });
  search.take_messages(errors);
  return found;
}

SeqAlign* RPSQuorlSearchLight(const RPSInfo& info, const SeqLoc* query,
                              const QUORL_OptionsBlk& options, ScannedSubjects found,
                              std::unique_ptr<QuorlOtherReturns>* returns, QuorlErrorList* errors) {
  // Only `found` links the two steps. The query is prepared anew here, so it has to come with the
  // location and options of the first step.
  ProfileSearch search(info, query, options);
  search.run([&found](DatabaseSearch& steps) { return steps.align(std::move(found)); });
  return search.take_alignments(returns, errors);
}

bool RPSQuorlSearchMT(const RPSBatch& batch) {
  const std::unique_ptr<RPSInfo> info = RPSInitEx(batch.database, batch.query_is_protein, nullptr);
  if (!info) {
    post_error("", SEV_ERROR, 0, 0, "Failure to initialize RPS Quorl database");
    return false;
  }
  // Counts from 1, so that the cache is cleared after queries 1000, 2000 and so on.
  for (int32_t searched = 1;; ++searched) {
    SeqLoc* masks = nullptr;
    const Owned<SeqEntry, SeqEntryFree> entry(batch.read(&masks));
    const Owned<SeqLoc, SeqLocSetFree> lower_case(masks);
    if (!entry) return true;
    Bioseq* sequence = nullptr;
    // An entry without a sequence of the wanted kind ends the whole batch, though the results of
    // earlier queries have been delivered by then.
    SeqEntryList(entry.get(), &sequence, batch.query_is_protein ? FindProt : FindNuc, 0, 0);
    if (!sequence) {
      post_error("", SEV_FATAL, 0, 0, "Unable to obtain bioseq\n");
      return false;
    }
    search_query(batch, *info, sequence, lower_case.get());
    if (searched % kQueriesBetweenCleanings == 0) ObjMgrFreeCache(kAllLoaded);
  }
}

}  // namespace quorl
