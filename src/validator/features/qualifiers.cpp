/*
 * Checks the qualifiers, keys and location texts of features, and the database names of
 * cross-references. ValidateImpFeat, for features taken over from flat files, and
 * ValidateNonImpFeat, for the others, each settle on a key and hand it to a QualifierCheck, which
 * finds the key's row in the table of rules. Its run() goes through the qualifiers that are
 * present, testing the name, the fit with the key and then the value, and afterwards asks for the
 * mandatory ones. The row is looked up on construction, so the key must have the table's spelling
 * by then.
 */
#include "validator/features/qualifiers.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>

#include "objects/features/feature_definitions.h"
#include "objects/features/feature_label.h"
#include "objects/general.h"
#include "record_utils/feature_terms.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/flat_terms/accession_check.h"
#include "seqaccess/flat_terms/database_names.h"
#include "seqaccess/flat_terms/feature_keys.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/fetched_letters.h"
#include "validator/records.h"
#include "validator/source/source_texts.h"

namespace quorl {
namespace {

// Qualifiers whose values are looked at, by their numbers in the table of names.
enum : int16_t {
  // These numbers are compared with what VQQualNameValid returns, and check_mandatory uses such
  // numbers as indices into x_ParFlat_VQQual_names(). A row inserted into that table shifts the
  // numbers behind it, and the values here have to follow.
  QUAL_CITATION = 8,
  QUAL_CONS_SPLICE = 13,
  QUAL_FREQUENCY = 22,
  QUAL_LABEL = 31,
  QUAL_REPLACE = 49,
  QUAL_RPT_TYPE = 51,
  QUAL_RPT_UNIT = 52,
  QUAL_COMPARE = 88,
  QUAL_RPT_UNIT_SEQ = 91,
  QUAL_RPT_UNIT_RANGE = 92,
  QUAL_MOBILE_ELEMENT = 100,
  QUAL_NCRNA_CLASS = 104,
};

// All nine pairs of YES, NO and ABSENT for the two sites. The value is compared as a whole, so the
// blank after the comma is part of it.
constexpr const char* kConsensusSites[] = {
    "(5'site:YES, 3'site:YES)",    "(5'site:YES, 3'site:NO)",    "(5'site:YES, 3'site:ABSENT)",
    "(5'site:NO, 3'site:YES)",     "(5'site:NO, 3'site:NO)",     "(5'site:NO, 3'site:ABSENT)",
    "(5'site:ABSENT, 3'site:YES)", "(5'site:ABSENT, 3'site:NO)", "(5'site:ABSENT, 3'site:ABSENT)"};

// "tandem" or "(tandem,inverted)"; a blank belongs to its word.
bool are_repeat_types(std::string_view text) {
  if (text.starts_with('(')) text.remove_prefix(1);
  while (true) {
    // Each round takes the word up to the next comma, or up to the closing parenthesis if no comma
    // is left. "(tandem,inverted)" loses its first character, then gives "tandem" with end 6, then
    // "inverted" with end 8 in the remaining nine characters, which finishes the list.
    const size_t comma = text.find(','), end = comma == text.npos ? text.find(')') : comma;
    if (!is_repeat_type(text.substr(0, end))) return false;
    // This has to come before the prefix is removed: for npos, end + 1 wraps to 0, and the loop
    // would test the same text for ever. Text behind a closing parenthesis doesn't end the list
    // but is tested as a further word.
    if (end == text.npos || (comma == text.npos && end + 1 == text.size())) return true;
    text.remove_prefix(end + 1);
  }
}

// A label needs at least one character that isn't a digit, and no white space: "a12" passes, "12"
// and "a 12" don't. Empty text fails too, since all_of holds for an empty range.
bool is_label(std::string_view text) {
  return !std::ranges::all_of(text, is_digit) && text.find_first_of(" \t\r\n") == text.npos;
}

struct BaseRange {
  long from, to;  // 0-based
};
// Turns 1-based text into 0-based numbers: "10..25" gives 9 and 24. A part without a number counts
// as 0, becomes -1 and is refused, just as a written 0 is. The order isn't tested, so "25..10"
// passes, and check_range has to cope with it.
std::optional<BaseRange> RptUnitIsBaseRange(const char* text) {
  const char* dots = Qel_StringStr(text, "..");
  if (!dots || std::strlen(text) > 25) return std::nullopt;
  const auto number = [](const std::string& part) {
    char* end;
    const long value = std::strtol(part.c_str(), &end, 10);
    return end == part.c_str() ? 0 : value;
  };
  const BaseRange range{number(std::string(text, dots)) - 1, number(dots + 2) - 1};
  return range.from < 0 || range.to < 0 ? std::nullopt : std::optional(range);
}

// The same rules post their findings under other names for features taken over from flat files.
struct Wording {
  FeatError unknown, wrong, missing;
};
constexpr Wording kImported = {FeatError::UnknownImpFeatQual, FeatError::WrongQualOnImpFeat,
                               FeatError::MissingQualOnImpFeat};
constexpr Wording kOwn = {FeatError::UnknownFeatureQual, FeatError::WrongQualOnFeature,
                          FeatError::MissingQualOnFeature};

// A negative number stands for an unknown key, and "-" gets it without a look into the table.
int16_t number_of(const std::string& key) {
  char* name = const_cast<char*>(key.c_str());  // only "-" would be exchanged
  return key == "-" ? int16_t(-1) : VQFeatKeyNameValid(&name, false);
}

class QualifierCheck {
 public:
  QualifierCheck(ValidStruct* state, const SeqFeat* feature, std::string key)
      : state_(state),
        feature_(*feature),
        is_import_(feature->data.choice == SEQFEAT_IMP),
        how_(is_import_ ? kImported : kOwn),
        key_(std::move(key)),
        number_(number_of(key_)),
        rule_(number_ < 0 ? nullptr : &x_ParFlat_VQFeat()[size_t(number_)]) {}

  bool is_known_key() const { return rule_ != nullptr; }
  void run() {
    // For an unknown key this still finds unknown qualifier names, but check() stops before fit
    // and value, and nothing can be mandatory.
    for (const VQQual& one : each(feature_.qual)) check(one);
    if (!rule_) return;
    for (const int16_t qualifier : rule_->must_have()) check_mandatory(qualifier);
  }
  void CheckPeptideOnCodonBoundary();

 private:
  void illegal(const VQQual& one, int severity = SEV_ERROR) {
    ValidErr(state_, severity, FeatError::InvalidQualifierValue,
             "%s is not a legal value for qualifier %s", one.val, one.qual);
  }
  void bad_value(int severity, const char* text) {
    ValidErr(state_, severity, FeatError::InvalidQualifierValue, "%s", text);
  }
  void check(const VQQual& one);
  void check_value(const VQQual& one, int16_t qualifier);
  void check_replacement(const VQQual& one);
  void check_comparison(const VQQual& one);
  void ValidateRptUnit(const VQQual& one, int16_t qualifier);
  void check_range(const char* text);
  void check_mandatory(int16_t qualifier);
  bool has_substitute(int16_t qualifier) const;

  // Members are initialised in the order in which they are declared, whatever the constructor's
  // list says. So how_ has to stay behind is_import_, number_ behind key_, and rule_ behind
  // number_.
  ValidStruct* const state_;
  const SeqFeat& feature_;
  const bool is_import_;
  const Wording& how_;
  std::string key_;
  const int16_t number_;
  const FeatureKeyRow* const rule_;  // null for an unknown key
};

void QualifierCheck::check(const VQQual& one) {
  if (equal_text(one.qual, "gsdb_id")) return;
  const int16_t qualifier = VQQualNameValid(one.qual);
  if (qualifier < 0) {
    // Map qualifiers aren't in the table of names, but a gene may carry these three without a
    // finding.
    const bool is_map = feature_.data.choice == SEQFEAT_GENE &&
                        (equal_text(one.qual, "gen_map") || equal_text(one.qual, "cyt_map") ||
                         equal_text(one.qual, "rad_map"));
    if (is_map) return;
    ValidErr(state_, SEV_WARNING, how_.unknown, "%s%s",
             one.qual ? "Unknown qualifier " : "NULL qualifier", one.qual ? one.qual : "");
    return;
  }
  if (!rule_) return;
  // A qualifier that doesn't belong to the key is reported, and its value is checked nevertheless,
  // so one qualifier can lead to two messages.
  if (!VQQualValidToAdd(number_, one.qual)) {
    ValidErr(state_, SEV_WARNING, how_.wrong, "Wrong qualifier %s for feature %s", one.qual,
             key_.c_str());
  }
  if (one.val) check_value(one, qualifier);
}

// check() has made sure that the value isn't null; it may be empty. Some values are judged for
// imported features only: frequency, replace and mobile element.
void QualifierCheck::check_value(const VQQual& one, int16_t qualifier) {
  const char* value = one.val;
  switch (qualifier) {
    case QUAL_CONS_SPLICE:
      if (!is_one_of(value, kConsensusSites)) illegal(one);
      break;
    case QUAL_FREQUENCY:
      if (is_import_ &&
          (equal_text(value, "1") || equal_text(value, "1.0") || equal_text(value, "1.00"))) {
        ValidErr(state_, SEV_WARNING, FeatError::InvalidQualifierValue,
                 "%s is a suspicious value for qualifier %s", value, one.qual);
      }
      break;
    case QUAL_LABEL:
      if (!is_label(value)) {
        ValidErr(state_, SEV_ERROR, FeatError::InvalidQualifierValue,
                 "Illegal value for qualifier %s", one.qual);
      }
      break;
    case QUAL_REPLACE:
      if (is_import_) check_replacement(one);
      break;
    case QUAL_RPT_TYPE:
      if (!are_repeat_types(value)) illegal(one);
      break;
    case QUAL_RPT_UNIT:
    case QUAL_RPT_UNIT_SEQ:
    case QUAL_RPT_UNIT_RANGE:
      ValidateRptUnit(one, qualifier);
      break;
    case QUAL_COMPARE:
      check_comparison(one);
      break;
    case QUAL_MOBILE_ELEMENT:
      if (is_import_ && !ValidateMobileElement(value)) illegal(one, SEV_WARNING);
      break;
    default:
      break;
  }
}

void QualifierCheck::check_replacement(const VQQual& one) {
  const Bioseq* sequence = BioseqFindFromSeqLoc(feature_.location);
  if (!sequence) return;
  // The alphabets are in lower case and strspn compares exactly, so "ACGT" is refused. For a
  // variation "acgn" is refused as well: strspn stops after 3 of 4 letters, since n is ambiguous.
  // Other nucleotide features may use it.
  const char* letters = "acdefghiklmnpqrstuvwy*";
  const char* kind = "amino acids";
  if (is_nucleotide(sequence->mol)) {
    const bool is_variation = same_text(key_.c_str(), "variation");
    letters = is_variation ? "acgt" : "acgtmrwsykvhdbn";
    kind = is_variation ? "unambiguous nucleotide bases" : "nucleotide bases";
  }
  const size_t length = std::strlen(one.val);
  if (std::strspn(one.val, letters) != length) {
    ValidErr(state_, SEV_ERROR, FeatError::InvalidQualifierValue,
             "%s is not a legal value for qualifier %s - should only be composed of %s %s", one.val,
             one.qual, letters, kind);
  }
  // A point with fuzz has no exact place, so there is no letter to compare it with. The lengths
  // are compared before the sequence is read, which spares that work when the texts can't be
  // equal. An empty replacement, which passes the test of letters, stops here too.
  const bool is_uncertain_point =
      feature_.location->choice == SEQLOC_PNT && record_of<SeqPnt>(feature_.location)->fuzz;
  if (!is_uncertain_point && SeqLocLen(feature_.location) == int64_t(length) && length > 0 &&
      same_text(GetSequenceByFeature(&feature_).c_str(), one.val)) {
    ValidErr(state_, SEV_INFO, FeatError::SuspiciousQualifierValue,
             "/replace already matches underlying sequence (%s)", one.val);
  }
}

// A value that begins with a parenthesis isn't looked at. Faults of the accession share one
// message: AB000001 without its version gives "AB000001 accession missing version for qualifier
// compare".
void QualifierCheck::check_comparison(const VQQual& one) {
  if (*one.val == '(') return;
  const char* fault = nullptr;
  switch (ValidateAccnDotVer(one.val)) {
    case ACCN_VALID:
      // Even a valid accession is refused if it has an underscore and the record is marked by
      // isInsdInSep.
      if (state_->isInsdInSep && std::strchr(one.val, '_')) {
        ValidErr(state_, SEV_ERROR, FeatError::InvalidQualifierValue,
                 "Tovlith accession %s cannot be used for qualifier %s", one.val, one.qual);
      }
      return;
    case ACCN_NO_VERSION:
      fault = "accession missing version";
      break;
    case ACCN_BEHIND_VERSION:
      fault = "accession has bad version";
      break;
    default:
      fault = "is not a legal accession";
  }
  ValidErr(state_, SEV_ERROR, FeatError::InvalidQualifierValue, "%s %s for qualifier %s", one.val,
           fault, one.qual);
}

void QualifierCheck::check_range(const char* text) {
  const auto range = RptUnitIsBaseRange(text);
  if (!range) return bad_value(SEV_WARNING, "/rpt_unit_range is not a base range");
  FeatureIndexContext context{};
  // Without an entry in the index the form of the range has been checked, but its place isn't.
  if (SeqMgrGetDesiredFeature(feature_.index.entity_id, nullptr, 0, 0, &feature_, &context) !=
      &feature_) {
    return;
  }
  // The smaller number is held against the left border and the larger against the right, so a
  // range written backwards is judged like any other. "25..10" arrives as 24 and 9 and fits a
  // feature from 5 to 30. It is enough to lie within the borders of the index or within those of
  // the location.
  const auto lies_in = [&](long left, long right) {
    return std::min(range->from, range->to) >= left && std::max(range->from, range->to) <= right;
  };
  if (!lies_in(context.left, context.right) &&
      !lies_in(SeqLocStart(feature_.location), SeqLocStop(feature_.location))) {
    bad_value(SEV_WARNING, "/rpt_unit_range is not within sequence length");
  }
}

// A range has rules of its own, and a plain QUAL_RPT_UNIT is let through unchecked. All below is
// about the sequence of the unit.
void QualifierCheck::ValidateRptUnit(const VQQual& one, int16_t qualifier) {
  if (qualifier == QUAL_RPT_UNIT_RANGE) return check_range(one.val);
  if (qualifier != QUAL_RPT_UNIT_SEQ) return;
  const std::string_view value(one.val);
  // Some values give positions instead of letters, such as "(10,20)". They can't be compared with
  // the sequence, so they skip the block below. An empty value counts as numeric as well.
  const bool is_numeric = std::ranges::all_of(
      value, [](char c) { return is_digit(c) || c <= ' ' || std::strchr("(),.", c); });
  if (same_text(key_.c_str(), "repeat_region") && !is_numeric) {
    if (int64_t(value.size()) > SeqLocLen(feature_.location)) {
      // A unit can't be longer than the region that repeats it, and then a search in the sequence
      // would be pointless. The search is also limited to units of plain bases and N, since units
      // with counts or parentheses don't stand in the sequence literally.
      bad_value(SEV_INFO, "Length of rpt_unit_seq is greater than feature length");
    } else if (value.find_first_not_of("ACGTNacgtn") == value.npos) {
      const std::string letters = GetSequenceByFeature(&feature_);
      // Empty letters mean that there is nothing to compare with, not that the unit is wrong.
      if (!letters.empty() && !contains(letters.c_str(), one.val)) {
        bad_value(SEV_WARNING, "repeat_region /rpt_unit and underlying sequence do not match");
      }
    }
  }
  // This applies to every key and to numeric values too. "10..20" skips the comparison above but
  // is reported here, because a dot isn't among the allowed characters.
  const bool is_fine = std::ranges::all_of(value, [](char c) {
    return is_alphanumeric(c) || c == '(' || c == ')' || c == ',' || c == ';';
  });
  if (!is_fine) bad_value(SEV_WARNING, "/rpt_unit_seq has illegal characters");
}

// What says the same as a missing qualifier.
bool QualifierCheck::has_substitute(int16_t qualifier) const {
  const bool is_conflict = same_text(key_.c_str(), "conflict");
  // A citation may be given by the feature's own cit. For a conflict a comment will do as well,
  // provided that the sequence has an id of the kind SEQID_OTHER.
  if (qualifier == QUAL_CITATION &&
      (feature_.cit || (is_conflict && has_text(feature_.comment) &&
                        has_id(BioseqFindFromSeqLoc(feature_.location), SEQID_OTHER)))) {
    return true;
  }
  // The missing qualifier isn't asked for here: with these two keys, a compare that has a value
  // stands in for whatever is mandatory.
  if (is_conflict || same_text(key_.c_str(), "old_sequence")) {
    for (const VQQual& one : each(feature_.qual)) {
      if (same_text(one.qual, "compare") && has_text(one.val)) return true;
    }
  }
  if (qualifier == QUAL_NCRNA_CLASS && feature_.data.choice == SEQFEAT_RNA) {
    const auto* rna = record_of<RnaRef>(feature_.data);
    // The kind of the extension has to be tested before it is read as an RNAGen; with another
    // kind, more stays null and the class counts as missing.
    const auto* more = rna && rna->ext.choice == RNAEXT_GEN ? record_of<RNAGen>(rna->ext) : nullptr;
    return more && has_text(more->class_);
  }
  return false;
}

void QualifierCheck::check_mandatory(int16_t qualifier) {
  // The presence of the name is enough here; a missing or bad value is not a matter of this
  // method.
  for (const VQQual& one : each(feature_.qual)) {
    if (VQQualNameValid(one.qual) == qualifier) return;
  }
  if (has_substitute(qualifier)) return;
  ValidErr(state_, !is_import_ && qualifier == QUAL_NCRNA_CLASS ? SEV_ERROR : SEV_WARNING,
           how_.missing, "Missing qualifier %s for feature %s",
           x_ParFlat_VQQual_names()[size_t(qualifier)].name, key_.c_str());
}

// A peptide is cut out between codons.
void QualifierCheck::CheckPeptideOnCodonBoundary() {
  const SeqFeat* coding_region = SeqMgrGetOverlappingCDS(feature_.location, nullptr);
  const auto* region = coding_region ? record_of<CdRegion>(coding_region->data) : nullptr;
  if (!region) return;
  // The bases before the first full codon: frame 2 gives 1, frame 3 gives 2, and an unset frame
  // counts as 1 and gives 0.
  const int32_t shift = region->frame > 1 ? region->frame - 1 : 0;
  // last begins as first and moves on to the final part, so a location of one part serves for both
  // ends.
  const SeqLoc *first = SeqLocFindNext(feature_.location, nullptr), *last = first;
  for (const SeqLoc& part : parts_of(feature_.location)) last = &part;
  // Both offsets are counted along the coding region. In frame 2, a peptide from offset 4 to 12
  // gives 3 and 11: 3 % 3 is 0, the first base of a codon, and 11 % 3 is 2, the last one, so nine
  // bases make three whole codons.
  const int32_t start = GetOffsetInLoc(first, coding_region->location, OFFSET_BIO_START) - shift;
  const int32_t stop = GetOffsetInLoc(last, coding_region->location, OFFSET_BIO_STOP) - shift;
  bool partial5 = false, partial3 = false;
  CheckSeqLocForPartial(feature_.location, &partial5, &partial3);
  // A partial end may lie anywhere in a codon. For a negative offset the remainder in C++ is zero
  // or negative, so -1 isn't taken for a codon's last base.
  const bool starts_well = partial5 || start % 3 == 0;
  const bool stops_well = partial3 || stop % 3 == 2;
  if (starts_well && stops_well) return;
  // A signal peptide with both ends before the first codon, by these offsets, isn't reported as
  // out of frame.
  if (start < 0 && stop < 0 && same_text(key_.c_str(), "sig_peptide")) return;
  const char* ends = starts_well ? "Stop" : stops_well ? "Start" : "Start and stop";
  ValidErr(state_, SEV_WARNING, FeatError::PeptideFeatOutOfFrame,
           "%s of %s %s out of frame with CDS codons", ends, key_.c_str(),
           starts_well || stops_well ? "is" : "are");
}

// ---- Keys of features taken over from flat files

void check_coding_region_key(ValidStruct* state, const SeqFeat* feature) {
  for (const VQQual& one : each(feature->qual)) {
    if (!equal_text(one.qual, "translation")) continue;
    ValidErr(state, SEV_ERROR, FeatError::ImpCDShasTranslation,
             "ImpFeat CDS with /translation found");
  }
  // The gene that lies over the feature counts beside the one it names.
  if (!feature->pseudo && !OverlappingGeneIsPseudo(feature) &&
      !IsPseudo(SeqMgrGetOverlappingGene(feature->location, nullptr))) {
    // One pseudo flag is enough to avoid this: that of the feature, of the gene found for it, or
    // of the one lying over it.
    ValidErr(state, SEV_INFO, FeatError::ImpCDSnotPseudo, "ImpFeat CDS should be pseudo");
  }
}

// Called only for keys that the table knows. An obsolete key therefore gets its own message just
// as long as the table lists it, and otherwise counts as unknown. One branch is taken per key.
void check_key(ValidStruct* state, const SeqFeat* feature, const char* key,
               QualifierCheck* qualifiers) {
  constexpr const char* kObsolete[] = {"virion", "mutation", "allele", "Import"};
  constexpr const char* kPeptides[] = {"mat_peptide", "sig_peptide", "transit_peptide"};
  constexpr const char* kProteins[] = {"preprotein", "proprotein"};
  constexpr const char* kRnas[] = {"mRNA",  "tRNA",   "rRNA",     "snRNA",
                                   "scRNA", "snoRNA", "misc_RNA", "precursor_RNA"};
  const int strict = state->isTovlithInSep ? SEV_ERROR : SEV_WARNING;
  const auto is_point = [&] {
    return SeqLocStart(feature->location) == SeqLocStop(feature->location);
  };
  if (is_one_of(key, kObsolete)) {
    ValidErr(state, SEV_ERROR, FeatError::UnknownImpFeatKey, "Feature key %s is no longer legal",
             key);
  } else if (same_text(key, "polyA_site")) {
    if (is_point()) return;
    ValidErr(state, strict, FeatError::PolyAsiteNotPoint, "PolyA_site should be a single point");
  } else if (same_text(key, "polyA_signal")) {
    if (!is_point()) return;
    ValidErr(state, strict, FeatError::PolyAsignalNotRange, "PolyA_signal should be a range");
  } else if (is_one_of(key, kPeptides) || is_one_of(key, kProteins)) {
    ValidErr(state, strict, FeatError::InvalidForType,
             "Peptide processing feature should be converted to the appropriate protein feature "
             "subtype");
    // A preprotein or proprotein gets the message above but isn't held against the codons.
    if (is_one_of(key, kPeptides)) qualifiers->CheckPeptideOnCodonBoundary();
  } else if (is_one_of(key, kRnas)) {
    ValidErr(state, SEV_ERROR, FeatError::InvalidForType,
             "RNA feature should be converted to the appropriate RNA feature subtype, location "
             "should be converted manually");
  } else if (same_text(key, "CDS")) {
    check_coding_region_key(state, feature);
  } else if (same_text(key, "misc_feature")) {
    for (const VQQual& one : each(feature->qual)) {
      if (!equal_text(one.qual, "standard_name") || !equal_text(one.val, "Vector Contamination")) {
        continue;
      }
      ValidErr(state, SEV_WARNING, FeatError::VectorContamination,
               "Vector Contamination region should be trimmed from sequence");
    }
  }
}

void check_location_text(ValidStruct* state, const SeqFeat* feature, const char* text,
                         const char* key) {
  if (!has_text(text)) return;
  if (contains(text, "one-of")) {
    ValidErr(state, SEV_ERROR, FeatError::ImpFeatBadLoc,
             "ImpFeat loc %s has obsolete 'one-of' text for feature %s", text, key);
    return;
  }
  // The text is compared only for a single interval that isn't on minus, since just this form can
  // be rebuilt simply. Positions are 0-based, so 9 to 19 becomes "10..20". The match is exact, so
  // an additional blank already makes a difference.
  if (feature->location->choice != SEQLOC_INT) return;
  const auto* interval = record_of<SeqInt>(feature->location);
  if (interval->strand == STRAND_MINUS) return;
  const std::string own =
      std::to_string(long(interval->from) + 1) + ".." + std::to_string(long(interval->to) + 1);
  if (own == text) return;
  ValidErr(state, SEV_ERROR, FeatError::ImpFeatBadLoc,
           "ImpFeat loc %s does not equal feature location %s for feature %s", text, own.c_str(),
           key);
}

}  // namespace

void ValidateImpFeat(ValidStruct* state, const SeqFeat* feature) {
  const auto* import = record_of<ImpFeat>(feature->data);
  if (!import || !feature->location) return;
  // A null key becomes empty text, because a std::string must not be built from null. import->key
  // itself stays as it is and tells the two cases apart below.
  const std::string key = equal_text(import->key, "-") ? "misc_feature"
                          : import->key                ? import->key
                                                       : "";
  QualifierCheck qualifiers(state, feature, key);
  if (!import->key) {
    ValidErr(state, SEV_WARNING, FeatError::UnknownImpFeatKey, "NULL feature key");
  } else if (!qualifiers.is_known_key()) {
    ValidErr(state, SEV_WARNING, FeatError::UnknownImpFeatKey, "Unknown feature key %s",
             key.c_str());
  } else {
    check_key(state, feature, key.c_str(), &qualifiers);
  }
  // This runs for a null or unknown key as well, so that unknown qualifiers are still found.
  qualifiers.run();
  check_location_text(state, feature, import->loc, key.c_str());
}

void ValidateNonImpFeat(ValidStruct* state, const SeqFeat* feature) {
  const char* label = FeatDefTypeLabel(feature);
  std::string key = label ? label : "";
  // Two labels differ from the names in the table and are exchanged before the lookup. A key that
  // is still unknown isn't reported here, unlike that of an imported feature.
  if (key == "Gene") key = "gene";
  if (key == "preRNA") key = "precursor_RNA";
  QualifierCheck qualifiers(state, feature, key);
  qualifiers.run();

  const bool is_peptide = key == "mat_peptide" || key == "sig_peptide" || key == "transit_peptide";
  if (!is_peptide && key != "preprotein" && key != "proprotein") return;
  const Bioseq* sequence = BioseqFindFromSeqLoc(feature->location);
  // On a protein sequence these features are in their proper place. On a nucleotide they are
  // reported, and the three peptides are also held against the codons of the overlapping CDS.
  if (!sequence || !is_nucleotide(sequence->mol)) return;
  ValidErr(state, state->isTovlithInSep ? SEV_ERROR : SEV_WARNING, FeatError::InvalidForType,
           "Peptide processing feature should be remapped to the appropriate protein bioseq");
  if (is_peptide) qualifiers.CheckPeptideOnCodonBoundary();
}

// Wants a capital letter in front and an underscore anywhere: "AB_0001" passes, "AB0001" and null
// don't.
bool IsNuclAcc(const char* text) {
  return text && *text >= 'A' && *text <= 'Z' && std::strchr(text, '_');
}

void CheckForIllegalDbxref(ValidStruct* state, const ValNode* databases) {
  for (const ValNode& node : each(databases)) {
    const auto* tag = record_of<Dbtag>(&node);
    // An entry without a database name is passed over entirely, its value included.
    if (!tag || !tag->db) continue;
    const DatabaseName known = DbxrefIsValid(tag->db);
    const bool is_taxon = known.for_sources && same_text(tag->db, "taxon");
    const std::string spelling(known.spelling.empty() ? "?" : known.spelling);
    // At most one of these messages is posted per entry, so the order decides. Wrong capitals come
    // before the limits on use, and their message therefore carries the hint about OrgRef for a
    // taxon itself.
    if (!known.is_valid) {
      ValidErr(state, SEV_WARNING, FeatError::IllegalDbXref, "Illegal db_xref type %s", tag->db);
    } else if (known.bad_capitals) {
      ValidErr(state, SEV_WARNING, FeatError::IllegalDbXref,
               "Illegal db_xref type %s, legal capitalization is %s%s", tag->db, spelling.c_str(),
               is_taxon ? ", but should only be used on an OrgRef" : "");
    } else if (known.only_reference && !state->isTovlithInSep && !state->isGpsInSep) {
      ValidErr(state, SEV_WARNING, FeatError::IllegalDbXref,
               "db_xref type %s is only legal for Tovlith", tag->db);
    } else if (is_taxon) {
      ValidErr(state, SEV_WARNING, FeatError::IllegalDbXref,
               "db_xref type %s should only be used on an OrgRef", tag->db);
    }
    // Both texts are searched for SGML whatever was found about the name; a tag without an object
    // has no value to search.
    report_sgml(state, "dbxref database", tag->db);
    if (tag->tag) report_sgml(state, "dbxref value", tag->tag->str);
  }
}

}  // namespace quorl
