// Features that are there twice: two of one kind with exactly the same intervals.
#include <algorithm>

#include "objects/annotation.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "record_utils/genes.h"
#include "runtime/threads/thread_context.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/seqloc.h"
#include "validator/records.h"
#include "validator/sequence/feature_pass.h"
#include "validator/sequence/record_class.h"

namespace quorl {
namespace {

// Both lists are walked in step, so the order counts: the same qualifiers in another order differ.
// If either feature has no qualifiers at all, they are taken to agree.
bool VQQualsDiffer(const VQQual* a, const VQQual* b) {
  if (!a || !b) return false;
  for (; a && b; a = a->next, b = b->next) {
    if (!same_text(a->qual, b->qual) || !same_text(a->val, b->val)) return true;
  }
  // Here one list has run out first, so the longer one has a qualifier without a partner.
  return a || b;
}

const char* replacement_of(const SeqFeat* feature) {
  for (const VQQual& one : each(feature->qual)) {
    if (same_text(one.qual, "replace")) return one.val;
  }
  return nullptr;
}
// Two variations at one place are told apart by what they put there. Both must name a replacement;
// a missing one proves nothing.
bool ReplaceQualsDiffer(const SeqFeat* a, const SeqFeat* b) {
  const char *one = replacement_of(a), *other = replacement_of(b);
  return one && other && !same_text(one, other);
}

// A feature without a cross-reference is not held to differ.
bool DifferentDbxrefs(const SeqFeat* a, const SeqFeat* b) {  // of the first ones
  if (!a->dbxref || !b->dbxref) return false;
  const auto *one = record_of<Dbtag>(a->dbxref), *other = record_of<Dbtag>(b->dbxref);
  if (!one || !other) return false;
  // The tags are compared only if both are there; otherwise the database names alone decide.
  return !same_text(one->db, other->db) ||
         (one->tag && other->tag && !ObjectIdMatchEx(one->tag, other->tag, false));
}

bool FlybaseDbxrefs(const SeqFeat* feature) {
  for (const ValNode& node : each(feature->dbxref)) {
    const char* database = record_of<Dbtag>(&node) ? record_of<Dbtag>(&node)->db : nullptr;
    if (equal_text(database, "FLYBASE") || equal_text(database, "FlyBase")) return true;
  }
  return false;
}

// Tables with different titles may say the same again.
bool DescsSame(const AnnotDesc* a, const AnnotDesc* b) {
  // A table without a descriptor agrees with any other, so its features are still compared.
  if (!a || !b) return true;
  return a->choice == b->choice && (a->choice == ANNOTDESC_NAME || a->choice == ANNOTDESC_TITLE) &&
         same_text(record_of<char>(a), record_of<char>(b));
}

// Compares the gene features by address, not by name. A feature without a gene counts as not
// different.
bool GeneXrefsDifferent(const SeqFeat* a, const SeqFeat* b) {
  const SeqFeat *one = GetGeneForFeature(a), *other = GetGeneForFeature(b);
  return one && other && one != other;
}

// Each local id overwrites the one before, and a textual id sets the number back to 0. Ids 5 and
// then 7 give 7; 5 and then a text give 0.
int32_t numbered_xref(const SeqFeat* feature) {  // the last one, 0 for none
  int32_t number = 0;
  for (const SeqFeatXref& xref : each(feature->xref)) {
    const auto* id = xref.id.choice == FEATID_LOCAL ? record_of<ObjectId>(xref.id) : nullptr;
    if (id) number = id->str ? 0 : id->id;
  }
  return number;
}
// Only positive numbers count, since 0 also stands for no number.
bool HaveUniqueFeatIDXrefs(const SeqFeat* a, const SeqFeat* b) {
  const int32_t one = numbered_xref(a), other = numbered_xref(b);
  return one > 0 && other > 0 && one != other;
}

const SeqFeat* linked(const SeqFeat* feature, uint8_t subtype) {
  for (const SeqFeat* other : cross_referenced(feature)) {
    if (FindFeatDefType(other) == subtype) return other;
  }
  return nullptr;
}

uint8_t frame_of(const SeqFeat* feature) {
  const auto* region =
      feature->data.choice == SEQFEAT_CDREGION ? record_of<CdRegion>(feature->data) : nullptr;
  return region ? region->frame : 0;
}
// Raising 0 to 1 makes an unset frame equal to the first: 0 and 1 agree, while 0 and 2 differ.
bool frames_differ(const SeqFeat* a, const SeqFeat* b) {  // 0 and 1 are the same
  return std::max<int>(frame_of(a), 1) != std::max<int>(frame_of(b), 1);
}

// Alternative transcripts may share intervals, so features at one place are no duplicates when
// their partners differ. For coding regions, two distinct mRNAs are enough. For mRNAs, the linked
// coding regions must also differ in location or frame.
bool are_linked_to_others(const FeatureIndexContext& a, const FeatureIndexContext& b) {
  if (a.subtype == FEATDEF_CDS) {
    const SeqFeat *one = linked(a.feature, FEATDEF_MRNA), *other = linked(b.feature, FEATDEF_MRNA);
    return one && other && one != other;
  }
  if (a.subtype != FEATDEF_MRNA) return false;
  const SeqFeat *one = linked(a.feature, FEATDEF_CDS), *other = linked(b.feature, FEATDEF_CDS);
  return one && other && one != other &&
         (SeqLocCompare(one->location, other->location) != SEQLOC_COMP_EQUAL ||
          frames_differ(one, other));
}

// The intervals are stored as two numbers each, hence twice the count. The counts must be compared
// before the arrays, or std::equal could read past the end of the second. Strands differ only if
// just one of them is minus; plus and unknown agree.
bool have_same_place(const FeatureIndexContext& a, const FeatureIndexContext& b) {
  return a.left == b.left && a.right == b.right && a.subtype == b.subtype &&
         (a.strand == STRAND_MINUS) == (b.strand == STRAND_MINUS) &&
         a.interval_count == b.interval_count && a.intervals && b.intervals &&
         std::equal(a.intervals, a.intervals + 2 * a.interval_count, b.intervals);
}

bool is_partial(const FeatureIndexContext& context) {
  return context.partial_left || context.partial_right;
}

// Judges a feature against the one before it in the list. One object has to serve the whole
// sequence, since is_lowered_ carries over from pair to pair. It holds references, so the record
// and the rules must outlive it.
class DuplicateCheck {
 public:
  DuplicateCheck(const BioseqValidState& record, const DuplicateRules& rules)
      : record_(record), rules_(rules) {}

  // First the place and the tables must agree, then severity_of gives a severity, which the
  // exemptions can cancel. What remains is reported either as a full duplicate or as one with
  // differing labels, not as both.
  void compare(const FeatureIndexContext& one, const FeatureIndexContext& last) {
    if (!have_same_place(one, last)) return;
    const bool same_table = one.annot == last.annot;
    if (!same_table && one.annot && last.annot && !DescsSame(one.annot->desc, last.annot->desc)) {
      return;
    }
    const bool same_content = same_text(one.label, last.label) &&
                              same_text(one.feature->comment, last.feature->comment) &&
                              !VQQualsDiffer(one.feature->qual, last.feature->qual);
    // This comes before the exemptions and before severity_for_labels, because it may set
    // is_lowered_, which the latter reads.
    int severity = severity_of(one, last, same_content);
    const uint8_t subtype = one.subtype;
    if (severity == SEV_NONE ||
        (subtype == FEATDEF_REGION && DifferentDbxrefs(one.feature, last.feature)) ||
        (subtype == FEATDEF_VARIATION && ReplaceQualsDiffer(one.feature, last.feature)) ||
        are_linked_to_others(one, last)) {
      return;
    }
    const LookAt here(record_.state, one.feature);
    const char* place = same_table ? "" : " (packaged in different feature table)";
    if (same_content) {
      // Features of two different genes may rightly look alike, so this lowers even an error to a
      // warning.
      if (GeneXrefsDifferent(one.feature, last.feature)) severity = SEV_WARNING;
      ValidErr(record_.state, severity, FeatError::FeatContentDup, "Duplicate feature%s", place);
      return;
    }
    const bool has_product = subtype == FEATDEF_CDS || subtype == FEATDEF_MRNA;
    // Different publications may cover the same stretch. Coding regions and mRNAs are let off if
    // their numbered links differ and the products on this sequence were found to be distinct.
    if (subtype == FEATDEF_PUB || (rules_.distinct_products && has_product &&
                                   HaveUniqueFeatIDXrefs(one.feature, last.feature))) {
      return;
    }
    // Across tables the severity is a plain warning, and partial ends and feature kinds are not
    // looked at.
    severity = same_table ? severity_for_labels(one, last, severity) : int(SEV_WARNING);
    if (severity == SEV_NONE) return;
    ValidErr(record_.state, severity, FeatError::DuplicateFeat,
             "Features have identical intervals, but labels differ%s", place);
  }

 private:
  int severity_of(const FeatureIndexContext& one, const FeatureIndexContext& last,
                  bool same_content);
  int severity_for_labels(const FeatureIndexContext& one, const FeatureIndexContext& last,
                          int severity) const;

  const BioseqValidState& record_;
  const DuplicateRules& rules_;
  bool is_lowered_ = false;  // for the fly, whose record has been curated
};

// The rules run from weak to strong and a later one overrides an earlier one. A gene on a curated
// record goes to error or, for the fly, warning, then to warning, and with a FlyBase reference
// back to error. Repeat regions, bonds and sites end as warnings whatever came before.
int DuplicateCheck::severity_of(const FeatureIndexContext& one, const FeatureIndexContext& last,
                                bool same_content) {
  const SeqLoc* location = one.feature->location;
  const uint8_t subtype = one.subtype;
  const bool is_curated = GPSorNTorNCorNGorNW(record_.state->topEntry, location);
  int severity = SEV_WARNING;
  const bool is_mild = subtype == FEATDEF_PUB || subtype == FEATDEF_REGION ||
                       subtype == FEATDEF_MISC_FEATURE || subtype == FEATDEF_STS ||
                       subtype == FEATDEF_VARIATION;
  if (!is_mild && (is_curated || IsMardeckAccn(location) || IsGeneralAccn(location))) {
    severity = rules_.is_drosophila ? SEV_WARNING : SEV_ERROR;
    is_lowered_ |= rules_.is_drosophila;
  }
  if (subtype == FEATDEF_CDS && frames_differ(one.feature, last.feature)) {
    severity = SEV_WARNING;
    // A short piece that may be read in any frame.
    if (!same_content && one.interval_count == 1 && last.left == 0 &&
        last.right == last_position(record_.bioseq) && last.partial_left && last.partial_right) {
      // The piece covers the sequence from 0 to its last position in one interval and is partial
      // at both ends, so nothing fixes its frame.
      severity = SEV_NONE;
    }
  }
  if (is_curated) severity = SEV_WARNING;
  if (FlybaseDbxrefs(one.feature) || FlybaseDbxrefs(last.feature)) severity = SEV_ERROR;
  if (subtype == FEATDEF_REPEAT_REGION || subtype == FEATDEF_BOND || subtype == FEATDEF_SITE) {
    severity = SEV_WARNING;
  }
  return severity;
}

// Called only for pairs in one table whose contents differ. It may drop the report, lower it to a
// warning or keep the severity it was given.
int DuplicateCheck::severity_for_labels(const FeatureIndexContext& one,
                                        const FeatureIndexContext& last, int severity) const {
  if (one.partial_left != last.partial_left || one.partial_right != last.partial_right) {
    return SEV_NONE;
  }
  // The ends of both were just found equal, so testing those of one is enough; the partial flags
  // are separate and need both.
  const bool either_partial = is_partial(one) || one.feature->partial || last.feature->partial;
  switch (one.subtype) {
    case FEATDEF_GENE:
      // Both genes must carry the exception, and is_lowered_ must have been set by this pair or an
      // earlier one.
      if (is_lowered_ && Qel_StringStr(one.feature->except_text, "dicistronic gene") &&
          Qel_StringStr(last.feature->except_text, "dicistronic gene")) {
        return SEV_NONE;
      }
      if (either_partial || (one.feature->pseudo && last.feature->pseudo)) return SEV_WARNING;
      break;
    case FEATDEF_CDS:
      if (rules_.is_viral && either_partial) return SEV_WARNING;
      if (rules_.tech == TECH_HTGS_1 || rules_.tech == TECH_HTGS_2 || rules_.tech == TECH_HTGS_3) {
        return SEV_WARNING;
      }
      break;
    case FEATDEF_MRNA:
      if (either_partial) return SEV_WARNING;
      break;
    default:
      break;
  }
  return one.feature->data.choice == SEQFEAT_IMP ? int(SEV_WARNING) : severity;
}

bool is_peptide(const FeatureIndexContext& one) {
  return one.subtype == FEATDEF_MAT_PEPTIDE_AA || one.subtype == FEATDEF_SIG_PEPTIDE_AA ||
         one.subtype == FEATDEF_TRANSIT_PEPTIDE_AA;
}

// Tests only one.left against last.right, which relies on the list being in order of position. A
// single shared position is an overlap: if last ends at 20, a start at 20 is reported and one at
// 21 is not. The exception on either feature is enough to skip the pair.
void check_peptides(const BioseqValidState& record, const FeatureIndexContext& one,
                    const FeatureIndexContext& last) {
  if (!is_peptide(one) || !is_peptide(last) || one.left > last.right ||
      is_excepted(one.feature, "alternative processing") ||
      is_excepted(last.feature, "alternative processing")) {
    return;
  }
  // The coding region only serves to name its sequence in the message; if it or its sequence isn't
  // found, the message goes out without the addition.
  const SeqFeat* coding_region = SeqMgrGetCDSgivenProduct(record.bioseq, nullptr);
  const Bioseq* parent = coding_region ? BioseqFindFromSeqLoc(coding_region->location) : nullptr;
  const std::string place =
      parent ? " (parent CDS is on " + seqid_text(parent->id, SEQID_TEXT_FASTA_LONG) + ")" : "";
  const LookAt here(record.state, one.feature);
  ValidErr(record.state, Qel_GetAppProperty("SpliceValidateAsError") ? SEV_ERROR : SEV_WARNING,
           FeatError::OverlappingPeptideFeat,
           "Signal, Transit, or Mature peptide features overlap%s", place.c_str());
}

}  // namespace

// Only direct neighbours are compared, so duplicates are found when the list puts them side by
// side. Three equal features in a row make two pairs. With fewer than two features nothing
// happens.
void check_neighbours(const BioseqValidState& record, const PlacedFeatures& features,
                      const DuplicateRules& rules) {
  DuplicateCheck check(record, rules);
  for (size_t i = 1; i < features.size(); ++i) {
    check.compare(features[i], features[i - 1]);
    check_peptides(record, features[i], features[i - 1]);
  }
}

}  // namespace quorl
