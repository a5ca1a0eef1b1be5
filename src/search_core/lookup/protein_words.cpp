#include "search_core/lookup/protein_words.h"

#include <algorithm>
#include <type_traits>

#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/lookup/neighbour_words.h"
#include "search_core/mask/mask_locations.h"

namespace quorl {
namespace {

constexpr int32_t kLetters = QuorlAaLookupTable::alphabet_size;
constexpr int32_t kBits = QuorlAaLookupTable::charsize;

NeighbourWords neighbour_words(const QuorlAaLookupTable& table) {
  NeighbourWords words(table.word_length, table.threshold);
  for (int32_t i = 0; i < table.word_length; ++i) {
    words.set_weight(i, size_t{1} << kBits * (table.word_length - 1 - i));
  }
  return words;
}

// The cells that a query word is found in.
class FoundIn {
 public:
  FoundIn(const QuorlAaLookupTable& table, ScoreRows matrix)
      : table_(table), matrix_(matrix), words_(neighbour_words(table)) {
    for (int32_t letter = 0; letter < kLetters; ++letter) {
      ranked_.emplace_back(matrix[letter], kLetters);
    }
  }

  int32_t highest_score() const { return std::ranges::max(ranked_, {}, &RankedRow::best).best(); }

  template <class Add>
  void visit(size_t word, const Add& add) {
    int32_t self_score = 0;
    for (int32_t i = 0; i < table_.word_length; ++i) {
      const size_t letter = word >> (kBits * (table_.word_length - 1 - i)) & ((1 << kBits) - 1);
      words_.set_row(i, &ranked_[letter]);
      self_score += matrix_[letter][letter];
    }
    // A word that cannot reach the threshold still finds itself.
    if (table_.threshold == 0 || self_score < table_.threshold) add(word);
    if (table_.threshold != 0) words_.visit(add);
  }

 private:
  const QuorlAaLookupTable& table_;
  ScoreRows matrix_;
  std::vector<RankedRow> ranked_;
  NeighbourWords words_;
};

// Whether to list the neighbours is more work than to do without, by the query's first words.
bool is_better_direct(const QuorlAaLookupTable& table, ScoreRows matrix,
                      const QuorlSequenceBlk* query, const QuorlSeqLoc* ranges) {
  constexpr int32_t kTested = 16;
  constexpr int64_t kTooMany = 5000;
  if (table.word_length != DirectWords::kWordLength) return false;
  FoundIn found_in(table, matrix);
  if (found_in.highest_score() > DirectWords::kHighestScore) return false;
  int32_t tested = 0;
  int64_t cells = 0;
  visit_query_words(table.word_length, kBits, table.word_length, query, ranges,
                    [&](size_t word, int32_t) {
                      if (tested == kTested) return;
                      ++tested;
                      found_in.visit(word, [&](size_t) { ++cells; });
                    });
  return cells > tested * kTooMany;
}

// Each word of the query is compared once, however often it occurs.
OffsetLists index_by_letters(const QuorlAaLookupTable& table, ScoreRows matrix,
                             const QuorlSequenceBlk* query, const QuorlSeqLoc* ranges) {
  const auto visit_words = [&](const auto& visit) {
    visit_query_words(table.word_length, kBits, table.word_length, query, ranges, visit);
  };
  std::vector<bool> occurs(table.mask + 1);
  visit_words([&](size_t word, int32_t) { occurs[word] = true; });

  FoundIn found_in(table, matrix);
  OffsetLists cells;  // of each query word
  cells.ends.resize(table.backbone_size);
  for (size_t word = 0; word < cells.size(); ++word) {
    if (occurs[word]) {
      found_in.visit(word,
                     [&](size_t cell) { cells.offsets.push_back(static_cast<int32_t>(cell)); });
    }
    if (cells.offsets.size() > INT32_MAX) throw std::bad_alloc();
    cells.ends[word] = static_cast<int32_t>(cells.offsets.size());
  }

  return make_offset_lists(table.backbone_size, [&](auto add) {
    visit_words([&](size_t word, int32_t offset) {
      for (const int32_t cell : cells[word]) add(cell, offset);
    });
  });
}

OffsetLists index_by_positions(const QuorlAaLookupTable& table, ScoreRows matrix,
                               const QuorlSeqLoc* ranges) {
  return make_offset_lists(table.backbone_size, [&](auto add) {
    std::vector<RankedRow> ranked;
    NeighbourWords words = neighbour_words(table);
    for (const QuorlSeqLoc* loc = ranges; loc; loc = loc->next) {
      const auto [from, to] = loc->range;
      ranked.clear();
      for (int32_t i = from; i <= to; ++i) ranked.emplace_back(matrix[i], kLetters);
      for (int32_t start = from; start <= to - table.word_length + 1; ++start) {
        for (int32_t i = 0; i < table.word_length; ++i) words.set_row(i, &ranked[start - from + i]);
        words.visit([&](size_t cell) { add(cell, start); });
      }
    }
  });
}

template <class Cell>
void pack(OffsetLists lists, AaBackbone<Cell>* backbone) {
  backbone->packed_cells = large_vector<Cell>(lists.size());
  for (size_t i = 0; i < lists.size(); ++i) {
    const std::span<const int32_t> offsets = lists[i];
    Cell& cell = backbone->packed_cells[i];
    cell.num_used = static_cast<typename Cell::Offset>(offsets.size());
    if (offsets.size() <= AA_OFFSETS_PER_CELL) {
      std::copy(offsets.begin(), offsets.end(), cell.offsets);
    } else {
      cell.set_overflow_cursor(static_cast<int32_t>(offsets.data() - lists.offsets.data()));
    }
  }
  lists.offsets.resize(lists.offsets.size() + kOffsetsCopied);
  if constexpr (std::is_same_v<typename Cell::Offset, int32_t>) {
    backbone->offsets = std::move(lists.offsets);
  } else {
    backbone->offsets.assign(lists.offsets.begin(), lists.offsets.end());
  }
  backbone->ends = std::move(lists.ends);
}

}  // namespace

QuorlAaLookupTable* QuorlAaLookupTableNew(const LookupTableOptions* lookup_options) {
  auto* table = new QuorlAaLookupTable();
  table->threshold = static_cast<int32_t>(lookup_options->threshold);
  table->word_length = lookup_options->word_size;
  table->mask = (1 << (kBits * table->word_length)) - 1;
  int32_t largest = 0;
  for (int32_t i = 0; i < table->word_length; ++i) largest = largest << kBits | (kLetters - 1);
  table->backbone_size = largest + 1;
  return table;
}

QuorlAaLookupTable* QuorlAaLookupTableDestruct(QuorlAaLookupTable* table) {
  delete table;
  return nullptr;
}

void QuorlAaLookupIndexQuery(QuorlAaLookupTable* table, ScoreRows matrix,
                             const QuorlSequenceBlk* query, const QuorlSeqLoc* lookup_segments) {
  if (table->use_pssm) {
    table->offset_chains = index_by_positions(*table, matrix, lookup_segments);
  } else if (is_better_direct(*table, matrix, query, lookup_segments)) {
    table->direct = std::make_unique<DirectWords>(table->threshold, matrix, query, lookup_segments);
  } else {
    table->offset_chains = index_by_letters(*table, matrix, query, lookup_segments);
  }
}

void QuorlAaLookupFinalize(QuorlAaLookupTable* table, ECellWidth cell_width) {
  OffsetLists lists = std::move(table->offset_chains);
  table->longest_chain = table->direct ? table->direct->query_length() : lists.longest();
  table->offset_count = static_cast<int64_t>(lists.offsets.size());
  table->presence_bits.assign(lists.size() / 32 + 1, 0);
  for (size_t i = 0; i < lists.size(); ++i) {
    if (!lists[i].empty()) table->presence_bits[i / 32] |= 1u << i % 32;
  }
  table->cell_width = cell_width;
  if (cell_width == eNarrowCells) {
    pack(std::move(lists), &table->narrow);
  } else {
    pack(std::move(lists), &table->wide);
  }
}

}  // namespace quorl
