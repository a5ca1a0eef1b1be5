// The word hits of a nucleotide search whose words are looked up in the subject's index. With many
// queries that takes less than to look up the subject in the table of their words.
#pragma once

#include <cstdint>
#include <vector>

#include "legacy_engine/words/byte_word_table.h"
#include "search_core/extend/hits/base_extension.h"
#include "search_core/extend/hits/indexed_words.h"

namespace quorl {

struct IndexedSubject {
  struct Piece {
    int32_t offset;  // in the subject
    const SubjectIndex* index;
  };
  std::vector<Piece> pieces;
  const FlankScores* scores;  // for an X-drop that is no smaller than that of any search
};

// Which words the index must have.
inline constexpr ScannedWords kIndexedWords = {.length = 10, .step = 2, .also_last = false};
// Whether they find the hits of such a search: by single hits of two whole bytes, with so many
// bases beside them that each lies in such a word.
bool has_indexed_words(const ByteWordTable& table);

struct IndexedHits {
  struct Good {
    QuorlWordHit word;
    QuorlUngappedHit ungapped;
  };
  std::vector<Good> good;  // those that reach the cutoff, in the order of the subject
  int64_t extended = 0;    // all that don't lie in an earlier one
};
// What a scan finds in a piece of the subject. The table needs not be finished.
IndexedHits find_indexed_words(const ByteWordTable& table, const BaseExtender& extender,
                               const SubjectIndex& index, const FlankScores& scores, int32_t match,
                               int32_t xdrop, int32_t cutoff);

}  // namespace quorl
