#include "search_core/extend/hits/subject_lookup.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <numeric>
#include <span>
#include <utility>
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

// Where the initial hits of a query context end, by diagonal. In repeats there can be millions.
class SavedHits {
 public:
  void clear() {
    newest_.assign(kFewPlaces, -1);
    hits_.clear();
  }
  DiagEntry last(int32_t diagonal) const {
    int32_t i = newest_[place(diagonal)];
    while (i >= 0 && hits_[i].diagonal != diagonal) i = hits_[i].older;
    return i < 0 ? DiagEntry{} : hits_[i].end;
  }
  void add(int32_t diagonal, DiagEntry end) {
    hits_.push_back({diagonal, end, -1});
    if (hits_.size() <= newest_.size()) return link(hits_.size() - 1);
    newest_.assign(2 * newest_.size(), -1);
    for (size_t i = 0; i < hits_.size(); ++i) link(i);
  }

 private:
  struct Hit {
    int32_t diagonal;
    DiagEntry end;
    int32_t older;  // hit of the same place, or -1
  };
  size_t place(int32_t diagonal) const {
    constexpr uint32_t kGoldenRatio = 0x9E3779B9;
    return uint64_t{static_cast<uint32_t>(diagonal) * kGoldenRatio} * newest_.size() >> 32;
  }
  void link(size_t i) {
    hits_[i].older = std::exchange(newest_[place(hits_[i].diagonal)], static_cast<int32_t>(i));
  }

  static constexpr size_t kFewPlaces = 256;
  std::vector<int32_t> newest_;  // hit of each place, or -1
  std::vector<Hit> hits_;
};

// Looks up the words of one query context after the other.
//
// An extension of any word of a match gives the same score, and nearly all words are known
// beforehand to stay below the cutoff. What is left is extended as a scan of the subject would do
// it, which for each diagonal depends on nothing but the initial hits there.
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
    const int32_t start = context.query_offset, end = start + context.query_length;
    find_words(start, end);
    look_further();
    sort_hits(start, end);
    saved_.clear();
    extend_hits(cutoffs);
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

  // Leaves out those of hits_ that more bases beside them leave no chance, nearly all.
  void look_further() {
    constexpr size_t kAhead = 16;
    size_t kept = 0;
    for (size_t i = 0; i < count_; ++i) {
      const int32_t later = hits_[std::min(i + kAhead, count_ - 1)].subject_offset;
      lookup_.index.planes.prefetch(later - 2 * kFlank);
      const QuorlWordHit hit = hits_[i];
      const uint64_t differences =
          sure_differences(lookup_.query, lookup_.ambiguous, lookup_.index.planes, hit, 2 * kFlank);
      hits_[kept] = hit;
      kept += lookup_.scores.most(differences, word_length_) >= needed_;
    }
    count_ = kept;
  }

  // By their places in the query: so they come on each diagonal as in a scan of the subject.
  void sort_hits(int32_t start, int32_t end) {
    places_.assign(static_cast<size_t>(end - start) + 1, 0);
    const std::span hits(hits_.data(), count_);
    for (const QuorlWordHit& hit : hits) ++places_[hit.query_offset - start + 1];
    std::partial_sum(places_.begin(), places_.end(), places_.begin());
    sorted_.resize(count_);
    for (const QuorlWordHit& hit : hits) {
      lookup_.extender.prefetch(hit.subject_offset);
      sorted_[places_[hit.query_offset - start]++] = hit;
    }
  }

  void extend_hits(const QuorlUngappedCutoffs& cutoffs) {
    for (size_t i = 0; i < count_; ++i) {
      const auto [q, s] = sorted_[i];
      DiagEntry& last_hit = diagonal_.diag_table->hit_levels[0] = saved_.last(s - q);
      if (s < last_hit.position()) continue;
      if (lookup_.extender.extend(q, s, cutoffs.xdrop).score < cutoffs.cutoff_score) continue;
      if (finder_.extend_routine(&finder_, &sorted_[i], 1) == 0) continue;
      ++extended;
      saved_.add(s - q, last_hit);
    }
  }

  const Lookup& lookup_;
  NucleotideHits finder_;
  const int32_t word_length_;  // of the index
  int32_t needed_ = 0;         // beside a word, to reach the cutoff
  QuorlExtendWord diagonal_;   // remembers one
  std::vector<QuorlWordHit> hits_;
  size_t count_ = 0;  // of hits_
  std::vector<QuorlWordHit> sorted_;
  std::vector<int32_t> places_;  // in sorted_, of the hits at each query offset
  SavedHits saved_;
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
