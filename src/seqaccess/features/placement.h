// The sequence that a location belongs to, and where it lies there.
//
// That is the sequence that the location names, if it is in memory. For the part of a segmented
// sequence it is the whole, and so it is for a location on several parts.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// The location's sequence, else the first loaded one that a part of it names; null for none.
Bioseq* BioseqFindFromSeqLoc(const SeqLoc* location);
// `hint` is tried before all others, and may be null.
Bioseq* FindAppropriateBioseq(const SeqLoc* location, Bioseq* hint);
Bioseq* FindFirstLocalBioseq(const SeqLoc* location);
// What the feature makes: the loaded sequence of its own record, else any other of that name. A
// local name means nothing elsewhere.
Bioseq* sequence_made_by(const SeqFeat* feature);
bool IsNonGappedLiteral(const Bioseq* sequence);  // a delta sequence with all its residues in it

// Offsets on the sequence; -1 where there is none. On a circular sequence left > right means that
// the location crosses the origin.
void GetLeftAndRightOffsetsInNearBioseq(const SeqLoc* location, Bioseq* sequence, int32_t* left,
                                        int32_t* right);
int32_t GetOffsetInNearBioseq(const SeqLoc* location, Bioseq* sequence, uint8_t end);
// Where a location on its protein ends on the nucleotides that a coding region lies on.
int32_t stop_on_nucleotides(const SeqFeat* coding_region, Bioseq* nucleotides,
                            const SeqLoc* on_protein);

// A segmented sequence may use only a stretch of a part. Of a location that overhangs it, this
// gives what the segments have, as a new location on the parts, and sets the flags of the ends that
// were cut. Null for a location that doesn't overhang, and when nothing of it is left.
SeqLoc* cut_to_segments(const SeqLoc* location, Bioseq* segmented, bool* partial5, bool* partial3);

// The part that decides whose page shows a feature on several sequences: the last one, or the first
// when that lies on the minus strand. Null for none.
const SeqLoc* last_part_on_page(const SeqLoc* location);

struct IntervalFaults {
  bool bad_order;     // an interval runs against its strand
  bool mixed_strand;  // neighbours lie on different strands
};
// Of a feature's intervals. Some kinds of feature may have them in any order. Over the origin of a
// circular sequence, positions begin anew once. Strands alone are looked at with `ignore_order`.
IntervalFaults CheckForTransSplice(const SeqFeat* feature, bool over_origin, bool ignore_order);

}  // namespace quorl
