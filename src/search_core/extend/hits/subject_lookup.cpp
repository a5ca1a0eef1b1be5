#include "search_core/extend/hits/subject_lookup.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <span>
#include <vector>

#include "runtime/threads/workers.h"
#include "search_core/engine/instructions.h"
#include "search_core/extend/hits/base_extension.h"
#include "search_core/extend/hits/indexed_words.h"
#include "search_core/extend/hits/word_flanks.h"
#include "search_core/lookup/large_words.h"
#include "search_core/lookup/nucleotide_scan.h"
#include "search_core/stats/parameters.h"

namespace quorl {
namespace {

constexpr int32_t kFlank = IndexedWord::kFlank;

// What all threads read.
struct Lookup {
  const NucleotideHits& finder;
  const QuorlQGLookupTable& table;
  const SubjectIndex& index;
  ScannedWords scanned;
  int32_t match;  // the score of one base
  FlankScores scores;
  BasePlanes query;
  BasePlanes ambiguous;  // codes that may score better than a mismatch
  BaseExtender extender;
};

// Looks up the words of one query context after the other.
//
// An extension of any word of a match gives the same score. So a diagonal has initial hits only
// where a word's extension reaches the cutoff, and that is known beforehand to be impossible for
// nearly all words. What is left is searched as a scan of the subject would do it, which for each
// diagonal depends on nothing but the words there.
class ContextLookup {
 public:
  explicit ContextLookup(const Lookup& lookup)
      : lookup_(lookup), finder_(lookup.finder), word_length_(lookup.scanned.length) {
    diagonal_.diag_table = std::make_unique<QuorlDiagTable>();
    diagonal_.diag_table->hit_levels.resize(1);
    finder_.extend_word = &diagonal_;
    finder_.init_hits = &init_hits;
  }

  void search(const QuorlContextInfo& context) {
    const QuorlUngappedCutoffs& cutoffs = lookup_.finder.cutoffs(context.query_offset);
    const int32_t least = std::max(cutoffs.cutoff_score, finder_.word_length * lookup_.match);
    needed_ = std::min(least - word_length_ * lookup_.match, FlankScores::kOpen / 2);
    diagonals_.clear();
    recent_.fill(INT32_MIN);
    const int32_t end = context.query_offset + context.query_length;
    find_words(context.query_offset, end);
    note_diagonals(cutoffs);
    std::sort(diagonals_.begin(), diagonals_.end());
    const auto last = std::unique(diagonals_.begin(), diagonals_.end());
    for (auto diagonal = diagonals_.begin(); diagonal != last; ++diagonal) {
      search_diagonal(*diagonal, context.query_offset, end);
    }
  }

  QuorlInitHitList init_hits;
  int64_t found = 0;
  int64_t extended = 0;

 private:
  // Leaves in hits_ what the bases beside the words allow to reach the cutoff.
  void find_words(int32_t start, int32_t end) {
    const QuorlQGLookupTable& table = lookup_.table;
    const IndexedQuery query = {lookup_.index, word_length_, table.packed_query.bases(),
                                lookup_.query, lookup_.ambiguous};
#ifdef __x86_64__
    if (usable_instructions >= Instructions::kAvx2) {
      const auto test =
          usable_instructions >= Instructions::kAvx512 ? test_flanks_avx512 : test_flanks_avx2;
      const FlankTestCounts counts =
          test(query, {start, end}, table.word_starts,
               {lookup_.scores, needed_, finder_.word_length - word_length_}, &hits_);
      found += counts.found;
      count_ = counts.kept;
      return;
    }
#endif
    count_ = 0;
    visit_indexed_words(
        query, {start, end}, [&](int32_t q) { return table.starts_word(q); },
        [&](int32_t q, std::span<const IndexedWord> list) { test_words(q, list); });
  }

  void test_words(int32_t q, std::span<const IndexedWord> list) {
    found += static_cast<int64_t>(list.size());
    if (hits_.size() <= count_ + list.size()) hits_.resize(2 * (count_ + list.size()));
    QuorlWordHit* out = hits_.data() + count_;
    const IndexedWord query(lookup_.query, q, word_length_);
    const uint32_t sure =
        ~IndexedWord::flanks_of(lookup_.ambiguous.from(q - kFlank).high, word_length_);
    const int32_t needed = needed_;
    for (const IndexedWord word : list) {
      *out = {q, word.offset()};
      out += lookup_.scores.most(word.differences(query) & sure) >= needed;
    }
    count_ = static_cast<size_t>(out - hits_.data());
  }

  // Notes the diagonals of the hits whose extensions reach the cutoff. More bases beside them tell
  // most others beforehand.
  void note_diagonals(const QuorlUngappedCutoffs& cutoffs) {
    constexpr size_t kAhead = 16;
    for (size_t i = 0; i < count_; ++i) {
      const int32_t later = hits_[std::min(i + kAhead, count_ - 1)].subject_offset;
      lookup_.index.planes.prefetch(later - 2 * kFlank);
      __builtin_prefetch(finder_.extender.subject.bytes + later / kBasesPerByte);
      const auto [q, s] = hits_[i];
      int32_t& recent = recent_[static_cast<uint32_t>(s - q) % recent_.size()];
      if (recent == s - q) continue;
      const uint64_t differences = sure_differences(lookup_.query, lookup_.ambiguous,
                                                    lookup_.index.planes, {q, s}, 2 * kFlank);
      if (lookup_.scores.most(differences, word_length_) < needed_) continue;
      if (lookup_.extender.extend(q, s, cutoffs.xdrop).score < cutoffs.cutoff_score) continue;
      diagonals_.push_back(recent = s - q);
    }
  }

  // Searches the words of a diagonal in the order of a scan, but for those inside an earlier hit.
  void search_diagonal(int32_t diagonal, int32_t query_start, int32_t query_end) {
    DiagEntry& last_hit = diagonal_.diag_table->hit_levels[0] = {};
    const PackedBases& subject = finder_.extender.subject;
    const int32_t step = lookup_.scanned.step;
    const int32_t last = subject.length - word_length_;
    const int32_t end = std::min(query_end + diagonal, last + 1);
    const auto search_word = [&](int32_t s) {
      const QuorlWordHit hit = {s - diagonal, s};
      if (!lookup_.table.starts_word(hit.query_offset)) return;
      if (lookup_.table.word_at(hit.query_offset) != subject.from(s) >> (64 - 2 * word_length_)) {
        return;
      }
      extended += finder_.extend_routine(&finder_, &hit, 1);
    };
    const auto next_word = [&](int32_t s) {
      return (std::max(s, last_hit.position()) + step - 1) / step * step;
    };
    for (int32_t s = next_word(std::max(query_start + diagonal, 0)); s < end;
         s = next_word(s + 1)) {
      search_word(s);
    }
    if (lookup_.scanned.also_last && end == last + 1 && last % step != 0) search_word(last);
  }

  const Lookup& lookup_;
  NucleotideHits finder_;
  const int32_t word_length_;  // of the index
  int32_t needed_ = 0;         // beside a word, to reach the cutoff
  QuorlExtendWord diagonal_;   // remembers one
  std::vector<QuorlWordHit> hits_;
  size_t count_ = 0;  // of hits_
  std::vector<int32_t> diagonals_;
  std::array<int32_t, 256> recent_;  // of diagonals_: most further hits lie there
};

int32_t largest_xdrop(const QuorlQueryInfo& info, const NucleotideHits& finder) {
  int32_t largest = 0;
  for (int32_t i = info.first_context; i <= info.last_context; ++i) {
    if (info.contexts[i].valid) {
      largest = std::max(largest, finder.word_params->context_cutoffs[i].xdrop);
    }
  }
  return largest;
}

}  // namespace

const SubjectIndex* find_subject_index(const NucleotideHits& finder,
                                       const LookupTableWrap* lookup_wrap,
                                       const QuorlSequenceBlk& subject) {
  if (lookup_wrap->kind != eLargeWordNaTable) return nullptr;
  const auto& table = *lookup_table<QuorlQGLookupTable>(lookup_wrap);
  if (!table.subject_indexes || subject.range_count > 0) return nullptr;
  return table.subject_indexes->find(
      {subject.ordinal_id, subject.chunk_index, scanned_words(lookup_wrap)},
      finder.extender.subject);
}

void look_up_query(const NucleotideHits& finder, const LookupTableWrap* lookup_wrap,
                   const QuorlQueryInfo& query_info, const SubjectIndex& index, int64_t* found,
                   int64_t* extended) {
  constexpr int32_t kContexts = 16;  // that a thread takes at a time
  const ScoreRows matrix = finder.extender.matrix;
  const PackedQuery& query = finder.table.packed_query;
  const Lookup lookup = {finder,
                         *lookup_table<QuorlQGLookupTable>(lookup_wrap),
                         index,
                         scanned_words(lookup_wrap),
                         matrix[0][0],
                         {matrix[0][0], matrix[0][1], largest_xdrop(query_info, finder)},
                         BasePlanes(query.bases()),
                         BasePlanes(query.ambiguous()),
                         {finder.extender, query.ambiguous()}};
  const int32_t threads = finder.extend_word->thread_count;
  std::vector<std::unique_ptr<ContextLookup>> lookups(static_cast<size_t>(threads));
  std::atomic<int32_t> next = query_info.first_context;
  run_workers(threads, [&](int32_t worker) {
    lookups[worker] = std::make_unique<ContextLookup>(lookup);
    for (int32_t first; (first = next.fetch_add(kContexts)) <= query_info.last_context;) {
      const int32_t last = std::min(first + kContexts - 1, query_info.last_context);
      for (int32_t i = first; i <= last; ++i) lookups[worker]->search(query_info.contexts[i]);
    }
  });
  for (const auto& part : lookups) {
    const std::vector<QuorlInitialHit>& hits = part->init_hits.hits;
    finder.init_hits->hits.insert(finder.init_hits->hits.end(), hits.begin(), hits.end());
    *found += part->found;
    *extended += part->extended;
  }
}

}  // namespace quorl
