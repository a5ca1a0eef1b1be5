#include "apps/qgreedy/legacy_search.h"

#include <algorithm>
#include <cstdio>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "apps/qgreedy/endpoint_records.h"
#include "apps/qgreedy/greedy_arguments.h"
#include "apps/qgreedy/legacy_options.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/greedy/hit_lines.h"
#include "legacy_engine/greedy/masked_output.h"
#include "legacy_engine/report/legacy_report.h"
#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "search_api/mask_locations.h"
#include "search_api/query_reader.h"
#include "search_api/report/report_text.h"
#include "search_api/report/tabular_report.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/location_records.h"
#include "seqdb/info_report.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

int16_t stop(const std::string& message) {
  post_error("qgreedy", SEV_FATAL, 1, 0, "%s", message.c_str());
  return 1;
}

// The queries that are searched together.
class Batch {
 public:
  // Empty at the end of the file.
  Batch(std::FILE* file, const QueryBatchOptions& options, int32_t* next_query) {
    ValNode* masks = nullptr;
    QUORL_GetQuerySeqLoc(file, options, next_query, &locations_,
                         integer(kArgLowerCase) ? &masks : nullptr);
    for (const SeqLoc& location : each(locations_)) {
      queries_.push_back(BioseqLockById(SeqLocId(&location)));
    }
    for (ValNode& mask : each(masks)) {
      lower_case_.append(static_cast<SeqLoc*>(std::exchange(mask.data.pointer_value, nullptr)));
    }
    Quorl_ValNodeMaskListFree(masks);
  }
  ~Batch() {
    for (Bioseq* query : queries_) BioseqUnlock(query);
    FreeSeqLocSetComponents(locations_);
    SeqLocSetFree(locations_);
  }
  Batch(const Batch&) = delete;
  Batch& operator=(const Batch&) = delete;

  const std::vector<Bioseq*>& queries() const { return queries_; }
  SeqLoc* lower_case() const { return lower_case_.head(); }

 private:
  SeqLoc* locations_ = nullptr;
  std::vector<Bioseq*> queries_;
  ListBuilder<SeqLocSetFree, SeqLoc> lower_case_;
};

// The run of the program: options, outputs and the batches of queries.
class LegacyRun {
 public:
  explicit LegacyRun(std::FILE* queries)
      : queries_(queries),
        options_(legacy_options()),
        report_({.program = "quorln",
                 .options = options_.get(),
                 .database = text(kArgDatabase),
                 .view = view(),
                 .descriptions = integer(kArgDescriptions),
                 .alignments = integer(kArgAlignments),
                 .html = integer(kArgHtml) != 0,
                 .show_kx = integer(kArgShowKx) != 0,
                 .believe_query = believes_ids()}) {}

  int16_t run() {
    if (!report_.open(text(kArgOutput), writes_lines() ? nullptr : text(kArgAsnOutput))) return 1;
    if (!print_head()) return 1;
    const QueryBatchOptions batches = {.nucleotide = true,
                                       .letters = integer(kArgBatchLetters),
                                       .believe_query = believes_ids(),
                                       .genetic_code = options_->query_gencode};
    open_masked_output();
    int32_t next_query = 1;
    int32_t count = 0;
    bool complete = true;
    while (complete) {
      const Batch batch(queries_, batches, &next_query);
      if (batch.queries().empty()) break;
      count += int32_t(batch.queries().size());
      complete = search(batch);
      options_->query_from = 0;  // the range is that of the first query
      options_->query_to = -1;
    }
    if (count == 0) post_error("qgreedy", SEV_WARNING, 1, 0, "No queries in %s", text(kArgQuery));
    report_.end_document(returns_.get());
    report_.print_html("</PRE>\n</BODY>\n</HTML>\n");
    if (integer(kArgLog) && report_.is_text()) {
      fprintf(report_.file(), "Qgreedy run finished, processed %d queries\n", count);
    }
    const bool masked_written = !masked_ || Qel_FileClose(masked_);
    return report_.close() && masked_written && complete && !failed_ ? 0 : 1;
  }

 private:
  // Lines of hits, in place of a report.
  static bool writes_lines() {
    const int32_t kind = integer(kArgOutputKind);
    return kind == kOutputEndpoints || kind == kOutputSegments || kind == kOutputTabular;
  }
  static int32_t view() {
    if (writes_lines()) return kViewTabular;
    return integer(kArgOutputKind) == kOutputAsnBinary ? int32_t{kViewAsnBinary}
                                                       : integer(kArgView);
  }
  static bool believes_ids() { return writes_lines() || integer(kArgBelieveQuery); }

  bool print_head() const {
    if (!report_.is_text()) return true;
    std::FILE* file = report_.file();
    const bool html = integer(kArgHtml);
    report_.print_html(
        "<HTML>\n<TITLE>QGREEDY Search Results</TITLE>\n"
        "<BODY BGCOLOR=\"#FFFFFF\" LINK=\"#0000FF\" VLINK=\"#660099\" ALINK=\"#660099\">\n<PRE>\n");
    QuorlPrintVersionInfo("qgreedy", html, file);
    fputc('\n', file);
    QgreedyPrintReference(html, 90, file);
    fputc('\n', file);
    return PrintDbInformation(text(kArgDatabase), false, 70, file, html);
  }

  void open_masked_output() {
    if (!text(kArgMaskedQuery) || writes_lines()) return;
    masked_ = Qel_FileOpen(text(kArgMaskedQuery), "w");
    if (masked_) return;
    post_error("qgreedy", SEV_WARNING, 1, 0, "Unable to open file %s for masked query\n",
               text(kArgMaskedQuery));
  }

  // Searches and reports one batch. False when the program can't go on.
  bool search(const Batch& batch) {
    options_->lowercase_mask = batch.lower_case();
    return writes_lines() ? write_lines(batch) : add_to_report(batch);
  }

  std::vector<SeqAlign*> run_engine(const Batch& batch, const EngineCallbacks& callbacks) {
    QuorlErrorList errors;
    auto alignments = BioseqQgreedyEngine(
        batch.queries(), {.program = "quorln", .database = text(kArgDatabase), .allowed = {}},
        options_.get(), &returns_, &errors, callbacks);
    QuorlErrorPrint(errors);
    failed_ |=
        std::ranges::any_of(errors, [](const auto& error) { return error.level >= kQuorlError; });
    return alignments;
  }

  bool write_lines(const Batch& batch) {
    std::function<std::string(const QuorlSearchBlk&)> lines_of = QgreedyPrintEndpoints;
    if (integer(kArgOutputKind) == kOutputSegments) lines_of = QgreedyPrintSegments;
    if (integer(kArgOutputKind) == kOutputTabular) {
      lines_of = QgreedyPrintAlignInfo;
      Bioseq* only = batch.queries().size() == 1 ? batch.queries().front() : nullptr;
      PrintTabularOutputHeader(text(kArgDatabase), only, nullptr, "qgreedy", 0, true,
                               report_.file());
    }
    HitLineWriter writer(report_.file(), lines_of);
    run_engine(batch, {.tick = {}, .results = [&writer](const QuorlSearchBlk* search) {
                         writer.add(*search);
                         return 0;
                       }});
    return returns_ != nullptr;
  }

  bool add_to_report(const Batch& batch) {
    const std::vector<SeqAlign*> alignments =
        run_engine(batch, {.tick = report_.begin_search(), .results = {}});
    report_.end_search(" done\n");
    if (!returns_) return false;
    bool any_hits = false;
    const ValNode* masks = returns_->masks;
    for (size_t i = 0; i < batch.queries().size(); ++i) {
      Bioseq* query = batch.queries()[i];
      const bool is_masked = masks && SeqIdIn(SeqLocId(record_of<SeqLoc>(masks)), query->id);
      ValNode mask = is_masked ? *masks : ValNode{};
      mask.next = nullptr;
      if (is_masked) masks = masks->next;
      if (masked_) {
        PrintMaskedSequence(query, is_masked ? record_of<SeqLoc>(&mask) : nullptr, masked_, 50,
                            integer(kArgLowerCase));
      }
      const Owned<SeqAlign, SeqAlignSetFree> aligns(i < alignments.size() ? alignments[i]
                                                                          : nullptr);
      if (!aligns) continue;
      any_hits = true;
      if (report_.is_text()) {
        AcknowledgeQuorlQuery(query, 70, report_.file(), believes_ids(), integer(kArgHtml));
      }
      report_.add({.query = query,
                   .aligns = aligns.get(),
                   .masks = is_masked ? &mask : nullptr,
                   .returns = returns_.get(),
                   .names_query = true});
    }
    if (!any_hits) report_.print_no_hits();
    report_.print_html("<PRE>\n");
    report_.print_statistics(*returns_);
    return true;
  }

  std::FILE* queries_;
  const OwnedOptions options_;
  LegacyReport report_;
  std::FILE* masked_ = nullptr;
  std::unique_ptr<QuorlOtherReturns> returns_;  // of the last batch
  bool failed_ = false;                         // some batch could not be searched
};

}  // namespace

int16_t Main_old() {
  const int32_t kind = integer(kArgOutputKind);
  const bool writes_records =
      kind == kOutputAsnBinary || ((kind == kOutputReport || kind == kOutputAsnText) &&
                                   (text(kArgAsnOutput) || integer(kArgView) >= kViewAsnText));
  if (writes_records && !integer(kArgBelieveQuery)) return stop(kNeedsBelief);
  std::FILE* queries = Qel_FileOpen(text(kArgQuery), "r");
  if (!queries) {
    return stop(std::string("quorl: Unable to open input file ") + text(kArgQuery) + "\n");
  }
  const int16_t status = LegacyRun(queries).run();
  Qel_FileClose(queries);
  return status;
}

}  // namespace quorl
