/*
 * Checks one sequence with the help of the feature index, working from a single list of its placed
 * features. A first loop validates each feature, counts the genes and gathers the products of
 * coding regions and mRNAs. The checks of the whole list follow, and the verdict on the products
 * becomes one of the rules for the search for duplicates. Descriptors and the submission's
 * citation come after the features and may add to the shared record. The last checks are for
 * nucleotide sequences only and use the counts of the first loop.
 */
#include "validator/sequence/feature_pass.h"

#include <algorithm>
#include <string>

#include "objects/exchange/submission.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "record_utils/sources.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/flat_terms/person_names.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/fetched_letters.h"
#include "validator/descriptors.h"
#include "validator/features/common.h"
#include "validator/publications.h"
#include "validator/records.h"
#include "validator/sequence/record_class.h"

namespace quorl {
namespace {

// The products of the coding regions, or of the mRNAs, of a sequence.
struct Products {
  // Features without a product are counted only if they are pseudo. The ids can be fewer than
  // with_product, since a product location may yield no id.
  int features = 0, with_product = 0, pseudo_without = 0;
  std::vector<std::string> ids;

  void add(const SeqFeat* feature) {
    ++features;
    if (feature->product) {
      ++with_product;
      const SeqId* id = SeqLocId(feature->product);
      if (id) ids.push_back(seqid_text(id, SEQID_TEXT_FASTA_LONG));
    } else {
      pseudo_without += IsPseudo(feature);
    }
  }
  // Sorts the ids in place, then looks for equal neighbours. The order has to ignore case as
  // same_text does, or two spellings of one id could end up apart and be missed. No ids at all
  // count as unique.
  bool are_unique() {
    std::ranges::sort(ids, [](const std::string& a, const std::string& b) {
      return Qel_StringICmp(a.c_str(), b.c_str()) < 0;
    });
    return std::ranges::adjacent_find(ids, [](const std::string& a, const std::string& b) {
             return same_text(a.c_str(), b.c_str());
           }) == ids.end();
  }
  // Pseudo features are excused from having a product: 10 features with 8 products are complete if
  // the other 2 are pseudo, but not if only 1 is.
  bool are_complete() const { return with_product + pseudo_without == features; }
};

// True when every coding region and every mRNA has a product of its own.
bool check_products(ValidStruct* state, Products& cds, Products& mrnas) {
  // With no coding region or fewer than two mRNAs there is nothing to tell apart, so the answer is
  // false and nothing is reported.
  if (cds.features == 0 || mrnas.features < 2) return false;
  const auto post = [&](const char* text) {
    ValidErr(state, SEV_WARNING, FeatError::FeatureProductInconsistency, "%s", text);
  };
  const auto post_counts = [&](const char* kind, const Products& products) {
    ValidErr(state, SEV_WARNING, FeatError::FeatureProductInconsistency,
             "%d %s features have %d product references", products.features, kind,
             products.with_product);
  };
  // Both are worked out beforehand because the reports below need them even when the combined
  // answer is already false.
  const bool cds_unique = cds.are_unique(), mrna_unique = mrnas.are_unique();
  // Coding regions need their products, but mRNAs may also have none at all; only a partial set of
  // mRNA products spoils the result.
  const bool is_distinct = cds.are_complete() && cds_unique && mrna_unique &&
                           (mrnas.are_complete() || mrnas.with_product == 0);
  // A sequence whose features have no products at all is not blamed for it; the same holds for the
  // mRNAs below.
  if (cds.with_product > 0) {
    if (!cds.are_complete()) post_counts("CDS", cds);
    if (!cds_unique) post("CDS products are not unique");
  }
  if (mrnas.with_product > 0) {
    if (!mrnas.are_complete()) post_counts("mRNA", mrnas);
    if (!mrna_unique) post("mRNA products are not unique");
  }
  return is_distinct;
}

// ---- Names of genes

bool ReportGeneCollision(const GeneRef* a, const GeneRef* b) {
  if (!a || !b) return true;
  const auto agree = [](const char* one, const char* other) {
    return has_text(one) && has_text(other) && same_text(one, other);
  };
  return agree(a->locus, b->locus) || agree(a->locus_tag, b->locus_tag) || !has_text(a->desc) ||
         !has_text(b->desc) || !same_text(a->desc, b->desc);
}

// The lengths are compared first, which spares fetching letters for most unequal pairs. Letters
// that can't be had count as not identical.
bool FeatureSequencesIdentical(const SeqFeat* a, const SeqFeat* b) {
  if (SeqLocLen(a->location) != SeqLocLen(b->location)) return false;
  const std::string letters = GetSequenceByFeature(a);
  return !letters.empty() && letters == GetSequenceByFeature(b);
}

// Goes through the genes in the order of their labels, which brings equal names together, so
// comparing each with the one before is enough. Genes without a label are never reported.
void check_gene_names(const BioseqValidState& record) {
  SeqFeat* last = nullptr;
  std::string last_label;
  FeatureIndexContext context{};
  for (SeqFeat* gene = nullptr;
       (gene = SeqMgrGetNextFeatureByLabel(record.bioseq, gene, SEQFEAT_GENE, 0, &context));) {
    const char* label = context.label ? context.label : "";
    if (last && has_text(label) && same_text(label, last_label.c_str()) &&
        ReportGeneCollision(gene_of(gene), gene_of(last))) {
      // This comparison heeds case, while same_text above does not, so it tells an exact repeat
      // from one in other capitals.
      const char* collision = last_label == label
                                  ? "Colliding names in gene features"
                                  : "Colliding names (with different capitalization) in gene "
                                    "features";
      const LookAt here(record.state, gene);
      // The same place or the same letters explain a repeated name, so these are only information.
      // A name shared by truly different genes is a warning.
      if (SeqLocCompare(gene->location, last->location) == SEQLOC_COMP_EQUAL) {
        ValidErr(record.state, SEV_INFO, FeatError::MultiplyAnnotatedGenes,
                 "%s, but feature locations are identical", collision);
      } else if (FeatureSequencesIdentical(gene, last)) {
        ValidErr(record.state, SEV_INFO, FeatError::ReplicatedGeneSequence,
                 "%s, but underlying sequences are identical", collision);
      } else {
        ValidErr(record.state, SEV_WARNING, FeatError::CollidingGeneNames, "%s", collision);
      }
    }
    last = gene;
    last_label = label;
  }
}

// Works like the check of names, but in the order of locus tags and without excuses: a tag must
// belong to one gene, so each repeat is an error. The test of last passes over the first gene and
// empty tags.
void check_locus_tags(const BioseqValidState& record) {
  const char* last = nullptr;
  FeatureIndexContext context{};
  for (SeqFeat* gene = nullptr;
       (gene = SeqMgrGetNextGeneByLocusTag(record.bioseq, gene, &context));) {
    const GeneRef* names = gene_of(gene);
    const char* tag = names ? names->locus_tag : nullptr;
    if (has_text(last) && same_text(tag, last)) {
      const LookAt here(record.state, gene);
      ValidErr(record.state, SEV_ERROR, FeatError::CollidingLocusTags, "%s",
               equal_text(tag, last) ? "Colliding locus_tags in gene features"
                                     : "Colliding locus_tags (with different capitalization) in "
                                       "gene features");
    }
    last = tag;
  }
}

// The gene of a transcript's sequence is the one that its mRNA has on the genome.
void check_gene_of_transcript(const BioseqValidState& record) {
  const SeqFeat* mrna = SeqMgrGetRNAgivenProduct(record.bioseq, nullptr);
  if (!mrna) return;
  // A gene named on the mRNA itself goes before the one that overlaps it on the genome.
  const GeneRef* expected = SeqMgrGetGeneXref(mrna);
  if (!expected) expected = gene_of(SeqMgrGetOverlappingGene(mrna->location, nullptr));
  SeqFeat* gene = first_feature(record.bioseq, SEQFEAT_GENE, 0);
  const GeneRef* found = gene_of(gene);
  // If either side has no gene, there is nothing to compare, and a missing gene is not reported
  // here.
  if (!expected || !found) return;
  if (equal_text(expected->locus, found->locus) && equal_text(expected->allele, found->allele) &&
      equal_text(expected->desc, found->desc) &&
      equal_text(expected->locus_tag, found->locus_tag)) {
    return;
  }
  const LookAt here(record.state, gene);
  ValidErr(record.state, SEV_WARNING, FeatError::GenesInconsistent,
           "Gene on mRNA bioseq does not match gene on genomic bioseq");
}

// ---- Sources and publications as features

bool are_same_tags(const ValNode* a, const ValNode* b) {
  // Compares the lists pair by pair, so their order matters. A pair with no record on either side
  // is skipped, and both lists must end together.
  for (; a && b; a = a->next, b = b->next) {
    const auto *one = record_of<Dbtag>(a), *other = record_of<Dbtag>(b);
    if (!one && !other) continue;
    if (!one || !other || !equal_text(one->db, other->db)) return false;
    if (!ObjectIdMatchEx(one->tag, other->tag, false)) return false;
  }
  return !a && !b;
}

// Strict: without an organism and its detailed name on both sides, two sources are not identical.
// Modifiers must match in kind, text and order.
bool IsIdenticalBioSource(const BioSource* a, const BioSource* b) {
  if (!a || !b || a->is_focus != b->is_focus || !a->org || !b->org) return false;
  if (!same_text(a->org->taxname, b->org->taxname)) return false;
  if (!a->org->orgname || !b->org->orgname) return false;
  const OrgMod *mod = a->org->orgname->mod, *other = b->org->orgname->mod;
  for (; mod && other; mod = mod->next, other = other->next) {
    if (mod->subtype != other->subtype || !same_text(mod->subname, other->subname)) return false;
  }
  const SubSource *one = a->subtype, *second = b->subtype;
  for (; one && second; one = one->next, second = second->next) {
    if (one->subtype != second->subtype || !same_text(one->name, second->name)) return false;
  }
  // Each pointer is null only if its list was walked to the end, so lists of 2 and 3 modifiers
  // fail here though the first 2 agree.
  return !mod && !other && !one && !second && are_same_tags(a->org->db, b->org->db);
}

// Lenient: only a label or an author list that both have and that differs tells two publications
// apart.
bool IsIdenticalPublication(const Pubdesc* a, const Pubdesc* b) {
  if (!a || !b) return false;
  const std::string label = MakePubLabelString(a->pub), other = MakePubLabelString(b->pub);
  if (!label.empty() && !other.empty() && !same_text(label.c_str(), other.c_str())) return false;
  const std::string authors = GetAuthorsPlusConsortium(GetAuthListPtr(a, nullptr), false);
  const std::string others = GetAuthorsPlusConsortium(GetAuthListPtr(b, nullptr), false);
  return authors.empty() || others.empty() || same_text(authors.c_str(), others.c_str());
}

bool comments_agree(const SeqFeat* a, const SeqFeat* b) {
  return !has_text(a->comment) || !has_text(b->comment) || same_text(a->comment, b->comment);
}

// For a sequence of 100 residues that means a single interval from 0 to 99.
bool is_full_length(const BioseqValidState& record, const FeatureIndexContext& one) {
  return one.left == 0 && one.right == last_position(record.bioseq) && one.interval_count == 1;
}

// Compares each source feature with the previous source feature, passing over other kinds between
// them. A first one that covers everything belongs in a descriptor, unless the sequence's own
// source is a focus or transgenic. From the second full-length one on, that excuse no longer
// counts.
void check_source_features(const BioseqValidState& record, const PlacedFeatures& features) {
  const FeatureIndexContext* last = nullptr;
  bool has_full = false;
  for (const FeatureIndexContext& one : features) {
    if (one.feature->data.choice != SEQFEAT_BIOSRC) continue;
    const LookAt here(record.state, one.feature);
    if (is_full_length(record, one)) {
      const BioSource* source = source_descriptor_of(record.bioseq);
      if (has_full) {
        ValidErr(record.state, SEV_WARNING, FeatError::BadFullLengthFeature,
                 "Multiple full-length source features, should only be one if descriptor is "
                 "transgenic");
      } else if (!last &&
                 (!source || (!source->is_focus && !has_subsource(source, SUBSOURCE_TRANSGENIC)))) {
        ValidErr(record.state, SEV_WARNING, FeatError::BadFullLengthFeature,
                 "Source feature is full length, should be descriptor");
      }
      has_full = true;
    }
    // Artificial sequences may be put together from several pieces of one source, so equal
    // neighbours are accepted there.
    if (last && !record.isArtificial && comments_agree(last->feature, one.feature) &&
        IsIdenticalBioSource(record_of<BioSource>(one.feature->data),
                             record_of<BioSource>(last->feature->data))) {
      ValidErr(record.state, SEV_WARNING, FeatError::MultipleEquivBioSources,
               "Multiple equivalent source features should be combined into one multi-interval "
               "feature");
    }
    last = &one;
  }
}

void check_publication_features(const BioseqValidState& record, const PlacedFeatures& features) {
  const FeatureIndexContext* last = nullptr;
  for (const FeatureIndexContext& one : features) {
    if (one.feature->data.choice != SEQFEAT_PUB) continue;
    const LookAt here(record.state, one.feature);
    // Only the first publication feature can draw this warning; later ones are just compared with
    // the one before.
    if (!last && is_full_length(record, one)) {
      ValidErr(record.state, SEV_WARNING, FeatError::BadFullLengthFeature,
               "Publication feature is full length, should be descriptor");
    }
    if (last && comments_agree(last->feature, one.feature) &&
        IsIdenticalPublication(record_of<Pubdesc>(one.feature->data),
                               record_of<Pubdesc>(last->feature->data))) {
      ValidErr(record.state, SEV_WARNING, FeatError::MultipleEquivPublications,
               "Multiple equivalent publication features should be combined into one "
               "multi-interval feature");
    }
    last = &one;
  }
}

// A protein has no second strand. Each part of a location is looked at, so a feature with two
// minus parts is reported twice.
void check_strands_on_protein(const BioseqValidState& record, const PlacedFeatures& features) {
  for (const FeatureIndexContext& one : features) {
    for (const SeqLoc& part : parts_of(one.feature->location)) {
      if (SeqLocStrand(&part) != STRAND_MINUS) continue;
      const LookAt here(record.state, one.feature);
      ValidErr(record.state, SEV_WARNING, FeatError::MinusStrandProtein,
               "Feature on protein indicates negative strand");
    }
  }
}

// Do the submitter's names for the products begin with the names of their genes?
void ValidateLocusTagGeneral(const BioseqValidState& record, const PlacedFeatures& features) {
  for (const FeatureIndexContext& one : features) {
    if (one.subtype != FEATDEF_CDS && one.subtype != FEATDEF_MRNA) continue;
    // A gene reference on the feature goes before the overlapping gene. If it suppresses the gene,
    // the feature has none and is skipped.
    const GeneRef* gene = SeqMgrGetGeneXref(one.feature);
    if (gene && SeqMgrGeneIsSuppressed(gene)) continue;
    if (!gene) gene = gene_of(SeqMgrGetOverlappingGene(one.feature->location, nullptr));
    const Bioseq* product = BioseqFindFromSeqLoc(one.feature->product);
    if (!gene || !has_text(gene->locus_tag) || !product) continue;
    for (const SeqId& id : each(product->id)) {
      const auto* tag = id.choice == SEQID_GENERAL ? record_of<Dbtag>(&id) : nullptr;
      if (!tag || IsSkippableDbtag(tag) || !tag->tag || !has_text(tag->tag->str)) continue;
      // Cuts the name at the first hyphen, so "ABC_12-PA" is compared as "ABC_12"; without a
      // hyphen the whole text is taken.
      const std::string name(tag->tag->str, std::strcspn(tag->tag->str, "-"));
      if (same_text(name.c_str(), gene->locus_tag)) continue;
      const LookAt here(record.state, one.feature);
      ValidErr(record.state, SEV_ERROR, FeatError::LocusTagProductMismatch,
               "Gene locus_tag does not match general ID of product");
    }
  }
}

// The order of the walk matters: it goes from the sequence outward, so the first value of a kind
// kept in the record is the nearest.
void check_descriptors(BioseqValidState* record) {
  for (const DescriptorIndexContext& at : descriptors_of(record->bioseq)) {
    ValidateSeqDescrCommon(record, at.descriptor);
  }
}

void check_submission(BioseqValidState* record) {
  const uint16_t entity = record->bioseq->index.entity_id;
  const SeqSubmit* submission = submission_of(entity);
  if (!submission || !submission->sub || !submission->sub->cit) return;
  // The citation of the submission counts as a publication for the sequence, so it is noted even
  // before its own check.
  record->gotPub = true;
  const LookAt here(record->state,
                    {nullptr, record->bioseq, nullptr, nullptr, {entity, OBJ_SEQSUB_CIT, 1}});
  ValidateCitSub(record->state, submission->sub->cit);
}

}  // namespace

// Expects the feature index to be built. The info may be null, in which case the technique is
// taken as unknown.
void ValidateBioseqContextIndexed(BioseqValidState* record, const MolInfo* info) {
  ValidStruct* state = record->state;
  Bioseq* sequence = record->bioseq;
  const bool is_dna = is_nucleotide(sequence->mol);
  const PlacedFeatures features = features_on(sequence).list();

  // Both indexes are put into the shared state ahead of the loop, so they are there for every
  // check that follows.
  state->rrnaIndex = SeqMgrBuildFeatureIndex(sequence, 0, FEATDEF_RRNA);
  state->trnaIndex = SeqMgrBuildFeatureIndex(sequence, 0, FEATDEF_TRNA);
  FeatureCounts counts;
  Products cds, mrnas;
  for (const FeatureIndexContext& one : features) {
    ValidateSeqFeatCommon(record, one);
    counts.genes += one.subtype == FEATDEF_GENE;
    if (one.subtype == FEATDEF_CDS) cds.add(one.feature);
    if (one.subtype == FEATDEF_MRNA) mrnas.add(one.feature);
  }
  counts.cds = cds.features;
  counts.mrnas = mrnas.features;

  const SequenceSource source = BioseqToGeneticCode(sequence);
  // The product check runs while the rules are being put together, so its warnings come before
  // those about duplicates.
  check_neighbours(*record, features,
                   {.distinct_products = check_products(state, cds, mrnas),
                    .is_drosophila = same_text(source.taxname, "Drosophila melanogaster"),
                    .is_viral = begins_with(lineage_of(source.source), "Viruses; "),
                    .tech = info ? info->tech : uint8_t(TECH_UNKNOWN)});
  check_gene_names(*record);
  check_locus_tags(*record);
  check_utrs(*record, features);
  if (!record->isMrna) check_rrna_order(*record, features);
  check_gene_of_transcript(*record);
  if (is_dna) check_gap_features(*record, features);
  if (sequence->mol == MOL_AA) check_strands_on_protein(*record, features);
  check_source_features(*record, features);
  check_publication_features(*record, features);
  check_descriptors(record);
  check_submission(record);
  // What follows compares coding regions with mRNAs or looks for gaps and unpublished citations,
  // and is skipped for proteins.
  if (!is_dna) return;
  ValidateCDSmRNAmatch(*record, features, counts);
  if (state->validateLocusTagGeneral) ValidateLocusTagGeneral(*record, features);
  // A part of a segmented sequence is passed over here.
  if (!SeqMgrGetParentOfPart(sequence, nullptr)) LookForMultipleUnpubPubs(state, sequence);
  // Only delta sequences are built from pieces that can include gaps.
  if (sequence->repr == REPR_DELTA) CheckBioseqForFeatsInGap(*record, features);
}

}  // namespace quorl
