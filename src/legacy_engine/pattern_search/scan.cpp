/*
 * Scans a database for subjects with hits around one occurrence of the query's pattern, using
 * several threads, and supplies the e-values of those hits. do_the_seed_search fixes the database
 * length and, for proteins, the score cutoff before scan_pieces starts the workers. It then merges
 * their pieces, adds up the occurrences and sorts the subjects. evalue_of needs that finished sum,
 * so it has meaning only after the merge.
 */
#include "legacy_engine/pattern_search/scan.h"

#include <algorithm>
#include <atomic>
#include <iterator>

#include "legacy_engine/extend/gapped_extension.h"
#include "runtime/text/format.h"
#include "runtime/threads/workers.h"

namespace quorl {

namespace {

constexpr int32_t kPiece = 1000;  // subjects that a thread takes at a time

// A piece is written only by the thread that drew its index, so the results need no lock.
struct Piece {
  std::vector<SeedSubjectHits> subjects;
  int64_t occurrences = 0;
};

// Each thread has an aligner of its own.
GapAlignBlk same_costs(const GapAlignBlk& align) {
  // Takes over the costs, the dropoff and the scores; the other members stay those of a new
  // aligner, so that threads don't work in the same one.
  GapAlignBlk copy;
  copy.gap_open = align.gap_open;
  copy.gap_extend = align.gap_extend;
  copy.decline_align = align.decline_align;
  copy.x_dropoff = align.x_dropoff;
  copy.scores = align.scores;
  return copy;
}

std::vector<Piece> scan_pieces(const SeedSearch& search, const CompiledPattern& pattern,
                               const PatternOccurrence& query) {
  const SeedDatabase& database = search.database;
  const int32_t end = database.last_end();
  // Rounds up: a range of 2500 subjects gives 3 pieces, the last with 500. An empty or inverted
  // range gives none. The vector never grows while the threads write into it.
  std::vector<Piece> pieces(
      static_cast<size_t>(std::max(end - database.first + kPiece - 1, 0) / kPiece));
  std::atomic<size_t> next = 0;
  run_workers(search.threads, [&](int32_t) {
    GapAlignBlk align = same_costs(*search.align);
    SeedScorer scorer(query, pattern, search.params, &align);
    std::vector<SeedHit> hits;
    SeedResidues reversed;
    // The atomic counter gives each index to one thread, and a thread stops when it draws one past
    // the end.
    for (size_t i; (i = next++) < pieces.size();) {
      const int32_t from = database.first + static_cast<int32_t>(i) * kPiece;
      if (search.tick) search.tick(from);
      for (const int32_t id : database.members(from, std::min(from + kPiece, end))) {
        // Occurrences count even when no hit is kept, because the observed frequency in evalue_of
        // rests on them.
        pieces[i].occurrences += scorer.get_hits(database.subject(id, &reversed), &hits);
        if (!hits.empty()) pieces[i].subjects.push_back({id, hits});
      }
    }
  });
  return pieces;
}

double database_letters(const SeedSearch& search, const CompiledPattern& pattern) {
  // A given search space is taken as it is. Otherwise each subject loses the shortest match:
  // 1,000,000 letters in 2000 subjects with a match length of 20 leave 960,000. The lower bound of
  // 1 below keeps evalue_of from dividing by zero.
  if (search.search_space > 0) return search.search_space;
  uint64_t length = 0;
  int32_t count = 0;
  readdb_get_totals(search.database.reader, &length, &count);
  // A database of nothing but occurrences still has a place for one.
  return std::max(
      static_cast<double>(length) - static_cast<double>(count) * pattern.min_match_length, 1.0);
}

}  // namespace

std::vector<int32_t> SeedDatabase::members(int32_t from, int32_t to) const {
  std::vector<int32_t> ids;
  if (allowed) {
    // The list is asked for the next id from a given one on; a negative answer means that there is
    // none. The end of the range is exclusive.
    for (int32_t id = allowed->next(from); id >= 0 && id < to; id = allowed->next(id + 1)) {
      ids.push_back(id);
    }
  } else {
    for (int32_t id = from; id < to; ++id) {
      if (readdb_check_oid(reader, id)) ids.push_back(id);
    }
  }
  return ids;
}

int32_t SeedDatabase::last_end() const {
  const int32_t count = readdb_get_num_entries_total(reader);
  // An end beyond the database is cut to its size: 5000 with 3000 entries gives 3000.
  return end > 0 ? std::min(end, count) : count;
}

SeedSubject SeedDatabase::subject(int32_t ordinal_id, SeedResidues* buffer) const {
  SeedSubject subject{};
  subject.length = readdb_get_sequence(reader, ordinal_id, &subject.residues);
  // A reversed subject lasts only until its buffer is used again, so threads need a buffer each.
  return reversed ? reverseSequence(subject, !reader->is_protein, buffer) : subject;
}

bool is_informative(const SeedSearch& search, const SeedQueryPattern& pattern) {
  constexpr double kCommon = 0.002;    // probability at one place
  constexpr double kExpected = 20000;  // occurrences in the database
  constexpr int32_t kMaxVariations = 30;
  uint64_t length = 0;
  int32_t count = 0;
  readdb_get_totals(search.database.reader, &length, &count);
  const double probability = pattern.compiled.probability;
  // Both limits have to be exceeded: at a probability of 0.003, 5 million letters expect 15,000
  // occurrences and pass, while 10 million expect 30,000 and don't.
  if (probability > kCommon && static_cast<double>(length) * probability > kExpected) {
    *search.reports.text += "Pattern " + pattern.source.name +
                            " is too likely to occur in the database to be informative\n";
    return false;
  }
  if (pattern.compiled.wildcard_product > kMaxVariations) {
    *search.reports.text += "Due to variable wildcards pattern " + pattern.source.name +
                            " is likely to occur too many times in a single sequence\n";
    return false;
  }
  return true;
}

double SeedFindings::evalue_of(const SeedHit& hit, const SeedSearchParams& params) const {
  // The frequency is the observed one, 0.005 for 5000 occurrences in 1,000,000 letters, whereas
  // the cutoff was fitted with the pattern's computed probability.
  const double frequency = static_cast<double>(occurrences) / database_length;
  return e_value(hit.outside_score, database_length, params, pattern->effective_places, frequency) *
         hit.multiplier;
}

SeedFindings do_the_seed_search(SeedSearch* search, const SeedQueryPattern& pattern,
                                const PatternOccurrence& query) {
  constexpr double kMaxThreshold = 1000;
  const SeedReports& reports = search->reports;
  const double probability = pattern.compiled.probability;
  // The findings keep the address of the pattern, which therefore has to outlive them.
  SeedFindings findings{&pattern, query, database_letters(*search, pattern.compiled), {}, 0};
  const double letters = findings.database_length;
  if (reports.show_diagnostics) {
    *reports.text += Qel_TSPrintf(
        "effective database length=%.1e\n pattern probability=%.1e\nlengthXprobability=%.1e\n",
        letters, probability, probability * letters);
  }
  // This has to come before the scan, whose scorers are given these parameters. The fit allows ten
  // times the e-value to report, at most 1000: 10 gives 100, and 200 gives 1000. Nucleotide
  // searches keep the cutoff that is already set.
  if (!search->params.is_nucleotide) {
    search->params.cutoff_score =
        eValueFit(std::min(10 * search->expect_value, kMaxThreshold), letters, search->params,
                  pattern.effective_places, probability);
  }
  for (Piece& piece : scan_pieces(*search, pattern.compiled, query)) {
    findings.occurrences += piece.occurrences;
    std::move(piece.subjects.begin(), piece.subjects.end(), std::back_inserter(findings.subjects));
  }
  // The pieces were joined in the order of the database; report_hits stops at the first subject
  // that falls short and so needs the best first.
  quicksort_hits(&findings.subjects);
  if (reports.show_diagnostics) {
    *reports.text += "\nNumber of occurrences of pattern in the database is " +
                     std::to_string(findings.occurrences) + '\n';
  }
  return findings;
}

}  // namespace quorl
