#include "search_core/lookup/subject_index.h"

namespace quorl {
namespace {

constexpr int64_t kManyLetters = 200000;  // to scan for them costs as much as the index
constexpr int32_t kLongStep = 8;
constexpr size_t kMostMemory = size_t{1} << 30;  // in all; an index takes six bytes a base

// What a list stores of a word; made only when the lists are filled, not when they are counted.
struct WordAt {
  const BasePlanes& planes;
  int32_t offset;
  int32_t length;
  explicit operator IndexedWord() const { return {planes, offset, length}; }
};

}  // namespace

SubjectIndex::SubjectIndex(const PackedBases& subject, const ScannedWords& scanned)
    : planes(subject), words(size_t{1} << 2 * scanned.length, [&](const auto& add) {
        const auto add_word = [&](int32_t s) {
          add(subject.from(s) >> (64 - 2 * scanned.length), WordAt{planes, s, scanned.length});
        };
        const int32_t last = subject.length - scanned.length;
        for (int32_t s = 0; s <= last; s += scanned.step) add_word(s);
        if (scanned.also_last && last >= 0 && last % scanned.step != 0) add_word(last);
      }) {}

size_t SubjectIndex::memory() const {
  return planes.memory() + words.numbers.memory() + words.offsets.ends.size() * sizeof(int32_t) +
         words.offsets.offsets.size() * sizeof(IndexedWord);
}

bool SubjectIndexes::suit(int64_t query_letters, int32_t step) {
  const int64_t searched = letters_searched_ += query_letters;
  return searched >= kManyLetters && (step < kLongStep || query_letters >= database_letters);
}

const SubjectIndex* SubjectIndexes::find(const Key& key, const PackedBases& subject) {
  if (subject.length < shortest_subject || subject.length > IndexedWord::kLongestSubject) {
    return nullptr;
  }
  Entry* entry;
  {
    const std::lock_guard hold(lock_);
    entry = &entries_[key];
  }
  std::call_once(entry->once, [&] {
    if (memory_ >= kMostMemory) return;
    entry->index = std::make_unique<const SubjectIndex>(subject, key.scanned);
    memory_ += entry->index->memory();
  });
  return entry->index.get();
}

}  // namespace quorl
