// What a hit starts depends on what its diagonal holds, and that on earlier hits, but hardly ever
// on those far behind. So a thread begins some words before its stretch, and afterwards the
// diagonals with which it went on are held against those that the stretch before left. Where they
// differ, as they can within a long alignment, the stretch is searched again with the right ones.
#include "search_core/extend/hits/protein_stretches.h"

#include <algorithm>
#include <atomic>
#include <vector>

#include "runtime/threads/workers.h"
#include "search_core/engine/sequence_block.h"

namespace quorl {
namespace {

constexpr int32_t kLongest = 1 << 17;   // stretch, in words
constexpr int32_t kShortest = 1 << 13;  // worth its run-up
constexpr int32_t kRunUp = 1 << 10;
constexpr int32_t kMostDiagonals = 1 << 20;  // so that those of all threads take little memory

// What a table of diagonals holds that matters to hits from a certain place on.
struct OpenDiagonal {
  int32_t index;  // in the table
  int32_t value;  // for a table whose offset is 0
  bool operator==(const OpenDiagonal&) const = default;
};
struct OpenDiagonals {
  std::vector<OpenDiagonal> levels, hsp_ends;
  bool operator==(const OpenDiagonals&) const = default;
};

OpenDiagonals open_diagonals(const QuorlDiagTable& table, int32_t place) {
  OpenDiagonals open;
  for (int32_t i = 0; i < table.length; ++i) {
    const int32_t level = table.hit_levels[i].value - 2 * table.offset;
    if (level > 2 * place) open.levels.push_back({i, level});
  }
  for (size_t i = 0; i < table.hsp_ends.size(); ++i) {
    const int32_t hsp_end = table.hsp_ends[i] - table.offset;
    if (hsp_end > place) open.hsp_ends.push_back({static_cast<int32_t>(i), hsp_end});
  }
  return open;
}

struct Stretch {
  int32_t begin, end;  // word starts
  OpenDiagonals before, after;
  WordHitCounts counts;
  std::vector<uint32_t> extensions;
  QuorlInitHitList hits;
};

// What one thread needs, and where it is on the subject.
class StretchFinder {
 public:
  StretchFinder(const StretchSearch& search, const QuorlSequenceBlk& subject)
      : search_(search),
        subject_(subject),
        diagonals_(search.new_diagonals()),
        buffer_(search.buffer_size) {
    diagonals_->diag_table->extensions.resize(search.extensions->size());
  }

  void find(Stretch* stretch) {
    if (place_ != stretch->begin) {
      forget();
      find_in(std::max(stretch->begin - kRunUp, 0), stretch->begin, &stretch->hits);
    }
    find_from_here(stretch);
  }

  void find_after(const OpenDiagonals& before, Stretch* stretch) {
    forget();
    QuorlDiagTable& table = *diagonals_->diag_table;
    for (const auto& [index, level] : before.levels) {
      table.hit_levels[index].value = level + 2 * table.offset;
    }
    for (const auto& [index, hsp_end] : before.hsp_ends) {
      table.hsp_ends[index] = hsp_end + table.offset;
    }
    find_from_here(stretch);
  }

 private:
  void forget() { Quorl_ExtendWordExit(diagonals_.get(), subject_.length); }

  void find_from_here(Stretch* stretch) {
    stretch->before = open_diagonals(*diagonals_->diag_table, stretch->begin);
    stretch->hits.hits.clear();
    std::vector<uint32_t>& extensions = diagonals_->diag_table->extensions;
    std::ranges::fill(extensions, 0);
    stretch->counts = find_in(stretch->begin, stretch->end, &stretch->hits);
    stretch->extensions = extensions;
    stretch->after = open_diagonals(*diagonals_->diag_table, stretch->end);
    place_ = stretch->end;
  }

  WordHitCounts find_in(int32_t begin, int32_t end, QuorlInitHitList* hits) {
    if (begin == end) return {};
    SSeqRange others[] = {{0, begin}, {end + search_.word_length - 1, subject_.length}};
    QuorlSequenceBlk part = subject_;
    part.ranges = others;
    part.range_count = 2;
    return search_.find(part, diagonals_.get(), buffer_, hits);
  }

  const StretchSearch& search_;
  const QuorlSequenceBlk& subject_;
  std::unique_ptr<QuorlExtendWord> diagonals_;
  std::vector<QuorlWordHit> buffer_;
  int32_t place_ = 0;
};

// As many for each thread, if there are enough words.
std::vector<Stretch> cut(int32_t words, int32_t threads) {
  const int64_t each = (words - 1) / (int64_t{kLongest} * threads) + 1;
  const int64_t count = std::min<int64_t>(each * threads, words / kShortest);
  std::vector<Stretch> stretches;
  for (int64_t i = 0; i < count; ++i) {
    const auto begin = static_cast<int32_t>(words * i / count);
    const auto end = static_cast<int32_t>(words * (i + 1) / count);
    stretches.push_back({begin, end, {}, {}, {}, {}, {}});
  }
  return stretches;
}

}  // namespace

bool can_share_stretches(const QuorlSequenceBlk& subject, const QuorlExtendWord& extend_word) {
  return extend_word.thread_count > 1 && extend_word.diag_table &&
         extend_word.diag_table->length <= kMostDiagonals && subject.range_count == 0 &&
         subject.length >= 2 * kLongest;
}

WordHitCounts find_in_stretches(const StretchSearch& search, const QuorlSequenceBlk& subject,
                                int32_t thread_count, QuorlInitHitList* hits) {
  std::vector<Stretch> stretches = cut(subject.length - search.word_length + 1, thread_count);
  std::atomic<size_t> next = 0;
  run_workers(std::min(thread_count, static_cast<int32_t>(stretches.size())), [&](int32_t) {
    size_t i = next++;
    if (i >= stretches.size()) return;
    StretchFinder finder(search, subject);
    for (; i < stretches.size(); i = next++) finder.find(&stretches[i]);
  });

  WordHitCounts counts = {};
  const OpenDiagonals* before = &stretches.front().before;
  for (Stretch& stretch : stretches) {
    if (stretch.before != *before) StretchFinder(search, subject).find_after(*before, &stretch);
    before = &stretch.after;
    counts.found += stretch.counts.found;
    counts.extended += stretch.counts.extended;
    std::ranges::transform(*search.extensions, stretch.extensions, search.extensions->begin(),
                           std::plus());
    hits->hits.insert(hits->hits.end(), stretch.hits.hits.begin(), stretch.hits.hits.end());
  }
  return counts;
}

}  // namespace quorl
