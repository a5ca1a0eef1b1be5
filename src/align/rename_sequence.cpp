#include "align/rename_sequence.h"

#include <utility>

#include "objects/alignment.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/graph.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entries.h"
#include "objmgr/kx_cache.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/ids/new_ids.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// The identifiers of the first segment.
SeqId** ids_of(SeqAlign& align) {
  if (!align.segs) return nullptr;
  switch (align.segtype) {
    case SEGS_DENDIAG:
      return &static_cast<DenseDiag*>(align.segs)->id;
    case SEGS_DENSEG:
      return &static_cast<DenseSeg*>(align.segs)->ids;
    case SEGS_STD:
      return &static_cast<StdSeg*>(align.segs)->ids;
    default:
      return nullptr;
  }
}

void name_by_accession(SeqId** ids) {
  for (SeqId** link = ids; *link; link = &(*link)->next) {
    const int32_t number = GetKXForSeqId(*link);
    if (number <= 0) continue;
    const Owned<SeqId, SeqIdSetFree> known(GetSeqIdForKX(number));
    const SeqId* best = SeqIdFindBestAccession(known.get());
    if (best && best->choice != SEQID_KX) SeqIdReplaceID(link, best);
  }
}

// In all that a record says of the sequence: features, graphs, and the sequences built of it.
void rename_in_entry(SeqEntry* entry, const SeqId* old_ids, const SeqId* new_id) {
  each_feature_in(
      entry, [=](SeqFeat& feature) { ReplaceSeqIdWithSeqIdInFeat(old_ids, new_id, &feature); });
  struct Names {
    const SeqId *old, *now;
  } names{old_ids, new_id};
  VisitGraphsInSep(entry, &names, [](SeqGraph* graph, void* data) {
    const auto& names = *static_cast<const Names*>(data);
    SeqLocReplaceID(graph->loc, names.now, names.old);
  });
  const auto ignore = [](BioseqSet&) {};
  walk_entry(entry, ignore, [=](Bioseq& sequence) {
    for (SeqLoc& segment : each(sequence_segments(&sequence))) {
      SeqLocReplaceID(&segment, new_id, old_ids);
    }
    for (DeltaSeq& part : each(sequence_delta_parts(&sequence))) {
      if (part.choice == DELTA_LOC) SeqLocReplaceID(record_of<SeqLoc>(&part), new_id, old_ids);
    }
  });
}

}  // namespace

void SeqIdReplaceID(SeqId** link, const SeqId* id) {
  SeqId* copy = SeqIdDup(id);
  SeqId* old = std::exchange(*link, copy);
  copy->next = std::exchange(old->next, nullptr);
  SeqIdFree(old);
}

SeqAlign* SeqAlignReplaceId(const SeqId* old_id, const SeqId* new_id, SeqAlign* aligns) {
  for (SeqAlign& align : each(aligns)) {
    for (SeqId** link = ids_of(align); link && *link; link = &(*link)->next) {
      if (!SeqIdMatch(*link, old_id)) continue;
      SeqIdReplaceID(link, new_id);
      break;
    }
  }
  return aligns;
}

void SAM_ReplaceGI(SeqAlign* aligns) {
  for (SeqAlign& align : each(aligns)) {
    if (align.segtype == SEGS_DENSEG && align.segs) {
      name_by_accession(&static_cast<DenseSeg*>(align.segs)->ids);
    } else if (align.segtype == SEGS_DENDIAG) {
      for (DenseDiag& diagonal : each(static_cast<DenseDiag*>(align.segs))) {
        name_by_accession(&diagonal.id);
      }
    }
  }
}

void ReplaceSeqIdWithSeqIdInFeat(const SeqId* old_ids, const SeqId* new_id, SeqFeat* feature) {
  if (!old_ids || !new_id || !feature) return;
  const auto rename = [&](SeqLoc* location) { SeqLocReplaceID(location, new_id, old_ids); };
  rename(feature->location);
  rename(feature->product);
  if (feature->data.choice == SEQFEAT_RNA) {
    const auto* rna = static_cast<const RnaRef*>(feature->data.value.pointer_value);
    if (rna && rna->ext.choice == RNAEXT_TRNA && rna->ext.value.pointer_value) {
      rename(static_cast<TrnaExt*>(rna->ext.value.pointer_value)->anticodon);
    }
  } else if (feature->data.choice == SEQFEAT_CDREGION && feature->data.value.pointer_value) {
    const auto* region = static_cast<const CdRegion*>(feature->data.value.pointer_value);
    for (CodeBreak& exception : each(region->code_break)) rename(exception.loc);
  }
}

void SeqAnnotReplaceID(SeqAnnot* annotations, const SeqId* new_id) {
  each_feature(annotations,
               [new_id](SeqFeat& feature) { SeqLocReplaceID(feature.location, new_id); });
}

void ReplaceSeqIdWithSeqId(const SeqId* old_id, const SeqId* new_id, SeqEntry* entry) {
  if (!old_id || !new_id || !entry) return;
  const Owned<SeqId, SeqIdSetFree> old(SeqIdDup(old_id));  // the caller's may be the one that goes
  Bioseq* sequence = nullptr;
  {
    const SearchScope scope(entry);
    sequence = BioseqFind(old.get());
  }
  rename_in_entry(entry, old.get(), new_id);
  if (!sequence) return;
  for (SeqId** link = &sequence->id; *link; link = &(*link)->next) {
    if (!SeqIdMatch(*link, old.get())) continue;
    SeqIdReplaceID(link, new_id);
    SeqMgrReplaceInBioseqIndex(sequence);
    return;
  }
}

Bioseq* BioseqReplaceID(Bioseq* sequence, const SeqId* new_id) {
  if (!sequence || !sequence->id || !new_id) return sequence;
  const Owned<SeqId, SeqIdSetFree> old(sequence->id);
  rename_in_entry(top_entry_of(sequence), old.get(), new_id);
  sequence->id = SeqIdDup(new_id);
  SeqMgrReplaceInBioseqIndex(sequence);
  return sequence;
}

SeqEntry* SeqEntryReplaceSeqID(SeqEntry* entry, const SeqId* id) {
  Bioseq* found = nullptr;
  const auto ignore = [](BioseqSet&) {};
  walk_entry(entry, ignore, [&](Bioseq& sequence) {
    const bool is_it =
        !found && is_nucleotide(sequence.mol) && sequence.id && SeqIdForSameBioseq(sequence.id, id);
    if (is_it) found = &sequence;
  });
  if (!found) return entry;
  const Owned<SeqLoc, SeqLocFree> whole(SeqLocIntNew(0, found->length - 1, STRAND_PLUS, found->id));
  const Owned<SeqId, SeqIdSetFree> made(MakeNewProteinSeqId(whole.get(), nullptr));
  BioseqReplaceID(found, made.get());
  return entry;
}

}  // namespace quorl
