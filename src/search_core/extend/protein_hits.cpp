#include "search_core/extend/protein_hits.h"

#include <algorithm>
#include <span>

#include "search_core/engine/messages.h"
#include "search_core/engine/parameters.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/translation.h"
#include "search_core/extend/context_cutoffs.h"
#include "search_core/extend/protein_extender.h"
#include "search_core/lookup/compressed_words.h"
#include "search_core/lookup/profile_words.h"
#include "search_core/lookup/protein_words.h"

namespace quorl {
namespace {

struct WordHitCounts {
  int64_t found;
  int64_t extended;
};

// Decides which word hits of a subject are extended, and keeps what reaches the cutoff.
template <class Scores, class Cutoffs>
class HitFinder {
 public:
  HitFinder(const Extender<Scores>& extender, Cutoffs cutoffs, QuorlDiagTable* diagonals,
            QuorlInitHitList* init_hits)
      : extender_(extender), cutoffs_(cutoffs), diagonals_(*diagonals), init_hits_(init_hits) {}

  void add(std::span<const QuorlWordHit> hits) {
    counts_.found += static_cast<int64_t>(hits.size());
    if (diagonals_.multiple_hits) {
      add_two_hit(hits);
    } else {
      add_one_hit(hits);
    }
  }

  WordHitCounts counts() const { return counts_; }

 private:
  // A diagonal's entry is the position up to which its last event matters: a window behind the last
  // hit or, with the flag, the end of an extension. A hit behind that is the new last hit.
  void add_two_hit(std::span<const QuorlWordHit> hits) {
    const int32_t offset = diagonals_.offset;
    const int32_t mask = diagonals_.mask;
    const int32_t window = diagonals_.window;
    // As far before the entry's position a hit neither overlaps the last one nor lies behind the
    // window.
    const uint32_t reach = 2 * std::max(window - extender_.word_length, 0);
    DiagEntry* const levels = diagonals_.hit_levels.data();
    for (const QuorlWordHit& hit : hits) {
      DiagEntry& level = levels[(hit.query_offset - hit.subject_offset) & mask];
      const int32_t position = hit.subject_offset + offset;
      const int32_t behind = 2 * position - level.value;
      if (behind + reach < reach && !level.flag()) [[unlikely]] {
        level = extend_two_hit(hit, level.position() - window - offset + extender_.word_length);
      } else {
        // Whether it is the new last hit or changes nothing is a toss-up, so this is no branch.
        const int32_t last_hit = 2 * (position + window);
        level.value ^= (level.value ^ last_hit) & -static_cast<int32_t>(behind >= 0);
      }
    }
  }

  // Returns the diagonal's new state. Kept out of the loop above, which needs the registers.
  [[gnu::noinline]] DiagEntry extend_two_hit(const QuorlWordHit& hit, int32_t first_end) {
    const auto [q, s] = hit;
    const QuorlUngappedCutoffs& cutoffs = cutoffs_(q);
    const Extension extension = extender_.two_hit(q, s, first_end, cutoffs.xdrop);
    save(q, s, extension.hit, cutoffs);
    if (extension.to_the_right) return DiagEntry::at(last_inside(extension), true);
    return DiagEntry::at(s + diagonals_.offset + diagonals_.window, false);
  }

  void add_one_hit(std::span<const QuorlWordHit> hits) {
    for (const auto& [q, s] : hits) {
      DiagEntry& level = diagonals_.hit_levels[(q - s) & diagonals_.mask];
      if (s + diagonals_.offset < level.position()) continue;
      const QuorlUngappedCutoffs& cutoffs = cutoffs_(q);
      const Extension extension = extender_.one_hit(q, s, cutoffs.xdrop);
      save(q, s, extension.hit, cutoffs);
      level = DiagEntry::at(last_inside(extension) + 1, false);
    }
  }

  // The last word that is wholly inside the extension.
  int32_t last_inside(const Extension& extension) const {
    return extension.last_subject - extender_.word_length + diagonals_.offset;
  }

  void save(int32_t q, int32_t s, const QuorlUngappedHit& hit,
            const QuorlUngappedCutoffs& cutoffs) {
    ++counts_.extended;
    if (hit.score >= cutoffs.cutoff_score) QUORL_SaveInitialHit(init_hits_, q, s, hit);
  }

  Extender<Scores> extender_;
  Cutoffs cutoffs_;
  QuorlDiagTable& diagonals_;
  QuorlInitHitList* init_hits_;
  WordHitCounts counts_ = {0, 0};
};

// Leaves the subject behind.
void finish(const QuorlSequenceBlk* subject, const WordHitCounts& counts,
            QuorlExtendWord* extend_word, QuorlInitHitList* init_hits, QuorlUngappedStats* stats) {
  Quorl_ExtendWordExit(extend_word, subject->length);
  Quorl_UngappedStatsUpdate(stats, counts.found, counts.extended,
                            static_cast<int32_t>(init_hits->hits.size()));
  Quorl_InitHitListSortByScore(init_hits);
}

// What the word finder needs to know of either kind of table.
struct ProteinTable {
  int32_t word_length;
  ProteinScanRoutine scan;
  bool by_position;
};

ProteinTable protein_table(const LookupTableWrap* lookup_wrap) {
  if (lookup_wrap->kind == eCompressedProteinTable) {
    const auto& table = *lookup_table<QuorlCompressedAaLookupTable>(lookup_wrap);
    return {table.word_length, table.scan_routine, false};
  }
  const auto& table = *lookup_table<QuorlAaLookupTable>(lookup_wrap);
  return {table.word_length, table.scan_routine, table.use_pssm};
}

}  // namespace

int16_t QuorlAaWordFinder(const QuorlSequenceBlk* subject, const QuorlSequenceBlk* query,
                          const QuorlQueryInfo* query_info, const LookupTableWrap* lookup_wrap,
                          ScoreRows matrix, const QuorlInitialWordParameters* word_params,
                          QuorlExtendWord* extend_word, QuorlWordHit* offset_pairs,
                          int32_t max_hits, QuorlInitHitList* init_hits,
                          QuorlUngappedStats* ungapped_stats) {
  const ProteinTable table = protein_table(lookup_wrap);
  const ContextCutoffs cutoffs(query_info, word_params, &extend_word->context_index);
  const auto search = [&](auto scores) {
    HitFinder finder(Extender<decltype(scores)>{scores, subject->sequence, subject->length,
                                                query->length, table.word_length},
                     cutoffs, extend_word->diag_table.get(), init_hits);
    for (int32_t offset = 0; offset <= subject->length - table.word_length;) {
      const int32_t count = table.scan(lookup_wrap, subject, &offset, offset_pairs, max_hits);
      finder.add({offset_pairs, static_cast<size_t>(count)});
    }
    finish(subject, finder.counts(), extend_word, init_hits, ungapped_stats);
  };
  if (table.by_position) {
    search(PositionScores{matrix});
  } else {
    search(LetterScores{matrix.first, query->sequence});
  }
  return 0;
}

int16_t QuorlRPSWordFinder(const QuorlSequenceBlk* subject, const QuorlSequenceBlk* query,
                           const QuorlQueryInfo*, const LookupTableWrap* lookup_wrap,
                           ScoreRows matrix, const QuorlInitialWordParameters* word_params,
                           QuorlExtendWord* extend_word, QuorlWordHit*, int32_t,
                           QuorlInitHitList* init_hits, QuorlUngappedStats* ungapped_stats) {
  auto* table = lookup_table<RPSLookupTable>(lookup_wrap);
  // The cutoffs are those of the user's query, which is the subject here.
  int32_t context = subject->ordinal_id;
  if (subject->frame != 0) {
    context = QUORL_FrameToContext(subject->frame, kRpsTquorln) + 6 * subject->ordinal_id;
  }
  const QuorlUngappedCutoffs& cutoffs = word_params->context_cutoffs[context];

  HitFinder finder(
      Extender<PositionScores>{PositionScores{matrix}, subject->sequence, subject->length,
                               query->length, table->wordsize},
      [&](int32_t) -> const QuorlUngappedCutoffs& { return cutoffs; },
      extend_word->diag_table.get(), init_hits);
  for (int32_t offset = 0; offset <= subject->length - table->wordsize;) {
    QuorlRPSScanSubject(table, subject, &offset);
    for (const ProfileHitBucket& bucket : table->bucket_array) finder.add(bucket.offset_pairs);
  }
  finish(subject, finder.counts(), extend_word, init_hits, ungapped_stats);
  return 0;
}

}  // namespace quorl
