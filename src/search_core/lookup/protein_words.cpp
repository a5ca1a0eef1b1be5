#include "search_core/lookup/protein_words.h"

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

// Each word of the query is compared once, however often it occurs.
OffsetLists index_by_letters(const QuorlAaLookupTable& table, ScoreRows matrix,
                             const QuorlSequenceBlk* query, const QuorlSeqLoc* ranges) {
  const int32_t word_length = table.word_length;
  const auto visit_words = [&](const auto& visit) {
    visit_query_words(word_length, kBits, word_length, query, ranges, visit);
  };
  std::vector<bool> occurs(table.mask + 1);
  visit_words([&](size_t word, int32_t) { occurs[word] = true; });

  std::vector<RankedRow> ranked;
  for (int32_t letter = 0; letter < kLetters; ++letter) {
    ranked.emplace_back(matrix[letter], kLetters);
  }
  NeighbourWords words = neighbour_words(table);
  OffsetLists cells;  // for each query word those that it is found in
  cells.ends.resize(table.backbone_size);
  for (size_t word = 0; word < cells.size(); ++word) {
    if (occurs[word]) {
      int32_t self_score = 0;
      for (int32_t i = 0; i < word_length; ++i) {
        const size_t letter = word >> (kBits * (word_length - 1 - i)) & ((1 << kBits) - 1);
        words.set_row(i, &ranked[letter]);
        self_score += matrix[letter][letter];
      }
      const auto add = [&](size_t cell) { cells.offsets.push_back(static_cast<int32_t>(cell)); };
      // A word that cannot reach the threshold still finds itself.
      if (table.threshold == 0 || self_score < table.threshold) add(word);
      if (table.threshold != 0) words.visit(add);
    }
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

// Longer lists stay where they are when the cells are wide enough for their offsets.
template <class Cell>
void pack(OffsetLists* lists, AaBackbone<Cell>* backbone) {
  constexpr bool kKeep = std::is_same_v<typename Cell::Offset, int32_t>;
  auto& overflow = backbone->overflow;
  backbone->packed_cells.resize(lists->size());
  if constexpr (!kKeep) overflow.reserve(lists->offsets.size() + kOffsetsCopied);
  for (size_t i = 0; i < lists->size(); ++i) {
    const std::span<const int32_t> offsets = (*lists)[i];
    Cell& cell = backbone->packed_cells[i];
    cell.num_used = static_cast<typename Cell::Offset>(offsets.size());
    if (offsets.size() <= AA_OFFSETS_PER_CELL) {
      std::copy(offsets.begin(), offsets.end(), cell.offsets);
    } else if constexpr (kKeep) {
      cell.set_overflow_cursor(static_cast<int32_t>(offsets.data() - lists->offsets.data()));
    } else {
      cell.set_overflow_cursor(static_cast<int32_t>(overflow.size()));
      overflow.insert(overflow.end(), offsets.begin(), offsets.end());
    }
  }
  if constexpr (kKeep) overflow = std::move(lists->offsets);
  overflow.resize(overflow.size() + kOffsetsCopied);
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
  table->offset_chains = table->use_pssm ? index_by_positions(*table, matrix, lookup_segments)
                                         : index_by_letters(*table, matrix, query, lookup_segments);
}

void QuorlAaLookupFinalize(QuorlAaLookupTable* table, ECellWidth cell_width) {
  OffsetLists& lists = table->offset_chains;
  table->longest_chain = lists.longest();
  table->offset_count = static_cast<int64_t>(lists.offsets.size());
  table->presence_bits.assign(lists.size() / 32 + 1, 0);
  for (size_t i = 0; i < lists.size(); ++i) {
    if (!lists[i].empty()) table->presence_bits[i / 32] |= 1u << i % 32;
  }
  table->cell_width = cell_width;
  if (cell_width == eNarrowCells) {
    pack(&lists, &table->narrow);
  } else {
    pack(&lists, &table->wide);
  }
  table->offset_chains = {};
}

}  // namespace quorl
