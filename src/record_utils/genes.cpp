/*
 * Finds the gene of a feature and tells whether the feature or its gene is pseudo. A gene
 * cross-reference on the feature decides first; only without one is the overlapping gene taken,
 * and the pseudo test falls back on that same lookup.
 */
#include "record_utils/genes.h"

#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objmgr/bioseq_index.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index.h"
#include "seqaccess/features/placement.h"

namespace quorl {

const GeneRef* gene_of(const SeqFeat* feature) {
  return feature && feature->data.choice == SEQFEAT_GENE ? record_of<GeneRef>(feature->data)
                                                         : nullptr;
}

SeqFeat* GetGeneForFeature(const SeqFeat* feature) {
  if (!feature) return nullptr;
  const EntityScope own(feature);
  const GeneRef* named = SeqMgrGetGeneXref(feature);
  if (!named) return SeqMgrGetOverlappingGene(feature->location, nullptr);
  if (SeqMgrGeneIsSuppressed(named)) return nullptr;
  Bioseq* sequence = BioseqFindFromSeqLoc(feature->location);
  SeqFeat* gene = nullptr;
  // The locus tag goes first; the locus is tried only when the tag is blank or finds nothing. If
  // neither matches, the result is null, not the overlapping gene.
  if (Qel_StringDoesHaveText(named->locus_tag)) {
    gene = SeqMgrGetGeneByLocusTag(sequence, named->locus_tag, nullptr);
  }
  if (!gene && Qel_StringDoesHaveText(named->locus)) {
    gene = SeqMgrGetFeatureByLabel(sequence, named->locus, SEQFEAT_GENE, 0, nullptr);
  }
  return gene;
}

bool IsPseudo(const SeqFeat* feature) {
  if (!feature) return false;
  if (feature->pseudo) return true;
  if (feature->data.choice == SEQFEAT_GENE) {
    const auto* gene = record_of<GeneRef>(feature->data);
    return gene && gene->pseudo;
  }
  if (const GeneRef* named = SeqMgrGetGeneXref(feature)) return named->pseudo;
  // The recursion ends after one step, as it gets either null or a gene, which answers above.
  return IsPseudo(GetGeneForFeature(feature));
}

}  // namespace quorl
