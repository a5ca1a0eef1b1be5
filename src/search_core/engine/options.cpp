/*
 * Creates, adjusts, copies and frees the option records of a search. The usual path is a New
 * function, which stores a cleared record with the program's defaults, then a Fill function, which
 * lays the caller's values over it. In most Fill arguments 0 means that the present value stays.
 * Some Fill functions also reset fields to suit the program, so fields set by hand should be set
 * after them. Records own their texts, arrays and nested records, and the Free functions return
 * null for the caller to store.
 */
#include "search_core/engine/options.h"

#include <strings.h>

#include <algorithm>
#include <utility>

#include "search_core/engine/filter_options.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/translation.h"

namespace quorl {
namespace {

constexpr int32_t kStandardGeneticCode = 1;
constexpr int32_t kHspsOfUngappedSearch = 400;
constexpr int32_t kNoFrameShifts = 32767;
constexpr int32_t kGreedyWordSize = 28;
constexpr int32_t kNucleotideWordSize = 11;
constexpr int32_t kLongestPlainProteinWord = 5;  // longer words need the compressed alphabet

// Composition-based statistics are the default of position-specific protein searches.
bool adjusts_composition(QuorlProgramNumber program) {
  // Both making and filling the extension options ask this, so the two agree on which programs
  // qualify.
  return Quorl_QueryIsPssm(program) && !Quorl_SubjectIsTranslated(program);
}

// What suits the built-in protein matrices.
struct MatrixSuggestion {
  const char* matrix;
  // Holds for a comparison without translation; QUORL_GetSuggestedThreshold adds to it for
  // translated programs.
  double threshold;
  int32_t window;
};

// An unlisted matrix is no error: it gets the same values as BLOSUM62.
constexpr MatrixSuggestion kOtherMatrix = {"", 11, 40};
constexpr MatrixSuggestion kSuggestions[] = {
    {"BLOSUM62", 11, 40}, {"BLOSUM45", 14, 60}, {"BLOSUM62_20", 100, 40},
    {"BLOSUM80", 12, 25}, {"PAM30", 16, 15},    {"PAM70", 14, 20},
};

const MatrixSuggestion& suggestion_for(const char* matrix) {
  for (const MatrixSuggestion& suggestion : kSuggestions) {
    // Case is ignored but the whole name must match, so blosum62 finds BLOSUM62 and not
    // BLOSUM62_20.
    if (strcasecmp(suggestion.matrix, matrix) == 0) return suggestion;
  }
  return kOtherMatrix;
}

}  // namespace

SQuorlOptions* SQuorlOptionsFree(SQuorlOptions* options) {
  if (!options) return nullptr;
  // Every member may be null here, so a record that was only partly filled can be freed too.
  QuorlQuerySetUpOptionsFree(options->query_options);
  LookupTableOptionsFree(options->lookup_options);
  QuorlInitialWordOptionsFree(options->word_options);
  QuorlScoringOptionsFree(options->score_options);
  QuorlExtensionOptionsFree(options->ext_options);
  QuorlHitSavingOptionsFree(options->hit_options);
  QuorlEffectiveLengthsOptionsFree(options->eff_len_options);
  PSIQuorlOptionsFree(options->psi_options);
  QuorlDatabaseOptionsFree(options->db_options);
  __sfree(&options->asked_filter);
  __sfree(&options);
  return nullptr;
}

int16_t QuorlQuerySetUpOptionsNew(QuorlQuerySetUpOptions** out) {
  if (!out) return kStatusInvalidArgument;
  // The record reaches the caller before its filter options are made, so it can still be freed if
  // that step fails.
  auto* options = *out = core_new<QuorlQuerySetUpOptions>();
  options->genetic_code = kStandardGeneticCode;
  return SQuorlFilterOptionsNew(&options->filter_options, eEmpty);
}

QuorlQuerySetUpOptions* QuorlQuerySetUpOptionsFree(QuorlQuerySetUpOptions* options) {
  if (!options) return nullptr;
  SQuorlFilterOptionsFree(options->filter_options);
  __sfree(&options->filter_text);
  __sfree(&options);
  return nullptr;
}

int16_t QUORL_FillQuerySetUpOptions(QuorlQuerySetUpOptions* options, QuorlProgramNumber program,
                                    const char* filter_string, uint8_t strand) {
  if (!options) return kStatusInvalidArgument;
  // For other programs a requested strand is ignored without an error.
  const bool has_strands =
      program == kQuorln || program == kQuorlx || program == kTquorlx || program == kPhiQuorln;
  if (strand != 0 && has_strands) options->strand = strand;
  // A null string keeps the present filters; any other string replaces them.
  if (!filter_string) return 0;
  __sfree(&options->filter_text);
  // The old settings go first, so none of them mix with the parsed ones. They are gone even when
  // the string turns out to be invalid.
  options->filter_options = SQuorlFilterOptionsFree(options->filter_options);
  return QuorlFilteringOptionsFromString(program, filter_string, &options->filter_options, nullptr);
}

int16_t QuorlInitialWordOptionsNew(QuorlProgramNumber program, QuorlInitialWordOptions** out) {
  if (!out) return kStatusInvalidArgument;
  auto* options = *out = core_new<QuorlInitialWordOptions>();
  const bool nucleotides = compares_nucleotides(program);
  options->trigger_bits = nucleotides ? 25.0 : 22.0;
  options->window = nucleotides ? 0 : 40;
  options->x_dropoff = nucleotides ? 20.0 : 7.0;
  options->program = program;
  return 0;
}

QuorlInitialWordOptions* QuorlInitialWordOptionsFree(QuorlInitialWordOptions* options) {
  __sfree(&options);
  return nullptr;
}

int16_t QUORL_FillInitialWordOptions(QuorlInitialWordOptions* options, QuorlProgramNumber,
                                     int32_t window, double x_dropoff) {
  if (!options) return kStatusInvalidArgument;
  // Since 0 keeps the default, this function cannot set a window of 0. Larger requests are cut to
  // kWidestWindow instead of being refused.
  if (window != 0) options->window = std::min(window, kWidestWindow);
  if (x_dropoff != 0) options->x_dropoff = x_dropoff;
  return 0;
}

int16_t QuorlExtensionOptionsNew(QuorlProgramNumber program, QuorlExtensionOptions** out,
                                 bool gapped) {
  if (!out) return kStatusInvalidArgument;
  auto* options = *out = core_new<QuorlExtensionOptions>();
  const bool nucleotides = compares_nucleotides(program);
  options->gap_xdrop = nucleotides ? 30.0 : 15.0;
  options->gap_xdrop_final = nucleotides ? 100.0 : 25.0;
  // An ungapped search starts without composition adjustment, whatever the program.
  options->composition_mode = gapped && adjusts_composition(program);
  options->program = program;
  return 0;
}

QuorlExtensionOptions* QuorlExtensionOptionsFree(QuorlExtensionOptions* options) {
  __sfree(&options);
  return nullptr;
}

int16_t QUORL_FillExtensionOptions(QuorlExtensionOptions* options, QuorlProgramNumber program,
                                   bool greedy, double xdrop, double xdrop_final) {
  if (!options) return kStatusInvalidArgument;
  // Nucleotide programs get both drop-offs reset, so values from an earlier call do not survive.
  // Other programs keep theirs, along with the extension methods already set.
  if (compares_nucleotides(program)) {
    options->gap_xdrop = 30.0;
    options->gap_xdrop_final = 100.0;
    options->prelim_method = options->traceback_method =
        greedy ? kExtendGreedy : kExtendDynamicProgramming;
  }
  if (adjusts_composition(program)) options->composition_mode = 1;
  if (xdrop != 0) options->gap_xdrop = xdrop;
  // An explicit final drop-off is taken as it is, even below the preliminary one. Otherwise the
  // final value is raised where needed: a nucleotide xdrop of 120 gives 120, while 40 leaves the
  // default of 100.
  options->gap_xdrop_final =
      xdrop_final != 0 ? xdrop_final : std::max(options->gap_xdrop_final, xdrop);
  return 0;
}

int16_t QuorlScoringOptionsNew(QuorlProgramNumber program, QuorlScoringOptions** out) {
  if (!out) return kStatusInvalidArgument;
  auto* options = *out = core_new<QuorlScoringOptions>();
  if (compares_nucleotides(program)) {
    options->reward = 1;
    options->penalty = -3;
    options->gap_open = 5;
    options->gap_extend = 2;
  } else {
    // A copy on the heap, because the record frees this text when it is replaced or released.
    options->matrix = core_text("BLOSUM62");
    options->gap_open = 11;
    options->gap_extend = 1;
    options->frame_shift_penalty = kNoFrameShifts;
  }
  // QUORL_InitDefaultOptions passes this flag on to the extension and hit-saving defaults.
  options->gapped = program != kTquorlx;
  options->program = program;
  return 0;
}

QuorlScoringOptions* QuorlScoringOptionsFree(QuorlScoringOptions* options) {
  if (!options) return nullptr;
  __sfree(&options->matrix);
  __sfree(&options->matrix_dir);
  __sfree(&options);
  return nullptr;
}

int16_t QUORL_FillScoringOptions(QuorlScoringOptions* options, QuorlProgramNumber program,
                                 bool greedy, int32_t penalty, int32_t reward, const char* matrix,
                                 int32_t gap_open, int32_t gap_extend) {
  if (!options) return kStatusInvalidArgument;
  if (compares_nucleotides(program)) {
    // Clamped before the narrowing: 40000 becomes 32767, where a bare cast would wrap to -25536.
    const auto in_range = [](int32_t score) {
      return static_cast<int16_t>(std::clamp<int32_t>(score, INT16_MIN, INT16_MAX));
    };
    if (penalty != 0) options->penalty = in_range(penalty);
    if (reward != 0) options->reward = in_range(reward);
    // Greedy extension starts from gap costs of 0. The costs are reset here before the caller's
    // own are applied, so the order matters.
    options->gap_open = greedy ? 0 : 5;
    options->gap_extend = greedy ? 0 : 2;
  } else {
    QuorlScoringOptionsSetMatrix(options, matrix);
  }
  // 0 is a real gap cost, so here a negative value means unset: -1 keeps the default and 0
  // replaces it.
  if (gap_open >= 0) options->gap_open = gap_open;
  if (gap_extend >= 0) options->gap_extend = gap_extend;
  options->program = program;
  return 0;
}

int16_t QuorlScoringOptionsSetMatrix(QuorlScoringOptions* options, const char* name) {
  // A null name keeps the present matrix and counts as success.
  if (!name) return 0;
  char* upper = QUORL_StrToUpper(name);  // `name` may be the text that is replaced
  __sfree(&options->matrix);
  options->matrix = upper;
  return 0;
}

// The flat copy first shares both texts with the original; they are then replaced by copies, or
// freeing both records would release the same memory twice. A new owned pointer in the record
// needs the same treatment here.
int16_t QuorlScoringOptionsDup(QuorlScoringOptions** out, const QuorlScoringOptions* options) {
  if (!out || !options) return kStatusInvalidArgument;
  *out = core_copy(options, 1);
  (*out)->matrix = core_text(options->matrix);
  (*out)->matrix_dir = core_text(options->matrix_dir);
  return 0;
}

int16_t QuorlEffectiveLengthsOptionsNew(QuorlEffectiveLengthsOptions** out) {
  if (!out) return kStatusInvalidArgument;
  *out = core_new<QuorlEffectiveLengthsOptions>();
  return 0;
}

QuorlEffectiveLengthsOptions* QuorlEffectiveLengthsOptionsFree(
    QuorlEffectiveLengthsOptions* options) {
  // The array is freed first, as it can only be reached through the record.
  if (options) __sfree(&options->search_spaces);
  __sfree(&options);
  return nullptr;
}

int16_t QUORL_FillEffectiveLengthsOptions(QuorlEffectiveLengthsOptions* options,
                                          int32_t sequence_count, int64_t total_length,
                                          const int64_t* search_spaces, int32_t count) {
  if (!options) return kStatusInvalidArgument;
  // The array only grows. With 6 spaces stored, a count of 2 overwrites the first two and leaves
  // the other four and the stored count unchanged.
  if (count > options->search_space_count) {
    // The added room is not cleared, but the copy below fills all `count` entries. The stored
    // count changes only after this call, so if it throws, array and count still match.
    options->search_spaces = core_resize(options->search_spaces, count);
    options->search_space_count = count;
  }
  if (count > 0) std::copy_n(search_spaces, count, options->search_spaces);
  options->db_sequence_count = sequence_count;
  options->db_total_length = total_length;
  return 0;
}

// One nonzero space is enough. A fresh record has a null array and a count of 0, which makes an
// empty range and the answer false.
bool QuorlEffectiveLengthsOptions_IsSearchSpaceSet(const QuorlEffectiveLengthsOptions* options) {
  return options &&
         std::any_of(options->search_spaces, options->search_spaces + options->search_space_count,
                     [](int64_t space) { return space != 0; });
}

int16_t LookupTableOptionsNew(QuorlProgramNumber program, LookupTableOptions** out) {
  if (!out) return kStatusInvalidArgument;
  auto* options = *out = core_new<LookupTableOptions>();
  options->program = program;
  // The protein table with words of 3 is the starting point, and the cases below change only what
  // differs. A case that sets no threshold leaves it at 0 from the allocation.
  options->table_kind = eProteinTable;
  options->word_size = 3;
  switch (program) {
    case kQuorln:
      // Table kind and word size belong together: this default is the same pair that
      // QUORL_FillLookupTableOptions picks for a greedy table.
      options->table_kind = eLargeWordNaTable;
      options->word_size = kGreedyWordSize;
      break;
    case kPhiQuorlp:
      options->table_kind = eProteinPatternTable;
      options->word_size = 0;
      break;
    case kPhiQuorln:
      options->table_kind = eNaPatternTable;
      options->word_size = 0;
      break;
    case kQdomain:
      options->table_kind = eProfileDbTable;
      options->threshold = 11.0;
      break;
    case kRpsTquorln:
      options->table_kind = eProfileDbTable;
      options->threshold = 13.0;
      break;
    case kQuorlp:
      options->threshold = 11.0;
      break;
    case kQuorlx:
      options->threshold = 12.0;
      break;
    case kTquorln:
    case kTquorlx:
      options->threshold = 13.0;
      break;
    default:  // position-specific queries: the caller sets the threshold
      break;
  }
  return 0;
}

LookupTableOptions* LookupTableOptionsFree(LookupTableOptions* options) {
  if (options) __sfree(&options->pattern);
  __sfree(&options);
  return nullptr;
}

int16_t QUORL_FillLookupTableOptions(LookupTableOptions* options, QuorlProgramNumber program,
                                     bool greedy_table, double threshold, int32_t word_size) {
  if (!options) return kStatusInvalidArgument;
  // Sets kind and word size together, 28 for the greedy table and 11 for the standard one. An
  // explicit word size further down replaces the size but not the kind.
  if (program == kQuorln) {
    options->table_kind = greedy_table ? eLargeWordNaTable : eStandardNaTable;
    options->word_size = greedy_table ? kGreedyWordSize : kNucleotideWordSize;
  } else {
    options->table_kind = eProteinTable;
  }
  // 0 keeps the default, so a negative value is the way to ask for a threshold of 0.
  if (threshold != 0) options->threshold = std::max(threshold, 0.0);
  // Must follow the branch above, which has just set the plain protein table for these programs as
  // well.
  if (Quorl_ProgramIsQdomain(program)) options->table_kind = eProfileDbTable;
  if (word_size != 0) {
    options->word_size = std::min(word_size, kLongestWord);
    const bool may_compress = program == kQuorlp || program == kQuorlx || program == kTquorln;
    // For kQuorlp a word size of 5 keeps the plain table and 6 switches to the compressed one.
    // This comes last so that no earlier choice of kind overrides it.
    if (may_compress && word_size > kLongestPlainProteinWord) {
      options->table_kind = eCompressedProteinTable;
    }
  }
  return 0;
}

int16_t QUORL_GetSuggestedThreshold(QuorlProgramNumber program, const char* matrix,
                                    double* threshold) {
  // Success without a result: the caller's variable is left as it was, so it needs a value
  // beforehand.
  if (program == kQuorln) return 0;
  if (!matrix) return kStatusInvalidArgument;
  *threshold = suggestion_for(matrix).threshold;
  // With BLOSUM62 the base of 11 becomes 13 for a translated subject and 12 for a translated query
  // alone. The subject is tested first, so a program that translates both adds 2, not 3. The
  // results match the defaults in LookupTableOptionsNew.
  if (Quorl_SubjectIsTranslated(program)) {
    *threshold += 2;
  } else if (Quorl_QueryIsTranslated(program)) {
    *threshold += 1;
  }
  return 0;
}

int16_t QUORL_GetSuggestedWindowSize(QuorlProgramNumber program, const char* matrix,
                                     int32_t* window) {
  // As with the threshold, the output stays untouched here. Translation makes no difference to the
  // window, which depends on the matrix alone.
  if (program == kQuorln) return 0;
  if (!matrix) return kStatusInvalidArgument;
  *window = suggestion_for(matrix).window;
  return 0;
}

int16_t QuorlHitSavingOptionsNew(QuorlProgramNumber program, QuorlHitSavingOptions** out,
                                 bool gapped) {
  if (!out) return kStatusInvalidArgument;
  auto* options = *out = core_new<QuorlHitSavingOptions>();
  options->expect_value = 10.0;
  options->hit_list_size = 500;
  // On for every ungapped search and for gapped ones with a translated side; kRpsTquorln is the
  // exception in both cases.
  options->sum_statistics =
      program != kRpsTquorln &&
      (!gapped || Quorl_QueryIsTranslated(program) || Quorl_SubjectIsTranslated(program));
  options->program = program;
  return 0;
}

QuorlHitSavingOptions* QuorlHitSavingOptionsFree(QuorlHitSavingOptions* options) {
  if (options) QuorlHSPFilteringOptionsFree(options->hsp_filtering);
  __sfree(&options);
  return nullptr;
}

int16_t QUORL_FillHitSavingOptions(QuorlHitSavingOptions* options, double expect,
                                   int32_t hit_list_size, bool gapped, int32_t culling_limit,
                                   int32_t min_diag_separation) {
  if (!options) return kStatusInvalidArgument;
  if (hit_list_size != 0) options->hit_list_size = hit_list_size;
  if (expect != 0) options->expect_value = expect;
  if (min_diag_separation != 0) options->min_diag_separation = min_diag_separation;
  // An ungapped search gets its limit and sum statistics whatever was set before. A gapped one
  // keeps both fields, so this function never turns sum statistics off.
  if (!gapped) {
    options->hsps_per_subject = kHspsOfUngappedSearch;
    options->sum_statistics = true;
  }
  // Taken over even when 0, unlike the values above, so each call replaces the earlier limit.
  options->culling_limit = culling_limit;
  // Drops filters attached earlier and leaves null, so best-hit or culling filters have to be
  // added after this call.
  options->hsp_filtering = QuorlHSPFilteringOptionsFree(options->hsp_filtering);
  return 0;
}

int16_t PSIQuorlOptionsNew(PSIQuorlOptions** out) {
  if (!out) return kStatusInvalidArgument;
  auto* options = *out = core_new<PSIQuorlOptions>();
  options->inclusion_evalue = 0.002;
  options->best_alignment_only = true;
  options->scaling_factor = kPSSM_NoProfscanScaling;
  return 0;
}

PSIQuorlOptions* PSIQuorlOptionsFree(PSIQuorlOptions* options) {
  __sfree(&options);
  return nullptr;
}

int16_t QuorlDatabaseOptionsNew(QuorlDatabaseOptions** out) {
  if (!out) return kStatusInvalidArgument;
  *out = core_new<QuorlDatabaseOptions>();
  (*out)->genetic_code = kStandardGeneticCode;
  return 0;
}

QuorlDatabaseOptions* QuorlDatabaseOptionsFree(QuorlDatabaseOptions* options) {
  __sfree(&options);
  return nullptr;
}

int16_t QUORL_InitDefaultOptions(QuorlProgramNumber program, LookupTableOptions** lookup,
                                 QuorlQuerySetUpOptions** query_setup,
                                 QuorlInitialWordOptions** word, QuorlExtensionOptions** ext,
                                 QuorlHitSavingOptions** hit, QuorlScoringOptions** score,
                                 QuorlEffectiveLengthsOptions** eff_len, PSIQuorlOptions** psi,
                                 QuorlDatabaseOptions** db) {
  // The first failure stops the chain, and records already made stay with the caller. Outputs of
  // later steps are not written, so the caller's pointers should start as null if all are to be
  // freed afterwards.
  int16_t status = LookupTableOptionsNew(program, lookup);
  if (status == 0) status = QuorlQuerySetUpOptionsNew(query_setup);
  if (status == 0) status = QuorlInitialWordOptionsNew(program, word);
  if (status == 0) status = QuorlScoringOptionsNew(program, score);
  // Scoring options must exist by now, since their gapped flag decides the defaults here and in
  // the next step. For kTquorlx it is false, which turns sum statistics on.
  if (status == 0) status = QuorlExtensionOptionsNew(program, ext, (*score)->gapped);
  if (status == 0) status = QuorlHitSavingOptionsNew(program, hit, (*score)->gapped);
  if (status == 0) status = QuorlEffectiveLengthsOptionsNew(eff_len);
  if (status == 0) status = PSIQuorlOptionsNew(psi);
  if (status == 0) status = QuorlDatabaseOptionsNew(db);
  return status;
}

QuorlHSPBestHitOptions* QuorlHSPBestHitOptionsNew(double overhang, double score_edge) {
  auto* options = core_new<QuorlHSPBestHitOptions>();
  *options = {overhang, score_edge};
  return options;
}

QuorlHSPBestHitOptions* QuorlHSPBestHitOptionsFree(QuorlHSPBestHitOptions* options) {
  __sfree(&options);
  return nullptr;
}

QuorlHSPCullingOptions* QuorlHSPCullingOptionsNew(int32_t max_hits) {
  auto* options = core_new<QuorlHSPCullingOptions>();
  options->hit_limit = max_hits;
  return options;
}

QuorlHSPCullingOptions* QuorlHSPCullingOptionsFree(QuorlHSPCullingOptions* options) {
  __sfree(&options);
  return nullptr;
}

QuorlHSPFilteringOptions* QuorlHSPFilteringOptionsNew() {
  // Starts with no filter at all; the two Add functions attach them.
  return core_new<QuorlHSPFilteringOptions>();
}

QuorlHSPFilteringOptions* QuorlHSPFilteringOptionsFree(QuorlHSPFilteringOptions* options) {
  if (!options) return nullptr;
  // Either filter may be absent, as both free functions accept null.
  QuorlHSPBestHitOptionsFree(options->best_hit);
  QuorlHSPCullingOptionsFree(options->culling);
  __sfree(&options);
  return nullptr;
}

int16_t QuorlHSPFilteringOptions_AddBestHit(QuorlHSPFilteringOptions* filtering,
                                            QuorlHSPBestHitOptions** best_hit, int32_t stage) {
  // On failure nothing is taken, and the caller still owns what it passed.
  if (!filtering || !best_hit || !*best_hit) return 1;
  QuorlHSPBestHitOptionsFree(filtering->best_hit);
  // Ownership moves: the caller's pointer becomes null, so the filter is not freed twice. A filter
  // attached before has just been released.
  filtering->best_hit = std::exchange(*best_hit, nullptr);
  filtering->best_hit_stages = stage;
  return 0;
}

int16_t QuorlHSPFilteringOptions_AddCulling(QuorlHSPFilteringOptions* filtering,
                                            QuorlHSPCullingOptions** culling, int32_t stage) {
  if (!filtering || !culling || !*culling) return 1;
  // Replaces only an earlier culling filter. A best-hit filter stays, so one record can hold both,
  // each with its own stages.
  QuorlHSPCullingOptionsFree(filtering->culling);
  filtering->culling = std::exchange(*culling, nullptr);
  filtering->culling_stages = stage;
  return 0;
}

}  // namespace quorl
