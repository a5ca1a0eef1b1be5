#include "apps/qmain/core_search.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "apps/qmain/search_arguments.h"
#include "objects/location.h"
#include "objmgr/load_cache.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/held_posts.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/threads/workers.h"
#include "search_api/checkpoint_reader.h"
#include "search_api/genetic_codes.h"
#include "search_api/mask_locations.h"
#include "search_api/program_names.h"
#include "search_api/query_filters.h"
#include "search_api/query_range.h"
#include "search_api/query_reader.h"
#include "search_api/report/report_driver.h"
#include "search_api/report/tabular_report.h"
#include "search_api/run_search.h"
#include "search_api/search_messages.h"
#include "search_api/search_options.h"
#include "search_api/search_summary.h"
#include "search_api/tabular_stream.h"
#include "search_core/engine/options.h"
#include "search_core/lookup/lookup_table.h"
#include "seqaccess/records/location_records.h"
#include "seqdb/fetch_procedure.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

constexpr int32_t kMostThreads = 1024;
constexpr int32_t kSmallBatch = 100000;  // letters: many such batches fit into memory

int32_t integer(SearchArgument argument) { return myargs[argument].intvalue; }
const char* text(SearchArgument argument) { return myargs[argument].strvalue; }

int16_t stop(const std::string& message) {
  post_error("qmain", SEV_FATAL, 1, 0, "%s", message.c_str());
  return 1;
}

// The most letters of queries that one pass over the database takes.
int32_t batch_letters(const SQuorlOptions* options) {
  int32_t letters = 10000;
  switch (options->program) {
    case kQuorlp:
      if (options->lookup_options->table_kind == eCompressedProteinTable) letters = 20000;
      break;
    case kQuorln:
      letters = integer(kArgGreedy) ? 5000000 : 40000;
      break;
    case kTquorln:
    case kPsiTquorln:
      letters = 20000;
      break;
    default:
      break;
  }
  if (const char* wanted = getenv("QUORL_MAXQUERY_SIZE")) {
    char* end;
    const long value = strtol(wanted, &end, 10);
    if (end != wanted) letters = int32_t(std::clamp<long>(value, 0, INT32_MAX));
  }
  return letters;
}

int32_t checkpoint_format(const char* name) {
  const char* ending = strrchr(name, '.');
  if (Qel_StringICmp(ending, ".asn") == 0) return kCheckpointAsnBinary;
  if (Qel_StringICmp(ending, ".asnt") == 0) return kCheckpointAsnText;
  if (Qel_StringICmp(ending, ".chk") != 0) {
    post_error("qmain", SEV_WARNING, 1, 0,
               "The name of the PSI-QUORL checkpoint file does not end with .chk, .asnt, or .txt.  "
               "Trying to read the file using standard PSI-QUORL format.");
  }
  return kCheckpointFile;
}

// One batch of queries on its way from the file to the report.
struct Batch {
  Batch() = default;
  ~Batch() {
    search.reset();
    QuorlTabularFormatDataFree(tabular);
    Quorl_PsiCheckpointLocFree(&checkpoint);
    Quorl_ValNodeMaskListFree(used_masks);
    Quorl_SummaryReturnFree(summary);
    FreeSeqLocSetComponents(queries);
    SeqLocSetFree(queries);
  }
  Batch(const Batch&) = delete;
  Batch& operator=(const Batch&) = delete;

  SeqLoc* queries = nullptr;  // owned, like all that it points to
  Quorl_SummaryReturn* summary = Quorl_SummaryReturnNew();
  Quorl_PsiCheckpointLoc* checkpoint = nullptr;
  QuorlTabularFormatData* tabular = nullptr;
  std::optional<DatabaseSearch> search;
  ValNode* used_masks = nullptr;
  int16_t status = 0;
};

// Work in a thread of its own; where the system has none it is done when its end is waited for.
class Background {
 public:
  explicit Background(std::function<void()> work)
      : work_(std::move(work)), thread_(QelThreadCreate(run, &work_)) {}
  ~Background() {
    if (thread_) QelThreadJoin(thread_, nullptr);
  }
  Background(const Background&) = delete;
  Background& operator=(const Background&) = delete;

  void finish() {
    if (thread_) {
      QelThreadJoin(std::exchange(thread_, nullptr), nullptr);
    } else {
      work_();
    }
  }

 private:
  static void* run(void* work) {
    (*static_cast<std::function<void()>*>(work))();
    return nullptr;
  }
  std::function<void()> work_;
  QelThread thread_;
};

// The run of the program: options, outputs and the batches of queries.
class SearchRun {
 public:
  ~SearchRun() {
    Quorl_SummaryReturnFree(total_);
    SQuorlOptionsFree(options_);
    GeneticCodeSingletonFini();
  }

  int16_t run() {
    GeneticCodeSingletonInit();
    Quorl_SummaryReturn* messages = Quorl_SummaryReturnNew();
    const int16_t known = SQuorlOptionsNew(text(kArgProgram), &options_, messages);
    SQuorlMessageErrPost(messages->error);
    Quorl_SummaryReturnFree(messages);
    if (known != 0) return known;
    s_FillOptions(options_);
    options_->num_cpus = std::min(integer(kArgThreads), kMostThreads);
    SQuorlOptionsSetBelieveQuery(options_, integer(kArgBelieveQuery));
    QuorlGetTypes(text(kArgProgram), &query_is_nucleotide_, &database_is_nucleotide_);
    database_.reset(readdb_new(text(kArgDatabase), !database_is_nucleotide_));
    streaming_ = integer(kArgView) == kViewTabular && integer(kArgGreedy);
    believe_query_ = integer(kArgBelieveQuery) || streaming_;
    if (!open_outputs()) return 1;

    std::FILE* queries = Qel_FileOpen(text(kArgQuery), "r");
    if (!queries)
      return stop(std::string("quorl: Unable to open input file ") + text(kArgQuery) + "\n");
    const int16_t status = search_batches(queries);
    Qel_FileClose(queries);
    if (!queries_found_) {
      post_error("qmain", SEV_WARNING, 1, 0, "No queries in %s", text(kArgQuery));
    }
    return close_outputs(status);
  }

 private:
  bool open_outputs() {
    if (streaming_) {
      stream_file_ = Qel_FileOpen(text(kArgOutput), "w");
      if (!stream_file_) {
        stop(std::string("quorl: Unable to open output file ") + text(kArgOutput) + "\n");
        return false;
      }
      ReadDBBioseqFetchEnable("qmain", text(kArgDatabase), database_is_nucleotide_, true);
      if (text(kArgAsnOutput)) {
        post_error("qmain", SEV_WARNING, 1, 0,
                   "%s stays empty: -O has no effect together with -m 8 and -n T",
                   text(kArgAsnOutput));
      }
    } else if (!open_report(integer(kArgView), text(kArgOutput), integer(kArgHtml), &report_)) {
      return false;
    }
    return !text(kArgAsnOutput) ||
           open_report(kViewAsnText, text(kArgAsnOutput), false, &asn_report_);
  }

  bool open_report(int32_t view, const char* file, bool html, QuorlFormattingInfo** report) {
    const int16_t status =
        QuorlFormattingInfoNew(view, options_, text(kArgProgram), text(kArgDatabase), file, report);
    if (status != 0) {
      stop("QuorlFormattingInfoNew returned non-zero status");
      return false;
    }
    QuorlFormattingInfoSetUpOptions(*report, {.descriptions = integer(kArgDescriptions),
                                              .alignments = integer(kArgAlignments),
                                              .html = html,
                                              .greedy = false,
                                              .show_kx = integer(kArgShowKx) != 0,
                                              .believe_query = believe_query_,
                                              .header_for_each_query = true});
    return true;
  }

  int16_t search_batches(std::FILE* file) {
    batch_options_ = {.nucleotide = query_is_nucleotide_,
                      .strand = uint8_t(integer(kArgStrand)),
                      .letters = batch_letters(options_),
                      .believe_query = believe_query_,
                      .genetic_code = integer(kArgQueryGeneticCode)};
    sGetLoc(text(kArgQueryLocation), &batch_options_.start, &batch_options_.end);
    // Identifiers that come from the file may return in the next batch.
    const bool can_overlap = options_->num_cpus > 1 && QelThreadsAvailable() && !believe_query_;
    const bool complete = can_overlap ? search_overlapping(file) : search_one_by_one(file);
    if (!complete) total_ = Quorl_SummaryReturnFree(total_);  // a run that failed has no footer
    return status_;
  }

  // Both give false when a batch's failure ends the run.
  bool search_one_by_one(std::FILE* file) {
    while (const auto batch = next_batch(file)) {
      search(*batch);
      if (!report(*batch)) return false;
    }
    return true;
  }
  // Reads and reports batches, in their order, while others are searched.
  bool search_overlapping(std::FILE* file) {
    struct Started {
      std::unique_ptr<Batch> batch;
      std::unique_ptr<Background> search;
    };
    // While one search ends the next begins, and others get ready if memory allows.
    const size_t most = batch_options_.letters <= kSmallBatch ? 4 : 1;
    std::deque<Started> started;
    auto oldest = [&] {
      Started first = std::exchange(started.front(), {});
      started.pop_front();
      first.search->finish();
      return std::move(first.batch);
    };
    for (;;) {
      std::vector<ErrorDescription> posts;
      std::unique_ptr<Batch> next = next_batch(file, &posts);
      if (!next || !posts.empty()) {
        // What reading it had to say comes behind the reports of the batches before.
        while (!started.empty()) {
          if (!report(*oldest())) return false;
        }
        for (const ErrorDescription& post : posts) post_again(post);
        if (!next) return true;
      }
      std::unique_ptr<Batch> done;
      if (started.size() > most) done = oldest();
      Batch* batch = next.get();
      auto search = std::make_unique<Background>([this, batch] {
        if (batch->status == 0) batch->status = batch->search->build_lookup_table();
        const WorkerPlace place(options_->num_cpus);
        this->search(*batch);
      });
      started.push_back({std::move(next), std::move(search)});
      if (done && !report(*done)) return false;
    }
  }
  std::unique_ptr<Batch> next_batch(std::FILE* file, std::vector<ErrorDescription>* posts) {
    HeldPosts held;
    auto batch = next_batch(file);
    *posts = held.take();
    return batch;
  }

  // The next queries, ready to be searched; null at the end of the file.
  std::unique_ptr<Batch> next_batch(std::FILE* file) {
    ValNode* lower_case = nullptr;
    auto batch = std::make_unique<Batch>();
    QUORL_GetQuerySeqLoc(file, batch_options_, &query_counter_, &batch->queries,
                         integer(kArgLowerCase) ? &lower_case : nullptr);
    const Owned<ValNode, Quorl_ValNodeMaskListFree> masks(lower_case);
    if (!batch->queries) return nullptr;
    queries_found_ = true;
    batch->status = prepare(*batch, masks.get());
    return batch;
  }

  int16_t prepare(Batch& batch, ValNode* lower_case) {
    if (believe_query_ && QuorlSeqlocsHaveDuplicateIDs(batch.queries)) {
      return stop(
          "Duplicate IDs detected; please ensure that all query sequence identifiers are unique");
    }
    if (options_->program == kPsiTquorln) {
      if (!text(kArgCheckpoint)) {
        return stop(
            "PSI-TQUORLN requires that a checkpoint file be specified (use the -R option).");
      }
      batch.checkpoint =
          Quorl_PsiCheckpointLocNew(checkpoint_format(text(kArgCheckpoint)), text(kArgCheckpoint));
    }
    ValNode* repeats = nullptr;
    const int16_t status = Quorl_FindRepeatFilterSeqLoc(batch.queries, text(kArgFilter), &repeats,
                                                        &batch.summary->error);
    const Owned<ValNode, Quorl_ValNodeMaskListFree> owned_repeats(repeats);
    if (status != 0 && batch.summary->error) return status;

    // Both lists as one, while the queries are set up.
    ValNode** end = &repeats;
    while (*end) end = &(*end)->next;
    *end = lower_case;
    batch.search.emplace(batch.queries, database_.get(), options_, batch.summary);
    const int16_t prepared = batch.search->prepare(repeats, batch.checkpoint, &batch.used_masks);
    *end = nullptr;
    return prepared;
  }

  void search(Batch& batch) {
    if (batch.status != 0) return;
    if (streaming_) {
      PrintTabularOutputHeader(text(kArgDatabase), nullptr, batch.queries, text(kArgProgram), 0,
                               false, stream_file_);
      batch.tabular = QuorlTabularFormatDataNew(stream_file_, nullptr, batch.queries, kTabularLines,
                                                believe_query_);
      batch.tabular->show_kx = integer(kArgShowKx);
      batch.tabular->show_accession = true;
    }
    batch.status = batch.search->search(batch.tabular);
  }

  // False when the failure of this batch ends the run.
  bool report(Batch& batch) {
    Quorl_SummaryReturn* summary = batch.summary;
    status_ = batch.status;
    const int32_t worst = SQuorlMessageErrPost(summary->error);
    if (batch.status != 0) {
      if (!summary->error) {
        post_error("qmain", SEV_ERROR, 1, 0, "Non-zero return from Quorl_DatabaseSearch\n");
      }
      if (!summary->error || worst >= SEV_ERROR) return false;
    } else if (!streaming_) {
      // A mask that only keeps words out of the table is no mask of the alignments.
      const ValNode* masks = SQuorlOptionsGetMaskAtHash(options_) ? nullptr : batch.used_masks;
      std::vector<QuorlFormattingInfo*> reports;
      if (asn_report_) reports.push_back(asn_report_);
      reports.push_back(report_);
      const BatchHits hits = {
          .subject_count = [&](int32_t query) { return batch.search->subject_count(query); },
          .take = std::bind_front(&DatabaseSearch::take_alignments, &*batch.search)};
      status_ = QUORL_FormatResults(hits, batch.queries, masks, reports, summary);
    }
    Quorl_SummaryReturnUpdate(summary, &total_);
    return true;
  }

  int16_t close_outputs(int16_t status) {
    if (report_) Quorl_PrintOutputFooter(report_, total_);
    bool written = true;
    for (QuorlFormattingInfo* report : {report_, asn_report_}) {
      if (report) written &= QuorlFormattingInfoFree(report);
    }
    if (streaming_) {
      written &= Qel_FileClose(stream_file_);
      ReadDBBioseqFetchDisable();
    }
    return written ? status : 1;
  }

  SQuorlOptions* options_ = nullptr;
  OwnedReadDB database_;
  QueryBatchOptions batch_options_;
  int32_t query_counter_ = 1;
  Quorl_SummaryReturn* total_ = nullptr;
  QuorlFormattingInfo* report_ = nullptr;
  QuorlFormattingInfo* asn_report_ = nullptr;
  std::FILE* stream_file_ = nullptr;
  bool query_is_nucleotide_ = false, database_is_nucleotide_ = false;
  bool streaming_ = false;  // tabular lines while the search runs
  bool believe_query_ = false;
  bool queries_found_ = false;
  int16_t status_ = 0;  // of the last batch that was reported
};

}  // namespace

int16_t Main_new() { return SearchRun().run(); }

}  // namespace quorl
