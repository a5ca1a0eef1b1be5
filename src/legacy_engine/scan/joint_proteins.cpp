// Proteins, and nucleotides that are translated: the searches go on with ungapped HSPs.
#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/scan/joint_scan.h"
#include "legacy_engine/scan/joint_words.h"
#include "legacy_engine/scan/subject_frames.h"
#include "legacy_engine/stats/cutoffs.h"
#include "legacy_engine/stats/score_block.h"
#include "legacy_engine/words/extend_word.h"
#include "legacy_engine/words/lookup_table.h"
#include "legacy_engine/words/query_words.h"
#include "legacy_engine/words/word_finders.h"
#include "legacy_engine/words/word_tables.h"
#include "runtime/threads/workers.h"
#include "search_core/extend/hits/joined_subjects.h"

namespace quorl {

namespace {

using Search = std::unique_ptr<QuorlSearchBlk>;

// What an ungapped HSP of the search must score.
int32_t ungapped_cutoff(const QUORL_ParameterBlk& parameters) {
  const int32_t most = parameters.cutoff_s2_max;
  return parameters.cutoff_s2_set ? most : std::min(most, parameters.cutoff_s2_second_limit);
}

int32_t lowest_cutoff(JointSearches searches) {
  int32_t lowest = INT32_MAX;
  for (const QuorlSearchBlk* search : searches) {
    lowest = std::min(lowest, ungapped_cutoff(search->parameters));
  }
  return lowest;
}

std::shared_ptr<QUORL_WordFinder> new_word_finder(const QuorlSearchBlk& search) {
  return QUORL_WordFinderNew(search.score_block->alphabet_size, search.first_pass_finder->word_size,
                             /*compression=*/1,
                             /*round_down=*/false);
}

// The words of one search, in a table that isn't finished.
std::shared_ptr<QUORL_WordFinder> words_of(QuorlSearchBlk* search) {
  const auto find_words = search->position_based ? QuorlNewFindWords : QuorlFindWords;
  auto finder = new_word_finder(*search);
  search->current_finder = finder.get();
  for (int16_t i = search->first_context; i <= search->last_context; ++i) {
    const int16_t status = find_words(search, 0, search->contexts[i].query->length,
                                      search->parameters.threshold_second, i);
    if (!report_words(search, i, status)) search->query_invalid = true;
  }
  search->current_finder = nullptr;
  return finder;
}

// The contexts of all searches in one that only finds words, with which the others go on.
class JointProteins : public JointWordTable {
 public:
  struct Context {
    int32_t search;
    int16_t number;  // in the search
  };

  JointProteins(JointSearches searches, SubjectMemory* memory)
      : memory_(memory), finder_(std::make_unique<QuorlSearchBlk>()) {
    const QuorlSearchBlk& first = *searches.front();
    finder_->program = first.program;
    finder_->position_based = first.position_based;
    finder_->db_genetic_code = first.db_genetic_code;
    QUORL_ParameterBlk& parameters = finder_->parameters = first.parameters;
    parameters.hsp_num_max = 0;  // the others have their own limits
    parameters.gapped = true;    // or it would count identities
    parameters.is_ooframe = false;
    parameters.cutoff_s2_set = true;
    parameters.cutoff_s2_max = lowest_cutoff(searches);
    parameters.query_dropoffs.clear();
    finder_->score_block = first.score_block;
    finder_->second_pass_finder = new_word_finder(first);
    finder_->current_finder = finder_->second_pass_finder.get();
    std::vector<std::shared_ptr<QUORL_WordFinder>> words(searches.size());
    share_work(parameters.number_of_threads, searches.size(),
               [&](size_t i) { words[i] = words_of(searches[i]); });
    size_t letters = 0;
    for (const auto& own : words) {
      const ProteinTable& table = std::get<ProteinTable>(own->lookup->words);
      letters += table.letters().size() + std::max(parameters.window_size, 1);
    }
    std::get<ProteinTable>(finder_->current_finder->lookup->words).reserve(letters);
    for (size_t i = 0; i < searches.size(); ++i) {
      add(searches[i], static_cast<int32_t>(i), std::get<ProteinTable>(words[i]->lookup->words));
    }
    lookup_position_aux_destruct(finder_->current_finder->lookup.get());
  }

  SubjectMemory* memory() const { return memory_; }
  const std::vector<Context>& contexts() const { return contexts_; }
  const ProteinTable& table() const {
    return std::get<ProteinTable>(finder_->current_finder->lookup->words);
  }
  // The search, for one thread.
  Search finder() const {
    Search copy = QuorlSearchBlkDuplicate(*finder_);
    copy->reset_hit_list = true;
    return copy;
  }
  std::unique_ptr<JointFinder> new_finder(JointSearches searches) const override;

 private:
  void add(QuorlSearchBlk* search, int32_t number, const ProteinTable& words) {
    const QUORL_ParameterBlk& parameters = search->parameters;
    auto& table = std::get<ProteinTable>(finder_->current_finder->lookup->words);
    if (!table.append(words, static_cast<int32_t>(contexts_.size()), parameters.window_size)) {
      search->query_invalid = !report_words(search, search->first_context, /*status=*/-1);
      return;
    }
    finder_->parameters.query_dropoffs.push_back({start_, parameters.dropoff_second});
    for (int16_t i = search->first_context; i <= search->last_context; ++i) {
      contexts_.push_back({number, i});
      finder_->contexts.push_back(search->contexts[i]);
      start_ += search->contexts[i].query->length + parameters.window_size;
    }
  }

  SubjectMemory* const memory_;  // or null
  Search finder_;
  std::vector<Context> contexts_;  // by their numbers in the finder
  int32_t start_ = 0;              // of the next context in the row of all
};

// Finds the HSPs of all searches in one frame after another, for one thread.
class FrameFinder {
 public:
  FrameFinder(const JointProteins& queries, size_t searches, bool counts)
      : queries_(queries), finder_(queries.finder()), hsps_(searches) {
    if (!counts) return;
    const ProteinTable& table = queries.table();
    const size_t letters = table.letters().size();
    extend_word_of(finder_.get(), static_cast<int32_t>(letters))
        .diagonals->diag_table->extensions.resize(letters);
    words_.resize(table.cells().backbone_size);
  }

  // For its frames.
  QuorlSearchBlk* search() const { return finder_.get(); }

  void clear() {
    for (const int32_t i : found_) hsps_[i].clear();
    found_.clear();
  }
  void find_in_piece() {
    for (const QUORL_HSP* hsp : find_hsps()) add(*hsp, 0);
  }
  // Calls visit(oid) for each subject of the row that has any HSPs, with only those in hand. False
  // when that gave it. The gaps need no care: no word with a sentinel finds anything.
  template <class Visit>
  bool find_in_row(JoinedSubjects* joined, const Visit& visit) {
    const QuorlSequenceBlk row = joined->row();
    finder_->subject.sequence = row.sequence;
    finder_->subject.length = row.length;
    finder_->subject.offset = 0;
    const std::vector<QUORL_HSP*>& hsps = find_hsps();
    for (auto hsp = hsps.begin(); hsp != hsps.end();) {
      const auto subject_of = [&] { return &joined->subject_at((*hsp)->subject.offset); };
      const JoinedSubjects::Subject* const subject = subject_of();
      clear();
      for (; hsp != hsps.end() && subject_of() == subject; ++hsp) add(**hsp, subject->start);
      if (!visit(subject->ordinal_id)) return false;
    }
    return true;
  }
  // The searches that have any HSPs since the last clear().
  std::span<const int32_t> found() const { return found_; }
  // The work of that search's own word finder.
  void save_hsps(size_t number, QuorlSearchBlk* search) const {
    const QUORL_SequenceBlk& piece = search->subject;
    for (const Hsp& hsp : hsps_[number]) {
      if (hsp.frame != piece.frame || hsp.piece != piece.offset) continue;
      if (hsp.score < search->parameters.cutoff_s2) continue;
      ++search->counters.second_pass_good_extensions;
      QuorlSaveCurrentHsp(search, hsp.score, hsp.query_offset, hsp.subject_offset, hsp.length,
                          hsp.context);
    }
  }

  // How often the subjects had the word of each cell, and what was extended from each offset.
  std::span<const uint32_t> words() const { return words_; }
  std::span<const uint32_t> extensions() const {
    return finder_->extend_word->diagonals->diag_table->extensions;
  }

 private:
  // An ungapped HSP of a search with a piece of the subject in hand.
  struct Hsp {
    int16_t frame;
    int16_t context;
    int32_t piece;  // where it begins
    int32_t score, query_offset, subject_offset, length;
  };

  // Those of the piece in hand, in the order of their words.
  const std::vector<QUORL_HSP*>& find_hsps() {
    if (!words_.empty()) count_words(finder_->subject);
    QuorlWordFinder_mh(finder_.get());
    return finder_->hit_list->hsp_array;
  }
  void add(const QUORL_HSP& hsp, int32_t subject_start) {
    const QUORL_SequenceBlk& piece = finder_->subject;
    const auto [search, context] = queries_.contexts()[hsp.context];
    if (hsps_[search].empty()) found_.push_back(search);
    hsps_[search].push_back({piece.frame, context, piece.offset, hsp.score, hsp.query.offset,
                             hsp.subject.offset - subject_start, hsp.query.length});
  }

  // Those of a long piece in parts, one for each thread.
  void count_words(const QUORL_SequenceBlk& piece) {
    constexpr int32_t kShortestPart = 1 << 16;
    const QuorlAaLookupTable& cells = queries_.table().cells();
    const int32_t words = piece.length - cells.word_length + 1;
    if (words <= 0) return;
    const auto count = [&](int32_t begin, int32_t end, std::vector<uint32_t>* counts) {
      int32_t cell = 0;
      for (int32_t i = begin; i < end + cells.word_length - 1; ++i) {
        cell = (cell << cells.charsize | piece.sequence[i]) & cells.mask;
        if (i + 1 >= begin + cells.word_length) ++(*counts)[cell];
      }
    };
    const int32_t parts = std::min(finder_->subject_threads, words / kShortestPart);
    if (parts <= 1) return count(0, words, &words_);
    std::vector<std::vector<uint32_t>> counts(parts, std::vector<uint32_t>(words_.size()));
    share_work(parts, counts.size(), [&](size_t i) {
      const auto begin = [&](size_t part) {
        return static_cast<int32_t>(int64_t{words} * static_cast<int64_t>(part) / parts);
      };
      count(begin(i), begin(i + 1), &counts[i]);
    });
    for (const std::vector<uint32_t>& part : counts) {
      std::ranges::transform(words_, part, words_.begin(), std::plus());
    }
  }

  const JointProteins& queries_;
  const Search finder_;
  std::vector<std::vector<Hsp>> hsps_;  // of each search in the subject
  std::vector<int32_t> found_;
  std::vector<uint32_t> words_;  // empty: not wanted
};

class ProteinFinder : public JointFinder {
 public:
  ProteinFinder(const JointProteins& queries, JointSearches searches)
      : queries_(queries),
        searches_(searches),
        counts_(!searches.front()->results_callback),
        can_join_(can_join(searches)),
        joined_(searches.front()->parameters.window_size) {
    finders_.push_back(new_frame_finder());
    for (size_t i = 0; i < searches.size(); ++i) {
      searches[i]->subject_frames = &finders_.front()->search()->translator;
      searches[i]->find_words = [this, i](QuorlSearchBlk* search) {
        for (const auto& finder : finders_) finder->save_hsps(i, search);
      };
    }
  }
  ~ProteinFinder() override {
    for (QuorlSearchBlk* search : searches_) {
      search->find_words = nullptr;
      search->subject_frames = nullptr;
    }
  }
  ProteinFinder(const ProteinFinder&) = delete;
  ProteinFinder& operator=(const ProteinFinder&) = delete;

  bool find(int32_t oid, const uint8_t* subject, int32_t length, int32_t threads,
            const GoOn& go_on) override {
    if (can_join_ && length < JoinedSubjects::kEnoughLetters) {
      QuorlSequenceBlk block = {};
      block.sequence = const_cast<uint8_t*>(subject);
      block.length = length;
      block.ordinal_id = oid;
      joined_.add(block);
      return !joined_.is_full() || find_in_row(go_on);
    }
    if (!find_in_row(go_on)) return false;
    for (const auto& finder : finders_) finder->clear();
    share_frames(subject, length, threads);
    if (frames_ && threads > 1) {
      find_in_all_frames(subject, length, threads);
    } else {
      FrameFinder* const finder = finders_.front().get();
      finder->search()->subject_threads = threads;
      SubjectFrames frames(finder->search(), length, subject);
      frames.any([&] { return find_in_frame(finder, &frames), false; });
    }
    return go_on(oid, found());
  }

  void finish(const GoOn& go_on) override {
    if (find_in_row(go_on) && counts_) count();
  }

 private:
  std::unique_ptr<FrameFinder> new_frame_finder() const {
    return std::make_unique<FrameFinder>(queries_, searches_.size(),
                                         counts_ && searches_.size() > 1);
  }

  // With translations, and without gaps, what is done depends on the subject. With a larger X-drop
  // extensions would get past the sentinels between subjects.
  static bool can_join(JointSearches searches) {
    return std::ranges::all_of(searches, [](const QuorlSearchBlk* search) {
      const QUORL_ParameterBlk& parameters = search->parameters;
      return !translates_subject(search->program) && parameters.gapped &&
             parameters.window_size < JoinedSubjects::kWidestGap &&
             -parameters.dropoff_second <= kScoreMax;
    });
  }
  bool find_in_row(const GoOn& go_on) {
    if (joined_.empty()) return true;
    FrameFinder* const finder = finders_.front().get();
    finder->search()->subject_threads = 1;
    const bool goes_on =
        finder->find_in_row(&joined_, [&](int32_t oid) { return go_on(oid, found()); });
    joined_.clear();
    return goes_on;
  }

  // The searches that have any HSPs of the subject in hand.
  std::span<const int32_t> found() {
    found_.clear();
    for (const auto& finder : finders_) {
      found_.insert(found_.end(), finder->found().begin(), finder->found().end());
    }
    std::ranges::sort(found_);
    found_.erase(std::ranges::unique(found_).begin(), found_.end());
    return found_;
  }

  void count() {
    if (searches_.size() == 1) {  // all that was found is its own
      SearchCounters& counters = searches_.front()->counters;
      for (const auto& finder : finders_) {
        const SearchCounters& all = finder->search()->counters;
        counters.second_pass_hits += all.second_pass_hits;
        counters.second_pass_extensions += all.second_pass_extensions;
      }
      return;
    }
    const ProteinTable& table = queries_.table();
    std::vector<int64_t> words(table.cells().backbone_size);
    std::vector<int64_t> hits(table.letters().size());  // by offset in the row of all contexts
    std::vector<int64_t> extensions(hits.size());
    for (const auto& finder : finders_) {
      std::ranges::transform(words, finder->words(), words.begin(), std::plus());
      std::ranges::transform(extensions, finder->extensions(), extensions.begin(), std::plus());
    }
    for (size_t cell = 0; cell < words.size(); ++cell) {
      if (words[cell] == 0) continue;
      table.visit_offsets(cell, [&](int32_t offset) { hits[offset] += words[cell]; });
    }
    for (size_t offset = 0; offset < hits.size(); ++offset) {
      if (hits[offset] == 0) continue;
      const int32_t context = table.context_of(static_cast<int32_t>(offset)).number;
      SearchCounters& counters = searches_[queries_.contexts()[context].search]->counters;
      counters.second_pass_hits += hits[offset];
      counters.second_pass_extensions += extensions[offset];
    }
  }

  // All searches have the same frames of the subject. Those of a long one are kept: the memory that
  // they need would be new to each batch of queries.
  void share_frames(const uint8_t* subject, int32_t length, int32_t threads) {
    constexpr int32_t kLong = 1 << 20;
    SubjectMemory* const memory = queries_.memory();
    QuorlSearchBlk* const finder = finders_.front()->search();
    const bool are_kept = memory && length >= kLong && translates_subject(finder->program);
    if (!are_kept && !frames_) return;
    frames_ = nullptr;
    if (are_kept) {
      frames_ = shared_translation(subject, length, finder->db_genetic_code, threads);
      const std::lock_guard hold(memory->lock);
      memory->frames = frames_;
    }
    finder->subject_frames = frames_.get();
    for (QuorlSearchBlk* search : searches_) {
      search->subject_frames = frames_ ? frames_.get() : &finder->translator;
    }
  }

  // At the same time: what remains for one thread after the words of a frame need not keep the
  // others waiting.
  void find_in_all_frames(const uint8_t* subject, int32_t length, int32_t threads) {
    finders_.resize(kFrameCount);
    share_work(threads, kFrameCount, [&](size_t i) {
      if (!finders_[i]) finders_[i] = new_frame_finder();
      FrameFinder* const finder = finders_[i].get();
      finder->search()->subject_threads = threads;
      finder->search()->subject_frames = frames_.get();
      SubjectFrames frames(finder->search(), length, subject);
      if (frames.take_frame(static_cast<int32_t>(i))) find_in_frame(finder, &frames);
    });
  }

  void find_in_frame(FrameFinder* finder, SubjectFrames* frames) {
    if (!searches_.front()->parameters.gapped) set_cutoffs(finder->search());
    frames->each_piece([finder] { finder->find_in_piece(); });
  }

  // Those of ungapped searches depend on the length of the frame.
  void set_cutoffs(QuorlSearchBlk* finder) {
    const std::lock_guard hold(cutoffs_lock_);
    for (QuorlSearchBlk* search : searches_) {
      CalculateSecondCutoffScore(search, finder->subject.length);
    }
    finder->parameters.cutoff_s2_max = lowest_cutoff(searches_);
  }

  const JointProteins& queries_;
  const JointSearches searches_;
  const bool counts_;
  const bool can_join_;                                // short subjects
  JoinedSubjects joined_;                              // those that wait
  std::vector<std::unique_ptr<FrameFinder>> finders_;  // more than one: each has its own frame
  std::shared_ptr<const FrameTranslator> frames_;      // of a long subject
  std::mutex cutoffs_lock_;                            // those of the searches
  std::vector<int32_t> found_;
};

std::unique_ptr<JointFinder> JointProteins::new_finder(JointSearches searches) const {
  return std::make_unique<ProteinFinder>(*this, searches);
}

}  // namespace

std::unique_ptr<JointWordTable> join_protein_words(JointSearches searches, SubjectMemory* memory) {
  return std::make_unique<JointProteins>(searches, memory);
}

}  // namespace quorl
