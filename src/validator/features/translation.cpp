/*
 * Translates coding regions and transcribes mRNAs, and compares the result with the product the
 * record names. TranslationCheck first makes the translation, then checks transl_excepts, partial
 * ends and stops, and only if there are few stops turns to the protein; each step leaves flags
 * that later ones read. TranscriptCheck does the same for an mRNA in a shorter way. Exceptions on
 * the feature silence messages but not the checks, because close() at the end of both uses the
 * recorded errors to judge whether the exception was justified. CdConflictCheck stands apart and
 * only weighs the conflict flag.
 */
#include "validator/features/translation.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objmgr/bioseq_index.h"
#include "runtime/byte_store.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/product_mapping.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/fetched_letters.h"
#include "seqaccess/residues/translate.h"
#include "validator/features/common.h"
#include "validator/features/product.h"
#include "validator/features/splice.h"
#include "validator/genetic_codes.h"
#include "validator/locations.h"
#include "validator/records.h"
#include "validator/sequence/record_class.h"

namespace quorl {
namespace {

constexpr int kMostMismatches = 10;  // that are posted one by one
constexpr int kMostStops = 5;        // with more there is nothing to compare

// Takes over the store and frees it on return. A null store, as from a failed translation, gives
// an empty text.
std::string text_in(ByteStore* store) {
  const Owned<ByteStore, Qel_BSFree> owned(store);
  return store ? std::string(store->content.begin(), store->content.end()) : std::string();
}

// What the feature's exceptions excuse.
struct Excuses {
  // While this is true errors are posted as usual; otherwise they are only recorded for close().
  bool report = true;
  bool unclassified = false, mismatches = false, frameshift = false, rearranged = false;
  bool replaced = false, heterogeneous = false, low_quality = false, edited = false;

  Excuses(const ValidStruct* state, const SeqFeat* feature) {
    const char* text = feature->except_text;
    // With ignoreExceptions, or without the flag or a text, all members keep their defaults and
    // nothing is excused.
    if (!feature->except || state->ignoreExceptions || !has_text(text)) return;
    for (const char* phrase :
         {"RNA editing", "reasons given in citation", "artificial frameshift",
          "rearrangement required for product", "translated product replaced",
          "unclassified translation discrepancy", "mismatches in translation",
          "adjusted for low-quality genome", "annotated by transcript or proteomic data",
          "heterogeneous population sequenced", "low-quality sequence region"}) {
      if (contains(text, phrase)) report = false;
    }
    // strstr minds upper and lower case, so a phrase has to be written exactly like this to set
    // these flags.
    const auto has = [&](const char* phrase) { return std::strstr(text, phrase) != nullptr; };
    unclassified = has("unclassified translation discrepancy");
    mismatches = has("mismatches in translation");
    frameshift = has("artificial frameshift");
    rearranged = has("rearrangement required for product");
    // These two phrases turn general reporting back on. The mismatch phrase then silences only the
    // messages about single residues, which ask for it themselves.
    report |= mismatches || frameshift;
    replaced = same_text(text, "translated product replaced");
    heterogeneous = same_text(text, "heterogeneous population sequenced");
    low_quality = same_text(text, "low-quality sequence region");
    edited = contains(text, "RNA editing");
  }
};

// Carries one coding region through all checks. It must be built only for a feature that has a
// CdRegion, since region_ is a reference to it; CdTransCheck sees to that.
class TranslationCheck {
 public:
  TranslationCheck(ValidStruct* state, const SeqFeat* feature)
      : state_(state),
        feature_(*feature),
        region_(*record_of<CdRegion>(feature->data)),
        far_(state->farFetchCDSproducts || state->farFetchMRNAproducts),
        excuse_(state, feature),
        code_(genetic_code_of(region_.code)) {}
  void run();

 private:
  struct Place {  // of an exception, within the coding region
    int32_t start, stop;
    bool is_end;  // one or two bases that end it
  };
  // Must be called for each error, even one that won't be told, since the flags decide what
  // close() says. Errors that consist of differing residues alone set has_errors_ directly and
  // leave the other flag.
  ValidStruct* failed() {  // notes it, and gives the state when it may be told
    has_errors_ = other_than_mismatch_ = true;
    return excuse_.report ? state_ : nullptr;
  }
  bool is_curated_mrna() const {
    return has_curated_accession(BioseqFindFromSeqLoc(feature_.location), {"NM_"});
  }
  // Gives offsets counted along the coding region, not positions on the sequence. In a region of
  // 100 bases, an exception on offsets 98 to 99 or on 99 alone is one that completes the last
  // codon.
  Place place_of(const CodeBreak& exception) const;
  void ValidateTranslExcept(bool alternative_start);
  void check_ends();
  void check_frame(uint32_t partial);
  void check_exception_frames();
  bool check_stops();
  void check_protein();
  void report_missing_protein();
  void compare(const ProductSequence& product, int length_severity);
  void compare_residues(const ProductSequence& product, std::string_view protein,
                        std::string_view translation);
  void report_mismatch(const ProductSequence& product, int32_t position, char residue,
                       char expected);
  void check_terminal_stop();
  void close();

  ValidStruct* const state_;
  const SeqFeat& feature_;
  const CdRegion& region_;
  const bool far_;  // products may be fetched
  const Excuses excuse_;
  const int code_;
  std::string translation_;
  bool has_errors_ = false, other_than_mismatch_ = false;
  bool start_partial_ = false, stop_partial_ = false;
  // is_fine_ only chooses the wording for an unparsed transl_except; skip_stop_ keeps the end from
  // being reported twice.
  bool bad_start_ = false, terminal_stop_ = false, is_fine_ = true, skip_stop_ = false;
  int32_t overhang_ = 0;  // bases behind the last whole codon
  // The number of differing residues and the length they were counted over; close() takes their
  // ratio.
  int32_t mismatches_ = 0, compared_ = 0;
};

TranslationCheck::Place TranslationCheck::place_of(const CodeBreak& exception) const {
  const int32_t start = GetOffsetInLoc(exception.loc, feature_.location, OFFSET_BIO_START);
  const int32_t stop = GetOffsetInLoc(exception.loc, feature_.location, OFFSET_BIO_STOP);
  return {start, stop,
          stop >= start && stop - start <= 1 && stop == SeqLocLen(feature_.location) - 1};
}

// Exceptions that change nothing, or stand behind the end.
void TranslationCheck::ValidateTranslExcept(bool alternative_start) {
  if (region_.code_break) {
    // Translates a second time without the exceptions. Region and feature are copied so that the
    // record itself isn't changed; the copies share everything else with it and live only in this
    // block.
    CdRegion plain = region_;
    plain.code_break = nullptr;
    SeqFeat feature = feature_;
    feature.data.value.pointer_value = &plain;
    const std::string without =
        text_in(ProteinFromCdRegionExEx(&feature, true, false, nullptr, far_));
    for (const auto& [position, residue] :
         MakeCodeBreakList(feature_.location, region_.code_break, region_.frame)) {
      // If the plain translation already has that residue, the exception does nothing. A U where
      // the plain text shows '*' does change it and passes.
      if (position >= 0 && position < std::ssize(without) && without[size_t(position)] == residue) {
        ValidErr(state_, SEV_WARNING, FeatError::UnnecessaryTranslExcept,
                 "Unnecessary transl_except %c at position %d", residue, position + 1);
      } else if (position == std::ssize(without) && residue != '*') {
        ValidErr(state_, SEV_WARNING, FeatError::UnnecessaryTranslExcept,
                 "Unexpected transl_except %c at position %d just past end of protein", residue,
                 position + 1);
      }
    }
  }
  // The translation reported an ordinary start, so the exception on a curated mRNA has no object.
  if (!alternative_start && is_excepted(&feature_, "alternative start codon") &&
      is_curated_mrna()) {
    ValidErr(state_, SEV_WARNING, FeatError::AltStartCodon,
             "Unnecessary alternative start codon exception");
  }
}

// A frame of 2 or 3 skips bases at the start, which makes sense only if the start is missing. A
// partial start inside the sequence must then lie at a splice site or gap; one at the sequence's
// own end needs no such reason.
void TranslationCheck::check_frame(uint32_t partial) {
  if (region_.frame < 2) return;
  if (!(partial & PARTIAL_START)) {
    ValidErr(failed(), is_curated_mrna() ? SEV_ERROR : SEV_WARNING, FeatError::SuspiciousFrame,
             "Suspicious CDS location - frame > 1 but not 5' partial");
  } else if ((partial & PARTIAL_START_NOT_AT_END) &&
             !PartialAtSpliceSiteOrGap(feature_.location, PARTIAL_START_NOT_AT_END).is_fine) {
    ValidErr(failed(), is_curated_mrna() ? SEV_ERROR : SEV_INFO, FeatError::SuspiciousFrame,
             "Suspicious CDS location - frame > 1 and not at consensus splice site");
  }
}

// A frame of 2 has phase 1, so its codons begin at offsets 1, 4, 7. An exception at offset 4
// passes as 4 % 3 is 1, while one at 5 is reported.
void TranslationCheck::check_exception_frames() {
  const int32_t phase = region_.frame > 1 ? region_.frame - 1 : 0;
  for (const CodeBreak& exception : each(region_.code_break)) {
    const Place place = place_of(exception);
    const bool is_codon = place.stop - place.start == 2 || place.is_end;
    // Exceptions that are neither three bases long nor at the end are left out, as are those whose
    // start has no offset in the region.
    if (!is_codon || place.start < 0 || place.start % 3 == phase) continue;
    ValidErr(failed(), SEV_WARNING, FeatError::TranslExceptPhase,
             "transl_except qual out of frame.");
  }
}

// Sets start_partial_, stop_partial_ and overhang_, which the protein and stop checks read, so it
// has to run before them. An end counts as partial if either the location or the product says so.
void TranslationCheck::check_ends() {
  const uint32_t partial = SeqLocPartialCheck(feature_.location);
  const uint32_t product_partial =
      feature_.product ? SeqLocPartialCheckEx(feature_.product, far_) : 0;
  start_partial_ = (partial | product_partial) & PARTIAL_START;
  stop_partial_ = (partial | product_partial) & PARTIAL_STOP;
  if (!stop_partial_) {
    const int32_t shift = region_.frame > 1 ? region_.frame - 1 : 0;
    // With 302 bases, frame 1 leaves 302 % 3 = 2 bases over, while frame 3 skips 2 and leaves
    // none. The maximum guards against a location shorter than the shift.
    overhang_ = std::max(SeqLocLen(feature_.location) - shift, 0) % 3;
    for (const CodeBreak& exception : each(region_.code_break)) {
      // An exception on the last one or two bases makes a codon of them, so nothing is left over.
      if (place_of(exception).is_end) overhang_ = 0;
    }
  }
  check_exception_frames();
  check_frame(partial);
}

// False when there are so many that the rest says nothing.
bool TranslationCheck::check_stops() {
  const std::string_view text(translation_);
  bad_start_ = text.starts_with('-');
  terminal_stop_ = text.ends_with('*');
  // The stop that ends the text isn't an internal one: MK*L* contains two and counts as one.
  const auto stops = std::ranges::count(text, '*') - terminal_stop_;
  const auto unknown = std::ranges::count(text, 'X');
  // Compares X with all other letters: 6 of 10 is reported, 5 of 10 is not.
  if (unknown > std::ssize(text) - unknown) {
    ValidErr(state_, SEV_WARNING, FeatError::CDShasTooManyXs,
             "CDS translation consists of more than 50%% X residues");
  }
  if (stops == 0) {
    // A bad start alone doesn't spoil the rest of the translation, so the comparison with the
    // protein goes on.
    if (!bad_start_) return true;
    ValidErr(failed(), SEV_ERROR, FeatError::StartCodon,
             "Illegal start codon used. Wrong genetic code [%d] or protein should be partial",
             code_);
    return true;
  }
  is_fine_ = false;
  int severity = excuse_.unclassified ? SEV_WARNING : SEV_ERROR;
  ValidStruct* told = failed();
  // The unclassified exception doesn't hide internal stops; it only lowers them to a warning.
  if (excuse_.unclassified) told = state_;
  if (bad_start_) {
    ValidErr(told, severity, FeatError::StartCodon,
             "Illegal start codon (and %ld internal stops). Probably wrong genetic code [%d]",
             long(stops), code_);
    ValidErr(told, severity, FeatError::InternalStop,
             "%ld internal stops (and illegal start codon). Genetic code [%d]", long(stops), code_);
  } else {
    const Bioseq* sequence = BioseqFindFromSeqLoc(feature_.location);
    bool is_released = has_id(sequence, SEQID_KX) && !has_id(sequence, SEQID_OTHER);
    bool is_archived = false;
    for (const SeqId& id : each(sequence ? sequence->id : nullptr)) {
      is_archived |= is_international(id.choice);
    }
    // Both kinds of identifier must be present and SEQID_OTHER absent to reach the highest
    // severity. With no sequence found, the plain severity remains.
    if (is_released && is_archived) severity = SEV_REJECT;
    ValidErr(told, severity, FeatError::InternalStop, "%ld internal stops. Genetic code [%d]",
             long(stops), code_);
  }
  return stops <= kMostStops;
}

void TranslationCheck::report_missing_protein() {
  constexpr size_t kShort = 6;
  bool is_chromosome = false;
  // Translations of up to 6 letters, a final stop included, need no protein.
  if (translation_.size() <= kShort || NGorNT(feature_.location, &is_chromosome)) return;
  int severity = DeltaOrFarSeg(state_, feature_.location) ? SEV_WARNING : SEV_ERROR;
  ValidStruct* told = failed();
  if (is_chromosome) {
    severity = SEV_WARNING;
    // Nothing is told for a lone sequence, but failed() has already noted the error for close().
    if (state_->topEntry && state_->topEntry->choice == ENTRY_SEQ) told = nullptr;
  }
  ValidErr(told, severity, FeatError::NoProtein, "No protein Bioseq given");
}

void TranslationCheck::check_protein() {
  const SeqId* id = SeqLocId(feature_.product);
  if (!id) return report_missing_protein();
  // The protein known here is handed over if there is one; otherwise the flag says whether it may
  // be fetched. If fetching isn't allowed, a missing protein passes without a message.
  const ProductSequence product(id, BioseqFind(id), state_->farFetchCDSproducts);
  if (product.sequence()) {
    const bool is_longer = product.is_complete_elsewhere(&feature_, "NP_");
    compare(product, is_longer ? SEV_WARNING : SEV_ERROR);
  } else if (state_->farFetchCDSproducts) {
    ValidErr(state_, SEV_ERROR, FeatError::ProductFetchFailure,
             "Unable to fetch CDS product '%.64s'", seqid_text(id, SEQID_TEXT_FASTA_LONG).c_str());
  }
}

// For an empty text or one of X only, find_last_not_of gives npos, and adding 1 wraps it round to
// 0, the length wanted.
size_t without_trailing_x(std::string_view text) { return text.find_last_not_of('X') + 1; }

void TranslationCheck::compare(const ProductSequence& product, int length_severity) {
  const std::string letters = GetSequenceByBsp(product.sequence());
  std::string_view protein(letters), translation(translation_);
  // Drops the final stop only when it accounts for the difference: MKV* against MKV compares as
  // equal, while a protein that has its own '*' is compared with it.
  if (terminal_stop_ && translation.size() == protein.size() + 1) translation.remove_suffix(1);
  // X at the end is counted separately and then ignored. MKXX against MKX gives a warning about 2
  // and 1, but both have length 2 and their residues are compared.
  const size_t protein_length = without_trailing_x(protein);
  const size_t length = without_trailing_x(translation);
  const long protein_x = long(protein.size() - protein_length);
  const long translation_x = long(translation.size() - length);
  if (protein_x != translation_x) {
    ValidErr(state_, SEV_WARNING, FeatError::TerminalXDiscrepancy,
             "Terminal X count for CDS translation (%ld) and protein product sequence (%ld) are "
             "not equal",
             translation_x, protein_x);
  }
  if (protein_length != length) {
    ValidStruct* told = failed();
    // RNA editing excuses a protein that is one residue short, and no other difference: 99 against
    // 100 stays as silent as the exception makes it, while 98 or 101 is told.
    if (excuse_.edited && (protein_length + 1 < length || protein_length > length)) told = state_;
    ValidErr(told, excuse_.edited ? int(SEV_WARNING) : length_severity, FeatError::TransLen,
             "Given protein length [%ld] does not match %stranslation length [%ld]",
             long(protein_length), product.far_label(), long(length));
  } else {
    // Residues are compared only if the lengths agree. Otherwise mismatches_ and compared_ stay 0.
    compared_ = int32_t(length);
    compare_residues(product, protein.substr(0, length), translation.substr(0, length));
  }
  // The feature says partial, but neither end does. If there is a final stop, the flag itself is
  // doubtful; if not, the end is, and check_terminal_stop is then skipped so it isn't reported as
  // a missing stop too.
  if (feature_.partial && mismatches_ == 0 && !start_partial_ && !stop_partial_) {
    ValidErr(failed(), SEV_ERROR, FeatError::PartialProblem, "%s",
             terminal_stop_ ? "This SeqFeat should not be partial"
                            : "End of location should probably be partial");
    skip_stop_ = true;
  }
}

// The nucleotides that code for a residue.
std::string MapToNTCoords(const SeqFeat* feature, const Bioseq* protein, int32_t position) {
  // The position is a residue of the protein, counted from 0. Both locations belong to this
  // function and are freed on return; a residue that can't be mapped gives an empty text, and the
  // message leaves out the place.
  const Owned<SeqLoc, SeqLocFree> point(SeqLocPntNew(position, STRAND_UNKNOWN, protein->id, false));
  const Owned<SeqLoc, SeqLocFree> place(aaLoc_to_dnaLoc(feature, point.get()));
  return place ? location_text(place.get()) : "";
}

void TranslationCheck::report_mismatch(const ProductSequence& product, int32_t position,
                                       char residue, char expected) {
  // An X in the protein against B, Z or J in the translation is a milder difference, as all of
  // these are ambiguous letters.
  const bool close = residue == 'X' && std::strchr("BZJ", expected);
  const std::string place = MapToNTCoords(&feature_, product.sequence(), position);
  ValidErr(excuse_.report && !excuse_.mismatches ? state_ : nullptr,
           close ? SEV_WARNING : SEV_ERROR, FeatError::MisMatchAA,
           "%sResidue %d in protein [%c] != translation [%c]%s%s", product.far_label(),
           position + 1, is_letter(residue) || residue == '*' || residue == '-' ? residue : '?',
           expected, place.empty() ? "" : " at ", place.c_str());
}

void TranslationCheck::compare_residues(const ProductSequence& product, std::string_view protein,
                                        std::string_view translation) {
  // Expects two texts of equal length. Each difference is counted, but only the first ten can be
  // posted singly: with 12, the eleventh brings the summary and the twelfth is only counted.
  for (size_t i = 0; i < protein.size(); ++i) {
    if (protein[i] == translation[i]) continue;
    is_fine_ = false;
    const int32_t before = mismatches_++;
    if (before == kMostMismatches) {
      has_errors_ = true;
      ValidErr(excuse_.report && !excuse_.mismatches ? state_ : nullptr, SEV_ERROR,
               FeatError::MisMatchAA, "More than 10 mismatches. Genetic code [%d]", code_);
    } else if (i == 0 && feature_.partial && !start_partial_ && !stop_partial_) {
      ValidErr(failed(), SEV_ERROR, FeatError::PartialProblem,
               "Start of location should probably be partial");
    } else if (before < kMostMismatches) {
      has_errors_ = true;
      // An illegal start codon has been told.
      if (i > 0 || translation[i] != '-') {
        report_mismatch(product, int32_t(i), protein[i], translation[i]);
      }
    }
  }
}

// The four outcomes exclude one another: no stop though one is due, a stop at a partial end, bases
// behind the stop, or nothing to tell. A region of 302 bases in frame 1 whose last whole codon is
// a stop is reported as extending 2 bases.
void TranslationCheck::check_terminal_stop() {
  if (!terminal_stop_) {
    if (!stop_partial_) ValidErr(failed(), SEV_ERROR, FeatError::NoStop, "Missing stop codon");
  } else if (stop_partial_) {
    ValidErr(failed(), SEV_ERROR, FeatError::PartialProblem,
             "Got stop codon, but 3'end is labeled partial");
  } else if (overhang_ > 0) {
    ValidStruct* told = failed();
    ValidErr(excuse_.unclassified ? state_ : told, excuse_.unclassified ? SEV_WARNING : SEV_ERROR,
             FeatError::TransLen, "Coding region extends %d base(s) past stop codon", overhang_);
  }
}

// Was the exception needed at all?
void TranslationCheck::close() {
  // If messages were posted as usual, the exception hid nothing and needs no judgement.
  if (excuse_.report) return;
  if (!has_errors_) {
    // For these phrases a translation that passes proves nothing against the exception, so they
    // are left alone.
    if (excuse_.frameshift || excuse_.rearranged || excuse_.heterogeneous || excuse_.low_quality) {
      return;
    }
    ValidErr(state_, SEV_WARNING, FeatError::UnnecessaryException,
             "CDS has exception but passes translation test");
  } else if (excuse_.unclassified && !other_than_mismatch_) {
    // More than 2 percent of differing residues justify the exception: 3 of 100 gives 150 > 100
    // and returns, 2 of 100 gives 100 and is reported. The wider type keeps the product from
    // overflowing.
    if (int64_t(mismatches_) * 50 > compared_) return;
    ValidErr(state_, SEV_WARNING, FeatError::ErroneousException,
             "CDS has unclassified exception but only difference is %d mismatches out of %d "
             "residues",
             mismatches_, compared_);
  } else if (excuse_.replaced) {
    ValidErr(state_, SEV_WARNING, FeatError::UnqualifiedException,
             "CDS has unqualified translated product replaced exception");
  }
}

void TranslationCheck::run() {
  bool is_unparsed = false;
  for (const VQQual& one : each(feature_.qual)) {
    if (same_text(one.qual, "pseudo")) return;
    // The qualifier is still there as text and the region holds no parsed exceptions, so the
    // translation was made without it.
    is_unparsed |= !region_.code_break && equal_text(one.qual, "transl_except");
  }
  if (cannot_be_read(state_, feature_.location)) return;

  bool alternative_start = false;
  // The text is expected to keep its final '*' and to show an illegal start as '-'; check_stops
  // looks for both.
  translation_ = text_in(ProteinFromCdRegionExEx(&feature_, true, false, &alternative_start, far_));
  if (translation_.empty()) {
    ValidStruct* told = failed();
    ValidErr(excuse_.unclassified ? state_ : told, SEV_ERROR, FeatError::CdTransFail,
             "Unable to translate");
    is_fine_ = false;
  } else {
    ValidateTranslExcept(alternative_start);
    check_ends();
    // After too many internal stops the protein and the end are not looked at, so only the stops
    // are told.
    if (check_stops()) {
      check_protein();
      if (!skip_stop_) check_terminal_stop();
    }
  }
  // Comes after the checks because the message mentions whether the protein was fine without the
  // exception, and before close() because it counts as an error.
  if (is_unparsed) {
    ValidErr(failed(), SEV_WARNING, FeatError::TranslExcept,
             "Unparsed transl_except qual%s. Skipped", is_fine_ ? " (but protein is okay)" : "");
  }
  close();
}

// ---- mRNAs

class TranscriptCheck {
 public:
  TranscriptCheck(ValidStruct* state, const SeqFeat* feature) : state_(state), feature_(*feature) {
    const char* text = feature->except_text;
    if (!feature->except || state->ignoreExceptions || !has_text(text)) return;
    for (const char* phrase :
         {"RNA editing", "reasons given in citation", "artificial frameshift",
          "transcribed product replaced", "unclassified transcription discrepancy",
          "mismatches in transcription", "adjusted for low-quality genome"}) {
      if (contains(text, phrase)) report_ = false;
    }
    // Editing lets length differences through, although the phrase has switched report_ off above.
    is_edited_ = contains(text, "RNA editing");
    is_unclassified_ = std::strstr(text, "unclassified transcription discrepancy");
    has_mismatches_ = std::strstr(text, "mismatches in transcription");
    is_replaced_ = same_text(text, "transcribed product replaced");
    // As with proteins, this phrase turns reporting on again, and compare() then holds back only
    // the message on mismatches.
    report_ |= has_mismatches_;
  }
  void run();

 private:
  void compare(const std::string& transcript, const ProductSequence& product, int severity);
  void compare_lengths(const std::string& transcript, const std::string& letters,
                       const char* far_label, int severity);
  void close();

  ValidStruct* const state_;
  const SeqFeat& feature_;
  bool report_ = true, is_edited_ = false, is_unclassified_ = false, has_mismatches_ = false;
  bool is_replaced_ = false, has_errors_ = false, other_than_mismatch_ = false;
  int32_t mismatches_ = 0, compared_ = 0;
};

void TranscriptCheck::compare_lengths(const std::string& transcript, const std::string& letters,
                                      const char* far_label, int severity) {
  if (transcript.size() == letters.size()) return;
  // Set for every difference in length, a plain tail of A included, so close() won't then speak of
  // mismatches as the only difference.
  has_errors_ = other_than_mismatch_ = true;
  ValidStruct* told = report_ || is_edited_ ? state_ : nullptr;
  const long own = long(transcript.size()), given = long(letters.size());
  if (own > given) {
    ValidErr(told, severity, FeatError::TranscriptLen,
             "Transcript length [%ld] greater than %sproduct length [%ld]", own, far_label, given);
    return;
  }
  // The cell adds a tail of A.
  const auto is_a = [](char base) { return to_upper(base) == 'A'; };
  const long tail = given - own;
  const long a = long(std::count_if(letters.begin() + own, letters.end(), is_a));
  // True when fewer than 95 percent of the extra bases are A. In a tail of 100, 95 A and 5 others
  // give 95 < 95, which is false and passes; 94 and 6 give 94 < 114.
  if (a < 19 * (tail - a)) {
    ValidErr(told, severity, FeatError::TranscriptLen,
             "Transcript length [%ld] less than %sproduct length [%ld], and tail < 95%% polyA", own,
             far_label, given);
  } else {
    ValidErr(told, SEV_INFO, FeatError::PolyATail,
             "Transcript length [%ld] less than %sproduct length [%ld], but tail %s%% polyA", own,
             far_label, given, a == tail ? "is 100" : ">= 95");
  }
}

void TranscriptCheck::compare(const std::string& transcript, const ProductSequence& product,
                              int severity) {
  const std::string letters = GetSequenceByBsp(product.sequence());
  if (letters.empty()) {
    has_errors_ = other_than_mismatch_ = true;
    // run() has made sure that the product has an identifier, so this isn't null.
    const SeqId* id = SeqLocId(feature_.product);
    ValidErr(report_ || is_unclassified_ ? state_ : nullptr,
             id->choice == SEQID_KX ? SEV_ERROR : SEV_WARNING, FeatError::MrnaTransFail,
             "Unable to fetch mRNA transcript");
    return;
  }
  compare_lengths(transcript, letters, product.far_label(), severity);
  // A product shorter than the transcript ends the comparison here, since the loop would read
  // beyond its letters. A longer one is compared over the length of the transcript, without its
  // tail.
  if (transcript.size() > letters.size()) return;
  compared_ = int32_t(transcript.size());
  for (size_t i = 0; i < transcript.size(); ++i) {
    mismatches_ += to_upper(transcript[i]) != to_upper(letters[i]);
  }
  if (mismatches_ == 0) return;
  has_errors_ = true;
  ValidErr(report_ && !has_mismatches_ ? state_ : nullptr, severity,
           FeatError::TranscriptMismatches,
           "There are %d mismatches out of %d bases between the transcript and %sproduct sequence",
           mismatches_, compared_, product.far_label());
}

void TranscriptCheck::close() {
  if (report_) return;
  if (!has_errors_) {
    ValidErr(state_, SEV_WARNING, FeatError::UnnecessaryException,
             "mRNA has exception but passes transcription test");
  } else if (is_unclassified_ && !other_than_mismatch_ && int64_t(mismatches_) * 50 <= compared_) {
    ValidErr(state_, SEV_WARNING, FeatError::ErroneousException,
             "mRNA has unclassified exception but only difference is %d mismatches out of %d bases",
             mismatches_, compared_);
  } else if (is_replaced_) {
    ValidErr(state_, SEV_WARNING, FeatError::UnqualifiedException,
             "mRNA has unqualified transcribed product replaced exception");
  }
}

void TranscriptCheck::run() {
  const SeqId* id = SeqLocId(feature_.product);
  if (!id) return;
  const std::string transcript = GetSequenceByFeature(&feature_);
  if (transcript.empty()) {
    ValidErr(state_, SEV_ERROR, FeatError::MrnaTransFail, "Unable to transcribe mRNA");
    // Leaves without close(), so an exception isn't judged when there was nothing to compare.
    return;
  }
  Bioseq* nearby = BioseqFind(id);
  // A product from another entity counts as far. It is then left to ProductSequence and the fetch
  // flag to supply it.
  if (nearby && nearby->index.entity_id != feature_.index.entity_id) nearby = nullptr;
  const bool is_curated = has_id(BioseqFindFromSeqLoc(feature_.location), SEQID_OTHER);
  int severity = SEV_ERROR;
  // Starts as an error and is only ever lowered: for a far product of an uncurated sequence, for
  // an unclassified exception on a curated one, or for a product that is complete elsewhere.
  if (!nearby && !is_curated) severity = SEV_WARNING;
  const ProductSequence product(id, nearby, state_->farFetchMRNAproducts);
  if (is_curated && is_unclassified_) severity = SEV_WARNING;
  if (product.is_complete_elsewhere(&feature_, "NM_")) severity = SEV_WARNING;

  if (product.sequence()) {
    compare(transcript, product, severity);
  } else if (state_->farFetchMRNAproducts) {
    ValidErr(state_, SEV_ERROR, FeatError::ProductFetchFailure,
             "Unable to fetch mRNA transcript '%s'", seqid_text(id, SEQID_TEXT_FASTA_LONG).c_str());
  }
  close();
}

}  // namespace

void CdTransCheck(ValidStruct* state, const SeqFeat* feature) {
  if (feature->data.value.pointer_value) TranslationCheck(state, feature).run();
}

void MrnaTransCheck(ValidStruct* state, const SeqFeat* feature) {
  if (!feature->pseudo && feature->product) TranscriptCheck(state, feature).run();
}

// The flag claims that the protein differs from the translation. If both are known and equal it is
// an error; in all other cases, a missing protein or failed translation among them, only a warning
// says that it is set.
void CdConflictCheck(ValidStruct* state, const SeqFeat* feature) {
  Bioseq* protein = BioseqFindFromSeqLoc(feature->product);
  // X at the end is kept, because the two texts are compared letter by letter in full length.
  const std::string translation =
      text_in(TransTableTranslateCdRegion(feature, {.remove_trailing_x = false}));
  if (protein && !translation.empty() && GetSequenceByBsp(protein) == translation) {
    ValidErr(state, SEV_ERROR, FeatError::BadConflictFlag,
             "Coding region conflict flag should not be set");
  } else {
    ValidErr(state, SEV_WARNING, FeatError::ConflictFlagSet, "Coding region conflict flag is set");
  }
}

}  // namespace quorl
