// What the steps from a word hit to an initial hit share in nucleotide searches.
#pragma once

#include "search_core/extend/hits/base_extension.h"
#include "search_core/extend/hits/context_cutoffs.h"
#include "search_core/extend/hits/nucleotide_hits.h"
#include "search_core/lookup/nucleotide_words.h"

namespace quorl {

struct NucleotideHits;

// Verifies the hits and saves what is extended; returns how many initial hits that gave.
using NaExtendRoutine = int32_t (*)(NucleotideHits* finder, const QuorlWordHit* offset_pairs,
                                    int32_t count);

// The search of one subject for initial hits.
struct NucleotideHits {
  NucleotideExtender extender;
  BaseExtender exact_extender;
  const NucleotideTable& table;
  NaExtendRoutine extend_routine;
  int32_t word_length;  // of a match; for discontiguous words the template's length
  const QuorlInitialWordParameters* word_params;
  ContextCutoffs cutoffs;
  QuorlExtendWord* extend_word;
  QuorlInitHitList* init_hits;
  int32_t range_start;  // matches stay inside this stretch of the subject
  int32_t range_end;
  QuorlWordHit* kept = nullptr;  // where verified words go that wait for their extension, if any do
  // Tells from the bases beside a word that its extension is hopeless. Null where it can't.
  const FlankScores* flank_scores = nullptr;
  // Tells the same beforehand from those in a large word table.
  const PossibleFlanks* possible_flanks = nullptr;
};

}  // namespace quorl
