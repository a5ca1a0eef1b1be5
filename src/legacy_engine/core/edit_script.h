// How the older engine describes a gapped alignment: where it starts in both sequences, and runs of
// aligned pairs, gaps and declined pairs. From these the alignment records are made.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// Kinds of run of an alignment that keeps its frame. Those with frame shifts have kinds of their
// own, see extend/frameshift_align.h.
enum : uint8_t {
  kPairs = 0,       // both sequences advance
  kFirstOnly = 1,   // letters of the first sequence against gaps
  kSecondOnly = 2,  // letters of the second sequence against gaps
  kDeclined = 3,    // pairs that stay unaligned
};

// What the gapped aligners write, from the start point on: one of these for a pair, a number above
// 0 for so many letters of the second sequence against a gap, one below 0 for letters of the first.
inline constexpr int32_t kAlignedPair = 0;
inline constexpr int32_t kDeclinedPair = -1073741824;

struct GapXEditScript {
  uint8_t op_type;
  int32_t count;  // in letters, pairs or codons

  bool operator==(const GapXEditScript&) const = default;
};

struct GapXEditBlock {
  int32_t start1 = 0, start2 = 0;    // first aligned positions, as searched: query and subject
  int32_t length1 = 0, length2 = 0;  // of the sequences searched
  int32_t original_length1 = 0, original_length2 = 0;  // of the bases behind a translation
  int16_t frame1 = 0, frame2 = 0;                      // below 0 the minus strand, 0 no strand
  bool translate1 = false, translate2 = false;         // positions become those of the bases
  bool reverse = false;                                // the second sequence becomes the first row
  bool out_of_frame = false;                           // the runs have frame shifts
  bool discontinuous = false;
  std::vector<GapXEditScript> script;
};

// Without runs.
std::unique_ptr<GapXEditBlock> GapXEditBlockNew(int32_t start1, int32_t start2);
// One run of pairs.
std::unique_ptr<GapXEditBlock> SimpleIntervalToGapXEditBlock(int32_t start1, int32_t start2,
                                                             int32_t length);
// From the operations, left to right, of an alignment that covers these lengths.
std::unique_ptr<GapXEditBlock> TracebackToGapXEditBlock(int32_t length1, int32_t length2,
                                                        std::span<const int32_t> operations,
                                                        int32_t start1, int32_t start2);

// The alignment as a record: dense segments, standard segments when a side is translated, and
// several alignments in one when declined pairs divide it. Both identifiers are copied.
SeqAlign* GapXEditBlockToSeqAlign(GapXEditBlock* block, const SeqId* subject_id,
                                  const SeqId* query_id);

// The segments of a stretch of runs. Both positions advance over it.
struct AlignedSegments {
  std::vector<int32_t> starts;  // first and second row in turn, -1 for a gap
  std::vector<int32_t> lengths;
  std::vector<uint8_t> strands;
};
AlignedSegments GXECollectDataForSeqalign(const GapXEditBlock& block,
                                          std::span<const GapXEditScript> runs, int32_t* position1,
                                          int32_t* position2);
SeqAlign* GXEMakeSeqAlign(const SeqId* query_id, const SeqId* subject_id, bool reverse,
                          bool translate1, bool translate2, const AlignedSegments& segments);
// Moves declined runs in front of the gap that they follow.
void GXECorrectUASequence(GapXEditBlock* block);
// The position before an advance by `length`; a negative one counts from the end.
int32_t get_current_pos(int32_t* position, int32_t length);

}  // namespace quorl
