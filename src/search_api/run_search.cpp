/*
 * Runs searches from the queries' locations to hits and alignments, against a database or loaded
 * subjects. A Search owns the engine's records for one batch: it is set up, may then be joined
 * with others, and either runs as a whole or is split into a scan and an alignment of what was
 * found. Hits pass from the first stage to the second through its stream. DatabaseSearch puts a
 * database with a cursor of its own around it and keeps the results until alignments are made of
 * them, and the free functions do all steps in one call. Failures are returned as a status other
 * than 0, and most also leave a message in the summary.
 */
#include "search_api/run_search.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/threads/workers.h"
#include "search_api/db_source.h"
#include "search_api/hit_alignments.h"
#include "search_api/location_source.h"
#include "search_api/mask_locations.h"
#include "search_api/profile_setup.h"
#include "search_api/query_filters.h"
#include "search_api/query_setup.h"
#include "search_api/report/report_text.h"
#include "search_api/search_messages.h"
#include "search_api/search_summary.h"
#include "search_api/tabular_stream.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/extend/hits/joint_words.h"
#include "search_core/hsp/hit_list.h"
#include "search_core/hsp/hsp_stream.h"
#include "search_core/hsp/hsp_writers.h"
#include "search_core/lookup/compressed_words.h"
#include "search_core/lookup/large_words.h"
#include "search_core/lookup/lookup_table.h"
#include "search_core/lookup/profile_file.h"
#include "search_core/pattern/phi_pattern.h"
#include "search_core/run/options_check.h"
#include "search_core/run/search_driver.h"
#include "search_core/run/setup.h"
#include "search_core/run/traceback_search.h"
#include "search_core/stats/score_block.h"
#include "seqaccess/locations/seqloc.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

constexpr uint8_t kDustMask = 253;  // the choice of mask nodes that this module adds

// The caller's masks behind those that are found here; the caller's list is not changed.
class JoinedMasks {
 public:
  // Only the nodes found here get the new choice. The last of them is linked to the caller's first
  // one, so that both lists can be read as one; if none were found, the caller's list is used as
  // it is.
  JoinedMasks(ValNode* own, const ValNode* callers) : own_(own) {
    for (ValNode& node : each(own)) {
      node.choice = kDustMask;
      last_own_ = &node;
    }
    if (last_own_) last_own_->next = const_cast<ValNode*>(callers);
    all_ = own ? own : callers;
  }
  ~JoinedMasks() {
    // The link must be cut before the list is freed, or the caller's masks would be freed with it.
    if (last_own_) last_own_->next = nullptr;
    Quorl_ValNodeMaskListFree(own_);
  }
  JoinedMasks(const JoinedMasks&) = delete;
  JoinedMasks& operator=(const JoinedMasks&) = delete;
  const ValNode* all() const { return all_; }

 private:
  ValNode* own_;
  ValNode* last_own_ = nullptr;
  const ValNode* all_;
};

// The engine's records for one batch, freed together.
class Search {
 public:
  // Queries, source, options and summary are not copied and must outlive the search. Profiles that
  // are given can be shared by several searches; otherwise set_up opens them when the program
  // needs them.
  Search(const SeqLoc* queries, const QuorlSeqSrc* source, const SQuorlOptions* options,
         Quorl_SummaryReturn* summary, std::shared_ptr<const ProfileDatabase> profiles = nullptr)
      : queries_(queries),
        source_(source),
        options_(options),
        summary_(summary),
        profiles_(std::move(profiles)) {}
  ~Search() {
    QuorlHSPStreamFree(stream_);
    LookupTableWrapFree(lookup_);
    QuorlSequenceBlkFree(query_);
    QuorlQueryInfoFree(query_info_);
    QuorlScoreBlkFree(score_block_);
    QuorlSeqLocFree(lookup_segments_);
  }
  // The destructor frees plain pointers, so a copy would free them a second time.
  Search(const Search&) = delete;
  Search& operator=(const Search&) = delete;

  // Everything that needs the queries' records.
  int16_t set_up(const ValNode* masks, const Quorl_PsiCheckpointLoc* checkpoint,
                 ValNode** masks_out) {
    // To know that they are many is enough, and to look for each of thousands of reads takes long.
    for (const SeqLoc* query = queries_; query && letters_ < kManyLetters; query = query->next) {
      // With reads of 150 letters the count ends after 34 of them, at 5100. From kManyLetters on
      // it is thus a lower bound and no longer a total.
      letters_ += SeqLocLen(query);
    }
    // The number of threads depends on the letters, so they are counted first.
    start_workers(thread_count());
    const QuorlProgramNumber program = options_->program;
    int16_t status = QUORL_ValidateOptions(program, options_->ext_options, options_->score_options,
                                           options_->lookup_options, options_->word_options,
                                           options_->hit_options, &engine_messages_);
    if (!take_messages(status)) return status;
    // This replaces the options by those that fit the profiles, so it has to come before the steps
    // below, which read them.
    if (Quorl_ProgramIsQdomain(program)) {
      status = use_profiles();
      if (status != 0) return status;
    }
    status = QUORL_SetUpQuery(program, queries_, options_->query_options, &query_info_, &query_);
    if (status != 0) return fail(status, "QUORL_SetUpQuery returned non-zero status\n");
    // The letters are copied before any masks are applied to them.
    if (options_->hit_options->identity_percent > 0) keep_unmasked_query();
    set_masks(masks);
    QuorlMaskLoc* mask = nullptr;
    status = QUORL_MainSetUp(program, options_->query_options, options_->score_options, query_,
                             query_info_, profiles_ ? profiles_->info().scale_factor : 1.0,
                             &lookup_segments_, &mask, &score_block_, &engine_messages_,
                             s_QuorlFindMatrixPath);
    // The mask is owned before the status is looked at, so that it is also freed when the set-up
    // ends early.
    const Owned<QuorlMaskLoc, QuorlMaskLocFree> owned_mask(mask);
    if (!take_messages(status)) return status;
    // The matrix is put into the score block, which exists only after the main set-up.
    if (checkpoint) {
      status = set_up_checkpoint_matrix(score_block_, query_, checkpoint, &engine_messages_);
      if (!take_messages(status)) return status;
    }
    // The locations are made while the engine's mask still exists; it is freed on return.
    if (masks_out) *masks_out = QuorlMaskLocToSeqLoc(program, mask, queries_);
    return 0;
  }

  // The search does it itself when it wasn't done before.
  int16_t build_lookup_table() {
    // A second call does nothing, whether the table is this search's own or the one for joined
    // searches. So the caller may build it ahead, and the run can ask for it regardless.
    if (lookup_ || joint_words_) return 0;
    const QuorlProgramNumber program = options_->program;
    if (!joined_.empty() && !Quorl_ProgramIsQdomain(program)) return build_joint_table();
    int16_t status = LookupTableWrapInit(query_, options_->lookup_options, options_->query_options,
                                         lookup_segments_, score_block_, &lookup_, profile_info(),
                                         &engine_messages_, subject_indexes());
    // The pattern's places in the query are looked up with the table that was just made, so this
    // can't be done before it.
    if (status == 0 && Quorl_ProgramIsPhiQuorl(program)) {
      status = Quorl_SetPHIPatternInfo(program, lookup_table<SPHIPatternSearchBlk>(lookup_), query_,
                                       lookup_segments_, query_info_, &engine_messages_);
    }
    // Messages are handed over on success as well, since there may be warnings.
    take_messages(status);
    return status;
  }

  // Gives an estimate for compressed protein tables, and 0 for other kinds or before a table is
  // built. A table with 1,000,000 offsets counts as 12,000,000 bytes.
  size_t lookup_table_size() const {
    if (!lookup_ || !lookup_->lut || lookup_->kind != eCompressedProteinTable) return 0;
    constexpr size_t kBytesForOffset = 12;  // of which the table keeps a third
    const auto* table = lookup_table<QuorlCompressedAaLookupTable>(lookup_);
    return table->offsets.offsets.offsets.size() * kBytesForOffset;
  }

  // What is common to this search and those that joined it. It comes before the run of any.
  int16_t search_joined() { return joined_.empty() ? 0 : search_together(); }

  // Leaves the hits in `results_out`, or prints them when there is tabular output; then
  // `results_out` is not set. The summary is filled in either case, unless the table could not be
  // built.
  int16_t run(QuorlTabularFormatData* tabular, Quorl_HSPResults** results_out) {
    // These diagnostics are there only after search_joined has done the first stage. The hits are
    // already in the stream, so just the traceback is left.
    if (joint_diagnostics_) {
      Quorl_Diagnostics* diagnostics = joint_diagnostics_.release();
      const int16_t status = trace_back(diagnostics, results_out);
      fill_summary(diagnostics, *results_out);
      return status;
    }
    if (const int16_t failed = build_lookup_table()) return failed;
    s_QuorlHSPStreamSetUp(tabular);
    // The source may have been read before; the threads must start from its first subject.
    QuorlSeqSrcResetChunkIterator(source_);
    // The thread reads this record, which therefore lives until the end of the function. Its
    // destructor waits for the thread on any way out.
    Formatting formatting = {*this, tabular};
    if (tabular && QelThreadsAvailable()) formatting.thread = QelThreadCreate(format, &formatting);
    const int32_t threads = is_short() ? 1 : thread_count();
    // Owned here until fill_summary takes them over at the end.
    Owned<Quorl_Diagnostics, Quorl_DiagnosticsFree> diagnostics(new_diagnostics());
    int16_t status;
    // With one thread and no printing, the engine does both stages in one call. Otherwise they are
    // apart: the threads fill the stream, and the formatter or the traceback reads it.
    if (threads == 1 && !tabular) {
      status = Quorl_RunFullSearch(core_search(diagnostics.get()), results_out);
      if (status != 0) fail_search(status, "Quorl_RunFullSearch failed\n");
    } else {
      status = search_in_threads(threads, diagnostics.get());
      if (status != 0) fail_search(status, "Preliminary search engine failed\n");
      if (tabular) {
        // The thread must have ended before its status is read below. Without a thread, the same
        // function is called here once the search has filled the stream.
        if (formatting.thread) {
          formatting.end();
        } else {
          QuorlHSPStreamClose(stream_);
          format(&formatting);
        }
        // A failure of the search itself takes precedence over one of the formatting.
        if (status == 0 && tabular->status != 0) {
          status = fail(tabular->status, "Traceback engine failed\n");
        }
        QuorlTabularFormatDataClean(tabular);
      } else if (status == 0) {
        status = trace_back(diagnostics.get(), results_out);
      }
    }
    // Tabular output leaves no results to count, so the summary then keeps the counts of the first
    // stage.
    fill_summary(diagnostics.release(), tabular ? nullptr : *results_out);
    return status;
  }

  // The first half of a run.
  int16_t scan(ScannedSubjects* found) {
    // Stops after the first stage and hands out the hits by subject. The search keeps its other
    // records, as align needs them later.
    if (const int16_t failed = build_lookup_table()) return failed;
    s_QuorlHSPStreamSetUp(nullptr);
    QuorlSeqSrcResetChunkIterator(source_);
    const Owned<Quorl_Diagnostics, Quorl_DiagnosticsFree> diagnostics(new_diagnostics());
    const int16_t status = search_in_threads(thread_count(), diagnostics.get());
    if (status != 0) return fail_search(status, "Preliminary search engine failed\n");
    // Reading goes on until the stream gives anything but success, and each list becomes the
    // caller's.
    for (Quorl_HSPList* hits; QuorlHSPStreamRead(stream_, &hits) == kQuorlHSPStream_Success;) {
      found->emplace_back(hits);
    }
    // Set to null as well as freed, because align makes a new stream and the destructor would
    // otherwise free this one again.
    QuorlHSPStreamFree(std::exchange(stream_, nullptr));
    return 0;
  }
  // The second one.
  int16_t align(ScannedSubjects found, Quorl_HSPResults** results_out) {
    // The hits go back into a stream because the traceback reads them from one, just as in a whole
    // run.
    s_QuorlHSPStreamSetUp(nullptr);
    for (auto& subject : found) {
      Quorl_HSPList* hits = subject.release();
      // The stream's writer knows profiles by the contexts of their HSPs.
      for (int32_t i = 0; Quorl_ProgramIsQdomain(options_->program) && i < hits->hsp_count; ++i) {
        // In a list of profile 7, for example, each HSP gets the context 7.
        hits->hsps[i]->context = hits->oid;
      }
      QuorlHSPStreamWrite(stream_, &hits);
    }
    Quorl_Diagnostics* diagnostics = new_diagnostics();
    const int16_t status = trace_back(diagnostics, results_out);
    fill_summary(diagnostics, *results_out);
    return status;
  }

  // Lets the other one's words be found with those of this search, whose run comes first, or both
  // read the profiles together. They have the same database and options. False when that can't be,
  // or is of no use.
  bool join(Search* other) {
    // Both must have been set up, as the lengths of their queries are read below. The other search
    // is only pointed to, so it must live until the joint search is done.
    if (!can_join() || !other->can_join()) return false;
    // It is added before the sum is made, so that the sum includes it, and taken out again if the
    // limit is exceeded.
    joined_.push_back(other);
    int64_t letters = 0;
    for (const Search* search : all_together()) {
      // Each query counts with one window more than its letters: queries of 300 and 500 letters
      // with a window of 40 make 340 + 540 = 880.
      letters += search->query_->length + options_->word_options->window;
    }
    if (letters > JointWords::kMostLetters) {
      joined_.pop_back();
      return false;
    }
    // thread_count goes by this number, so the joined queries can justify more threads.
    letters_ += other->letters_;
    return true;
  }
  bool can_join() const {
    // Profile searches need only to be set up, which the score block shows.
    if (Quorl_ProgramIsQdomain(options_->program)) return score_block_ != nullptr;
    constexpr int32_t kLongSubject = 200000;  // letters: several threads share it
    // The joint table is made for plain gapped protein searches that look for two hits within a
    // window. A matrix of its own for each position rules a search out, since the joined ones use
    // the score block of the first.
    return options_->program == kQuorlp && options_->lookup_options->table_kind == eProteinTable &&
           options_->word_options->window > 0 && options_->score_options->gapped &&
           options_->ext_options->prelim_method != kExtendSmithWaterman && score_block_ &&
           !score_block_->pssm && QuorlSeqSrcGetMaxSeqLen(source_) < kLongSubject;
  }

 private:
  // Prints hits while others are searched for. It ends before what it reads is freed, also where
  // memory runs out.
  struct Formatting {
    const Search& search;
    QuorlTabularFormatData* tabular;
    QelThread thread = nullptr;

    // After an explicit end the thread is null, and this does nothing.
    ~Formatting() { end(); }
    void end() {
      if (!thread) return;
      // The stream is closed before the wait, because that tells the thread that no more hits will
      // come. The other way round, both could wait forever.
      QuorlHSPStreamClose(search.stream_);
      wait_for_other([this] { QelThreadJoin(std::exchange(thread, nullptr), nullptr); });
    }
  };
  // Has the form that a thread's function needs, but run also calls it directly when there are no
  // threads. It passes null for the diagnostics, which belong to the search that may still be
  // going on.
  static void* format(void* data) {
    const auto& [search, tabular, thread] = *static_cast<const Formatting*>(data);
    Quorl_TabularFormatDataSetUp(tabular, search.core_search(nullptr));
    return Quorl_TabularFormatThread(tabular);
  }

  // Masked letters are as identical as the others.
  void keep_unmasked_query() {
    // The queries lie one after another, so the end of the last context is the end of all. If that
    // starts at 1002 and has 500 letters, 1502 are copied.
    const QuorlContextInfo& last = query_info_->contexts[query_info_->last_context];
    unmasked_query_.assign(query_->sequence,
                           query_->sequence + last.query_offset + last.query_length);
    // The engine's record points into the vector, which must not change while that record is in
    // use.
    query_->unmasked_sequence = unmasked_query_.data();
  }

  // The caller's, and those for stretches of low complexity.
  void set_masks(const ValNode* masks) {
    // Stays null for other programs; the caller's masks are then used alone.
    ValNode* dust = nullptr;
    if (options_->program == kQuorln) {
      dust = Quorl_FindDustSeqLoc(queries_, query_, query_info_, options_);
    }
    // The joined list is a temporary that lasts until this call returns. After that the caller's
    // list is separate again and the masks found here are freed.
    set_query_masks(options_->program, queries_, JoinedMasks(dust, masks).all(), query_info_,
                    query_);
  }

  // Fewer than the options allow where the work is done sooner than more of them are started, even
  // if all subjects must be aligned.
  int32_t thread_count() const {
    constexpr int64_t kPairsForOne = 20'000'000;  // of letters
    // At least 1, also where the options give 0 or less.
    const int32_t allowed = QelThreadsAvailable() ? std::max(options_->num_cpus, 1) : 1;
    // A count that has reached kManyLetters may be incomplete, so nothing is calculated from it.
    if (allowed == 1 || letters_ >= kManyLetters) return allowed;
    // For 300 letters against subjects of 1,000,000 this is 300,000,000 / 20,000,000 = 15, which
    // is cut to what is allowed. Against 100,000 letters it is 1, and the search stays in one
    // thread.
    const int64_t useful = letters_ * QuorlSeqSrcGetTotLen(source_) / kPairsForOne;
    return int32_t(std::clamp<int64_t>(useful, 1, allowed));
  }

  // Some reads are looked up in a genome's index within milliseconds. To share that takes longer
  // than it saves, and there are other batches for the other threads.
  bool is_short() const {
    // A batch of 150 letters against 3,000,000,000 makes 4.5e11 pairs and is short; one of 400
    // makes 1.2e12 and is not. The answer depends on the lookup table, so run asks after building
    // it.
    constexpr double kFewPairs = 1e12;  // of letters, as a search would compare them
    return lookup_ && lookup_->kind == eLargeWordNaTable &&
           lookup_table<QuorlQGLookupTable>(lookup_)->subject_indexes &&
           double(query_->length) * double(QuorlSeqSrcGetTotLen(source_)) < kFewPairs;
  }

  // Null when this search can't use them.
  SubjectIndexes* subject_indexes() const {
    // Besides this limit, the source must be a database and the window must be 0, which means that
    // single hits are extended.
    constexpr uint32_t kLongestQuery = 20000;
    const ReadDBFILE* database = source_database(source_);
    const bool usable =
        database && options_->word_options->window == 0 && query_info_->max_length <= kLongestQuery;
    return usable ? database->subject_indexes.get() : nullptr;
  }

  // Needs a database as the source. Profiles that were passed in are used again instead of being
  // opened once more.
  int16_t use_profiles() {
    const ReadDBFILE* database = source_database(source_);
    if (!database) return fail(-1, "RPS QUORL database setup failed");
    if (!profiles_) profiles_ = std::make_shared<ProfileDatabase>(database);
    // The caller's options stay unchanged: from here on `options_` points to a version that is
    // kept in this object.
    options_ = profile_options_.emplace(*options_, profiles_->info()).get();
    return 0;
  }
  const QuorlProfileDbInfo* profile_info() const {
    return profiles_ ? &profiles_->info() : nullptr;
  }

  // Two kinds of failure have a more helpful text than that of the stage in which they occurred.
  int16_t fail_search(int16_t status, const char* text) {
    if (status == kStatusDamagedProfiles) text = "The profile database is damaged\n";
    if (status == kStatusOutOfMemory) text = "Out of memory\n";
    return fail(status, text);
  }
  // Returns the status that it was given, so that a caller can report and return in one statement.
  int16_t fail(int16_t status, const char* text) {
    SQuorlMessageWrite(&summary_->error, SEV_ERROR, text, nullptr, false);
    return status;
  }

  // Hands the engine's messages to the summary. False for a status that ends the run.
  bool take_messages(int16_t status) {
    // The new messages go behind those already in the summary, which would be lost if the head of
    // the list were overwritten.
    SQuorlMessage** last = &summary_->error;
    while (*last) last = &(*last)->next;
    *last = Quorl_MessageToSQuorlMessage(engine_messages_, queries_, query_info_,
                                         options_->believe_query);
    // The list starts afresh, so the next call won't report the same messages again.
    engine_messages_ = Quorl_MessageFree(engine_messages_);
    return status == 0;
  }

  QuorlHSPWriter* new_collector() const {
    QuorlHSPWriterInfo* info = QuorlHSPCollectorInfoNew(
        QuorlHSPCollectorParamsNew(options_->hit_options, options_->ext_options->composition_mode,
                                   options_->score_options->gapped));
    return QuorlHSPWriterNew(&info, query_info_);
  }

  // Each preliminary search or alignment starts with a new stream. The old pointer is overwritten,
  // so there must be no stream left when this is called.
  void s_QuorlHSPStreamSetUp(QuorlTabularFormatData* tabular) {
    // Read best subject first, so that nothing depends on the order in which threads found them.
    stream_ =
        QuorlHSPStreamNew(options_->program, options_->ext_options, true, query_info_->query_count,
                          tabular ? new_tabular_writer(source_) : new_collector());
    // The lock goes by what the options allow, not by thread_count, which may choose fewer.
    if (options_->num_cpus > 1) QuorlHSPStreamRegisterMTLock(stream_, Quorl_MT_LOCKInit());
  }

  // They need a lock under the same condition as the stream. The caller owns them.
  Quorl_Diagnostics* new_diagnostics() const {
    return options_->num_cpus > 1 ? Quorl_DiagnosticsInitMT(Quorl_MT_LOCKInit())
                                  : Quorl_DiagnosticsInit();
  }

  // Reads the hits that the first stage has left in the stream, and uses as many threads as that
  // stage may.
  int16_t trace_back(Quorl_Diagnostics* diagnostics, Quorl_HSPResults** results_out) {
    CoreSearch search = core_search(diagnostics);
    search.thread_count = thread_count();
    const int16_t status = Quorl_RunTracebackSearch(search, results_out);
    if (status != 0) fail(status, "Traceback engine failed\n");
    return status;
  }

  // The last stage drops some of what the first one has counted, and under a strict limit much of
  // it. Where a list is full, it has dropped hits that pass, too.
  void count_hits(const Quorl_HSPResults& results, QuorlGappedStats* counts) const {
    const int32_t room = options_->hit_options->hit_list_size;
    std::unordered_set<int32_t> subjects;
    int32_t queries = 0, hsps = 0;
    for (const Quorl_HitList* hits : std::span(results.hit_lists, size_t(results.query_count))) {
      if (!hits || hits->list_count == 0) continue;
      // One full list is enough to keep the first stage's counts for the whole batch, since a sum
      // that lacks some hits would be too low.
      if (hits->list_count >= room) return;
      ++queries;
      for (const Quorl_HSPList* list : std::span(hits->lists, size_t(hits->list_count))) {
        // A subject that several queries find counts once. If two queries both find subject 7 and
        // one of them also 9, there are 2 subjects, while the HSPs of all three lists are added
        // up.
        subjects.insert(list->oid);
        hsps += list->hsp_count;
      }
    }
    // The sequences that a profile database finds are the queries.
    counts->subjects_with_hsps =
        Quorl_ProgramIsQdomain(options_->program) ? queries : int32_t(subjects.size());
    counts->good_hsps = hsps;
  }

  // Takes the diagnostics over. There may be no results.
  void fill_summary(Quorl_Diagnostics* diagnostics, const Quorl_HSPResults* results) {
    // The counts are corrected before the summary is filled from them. Without results, those of
    // the first stage stay.
    if (results) count_hits(*results, diagnostics->gapped_stats);
    Quorl_SummaryReturnFill(*options_, score_block_, query_info_, source_, &diagnostics, summary_);
  }

  // This is a bundle of pointers to this object's records, so it must not be used after them. It
  // shows the state at the time of the call: the table and the stream must already be there if the
  // stage needs them.
  CoreSearch core_search(Quorl_Diagnostics* diagnostics) const {
    return {options_, query_,  query_info_, source_,       score_block_,
            lookup_,  stream_, diagnostics, profile_info()};
  }

  // Each call works on its own copies of the query information and the source, so that threads
  // don't get in each other's way. They are freed when it returns.
  int16_t search_subjects(Quorl_Diagnostics* diagnostics, int32_t thread_count) const {
    const Owned<QuorlQueryInfo, QuorlQueryInfoFree> info(QuorlQueryInfoDup(query_info_));
    const Owned<QuorlSeqSrc, QuorlSeqSrcFree> source(QuorlSeqSrcCopy(source_));
    CoreSearch search = core_search(diagnostics);
    search.query_info = info.get();
    search.seq_src = source.get();
    search.thread_count = thread_count;
    return Quorl_RunPreliminarySearch(search);
  }

  // Each thread takes subjects from the source until none are left. Profiles are shared below.
  int16_t search_in_threads(int32_t count, Quorl_Diagnostics* diagnostics) const {
    if (Quorl_ProgramIsQdomain(options_->program)) return search_subjects(diagnostics, count);
    // Several threads may fail. The last status that is stored is the one returned, and a thread
    // that succeeds doesn't overwrite it.
    std::atomic<int16_t> failure = 0;
    run_workers(count, [&](int32_t) {
      if (const int16_t status = search_subjects(diagnostics, count)) failure = status;
    });
    return failure;
  }

  // This search and those that joined it.
  std::vector<Search*> all_together() {
    // This search comes first, then the others as they joined. The joint table and the joint run
    // both rely on this order, so that a part of the table and its search have the same place.
    std::vector<Search*> searches = {this};
    searches.insert(searches.end(), joined_.begin(), joined_.end());
    return searches;
  }

  int16_t build_joint_table() {
    std::vector<JointPart> parts;
    for (const Search* search : all_together()) {
      parts.push_back({search->query_, search->query_info_, search->lookup_segments_});
    }
    // Running out of memory becomes a status and a message here, like other failures of a search.
    try {
      joint_words_.emplace(parts, options_->lookup_options, options_->query_options,
                           options_->word_options->window, score_block_);
      return 0;
    } catch (const std::bad_alloc&) {
      return fail(kStatusOutOfMemory, "Out of memory\n");
    }
  }

  // All but the traceback, which each search does in its own run.
  int16_t search_together() {
    // One table is built, for the words of all joined searches unless they read profiles.
    if (const int16_t failed = build_lookup_table()) return failed;
    std::vector<CoreSearch> searches;
    for (Search* search : all_together()) {
      // Each search gets a stream and diagnostics of its own, so the hits stay apart although the
      // subjects are read once. Its later run finds them there and goes straight to the traceback.
      search->s_QuorlHSPStreamSetUp(nullptr);
      search->joint_diagnostics_.reset(new_diagnostics());
      searches.push_back(search->core_search(search->joint_diagnostics_.get()));
    }
    // The subjects are read through the source of this search alone.
    QuorlSeqSrcResetChunkIterator(source_);
    std::atomic<int16_t> failure = 0;
    // The engine shares profile searches among threads itself, so it is called once rather than by
    // each worker.
    if (Quorl_ProgramIsQdomain(options_->program)) {
      failure = Quorl_RunJointProfileSearch(searches, thread_count());
      return failure == 0 ? 0 : fail_search(failure, "Preliminary search engine failed\n");
    }
    run_workers(thread_count(), [&](int32_t) {
      const Owned<QuorlSeqSrc, QuorlSeqSrcFree> source(QuorlSeqSrcCopy(source_));
      const int16_t status = Quorl_RunJointSearch(searches, *joint_words_, source.get());
      if (status != 0) failure = status;
    });
    // The tracebacks don't use the joint table, so its memory is given back before they start.
    joint_words_.reset();
    return failure == 0 ? 0 : fail_search(failure, "Preliminary search engine failed\n");
  }

  static constexpr int64_t kManyLetters = 5000;  // whose set-up is shared, too

  const SeqLoc* queries_;
  int64_t letters_ = 0;  // of the queries, and of those of joined searches, as far as they matter
  const QuorlSeqSrc* source_;
  // The caller's, until use_profiles replaces them by profile_options_.
  const SQuorlOptions* options_;
  Quorl_SummaryReturn* summary_;
  std::shared_ptr<const ProfileDatabase> profiles_;  // null for other databases
  std::optional<ProfileOptions> profile_options_;
  Quorl_Message* engine_messages_ = nullptr;
  QuorlQueryInfo* query_info_ = nullptr;
  QuorlSequenceBlk* query_ = nullptr;
  // The engine's query record points into it when a minimum identity is asked for; empty
  // otherwise.
  std::vector<uint8_t> unmasked_query_;
  QuorlSeqLoc* lookup_segments_ = nullptr;
  QuorlScoreBlk* score_block_ = nullptr;
  LookupTableWrap* lookup_ = nullptr;
  // Carries the hits from the first stage to the second; null when there are none to carry.
  QuorlHSPStream* stream_ = nullptr;
  std::vector<Search*> joined_;  // that are searched with this one
  std::optional<JointWords> joint_words_;
  // Of a preliminary search that was done together with others.
  Owned<Quorl_Diagnostics, Quorl_DiagnosticsFree> joint_diagnostics_;
};

}  // namespace

// Searches one batch from set-up to results. The engine's records are freed on return, while the
// results and masks that are handed out belong to the caller.
int16_t Quorl_RunSearch(const SeqLoc* queries, const Quorl_PsiCheckpointLoc* checkpoint,
                        const QuorlSeqSrc* source, const ValNode* masks,
                        const SQuorlOptions* options, QuorlTabularFormatData* tabular,
                        Quorl_HSPResults** results_out, ValNode** masks_out,
                        Quorl_SummaryReturn* summary) {
  if (!queries || !source || !summary) return -1;
  Search search(queries, source, options, summary);
  const int16_t status = search.set_up(masks, checkpoint, masks_out);
  return status != 0 ? status : search.run(tabular, results_out);
}

// The order of the members matters: the source reads the database and the steps read the source,
// so they are made in this order and destroyed in the reverse one.
struct DatabaseSearch::State {
  State(const SeqLoc* queries, const ReadDBFILE* opened, const SQuorlOptions* options,
        Quorl_SummaryReturn* summary, std::shared_ptr<const ProfileDatabase> profiles)
      : queries(queries),
        options(options),
        summary(summary),
        database(with_own_cursor(opened)),
        source(ReaddbQuorlSeqSrcAttach(database.get())),
        steps(std::in_place, queries, source.get(), options, summary, std::move(profiles)) {}

  // The same files, gone through from their beginning whatever other searches do.
  static OwnedReadDB with_own_cursor(const ReadDBFILE* opened) {
    OwnedReadDB database(readdb_attach(opened));
    // The volumes of this copy share one new cursor. With the cursor of the opened database,
    // searches that run side by side would each see only some of the subjects.
    const auto cursor = std::make_shared<ReadDBCursor>();
    for (ReadDBFILE& volume : each(database.get())) volume.cursor = cursor;
    return database;
  }

  const SeqLoc* queries;
  const SQuorlOptions* options;
  Quorl_SummaryReturn* summary;
  OwnedReadDB database;
  Owned<QuorlSeqSrc, QuorlSeqSrcFree> source;
  std::optional<Search> steps;  // gone, with their tables, when the search is done
  Owned<Quorl_HSPResults, Quorl_HSPResultsFree> results;
};

// This only attaches the database. No query is read until prepare, which has to come before the
// other steps.
DatabaseSearch::DatabaseSearch(const SeqLoc* queries, const ReadDBFILE* database,
                               const SQuorlOptions* options, Quorl_SummaryReturn* summary,
                               std::shared_ptr<const ProfileDatabase> profiles)
    : state_(std::make_unique<State>(queries, database, options, summary, std::move(profiles))) {}

// Defined here because the state's type is complete only in this place, and its owner needs that
// to delete it.
DatabaseSearch::~DatabaseSearch() = default;

int16_t DatabaseSearch::prepare(const ValNode* masks, const Quorl_PsiCheckpointLoc* checkpoint,
                                ValNode** masks_out) {
  const SQuorlOptions* options = state_->options;
  const bool usable =
      usable_source(state_->source.get(), SEV_WARNING, options->believe_query, state_->summary);
  // An error that is already in the summary also stops the search, even if the source can be used.
  if (!usable || state_->summary->error) return -1;
  return state_->steps->set_up(masks, checkpoint, masks_out);
}

bool DatabaseSearch::can_join() const { return state_->steps->can_join(); }
bool DatabaseSearch::join(DatabaseSearch& other) {
  // Both searches must still have their steps, so neither may have been through search or align
  // yet.
  return state_->steps->join(&*other.state_->steps);
}

int16_t DatabaseSearch::build_lookup_table() { return state_->steps->build_lookup_table(); }

size_t DatabaseSearch::lookup_table_size() const { return state_->steps->lookup_table_size(); }

int16_t DatabaseSearch::search_joined() { return state_->steps->search_joined(); }

int16_t DatabaseSearch::search(QuorlTabularFormatData* tabular) {
  Quorl_HSPResults* results = nullptr;
  const int16_t status = state_->steps->run(tabular, &results);
  // The steps end here, and with them the tables and query records, before memory is needed for
  // alignments. No further step can follow. The results are separate and stay, also after a
  // failure.
  state_->steps.reset();
  state_->results.reset(results);
  return status;
}

// The steps are kept, unlike in search, because align continues with them.
int16_t DatabaseSearch::scan(ScannedSubjects* found) { return state_->steps->scan(found); }

int16_t DatabaseSearch::align(ScannedSubjects found) {
  Quorl_HSPResults* results = nullptr;
  const int16_t status = state_->steps->align(std::move(found), &results);
  state_->steps.reset();
  state_->results.reset(results);
  return status;
}

// The span points into the results, so it is valid only until they are given away or freed.
std::span<const int32_t> DatabaseSearch::unscorable_profiles() const {
  const Quorl_HSPResults& results = *state_->results;
  return {results.unscorable_profiles, size_t(results.unscorable_count)};
}

int16_t DatabaseSearch::make_alignments(SQuorlSeqalignArray** aligns_out) {
  const SQuorlOptions* options = state_->options;
  // The results are given up here, so the functions that look into them can't be used afterwards.
  Quorl_HSPResults* results = state_->results.release();
  return QUORL_ResultsToSeqAlign(options->program, &results, state_->queries,
                                 state_->database.get(), nullptr, options->score_options->gapped,
                                 options->score_options->out_of_frame, aligns_out);
}

// Expects results to be present and a number from 0 within the batch. A query without a list has
// no subjects.
int32_t DatabaseSearch::subject_count(int32_t query_number) const {
  const Quorl_HitList* hits = state_->results->hit_lists[query_number];
  return hits ? hits->list_count : 0;
}

SeqAlign* DatabaseSearch::take_alignments(int32_t query_number, const SeqLoc* query, int32_t first,
                                          int32_t count) {
  const SQuorlOptions* options = state_->options;
  // A first of 10 and a count of 5 take the lists 10 to 14. The range must lie within
  // subject_count, and the query must have a list.
  const std::span hits(state_->results->hit_lists[query_number]->lists + first, size_t(count));
  SeqAlign* aligns =
      query_alignments(options->program, hits, query, state_->database.get(), nullptr,
                       options->score_options->gapped, options->score_options->out_of_frame);
  // Freeing the lists as they are used keeps memory low when a long report is made in parts. The
  // null that goes back into the results prevents a second release, and it means that a range can
  // be taken only once.
  for (Quorl_HSPList*& list : hits) list = Quorl_HSPListFree(list);
  return aligns;
}

int16_t Quorl_DatabaseSearch(const SeqLoc* queries, const Quorl_PsiCheckpointLoc* checkpoint,
                             const char* database, const ValNode* masks,
                             const SQuorlOptions* options, QuorlTabularFormatData* tabular,
                             SQuorlSeqalignArray** aligns_out, ValNode** masks_out,
                             Quorl_SummaryReturn* summary) {
  if (!options || !queries || !database || !summary) return -1;
  // Profile databases are opened as protein databases, too.
  const bool is_protein =
      Quorl_SubjectIsProtein(options->program) || Quorl_SubjectIsPssm(options->program);
  const OwnedReadDB opened(readdb_new(database, is_protein));
  DatabaseSearch search(queries, opened.get(), options, summary);
  int16_t status = search.prepare(masks, checkpoint, masks_out);
  if (status == 0) status = search.search(tabular);
  // Tabular output has been printed by now, and there are no results to make alignments of.
  return status != 0 || tabular ? status : search.make_alignments(aligns_out);
}

int16_t Quorl_TwoSeqLocSetsAdvanced(const SeqLoc* queries, const SeqLoc* subjects,
                                    const ValNode* masks, const SQuorlOptions* options,
                                    QuorlTabularFormatData* tabular,
                                    SQuorlSeqalignArray** aligns_out, ValNode** masks_out,
                                    Quorl_SummaryReturn* summary) {
  if (!options || !queries || !subjects || !summary) return -1;
  SQuorlOptions one_thread = *options;  // each would go through all subjects
  one_thread.num_cpus = 1;
  const Owned<QuorlSeqSrc, QuorlSeqSrcFree> source(
      MultiSeqQuorlSeqSrcInit(subjects, options->program));
  // The source is checked before the search, and an earlier error in the summary ends the call as
  // well.
  const bool usable = usable_source(source.get(), SEV_WARNING, options->believe_query, summary);
  if (!usable || summary->error) return -1;
  Quorl_HSPResults* results = nullptr;
  const int16_t status = Quorl_RunSearch(queries, nullptr, source.get(), masks, &one_thread,
                                         tabular, &results, masks_out, summary);
  if (status != 0 || tabular) return status;
  // The subjects are passed as locations in the place where a database search passes its database.
  return QUORL_ResultsToSeqAlign(options->program, &results, queries, nullptr, subjects,
                                 options->score_options->gapped,
                                 options->score_options->out_of_frame, aligns_out);
}

// Describes a database in a new record, which the caller owns. Name, type and date come from the
// first volume, while titles are gathered from the whole list.
TxDfDbInfo* Quorl_GetDbInfo(const ReadDBFILE* database) {
  if (!database) return nullptr;
  TxDfDbInfo* info = TxDfDbInfoNew(nullptr);
  const char* name = readdb_get_filename(database);
  std::string titles;  // of all whose letters are counted
  for (const ReadDBFILE& volume : each(database)) {
    const char* title = readdb_get_title(&volume);
    // Two volumes titled A and B give "A; B". One without a title adds nothing, not even a
    // separator.
    if (title) titles += (titles.empty() ? "" : "; ") + std::string(title);
  }
  info->name = Qel_StringSave(name);
  info->is_protein = readdb_is_prot(database);
  // Where no volume has a title, the file name serves as the description.
  info->definition = Qel_StringSave(titles.empty() ? name : titles.c_str());
  info->date = Qel_StringSave(readdb_get_date(database));
  // The reader gives an unsigned total, while the record has a signed one, so it goes through a
  // variable of the reader's type.
  uint64_t length = 0;
  readdb_get_totals_ex(database, &length, &info->number_seqs, true);
  info->total_length = int64_t(length);
  return info;
}

}  // namespace quorl
