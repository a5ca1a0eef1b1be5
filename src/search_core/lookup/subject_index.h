// Where each word of a subject stands. When many queries are searched, it takes less to look their
// words up here than to scan the subject anew for each batch of them.
#pragma once

#include <atomic>
#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>

#include "search_core/lookup/base_planes.h"
#include "search_core/lookup/word_numbers.h"

namespace quorl {

// The words that a scanner looks up in a subject.
struct ScannedWords {
  int32_t length;  // bases
  int32_t step;
  bool also_last;  // the subject's last word, too, wherever the steps end

  auto operator<=>(const ScannedWords&) const = default;
};

// A word's place with the bases around it, which tell most words of chance from the others. Words
// of queries, which may be longer, are made only to be compared.
class IndexedWord {
 public:
  static constexpr int32_t kFlank = 10;  // bases on each side
  static constexpr int32_t kOffsetBits = 24;
  static constexpr int32_t kLongestSubject = 1 << kOffsetBits;

  IndexedWord() = default;
  IndexedWord(const BasePlanes& planes, int32_t offset, int32_t word_length)
      : value_(flanks(planes, offset, word_length) << kOffsetBits |
               static_cast<uint64_t>(offset & (kLongestSubject - 1))) {}

  int32_t offset() const { return static_cast<int32_t>(value_ & (kLongestSubject - 1)); }
  // Which flanking bases differ from those of another word, the first one in the highest bit.
  uint32_t differences(IndexedWord other) const {
    const uint64_t differences = (value_ ^ other.value_) >> kOffsetBits;
    return static_cast<uint32_t>((differences | differences >> 2 * kFlank) & (kFlanks - 1));
  }

  // The bits of a plane on both sides of a word.
  static uint32_t flanks_of(uint64_t window, int32_t word_length) {
    const uint64_t before = window >> (64 - kFlank);
    const uint64_t after = window << (kFlank + word_length) >> (64 - kFlank);
    return static_cast<uint32_t>(before << kFlank | after);
  }

 private:
  static constexpr uint64_t kFlanks = uint64_t{1} << 2 * kFlank;

  static uint64_t flanks(const BasePlanes& planes, int32_t offset, int32_t word_length) {
    const BasePlanes::Window window = planes.from(offset - kFlank);
    return uint64_t{flanks_of(window.high, word_length)} << 2 * kFlank |
           flanks_of(window.low, word_length);
  }

  uint64_t value_;
};

struct SubjectIndex {
  SubjectIndex(const PackedBases& subject, const ScannedWords& scanned);
  size_t memory() const;

  BasePlanes planes;
  BasicSparseOffsetLists<IndexedWord> words;
};

// The indexes of a database, which all its searches share.
class SubjectIndexes {
 public:
  // A shorter one is scanned faster than the words of a usual batch are looked up.
  int32_t shortest_subject = 200000;
  int64_t database_letters = 0;
  int64_t letters_expected = 0;  // in all searches, when that is known beforehand

  // Whether a search with so many query letters should use them. It pays when there are enough
  // letters in all searches; where long steps make a scan quick, only when the table of the
  // query's words would take longer than the indexes of the whole database.
  bool suit(int64_t query_letters, int32_t step);

  struct Key {
    int32_t ordinal_id, chunk;
    ScannedWords scanned;
    auto operator<=>(const Key&) const = default;
  };
  // Makes the index if it is not there yet. Null where that would take too much memory or more than
  // there is.
  const SubjectIndex* find(const Key& key, const PackedBases& subject);

 private:
  struct Entry {
    std::mutex making;
    std::atomic<bool> is_done = false;  // also when there can be none
    std::unique_ptr<const SubjectIndex> index;
  };

  std::atomic<int64_t> letters_searched_ = 0;
  std::mutex lock_;
  std::map<Key, Entry> entries_;
  std::atomic<size_t> memory_ = 0;
};

}  // namespace quorl
