/*
 * Turns the values of a filled-in form into a complete set of search options, in layers whose
 * order decides who wins. Defaults for the kind of search come first, then the form's values, with
 * scores of a greedy search derived in between, and then the option text. The numbers of subjects,
 * descriptions and alignments are settled after that, and the filter text is put together last. A
 * failure at any layer gives an empty result, and the options made so far are released with their
 * owner.
 */
#include "legacy_engine/front/wizard.h"

#include <algorithm>
#include <array>
#include <span>
#include <string_view>

#include "legacy_engine/core/program_names.h"
#include "legacy_engine/filter/vector_screen.h"
#include "legacy_engine/front/option_text.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr int32_t kUsualNumber = 100;       // of descriptions and of alignments
constexpr int32_t kVectorSubjects = 1000;   // kept when a query is screened for vectors
constexpr size_t kLongestFilter = 10240;    // characters
constexpr double kUsualInclusion = 0.002;   // e-value
constexpr int16_t kShortestGreedyWord = 8;  // letters
constexpr int32_t kUsualGreedyWindow = 40;  // of two hits

// An empty wish leaves the option as it is, which lets the layers be laid over each other. The
// value is cast to the option's own type, without a range check.
template <class Value, class Option>
void take(const std::optional<Value>& wish, Option* option) {
  if (wish) *option = static_cast<Option>(*wish);
}

// The option owns its text, so the old one is freed and a copy put in. `text` must not lie in the
// memory that is being freed.
void set_text(const std::string& text, char** option) {
  Qel_MemFree(*option);
  *option = Qel_StringSave(text.c_str());
}

// Pairs of numbers for alignments with at least so many identical letters.
struct IdentityRow {
  float identity;  // percent
  int32_t first, second;
};
// Rows go from high to low identity, because the first one that is not above the wanted identity
// is taken: 90 percent gives 1 and -2 from the row of 85.
constexpr std::array<IdentityRow, 5> kScores = {  // match, mismatch
    {{95, 1, -3}, {85, 1, -2}, {80, 2, -3}, {75, 4, -5}, {60, 2, -2}}};
constexpr std::array<IdentityRow, 4> kGapCosts = {  // open, extend
    {{85, 4, 1}, {80, 5, 2}, {75, 7, 2}, {60, 3, 1}}};

// Null below the last row, so that 50 percent, or the 0 of an unknown identity, leaves the options
// alone.
const IdentityRow* row_for(std::span<const IdentityRow> rows, float identity) {
  const auto row = std::ranges::find_if(
      rows, [identity](const IdentityRow& r) { return identity >= r.identity; });
  return row == rows.end() ? nullptr : &*row;
}

// Relies on word length and identity having been taken from the form already. Gap costs of the
// form are taken after it and so replace those set here.
void set_greedy_options(const QUORL_WizardOptionsBlk& wishes, QUORL_OptionsBlk* options) {
  take(wishes.template_type, &options->template_type);
  take(wishes.template_length, &options->template_length);
  options->greedy_output_kind = wishes.greedy_output_kind.value_or(kGreedyTraceback);

  constexpr float kUnknownIdentity = 85;
  const float identity = options->min_identity;
  // An unknown identity is scored as 85 percent, 1 and -2. The gap costs further down are looked
  // up with the plain 0 instead and then find no row.
  if (const IdentityRow* row = row_for(kScores, identity == 0 ? kUnknownIdentity : identity)) {
    options->match_score = static_cast<int16_t>(row->first);
    options->mismatch_score = static_cast<int16_t>(row->second);
  }
  // Taken a second time, because the table has just written over the scores that the form asked
  // for.
  take(wishes.match_score, &options->match_score);
  take(wishes.mismatch_score, &options->mismatch_score);
  const bool has_template =
      options->template_length > 0 && (options->word_length == 11 || options->word_length == 12);
  const IdentityRow* costs = row_for(kGapCosts, identity);
  // The limit of 90 matters although the table has none: 88 percent gets 4 and 1, while 92 would
  // find the same row but keeps its costs.
  if (has_template && costs && identity < 90) {
    options->gap_open_cost = costs->first;
    options->gap_extend_cost = costs->second;
  }
  if (wishes.greedy_two_hits) options->two_hit_window = kUsualGreedyWindow;
  options->word_length = std::max(options->word_length, kShortestGreedyWord);
  // The score of one exact word, 11 letters at 2 each giving 22. Word length and match score must
  // both be final by now.
  options->ungapped_cutoff_s = options->word_length * options->match_score;
}

void set_options(const QUORL_WizardOptionsBlk& wishes, QUORL_OptionsBlk* options) {
  take(wishes.expect_value, &options->expect_value);
  take(wishes.cutoff_s, &options->cutoff_s);
  take(wishes.pseudocount, &options->pseudocount);
  take(wishes.compo_flag, &options->compo_flag);
  take(wishes.match_score, &options->match_score);
  take(wishes.mismatch_score, &options->mismatch_score);
  take(wishes.frame_shift_alignment, &options->frame_shift_alignment);
  take(wishes.word_length, &options->word_length);
  take(wishes.word_threshold, &options->word_threshold);
  take(wishes.wizard_threshold, &options->wizard_threshold);
  take(wishes.two_hit_window, &options->two_hit_window);
  take(wishes.strands, &options->strands);
  take(wishes.cull_keep, &options->cull_keep);
  if (!options->greedy) take(wishes.cull_block, &options->cull_block);
  take(wishes.oid_from, &options->oid_from);
  take(wishes.oid_to, &options->oid_to);
  take(wishes.db_length_override, &options->db_length_override);
  take(wishes.search_space_override, &options->search_space_override);
  take(wishes.keep_db_size, &options->keep_db_size);
  take(wishes.min_identity, &options->min_identity);
  if (options->greedy) set_greedy_options(wishes, options);

  // A default that already turns this on can't be turned off by the form.
  if (!options->cull) take(wishes.cull, &options->cull);
  take(wishes.gap_open_cost, &options->gap_open_cost);
  take(wishes.gap_extend_cost, &options->gap_extend_cost);
  take(wishes.query_gencode, &options->query_gencode);
  take(wishes.subject_gencode, &options->subject_gencode);
  if (options->composition_mode == 0) take(wishes.composition_mode, &options->composition_mode);
  take(wishes.query_from, &options->query_from);
  take(wishes.query_to, &options->query_to);

  if (!wishes.matrix_name.empty()) set_text(wishes.matrix_name, &options->matrix_name);
  options->wizard_buffer = wishes.wizard_buffer;
  options->wizard_string = wishes.wizard_string;
  options->kx_numbers = wishes.kx_numbers;
  options->lowercase_mask = wishes.lowercase_mask;
}

// The subjects to keep, and of how many the report tells.
struct Numbers {
  std::optional<int32_t> subjects;
  int32_t descriptions, alignments;  // -1: not known yet

  // An unknown number becomes the limit itself: with a limit of 50, -1 and 200 both turn into 50.
  void limit(int32_t most) {
    subjects = most;
    for (int32_t* number : {&descriptions, &alignments}) {
      if (*number < 0 || *number > most) *number = most;
    }
  }
  void add(const OptionTextExtras& given) {
    for (const auto& [number, value] :
         {std::pair(&descriptions, given.descriptions), std::pair(&alignments, given.alignments)}) {
      if (value < 0) continue;
      *number = value;
      // The option text may go beyond the limit of the form. After a limit of 50, a text with 200
      // descriptions leaves 50 alignments and keeps 200 subjects.
      subjects = std::max(descriptions, alignments);
    }
  }
  void complete() {
    // Missing numbers follow the subjects but stay at 100 or below. If only 20 alignments are
    // known from the text, 20 subjects are kept and 20 descriptions shown.
    const int32_t usual = std::min(subjects.value_or(kUsualNumber), kUsualNumber);
    for (int32_t* number : {&descriptions, &alignments}) {
      if (*number < 0) *number = usual;
    }
    if (!subjects) subjects = std::max(descriptions, alignments);
  }
};

// False when the text would be too long.
bool complete_filter(const std::string& extra, QUORL_OptionsBlk* options) {
  const bool is_nucleotide_search = QuorlGetProgramNumber(options->program) == kLegacyQuorln;
  std::string filter;
  if (options->filter_spec) {
    // Works on a copy, since set_text frees the old filter. "T" with the extra "R" becomes "D;R"
    // for a nucleotide search and "S;R" for others.
    filter = options->filter_spec;
    if (filter == "T") filter = is_nucleotide_search ? "D" : "S";
    filter += ";";
  }
  filter += extra;
  if (filter.size() > kLongestFilter) return false;
  if (!filter.empty()) set_text(filter, &options->filter_spec);
  return true;
}

}  // namespace

OwnedOptions QUORL_Wizard(const char* program, const char* search_kind,
                          const QUORL_WizardOptionsBlk& wishes, int32_t* descriptions,
                          int32_t* alignments, std::string* error) {
  const auto fail = [error](const char* reason) {
    // A null reason keeps the message that the option parser has already written.
    if (error && reason) *error = reason;
    return OwnedOptions();
  };
  if (wishes.expect_value && wishes.cutoff_s) {
    return fail("can't specify both expect_value and cutoff_s");
  }
  const std::string_view kind = search_kind ? search_kind : "";
  const bool gapped = wishes.gapped.value_or(true);
  const bool screens_vectors = kind == "velnar";
  OwnedOptions options = screens_vectors
                             ? ZELPHQuorlOptionNew()
                             : OwnedOptions(QUORLOptionNewEx(
                                   program, gapped, Qel_StringICmp(search_kind, "qgreedy") == 0));
  // The form can turn gaps off, but can't turn them on where the defaults of the search have none.
  options->gapped = options->gapped && gapped;
  options->profile_db_search = kind == "qdomain";
  set_options(wishes, options.get());
  if (kind == "psi") {
    options->inclusion_evalue = wishes.inclusion_evalue.value_or(kUsualInclusion);
    options->composition_mode = wishes.composition_mode.value_or(1);
  }

  Numbers numbers{{}, descriptions ? *descriptions : -1, alignments ? *alignments : -1};
  if (wishes.max_subjects) numbers.limit(*wishes.max_subjects);
  if (!wishes.option_string.empty()) {
    OptionTextExtras given;
    if (!parse_quorl_options(options.get(), wishes.option_string, error, &given)) {
      return fail(nullptr);
    }
    numbers.add(given);
  }
  numbers.complete();
  // Vector screening keeps its own number of subjects, whatever was asked for; the numbers shown
  // still follow the form and the text.
  options->max_subjects = screens_vectors ? kVectorSubjects : *numbers.subjects;
  if (descriptions) *descriptions = numbers.descriptions;
  if (alignments) *alignments = numbers.alignments;
  // Comes after the option text, so that the extra filter is added to whatever filter the options
  // hold by then.
  if (!complete_filter(wishes.filter_extra, options.get())) {
    return fail("internal error: buffer too small");
  }
  return options;
}

}  // namespace quorl
