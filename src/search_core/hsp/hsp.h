// High-scoring segment pairs: one local alignment between a query context and a subject.
#pragma once

#include <cstdint>

#include "search_core/engine/program_kind.h"
#include "search_core/hsp/aligned_area.h"

namespace quorl {

struct GapEditScript;
struct QuorlExtensionOptions;
struct QuorlHitSavingOptions;
struct QuorlHitSavingParameters;
struct QuorlInitialWordParameters;
struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct QuorlScoringOptions;
struct QuorlScoringParameters;
struct QuorlSequenceBlk;
struct QuorlTargetTranslation;
struct SPHIPatternSearchBlk;

// One side of an HSP, in the coordinates of its context: a query strand or frame, or the subject
// or its translated frame.
struct QuorlHSPSegment {
  int16_t frame;   // 0 protein, 1 or -1 nucleotide strand, 1..3 or -1..-3 translated frame
  int32_t offset;  // first letter, 0-based
  int32_t end;     // one past the last letter
  int32_t seed;    // where gapped extension starts
};

// What the frames of one strand have in common.
constexpr int frame_sign(int frame) { return (frame > 0) - (frame < 0); }

struct QuorlHSPPatternInfo {
  int32_t index;   // which occurrence of the pattern in the query
  int32_t length;  // letters of the occurrence in the subject
};

struct Quorl_HSP {
  int32_t score;       // raw
  int32_t identities;  // identical pairs, set by Quorl_HSPGetNumIdentities
  double bit_score;
  double evalue;
  QuorlHSPSegment query;
  QuorlHSPSegment subject;
  int32_t context;                    // query context
  GapEditScript* edit_script;         // owned; null for an ungapped HSP
  int32_t linked_count;               // HSPs in the set that this one was linked into
  int16_t comp_adjustment;            // method of composition adjustment
  QuorlHSPPatternInfo* pattern_info;  // owned; pattern searches only
};

inline AlignedArea area_of(const Quorl_HSP& hsp) {
  return {hsp.query.offset, hsp.query.end, hsp.subject.offset, hsp.subject.end};
}
inline void set_area(const AlignedArea& area, Quorl_HSP* hsp) {
  hsp->query.offset = area.query_begin;
  hsp->query.end = area.query_end;
  hsp->subject.offset = area.subject_begin;
  hsp->subject.end = area.subject_end;
}

Quorl_HSP* Quorl_HSPNew();
Quorl_HSP* Quorl_HSPFree(Quorl_HSP* hsp);
Quorl_HSP* Quorl_HSPDup(const Quorl_HSP* hsp);
// Makes an HSP. The edit script, where there is one, is taken from the caller.
int16_t Quorl_HSPInit(int32_t query_start, int32_t query_end, int32_t subject_start,
                      int32_t subject_end, int32_t query_seed, int32_t subject_seed,
                      int32_t context, int16_t query_frame, int16_t subject_frame, int32_t score,
                      GapEditScript** edit_script, Quorl_HSP** hsp);

// How much of a search is kept.
struct SQuorlHitsParameters {
  int32_t prelim_list_size;  // subjects that the preliminary stage keeps for each query
  int32_t max_hsps;          // HSPs kept for each subject
};

int16_t SQuorlHitsParametersNew(const QuorlHitSavingOptions* hit_options,
                                const QuorlExtensionOptions* ext_options,
                                const QuorlScoringOptions* scoring_options,
                                SQuorlHitsParameters** parameters);
SQuorlHitsParameters* SQuorlHitsParametersDup(const SQuorlHitsParameters* parameters);
SQuorlHitsParameters* SQuorlHitsParametersFree(SQuorlHitsParameters* parameters);
// Subjects to keep in the preliminary stage, so that rescoring can change their order.
int32_t QuorlPrelimHitListSize(int32_t hit_list_size, int32_t composition_mode, bool gapped);
// Most HSPs of one subject; INT32_MAX when there is no limit.
int32_t QuorlHspNumMax(bool gapped, const QuorlHitSavingOptions* options);

// Score an HSP again now that ambiguous residues are known; it shrinks to its best part. `query`
// and `subject` are the starts of the context and of the subject. True: the HSP is to be deleted.
bool Quorl_HSPReevaluateWithAmbiguitiesGapped(Quorl_HSP* hsp, const uint8_t* query,
                                              const uint8_t* subject,
                                              const QuorlHitSavingParameters* hit_params,
                                              const QuorlScoringParameters* score_params,
                                              const QuorlScoreBlk* sbp);
bool Quorl_HSPReevaluateWithAmbiguitiesUngapped(Quorl_HSP* hsp, const uint8_t* query,
                                                const uint8_t* subject,
                                                const QuorlInitialWordParameters* word_params,
                                                const QuorlScoreBlk* sbp, bool translated);

// Counts the identical pairs into hsp->identities. `align_length` may be null.
int16_t Quorl_HSPGetNumIdentities(const uint8_t* query, const uint8_t* subject, Quorl_HSP* hsp,
                                  const QuorlScoringOptions* score_options, int32_t* align_length);
// True when the HSP is too short or not identical enough, and is to be deleted.
bool Quorl_HSPTestIdentityAndLength(QuorlProgramNumber program, Quorl_HSP* hsp,
                                    const uint8_t* query, const uint8_t* subject,
                                    const QuorlScoringOptions* score_options,
                                    const QuorlHitSavingOptions* hit_options);
void Quorl_HSPCalcLengthAndGaps(const Quorl_HSP* hsp, int32_t* length, int32_t* gaps,
                                int32_t* gap_opens);
// Positions as reports print them: 1-based, on the sequence that was given.
void Quorl_HSPGetAdjustedOffsets(QuorlProgramNumber program, const Quorl_HSP* hsp,
                                 int32_t query_length, int32_t subject_length, int32_t* q_start,
                                 int32_t* q_end, int32_t* s_start, int32_t* s_end);
void Quorl_HSPAdjustSubjectOffset(Quorl_HSP* hsp, int32_t start);

// The translation of the HSP's subject frame, indexed by amino-acid offset. Only a window around
// the HSP need be translated; a negative subject offset asks for the whole frame.
const uint8_t* Quorl_HSPGetTargetTranslation(QuorlTargetTranslation* target, const Quorl_HSP* hsp,
                                             int32_t* translated_length);
// Translates the subject around the HSP and makes the HSP relative to that window.
int16_t Quorl_HSPGetPartialSubjectTranslation(QuorlSequenceBlk* subject_blk, Quorl_HSP* hsp,
                                              bool out_of_frame, const uint8_t* genetic_code,
                                              uint8_t** translation_buffer, uint8_t** subject,
                                              int32_t* subject_length, int32_t* start_shift);

// Sets the e-value of a pattern hit.
void Quorl_HSPPHIGetEvalue(Quorl_HSP* hsp, const QuorlScoreBlk* sbp,
                           const QuorlQueryInfo* query_info,
                           const SPHIPatternSearchBlk* pattern_blk);

}  // namespace quorl
