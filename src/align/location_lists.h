// Lists of locations and of the sequences that they name: what two of them share, which is longest,
// and how an entry's sequences become one. Lists are chains unless nodes are named.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "align/span.h"
#include "objects/forward.h"

namespace quorl {

int32_t MaxLengthSeqLoc(const SeqLoc* locations);  // 0 for none

// Do locations begin before their partners in the other list, or end behind them? Compares as many
// as both lists have.
struct OuterEnds {
  bool before = false, behind = false;
  bool none() const { return !before && !behind; }
};
OuterEnds SeqLocListMatch(const SeqLoc* locations, const SeqLoc* partners);

// The positions that two locations share. Those that don't meet may have up to `max_gap` positions
// from the end of one to the start of the other: the range then goes from end to start.
struct SharedRange {
  Span range;
  int32_t gap = 0;  // that distance, 0 when they overlap
};
std::optional<SharedRange> is_loc_overlap(const SeqLoc* a, const SeqLoc* b,
                                          std::optional<int32_t> max_gap = std::nullopt);
// Which of two pairs shares more positions: 1 or, when it is as many, 0. Nothing without any.
using LocationPair = std::array<const SeqLoc*, 2>;
std::optional<int> select_overlap_loc(const LocationPair& first, const LocationPair& second);

// Changes an interval as update_seq_loc() does, but only to make it longer.
void expand_seq_loc(int32_t from, int32_t to, uint8_t strand, SeqLoc* location);
// Marks the lower or the higher end of an interval as uncertain. Gives the location.
SeqLoc* seqloc2fuzzloc(SeqLoc* location, bool lower, bool higher);

// Whole sequences of an entry, on the plus strand by their best identifiers.
enum class SequenceFilter : uint8_t { kAll, kProteins, kNucleotides };
SeqLoc* SeqEntryToSeqLoc(SeqEntry* entry, SequenceFilter filter);
// The identifiers of an entry's sequences, which stay theirs: one node for each sequence.
ValNode* SAM_ExtractSips(SeqEntry* entry);
// Copies of the identifiers of intervals. Null after a message when there is another location.
SeqId* SAM_SeqIdFromSeqLoc(const SeqLoc* locations);
SeqId* ValNodeSeqIdListDup(const ValNode* ids);  // of nodes that hold one each
// The first identifier that another one of the list shares its sequence with; "" for none.
std::string matching_seqid(const SeqId* ids);
// The first ones of a list, each with its tag: "lcl|name".
std::vector<std::string> SeqIdListToCharArray(const SeqId* ids, size_t count);

}  // namespace quorl
