// Questions to alignments of standard segments, which have no index: each segment names a location
// for every row. Rows and segments count from 1.
#pragma once

#include <cstdint>
#include <optional>

#include "align/span.h"
#include "objects/alignment.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

int32_t AlnMgr2GetNumStdSegs(const SeqAlign* align);  // kNone for other kinds
const StdSeg* AlnMgr2GetNthStdSeg(const SeqAlign* align, int32_t segment);

// Of the first segment; columns are those of its longest location, and the others are stretched to
// them.
Owned<SeqId, SeqIdFree> AlnMgr2GetNthSeqIdPtrStdSeg(const SeqAlign* align, int32_t row);
int32_t AlignMgr2GetFirstNForStdSeg(const SeqAlign* align, const SeqId* id);  // kNone for none
Span AlnMgr2GetNthSeqRangeInSAStdSeg(const SeqAlign* align, int32_t row);
const SeqLoc* AlnMgr2GetLongestSeqLoc(const SeqAlign* align);
int32_t AlnMgr2GetAlnLengthStdSeg(const SeqAlign* align);  // kNone for other kinds
int32_t AlnMgr2MapBioseqToSeqAlignStdSeg(const SeqAlign* align, int32_t row, int32_t position);
int32_t AlnMgr2MapSeqAlignToBioseqStdSeg(const SeqAlign* align, int32_t row, int32_t column);

// What a sequence has in one segment, in the last of its rows with residues, or in all segments:
// their common strand, or 0.
struct SequenceInSegment {
  Span range;
  uint8_t strand = STRAND_UNKNOWN;
  // Do others have residues there? kGap: only they.
  enum Kind : uint8_t { kAligned = 1, kAlone = 2, kGap = 3 } kind = kGap;
};
std::optional<SequenceInSegment> AlnMgr2GetSeqRangeForSipInStdSeg(const StdSeg& segment,
                                                                  const SeqId* id);
std::optional<SequenceInSegment> AlnMgr2GetSeqRangeForSipInSAStdSeg(const SeqAlign* align,
                                                                    const SeqId* id);

}  // namespace quorl
