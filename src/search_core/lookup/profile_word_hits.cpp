#include "search_core/lookup/profile_word_hits.h"

#include <algorithm>
#include <atomic>

#include "runtime/files/part_reader.h"
#include "runtime/threads/workers.h"

namespace quorl {
namespace {

constexpr size_t kMostRead = size_t{1} << 26;  // hits; more stay in the mapped file
constexpr size_t kGap = 512;                   // between lists that are read together, in hits
constexpr size_t kPart = size_t{1} << 16;      // read at once, in hits

// Hits of the lookup file that lie near each other.
struct Part {
  const int32_t* from;
  size_t count;
  size_t place;  // in the hits that are read
};

std::vector<int32_t> words_of(std::span<const QuorlSequenceBlk* const> queries) {
  std::vector<bool> is_word(RPSLookupTable::backbone_size);
  for (const QuorlSequenceBlk* query : queries) {
    const int32_t count = query->length - RPSLookupTable::wordsize + 1;
    if (count <= 0) continue;
    for_each_profile_word(*query, 0, count, [&](int32_t word, int32_t) { is_word[word] = true; });
  }
  std::vector<int32_t> words;
  for (int32_t word = 0; word < RPSLookupTable::backbone_size; ++word) {
    if (is_word[word]) words.push_back(word);
  }
  return words;
}

}  // namespace

ProfileWordHits::ProfileWordHits(const RPSLookupTable& table,
                                 std::span<const QuorlSequenceBlk* const> queries,
                                 int32_t thread_count)
    : places_(RPSLookupTable::backbone_size) {
  std::vector<int32_t> words = words_of(queries);
  if (table.lookup_parts && read(table, words, thread_count)) return;
  hits_ = table.lookup_file.data();
  for (const int32_t word : words) {
    const std::span<const int32_t> hits = table.later_hits(word);
    const auto begin = static_cast<uint32_t>(hits.data() - hits_);
    places_[word] = {begin, begin + static_cast<uint32_t>(hits.size())};
  }
}

bool ProfileWordHits::read(const RPSLookupTable& table, std::vector<int32_t> words,
                           int32_t thread_count) {
  const auto hits_of = [&](int32_t word) { return table.later_hits(word); };
  std::ranges::sort(words, {}, [&](int32_t word) { return hits_of(word).data(); });
  std::vector<Part> parts;
  size_t total = 0;
  for (const int32_t word : words) {
    const std::span<const int32_t> hits = hits_of(word);
    const bool goes_on = !parts.empty() && parts.back().count < kPart &&
                         hits.data() <= parts.back().from + parts.back().count + kGap;
    if (!goes_on) parts.push_back({hits.data(), 0, total});
    Part& part = parts.back();
    const auto offset = static_cast<size_t>(hits.data() - part.from);
    part.count = std::max(part.count, offset + hits.size());
    total = part.place + part.count;
    if (total > kMostRead) return false;
    const auto begin = static_cast<uint32_t>(part.place + offset);
    places_[word] = {begin, begin + static_cast<uint32_t>(hits.size())};
  }
  read_ = uncleared_vector<int32_t>(total);
  hits_ = read_.data();
  std::atomic<bool> is_read = true;
  share_work(thread_count, parts.size(), [&](size_t i) {
    const Part& part = parts[i];
    const auto offset = (part.from - table.lookup_file.data()) * int64_t{sizeof(int32_t)};
    if (!table.lookup_parts->read(offset, part.count * sizeof(int32_t), &read_[part.place])) {
      is_read = false;
    }
  });
  return is_read;
}

}  // namespace quorl
