/*
 * Writes the results of search batches as reports in the view that was chosen. A
 * QuorlFormattingInfo lasts for a whole report and holds its output, settings and counts, while a
 * BatchReport formats one batch for it. Queries are taken one after the other together with their
 * masks, and their hits are either printed directly or made into pages of text, by several threads
 * if these are idle, and written in the queries' order. Settings must be in place before the first
 * header or batch, because the common header lines are made once and kept.
 */
#include "search_api/report/report_driver.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/load_cache.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/held_posts.h"
#include "runtime/files/printed.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/threads/workers.h"
#include "search_api/hit_alignments.h"
#include "search_api/pair_search.h"
#include "search_api/report/aligned_letters.h"
#include "search_api/report/description_table.h"
#include "search_api/report/display/alignment_text.h"
#include "search_api/report/display_matrix.h"
#include "search_api/report/report_options.h"
#include "search_api/report/report_text.h"
#include "search_api/report/subject_pruning.h"
#include "search_api/report/tabular_report.h"
#include "search_api/report/xml_report.h"
#include "search_api/run_search.h"
#include "search_api/search_summary.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/options.h"
#include "search_core/engine/query_pattern.h"
#include "seqaccess/locations/seqloc.h"
#include "seqdb/fetch_procedure.h"
#include "seqdb/info_report.h"
#include "seqdb/reader.h"

namespace quorl {

// State of one report from QuorlFormattingInfoNew to QuorlFormattingInfoFree. `options` is
// borrowed and must outlive it. Reports made of lines write to `file`; the others go to `stream`.
// `xml` stays null until the first batch of an XML report.
struct QuorlFormattingInfo : ReportOutput {
  const SQuorlOptions* options;
  std::string program, database;
  bool has_database;
  int32_t view;
  ReportSettings settings;
  uint32_t align_options = 0, description_options = 0;
  PSIXml* xml = nullptr;
  int32_t queries_done = 0;
  bool nothing_found = true;
  std::string header = {}, database_lines = {};   // the same for every query, and slow to make
  std::optional<EnabledDatabases> subjects = {};  // none without a database
};

namespace {

constexpr char kSearchingDone[] =
    "Searching..................................................done\n\n";

const char* database_name(const QuorlFormattingInfo* info) {
  return info->has_database ? info->database.c_str() : nullptr;
}

void write(const std::string& text, std::FILE* file) { fwrite(text.data(), 1, text.size(), file); }

// The greedy setting goes before the program's name. Composition mode 1 and the modes above it
// have different references, and mode 0 adds none.
void print_references(const QuorlFormattingInfo* info, std::FILE* file) {
  const bool html = info->settings.html;
  if (info->settings.greedy) {
    QuorlPrintVersionInfo("QGREEDY", html, file);
    fputc('\n', file);
    QgreedyPrintReference(html, 90, file);
  } else if (info->program == "qdomain" || info->program == "rpstquorln") {
    QuorlPrintVersionInfo("QDOMAIN", html, file);
  } else {
    QuorlPrintVersionInfo(info->program.c_str(), html, file);
    fputc('\n', file);
    QuorlPrintReference(html, 90, file);
  }
  const int32_t adjustment = info->options->ext_options->composition_mode;
  if (adjustment == 1) {
    CBStatisticsPrintReference(html, 90, true, false, file);
  } else if (adjustment > 1) {
    CAdjustmentPrintReference(html, 90, file);
  }
  fputc('\n', file);
}

// Called before the header and before every batch; the first call for a text view does the work,
// and a filled `header` ends the later ones. The HTML setting is baked into the text, so a change
// after that has no effect on it.
void make_common_lines(QuorlFormattingInfo* info) {
  if (!is_text(info->view) || !info->header.empty()) return;
  info->header = printed([=](std::FILE* file) { print_references(info, file); });
  if (!info->has_database) return;
  info->database_lines = printed([=](std::FILE* file) {
    PrintDbInformation(info->database.c_str(), Quorl_SubjectIsProtein(info->options->program), 70,
                       file, info->settings.html);
  });
}

void write_database(const QuorlFormattingInfo* info, std::FILE* file) {
  write(info->database_lines, file);
  fputs(kSearchingDone, file);
}

// The masks of one query, cut out of the list of all queries' masks as long as this lives.
class QueryMasks {
 public:
  // They come first in `*from`, which is in the queries' order, and are left out of it.
  QueryMasks(const ValNode** from, const SeqId* query) {
    // Compares by the sequence id of the mask's location, so all locations of one query must stand
    // next to each other in the list.
    auto is_of_query = [query](const ValNode& mask) {
      return SeqIdMatch(SeqLocId(record_of<SeqLoc>(&mask)), query);
    };
    // The next mask may belong to a later query. Then this query has none, and `*from` stays where
    // it is for the one that follows.
    if (!*from || !is_of_query(**from)) return;
    first_ = *from;
    // The list is really cut here, although it came in as const. With masks a and b of this query
    // and c of the next, get() gives a and b, and `*from` becomes c. Until the destructor joins b
    // and c again, anyone who walks the list from a stops at b.
    last_ = const_cast<ValNode*>(first_);
    while (last_->next && is_of_query(*last_->next)) last_ = last_->next;
    *from = rest_ = std::exchange(last_->next, nullptr);
  }
  ~QueryMasks() {
    // Each object restores only the link behind its own last mask, so several may go in any order.
    // The mask nodes must still exist then.
    if (last_) last_->next = rest_;
  }
  QueryMasks(const QueryMasks&) = delete;
  QueryMasks& operator=(const QueryMasks&) = delete;
  const ValNode* get() const { return first_; }

 private:
  const ValNode* first_ = nullptr;
  ValNode* last_ = nullptr;
  ValNode* rest_ = nullptr;
};

// The queries of a batch that have not been reported yet.
struct Waiting {
  const SeqLoc* queries;
  const ValNode* masks;
  int32_t number = 0;  // of the first query in its batch
};

// One query, taken from the front of those that wait.
struct ReportedQuery {
  // Takes the query off the front of `waiting` and moves that on. Members are set in the order of
  // their declaration, so `location` has to stay before `masks`, which reads it.
  explicit ReportedQuery(Waiting& waiting)
      : number(waiting.number++),
        location(waiting.queries),
        masks(&waiting.masks, SeqLocId(location)) {
    waiting.queries = waiting.queries->next;
  }

  const int32_t number;
  const SeqLoc* const location;
  const QueryMasks masks;
};

// Some subjects of a query, and what a report says of them.
struct Page {
  // A reference into HitPages::queries. write_pages compares its address to find out which pages
  // belong together.
  const ReportedQuery& query;
  int32_t before, count;  // subjects
  std::string descriptions = {};
  std::string alignments = {};
  std::vector<ErrorDescription> posts = {};
};

}  // namespace

// The queries are in a deque because pages refer to them: adding at its end or moving the whole
// deque leaves the elements where they are. They also can't be copied, as each has cut its masks
// out of the list. The mask list must outlive this object, whose end joins it again.
struct HitPages {
  std::deque<ReportedQuery> queries;
  std::vector<Page> pages;  // in the queries' order
};

namespace {

// Opens the databases once for all batches and threads of a report.
void open_subjects(QuorlFormattingInfo* info) {
  if (!info->has_database) return;
  const QuorlProgramNumber program = info->options->program;
  // Only subjects that get translated need a genetic code; for others it is 0.
  const int32_t code =
      Quorl_SubjectIsTranslated(program) ? info->options->db_options->genetic_code : 0;
  const SubjectAccess opened(info->database.c_str(), Quorl_SubjectIsNucleotide(program), code);
  // Made while `opened` lives, and without arguments, so the order of these two lines matters.
  // Threads enable the databases from here later, through ReportedSubjects.
  info->subjects.emplace();
}

// Lets a thread load the subjects of a report while it lives.
class ReportedSubjects {
 public:
  // Remembers whether there was anything to enable, so that the destructor disables only what this
  // object has enabled. A report without a database passes through untouched.
  explicit ReportedSubjects(const QuorlFormattingInfo* info) : enabled_(info->subjects) {
    if (enabled_) info->subjects->enable();
  }
  ~ReportedSubjects() {
    if (enabled_) ReadDBBioseqFetchDisable();
  }
  ReportedSubjects(const ReportedSubjects&) = delete;
  ReportedSubjects& operator=(const ReportedSubjects&) = delete;

 private:
  const bool enabled_;
};

// Formats the results of one batch.
class BatchReport {
 public:
  BatchReport(QuorlFormattingInfo* info, const Quorl_SummaryReturn* summary)
      : info_(info), summary_(summary) {
    bool subject_is_nucleotide;
    // Only the type is wanted here; the flag is filled because the function asks for it.
    align_type_ = GetOldAlignType(info->options->program, &subject_is_nucleotide);
  }

  void add_query(const ReportedQuery& query, SeqAlign* aligns) {
    // Reports with a file count their queries in print_head, the others below, so each query is
    // counted once on either way. The alignments stay the caller's, since several reports may be
    // given the same ones.
    if (info_->file) {
      print_query(query, aligns);
      return;
    }
    ++info_->queries_done;
    if (aligns) info_->nothing_found = false;
    if (info_->view == kViewXml) {
      write_xml(query, aligns);
    } else if (aligns) {
      write_alignments(aligns, align_type_, info_->stream);
    }
  }

  // Prints the queries that wait in all threads, some at a time: enough for each to have something
  // to do, few enough for their texts to stay in memory until they are written.
  void print_together(const BatchHits& hits, Waiting& waiting) const {
    constexpr size_t kPagesForEachThread = 8;
    const int32_t threads = info_->options->num_cpus;
    // Made in the calling thread, whose databases must be enabled by now; each worker then enables
    // them for itself and disables them when it is done.
    const EnabledDatabases databases;
    std::optional<HitPages> ready;  // written while the next ones are made
    while (waiting.queries) {
      HitPages next_pages;
      cut_pages(hits, waiting, threads * kPagesForEachThread, &next_pages);
      std::vector<Page>& pages = next_pages.pages;
      std::atomic<size_t> next = 0;
      ObjMgrSetHold();
      // At least one worker runs even if there are no pages, which happens when none of the
      // remaining queries has hits: worker 0 must still write the pages of the round before. The
      // others start on new pages meanwhile, and worker 0 joins them afterwards.
      run_workers(std::clamp(int32_t(pages.size()), 1, threads), [&](int32_t worker) {
        if (worker == 0 && ready) write_pages(*ready);
        databases.enable();
        {
          ReportedSequences sequences;
          // The shared counter gives each page to exactly one worker, whichever is free. Pages may
          // be finished in any order, as their places in the vector are fixed.
          for (size_t i; (i = next++) < pages.size();) make_page(hits, pages[i], sequences);
        }
        ReadDBBioseqFetchDisable();
      });
      ObjMgrClearHold();
      // By now worker 0 has written the old pages, so they can be replaced. The move keeps the
      // queries at their addresses, and with them the references in the pages.
      ready.emplace(std::move(next_pages));
    }
    // The last round has no successor to write its pages. `ready` has a value only if a query was
    // waiting at the start, which the caller must see to.
    write_pages(*ready);
  }

  // All pages of a batch, in this thread.
  std::shared_ptr<const HitPages> make_pages(const BatchHits& hits, Waiting waiting) const {
    auto made = std::make_shared<HitPages>();
    // Without a limit all queries are cut at once. `waiting` is a copy, so the caller's list
    // position doesn't move. Nothing here changes the report's counters; they move on when the
    // pages are written.
    cut_pages(hits, waiting, SIZE_MAX, made.get());
    const ReportedSubjects subjects(info_);
    ObjMgrSetHold();
    {
      ReportedSequences sequences;
      for (Page& page : made->pages) make_page(hits, page, sequences);
    }
    ObjMgrClearHold();
    return made;
  }
  void write_pages(const HitPages& made) const {
    auto page = made.pages.begin();
    for (const ReportedQuery& query : made.queries) {
      // Pages of a query stand next to each other. A query without hits has none, gets an empty
      // span and still has its head printed.
      const auto first = page;
      while (page != made.pages.end() && &page->query == &query) ++page;
      write_query(query, {first, page});
    }
    ObjMgrFreeCache(kAllLoaded);
  }

  // A chain of alignments for each occurrence of a pattern in the query.
  void print_pattern_hits(const ValNode* aligns, const SeqLoc* occurrences) {
    const ReportSettings& settings = info_->settings;
    ObjMgrSetHold();
    PrintDefLinesExtra(aligns, occurrences, info_->file, descriptions());
    const int32_t listed = settings.descriptions;
    // A negative number of descriptions sets no limit, so only the number of alignments counts;
    // otherwise the smaller of both does. With 10 descriptions and 25 alignments, 10 subjects are
    // shown.
    const int32_t most = listed < 0 ? settings.alignments : std::min(listed, settings.alignments);
    if (most > 0) {
      // Nothing reads this list. It stands outside the loop so that what the pruning returns lives
      // until the alignments have been shown.
      std::vector<QuorlPruneSapStruct> shown;
      for (const ValNode& node : each(aligns)) {
        shown.push_back(QuorlPruneHitsFromSeqAlign(record_of<SeqAlign>(&node), most));
      }
      ShowTextAlignFromAnnotExtra(aligns, occurrences, info_->file,
                                  {.options = info_->align_options,
                                   .matrix = matrix(),
                                   .score_lines = info_->view == kViewPairwise});
    }
    ObjMgrClearHold();
    ObjMgrFreeCache(kAllLoaded);
  }

 private:
  bool ungapped() const { return !info_->options->score_options->gapped; }
  bool shifts_frames() const { return info_->options->score_options->out_of_frame; }
  const DisplayMatrix* matrix() const {
    const QuorlSearchParameters* parameters = summary_->search_params;
    return display_matrix(parameters ? parameters->matrix : nullptr);
  }

  bool describes_subjects() const { return is_text(info_->view); }  // in a table above the hits
  // Can each subject be printed without the others?
  bool has_single_subjects() const {
    // Tabular lines and pairwise alignments can be cut anywhere between subjects. The other text
    // views, and alignments with shifted frames, need all subjects of the query at once.
    return !is_text(info_->view) || (info_->view == kViewPairwise && !shifts_frames());
  }

  void print_head(const ReportedQuery& reported, bool has_hits) const {
    // Counted before the first return, because plain tabular reports print no head but their
    // queries count too.
    ++info_->queries_done;
    const ReportSettings& settings = info_->settings;
    std::FILE* file = info_->file;
    if (info_->view == kViewTabular) return;
    const Owned<Bioseq, BioseqUnlock> query(BioseqLockById(SeqLocId(reported.location)));
    if (info_->view == kViewTabularComments) {
      PrintTabularOutputHeader(database_name(info_), query.get(), nullptr, info_->program.c_str(),
                               0, settings.believe_query, file);
    }
    if (!is_text(info_->view)) return;
    info_->begin_lines();
    // With a header for each query, the references come before the query and the database lines
    // behind it. Otherwise the database lines are written only by QUORL_PrintOutputHeader.
    if (settings.header_for_each_query) write(info_->header, file);
    AcknowledgeQuorlQuery(query.get(), 70, file, settings.believe_query, settings.html);
    if (settings.header_for_each_query) write_database(info_, file);
    if (!has_hits) {
      fputs(" ***** No hits found ******\n\n\n", file);
    } else {
      info_->end_lines();
    }
  }

  // For subjects behind the first `before` ones.
  DescriptionSettings descriptions(int32_t before = 0) const {
    // The limits hold for the whole query, so a page gets what the subjects before it have left
    // over. With 100 descriptions, 50 alignments and 75 subjects before, 25 may be described and 0
    // aligned. A negative number means no limit and is passed on as it is.
    const int32_t most = info_->settings.descriptions;
    return {.options = info_->description_options,
            .count = most < 0 ? most : std::max(most - before, 0),
            .aligned = std::max(info_->settings.alignments - before, 0)};
  }
  void print_alignments(const ReportedQuery& reported, SeqAlign* aligns, int32_t before,
                        ReportedSequences& sequences, std::FILE* file) const {
    // A page that crosses the limit is cut short: with 60 alignments and 50 subjects before, 10
    // are printed. Pages behind the limit stay empty.
    const int32_t most = info_->settings.alignments - before;
    if (most <= 0) return;
    if (!is_text(info_->view)) {
      QuorlPrintTabularResults(aligns, sequences.query(SeqLocId(reported.location)),
                               {.subjects = most, .believe_query = info_->settings.believe_query},
                               sequences, file);
      return;
    }
    // The namespace is needed, because the method of the same name would hide the function.
    quorl::print_alignments(aligns,
                            {.view = info_->view,
                             .options = info_->align_options,
                             .subjects = most,
                             .search_type = align_type_,
                             .shifts_frames = shifts_frames(),
                             .matrix = matrix(),
                             .masks = reported.masks.get()},
                            file);
  }

  void print_query(const ReportedQuery& query, SeqAlign* aligns) {
    print_head(query, aligns);
    if (!aligns) return;
    ObjMgrSetHold();
    if (describes_subjects()) PrintDefLinesFromSeqAlign(aligns, info_->file, descriptions());
    print_alignments(query, aligns, 0, sequences_, info_->file);
    // sequences_ is kept for the next query, so its locks are given up here, before the hold on
    // the object manager ends.
    sequences_.unlock();
    ObjMgrClearHold();
  }

  // Takes the next queries until there are enough pages.
  void cut_pages(const BatchHits& hits, Waiting& waiting, size_t enough, HitPages* cut) const {
    constexpr int32_t kSubjectsOnPage = 25;
    const int32_t most = has_single_subjects() ? kSubjectsOnPage : INT32_MAX;
    while (waiting.queries && cut->pages.size() < enough) {
      const ReportedQuery& query = cut->queries.emplace_back(waiting);
      int32_t left = hits.subject_count(query.number);
      // With 25 on a page, 60 subjects make pages of 25, 25 and 10, with 0, 25 and 50 before them.
      // `enough` is only checked between queries, so a query is never split over two calls, and
      // the last one may bring more pages than asked for.
      for (int32_t before = 0, count; left > 0; before += count, left -= count) {
        count = std::min(left, most);
        cut->pages.push_back({query, before, count});
      }
    }
  }
  void make_page(const BatchHits& hits, Page& page, ReportedSequences& sequences) const {
    // Messages that come up while the page is made are held and kept with it, so that write_query
    // can post them in the order of the queries and not of the threads.
    HeldPosts held;
    // Workers call take at the same time, for different pages and perhaps for the same query, so
    // the function behind it must allow that. The page owns what it gets and frees it once the
    // text is made.
    const Owned<SeqAlign, SeqAlignSetFree> aligns(
        hits.take(page.query.number, page.query.location, page.before, page.count));
    if (describes_subjects()) {
      page.descriptions = description_lines(aligns.get(), descriptions(page.before));
    }
    page.alignments = printed([&](std::FILE* file) {
      print_alignments(page.query, aligns.get(), page.before, sequences, file);
    });
    page.posts = held.take();
  }

  void write_query(const ReportedQuery& query, std::span<const Page> pages) const {
    std::string lines;
    for (const Page& page : pages) {
      // All messages of a query come out before its head, and the descriptions of its pages are
      // joined into one table above the alignments.
      for (const ErrorDescription& post : page.posts) post_again(post);
      lines += page.descriptions;
    }
    print_head(query, !pages.empty());
    if (!pages.empty() && describes_subjects()) {
      print_descriptions(lines, nullptr, info_->file, descriptions());
    }
    for (const Page& page : pages) write(page.alignments, info_->file);
  }

  void write_xml(const ReportedQuery& reported, const SeqAlign* aligns) {
    // Null if the XML output couldn't be started; the stream has been marked as failed then.
    if (!info_->xml) return;
    const Owned<Bioseq, BioseqUnlock> query(BioseqLockById(SeqLocId(reported.location)));
    // One entry for each query of the batch, found by its number there. The iteration is numbered
    // by queries_done instead, which goes on over all batches and was raised just before, so that
    // it starts at 1.
    const QuorlQuerySpace* spaces = summary_->query_spaces;
    MQXMLWriteIteration(info_->xml, {.number = info_->queries_done,
                                     .query = query.get(),
                                     .aligns = aligns,
                                     .masks = reported.masks.get(),
                                     .matrix = matrix(),
                                     .message = aligns ? nullptr : "No hits found",
                                     .summary = summary_,
                                     .space = spaces ? spaces + reported.number : nullptr,
                                     .ungapped = ungapped()});
  }

  QuorlFormattingInfo* info_;
  const Quorl_SummaryReturn* summary_;
  uint8_t align_type_ = 0;
  ReportedSequences sequences_;
};

// Where the pattern is in the query, and how often a database of this size has it.
void print_occurrences(const SPHIQueryInfo* pattern, const Quorl_SummaryReturn* summary,
                       std::FILE* file) {
  const QuorlSearchParameters* parameters = summary->search_params;
  const auto length = double(summary->db_stats->eff_dblength);
  fprintf(file, "\n%d occurrence(s) of pattern in query\n", pattern->count);
  for (int32_t i = 0; i < pattern->count; ++i) {
    // Offsets count from 0 and printed positions from 1, so offset 9 is shown as position 10.
    fprintf(file, "\n pattern %s\n at position %d of query sequence\n", parameters->pattern,
            pattern->occurrences[i].offset + 1);
    fprintf(file, "effective database length=%.1e\n", length);
    fprintf(file, " pattern probability=%.1e\nlengthXprobability=%.1e\n", pattern->probability,
            length * pattern->probability);
  }
  fprintf(file, "\nNumber of occurrences of pattern in the database is %lld\n",
          (long long)(summary->diagnostics->ungapped_stats->lookup_hits));
  fprintf(file,
          "WARNING: There may be more matching sequences with e-values below the threshold of %f\n",
          parameters->expect);
}

}  // namespace

int16_t QuorlFormattingInfoNew(int32_t view, const SQuorlOptions* options, const char* program,
                               const char* database, const char* output_file,
                               QuorlFormattingInfo** out) {
  // `*out` is set only on success; after -1 it still has its former value.
  if (!output_file || !out || !options || view < kViewPairwise || view > kViewAsnBinary) return -1;
  const bool translated = Quorl_QueryIsTranslated(options->program);
  // Among the text views, a translated query can only have the pairwise one. Views that aren't
  // text are not restricted here.
  if (translated && is_text(view) && view != kViewPairwise) {
    post_error("report", SEV_FATAL, 1, 0,
               "This alignment view option is not supported for quorlx or tquorlx");
    return -1;
  }
  auto info = std::make_unique<QuorlFormattingInfo>();
  info->options = options;
  info->program = program ? program : "";
  info->database = database ? database : "";
  // Kept apart from the name, so that a null database differs from one with an empty name.
  info->has_database = database != nullptr;
  info->view = view;
  info->align_options = alignment_options(view);
  if (!options->score_options->gapped) info->description_options |= kShowSegmentCount;
  if (!info->open(view, output_file)) {
    post_error("report", SEV_WARNING, 0, 0, "Unable to open output file %s:", output_file);
    return -1;
  }
  open_subjects(info.get());
  *out = info.release();
  return 0;
}

int16_t QuorlFormattingInfoNewBasic(int32_t view, const QUORL_SummaryOptions& settings,
                                    const SeqLoc* query, const char* output_file,
                                    SQuorlOptions** options_out, QuorlFormattingInfo** out) {
  // Needed only for the call below and freed on return; messages in it don't reach the caller.
  const Owned<Quorl_SummaryReturn, Quorl_SummaryReturnFree> messages(Quorl_SummaryReturnNew());
  const char* program = nullptr;
  const int16_t status =
      Quorl_SearchOptionsFromSummaryOptions(settings, query, messages.get(), options_out, &program);
  if (status != 0) return status;
  // The new report keeps pointing to `*options_out`, so the caller must not free the options
  // before it. They have been handed out even if this call fails.
  return QuorlFormattingInfoNew(view, *options_out, program, nullptr, output_file, out);
}

void QuorlFormattingInfoSetUpOptions(QuorlFormattingInfo* info, const ReportSettings& settings) {
  info->settings = settings;
  if (settings.html && is_text(info->view)) info->page_title = kPageTitle;
  // Bits are only added to those that the view and the gapped option have set. A second call
  // without HTML would not take the bit away again.
  for (uint32_t* word : {&info->align_options, &info->description_options}) {
    if (settings.html) *word |= kHtml;
    if (settings.show_kx) *word |= kShowKx;
  }
}

bool QuorlFormattingInfoFree(QuorlFormattingInfo* info) {
  if (!info) return true;
  // The XML writer was made on the report's stream, so it is finished before close(), whose result
  // tells the caller whether the output was written.
  PSIXmlReset(info->xml);
  const bool written = info->close();
  delete info;
  return written;
}

BatchHits hits_in(SQuorlSeqalignArray* aligns) {
  // Counts a query with alignments as one subject, however many it has. So cut_pages makes one
  // page of it, and take may ignore the range and hand over the whole chain. Taking leaves null in
  // the array: the new owner alone frees the chain, and the count is 0 from then on. The array
  // must outlive the result.
  return {.subject_count = [=](int32_t number) { return int32_t(aligns && aligns->array[number]); },
          .take = [=](int32_t number, const SeqLoc*, int32_t,
                      int32_t) { return std::exchange(aligns->array[number], nullptr); }};
}

std::shared_ptr<const HitPages> make_hit_pages(const BatchHits& hits, const SeqLoc* queries,
                                               const ValNode* masks, QuorlFormattingInfo* report,
                                               const Quorl_SummaryReturn* summary) {
  constexpr int32_t kMostSubjects = 1000;  // whose texts may wait; lines are shorter than hits
  if (!report->file) return nullptr;
  int32_t number = 0, subjects = 0;
  // Only counts, takes nothing. If the answer is null, the hits are all still there for
  // QUORL_FormatResults to format without pages.
  for (const SeqLoc* query = queries; query; query = query->next) {
    subjects += hits.subject_count(number++);
  }
  if (is_text(report->view) && subjects > kMostSubjects) return nullptr;
  return BatchReport(report, summary).make_pages(hits, {queries, masks});
}

int16_t QUORL_FormatResults(const BatchHits& hits, const SeqLoc* queries, const ValNode* masks,
                            std::span<QuorlFormattingInfo* const> reports,
                            const Quorl_SummaryReturn* summary, const HitPages* pages) {
  std::deque<BatchReport> parts;  // of this batch, one for each report
  for (QuorlFormattingInfo* info : reports) {
    if (info->view == kViewXml && !info->xml) {
      // Made with the first batch and used for all later ones. On failure the stream is marked,
      // and write_xml passes over the queries.
      info->xml =
          PSIXmlInit(info->stream, {info->program.c_str(), database_name(info), queries, summary});
      if (!info->xml) info->stream->failed = true;
    }
    make_common_lines(info);
    parts.emplace_back(info, summary);
    if (info->options->score_options->out_of_frame) {
      post_error("report", SEV_WARNING, 0, 0,
                 "Out-of-frame option selected, Expect values are only approximate and calculated "
                 "not assuming out-of-frame alignments");
    }
  }
  // The texts are ready and their hits already taken, so neither hits nor databases are touched.
  // Pages belong to the first report alone, the one that they must have been made for.
  if (pages) {
    parts[0].write_pages(*pages);
    return 0;
  }
  // The databases of the first report serve all of them, so `reports` must not be empty.
  const ReportedSubjects subjects(reports[0]);
  const bool only_lines = reports.size() == 1 && reports[0]->file;
  Waiting waiting{queries, masks};
  while (waiting.queries) {
    // Else other batches give the threads enough to do.
    const int32_t threads = reports[0]->options->num_cpus;
    if (only_lines && threads > 1 && idle_workers() >= threads) {
      // Takes all queries that wait, so the loop ends after it.
      parts[0].print_together(hits, waiting);
      continue;
    }
    const ReportedQuery query(waiting);
    const int32_t subjects = hits.subject_count(query.number);
    // Taken once and shown to every report in turn, then freed at the end of the round. A query
    // without subjects gets null, which the reports take as no hits.
    const Owned<SeqAlign, SeqAlignSetFree> aligns(
        subjects > 0 ? hits.take(query.number, query.location, 0, subjects) : nullptr);
    for (BatchReport& part : parts) {
      part.add_query(query, aligns.get());
      ObjMgrFreeCache(kAllLoaded);
    }
  }
  for (QuorlFormattingInfo* info : reports) {
    // nothing_found covers all batches of the report so far, not just this one. The iteration
    // written here has no query.
    if (info->xml && info->nothing_found) {
      MQXMLWriteIteration(info->xml,
                          {.summary = summary, .ungapped = !info->options->score_options->gapped});
    }
  }
  return 0;
}

int16_t PHIQuorlFormatResults(const ValNode* results, const SeqLoc* query,
                              QuorlFormattingInfo* info, const Quorl_SummaryReturn* summary) {
  if (!results || !query || !info || !info->file || !summary || !summary->pattern_info) return -1;
  const SPHIQueryInfo* pattern = summary->pattern_info;
  info->begin_lines();
  print_occurrences(pattern, summary, info->file);
  info->end_lines();
  // Occurrences without hits have no node in the results.
  ListBuilder<ValNodeFree> aligns;
  ListBuilder<SeqLocSetFree> occurrences;
  for (int32_t i = 0; i < pattern->count; ++i) {
    // Nodes carry the number of their occurrence, from 1 on, and must be in ascending order. With
    // three occurrences and nodes 1 and 3, `aligns` gets a hit, a null and a hit, so that it stays
    // in step with `occurrences`.
    const bool has_hits = results && results->choice == uint8_t(i + 1);
    aligns.add(0, has_hits ? results->data.pointer_value : nullptr);
    if (has_hits) results = results->next;
    const auto& [offset, length] = pattern->occurrences[i];
    // The offset counts from the start of the query's location, and the end is inclusive: start
    // 100, offset 9 and length 4 give 109 to 112.
    const int32_t from = SeqLocStart(query) + offset;
    occurrences.append(SeqLocIntNew(from, from + length - 1, STRAND_UNKNOWN, SeqLocId(query)));
  }
  const ReportedSubjects subjects(info);
  BatchReport(info, summary).print_pattern_hits(aligns.head(), occurrences.head());
  return 0;
}

int16_t QUORL_PrintOutputHeader(QuorlFormattingInfo* info) {
  if (!info) return -1;
  if (!is_text(info->view)) return 0;
  make_common_lines(info);
  info->begin_lines();
  write(info->header, info->file);
  // With a header for each query, print_head writes these lines behind every query instead.
  if (!info->settings.header_for_each_query) write_database(info, info->file);
  return 0;
}

int16_t Quorl_PrintOutputFooter(QuorlFormattingInfo* info, const Quorl_SummaryReturn* summary) {
  if (!info || !summary) return -1;
  if (!is_text(info->view)) return 0;
  std::FILE* file = info->file;
  const QuorlProgramNumber program = info->options->program;
  info->begin_lines();
  if (info->has_database) {
    const OwnedReadDB database(readdb_new(info->database.c_str(), Quorl_SubjectIsProtein(program)));
    TxDfDbInfo* blocks = Quorl_GetDbInfo(database.get());
    for (const TxDfDbInfo& block : each(blocks))
      PrintDbReport(&block, 70, file, info->settings.html);
    TxDfDbInfoDestruct(blocks);
  }
  if (const QuorlKAParameters* plain = summary->ka_params) {
    PrintKAParameters(plain->lambda, plain->k, plain->h, 70, file, false);
  }
  const QuorlKAParameters* gapped = summary->ka_params_gap;
  // The gapped parameters may be there although the search was ungapped, so the search's own flag
  // decides too. Programs without a pattern pass 0 for `c`.
  if (gapped && summary->search_params && summary->search_params->gapped_search) {
    PrintKAParametersExtra(gapped->lambda, gapped->k, gapped->h,
                           Quorl_ProgramIsPhiQuorl(program) ? gapped->c : 0, 70, file, true);
  }
  const Owned<char> parameters(Quorl_GetParametersBuffer(program, summary));
  PrintTildeSepLines(parameters.get(), 70, file);
  return 0;
}

int16_t QuorlPrintLogReport(const QuorlFormattingInfo* info) {
  // Only text views have this line; for others the result is -1, while the header and footer
  // functions return 0 for them.
  if (!info || !is_text(info->view)) return -1;
  return QuorlPrintLogReport(info->file, info->queries_done);
}

int16_t QuorlPrintLogReport(std::FILE* file, int32_t queries) {
  if (!file) return -1;
  fprintf(file, "#Qgreedy run finished, processed %ld queries\n", long(queries));
  return 0;
}

// The number goes to the alignment writers as the kind of search, so it must not change for a
// program. Programs that aren't listed get 0, but the flag is set for them too.
uint8_t GetOldAlignType(QuorlProgramNumber program, bool* subject_is_nucleotide) {
  *subject_is_nucleotide = Quorl_SubjectIsNucleotide(program);
  switch (program) {
    case kQuorlp:
    case kPsiQuorl:
    case kQdomain:
    case kPhiQuorlp:
      return 2;
    case kQuorln:
    case kPhiQuorln:
      return 1;
    case kQuorlx:
    case kRpsTquorln:
      return 3;
    case kTquorln:
    case kPsiTquorln:
      return 4;
    case kTquorlx:
      return 5;
    default:
      return 0;
  }
}

}  // namespace quorl
