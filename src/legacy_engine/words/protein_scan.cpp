/*
 * Finds word hits of joined protein queries in a subject, extends them without gaps and saves the
 * extensions as HSPs. `find_hsps` prepares the reusable memory, picks the kind of scores and runs
 * a ProteinScan. That goes word by word, over the whole subject at once, or over stretches of it
 * on several threads. Each way collects its extensions in `memory.found`, and they are sorted and
 * saved only after the scan, so the way taken doesn't set their order. Query positions count
 * through the joined letters until `save_hits` makes them relative to a context.
 */
#include "legacy_engine/words/protein_scan.h"

#include <algorithm>
#include <span>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/stats/score_block.h"
#include "legacy_engine/words/extend_word.h"
#include "legacy_engine/words/protein_table.h"
#include "search_core/extend/hits/many_hits.h"
#include "search_core/extend/hits/protein_stretches.h"

namespace quorl {
namespace {

// Goes through the subject's words with their cells until `visit` returns false.
template <class Visit>
void visit_words(const QuorlSequenceBlk& subject, const QuorlAaLookupTable& table,
                 const Visit& visit) {
  int32_t cell = 0;
  for (int32_t i = 0; i < subject.length; ++i) {
    // The mask drops the letter that leaves the word. With 5 bits to a letter and a mask of 15
    // bits, the letters 1, 2 and 3 give 1024 + 64 + 3 = 1091.
    cell = (cell << table.charsize | subject.sequence[i]) & table.mask;
    // Negative until the first word is complete.
    const int32_t s = i - table.word_length + 1;
    if (s >= 0 && !visit(s, cell)) return;
  }
}

// Gives the finder one hit at a time, so that a search for only the first extension can stop right
// behind it.
template <class Finder>
void find_one_by_one(const QuorlSequenceBlk& subject, const ProteinTable& table,
                     bool only_the_first, const QuorlInitHitList& found, Finder* finder) {
  visit_words(subject, table.cells(), [&](int32_t s, int32_t cell) {
    bool goes_on = true;
    table.visit_offsets(cell, [&](int32_t q) {
      // `visit_offsets` can't be told to stop, so the remaining offsets of the cell are passed
      // over here.
      if (!goes_on) return;
      const QuorlWordHit hit = {q, s};
      finder->add({&hit, 1});
      goes_on = !only_the_first || found.hits.empty();
    });
    // The table lists a repeated word a limited number of times. The hits left out are added to
    // the count without being extended.
    if (table.has_repeats()) finder->counts.found += table.missing_hits(cell);
    return goes_on;
  });
}

// Finds hits with one kind of scores.
template <class Scores>
class ProteinScan {
 public:
  ProteinScan(const QuorlSearchBlk& search, const ProteinTable& table, const Scores& scores,
              bool two_hits, QUORL_ExtendWord* memory)
      : search_(search),
        table_(table),
        cells_(table.cells()),
        scores_(scores),
        two_hits_(two_hits),
        memory_(*memory) {
    set_cutoffs();
  }

  WordHitCounts run() {
    QuorlSequenceBlk subject = {};
    subject.sequence = const_cast<uint8_t*>(search_.subject.sequence);
    subject.length = search_.subject.length;
    QuorlExtendWord* const diagonals = memory_.diagonals.get();
    diagonals->thread_count = search_.subject_threads;
    // The scanners of the core engine leave very short subjects out.
    if (subject.length < 2 * cells_.word_length - 1 || table_.has_repeats() ||
        search_.first_pass_running) {
      // Repeated words need a count for each cell, and the first pass ends at its first extension.
      // `find` does neither.
      auto finder = make_finder(subject, diagonals, &memory_.found);
      find_one_by_one(subject, table_, search_.first_pass_running, memory_.found, &finder);
      return finder.counts;
    }
    if (!can_share_stretches(subject, *diagonals)) {
      return find(subject, diagonals, memory_.word_hits, &memory_.found);
    }
    // A finder changes its diagonals, so the stretches get a function that makes new ones and the
    // size of a buffer, in place of those in `memory_`.
    const StretchSearch stretches = {
        [this](const auto&... arguments) { return find(arguments...); },
        [this] { return new_diagonals(query_length(), search_.parameters.window_size); },
        cells_.word_length, memory_.word_hits.size(), &diagonals->diag_table->extensions};
    return find_in_stretches(stretches, subject, diagonals->thread_count, &memory_.found);
  }

 private:
  using Finder = HitFinder<Scores, ContextCutoffs, HitRules::kOlder>;

  int32_t query_length() const { return static_cast<int32_t>(table_.letters().size()); }

  // Those of the pass that runs. Two hits may have an X-drop that depends on the query they lie in,
  // which is that of the word's last letter.
  void set_cutoffs() {
    const QUORL_ParameterBlk& parameters = search_.parameters;
    const QUORL_ExtendWord::CutoffSource source = {
        query_length(), cells_.word_length, parameters.dropoff, parameters.cutoff_s2, two_hits_};
    // The memory outlasts a subject, so the cutoffs are made again only when what they were made
    // from has changed.
    if (source == memory_.cutoff_source) return;
    memory_.cutoff_source = source;
    // The index was made for the old stretches and would point to wrong cutoffs.
    memory_.diagonals->context_index.clear();
    const auto set = [&](size_t i, int32_t start, int32_t dropoff) {
      memory_.stretches[i].query_offset = start;
      memory_.stretches[i].query_length = query_length() - start;
      memory_.cutoffs[i] = {-dropoff, -dropoff, parameters.cutoff_s2, 0};
    };
    // One-hit searches, and those without an X-drop for each query, use a single entry for all
    // letters.
    const size_t queries = two_hits_ ? parameters.query_dropoffs.size() : 0;
    memory_.stretches.resize(std::max<size_t>(queries, 1));
    memory_.cutoffs.resize(memory_.stretches.size());
    set(0, 0, parameters.dropoff);
    for (size_t i = 0; i < queries; ++i) {
      // A word belongs to the query of its last letter, so the stretch begins word_length - 1
      // letters early. For a query at 100 and words of three letters that is 98. The first query
      // replaces the general entry set above.
      const auto [start, dropoff] = parameters.query_dropoffs[i];
      set(i, std::max(start - cells_.word_length + 1, 0), dropoff);
    }
  }

  Finder make_finder(const QuorlSequenceBlk& subject, QuorlExtendWord* diagonals,
                     QuorlInitHitList* hits) const {
    // Set for each finder, as the same diagonals may have served the other kind of search before.
    diagonals->diag_table->multiple_hits = two_hits_;
    return {{scores_, subject.sequence, subject.length, query_length(), cells_.word_length},
            {memory_.stretches, memory_.cutoffs.data(), &diagonals->context_index},
            diagonals->diag_table.get(),
            hits};
  }

  // May run for several stretches at once, so it writes only through its arguments and just reads
  // the cutoffs in `memory_`.
  WordHitCounts find(const QuorlSequenceBlk& subject, QuorlExtendWord* diagonals,
                     std::span<QuorlWordHit> buffer, QuorlInitHitList* hits) const {
    Finder finder = make_finder(subject, diagonals, hits);
    const LookupTableWrap wrap = {eProteinTable, const_cast<QuorlAaLookupTable*>(&cells_), nullptr};
    // When this returns true it has dealt with the whole subject, and the scan below must not add
    // the hits again.
    if (find_many_hits(&wrap, &subject, &finder)) return finder.counts;
    for (int32_t offset = 0; offset <= subject.length - cells_.word_length;) {
      // The scan moves `offset` on to where it stopped, perhaps because the buffer was full, and
      // the loop continues there.
      const int32_t count = cells_.scan_routine(&wrap, &subject, &offset, buffer.data(),
                                                static_cast<int32_t>(buffer.size()));
      finder.add(buffer.first(count));
    }
    return finder.counts;
  }

  const QuorlSearchBlk& search_;
  const ProteinTable& table_;
  const QuorlAaLookupTable& cells_;
  const Scores scores_;
  const bool two_hits_;
  QUORL_ExtendWord& memory_;
};

void save_hits(QuorlSearchBlk* search, const ProteinTable& table,
               std::vector<QuorlInitialHit>* hits) {
  // Sorts by the place of the word hit, not by where its extension starts.
  std::ranges::sort(*hits, {}, [](const QuorlInitialHit& hit) {
    return std::pair(hit.subject_offset, hit.query_offset);
  });
  for (const QuorlInitialHit& hit : *hits) {
    const auto [query_start, subject_start, length, score] = *hit.ungapped;
    // The context is that of the extension's first letter. A start of 130 in a context that begins
    // at 120 is saved as 10.
    const ProteinTable::Context& context = table.context_of(query_start);
    QuorlSaveCurrentHsp(search, score, query_start - context.start, subject_start, length,
                        static_cast<int16_t>(context.number));
  }
}

void find_hsps(QuorlSearchBlk* search, const ProteinTable& table, bool two_hits) {
  // Such a subject holds no word. Nothing has been touched yet, so there is nothing to tidy up.
  if (search->subject.length < table.cells().word_length) return;
  QUORL_ExtendWord& memory = extend_word_of(search, static_cast<int32_t>(table.letters().size()));
  // The buffer has to take the offsets of the fullest cell at once, hence its size by the longest
  // chain.
  memory.word_hits.resize(table.cells().longest_chain + HIT_BUFFER_MARGIN);
  memory.found.hits.clear();
  // Each kind of scores gets its own ProteinScan, so the choice is made once and not for each
  // letter.
  const auto find = [&](auto scores) {
    return ProteinScan(*search, table, scores, two_hits, &memory).run();
  };
  const WordHitCounts counts =
      search->position_based
          ? find(table.position_scores())
          : find(LetterScores{search->score_block->matrix.data(), table.letters().data()});
  QuorlExtendWordExit(search);

  SearchCounters& counters = search->counters;
  // What the finder kept has passed the cutoff, so its number is that of the good extensions.
  const auto saved = static_cast<int64_t>(memory.found.hits.size());
  const bool first = search->first_pass_running;
  (first ? counters.first_pass_hits : counters.second_pass_hits) += counts.found;
  (first ? counters.first_pass_extensions : counters.second_pass_extensions) += counts.extended;
  (first ? counters.first_pass_good_extensions : counters.second_pass_good_extensions) += saved;
  save_hits(search, table, &memory.found.hits);
}

}  // namespace

void QuorlWordFinder_contig(QuorlSearchBlk* search, const ProteinTable& table) {
  find_hsps(search, table, false);
}

// Asks for two hits before an extension. The X-drops of single queries apply only here.
void QuorlWordFinder_mh_contig(QuorlSearchBlk* search, const ProteinTable& table) {
  find_hsps(search, table, true);
}

}  // namespace quorl
