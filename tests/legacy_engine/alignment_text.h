// Alignment records as texts that a test can show.
#pragma once

#include <string>

#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl::testing {

using OwnedAlign = Owned<SeqAlign, SeqAlignFree>;

// "query:10-14+" with the strand, if any; a gap is "query:.".
inline std::string stretch_text(const SeqId* id, int32_t from, int32_t to, uint8_t strand) {
  std::string text = seqid_text(id, SEQID_TEXT_LOCUS) + ":";
  // A negative start marks a gap, and then the end is ignored. Callers may therefore pass an end
  // that was computed from -1.
  text += from < 0 ? "." : std::to_string(from) + "-" + std::to_string(to);
  if (strand == STRAND_PLUS) text += "+";
  if (strand == STRAND_MINUS) text += "-";
  return text;
}

// Both rows of each segment on a line.
inline std::string text_of(const SeqAlign* align) {
  std::string text;
  // Only dense segments and standard segments can be shown. A divided alignment must be handed
  // over one part at a time, since whatever is not dense is read as a list of StdSeg.
  if (align->segtype == SEGS_DENSEG) {
    const auto* dense = static_cast<const DenseSeg*>(align->segs);
    // Starts and strands have two entries a segment but lengths only one, hence i / 2. Even
    // entries belong to the first id and odd ones to the second.
    for (int32_t i = 0; i < 2 * dense->numseg; ++i) {
      const int32_t from = dense->starts[i];
      text += stretch_text(i % 2 ? dense->ids->next : dense->ids, from,
                           from + dense->lens[i / 2] - 1, dense->strands[i]);
      text += i % 2 ? "\n" : " ";
    }
    return text;
  }
  for (const StdSeg& segment : each(static_cast<const StdSeg*>(align->segs))) {
    for (SeqLoc& location : each(segment.loc)) {
      // An empty location has an id but no range, so it is shown as a gap without a strand sign,
      // whereas a dense gap keeps the sign of its row.
      const bool is_gap = location.choice == SEQLOC_EMPTY;
      text += is_gap ? stretch_text(SeqLocId(&location), -1, -1, STRAND_UNKNOWN)
                     : stretch_text(SeqLocId(&location), SeqLocStart(&location),
                                    SeqLocStop(&location), SeqLocStrand(&location));
      text += location.next ? " " : "\n";
    }
  }
  return text;
}

}  // namespace quorl::testing
