/*
 * Tallies the letters that a stream delivers in a table with one cell per byte value, then turns
 * the table into one line of text in one of two layouts. A location, when given, takes the place
 * of the whole sequence for both the letters and the length. The callback fills the table while
 * the stream runs, so the sums are taken only after it has returned.
 */
#include "flatfile/sequence/base_counts.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdio>

#include "objects/sequence.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

int32_t shown_length(const Bioseq& sequence, const SeqLoc* location) {
  return std::max(location ? SeqLocLen(location) : sequence.length, 0);
}

std::string base_counts(Bioseq* sequence, const SeqLoc* location, bool embl_style) {
  std::array<int64_t, 256> counts = {};
  const auto count = [](char* letters, void* data) {
    auto& all = *static_cast<std::array<int64_t, 256>*>(data);
    // Without the cast a char above 127 could be negative and index before the table.
    for (; *letters; ++letters) ++all[static_cast<uint8_t>(*letters)];
  };
  const int32_t letters = location ? SeqPortStreamLoc(location, STREAM_EXPAND_GAPS, &counts, count)
                                   : SeqPortStream(sequence, STREAM_EXPAND_GAPS, &counts, count);
  if (letters < 0) return "";
  // Starts from minus the four bases and then gains the whole table: for ACGTNN that is -4 + 6 = 2
  // others.
  long bases[4], others = 0;
  for (int i = 0; i < 4; ++i) {
    const char base = "ACGT"[i];
    bases[i] = static_cast<long>(counts[uint8_t(base)] + counts[uint8_t(to_lower(base))]);
    others -= bases[i];
  }
  for (const int64_t each_count : counts) others += static_cast<long>(each_count);

  char line[192];
  if (embl_style) {
    const long length = shown_length(*sequence, location);
    std::snprintf(line, sizeof line, "Sequence %ld BP; %ld A; %ld C; %ld G; %ld T; %ld other;",
                  length, bases[0], bases[1], bases[2], bases[3], others);
    return line;
  }
  const int end = std::snprintf(line, sizeof line, "%7ld a%7ld c%7ld g%7ld t", bases[0], bases[1],
                                bases[2], bases[3]);
  // Goes on at the closing zero of the first call, so the two parts make one string.
  if (others > 0) std::snprintf(line + end, sizeof line - end, "%7ld others", others);
  return line;
}

}  // namespace quorl
