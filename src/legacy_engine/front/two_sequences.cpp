/*
 * Compares two sequences, or one prepared query with a row of subjects, by running the database
 * search engine on a single subject held in memory. The call for two locations decides which
 * sequence acts as query and which strand each is read on, encodes the subject, sets up a search,
 * and undoes both choices in the alignments it returns. The search keeps pointers into the encoded
 * subject, so the subject has to outlive scan and traceback. In the second half the caller keeps
 * the search between subjects, and its results are renewed before each new one.
 */
#include "legacy_engine/front/two_sequences.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "align/alignment_edits.h"
#include "legacy_engine/core/options.h"
#include "legacy_engine/extend/linking.h"
#include "legacy_engine/extend/reaping.h"
#include "legacy_engine/front/profile_pair.h"
#include "legacy_engine/greedy/rescore.h"
#include "legacy_engine/results/alignments.h"
#include "legacy_engine/results/post_search.h"
#include "legacy_engine/results/traceback.h"
#include "legacy_engine/scan/database_scan.h"
#include "legacy_engine/scan/subject_search.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/text/text.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/engine/translation.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

using OwnedLoc = Owned<SeqLoc, SeqLocFree>;

constexpr size_t kPadding = 8;  // aligners may read a letter past either end

// Of nucleotides; an unknown strand is the plus strand.
uint8_t strand_of(const SeqLoc* location) {
  const uint8_t strand = SeqLocStrand(location);
  return strand == STRAND_MINUS || strand == STRAND_BOTH ? strand : uint8_t(STRAND_PLUS);
}

// The plus strand of a stretch, or both strands.
OwnedLoc stretch_of(const SeqLoc* location, uint8_t strand) {
  return OwnedLoc(
      SeqLocIntNew(SeqLocStart(location), SeqLocStop(location), strand, SeqLocId(location)));
}

// The subject as the scan and as the traceback read it.
class Subject {
 public:
  Subject(const SeqLoc* location, uint8_t program) {
    const std::string letters =
        streamed_letters(location, STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL);
    length_ = int32_t(letters.size());
    const bool translated = translates_subject(program);
    const bool nucleotides = program == kLegacyQuorln || translated;
    const auto& codes = translated    ? IUPACNA_TO_ZORV4NA
                        : nucleotides ? IUPACNA_TO_QUORLNA
                                      : AMINOACID_TO_ZORVSTDAA;
    // Letters stand from index 1 on, with a sentinel on either side and the padding behind: a
    // subject of 5 letters takes 15 bytes, its letters at 1 to 5.
    residues_.assign(length_ + 2 + kPadding, nucleotides && !translated ? kNuclSentinel : 0);
    std::ranges::transform(letters, residues_.begin() + 1,
                           [&codes](char letter) { return codes[uint8_t(letter)]; });
    // A protein leaves packed_ empty, which is how scanned() and words() tell it from nucleotides.
    if (!nucleotides) return;
    uint8_t* packed = nullptr;
    // The scan reads the packed form, while letters() still gives one byte for each letter. The
    // call allocates the buffer; packed_ takes it over and releases it with free.
    QUORL_PackDNA(residues_.data() + 1, length_, translated ? kEncodingZorv4na : kEncodingQuorlna,
                  &packed);
    packed_.reset(packed);
  }

  int32_t length() const { return length_; }
  const uint8_t* scanned() const { return packed_ ? packed_.get() : residues_.data() + 1; }
  SubjectLetters letters() const { return {residues_.data() + 1, size_t(length_)}; }

  // All words of a protein: the only ones that the query's need to be compared with.
  std::unique_ptr<QuorlAllWord> words(int32_t word_size) const {
    if (packed_) return nullptr;
    auto words = std::make_unique<QuorlAllWord>();
    words->wordsize = word_size;
    // The words are pointers into residues_, so the list is good only as long as this object
    // lives. Five letters and a word size of 3 give the starts 0, 1 and 2; a subject shorter than
    // a word gives an empty list, not null.
    for (int32_t i = 0; i + word_size <= length_; ++i) {
      words->words.push_back(residues_.data() + 1 + i);
    }
    return words;
  }

 private:
  int32_t length_;
  std::vector<uint8_t> residues_;
  Owned<uint8_t, std::free> packed_;
};

// When the sequence can't be locked, the result still has its start and length, but neither ids
// nor title. The ids are duplicated because the record is unlocked again before the return.
std::unique_ptr<QUORLSubjectInfo> describe(const SeqLoc* subject, int32_t length, bool all_ids) {
  auto info = std::make_unique<QUORLSubjectInfo>();
  info->start = SeqLocStart(subject);
  info->length = length;
  Bioseq* sequence = BioseqLockById(SeqLocId(subject));
  if (!sequence) return info;
  info->sip.reset(all_ids ? SeqIdSetDup(sequence->id) : SeqIdDup(SeqIdFindBest(sequence->id, 0)));
  if (const char* title = BioseqGetTitle(sequence)) info->defline = title;
  BioseqUnlock(sequence);
  return info;
}

// Writes into the options that it is given, so it has to run before the search is set up from
// them. Ungapped searches and other programs keep their settings.
void search_in_one_pass(uint8_t program, QUORL_OptionsBlk* options) {
  if (!options->gapped || (program != kLegacyQuorlp && program != kLegacyQuorlx)) return;
  options->two_passes = false;
  options->two_hit_only = true;
}

// Searches the subject and keeps its hits as the only result.
void QuorlTwoSequencesCoreEx(QuorlSearchBlk* search, const Subject& subject) {
  search->subject_letters = subject.letters();
  search->subject_threads = search->parameters.number_of_threads;
  QUORLPerformSearch(search, subject.length(), subject.scanned());
  // Greedy hits are evaluated anew and saved at once; they pass by the e-value and reaping steps
  // below.
  if (search->parameters.greedy_params) {
    QgreedyReevaluateWithAmbiguities(search);
    return save_subject(search);
  }
  // E-values have to be there before the hits are reaped by them. Gapped searches of programs
  // other than quorln get none at this point, since their hits are still to be aligned by the
  // traceback.
  if (search->program == kLegacyQuorln || !search->parameters.gapped) {
    if (search->parameters.sum_statistics) {
      QuorlLinkHsps(search);
    } else {
      QuorlGetNonSumStatsEvalue(search);
    }
  }
  QuorlReapHitlistByEvalue(search);
  save_subject(search);
}

SeqAlign* alignments_of(QuorlSearchBlk* search, const Subject& subject,
                        const QUORL_OptionsBlk& options, bool swapped) {
  if (search->parameters.greedy_params) return query_alignments(search, options).front();
  const auto& results = search->results->results;
  if (!search->parameters.gapped) {
    return GetSeqAlignForResultHitList(
        *search, results, {.discontinuous = options.decline_enabled, .reverse = swapped});
  }
  if (results.empty()) return nullptr;
  // Has to be made before the traceback and stays alive until it is done. When no profile is
  // possible the caller gets null, as for a subject without hits.
  const FittedProfile profile(search, subject.letters());
  if (!profile.is_possible()) return nullptr;
  QuorlGetGapAlgnTbck(search, results.front().get(), subject.letters(), swapped);
  // The chain passes to the caller; the hit list is left with null, so that it no longer refers to
  // it.
  return std::exchange(results.front()->seqalign, nullptr);
}

// Searches the subject and aligns its hits, unless a callback takes them.
SeqAlign* QuorlTwoSequencesCore(QuorlSearchBlk* search, const Subject& subject,
                                const QUORL_OptionsBlk& options, bool swapped) {
  QuorlTwoSequencesCoreEx(search, subject);
  return search->results_callback ? nullptr : alignments_of(search, subject, options, swapped);
}

}  // namespace

// Works on the caller's options themselves: the pass settings, the culling of a greedy search and
// the database size are written there and remain after the call. An early return for bad
// arguments, invalid options or a failed setup leaves `returns` untouched.
SeqAlign* QuorlTwoSequencesByLoc(const SeqLoc* first, const SeqLoc* second, const char* program,
                                 QUORL_OptionsBlk* options,
                                 std::unique_ptr<QuorlOtherReturns>* returns,
                                 QuorlErrorList* errors,
                                 std::function<int(QuorlSearchBlk*)> results_callback,
                                 const QUORL_Matrix* profile) {
  if (!first || !second || (!program && !options)) return nullptr;
  if (!program) program = options->program;
  OwnedOptions usual;
  if (!options) {
    usual.reset(QUORLOptionNew(program, true));
    options = usual.get();
  }
  if (QUORLOptionValidateEx(options, program, errors) != 0) return nullptr;

  // The shorter sequence is the query, unless the two differ in kind or only the first is masked.
  const uint8_t number = QuorlGetProgramNumber(program);
  const bool filters = options->lowercase_mask ||
                       (options->filter_spec && Qel_StringICmp(options->filter_spec, "F") != 0);
  const bool alike = number == kLegacyQuorln || number == kLegacyQuorlp;
  // With 500 letters first and 300 second, the second becomes the query; equal lengths are swapped
  // too. `swapped` travels on to the alignment step, which puts the rows back in the caller's
  // order.
  const bool swapped =
      alike && !filters && !options->greedy && !profile && SeqLocLen(first) >= SeqLocLen(second);
  const SeqLoc* query = swapped ? second : first;
  const SeqLoc* target = swapped ? first : second;

  // A nucleotide subject is read on its plus strand. Where the minus strand is wanted the query
  // turns instead, and the alignments afterwards.
  OwnedLoc query_stretch, target_stretch;
  bool reversed = false;
  if (number == kLegacyQuorln) {
    // A target on both strands hands that role to the query, which takes both while the target
    // gets the query's strand. If the target is then on the minus strand, the two are turned
    // together: plus against minus is searched as minus against plus and reversed at the end.
    // Minus against both becomes both against minus, where the query needs no turning but the
    // alignments do.
    uint8_t query_strand = strand_of(query), target_strand = strand_of(target);
    if (target_strand == STRAND_BOTH) std::swap(query_strand, target_strand);
    reversed = target_strand == STRAND_MINUS;
    if (reversed && query_strand != STRAND_BOTH) query_strand = StrandCmp(query_strand);
    query_stretch = stretch_of(query, query_strand);
    target_stretch = stretch_of(target, STRAND_PLUS);
    query = query_stretch.get();
    target = target_stretch.get();
  } else if (translates_subject(number)) {
    target_stretch = stretch_of(target, STRAND_PLUS);  // whose frames are those of both strands
    target = target_stretch.get();
  }

  // Declared before the search and so destroyed after it: the search holds views of these letters
  // and, for a protein, its word list points into them.
  const Subject subject(target, number);
  search_in_one_pass(number, options);
  if (options->greedy) options->cull_block = 0;  // words may stand anywhere, however often
  // For the statistics the subject counts as a database of one sequence. A length that the options
  // already give is kept.
  if (options->db_length_override == 0) options->db_length_override = subject.length();
  options->db_count_override = 1;
  const auto search = QUORLSetUpSearchByLoc(query, program, subject.length(),
                                            subject.words(options->word_length), options);
  if (!search) return nullptr;
  SeqAlign* alignments = nullptr;
  // The matrix can go in only after the setup has made the score block. If the search can't take
  // over its scores, it is marked invalid and the scan below is left out, but errors and returns
  // are still delivered.
  if (profile && !search->query_invalid && Q2SPssmSetupSearch(search.get(), query, *profile)) {
    search->query_invalid = !use_position_scores(search.get(), *options);
  }
  if (!search->query_invalid) {
    search->results_callback = std::move(results_callback);
    search->output_file = options->greedy_output;
    // Asks the search for the callback, because the local one has been moved from.
    search->subject_info = describe(target, subject.length(), bool(search->results_callback));
    alignments = QuorlTwoSequencesCore(search.get(), subject, *options, swapped);
  }
  if (reversed) SeqAlignListReverseStrand(alignments);
  if (errors) std::ranges::move(search->error_list, std::back_inserter(*errors));
  if (returns) *returns = QuorlOtherReturnsPrepare(search.get());
  // Takes the locations in the caller's order, not as query and target, to match the rows. The
  // strands have to be turned back before this.
  AdjustOffSetsInSeqAlign(alignments, first, second);
  return alignments;
}

SeqAlign* QuorlTwoSequences(const Bioseq* first, const Bioseq* second, const char* program,
                            QUORL_OptionsBlk* options, std::unique_ptr<QuorlOtherReturns>* returns,
                            QuorlErrorList* errors,
                            std::function<int(QuorlSearchBlk*)> results_callback) {
  if (!first || !second) return nullptr;
  // Looks at the callback, so both locations must be made before it is moved into the call below.
  const auto whole = [&](const Bioseq* sequence) {
    return OwnedLoc(whole_location(results_callback ? SeqIdFindBestAccession(sequence->id)
                                                    : SeqIdFindBest(sequence->id, SEQID_KX)));
  };
  const OwnedLoc first_whole = whole(first), second_whole = whole(second);
  return QuorlTwoSequencesByLoc(first_whole.get(), second_whole.get(), program, options, returns,
                                errors, std::move(results_callback));
}

// ---- One query, many subjects

std::unique_ptr<QuorlSearchBlk> QuorlQuerySequenceSetUp(const Bioseq* query,
                                                        QUORL_OptionsBlk* options) {
  // The subjects are not known yet, so no word list can narrow the lookup, and the length 0 makes
  // the setup go by the query's own size.
  if (QUORLOptionValidateEx(options, options->program, nullptr) != 0) return nullptr;
  search_in_one_pass(QuorlGetProgramNumber(options->program), options);
  return QUORLSetUpSearch(query, options->program, 0, nullptr, options);
}

namespace {

// The next subject of a search that has no results for it yet; none when the search is not
// possible.
std::optional<Subject> next_subject(QuorlSearchBlk* search, const SeqLoc* subject) {
  if (!search || search->query_invalid) return std::nullopt;
  if (search->program != kLegacyQuorln && search->program != kLegacyQuorlp) return std::nullopt;
  // Drops the hits of the previous subject; without this they would stand among those of the next
  // one.
  renew_results(search);
  const OwnedLoc stretch = stretch_of(subject, STRAND_PLUS);
  // The letters are copied out of the stretch, which may therefore end with this function.
  std::optional<Subject> letters(std::in_place, stretch.get(), search->program);
  search->subject_info = describe(subject, letters->length(), /*all_ids=*/false);
  return letters;
}

}  // namespace

SeqAlign* QuorlSequencesOnTheFlyByLoc(QuorlSearchBlk* search, const SeqLoc* subject,
                                      const QUORL_OptionsBlk& options) {
  const std::optional<Subject> letters = next_subject(search, subject);
  if (!letters) return nullptr;
  SeqAlign* alignments = QuorlTwoSequencesCore(search, *letters, options, /*swapped=*/false);
  AdjustOffSetsInSeqAlign(alignments, search->query_location, subject);
  return alignments;
}

SeqAlign* QuorlSequencesOnTheFly(QuorlSearchBlk* search, const Bioseq* subject,
                                 const QUORL_OptionsBlk& options) {
  const OwnedLoc whole(whole_location(SeqIdFindBest(subject->id, SEQID_KX)));
  return QuorlSequencesOnTheFlyByLoc(search, whole.get(), options);
}

// The hit list belongs to the search and is good only until the next subject is searched, when the
// results are renewed.
const QUORLResultHitlist* QuorlSequencesOnTheFlyEx(QuorlSearchBlk* search, const Bioseq* subject) {
  const OwnedLoc whole(whole_location(SeqIdFindBest(subject->id, SEQID_KX)));
  const std::optional<Subject> letters = next_subject(search, whole.get());
  if (!letters) return nullptr;
  QuorlTwoSequencesCoreEx(search, *letters);
  const auto& found = search->query_results.empty() ? search->results : search->query_results[0];
  return found->results.empty() ? nullptr : found->results.front().get();
}

}  // namespace quorl
