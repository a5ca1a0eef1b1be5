// What a vector screen found, as a list and as a part of a web page.
#pragma once

#include <cstdio>
#include <string>

#include "legacy_engine/filter/vector_screen.h"

namespace quorl {

struct VectorLabels {
  const char *short_label, *long_label;
  const char* colour;  // red, green and blue
};
const VectorLabels& ZELPHGetLabels(VectorMatch match);

// The intervals on a bar of 600 units: the begin and the end of each as numbers of two digits to
// the base 62, "0" to "9", "A" to "Z" and "a" to "z".
std::string Print62Notation(const SeqLoc* location, int32_t query_length);

// A bar with the matches, and their positions. The pictures and the explanations come from the web
// server at the address. The functions print nothing and give false without a stream.
bool ZELPHPrintOverviewFromSeqLocs(const VectorMatches& matches, int32_t query_length,
                                   const char* server, std::FILE* stream);
// A line with the first and the last base for each interval, under the name of its kind.
bool ZELPHPrintListFromSeqLocs(const VectorMatches& matches, std::FILE* stream);
// The line that begins such a list, with the first word of the sequence's title.
bool ZELPHPrintListIdLine(const Bioseq* sequence, const char* screen, const char* database,
                          std::FILE* stream);

}  // namespace quorl
