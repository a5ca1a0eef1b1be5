/*
 * Lists where the words of a packed subject stand and keeps these indexes for searches to share.
 * The map's lock is held only while an entry is looked up; the index itself is made under the
 * entry's own mutex, so making one does not hold up threads that want another. A finished entry is
 * read without either lock, and one without an index stays that way.
 */
#include "search_core/lookup/subject_index.h"

#include <algorithm>
#include <new>

#include "runtime/threads/workers.h"

namespace quorl {
namespace {

constexpr int64_t kManyLetters = 200000;  // to scan for them costs as much as the index
constexpr int32_t kLongStep = 8;
constexpr size_t kMostMemory = size_t{1} << 30;  // in all; an index takes six bytes a base

}  // namespace

SubjectIndex::SubjectIndex(const PackedBases& subject, const ScannedWords& scanned)
    : planes(subject),
      words(
          size_t{1} << 2 * scanned.length, WordParts(subject.length),
          [&](const SSeqRange& part, const auto& add) {
            const auto add_word = [&](int32_t s) {
              // The bases fill the value from the top, two bits each: for length 12 the shift is
              // 40, which leaves a 24-bit word.
              add(subject.from(s) >> (64 - 2 * scanned.length), s);
            };
            const int32_t last = subject.length - scanned.length;
            // Rounds up to a multiple of the step, so that the parts together give the words of a
            // single pass: from 8 with step 5 it begins at 10.
            const int32_t first = (part.left + scanned.step - 1) / scanned.step * scanned.step;
            for (int32_t s = first; s <= std::min(part.right, last); s += scanned.step) add_word(s);
            const bool has_last = part.left <= last && last <= part.right;
            if (scanned.also_last && has_last && last % scanned.step != 0) add_word(last);
          },
          [&](int32_t s) { return IndexedWord(planes, s, scanned.length); }) {}

size_t SubjectIndex::memory() const {
  return planes.memory() + words.numbers.memory() + words.offsets.bounds.size() * sizeof(int32_t) +
         words.offsets.offsets.size() * sizeof(IndexedWord);
}

bool SubjectIndexes::suit(int64_t query_letters, int32_t step) {
  const int64_t searched = std::max(letters_searched_ += query_letters, letters_expected);
  return searched >= kManyLetters && (step < kLongStep || query_letters >= database_letters);
}

const SubjectIndex* SubjectIndexes::find(const Key& key, const PackedBases& subject) {
  if (subject.length < shortest_subject || subject.length > IndexedWord::kLongestSubject) {
    return nullptr;
  }
  Entry* entry;
  {
    const std::lock_guard hold(lock_);
    // Map nodes never move and none is erased, so the pointer outlives the lock.
    entry = &entries_[key];
  }
  if (entry->is_done) return entry->index.get();
  std::unique_lock making(entry->making, std::try_to_lock);
  if (!making) wait_for_other([&] { making.lock(); });
  // Asks again, as another thread may have finished the entry during the wait.
  if (!entry->is_done && memory_ < kMostMemory) {
    try {
      entry->index = std::make_unique<const SubjectIndex>(subject, key.scanned);
      memory_ += entry->index->memory();
    } catch (const std::bad_alloc&) {
      memory_ += kMostMemory;  // leaves the rest to the search
    }
  }
  entry->is_done = true;
  return entry->index.get();
}

}  // namespace quorl
