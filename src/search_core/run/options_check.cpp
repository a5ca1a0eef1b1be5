/*
 * Checks the options of a search before it starts, group by group, then the combinations that span
 * two groups. Each check returns 0 or a status, and a refusal passes through refuse(), which
 * writes the message for the user. QUORL_ValidateOptions runs the checks in a fixed order and
 * stops at the first that fails, so the user learns of one problem at a time.
 * PSIQuorlOptionsValidate stands apart and covers the options for building a profile.
 */
#include "search_core/run/options_check.h"

#include <memory>

#include "search_core/engine/memory.h"
#include "search_core/engine/messages.h"
#include "search_core/stats/gapped_params.h"

namespace quorl {
namespace {

constexpr int32_t kPreliminaryStage = 1;  // bit of the stage sets

// The severity shapes only the message. A warning comes with a status like an error does, and ends
// the validation just the same.
int16_t refuse(Quorl_Message** messages, int32_t severity, int16_t status, const char* text) {
  Quorl_MessageWrite(messages, severity, -1, text);
  return status;
}

int16_t check_extension(QuorlProgramNumber program, const QuorlExtensionOptions* ext,
                        Quorl_Message** messages) {
  if (!ext) return kStatusInvalidArgument;
  if (program != kQuorln &&
      (ext->prelim_method == kExtendGreedy || ext->traceback_method == kExtendGreedy)) {
    return refuse(messages, kMessageWarning, kStatusOptionNotForProgram,
                  "Greedy extension only supported for QUORLN");
  }
  // Both sides of the comparison must agree: score-only Smith-Waterman in the first stage goes
  // with the full form in the traceback, and neither is accepted without the other.
  if ((ext->prelim_method == kExtendSmithWaterman) !=
      (ext->traceback_method == kExtendSmithWatermanFull)) {
    return refuse(messages, kMessageWarning, kStatusInvalidOptionValue,
                  "Score-only and traceback Smith-Waterman must both be specified");
  }
  return 0;
}

int16_t check_nucleotide_scores(const QuorlScoringOptions* score, Quorl_Message** messages) {
  const auto warn = [&](const char* text) {
    return refuse(messages, kMessageWarning, kStatusInvalidOptionValue, text);
  };
  if (score->penalty >= 0) return warn("QUORLN penalty must be negative");
  // Without gaps, neither the table of reward and penalty pairs nor the gap costs matter.
  if (!score->gapped) return 0;
  if (!QUORL_CheckRewardPenaltyScores(score->reward, score->penalty)) {
    return warn("QUORLN reward/penalty combination not supported for gapped search");
  }
  // Costs of 0 for both pass here; check_extension_with_scoring then demands greedy extension for
  // them.
  if (score->gap_open > 0 && score->gap_extend == 0) {
    return warn("QUORLN gap extension penalty cannot be 0");
  }
  return 0;
}

int16_t check_gap_costs(const QuorlScoringOptions* score, Quorl_Message** messages) {
  // Called without a block to fill, just for its status: 1 leads to the message about the matrix,
  // 2 to the list of gap costs allowed for it. Other results count as acceptable here.
  const int16_t found = Quorl_KarlinBlkGappedLoadFromTables(nullptr, score->gap_open,
                                                            score->gap_extend, score->matrix);
  if (found != 1 && found != 2) return 0;
  char* text = found == 1
                   ? QUORL_PrintMatrixMessage(score->matrix)
                   : QUORL_PrintAllowedValues(score->matrix, score->gap_open, score->gap_extend);
  // The text is owned by this function and freed after the message is written, so the status is
  // returned separately.
  refuse(messages, kMessageError, kStatusInvalidOptionValue, text);
  __sfree(&text);
  return kStatusInvalidOptionValue;
}

int16_t check_scoring(QuorlProgramNumber program, const QuorlScoringOptions* score,
                      Quorl_Message** messages) {
  if (!score) return kStatusInvalidArgument;
  if (program == kTquorlx && score->gapped) {
    return refuse(messages, kMessageError, kStatusOptionNotForProgram,
                  "Gapped search is not allowed for tquorlx");
  }
  int16_t status = 0;
  // Nucleotide programs are judged by reward and penalty, the others by the tables of their
  // matrix. Ungapped and Qdomain searches skip those tables.
  if (compares_nucleotides(program)) {
    status = check_nucleotide_scores(score, messages);
  } else if (score->gapped && !Quorl_ProgramIsQdomain(program)) {
    status = check_gap_costs(score, messages);
  }
  if (status != 0) return status;
  if (score->out_of_frame && program != kQuorlx && program != kTquorln) {
    return refuse(messages, kMessageWarning, kStatusOptionNotForProgram,
                  "Out-of-frame only permitted for quorlx and tquorln");
  }
  return 0;
}

// The message about a discontiguous template, or null for a good one.
const char* template_fault(const LookupTableOptions* lookup) {
  // A length of 0 means no template, and the other template fields are then ignored. Word size 11
  // with length 18 and type 1 passes; word size 28 with the same template is refused for its word
  // size.
  if (lookup->template_length == 0) return nullptr;
  if (lookup->word_size != 11 && lookup->word_size != 12) {
    return "Invalid discontiguous template parameters: word size must be either 11 or 12";
  }
  if (lookup->template_length != 16 && lookup->template_length != 18 &&
      lookup->template_length != 21) {
    return "Invalid discontiguous template parameters: template length must be 16, 18, or 21";
  }
  if (lookup->template_type < 0 || lookup->template_type > 2) {
    return "Invalid discontiguous template parameters: template type must be 0, 1, or 2";
  }
  return nullptr;
}

int16_t check_lookup(QuorlProgramNumber program, const LookupTableOptions* lookup,
                     Quorl_Message** messages) {
  if (!lookup) return kStatusInvalidArgument;
  const auto invalid = [&](const char* text) {
    return refuse(messages, kMessageError, kStatusInvalidOptionValue, text);
  };
  const auto not_for_program = [&](const char* text) {
    return refuse(messages, kMessageError, kStatusOptionNotForProgram, text);
  };
  if (lookup->pattern && !Quorl_ProgramIsPhiQuorl(program)) {
    return not_for_program("PHI pattern can be specified only for quorlp and quorln");
  }
  // Pattern searches skip the rest, so their word size, threshold and table kind go unchecked.
  if (Quorl_ProgramIsPhiQuorl(program)) return 0;

  const int32_t word_size = lookup->word_size;
  if (program == kQuorln) {
    if (word_size < 1) return invalid("Word-size must be greater than zero");
    if (word_size < 4) {
      return invalid("Word-size must be 4 or greater for nucleotide comparison");
    }
    if (const char* fault = template_fault(lookup)) return invalid(fault);
    // Only templates tie a nucleotide search to one table kind; contiguous words may use others.
    if (lookup->template_length > 0 && lookup->table_kind != eLargeWordNaTable) {
      return invalid("Invalid lookup table type for discontiguous Mega QUORL");
    }
    return 0;
  }

  const bool profile_subjects = Quorl_ProgramIsQdomain(program);
  // These programs may use the compressed alphabet and so words of up to 7 letters; other protein
  // comparisons stop at 5.
  const bool may_compress = program == kQuorlp || program == kQuorlx || program == kTquorln;
  // Searches against profiles need neither a threshold nor a least word size, but the upper limit
  // on words still holds for them.
  if (lookup->threshold <= 0 && !profile_subjects) return invalid("Non-zero threshold required");
  if (word_size < 1 && !profile_subjects) return invalid("Word-size must be greater than zero");
  if (may_compress && word_size > 7) {
    return invalid("Word-size must be less than 8 for a tquorln, quorlp or quorlx search");
  }
  if (!may_compress && word_size > 5) {
    return invalid("Word-size must be less than 6 for protein comparison");
  }
  if (lookup->table_kind == eLargeWordNaTable) {
    return not_for_program("Qgreedy lookup table only supported with quorln");
  }
  if (!may_compress) return 0;
  // With the limit of 7 above, this test and the next tie word size and table together: sizes 6
  // and 7 need the compressed table, and that table takes no other size. Size 6 with another table
  // fails here, size 5 with the compressed table fails below.
  if (word_size > 5 && lookup->table_kind != eCompressedProteinTable) {
    return invalid(
        "Quorlp, Quorlx or Tquorln with word size > 5 requires a compressed alphabet lookup table");
  }
  if (lookup->table_kind == eCompressedProteinTable && word_size != 6 && word_size != 7) {
    return invalid("Compressed alphabet lookup table requires word size 6 or 7");
  }
  return 0;
}

int16_t check_initial_word(QuorlProgramNumber program, const QuorlInitialWordOptions* word,
                           Quorl_Message** messages) {
  if (!word) return kStatusInvalidArgument;
  if (program == kQuorln) {
    // A window of 0 means that a single hit starts an extension, so there is no second hit whose
    // diagonal could differ.
    if (word->off_diagonal_range != 0 && word->window == 0) {
      return refuse(messages, kMessageError, kStatusInvalidOptionValue,
                    "off_diagonal_range is only useful in 2-hit algorithm");
    }
  } else if (!Quorl_ProgramIsPhiQuorl(program) && word->x_dropoff <= 0) {
    return refuse(messages, kMessageError, kStatusInvalidOptionValue,
                  "x_dropoff must be greater than zero");
  }
  return 0;
}

bool filtering_is_valid(const QuorlHSPFilteringOptions* filtering) {
  // Both ends are excluded: 0 and 0.5 are refused, 0.1 passes.
  const auto is_fraction = [](double value) { return value > 0.0 && value < 0.5; };
  const QuorlHSPBestHitOptions* best_hit = filtering->best_hit;
  if (best_hit &&
      !(is_fraction(best_hit->overhang_fraction) && is_fraction(best_hit->score_edge_fraction))) {
    return false;
  }
  if (filtering->culling && filtering->culling->hit_limit < 0) return false;
  // Best-hit filtering and culling may each run in the preliminary stage, but not both. Stage sets
  // 3 and 1 share bit 1 and are refused; sets 2 and 1 pass, and so do 3 and 2, which share only
  // the other bit.
  return !(filtering->best_hit_stages & filtering->culling_stages & kPreliminaryStage);
}

int16_t check_hit_saving(QuorlProgramNumber program, const QuorlHitSavingOptions* hit,
                         Quorl_Message** messages) {
  if (!hit) return kStatusInvalidArgument;
  const auto invalid = [&](const char* text) {
    return refuse(messages, kMessageError, kStatusInvalidOptionValue, text);
  };
  if (hit->hit_list_size < 1) return invalid("No hits are being saved");
  // One positive limit is enough: an expect value of 0 is accepted with a cutoff score of 1 or
  // more.
  if (hit->expect_value <= 0 && hit->score_cutoff < 1) {
    return invalid("expect value or cutoff score must be greater than zero");
  }
  // 0 leaves uneven gap linking off and suits each program.
  if (hit->intron_max != 0 && program != kQuorlx && program != kTquorln && program != kPsiTquorln) {
    return refuse(messages, kMessageError, kStatusOptionNotForProgram,
                  "Uneven gap linking of HSPs is allowed for quorlx, tquorln, and psitquorln only");
  }
  if (hit->culling_limit < 0) return invalid("culling limit must be greater than or equal to zero");
  if (hit->hsp_filtering && !filtering_is_valid(hit->hsp_filtering)) {
    return invalid("HSP Filtering options invalid");
  }
  return 0;
}

int16_t check_extension_with_scoring(QuorlProgramNumber program, const QuorlExtensionOptions* ext,
                                     const QuorlScoringOptions* score, Quorl_Message** messages) {
  if (!ext || !score) return kStatusInvalidArgument;
  const auto warn = [&](const char* text) {
    return refuse(messages, kMessageWarning, kStatusInvalidOptionValue, text);
  };
  // Greedy extension in either of the two stages satisfies this.
  if (program == kQuorln && score->gap_open == 0 && score->gap_extend == 0 &&
      ext->prelim_method != kExtendGreedy && ext->traceback_method != kExtendGreedy) {
    return warn("Greedy extension must be used if gap existence and extension options are zero");
  }
  // The stage that both stand for aligns within one frame.
  if (score->out_of_frame &&
      (ext->composition_mode != 0 || ext->traceback_method == kExtendSmithWaterman)) {
    return warn(
        "Compositional adjustments and Smith-Waterman alignments are not supported for "
        "out-of-frame searches");
  }
  // What follows restricts compositional adjustment only, so a search without it is done here.
  if (ext->composition_mode == 0) return 0;
  // Queries given as a PSSM pass as well, whatever their program.
  if (program != kQuorlp && program != kTquorln && !Quorl_QueryIsPssm(program)) {
    return warn("Compositional adjustments are only supported with quorlp or tquorln");
  }
  if (!score->gapped) {
    return warn("Compositional adjustments are only supported for gapped searches");
  }
  return 0;
}

}  // namespace

// A missing group of options is a failure too, apart from those that a check treats as optional.
// The last check looks at extension and scoring together, so it runs after each has passed by
// itself.
int16_t QUORL_ValidateOptions(QuorlProgramNumber program, const QuorlExtensionOptions* ext,
                              const QuorlScoringOptions* score, const LookupTableOptions* lookup,
                              const QuorlInitialWordOptions* word, const QuorlHitSavingOptions* hit,
                              Quorl_Message** message_out) {
  int16_t status = check_extension(program, ext, message_out);
  if (status == 0) status = check_scoring(program, score, message_out);
  if (status == 0) status = check_lookup(program, lookup, message_out);
  if (status == 0) status = check_initial_word(program, word, message_out);
  if (status == 0) status = check_hit_saving(program, hit, message_out);
  if (status == 0) status = check_extension_with_scoring(program, ext, score, message_out);
  return status;
}

// Failures give a plain 1 here, with a message unless the options themselves are null. A
// pseudocount of 0 is valid, an inclusion threshold of 0 is not.
int16_t PSIQuorlOptionsValidate(const PSIQuorlOptions* options, Quorl_Message** message_out) {
  if (!options) return 1;
  if (options->pseudocount < 0) {
    return refuse(message_out, kMessageError, 1, "Pseudo count must be greater than or equal to 0");
  }
  if (options->inclusion_evalue <= 0) {
    return refuse(message_out, kMessageError, 1, "Inclusion threshold must be greater than 0");
  }
  return 0;
}

}  // namespace quorl
