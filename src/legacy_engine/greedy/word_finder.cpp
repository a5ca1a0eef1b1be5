#include "legacy_engine/greedy/word_finder.h"

#include <algorithm>
#include <bit>
#include <utility>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/greedy/extension.h"
#include "legacy_engine/greedy/lookup_table.h"
#include "legacy_engine/greedy/parameters.h"
#include "legacy_engine/greedy/query_set_up.h"
#include "runtime/threads/workers.h"
#include "search_core/lookup/large_words.h"

namespace quorl {

namespace {

// Decides which word hits are reason enough for an extension, from what came before them on their
// diagonals.
class Diagonals {
 public:
  Diagonals(const QuorlSearchBlk& search, int32_t step, int32_t hits)
      : search_(search),
        word_(search.parameters.greedy_params->words->matched_bases),
        needed_(search.parameters.greedy_params->words->needed_bases),
        window_(search.parameters.window_size),
        step_(step),
        min_step_(search.parameters.greedy_params->two_hit_min_step),
        buckets_(std::bit_ceil(static_cast<size_t>(std::clamp(hits, kFewest, kMost)))) {}

  // Takes the hits in the order of the subject. Both positions are those behind the word.
  bool wants(int32_t q, int32_t s) {
    Entry* entry = find(s - q, s);
    if (!entry) {
      bucket(s - q).push_back({s - q, s, word_});
      return !needs_two_hits() && word_ >= needed_;
    }
    const int32_t distance = s - entry->position;
    if (needs_two_hits() && distance > step_ && !lie_in_one_query(q - distance, q)) {
      return restart(entry, s);
    }
    if (needs_two_hits() && distance < min_step_) {
      if (distance > step_ && entry->length >= needed_) return false;
      if (distance != step_) return restart(entry, s);
    }
    if (distance == step_) {  // the next word of the same match
      const int32_t length = std::exchange(entry->length, entry->length + step_);
      entry->position = s;
      return needs_two_hits() ? length <= needed_ && entry->length > needed_
                              : length < needed_ && entry->length >= needed_;
    }
    if (needs_two_hits() && distance > step_ && entry->length == needed_) {
      entry->length += distance;
      entry->position = s;
      return true;
    }
    return restart(entry, s);
  }

 private:
  static constexpr int32_t kFewest = 512, kMost = 1 << 20;

  struct Entry {
    int32_t diagonal;
    int32_t position;  // behind the last hit, in the subject
    int32_t length;    // of the match so far
  };

  bool needs_two_hits() const { return window_ > 0; }
  bool lie_in_one_query(int32_t q, int32_t other) const {  // behind their words
    return greedy_query_at(search_, q - 1) == greedy_query_at(search_, other - 1);
  }
  std::vector<Entry>& bucket(int32_t diagonal) {
    return buckets_[static_cast<uint32_t>(diagonal) % buckets_.size()];
  }
  // What lies too far back is forgotten.
  Entry* find(int32_t diagonal, int32_t s) {
    std::vector<Entry>& entries = bucket(diagonal);
    for (size_t i = 0; i < entries.size();) {
      if (s - entries[i].position > word_ + window_) {
        entries[i] = entries.back();
        entries.pop_back();
      } else if (entries[i].diagonal == diagonal) {
        return &entries[i];
      } else {
        ++i;
      }
    }
    return nullptr;
  }
  bool restart(Entry* entry, int32_t s) const {
    entry->position = s;
    entry->length = word_;
    return !needs_two_hits() && word_ >= needed_;
  }

  const QuorlSearchBlk& search_;
  const int32_t word_, needed_, window_, step_, min_step_;
  std::vector<std::vector<Entry>> buckets_;
};

// Looks up the words of a subject, part by part.
class WordScan {
 public:
  explicit WordScan(const QuorlSearchBlk& search)
      : parameters_(*search.parameters.greedy_params),
        words_(*parameters_.words),
        table_(*lookup_table<QuorlQGLookupTable>(words_.words.get())),
        subject_{search.subject.sequence, search.subject.length} {}

  int32_t step() const {
    return table_.discontiguous && parameters_.every_base ? 1 : kBasesPerByte;
  }
  int32_t longest_chain() const { return table_.longest_chain; }
  // The last word that a subject may begin; below 0 when it is too short.
  int32_t last_start() const {
    return table_.discontiguous ? subject_.length - table_.template_length
                                : subject_.length / kBasesPerByte * kBasesPerByte - words_.window;
  }

  // Finds the hits of words from `first` to `last`, or to where they are many: repeats have as many
  // as both sequences have copies, one times the other. Returns the word behind.
  int32_t find(int32_t first, int32_t last, std::vector<QuorlWordHit>* hits) const {
    constexpr size_t kManyHits = 1 << 22;
    const int32_t room = GetOffsetArraySize(words_.words.get());
    size_t count = 0;
    while (first <= last && count < kManyHits) {
      hits->resize(count + static_cast<size_t>(room));
      int32_t next = last;
      count += static_cast<size_t>(table_.scan_routine(words_.words.get(), subject_, first,
                                                       hits->data() + count, room, &next));
      first = next;
    }
    hits->resize(count);
    if (table_.discontiguous && step() != 1) {
      std::erase_if(*hits, [](const auto& hit) { return hit.subject_offset % kBasesPerByte != 0; });
    }
    return std::min(first, last + 1);
  }

 private:
  const QgreedyParameterBlk& parameters_;
  const QgreedyLookupTable& words_;
  const QuorlQGLookupTable& table_;
  PackedBases subject_;
};

// Saves the hits from which extensions begin.
class ExactMatches {
 public:
  explicit ExactMatches(QuorlSearchBlk* search)
      : search_(*search),
        scan_(search_),
        window_(search_.parameters.greedy_params->words->window),
        diagonals_(search_, scan_.step(), scan_.longest_chain()) {}

  // Threads that share the subject look up a part each, while one judges what they found before.
  void find() {
    constexpr int32_t kPart = 1 << 17;  // bases
    const auto threads = static_cast<size_t>(search_.subject_threads);
    const int32_t end = scan_.last_start() + 1;
    std::vector<Part> found, before;
    for (int32_t first = 0; first < end || !before.empty();) {
      const size_t parts = static_cast<size_t>((end - first + kPart - 1) / kPart);
      found.resize(std::min(threads, parts));
      share_work(search_.subject_threads, found.size() + 1, [&](size_t i) {
        if (i == 0) return judge(before);
        Part& part = found[i - 1];
        const int32_t start = first + static_cast<int32_t>(i - 1) * kPart;
        part.last = std::min(start + kPart, end) - 1;
        part.next = scan_.find(start, part.last, &part.hits);
      });
      // Behind a part that is not done the others have to wait.
      const auto unfinished =
          std::ranges::find_if(found, [](const Part& part) { return part.next <= part.last; });
      if (unfinished != found.end()) found.erase(unfinished + 1, found.end());
      if (!found.empty()) first = found.back().next;
      std::swap(found, before);
    }
  }

 private:
  struct Part {
    int32_t last = 0, next = 0;  // words
    std::vector<QuorlWordHit> hits;
  };

  void judge(const std::vector<Part>& parts) {
    for (const Part& part : parts) {
      search_.counters.second_pass_hits += static_cast<int64_t>(part.hits.size());
      for (const QuorlWordHit& hit : part.hits) {
        const int32_t q = hit.query_offset + window_, s = hit.subject_offset + window_;
        if (diagonals_.wants(q, s)) search_.hit_list->exact_matches.push_back({q, s});
      }
    }
  }

  QuorlSearchBlk& search_;
  const WordScan scan_;
  const int32_t window_;
  Diagonals diagonals_;
};

}  // namespace

void QgreedyWordFinder(QuorlSearchBlk* search) {
  search->hit_list->exact_matches.clear();
  const bool needs_length = search->parameters.greedy_params->neighbour_mode;
  if (needs_length && search->subject.length < kShortestNeighbour) return;
  ExactMatches(search).find();
  if (!search->hit_list->exact_matches.empty()) QgreedyGappedAlign(search);
}

}  // namespace quorl
