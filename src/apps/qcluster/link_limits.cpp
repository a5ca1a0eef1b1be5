#include "apps/qcluster/link_limits.h"

#include <algorithm>

#include "apps/qcluster/block_scores.h"
#include "legacy_engine/core/options.h"
#include "runtime/threads/workers.h"

namespace quorl {

LinkLimits::LinkLimits(const NeighbourSearch& search)
    : database_(search.database),
      clusters_(search.clusters),
      covered_(search.wanted.both_sides ? std::max(search.wanted.length_threshold, 0.0) : 0),
      links_(search.wanted, search.options),
      scores_(links_),
      possible_(search.database, search.sequences, search.wanted, links_) {
  constexpr int32_t kLetters = 1 << 24;  // of an index; a query needs one or two of them
  const std::span<const int32_t> sequences = possible_.by_length();
  int32_t letters = kLetters;
  for (size_t i = 0; i < sequences.size(); ++i) {
    if (letters >= kLetters) {
      begins_.push_back(i);
      letters = 0;
    }
    letters += search.sequences.lengths[sequences[i]];
  }
  indexes_.resize(begins_.size());
  begins_.push_back(sequences.size());
  share_work(search.options.thread_count, indexes_.size(), [&](size_t i) {
    indexes_[i].emplace(database_, sequences.subspan(begins_[i], begins_[i + 1] - begins_[i]));
  });
}

std::vector<int32_t> LinkLimits::possible_subjects(int32_t query) const {
  const uint8_t* letters = nullptr;
  const auto length = static_cast<size_t>(readdb_get_sequence(database_, query, &letters));
  const QueryStretches stretches(scores_, {letters, length}, covered_);
  const auto [begin, end] = possible_.partners(query);
  std::vector<int32_t> subjects;
  if (stretches.word_length() == 0) {
    const auto partners = possible_.by_length().subspan(begin, end - begin);
    subjects.assign(partners.begin(), partners.end());
  } else {
    for (size_t i = 0; i < indexes_.size(); ++i) {
      const size_t first = std::max(begin, begins_[i]), last = std::min(end, begins_[i + 1]);
      if (first < last)
        indexes_[i]->find(stretches, first - begins_[i], last - begins_[i], &subjects);
    }
  }
  std::erase_if(subjects, [this, query](int32_t subject) {
    return subject <= query || clusters_.root_of(subject) == clusters_.root_of(query) ||
           !possible_.can_link(query, subject);
  });
  if (!subjects.empty()) {
    const BlockScores blocks(links_, {letters, length}, covered_);
    std::erase_if(subjects, [&](int32_t subject) {
      const uint8_t* others = nullptr;
      const int32_t count = readdb_get_sequence(database_, subject, &others);
      return !blocks.can_link({others, static_cast<size_t>(count)});
    });
  }
  std::ranges::sort(subjects);
  return subjects;
}

}  // namespace quorl
