// Out-of-frame alignment: a protein against a nucleotide sequence in all three frames of a strand,
// between which the alignment may shift.
//
// The translated sequence holds the frames interleaved: neighbouring codons of one frame are three
// positions apart.
#pragma once

#include <cstdint>

namespace quorl {

struct GapEditScript;
struct GapPrelimEditBlock;
struct PairScores;
struct QUORL_GapAlignStruct;
struct QuorlScoringParameters;

// Aligns A with B; with `switch_seq` B is the protein, otherwise A.
int32_t s_OutOfFrameSemiGappedAlignWrap(const uint8_t* A, const uint8_t* B, int32_t M, int32_t N,
                                        int32_t* a_offset, int32_t* b_offset, bool score_only,
                                        GapPrelimEditBlock* edit_block,
                                        QUORL_GapAlignStruct* gap_align,
                                        const QuorlScoringParameters* score_params,
                                        int32_t query_offset, bool reverse_sequence,
                                        bool switch_seq);

// The edit script of an out-of-frame alignment that covers `nucleotide_length` nucleotides.
GapEditScript* s_QuorlOOFTracebackToGapEditScript(const GapPrelimEditBlock* left,
                                                  GapPrelimEditBlock* right,
                                                  int32_t nucleotide_length);

// What such a script scores from a residue of the protein and a position of the translated sequence
// on.
int32_t frameshift_script_score(const GapEditScript& script, const uint8_t* protein,
                                int32_t residue, const uint8_t* translated, int32_t position,
                                const PairScores& scores,
                                const QuorlScoringParameters& score_params);

}  // namespace quorl
