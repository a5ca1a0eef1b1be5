#include "apps/qcluster/recluster.h"

#include <charconv>
#include <unordered_map>

namespace quorl {

namespace {

// The first place of each identifier.
template <class Key>
std::unordered_map<Key, int32_t> places_of(const std::vector<Key>& identifiers) {
  std::unordered_map<Key, int32_t> places;
  for (size_t i = 0; i < identifiers.size(); ++i) {
    places.try_emplace(identifiers[i], static_cast<int32_t>(i));
  }
  return places;
}

}  // namespace

std::vector<bool> mark_listed(const SequenceList& sequences, std::string_view text) {
  const auto numbers = places_of(sequences.numbers);
  const auto names = places_of(sequences.names);
  std::vector<bool> marks(sequences.lengths.size());
  const auto mark = [&marks](const auto& places, const auto& identifier) {
    if (const auto found = places.find(identifier); found != places.end()) {
      marks[found->second] = true;
    }
  };
  constexpr std::string_view kBetween = " \t\r\n,;";
  for (size_t end = 0;;) {
    const size_t begin = text.find_first_not_of(kBetween, end);
    if (begin == std::string_view::npos) return marks;
    end = std::min(text.find_first_of(kBetween, begin), text.size());
    const std::string_view token = text.substr(begin, end - begin);
    int32_t number;
    const auto parsed = std::from_chars(token.begin(), token.end(), number);
    if (!sequences.is_numeric()) {
      mark(names, std::string(token));
    } else if (parsed.ec == std::errc() && parsed.ptr == token.end()) {
      mark(numbers, number);
    }
  }
}

std::optional<StoredPairs> ReclusterFromFile(std::FILE* file, const SequenceList& sequences,
                                             const std::vector<bool>& marks,
                                             const ClusterParameters& wanted, Clusters* clusters) {
  constexpr size_t kAtOnce = 1000;
  const auto is_listed = [count = sequences.count()](int32_t i) { return i >= 0 && i < count; };
  StoredPairs stored;
  stored.end = std::ftell(file);
  std::vector<Neighbours> pairs(kAtOnce);
  while (const size_t count = read_neighbours(pairs, file)) {
    for (const Neighbours& pair : std::span(pairs).first(count)) {
      if (!is_listed(pair.query) || !is_listed(pair.subject)) return std::nullopt;
      if (pair.query + 1 != stored.next_query) stored.last_subjects.clear();
      stored.next_query = pair.query + 1;
      stored.last_subjects.push_back(pair.subject);
      if (marks[pair.query] && marks[pair.subject] && wanted.are_linked(pair, sequences)) {
        clusters->link(pair.query, pair.subject);
      }
    }
    stored.end += static_cast<int64_t>(count * sizeof(Neighbours));
  }
  return stored;
}

}  // namespace quorl
