/*
 * Makes the diagonals that a search keeps from subject to subject: extend_word_of() provides them
 * before a scan, and QuorlExtendWordExit() moves them on after it.
 */
#include "legacy_engine/words/extend_word.h"

#include <algorithm>

#include "legacy_engine/core/search_block.h"
#include "search_core/stats/parameters.h"

namespace quorl {

std::unique_ptr<QuorlExtendWord> new_diagonals(int32_t query_length, int32_t window) {
  QuorlInitialWordOptions options = {};
  options.window = window;
  QuorlInitialWordParameters parameters = {};
  parameters.options = &options;
  QuorlExtendWord* made;
  QuorlExtendWordNew(std::max(query_length, kFewestTableLetters), &parameters, &made);
  std::unique_ptr<QuorlExtendWord> diagonals(made);
  made->diag_table->hsp_ends.resize(made->diag_table->length);
  return diagonals;
}

QUORL_ExtendWord& extend_word_of(QuorlSearchBlk* search, int32_t query_length) {
  if (!search->extend_word) search->extend_word = std::make_unique<QUORL_ExtendWord>();
  QUORL_ExtendWord& memory = *search->extend_word;
  const int32_t window = search->parameters.window_size;
  const QuorlDiagTable* table = memory.diagonals ? memory.diagonals->diag_table.get() : nullptr;
  // A table longer than needed is kept. A query of 1000 letters with a window of 40 needs a length
  // of at least 1040.
  if (!table || table->window != window || table->length < query_length + window) {
    memory.diagonals = new_diagonals(query_length, window);
  }
  return memory;
}

void QuorlExtendWordExit(QuorlSearchBlk* search) {
  // extend_word_of() must have run for this search, and `subject` must still be the one just
  // scanned, since its length is used.
  Quorl_ExtendWordExit(search->extend_word->diagonals.get(), search->subject.length);
}

}  // namespace quorl
