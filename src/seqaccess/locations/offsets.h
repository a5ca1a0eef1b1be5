// Where the ends of a location fall on a sequence, or within another location.
//
// The sequence may be the one that the location names, or one that is built from it (segmented,
// reference and delta sequences). Offsets are 0-based; -1 means that the point does not lie there.
#pragma once

#include <cstdint>

#include "objects/location.h"
#include "objects/sequence.h"

namespace quorl {

enum OffsetEnd : uint8_t {
  OFFSET_LEFT_END = 1,   // the smallest position
  OFFSET_RIGHT_END = 2,  // the largest position
  OFFSET_BIO_START = 3,  // where the location begins on its strand
  OFFSET_BIO_STOP = 4,
};

// A position on a sequence. The identifier belongs to the location that it comes from.
struct LocationPoint {
  int32_t position = -1;
  SeqId* id = nullptr;
  bool valid() const { return position >= 0 && id; }
};

// The point at an end; on a circular sequence a location may run over the origin.
bool GetThePointForOffsetEx(const SeqLoc* location, LocationPoint* point, uint8_t end,
                            bool circular);
bool GetThePointForOffset(const SeqLoc* location, LocationPoint* point, uint8_t end);
bool GetPointsForLeftAndRightOffsets(const SeqLoc* location, LocationPoint* left,
                                     LocationPoint* right, bool circular);

int32_t CheckPointInBioseq(const LocationPoint& point, Bioseq* sequence);
// The same, and whether the sequence is built of the other strand there.
struct PlaceInBioseq {
  int32_t offset = -1;
  bool turned = false;
};
PlaceInBioseq find_in_bioseq(const LocationPoint& point, Bioseq* sequence);
// Counts along the parts of the location. With a sequence, its identifiers are looked for, else
// `id`.
int32_t CheckOffsetInLoc(const SeqLoc* location, int32_t position, const Bioseq* sequence,
                         const SeqId* id);
int32_t GetOffsetInLoc(const SeqLoc* of, const SeqLoc* in, uint8_t end);
int32_t GetOffsetInBioseq(const SeqLoc* location, Bioseq* sequence, uint8_t end);
int32_t GetOffsetInBioseqEx(const SeqLoc* location, Bioseq* sequence, uint8_t end, bool circular);
void GetLeftAndRightOffsetsInBioseq(const SeqLoc* location, Bioseq* sequence, int32_t* left,
                                    int32_t* right, bool circular);

// Of two identifiers, the one whose sequence comes first in their common set; null if unknown.
SeqId* GetEarlierSeqIdPtr(SeqId* a, SeqId* b);
// -1 a begins first on the sequence, 0 both begin together, 1 b first; 2 only b lies on it, -2 only
// a, 3 neither.
int16_t SeqLocOrder(const SeqLoc* a, const SeqLoc* b, Bioseq* sequence);
// The molecule type that the sequences of the location have in common; 0 for none.
uint8_t SeqLocMol(const SeqLoc* location);

}  // namespace quorl
