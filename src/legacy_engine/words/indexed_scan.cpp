#include "legacy_engine/words/indexed_scan.h"

#include <algorithm>
#include <array>
#include <optional>
#include <span>
#include <utility>

namespace quorl {
namespace {

constexpr int32_t kWord = kIndexedWords.length;
constexpr int32_t kFlank = IndexedWord::kFlank;
constexpr int32_t kExactBases = 8;  // of a hit: two whole bytes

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

  Entry& operator[](int32_t diagonal) {
    if (2 * count_ > entries_.size()) grow();
    Entry& entry = find(diagonal);
    if (entry.end == kNone) {
      entry.diagonal = diagonal;
      ++count_;
    }
    return entry;
  }

 private:
  static constexpr size_t kFewest = 1 << 9;

  Entry& find(int32_t diagonal) {
    constexpr uint32_t kGoldenRatio = 0x9E3779B9;
    const size_t mask = entries_.size() - 1;
    size_t i = (static_cast<uint32_t>(diagonal) * kGoldenRatio >> 8) & mask;
    while (entries_[i].end != kNone && entries_[i].diagonal != diagonal) i = (i + 1) & mask;
    return entries_[i];
  }
  void grow() {
    std::vector<Entry> old(4 * entries_.size());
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
      : seen_(hits / kHitsPerEntry + 1), crowded_(seen_.size()) {}

  void add(int32_t diagonal) {
    const auto [word, bit] = place(diagonal);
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
  IndexScan(const ByteWordTable& table, const BaseExtender& extender, const SubjectIndex& index,
            const FlankScores& scores, int32_t match, int32_t xdrop, int32_t cutoff)
      : extender_(extender),
        index_(index),
        scores_(scores),
        bases_(table.query().bases()),
        query_(bases_),
        ambiguous_(table.query().ambiguous()),
        begins_hit_(static_cast<size_t>(bases_.length) + 1),
        more_bases_(table.word_size() - kWord),
        match_(match),
        needed_(cutoff - kWord * match),
        xdrop_(xdrop),
        cutoff_(cutoff) {
    for (const int32_t position : table.added_words()) begins_hit_[position + 1] = true;
  }

  IndexedHits run() {
    look_up_words();
    last_hits_ ? extend_in_order() : extend_crowded();
    std::ranges::sort(found_.good, {}, [](const IndexedHits::Good& hit) {
      return std::pair(hit.word.subject_offset, hit.word.query_offset);
    });
    return std::move(found_);
  }

 private:
  static constexpr size_t kMostHits = 1 << 20;  // to keep

  struct Hit {
    uint32_t query_offset : 31;
    uint32_t may_be_good : 1;  // by the nearest bases
    int32_t subject_offset;

    int32_t diagonal() const { return subject_offset - static_cast<int32_t>(query_offset); }
    operator QuorlWordHit() const { return {static_cast<int32_t>(query_offset), subject_offset}; }
  };

  // Step by step for some words, so that the memory works on many of them at the same time. A
  // branch for each would mostly wait for it and then be guessed wrongly.
  void look_up_words() {
    constexpr int32_t kWords = 128;  // that are looked up together
    struct Found {
      int32_t offset;
      size_t number;
    };
    const auto& [numbers, lists] = index_.words;
    const int32_t end = bases_.length - kWord + 1;
    for (int32_t first = 0; first < end; first += kWords) {
      const int32_t read = std::min(kWords, end - first);
      std::array<uint32_t, kWords> words;
      for (int32_t i = 0; i < read; ++i) {
        words[i] = static_cast<uint32_t>(bases_.from(first + i) >> (64 - 2 * kWord));
        numbers.prefetch(words[i]);
      }
      std::array<Found, kWords> present;
      size_t count = 0;
      for (int32_t i = 0; i < read; ++i) {
        const bool is_known = ambiguous_.from(first + i).high >> (64 - kWord) == 0;
        present[count] = {first + i, numbers[words[i]]};
        count += is_known & numbers.contains(words[i]);
      }
      const std::span found(present.data(), count);
      for (const Found& word : found) __builtin_prefetch(&lists.ends[word.number]);
      for (const Found& word : found) {
        const std::span<const IndexedWord> places = lists[word.number];
        __builtin_prefetch(&places.front());
        __builtin_prefetch(&places.back());  // mostly in the same cache line
      }
      for (const Found& word : found) test_words(word.offset, lists[word.number]);
    }
  }

  // Each word holds one hit, which begins with its first whole byte. A hit lies in up to four words
  // of a match and is taken from the first one. The next hits of the match would lie in its
  // extension. The bases that a longer match needs stand behind the word, four at most behind the
  // hit.
  void test_words(int32_t q, std::span<const IndexedWord> places) {
    constexpr uint32_t kBaseBefore = 1 << kFlank;
    if (count_ + places.size() > kMostHits) extend_in_order();
    if (hits_.size() <= count_ + places.size()) hits_.resize(2 * (count_ + places.size()));
    Hit* out = hits_.data() + count_;
    const IndexedWord word(query_, q, kWord);
    const uint32_t unknown = IndexedWord::flanks_of(ambiguous_.from(q - kFlank).high, kWord);
    const uint32_t bases_behind = ((1u << more_bases_) - 1) << (kFlank - more_bases_);
    const int32_t last = extender_.subject_length() - kWord - more_bases_;
    const uint8_t* const begins_hit = begins_hit_.data() + 1 + q;
    const bool covers = more_bases_ <= 1;  // four bases behind a hit are enough
    for (const IndexedWord place : places) {
      const int32_t s = place.offset();
      const int32_t before = -s & (kBasesPerByte - 1);
      const uint32_t differences = place.differences(word);
      const uint32_t mismatches = differences | unknown;
      const bool goes_back = (std::min(q, s) > 0) & ((mismatches & kBaseBefore) == 0);
      const bool is_next = goes_back & ((before < kBasesPerByte - 1) | (begins_hit[-1] & covers));
      const bool is_long_enough =
          (more_bases_ <= before + 1) & ((mismatches & bases_behind) == 0) & (s <= last);
      *out = {static_cast<uint32_t>(q + before), scores_.most(differences & ~unknown) >= needed_,
              s + before};
      out += !is_next & is_long_enough & begins_hit[before];
    }
    count_ = static_cast<size_t>(out - hits_.data());
  }

  void extend_crowded() {
    CrowdedDiagonals crowded(count_);
    const std::span hits(hits_.data(), count_);
    for (const Hit& hit : hits) crowded.add(hit.diagonal());
    last_hits_.emplace();
    size_t count = 0;
    for (const Hit& hit : hits) {
      if (crowded.contains(hit.diagonal())) {
        add(hit);
      } else {
        ++found_.extended;
        hits[count] = hit;
        count += hit.may_be_good;
      }
    }
    constexpr size_t kFetchedAhead = 16;
    for (size_t i = 0; i < count; ++i) {
      const Hit& soon = hits[std::min(i + kFetchedAhead, count - 1)];
      index_.planes.prefetch(soon.subject_offset - 2 * kFlank);
      if (may_be_good(hits[i])) extend_good(hits[i]);
    }
  }

  void extend_in_order() {
    if (!last_hits_) last_hits_.emplace();
    for (const Hit& hit : std::span(hits_.data(), count_)) add(hit);
    count_ = 0;
  }

  // Hits of a diagonal come in the order of the subject.
  void add(const Hit& hit) {
    LastHits::Entry& last = (*last_hits_)[hit.diagonal()];
    const int32_t end = hit.subject_offset + kExactBases;
    if (last.end == LastHits::kUnknown) {
      last.end = end_of(extend({last.start - hit.diagonal(), last.start}));
    }
    if (last.end >= end) return;
    ++found_.extended;
    last.start = hit.subject_offset;
    last.end = may_be_good(hit) ? extend_good(hit) : LastHits::kUnknown;
  }

  // By more of the bases beside the hit, which lies in a whole word.
  bool may_be_good(const Hit& hit) const {
    if (!hit.may_be_good) return false;
    const uint64_t differences =
        sure_differences(query_, ambiguous_, index_.planes, hit, 2 * kFlank);
    return scores_.most(differences, kExactBases) >= needed_ + (kWord - kExactBases) * match_;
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
  const FlankScores& scores_;
  const PackedBases bases_;
  const BasePlanes query_, ambiguous_;
  std::vector<uint8_t> begins_hit_;  // by query position, from -1 on
  const int32_t more_bases_;         // of a match than an indexed word has
  const int32_t match_;              // score of a base
  const int32_t needed_;             // beside an indexed word, to reach the cutoff
  const int32_t xdrop_, cutoff_;
  std::vector<Hit> hits_;
  size_t count_ = 0;                   // of hits_
  std::optional<LastHits> last_hits_;  // once there are any
  IndexedHits found_;
};

}  // namespace

bool has_indexed_words(const ByteWordTable& table) {
  return table.exact_bases() == kExactBases && table.word_size() >= kWord;
}

IndexedHits find_indexed_words(const ByteWordTable& table, const BaseExtender& extender,
                               const SubjectIndex& index, const FlankScores& scores, int32_t match,
                               int32_t xdrop, int32_t cutoff) {
  return IndexScan(table, extender, index, scores, match, xdrop, cutoff).run();
}

}  // namespace quorl
