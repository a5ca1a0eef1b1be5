#include "apps/qcluster/link_limits.h"

#include <algorithm>

#include "apps/qcluster/block_scores.h"
#include "legacy_engine/core/options.h"
#include "runtime/threads/workers.h"

namespace quorl {

namespace {

std::optional<IdentityLimits> identity_limits(const NeighbourSearch& search) {
  if (!search.wanted.by_identity()) return std::nullopt;
  return IdentityLimits(search.wanted, masks_queries(search.options));
}

}  // namespace

LinkLimits::LinkLimits(const NeighbourSearch& search)
    : database_(search.database),
      clusters_(search.clusters),
      covered_(search.wanted.both_sides ? std::max(search.wanted.length_threshold, 0.0) : 0),
      links_(search.wanted, search.options),
      scores_(links_),
      possible_(search.database, search.sequences, search.wanted, links_),
      identity_(identity_limits(search)) {
  cut_into_parts(search.sequences);
  words_.resize(begins_.size() - 1);
  stretches_.resize(begins_.size() - 1);
  share_work(search.options.thread_count, words_.size(), [this](size_t i) { index_part(i); });
}

// A query needs few of them. Longer words tell more, but their index pays only for more letters.
void LinkLimits::cut_into_parts(const SequenceList& sequences) {
  const std::span<const int32_t> by_length = possible_.by_length();
  int word_length = -1;
  int32_t room = 0;  // letters
  for (size_t i = 0; i < by_length.size(); ++i) {
    const int32_t length = sequences.lengths[by_length[i]];
    const int longest = identity_ ? identity_->word_length(length) : kMostLetters;
    if (longest != word_length || room <= 0) {
      begins_.push_back(i);
      word_length = longest;
      room = 1 << (14 + 2 * std::max(longest, kFewestLetters));
    }
    room -= length;
  }
  begins_.push_back(by_length.size());
}

void LinkLimits::index_part(size_t i) {
  const auto part = possible_.by_length().subspan(begins_[i], begins_[i + 1] - begins_[i]);
  if (identity_) {
    words_[i].emplace(*identity_, database_, part);
  } else {
    stretches_[i].emplace(database_, part);
  }
}

std::vector<int32_t> LinkLimits::possible_subjects(int32_t query) const {
  const Letters letters = letters_of(database_, query);
  // A copy of the first protein of its cluster has no links that this one doesn't find.
  const int32_t first = clusters_.root_of(query);
  if (first != query && std::ranges::equal(letters, letters_of(database_, first))) return {};
  return identity_ ? with_common_words(query, letters) : with_common_stretch(query, letters);
}

std::vector<int32_t> LinkLimits::with_common_words(int32_t query, Letters letters) const {
  const auto [begin, end] = possible_.partners(query);
  std::vector<int32_t> subjects;
  for (size_t i = 0; i < words_.size(); ++i) {
    if (begins_[i] < end && begin < begins_[i + 1]) words_[i]->find(query, letters, &subjects);
  }
  drop_impossible(query, &subjects);
  return subjects;
}

std::vector<int32_t> LinkLimits::with_common_stretch(int32_t query, Letters letters) const {
  const QueryStretches stretches(scores_, letters, covered_);
  const auto [begin, end] = possible_.partners(query);
  std::vector<int32_t> subjects;
  if (stretches.word_length() == 0) {
    const auto partners = possible_.by_length().subspan(begin, end - begin);
    subjects.assign(partners.begin(), partners.end());
  } else {
    for (size_t i = 0; i < stretches_.size(); ++i) {
      const size_t first = std::max(begin, begins_[i]), last = std::min(end, begins_[i + 1]);
      if (first < last)
        stretches_[i]->find(stretches, first - begins_[i], last - begins_[i], &subjects);
    }
  }
  drop_impossible(query, &subjects);
  // Many subjects that are not alike take less time in a search with those of other queries.
  constexpr size_t kFew = 32;  // one of so many sequences
  const bool are_few = kFew * subjects.size() < possible_.by_length().size();
  if (!subjects.empty() && (are_few || stretches.word_length() != 0)) {
    const BlockScores blocks(links_, letters, covered_);
    std::erase_if(subjects, [&](int32_t i) { return !blocks.can_link(letters_of(database_, i)); });
  }
  return subjects;
}

void LinkLimits::drop_impossible(int32_t query, std::vector<int32_t>* subjects) const {
  std::erase_if(*subjects, [this, query](int32_t subject) {
    return subject <= query || clusters_.root_of(subject) == clusters_.root_of(query) ||
           !possible_.can_link(query, subject);
  });
}

}  // namespace quorl
