#include "search_api/program_run.h"

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "objects/location.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/held_posts.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "runtime/threads/threads.h"
#include "runtime/threads/workers.h"
#include "search_api/checkpoint_reader.h"
#include "search_api/mask_locations.h"
#include "search_api/overlapping_batches.h"
#include "search_api/profile_setup.h"
#include "search_api/query_filters.h"
#include "search_api/query_reader.h"
#include "search_api/report/report_driver.h"
#include "search_api/report/tabular_report.h"
#include "search_api/run_search.h"
#include "search_api/search_messages.h"
#include "search_api/search_options.h"
#include "search_api/search_summary.h"
#include "search_api/tabular_stream.h"
#include "search_core/engine/options.h"
#include "search_core/lookup/subject_index.h"
#include "seqaccess/records/location_records.h"
#include "seqdb/fetch_procedure.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

constexpr int32_t kSmallBatch = 100000;  // letters: many such batches fit into memory

// Lets batches write their hits one after the other.
class Turns {
 public:
  // False when there are no more turns.
  bool wait(int32_t number) {
    std::unique_lock hold(lock_);
    changed_.wait(hold, [&] { return has_ended_ || next_ == number; });
    return !has_ended_;
  }
  void give(int32_t number) {
    const std::lock_guard hold(lock_);
    next_ = number;
    changed_.notify_all();
  }
  void end() {
    const std::lock_guard hold(lock_);
    has_ended_ = true;
    changed_.notify_all();
  }

 private:
  std::mutex lock_;
  std::condition_variable changed_;
  int32_t next_ = 0;
  bool has_ended_ = false;
};

// Tables of words of more than five letters take up to gigabytes. Lets as many batches have theirs
// at a time as fit into some memory, and one in any case.
class TableRoom {
 public:
  // Holds the place of a table.
  class Place {
   public:
    explicit Place(TableRoom& room) : room_(room) {
      std::unique_lock hold(room_.lock_);
      room_.changed_.wait(hold, [&] { return room_.has_place(); });
      ++room_.tables_;
    }
    ~Place() {
      const std::lock_guard hold(room_.lock_);
      --room_.tables_;
      room_.changed_.notify_all();
    }
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;
    void note_size(size_t bytes) {
      const std::lock_guard hold(room_.lock_);
      room_.largest_ = std::max(room_.largest_, bytes);
      room_.changed_.notify_all();
    }

   private:
    TableRoom& room_;
  };

 private:
  bool has_place() const {
    constexpr size_t kMostMemory = size_t{2} << 30;
    return tables_ == 0 || (largest_ > 0 && (tables_ + 1) * largest_ <= kMostMemory);
  }

  std::mutex lock_;
  std::condition_variable changed_;
  size_t tables_ = 0;
  size_t largest_ = 0;  // in bytes; 0 until the first one is built
};

// One batch of queries on its way from the file to the report.
struct Batch {
  Batch() = default;
  ~Batch() {
    pages.reset();
    search.reset();
    QuorlTabularFormatDataFree(tabular);
    Quorl_ValNodeMaskListFree(used_masks);
    Quorl_ValNodeMaskListFree(lower_case);
    Quorl_SummaryReturnFree(summary);
    FreeSeqLocSetComponents(queries);
    SeqLocSetFree(queries);
  }
  Batch(const Batch&) = delete;
  Batch& operator=(const Batch&) = delete;

  int32_t number = 0;
  SeqLoc* queries = nullptr;      // owned, like all that it points to
  ValNode* lower_case = nullptr;  // masks of the queries
  Quorl_SummaryReturn* summary = Quorl_SummaryReturnNew();
  QuorlTabularFormatData* tabular = nullptr;
  std::optional<DatabaseSearch> search;
  ValNode* used_masks = nullptr;
  std::shared_ptr<const HitPages> pages;  // null when the hits are reported in their turn
  bool is_prepared = false;
  bool is_other_molecule = false;  // than the search takes the queries for
  int16_t status = 0;
  std::vector<ErrorDescription> posts;         // what preparing it had to say
  std::vector<std::unique_ptr<Batch>> joined;  // the next ones, which are searched with it
};

// Outputs and batches of one run.
class Run {
 public:
  explicit Run(const ProgramRun& run)
      : run_(run), database_is_nucleotide_(Quorl_SubjectIsNucleotide(run.options->program)) {}
  ~Run() { Quorl_SummaryReturnFree(total_); }

  int16_t run() {
    database_.reset(readdb_new(run_.database, !database_is_nucleotide_));
    if (Quorl_ProgramIsQdomain(run_.options->program) && database_) {
      profiles_ = std::make_shared<ProfileDatabase>(database_.get());
    }
    if (!open_outputs()) return 1;
    std::FILE* queries = Qel_FileOpen(run_.queries, "r");
    if (!queries) return stop("quorl: Unable to open input file " + std::string(run_.queries));
    const int64_t size = Qel_FileLength(run_.queries);
    if (database_) database_->subject_indexes->letters_expected = size;
    // So much is searched with all threads, which begin while it is read.
    constexpr int64_t kManyLetters = 20000;
    if (size >= kManyLetters && QelThreadsAvailable()) start_workers(run_.options->num_cpus);
    const int16_t status = search_batches(queries);
    Qel_FileClose(queries);
    if (query_count_ == 0) {
      post_error(run_.program, SEV_WARNING, 1, 0, "No queries in %s", run_.queries);
    }
    return close_outputs(status);
  }

 private:
  bool streams() const { return run_.stream.kind != 0; }
  bool streams_records() const { return run_.stream.kind == kTabularAlignments; }

  int16_t stop(const std::string& message) const {
    post_error(run_.program, SEV_FATAL, 1, 0, "%s\n", message.c_str());
    return 1;
  }

  bool open_outputs() {
    if (streams()) {
      if (!open_stream()) return false;
      ReadDBBioseqFetchEnable(run_.program, run_.database, database_is_nucleotide_, true);
      if (run_.asn_output) {
        post_error(run_.program, SEV_WARNING, 1, 0,
                   "%s stays empty: -O has no effect on hits that are written at once",
                   run_.asn_output);
      }
    } else {
      if (!open_report(run_.view, run_.output, run_.report, &report_)) return false;
      if (!run_.report.header_for_each_query) QUORL_PrintOutputHeader(report_);
    }
    ReportSettings plain = run_.report;
    plain.html = false;
    if (run_.asn_alignments) plain.alignments = *run_.asn_alignments;
    return !run_.asn_output || open_report(kViewAsnText, run_.asn_output, plain, &asn_report_);
  }

  bool open_stream() {
    const char* format = "";
    if (streams_records()) {
      format = run_.stream.binary ? "binary ASN " : "text ASN ";
      asn_stream_ = AsnIoOpen(run_.output, run_.stream.binary ? "wb" : "w");
    } else {
      stream_file_ = Qel_FileOpen(run_.output, "w");
    }
    if (stream_file_ || asn_stream_) return true;
    stop(std::string("quorl: Unable to open ") + format + "output file " + run_.output);
    return false;
  }

  bool open_report(int32_t view, const char* file, const ReportSettings& settings,
                   QuorlFormattingInfo** report) const {
    const int16_t status =
        QuorlFormattingInfoNew(view, run_.options, run_.search_name, run_.database, file, report);
    if (status != 0) {
      stop("QuorlFormattingInfoNew returned non-zero status");
      return false;
    }
    QuorlFormattingInfoSetUpOptions(*report, settings);
    return true;
  }

  int16_t search_batches(std::FILE* file) {
    // Identifiers that come from the file may return in the next batch.
    const bool can_overlap =
        run_.options->num_cpus > 1 && QelThreadsAvailable() && !run_.batches.believe_query;
    complete_ = can_overlap ? search_overlapping(file) : search_one_by_one(file);
    return status_;
  }

  // Both give false when a batch's failure ends the run.
  bool search_one_by_one(std::FILE* file) {
    for (;;) {
      const ReadBatch next = next_batches(file);
      post_again(next.posts);
      if (!next.batch) return true;
      prepare(*next.batch);
      search(*next.batch);
      if (!report(*next.batch)) return false;
    }
  }
  // Some get ready while others are searched. Of large batches memory allows only one to do so.
  bool search_overlapping(std::FILE* file) {
    const auto threads = size_t(run_.options->num_cpus);
    return overlap_batches(
        threads, run_.batches.letters <= kSmallBatch ? 2 * threads : 1,
        [&] { return next_batches(file); },
        [this](Batch& batch) {
          const bool is_large = run_.options->lookup_options->table_kind == eCompressedProteinTable;
          prepare_quietly(batch);
          if (batch.status == 0 && !is_large) batch.status = batch.search->build_lookup_table();
          if (streams() && !turns_.wait(batch.number)) return;
          std::optional<TableRoom::Place> table;
          if (batch.status == 0 && is_large) {
            table.emplace(table_room_);
            batch.status = batch.search->build_lookup_table();
            table->note_size(batch.search->lookup_table_size());
          }
          const WorkerPlace place(run_.options->num_cpus);
          search(batch);
          make_pages(batch);
        },
        [this](Batch& batch) { return report(batch); });
  }

  using ReadBatch = quorl::ReadBatch<Batch>;
  ReadBatch read_batch(std::FILE* file) {
    HeldPosts held;
    auto batch = next_batch(file);
    return {std::move(batch), held.take()};
  }
  // The next batch with those that can be searched together with it.
  ReadBatch next_batches(std::FILE* file) {
    ReadBatch first = read_ahead_ ? *std::exchange(read_ahead_, std::nullopt) : read_batch(file);
    while (can_join(first.batch.get())) {
      ReadBatch next = read_batch(file);
      if (!next.posts.empty() || !can_join(next.batch.get()) ||
          !first.batch->search->join(*next.batch->search)) {
        read_ahead_ = std::move(next);
        break;
      }
      first.batch->joined.push_back(std::move(next.batch));
    }
    first.is_last = !(read_ahead_ && read_ahead_->batch) && !has_further_queries(file);
    return first;
  }
  bool can_join(const Batch* batch) const {
    return !streams() && !run_.batches.believe_query && batch && batch->is_prepared &&
           batch->status == 0 && batch->search->can_join();
  }

  // The next queries, ready to be searched; null at the end of the file.
  std::unique_ptr<Batch> next_batch(std::FILE* file) {
    auto batch = std::make_unique<Batch>();
    QUORL_GetQuerySeqLoc(file, run_.batches, &next_query_, &batch->queries,
                         run_.mask_lower_case ? &batch->lower_case : nullptr);
    if (!batch->queries) return nullptr;
    batch->is_other_molecule = run_.batches.molecule->is_other();
    batch->number = batch_count_++;
    query_count_ += int32_t(std::ranges::distance(each(batch->queries)));
    // Batches for proteins and profiles may be joined, and whether they can shows only then.
    if (run_.options->program == kQuorlp || profiles_) prepare(*batch);
    return batch;
  }

  void prepare(Batch& batch) {
    if (!std::exchange(batch.is_prepared, true)) batch.status = set_up(batch);
  }
  // The same while other batches are reported.
  void prepare_quietly(Batch& batch) {
    HeldPosts held;
    prepare(batch);
    batch.posts = held.take();
  }
  int16_t set_up(Batch& batch) {
    if (run_.batches.believe_query && QuorlSeqlocsHaveDuplicateIDs(batch.queries)) {
      return stop(
          "Duplicate IDs detected; please ensure that all query sequence identifiers are unique");
    }
    ValNode* repeats = nullptr;
    const int16_t status =
        Quorl_FindRepeatFilterSeqLoc(batch.queries, run_.filter, &repeats, &batch.summary->error);
    const Owned<ValNode, Quorl_ValNodeMaskListFree> owned_repeats(repeats);
    if (status != 0 && batch.summary->error) return status;

    // Both lists as one, while the queries are set up.
    ValNode** end = &repeats;
    while (*end) end = &(*end)->next;
    *end = batch.lower_case;
    batch.search.emplace(batch.queries, database_.get(), run_.options, batch.summary, profiles_);
    const int16_t prepared = batch.search->prepare(repeats, run_.checkpoint, &batch.used_masks);
    *end = nullptr;
    return prepared;
  }

  void search(Batch& batch) {
    if (batch.joined.empty()) return finish_search(batch);
    // What they don't do together takes too short for all threads to share each of them well.
    if (batch.status == 0) batch.status = batch.search->search_joined();
    std::vector<Batch*> all = {&batch};
    for (const auto& joined : batch.joined) all.push_back(joined.get());
    share_work(run_.options->num_cpus, all.size(), [&](size_t i) { finish_search(*all[i]); });
  }
  void finish_search(Batch& batch) {
    if (batch.status != 0) return;
    if (streams()) {
      if (stream_file_) {
        PrintTabularOutputHeader(run_.database, nullptr, batch.queries, run_.search_name, 0,
                                 run_.stream.ids_in_header, stream_file_);
      }
      batch.tabular = QuorlTabularFormatDataNew(stream_file_, asn_stream_, batch.queries,
                                                run_.stream.kind, run_.batches.believe_query);
      batch.tabular->show_kx = run_.report.show_kx;
      batch.tabular->show_accession = run_.stream.show_accession;
    }
    batch.status = batch.search->search(batch.tabular);
    if (batch.status == 0) turns_.give(batch.number + 1);
  }

  BatchHits hits_of(Batch& batch) const {
    return {.subject_count = [&](int32_t query) { return batch.search->subject_count(query); },
            .take = std::bind_front(&DatabaseSearch::take_alignments, &*batch.search)};
  }
  // A mask that only keeps words out of the table is no mask of the alignments.
  const ValNode* shown_masks(const Batch& batch) const {
    return SQuorlOptionsGetMaskAtHash(run_.options) ? nullptr : batch.used_masks;
  }
  void make_pages(Batch& batch) const {
    // Where other threads have nothing to do, all print together when it is the batch's turn.
    if (batch.status != 0 || streams() || asn_report_ || idle_workers() > 1) return;
    batch.pages =
        make_hit_pages(hits_of(batch), batch.queries, shown_masks(batch), report_, batch.summary);
    for (const auto& joined : batch.joined) make_pages(*joined);
  }

  // False when the failure of this batch ends the run.
  bool report(Batch& batch) {
    const bool goes_on = print(batch);
    if (!goes_on) turns_.end();
    if (batch.status != 0) turns_.give(batch.number + 1);
    return goes_on && std::ranges::all_of(batch.joined, [&](auto& next) { return report(*next); });
  }
  bool print(Batch& batch) {
    post_again(batch.posts);
    Quorl_SummaryReturn* summary = batch.summary;
    status_ = batch.status;
    // What is wrong with the whole file was told.
    const int32_t worst = SQuorlMessageErrPost(summary->error, !batch.is_other_molecule);
    if (batch.status != 0) {
      if (!summary->error) {
        post_error(run_.program, SEV_ERROR, 1, 0, "Non-zero return from Quorl_DatabaseSearch\n");
      }
      if (!summary->error || worst >= SEV_ERROR) return false;
    } else if (!streams()) {
      std::vector<QuorlFormattingInfo*> reports;
      if (asn_report_) reports.push_back(asn_report_);
      reports.push_back(report_);
      status_ = QUORL_FormatResults(hits_of(batch), batch.queries, shown_masks(batch), reports,
                                    summary, batch.pages.get());
    }
    Quorl_SummaryReturnUpdate(summary, &total_);
    return true;
  }

  int16_t close_outputs(int16_t status) {
    if (report_ && complete_) Quorl_PrintOutputFooter(report_, total_);
    if (run_.log_queries && complete_) {
      if (report_) QuorlPrintLogReport(report_);
      if (stream_file_) QuorlPrintLogReport(stream_file_, query_count_);
    }
    bool written = true;
    for (QuorlFormattingInfo* report : {report_, asn_report_}) {
      if (report) written &= QuorlFormattingInfoFree(report);
    }
    if (stream_file_) written &= Qel_FileClose(stream_file_);
    if (asn_stream_) {
      written &= AsnIoFlush(asn_stream_) && !asn_stream_->failed;
      AsnIoClose(asn_stream_);
    }
    if (streams()) ReadDBBioseqFetchDisable();
    return written ? status : 1;
  }

  const ProgramRun& run_;
  const bool database_is_nucleotide_;
  OwnedReadDB database_;
  std::shared_ptr<const ProfileDatabase> profiles_;  // null for other databases
  int32_t next_query_ = 1;                           // its number in the file
  int32_t query_count_ = 0;
  int32_t batch_count_ = 0;
  std::optional<ReadBatch> read_ahead_;  // could not be searched with the one before
  Turns turns_;
  TableRoom table_room_;
  Quorl_SummaryReturn* total_ = nullptr;
  QuorlFormattingInfo* report_ = nullptr;
  QuorlFormattingInfo* asn_report_ = nullptr;
  std::FILE* stream_file_ = nullptr;
  AsnIo* asn_stream_ = nullptr;
  int16_t status_ = 0;     // of the last batch that was reported
  bool complete_ = false;  // no failure has ended the run
};

}  // namespace

bool readdb_use_new_quorl(const ReadDBFILE* database) {
  return std::ranges::none_of(each(database),
                              [](const ReadDBFILE& volume) { return volume.kx_list != nullptr; });
}

int16_t run_program(const ProgramRun& run) { return Run(run).run(); }

}  // namespace quorl
