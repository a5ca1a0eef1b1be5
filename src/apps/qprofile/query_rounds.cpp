/*
 * Takes each query through its rounds: prepare the matrix, search, keep what is to be reported,
 * and test whether the next round could still find anything new. QueryRounds holds the state of
 * one query, namely its search block, the positions of its profile and the list of its rounds.
 * ProfileGroup holds the queries that share scans, and prepares and searches the same step for all
 * of them that can still go on. prepare_round() has to come before search_round(), since the
 * latter fills in the round that the former has added. Messages are held back with the round until
 * its report.
 */
#include "apps/qprofile/query_rounds.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "align/alignment_edits.h"
#include "apps/qprofile/arguments.h"
#include "apps/qprofile/round_report.h"
#include "legacy_engine/core/messages.h"
#include "legacy_engine/core/options.h"
#include "legacy_engine/front/joint_engine.h"
#include "legacy_engine/front/search_setup.h"
#include "legacy_engine/iterate/alignment_restart.h"
#include "legacy_engine/iterate/included_subjects.h"
#include "legacy_engine/scan/database_scan.h"
#include "legacy_engine/scan/joint_scan.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/sequence.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/held_posts.h"
#include "runtime/threads/workers.h"
#include "search_api/report/subject_pruning.h"

namespace quorl {

namespace {

bool restarts() { return text(kArgRestart) || text(kArgAlignmentRestart); }

// A pattern search or a region narrower than the query rules out a common scan.
bool can_share_words(const ProfileSettings& settings) {
  const QUORL_OptionsBlk& options = *settings.options;
  return !settings.pattern && options.query_from == 0 && options.query_to == -1 &&
         can_scan_together(options);
}
// Files that are written between rounds are those of the query whose turn it is.
bool can_search_together(const ProfileSettings& settings) {
  return can_share_words(settings) && !restarts() && !text(kArgCheckpoint) &&
         !text(kArgMatrixOutput);
}

// The next profile needs subjects even where they are not reported.
double needed_evalue(const QUORL_OptionsBlk& options) {
  // With a reported limit of 0.001 and an inclusion limit of 0.002 this gives 0.002. A subject at
  // 0.0015 is then still found for the next profile, though it is not reported.
  return std::max(reported_evalue(options), options.inclusion_evalue);
}

bool is_fatal(const std::vector<ErrorDescription>& posts) {
  return std::ranges::any_of(posts, [](const auto& post) { return post.severity >= SEV_FATAL; });
}

void print_messages(QuorlSearchBlk* search) {
  // Empties the list while printing it, so that no message comes twice.
  QuorlErrorPrint(std::exchange(search->error_list, {}));
}

}  // namespace

QueryRounds::QueryRounds(std::unique_ptr<ProfileQuery> query, const ProfileSettings& settings)
    : settings_(settings),
      query_(std::move(query)),
      checkpoint_{.filename = text(kArgCheckpoint),
                  .format = CheckpointFormat(integer(kArgScorematOutput)),
                  .query = query_->query(),
                  .gap_open = settings.options->gap_open_cost,
                  .gap_extend = settings.options->gap_extend_cost} {
  HeldPosts posts;
  // The mask is lent to the set-up through the options that all queries share, and is taken back
  // below. Set-ups must therefore not overlap, and no pointer to a freed mask stays behind.
  settings.options->lowercase_mask = query_->lower_case();
  search_ = QUORLSetUpSearchWithReadDb(query_->searched(),
                                       {.program = "quorlp",
                                        .database = text(kArgDatabase),
                                        .reader = settings.database,
                                        .allowed = {},
                                        .shares_words = can_share_words(settings),
                                        .restriction = settings.restriction},
                                       settings.options);
  // Placed behind what the reading had to say, so that begin() tells both in order.
  std::ranges::move(posts.take(), std::back_inserter(query_->posts));
  settings.options->lowercase_mask = nullptr;
  // Without a search begin() returns false and can_go_on() too, so that the other queries of the
  // group are not held up.
  if (!search_) return;
  is_refused_ = has_errors(search_->error_list);
  if (misses_region(query_->query()->length)) {
    is_refused_ = true;
    search_->error_list.clear();  // the reader has told
  }
}

bool QueryRounds::begin() const {
  post_again(query_->posts);
  return search_ != nullptr;
}

bool QueryRounds::searches_pattern() const {
  // Once the score block has a profile, from an earlier round or a restart, the search goes by
  // that and no longer by the pattern.
  return settings_.pattern && !search_->score_block->pssm;
}

void QueryRounds::show_progress(const QuorlTickCallback& tick) const {
  if (search_->query_invalid) return;
  search_->thread_info->tick_callback = tick;
  start_scan(search_.get());
  // The search itself is not repeated. The greatest number lies beyond any subject, so that the
  // progress is shown up to the end.
  quorl::show_progress(search_.get(), INT32_MAX);
}

bool QueryRounds::can_go_on() const {
  // True before the first round. Later the last round decides: neither the final one nor a failed
  // one has a successor.
  return search_ && (rounds_.empty() || !(rounds_.back().is_last || rounds_.back().failed));
}

void QueryRounds::prepare_round() {
  HeldPosts posts;
  ProfileRound round;
  round.number = static_cast<int32_t>(rounds_.size()) + 1;
  // A later round needs the profile of the one before. A first round needs a matrix only when it
  // restarts, and an invalid query doesn't need even that.
  if (!rounds_.empty()) {
    round.is_prepared = make_profile(rounds_.back());
  } else {
    round.is_prepared = !restarts() || search_->query_invalid || restore();
  }
  round.preparation_posts = posts.take();
  // A fatal message counts as failure even when the step itself reported success.
  if (is_fatal(round.preparation_posts)) round.is_prepared = false;
  round.failed = !round.is_prepared;
  rounds_.push_back(std::move(round));
}

// The matrix of an earlier search, or of an alignment.
bool QueryRounds::restore() {
  const char* file = text(kArgRestart);
  // -R goes before -B.
  const bool restored =
      file ? restore_profile(search_.get(), file, CheckpointFormat(integer(kArgScorematInput)))
           : BposComputation(&pos_, search_.get(), text(kArgAlignmentRestart), checkpoint_);
  print_messages(search_.get());
  if (restored) return print_matrix();
  post_error("qprofile", SEV_FATAL, 1, 0, "quorl: Error recovering from checkpoint");
  return false;
}

bool QueryRounds::make_profile(const ProfileRound& last) {
  // A pattern search has already put the subjects to include into pos_, so they need not be chosen
  // again from the alignments.
  const bool included_is_known = last.pattern.has_value();
  const bool computed = CposComputation(&pos_, search_.get(), last.profile_alignments(),
                                        included_is_known, checkpoint_);
  print_messages(search_.get());
  return computed && print_matrix();
}

bool QueryRounds::print_matrix() const {
  const char* file = text(kArgMatrixOutput);
  // Without information content there are no columns to describe, and the printing gets null for
  // them.
  const bool described = !pos_.columns.posInfoContent.empty();
  return !file || MarvuPrintPosMatrix(file, *search_, described ? &pos_.columns : nullptr);
}

void QueryRounds::begin_round() {
  const QUORL_OptionsBlk& options = *settings_.options;
  // The compositions of a pair can make up for much, but only in a first round without profile.
  const bool widens =
      count() == 1 && !restarts() && !settings_.pattern && options.composition_mode > 1;
  // With a limit of 10 such a round searches up to 100. keep_reported() then takes out what lies
  // above 10.
  const double factor = widens ? 10 : 1;
  search_->parameters.cutoff_e = factor * options.expect_value;
  search_->parameters.cutoff_e_reported = factor * needed_evalue(options);
}

// Leaves the alignments to report.
void QueryRounds::keep_reported(ProfileRound* round) const {
  const double limit = reported_evalue(*settings_.options);
  const auto is_reported = [limit](const SeqAlign& alignment) {
    return getEvalueFromSeqAlign(alignment) <= limit;
  };
  // In the usual case nothing lies above the limit, so no copy is made and for_profile stays
  // empty.
  if (std::ranges::all_of(each(round->alignments.get()), is_reported)) return;
  // Copied before the list is taken apart. With a limit of 10 and e-values of 0.001, 4 and 35, the
  // copy keeps all three for the profile, and the report gets the first two.
  round->for_profile.reset(SeqAlignListDup(round->alignments.get()));
  ListBuilder<SeqAlignSetFree, SeqAlign> reported;
  for (SeqAlign* next = round->alignments.release(); next;) {
    Owned<SeqAlign, SeqAlignFree> alignment(std::exchange(next, next->next));
    // Cut off from the rest, since it is now either appended alone or freed alone.
    alignment->next = nullptr;
    if (is_reported(*alignment)) reported.append(alignment.release());
  }
  round->alignments.reset(reported.release());
}

// The footer tells of the user's limit, also where the round has searched with a looser one.
void QueryRounds::count_reported(const SeqAlign* alignments) const {
  const QUORL_OptionsBlk& options = *settings_.options;
  // Nothing to correct unless the round has searched with a looser limit than the reported one.
  // Otherwise the limits are put back and the count is taken from the alignments that are left.
  if (search_->parameters.reported_evalue() <= reported_evalue(options)) return;
  search_->parameters.cutoff_e = options.expect_value;
  search_->parameters.cutoff_e_reported = reported_evalue(options);
  search_->counters.sequences_better = GetSeqAlignCount(alignments);
}

void QueryRounds::search_pattern(const QuorlTickCallback& tick) {
  HeldPosts posts;
  // emplace() marks this as a pattern round, which end_round() goes by.
  end_round(MarvuSeedSearch(search_.get(), *settings_.options, query_->searched(),
                            *settings_.pattern, tick, &pos_, &rounds_.back().pattern.emplace()));
  rounds_.back().posts = posts.take();
}

void QueryRounds::end_round(SeqAlign* alignments) {
  const int32_t last = settings_.options->max_rounds;
  ProfileRound& round = rounds_.back();
  round.alignments.reset(alignments);
  print_messages(search_.get());
  // The alignments of a pattern round must all stay: its parts point into the chain, and freeing
  // one would leave them pointing at nothing.
  if (!round.pattern) keep_reported(&round);
  if (round.number > 1) {
    round.converged =
        posConvergenceTest(pos_, *search_, round.profile_alignments(), round.number, &round.marks);
    // The first test has settled convergence on the alignments for the profile. This one only
    // makes marks for the list that is reported, and its answer is not used.
    if (round.for_profile) {
      posConvergenceTest(pos_, *search_, round.alignments.get(), round.number, &round.marks);
    }
  }
  if (!round.pattern) count_reported(round.alignments.get());
  round.returns = QuorlOtherReturnsPrepare(search_.get());
  // The masks move to the search block, so that they outlast the returns of this round.
  search_->residue_masks = std::exchange(round.returns->masks, nullptr);
  round.is_searched = true;
  round.failed = search_->thread_info->failed;
  // With a limit of 3 the third round is the last. With 0 there is no limit, and the rounds go on
  // until they converge, unless the query is invalid.
  round.is_last = (last != 0 && round.number >= last) || round.converged || search_->query_invalid;
}

ProfileGroup::ProfileGroup(std::unique_ptr<ProfileQuery> first, QueryReader* reader,
                           const ProfileSettings& settings)
    : settings_(settings), is_together_(can_search_together(settings)) {
  constexpr int32_t kMostLetters = 30000;    // whose scores lie in the cache
  constexpr int64_t kMostSubjects = 100000;  // that wait for their reports
  const QUORL_OptionsBlk& options = *settings.options;
  // With 500 subjects and 5 rounds each query counts for 2500, so 40 queries fill the 100000 and a
  // 41st is not read. A round limit of 0 is counted as 1.
  const int64_t subjects = int64_t{options.max_subjects} * std::max(options.max_rounds, 1);
  int64_t letters = 0;
  for (auto query = std::move(first); query; query = reader->MarvuReadNextQuerySequence()) {
    letters += query->query()->length;
    queries_.push_back(std::make_unique<QueryRounds>(std::move(query), settings));
    // Ends the turn that began with the reading, so that the next query may have the same
    // identifiers. run_group() gives the turn back for the report.
    queries_.back()->query().end_turn();
    const auto next = static_cast<int64_t>(size()) + 1;
    // Left before the next query is read, because one that was read could not be put back. The
    // letters may pass their limit by the last query.
    if (!is_together_ || letters >= kMostLetters || next * subjects > kMostSubjects) break;
  }
}

void ProfileGroup::release(size_t i) {
  for (ProfileRound& round : queries_[i]->rounds_) {
    // Kept here because freeing them takes time and can be shared among threads later.
    reported_.push_back(std::move(round.alignments));
  }
  queries_[i].reset();
}

void ProfileGroup::free_alignments() {
  // May be called again: what was freed before is null by then.
  share_work(settings_.options->thread_count, reported_.size(),
             [this](size_t i) { reported_[i].reset(); });
}

void ProfileGroup::search_ahead() {
  // Stays with one query until it has no further round. The later queries are searched along with
  // it, so most of their rounds are there when their number comes.
  for (size_t i = 0; i < size();) {
    if (!queries_[i]->can_go_on()) {
      ++i;
      continue;
    }
    prepare_round(i);
    if (queries_[i]->can_go_on()) search_round(i, {});
  }
}

std::vector<QueryRounds*> ProfileGroup::going(size_t first) const {
  std::vector<QueryRounds*> queries;
  // Leaves out the earlier queries, which have been dealt with and may have been released.
  for (size_t i = first; i < size(); ++i) {
    if (queries_[i]->can_go_on()) queries.push_back(queries_[i].get());
  }
  return queries;
}

void ProfileGroup::prepare_round(size_t query) {
  std::vector<QueryRounds*> queries = going(query);
  // The longest first: begun last, it would keep all other threads waiting.
  std::ranges::stable_sort(queries, std::greater(), [](const QueryRounds* rounds) {
    return rounds->query().query()->length;
  });
  // Each thread works on the state of its own query, and each query keeps its own messages.
  share_work(settings_.options->thread_count, queries.size(),
             [&](size_t i) { queries[i]->prepare_round(); });
}

void ProfileGroup::search_round(size_t query, const QuorlTickCallback& tick) {
  QueryRounds& first = *queries_[query];
  // A pattern search has the group to itself, since patterns keep queries from sharing scans.
  if (first.searches_pattern()) {
    first.begin_round();
    return first.search_pattern(tick);
  }
  // Only the query whose turn it is shows progress; the others get theirs from show_progress()
  // later.
  first.search_->thread_info->tick_callback = tick;
  const std::vector<QueryRounds*> queries = going(query);
  std::vector<QuorlSearchBlk*> searches;
  for (QueryRounds* next : queries) {
    next->begin_round();
    searches.push_back(next->search_.get());
  }
  // A copy, so that the looser limit serves this scan only and the reports keep the user's.
  QUORL_OptionsBlk options = *settings_.options;
  options.user_expect_value = needed_evalue(options);
  // The number i is that of the search in the list, which is built in the same order as queries.
  run_searches(searches, options,
               [&](size_t i, SeqAlign* alignments) { queries[i]->end_round(alignments); });
  for (QueryRounds* searched : queries) {
    ProfileRound& round = searched->rounds_.back();
    // Taken out of the search block, so that the next round begins without them. A fatal one stops
    // the query even when end_round() saw no failure.
    round.posts = std::exchange(searched->search_->posts, {});
    if (is_fatal(round.posts)) round.failed = true;
  }
}

}  // namespace quorl
