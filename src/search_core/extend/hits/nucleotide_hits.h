// From word hits to initial hits for nucleotide searches: the words of the lookup table are
// verified to the full word size on the packed subject, then extended without gaps.
#pragma once

#include "search_core/extend/hits/context_cutoffs.h"
#include "search_core/extend/hits/diagonals.h"
#include "search_core/lookup/packed_bases.h"

namespace quorl {

int16_t QuorlNaWordFinder(const WordFinderInput& input, const QuorlSequenceBlk* subject,
                          QuorlInitHitList* init_hits, QuorlUngappedStats* ungapped_stats);

// Ungapped extension on the packed subject, around a word of the query.
struct NucleotideExtender {
  const uint8_t* query;      // one base a byte
  PackedBases packed_query;  // the same, ambiguity codes as the base of their low bits
  PackedBases subject;
  ScoreRows matrix;
  const int32_t* packed_score_table;  // of four bases, by the exclusive-or of their bytes

  // The word starts at (q, s) and ends before `word_end` on the subject. Goes four bases at a time,
  // within one query. Only hits that reach the reduced cutoff so are worth an exact extension.
  QuorlUngappedHit extend_roughly(int32_t q, int32_t s, int32_t word_end, int32_t xdrop,
                                  const QueryStretch& within) const;
  // Goes base by base from between the bases before and at (q, s).
  QuorlUngappedHit extend_exactly(int32_t q, int32_t s, int32_t xdrop) const;
};

}  // namespace quorl
