// Filters that keep a query from finding what means nothing: stretches of low complexity, coiled
// coils, repeats and vectors.
//
// A filter text names them by letters, each with its own options up to the next ";": "L" the usual
// one for the molecule, "S 10 1.8 2.1" SEG, "C 28 40 32" coiled coils, "D 20 64" DUST, "R -d lines"
// repeats, "V" vectors. "T" alone stands for "L", and "F" alone for none. After a leading "m" the
// masks keep words out of the word table, but alignments run through them.
#pragma once

#include "objects/forward.h"

namespace quorl {

// The masked stretches, in the location's coordinates, or null: intervals, or a mix for each of
// several filters. *words_only tells of a leading "m" and may be null. A caller that holds the
// location's sequence may pass it.
SeqLoc* QuorlSeqLocFilterEx(const SeqLoc* location, const char* filter, bool* words_only,
                            const Bioseq* held = nullptr);
SeqLoc* QuorlBioseqFilterEx(const Bioseq* sequence, const char* filter, bool* words_only);

inline SeqLoc* QuorlSeqLocFilter(const SeqLoc* location, const char* filter) {
  return QuorlSeqLocFilterEx(location, filter, nullptr);
}
inline SeqLoc* QuorlBioseqFilter(const Bioseq* sequence, const char* filter) {
  return QuorlBioseqFilterEx(sequence, filter, nullptr);
}

}  // namespace quorl
