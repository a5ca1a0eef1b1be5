// The words of all contexts of a protein search, in a table of the core engine, so that its
// scanners can read it. The contexts stand in one row, as that engine's queries do, but so far
// apart that no two hits in different ones are a pair.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "search_core/extend/hits/protein_extender.h"
#include "search_core/lookup/protein_words.h"
#include "search_core/stats/score_table.h"

namespace quorl {

class ProteinTable {
 public:
  static constexpr int32_t kLongestWord = 3;
  using CellNumber = uint16_t;

  explicit ProteinTable(int32_t word_length);

  // Puts a context behind the others; the words that are added next are its own. `window` is that
  // of two hits. False when the row would be too long.
  bool add_context(int32_t number, std::span<const uint8_t> letters, int32_t window);
  // The scores of the context's positions, when its words are found by them.
  void add_position_scores(const SQuorlScoreMatrix& scores);
  // Puts the contexts of another table behind the others, with numbers from this one on. Neither is
  // finished; the other one must stay until this one is. False when the row would be too long.
  bool append(const ProteinTable& other, int32_t number, int32_t window);
  // Makes room for so many letters, those between the contexts included.
  void reserve(size_t letters);
  // Makes only these words count, each as often as it stands there.
  void keep_only(std::span<const uint8_t* const> words);

  // The cells that find a word, without those that don't count. Several words may share them.
  struct Cells {
    int32_t begin = 0, end = 0;
  };
  Cells add_cells(std::span<const CellNumber> cells);
  // The word at this position of the context.
  void add_word(int32_t position, const Cells& cells);

  void finish();

  // From here on for the finished table.
  const QuorlAaLookupTable& cells() const { return table_; }
  // The query offsets where a subject word is found.
  template <class Visit>
  void visit_offsets(size_t cell, const Visit& visit) const {
    const auto visit_all = [&](const auto& backbone) {
      for (const auto offset : backbone[cell]) visit(static_cast<int32_t>(offset));
    };
    table_.cell_width == eNarrowCells ? visit_all(table_.narrow) : visit_all(table_.wide);
  }
  // A word that counts more than twice has each offset twice, which is all that the word finders
  // could notice. This tells how many hits are missing.
  bool has_repeats() const { return !repeats_.empty(); }
  int64_t missing_hits(size_t cell) const;

  // The row, with sentinels between the contexts.
  std::span<const uint8_t> letters() const { return letters_; }
  // The scores of its positions; no extension gets across a sentinel.
  ShortRowScores position_scores() const;
  struct Context {
    int32_t number;
    int32_t start;  // in the row
  };
  const Context& context_of(int32_t offset) const;

 private:
  // Makes room for the window of two hits. False when the row would be too long.
  bool begin_stretch(size_t length, int32_t window);
  void make_byte_rows();

  static constexpr int32_t kContextStep = 64;  // letters
  void find_nearest_contexts();
  // The context of an offset that lies in the given one or behind it.
  int32_t context_from(int32_t context, int32_t offset) const;

  struct Word {
    int32_t offset;  // in the row
    Cells cells;
  };

  struct Appended {
    const ProteinTable* table;
    int32_t start;  // in the row
  };

  struct alignas(2 * ShortRowScores::kStride) PositionRow {
    int16_t scores[ShortRowScores::kStride];

    static PositionRow sentinel() {
      PositionRow row;
      std::ranges::fill(row.scores, kScoreMin);
      return row;
    }
  };

  // Two of them in bytes. Each pair has a cache line of its own, so that few vectors need two.
  struct alignas(2 * ShortRowScores::kStride) ByteRows {
    int8_t scores[2 * ShortRowScores::kStride];
  };

  QuorlAaLookupTable table_;
  std::vector<uint8_t> letters_;
  std::vector<PositionRow> rows_;  // none when all words are found by letters
  std::vector<ByteRows> byte_rows_;
  std::vector<Context> contexts_;
  std::vector<int32_t> nearest_contexts_;  // by letter, in steps; of the finished table
  std::vector<int32_t> repeats_;           // how often each cell's word counts; empty: once
  std::vector<Word> words_;                // these until the table is finished
  std::vector<CellNumber> word_cells_;
  std::vector<Appended> appended_;
};

}  // namespace quorl
