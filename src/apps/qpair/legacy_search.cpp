/*
 * Runs the same kind of comparison through the legacy engine. Main_old checks the program name,
 * loads the sequences, builds the engine's options and opens the report before it searches, so an
 * output that can't be opened costs no search. The search takes whole sequences, or locations when
 * a range was given. The options point into the loaded input and the report points to the options,
 * so the input is declared first and destroyed last.
 */
#include "apps/qpair/legacy_search.h"

#include <algorithm>
#include <memory>
#include <string_view>

#include "apps/qpair/pair_arguments.h"
#include "apps/qpair/pair_input.h"
#include "legacy_engine/core/messages.h"
#include "legacy_engine/core/options.h"
#include "legacy_engine/core/program_names.h"
#include "legacy_engine/front/option_text.h"
#include "legacy_engine/front/two_sequences.h"
#include "legacy_engine/report/legacy_report.h"
#include "objects/alignment.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "search_api/report/report_text.h"
#include "search_api/search_options.h"

namespace quorl {

namespace {

// Names must match in full and in lower case: "QUORLN" isn't found.
bool is_known(std::string_view program) {
  constexpr std::string_view kPrograms[] = {"quorln", "quorlp", "quorlx", "tquorln", "tquorlx"};
  return std::ranges::find(kPrograms, program) != std::end(kPrograms);
}

// Starts from the engine's defaults for the program and overwrites them with what the user chose.
// Several options have a value, 0 or -1, that leaves the default alone.
OwnedOptions search_options(const PairInput& input) {
  OwnedOptions options(
      QUORLOptionNewEx(text(kArgProgram), integer(kArgGapped), integer(kArgGreedy)));
  // Only a pointer: the input keeps the mask and has to outlive the options.
  options->lowercase_mask = input.lower_case.get();
  if (real(kArgSearchSpace) != 0) options->search_space_override = real(kArgSearchSpace);
  // The options own their filter string, so the default one is freed before a new one takes its
  // place.
  Qel_MemFree(options->filter_spec);
  options->filter_spec = Qel_StringSave(text(kArgFilter));
  set_reported_evalue(options.get(), real(kArgEvalue));
  if (QuorlGetProgramNumber(text(kArgProgram)) == kLegacyQuorln) {
    options->mismatch_score = limited<int16_t>(integer(kArgMismatch));
    options->match_score = limited<int16_t>(integer(kArgMatch));
  }
  options->db_length_override = effective_length(real(kArgDbLength));
  if (integer(kArgXdrop) != 0) options->gapped_xdrop = integer(kArgXdrop);
  if (integer(kArgWordSize) != 0) options->word_length = limited<int16_t>(integer(kArgWordSize));
  // Needs the final word length and match score, so it follows both. With -W 28 and -r 1 the
  // cutoff is 28 * 1 = 28.
  if (options->greedy) options->ungapped_cutoff_s = options->word_length * options->match_score;
  // The gap costs of the user are written after this call so that they win over what it sets for
  // the matrix. With -G 11 -E -1 the opening cost becomes 11 and the extension cost stays as it is
  // here.
  QUORLOptionSetGapParams(options.get(), text(kArgMatrix), 0, 0);
  if (integer(kArgGapOpen) != -1) options->gap_open_cost = integer(kArgGapOpen);
  if (integer(kArgGapExtend) != -1) options->gap_extend_cost = integer(kArgGapExtend);
  options->strands = uint8_t(integer(kArgStrand));
  if (integer(kArgLongestIntron) > 0) options->max_intron = integer(kArgLongestIntron);
  return options;
}

}  // namespace

int16_t Main_old() {
  const char* program = text(kArgProgram);
  if (!is_known(program)) {
    return stop("Program name must be quorln, quorlp, quorlx, tquorln or tquorlx\n");
  }
  bool first_is_nucleotide = false, second_is_nucleotide = false;
  QuorlGetTypes(program, &first_is_nucleotide, &second_is_nucleotide);
  PairInput input;
  if (!QPAIR_GetSequences(first_is_nucleotide, second_is_nucleotide, &input)) return 1;
  const OwnedOptions options = search_options(input);

  LegacyReport report({.program = program,
                       .options = options.get(),
                       .view = integer(kArgTabular) ? kViewTabularComments : kViewPairwise,
                       .alignments = 1,
                       .html = integer(kArgHtml) != 0,
                       .believe_query = believes_ids()});
  if (!report.open(text(kArgOutput), text(kArgAsnOutput))) return 1;

  std::unique_ptr<QuorlOtherReturns> returns;
  QuorlErrorList errors;
  SeqAlign* found = nullptr;
  // A range on either sequence is enough to go by location; the sequence without one then gets a
  // location that covers all of it.
  if (text(kArgFirstRange) || text(kArgSecondRange)) {
    if (!QPAIR_MakeSeqLoc(options->strands, &input)) return 1;
    found = QuorlTwoSequencesByLoc(input.first_part.get(), input.second_part.get(), program,
                                   options.get(), &returns, &errors);
  } else {
    found = QuorlTwoSequences(input.first, input.second, program, options.get(), &returns, &errors);
  }
  // Takes the alignments before the test below, so they are freed if that returns early.
  const Owned<SeqAlign, SeqAlignSetFree> aligns(found);
  QuorlErrorPrint(errors);
  // Missing returns, not missing alignments, mark a search that failed; finding nothing is a
  // normal result that still gets a report.
  if (!returns) return stop("The sequences can't be compared with these options");

  if (report.is_text()) {
    report.begin_lines();
    AcknowledgeQuorlQuery(input.first, 70, report.file(), believes_ids(), integer(kArgHtml));
  }
  report.add({.query = input.first,
              .aligns = aligns.get(),
              .masks = returns->masks,
              .returns = returns.get()});
  report.print_statistics(*returns);
  // close() comes first in the test so that it runs even when there were errors, and while the
  // alignments and returns still exist: the report was declared before them and is destroyed after
  // them.
  return report.close() && !has_errors(errors) ? 0 : 1;
}

}  // namespace quorl
