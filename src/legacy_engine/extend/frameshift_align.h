// Alignments that may change their reading frame: a protein against a nucleotide sequence whose
// three frames of a strand are interleaved letter by letter. Neighbouring codons of a frame then
// lie three positions apart; a step of two or four is a frame shift.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "legacy_engine/core/edit_script.h"
#include "legacy_engine/extend/xdrop_align.h"

namespace quorl {

struct QuorlSearchBlk;

// The interleaved frames of a translated query.
struct QuorlQueryDNAP {
  // Letters before a strand's first one that are 0, and may be read.
  static constexpr int32_t kMargin = 3;

  std::array<std::vector<uint8_t>, 2> buffers;  // plus and minus strand, with margins; or empty
  int32_t length = 0;                           // of the query in nucleotides

  // The strand of a frame.
  const uint8_t* strand(int16_t frame) const { return buffers[frame < 0].data() + kMargin; }
};
// From the contexts of the search; null when it has none.
std::shared_ptr<const QuorlQueryDNAP> QuorlCreateQueryDNAP(const QuorlSearchBlk& search,
                                                           int32_t nucleotide_length);

// Operations and kinds of run. The number of a pair is how many nucleotides lead to its codon.
enum : uint8_t {
  kLetterGap = 0,  // a protein letter against a gap
  kShiftBack = 2,  // a pair after a shift of -1
  kInFrame = 3,
  kShiftForward = 4,  // a pair after a shift of +1
  kCodonGap = 6,      // a codon against a gap
};

// Aligns a protein with interleaved frames by the scores and costs of `align`, in the ways of
// SEMI_G_ALIGN_EX. The result tells letters and nucleotides. Forward, two letters before `frames`
// are read as well.
XDropExtent OOF_SEMI_G_ALIGN(const uint8_t* protein, const uint8_t* frames, int32_t protein_length,
                             int32_t frames_length, std::vector<int32_t>* operations,
                             GapAlignBlk* align, int32_t query_offset, bool reverse_sequence);

// From the operations, left to right, of an alignment that covers so many letters and nucleotides.
std::unique_ptr<GapXEditBlock> OOFTracebackToGapXEditBlock(int32_t letters, int32_t nucleotides,
                                                           std::span<const int32_t> operations,
                                                           int32_t start1, int32_t start2);

// The alignment as standard segments. The block's first sequence is the protein, which the subject
// identifier names, its second the nucleotide sequence. Both identifiers are copied.
SeqAlign* OOFGapXEditBlockToSeqAlign(const GapXEditBlock& block, const SeqId* subject_id,
                                     const SeqId* query_id, int32_t nucleotide_length);

}  // namespace quorl
