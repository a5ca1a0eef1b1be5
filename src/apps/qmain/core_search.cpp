#include "apps/qmain/core_search.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

#include "apps/qmain/search_arguments.h"
#include "objects/location.h"
#include "objmgr/load_cache.h"
#include "runtime/error_post.h"
#include "runtime/files.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "search_api/checkpoint_reader.h"
#include "search_api/genetic_codes.h"
#include "search_api/hit_alignments.h"
#include "search_api/mask_locations.h"
#include "search_api/program_names.h"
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
#include "search_core/lookup/lookup_table.h"
#include "seqaccess/records/location_records.h"
#include "seqdb/fetch_procedure.h"

namespace quorl {

namespace {

constexpr int32_t kMostThreads = 1024;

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

// The run of the program: options, outputs and the batches of queries.
class DatabaseSearch {
 public:
  ~DatabaseSearch() {
    Quorl_SummaryReturnFree(summary_);
    Quorl_SummaryReturnFree(total_);
    SQuorlOptionsFree(options_);
    GeneticCodeSingletonFini();
  }

  int16_t run() {
    summary_ = Quorl_SummaryReturnNew();
    GeneticCodeSingletonInit();
    if (SQuorlOptionsNew(text(kArgProgram), &options_, summary_) != 0) {
      SQuorlMessageErrPost(summary_->error);
      return -1;
    }
    s_FillOptions(options_);
    options_->num_cpus = std::min(integer(kArgThreads), kMostThreads);
    SQuorlOptionsSetBelieveQuery(options_, integer(kArgBelieveQuery));
    QuorlGetTypes(text(kArgProgram), &query_is_nucleotide_, &database_is_nucleotide_);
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
    } else if (!open_report(integer(kArgView), text(kArgOutput), integer(kArgHtml), &report_)) {
      return false;
    }
    return !text(kArgAsnOutput) ||
           open_report(kViewAsnText, text(kArgAsnOutput), false, &asn_report_);
  }

  bool open_report(int32_t view, const char* file, bool html, QuorlFormattingInfo** report) {
    const ReportSettings settings{.descriptions = integer(kArgDescriptions),
                                  .alignments = integer(kArgAlignments),
                                  .html = html,
                                  .greedy = false,
                                  .show_kx = integer(kArgShowKx) != 0,
                                  .believe_query = believe_query_,
                                  .header_for_each_query = true};
    const int16_t status = QuorlFormattingInfoNew(view, options_, text(kArgProgram),
                                                  text(kArgDatabase), file, settings, report);
    if (status != 0) stop("QuorlFormattingInfoNew returned non-zero status");
    return status == 0;
  }

  int16_t search_batches(std::FILE* file) {
    QueryBatchOptions batch{.nucleotide = query_is_nucleotide_,
                            .strand = uint8_t(integer(kArgStrand)),
                            .letters = batch_letters(options_),
                            .believe_query = believe_query_,
                            .genetic_code = integer(kArgQueryGeneticCode)};
    sGetLoc(text(kArgQueryLocation), &batch.start, &batch.end);
    int32_t counter = 1;
    int16_t status = 0;
    for (;;) {
      int64_t letters = 0;
      ValNode* lower_case = nullptr;
      SeqLoc* queries = read_query_batch(file, batch, &counter, &letters,
                                         integer(kArgLowerCase) ? &lower_case : nullptr);
      const Owned<ValNode, Quorl_ValNodeMaskListFree> masks(lower_case);
      if (!queries) return status;
      queries_found_ = true;
      const bool go_on = search_batch(queries, masks.get(), &status);
      Quorl_SummaryReturnUpdate(summary_, &total_);
      Quorl_SummaryReturnClean(summary_);
      FreeSeqLocSetComponents(queries);
      SeqLocSetFree(queries);
      if (!go_on) {
        total_ = Quorl_SummaryReturnFree(total_);  // a run that failed has no footer
        return status;
      }
    }
  }

  // False when the failure of this batch ends the run.
  bool search_batch(const SeqLoc* queries, ValNode* lower_case, int16_t* status) {
    if (believe_query_ && integer(kArgBelieveQuery) && QuorlSeqlocsHaveDuplicateIDs(queries)) {
      *status = stop(
          "Duplicate IDs detected; please ensure that all query sequence identifiers are unique");
      return false;
    }
    Quorl_PsiCheckpointLoc* checkpoint = nullptr;
    if (options_->program == kPsiTquorln) {
      if (!text(kArgCheckpoint)) {
        *status =
            stop("PSI-TQUORLN requires that a checkpoint file be specified (use the -R option).");
        return false;
      }
      checkpoint =
          Quorl_PsiCheckpointLocNew(checkpoint_format(text(kArgCheckpoint)), text(kArgCheckpoint));
    }
    QuorlTabularFormatData* tabular = nullptr;
    if (streaming_) {
      PrintTabularOutputHeader(text(kArgDatabase), nullptr, queries, text(kArgProgram), 0, false,
                               stream_file_);
      tabular =
          QuorlTabularFormatDataNew(stream_file_, nullptr, queries, kTabularLines, believe_query_);
      tabular->show_kx = integer(kArgShowKx);
      tabular->show_accession = true;
    }
    const bool go_on = search_and_report(queries, lower_case, checkpoint, tabular, status);
    QuorlTabularFormatDataFree(tabular);
    Quorl_PsiCheckpointLocFree(&checkpoint);
    return go_on;
  }

  bool search_and_report(const SeqLoc* queries, ValNode* lower_case,
                         const Quorl_PsiCheckpointLoc* checkpoint, QuorlTabularFormatData* tabular,
                         int16_t* status) {
    ValNode* repeats = nullptr;
    *status = Quorl_FindRepeatFilterSeqLoc(queries, text(kArgFilter), &repeats, &summary_->error);
    const Owned<ValNode, Quorl_ValNodeMaskListFree> owned_repeats(repeats);
    if (*status != 0 && SQuorlMessageErrPost(summary_->error) >= SEV_ERROR) return false;

    // Both lists as one, while the search looks at them.
    ValNode** end = &repeats;
    while (*end) end = &(*end)->next;
    *end = lower_case;
    SQuorlSeqalignArray* aligns = nullptr;
    ValNode* used_masks = nullptr;
    *status = Quorl_DatabaseSearch(queries, checkpoint, text(kArgDatabase), repeats, options_,
                                   tabular, &aligns, &used_masks, summary_);
    *end = nullptr;
    const Owned<SQuorlSeqalignArray, SQuorlSeqalignArrayFree> owned(aligns);
    Owned<ValNode, Quorl_ValNodeMaskListFree> masks(used_masks);

    const int32_t worst = SQuorlMessageErrPost(summary_->error);
    if (*status != 0) {
      if (!summary_->error) {
        post_error("qmain", SEV_ERROR, 1, 0, "Non-zero return from Quorl_DatabaseSearch\n");
        return false;
      }
      return worst < SEV_ERROR;
    }
    if (streaming_) return true;
    // A mask that only keeps words out of the table is no mask of the alignments.
    if (SQuorlOptionsGetMaskAtHash(options_)) masks.reset();
    if (asn_report_) QUORL_FormatResults(aligns, queries, nullptr, asn_report_, summary_);
    *status = QUORL_FormatResults(aligns, queries, masks.get(), report_, summary_);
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
    return status == 0 && !written ? 1 : status;
  }

  SQuorlOptions* options_ = nullptr;
  Quorl_SummaryReturn* summary_ = nullptr;  // of the current batch
  Quorl_SummaryReturn* total_ = nullptr;
  QuorlFormattingInfo* report_ = nullptr;
  QuorlFormattingInfo* asn_report_ = nullptr;
  std::FILE* stream_file_ = nullptr;
  bool query_is_nucleotide_ = false, database_is_nucleotide_ = false;
  bool streaming_ = false;  // tabular lines while the search runs
  bool believe_query_ = false;
  bool queries_found_ = false;
};

}  // namespace

int16_t Main_new() { return DatabaseSearch().run(); }

}  // namespace quorl
