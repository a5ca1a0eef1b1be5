#include "record_utils/record_match.h"

#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/general.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

template <class Node, class Match>
bool lists_match(const Node* a, const Node* b, Match match) {
  for (; a && b; a = a->next, b = b->next) {
    if (!match(a, b)) return false;
  }
  return !a && !b;
}

bool same(const char* a, const char* b) { return Qel_StringCmp(a, b) == 0; }

}  // namespace

bool GeneRefMatch(const GeneRef* a, const GeneRef* b) {
  if (!a || !b) return a == b;
  return same(a->locus, b->locus) && same(a->allele, b->allele) && same(a->desc, b->desc) &&
         same(a->maploc, b->maploc) && same(a->locus_tag, b->locus_tag) && a->pseudo == b->pseudo &&
         DbxrefsMatch(a->db, b->db, true) && ValNodeStringListMatch(a->syn, b->syn);
}

bool GeneRefMatchForSuperfluousCheck(const GeneRef* gene, const GeneRef* xref) {
  if (!gene || !xref) return gene == xref;
  const auto fits = [](const char* of_gene, const char* of_xref) {
    return Qel_StringDoesHaveText(of_gene) || Qel_StringHasNoText(of_xref);
  };
  return same(gene->locus, xref->locus) && same(gene->locus_tag, xref->locus_tag) &&
         gene->pseudo == xref->pseudo && fits(gene->allele, xref->allele) &&
         fits(gene->desc, xref->desc) && fits(gene->maploc, xref->maploc);
}

bool ProtRefMatch(const ProtRef* a, const ProtRef* b) {
  if (!a || !b) return a == b;
  return ValNodeStringListMatch(a->name, b->name) && ValNodeStringListMatch(a->ec, b->ec) &&
         ValNodeStringListMatch(a->activity, b->activity) && same(a->desc, b->desc) &&
         DbxrefsMatch(a->db, b->db, true) && a->processed == b->processed;
}

bool DbxrefsMatch(const ValNode* a, const ValNode* b, bool case_sensitive) {
  return lists_match(a, b, [&](const ValNode* x, const ValNode* y) {
    return DbtagMatchEx(record_of<Dbtag>(x), record_of<Dbtag>(y), case_sensitive);
  });
}

bool XrefsMatch(const SeqFeatXref* a, const SeqFeatXref* b) {
  return lists_match(a, b, [](const SeqFeatXref* x, const SeqFeatXref* y) {
    return AsnIoMemComp(x, y, SeqFeatXrefAsnWrite);
  });
}

bool ValNodeStringListMatch(const ValNode* a, const ValNode* b) {
  return lists_match(a, b, [](const ValNode* x, const ValNode* y) {
    return same(record_of<char>(x), record_of<char>(y));
  });
}

}  // namespace quorl
