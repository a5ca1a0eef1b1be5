/*
 * Finds the gene of a feature and gathers names for it in a GeneStruct. find_gene() clears the
 * struct, tries the gene that the feature itself refers to, then one found by position, and last
 * adds the feature's own qualifiers. The order matters, because a name or map that is already
 * there is kept. The struct points to the gene's record, which must outlive it. UniqueGeneName()
 * stands apart and only reports on the genes in the store.
 */
#include "flatfile/legacy/features/genes.h"

#include <algorithm>

#include "flatfile/legacy/messages.h"
#include "flatfile/text/flat_text.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/ids/seqid.h"
#include "objects/outside.h"
#include "objects/sequence.h"
#include "record_utils/genes.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

// Kinds beyond coding regions and RNA inherit only with loose matching, except an imported CDS,
// which always does, and a repeat_region, which never does. The key is empty for kinds that aren't
// imported, so loose alone decides for them.
bool inherits_from_genes(const SeqFeat& feature, bool loose) {
  const ImpFeat* import =
      feature.data.choice == SEQFEAT_IMP ? record_of<ImpFeat>(feature.data) : nullptr;
  const std::string_view key = import ? view(import->key) : std::string_view();
  switch (feature.data.choice) {
    case SEQFEAT_GENE:
    case SEQFEAT_BIOSRC:
      return false;
    case SEQFEAT_CDREGION:
    case SEQFEAT_RNA:
      return true;
    default:
      return key != "repeat_region" && (loose || key == "CDS");
  }
}

// An unknown strand goes with anything but minus: unknown and plus agree, unknown and minus don't.
bool strands_agree(uint8_t a, uint8_t b) {
  return a == b || (a == STRAND_UNKNOWN && b != STRAND_MINUS) ||
         (b == STRAND_UNKNOWN && a != STRAND_MINUS);
}

// Of the genes that this generator made, and no index knows, the closest around a location.
const SeqFeat* closest_made_gene(const OrganizeFeat& store, const SeqLoc* location) {
  const SeqFeat* closest = nullptr;
  int32_t least = 0;
  const uint8_t strand = SeqLocStrand(location);
  for (const SortStruct& gene : store.genes) {
    if (!gene.made || !strands_agree(SeqLocStrand(gene.location()), strand)) continue;
    // Tells how much longer the gene is than the location; a negative number means that the gene
    // doesn't contain it.
    const int32_t longer = SeqLocAinB(location, gene.location());
    // On a tie the earlier gene stays: with 300, 120 and 120 the second one is returned.
    if (longer < 0 || (closest && longer >= least)) continue;
    closest = gene.feature;
    least = longer;
  }
  return closest;
}

// In a protein layout only coding regions look for a gene. The searches run from the index to
// joined genes to the generator's own, each only if the one before found none. The last compares
// from.location(), since it may differ from the feature's own location.
void match_gene(const Awp& run, const OrganizeFeat& store, SortStruct& from) {
  const SeqFeat& feature = *from.feature;
  const bool fits = is_protein_layout(run) ? feature.data.choice == SEQFEAT_CDREGION
                                           : inherits_from_genes(feature, store.loose_gene_match);
  if (!fits) return;
  FeatureIndexContext context;
  const SeqFeat* gene = SeqMgrGetOverlappingGene(feature.location, &context);
  if (!gene_of(gene)) gene = joined_gene_around(feature.location);
  if (!gene_of(gene)) gene = closest_made_gene(store, from.location());
  if (gene) GeneRefInfoToGsp(from.gene, gene_of(gene), gene);
}

// Does the feature name its gene?
bool CheckCdregionGeneXref(const Awp& run, SortStruct& from) {
  bool found = false;
  for (const SeqFeatXref& xref : each(from.feature->xref)) {
    if (!xref.data.value.pointer_value) continue;
    if (xref.data.choice == SEQFEAT_GENE) {
      // No gene feature stands behind such a reference, so pseudo can come only from the reference
      // itself.
      GeneRefInfoToGsp(from.gene, record_of<GeneRef>(xref.data), nullptr);
      found = true;
    } else if (xref.data.choice == SEQFEAT_PROT) {
      // Adds names but doesn't count as naming the gene, so match_gene() still gets its turn.
      GetProtRefInfo(run, *record_of<ProtRef>(xref.data), from.gene, from.notes);
    }
  }
  return found;
}

// A gene name and a map only fill a gap, while products, standard names and EC numbers join those
// already gathered.
void GetGeneQuals(const SeqFeat& feature, GeneStruct& gene) {
  for (const VQQual& qualifier : each(feature.qual)) {
    const std::string_view name = view(qualifier.qual), value = view(qualifier.val);
    if (value.empty()) continue;
    if (name == "gene" && gene.name.empty()) gene.name = value;
    if (name == "product") gene.products.emplace_back(value);
    if (name == "standard_name") gene.standard_names.emplace_back(value);
    if (name == "EC_number") gene.ec_numbers.emplace_back(value);
    if (name == "map" && gene.map.empty()) gene.map = value;
  }
}

void append_texts(const ValNode* texts, std::vector<std::string>& to) {
  for (const ValNode& text : each(texts)) {
    if (text.data.pointer_value) to.emplace_back(record_of<char>(&text));
  }
}

}  // namespace

void GeneRefInfoToGsp(GeneStruct& gene, const GeneRef* reference, const SeqFeat* gene_feature) {
  if (!reference) return;
  if (reference->syn && reference->syn->data.pointer_value) {
    gene.synonym = record_of<char>(reference->syn);
  }
  // Another gene's name stands, and this one adds only a synonym.
  if (reference->locus && !gene.name.empty() && gene.name != reference->locus) return;
  if (reference->locus) {
    gene.name = reference->locus;
  } else if (gene.name.empty()) {
    // A gene without a locus lends its description as the name, but only while no name is set.
    gene.name = view(reference->desc);
  }
  if (gene.map.empty()) gene.map = view(reference->maploc);
  gene.pseudo = reference->pseudo || (gene_feature && gene_feature->pseudo);
  // Reached only by a gene that wasn't turned away above, so cross-references never come from one
  // whose name was refused.
  gene.reference = reference;
}

// Appends without looking for repeats, so two calls with the same protein list its names twice.
void GetProtRefInfo(const Awp& run, const ProtRef& protein, GeneStruct& gene, NoteStruct& notes) {
  append_texts(protein.name, gene.products);
  append_texts(protein.ec, gene.ec_numbers);
  append_texts(protein.activity, gene.functions);
  if (run.format != FMT_PROTEIN && protein.desc) NoteToCharPtrStack(notes, protein.desc);
}

void find_gene(const Awp& run, const OrganizeFeat& store, SortStruct& feature) {
  // The helpers append or fill only what is empty, so values of an earlier call would stay without
  // this.
  feature.gene = {};
  if (!CheckCdregionGeneXref(run, feature)) match_gene(run, store, feature);
  GetGeneQuals(*feature.feature, feature.gene);
}

void UniqueGeneName(const OrganizeFeat& store) {
  std::vector<const SeqFeat*> genes;
  for (const SortStruct& gene : store.genes) {
    if (gene_of(gene.feature)) genes.push_back(gene.feature);
  }
  const auto name = [](const SeqFeat* gene) { return view(gene_of(gene)->locus); };
  // Puts equal names side by side, so comparing with the one before is enough: three genes of one
  // name give two warnings. Genes of equal name keep the order of the store.
  std::ranges::stable_sort(genes, {}, name);
  const auto place = [](const SeqFeat* gene) {
    const Owned<char> text(SeqLocPrint(gene->location));
    return std::string(view(text.get()));
  };
  for (size_t i = 0; i < genes.size(); ++i) {
    // Tested first, so genes without a locus aren't reported as having the same name. A lone gene
    // without one isn't reported at all.
    if (name(genes[i]).empty()) {
      if (genes.size() > 1) {
        post_error(kLegacyFlat, SEV_WARNING, 6, 9, "No gene locus in %s:", place(genes[i]).c_str());
      }
    } else if (i > 0 && name(genes[i]) == name(genes[i - 1])) {
      post_error(kLegacyFlat, SEV_WARNING, 6, 8, "Identical gene locus name [%s] in %s and %s",
                 gene_of(genes[i])->locus, place(genes[i - 1]).c_str(), place(genes[i]).c_str());
    }
  }
}

}  // namespace quorl
