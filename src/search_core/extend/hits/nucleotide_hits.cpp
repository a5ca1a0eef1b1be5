#include "search_core/extend/hits/nucleotide_hits.h"

#include <algorithm>
#include <bit>
#include <memory>
#include <optional>
#include <span>
#include <utility>

#include "runtime/threads/workers.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/extend/hits/indexed_words.h"
#include "search_core/extend/hits/nucleotide_finder.h"
#include "search_core/extend/hits/subject_lookup.h"
#include "search_core/lookup/large_words.h"
#include "search_core/lookup/nucleotide_scan.h"
#include "search_core/lookup/possible_words.h"
#include "search_core/stats/parameters.h"

namespace quorl {

namespace {

// s_QuorlRightExtend: how far an exact match goes on, up to an ambiguity code or the query
// context's end.
int32_t exact_matches_after(const NucleotideHits& finder, int32_t q, int32_t s, int32_t most) {
  most = std::min({most, finder.extender.packed_query.length - q, finder.range_end - s});
  return matches_after(finder.extender.packed_query, finder.table.packed_query.ambiguous(),
                       finder.extender.subject, q, s, most);
}

// A word that begins in a masked stretch of the query counts only when the match goes on behind
// that stretch for a whole word; one that ends in a masked stretch never counts.
bool s_IsWordSeedMasked(const NucleotideHits& finder, int32_t q, int32_t s) {
  const std::vector<SSeqRange>& masked = finder.table.masked_locations;
  const int32_t end = q + finder.word_length;
  for (size_t i = 0; i < masked.size(); ++i) {
    if (end - 1 >= masked[i].left && end - 1 <= masked[i].right) return true;
    if (q < masked[i].left || q > masked[i].right) continue;
    const int32_t needed = masked[i].right + 1 - q;
    if (i + 1 < masked.size() && masked[i + 1].left >= end && masked[i + 1].left - end < needed) {
      return true;
    }
    return exact_matches_after(finder, end, s + finder.word_length, needed) < needed;
  }
  return false;
}

// What was last found on a diagonal. Both memories of diagonals give and take it.
struct DiagonalState {
  int32_t last_end;        // of the hit
  bool saved;              // as an initial hit
  int32_t unsaved_length;  // of the hit, when it was not saved
};

class TableDiagonals {
 public:
  explicit TableDiagonals(QuorlDiagTable* table) : table_(*table) {}

  int32_t offset() const { return table_.offset; }
  // Diagonals with the same place share their memory.
  int32_t place(int32_t diagonal) const { return diagonal & table_.mask; }

  DiagonalState find(int32_t diagonal) const {
    const int32_t index = place(diagonal);
    const DiagEntry& level = table_.hit_levels[index];
    return {level.position(), level.flag(), table_.multiple_hits ? table_.hit_lengths[index] : 0};
  }

  void record(int32_t diagonal, int32_t, const DiagonalState& state) {
    const int32_t index = place(diagonal);
    table_.hit_levels[index] = DiagEntry::at(state.last_end, state.saved);
    if (table_.multiple_hits) {
      table_.hit_lengths[index] = static_cast<uint8_t>(std::min(state.unsaved_length, 255));
    }
  }

 private:
  QuorlDiagTable& table_;
};

class HashDiagonals {
 public:
  // Cells that lie further back than `reach` may be taken over.
  HashDiagonals(QuorlDiagHash* hash, int32_t reach) : hash_(*hash), reach_(reach) {}

  int32_t offset() const { return hash_.offset; }
  int32_t place(int32_t diagonal) const {
    return static_cast<int32_t>(QuorlDiagHash::bucket(diagonal));
  }

  DiagonalState find(int32_t diagonal) const {
    for (int32_t i = hash_.backbone[place(diagonal)]; i != 0; i = hash_.chain[i].next) {
      const DiagChainCell& cell = hash_.chain[i];
      if (cell.diag == diagonal) return {cell.level, cell.hit_saved != 0, cell.hit_len};
    }
    return {};
  }

  void record(int32_t diagonal, int32_t position, const DiagonalState& state) {
    int32_t& head = hash_.backbone[place(diagonal)];
    int32_t index = head;
    while (index != 0 && hash_.chain[index].diag != diagonal &&
           position - hash_.chain[index].level <= reach_) {
      index = hash_.chain[index].next;
    }
    if (index == 0) {
      index = static_cast<int32_t>(hash_.chain.size());
      hash_.chain.push_back({0, 0, 0, 0, head});
      head = index;
    }
    DiagChainCell& cell = hash_.chain[index];
    cell = {diagonal, state.last_end, state.saved, state.unsaved_length, cell.next};
  }

 private:
  QuorlDiagHash& hash_;
  int32_t reach_;
};

// Takes verified words one by one and decides with the diagonals which are extended. With a window
// two hits are needed within it, on one diagonal or on neighbouring ones.
template <class Diagonals>
class WordHits {
 public:
  WordHits(NucleotideHits* finder, Diagonals diagonals, int32_t window, int32_t neighbours)
      : finder_(*finder), diagonals_(diagonals), window_(window), neighbours_(neighbours) {}

  int32_t place(int32_t diagonal) const { return diagonals_.place(diagonal); }

  // True when an initial hit was saved.
  bool add(int32_t q, int32_t s) {
    // Without a window a hit only hides the words that overlap it, and those are as hopeless as it
    // is. So most words need no look at their diagonals.
    if (finder_.possible_flanks && is_hopeless<2>(q, s, finder_.word_params->cutoff_min)) {
      return false;
    }
    const int32_t diagonal = s - q;
    const int32_t start = s + diagonals_.offset();
    const DiagonalState last = diagonals_.find(diagonal);
    if (start < last.last_end) return false;  // inside an earlier hit

    int32_t end = start + finder_.word_length;
    bool extend = window_ <= 0 || (!last.saved && end <= last.last_end + window_ &&
                                   is_in_query_of(q, diagonal, last));
    if (!extend && !is_discontiguous()) {
      const int32_t more = exact_matches_after(finder_, q + finder_.word_length,
                                               s + finder_.word_length, finder_.word_length);
      end += more;
      extend = more == finder_.word_length;  // as good as two hits
    }
    const bool beside = !extend && has_neighbour(q, diagonal, start, end);
    if (extend || beside) {
      const int32_t saved_end = save(q, s, end - diagonals_.offset(), beside);
      if (saved_end >= 0) {
        diagonals_.record(diagonal, start, {saved_end + diagonals_.offset(), true, 0});
        return true;
      }
    }
    diagonals_.record(diagonal, start, {end, false, end - start});
    return false;
  }

 private:
  bool is_discontiguous() const { return finder_.word_length != finder_.table.word_length; }

  // Whether an earlier hit lies in the same query as this offset, so that both can be a pair.
  bool is_in_query_of(int32_t q, int32_t diagonal, const DiagonalState& hit) const {
    return hit.last_end - diagonals_.offset() - diagonal > finder_.cutoffs.query_at(q).start;
  }

  // Whether a nearby diagonal has an unsaved hit within the window, before this one.
  bool has_neighbour(int32_t q, int32_t diagonal, int32_t start, int32_t end) const {
    const int32_t earliest = start + finder_.word_length - window_;
    const int32_t latest = end - 2 * finder_.word_length;
    for (int32_t i = 1; i <= neighbours_; ++i) {
      const DiagonalState above = diagonals_.find(diagonal + i);
      if (above.unsaved_length != 0 && above.last_end - i >= earliest &&
          above.last_end - above.unsaved_length <= latest &&
          is_in_query_of(q, diagonal + i, above)) {
        return true;
      }
      const DiagonalState below = diagonals_.find(diagonal - i);
      if (below.unsaved_length != 0 && below.last_end >= earliest &&
          below.last_end - below.unsaved_length + i <= latest &&
          is_in_query_of(q, diagonal - i, below)) {
        return true;
      }
    }
    return false;
  }

  // Returns the subject offset behind the saved hit, or -1 when it is below the cutoff.
  int32_t save(int32_t q, int32_t s, int32_t word_end, bool whatever_its_score) {
    if (!finder_.word_params->ungapped_extension) {
      QUORL_SaveInitialHit(finder_.init_hits, q, s, std::nullopt);
      return word_end;
    }
    const QuorlUngappedCutoffs& cutoffs = finder_.cutoffs(q);
    if (!whatever_its_score && is_hopeless<1>(q, s, cutoffs.cutoff_score)) return -1;
    const QuorlUngappedHit hit = extend(q, s, word_end, cutoffs);
    if (hit.score < cutoffs.cutoff_score && !whatever_its_score) return -1;
    QUORL_SaveInitialHit(finder_.init_hits, q, s, hit);
    return hit.subject_start + hit.length;
  }

  // Whether the bases beside the word show that its extension stays below the cutoff. For most
  // words one flank on each side does, for nearly all others two.
  template <int32_t kFlanks>
  bool is_hopeless(int32_t q, int32_t s, int32_t cutoff) const {
    constexpr int32_t kBefore = kFlanks * IndexedWord::kFlank;
    const int32_t word_length = finder_.word_length;
    if (!finder_.flank_scores || std::min(q, s) < kBefore ||
        word_length + 2 * IndexedWord::kFlank > PackedBases::kAtOnce) {
      return false;
    }
    q -= kBefore;
    s -= kBefore;
    uint64_t window = uint64_t{differences(q, s)} << 32;
    const int32_t needed = cutoff - word_length * finder_.exact_extender.match();
    if (kFlanks == 1) {
      return finder_.flank_scores->most(IndexedWord::flanks_of(window, word_length)) < needed;
    }
    window |= differences(q + PackedBases::kAtOnce, s + PackedBases::kAtOnce);
    return finder_.flank_scores->most(window, word_length) < needed;
  }

  // Which of 32 bases surely differ, the first one in the highest bit.
  uint32_t differences(int32_t q, int32_t s) const {
    const uint64_t differences =
        finder_.extender.packed_query.from(q) ^ finder_.extender.subject.from(s);
    const PackedQuery& query = finder_.table.packed_query;
    const uint64_t unknown = query.all_known() ? 0 : query.ambiguous().from(q);
    return lower_bits((differences | differences >> 1) & ~unknown);
  }

  QuorlUngappedHit extend(int32_t q, int32_t s, int32_t word_end,
                          const QuorlUngappedCutoffs& cutoffs) const {
    if (cutoffs.reduced_cutoff > sure_score_) {
      const QuorlUngappedHit rough = finder_.extender.extend_roughly(q, s, word_end, cutoffs.xdrop,
                                                                     finder_.cutoffs.query_at(q));
      if (rough.score < cutoffs.reduced_cutoff) return rough;
    }
    return finder_.exact_extender.extend(q, s, cutoffs.xdrop);
  }

  // What a word scores in a rough extension: it has so many whole bytes wherever it begins.
  int32_t score_of_whole_bytes() const {
    if (is_discontiguous()) return 0;
    return (finder_.word_length + 1 - kBasesPerByte) / kBasesPerByte *
           finder_.extender.packed_score_table[0];
  }

  NucleotideHits& finder_;
  Diagonals diagonals_;
  int32_t window_;
  int32_t neighbours_;  // diagonals on each side where a second hit may lie
  int32_t sure_score_ = score_of_whole_bytes();
};

// Words that are only verified for now.
class KeptWords {
 public:
  explicit KeptWords(NucleotideHits* finder) : finder_(*finder) {}
  bool add(int32_t q, int32_t s) {
    *finder_.kept++ = {q, s};
    return false;
  }

 private:
  NucleotideHits& finder_;
};

// Diagonals on each side of a hit's own where a second hit may lie.
int32_t neighbouring_diagonals(const NucleotideHits& finder) {
  const QuorlInitialWordOptions& options = *finder.word_params->options;
  return std::max(std::min(options.window - finder.word_length, options.off_diagonal_range), 0);
}

template <class Visit>
int32_t with_diagonals(NucleotideHits* finder, const Visit& visit) {
  const int32_t window = finder->word_params->options->window;
  const int32_t neighbours = neighbouring_diagonals(*finder);
  if (QuorlDiagHash* hash = finder->extend_word->diag_hash.get()) {
    const HashDiagonals diagonals(hash, neighbours + window + 1);
    return visit(WordHits(finder, diagonals, window, neighbours));
  }
  const TableDiagonals diagonals(finder->extend_word->diag_table.get());
  return visit(WordHits(finder, diagonals, window, neighbours));
}

template <class Visit>
int32_t with_word_hits(NucleotideHits* finder, const Visit& visit) {
  return finder->kept ? visit(KeptWords(finder)) : with_diagonals(finder, visit);
}

// Hits lie far from each other in a long query.
[[gnu::always_inline]] inline void prefetch_later(const NucleotideHits& finder,
                                                  std::span<const QuorlWordHit> hits) {
  constexpr size_t kAhead = 16;
  constexpr int32_t kLongQuery = 1 << 17;  // does not fit into the cache
  if (hits.size() <= kAhead) return;
  const PackedQuery& query = finder.table.packed_query;
  const int32_t q = hits[kAhead].query_offset;
  if (finder.possible_flanks) {
    query.prefetch(q);
  } else if (finder.extender.packed_query.length >= kLongQuery) {  // most are extended
    query.prefetch_around(q);
    finder.cutoffs.prefetch(q);
  }
}

// For tables whose words are as long as a match.
int32_t s_QuorlNaExtendDirect(NucleotideHits* finder, const QuorlWordHit* offset_pairs,
                              int32_t count) {
  return with_word_hits(finder, [&](auto word_hits) {
    int32_t saved = 0;
    for (int32_t i = 0; i < count; ++i) {
      prefetch_later(*finder, {offset_pairs + i, offset_pairs + count});
      saved += word_hits.add(offset_pairs[i].query_offset, offset_pairs[i].subject_offset);
    }
    return saved;
  });
}

// For tables with shorter words: each must lie in a match of the full length, and the earliest
// place of that match is taken.
int32_t s_QuorlNaExtend(NucleotideHits* finder, const QuorlWordHit* offset_pairs, int32_t count) {
  const NucleotideExtender& pair = finder->extender;
  const int32_t table_word_length = finder->table.table_word_length;
  const int32_t missing = finder->word_length - table_word_length;
  const PackedBases unmatchable = finder->table.packed_query.ambiguous();
  const bool has_masks = !finder->table.masked_locations.empty();
  // Most words lie in matches that are too short, which shows at one look at the bases around them.
  const bool one_look = table_word_length + 2 * missing <= PackedBases::kAtOnce;
  const auto differ = [&](int32_t q, int32_t s) { return pair.packed_query[q] != pair.subject[s]; };
  const auto is_short_match = [&](int32_t q, int32_t s) __attribute__((always_inline)) {
    if (missing == 1) {
      return s + table_word_length < pair.subject.length && differ(q - 1, s - 1) &&
             differ(q + table_word_length, s + table_word_length);
    }
    const uint64_t differences =
        pair.packed_query.from(q - missing) ^ pair.subject.from(s - missing);
    const uint64_t before = differences >> 2 * (PackedBases::kAtOnce - missing);
    const uint64_t behind = differences << 2 * (missing + table_word_length);
    return std::countr_zero(before) / 2 + std::countl_zero(behind) / 2 < missing;
  };
  return with_word_hits(finder, [&](auto word_hits) {
    int32_t saved = 0;
    for (int32_t i = 0; i < count; ++i) {
      prefetch_later(*finder, {offset_pairs + i, offset_pairs + count});
      auto [q, s] = offset_pairs[i];
      const int32_t q_end = q + table_word_length;
      const int32_t s_end = s + table_word_length;
      if (one_look && q >= missing && s >= missing && is_short_match(q, s)) continue;
      const int32_t before = matches_before(pair.packed_query, unmatchable, pair.subject, q, s,
                                            std::min({missing, s - finder->range_start, q}));
      const int32_t needed = missing - before;
      if (needed > finder->range_end - s_end || needed > pair.packed_query.length - q_end ||
          matches_after(pair.packed_query, unmatchable, pair.subject, q_end, s_end, needed) <
              needed) {
        continue;
      }
      q -= before;
      s -= before;
      if (has_masks && s_IsWordSeedMasked(*finder, q, s)) continue;
      saved += word_hits.add(q, s);
    }
    return saved;
  });
}

// The stretches of the subject between its ranges that are long enough for a word, each with the
// table words to look up.
struct Region {
  int32_t start;
  int32_t end;
  int32_t first_word;
  int32_t last_word;
};

template <class Visit>
void visit_regions(const QuorlSequenceBlk* subject, int32_t word_length, int32_t table_word_length,
                   const Visit& visit) {
  if (subject->range_count == 0) {
    visit(Region{0, subject->length, 0, subject->length - table_word_length});
    return;
  }
  int32_t start = 0;
  for (uint32_t i = 0; i <= subject->range_count; ++i) {
    const int32_t end = i < subject->range_count ? subject->ranges[i].left : subject->length;
    const Region region = {start, end, start + word_length - table_word_length, end - word_length};
    if (region.last_word - region.first_word + 1 >= word_length) visit(region);
    if (i < subject->range_count) start = subject->ranges[i].right;
  }
}

// Looks up the words of a subject. Hits that the bases beside them leave no chance are left out
// where that is possible and pays.
class SubjectScan {
 public:
  SubjectScan(const NucleotideHits& finder, const LookupTableWrap* lookup_wrap,
              const QuorlSequenceBlk* subject)
      : lookup_wrap_(lookup_wrap),
        scan_(subject->range_count == 0 ? finder.table.scan_routine
                                        : QuorlChooseNucleotideScanSubjectAny(lookup_wrap)),
        also_last_(subject->range_count > 0 || scanned_words(lookup_wrap).also_last) {}

  // Leaves the hits at the front of the room, returns how many they are and adds how many there
  // were. `*next` is the word to begin with, and becomes the one to go on with.
  int32_t operator()(const NucleotideHits& finder, int32_t last, std::span<QuorlWordHit> room,
                     int32_t* next, int64_t* found) const {
    const auto size = static_cast<int32_t>(room.size());
    const int32_t start = std::exchange(*next, last);
    const ListedFlanks* flanks = finder.possible_flanks ? large_table()->flanks.load() : nullptr;
    if (flanks) {
      const PossibleWords words(*large_table(), *flanks, *finder.possible_flanks,
                                finder.extender.subject, found);
      return scan_possible(words, also_last_, start, room.data(), size, next);
    }
    const int32_t count =
        scan_(lookup_wrap_, finder.extender.subject, start, room.data(), size, next);
    *found += count;
    if (finder.possible_flanks) count_hits(large_table(), count);
    return count;
  }

 private:
  QuorlQGLookupTable* large_table() const { return lookup_table<QuorlQGLookupTable>(lookup_wrap_); }

  const LookupTableWrap* lookup_wrap_;
  NaScanRoutine scan_;
  bool also_last_;
};

// Several threads search a subject together, in two steps: first they verify the words of stretches
// of the subject, then each extends the words that lie on its share of the diagonals. What happens
// on a diagonal depends on nothing but the earlier hits there, and those come in the subject's
// order; so the hits are those of one thread, but for their order among diagonals.
class SharedSearch {
 public:
  static bool suits(const NucleotideHits& finder) {
    return finder.extend_word->thread_count > 1 && finder.word_params->ungapped_extension &&
           finder.table.longest_chain < kRoom / 2;
  }

  SharedSearch(const NucleotideHits& finder, const SubjectScan& scan)
      : finder_(finder),
        scan_(scan),
        threads_(finder.extend_word->thread_count),
        stretches_(kStretchesEach * threads_),
        // Neighbouring diagonals that matter to each other stay with one thread.
        shares_(neighbouring_diagonals(finder) == 0 ? threads_ : 1) {
    room_.reserve(stretches_.size() * kRoom * sizeof(QuorlWordHit));
    for (Share& share : shares_) {
      QuorlExtendWord* diagonals;
      QuorlExtendWordNew(finder.extender.packed_query.length, finder.word_params, &diagonals);
      share.diagonals.reset(diagonals);
    }
  }

  void search(const Region& region) {
    finder_.range_start = region.start;
    finder_.range_end = region.end;
    const int32_t step = finder_.table.scan_step;
    const int32_t words = (region.last_word - region.first_word) / step + 1;
    const int32_t most_each =
        std::min(words / static_cast<int32_t>(stretches_.size()) + 1, kMostWords);
    int32_t words_each = most_each;
    for (int32_t next = region.first_word; next <= region.last_word;) {
      cut(next, region.last_word, words_each * step);
      share_work(threads_, stretches_.size(), [this](size_t i) { verify(&stretches_[i]); });
      // What lies behind a stretch without room for all its words is left for the next round.
      const auto full = std::ranges::find_if(stretches_, &Stretch::is_full);
      const std::span<Stretch> done(stretches_.begin(), full + (full != stretches_.end()));
      share_work(threads_, shares_.size(), [&](size_t i) { extend(i, done); });
      for (const Stretch& stretch : done) found_ += stretch.found;
      next = done.back().next;
      words_each = done.back().is_full() ? (next - done.back().first) / step / 2 + 1
                                         : std::min(2 * words_each, most_each);
    }
  }

  // Adds what was found to the finder's hits.
  void finish(int64_t* found, int64_t* extended) const {
    *found += found_;
    std::vector<QuorlInitialHit>& all = finder_.init_hits->hits;
    for (const Share& share : shares_) {
      all.insert(all.end(), share.init_hits.hits.begin(), share.init_hits.hits.end());
      *extended += share.extended;
    }
  }

 private:
  static constexpr int32_t kStretchesEach = 4;  // for each thread, of which some are faster
  static constexpr int32_t kMostWords = 32768;  // of a stretch
  static constexpr int32_t kRoom = 8192;        // for the hits of a stretch

  struct Stretch {
    int32_t first, last;           // words to look up
    int32_t next;                  // the one to go on with
    int64_t found;                 // hits in the table
    std::span<QuorlWordHit> hits;  // those that were verified

    bool is_full() const { return next <= last; }
  };
  struct Share {
    std::unique_ptr<QuorlExtendWord> diagonals;
    QuorlInitHitList init_hits;
    int64_t extended = 0;
  };

  void cut(int32_t first, int32_t last, int32_t length) {
    auto* room = reinterpret_cast<QuorlWordHit*>(room_.bytes());
    for (Stretch& stretch : stretches_) {
      const int32_t end = std::min(last + 1, first + length);
      stretch = {
          first, end == last + 1 ? last : end - finder_.table.scan_step, first, 0, {room, 0}};
      first = end;
      room += kRoom;
    }
  }

  void verify(Stretch* stretch) const {
    NucleotideHits finder = finder_;
    finder.kept = stretch->hits.data();
    const QuorlWordHit* const end = finder.kept + kRoom;
    while (stretch->is_full() &&
           end - finder.kept > finder.table.longest_chain + PossibleWords::kSpare) {
      QuorlWordHit* const words = finder.kept;
      const int32_t count =
          scan_(finder, stretch->last, {words, end}, &stretch->next, &stretch->found);
      finder.extend_routine(&finder, words, count);
    }
    stretch->hits = {stretch->hits.data(), finder.kept};
  }

  void extend(size_t which, std::span<const Stretch> stretches) {
    Share& share = shares_[which];
    NucleotideHits finder = finder_;
    finder.extend_word = share.diagonals.get();
    finder.init_hits = &share.init_hits;
    share.extended += with_diagonals(&finder, [&](auto word_hits) {
      int32_t saved = 0;
      for (const Stretch& stretch : stretches) {
        for (const auto& [q, s] : stretch.hits) {
          if (share_of(word_hits.place(s - q)) == which) saved += word_hits.add(q, s);
        }
      }
      return saved;
    });
  }

  // Spreads neighbouring diagonals, and those at regular distances.
  size_t share_of(int32_t place) const {
    constexpr uint32_t kGoldenRatio = 0x9E3779B9;
    return uint64_t{static_cast<uint32_t>(place) * kGoldenRatio} * shares_.size() >> 32;
  }

  NucleotideHits finder_;
  SubjectScan scan_;
  int32_t threads_;
  std::vector<Stretch> stretches_;
  std::vector<Share> shares_;
  WorkBuffer room_;  // for the hits of all stretches
  int64_t found_ = 0;
};

// Null when they can't tell anything. All subjects of a search have the same.
const FlankScores* flank_scores_of(const NucleotideHits& finder, const QuorlQueryInfo& query_info) {
  std::shared_ptr<const FlankScores>& scores = finder.extend_word->flank_scores;
  const BaseExtender& extender = finder.exact_extender;
  const bool usable = finder.word_params->ungapped_extension && extender.has_two_scores() &&
                      finder.word_length == finder.table.word_length;
  if (scores || !usable) return scores.get();
  int32_t xdrop = 0;
  for (int32_t i = query_info.first_context; i <= query_info.last_context; ++i) {
    if (!query_info.contexts[i].valid) continue;
    const int32_t of_context = finder.word_params->context_cutoffs[i].xdrop_initial;
    if (of_context == 0) return nullptr;  // it follows from the cutoff
    xdrop = std::max(xdrop, of_context);
  }
  scores = std::make_shared<FlankScores>(extender.match(), extender.mismatch(), xdrop);
  return scores.get();
}

// What the bases beside a word of a large table must allow. Null where they tell nothing.
const PossibleFlanks* possible_flanks_of(const NucleotideHits& finder,
                                         const LookupTableWrap* lookup_wrap) {
  if (!finder.flank_scores || lookup_wrap->kind != eLargeWordNaTable ||
      finder.word_params->options->window > 0) {
    return nullptr;
  }
  const int32_t match = finder.exact_extender.match();
  const int32_t least = std::max(finder.word_params->cutoff_min, finder.word_length * match);
  const int32_t gain =
      std::min(least - finder.table.table_word_length * match, FlankScores::kOpen / 2);
  if (gain < 3 * match) return nullptr;  // half of all words would have a chance
  std::optional<NeededFlanks>& needed = finder.extend_word->needed_flanks;
  if (!needed || needed->gain != gain) needed = {gain, finder.flank_scores->possible(gain)};
  return &needed->possible;
}

// Scans the subject. Adds to the numbers of word hits and of saved ones.
void scan_regions(NucleotideHits* finder, const LookupTableWrap* lookup_wrap,
                  const QuorlSequenceBlk* subject, int32_t table_word_length,
                  std::span<QuorlWordHit> room, int64_t* found, int64_t* extended) {
  if (lookup_wrap->kind == eLargeWordNaTable) {
    fill_late(lookup_table<QuorlQGLookupTable>(lookup_wrap));
    const auto needed = static_cast<size_t>(GetOffsetArraySize(lookup_wrap));
    if (room.size() < needed) {  // it was measured before the table stood
      std::vector<QuorlWordHit>& late_room = finder->extend_word->late_room;
      if (late_room.size() < needed) late_room.resize(needed);
      room = late_room;
    }
  }
  const SubjectScan scan(*finder, lookup_wrap, subject);
  std::optional<SharedSearch> shared;
  if (SharedSearch::suits(*finder)) shared.emplace(*finder, scan);
  visit_regions(subject, finder->word_length, table_word_length, [&](const Region& region) {
    if (shared) return shared->search(region);
    finder->range_start = region.start;
    finder->range_end = region.end;
    for (int32_t next = region.first_word; next <= region.last_word;) {
      const int32_t count = scan(*finder, region.last_word, room, &next, found);
      *extended += finder->extend_routine(finder, room.data(), count);
    }
  });
  if (shared) shared->finish(found, extended);
}

NaExtendRoutine QuorlChooseNaExtend(const LookupTableWrap* lookup_wrap) {
  const NucleotideTable& table = nucleotide_table(lookup_wrap);
  const bool whole_words = table.table_word_length == table.word_length ||
                           (lookup_wrap->kind == eLargeWordNaTable &&
                            lookup_table<QuorlQGLookupTable>(lookup_wrap)->discontiguous);
  return whole_words ? &s_QuorlNaExtendDirect : &s_QuorlNaExtend;
}

}  // namespace

int16_t QuorlNaWordFinder(const WordFinderInput& input, const QuorlSequenceBlk* subject,
                          QuorlInitHitList* init_hits, QuorlUngappedStats* ungapped_stats) {
  const auto& [query, query_info, lookup_wrap, matrix, word_params, extend_word, offset_pairs] =
      input;
  const NucleotideTable& table = nucleotide_table(lookup_wrap);
  const PackedBases packed = {subject->sequence, subject->length};
  const NucleotideExtender extender = {query->sequence, table.packed_query.bases(), packed, matrix,
                                       word_params->packed_score_table};
  NucleotideHits finder = {extender,
                           {extender, table.packed_query.ambiguous()},
                           table,
                           QuorlChooseNaExtend(lookup_wrap),
                           table.word_length,
                           word_params,
                           ContextCutoffs(query_info, word_params, &extend_word->context_index),
                           extend_word,
                           init_hits,
                           0,
                           subject->length};
  int32_t table_word_length = table.table_word_length;
  if (lookup_wrap->kind == eLargeWordNaTable) {
    const auto& large = *lookup_table<QuorlQGLookupTable>(lookup_wrap);
    if (large.discontiguous) finder.word_length = table_word_length = large.template_length;
  }
  int64_t found = 0;
  int64_t extended = 0;
  if (const SubjectIndex* index = find_subject_index(finder, lookup_wrap, *subject)) {
    look_up_query(finder, lookup_wrap, *query_info, *index, &found, &extended);
  } else {
    finder.flank_scores = flank_scores_of(finder, *query_info);
    finder.possible_flanks = possible_flanks_of(finder, lookup_wrap);
    scan_regions(&finder, lookup_wrap, subject, table_word_length, offset_pairs, &found, &extended);
  }
  Quorl_ExtendWordExit(extend_word, subject->length);
  Quorl_UngappedStatsUpdate(ungapped_stats, found, extended,
                            static_cast<int32_t>(init_hits->hits.size()));
  if (word_params->ungapped_extension) Quorl_InitHitListSortByScore(init_hits);
  return 0;
}

QuorlUngappedHit NucleotideExtender::extend_roughly(int32_t q, int32_t s, int32_t word_end,
                                                    int32_t xdrop,
                                                    const QueryStretch& within) const {
  constexpr int32_t step = kBasesPerByte;
  constexpr int32_t steps_at_once = PackedBases::kAtOnce / step;
  const int32_t to_byte = (step - s % step) % step;
  const int32_t middle_q = q + to_byte;
  const int32_t middle_s = s + to_byte;

  int32_t total = 0;
  int32_t start = middle_q;
  int32_t sum = 0;
  uint64_t differences = 0;
  const int32_t steps_before = std::min(middle_q - within.start, middle_s) / step;
  for (int32_t i = 0; i < steps_before; ++i, differences >>= 8) {
    if (i % steps_at_once == 0) {
      differences = packed_query.before(middle_q - step * i) ^ subject.before(middle_s - step * i);
    }
    sum += packed_score_table[differences & 0xFF];
    if (sum > 0) {
      start = middle_q - step * (i + 1);
      total += sum;
      sum = 0;
    } else if (sum < -xdrop) {
      break;
    }
  }
  int32_t last = middle_q;
  sum = 0;
  const int32_t query_end = std::min(within.end, packed_query.length);
  const int32_t steps_after = std::min(query_end - middle_q, subject.length - middle_s) / step;
  for (int32_t i = 0; i < steps_after; ++i, differences <<= 8) {
    if (i % steps_at_once == 0) {
      differences = packed_query.from(middle_q + step * i) ^ subject.from(middle_s + step * i);
    }
    sum += packed_score_table[differences >> 56];
    if (sum > 0) {
      last = middle_q + step * (i + 1) - 1;
      total += sum;
      sum = 0;
    } else if (sum < -xdrop) {
      break;
    }
  }
  const int32_t subject_start = start + s - q;
  return {start, subject_start, std::max(last - start + 1, word_end - subject_start), total};
}

QuorlUngappedHit NucleotideExtender::extend_exactly(int32_t q, int32_t s, int32_t xdrop) const {
  int32_t total = 0;
  int32_t start = q;
  int32_t sum = 0;
  for (int32_t i = 1; i <= std::min(q, s); ++i) {
    sum += matrix[query[q - i]][subject[s - i]];
    if (sum > 0) {
      start = q - i;
      total += sum;
      sum = 0;
    } else if (sum < -xdrop) {
      break;
    }
  }
  int32_t end = q;
  sum = 0;
  const int32_t room = std::min(packed_query.length - q, subject.length - s);
  for (int32_t i = 0; i < room; ++i) {
    sum += matrix[query[q + i]][subject[s + i]];
    if (sum > 0) {
      end = q + i + 1;
      total += sum;
      sum = 0;
    } else if (sum < -xdrop) {
      break;
    }
  }
  return {start, start + s - q, end - start, total};
}

}  // namespace quorl
