// The words of a nucleotide query, for subjects that have four bases to a byte.
//
// A hit is a stretch of whole bytes that matches and begins with a word of the table. Searches by
// single hits want some more bases beside it, up to the word size.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "search_core/lookup/nucleotide_words.h"
#include "search_core/lookup/offset_lists.h"

namespace quorl {

class ByteWordTable {
 public:
  // With `round_down` the hits are so short that every match of the word size holds one.
  ByteWordTable(int32_t word_size, bool round_down);

  int32_t word_size() const { return word_size_; }
  int32_t exact_bases() const { return exact_bases_; }      // of a hit
  int32_t indexed_bases() const { return indexed_bases_; }  // the first ones, never ambiguous
  int32_t bases_around() const { return needed_around_; }  // which must match beside the exact ones

  // Takes the whole query.
  void set_query(std::span<const uint8_t> letters);
  const PackedQuery& query() const { return query_; }
  void add_word(int32_t position) { added_.push_back(position); }
  std::span<const int32_t> added_words() const { return added_; }
  void finish();

  // From here on for the finished table.
  struct Hits {
    std::vector<QuorlWordHit> found;  // where they begin, in the order of the subject
    std::vector<QuorlWordHit> words;  // room for the scan
  };
  // A subject is looked up in steps, each of which finds hits behind those of the one before it.
  // Adds what `count` of them find, from `first` on.
  int32_t steps(const PackedBases& subject) const;
  void find(const PackedBases& subject, int32_t first, int32_t count, Hits* hits) const;
  // Calls visit(hits) with those of one part of the subject after another, so that they take little
  // memory. Threads look up a part each; theirs is `parts`.
  void visit_hits(const PackedBases& subject, int32_t threads, std::vector<Hits>* parts,
                  const std::function<void(std::span<const QuorlWordHit>)>& visit) const;

 private:
  friend class ByteWords;

  void add_hits(const PackedBases& subject, std::span<const QuorlWordHit> words,
                std::vector<QuorlWordHit>* hits) const;
  bool confirms(const PackedBases& subject, const QuorlWordHit& hit) const;

  int32_t word_size_;
  int32_t exact_bases_;
  int32_t indexed_bases_;
  int32_t cell_bases_;  // of the words by which cells are numbered
  int32_t needed_around_;
  int32_t step_;  // bytes: every hit holds a whole word that begins at one of the steps
  PackedQuery query_;
  std::vector<int32_t> added_;  // where hits may begin

  std::vector<bool> begins_hit_;      // by query position, for steps above 1
  OffsetLists words_;                 // by cell
  std::vector<uint16_t> neighbours_;  // of each of these words
  int32_t longest_chain_ = 0;
  std::vector<uint32_t> presence_bits_;  // one for each cell with words
  std::optional<BytePairs> pairs_;       // the same for words of two bytes at every byte
  std::vector<uint32_t> sufficient_;     // one for each difference of neighbours that may do
};

}  // namespace quorl
