// Alignments of a protein with a translated sequence that change their reading frame.
#pragma once

#include <cstdint>

#include "objects/forward.h"
#include "search_core/engine/program_kind.h"

namespace quorl {

struct Quorl_HSP;

SeqAlign* OOFQuorlHSPToSeqAlign(QuorlProgramNumber program, const Quorl_HSP* hsp,
                                const SeqId* query_id, const SeqId* subject_id,
                                int32_t query_length, int32_t subject_length);

}  // namespace quorl
