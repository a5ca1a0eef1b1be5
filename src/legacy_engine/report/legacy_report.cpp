#include "legacy_engine/report/legacy_report.h"

#include <algorithm>
#include <memory>
#include <string>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/program_names.h"
#include "legacy_engine/front/engine.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/load_cache.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/held_posts.h"
#include "runtime/files/printed.h"
#include "runtime/record.h"
#include "runtime/threads/workers.h"
#include "search_api/report/report_options.h"
#include "search_api/report/report_text.h"
#include "search_api/report/subject_pruning.h"
#include "search_api/report/tabular_report.h"
#include "search_api/report/xml_report.h"
#include "search_api/search_summary.h"
#include "seqaccess/locations/seqloc.h"
#include "seqdb/fetch_procedure.h"

namespace quorl {

namespace {

// The options and statistics of a search as the writers of XML know them.
class Summary {
 public:
  explicit Summary(const QUORL_OptionsBlk& options) {
    parameters_.gapped_search = options.gapped;
    parameters_.gap_open = options.gap_open_cost;
    parameters_.gap_extension = options.gap_extend_cost;
    parameters_.filter_string = options.filter_spec;
    parameters_.matrix = options.matrix_name;
    parameters_.expect = reported_evalue(options);
    parameters_.match = options.match_score;
    parameters_.mismatch = options.mismatch_score;
    summary_.search_params = &parameters_;
  }
  Summary(const QUORL_OptionsBlk& options, const QuorlOtherReturns& returns) : Summary(options) {
    for (const TxDfDbInfo& database : each(returns.databases.get())) {
      statistics_.dbnum += database.number_seqs;
      statistics_.dblength += database.total_length;
      if (database.subset) break;  // of those behind it
    }
    statistics_.length_adjustment = returns.length_adjustment;
    statistics_.eff_searchsp = int64_t(returns.search_space);
    summary_.db_stats = &statistics_;
    summary_.ka_params = set(returns.ungapped, &ungapped_);
    summary_.ka_params_gap = set(returns.gapped, &gapped_);
  }
  Summary(const Summary&) = delete;
  Summary& operator=(const Summary&) = delete;
  const Quorl_SummaryReturn* get() const { return &summary_; }

 private:
  static QuorlKAParameters* set(const std::optional<Quorl_KarlinBlk>& block,
                                QuorlKAParameters* parameters) {
    if (!block) return nullptr;
    *parameters = {block->Lambda, block->K, block->H, 0};
    return parameters;
  }

  Quorl_SummaryReturn summary_ = {};
  QuorlSearchParameters parameters_ = {};
  QuorlDatabaseStats statistics_ = {};
  QuorlKAParameters ungapped_ = {}, gapped_ = {};
};

// Displays know a search by the number of its program.
uint8_t search_type(uint8_t program) {
  if (program == kLegacyPsitquorln) return kLegacyTquorln;
  return program;
}

bool open(ReportOutput& output, int32_t view, const char* name) {
  if (!name || output.open(view, name)) return true;
  post_error("report", SEV_FATAL, 1, 0, "quorl: Unable to open output file %s\n", name);
  return false;
}

// The alignments with the first subjects, in chains with so many subjects each. They share what
// they hold with the old chain.
std::vector<std::vector<SeqAlign>> cut_in_pages(const SeqAlign* aligns, int32_t subjects,
                                                int32_t subjects_on_page) {
  std::vector<std::vector<SeqAlign>> pages;
  int32_t count = 0;
  const SeqAlign* previous = nullptr;
  for (const SeqAlign& align : each(aligns)) {
    if (!previous || !same_subject(previous, &align)) {
      if (count == subjects) break;
      if (count++ % subjects_on_page == 0) pages.emplace_back();
    }
    pages.back().push_back(align);
    previous = &align;
  }
  for (std::vector<SeqAlign>& page : pages) {
    for (size_t i = 0; i + 1 < page.size(); ++i) page[i].next = &page[i + 1];
    page.back().next = nullptr;
  }
  return pages;
}

}  // namespace

LegacyReport::LegacyReport(const LegacyReportSettings& settings)
    : settings_(settings), program_(QuorlGetProgramNumber(settings.program)) {
  description_options_ = ungapped() ? uint32_t{kShowSegmentCount} : 0;
  alignment_options_ = quorl::alignment_options(settings.view);
  for (uint32_t* word : {&alignment_options_, &description_options_}) {
    if (settings.html) *word |= kHtml;
    if (settings.show_kx) *word |= kShowKx;
  }
}

LegacyReport::~LegacyReport() { close(); }

bool LegacyReport::ungapped() const {
  return !settings_.options->gapped || program_ == kLegacyTquorlx;
}

bool LegacyReport::open(const char* name, const char* asn_name) {
  const bool translated = translates_subject(program_);
  subjects_.emplace(settings_.database, translated || program_ == kLegacyQuorln,
                    translated ? settings_.options->subject_gencode : 0);
  if (settings_.database) databases_.emplace();
  if (settings_.html && quorl::is_text(settings_.view)) output_.page_title = settings_.page_title;
  return quorl::open(output_, settings_.view, name) &&
         quorl::open(records_, kViewAsnText, asn_name);
}

bool LegacyReport::close() {
  end_document();
  const bool written = output_.close();
  return records_.close() && written;
}

QuorlTickCallback LegacyReport::begin_search(bool is_done) {
  if (!is_text()) return {};
  begin_lines();
  fputs("Searching", output_.file);
  if (!is_done) fflush(output_.file);
  return [file = output_.file, is_done](int32_t, int32_t) {
    fputc('.', file);
    if (!is_done) fflush(file);
    return 0;
  };
}

void LegacyReport::end_search(const char* text) const {
  if (is_text()) fputs(text, output_.file);
}

void LegacyReport::add(std::span<const LegacyHits> queries) {
  for (const LegacyHits& hits : queries) write_records(hits);
  if (is_text()) {
    print(parts_of(queries));
  } else if (output_.file) {
    for (const LegacyHits& hits : queries) print_table(hits, sequences_, output_.file);
    sequences_.unlock();
  }
  ObjMgrFreeCache(kAllLoaded);
}

std::vector<LegacyReport::Text> LegacyReport::make_ahead(
    std::span<const LegacyHits> queries) const {
  constexpr ptrdiff_t kMostAlignments = 1000;  // a line of a table is shorter than its alignment
  ptrdiff_t alignments = 0;
  for (const LegacyHits& hits : queries) alignments += std::ranges::distance(each(hits.aligns));
  if (!output_.file || records_.stream || (is_text() && alignments > kMostAlignments)) return {};
  std::vector<Text> texts(queries.size());
  ObjMgrSetHold();
  databases_->enable();
  {
    ReportedSequences sequences;
    for (size_t i = 0; i < texts.size(); ++i) {
      HeldPosts posts;
      texts[i].letters = printed([&](std::FILE* file) {
        if (!is_text()) return print_table(queries[i], sequences, file);
        for (const auto& part : parts_of(queries.subspan(i, 1))) part(file);
      });
      texts[i].posts = posts.take();
    }
  }
  ReadDBBioseqFetchDisable();
  ObjMgrClearHold();
  return texts;
}

void LegacyReport::add(const Text& made_ahead) {
  print({&made_ahead, 1});
  ObjMgrFreeCache(kAllLoaded);
}

LegacyReport::Parts LegacyReport::parts_of(std::span<const LegacyHits> queries) const {
  Parts parts;
  for (const LegacyHits& hits : queries) {
    if (!settings_.database) continue;  // a single subject needs no table
    if (!hits.aligns) {
      parts.push_back([this](std::FILE* file) { write_no_hits(file); });
    } else {
      parts.push_back([this, &hits](std::FILE* file) {
        PrintDefLinesFromSeqAlign(hits.aligns, file, descriptions());
      });
    }
  }
  for (const LegacyHits& hits : queries) {
    if (hits.aligns) add_alignments(hits, &parts);
  }
  return parts;
}

void LegacyReport::print_table(const LegacyHits& hits, ReportedSequences& sequences,
                               std::FILE* file) const {
  if (settings_.view == kViewTabularComments) {
    PrintTabularOutputHeader(settings_.database, hits.query, nullptr, settings_.program, hits.round,
                             settings_.believe_query, file);
  }
  QuorlPrintTabularResults(
      hits.aligns, hits.query,
      {.subjects = settings_.alignments, .believe_query = settings_.believe_query}, sequences,
      file);
}

// What isn't lines.
void LegacyReport::write_records(const LegacyHits& hits) {
  if (hits.aligns) {
    const uint8_t type = search_type(program_);
    if (records_.stream) write_alignments(hits.aligns, type, records_.stream);
    if (output_.stream && settings_.view != kViewXml) {
      write_alignments(hits.aligns, type, output_.stream);
    }
  }
  if (settings_.view == kViewXml) write_iteration(hits);
}

void LegacyReport::write_no_hits(std::FILE* file) const {
  fputs(preformatted("\n\n ***** No hits found ******\n\n", settings_.html).c_str(), file);
}

void LegacyReport::add_no_hits(const LegacyHits& query) {
  output_.end_lines();
  if (is_text()) write_no_hits(output_.file);
  if (settings_.view == kViewXml) write_iteration(query);
}

size_t LegacyReport::most_together() const {
  const int32_t threads = settings_.options->thread_count;
  return threads < 2 || !settings_.database ? 0 : size_t{32} * static_cast<size_t>(threads);
}

void LegacyReport::print(const Parts& parts) {
  const size_t most = most_together();
  output_.end_lines();
  ObjMgrSetHold();
  if (most == 0) {
    for (const auto& part : parts) part(output_.file);
  } else {
    for (size_t first = 0; first < parts.size(); first += most) {
      print(make_texts(std::span(parts).subspan(first, std::min(most, parts.size() - first))));
    }
  }
  ObjMgrClearHold();
}

std::vector<LegacyReport::Text> LegacyReport::make_texts(
    std::span<const Parts::value_type> parts) const {
  std::vector<Text> texts(parts.size());
  share_work(settings_.options->thread_count, parts.size(), [&](size_t i) {
    HeldPosts posts;
    databases_->enable();
    texts[i].letters = printed(parts[i]);
    ReadDBBioseqFetchDisable();
    texts[i].posts = posts.take();
  });
  return texts;
}

void LegacyReport::print(std::span<const Text> texts) {
  output_.end_lines();
  for (const auto& [letters, posts] : texts) {
    post_again(posts);
    std::fwrite(letters.data(), 1, letters.size(), output_.file);
  }
}

DescriptionSettings LegacyReport::descriptions() const {
  return {.options = description_options_,
          .count = settings_.descriptions,
          .aligned = std::max(settings_.alignments, 0)};
}

void LegacyReport::add_alignments(const LegacyHits& hits, Parts* parts) const {
  struct Shown {
    std::vector<std::vector<SeqAlign>> pages;
    std::unique_ptr<DisplayMatrix> matrix;
  };
  const bool shifts_frames = settings_.options->frame_shift_alignment;
  const bool has_single_subjects = settings_.view == kViewPairwise && !shifts_frames;
  const int32_t subjects = std::max(settings_.alignments, 0);
  const auto shown = std::make_shared<Shown>();
  constexpr int32_t kSubjectsOnPage = 16;
  shown->pages =
      cut_in_pages(hits.aligns, subjects, has_single_subjects ? kSubjectsOnPage : INT32_MAX);
  if (hits.returns) shown->matrix = QuorlMatrixToTxMatrix(hits.returns->matrix);
  for (std::vector<SeqAlign>& page : shown->pages) {
    const AlignmentText text = {.view = settings_.view,
                                .options = alignment_options_,
                                .subjects = subjects,
                                .search_type = search_type(program_),
                                .shifts_frames = shifts_frames,
                                .matrix = shown->matrix.get(),
                                .masks = hits.masks};
    parts->push_back([shown, text, aligns = page.data()](std::FILE* file) {
      print_alignments(aligns, text, file);
    });
  }
}

void LegacyReport::print_statistics(const QuorlOtherReturns& returns, double pattern_constant) {
  if (!is_text()) return;
  begin_lines();
  std::FILE* file = output_.file;
  for (const TxDfDbInfo& database : each(returns.databases.get())) {
    PrintDbReport(&database, 70, file, settings_.html);
  }
  if (returns.ungapped && pattern_constant == 0) {
    PrintKAParameters(returns.ungapped->Lambda, returns.ungapped->K, returns.ungapped->H, 70, file,
                      false);
  }
  if (returns.gapped) {
    PrintKAParametersExtra(returns.gapped->Lambda, returns.gapped->K, returns.gapped->H,
                           pattern_constant, 70, file, settings_.marks_gapped);
  }
  PrintTildeSepLines(returns.parameters.c_str(), 70, file);
}

void LegacyReport::print_rule() {
  output_.end_lines();
  if (settings_.html && is_text()) fputs("<P><HR><BR>\n", output_.file);
}

void LegacyReport::write_iteration(const LegacyHits& hits) {
  if (!output_.stream) return;
  const QUORL_OptionsBlk& options = *settings_.options;
  if (!xml_) {
    const Owned<SeqLoc, SeqLocFree> query(whole_location(SeqIdFindBest(hits.query->id, SEQID_KX)));
    const Summary summary(options);
    xml_ = PSIXmlInit(output_.stream,
                      {.program = settings_.xml_program ? settings_.xml_program : settings_.program,
                       .database = settings_.database,
                       .query = query.get(),
                       .summary = summary.get(),
                       .inclusion_evalue = options.inclusion_evalue});
    if (!xml_) {
      output_.stream->failed = true;
      return;
    }
  }
  std::unique_ptr<DisplayMatrix> matrix;
  if (hits.returns) matrix = QuorlMatrixToTxMatrix(hits.returns->matrix);
  XmlIteration iteration{.number = std::max({hits.round, hits.query_number, 1}),
                         .query = hits.query_number > 0 ? hits.query : nullptr,
                         .aligns = hits.aligns,
                         .masks = hits.masks,
                         .matrix = matrix.get(),
                         .message = hits.message,
                         .ungapped = ungapped()};
  if (!iteration.message && !hits.aligns) iteration.message = "No hits found";
  std::optional<Summary> summary;
  if (hits.returns) iteration.summary = summary.emplace(options, *hits.returns).get();
  MQXMLWriteIteration(xml_, iteration);
}

void LegacyReport::end_document(const QuorlOtherReturns* totals) {
  if (!xml_) return;
  std::optional<Summary> summary;
  if (totals) summary.emplace(*settings_.options, *totals);
  MQXMLClose(std::exchange(xml_, nullptr), summary ? summary->get() : nullptr, ungapped());
  AsnIoReset(output_.stream);
}

}  // namespace quorl
