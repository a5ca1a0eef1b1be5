/*
 * Compares two sequences and prints one report, from options to exit status. Main_new first turns
 * the command line into settings, then loads both sequences and cuts out the parts to compare,
 * which needs the strand from the settings. Masks for the first sequence go into the search. The
 * alignments found are written as ASN.1 when that was asked for, and then go to the text report,
 * which uses them up. Results that C-style calls hand back as raw pointers get an owner before
 * their status is tested, so early returns free them too.
 */
#include "apps/qpair/core_search.h"

#include <string>

#include "apps/qpair/pair_arguments.h"
#include "apps/qpair/pair_input.h"
#include "objects/alignment.h"
#include "runtime/asn/stream.h"
#include "runtime/record.h"
#include "search_api/genetic_codes.h"
#include "search_api/hit_alignments.h"
#include "search_api/mask_locations.h"
#include "search_api/pair_search.h"
#include "search_api/program_names.h"
#include "search_api/program_start.h"
#include "search_api/query_filters.h"
#include "search_api/report/report_driver.h"
#include "search_api/search_messages.h"
#include "search_api/search_options.h"
#include "search_api/search_summary.h"

namespace quorl {

namespace {

// False after a message when there is no such search.
bool Qpair_SummaryOptionsSet(uint8_t program, QUORL_SummaryOptions* settings) {
  // Programs are numbered on from kPairUndecided, so 0 would yield kPairUndecided itself and is
  // refused along with numbers past kPairTquorlx.
  settings->program = kPairUndecided + program;
  if (program == 0 || settings->program > kPairTquorlx) {
    stop("Program_number (" + std::to_string(program) +
         ") not valid in Qpair_SummaryOptionsSet: the program is quorlp, quorln, quorlx, tquorln "
         "or tquorlx");
    return false;
  }
  settings->hint = kUsualWords;
  settings->expect = evalue_limit(myargs[kArgEvalue]);
  // The three nucleotide settings are filled in for quorln alone; for the other programs these
  // fields stay as they came in.
  if (settings->program == kPairQuorln) {
    settings->mismatch = integer(kArgMismatch);
    settings->match = integer(kArgMatch);
    settings->greedy = integer(kArgGreedy);
  }
  // The values that ask for a default, -1 for the gap costs and 0 for word size and X dropoff, are
  // handed on unchanged. Main_old tests for them itself.
  settings->gap_open = integer(kArgGapOpen);
  settings->gap_extend = integer(kArgGapExtend);
  settings->strand = uint8_t(integer(kArgStrand));
  settings->word_size = integer(kArgWordSize);
  settings->matrix = text(kArgMatrix);
  settings->filter = text(kArgFilter);
  settings->xdrop = integer(kArgXdrop);
  // tquorlx is ungapped whatever -g says.
  settings->gapped = settings->program != kPairTquorlx && integer(kArgGapped);
  settings->db_length = real(kArgDbLength);
  return true;
}

// Lower-case letters and repeats of the first sequence. 0, or a status with messages.
int16_t find_masks(PairInput& input, ValNode** masks_out, Quorl_SummaryReturn* summary) {
  // release() moves the lower-case locations out of the input into this list, so input.lower_case
  // is null afterwards and the list alone frees them.
  ListBuilder<Quorl_ValNodeMaskListFree> masks;
  if (input.lower_case) masks.add(0, input.lower_case.release());
  ValNode* repeats = nullptr;
  const int16_t status = Quorl_FindRepeatFilterSeqLoc(input.first_part.get(), text(kArgFilter),
                                                      &repeats, &summary->error);
  // Appended before the status is looked at, so that repeats found ahead of a failure still belong
  // to the list that the caller frees.
  masks.append(repeats);
  *masks_out = masks.release();
  return summary->error ? status : int16_t(0);
}

bool write_alignments(const SeqAlign* aligns) {
  AsnIo* out = AsnIoOpen(text(kArgAsnOutput), "w");
  if (!out) {
    stop(std::string("quorl: Unable to open output file ") + text(kArgAsnOutput) + "\n");
    return false;
  }
  // The failed flag is read last because flushing can be what sets it. The stream is closed
  // whichever test fails.
  const bool written = GenericSeqAlignSetAsnWrite(aligns, out) && AsnIoFlush(out) && !out->failed;
  AsnIoClose(out);
  return written;
}

// Takes the alignments out of their array.
bool print_report(const QUORL_SummaryOptions& settings, const SeqLoc* query,
                  SQuorlSeqalignArray* aligns, const ValNode* masks,
                  const Quorl_SummaryReturn* summary) {
  SQuorlOptions* options = nullptr;
  QuorlFormattingInfo* report = nullptr;
  const int32_t view = integer(kArgTabular) ? kViewTabularComments : kViewPairwise;
  const int16_t status =
      QuorlFormattingInfoNewBasic(view, settings, query, text(kArgOutput), &options, &report);
  // Owns the options from here on, also when the status below is bad. They are destroyed after the
  // return expression has run, so they still exist while QuorlFormattingInfoFree works on the
  // report.
  const OwnedSearchOptions owned_options(options);
  if (status != 0) {
    stop("QuorlFormattingInfoNewBasic returned non-zero status");
    return false;
  }
  QuorlFormattingInfoSetUpOptions(report, {.descriptions = 0,
                                           .alignments = 1,
                                           .html = integer(kArgHtml) != 0,
                                           .greedy = integer(kArgGreedy) != 0,
                                           .show_kx = true,
                                           .believe_query = believes_ids()});
  // hits_in empties the array, so nothing after this call may look for alignments in it. The
  // braces make a list of one report.
  QUORL_FormatResults(hits_in(aligns), query, masks, {&report, 1}, summary);
  Quorl_PrintOutputFooter(report, summary);
  return QuorlFormattingInfoFree(report);
}

}  // namespace

int16_t Main_new() {
  // Lives until the function returns, although no line below names it.
  const GeneticCodes codes;
  bool first_is_nucleotide = false, second_is_nucleotide = false;
  const uint8_t program =
      QuorlGetTypes(text(kArgProgram), &first_is_nucleotide, &second_is_nucleotide);
  QUORL_SummaryOptions settings;
  PairInput input;
  // The order matters: the strand passed to QPAIR_MakeSeqLoc comes from the settings, and the
  // sequences must be there before parts of them can be chosen. The first failure skips the rest.
  if (!Qpair_SummaryOptionsSet(program, &settings) ||
      !QPAIR_GetSequences(first_is_nucleotide, second_is_nucleotide, &input) ||
      !QPAIR_MakeSeqLoc(settings.strand, &input)) {
    return 1;
  }
  const SeqLoc* query = input.first_part.get();
  const Owned<Quorl_SummaryReturn, Quorl_SummaryReturnFree> summary(Quorl_SummaryReturnNew());
  ValNode* masks = nullptr;
  const int16_t status = find_masks(input, &masks, summary.get());
  // The search below still gets the raw pointer; this owner keeps the list alive until the
  // function ends.
  const Owned<ValNode, Quorl_ValNodeMaskListFree> owned_masks(masks);
  if (status != 0) {
    SQuorlMessageErrPost(summary->error);
    return status;
  }

  SQuorlSeqalignArray* found = nullptr;
  ValNode* used_masks = nullptr;
  bool only_words_masked = false;
  const int16_t searched =
      QUORL_TwoSeqLocSets(settings, query, input.second_part.get(), masks, &found, &used_masks,
                          &only_words_masked, summary.get());
  const Owned<SQuorlSeqalignArray, SQuorlSeqalignArrayFree> aligns(found);
  const Owned<ValNode, Quorl_ValNodeMaskListFree> shown_masks(used_masks);
  // Posted before the result is tested, so the messages appear for a failed search as well as for
  // a good one.
  SQuorlMessageErrPost(summary->error);
  if (searched != 0) return stop("QUORL_TwoSeqLocSets failed");

  bool written = true;
  // This has to come before print_report, which takes the alignments out of the array. Without
  // alignments the ASN.1 file isn't even opened.
  if (text(kArgAsnOutput) && aligns && aligns->array[0]) {
    written = write_alignments(aligns->array[0]);
  }
  // &= doesn't short-circuit, so the report is printed even when the ASN.1 file failed; false &
  // true stays false and the exit status is 1. When only_words_masked is set, the report gets no
  // masks to show.
  written &= print_report(settings, query, aligns.get(),
                          only_words_masked ? nullptr : shown_masks.get(), summary.get());
  return written ? 0 : 1;
}

}  // namespace quorl
