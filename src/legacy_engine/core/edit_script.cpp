/*
 * Builds edit blocks from intervals or traceback operations and turns them into alignment records.
 * GapXEditBlockToSeqAlign passes runs to GXECollectDataForSeqalign, which works out starts,
 * strands and lengths, and the result to GXEMakeSeqAlign, which allocates the record. Two running
 * positions are shared by all pieces of a block, so the pieces have to be converted from left to
 * right. Declined runs yield no segments; they split the script into pieces that are joined under
 * one discontinuous alignment.
 */
#include "legacy_engine/core/edit_script.h"

#include <algorithm>

#include "align/alignment_access.h"
#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

std::unique_ptr<GapXEditBlock> GapXEditBlockNew(int32_t start1, int32_t start2) {
  auto block = std::make_unique<GapXEditBlock>();
  block->start1 = start1;
  block->start2 = start2;
  return block;
}

std::unique_ptr<GapXEditBlock> SimpleIntervalToGapXEditBlock(int32_t start1, int32_t start2,
                                                             int32_t length) {
  auto block = GapXEditBlockNew(start1, start2);
  block->script = {{kPairs, length}};
  return block;
}

std::unique_ptr<GapXEditBlock> TracebackToGapXEditBlock(int32_t length1, int32_t length2,
                                                        std::span<const int32_t> operations,
                                                        int32_t start1, int32_t start2) {
  auto block = GapXEditBlockNew(start1, start2);
  std::vector<GapXEditScript>& script = block->script;
  int32_t covered1 = 0;
  int32_t covered2 = 0;
  for (const int32_t operation : operations) {
    // Operations beyond the point where both lengths are covered are not read.
    if (covered1 >= length1 && covered2 >= length2) break;
    // This test has to come before those of the sign: kDeclinedPair is negative and would
    // otherwise be taken for a huge gap.
    if (operation == kAlignedPair || operation == kDeclinedPair) {
      const uint8_t type = operation == kAlignedPair ? kPairs : kDeclined;
      // Consecutive pairs of one kind grow a single run, whereas a gap operation gets a run of its
      // own: 0, 0, 3, 0 gives pairs 2, second-only 3, pairs 1.
      if (script.empty() || script.back().op_type != type) script.push_back({type, 0});
      ++script.back().count;
      ++covered1;
      ++covered2;
    } else if (operation > 0) {
      script.push_back({kSecondOnly, operation});
      covered2 += operation;
    } else {
      script.push_back({kFirstOnly, -operation});
      covered1 -= operation;
    }
  }
  return block;
}

int32_t get_current_pos(int32_t* position, int32_t length) {
  // At a negative position -p the next letter is p and the run goes downwards, so its lowest
  // letter is p - length + 1: from -99 a run of 10 starts at 90, and the position becomes -89.
  const int32_t before = *position >= 0 ? *position : 1 - length - *position;
  *position += length;
  return before;
}

namespace {

// One row of an alignment: how positions of the search become those of the sequence.
struct Row {
  int16_t frame;
  bool translated;
  int32_t length;  // of the sequence in its own letters

  uint8_t strand() const {
    return frame > 0 ? STRAND_PLUS : frame < 0 ? STRAND_MINUS : STRAND_UNKNOWN;
  }
  // Where a run begins on the plus strand.
  int32_t start(int32_t position, int32_t count) const {
    // Positions on the minus strand count from the far end, and the start is the lowest base of
    // the run: length 100, position 10 and count 5 give 85, for 85 to 89.
    if (!translated) return frame < 0 ? length - position - count : position;
    // A codon has three bases. Frame 2 and position 4 give 3 * 4 + 2 - 1 = 13; length 100, frame
    // -1, position 0 and count 10 give 100 - 1 - 30 + 1 = 70, for 70 to 99.
    return frame < 0 ? length + frame - 3 * (position + count) + 1 : 3 * position + frame - 1;
  }
};

SeqLoc* stretch(int32_t start, int32_t length, uint8_t strand, const SeqId* id) {
  // A start of -1 marks a gap in this row, which becomes an empty location that still names the
  // sequence.
  if (start == -1) return ValNodeAddPointer(nullptr, SEQLOC_EMPTY, SeqIdDup(id));
  return SeqLocIntNew(start, start + length - 1, strand, id);
}

SeqId* two_ids(const SeqId* first, const SeqId* second) {
  SeqId* ids = SeqIdDup(first);
  if (ids) ids->next = SeqIdDup(second);
  return ids;
}

template <class T>
T* array_of(const std::vector<T>& values) {
  T* array = new_array<T>(values.size());
  std::ranges::copy(values, array);
  return array;
}

}  // namespace

AlignedSegments GXECollectDataForSeqalign(const GapXEditBlock& block,
                                          std::span<const GapXEditScript> runs, int32_t* position1,
                                          int32_t* position2) {
  const Row rows[] = {
      {block.frame1, block.translate1, block.translate1 ? block.original_length1 : block.length1},
      {block.frame2, block.translate2, block.translate2 ? block.original_length2 : block.length2}};
  int32_t* const positions[] = {position1, position2};

  AlignedSegments segments;
  for (const auto& [type, count] : runs) {
    for (const size_t place : {0, 1}) {
      // Rows are written in the order of the record, while `side` picks the block's own sequence;
      // with `reverse` the second one comes first.
      const size_t side = block.reverse ? 1 - place : place;
      const bool takes_part = type != (side == 0 ? kSecondOnly : kFirstOnly);
      if (takes_part) {
        const int32_t at = get_current_pos(positions[side], count);
        segments.starts.push_back(rows[side].start(at, count));
        segments.strands.push_back(rows[side].strand());
      } else {
        // One strand is pushed for each row in turn, so two back from the end is this same row in
        // the segment before.
        segments.starts.push_back(-1);
        // A gap has the strand of its row's segment before.
        segments.strands.push_back(segments.lengths.empty() ? uint8_t{STRAND_UNKNOWN}
                                                            : segments.strands.end()[-2]);
      }
    }
    segments.lengths.push_back(count);
  }
  return segments;
}

SeqAlign* GXEMakeSeqAlign(const SeqId* query_id, const SeqId* subject_id, bool reverse,
                          bool translate1, bool translate2, const AlignedSegments& segments) {
  // The segments already have their rows in reversed order, so identifiers and flags must follow.
  if (reverse) {
    std::swap(query_id, subject_id);
    std::swap(translate1, translate2);
  }
  if (!translate1 && !translate2) {
    DenseSeg* dense = DenseSegNew();
    dense->dim = 2;
    dense->numseg = static_cast<int32_t>(segments.lengths.size());
    dense->ids = two_ids(query_id, subject_id);
    dense->starts = array_of(segments.starts);
    dense->lens = array_of(segments.lengths);
    dense->strands = array_of(segments.strands);
    return SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_DENSEG, dense, 2);
  }

  ListBuilder<StdSegFree, StdSeg> parts;
  for (size_t i = 0; i < segments.lengths.size(); ++i) {
    const int32_t length = segments.lengths[i];
    const int32_t* starts = &segments.starts[2 * i];
    const uint8_t* strands = &segments.strands[2 * i];
    StdSeg* segment = StdSegNew();
    parts.append(segment);
    segment->dim = 2;
    segment->ids = two_ids(query_id, subject_id);
    // Only the length is tripled here, from codons to bases; the starts were turned into bases
    // when the segments were collected.
    segment->loc = stretch(starts[0], translate1 ? 3 * length : length, strands[0], query_id);
    segment->loc->next =
        stretch(starts[1], translate2 ? 3 * length : length, strands[1], subject_id);
  }
  return SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_STD, parts.release(), 2);
}

void GXECorrectUASequence(GapXEditBlock* block) {
  std::vector<GapXEditScript>& script = block->script;
  for (size_t i = 1; i < script.size(); ++i) {
    const uint8_t before = script[i - 1].op_type;
    // Pairs 5, first-only 2, declined 3 becomes pairs 5, declined 3, first-only 2, so the gap
    // opens the next piece instead of ending this one.
    if (script[i].op_type == kDeclined && (before == kFirstOnly || before == kSecondOnly)) {
      std::swap(script[i - 1], script[i]);
    }
  }
}

SeqAlign* GapXEditBlockToSeqAlign(GapXEditBlock* block, const SeqId* subject_id,
                                  const SeqId* query_id) {
  int32_t position1 = block->start1;
  int32_t position2 = block->start2;
  const auto align = [&](std::span<const GapXEditScript> runs) {
    const AlignedSegments segments =
        GXECollectDataForSeqalign(*block, runs, &position1, &position2);
    return GXEMakeSeqAlign(query_id, subject_id, block->reverse, block->translate1,
                           block->translate2, segments);
  };
  const auto is_declined = [](const GapXEditScript& run) { return run.op_type == kDeclined; };
  if (std::ranges::none_of(block->script, is_declined)) return align(block->script);

  GXECorrectUASequence(block);
  ListBuilder<SeqAlignSetFree, SeqAlign> parts;
  const auto end = block->script.end();
  for (auto run = block->script.begin(); run != end;) {
    if (is_declined(*run)) {
      // Declined pairs use up letters of both sequences: from 0, pairs 5 and declined 3 make the
      // next piece start at 8.
      get_current_pos(&position1, run->count);
      get_current_pos(&position2, run->count);
      ++run;
      continue;
    }
    const auto next = std::find_if(run, end, is_declined);
    parts.append(align({run, next}));
    run = next;
  }
  return SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_DISC, parts.release(), 2);
}

}  // namespace quorl
