/*
 * Builds, copies and frees the option record of a search. QUORLOptionNewEx sets what the programs
 * share and then what depends on the program; QUORLOptionSetGapParams can fit costs, window and
 * threshold to a matrix afterwards. The record owns its strings, which QUORLOptionDelete frees, so
 * a new name is stored as a copy. The expectation limit is kept twice: as the caller asked for it,
 * and as the search uses it, which may be looser.
 */
#include "legacy_engine/core/options.h"

#include <algorithm>
#include <array>

#include "legacy_engine/core/program_names.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr int32_t kNoDecline = 32767;  // pairs are never left unaligned

void set_nucleotide_defaults(QUORL_OptionsBlk* options, bool greedy) {
  options->match_score = 1;
  options->mismatch_score = -3;
  options->final_xdrop = greedy ? 50.0 : 100.0;
  options->gap_trigger_bits = 25.0;
  options->strands = 3;
  options->greedy = greedy;
  if (greedy) {
    options->word_length = 28;
    options->ungapped_cutoff_s = 28;  // a word of matches
    options->ungapped_xdrop = 10.0;
    options->gapped_xdrop = 20.0;
  } else {
    options->word_length = 11;
    options->cull_block = 20;
    options->gap_open_cost = 5;
    options->gap_extend_cost = 2;
    options->ungapped_xdrop = 20.0;
    options->gapped_xdrop = 30.0;
  }
}

struct ProgramDefaults {
  int32_t word_threshold;
  double ungapped_evalue;
};
// Indexed by program number, so the rows must keep the order of those numbers.
constexpr std::array<ProgramDefaults, 7> kProgramDefaults = {{
    {0, 0.0},      // unknown
    {0, 0.05},     // quorln
    {11, 1e-300},  // quorlp
    {12, 1.0},     // quorlx
    {13, 1.0},     // tquorln
    {13, 1e-300},  // tquorlx
    {13, 1.0},     // psitquorln
}};

void set_protein_defaults(QUORL_OptionsBlk* options, uint8_t program) {
  options->matrix_name = Qel_StringSave("BLOSUM62");
  options->word_length = 3;
  options->two_hit_only = true;
  options->two_hit_window = 40;
  options->ungapped_xdrop_first = 7.0;
  options->ungapped_xdrop = 7.0;
  options->gap_open_cost = 11;
  options->gap_extend_cost = 1;
  options->gapped_xdrop = 15.0;
  options->final_xdrop = 25.0;
  options->gap_trigger_bits = 22.0;

  if (translates_query(program)) {
    options->query_gencode = 1;
    options->strands = 3;
  }
  if (translates_subject(program)) options->subject_gencode = 1;
  // For a gapped search this turns on what QUORLOptionNewEx has just set to false.
  if (translates_query(program) || translates_subject(program)) options->use_sum_statistics = true;
  if (program == kLegacyTquorlx) {
    // Cleared before the test below, so this program keeps the linking values 0.5 and 0.5 instead
    // of 0.1 and 1.0.
    options->gapped = false;
    options->gap_open_cost = options->gap_extend_cost = 0;
    options->gapped_xdrop = options->final_xdrop = 0.0;
    options->max_hsps_per_subject = 100;
  }
  if (options->gapped) {
    options->link_decay = 0.1;
    options->link_small_gap_weight = 1.0;
  }
}

struct MatrixCosts {
  const char* matrix;
  int32_t open, extend;
  int32_t window, threshold;  // 0: as they are
};
constexpr std::array<MatrixCosts, 9> kMatrixCosts = {{
    {"BLOSUM62", 11, 1, 40, 11},
    {"BLOSUM45", 14, 2, 60, 14},
    {"BLOSUM50", 13, 2, 0, 0},
    {"PAM250", 14, 2, 0, 0},
    {"BLOSUM62_20", 100, 10, 0, 100},
    {"BLOSUM90", 10, 1, 0, 0},
    {"BLOSUM80", 10, 1, 25, 12},
    {"PAM30", 9, 1, 15, 16},
    {"PAM70", 10, 1, 20, 14},
}};

const MatrixCosts* costs_of(const char* matrix) {
  for (const MatrixCosts& costs : kMatrixCosts) {
    if (Qel_StringICmp(costs.matrix, matrix) == 0) return &costs;
  }
  return nullptr;
}

void set_matrix_name(QUORL_OptionsBlk* options, const char* matrix) {
  char* name = Qel_StringSave(matrix);  // first: it may be the options' own
  Qel_MemFree(options->matrix_name);
  options->matrix_name = name;
}

}  // namespace

QUORL_OptionsBlk* QUORLOptionNew(const char* program, bool gapped) {
  return QUORLOptionNewEx(program, gapped, false);
}

QUORL_OptionsBlk* QUORLOptionNewEx(const char* program, bool gapped, bool greedy) {
  auto* options = new_record<QUORL_OptionsBlk>();
  options->program = Qel_StringSave(program);
  options->query_to = -1;
  options->expect_value = 10.0;
  options->max_subjects = 500;
  options->cull_keep = 100;
  options->sort_restriction = true;
  options->decline_cost = kNoDecline;
  options->gapped = gapped;
  options->use_sum_statistics = !gapped;
  options->max_hsps_per_subject = gapped ? 0 : 400;
  options->link_decay = 0.5;
  options->link_small_gap_weight = 0.5;
  options->link_window = 40;

  // Comes after the shared defaults, because set_protein_defaults reads `gapped` and overwrites
  // some of them. `greedy` has an effect on nucleotide searches only.
  const uint8_t number = QuorlGetProgramNumber(program);
  options->word_threshold = kProgramDefaults[number].word_threshold;
  options->ungapped_evalue = kProgramDefaults[number].ungapped_evalue;
  if (number == kLegacyQuorln) {
    set_nucleotide_defaults(options, greedy);
  } else {
    set_protein_defaults(options, number);
  }
  return options;
}

QUORL_OptionsBlk* QUORLOptionCopy(const QUORL_OptionsBlk& options) {
  auto* copy = new_record<QUORL_OptionsBlk>();
  *copy = options;
  // The assignment copied only the pointers. Without strings of its own the copy would share them,
  // and deleting both records would free them twice.
  for (char** text : {&copy->matrix_name, &copy->program, &copy->filter_spec, &copy->kx_file}) {
    *text = Qel_StringSave(*text);
  }
  return copy;
}

QUORL_OptionsBlk* QUORLOptionDelete(QUORL_OptionsBlk* options) {
  if (!options) return nullptr;
  Qel_MemFree(options->matrix_name);
  Qel_MemFree(options->program);
  Qel_MemFree(options->filter_spec);
  Qel_MemFree(options->kx_file);
  Qel_MemFree(options);
  return nullptr;
}

void set_reported_evalue(QUORL_OptionsBlk* options, double evalue) {
  // With the usual limit nothing is lost that a usual search finds. But short words of nucleotides
  // have so many weak hits that to align those would take most of the time.
  constexpr double kUsual = 10, kShortWords = 0.1;
  const bool is_quorln = QuorlGetProgramNumber(options->program) == kLegacyQuorln;
  // Asked for 0.001, a gapped quorln search that isn't greedy works with 0.1 and the others with
  // 10; asked for 50, they all work with 50. Values of 0 or less pass unchanged.
  const double strictest = is_quorln && options->gapped && !options->greedy ? kShortWords : kUsual;
  options->user_expect_value = evalue;
  options->expect_value = evalue > 0 ? std::max(evalue, strictest) : evalue;
}

double reported_evalue(const QUORL_OptionsBlk& options) {
  // Falls back to the search's limit when no positive one was asked for.
  return options.user_expect_value > 0 ? options.user_expect_value : options.expect_value;
}

// A value of 3 gives "D;S;" and 0 an empty string; higher bits are ignored.
std::string QuorlConstructFilterString(int32_t filter_bits) {
  std::string text;
  if (filter_bits & 1) text += "D;";
  if (filter_bits & 2) text += "S;";
  return text;
}

int16_t QUORLOptionSetGapParams(QUORL_OptionsBlk* options, const char* matrix, int32_t open,
                                int32_t extend) {
  if (!options || !matrix) return -1;
  const MatrixCosts* costs = costs_of(matrix);
  const uint8_t program = QuorlGetProgramNumber(options->program);
  if (program == kLegacyQuorln) {
    // The costs depend on greedy mode alone: `open` and `extend` are ignored, and the matrix name
    // is stored only when the table doesn't have it.
    options->gap_open_cost = options->greedy ? 0 : 5;
    options->gap_extend_cost = options->greedy ? 0 : 2;
    if (!costs) set_matrix_name(options, matrix);
    return 0;
  }
  if (costs) {
    options->gap_open_cost = costs->open;
    options->gap_extend_cost = costs->extend;
    if (costs->window) options->two_hit_window = costs->window;
    // Translations have more words to look at. A threshold that the matrix would have, too, stays.
    const int32_t raised = translates_subject(program) ? 2 : translates_query(program) ? 1 : 0;
    // With BLOSUM45 a program that translates the subject goes from 13 to 14 + 2 = 16. With
    // BLOSUM80 one that translates only the query and has 12 stays at 12 and doesn't go to 13.
    if (costs->threshold && costs->threshold != options->word_threshold) {
      options->word_threshold = costs->threshold + raised;
    }
  }
  // Given costs win over those of the matrix; 0 leaves what is there.
  if (open) options->gap_open_cost = open;
  if (extend) options->gap_extend_cost = extend;
  set_matrix_name(options, matrix);
  // -1 tells of an unknown matrix, but its name and the given costs are in the options by now.
  return costs ? 0 : -1;
}

}  // namespace quorl
