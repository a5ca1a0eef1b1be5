// qprofile: searches a protein database in rounds. What one round finds becomes the profile with
// which the next one searches.
#include <string>
#include <utility>

#include "apps/qprofile/arguments.h"
#include "apps/qprofile/pattern_round.h"
#include "apps/qprofile/query.h"
#include "apps/qprofile/round_report.h"
#include "legacy_engine/core/messages.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/iterate/alignment_restart.h"
#include "legacy_engine/iterate/iteration.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/alignment.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "runtime/errors/error_post.h"
#include "runtime/process_main.h"
#include "runtime/settings/data_directory.h"
#include "runtime/version.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

using Alignments = Owned<SeqAlign, SeqAlignSetFree>;

// The rounds of one query.
class ProfileSearch {
 public:
  // The pattern is null for an ordinary search.
  ProfileSearch(QUORL_OptionsBlk* options, const ReadDBFILE* database, const QueryReader& queries,
                const PatternRequest* pattern, RoundReport* report)
      : options_(*options),
        pattern_(pattern),
        queries_(queries),
        report_(*report),
        checkpoint_{.filename = myargs[kArgCheckpoint].strvalue,
                    .format = CheckpointFormat(myargs[kArgScorematOutput].intvalue),
                    .query = queries.query(),
                    .gap_open = options->gap_open_cost,
                    .gap_extend = options->gap_extend_cost},
        location_(whole_location(queries.searched()->id)) {
    options->lowercase_mask = queries.lower_case();
    search_ = QUORLSetUpSearchByLocWithReadDbEx({.query = location_.get(),
                                                 .program = "quorlp",
                                                 .database = myargs[kArgDatabase].strvalue,
                                                 .reader = database,
                                                 .allowed = {}},
                                                options);
    is_refused_ = search_ && has_errors(search_->error_list);
  }

  // Whether the query could not be searched, as one without a usable letter.
  bool is_refused() const { return is_refused_; }

  // False when the search failed.
  bool run() {
    if (!search_) return false;
    report_.MarvuFormatHeader(queries_);
    const bool restarts = myargs[kArgRestart].strvalue || myargs[kArgAlignmentRestart].strvalue;
    if (restarts && !search_->query_invalid && !restore()) return false;
    for (int32_t round = 1;; ++round) {
      // The compositions of a pair can make up for much, but only in a first round without profile.
      const bool widens = round == 1 && !restarts && !pattern_ && options_.composition_mode > 1;
      search_->parameters.cutoff_e = (widens ? 10 : 1) * options_.expect_value;
      if (!search_round(round)) return false;
      const bool is_last = options_.max_rounds != 0 && round >= options_.max_rounds;
      if (is_last || converged_ || search_->query_invalid) break;
      if (!prepare_next_round()) return false;
    }
    const bool ends_with_pattern = pattern_ && !search_->score_block->pssm;
    report_.MarvuFormatFooter(search_.get(),
                              ends_with_pattern ? pattern_->params.statistics.paramC : 0);
    return true;
  }

 private:
  void print_messages() { QuorlErrorPrint(std::exchange(search_->error_list, {})); }

  // The matrix of an earlier search, or of an alignment.
  bool restore() {
    const char* file = myargs[kArgRestart].strvalue;
    const bool restored =
        file ? restore_profile(search_.get(), file,
                               CheckpointFormat(myargs[kArgScorematInput].intvalue))
             : BposComputation(&pos_, search_.get(), myargs[kArgAlignmentRestart].strvalue,
                               checkpoint_);
    print_messages();
    if (restored) return print_matrix();
    post_error("qprofile", SEV_FATAL, 1, 0, "quorl: Error recovering from checkpoint");
    return false;
  }

  bool search_round(int32_t number) {
    const QuorlTickCallback tick = report_.begin_search();
    RoundReport::Round round{number, nullptr, false, {}, nullptr};
    PatternHits pattern_hits;
    if (pattern_ && !search_->score_block->pssm) {
      alignments_.reset(MarvuSeedSearch(search_.get(), options_, queries_.searched(), *pattern_,
                                        tick, &pos_, &pattern_hits));
      report_.print_remarks(pattern_hits.remarks);
      round.pattern = &pattern_hits;
    } else {
      search_->thread_info->tick_callback = tick;
      alignments_.reset(BioseqQuorlEngineCore(search_.get(), options_));
    }
    report_.end_search();
    print_messages();
    round.alignments = alignments_.get();
    if (number > 1) {
      converged_ = posConvergenceTest(pos_, *search_, alignments_.get(), &round.marks);
      round.converged = converged_;
    }
    report_.MarvuFormatMainOutput(queries_, search_.get(), round);
    return !search_->thread_info->failed;
  }

  bool prepare_next_round() {
    const bool included_is_known = pattern_ && !search_->score_block->pssm;
    const bool computed =
        CposComputation(&pos_, search_.get(), alignments_.get(), included_is_known, checkpoint_);
    print_messages();
    return computed && print_matrix();
  }

  bool print_matrix() const {
    const char* file = myargs[kArgMatrixOutput].strvalue;
    const bool described = !pos_.columns.posInfoContent.empty();
    return !file || MarvuPrintPosMatrix(file, *search_, described ? &pos_.columns : nullptr);
  }

  QUORL_OptionsBlk& options_;
  const PatternRequest* const pattern_;
  const QueryReader& queries_;
  RoundReport& report_;
  const CheckpointTarget checkpoint_;
  const Owned<SeqLoc, SeqLocFree> location_;
  std::unique_ptr<QuorlSearchBlk> search_;
  posSearchItems pos_;
  Alignments alignments_;  // of the last round
  bool converged_ = false;
  bool is_refused_ = false;
};

}  // namespace

int16_t Qel_Main() {
  const std::string banner = std::string("qprofile ") + QuorlGetVersionNumber();
  if (!Qel_GetArgs(banner.c_str(), kArgCount, myargs)) return 1;
  ErrSetMessageLevel(SEV_WARNING);
  UseLocalAsnloadDataAndErrMsg();
  if (!SeqEntryLoad() || !check_arguments()) return 1;
  const OwnedOptions options = MarvuReadQuorlOptions();
  if (!options) return 1;
  const char* name = myargs[kArgDatabase].strvalue;
  const OwnedReadDB database(readdb_new(name, true));
  if (!database) {
    post_error("qprofile", SEV_FATAL, 1, 0, "quorl: Unable to open database %s\n", name);
    return 1;
  }
  QueryReader queries;
  RoundReport report(*options);
  if (!queries.read_first() || !report.open()) return 1;
  PatternRequest pattern;
  if (options->pattern_search && !read_pattern_request(&pattern)) return 1;
  const PatternRequest* wanted = options->pattern_search ? &pattern : nullptr;
  const SubjectAccess subjects(name, false, 0);
  bool any_searched = false;
  do {
    ProfileSearch search(options.get(), database.get(), queries, wanted, &report);
    if (!search.run()) return 1;
    any_searched |= !search.is_refused();
  } while (!myargs[kArgMatrixOutput].strvalue && queries.MarvuReadNextQuerySequence());
  return report.close() && any_searched ? 0 : 1;
}

}  // namespace quorl
