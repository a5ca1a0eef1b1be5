// The report of a search, in the view that the user asked for: one record for each output, made
// before the first batch, given the results of every batch, and closed behind the footer.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <memory>
#include <span>

#include "objects/forward.h"
#include "search_api/report/report_view.h"
#include "search_core/engine/program_kind.h"

namespace quorl {

struct QUORL_SummaryOptions;
struct QuorlFormattingInfo;
struct Quorl_SummaryReturn;
struct SQuorlOptions;
struct SQuorlSeqalignArray;

struct ReportSettings {
  int32_t descriptions = 500;  // most one-line descriptions for each query; -1 for all
  int32_t alignments = 250;    // most subjects whose alignments are shown
  bool html = false;
  bool greedy = false;  // the greedy program's header
  bool show_kx = false;
  bool believe_query = false;
  bool header_for_each_query = false;
};

// 0, or -1 after a message. The database may be null: the subjects are loaded sequences then.
int16_t QuorlFormattingInfoNew(int32_t view, const SQuorlOptions* options, const char* program,
                               const char* database, const char* output_file,
                               QuorlFormattingInfo** out);
// The same for two sequences, with the search options that their settings stand for: these are the
// caller's, and must outlive the report.
int16_t QuorlFormattingInfoNewBasic(int32_t view, const QUORL_SummaryOptions& settings,
                                    const SeqLoc* query, const char* output_file,
                                    SQuorlOptions** options_out, QuorlFormattingInfo** out);
// Before the first batch, where a report differs from the usual one.
void QuorlFormattingInfoSetUpOptions(QuorlFormattingInfo* info, const ReportSettings& settings);
// Closes the output. False when something that was written did not reach it.
bool QuorlFormattingInfoFree(QuorlFormattingInfo* info);

// The hits of one batch, as reports ask for them: subject after subject, perhaps from several
// threads. The first query is number 0.
struct BatchHits {
  std::function<int32_t(int32_t number)> subject_count;
  // A chain of alignments, which is the caller's. Each subject is asked for once.
  std::function<SeqAlign*(int32_t number, const SeqLoc* query, int32_t first, int32_t count)> take;
};
// Alignments that stand already: each query's chain is taken out of the array.
BatchHits hits_in(SQuorlSeqalignArray* aligns);

// What a report says of the hits of one batch, made by the thread that has searched them while
// earlier batches are reported.
struct HitPages;
// The same arguments as below, for a single report. Takes the hits, unless it gives null: not all
// reports can be made in parts, and some take much more memory than the hits.
std::shared_ptr<const HitPages> make_hit_pages(const BatchHits& hits, const SeqLoc* queries,
                                               const ValNode* masks, QuorlFormattingInfo* report,
                                               const Quorl_SummaryReturn* summary);

// The results of one batch, in one or several reports. The masks name their queries and stand in
// the queries' order. Pages that were made before stand for the hits.
int16_t QUORL_FormatResults(const BatchHits& hits, const SeqLoc* queries, const ValNode* masks,
                            std::span<QuorlFormattingInfo* const> reports,
                            const Quorl_SummaryReturn* summary, const HitPages* pages = nullptr);
// What PHIQuorlRunSearch has found. -1 for a report that isn't lines.
int16_t PHIQuorlFormatResults(const ValNode* results, const SeqLoc* query,
                              QuorlFormattingInfo* info, const Quorl_SummaryReturn* summary);
int16_t QUORL_PrintOutputHeader(QuorlFormattingInfo* info);
int16_t Quorl_PrintOutputFooter(QuorlFormattingInfo* info, const Quorl_SummaryReturn* summary);
// A last line that counts the queries; -1 for a report that isn't text.
int16_t QuorlPrintLogReport(const QuorlFormattingInfo* info);
int16_t QuorlPrintLogReport(std::FILE* file, int32_t queries);

// The number by which displays know a kind of search; the flag tells whether its subjects are
// nucleotides.
uint8_t GetOldAlignType(QuorlProgramNumber program, bool* subject_is_nucleotide);

}  // namespace quorl
