// Nucleotides: the searches go on with word hits, in the order in which they would find them.
#include <algorithm>
#include <memory>
#include <mutex>
#include <numeric>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "legacy_engine/core/joined_queries.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/scan/joint_scan.h"
#include "legacy_engine/scan/joint_words.h"
#include "legacy_engine/scan/subject_frames.h"
#include "legacy_engine/stats/score_block.h"
#include "legacy_engine/words/indexed_scan.h"
#include "legacy_engine/words/lookup_table.h"
#include "legacy_engine/words/word_tables.h"
#include "search_core/engine/sequence_block.h"

namespace quorl {

namespace {

const ByteWordTable& table_of(const QuorlSearchBlk& search) {
  return std::get<ByteWordTable>(search.second_pass_finder->lookup->words);
}

constexpr int32_t kShortestIndexed = 200000;  // a shorter subject is scanned faster

// The queries stand in one row, with a sentinel behind each. When there are many, their words are
// looked up in indexes of the long subjects, and maybe no table is needed.
class JointNucleotides : public JointWordTable {
 public:
  // Decides only whether indexes can be used; the table starts as a copy of the first search's and
  // is completed on demand. Each early return leaves indexes_ null, which means that subjects are
  // scanned.
  JointNucleotides(JointSearches searches, SubjectMemory* memory)
      : searches_(searches), table_(table_of(*searches.front())) {
    if (!memory || !has_indexed_words(table_) || !can_use_indexes()) return;
    int64_t letters = 0;
    int32_t xdrop = 0;
    for (const QuorlSearchBlk* search : searches) {
      letters += letters_of(*search).length;
      // The drop-offs count as negative numbers here: -16 and -20 give 20, the widest, as one set
      // of flank scores serves all queries.
      xdrop = std::max(xdrop, -search->parameters.dropoff_second);
    }
    if (!memory->indexes.suit(letters, kIndexedWords.step)) return;
    // Taken from the first search alone, so the joined ones must agree in their match and mismatch
    // scores.
    const QUORL_ScoreBlk& scores = *searches.front()->score_block;
    flank_scores_.emplace(scores.match_reward, scores.mismatch_penalty, xdrop);
    indexes_ = &memory->indexes;
  }

  // Null when the subjects are to be scanned.
  SubjectIndexes* indexes() const { return indexes_; }
  // Only valid when indexes() isn't null, as the constructor sets both together.
  const FlankScores& flank_scores() const { return *flank_scores_; }

  // To be called before the next ones.
  const ByteWordTable& table() const {
    // Finders may ask at the same time, and just one call builds the table. It isn't built at all
    // as long as indexes serve each subject.
    std::call_once(finished_, [this] { finish(); });
    return table_;
  }
  const QuorlMultQueries& places() const { return places_; }
  std::unique_ptr<JointFinder> new_finder(JointSearches searches) const override;

 private:
  static const QUORL_SequenceBlk& letters_of(const QuorlSearchBlk& search) {
    return *search.contexts[search.first_context].query;
  }
  // They give single hits, and need a score for matches and one for mismatches.
  bool can_use_indexes() const {
    const QuorlSearchBlk& first = *searches_.front();
    const QUORL_ScoreBlk& scores = *first.score_block;
    return !first.parameters.multiple_hits && !scores.matrix_from_file && scores.match_reward > 0 &&
           scores.mismatch_penalty < 0;
  }

  void finish() const {
    std::vector<uint8_t> letters;
    for (const QuorlSearchBlk* search : searches_) {
      const QUORL_SequenceBlk& query = letters_of(*search);
      // With lengths of 100 and 50 the queries start at 0 and 101 and the sentinels stand at 100
      // and 151; word position 7 of the second query becomes 108. The letters must follow the same
      // layout as places_.
      const int32_t start = places_.add(query.length, /*spacer=*/1);
      letters.insert(letters.end(), query.sequence, query.sequence + query.length);
      letters.push_back(kNuclSentinel);
      if (start == 0) continue;  // the table began as a copy of the first one
      for (const int32_t position : table_of(*search).added_words()) {
        table_.add_word(start + position);
      }
    }
    table_.set_query(letters);
    table_.finish();
  }

  const JointSearches searches_;
  SubjectIndexes* indexes_ = nullptr;
  std::optional<FlankScores> flank_scores_;

  mutable std::once_flag finished_;  // for what follows
  mutable ByteWordTable table_;
  mutable QuorlMultQueries places_;
};

class NucleotideFinder : public JointFinder {
 public:
  // Needs the searches in the order in which they were joined, as query numbers from places() are
  // used as indexes into hits_ and searches_.
  NucleotideFinder(const JointNucleotides& queries, JointSearches searches)
      : queries_(queries), searches_(searches), hits_(searches.size()) {
    subject_.program = kLegacyQuorln;
  }
  ~NucleotideFinder() override {
    // Takes back the pointer and the functions that reach into this object, as the searches may
    // live longer.
    share_hits(false);
    use_index(false);
  }
  NucleotideFinder(const NucleotideFinder&) = delete;
  NucleotideFinder& operator=(const NucleotideFinder&) = delete;

  bool find(int32_t oid, const uint8_t* subject, int32_t length, int32_t threads,
            const GoOn& go_on) override {
    // Only searches noted for the last subject can have hits, so the others cost nothing here;
    // clear() keeps the memory for the next subject.
    for (const int32_t i : found_) {
      hits_[i].all.clear();
      hits_[i].pieces.clear();
    }
    found_.clear();
    count_ = 0;
    SubjectFrames frames(&subject_, length, subject);
    const bool is_indexed = find_indexes(oid, length, &frames);
    if (is_indexed != uses_index_) use_index(is_indexed);
    if (is_indexed) {
      // With indexes no words have been looked up yet, so each search has to go on and see for
      // itself.
      found_.resize(searches_.size());
      std::iota(found_.begin(), found_.end(), 0);
      return go_on(oid, found_);
    }
    frames.any([&] {
      frames.each_piece([&] { find_in_piece(threads); });
      return false;
    });
    // Above 16,777,216 hits the collected ones are incomplete. The searches that have any then get
    // no shared hits and need their own tables finished instead.
    const bool fits = count_ <= kMostHits;
    if (fits != shares_hits_) share_hits(fits);
    if (!fits) {
      for (const int32_t i : found_) finish_words(searches_[i]->second_pass_finder.get());
    }
    // Queries were noted in the order of their first hits; this gives back the order of the
    // searches.
    std::ranges::sort(found_);
    return go_on(oid, found_);
  }

 private:
  // Repeats can have more than there is memory for. Then each search looks up its own.
  static constexpr int64_t kMostHits = 1 << 24;

  void use_index(bool used) {
    uses_index_ = used;
    // The searches get the address of a member that is filled anew for each subject, so they need
    // a change only when indexes come into use or go out of it.
    for (QuorlSearchBlk* search : searches_) {
      search->indexed_subject = used ? &indexed_subject_ : nullptr;
    }
  }

  // False when a piece has none.
  bool find_indexes(int32_t oid, int32_t length, SubjectFrames* frames) {
    SubjectIndexes* const indexes = queries_.indexes();
    if (!indexes || length < kShortestIndexed) return false;
    indexed_subject_ = {{}, &queries_.flank_scores()};
    // The inner function answers true when a piece has no index, and the whole subject is scanned
    // then; null entries in `pieces` aren't used in that case.
    return !frames->any([&] {
      bool has_all = true;
      frames->each_piece([&] {
        const QUORL_SequenceBlk& piece = subject_.subject;
        const SubjectIndex* index =
            indexes->find({oid, piece.offset, kIndexedWords}, {piece.sequence, piece.length});
        has_all = has_all && index;
        indexed_subject_.pieces.push_back({piece.offset, index});
      });
      return !has_all;
    });
  }

  void share_hits(bool shared) {
    shares_hits_ = shared;
    for (size_t i = 0; i < searches_.size(); ++i) {
      searches_[i]->shared_hits = nullptr;
      if (!shared) continue;
      // Looks the hits up at each call, as they change with the subject; a search names its piece
      // by the offset.
      searches_[i]->shared_hits = [this, i](const QuorlSearchBlk& search) {
        return hits_in_piece(hits_[i], search.subject.offset);
      };
    }
  }

  // The hits of all pieces stand in one row. With pieces {0, 0} and {5000, 12} and 20 hits in all,
  // those of the piece at 5000 are numbers 12 to 19.
  struct Hits {
    std::vector<QuorlWordHit> all;
    std::vector<std::pair<int32_t, size_t>> pieces;  // offset of each with hits, and the first one
  };

  void find_in_piece(int32_t threads) {
    const QUORL_SequenceBlk& piece = subject_.subject;
    // Comes before places(), which is empty until the table is finished.
    const ByteWordTable& table = queries_.table();
    const QuorlMultQueries& places = queries_.places();
    table.visit_hits({piece.sequence, piece.length}, threads, &parts_,
                     [&](std::span<const QuorlWordHit> hits) {
                       count_ += static_cast<int64_t>(hits.size());
                       for (const auto [q, s] : hits) {
                         const int32_t query = places.GetQueryNum(q);
                         Hits& own = hits_[query];
                         if (own.all.empty()) found_.push_back(query);
                         // Past the limit hits are dropped, but the first one of a query is still
                         // stored: found_ has to name the query, and with an empty list the next
                         // hit would name it again.
                         if (count_ > kMostHits && !own.all.empty()) continue;
                         if (own.pieces.empty() || own.pieces.back().first != piece.offset) {
                           own.pieces.emplace_back(piece.offset, own.all.size());
                         }
                         // Back to positions in the query itself: 108 in the row is 7 in a query
                         // that starts at 101.
                         own.all.push_back({q - places.start_of(query), s});
                       }
                     });
  }

  static std::span<const QuorlWordHit> hits_in_piece(const Hits& hits, int32_t offset) {
    // Pieces without hits have no entry, so an offset that isn't found gives an empty span.
    for (size_t i = 0; i < hits.pieces.size(); ++i) {
      if (hits.pieces[i].first != offset) continue;
      const size_t end = i + 1 < hits.pieces.size() ? hits.pieces[i + 1].second : hits.all.size();
      return std::span(hits.all).subspan(hits.pieces[i].second, end - hits.pieces[i].second);
    }
    return {};
  }

  const JointNucleotides& queries_;
  const JointSearches searches_;
  IndexedSubject indexed_subject_;
  bool uses_index_ = false;
  QuorlSearchBlk subject_;  // only for its pieces
  std::vector<ByteWordTable::Hits> parts_;
  std::vector<Hits> hits_;      // of each search in the subject
  std::vector<int32_t> found_;  // the searches that have any
  int64_t count_ = 0;
  bool shares_hits_ = false;
};

std::unique_ptr<JointFinder> JointNucleotides::new_finder(JointSearches searches) const {
  return std::make_unique<NucleotideFinder>(*this, searches);
}

}  // namespace

std::unique_ptr<JointWordTable> join_nucleotide_words(JointSearches searches,
                                                      SubjectMemory* memory) {
  return std::make_unique<JointNucleotides>(searches, memory);
}

}  // namespace quorl
