// The parts of a nucleotide query that come from cloning vectors, found by a search of a database
// of vectors with settings of its own.
#pragma once

#include <array>
#include <cstdint>

#include "legacy_engine/core/messages.h"
#include "legacy_engine/core/options.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

enum VectorMatch : int {
  kStrongMatch,
  kModerateMatch,
  kWeakMatch,
  kSuspectOrigin,  // a short stretch between matches, or between one and an end of the query
};

// Packed intervals on the query's plus strand by the kind of match; null for none.
using VectorMatches = std::array<Owned<SeqLoc, SeqLocFree>, 4>;

struct ZELPHOptions {
  // Lowest scores of a match that lies at an end of the query, and of any other.
  struct Scores {
    int32_t terminal, internal;
  };
  std::array<Scores, 3> scores = {{{24, 30}, {19, 25}, {16, 23}}};
  int32_t terminal_distance = 24;  // from an end of the query
  int32_t suspect_gap = 50;        // shorter stretches without a match are suspect
  bool filter_by_coverage = true;
};

// The settings of the search.
OwnedOptions ZELPHQuorlOptionNew();

// Searches the whole sequence that the location names. The usual database without a name. Nothing
// is found in a sequence that can't be had. A caller may have the alignments of the matches, too.
VectorMatches ZELPHScreenSequenceByLoc(const SeqLoc* location, const ZELPHOptions& options,
                                       const char* database, QuorlErrorList* errors,
                                       SeqAlign** aligns_out = nullptr);
VectorMatches ZELPHScreenSequence(const Bioseq* sequence, const ZELPHOptions& options,
                                  const char* database, QuorlErrorList* errors,
                                  SeqAlign** aligns_out = nullptr);

// What alignments with vectors say about the query, their first row. Only those that are matches
// stay in the chain, the strong ones first.
VectorMatches ZELPHMakeCombinedSeqLoc(SeqAlign** aligns, int32_t query_length,
                                      const ZELPHOptions& options);

}  // namespace quorl
