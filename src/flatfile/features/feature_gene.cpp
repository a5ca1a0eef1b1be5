#include "flatfile/features/feature_gene.h"

#include <optional>

#include "flatfile/features/value_texts.h"
#include "flatfile/items.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "record_utils/genes.h"
#include "runtime/text/text.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// A gene that the feature's intervals lie in counts more than one that merely spans them.
const SeqFeat* GetOverlappingGeneInEntity(const ShownFeature& shown, const SeqLoc* location) {
  const auto by_intervals = [&] {
    return SeqMgrGetOverlappingFeature(location, FEATDEF_GENE, nullptr, nullptr, OVERLAP_SUBSET,
                                       nullptr);
  };
  if (shown.block.subtype == FEATDEF_VARIATION) {
    if (const SeqFeat* gene = SeqMgrGetOverlappingGene(location, nullptr)) return gene;
    if (location->choice != SEQLOC_INT && location->choice != SEQLOC_PNT) return nullptr;
    const Owned<SeqLoc, SeqLocFree> both_strands(SeqLocCopy(location));
    if (location->choice == SEQLOC_INT) {
      record_of<SeqInt>(both_strands.get())->strand = STRAND_BOTH;
    } else {
      record_of<SeqPnt>(both_strands.get())->strand = STRAND_BOTH;
    }
    return SeqMgrGetOverlappingGene(both_strands.get(), nullptr);
  }
  if (shown.context.bad_order || shown.context.mixed_strand) return by_intervals();
  if (shown.job.multi_interval_genes) {
    if (const SeqFeat* gene = by_intervals()) return gene;
  }
  const SeqFeat* gene = SeqMgrGetOverlappingGene(location, nullptr);
  return gene ? gene : joined_gene_around(location);
}

// On a protein that stands alone: the only gene that holds the coding region.
const SeqFeat* FindGeneOnIsolatedProtein(SeqEntry* entry, const SeqFeat& coding_region) {
  const SeqFeat* found = nullptr;
  bool ambiguous = false;
  each_feature_in(entry, [&](const SeqFeat& feature) {
    if (feature.data.choice != SEQFEAT_GENE ||
        SeqLocAinB(coding_region.location, feature.location) < 0) {
      return;
    }
    ambiguous = found != nullptr;
    found = &feature;
  });
  return ambiguous ? nullptr : found;
}

// Does the feature belong to another record, that of a component?
bool is_far(const ShownFeature& shown) {
  const uint16_t entity = shown.context.entity_id;
  return entity != 0 && entity != shown.job.entity_id;
}

struct FoundGene {
  const GeneRef* record = nullptr;
  const SeqFeat* feature = nullptr;
  bool by_overlap = false;
  bool suppressed = false;  // the feature says that it has none
  bool pseudo = false;      // or that it is none
};

FoundGene find_gene(const ShownFeature& shown) {
  FoundGene gene;
  const SeqFeat& feature = shown.feature;
  const GeneRef* named = SeqMgrGetGeneXref(shown.coding_region ? shown.coding_region : &feature);
  if (named) {
    gene.suppressed = SeqMgrGeneIsSuppressed(named);
    if (gene.suppressed) return gene;
    gene.record = named;
    gene.pseudo = named->pseudo;
    // The gene of a protein's coding region, or of a feature on a far component, isn't on the page.
    const bool is_elsewhere =
        shown.block.placement == Placement::coding_on_protein || is_far(shown);
    const SeqFeat& on_gene = shown.coding_region ? *shown.coding_region : feature;
    Bioseq* sequence = is_elsewhere ? BioseqFindFromSeqLoc(on_gene.location) : shown.section.bioseq;
    if (has_text(view(named->locus_tag))) {
      gene.feature = SeqMgrGetGeneByLocusTag(sequence, named->locus_tag, nullptr);
    } else if (has_text(view(named->locus))) {
      gene.feature =
          SeqMgrGetFeatureByLabel(sequence, named->locus, SEQFEAT_GENE, FEATDEF_BAD, nullptr);
    }
    if (const GeneRef* found = gene_of(gene.feature)) gene.record = found;
    return gene;
  }
  const Placement placement = shown.block.placement;
  if (placement == Placement::coding_on_protein) {
    SeqEntry* top = top_entry_of(shown.section.target);
    if (top && top->choice == ENTRY_SEQ) gene.feature = FindGeneOnIsolatedProtein(top, feature);
  }
  if (!gene.feature && placement == Placement::from_protein) {
    const SeqFeat* same = GetOverlappingGeneInEntity(shown, shown.location);
    if (same && SeqLocCompare(same->location, shown.location) == SEQLOC_COMP_EQUAL &&
        LocStrandsMatch(same->location, shown.location)) {
      gene.feature = same;
    }
  }
  if (!gene.feature && shown.block.subtype != FEATDEF_PRIMER_BIND) {
    const SeqLoc* reference = shown.coding_region ? shown.coding_region->location
                              : placement == Placement::coding_on_protein ? feature.location
                                                                          : shown.location;
    gene.feature = GetOverlappingGeneInEntity(shown, reference);
  }
  gene.record = gene_of(gene.feature);
  gene.by_overlap = gene.record != nullptr;
  return gene;
}

// The first name that the gene has, in this order, and what else goes with it.
void set_names(const GeneRef& gene, QualValueArray& values, bool with_description) {
  const ValNode* synonyms = values.gene_synonyms = gene.syn;
  if (has_text(view(gene.locus)) || has_text(view(gene.locus_tag))) {
    values.set_text(Slot::gene, gene.locus);
    values.set_text(Slot::locus_tag, gene.locus_tag);
    if (with_description) values.set_text(Slot::gene_desc, gene.desc);
  } else if (has_text(view(gene.desc))) {
    values.set_text(Slot::gene, gene.desc);
  } else if (synonyms) {
    values.set_text(Slot::gene, record_of<char>(synonyms));
    synonyms = synonyms->next;
  }
  if (synonyms) values[Slot::gene_syn] = synonyms;
}

bool gather_operon(const ShownFeature& shown, QualValueArray& values) {
  const SeqFeat* operon = SeqMgrGetOverlappingOperon(shown.location, nullptr);
  if (!operon) return false;
  for (const VQQual& qualifier : each(operon->qual)) {
    if (Qel_StringICmp(qualifier.qual, "operon") == 0) {
      values[Slot::operon] = const_cast<const VQQual*>(&qualifier);
    }
  }
  return operon->pseudo;
}

const VQQual* old_locus_tag(const SeqFeat* gene) {
  for (const VQQual& qualifier : each(gene ? gene->qual : nullptr)) {
    if (Qel_StringICmp(qualifier.qual, "old_locus_tag") == 0 && has_text(view(qualifier.val))) {
      return &qualifier;
    }
  }
  return nullptr;
}

}  // namespace

bool gather_gene(const ShownFeature& shown, QualValueArray& values) {
  std::optional<EntityInUse> other_record;  // whose genes are looked up
  if (is_far(shown)) other_record.emplace(shown.context.entity_id);
  const SeqFeat& feature = shown.feature;
  const uint8_t subtype = shown.block.subtype;
  if (const GeneRef* own = gene_of(&feature)) {
    set_names(*own, values, true);
    values.set_text(Slot::gene_map, own->maploc);
    values.set_text(Slot::gene_allele, own->allele);
    if (own->db) values[Slot::gene_db_xref] = static_cast<const ValNode*>(own->db);
    if (own->formal_name) {
      values[Slot::gene_nomenclature] = static_cast<const GeneNomenclature*>(own->formal_name);
    }
    return gather_operon(shown, values) || own->pseudo;
  }
  if (subtype == FEATDEF_GAP || subtype == FEATDEF_OPERON) return false;

  const FoundGene gene = find_gene(shown);
  if (gene.suppressed) return false;
  bool pseudo = gather_operon(shown, values);
  if (!gene.record) return pseudo;
  pseudo |= gene.pseudo || gene.record->pseudo || (gene.feature && gene.feature->pseudo);
  if (gene.by_overlap) values.set_text(Slot::gene_note, gene.feature->comment);
  // Repeats are not parts of the genes that they lie in.
  if (subtype == FEATDEF_REPEAT_REGION && gene.by_overlap && !shown.embl_or_ddbj) return pseudo;
  set_names(*gene.record, values, false);
  if (subtype != FEATDEF_VARIATION) values.set_text(Slot::gene_allele, gene.record->allele);
  if (const VQQual* old = old_locus_tag(gene.feature)) values[Slot::old_locus_tag] = old;
  const bool tells_xrefs =
      feature.data.choice == SEQFEAT_CDREGION || feature.data.choice == SEQFEAT_RNA;
  const ValNode* xrefs = gene.record->db ? gene.record->db
                         : gene.feature  ? gene.feature->dbxref
                                         : nullptr;
  if (tells_xrefs && gene.feature && xrefs) values[Slot::gene_db_xref] = xrefs;
  return pseudo;
}

}  // namespace quorl
