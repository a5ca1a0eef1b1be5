// What the user asked for, before any statistics are known. Scores are in bits here; the records
// of stats/parameters.h hold the raw scores derived from them.
#pragma once

#include <cstdint>

#include "search_core/engine/program_kind.h"

namespace quorl {

struct SQuorlFilterOptions;  // engine/filter_options.h

// Status codes of the engine; 0 is success.
inline constexpr int16_t kStatusOutOfMemory = 50;
inline constexpr int16_t kStatusInvalidArgument = 75;
inline constexpr int16_t kStatusNoIdealStatistics = 100;
inline constexpr int16_t kStatusCompositionNotSupported = 101;
inline constexpr int16_t kStatusNoValidContext = 102;
inline constexpr int16_t kStatusInterrupted = 103;
inline constexpr int16_t kStatusDamagedProfiles = 104;
inline constexpr int16_t kStatusOptionNotForProgram = 201;
inline constexpr int16_t kStatusInvalidOptionValue = 202;

// The longest word and the widest window of the two-hit method. No piece of a sequence that is
// searched at once is as long, and sums with larger numbers would wrap around.
inline constexpr int32_t kLongestWord = 1 << 24;
inline constexpr int32_t kWidestWindow = 1 << 24;

struct QuorlQuerySetUpOptions {
  SQuorlFilterOptions* filter_options;  // owned
  char* filter_text;                    // owned
  uint8_t strand;                       // 1 top, 2 bottom, 3 both, 0 not set
  int32_t genetic_code;                 // of the query
};

struct QuorlInitialWordOptions {
  double trigger_bits;         // ungapped score that triggers a gapped extension
  int32_t window;              // of the two-hit method; 0 for the one-hit method
  int32_t off_diagonal_range;  // how far from its diagonal a second hit may lie
  double x_dropoff;            // bits
  QuorlProgramNumber program;
};

// Preliminary and traceback methods of the gapped extension.
enum : int32_t {
  kExtendDynamicProgramming = 0,
  kExtendGreedy = 1,
  kExtendSmithWaterman = 2,      // score only; as traceback method: the best alignment
  kExtendSmithWatermanFull = 3,  // traceback only: all alignments above the cutoff
};

struct QuorlExtensionOptions {
  double gap_xdrop;          // bits
  double gap_xdrop_final;    // bits, in the traceback
  int32_t prelim_method;     // kExtend...
  int32_t traceback_method;  // kExtend...
  int32_t composition_mode;  // composition-based statistics; 0 off
  int32_t unified_p_values;  // composition mode only: combine p-values
  QuorlProgramNumber program;
};

struct QuorlScoringOptions {
  char* matrix;      // name in upper case, owned; null for nucleotides
  char* matrix_dir;  // owned
  int16_t reward;    // of a nucleotide match
  int16_t penalty;   // of a nucleotide mismatch, negative
  bool gapped;
  int32_t gap_open;
  int32_t gap_extend;
  bool out_of_frame;  // alignments of translated sequences may change their frame
  int32_t frame_shift_penalty;
  QuorlProgramNumber program;
};

struct QuorlEffectiveLengthsOptions {
  int64_t db_total_length;    // 0: the database's
  int32_t db_sequence_count;  // 0: the database's
  int32_t search_space_count;
  int64_t* search_spaces;  // owned: one for all contexts or one a context; 0: computed
};

// Kinds of word tables, by the table that is made (lookup/).
enum ELookupKind : int32_t {
  eLargeWordNaTable = 0,        // QuorlQGLookupTable
  eSmallNaTable = 1,            // QuorlSmallNaLookupTable
  eStandardNaTable = 2,         // QuorlNaLookupTable
  eProteinTable = 3,            // QuorlAaLookupTable
  eCompressedProteinTable = 4,  // QuorlCompressedAaLookupTable
  eProteinPatternTable = 5,     // SPHIPatternSearchBlk
  eNaPatternTable = 6,          // SPHIPatternSearchBlk
  eProfileDbTable = 7,          // RPSLookupTable
  eIndexedDbTable = 8,          // none: seeds come from `indexed_db_callback`
};

struct LookupTableOptions {
  double threshold;    // lowest score of a neighbouring word
  int32_t table_kind;  // ELookupKind
  int32_t word_size;
  int32_t template_length;  // of discontiguous words; 0 for contiguous ones
  int32_t template_type;
  char* pattern;  // of a pattern-hit search, owned
  QuorlProgramNumber program;
};

struct QuorlHSPBestHitOptions {
  double overhang_fraction;
  double score_edge_fraction;
};

struct QuorlHSPCullingOptions {
  int32_t hit_limit;
};

// Post-processing of the hits; bit 0 of a stage set is the preliminary search.
struct QuorlHSPFilteringOptions {
  QuorlHSPBestHitOptions* best_hit;  // owned, or null
  int32_t best_hit_stages;
  QuorlHSPCullingOptions* culling;  // owned, or null
  int32_t culling_stages;
};

struct QuorlHitSavingOptions {
  double expect_value;
  int32_t score_cutoff;      // 0: from the expect value
  double identity_percent;   // HSPs below it are dropped, unless rescored by composition
  int32_t hit_list_size;     // subjects kept for each query
  int32_t hsps_per_subject;  // 0: no limit
  int32_t total_hsp_limit;   // over all subjects; 0: none
  int32_t culling_limit;
  bool sum_statistics;          // link HSPs
  int32_t intron_max;           // longest intron between linked HSPs, in nucleotides
  int32_t length_min;           // shorter HSPs are dropped
  int32_t min_diag_separation;  // a contained HSP farther off stays; 0: containment alone decides
  QuorlProgramNumber program;
  QuorlHSPFilteringOptions* hsp_filtering;  // owned, or null
};

inline constexpr double kPSSM_NoProfscanScaling = 1.0;

struct PSIQuorlOptions {
  int32_t pseudocount;
  double inclusion_evalue;
  bool best_alignment_only;
  bool compatibility_mode;
  double scaling_factor;
  int32_t ignore_unaligned_positions;
};

struct QuorlDatabaseOptions {
  int32_t genetic_code;  // of translated subjects
};

// All options of a search.
struct SQuorlOptions {
  QuorlProgramNumber program;
  QuorlQuerySetUpOptions* query_options;  // owned, like all records here
  LookupTableOptions* lookup_options;
  QuorlInitialWordOptions* word_options;
  QuorlScoringOptions* score_options;
  QuorlExtensionOptions* ext_options;
  QuorlHitSavingOptions* hit_options;
  QuorlEffectiveLengthsOptions* eff_len_options;
  PSIQuorlOptions* psi_options;
  QuorlDatabaseOptions* db_options;
  char* asked_filter;  // the filter in the user's words, for reports
  int32_t num_cpus;
  bool believe_query;  // definition lines of queries begin with an identifier
};

SQuorlOptions* SQuorlOptionsFree(SQuorlOptions* options);  // accepts and returns null

// Constructors with the program's defaults; kStatusInvalidArgument without `out`.
int16_t QuorlQuerySetUpOptionsNew(QuorlQuerySetUpOptions** out);
int16_t QuorlInitialWordOptionsNew(QuorlProgramNumber program, QuorlInitialWordOptions** out);
int16_t QuorlExtensionOptionsNew(QuorlProgramNumber program, QuorlExtensionOptions** out,
                                 bool gapped);
int16_t QuorlScoringOptionsNew(QuorlProgramNumber program, QuorlScoringOptions** out);
int16_t QuorlEffectiveLengthsOptionsNew(QuorlEffectiveLengthsOptions** out);
int16_t LookupTableOptionsNew(QuorlProgramNumber program, LookupTableOptions** out);
int16_t QuorlHitSavingOptionsNew(QuorlProgramNumber program, QuorlHitSavingOptions** out,
                                 bool gapped);
int16_t PSIQuorlOptionsNew(PSIQuorlOptions** out);
int16_t QuorlDatabaseOptionsNew(QuorlDatabaseOptions** out);
int16_t QUORL_InitDefaultOptions(QuorlProgramNumber program, LookupTableOptions** lookup,
                                 QuorlQuerySetUpOptions** query_setup,
                                 QuorlInitialWordOptions** word, QuorlExtensionOptions** ext,
                                 QuorlHitSavingOptions** hit, QuorlScoringOptions** score,
                                 QuorlEffectiveLengthsOptions** eff_len, PSIQuorlOptions** psi,
                                 QuorlDatabaseOptions** db);

// Destructors accept and return null.
QuorlQuerySetUpOptions* QuorlQuerySetUpOptionsFree(QuorlQuerySetUpOptions* options);
QuorlInitialWordOptions* QuorlInitialWordOptionsFree(QuorlInitialWordOptions* options);
QuorlExtensionOptions* QuorlExtensionOptionsFree(QuorlExtensionOptions* options);
QuorlScoringOptions* QuorlScoringOptionsFree(QuorlScoringOptions* options);
QuorlEffectiveLengthsOptions* QuorlEffectiveLengthsOptionsFree(
    QuorlEffectiveLengthsOptions* options);
LookupTableOptions* LookupTableOptionsFree(LookupTableOptions* options);
QuorlHitSavingOptions* QuorlHitSavingOptionsFree(QuorlHitSavingOptions* options);
PSIQuorlOptions* PSIQuorlOptionsFree(PSIQuorlOptions* options);
QuorlDatabaseOptions* QuorlDatabaseOptionsFree(QuorlDatabaseOptions* options);

// Overrides, as a command line gives them: 0 or null keeps the default unless said otherwise.
int16_t QUORL_FillQuerySetUpOptions(QuorlQuerySetUpOptions* options, QuorlProgramNumber program,
                                    const char* filter_string, uint8_t strand);
int16_t QUORL_FillInitialWordOptions(QuorlInitialWordOptions* options, QuorlProgramNumber program,
                                     int32_t window, double x_dropoff);
int16_t QUORL_FillExtensionOptions(QuorlExtensionOptions* options, QuorlProgramNumber program,
                                   bool greedy, double xdrop, double xdrop_final);
// Gap costs that are not negative replace the current ones, 0 included.
int16_t QUORL_FillScoringOptions(QuorlScoringOptions* options, QuorlProgramNumber program,
                                 bool greedy, int32_t penalty, int32_t reward, const char* matrix,
                                 int32_t gap_open, int32_t gap_extend);
int16_t QuorlScoringOptionsSetMatrix(QuorlScoringOptions* options, const char* name);
int16_t QuorlScoringOptionsDup(QuorlScoringOptions** out, const QuorlScoringOptions* options);
int16_t QUORL_FillEffectiveLengthsOptions(QuorlEffectiveLengthsOptions* options,
                                          int32_t sequence_count, int64_t total_length,
                                          const int64_t* search_spaces, int32_t count);
bool QuorlEffectiveLengthsOptions_IsSearchSpaceSet(const QuorlEffectiveLengthsOptions* options);
// A negative threshold sets 0.
int16_t QUORL_FillLookupTableOptions(LookupTableOptions* options, QuorlProgramNumber program,
                                     bool greedy_table, double threshold, int32_t word_size);
int16_t QUORL_FillHitSavingOptions(QuorlHitSavingOptions* options, double expect,
                                   int32_t hit_list_size, bool gapped, int32_t culling_limit,
                                   int32_t min_diag_separation);

int16_t QUORL_GetSuggestedThreshold(QuorlProgramNumber program, const char* matrix,
                                    double* threshold);
int16_t QUORL_GetSuggestedWindowSize(QuorlProgramNumber program, const char* matrix,
                                     int32_t* window);

QuorlHSPBestHitOptions* QuorlHSPBestHitOptionsNew(double overhang, double score_edge);
QuorlHSPBestHitOptions* QuorlHSPBestHitOptionsFree(QuorlHSPBestHitOptions* options);
QuorlHSPCullingOptions* QuorlHSPCullingOptionsNew(int32_t max_hits);
QuorlHSPCullingOptions* QuorlHSPCullingOptionsFree(QuorlHSPCullingOptions* options);
QuorlHSPFilteringOptions* QuorlHSPFilteringOptionsNew();
QuorlHSPFilteringOptions* QuorlHSPFilteringOptionsFree(QuorlHSPFilteringOptions* options);
// These take the record over and clear the caller's pointer; 1 when something is missing.
int16_t QuorlHSPFilteringOptions_AddBestHit(QuorlHSPFilteringOptions* filtering,
                                            QuorlHSPBestHitOptions** best_hit, int32_t stage);
int16_t QuorlHSPFilteringOptions_AddCulling(QuorlHSPFilteringOptions* filtering,
                                            QuorlHSPCullingOptions** culling, int32_t stage);

}  // namespace quorl
