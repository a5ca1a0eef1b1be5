// Alignments of a protein with a translated sequence that change their reading frame.
#pragma once

#include <cstdint>
#include <span>

#include "objects/forward.h"
#include "search_core/engine/program_kind.h"
#include "search_core/hsp/edit_script.h"

namespace quorl {

struct Quorl_HSP;

// Where such an alignment lies, and how its rows are written.
struct FrameshiftRows {
  const SeqId *nucleotide_id, *protein_id;
  int32_t nucleotide_length, protein_length;  // of the whole sequences
  int32_t nucleotide_start, protein_start;    // of the alignment, on the strand that is read
  bool minus;                                 // the nucleotides are read on their minus strand
  bool nucleotide_first;                      // as the first row
};
// A segment for each run. Both identifiers are copied.
SeqAlign* frameshift_alignment(const FrameshiftRows& rows, std::span<const GapPrelimEditOp> runs);

SeqAlign* OOFQuorlHSPToSeqAlign(QuorlProgramNumber program, const Quorl_HSP* hsp,
                                const SeqId* query_id, const SeqId* subject_id,
                                int32_t query_length, int32_t subject_length);

}  // namespace quorl
