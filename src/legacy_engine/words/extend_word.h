// What the word finders of one thread keep from subject to subject.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "legacy_engine/words/byte_word_table.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/extend/hits/diagonals.h"
#include "search_core/stats/parameters.h"

namespace quorl {

struct QuorlSearchBlk;

struct QUORL_ExtendWord {
  std::unique_ptr<QuorlExtendWord> diagonals;

  // For proteins.
  std::vector<QuorlWordHit> word_hits;  // room for those that a scan finds at a time
  QuorlInitHitList found;
  // What the cutoffs depend on within a search.
  struct CutoffSource {
    int32_t query_length, word_length, dropoff, cutoff;
    bool two_hits;
    bool operator==(const CutoffSource&) const = default;
  };
  CutoffSource cutoff_source = {};
  std::vector<QuorlContextInfo> stretches;    // of the query
  std::vector<QuorlUngappedCutoffs> cutoffs;  // of each of them

  std::vector<ByteWordTable::Hits> nucleotide_hits;  // of parts of the subject
};

std::unique_ptr<QuorlExtendWord> new_diagonals(int32_t query_length, int32_t window);
// That of the search, with diagonals for a query of this length.
QUORL_ExtendWord& extend_word_of(QuorlSearchBlk* search, int32_t query_length);
// Moves the diagonals on after a subject, so that its hits count no longer.
void QuorlExtendWordExit(QuorlSearchBlk* search);

}  // namespace quorl
