/*
 * Compares what a feature says of its gene with the gene features indexed around it and reports
 * differences through ValidErr. check_gene_link() sends gene features to the operon check; for
 * other features it checks alleles, then takes one of two branches, depending on whether the
 * feature has a gene cross-reference. With one, GeneXrefCheck first looks up the named gene, then
 * asks whether the reference is redundant, and last applies the curated-record rule, which reads
 * what the lookup stored. Without one, old locus tags are compared and ties between the shortest
 * genes reported. ClosestGenes serves both branches.
 */
#include "validator/features/gene_links.h"

#include "objects/features/feature_definitions.h"
#include "objects/features/feature_label.h"
#include "record_utils/sources.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/locations/strands.h"
#include "validator/records.h"
#include "validator/sequence/record_class.h"

namespace quorl {
namespace {

const char* first_synonym(const GeneRef* gene) {
  return gene && gene->syn ? record_of<char>(gene->syn) : nullptr;
}
// Both sides need text, so two genes that both lack a locus_tag do not count as agreeing on it.
bool agree(const char* a, const char* b) { return has_text(a) && has_text(b) && same_text(a, b); }

// The shortest genes around a feature: several of one length leave open which is meant.
struct ClosestGenes {
  int32_t length = INT32_MAX;
  int count = 0;
  bool equivalent = false;  // two of them have the same name
  // The gene that set the current length; each later tie is compared with this one. With genes of
  // 900, 500 and 500 bases, the second resets count to 1 and the third raises it to 2.
  const SeqFeat* first = nullptr;

  explicit ClosestGenes(const SeqFeat* feature) {
    // The callback captures nothing, so the object under construction reaches it through
    // user_data.
    SeqMgrGetAllOverlappingFeatures(feature->location, FEATDEF_GENE, nullptr, OVERLAP_SUBSET, this,
                                    [](SeqFeat* gene, FeatureIndexContext* context) {
                                      static_cast<ClosestGenes*>(context->user_data)->add(gene);
                                      return true;
                                    });
  }
  void add(const SeqFeat* gene) {
    const int32_t own = SeqLocLen(gene->location);
    if (own > length) return;
    if (own < length) {
      length = own;
      count = 1;
      // A tie found among longer genes says nothing about the shorter one, so the flag starts
      // again together with the count.
      equivalent = false;
      first = gene;
      return;
    }
    ++count;
    const GeneRef *a = gene_of(first), *b = gene_of(gene);
    // Once set, the flag stays for this length, even if a further gene of the same length has
    // another name.
    equivalent |= a && b &&
                  (agree(a->locus_tag, b->locus_tag) || agree(a->locus, b->locus) ||
                   agree(first_synonym(a), first_synonym(b)));
  }
};

void check_operon(ValidStruct* state, const SeqFeat* gene) {
  if (SeqMgrGetGeneXref(gene)) {
    ValidErr(state, SEV_WARNING, FeatError::UnnecessaryGeneXref,
             "Gene feature has gene cross-reference");
  }
  const SeqFeat* operon = SeqMgrGetOverlappingOperon(gene->location, nullptr);
  if (!operon) return;
  // Starts zeroed, so a lookup that fills in nothing leaves no label and no operon qualifier can
  // match it.
  FeatureIndexContext context{};
  SeqMgrGetDesiredFeature(gene->index.entity_id, nullptr, 0, 0, gene, &context);
  for (const VQQual& one : each(operon->qual)) {
    if (!equal_text(one.qual, "operon") || !agree(one.val, context.label)) continue;
    ValidErr(state, SEV_WARNING, FeatError::InvalidQualifierValue, "Operon is same as gene - %s",
             one.val);
  }
}

void check_alleles(ValidStruct* state, const SeqFeat* feature, const GeneRef* gene) {
  if (!gene || SeqMgrGeneIsSuppressed(gene) || !has_text(gene->allele)) return;
  for (const VQQual& one : each(feature->qual)) {
    if (!equal_text(one.qual, "allele") || !has_text(one.val)) continue;
    if (same_text(one.val, gene->allele)) {
      ValidErr(state, SEV_WARNING, FeatError::InvalidQualifierValue,
               "Redundant allele qualifier (%s) on gene and feature", one.val);
    } else if (FindFeatDefType(feature) != FEATDEF_VARIATION) {
      // A variation may carry another allele than its gene, so only other feature types are
      // reported for a mismatch.
      ValidErr(state, SEV_WARNING, FeatError::InvalidQualifierValue,
               "Mismatched allele qualifier on gene (%s) and feature (%s)", gene->allele, one.val);
    }
  }
}

// A location on several parts of a sequence has no strand by itself: the index knows the one that
// it has on the whole.
bool LocationStrandsIncompatible(const SeqFeat* a, const SeqFeat* b) {
  // Both strands must come from the same source: as soon as one location has no single id, both
  // are read from the index.
  if (SeqLocId(a->location) && SeqLocId(b->location)) {
    return SeqLocStrand(a->location) != SeqLocStrand(b->location);
  }
  const auto strand_of = [](const SeqFeat* feature) {
    FeatureIndexContext context{};
    SeqMgrGetDesiredFeature(feature->index.entity_id, nullptr, 0, 0, feature, &context);
    return context.strand;
  };
  return strand_of(a) != strand_of(b);
}

// Serves one check of one feature. It keeps references to the feature and the cross-reference, so
// both must outlive it; check_gene_link() uses it as a temporary.
class GeneXrefCheck {
 public:
  GeneXrefCheck(ValidStruct* state, const SeqFeat* feature, const GeneRef* xref)
      : state_(state), feature_(*feature), xref_(*xref) {}

  void run(const SeqFeat* overlapping) {
    // Has to come first, since it sets gene_ and is_dicistronic_ for check_curated(). If the
    // location leads to no sequence, no name is looked up and gene_ stays null.
    if (Bioseq* sequence = BioseqFindFromSeqLoc(feature_.location)) find_genes(sequence);
    if (is_redundant(overlapping)) return;
    if (!is_dicistronic_) check_curated();
  }

 private:
  void find_genes(Bioseq* sequence);
  void check_found(const SeqFeat* gene, const char* name);
  bool is_redundant(const SeqFeat* overlapping);
  void check_curated();

  ValidStruct* const state_;
  const SeqFeat& feature_;
  const GeneRef& xref_;
  const SeqFeat* gene_ = nullptr;  // that the feature names
  bool is_dicistronic_ = false;
};

void GeneXrefCheck::check_found(const SeqFeat* gene, const char* name) {
  if (!gene) {
    ValidErr(state_, SEV_WARNING, FeatError::GeneXrefWithoutGene,
             "Feature has gene %s cross-reference but no equivalent gene feature exists", name);
    return;
  }
  // A gene found by locus_tag replaces one found by locus, because find_genes() searches for the
  // locus_tag second. The dicistronic flag, in contrast, holds if either gene has it.
  gene_ = gene;
  is_dicistronic_ |= contains(gene->except_text, "dicistronic gene");
  if (LocationStrandsIncompatible(gene, &feature_)) {
    ValidErr(state_, SEV_WARNING, FeatError::GeneXrefStrandProblem,
             "Gene cross-reference is not on expected strand");
  }
}

void GeneXrefCheck::find_genes(Bioseq* sequence) {
  if (has_text(xref_.locus)) {
    check_found(SeqMgrGetFeatureByLabel(sequence, xref_.locus, SEQFEAT_GENE, 0, nullptr), "locus");
  }
  if (!has_text(xref_.locus_tag)) return;
  const SeqFeat* gene = SeqMgrGetGeneByLocusTag(sequence, xref_.locus_tag, nullptr);
  check_found(gene, "locus_tag");
  // The search may have failed, which check_found() has reported by now; the test of names below
  // covers that case.
  const GeneRef* names = gene_of(gene);
  if (names && !has_text(xref_.locus) && has_text(names->locus)) {
    ValidErr(state_, SEV_WARNING, FeatError::GeneXrefWithoutLocus,
             "Feature has Gene Xref with locus_tag but no locus, gene with locus_tag and locus "
             "exists");
  }
}

// The feature lies on that gene and on no other: it need not say so.
bool GeneXrefCheck::is_redundant(const SeqFeat* overlapping) {
  const GeneRef* gene = gene_of(overlapping);
  if (!gene) return false;
  // The names are tried in the order locus_tag, locus, first synonym, and the first that agrees is
  // the one printed.
  const char* name = nullptr;
  if (agree(xref_.locus_tag, gene->locus_tag)) {
    name = xref_.locus_tag;
  } else if (agree(xref_.locus, gene->locus)) {
    name = xref_.locus;
  } else if (agree(first_synonym(&xref_), first_synonym(gene))) {
    name = first_synonym(&xref_);
  }
  // With two or more shortest genes of equal length the reference is needed to tell which is
  // meant, so it is not redundant. The search for them runs only after a name has matched.
  if (!name || ClosestGenes(&feature_).count > 1) return false;
  ValidErr(state_, SEV_WARNING, FeatError::UnnecessaryGeneXref,
           "Unnecessary gene cross-reference %s", name);
  return true;
}

void GeneXrefCheck::check_curated() {
  if (!GPSorNTorNCorNGorNW(state_->topEntry, feature_.location)) return;
  Bioseq* sequence = BioseqFindFromSeqLoc(feature_.location);
  if (!same_text(BioseqToGeneticCode(sequence).taxname, "Drosophila melanogaster")) return;
  // A feature that lies inside the gene it names, on a matching strand, is accepted. A negative
  // result counts as not inside.
  if (gene_ && SeqLocAinB(feature_.location, gene_->location) >= 0 &&
      StrandsMatch(SeqLocStrand(feature_.location), SeqLocStrand(gene_->location))) {
    return;
  }
  // The label function takes a feature, so the cross-reference is wrapped in a temporary one on
  // the stack. It only borrows xref_ and must not free it.
  SeqFeat gene{};
  gene.data.choice = SEQFEAT_GENE;
  gene.data.value.pointer_value = const_cast<GeneRef*>(&xref_);
  char label[255] = "";
  FeatDefLabel(&gene, label, sizeof label, 3);
  ValidErr(state_, SEV_WARNING, FeatError::SuspiciousGeneXref,
           "Curated Drosophila record should not have gene cross-reference %s", shown(label));
}

const char* old_locus_tag(const SeqFeat* feature) {
  const char* tag = nullptr;
  for (const VQQual& one : each(feature->qual)) {
    // No early exit: with several filled qualifiers the last one counts.
    if (equal_text(one.qual, "old_locus_tag") && has_text(one.val)) tag = one.val;
  }
  return tag;
}

void check_overlapping_gene(ValidStruct* state, const SeqFeat* feature, const SeqFeat* gene) {
  const char *tag = old_locus_tag(feature), *other = old_locus_tag(gene);
  if (tag && other && !same_text(tag, other)) {
    ValidErr(state, SEV_WARNING, FeatError::OldLocusTagMismtach,
             "Old locus tag on feature (%s) does not match that on gene (%s)", tag, other);
  }
  const ClosestGenes closest(feature);
  if (closest.count < 2) return;
  // Two genes of 700 bases with the same locus give GeneXrefNeeded and "2 identical-length
  // equivalent genes"; with no name in common they give MissingGeneXref.
  ValidErr(state, SEV_WARNING,
           closest.equivalent ? FeatError::GeneXrefNeeded : FeatError::MissingGeneXref,
           "Feature overlapped by %d identical-length %sgenes but has no cross-reference",
           closest.count, closest.equivalent ? "equivalent " : "");
}

}  // namespace

void check_gene_link(ValidStruct* state, const SeqFeat* feature) {
  if (feature->data.choice == SEQFEAT_GENE) return check_operon(state, feature);
  const GeneRef* xref = SeqMgrGetGeneXref(feature);
  const SeqFeat* overlapping = SeqMgrGetOverlappingGene(feature->location, nullptr);
  // The feature's own cross-reference takes precedence over the gene that it lies on.
  check_alleles(state, feature, xref ? xref : gene_of(overlapping));
  if (xref) {
    // A suppressed reference ends the check here. It still counts as a reference, so the feature
    // is not reported as lacking one.
    if (state->useFeatureIndex && !SeqMgrGeneIsSuppressed(xref)) {
      GeneXrefCheck(state, feature, xref).run(overlapping);
    }
  } else if (overlapping) {
    check_overlapping_gene(state, feature, overlapping);
  }
}

}  // namespace quorl
