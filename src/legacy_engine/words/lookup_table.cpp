/*
 * Makes word finders with a protein table if the compression is 1 and a table of packed
 * nucleotides otherwise, and finishes that table once its words are added.
 */
#include "legacy_engine/words/lookup_table.h"

#include "legacy_engine/words/word_tables.h"
#include "runtime/errors/error_post.h"
#include "search_core/lookup/lookup_table.h"

namespace quorl {

QUORL_WordFinder::~QUORL_WordFinder() = default;

std::shared_ptr<QUORL_WordFinder> QUORL_WordFinderNew(int32_t alphabet_size, int32_t word_size,
                                                      int32_t compression, bool round_down) {
  constexpr int32_t kMostBits = 32;
  auto finder = std::make_shared<QUORL_WordFinder>();
  finder->word_size = word_size;
  finder->compression = compression;
  const bool is_protein = compression == 1;
  const ByteWordTable byte_words(word_size, round_down);
  const int32_t letter_bits = ilog2(alphabet_size - 1) + 1;
  // With 256 letters and a compression of 4, 16 indexed bases take 16 / 4 * 8 = 32 bits and fit,
  // but 20 take 40. The finder then comes back without a lookup.
  const bool fits = is_protein
                        ? word_size <= ProteinTable::kLongestWord
                        : byte_words.indexed_bases() / compression * letter_bits <= kMostBits;
  if (!fits) {
    post_error("lookup", SEV_ERROR, 0, 0, "alphabet times wordsize > 32");
  } else if (is_protein) {
    finder->lookup.reset(new LookupTable{ProteinTable(word_size)});
  } else {
    finder->lookup.reset(new LookupTable{byte_words});
  }
  return finder;
}

// Frees nothing: it finishes whichever table is held.
bool lookup_position_aux_destruct(LookupTable* table) {
  if (!table) return false;
  std::visit([](auto& words) { words.finish(); }, table->words);
  return true;
}

void finish_words(QUORL_WordFinder* finder) {
  // Threads may share a finder, but ByteWordTable::finish() appends to its neighbours and so must
  // run only once.
  std::call_once(finder->finished, [&] { lookup_position_aux_destruct(finder->lookup.get()); });
}

}  // namespace quorl
