/*
 * Builds the table that leads from a subject word to the query offsets where it scores enough. A
 * table is created, told its cell width and whether the matrix goes by position, then indexed and
 * at last finalized. Indexing finds the neighbours of each query word and turns them into lists of
 * offsets by cell, unless a sample shows so many that direct comparison replaces the lists.
 * Finalizing packs short lists into the cells and adds the bits and bounds that are derived from
 * the lists.
 */
#include "search_core/lookup/protein_words.h"

#include <algorithm>
#include <type_traits>

#include "search_core/engine/instructions.h"
#include "search_core/engine/locations.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/lookup/neighbour_words.h"

namespace quorl {
namespace {

constexpr int32_t kLetters = QuorlAaLookupTable::alphabet_size;
constexpr int32_t kBits = QuorlAaLookupTable::charsize;
constexpr int32_t kBase = 1 << kBits;

// The cells that a query word is found in.
template <class CellNumber>
class FoundIn {
 public:
  // `words_` is handed pointers into `ranked_`, which is therefore filled here once and not
  // changed later.
  FoundIn(const QuorlAaLookupTable& table, ScoreRows matrix)
      : table_(table), matrix_(matrix), words_(table.word_length, kBase, table.threshold) {
    for (int32_t letter = 0; letter < kLetters; ++letter) {
      ranked_.emplace_back(matrix[letter], kLetters);
    }
  }

  int32_t highest_score() const { return std::ranges::max(ranked_, {}, &RankedRow::best).best(); }

  void append_to(UnclearedVector<CellNumber>* cells, size_t word) {
    int32_t self_score = 0;
    for (int32_t i = 0; i < table_.word_length; ++i) {
      // The first letter has the highest bits: of three letters, 1091 gives 1, 2 and 3.
      const size_t letter = word >> (kBits * (table_.word_length - 1 - i)) & (kBase - 1);
      words_.set_row(i, &ranked_[letter]);
      self_score += matrix_[letter][letter];
    }
    // A word that cannot reach the threshold still finds itself.
    if (table_.threshold == 0 || self_score < table_.threshold) {
      cells->push_back(static_cast<CellNumber>(word));
    }
    if (table_.threshold != 0) {
      const std::span<const CellNumber> found = words_.find();
      cells->insert(cells->end(), found.begin(), found.end());
    }
  }

 private:
  const QuorlAaLookupTable& table_;
  ScoreRows matrix_;
  std::vector<RankedRow> ranked_;
  NeighbourWords<CellNumber> words_;
};

// Whether to list the neighbours is more work than to do without, by the query's first words.
bool is_better_direct(const QuorlAaLookupTable& table, ScoreRows matrix,
                      const QuorlSequenceBlk* query, const QuorlSeqLoc* ranges) {
  constexpr int32_t kTested = 16;
  constexpr size_t kTooMany = 5000;
  if (table.word_length != DirectWords::kWordLength) return false;
  FoundIn<int32_t> found_in(table, matrix);
  if (found_in.highest_score() > DirectWords::kHighestScore) return false;
  int32_t tested = 0;
  UnclearedVector<int32_t> cells;
  visit_query_words(table.word_length, kBits, table.word_length, query, ranges,
                    [&](size_t word, int32_t) {
                      if (tested == kTested) return;
                      ++tested;
                      found_in.append_to(&cells, word);
                    });
  // After 16 words it takes more than 80,000 cells to give up the lists. A query without any word
  // has 0 on both sides and keeps them.
  return cells.size() > tested * kTooMany;
}

// Lists the cells of each query word, which is compared once, however often it occurs. A smaller
// `CellNumber` makes the lists shorter.
template <class CellNumber, class Offset>
BasicOffsetLists<Offset> index_by_letters(const QuorlAaLookupTable& table, ScoreRows matrix,
                                          const QuorlSequenceBlk* query,
                                          const QuorlSeqLoc* ranges) {
  constexpr size_t kUsualCells = 64;  // of one word: room for more than most have
  const auto visit_words = [&](const auto& visit) {
    visit_query_words(table.word_length, kBits, table.word_length, query, ranges, visit);
  };
  std::vector<bool> occurs(table.backbone_size);
  visit_words([&](size_t word, int32_t) { occurs[word] = true; });

  FoundIn<CellNumber> found_in(table, matrix);
  BasicOffsetLists<CellNumber> cells;  // of each query word
  cells.bounds = {0};
  cells.bounds.reserve(table.backbone_size + 1);
  cells.offsets.reserve(kUsualCells * std::ranges::count(occurs, true));
  for (size_t word = 0; word < occurs.size(); ++word) {
    if (occurs[word]) found_in.append_to(&cells.offsets, word);
    // The bounds have 32 bits, so this has to come before the cast.
    if (cells.offsets.size() > INT32_MAX) throw std::bad_alloc();
    cells.bounds.push_back(static_cast<int32_t>(cells.offsets.size()));
  }

  // Turns the lists round: so far they lead from a query word to its cells, now from a cell to the
  // query offsets. A word's list is used again at each place where it occurs.
  return make_offset_lists<Offset>(table.backbone_size, [&](auto add) {
    visit_words([&](size_t word, int32_t offset) {
      for (const CellNumber cell : cells[word]) add(cell, offset);
    });
  });
}

template <class Offset>
BasicOffsetLists<Offset> index_by_positions(const QuorlAaLookupTable& table, ScoreRows matrix,
                                            const QuorlSeqLoc* ranges) {
  NeighbourWords<int32_t> words(table.word_length, kBase, table.threshold);
  std::vector<RankedRow> ranked;
  return make_offset_lists<Offset>(table.backbone_size, [&](auto add) {
    for (const QuorlSeqLoc* loc = ranges; loc; loc = loc->next) {
      const auto [from, to] = loc->range;
      ranked.clear();
      // The rows go by query position here. All of a range are ranked before set_row takes their
      // addresses, since a growing vector would move them. They count from `from` on: for a range
      // from 100 to 104 and three letters, the words start at 100 to 102 and use rows 0 to 4.
      for (int32_t i = from; i <= to; ++i) ranked.emplace_back(matrix[i], kLetters);
      for (int32_t start = from; start <= to - table.word_length + 1; ++start) {
        for (int32_t i = 0; i < table.word_length; ++i) words.set_row(i, &ranked[start - from + i]);
        for (const int32_t cell : words.find()) add(cell, start);
      }
    }
  });
}

template <class Offset>
BasicOffsetLists<Offset> index_query(const QuorlAaLookupTable& table, ScoreRows matrix,
                                     const QuorlSequenceBlk* query, const QuorlSeqLoc* ranges) {
  if (table.use_pssm) return index_by_positions<Offset>(table, matrix, ranges);
  // Words of up to three letters have at most 28,540 cells, which 16 bits can number; four letters
  // need 32.
  return table.backbone_size <= UINT16_MAX
             ? index_by_letters<uint16_t, Offset>(table, matrix, query, ranges)
             : index_by_letters<int32_t, Offset>(table, matrix, query, ranges);
}

// With fewer in a cell it is faster to pick out the words that have any.
constexpr double kHardlyAnyHits = 0.25;

template <class Cell>
void finalize(QuorlAaLookupTable* table, AaBackbone<Cell>* backbone) {
  const size_t cells = backbone->size();
  table->longest_chain = table->direct ? table->direct->query_length() : backbone->longest();
  // Taken before the spare offsets are appended, which must not count as hits.
  table->offset_count = static_cast<int64_t>(backbone->offsets.size());
  table->presence_bits.resize(cells / 32 + 1);
  table->short_bounds.clear();
  table->occurs.clear();
  if (std::is_same_v<Cell, AaLookupNarrowCell> && cells <= UINT16_MAX &&
      table->offset_count <= UINT16_MAX) {
    table->short_bounds.assign(backbone->bounds.begin(), backbone->bounds.end());
    // For 28,540 cells that means fewer than 7,135 offsets.
    if (table->hits_of_cell() < kHardlyAnyHits) {
      for (size_t i = 0; i < cells; ++i) table->occurs.push_back(!(*backbone)[i].empty());
    }
  }
  backbone->packed_cells = large_vector<Cell>(cells);
  // An empty list at the very end still has three offsets copied from it below, and scanners read
  // whole blocks. The resize may move the offsets, so it precedes the pointers taken in the loop.
  backbone->offsets.resize(backbone->offsets.size() + OffsetLists::kSpare);
  for (size_t i = 0; i < cells; ++i) {
    const std::span offsets = (*backbone)[i];
    table->presence_bits[i / 32] |= uint32_t{!offsets.empty()} << i % 32;
    Cell& cell = backbone->packed_cells[i];
    cell.num_used = static_cast<typename Cell::Offset>(offsets.size());
    // How many count is a toss-up, so all are copied, with what lies behind the list.
    for (int k = 0; k < AA_OFFSETS_PER_CELL; ++k) cell.offsets[k] = offsets.data()[k];
    if (offsets.size() > AA_OFFSETS_PER_CELL) {
      // The cursor overwrites some of the offsets just copied, so a reader must take the whole
      // list from there. In a narrow cell 70,000 is kept as 4,464 and 1.
      cell.set_overflow_cursor(static_cast<int32_t>(offsets.data() - backbone->offsets.data()));
    }
  }
}

StretchLists stretch_lists(const AaBackbone<AaLookupCell>& lists) {
  int32_t last = 0;
  for (size_t cell = 0; cell < lists.size(); ++cell) {
    // Relies on ascending offsets in each list, as does the walk below.
    if (!lists[cell].empty()) last = std::max(last, lists[cell].back());
  }
  StretchLists made;
  made.count = last / StretchLists::kLetters + 1;
  made.bounds.reserve(lists.size() * made.count + 1);
  made.offsets = uncleared_vector<uint16_t>(lists.bounds.back(), StretchLists::kSpare);
  for (size_t cell = 0; cell < lists.size(); ++cell) {
    // `i` runs on from stretch to stretch, so each offset keeps its place and only loses its
    // stretch's begin: 70,000 becomes 4,976 in stretch 1. A stretch without hits gets two equal
    // bounds.
    int32_t i = lists.bounds[cell];
    for (int32_t stretch = 0; stretch < made.count; ++stretch) {
      made.bounds.push_back(i);
      const int32_t begin = stretch * StretchLists::kLetters;
      for (; i < lists.bounds[cell + 1] && lists.offsets[i] < begin + StretchLists::kLetters; ++i) {
        made.offsets[i] = static_cast<uint16_t>(lists.offsets[i] - begin);
      }
    }
  }
  made.bounds.push_back(lists.bounds.back());
  return made;
}

}  // namespace

QuorlAaLookupTable* QuorlAaLookupTableNew(const LookupTableOptions* lookup_options) {
  // The parentheses zero the plain members: unless they are set before indexing, cells are wide
  // and the matrix goes by letter.
  auto* table = new QuorlAaLookupTable();
  table->threshold = word_threshold(lookup_options->threshold);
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
  // The sample looks up rows by letter, which a position-specific matrix doesn't have.
  if (!table->use_pssm && is_better_direct(*table, matrix, query, lookup_segments)) {
    table->direct = std::make_unique<DirectWords>(table->threshold, matrix, query, lookup_segments);
    return;
  }
  const auto index = [&]<class Cell>(AaBackbone<Cell>* backbone) {
    // Assigns the lists alone; the packed cells follow in finalize.
    static_cast<BasicOffsetLists<typename Cell::Offset>&>(*backbone) =
        index_query<typename Cell::Offset>(*table, matrix, query, lookup_segments);
  };
  table->cell_width == eNarrowCells ? index(&table->narrow) : index(&table->wide);
}

void QuorlAaLookupFinalize(QuorlAaLookupTable* table) {
  if (table->cell_width == eNarrowCells) return finalize(table, &table->narrow);
  // With direct comparison the lists were never filled, so there is nothing to split.
  if (usable_instructions >= Instructions::kAvx512 && !table->direct) {
    table->stretches = stretch_lists(table->wide);
  }
  finalize(table, &table->wide);
}

}  // namespace quorl
