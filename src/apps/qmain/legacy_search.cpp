/*
 * Runs the searches of qmain on the older engine. Main_old() lists masks for the program "filter",
 * refuses contradictory options, or starts a LegacyRun, which takes one of three ways: greedy
 * batches, several queries joined into one search, or query by query. In the last way, batches may
 * be read and searched ahead by threads, but their messages and reports come out in the order of
 * the file. The ways share the report, the open database and one options block, whose mask and
 * range are changed for the query or batch at hand.
 */
#include "apps/qmain/legacy_search.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "apps/qmain/legacy_options.h"
#include "apps/qmain/masking_listing.h"
#include "apps/qmain/search_arguments.h"
#include "legacy_engine/core/messages.h"
#include "legacy_engine/core/options.h"
#include "legacy_engine/core/program_names.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/front/hit_clusters.h"
#include "legacy_engine/front/joined_search.h"
#include "legacy_engine/front/query_batch.h"
#include "legacy_engine/report/greedy_batch.h"
#include "legacy_engine/report/legacy_report.h"
#include "legacy_engine/scan/id_restriction.h"
#include "legacy_engine/scan/joint_scan.h"
#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/held_posts.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/threads/workers.h"
#include "search_api/genetic_codes.h"
#include "search_api/mask_locations.h"
#include "search_api/overlapping_batches.h"
#include "search_api/query_range.h"
#include "search_api/query_reader.h"
#include "search_api/report/report_text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/location_records.h"
#include "seqdb/info_report.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

// Registering the code is the test itself: a result other than 0 means that it doesn't exist. Code
// 0 is accepted without a lookup.
bool lacks_genetic_code(int32_t code) { return code != 0 && register_genetic_code(code) != 0; }

// Why the command line can't be carried out; empty when it can.
std::string contradiction() {
  const int32_t view = integer(kArgView);
  const uint8_t program = QuorlGetProgramNumber(text(kArgProgram));
  // A code matters only on the side that the program translates, so a wrong one passes unnoticed
  // otherwise.
  for (const auto& [translates, code] :
       {std::pair(translates_query(program), integer(kArgQueryGeneticCode)),
        std::pair(translates_subject(program), integer(kArgDbGeneticCode))}) {
    if (translates && lacks_genetic_code(code)) {
      return "There is no genetic code " + std::to_string(code);
    }
  }
  if (is_text(view) && view != kViewPairwise && translates_query(program)) {
    return std::string("This option is not available with ") + text(kArgProgram);
  }
  const bool writes_records = text(kArgAsnOutput) || view == kViewAsnText || view == kViewAsnBinary;
  if (writes_records && !integer(kArgBelieveQuery)) {
    return "-J option must be TRUE to produce a SeqAlign file";
  }
  if (program == kLegacyPsitquorln && !integer(kArgGapped)) {
    return "quorl: Ungapped alignment is not appropriate for PSI-tQUORLn.\n";
  }
  // The remaining rules concern joined queries, and -B of zero or less means none.
  if (integer(kArgConcatenated) <= 0) return "";
  // A single query with -B 1 may still be written in these views.
  if (integer(kArgConcatenated) > 1 && view >= kViewXml) {
    return "quorl: Query concatenation is currently not supported with -m > 7";
  }
  if (program != kLegacyQuorln && program != kLegacyTquorln) {
    return std::string("quorl: Can't concat with program ") + text(kArgProgram) + "\n";
  }
  if (!integer(kArgGapped)) {
    return "quorl: Query concatenation is inconsistent with ungapped search\n";
  }
  return "";
}

// The part of a query that -L selects, with positions from 0; null after a message.
SeqLoc* selected_part(const SeqLoc* query) {
  const int32_t last = SeqLocStop(query);
  int32_t from, to;
  sGetLoc(text(kArgQueryLocation), &from, &to);
  // A negative end means the end of the query, and an end beyond it is cut. For a query of 100
  // letters, 10 to 200 becomes 10 to 99. A start of 150 gives the first message below, and 20 to
  // 10 the second.
  from = std::max(from, 0);
  to = to < 0 ? last : std::min(to, last);
  if (from <= to) return SeqLocIntNew(from, to, uint8_t(integer(kArgStrand)), SeqLocId(query));
  stop(from > last ? "Location outside of the query sequence range\n"
                   : "The location on the query sequence ends before it begins\n");
  return nullptr;
}

// The letters of queries that go over the database together: the words of more would crowd the
// cache. Six frames have twice as many as their bases.
int32_t batch_letters(const QUORL_OptionsBlk& options) {
  constexpr int32_t kLetters = 40000;
  // 20000 bases give six frames of about 6667 residues, together 40000 letters.
  return translates_query(QuorlGetProgramNumber(options.program)) ? kLetters / 2 : kLetters;
}

// The next queries of the file, which go over the database together if they can.
struct ReadQueries {
  ReadQueries(std::FILE* file, const QueryBatchOptions& options, int32_t* counter,
              SubjectMemory* memory)
      : batch(memory) {
    SeqLoc* read = nullptr;
    ValNode* masks = nullptr;
    // Masks are asked for only with the option for lower case; otherwise the list stays null and
    // the queries are added without one.
    QUORL_GetQuerySeqLoc(file, options, counter, &read, integer(kArgLowerCase) ? &masks : nullptr);
    // Copied at once, because the same options serve the next read, which may happen before this
    // batch is reported.
    is_other_molecule = options.molecule->is_other();
    locations.reset(read);
    lower_case.reset(masks);
    // Both lists advance in step: the n-th node of masks belongs to the n-th query.
    for (const SeqLoc& query : each(read)) {
      batch.add(&query, masks ? record_of<SeqLoc>(masks) : nullptr);
      if (masks) masks = masks->next;
    }
  }

  static void free_sequences(SeqLoc* queries) {
    FreeSeqLocSetComponents(queries);
    SeqLocSetFree(queries);
  }

  // The two lists are declared before the batch and so destroyed after it, since the batch was
  // given pointers into them.
  Owned<SeqLoc, free_sequences> locations;
  Owned<ValNode, Quorl_ValNodeMaskListFree> lower_case;
  bool is_other_molecule = false;  // than the search takes them for
  QueryBatch batch;
  bool is_searched_ahead = false;
  std::vector<LegacyReport::Text> reports;  // of each query, when they could be made ahead, too
};

// The run of the program: queries go over the database in batches, and are reported one by one.
class LegacyRun {
 public:
  explicit LegacyRun(std::FILE* queries)
      : queries_(queries),
        options_(legacy_options()),
        report_({.program = text(kArgProgram),
                 .options = options_.get(),
                 .database = text(kArgDatabase),
                 .view = integer(kArgView),
                 .descriptions = integer(kArgDescriptions),
                 .alignments = integer(kArgAlignments),
                 .html = integer(kArgHtml) != 0,
                 .show_kx = integer(kArgShowKx) != 0,
                 .believe_query = integer(kArgBelieveQuery) != 0}) {
    QuorlGetTypes(text(kArgProgram), &query_is_nucleotide_, &database_is_nucleotide_);
  }

  // The report is opened before the database, and a failure there ends the run at once.
  int16_t run() {
    if (!report_.open(text(kArgOutput), text(kArgAsnOutput))) return 1;
    database_.reset(readdb_new(text(kArgDatabase), !database_is_nucleotide_));
    // Greedy search takes precedence, so -B has no influence on it.
    const bool complete = options_->greedy                ? search_greedily()
                          : integer(kArgConcatenated) > 0 ? search_joined()
                                                          : search_queries();
    // close() stands first and runs in any case. A run fails if queries were refused and none was
    // searched; one searched query is enough for 0. A file without queries leaves both flags false
    // and also gives 0.
    return report_.close() && complete && (any_searched_ || !any_refused_) ? 0 : 1;
  }

 private:
  // But for the query.
  EngineQuery what_to_search() {
    return {.program = text(kArgProgram),
            .database = text(kArgDatabase),
            .reader = database_.get(),
            .allowed = {},
            .restriction = &restriction_,
            .has_statistics = report_.has_statistics()};
  }

  // False when one of them ends the run.
  bool search_queries() {
    // With -L, each query is cut to its part separately, so the batch can't be searched as a
    // whole.
    const bool together = !text(kArgQueryLocation) && QueryBatch::can_search(*options_);
    const QueryBatchOptions batches = {.nucleotide = query_is_nucleotide_,
                                       .letters = batch_letters(*options_),
                                       .believe_query = integer(kArgBelieveQuery) != 0,
                                       .genetic_code = integer(kArgQueryGeneticCode)};
    const bool can_overlap = together && can_search_ahead();
    // Declared outside the loop because each batch that is read uses it. The size of the file
    // serves as the estimate of the letters to come.
    SubjectMemory memory;
    memory.indexes.letters_expected = Qel_FileLength(text(kArgQuery));
    int32_t counter = 1;
    // Reads one batch and holds back the messages of reading, so that they appear when the batch
    // has its turn and not among the reports of earlier ones. A null batch marks the end of the
    // file.
    const auto read = [&] {
      const bool is_first = counter == 1;
      HeldPosts posts;
      auto next = std::make_unique<ReadQueries>(queries_, batches, &counter, &memory);
      if (next->batch.queries().empty()) next = nullptr;
      // The progress of a single batch can be watched: it is searched when it is its turn.
      if (next && can_overlap && !(is_first && !has_further_queries(queries_))) {
        // Only begins the search; search_ahead() does the rest, and skips batches for which this
        // was not done.
        next->batch.begin(what_to_search(), options_.get());
        next->is_searched_ahead = true;
      }
      return ReadBatch<ReadQueries>{std::move(next), posts.take()};
    };
    const auto report = [&](ReadQueries& next) {
      // Taken from the batch being reported, since later ones may have been read already.
      reads_other_molecule_ = next.is_other_molecule;
      const std::span<QueryBatch::Query> queries = next.batch.queries();
      for (size_t i = 0; i < queries.size(); ++i) {
        options_->lowercase_mask = queries[i].lower_case;
        const LegacyReport::Text* made = next.reports.empty() ? nullptr : &next.reports[i];
        // Without a batch the engine searches the query alone.
        if (!search(queries[i], together ? &next.batch : nullptr, made)) return false;
      }
      return true;
    };
    if (can_overlap) {
      // The reading and the reporting are passed to the same function as the search, which gets
      // the number of threads and twice that number: 4 threads give 4 and 8.
      const auto threads = static_cast<size_t>(options_->thread_count);
      const auto search_ahead = [this](ReadQueries& next) { this->search_ahead(next); };
      if (!overlap_batches(threads, 2 * threads, read, search_ahead, report)) return false;
    } else {
      for (;;) {
        const auto next = read();
        // Comes before the test for the end, so that messages from the last read, which found no
        // queries, are not lost.
        post_again(next.posts);
        if (!next.batch) break;
        if (!report(*next.batch)) return false;
      }
    }
    // The counter moves with the queries read, so 1 means that there were none.
    if (counter == 1) warn_of_no_queries();
    return true;
  }
  bool can_search_ahead() const {
    // Identifiers that come from the file may return in the next batch.
    if (options_->thread_count < 2 || !QelThreadsAvailable() || integer(kArgBelieveQuery)) {
      return false;
    }
    QuorlErrorList errors;  // are told with each query
    // Options that don't pass the check are left to the ordinary way, where the engine meets them
    // once per query.
    return QUORLOptionValidateEx(options_.get(), text(kArgProgram), &errors) == 0;
  }
  // Makes the reports, too, if that can be done now.
  void search_ahead(ReadQueries& read) const {
    // The only batch of a file is not begun, so that its progress can be shown.
    if (!read.is_searched_ahead) return;
    const WorkerPlace place(integer(kArgThreads));
    read.batch.search_ahead();
    // cluster_hits() needs the alignments later, so neither reports are made nor alignments freed
    // here.
    if (clusters_hits()) return;
    const std::span<QueryBatch::Query> queries = read.batch.queries();
    // The hits only borrow the alignments, which must stay until the reports are made.
    std::vector<LegacyHits> hits;
    for (const QueryBatch::Query& query : queries) {
      hits.push_back(hits_of(query, query.result.alignments.get(), query.result.returns.get()));
    }
    read.reports = report_.make_ahead(hits);
    // No reports were made: the alignments are kept, and search() formats them when the query has
    // its turn.
    if (read.reports.empty()) return;
    // Their memory serves the next search.
    for (QueryBatch::Query& query : queries) query.result.alignments.reset();
  }
  static LegacyHits hits_of(const QueryBatch::Query& query, SeqAlign* aligns,
                            const QuorlOtherReturns* returns) {
    return {.query = query.sequence.get(),
            .aligns = aligns,
            .masks = returns ? returns->masks : nullptr,
            .returns = returns};
  }

  // The same with many queries at a time.
  bool search_greedily() {
    // Each batch gets its own search, but the document is closed and the statistics are printed
    // once, after the last batch.
    const bool believe_query = integer(kArgBelieveQuery);
    const QueryBatchOptions batches = {.nucleotide = true,
                                       .letters = INT32_MAX,
                                       .believe_query = believe_query,
                                       .genetic_code = integer(kArgQueryGeneticCode)};
    // The range is put into the options for the engine, not cut out by selected_part() as in the
    // other ways.
    sGetLoc(text(kArgQueryLocation), &options_->query_from, &options_->query_to);
    std::unique_ptr<QuorlOtherReturns> returns;  // of the last batch
    for (int32_t counter = 1;;) {
      const GreedyBatch batch(queries_, batches, integer(kArgLowerCase), &counter);
      if (batch.queries().empty()) break;
      // The queries are not listed here, as the report names them with their hits.
      if (!print_head({})) return false;
      options_->lowercase_mask = batch.lower_case();
      QuorlErrorList errors;
      // A batch counts as refused only if it brings errors and no alignments; with errors and
      // alignments it counts as searched.
      const std::vector<SeqAlign*> alignments =
          BioseqQgreedyEngine(batch.queries(), what_to_search(), options_.get(), &returns, &errors,
                              {report_.begin_search(), {}});
      (alignments.empty() && has_errors(errors) ? any_refused_ : any_searched_) = true;
      // Printed before the check, so that the user sees the reason when the run ends here.
      QuorlErrorPrint(errors);
      if (!returns) return false;
      report_.end_search("done\n\n");
      batch.report(alignments, *returns, believe_query, integer(kArgHtml), &report_);
      options_->query_from = 0;  // the range is that of the first query
      options_->query_to = -1;
    }
    // Null only when the very first read found nothing, because an engine that returns nothing has
    // already ended the function above.
    if (!returns) {
      warn_of_no_queries();
      return true;
    }
    report_.end_document(returns.get());
    report_.print_statistics(*returns);
    return true;
  }
  static void warn_of_no_queries() {
    post_error("qmain", SEV_WARNING, 1, 0, "No queries in %s", text(kArgQuery));
  }

  // Searches the first queries of the file at once, as many as -B says.
  bool search_joined() {
    const int32_t wanted = integer(kArgConcatenated);
    int32_t counter = 1;
    const QueryBatchOptions options = {.nucleotide = query_is_nucleotide_,
                                       .letters = INT32_MAX,
                                       .queries = wanted,
                                       .believe_query = integer(kArgBelieveQuery) != 0,
                                       .genetic_code = integer(kArgQueryGeneticCode)};
    const GreedyBatch batch(queries_, options, integer(kArgLowerCase), &counter);
    reads_other_molecule_ = options.molecule->is_other();
    const std::vector<Bioseq*>& queries = batch.queries();
    // Fewer queries than asked for end the run: -B 5 on a file of three reports that only 3 were
    // found.
    if (std::ssize(queries) < wanted) {
      stop("quorl: Only " + std::to_string(queries.size()) + " queries found!\n");
      return false;
    }
    warn_of_further_queries(queries_, text(kArgQuery), integer(kArgConcatenated));
    if (!print_head(queries)) return false;

    JoinedSearch search(what_to_search(), options_.get());
    std::vector<Owned<SeqLoc, SeqLocFree>> locations;
    const SeqLoc* lower_case = batch.lower_case();
    for (const Bioseq* query : queries) {
      // The masks follow the order of the queries, but a query may have none. The list moves on
      // only when the identifier matches: with masks for the first and third query, the second
      // gets null and the node of the third waits for its turn.
      const bool has_mask = lower_case && SeqIdIn(SeqLocId(lower_case), query->id);
      const SeqLoc* mask = has_mask ? std::exchange(lower_case, lower_case->next) : nullptr;
      locations.emplace_back(whole_location(SeqIdFindBest(query->id, SEQID_KX)));
      // The new part is made from the whole location before reset() frees that.
      if (text(kArgQueryLocation)) locations.back().reset(selected_part(locations.back().get()));
      if (!locations.back() || !add_query(query, locations.back().get(), mask, &search)) {
        return false;
      }
    }

    const auto returns = search.run({report_.begin_search(), {}});
    if (!returns) return false;
    report_.end_search();
    std::vector<LegacyHits> hits;
    for (const auto& [aligns, masks, own] : search.hits()) {
      // The number of hits collected so far is the index of the query, so the hit has to be added
      // last in this loop, and search.hits() must keep the order in which queries were added.
      Bioseq* query = queries[hits.size()];
      print_messages(query, own);
      hits.push_back({.query = query, .aligns = aligns, .masks = masks, .returns = returns.get()});
    }
    // The alignments are only borrowed; search keeps them until the function returns.
    report_.add(hits);
    end_report(*returns);
    return true;
  }

  // False when no query can be searched.
  bool add_query(const Bioseq* query, const SeqLoc* location, const SeqLoc* lower_case,
                 JoinedSearch* search) const {
    // A copy of the node, so that its link can be cut without breaking the list of the batch,
    // which is still needed for the next queries.
    SeqLoc mask = {};
    if (lower_case) mask = *lower_case;
    mask.next = nullptr;  // those of other queries
    options_->lowercase_mask = lower_case ? &mask : nullptr;
    QuorlErrorList errors;
    // Set before the query is added, so that its messages name it, and removed once they are
    // printed.
    const int32_t name = QuorlSetUserErrorString(nullptr, query->id, integer(kArgBelieveQuery));
    const bool is_possible = search->add(location, &errors);
    if (!is_told(errors)) QuorlErrorPrint(errors);
    QuorlDeleteUserErrorString(name);
    // The mask lives on the stack of this call, so the options must not keep pointing to it.
    options_->lowercase_mask = nullptr;
    return is_possible;
  }

  void print_messages(const Bioseq* query, QuorlSearchBlk* search) const {
    const int32_t name = QuorlSetUserErrorString(nullptr, query->id, integer(kArgBelieveQuery));
    // Messages that the search kept for this query come out here, under its name.
    post_held(search);
    if (!is_told(search->error_list)) QuorlErrorPrint(search->error_list);
    QuorlDeleteUserErrorString(name);
  }

  // Whether they only follow from what was told of the whole file.
  bool is_told(const QuorlErrorList& errors) const {
    return reads_other_molecule_ && lacks_letters(errors);
  }

  // What stands above the hits of these queries, or of others that are named later. False when the
  // database can't be described.
  bool print_head(std::span<Bioseq* const> queries) {
    // Output that isn't text has no head, which is no failure.
    if (!report_.is_text()) return true;
    report_.begin_lines();
    std::FILE* file = report_.file();
    const bool html = integer(kArgHtml);
    QuorlPrintVersionInfo(text(kArgProgram), html, file);
    fputc('\n', file);
    QuorlPrintReference(html, 90, file);
    fputc('\n', file);
    // Empty for a greedy search.
    for (Bioseq* query : queries) {
      AcknowledgeQuorlQuery(query, 70, file, integer(kArgBelieveQuery), html);
    }
    return PrintDbInformation(text(kArgDatabase), !database_is_nucleotide_, 70, file, html);
  }

  // Searches and reports one query, the next one of the batch if there is one. Its report may be
  // made already. False when the program can't go on.
  bool search(const QueryBatch::Query& query, QueryBatch* batch, const LegacyReport::Text* made) {
    Bioseq* const sequence = query.sequence.get();
    const Owned<SeqLoc, SeqLocFree> part(text(kArgQueryLocation) ? selected_part(query.location)
                                                                 : nullptr);
    // A missing part is a failure only if -L asked for one; otherwise null stands for the whole
    // query.
    if ((text(kArgQueryLocation) && !part) || !print_head({&sequence, 1})) return false;
    if (options_->frame_shift_alignment) {
      post_error("qmain", SEV_WARNING, 0, 0,
                 "Out-of-frame option selected, Expect values are only approximate and calculated "
                 "not assuming out-of-frame alignments");
    }
    // A batch that was searched already has no progress to watch.
    const QuorlTickCallback tick = report_.begin_search(batch && batch->is_searched());
    std::unique_ptr<QuorlOtherReturns> returns;
    QuorlErrorList errors;
    // Messages between here and the removal below carry the name of this query, so the printing
    // must stay in between.
    const int32_t name = QuorlSetUserErrorString(nullptr, sequence->id, integer(kArgBelieveQuery));
    EngineQuery what = what_to_search();
    // The part made above replaces the whole query and is owned by this function, so it outlasts
    // the search.
    what.query = part ? part.get() : query.location;
    what.batch = batch;
    std::optional<HeldPosts> held;  // one without letters brings a warning, too
    if (reads_other_molecule_) held.emplace();
    const Owned<SeqAlign, SeqAlignSetFree> aligns(
        BioseqQuorlEngineByLoc(what, options_.get(), &returns, &errors, {tick, {}}));
    const auto posts = held ? held->take() : std::vector<ErrorDescription>();
    // Ends the holding before the messages are posted again, or they would be caught once more.
    held.reset();
    (has_errors(errors) ? any_refused_ : any_searched_) = true;
    for (const ErrorDescription& post : posts) {
      // Only warnings are dropped, and only if they follow from what was told about the file; more
      // severe messages are repeated in any case.
      if (post.severity != SEV_WARNING || !is_told(errors)) post_again(post);
    }
    if (!is_told(errors)) QuorlErrorPrint(errors);
    QuorlDeleteUserErrorString(name);
    // Nothing returned means that the engine could not go on. A query that was merely refused
    // still has returns, and the run continues.
    if (!returns) return false;
    report_.end_search();
    cluster_hits(aligns.get());
    // The alignments may be gone by now if the report was made ahead, so the finished text must be
    // used.
    if (made) {
      report_.add(*made);
    } else {
      LegacyHits hits = hits_of(query, aligns.get(), returns.get());
      // Without alignments, the first error is shown in place of the hits. The text belongs to
      // errors, which outlives the call of add().
      if (!aligns && !errors.empty()) hits.message = errors.front().msg.c_str();
      report_.add(hits);
    }
    end_report(*returns);
    return true;
  }

  // Only to measure the clustering: the report shows all hits.
  static bool clusters_hits() { return std::getenv("POST_QUORL_CLUSTER_HITS"); }
  void cluster_hits(const SeqAlign* aligns) const {
    if (!clusters_hits()) return;
    // The clusters are freed at once, and the alignments of the report stay as they are.
    SeqAlignSetFree(
        QuorlClusterHitsFromSeqAlign(aligns, text(kArgProgram), text(kArgDatabase), *options_));
  }

  // Closes the report of one query or of one joined search, so a file of several queries gives
  // several complete reports.
  void end_report(const QuorlOtherReturns& returns) {
    report_.end_document();
    report_.print_statistics(returns);
    report_.print_rule();
  }

  // Borrowed from Main_old(), which closes it after the run is destroyed.
  std::FILE* queries_;
  // Declared before report_, which is constructed with a pointer to these options.
  const OwnedOptions options_;
  LegacyReport report_;
  OwnedReadDB database_;
  SharedRestriction restriction_;
  bool query_is_nucleotide_ = false, database_is_nucleotide_ = false;
  bool reads_other_molecule_ = false;                // than the search needs
  bool any_searched_ = false, any_refused_ = false;  // queries without a usable letter, say
};

// The views that are records have no room for the list.
int16_t list_masks(std::FILE* queries) {
  ReportOutput output;
  // Other views end with status 0 before an output file is opened.
  if (!is_text(integer(kArgView)) && !is_tabular(integer(kArgView))) return 0;
  if (!output.open(integer(kArgView), text(kArgOutput))) {
    return stop(std::string("quorl: Unable to open output file ") + text(kArgOutput) + "\n");
  }
  QuorlGetMaskingLoc(queries, output.file, text(kArgFilter));
  // Reading that stops before the end of the file met something that it couldn't take as a
  // sequence.
  if (!feof(queries)) return stop(std::string(text(kArgQuery)) + " is not in FASTA format\n");
  return output.close() ? 0 : 1;
}

}  // namespace

int16_t Main_old() {
  std::FILE* queries = Qel_FileOpen(text(kArgQuery), "r");
  if (!queries) {
    return stop(std::string("quorl: Unable to open input file ") + text(kArgQuery) + "\n");
  }
  int16_t status;
  // Decided before the check for contradictions, which therefore doesn't apply to the listing.
  if (Qel_StringCmp(text(kArgProgram), "filter") == 0) {
    status = list_masks(queries);
  } else if (const std::string reason = contradiction(); !reason.empty()) {
    status = stop(reason);
  } else {
    // The run is a temporary and is destroyed with this statement, before the query file is
    // closed. The three ways meet below, so the file is closed whatever the outcome.
    status = LegacyRun(queries).run();
  }
  Qel_FileClose(queries);
  return status;
}

}  // namespace quorl
