// Which gene a feature belongs to, and what it inherits from it.
#pragma once

#include "flatfile/legacy/entries.h"

namespace quorl {

// Fills the feature's gene: as it names it itself, else the closest one around it, then what its
// own qualifiers say.
void find_gene(const Awp& run, const OrganizeFeat& store, SortStruct& feature);

void GeneRefInfoToGsp(GeneStruct& gene, const GeneRef* reference, const SeqFeat* gene_feature);
void GetProtRefInfo(const Awp& run, const ProtRef& protein, GeneStruct& gene, NoteStruct& notes);

// Warns of genes that have the same name, and of those without one.
void UniqueGeneName(const OrganizeFeat& store);

}  // namespace quorl
