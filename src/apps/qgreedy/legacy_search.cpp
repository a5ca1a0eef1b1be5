/*
 * Reads the queries in batches, searches each batch with the older engine and writes either lines
 * of hits or a report. Main_old() refuses contradictory options, opens the query file and hands it
 * to LegacyRun, whose run() loops until the file is empty or a batch fails. For lines, the
 * engine's callback feeds a writer while the search goes on; for a report, the returned alignments
 * are formatted afterwards. The options, the report and the returns of the last batch are shared
 * by the steps, so the range and the mask in the options must be right before the engine is
 * called.
 */
#include "apps/qgreedy/legacy_search.h"

#include <cstdio>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "apps/qgreedy/endpoint_records.h"
#include "apps/qgreedy/greedy_arguments.h"
#include "apps/qgreedy/legacy_options.h"
#include "legacy_engine/core/messages.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/greedy/hit_lines.h"
#include "legacy_engine/greedy/masked_output.h"
#include "legacy_engine/report/greedy_batch.h"
#include "legacy_engine/report/legacy_report.h"
#include "objects/location.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "search_api/query_reader.h"
#include "search_api/report/report_text.h"
#include "search_api/report/tabular_report.h"
#include "seqdb/info_report.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

// The run of the program: options, outputs and the batches of queries.
class LegacyRun {
 public:
  // report_ is built from options_.get(), which works because options_ is declared before it.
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
                 .page_title = "QGREEDY Search Results",
                 .show_kx = integer(kArgShowKx) != 0,
                 .believe_query = believes_ids(),
                 .xml_program = "qgreedy"}) {}

  int16_t run() {
    if (!report_.open(text(kArgOutput), writes_lines() ? nullptr : text(kArgAsnOutput))) return 1;
    if (!print_head()) return 1;
    const QueryBatchOptions batches = {.nucleotide = true,
                                       .letters = integer(kArgBatchLetters),
                                       .believe_query = believes_ids(),
                                       .genetic_code = options_->query_gencode};
    open_masked_output();
    // The same counter goes to each batch, so the numbering of queries goes on across batches.
    int32_t next_query = 1;
    int32_t count = 0;
    bool complete = true;
    while (complete) {
      const GreedyBatch batch(queries_, batches, integer(kArgLowerCase), &next_query);
      if (batch.queries().empty()) break;
      // Counted before the search, so the final number includes a batch that fails.
      count += int32_t(batch.queries().size());
      complete = search(batch);
      options_->query_from = 0;  // the range is that of the first query
      options_->query_to = -1;
    }
    if (count == 0) post_error("qgreedy", SEV_WARNING, 1, 0, "No queries in %s", text(kArgQuery));
    // The returns are still null here if the file held no queries.
    report_.end_document(returns_.get());
    if (integer(kArgLog) && report_.is_text()) {
      fprintf(report_.file(), "Qgreedy run finished, processed %d queries\n", count);
    }
    // The file is closed before the status is formed, so a failed close also gives 1.
    // report_.close() stands first in the condition below and therefore runs whatever the other
    // flags are.
    const bool masked_written = !masked_ || Qel_FileClose(masked_);
    return report_.close() && masked_written && complete && !failed_ ? 0 : 1;
  }

 private:
  // Lines of hits, in place of a report.
  static bool writes_lines() {
    const int32_t kind = integer(kArgOutputKind);
    return kind == kOutputEndpoints || kind == kOutputSegments || kind == kOutputTabular;
  }
  // Lines of hits override -m, and so does binary output; the other kinds leave the choice to -m.
  static int32_t view() {
    if (writes_lines()) return kViewTabular;
    return integer(kArgOutputKind) == kOutputAsnBinary ? int32_t{kViewAsnBinary}
                                                       : integer(kArgView);
  }
  static bool believes_ids() { return writes_lines() || integer(kArgBelieveQuery); }

  // False only when the database can't be described, which ends the run before a query is read.
  bool print_head() {
    if (!report_.is_text()) return true;
    std::FILE* file = report_.file();
    const bool html = integer(kArgHtml);
    report_.begin_lines();
    QuorlPrintVersionInfo("qgreedy", html, file);
    fputc('\n', file);
    QgreedyPrintReference(html, 90, file);
    fputc('\n', file);
    return PrintDbInformation(text(kArgDatabase), false, 70, file, html);
  }

  // A file that can't be opened doesn't stop the search: masked_ stays null, the masks are
  // skipped, and failed_ makes the exit status 1.
  void open_masked_output() {
    if (!text(kArgMaskedQuery) || writes_lines()) return;
    masked_ = Qel_FileOpen(text(kArgMaskedQuery), "w");
    if (masked_) return;
    post_error("qgreedy", SEV_WARNING, 1, 0, "Unable to open file %s for masked query\n",
               text(kArgMaskedQuery));
    failed_ = true;
  }

  // Searches and reports one batch. False when the program can't go on.
  bool search(const GreedyBatch& batch) {
    // The mask is that of this batch, so it has to be replaced before the engine reads the options
    // again.
    options_->lowercase_mask = batch.lower_case();
    return writes_lines() ? write_lines(batch) : add_to_report(batch);
  }

  // Prints the errors and remembers them in failed_ for the exit status, but doesn't end the run.
  // The callers decide that by whether returns_ is set.
  std::vector<SeqAlign*> run_engine(const GreedyBatch& batch, const EngineCallbacks& callbacks) {
    QuorlErrorList errors;
    auto alignments = BioseqQgreedyEngine(
        batch.queries(), {.program = "quorln", .database = text(kArgDatabase), .allowed = {}},
        options_.get(), &returns_, &errors, callbacks);
    QuorlErrorPrint(errors);
    failed_ |= has_errors(errors);
    return alignments;
  }

  bool write_lines(const GreedyBatch& batch) {
    // Endpoints are the default; the two other kinds of lines replace the function.
    std::function<std::string(QuorlSearchBlk&)> lines_of = QgreedyPrintEndpoints;
    if (integer(kArgOutputKind) == kOutputSegments) lines_of = QgreedyPrintSegments;
    if (integer(kArgOutputKind) == kOutputTabular) {
      lines_of = QgreedyPrintAlignInfo;
      // The header comes once per batch and can name a query only if the batch has just one.
      Bioseq* only = batch.queries().size() == 1 ? batch.queries().front() : nullptr;
      PrintTabularOutputHeader(text(kArgDatabase), only, nullptr, "qgreedy", 0, true,
                               report_.file());
    }
    // The callback holds a reference to the writer, which must therefore outlive the call of the
    // engine. The alignments that the engine returns are not used here.
    HitLineWriter writer(report_.file(), lines_of);
    run_engine(batch, {.tick = {}, .results = [&writer](QuorlSearchBlk* search) {
                         writer.add(*search);
                         return 0;
                       }});
    return returns_ != nullptr;
  }

  bool add_to_report(const GreedyBatch& batch) {
    const std::vector<SeqAlign*> alignments =
        run_engine(batch, {.tick = report_.begin_search(), .results = {}});
    // Ends the progress display before the check, so that it is finished even when the engine gave
    // nothing.
    report_.end_search(" done\n");
    if (!returns_) return false;
    if (masked_) {
      // The index i is the position of the query in the batch. A query without a mask is printed
      // too, with a null location.
      batch.visit_masks(returns_->masks, [&](size_t i, const ValNode* mask) {
        PrintMaskedSequence(batch.queries()[i], mask ? record_of<SeqLoc>(mask) : nullptr, masked_,
                            50, integer(kArgLowerCase));
      });
    }
    batch.report(alignments, *returns_, believes_ids(), integer(kArgHtml), &report_);
    report_.print_statistics(*returns_);
    return true;
  }

  // Borrowed: Main_old() opens and closes it.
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
  // Output as records needs the identifiers of the file, so it requires -J. This holds for binary
  // output and, with a report or text output, when a file for records is named or -m is
  // kViewAsnText or higher. The test comes before a file is opened.
  const bool writes_records =
      kind == kOutputAsnBinary || ((kind == kOutputReport || kind == kOutputAsnText) &&
                                   (text(kArgAsnOutput) || integer(kArgView) >= kViewAsnText));
  if (writes_records && !integer(kArgBelieveQuery)) return stop(kNeedsBelief);
  std::FILE* queries = Qel_FileOpen(text(kArgQuery), "r");
  if (!queries) {
    return stop(std::string("quorl: Unable to open input file ") + text(kArgQuery) + "\n");
  }
  // The temporary run is destroyed at the end of this statement, while the query file is still
  // open.
  const int16_t status = LegacyRun(queries).run();
  Qel_FileClose(queries);
  return status;
}

}  // namespace quorl
