/*
 * Finds word hits between a query and a packed subject, extends them without gaps and saves those
 * that reach the cutoff. With an index of the subject, one call finds and extends the hits and
 * just the good ones come back. Otherwise the hits arrive in batches, and what is remembered for
 * their diagonal decides whether they are extended. Both ways end in the same `save`, which either
 * stores the HSP or passes it on with a starting point for gapped extension. A scan has to end
 * with QuorlExtendWordExit, after its last hit.
 */
#include "legacy_engine/words/nucleotide_scan.h"

#include <algorithm>
#include <span>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/stats/score_block.h"
#include "legacy_engine/words/byte_word_table.h"
#include "legacy_engine/words/extend_word.h"
#include "legacy_engine/words/indexed_scan.h"
#include "legacy_engine/words/word_finders.h"
#include "search_core/extend/hits/base_extension.h"
#include "search_core/extend/hits/nucleotide_hits.h"

namespace quorl {
namespace {

// Pairs the query of the first context with the current subject. The packed query is passed in, as
// not each caller has one.
NucleotideExtender extender_of(const QuorlSearchBlk& search, const PackedBases& query) {
  return {search.contexts[search.first_context].query->sequence,
          query,
          {search.subject.sequence, search.subject.length},
          search.score_block->matrix,
          nullptr};
}

// The search of one subject in its index.
class NucleotideLookup {
 public:
  NucleotideLookup(QuorlSearchBlk* search, const ByteWordTable& table)
      : search_(*search),
        table_(table),
        pair_(extender_of(*search, table.query().bases())),
        extender_(pair_, table.query().ambiguous()) {}

  // The current subject must be one of the pieces of the index, which is found by its offset.
  void look_up(const IndexedSubject& subject) {
    const auto piece =
        std::ranges::find(subject.pieces, search_.subject.offset, &IndexedSubject::Piece::offset);
    const QUORL_ParameterBlk& parameters = search_.parameters;
    const IndexedHits hits =
        find_indexed_words(table_, extender_, *piece->index, *subject.scores, pair_.matrix[0][0],
                           -parameters.dropoff, parameters.cutoff_s2);
    // The index search reports the number of hits it extended, so both counters grow by the same
    // amount.
    search_.counters.second_pass_hits += hits.extended;
    search_.counters.second_pass_extensions += hits.extended;
    for (const auto& [word, ungapped] : hits.good) save(word, ungapped);
  }

 protected:
  void save(const QuorlWordHit& hit, const QuorlUngappedHit& found) {
    const auto [query_start, subject_start, length, score] = found;
    ++search_.counters.second_pass_good_extensions;
    if (!search_.parameters.gapped) {
      QuorlSaveCurrentHsp(&search_, score, query_start, subject_start, length,
                          search_.first_context);
      return;
    }
    // Gapped extension starts inside the word, at the last base of a byte.
    const int32_t q = hit.query_offset + table_.indexed_bases();
    const int32_t s = hit.subject_offset + table_.indexed_bases();
    // Five bases back is the last base of the byte before, if both sequences reach that far. From
    // q = 8 and s = 108 the start is 3 and 103. At q = 4 it is one base back, again 3, where five
    // would give -1.
    const int32_t back = std::min(q, s) > kBasesPerByte ? kBasesPerByte + 1 : 1;
    QuorlNtSaveCurrentHspGapped(&search_, score, query_start, subject_start, length, length,
                                q - back, s - back, search_.first_context, nullptr);
  }

  QuorlSearchBlk& search_;
  const ByteWordTable& table_;
  const NucleotideExtender pair_;
  const BaseExtender extender_;
};

// The same by going over it. Positions on a diagonal have its running offset added.
class NucleotideScan : NucleotideLookup {
 public:
  // The base class is built first, so `pair_` already knows the query's length when the diagonals
  // are fetched.
  NucleotideScan(QuorlSearchBlk* search, const ByteWordTable& table)
      : NucleotideLookup(search, table),
        memory_(extend_word_of(search, pair_.packed_query.length)),
        diagonals_(*memory_.diagonals->diag_table) {}

  void find_one_hit() {
    visit_hits([this](const QuorlWordHit& hit) {
      // A hit whose indexed bases end within the last extension on its diagonal would only repeat
      // it. If that ended at 120, a word ending at 116 is skipped and not counted.
      const int32_t word_end = hit.subject_offset + table_.indexed_bases() + diagonals_.offset;
      if (diagonals_.hsp_ends[diagonals_.index(hit)] >= word_end) return;
      ++search_.counters.second_pass_hits;
      QuorlNtWordExtend(hit);
    });
  }

  void find_two_hits() {
    visit_hits([this](const QuorlWordHit& hit) {
      DiagEntry& last_hit = diagonals_.at(hit);
      const int32_t position = hit.subject_offset + diagonals_.offset;
      const int32_t distance = position - last_hit.position();
      // An overlapping hit leaves the remembered one in place, so distances are measured from the
      // first of a run. With 8 exact bases and a window of 40, hits at 100, 104 and 108 make a
      // pair of the first and the third.
      if (distance < std::min(table_.exact_bases(), diagonals_.window)) return;
      bool is_saved = false;
      if (distance < diagonals_.window) {
        ++search_.counters.second_pass_hits;
        const int32_t saved = search_.hit_list->hspcnt();
        // A hit that lies more than a byte inside the last extension counts as a hit but isn't
        // extended again.
        if (position + kBasesPerByte >= diagonals_.hsp_ends[diagonals_.index(hit)]) {
          QuorlNtWordExtend(hit);
        }
        // After a saved HSP the diagonal starts afresh and needs two new hits. Otherwise this hit
        // can be the first of the next pair.
        is_saved = search_.hit_list->hspcnt() > saved;
      }
      last_hit = is_saved ? DiagEntry{} : DiagEntry::at(position, false);
    });
  }

 private:
  static constexpr size_t kFetchedAhead = 16;  // hits

  template <class Visit>
  void visit_hits(const Visit& visit) {
    // `shared_hits`, where set, supplies the hits in place of a scan of the table. The visitors
    // treat both alike.
    if (search_.shared_hits) {
      visit_part(search_.shared_hits(search_), visit);
    } else {
      table_.visit_hits(pair_.subject, search_.subject_threads, &memory_.nucleotide_hits,
                        [&](std::span<const QuorlWordHit> hits) { visit_part(hits, visit); });
    }
    QuorlExtendWordExit(&search_);
  }

  template <class Visit>
  void visit_part(std::span<const QuorlWordHit> hits, const Visit& visit) {
    for (size_t i = 0; i < hits.size(); ++i) {
      // The diagonals of a long query don't fit into the cache.
      const QuorlWordHit& soon = hits[std::min(i + kFetchedAhead, hits.size() - 1)];
      // Near the end the last hit is fetched repeatedly, which keeps the index in range. The 1
      // announces a write.
      __builtin_prefetch(&diagonals_.hsp_ends[diagonals_.index(soon)], 1);
      visit(hits[i]);
    }
  }

  // In both directions from the end of the indexed bases.
  void QuorlNtWordExtend(const QuorlWordHit& hit) {
    const int32_t q = hit.query_offset + table_.indexed_bases();
    const int32_t s = hit.subject_offset + table_.indexed_bases();
    ++search_.counters.second_pass_extensions;
    const QuorlUngappedHit found = extender_.extend(q, s, -search_.parameters.dropoff);
    // The end is stored even when the score is too low, so later hits don't repeat a poor
    // extension either.
    diagonals_.hsp_ends[diagonals_.index(hit)] =
        found.subject_start + found.length + diagonals_.offset;
    if (found.score >= search_.parameters.cutoff_s2) save(hit, found);
  }

  QUORL_ExtendWord& memory_;
  QuorlDiagTable& diagonals_;
};

}  // namespace

// With an index the memory for diagonals isn't touched at all.
void QuorlNtWordFinder(QuorlSearchBlk* search, const ByteWordTable& table) {
  if (search->indexed_subject) {
    NucleotideLookup(search, table).look_up(*search->indexed_subject);
  } else {
    NucleotideScan(search, table).find_one_hit();
  }
}

// Scans even if the subject has an index, because pairs of hits need the diagonals.
void QuorlNtWordFinder_mh(QuorlSearchBlk* search, const ByteWordTable& table) {
  NucleotideScan(search, table).find_two_hits();
}

// True means that the score stays below the cutoff; a score equal to it gives false. The query
// goes in without packed bases, just with its length.
bool QuorlNtWordUngappedExtend(const QuorlSearchBlk* search, int32_t query_offset,
                               int32_t subject_offset, int32_t cutoff) {
  const PackedBases query = {nullptr, search->contexts[search->first_context].query->length};
  return extender_of(*search, query)
             .extend_exactly(query_offset, subject_offset, -search->parameters.dropoff)
             .score < cutoff;
}

}  // namespace quorl
