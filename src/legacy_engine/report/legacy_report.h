// The report of a search with the older engine, in any view. A program prints its own lines to
// file(), where there is one, and leaves the hits and the statistics to this.
//
//   LegacyReport report({.program = "quorlp", .options = options, .database = name, .view = view});
//   if (!report.open(output_name, nullptr)) return 1;
//   QuorlPrintVersionInfo("quorlp", false, report.file());
//   SeqAlign* aligns = BioseqQuorlEngineByLoc({...}, options, &returns, &errors,
//                                             {.tick = report.begin_search()});
//   report.end_search();
//   report.add({.query = query, .aligns = aligns, .masks = returns->masks,
//               .returns = returns.get()});
//   report.print_statistics(*returns);
//   return report.close() ? 0 : 1;
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "objects/forward.h"
#include "search_api/report/aligned_letters.h"
#include "search_api/report/description_table.h"
#include "search_api/report/report_view.h"
#include "seqdb/fetch_procedure.h"

namespace quorl {

struct PSIXml;
struct QUORL_OptionsBlk;
struct QuorlOtherReturns;

struct LegacyReportSettings {
  const char* program;              // the kind of search, such as "quorlp"
  const QUORL_OptionsBlk* options;  // of the search; must outlive the report
  const char* database = nullptr;   // null: the subjects are loaded sequences
  int32_t view = kViewPairwise;
  int32_t descriptions = 500, alignments = 250;  // most subjects
  bool html = false;
  const char* page_title = kPageTitle;  // of HTML
  bool show_kx = false;
  bool believe_query = false;
  const char* xml_program = nullptr;  // as XML reports call it; null: `program`
  bool marks_gapped = true;           // tells which statistics are those of gapped alignments
};

// What a search has found for one query.
struct LegacyHits {
  Bioseq* query;
  SeqAlign* aligns = nullptr;      // stay the caller's; null for no hits
  const ValNode* masks = nullptr;  // of the query
  // Tell which letters match, and have the statistics of an XML report; may be null.
  const QuorlOtherReturns* returns = nullptr;
  int32_t round = 0;              // of an iterated search, from 1
  const char* message = nullptr;  // to an XML report; null: the usual one when nothing was found
  int32_t query_number = 0;       // in an XML report of several queries, which names them
};

class LegacyReport {
 public:
  explicit LegacyReport(const LegacyReportSettings& settings);
  ~LegacyReport();
  LegacyReport(const LegacyReport&) = delete;
  LegacyReport& operator=(const LegacyReport&) = delete;

  // The report, and the alignments as records besides; either may be null. False after a message,
  // which ends the program.
  bool open(const char* name, const char* asn_name);
  bool close();  // false when something that was written did not reach its file

  std::FILE* file() const { return output_.file; }  // null for views that are records
  bool is_text() const { return output_.file && quorl::is_text(settings_.view); }
  bool has_statistics() const { return is_text() || settings_.view == kViewXml; }
  // Comes before lines that a program prints itself.
  void begin_lines() { output_.begin_lines(); }
  void print_rule();  // on a page, behind the report of a query

  // "Searching", and a callback that prints a dot for each step. Text views only. Nobody waits for
  // the dots of a search that is done already.
  QuorlTickCallback begin_search(bool is_done = false);
  void end_search(const char* text = "done") const;

  // Shows the hits in the report's view and writes them as records.
  void add(const LegacyHits& hits) { add(std::span(&hits, 1)); }
  // The same for queries that were searched together: all descriptions come before the alignments.
  void add(std::span<const LegacyHits> queries);

  struct Text {
    std::string letters;
    std::vector<ErrorDescription> posts;
  };
  // What add() will print for each of these queries, made in another thread while earlier ones are
  // reported. Nothing when the report isn't lines alone, or when they are so many that they would
  // need much more memory than the hits. Only for searches of a database.
  std::vector<Text> make_ahead(std::span<const LegacyHits> queries) const;
  void add(const Text& made_ahead);

  // For a batch of queries without any hits, of which this is the first one.
  void add_no_hits(const LegacyHits& query);
  // What add() does in text views. Parts are printed in their order, each to the file that it is
  // given, but maybe by several threads at the same time. They need the hits.
  using Parts = std::vector<std::function<void(std::FILE*)>>;
  void print(const Parts& parts);
  // The same in two steps, with which several threads make the texts of different prints together.
  std::vector<Text> make_texts(std::span<const Parts::value_type> parts) const;
  void print(std::span<const Text> texts);
  // So few parts that their texts can stay in memory until all are done. 0: not with threads.
  size_t most_together() const;
  DescriptionSettings descriptions() const;
  void add_alignments(const LegacyHits& hits, Parts* parts) const;

  // The databases, the statistical parameters and the footer of the engine. Searches for a pattern
  // have a constant of their own in place of the ungapped parameters.
  void print_statistics(const QuorlOtherReturns& returns, double pattern_constant = 0);
  // Further queries begin another document of an XML report. The totals stand at its end.
  void end_document(const QuorlOtherReturns* totals = nullptr);

 private:
  bool ungapped() const;
  void write_no_hits(std::FILE* file) const;
  Parts parts_of(std::span<const LegacyHits> queries) const;
  void print_table(const LegacyHits& hits, ReportedSequences& sequences, std::FILE* file) const;
  void write_records(const LegacyHits& hits);
  void write_iteration(const LegacyHits& hits);

  const LegacyReportSettings settings_;
  const uint8_t program_;  // kLegacy...
  uint32_t alignment_options_, description_options_;
  std::optional<SubjectAccess> subjects_;
  std::optional<EnabledDatabases> databases_;  // the same for other threads
  ReportedSequences sequences_;                // of tables
  ReportOutput output_, records_;
  PSIXml* xml_ = nullptr;
};

}  // namespace quorl
