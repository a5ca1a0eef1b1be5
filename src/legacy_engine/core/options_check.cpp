// Whether a search can be made with the options that a front end has put together.
#include "legacy_engine/core/options.h"
#include "legacy_engine/core/program_names.h"
#include "legacy_engine/stats/gapped_costs.h"

namespace quorl {

namespace {

// The checks give the text of the first rule that fails, null when all hold. A status other than 0
// tells that the gap costs have no statistics; that has its own messages.

const char* check_protein_search(const QUORL_OptionsBlk& options, uint8_t program, int16_t* status,
                                 QuorlErrorList* errors) {
  // This check serves every program but quorln, the translated ones too, since their words are
  // made of amino acids; hence the short lengths.
  if (options.word_length != 2 && options.word_length != 3) return "Valid wordsize range is 2 to 3";
  if (options.word_threshold <= 0) return "non-zero threshold required";
  // Match and mismatch scores belong to nucleotide searches. Here the scores come from a matrix,
  // so both have to be left at 0.
  if (options.mismatch_score != 0 || options.match_score != 0) {
    return "penalty or reward can only be non-zero for quorln";
  }
  // Without gaps there are no gap costs to judge, so the status stays 0 as QUORLOptionValidateEx
  // set it.
  if (!options.gapped) return nullptr;
  if (program == kLegacyTquorlx) return "gapped calculations not available with tquorlx";
  *status = QuorlKarlinBlkGappedCalcEx(nullptr, options.gap_open_cost, options.gap_extend_cost,
                                       options.decline_cost, options.matrix_name, errors);
  return nullptr;
}

const char* check_nucleotide_search(const QUORL_OptionsBlk& options, int16_t* status,
                                    QuorlErrorList* errors) {
  if (options.mismatch_score >= 0) return "QUORLN penalty must be negative";
  // A greedy search accepts gap costs of 0 and 0, but a cost for opening alone, such as 5 and 0,
  // fails. Without greedy extension it is the other way round: 0 and 0 fail further down, while 5
  // and 0 go on to the statistics.
  if (options.greedy) {
    if (options.word_length < 8) return "Wordsize must be 8 or greater";
    if (options.gap_open_cost > 0 && options.gap_extend_cost == 0) {
      return "Gap extension penalty must be non-zero if gap open penalty specified";
    }
  } else if (options.word_length < 7) {
    return "Wordsize must be 7 or greater";
  }
  if (options.word_threshold != 0) return "non-zero threshold not permitted with quorln";
  if (options.two_passes || options.first_pass_bits != 0.0) {
    return "two-passes not available for quorln";
  }
  if (!options.gapped) return nullptr;
  if (!options.greedy && options.gap_open_cost == 0 && options.gap_extend_cost == 0) {
    return "Greedy extension must be used if gap existence and extension options are zero";
  }
  // The computed blocks are thrown away. The call is made for its status and its messages, which
  // tell whether these gap costs go with the match and mismatch scores.
  Quorl_KarlinBlk gapped{}, ungapped{};
  bool round_down = false;
  *status = QuorlKarlinBlkNuclGappedCalc(&gapped, options.gap_open_cost, options.gap_extend_cost,
                                         options.match_score, options.mismatch_score, &ungapped,
                                         &round_down, errors);
  return nullptr;
}

const char* check_combinations(const QUORL_OptionsBlk& options, uint8_t program) {
  if (!options.gapped) {
    if (options.pattern_search) return "PHI-QUORL cannot use ungapped alignments";
    if (options.composition_mode != 0) {
      return "parameter adjustment not supported with ungapped alignments";
    }
    if (options.local_optimal) {
      return "locally optimal alignments not supported with ungapped alignments";
    }
  }
  if (options.checkpoint_file && program != kLegacyPsitquorln) {
    return "-R option is available only for psitquorln";
  }
  if (options.greedy && options.template_length > 0) {
    if (options.template_length != 16 && options.template_length != 18 &&
        options.template_length != 21) {
      return "Only discontiguous template lengths 16, 18 and 21 are supported";
    }
    if (options.word_length != 11 && options.word_length != 12) {
      return "Only discontiguous word sizes 11 and 12 are supported";
    }
    if (options.template_type > 2) {
      return "Allowed discontiguous word types are: 0 - coding, 1 - maximal, 2 - two templates";
    }
  }
  if (options.query_count > 0 && program != kLegacyQuorln && program != kLegacyTquorln) {
    return "Query concatenation can only be used with quorln and tquorln";
  }
  return nullptr;
}

// Stops at the first rule that fails, so the rules give one text at most, though the gap cost
// calculation may have put messages of its own into `errors` by then.
const char* first_failure(const QUORL_OptionsBlk& options, uint8_t program, int16_t* status,
                          QuorlErrorList* errors) {
  if (options.max_subjects < 1) return "No hits are being saved";
  // A raw cutoff stands in for the e-value: an e-value of 0 passes with a cutoff of 50 and fails
  // with a cutoff of 0.
  if (options.expect_value <= 0.0 && options.cutoff_s == 0) {
    return "expect value must be greater than zero";
  }
  if (options.word_length < 1) return "wordsize must be non-zero";
  const bool is_nucleotide_search = program == kLegacyQuorln;
  if (const char* failure = is_nucleotide_search
                                ? check_nucleotide_search(options, status, errors)
                                : check_protein_search(options, program, status, errors)) {
    return failure;
  }
  if (is_nucleotide_search && options.gapped && *status == 0) return nullptr;
  return check_combinations(options, program);
}

}  // namespace

// A failed rule gives 1 whatever the status is, and its text goes into `errors`. With no failed
// rule the status of the gap costs is handed on, so a result other than 0 need not come from a
// rule. The options are read without a test for null.
int16_t QUORLOptionValidateEx(const QUORL_OptionsBlk* options, const char* program,
                              QuorlErrorList* errors) {
  int16_t status = 0;
  const char* failure = first_failure(*options, QuorlGetProgramNumber(program), &status, errors);
  if (!failure) return status;
  QuorlConstructErrorMessage("QUORLOptionValidateEx", failure, kQuorlWarning, errors);
  return 1;
}

// Takes over the options: the caller must go on with the returned pointer, as the old one is
// dangling after a failure. Messages are printed in either case, since they live in a list apart
// from the options.
QUORL_OptionsBlk* QUORLOptionValidate(QUORL_OptionsBlk* options, const char* program) {
  QuorlErrorList errors;
  if (QUORLOptionValidateEx(options, program, &errors) != 0) options = QUORLOptionDelete(options);
  QuorlErrorPrint(errors);
  return options;
}

}  // namespace quorl
