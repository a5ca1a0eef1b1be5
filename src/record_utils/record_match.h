// Do genes, proteins and cross-references say the same?
#pragma once

#include "objects/forward.h"

namespace quorl {

bool GeneRefMatch(const GeneRef* a, const GeneRef* b);
// Does a feature mean this gene? The gene may say more than the cross-reference.
bool GeneRefMatchForSuperfluousCheck(const GeneRef* gene, const GeneRef* xref);
bool ProtRefMatch(const ProtRef* a, const ProtRef* b);
// Lists match when they are equally long and agree in order.
bool DbxrefsMatch(const ValNode* a, const ValNode* b, bool case_sensitive);
bool XrefsMatch(const SeqFeatXref* a, const SeqFeatXref* b);
bool ValNodeStringListMatch(const ValNode* a, const ValNode* b);

}  // namespace quorl
