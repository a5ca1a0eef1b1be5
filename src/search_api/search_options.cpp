/*
 * Builds the options of a search for one program and changes them afterwards, one setting at a
 * time. SQuorlOptionsNew fills all parts with the program's defaults; the setters then write into
 * those parts and mostly give 0 or a status. Settings that do not apply to the program are passed
 * over with 0 in several of them, so callers can apply one set of arguments to different programs.
 * The matrix has to be set before a suggested threshold or window is asked for, since both are
 * looked up by it.
 */
#include "search_api/search_options.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <utility>

#include "runtime/errors/error_post.h"
#include "search_api/genetic_codes.h"
#include "search_api/search_messages.h"
#include "search_api/search_summary.h"
#include "search_core/engine/filter_options.h"
#include "search_core/engine/memory.h"
#include "search_core/stats/gapped_params.h"

namespace quorl {

// On failure *out stays null and the reason is added to summary->error, except when out or summary
// is itself null: then there is only the -1.
int16_t SQuorlOptionsNew(const char* program_name, SQuorlOptions** out,
                         Quorl_SummaryReturn* summary) {
  if (!out || !summary) return -1;
  *out = nullptr;
  // Preset because the status of the name lookup is not used: a name that sets no program is
  // recognized by this value.
  QuorlProgramNumber program = kProgramUndefined;
  QuorlProgram2Number(program_name, &program);
  if (program == kProgramUndefined) {
    const std::string text =
        std::string("Program name ") + (program_name ? program_name : "") +
        " is not supported. The supported programs are quorln, quorlp, quorlx, tquorln, tquorlx, "
        "qdomain, rpstquorln\n";
    SQuorlMessageWrite(&summary->error, SEV_ERROR, text.c_str(), nullptr, false);
    return -1;
  }
  auto* options = core_new<SQuorlOptions>();
  options->program = program;
  options->num_cpus = 1;
  const int16_t status = QUORL_InitDefaultOptions(
      program, &options->lookup_options, &options->query_options, &options->word_options,
      &options->ext_options, &options->hit_options, &options->score_options,
      &options->eff_len_options, &options->psi_options, &options->db_options);
  // Some parts may be filled already, so the whole record is freed rather than just dropped.
  if (status != 0) {
    SQuorlOptionsFree(options);
    SQuorlMessageWrite(&summary->error, SEV_ERROR, "Failed to initialize default options\n",
                       nullptr, false);
    return status;
  }
  if (Quorl_SubjectIsTranslated(program) || program == kRpsTquorln) {
    register_genetic_code(options->db_options->genetic_code);
  }
  // Comes after the defaults because it needs query_options and the program. It also records the
  // text in asked_filter, which the defaults above are not handed.
  SQuorlOptionsSetFilterString(options, "T");
  *out = options;
  return 0;
}

// For callers without a summary of their own: the messages are posted here, before the temporary
// summary goes. The result is empty when the options could not be made, so it has to be tested.
OwnedSearchOptions new_search_options(const char* program_name) {
  const Owned<Quorl_SummaryReturn, Quorl_SummaryReturnFree> summary(Quorl_SummaryReturnNew());
  SQuorlOptions* options = nullptr;
  SQuorlOptionsNew(program_name, &options, summary.get());
  SQuorlMessageErrPost(summary->error);
  return OwnedSearchOptions(options);
}

int16_t SQuorlOptionsSetEvalue(SQuorlOptions* options, double evalue) {
  if (!options || !options->hit_options) return -1;
  options->hit_options->expect_value = evalue;
  return 0;
}

int16_t SQuorlOptionsSetWordSize(SQuorlOptions* options, int32_t word_size) {
  if (!options || !options->lookup_options) return -1;
  options->lookup_options->word_size = word_size;
  return 0;
}

// 0 asks for the value suggested for the current matrix, while 11, say, is stored as it is. A
// later change of matrix does not renew a suggested value. A negative threshold gives -2 even for
// nucleotide programs, which otherwise ignore the setting. If there is no suggestion, the old
// threshold stays.
int16_t SQuorlOptionsSetThreshold(SQuorlOptions* options, double threshold) {
  if (!options || !options->lookup_options || !options->score_options) return -1;
  if (threshold < 0) return -2;
  if (compares_nucleotides(options->program)) return 0;
  if (threshold == 0) {
    const int16_t status =
        QUORL_GetSuggestedThreshold(options->program, options->score_options->matrix, &threshold);
    if (status != 0) return status;
  }
  options->lookup_options->threshold = threshold;
  return 0;
}

// Follows the same rules as the threshold: 0 takes the suggestion for program and matrix, below 0
// is refused with -2, and nucleotide programs keep the window they have.
int16_t SQuorlOptionsSetWindowSize(SQuorlOptions* options, int32_t window) {
  if (!options || !options->word_options || !options->score_options) return -1;
  if (window < 0) return -2;
  if (compares_nucleotides(options->program)) return 0;
  if (window == 0) {
    const int16_t status =
        QUORL_GetSuggestedWindowSize(options->program, options->score_options->matrix, &window);
    if (status != 0) return status;
  }
  options->word_options->window = window;
  return 0;
}

int16_t SQuorlOptionsSetDiscMbParams(SQuorlOptions* options, int32_t template_length,
                                     int32_t template_type) {
  if (!options || !options->lookup_options) return -1;
  options->lookup_options->table_kind = eLargeWordNaTable;  // it alone has templates
  options->lookup_options->template_length = template_length;
  options->lookup_options->template_type = template_type;
  return 0;
}

int16_t SQuorlOptionsSetMatrixAndGapCosts(SQuorlOptions* options, const char* matrix,
                                          int32_t gap_open, int32_t gap_extend) {
  if (!options || !matrix || !options->score_options) return -1;
  // Nucleotide searches score by reward and penalty instead. The matrix was tested before this, so
  // null gives -1 here, too.
  if (options->program == kQuorln) return 0;
  const int16_t status = QUORL_FillScoringOptions(options->score_options, options->program, false,
                                                  -1, -1, matrix, gap_open, gap_extend);
  if (status != 0) return status;
  int32_t default_open = 0, default_extend = 0;
  QUORL_GetProteinGapExistenceExtendParams(matrix, &default_open, &default_extend);
  // A negative cost means the matrix's default, each cost for itself: with defaults of 11 and 1, a
  // call with -1 and 2 ends with 11 and 2. This has to follow the fill above, which was given the
  // negative numbers.
  options->score_options->gap_open = gap_open < 0 ? default_open : gap_open;
  options->score_options->gap_extend = gap_extend < 0 ? default_extend : gap_extend;
  return 0;
}

// The signs of reward and penalty are tested before the program, so a wrong pair gives -1 for
// protein programs as well, though they would ignore a right one.
int16_t SQuorlOptionsSetRewardPenaltyAndGapCosts(SQuorlOptions* options, int32_t reward,
                                                 int32_t penalty, int32_t gap_open,
                                                 int32_t gap_extend, bool greedy) {
  if (!options || !options->score_options || reward <= 0 || penalty >= 0) return -1;
  if (options->program != kQuorln) return 0;
  if (gap_open < 0 || gap_extend < 0) {
    // Starting values that the lookup may replace. Only a negative cost takes its default: if 5
    // and 2 remain, a call with -1 and 4 uses 5 and 4. When both costs are given, no lookup is
    // made and it cannot fail the call.
    int32_t default_open = greedy ? 0 : 5, default_extend = greedy ? 0 : 2;
    const int16_t status = QUORL_GetNucleotideGapExistenceExtendParams(
        reward, penalty, &default_open, &default_extend);
    if (status != 0) return status;
    if (gap_open < 0) gap_open = default_open;
    if (gap_extend < 0) gap_extend = default_extend;
  }
  // The penalty goes before the reward here, the reverse of this function's own parameters.
  return QUORL_FillScoringOptions(options->score_options, options->program, greedy, penalty, reward,
                                  nullptr, gap_open, gap_extend);
}

int16_t SQuorlOptionsSetFilterString(SQuorlOptions* options, const char* text) {
  if (!options || !options->query_options) return -1;
  SQuorlFilterOptions* filters = nullptr;
  // Parsed into a separate record first, so that a text that is refused leaves the old filters and
  // both stored texts as they were.
  const int16_t status = QuorlFilteringOptionsFromString(options->program, text, &filters, nullptr);
  if (status != 0) return status;
  QuorlQuerySetUpOptions* query = options->query_options;
  SQuorlFilterOptionsFree(std::exchange(query->filter_options, filters));
  // Each field gets a copy of its own, as each is freed by itself. The old copies go first, so the
  // text passed in must not be one of them.
  for (char** kept : {&query->filter_text, &options->asked_filter}) {
    __sfree(kept);
    *kept = core_text(text);
  }
  return 0;
}

int16_t SQuorlOptionsSetDbGeneticCode(SQuorlOptions* options, int32_t code) {
  if (!options || !options->db_options) return -1;
  // 0 keeps the code that is set. Another code is stored only once it has been registered, so a
  // failure changes nothing in the options.
  if (code == 0) return 0;
  const int16_t status = register_genetic_code(code);
  if (status == 0) options->db_options->genetic_code = code;
  return status;
}

bool SQuorlOptionsGetMaskAtHash(const SQuorlOptions* options) {
  return options && options->query_options &&
         SQuorlFilterOptionsMaskAtHash(options->query_options->filter_options);
}

int16_t SQuorlOptionsSetBelieveQuery(SQuorlOptions* options, bool believe) {
  if (!options) return -1;
  options->believe_query = believe;
  return 0;
}

bool SQuorlOptionsGetBelieveQuery(const SQuorlOptions* options) {
  return options && options->believe_query;
}

// Unlike SQuorlOptionsSetFilterString, this also sets the strands and leaves the filter to the
// core engine's own function. asked_filter is replaced first and keeps the new text even if that
// function fails.
int16_t set_query_filter(SQuorlOptions* options, const char* filter, uint8_t strands) {
  __sfree(&options->asked_filter);
  options->asked_filter = core_text(filter);
  return QUORL_FillQuerySetUpOptions(options->query_options, options->program, filter, strands);
}

void set_nucleotide_scores(SQuorlOptions* options, int32_t reward, int32_t penalty,
                           int32_t gap_open, int32_t gap_extend, bool greedy) {
  const int16_t status = SQuorlOptionsSetRewardPenaltyAndGapCosts(options, reward, penalty,
                                                                  gap_open, gap_extend, greedy);
  // Goes on only when the signs are right but the call still failed, as when no default gap costs
  // are found for the pair. The scores are then handed over directly, with the gap costs as the
  // caller gave them, negative ones included.
  if (status == 0 || reward <= 0 || penalty >= 0) return;
  QUORL_FillScoringOptions(options->score_options, options->program, greedy, penalty, reward,
                           nullptr, gap_open, gap_extend);
}

void set_thread_count(SQuorlOptions* options, int32_t wanted) {
  constexpr int32_t kMostThreads = 1024;
  // 0 or -3 becomes 1, and 5000 becomes 1024.
  options->num_cpus = std::clamp(wanted, 1, kMostThreads);
}

int64_t effective_length(double wanted) {
  // Just below the largest int64_t, about 9.22e18, so the cast cannot overflow. Negative lengths
  // become 0 and fractions are cut off: 1234.9 gives 1234.
  constexpr double kLargestLength = 9e18;
  return static_cast<int64_t>(std::clamp(wanted, 0.0, kLargestLength));
}

void set_effective_lengths(SQuorlOptions* options, double database, double search_space) {
  const int64_t letters = effective_length(database);
  const int64_t space = effective_length(search_space);
  // Tested after the conversion, so -1 and 0.4 count as not given, too. With both at 0 the present
  // settings stay; with one given, the other is passed on as 0.
  if (letters == 0 && space == 0) return;
  QUORL_FillEffectiveLengthsOptions(options->eff_len_options, 0, letters, &space, 1);
}

}  // namespace quorl
