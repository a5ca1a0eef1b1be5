// qprofile: searches a protein database in rounds. What one round finds becomes the profile with
// which the next one searches.
#include <memory>
#include <utility>

#include "apps/qprofile/arguments.h"
#include "apps/qprofile/pattern_round.h"
#include "apps/qprofile/query.h"
#include "apps/qprofile/query_rounds.h"
#include "apps/qprofile/round_report.h"
#include "legacy_engine/scan/id_restriction.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/held_posts.h"
#include "runtime/process_main.h"
#include "runtime/threads/workers.h"
#include "search_api/program_start.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

// Searches and reports one query of the group. False when the program can't go on.
bool run_query(ProfileGroup* group, size_t number, const PatternRequest* pattern,
               RoundReport* report) {
  QueryRounds& query = (*group)[number];
  // Says what was held back while the query was read and set up, so that it appears in the query's
  // own turn.
  if (!query.begin()) return false;
  report->MarvuFormatHeader(query.query());
  report->prepare(*group, number);
  for (size_t i = 0;; ++i) {
    // A round that was prepared ahead, or along with an earlier query of the group, is already
    // there. Only a missing one is prepared.
    if (i == query.count()) group->prepare_round(number);
    post_again(query.round(i).preparation_posts);
    if (!query.round(i).is_prepared) return false;
    // A single query may have any number of rounds, too many to keep until the end.
    if (i > 0 && group->size() == 1) query.round(i - 1).alignments.reset();

    // Has to be asked before the search, which sets it. A round that was searched ahead only has
    // its progress shown.
    const bool is_searched = query.round(i).is_searched;
    const QuorlTickCallback tick = report->begin_search(is_searched);
    if (is_searched) {
      query.show_progress(tick);
    } else {
      group->search_round(number, tick);
    }
    const ProfileRound& round = query.round(i);
    if (round.pattern) report->print_remarks(round.pattern->remarks);
    report->end_search();
    post_again(round.posts);
    // A failed round is still reported before the program gives up.
    report->MarvuFormatMainOutput(query, round);
    if (round.failed) return false;
    if (!round.is_last) continue;
    // Only a pattern round needs paramC, and there is one only when pattern is not null.
    report->MarvuFormatFooter(round, round.pattern ? pattern->params.statistics.paramC : 0);
    return true;
  }
}

bool run_group(ProfileGroup* group, const PatternRequest* pattern, RoundReport* report,
               bool* any_searched) {
  for (size_t i = 0; i < group->size(); ++i) {
    (*group)[i].query().begin_turn();
    if (!run_query(group, i, pattern, report)) return false;
    *any_searched |= !(*group)[i].is_refused();
    // Moves the alignments to the group's list and destroys the query, so is_refused() has to be
    // asked before.
    group->release(i);
  }
  return true;
}

}  // namespace

int16_t Qel_Main() {
  // check_arguments() needs the values that start_program() stores, hence the order.
  if (!start_program(with_version("qprofile"), myargs) || !check_arguments()) return 1;
  const OwnedOptions options = MarvuReadQuorlOptions();
  if (!options) return 1;
  const char* name = text(kArgDatabase);
  const OwnedReadDB database = open_searched(name, true);
  if (!database) {
    post_error("qprofile", SEV_FATAL, 1, 0, "quorl: Unable to open database %s\n", name);
    return 1;
  }
  QueryReader queries;
  RoundReport report(*options);
  std::unique_ptr<ProfileQuery> query = queries.read_first();
  if (!query || !report.open()) return 1;
  PatternRequest pattern;
  if (options->pattern_search && !read_pattern_request(&pattern)) return 1;
  const PatternRequest* wanted = options->pattern_search ? &pattern : nullptr;
  const SubjectAccess subjects(name, false, 0);
  SharedRestriction restriction;
  // Holds pointers to locals of this method. They are declared before the groups and so outlive
  // them.
  const ProfileSettings settings = {options.get(), database.get(), &restriction, wanted};
  const auto next_group = [&](std::unique_ptr<ProfileQuery> first) {
    return first ? std::make_unique<ProfileGroup>(std::move(first), &queries, settings) : nullptr;
  };
  bool any_searched = false;
  for (auto group = next_group(std::move(query)); group;) {
    std::unique_ptr<ProfileGroup> next;
    const bool works_ahead = group->is_together() && options->thread_count > 1;
    // Read and set up before the threads begin, because the set-up changes the shared options for
    // a moment.
    if (works_ahead) next = next_group(queries.MarvuReadNextQuerySequence());
    bool complete = true;
    // Part 0 reports this group while part 1 searches the next one without a word to the report.
    // When there is no next group, part 0 runs alone.
    run_workers(next ? 2 : 1, [&](int32_t part) {
      if (part == 1) return next->search_ahead();
      complete = run_group(group.get(), wanted, &report, &any_searched);
      if (next) group->free_alignments();
    });
    if (!complete) return 1;
    if (text(kArgMatrixOutput)) break;  // which is that of one query
    // A group that doesn't work ahead is finished before another query is read.
    if (!works_ahead) next = next_group(queries.MarvuReadNextQuerySequence());
    if (!next) {
      // The end of the program frees all that was found sooner than this could.
      [[maybe_unused]] static const ProfileGroup* volatile last = group.release();
      break;
    }
    group->free_alignments();
    group = std::move(next);
  }
  // Why the reading ended is told only now, after the reports of all queries.
  queries.post_end();
  any_searched &= !wanted || !are_malformed(wanted->patterns, wanted->params);
  // close() stands first, so that the report is closed even when no query was searched. The result
  // is then 1.
  return report.close() && any_searched ? 0 : 1;
}

}  // namespace quorl
