// A pairwise alignment seen through a window that slides along it: where it is at its best and at
// its worst. Dense segments only.
#pragma once

#include <cstdint>
#include <vector>

#include "align/aligned_text.h"
#include "objects/alignment.h"

namespace quorl {

struct WindowExtremes {
  int32_t min = INT32_MAX, max = 0;
};
struct WindowStats {
  int32_t window = 0;  // columns: not more than the alignment has
  int32_t align_len = 0;
  WindowExtremes mismatches, gaps, differences, identities;  // differences: mismatches and gaps
  // Of the whole alignment. A pair of unknown residues counts as identical only with
  // `ignore_ambiguous`.
  int32_t identical = 0, mismatched = 0, gap_segments = 0;
};
// With `ignore_ambiguous`, pairs with an unknown residue are no mismatches.
WindowStats SeqAlignWindowStats(const SeqAlign* align, Bioseq* first, Bioseq* second,
                                int32_t window, bool ignore_ambiguous);

// Windows along the query, from `start` in steps. A gap of n columns costs gap_open + n x
// gap_extend, but nothing at the end of a window.
struct WindowScoring {
  int32_t window, start = 0, step = 1;
  const DisplayMatrix* matrix = nullptr;
  int32_t match = 1, mismatch = -3;  // make a matrix for nucleotides that come without one
  int32_t gap_open = 0, gap_extend = 0;
};
struct WindowScores {
  std::vector<double> scores;
  int32_t best_run = 0;         // the most identical pairs in a row
  int32_t best_run_start = -1;  // in the query
};
// Null sequences are those of the alignment; the query is row 0 unless it is found elsewhere.
// Proteins need a matrix. Nothing after a message.
WindowScores SeqAlignWindowScore(const SeqAlign* align, Bioseq* query, Bioseq* subject,
                                 const WindowScoring& scoring);
// The same of sequences that the caller has; without a matrix only the run is found.
WindowScores SeqAlignWindowScoreFN(const SeqAlign* align, Bioseq* query, Bioseq* subject,
                                   const WindowScoring& scoring);

// For nucleotides: codes for several bases score the mean over these.
DisplayMatrix DNAScoringMatrix(int32_t mismatch, int32_t match);

}  // namespace quorl
