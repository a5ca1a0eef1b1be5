// The options as raw scores: what the stages of a search compare against. Derived from the
// options once the score block holds the statistics of every query context. Each record borrows
// its options, which must outlive it. Raw scores carry the score block's scale factor.
#pragma once

#include <cstdint>

#include "search_core/engine/options.h"
#include "search_core/engine/program_kind.h"

namespace quorl {

struct LookupTableWrap;   // lookup/lookup_table.h
struct QuorlQueryInfo;    // engine/sequence_block.h
struct QuorlSequenceBlk;  // engine/sequence_block.h
struct QuorlScoreBlk;     // stats/score_block.h

// What an invalid context has as its cutoff: no score reaches it.
inline constexpr int32_t kNoCutoff = INT32_MAX;

struct QuorlUngappedCutoffs {
  int32_t xdrop_initial;   // from the options alone
  int32_t xdrop;           // in use; never above the cutoff
  int32_t cutoff_score;    // an ungapped extension that reaches it goes on to the gapped stage
  int32_t reduced_cutoff;  // nucleotides only: what an approximate extension must reach
};

struct QuorlInitialWordParameters {
  const QuorlInitialWordOptions* options;
  int32_t xdrop_of_min_cutoff;
  int32_t cutoff_min;                     // over the valid contexts
  QuorlUngappedCutoffs* context_cutoffs;  // one a context, owned
  int32_t use_diag_hash;                  // 1: long nucleotide queries keep diagonals in a hash
  int32_t packed_score_table[256];        // nucleotides: score of four bases, by xor of two bytes
  bool ungapped_extension;
};

// The score that a gapped X-drop in bits stands for. It stays far from where sums of scores would
// wrap around: no alignment loses as much as the largest one.
int32_t gapped_xdrop_score(double bits, double lambda);

struct QuorlGappedXdrops {
  int32_t preliminary;
  int32_t final;
};

struct QuorlExtensionParameters {
  const QuorlExtensionOptions* options;
  int32_t gap_xdrop;  // the largest of all queries
  int32_t gap_xdrop_final;
  // Of each context's query, owned. Null for proteins, whose letters don't change them.
  QuorlGappedXdrops* context_xdrops;
};

struct QuorlScoringParameters {
  const QuorlScoringOptions* options;
  int16_t reward, penalty;  // not scaled
  int32_t gap_open;
  int32_t gap_extend;
  int32_t frame_shift_penalty;
  double scale_factor;
};

struct QuorlEffectiveLengthsParameters {
  const QuorlEffectiveLengthsOptions* options;
  int64_t db_total_length;    // for the statistics
  int32_t db_sequence_count;  // for the statistics
};

struct QuorlLinkHSPParameters {
  double gap_prob;  // prior probability of the small-gap ordering
  int32_t gap_size;
  int32_t overlap_size;
  double gap_decay_rate;
  int32_t cutoff_small_gap;
  int32_t cutoff_big_gap;
  int32_t intron_max;  // in amino acids; 0 for gaps that are even on both sides
};

struct QuorlGappedCutoffs {
  int32_t cutoff_score;
  int32_t cutoff_score_max;  // before linking lowered it; caps the ungapped cutoff
};

struct QuorlHitSavingParameters {
  const QuorlHitSavingOptions* options;
  int32_t cutoff_min;                   // over the valid contexts
  QuorlGappedCutoffs* context_cutoffs;  // one a context, owned
  QuorlLinkHSPParameters* link_params;  // owned; null without sum statistics
  bool restricted_alignment;            // the gapped stage may begin with its restricted pass
  bool sum_statistics;
};

// What the stages of a search read: the queries, and most of these records.
struct SearchStage {
  QuorlProgramNumber program;
  const QuorlSequenceBlk* query;
  const QuorlQueryInfo* query_info;
  const QuorlScoringParameters* score_params;
  const QuorlExtensionParameters* ext_params;
  const QuorlHitSavingParameters* hit_params;
};

// Constructors and updates return 0 or a failure; without `out` they do nothing.
int16_t QuorlInitialWordParametersNew(QuorlProgramNumber program,
                                      const QuorlInitialWordOptions* word_options,
                                      const QuorlHitSavingParameters* hit_params,
                                      const LookupTableWrap* lookup_wrap, const QuorlScoreBlk* sbp,
                                      const QuorlQueryInfo* query_info, uint32_t subject_length,
                                      QuorlInitialWordParameters** out);
int16_t QuorlInitialWordParametersUpdate(QuorlProgramNumber program,
                                         const QuorlHitSavingParameters* hit_params,
                                         const QuorlScoreBlk* sbp, const QuorlQueryInfo* query_info,
                                         uint32_t subject_length,
                                         QuorlInitialWordParameters* params);
int16_t QuorlExtensionParametersNew(QuorlProgramNumber program,
                                    const QuorlExtensionOptions* ext_options,
                                    const QuorlScoreBlk* sbp, const QuorlQueryInfo* query_info,
                                    QuorlExtensionParameters** out);
int16_t QuorlScoringParametersNew(const QuorlScoringOptions* score_options,
                                  const QuorlScoreBlk* sbp, QuorlScoringParameters** out);
int16_t QuorlEffectiveLengthsParametersNew(const QuorlEffectiveLengthsOptions* eff_len_options,
                                           int64_t db_length, int32_t db_sequence_count,
                                           QuorlEffectiveLengthsParameters** out);
int16_t QuorlLinkHSPParametersNew(QuorlProgramNumber program, bool gapped,
                                  QuorlLinkHSPParameters** out);
int16_t QuorlLinkHSPParametersUpdate(const QuorlInitialWordParameters* word_params,
                                     QuorlHitSavingParameters* hit_params, bool gapped);
int16_t QuorlHitSavingParametersNew(QuorlProgramNumber program,
                                    const QuorlHitSavingOptions* hit_options,
                                    const QuorlScoreBlk* sbp, const QuorlQueryInfo* query_info,
                                    int32_t average_subject_length, QuorlHitSavingParameters** out);
int16_t QuorlHitSavingParametersUpdate(QuorlProgramNumber program, const QuorlScoreBlk* sbp,
                                       const QuorlQueryInfo* query_info,
                                       int32_t average_subject_length,
                                       QuorlHitSavingParameters* params);
// The two cutoffs of sum statistics for one subject of an ungapped search. The contexts to search
// are those of one query.
void CalculateLinkHSPCutoffs(QuorlProgramNumber program, const QuorlQueryInfo* query_info,
                             const QuorlScoreBlk* sbp, QuorlLinkHSPParameters* link_params,
                             const QuorlInitialWordParameters* word_params, int64_t db_length,
                             int32_t subject_length);

// Destructors accept and return null.
QuorlInitialWordParameters* QuorlInitialWordParametersFree(QuorlInitialWordParameters* params);
QuorlExtensionParameters* QuorlExtensionParametersFree(QuorlExtensionParameters* params);
QuorlScoringParameters* QuorlScoringParametersFree(QuorlScoringParameters* params);
QuorlEffectiveLengthsParameters* QuorlEffectiveLengthsParametersFree(
    QuorlEffectiveLengthsParameters* params);
QuorlLinkHSPParameters* QuorlLinkHSPParametersFree(QuorlLinkHSPParameters* params);
QuorlHitSavingParameters* QuorlHitSavingParametersFree(QuorlHitSavingParameters* params);

}  // namespace quorl
