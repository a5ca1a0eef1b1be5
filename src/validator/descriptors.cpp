/*
 * Validates the descriptors of a sequence one at a time, both by themselves and against those seen
 * before. ValidateSeqDescrCommon makes a short-lived DescriptorCheck for each descriptor, and
 * run() picks the check by the descriptor's choice. What must be remembered from one descriptor to
 * the next, such as first values, blocks, dates and the first organism, lives in the
 * BioseqValidState, so the same one has to be passed for all descriptors that are to be compared.
 * Other repeats are found by looking ahead along the descriptor's next pointers.
 */
#include "validator/descriptors.h"

#include <string>

#include "objects/database_blocks.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "record_utils/feature_terms.h"
#include "record_utils/texts.h"
#include "seqaccess/features/ranges.h"
#include "validator/dates.h"
#include "validator/records.h"
#include "validator/source/source_texts.h"

namespace quorl {
namespace {

bool IsXr(const Bioseq* sequence) { return has_curated_accession(sequence, {"XR_"}); }

// Either sign is enough: the origin of the source, or the division "SYN". Without a source
// descriptor the answer is no.
bool IsSynthetic(Bioseq* sequence) {
  const BioSource* source = source_descriptor_of(sequence);
  return source && (source->origin == ORIGIN_SYNTHETIC || same_text(division_of(source), "SYN"));
}

// One RNA feature whose product contains "microRNA" is enough; the search respects case.
bool IsMicroRNA(Bioseq* sequence) {
  for (const FeatureIndexContext& rna : features_on(sequence, SEQFEAT_RNA, FEATDEF_OTHERRNA)) {
    if (GetRNAProductString(rna.feature).find("microRNA") != std::string::npos) return true;
  }
  return false;
}

// Checks a single descriptor. It owns nothing: the record, the state and the descriptor must
// outlive it, and results that later descriptors need are written to the record.
class DescriptorCheck {
 public:
  DescriptorCheck(BioseqValidState* record, SeqDescr* descriptor)
      : record_(*record), state_(record->state), descriptor_(descriptor) {}

  void run();

 private:
  void invalid(const char* text, int severity = SEV_ERROR) {
    ValidErr(state_, severity, DescrError::InvalidForType, "%s", text);
  }
  // The first value is kept, and a later one that differs posted.
  void agrees(int32_t* first, int32_t value, const char* kind) {
    // A negative number means that no value has been seen, so 0 counts as a value. Of 4, 6, 6 the
    // 4 is stored and both sixes are posted against it, because the first value is never replaced
    // here.
    if (*first < 0) {
      *first = value;
    } else if (*first != value) {
      inconsistent_values(kind, *first, value);
    }
  }
  void inconsistent_values(const char* kind, int32_t first, int32_t value) {
    ValidErr(state_, SEV_ERROR, DescrError::Inconsistent, "Inconsistent %s [%d] and [%d]", kind,
             first, value);
  }
  const char* text() const { return record_of<char>(descriptor_); }
  // Returns whether there is text to examine, having posted the finding if there is none. Callers
  // that go on to read the text must stop on false.
  bool needs_text(const char* kind) {
    if (!EmptyOrNullString(text())) return true;
    ValidErr(state_, SEV_ERROR, DescrError::MissingText, "%s descriptor needs text", kind);
    return false;
  }

  void check_molecule(int32_t value);
  void check_modifier(int32_t value);
  void check_name();
  void check_title();
  void check_comment();
  void check_block(const char* name);
  void check_keywords(const ValNode* keywords);
  void check_date();
  void check_source(const BioSource& source);
  void check_organism(const OrgRef* organism);
  void check_molinfo(const MolInfo& info);
  void check_biomol(uint8_t biomol);
  void check_tech(uint8_t tech);

  BioseqValidState& record_;
  ValidStruct* const state_;
  SeqDescr* const descriptor_;
};

// Only values that suit a nucleic acid are remembered for comparison. Unknown, other and peptide
// are left out, so they cause no second finding about inconsistency.
void DescriptorCheck::check_molecule(int32_t value) {
  if (value == KXBBMOL_UNKNOWN || value == KXBBMOL_OTHER) {
    invalid("KXBB-mol unknown or other used");
  } else if (value == KXBBMOL_PEPTIDE) {
    if (!record_.isProtein) invalid("Nucleic acid with KXBB-mol = peptide");
  } else if (record_.isProtein) {
    ValidErr(state_, SEV_ERROR, DescrError::InvalidForType, "KXBB-mol [%d] used on protein", value);
  } else {
    agrees(&record_.first_mol, value, "KXBB-mol");
  }
}

void DescriptorCheck::check_modifier(int32_t value) {
  int32_t* const first = record_.first_modifier;
  // Indexes into first_modifier, one for each group of modifiers that exclude each other; the
  // array needs at least four entries, which start out negative.
  enum { nucleic_acid, location, completeness, ends };
  switch (value) {
    case KXBBMOD_DNA:
    case KXBBMOD_RNA:
      if (record_.isProtein) {
        ValidErr(state_, SEV_ERROR, DescrError::InvalidForType,
                 "Nucleic acid KXBB-mod [%d] on protein", value);
      } else {
        agrees(&first[nucleic_acid], value, "KXBB-mod");
      }
      break;
    case KXBBMOD_MITOCHONDRIAL:
    case KXBBMOD_CHLOROPLAST:
    case KXBBMOD_KINETOPLAST:
    case KXBBMOD_CYANELLE:
    case KXBBMOD_MACRONUCLEAR:
      agrees(&first[location], value, "KXBB-mod");
      break;
    case KXBBMOD_PARTIAL:
    case KXBBMOD_COMPLETE:
      agrees(&first[completeness], value, "KXBB-mod");
      // A complete sequence cannot lack an end. The new value is tested and not the stored one,
      // which may still be KXBBMOD_PARTIAL from an earlier descriptor.
      if (value == KXBBMOD_COMPLETE && first[ends] >= 0) {
        inconsistent_values("KXBB-mod", first[ends], value);
      }
      break;
    case KXBBMOD_NO_LEFT:
    case KXBBMOD_NO_RIGHT:
      // The same conflict in the opposite order: "complete" came first and a missing end follows.
      // Both orders need their own test, since each value is seen once, when it arrives.
      if (first[completeness] == KXBBMOD_COMPLETE) {
        inconsistent_values("KXBB-mod", first[completeness], value);
        // Stored directly, as agrees() would post another finding if a different end had been
        // stored before.
        first[ends] = value;
      } else {
        agrees(&first[ends], value, "KXBB-mod");
      }
      break;
    case KXBBMOD_OTHER:
      ValidErr(state_, SEV_ERROR, DescrError::Unknown, "KXBB-mod = other used");
      break;
    default:
      break;
  }
}

// Missing text does not end the check, as repeated names are reported in any case. Each name looks
// only at those after it, so a pair is reported once: three names give 2 + 1 = 3 findings.
void DescriptorCheck::check_name() {
  needs_text("Name");
  for (const SeqDescr& later : each(descriptor_->next)) {
    if (later.choice != DESCR_NAME) continue;
    const char* other = record_of<char>(&later);
    const bool is_same = has_text(other) && same_text(other, text());
    ValidErr(state_, SEV_WARNING, DescrError::MultipleNames,
             "Undesired multiple name descriptors, %s text", is_same ? "identical" : "different");
  }
}

// Tells whether a title ends in a comma, semicolon or colon, or in a full stop that follows
// another mark. Trailing blanks are ignored and very short titles pass. "Gene," is bad, "cDNA." is
// good because a letter precedes the full stop, and "cDNA.." is bad again.
bool has_bad_end(const std::string& title) {
  constexpr size_t kFirstTested = 3;  // 0-based
  const size_t end = title.find_last_not_of(' ');
  // The size counts trailing blanks but end does not: "abc," has 4 characters and passes, while
  // "abc, " has 5, ends at index 3 and is tested. The test for npos covers titles made of blanks.
  if (title.size() <= kFirstTested + 1 || end == std::string::npos || end < kFirstTested) {
    return false;
  }
  const auto is_mark = [](char c) { return c == ',' || c == ';' || c == ':'; };
  if (is_mark(title[end])) return true;
  return title[end] == '.' &&
         (end == kFirstTested || title[end - 1] == '.' || is_mark(title[end - 1]));
}

// Unlike names, a title reports later ones just once, however many follow: three titles give two
// findings, from the first and the second.
void DescriptorCheck::check_title() {
  const bool is_readable = needs_text("Title");
  for (const SeqDescr& later : each(descriptor_->next)) {
    if (later.choice != DESCR_TITLE) continue;
    ValidErr(state_, SEV_ERROR, DescrError::MultipleTitles, "Undesired multiple title descriptors");
    break;
  }
  // The tests below build a std::string from the text, which must not be done with a null pointer.
  if (!is_readable) return;
  if (has_bad_end(text())) {
    ValidErr(state_, SEV_WARNING, DescrError::BadPunctuation,
             "Title descriptor ends in bad punctuation");
  }
  if (StringHasLMID(text())) {
    ValidErr(state_, SEV_WARNING, DescrError::TitleHasLMID, "Title descriptor has internal LMID");
  }
}

// Stops when there is no text, so two empty comments are not reported as identical. Different
// comments may stand side by side; only repeats of the same text are posted, once for each later
// copy.
void DescriptorCheck::check_comment() {
  if (!needs_text("Comment")) return;
  if (SerialNumberInString(text())) {
    ValidErr(state_, SEV_INFO, DescrError::SerialInComment,
             "Comment may refer to reference by serial number - attach reference specific comments "
             "to the reference REMARK instead.");
  }
  for (const SeqDescr& later : each(descriptor_->next)) {
    if (later.choice != DESCR_COMMENT || !same_text(record_of<char>(&later), text())) continue;
    ValidErr(state_, SEV_WARNING, DescrError::MultipleComments,
             "Undesired multiple comment descriptors, identical text");
  }
}

// Each kind of block has its own slot, indexed by the descriptor's choice, so a PDB block does not
// clash with an EMBL one. The slot is taken by reference so that the first block is stored in the
// record.
void DescriptorCheck::check_block(const char* name) {
  const SeqDescr*& first = record_.first_block[descriptor_->choice];
  if (first) {
    ValidErr(state_, SEV_ERROR, DescrError::Inconsistent, "Multiple %s blocks", name);
  } else {
    first = descriptor_;
  }
}

// Collects both marks over the whole list before judging, so their order and distance do not
// matter.
void DescriptorCheck::check_keywords(const ValNode* keywords) {
  bool experimental = false, inferential = false;
  for (const ValNode& word : each(keywords)) {
    experimental |= same_text(record_of<char>(&word), "TPA:experimental");
    inferential |= same_text(record_of<char>(&word), "TPA:inferential");
  }
  if (experimental && inferential) {
    ValidErr(state_, SEV_ERROR, DescrError::Inconsistent,
             "TPA:experimental and TPA:inferential should not both be in the same set of keywords");
  }
}

std::string printed(const Date* date) {
  // Starts out empty, so that the result is an empty text if DatePrint writes nothing.
  char buffer[64] = "";
  DatePrint(date, buffer, sizeof buffer);
  return buffer;
}

// The date is not null here, as run() has returned before in that case. A faulty date is reported
// but still compared and possibly kept.
void DescriptorCheck::check_date() {
  const auto* date = record_of<Date>(descriptor_);
  const bool is_creation = descriptor_->choice == DESCR_CREATE_DATE;
  if (const uint16_t faults = DateIsBad(date, true)) {
    PrintBadDateError(state_, faults, SEV_ERROR, GenericError::BadDate,
                      is_creation ? "Create date has error" : "Update date has error");
  }
  // Only create dates have to agree among themselves; several different update dates are accepted.
  if (is_creation && record_.create_date && DateMatch(date, record_.create_date, false) != 0) {
    ValidErr(state_, SEV_WARNING, DescrError::Inconsistent,
             "Inconsistent create_dates [%s] and [%s]", printed(date).c_str(),
             printed(record_.create_date).c_str());
  }
  // Pairs the new date with the stored one of the other kind, so the test works whichever
  // descriptor comes first. While the other kind has not been seen, its pointer is null and
  // nothing is compared.
  const Date* create = is_creation ? date : record_.create_date;
  const Date* update = is_creation ? record_.update_date : date;
  if (create && update && DateMatch(create, update, false) == 1) {
    ValidErr(state_, SEV_WARNING, DescrError::Inconsistent,
             "Inconsistent create_date [%s] and update_date [%s]", printed(create).c_str(),
             printed(update).c_str());
  }
  // Must come last: stored earlier, a first create date would be compared with itself. The
  // reference makes the assignment reach the field in the record.
  const Date*& first = is_creation ? record_.create_date : record_.update_date;
  if (!first) first = date;
}

void DescriptorCheck::check_source(const BioSource& source) {
  Bioseq* sequence = record_.bioseq;
  // Focus sets a descriptor apart from source features, so it is pointless without any. Proteins,
  // segmented sequences and their parts are exempt.
  if (source.is_focus && !record_.isProtein && sequence->repr != REPR_SEG &&
      !SeqMgrGetParentOfPart(sequence, nullptr) && !first_feature(sequence, SEQFEAT_BIOSRC, 0)) {
    ValidErr(state_, SEV_ERROR, DescrError::UnnecessaryBioSourceFocus,
             "BioSource descriptor has focus, but no BioSource feature");
  }
  const MolInfo* info = molinfo_of(sequence);
  // A missing MolInfo counts as not being "other", so a synthetic origin is then reported as well.
  if (source.origin == ORIGIN_SYNTHETIC && !(info && info->biomol == BIOMOL_OTHER)) {
    invalid("Molinfo-biomol other should be used if Biosource-location is synthetic", SEV_WARNING);
  }
  if (source.org) check_organism(source.org);
}

// Compares in two directions. Looking back, a taxname that differs from the first organism's is
// inconsistent; looking ahead, an equal taxname is a superfluous repeat. Two sources named alike
// thus give one finding, on the earlier, and two named differently give one on the later. The
// record keeps a pointer to the first organism, not a copy.
void DescriptorCheck::check_organism(const OrgRef* organism) {
  if (!record_.firstOrg) {
    record_.firstOrg = organism;
  } else if (organism->taxname && record_.firstOrg->taxname &&
             !equal_text(organism->taxname, record_.firstOrg->taxname)) {
    ValidErr(state_, SEV_ERROR, DescrError::Inconsistent, "Inconsistent taxnames [%s] and [%s]",
             organism->taxname, record_.firstOrg->taxname);
  }
  for (const SeqDescr& later : each(descriptor_->next)) {
    const OrgRef* other = nullptr;
    if (later.choice == DESCR_ORG) {
      // An organism can stand in a descriptor of its own or inside a source, and both forms count
      // as repeats of each other. The source's pointer is tested before it is followed to org.
      other = record_of<OrgRef>(&later);
    } else if (later.choice == DESCR_SOURCE && later.data.pointer_value) {
      other = record_of<BioSource>(&later)->org;
    }
    if (!other || !equal_text(other->taxname, organism->taxname)) continue;
    ValidErr(state_, SEV_ERROR, DescrError::MultipleBioSources,
             "Undesired multiple source descriptors");
  }
}

// Judges the special values by the kind of sequence and sends just the ordinary ones to agrees(),
// so unknown or other beside an ordinary value is not called inconsistent.
void DescriptorCheck::check_biomol(uint8_t biomol) {
  Bioseq* sequence = record_.bioseq;
  switch (biomol) {
    case BIOMOL_UNKNOWN:
      invalid("Molinfo-biomol unknown used");
      break;
    case BIOMOL_PEPTIDE:
      if (!record_.isProtein) invalid("Nucleic acid with Molinfo-biomol = peptide");
      break;
    case BIOMOL_OTHER_GENETIC:
      if (!record_.isArtificial) invalid("Molinfo-biomol = other genetic", SEV_WARNING);
      break;
    case BIOMOL_OTHER:
      // "Other" is accepted for any one of these three reasons. The features are searched last,
      // and only if the first two do not apply.
      if (!IsXr(sequence) && !IsSynthetic(sequence) && !IsMicroRNA(sequence)) {
        invalid("Molinfo-biomol other used", SEV_WARNING);
      }
      break;
    default:
      if (record_.isProtein) {
        ValidErr(state_, SEV_ERROR, DescrError::InvalidForType,
                 "Molinfo-biomol [%d] used on protein", biomol);
      } else {
        agrees(&record_.first_biomol, biomol, "Molinfo-biomol");
      }
  }
}

// Methods for nucleic acids are refused on proteins and the reverse; values in neither list suit
// both.
void DescriptorCheck::check_tech(uint8_t tech) {
  switch (tech) {
    case TECH_EST:
    case TECH_STS:
    case TECH_GENEMAP:
    case TECH_PHYSMAP:
    case TECH_HTGS_1:
    case TECH_HTGS_2:
    case TECH_HTGS_3:
    case TECH_FLI_CDNA:
    case TECH_HTGS_0:
    case TECH_HTC:
    case TECH_WGS:
    case TECH_BARCODE:
    case TECH_COMPOSITE_WGS_HTGS:
      if (record_.isProtein) invalid("Protein with nucleic acid sequence method");
      break;
    case TECH_CONCEPT_TRANS:
    case TECH_SEQ_PEPT:
    case TECH_BOTH:
    case TECH_SEQ_PEPT_OVERLAP:
    case TECH_SEQ_PEPT_HOMOL:
    case TECH_CONCEPT_TRANS_A:
      if (!record_.isProtein) invalid("Nucleic acid with protein sequence method");
      break;
    default:
      break;
  }
  // Reached for every value, including one refused above, so a wrong method can also be posted as
  // inconsistent with the first. Zero is stored like any other: 0 followed by 1 is posted.
  agrees(&record_.first_tech, tech, "Molinfo-tech");
}

// Combines the biomol with two marks of the record that should go together, isSynthetic and
// isArtificial. Either without the other is posted, whatever the biomol is.
void DescriptorCheck::check_molinfo(const MolInfo& info) {
  check_biomol(info.biomol);
  const bool needs_other = info.biomol != BIOMOL_PEPTIDE && info.biomol != BIOMOL_OTHER_GENETIC;
  if (record_.isSynthetic) {
    if (info.biomol != BIOMOL_OTHER_GENETIC && !record_.isProtein) {
      invalid("synthetic construct should have other-genetic", SEV_WARNING);
    }
    if (!record_.isArtificial) {
      invalid("synthetic construct should have artificial origin", SEV_WARNING);
    }
  } else if (record_.isArtificial) {
    invalid("artificial origin should have other-genetic and synthetic construct", SEV_WARNING);
  }
  // Independent of the tests above, so several findings may arise. A nucleic acid that is both
  // synthetic and artificial, with an ordinary biomol, gets one here and one from the first test;
  // with other-genetic it gets neither.
  if (record_.isArtificial && needs_other) {
    invalid("artificial origin should have other-genetic", SEV_WARNING);
  }
  check_tech(info.tech);
  agrees(&record_.first_completeness, info.completeness, "Molinfo-completeness");
}

void DescriptorCheck::run() {
  // This choice keeps a number in data instead of a pointer, so it has to be handled before the
  // test for a null pointer below.
  if (descriptor_->choice == DESCR_MOL_TYPE) return check_molecule(descriptor_->data.int_value);
  if (descriptor_->choice == DESCR_METHOD) {
    if (!record_.isProtein) invalid("Nucleic acid with protein sequence method");
    return;
  }
  // The textual descriptors also precede that test, because a null text is to be reported as
  // missing and not passed over in silence.
  switch (descriptor_->choice) {
    case DESCR_NAME:
      return check_name();
    case DESCR_TITLE:
      return check_title();
    case DESCR_COMMENT:
      return check_comment();
    case DESCR_REGION:
      needs_text("Region");
      return;
    default:
      break;
  }
  // The checks below follow the pointer without testing it again, so an empty descriptor ends here
  // without a finding.
  if (!descriptor_->data.pointer_value) return;
  switch (descriptor_->choice) {
    case DESCR_MODIF:
      // One descriptor holds a list of modifiers, and each is compared with those before it, in
      // this list or in earlier descriptors.
      for (const ValNode& value : each(record_of<ValNode>(descriptor_))) {
        check_modifier(value.data.int_value);
      }
      break;
    case DESCR_PIR:
      check_block("PIR");
      break;
    case DESCR_MARDECK:
      check_block("Mardeck");
      check_keywords(record_of<VQBlock>(descriptor_)->keywords);
      break;
    case DESCR_SP:
      check_block("SWISS-PROT");
      break;
    case DESCR_EMBL:
      check_block("EMBL");
      check_keywords(record_of<EMBLBlock>(descriptor_)->keywords);
      break;
    case DESCR_PRF:
      check_block("PRF");
      break;
    case DESCR_PDB:
      check_block("PDB");
      break;
    case DESCR_PUB:
      // Nothing is examined here; the record just notes that a publication was present.
      record_.gotPub = true;
      break;
    case DESCR_USER: {
      const auto* object = record_of<UserObject>(descriptor_);
      if (equal_text(type_of(object), "StructuredComment") && !object->data) {
        ValidErr(state_, SEV_WARNING, DescrError::UserObjectProblem,
                 "Structured Comment user object descriptor is empty");
      }
      break;
    }
    case DESCR_CREATE_DATE:
    case DESCR_UPDATE_DATE:
      check_date();
      break;
    case DESCR_SOURCE:
      check_source(*record_of<BioSource>(descriptor_));
      break;
    case DESCR_ORG:
      check_organism(record_of<OrgRef>(descriptor_));
      break;
    case DESCR_MOLINFO:
      check_molinfo(*record_of<MolInfo>(descriptor_));
      break;
    default:
      break;
  }
}

}  // namespace

void ValidateSeqDescrCommon(BioseqValidState* record, SeqDescr* descriptor) {
  // A named object lives until the function ends, so the descriptor stays the object at hand for
  // every finding that run() posts.
  const LookAt here(record->state, descriptor, record->bioseq);
  DescriptorCheck(record, descriptor).run();
}

}  // namespace quorl
