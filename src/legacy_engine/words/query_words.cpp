/*
 * Enters the words of one query context into the lookup table of the current finder: exact words
 * for nucleotides, scored neighbours for proteins. The word functions fetch the table of their
 * kind through find_table(), and a status below 0 ends the work before a word is entered. For
 * proteins start_context() then opens the context in the table, so all cells and positions added
 * afterwards belong to it. The resulting status goes to report_words(), which turns it into a
 * message.
 */
#include "legacy_engine/words/query_words.h"

#include <algorithm>
#include <span>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/stats/score_block.h"
#include "legacy_engine/words/lookup_table.h"
#include "legacy_engine/words/word_tables.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/lookup/neighbour_words.h"

namespace quorl {
namespace {

// The sign matters: report_words() ends the search below 0, but only warns above 0.
constexpr int16_t kAdded = 0;
constexpr int16_t kNoWord = 1;
constexpr int16_t kNoRoom = -1;
constexpr int16_t kNoFinder = -2;
constexpr int16_t kNoTable = -3;

constexpr uint8_t kBases = 4;  // codes above are ambiguous
constexpr int32_t kLetters = kAminoAcidCodes;
constexpr int32_t kProfileLetters = 26;
constexpr int32_t kBits = QuorlAaLookupTable::charsize;
using CellNumber = ProteinTable::CellNumber;

// The table of the search's current finder; a status below 0 without one.
template <class Table>
int16_t find_table(const QuorlSearchBlk* search, Table** table) {
  // Each pointer is read through the one before, hence the order. A table of the other kind counts
  // as none, as get_if gives null for it.
  if (!search) return kNoRoom;
  const QUORL_WordFinder* finder = search->current_finder;
  if (!finder) return kNoFinder;
  if (!finder->lookup) return kNoTable;
  *table = std::get_if<Table>(&finder->lookup->words);
  return *table ? kAdded : kNoTable;
}

std::span<const uint8_t> letters_of(const QUORLContext& context) {
  return {context.query->sequence, static_cast<size_t>(context.query->length)};
}

// The stretches of a context that may have words. A list of words makes masks unnecessary.
std::vector<SSeqRange> indexed_stretches(const QuorlSearchBlk& search, int32_t context) {
  const QUORLContext& masked = search.contexts[context];
  if (masked.lookup_masked && !search.all_words) return masked.indexed;
  return {{0, masked.query->length - 1}};
}

// Starts the table's part for a context. Another status than kAdded ends the work on it.
int16_t start_context(const QuorlSearchBlk* search, int32_t context, ProteinTable** table) {
  if (const int16_t status = find_table(search, table); status != kAdded) return status;
  // The list has to be in the table before the first word, since add_cells() leaves out cells that
  // don't count. A table that already has counts isn't given the list again.
  if (search->all_words && !(*table)->has_repeats()) {
    (*table)->keep_only(search->all_words->words);
  }
  const bool has_room = (*table)->add_context(context, letters_of(search->contexts[context]),
                                              search->parameters.window_size);
  return has_room ? kAdded : kNoRoom;
}

// Adds to the context that the table has taken last what scores well against its positions from
// `start` up to `end`. With the query's letters also its own words that score above 0.
void QuorlNewFindWordsEx(ProteinTable* table, const SQuorlScoreMatrix& rows, int32_t start,
                         int32_t end, int32_t threshold, const uint8_t* letters) {
  end = std::min(end, static_cast<int32_t>(rows.row_count()));
  const int32_t word_length = table->cells().word_length;
  std::vector<RankedRow> ranked;
  ranked.reserve(std::max(end - start, 0));
  // Row k belongs to position start + k. All rows are made before set_row() takes pointers to
  // them, which a growing vector could invalidate.
  for (int32_t i = start; i < end; ++i) {
    ranked.emplace_back(rows[i], letters ? kLetters : kProfileLetters);
  }
  NeighbourWords<CellNumber> neighbours(word_length, 1 << kBits, threshold);
  for (int32_t i = start; i <= end - word_length; ++i) {
    CellNumber own_word = 0;
    int32_t own_score = 0;
    for (int32_t k = 0; k < word_length; ++k) {
      neighbours.set_row(k, &ranked[i - start + k]);
      if (!letters) continue;
      // The first letter ends up in the highest bits: a, b, c become (a << kBits | b) << kBits |
      // c.
      own_word = static_cast<CellNumber>(own_word << kBits | letters[i + k]);
      own_score += rows[i + k][letters[i + k]];
    }
    ProteinTable::Cells cells = table->add_cells(neighbours.find());
    // At threshold 11, an own word that scores 12 is among the neighbours already, one that scores
    // 9 is added here, and one that scores 0 or less is left out. Only `end` moves, so nothing may
    // be added between the two add_cells() calls. Without letters own_score stays 0.
    if (own_score > 0 && own_score < threshold) cells.end = table->add_cells({&own_word, 1}).end;
    table->add_word(i, cells);
  }
}

// By the position-specific matrix of the score block; `as_query`: with the query's masks and words.
int16_t find_profile_words(QuorlSearchBlk* search, int32_t start, int32_t end, int32_t threshold,
                           int32_t context, bool as_query) {
  if (search && !search->score_block->pssm) return kNoRoom;
  ProteinTable* table;
  if (const int16_t status = start_context(search, context, &table); status != kAdded) {
    return status;
  }
  const SQuorlScoreMatrix& rows = search->score_block->pssm->pssm;
  table->add_position_scores(rows);
  const uint8_t* letters = as_query ? search->contexts[context].query->sequence : nullptr;
  // A stretch includes its last letter, while `end` is one behind it; hence -1 here and +1 below.
  std::vector<SSeqRange> stretches = {{start, end - 1}};
  if (as_query) stretches = indexed_stretches(*search, context);
  for (const SSeqRange& stretch : stretches) {
    QuorlNewFindWordsEx(table, rows, std::max(stretch.left, start),
                        std::min(stretch.right + 1, end), threshold, letters);
  }
  return kAdded;
}

}  // namespace

int16_t QuorlNtFindWords(QuorlSearchBlk* search, int32_t start, int32_t end, int32_t context) {
  ByteWordTable* table;
  if (const int16_t status = find_table(search, &table); status != kAdded) return status;
  const std::span<const uint8_t> letters = letters_of(search->contexts[context]);
  table->set_query(letters);
  const auto length = static_cast<int32_t>(letters.size());
  const int32_t word_end = table->indexed_bases();
  int16_t status = kNoWord;
  for (const SSeqRange& stretch : indexed_stretches(*search, context)) {
    // Words keep one base away from a mask, as they do from the sentinel that ends the context.
    const bool reaches_end = stretch.right >= length - 2;
    // With `end` and length at 20, a stretch whose right is 18 or 19 has the limit 20, one with 15
    // the limit 16. If exact_bases() is 11, the first has stop = 9, so the last start is 8.
    const int32_t stop =
        std::min({end, length, reaches_end ? length : stretch.right + 1}) - table->exact_bases();
    int32_t i = std::max(stretch.left, start);
    // The bases from i up to known - 1 are unambiguous, so overlapping words don't have to look at
    // them again.
    for (int32_t known = i; i < stop; ++i) {
      while (known < i + word_end && letters[known] < kBases) ++known;
      if (known == i + word_end) {
        table->add_word(i);
        status = kAdded;
      } else {
        // The loop's own ++i then puts the start right behind that base: if it is base 2, known
        // becomes 3 and the next i is 3, too.
        i = known++;  // no word holds an ambiguous base
      }
    }
  }
  return status;
}

int16_t QuorlFindWords(QuorlSearchBlk* search, int32_t start, int32_t end, int32_t threshold,
                       int32_t context) {
  ProteinTable* table;
  if (const int16_t status = start_context(search, context, &table); status != kAdded) {
    return status;
  }
  const std::span<const uint8_t> letters = letters_of(search->contexts[context]);
  const SQuorlScoreMatrix& matrix = search->score_block->matrix;
  const int32_t word_length = table->cells().word_length;

  // Here a letter scores the same at each position, so one ranked row per letter is enough, and a
  // word with a repeated letter points to the same row twice.
  std::vector<RankedRow> ranked;
  for (int32_t letter = 0; letter < kLetters; ++letter) {
    ranked.emplace_back(matrix[letter], kLetters);
  }
  NeighbourWords<CellNumber> neighbours(word_length, 1 << kBits, threshold);
  // Each word is compared once, however often it occurs.
  std::vector<ProteinTable::Cells> found(1);
  // Indexed by the packed word. found[0] is a placeholder, which leaves 0 free as the mark.
  std::vector<CellNumber> number(table->cells().backbone_size);  // in `found`, 0 for a new word
  const auto add_word = [&](int32_t position) {
    CellNumber word = 0;
    int32_t self_score = 0;
    for (int32_t i = 0; i < word_length; ++i) {
      const uint8_t letter = letters[position + i];
      word = static_cast<CellNumber>(word << kBits | letter);
      self_score += matrix[letter][letter];
      neighbours.set_row(i, &ranked[letter]);
    }
    if (number[word] == 0) {
      number[word] = static_cast<CellNumber>(found.size());
      found.push_back(table->add_cells(neighbours.find()));
      // A word that doesn't reach the threshold still finds itself, but not one of unknown letters.
      if (self_score > 0 && self_score < threshold) {
        found.back().end = table->add_cells({&word, 1}).end;
      }
    }
    // Taken after push_back(), which may move the entries. A word with empty cells is left out and
    // doesn't change the status from kNoWord.
    const ProteinTable::Cells& cells = found[number[word]];
    if (cells.begin < cells.end) table->add_word(position, cells);
    return cells.begin < cells.end;
  };

  int16_t status = kNoWord;
  for (const SSeqRange& stretch : indexed_stretches(*search, context)) {
    // The last start whose word still fits: with right = 9 and words of 3 letters it is 7.
    const int32_t last = std::min(stretch.right + 1, end) - word_length;
    for (int32_t i = std::max(stretch.left, start); i <= last; ++i) {
      if (add_word(i)) status = kAdded;
    }
  }
  return status;
}

bool report_words(QuorlSearchBlk* search, int32_t context, int16_t status) {
  if (status < 0) {
    QuorlConstructErrorMessage("Quorl", "Error finding words", kQuorlError, &search->error_list);
  } else if (status > 0) {
    QuorlConstructErrorMessage(
        "Quorl", "No valid letters to be indexed on context " + std::to_string(context),
        kQuorlWarning, &search->error_list);
    // back() has to be the warning entered just above, so no message may come between.
    search->error_list.back().lacks_letters = true;
  }
  return status >= 0;
}

int16_t QuorlNewFindWords(QuorlSearchBlk* search, int32_t start, int32_t end, int32_t threshold,
                          int32_t context) {
  return find_profile_words(search, start, end, threshold, context, false);
}

int16_t QuorlNewFindWords_Old(QuorlSearchBlk* search, int32_t start, int32_t end, int32_t threshold,
                              int32_t context) {
  return find_profile_words(search, start, end, threshold, context, true);
}

}  // namespace quorl
