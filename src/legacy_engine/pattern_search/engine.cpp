/*
 * Runs the pattern search over a database and gathers alignments that a profile can start from.
 * Patterns are taken one at a time; each of their places in the query is confirmed, then searched
 * by itself, and the results follow the order of the places. Two modes stop short of that: one
 * hands all patterns to a single database pass, the other only collects the places in the query.
 * SeedPruneHitsFromSeedReturn shortens the finished lists.
 */
#include "legacy_engine/pattern_search/engine.h"

#include <algorithm>
#include <iterator>
#include <string>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/gapped_extension.h"
#include "objects/ids/seqid.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

// The reader, the id list and the aligner are borrowed from the search block, which has to outlive
// the result. Without thread info `allowed` is null, and a thread count below 1 becomes 1.
SeedSearch seed_search(const QuorlSearchBlk& search, const SeedSearchParams& params,
                       const SeedEngineOptions& options, const SeedReports& reports) {
  SeedSearch seed;
  seed.database.reader = search.database.get();
  seed.database.allowed = search.thread_info ? search.thread_info->allowed_oids.get() : nullptr;
  seed.database.first = search.parameters.first_db_seq;
  seed.database.end = search.parameters.final_db_seq;
  seed.database.reversed = options.reverse_subjects;
  seed.params = params;
  seed.align = search.gap_align.get();
  seed.expect_value = options.expect_value;
  seed.search_space = options.search_space;
  seed.tick = options.tick;
  seed.threads = std::max<int32_t>(search.parameters.number_of_threads, 1);
  seed.reports = reports;
  return seed;
}

// An occurrence counts as a hit and as an extension alike.
void count(const SeedFindings& findings, int32_t reported_subjects, SearchCounters* counters) {
  counters->second_pass_hits += findings.occurrences;
  counters->second_pass_extensions += findings.occurrences;
  counters->second_pass_good_extensions += reported_subjects;
  counters->sequences_better += reported_subjects;
}

}  // namespace

SeedEngineResult seedEngineCore(QuorlSearchBlk* search, const SeedQuery& query,
                                std::span<const SeedPattern> patterns, SeedMode mode,
                                const SeedSearchParams& params, const SeedEngineOptions& options,
                                const SeedReports& reports) {
  SeedSearch seed = seed_search(*search, params, options, reports);
  SeedEngineResult result;
  if (mode == SeedMode::kListDatabase) {
    search_pat(seed, patterns);
    return result;
  }
  ListBuilder<SeqLocSetFree> locations;
  // A match counts as two numbers, so a query of 50 letters gives 100, and get_a_pat stops with an
  // error from 50 matches on.
  const int64_t capacity = 2 * int64_t{query.residues.length()};
  while (const std::optional<SeedQueryPattern> pattern =
             get_a_pat(&patterns, mode, query, params, capacity, reports)) {
    if (!is_informative(seed, *pattern)) continue;
    std::span<const int32_t> places = pattern->source.places;
    if (options.max_places > 0 && std::ssize(places) >= options.max_places) {
      const std::string limit = std::to_string(options.max_places);
      *reports.text += "Number of times pattern occur in the sequence " +
                       std::to_string(places.size()) + " exceded limit " + limit +
                       ". Processing only " + limit + " occurrences.\n";
      // Shortens only this view: the pattern keeps its full list and the effective count made from
      // it.
      places = places.first(static_cast<size_t>(options.max_places));
    }
    for (const int32_t place : places) {
      if (reports.show_diagnostics) {
        *reports.text += pattern->source.name + " pattern " + pattern->source.text +
                         " at position " + std::to_string(place) + " of query sequence\n";
      }
      // A place is just a start, so the pattern is matched again to learn the length. Places from
      // a hit file are checked against the query here for the first time.
      const std::optional<PatternOccurrence> occurrence =
          occurrence_at(query, place, pattern->compiled, reports);
      if (!occurrence) {
        QuorlConstructErrorMessage("seedEngineCore",
                                   "pattern does not match the query at the place", kQuorlWarning,
                                   &search->error_list);
        // Drops the alignments of earlier places too, though the counters keep what those added.
        return {};
      }
      // The interval includes its last letter: a match of 4 letters at place 5 covers 4 to 7,
      // counted from 0.
      locations.append(SeqLocIntNew(occurrence->start, occurrence->end() - 1, STRAND_UNKNOWN,
                                    search->query_id.get()));
      if (mode == SeedMode::kListQuery) continue;
      const SeedFindings findings = do_the_seed_search(&seed, *pattern, *occurrence);
      SeedAlignments found =
          output_alignments(seed, findings, search->query_id.get(), options.inclusion_threshold);
      count(findings, found.subject_count, &search->counters);
      // Added even when the chain is empty, so that the lists keep step with the places searched.
      result.alignments.push_back(std::move(found.chain));
      std::ranges::copy(found.included, std::back_inserter(result.included_subjects));
    }
  }
  result.places.reset(locations.release());
  return result;
}

// Counts the changes of subject between neighbours, so the alignments of one subject have to stand
// together. With a count of 2, a single list A A B C keeps A A B.
void SeedPruneHitsFromSeedReturn(SeedAlignmentLists* lists, int32_t count) {
  if (count <= 1) return;
  const SeqId* subject = nullptr;
  for (const Owned<SeqAlign, SeqAlignSetFree>& list : *lists) {
    int32_t subjects = 0;
    SeqAlign* previous = nullptr;
    for (SeqAlign* alignment = list.get(); alignment; alignment = alignment->next) {
      const SeqId* id = TxGetSubjectIdFromSeqAlign(alignment);
      if (!subject || !SeqIdMatch(id, subject)) ++subjects;
      // The count is at least 2 here, so a list's first alignment can't exceed it and `previous`
      // is set.
      if (subjects > count) {
        previous->next = SeqAlignSetFree(alignment);
        break;
      }
      subject = id;
      previous = alignment;
    }
  }
}

}  // namespace quorl
