/*
 * Turns a small set of settings into the full options of a search and runs it on two lists of
 * locations or two whole sequences. QUORL_TwoSequencesSearch settles the program from the
 * molecules, then goes through QUORL_TwoSeqLocSets, which has the options made and frees them
 * after the search. Among the options, the nucleotide word choice comes first, since the lookup
 * table, extension, scores and hit saving depend on it. Failures come back as a non-zero status.
 */
#include "search_api/pair_search.h"

#include <utility>

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "search_api/hit_alignments.h"
#include "search_api/run_search.h"
#include "search_api/search_messages.h"
#include "search_api/search_options.h"
#include "search_api/search_summary.h"
#include "search_core/engine/options.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

constexpr int64_t kLongQuery = 10000;
constexpr int32_t kSpacedWordSize = 11;
constexpr int32_t kLongestSpacedWord = 12;
constexpr int32_t kTwoHitWindow = 40;
constexpr int32_t kDiagonalsApart = 6;  // of hits that long words find beside each other

// In the order of PairProgram from kPairQuorln on, since the program minus kPairQuorln is the
// index: 103 - 101 = 2 gives quorlx.
constexpr const char* kProgramNames[] = {"quorln", "quorlp", "quorlx", "tquorln", "tquorlx"};

// How nucleotides are searched.
struct NucleotideSearch {
  int32_t word_size;
  bool long_words = false;  // in the table that can hold them
  bool spaced = false;
  bool greedy = false;  // extension
};

// Settles word length, table and extension together. With the default settings, 20,000 letters
// give spaced words of 11 with greedy extension, while 10,000 letters are not yet long and keep
// the usual words.
NucleotideSearch nucleotide_search(const QUORL_SummaryOptions& settings, int64_t query_length) {
  const bool is_long = query_length > kLongQuery;
  NucleotideSearch search{.word_size = settings.word_size};
  if (!settings.greedy && (settings.hint == kUsualWords || !is_long)) return search;
  search.long_words = true;
  search.greedy = settings.gapped && is_long && settings.hint != kUsualWords;
  // A given size of 1 to 12 can be spaced. If the hint asks for spaced words, another size is
  // replaced by 11; under a different hint a size of 28 stays, and the words are unbroken with
  // greedy extension.
  const bool can_be_spaced = search.word_size > 0 && search.word_size <= kLongestSpacedWord;
  if (settings.hint == kSpacedWordsForLong && !can_be_spaced) search.word_size = kSpacedWordSize;
  search.spaced = settings.hint == kSpacedWordsForLong || can_be_spaced;
  if (!search.spaced) search.greedy = true;
  return search;
}

void set_scoring(const QUORL_SummaryOptions& settings, bool greedy, SQuorlOptions* options) {
  QUORL_FillScoringOptions(options->score_options, options->program, greedy, settings.mismatch,
                           settings.match, settings.matrix.c_str(), settings.gap_open,
                           settings.gap_extend);
  // Costs that were not given. Scores that have no statistics are refused when the search begins.
  SQuorlOptionsSetMatrixAndGapCosts(options, settings.matrix.c_str(), settings.gap_open,
                                    settings.gap_extend);
  set_nucleotide_scores(options, settings.match, settings.mismatch, settings.gap_open,
                        settings.gap_extend, greedy);
  // None of the calls above takes the gapped flag, so it is set here.
  options->score_options->gapped = settings.gapped;
}

int16_t fail(int16_t status, const std::string& text, Quorl_SummaryReturn* summary) {
  SQuorlMessageWrite(&summary->error, SEV_ERROR, text.c_str(), nullptr, false);
  return status;
}

// Fills a handle that has the program's defaults.
int16_t s_TwoSeqBasicFillOptions(const QUORL_SummaryOptions& settings, int64_t query_length,
                                 SQuorlOptions* options, Quorl_SummaryReturn* summary) {
  const QuorlProgramNumber program = options->program;
  // For programs other than quorln the flags stay false and the word size is passed on as given.
  NucleotideSearch search{.word_size = settings.word_size};
  if (program == kQuorln) {
    if (settings.strand < 1 || settings.strand > 3) {
      return fail(-2, "The strands of a query are 1, 2 or 3 for both", summary);
    }
    search = nucleotide_search(settings, query_length);
  }
  QUORL_FillLookupTableOptions(options->lookup_options, program, search.long_words,
                               settings.threshold, search.word_size);
  if (search.spaced) SQuorlOptionsSetDiscMbParams(options, 21, 1);

  if (set_query_filter(options, settings.filter.c_str(), settings.strand) != 0) {
    return fail(-1, "Error parsing filter string: " + settings.filter, summary);
  }

  QUORL_FillInitialWordOptions(options->word_options, program, 0, 0);
  // Another mode than these two keeps the window that the call before has filled in.
  if (settings.hit_mode == kOneHit) options->word_options->window = 0;
  if (settings.hit_mode == kTwoHits) options->word_options->window = kTwoHitWindow;
  QUORL_FillExtensionOptions(options->ext_options, program, search.greedy, settings.xdrop, 0);
  set_scoring(settings, search.greedy, options);
  QUORL_FillHitSavingOptions(options->hit_options, settings.expect, 0, settings.gapped, 0,
                             search.long_words ? kDiagonalsApart : 0);
  options->hit_options->identity_percent = 0;
  options->hit_options->intron_max = settings.longest_intron;
  options->eff_len_options->db_total_length = effective_length(settings.db_length);
  return 0;
}

// The molecules alone decide, except for two nucleotides, where tquorlx must be asked for. A
// protein against a nucleotide gives tquorln, the reverse quorlx.
int32_t program_for(const Bioseq* first, const Bioseq* second, int32_t wanted) {
  const bool nucleotide = is_nucleotide(second->mol);
  if (!is_nucleotide(first->mol)) return nucleotide ? kPairTquorln : kPairQuorlp;
  if (!nucleotide) return kPairQuorlx;
  return wanted == kPairTquorlx ? kPairTquorlx : kPairQuorln;
}

}  // namespace

int16_t Quorl_SearchOptionsFromSummaryOptions(const QUORL_SummaryOptions& settings,
                                              const SeqLoc* queries, Quorl_SummaryReturn* summary,
                                              SQuorlOptions** options_out,
                                              const char** program_name) {
  // Keeps the index into the names in range. kPairUndecided is 100 and is refused as well, so the
  // caller has to settle the program first.
  if (settings.program < kPairQuorln || settings.program > kPairTquorlx) return -1;
  const char* name = kProgramNames[settings.program - kPairQuorln];
  if (program_name) *program_name = name;
  SQuorlOptions* made = nullptr;
  if (SQuorlOptionsNew(name, &made, summary) != 0) return -1;
  Owned<SQuorlOptions, SQuorlOptionsFree> options(made);
  int64_t query_length = 0;
  // The lengths are added up, so two queries of 6,000 letters count as long, with 12,000 together.
  for (const SeqLoc& query : each(queries)) query_length += SeqLocLen(&query);
  const int16_t status = s_TwoSeqBasicFillOptions(settings, query_length, options.get(), summary);
  // Only a success hands the options over; after a failure they are freed here and *options_out
  // isn't touched.
  if (status == 0) *options_out = options.release();
  return status;
}

int16_t QUORL_TwoSeqLocSets(const QUORL_SummaryOptions& settings, const SeqLoc* queries,
                            const SeqLoc* subjects, const ValNode* lower_case,
                            SQuorlSeqalignArray** aligns_out, ValNode** masks_out,
                            bool* mask_at_hash, Quorl_SummaryReturn* summary) {
  if (!queries || !subjects) return -1;
  SQuorlOptions* made = nullptr;
  const int16_t status = Quorl_SearchOptionsFromSummaryOptions(settings, queries, summary, &made);
  if (status != 0) return status;
  const Owned<SQuorlOptions, SQuorlOptionsFree> options(made);
  if (mask_at_hash) *mask_at_hash = SQuorlOptionsGetMaskAtHash(options.get());
  return Quorl_TwoSeqLocSetsAdvanced(queries, subjects, lower_case, options.get(), nullptr,
                                     aligns_out, masks_out, summary);
}

int16_t QUORL_TwoSequencesSearch(const QUORL_SummaryOptions& settings, const Bioseq* first,
                                 const Bioseq* second, SeqAlign** aligns_out) {
  *aligns_out = nullptr;
  if (!first || !second) return 0;
  QUORL_SummaryOptions decided = settings;
  decided.program = program_for(first, second, settings.program);
  // A program that was asked for but doesn't suit the molecules is refused, such as quorlp for two
  // nucleotides.
  if (settings.program != kPairUndecided && settings.program != decided.program) return -1;

  const Owned<SeqLoc, SeqLocFree> query(whole_location(SeqIdFindBest(first->id, SEQID_KX)));
  const Owned<SeqLoc, SeqLocFree> subject(whole_location(SeqIdFindBest(second->id, SEQID_KX)));
  // The summary ends with this function, so of a failure only the status reaches the caller.
  const Owned<Quorl_SummaryReturn, Quorl_SummaryReturnFree> summary(Quorl_SummaryReturnNew());
  SQuorlSeqalignArray* found = nullptr;
  const int16_t status = QUORL_TwoSeqLocSets(decided, query.get(), subject.get(), nullptr, &found,
                                             nullptr, nullptr, summary.get());
  const Owned<SQuorlSeqalignArray, SQuorlSeqalignArrayFree> aligns(found);
  // The one query has its chain in the first place. Taking it out leaves null there, so that
  // freeing the array can't reach what now is the caller's.
  if (aligns) *aligns_out = std::exchange(aligns->array[0], nullptr);
  return status;
}

}  // namespace quorl
