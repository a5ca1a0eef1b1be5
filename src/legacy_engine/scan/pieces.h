// Long subjects are searched in pieces that overlap. This brings together what was found in them.
#pragma once

#include <cstdint>

namespace quorl {

struct QUORL_HitList;
struct QuorlSearchBlk;

inline constexpr int32_t kPieceLength = 5'000'000;
inline constexpr int32_t kPieceOverlap = 100;

// From positions in a piece to those in the subject.
void AdjustOffsetsInQUORLHitList(QUORL_HitList* hits, int32_t piece_offset);

// Drops HSPs of the piece that are far from significant. Those stay that may continue one of the
// piece before.
void QuorlReapPartialHitlistByEvalue(QuorlSearchBlk* search, int32_t piece_offset);

// Moves the HSPs of a piece, or of another frame (offset 0), to those collected so far. What was
// found in both pieces becomes one HSP. The search still has the piece in hand.
void QUORLMergeHitLists(const QuorlSearchBlk& search, QUORL_HitList* collected,
                        QUORL_HitList* found, int32_t piece_offset);

}  // namespace quorl
