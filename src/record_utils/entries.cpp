/*
 * Finds sequences that belong together by the classes of the sets around them, going up through
 * parents or down through first members. The visit of features first looks for a set of a genome
 * and its products; only when there is one does it look up the features' sequences, to leave out
 * those on transcripts.
 */
#include "record_utils/entries.h"

#include <algorithm>

#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/registry_hooks.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "seqaccess/features/index.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

// Leans on the numeric order of the constants; the values between the two ranges are no
// transcripts.
bool is_transcript(uint8_t biomol) {
  return (biomol >= BIOMOL_PRE_RNA && biomol <= BIOMOL_SCRNA) ||
         (biomol >= BIOMOL_SNORNA && biomol <= BIOMOL_TMRNA);
}

bool has_genome_with_products(SeqEntry* entry) {
  bool found = false;
  walk_entry(
      entry, [&](const BioseqSet& set) { found |= set.class_ == SETCLASS_GEN_PROD_SET; },
      [](const Bioseq&) {});
  return found;
}

}  // namespace

Bioseq* GetBioseqGivenSeqLoc(const SeqLoc* location, uint16_t entity) {
  const EntityScope own(entity);
  const auto in_entity = [entity](Bioseq* sequence) {
    const bool fits = sequence && (entity == 0 || ObjMgrGetEntityIDForPointer(sequence) == entity);
    return fits ? sequence : nullptr;
  };
  if (const SeqId* id = SeqLocId(location)) return in_entity(BioseqFind(id));
  // The first part that isn't null decides alone: when its sequence isn't loaded or is in another
  // entity, the later parts aren't tried.
  for (const SeqLoc& part : parts_of(location)) {
    if (part.choice == SEQLOC_NULL) continue;
    Bioseq* sequence = in_entity(BioseqFind(SeqLocId(&part)));
    if (!sequence) return nullptr;
    Bioseq* nucleotide =
        FindNucBioseq(GetBestTopParentForData(ObjMgrGetEntityIDForPointer(sequence), sequence));
    return nucleotide ? nucleotide : sequence;
  }
  return nullptr;
}

bool IsmRNASequenceInGenProdSet(Bioseq* sequence) {
  if (!sequence || sequence->mol != MOL_RNA) return false;
  const BioseqSet* set = set_around(sequence->index);
  // A transcript with a protein sits one set deeper, in a nucleotide-protein set.
  if (set && set->class_ == SETCLASS_NUC_PROT) set = set_around(set->index);
  if (!set || set->class_ != SETCLASS_GEN_PROD_SET) return false;
  const auto* info = first_record<MolInfo>(sequence, DESCR_MOLINFO);
  return info && is_transcript(info->biomol);
}

int32_t VisitGenProdSetFeatures(SeqEntry* entry, void* data, void (*visit)(SeqFeat*, void*)) {
  if (!has_genome_with_products(entry)) return VisitFeaturesInSep(entry, data, visit);
  const EntityScope own(entry);
  int32_t count = 0;
  each_feature_in(entry, [&](SeqFeat& feature) {
    const SeqId* id = SeqLocId(feature.location);
    // When SeqLocId gives no identifier, the feature is visited. Skipped features don't count;
    // without a function the others are still counted.
    if (id && IsmRNASequenceInGenProdSet(BioseqFind(id))) return;
    ++count;
    if (visit) visit(&feature, data);
  });
  return count;
}

int32_t last_position(const Bioseq* sequence) { return std::max(sequence->length, 0) - 1; }

SeqDescr* first_descriptor(Bioseq* sequence, uint8_t kind) {
  DescriptorIndexContext context{};
  return sequence ? SeqMgrGetNextDescriptor(sequence, nullptr, kind, &context) : nullptr;
}

Bioseq* GetRepresentativeBioseqFromBioseqSet(BioseqSet* set) {
  while (set && (set->class_ == SETCLASS_NUC_PROT || set->class_ == SETCLASS_SEGSET)) {
    SeqEntry* first = set->seq_set;
    if (!first) return nullptr;
    if (first->choice == ENTRY_SEQ) return record_of<Bioseq>(first);
    // Goes one level down, as from a nucleotide-protein set to the segmented set that comes first
    // in it. A set of another class ends the loop with null.
    set = record_of<BioseqSet>(first);
  }
  return nullptr;
}

}  // namespace quorl
