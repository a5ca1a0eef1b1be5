/*
 * Answers small yes-or-no and lookup questions about sequences, their ids, descriptors and
 * features. The functions keep no data of their own: they walk the chain of ids, climb from set to
 * set, or ask the indexes of the object manager. A lookup that finds nothing gives null, and the
 * functions here that walk ids from a pointer accept a null sequence as one without ids.
 */
#include "validator/records.h"

#include "objects/entry.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/registry_hooks.h"
#include "objmgr/bioseq_index.h"
#include "seqaccess/features/index.h"
#include "seqaccess/features/ranges.h"

namespace quorl {

bool EmptyOrNullString(const char* text) {
  for (; text && *text; ++text) {
    // A byte above 127 fails one of the two comparisons whether char is signed or not, so a tab
    // followed by such a byte still counts as empty.
    if (*text > ' ' && *text <= '~') return false;
  }
  return true;
}

SeqFeat* first_feature(Bioseq* sequence, uint8_t type, uint8_t subtype) {
  FeatureIndexContext context{};
  return sequence ? SeqMgrGetNextFeature(sequence, nullptr, type, subtype, &context) : nullptr;
}

MolInfo* molinfo_of(Bioseq* sequence) { return first_record<MolInfo>(sequence, DESCR_MOLINFO); }
BioSource* source_descriptor_of(Bioseq* sequence) {
  return first_record<BioSource>(sequence, DESCR_SOURCE);
}
const char* title_of(Bioseq* sequence) { return first_record<char>(sequence, DESCR_TITLE); }

Bioseq* find_own_first(const SeqId* id) {
  Bioseq* own = BioseqFind(id);
  if (own || !id || id->choice == SEQID_LOCAL) return own;
  // Has to be made before the second lookup, which is meant to search beyond the current scope.
  // Local ids have returned above.
  const SearchScope everywhere(nullptr);
  return BioseqFind(id);
}

const SeqId* find_id(const Bioseq* sequence, uint8_t choice) {
  for (const SeqId* id = sequence ? sequence->id : nullptr; id; id = id->next) {
    if (id->choice == choice) return id;
  }
  return nullptr;
}

bool has_submission_id(const Bioseq& sequence) {
  for (const SeqId& id : each(sequence.id)) {
    const auto* tag = id.choice == SEQID_GENERAL ? record_of<Dbtag>(&id) : nullptr;
    if (tag && (same_text(tag->db, "Dorvex") || same_text(tag->db, "ZIZOVAD"))) return true;
  }
  return false;
}

bool has_curated_accession(const Bioseq* sequence, std::initializer_list<const char*> prefixes) {
  for (const SeqId* id = sequence ? sequence->id : nullptr; id; id = id->next) {
    const TextSeqId* text = id->choice == SEQID_OTHER ? text_id(id) : nullptr;
    if (!text) continue;
    for (const char* prefix : prefixes) {
      if (begins_with(text->accession, prefix)) return true;
    }
  }
  return false;
}

BioseqSet* enclosing_set(const Bioseq* sequence, uint8_t set_class) {
  BioseqSet* set = sequence ? set_around(sequence->index) : nullptr;
  while (set && set->class_ != set_class) set = set_around(set->index);
  return set;
}

SeqFeat* gene_named_by(const GeneRef& name, Bioseq* sequence) {
  if (!sequence) return nullptr;
  // A systematic name decides alone: when it finds no gene, the locus is not tried.
  if (has_text(name.locus_tag)) return SeqMgrGetGeneByLocusTag(sequence, name.locus_tag, nullptr);
  if (!has_text(name.locus)) return nullptr;
  return SeqMgrGetFeatureByLabel(sequence, name.locus, SEQFEAT_GENE, 0, nullptr);
}

bool HasTpaUserObject(Bioseq* sequence) {
  for (const DescriptorIndexContext& at : descriptors_of(sequence, DESCR_USER)) {
    if (same_text(type_of(record_of<UserObject>(at.descriptor)), "TpaAssembly")) return true;
  }
  return false;
}

bool OverlappingGeneIsPseudo(const SeqFeat* feature) {
  // A gene named by the feature itself settles the answer, even when it is not pseudo and the gene
  // underneath is.
  if (const GeneRef* gene = SeqMgrGetGeneXref(feature)) return gene->pseudo;
  return IsPseudo(SeqMgrGetOverlappingGene(feature->location, nullptr));
}

}  // namespace quorl
