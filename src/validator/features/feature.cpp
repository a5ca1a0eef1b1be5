/*
 * Runs the checks that a feature gets on its own, without the index context of a sequence.
 * ValidateSeqFeat makes a FeatureCheck for one feature, and run() goes through location and
 * product, strands, accessions, partial ends, the rules of its kind, exceptions, cross-references
 * and qualifiers. The methods don't hand results to one another; they read the feature and the
 * flags in ValidStruct and report through ValidErr. Rules for genes, proteins, RNAs, coding
 * regions and imported features are delegated to their own functions, while source features,
 * bonds, exceptions, cross-references and inference are judged here.
 */
#include "validator/features/feature.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "objects/content_visitors.h"
#include "objects/features/feature_definitions.h"
#include "objects/ids/seqid.h"
#include "record_utils/feature_terms.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/flat_terms/accession_check.h"
#include "seqaccess/locations/seqloc.h"
#include "validator/features/coding_region.h"
#include "validator/features/gene_links.h"
#include "validator/features/names.h"
#include "validator/features/partial_ends.h"
#include "validator/features/qualifiers.h"
#include "validator/features/rna.h"
#include "validator/features/splice.h"
#include "validator/locations.h"
#include "validator/records.h"
#include "validator/sequence/record_class.h"
#include "validator/source/source_texts.h"

namespace quorl {
namespace {

// Each entry is compared with one phrase of the exception text after that text has been split at
// commas. An entry containing a comma could therefore never match.
constexpr const char* kExceptions[] = {"RNA editing",
                                       "reasons given in citation",
                                       "rearrangement required for product",
                                       "ribosomal slippage",
                                       "trans-splicing",
                                       "alternative processing",
                                       "artificial frameshift",
                                       "nonconsensus splice site",
                                       "modified codon recognition",
                                       "alternative start codon",
                                       "dicistronic gene",
                                       "transcribed product replaced",
                                       "translated product replaced",
                                       "transcribed pseudogene",
                                       "annotated by transcript or proteomic data",
                                       "heterogeneous population sequenced",
                                       "low-quality sequence region",
                                       "unextendable partial coding region"};
// What the processing of curated genomes may add.
constexpr const char* kProcessingExceptions[] = {
    "unclassified transcription discrepancy", "unclassified translation discrepancy",
    "mismatches in transcription", "mismatches in translation", "adjusted for low-quality genome"};

class FeatureCheck {
 public:
  // The subtype is worked out once, because the strand check and the cross-reference check both
  // need to tell CDS and mRNA from the rest.
  FeatureCheck(ValidStruct* state, SeqFeat* feature)
      : state_(state), feature_(*feature), subtype_(FindFeatDefType(feature)) {}
  void run();

 private:
  void exception_problem(const char* text) {
    // The text goes through "%s" rather than serving as the format, so a percent sign in it would
    // be printed as it is.
    ValidErr(state_, SEV_WARNING, FeatError::ExceptionProblem, "%s", text);
  }
  void CheckForBothOrBothRev();
  void check_accessions();
  void check_by_kind();
  void check_source();
  void check_bonds();
  void check_exception();
  void ValidateExceptText();
  void check_xrefs();
  void check_qualifiers();
  void check_inference(const char* value);
  void check_product();
  void check_product_name(const SeqId* id, const char* if_accession, const char* if_not);

  ValidStruct* const state_;
  SeqFeat& feature_;
  const uint8_t subtype_;
};

// Flags are gathered over all parts before anything is reported, so a location of many parts gives
// at most one strand message and one message on whole locations. CDS and mRNA get an error for the
// strands, other features a warning.
void FeatureCheck::CheckForBothOrBothRev() {
  const bool is_strict = subtype_ == FEATDEF_CDS || subtype_ == FEATDEF_MRNA;
  const char* kind = subtype_ == FEATDEF_CDS    ? "CDS"
                     : subtype_ == FEATDEF_MRNA ? "mRNA"
                                                : "Feature";
  bool both = false, both_reverse = false, whole = false;
  for (const SeqLoc& part : parts_of(feature_.location)) {
    // A whole location names just a sequence and carries no strand, so it is noted and left out of
    // the strand test.
    if (part.choice == SEQLOC_WHOLE) {
      whole = true;
      continue;
    }
    both |= SeqLocStrand(&part) == STRAND_BOTH;
    both_reverse |= SeqLocStrand(&part) == STRAND_BOTH_REV;
  }
  if (both || both_reverse) {
    const char* which = both && both_reverse ? "(forward and reverse)"
                        : both               ? "(forward)"
                                             : "(reverse)";
    ValidErr(state_, is_strict ? SEV_ERROR : SEV_WARNING, FeatError::BothStrands,
             "%s may not be on both %s strands", kind, which);
  }
  if (whole) {
    ValidErr(state_, SEV_WARNING, FeatError::WholeLocation, "%s may not have whole location", kind);
  }
}

// The visitor takes a plain function with a data pointer, so the lambda captures nothing and hands
// its result back through that pointer. The |= keeps a hit once it is found, whatever ids follow.
bool has_accession(SeqLoc* location) {
  bool found = false;
  VisitSeqIdsInSeqLoc(location, &found, [](SeqId* id, void* data) {
    // PIR, SWISS-PROT, PRF and HARNIX ids are ruled out before text_id is called, so an accession
    // in one of these doesn't count.
    const bool is_kind = id->choice != SEQID_PIR && id->choice != SEQID_SWISSPROT &&
                         id->choice != SEQID_PRF && id->choice != SEQID_HARNIX;
    const TextSeqId* text = is_kind ? text_id(id) : nullptr;
    *static_cast<bool*>(data) |= text && text->accession && *text->accession;
  });
  return found;
}

// In a record whose features use kx numbers, none should use accessions.
void FeatureCheck::check_accessions() {
  if (state_->isSmupdInSep) return;
  // Location and product have separate flags, since a record may use these numbers in one and not
  // in the other. A feature can get both messages.
  if (state_->featLocHasKx && has_accession(feature_.location)) {
    ValidErr(state_, SEV_WARNING, FeatError::FeatureRefersToAccession,
             "Feature location refers to accession");
  }
  if (state_->featProdHasKx && feature_.product && has_accession(feature_.product)) {
    ValidErr(state_, SEV_WARNING, FeatError::FeatureRefersToAccession,
             "Feature product refers to accession");
  }
}

// Compares the organism of a source feature with that of the source descriptor for the sequence.
// If the feature names another taxname and the descriptor has neither focus nor a transgenic
// subsource, the descriptor is reported. Focus on the feature itself is reported first, whether or
// not a descriptor is found.
void FeatureCheck::check_source() {
  const auto* source = record_of<BioSource>(feature_.data);
  if (!source) return;
  if (source->is_focus) {
    ValidErr(state_, SEV_ERROR, FeatError::FocusOnBioSourceFeature,
             "Focus must be on BioSource descriptor, not BioSource feature.");
  }
  Bioseq* sequence = BioseqFindFromSeqLoc(feature_.location);
  SeqDescr* item = sequence ? first_descriptor(sequence, DESCR_SOURCE) : nullptr;
  const auto* whole = item ? record_of<BioSource>(item) : nullptr;
  // Every condition here ends the check quietly: a missing organism or taxname on either side
  // leaves nothing to compare, equal names don't conflict, and focus or transgenic already
  // explains a difference.
  if (!source->org || !whole || !whole->org || !has_text(source->org->taxname) ||
      !whole->org->taxname || same_text(source->org->taxname, whole->org->taxname) ||
      whole->is_focus || has_subsource(whole, SUBSOURCE_TRANSGENIC)) {
    return;
  }
  // The message concerns the descriptor, so that is named here in place of the feature being
  // checked.
  const LookAt here(state_, static_cast<const SeqDescr*>(item));
  ValidErr(state_, SEV_ERROR, DescrError::BioSourceNeedsFocus,
           "BioSource descriptor must have focus or transgenic when BioSource feature with "
           "different taxname is present.");
}

void FeatureCheck::check_by_kind() {
  switch (feature_.data.choice) {
    case SEQFEAT_GENE:
      return check_gene(state_, &feature_);
    case SEQFEAT_PROT:
      return check_protein(state_, &feature_);
    case SEQFEAT_RNA:
      return check_rna(state_, &feature_);
    case SEQFEAT_CDREGION:
      return check_coding_region(state_, &feature_);
    case SEQFEAT_BIOSRC:
      return check_source();
    case SEQFEAT_IMP: {
      const auto* import = record_of<ImpFeat>(feature_.data);
      // Splice sites of exons are tested only when the state asks for it, and not for pseudo
      // features. The general check of imported features follows in either case.
      if (state_->validateExons && import && same_text(import->key, "exon") && !feature_.pseudo) {
        SpliceCheckEx(state_, &feature_, true);
      }
      return ValidateImpFeat(state_, &feature_);
    }
    default:
      // Kinds without a case of their own are accepted from 1 up to SEQFEAT_CLONE. Zero and
      // anything above that are reported as invalid.
      if (feature_.data.choice != 0 && feature_.data.choice <= SEQFEAT_CLONE) return;
      ValidErr(state_, SEV_ERROR, FeatError::InvalidType, "Invalid SeqFeat type [%d]",
               feature_.data.choice);
  }
}

void FeatureCheck::check_bonds() {
  if (feature_.data.choice == SEQFEAT_BOND) return;
  for (const SeqLoc& part : parts_of(feature_.location)) {
    if (part.choice != SEQLOC_BOND) continue;
    // A bond with a first point and no second is allowed on a het feature, so the loop goes on to
    // the next part. The first bond part that isn't allowed is reported and ends the search,
    // giving one message per feature.
    const auto* bond = record_of<SeqBond>(&part);
    // A ligand may be bound at one place.
    if (feature_.data.choice == SEQFEAT_HET && bond && bond->a && !bond->b) continue;
    ValidErr(state_, SEV_WARNING, FeatError::ImproperBondLocation,
             "Bond location should only be on bond features");
    return;
  }
}

void FeatureCheck::check_exception() {
  const bool is_explained = has_text(feature_.except_text);
  if (is_explained && !feature_.except) {
    ValidErr(state_, SEV_WARNING, FeatError::ExceptInconsistent,
             "Exception text is present, but exception flag is not set");
  } else if (!is_explained && feature_.except) {
    ValidErr(state_, SEV_WARNING, FeatError::ExceptInconsistent,
             "Exception flag is set, but exception text is empty");
  }
  // The phrases are checked even when the flag is missing, so one feature can be reported for the
  // inconsistency and for its wording. This test also keeps a null text from ValidateExceptText,
  // which builds a string_view from it without looking.
  if (is_explained) ValidateExceptText();
}

// Splits the text at commas and judges the phrases one at a time, while three flags remember what
// has to be weighed for the text as a whole. Those are reported after the loop, so each gives at
// most one message.
void FeatureCheck::ValidateExceptText() {
  bool in_comment = false, by_citation = false, by_processing = false;
  std::string_view rest(feature_.except_text);
  while (!rest.empty()) {
    // With no comma left, find returns npos, and the minimum turns that into the rest of the text.
    // For "RNA editing, trans-splicing" the comma is at 11, so 12 characters are removed and "
    // trans-splicing" remains to be trimmed. The next round removes all that is left, which ends
    // the loop.
    const size_t comma = std::min(rest.find(','), rest.size());
    const std::string phrase(trimmed(rest.substr(0, comma)));
    rest.remove_prefix(std::min(comma + 1, rest.size()));
    const char* text = phrase.c_str();
    if (phrase.empty()) continue;
    if (is_one_of(text, kExceptions)) {
      // A processing phrase is legal only if GPSorTovlith accepts the entry and location.
      // Otherwise it falls through to the same message as an unknown phrase.
      by_citation |= same_text(text, "reasons given in citation");
    } else if (is_one_of(text, kProcessingExceptions) &&
               GPSorTovlith(state_->topEntry, feature_.location)) {
      by_processing = true;
    } else {
      ValidErr(state_, IsNCorNT(feature_.location) ? SEV_WARNING : SEV_ERROR,
               FeatError::ExceptionProblem, "%s is not a legal exception explanation", text);
    }
    // These are words of their own, too.
    const bool is_common =
        same_text(text, "ribosomal slippage") || same_text(text, "trans-splicing");
    // Slippage and trans-splicing must make up the whole comment to count as repeated, since a
    // comment may well use them in a sentence. Other phrases count wherever they occur in the
    // comment.
    in_comment |= is_common ? same_text(feature_.comment, text) : contains(feature_.comment, text);
  }
  if (in_comment) {
    exception_problem("Exception explanation text is also found in feature comment");
  }
  // If a processing phrase was seen but the full text isn't one of them, something else stands
  // beside it. "mismatches in translation" passes alone, but "mismatches in translation, RNA
  // editing" is reported, and so are two processing phrases together.
  if (by_processing && !is_one_of(feature_.except_text, kProcessingExceptions)) {
    exception_problem("Genome processing exception should not be combined with other explanations");
  }
  if (by_citation && !feature_.cit) {
    exception_problem("Reasons given in citation exception does not have the required citation");
  }
}

// Follows the references of this feature by id and then looks at the references of the feature
// found. A sound link leads to a feature that points back to this one, and the two are a CDS and
// an mRNA.
void FeatureCheck::check_xrefs() {
  const uint16_t entity = feature_.index.entity_id;
  const auto named_by = [&](const SeqFeatXref& xref) {
    return SeqMgrGetFeatureByFeatID(entity, nullptr, nullptr, &xref.id, nullptr);
  };
  const auto problem = [&](FeatError kind, const char* text) {
    ValidErr(state_, SEV_WARNING, kind, "%s", text);
  };
  for (const SeqFeatXref& xref : each(feature_.xref)) {
    // A reference without an id can't be followed. If it has data it is left alone here, and it is
    // reported only when it has neither.
    if (xref.id.choice == 0) {
      if (xref.data.choice == 0) {
        problem(FeatError::SeqFeatXrefProblem, "SeqFeatXref with no id or data field");
      }
      continue;
    }
    const SeqFeat* other = named_by(xref);
    if (!other) {
      problem(FeatError::SeqFeatXrefFeatureMissing, "Cross-referenced feature cannot be found");
      continue;
    }
    bool has_own = false;
    for (const SeqFeatXref& back : each(other->xref)) {
      if (back.id.choice == 0) continue;
      // Set before the partner is looked up, so a back reference whose target can't be found still
      // counts as the feature having one of its own.
      has_own = true;
      const SeqFeat* partner = named_by(back);
      const uint8_t other_type = FindFeatDefType(other);
      const bool is_pair = (subtype_ == FEATDEF_CDS && other_type == FEATDEF_MRNA) ||
                           (subtype_ == FEATDEF_MRNA && other_type == FEATDEF_CDS);
      // Features are compared by address, so the lookup has to return the very object being
      // checked. Back references are judged one by one, so one leading elsewhere is reported even
      // if another leads here.
      if (partner && partner != &feature_) {
        problem(FeatError::SeqFeatXrefNotReciprocal,
                "Cross-referenced feature does not link reciprocally");
      } else if (partner && !is_pair) {
        problem(FeatError::SeqFeatXrefProblem,
                "Cross-references are not between CDS and mRNA pair");
      }
    }
    if (!has_own) {
      problem(FeatError::SeqFeatXrefProblem,
              "Cross-referenced feature does not have its own cross-reference");
    }
  }
}

void FeatureCheck::check_inference(const char* value) {
  // The result of ValidateInferenceQualifier is the index into this table, so the order must
  // follow its codes. A result of 3 prints "bad inference body"; 0 means no fault and returns
  // before the table is used, which leaves the first entry free for codes beyond the end.
  constexpr const char* kFaults[] = {"unknown error",
                                     "empty inference string",
                                     "bad inference prefix",
                                     "bad inference body",
                                     "single inference field",
                                     "spaces in inference",
                                     "same species misused",
                                     "bad inference accession",
                                     "bad inference accession version",
                                     "accession.version not public",
                                     "bad accession type"};
  const auto fault = size_t(ValidateInferenceQualifier(value, state_->inferenceAccnCheck));
  if (fault == 0) return;
  ValidErr(state_, SEV_WARNING, FeatError::InvalidInferenceValue,
           "Inference qualifier problem - %s (%s)", kFaults[fault < std::size(kFaults) ? fault : 0],
           value ? value : "?");
}

void FeatureCheck::check_qualifiers() {
  bool has_evidence = false;
  for (const VQQual& one : each(feature_.qual)) {
    // strspn counts the leading quotes and spaces. If the character after them is the terminator,
    // the value holds nothing else. The replace qualifier is exempt from this.
    if (one.val && !one.val[std::strspn(one.val, "\" ")] && !same_text(one.qual, "replace")) {
      ValidErr(state_, SEV_WARNING, FeatError::InvalidQualifierValue,
               "Qualifier other than replace has just quotation marks");
    }
    if (same_text(one.qual, "inference")) {
      // Even an inference that fails its check counts as evidence, so the obsolete qualifier below
      // isn't reported on top of it.
      has_evidence = true;
      check_inference(one.val);
    } else if (same_text(one.qual, "experiment")) {
      has_evidence = true;
    } else if (same_text(one.qual, "EC_number")) {
      check_ec_number(state_, one.val, "replaced");
    } else if (same_text(one.qual, "old_locus_tag") && Qel_StringChr(one.val, ',')) {
      ValidErr(state_, SEV_WARNING, FeatError::LocusTagProblem,
               "old_locus_tag has comma, may contain multiple values");
    }
    report_sgml(state_, "feature qualifier", one.val);
  }
  // The old evidence field needs an inference or experiment qualifier beside it. This can be
  // decided only after the whole list has been read, and records whose locations use kx numbers
  // are excused.
  if (feature_.exp_ev && !has_evidence && !state_->featLocHasKx) {
    ValidErr(state_, SEV_WARNING, FeatError::InvalidInferenceValue,
             "Inference or experiment qualifier missing but obsolete experimental evidence "
             "qualifier set");
  }
}

// Reports an id that has a name but no accession. The caller supplies two texts, and ValidateAccn
// picks between them: the first if the name itself has the form of an accession, the second if
// not.
void FeatureCheck::check_product_name(const SeqId* id, const char* if_accession,
                                      const char* if_not) {
  const TextSeqId* text =
      id->choice == SEQID_PIR || id->choice == SEQID_SWISSPROT || id->choice == SEQID_PRF
          ? nullptr
          : text_id(id);
  if (!text || has_text(text->accession) || !has_text(text->name)) return;
  ValidErr(state_, SEV_WARNING, FeatError::BadProductSeqId, "%s",
           ValidateAccn(text->name) == ACCN_VALID ? if_accession : if_not);
}

// Looks first at the id written in the product location and then at the ids of the sequence it
// leads to. A product that can't be found ends the check quietly after the first step.
void FeatureCheck::check_product() {
  if (!feature_.product) return;
  if (const SeqId* id = SeqLocId(feature_.product)) {
    check_product_name(id,
                       "Feature product should not put an accession in the Textseq-id 'name' slot",
                       "Feature product should not use Textseq-id 'name' slot");
  }
  const Bioseq* product = BioseqFindFromSeqLoc(feature_.product);
  if (!product) return;
  // Both lookups are compared by address. The product is known not to be null here, so a location
  // whose sequence isn't found can't pass for the same one.
  if (product == BioseqFindFromSeqLoc(feature_.location)) {
    ValidErr(state_, SEV_ERROR, FeatError::SelfReferentialProduct,
             "Self-referential feature product");
  }
  for (const SeqId& id : each(product->id)) {
    check_product_name(&id,
                       "Protein bioseq has Textseq-id 'name' that looks like it is derived from a "
                       "nucleotide accession",
                       "Protein bioseq has Textseq-id 'name' and no accession");
  }
}

// The order of the calls is the order in which messages for a feature appear.
void FeatureCheck::run() {
  ValidateSeqLoc(state_, feature_.location, "Location");
  ValidateSeqLoc(state_, feature_.product, "Product");
  CheckForBothOrBothRev();
  check_accessions();
  check_partial(state_, &feature_);
  CheckForIllegalDbxref(state_, feature_.dbxref);
  check_by_kind();
  check_bonds();
  // Imported features have had their own check in check_by_kind, so this one is for the other
  // kinds.
  if (feature_.data.choice != SEQFEAT_IMP) ValidateNonImpFeat(state_, &feature_);
  check_exception();
  check_xrefs();
  report_sgml(state_, "feature comment", feature_.comment);
  check_qualifiers();
  check_product();
  ValidateGoTermUserObject(state_, feature_.ext);
  check_gene_link(state_, &feature_);
}

}  // namespace

void ValidateSeqFeat(ValidStruct* state, SeqFeat* feature) {
  // A feature without a location is passed over entirely, since the checks above walk its parts
  // and look up its sequence.
  if (feature->location) FeatureCheck(state, feature).run();
}

}  // namespace quorl
