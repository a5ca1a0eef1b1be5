// X-drop gapped alignment: from a start point in one direction, with affine gap costs, following
// only paths whose score stays within a drop-off of the best one.
//
// A is walked by rows, B by columns. Forward, the caller passes both positioned at the start point,
// so that index 1 is the first letter. With `reverse_sequence` it passes the stretches before the
// start point, which are walked backward from their ends. The offsets receive how many letters of A
// and B the best alignment covers.
#pragma once

#include <cstdint>

#include "search_core/extend/xdrop_core.h"

namespace quorl {

struct GapPrelimEditBlock;
struct QUORL_GapAlignStruct;
struct QuorlScoringParameters;

// With traceback: adds the operations to `edit_block`, from the far end to the start point. When a
// fence letter is met, `*fence_hit` is set and there is no traceback. `reversed` reads the
// position- specific matrix backward although the sequences are walked forward.
int32_t ALIGN_EX(const uint8_t* A, const uint8_t* B, int32_t M, int32_t N, int32_t* a_offset,
                 int32_t* b_offset, GapPrelimEditBlock* edit_block, QUORL_GapAlignStruct* gap_align,
                 const QuorlScoringParameters* score_params, int32_t query_offset, bool reversed,
                 bool reverse_sequence, bool* fence_hit);

// The same, or with `score_only` the faster form that gives only score and offsets.
int32_t Quorl_SemiGappedAlign(const uint8_t* A, const uint8_t* B, int32_t M, int32_t N,
                              int32_t* a_offset, int32_t* b_offset, bool score_only,
                              GapPrelimEditBlock* edit_block, QUORL_GapAlignStruct* gap_align,
                              const QuorlScoringParameters* score_params, int32_t query_offset,
                              bool reversed, bool reverse_sequence, bool* fence_hit);

// Score only, from the pair at (q, s) to both sides; it belongs to the left one.
XDropBothWays align_both_ways(const uint8_t* query, const uint8_t* subject, int32_t q, int32_t s,
                              int32_t query_length, int32_t subject_length,
                              QUORL_GapAlignStruct* gap_align,
                              const QuorlScoringParameters& score_params);

// Score only, with gaps that start only in every tenth row or column: a quick first test.
int32_t s_RestrictedGappedAlign(const uint8_t* A, const uint8_t* B, int32_t M, int32_t N,
                                int32_t* a_offset, int32_t* b_offset,
                                QUORL_GapAlignStruct* gap_align,
                                const QuorlScoringParameters* score_params, int32_t query_offset,
                                bool reverse_sequence);

// Score only, on a subject packed four bases a byte. Rows are subject bases, columns query letters.
int32_t s_QuorlAlignPackedNucl(const uint8_t* query, const uint8_t* subject, int32_t query_length,
                               int32_t subject_length, int32_t* query_covered,
                               int32_t* subject_covered, QUORL_GapAlignStruct* gap_align,
                               const QuorlScoringParameters* score_params, bool reverse_sequence);

}  // namespace quorl
