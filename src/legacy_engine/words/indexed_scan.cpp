/*
 * Looks up ten-base words of the query in an index of the subject and extends the hits that they
 * lie in. find_matches() tests the bases beside each match and collects hits in hits_, which may
 * pass batches to extend_in_order() on the way; run() handles the rest and sorts the good ones.
 * Hits of a diagonal must stay in the order of the subject, because add() compares each with only
 * the last one in last_hits_. A hit that can't reach the cutoff is extended only when a later one
 * on its diagonal depends on its end.
 */
#include "legacy_engine/words/indexed_scan.h"

#include <algorithm>
#include <optional>
#include <span>
#include <utility>

#include "legacy_engine/words/match_hits.h"
#include "search_core/engine/instructions.h"
#include "search_core/engine/memory.h"

namespace quorl {
namespace {

constexpr int32_t kWord = kIndexedWords.length;
constexpr int32_t kFlank = IndexedWord::kFlank;
constexpr int32_t kExactBases = 8;  // of a hit: two whole bytes
constexpr size_t kFetchedAhead = 16;

// The last hit on each diagonal that has any.
class LastHits {
 public:
  static constexpr int32_t kNone = -1, kUnknown = -2;
  struct Entry {
    int32_t diagonal;
    int32_t start;        // on the subject
    int32_t end = kNone;  // of its extension; kUnknown until somebody asks
  };

  LastHits() : entries_(kFewest) {}

  // Grows before it looks, so the entry stays valid until the next call. The caller must give a
  // new entry an `end` other than kNone, or its place still counts as free.
  Entry& operator[](int32_t diagonal) {
    if (2 * count_ > entries_.size()) grow();
    Entry& entry = find(diagonal);
    if (entry.end == kNone) {
      entry.diagonal = diagonal;
      ++count_;
    }
    return entry;
  }
  // Two chromosomes have hits on so many diagonals that each would miss the cache.
  void prefetch(int32_t diagonal) const { __builtin_prefetch(&entries_[first_place(diagonal)]); }

 private:
  static constexpr size_t kFewest = 1 << 9;

  size_t first_place(int32_t diagonal) const {
    constexpr uint32_t kGoldenRatio = 0x9E3779B9;
    // The top bits of the 32-bit product choose the place: diagonal 1 gives 0x9E3779B9, whose
    // upper 9 bits are place 316 of 512. Negative diagonals wrap to unsigned numbers first.
    return uint64_t{static_cast<uint32_t>(diagonal) * kGoldenRatio} * entries_.size() >> 32;
  }

  Entry& find(int32_t diagonal) {
    // The mask needs a power of two, which 512 times 4 at each growth remains. About half of the
    // entries stay free, so the probing ends.
    const size_t mask = entries_.size() - 1;
    size_t i = first_place(diagonal);
    while (entries_[i].end != kNone && entries_[i].diagonal != diagonal) i = (i + 1) & mask;
    return entries_[i];
  }
  void grow() {
    std::vector<Entry> old = large_vector<Entry>(4 * entries_.size());
    old.swap(entries_);
    for (const Entry& entry : old) {
      if (entry.end != kNone) find(entry.diagonal) = entry;
    }
  }

  std::vector<Entry> entries_;
  size_t count_ = 0;
};

// Tells diagonals with a single hit from most of those with more.
class CrowdedDiagonals {
 public:
  explicit CrowdedDiagonals(size_t hits)
      : seen_(large_vector<uint64_t>(hits / kHitsPerEntry + 1)),
        crowded_(large_vector<uint64_t>(seen_.size())) {}

  void add(int32_t diagonal) {
    const auto [word, bit] = place(diagonal);
    // Must come before the bit is set in seen_, or a first hit would already make its diagonal
    // crowded. Diagonals that share a bit count as crowded too, which costs time but loses no hit.
    crowded_[word] |= seen_[word] & bit;
    seen_[word] |= bit;
  }
  bool contains(int32_t diagonal) const {
    const auto [word, bit] = place(diagonal);
    return crowded_[word] & bit;
  }

 private:
  static constexpr size_t kHitsPerEntry = 4;

  struct Place {
    size_t word;
    uint64_t bit;
  };
  Place place(int32_t diagonal) const {
    constexpr uint32_t kGoldenRatio = 0x9E3779B9;
    const uint64_t number =
        uint64_t{static_cast<uint32_t>(diagonal) * kGoldenRatio} * 64 * seen_.size() >> 32;
    return {number / 64, uint64_t{1} << number % 64};
  }

  std::vector<uint64_t> seen_, crowded_;
};

// Most hits come by chance. They are alone on their diagonals, and the bases beside them show that
// their extensions can't reach the cutoff: then it is enough to count them.
class IndexScan {
 public:
  // rules_ gets a pointer into begins_hit_, which must therefore be declared before it, and hits_
  // calls back into this object, so it must stay where it was made. Four spare entries at either
  // end stand for places outside the query, where no word begins.
  IndexScan(const ByteWordTable& table, const BaseExtender& extender, const SubjectIndex& index,
            const FlankScores& scores, int32_t match, int32_t xdrop, int32_t cutoff)
      : extender_(extender),
        index_(index),
        bases_(table.query().bases()),
        query_(bases_),
        ambiguous_(table.query().ambiguous()),
        begins_hit_(static_cast<size_t>(bases_.length) + 2 * kBasesPerByte),
        rules_(scores, cutoff - kWord * match, table.bases_around(),
               extender.subject_length() - kWord, begins_hit_.data() + kBasesPerByte),
        match_(match),
        xdrop_(xdrop),
        cutoff_(cutoff),
        hits_([this](std::span<const MatchHit> hits) { extend_in_order(hits); }) {
    for (const int32_t position : table.added_words()) begins_hit_[position + kBasesPerByte] = true;
  }

  IndexedHits run() {
    find_matches();
    // If last_hits_ exists, these hits may lie in extensions from earlier batches. Otherwise all
    // hits are here at once, and those alone on their diagonals can be told apart.
    last_hits_ ? extend_in_order(hits_.kept()) : extend_crowded(hits_.kept());
    std::ranges::sort(found_.good, {}, [](const IndexedHits::Good& hit) {
      return std::pair(hit.word.subject_offset, hit.word.query_offset);
    });
    return std::move(found_);
  }

 private:
  void find_matches() {
    const IndexedQuery query = {index_, kWord, bases_, query_, ambiguous_};
    const int32_t end = bases_.length - kWord + 1;
#ifdef __x86_64__
    if (usable_instructions >= Instructions::kAvx512) {
      return find_matches_avx512(query, end, rules_, &hits_);
    }
#endif
    // The top ten bits stand for the bases from q on: a word with an ambiguous base is not looked
    // up.
    visit_indexed_words(
        query, {0, end}, [this](int32_t q) { return ambiguous_.from(q).high >> (64 - kWord) == 0; },
        [this](int32_t q, std::span<const IndexedWord> places) { test_word(q, places); });
  }

  void test_word(int32_t q, std::span<const IndexedWord> places) {
    const IndexedWord word(query_, q, kWord);
    const uint32_t unknown = IndexedWord::flanks_of(ambiguous_.from(q - kFlank).high, kWord);
    MatchHit* out = hits_.room(places.size() + 1);
    for (const IndexedWord place : places) {
      const int32_t s = place.offset();
      const int32_t before = MatchRules::bases_before_hit(s);
      // An ambiguous base beside the word counts as no difference for the score, which is an upper
      // bound, but as a difference for has_hit(), since it can't confirm a match.
      const uint32_t differences = place.differences(word);
      *out = {static_cast<uint32_t>(q + before),
              rules_.scores.most(differences & ~unknown) >= rules_.needed, s + before};
      out += rules_.has_hit(q, s, differences | unknown);
    }
    hits_.set_end(out);
  }

  // A hit alone on its diagonal can't lie in an earlier one, so it is counted at once. Those worth
  // a closer look are packed to the front of `hits`, which overwrites its old content.
  void extend_crowded(std::span<MatchHit> hits) {
    CrowdedDiagonals crowded(hits.size());
    for (const MatchHit& hit : hits) crowded.add(hit.diagonal());
    last_hits_.emplace();
    size_t count = 0;
    for (const MatchHit& hit : hits) {
      if (crowded.contains(hit.diagonal())) {
        add(hit);
      } else {
        ++found_.extended;
        hits[count] = hit;
        count += hit.may_be_good;
      }
    }
    size_t good = 0;
    for (size_t i = 0; i < count; ++i) {
      const MatchHit& soon = hits[std::min(i + kFetchedAhead, count - 1)];
      index_.planes.prefetch(soon.subject_offset - 2 * kFlank);
      if (!may_be_good(hits[i])) continue;
      extender_.prefetch(hits[i].subject_offset);
      hits[good++] = hits[i];
    }
    for (const MatchHit& hit : hits.first(good)) extend_good(hit);
  }

  void extend_in_order(std::span<const MatchHit> hits) {
    if (!last_hits_) last_hits_.emplace();
    for (size_t i = 0; i < hits.size(); ++i) {
      last_hits_->prefetch(hits[std::min(i + kFetchedAhead, hits.size() - 1)].diagonal());
      add(hits[i]);
    }
  }

  // Hits of a diagonal come in the order of the subject.
  void add(const MatchHit& hit) {
    LastHits::Entry& last = (*last_hits_)[hit.diagonal()];
    const int32_t end = hit.subject_offset + kExactBases;
    if (last.end == LastHits::kUnknown) {
      // The last hit was left without an extension because it can't reach the cutoff. Only its end
      // matters now, so the score is ignored.
      last.end = end_of(extend({last.start - hit.diagonal(), last.start}));
    }
    // After an extension up to 120, a hit at 112 also ends there and is dropped, while one at 116
    // ends at 124 and counts. A new entry has kNone, which is below every end.
    if (last.end >= end) return;
    ++found_.extended;
    last.start = hit.subject_offset;
    last.end = may_be_good(hit) ? extend_good(hit) : LastHits::kUnknown;
  }

  // By more of the bases beside the hit, which lies in a whole word.
  bool may_be_good(const MatchHit& hit) const {
    if (!hit.may_be_good) return false;
    const uint64_t differences =
        sure_differences(query_, ambiguous_, index_.planes, hit, 2 * kFlank);
    // With a match score of 2 and a cutoff of 40, the bases beside the 8 exact ones must be able
    // to add 40 - 16 = 24.
    return rules_.scores.most(differences, kExactBases) >= cutoff_ - kExactBases * match_;
  }

  // Returns where the extension ends on the subject.
  int32_t extend_good(const QuorlWordHit& hit) {
    const QuorlUngappedHit found = extend(hit);
    if (found.score >= cutoff_) found_.good.push_back({hit, found});
    return end_of(found);
  }
  QuorlUngappedHit extend(const QuorlWordHit& hit) const {
    return extender_.extend(hit.query_offset + kExactBases, hit.subject_offset + kExactBases,
                            xdrop_);
  }
  static int32_t end_of(const QuorlUngappedHit& hit) { return hit.subject_start + hit.length; }

  const BaseExtender& extender_;
  const SubjectIndex& index_;
  const PackedBases bases_;
  const BasePlanes query_, ambiguous_;
  std::vector<uint8_t> begins_hit_;  // see rules_
  const MatchRules rules_;
  const int32_t match_;  // score of a base
  const int32_t xdrop_, cutoff_;
  MatchHits hits_;
  std::optional<LastHits> last_hits_;  // once there are any
  IndexedHits found_;
};

}  // namespace

bool has_indexed_words(const ByteWordTable& table) {
  // At least 3 bases around the hit match. With 2 of them behind it, the ten-base word that begins
  // with the hit matches; otherwise 2 are before it, and the word 2 bases earlier does. Both begin
  // at even places, as the index's words do.
  return table.exact_bases() == kExactBases && table.bases_around() > 2;
}

IndexedHits find_indexed_words(const ByteWordTable& table, const BaseExtender& extender,
                               const SubjectIndex& index, const FlankScores& scores, int32_t match,
                               int32_t xdrop, int32_t cutoff) {
  return IndexScan(table, extender, index, scores, match, xdrop, cutoff).run();
}

}  // namespace quorl
