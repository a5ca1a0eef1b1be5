// Nucleotides: the searches go on with word hits, in the order in which they would find them.
#include <algorithm>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/scan/joint_words.h"
#include "legacy_engine/scan/subject_frames.h"
#include "legacy_engine/words/lookup_table.h"
#include "legacy_engine/words/word_tables.h"
#include "search_core/engine/sequence_block.h"

namespace quorl {

namespace {

const ByteWordTable& table_of(const QuorlSearchBlk& search) {
  return std::get<ByteWordTable>(search.second_pass_finder->lookup->words);
}

// The queries stand in one row, with a sentinel behind each.
class JointNucleotides : public JointWordTable {
 public:
  explicit JointNucleotides(JointSearches searches) : table_(table_of(*searches.front())) {
    std::vector<uint8_t> letters;
    for (const QuorlSearchBlk* search : searches) {
      const auto start = static_cast<int32_t>(letters.size());
      starts_.push_back(start);
      const QUORL_SequenceBlk& query = *search->contexts[search->first_context].query;
      letters.insert(letters.end(), query.sequence, query.sequence + query.length);
      letters.push_back(kNuclSentinel);
      if (start == 0) continue;  // the table began as a copy of the first one
      for (const int32_t position : table_of(*search).added_words()) {
        table_.add_word(start + position);
      }
    }
    table_.set_query(letters);
    table_.finish();
    const size_t steps = letters.size() / kStep + 1;
    for (size_t i = 0; i < steps; ++i) {
      nearest_.push_back(query_from(i == 0 ? 0 : nearest_.back(), static_cast<int32_t>(i) * kStep));
    }
  }

  const ByteWordTable& table() const { return table_; }
  int32_t query_of(int32_t offset) const { return query_from(nearest_[offset / kStep], offset); }
  int32_t start_of(int32_t query) const { return starts_[query]; }
  std::unique_ptr<JointFinder> new_finder(JointSearches searches) const override;

 private:
  static constexpr int32_t kStep = 256;  // letters for each entry of `nearest_`

  // The query of an offset that lies in the given one or behind it.
  int32_t query_from(int32_t query, int32_t offset) const {
    while (query + 1 < static_cast<int32_t>(starts_.size()) && starts_[query + 1] <= offset) {
      ++query;
    }
    return query;
  }

  ByteWordTable table_;
  std::vector<int32_t> starts_;
  std::vector<int32_t> nearest_;
};

class NucleotideFinder : public JointFinder {
 public:
  NucleotideFinder(const JointNucleotides& queries, JointSearches searches)
      : queries_(queries), searches_(searches), hits_(searches.size()) {
    subject_.program = kLegacyQuorln;
  }
  ~NucleotideFinder() override { share_hits(false); }
  NucleotideFinder(const NucleotideFinder&) = delete;
  NucleotideFinder& operator=(const NucleotideFinder&) = delete;

  std::span<const int32_t> find(const uint8_t* subject, int32_t length, int32_t threads) override {
    for (const int32_t i : found_) {
      hits_[i].all.clear();
      hits_[i].pieces.clear();
    }
    found_.clear();
    count_ = 0;
    SubjectFrames frames(&subject_, length, subject);
    frames.any([&] {
      frames.each_piece([&] { find_in_piece(threads); });
      return false;
    });
    const bool fits = count_ <= kMostHits;
    if (fits != shares_hits_) share_hits(fits);
    if (!fits) {
      for (const int32_t i : found_) finish_words(searches_[i]->second_pass_finder.get());
    }
    std::ranges::sort(found_);
    return found_;
  }

 private:
  // Repeats can have more than there is memory for. Then each search looks up its own.
  static constexpr int64_t kMostHits = 1 << 24;

  void share_hits(bool shared) {
    shares_hits_ = shared;
    for (size_t i = 0; i < searches_.size(); ++i) {
      searches_[i]->shared_hits = nullptr;
      if (!shared) continue;
      searches_[i]->shared_hits = [this, i](const QuorlSearchBlk& search) {
        return hits_in_piece(hits_[i], search.subject.offset);
      };
    }
  }

  struct Hits {
    std::vector<QuorlWordHit> all;
    std::vector<std::pair<int32_t, size_t>> pieces;  // offset of each with hits, and the first one
  };

  void find_in_piece(int32_t threads) {
    const QUORL_SequenceBlk& piece = subject_.subject;
    queries_.table().visit_hits(
        {piece.sequence, piece.length}, threads, &parts_, [&](std::span<const QuorlWordHit> hits) {
          count_ += static_cast<int64_t>(hits.size());
          for (const auto [q, s] : hits) {
            const int32_t query = queries_.query_of(q);
            Hits& own = hits_[query];
            if (own.all.empty()) found_.push_back(query);
            if (count_ > kMostHits && !own.all.empty()) continue;
            if (own.pieces.empty() || own.pieces.back().first != piece.offset) {
              own.pieces.emplace_back(piece.offset, own.all.size());
            }
            own.all.push_back({q - queries_.start_of(query), s});
          }
        });
  }

  static std::span<const QuorlWordHit> hits_in_piece(const Hits& hits, int32_t offset) {
    for (size_t i = 0; i < hits.pieces.size(); ++i) {
      if (hits.pieces[i].first != offset) continue;
      const size_t end = i + 1 < hits.pieces.size() ? hits.pieces[i + 1].second : hits.all.size();
      return std::span(hits.all).subspan(hits.pieces[i].second, end - hits.pieces[i].second);
    }
    return {};
  }

  const JointNucleotides& queries_;
  const JointSearches searches_;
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

std::unique_ptr<JointWordTable> join_nucleotide_words(JointSearches searches) {
  return std::make_unique<JointNucleotides>(searches);
}

}  // namespace quorl
