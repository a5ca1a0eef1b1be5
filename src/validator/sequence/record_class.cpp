/*
 * Sorts records by the classes of their sets, by the kinds and accession prefixes of their
 * sequence identifiers, and by their source descriptors. A question about a location first
 * resolves it to a sequence and then tests the ids of what was found. Set classes are read through
 * has_class, so that its tests of the entry come before any access to the set. Answers are worked
 * out anew at each call, except for the organelle test, which keeps its result in the ValidStruct.
 */
#include "validator/sequence/record_class.h"

#include "objects/entry.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objmgr/entity_ids.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/records/bioseq_access.h"
#include "validator/records.h"
#include "validator/source/source.h"

namespace quorl {

// The choice is tested before the data is read as a set, so a null entry, a single sequence or an
// entry without data gives false.
bool has_class(const SeqEntry* entry, uint8_t set_class) {
  return entry && entry->choice == ENTRY_SET && entry->data.pointer_value &&
         record_of<BioseqSet>(entry)->class_ == set_class;
}

// A wrapping set is judged by its first member alone; members behind the head of seq_set aren't
// looked at.
bool is_product_record(const SeqEntry* top) {
  return has_class(top, SETCLASS_GEN_PROD_SET) ||
         (has_class(top, SETCLASS_MARDECK) &&
          has_class(record_of<BioseqSet>(top)->seq_set, SETCLASS_GEN_PROD_SET));
}

bool GPSorNTorNCorNGorNW(const SeqEntry* top, const SeqLoc* location) {
  return has_class(top, SETCLASS_GEN_PROD_SET) ||
         has_curated_accession(BioseqFindFromSeqLoc(location), {"NT_", "NC_", "NG_", "NW_"});
}
bool GPSorTovlith(const SeqEntry* top, const SeqLoc* location) {
  return has_class(top, SETCLASS_GEN_PROD_SET) ||
         has_id(BioseqFindFromSeqLoc(location), SEQID_OTHER);
}
bool IsNCorNT(const SeqLoc* location) {
  return has_curated_accession(BioseqFindFromSeqLoc(location), {"NC_", "NT_"});
}
bool IsNCorNTorNW(const SeqLoc* location) {
  return has_curated_accession(BioseqFindFromSeqLoc(location), {"NC_", "NT_", "NW_"});
}
bool NGorNT(const SeqLoc* location, bool* is_chromosome) {
  const Bioseq* sequence = BioseqFindFromSeqLoc(location);
  if (is_chromosome) *is_chromosome = has_curated_accession(sequence, {"NC_"});
  return has_curated_accession(sequence, {"NT_", "NG_", "NW_"});
}
bool IsMardeckAccn(const SeqLoc* location) {
  return has_id(BioseqFindFromSeqLoc(location), SEQID_MARDECK);
}
bool IsEMBLAccn(const SeqLoc* location) {
  return has_id(BioseqFindFromSeqLoc(location), SEQID_EMBL);
}
bool IsGeneralAccn(const SeqLoc* location) {
  const Bioseq* sequence = BioseqFindFromSeqLoc(location);
  for (const SeqId* id = sequence ? sequence->id : nullptr; id; id = id->next) {
    // A skippable tag doesn't settle the answer, as another general id may follow.
    if (id->choice == SEQID_GENERAL && !IsSkippableDbtag(record_of<Dbtag>(id))) return true;
  }
  return false;
}

const SeqSubmit* submission_of(uint16_t entity) {
  const Hold manager;
  const ObjMgrData* record = ObjMgrGetData(entity);
  return record && record->datatype == OBJ_SEQSUB ? static_cast<const SeqSubmit*>(record->dataptr)
                                                  : nullptr;
}

// The first SEQID_OTHER id with an accession decides, and ids behind it aren't read. NM_000001
// sets is_curated; XM_000001 sets is_noncurated, and so does NC_000001, since NC_ isn't in the
// list.
Curation IsNoncuratedTovlith(const Bioseq* sequence) {
  for (const SeqId* id = sequence ? sequence->id : nullptr; id; id = id->next) {
    const TextSeqId* text = id->choice == SEQID_OTHER ? text_id(id) : nullptr;
    if (!text || !text->accession) continue;
    for (const char* prefix : {"NM_", "NP_", "NG_", "NR_"}) {
      if (Qel_StringNCmp(text->accession, prefix, 3) == 0) return {.is_curated = true};
    }
    return {.is_noncurated = true};
  }
  return {};
}

bool IsWgsIntermediate(SeqEntry* entry) {
  Bioseq* sequence = FindNucBioseq(entry);
  // A SEQID_KX id rules the sequence out, even when its tech is TECH_WGS.
  if (!sequence || !has_id(sequence, SEQID_OTHER) || has_id(sequence, SEQID_KX)) return false;
  const MolInfo* info = molinfo_of(sequence);
  return info && info->tech == TECH_WGS;
}

bool SplicingNotExpected(const SeqFeat* feature) {
  Bioseq* sequence = BioseqFindFromSeqLoc(feature->location);
  const BioSource* source = sequence ? source_descriptor_of(sequence) : nullptr;
  const char *lineage = lineage_of(source), *division = division_of(source);
  // Division or lineage alone is enough, since a source may carry just one of them.
  return equal_text(division, "BCT") || equal_text(division, "VRL") ||
         begins_with(lineage, "Bacteria; ") || begins_with(lineage, "Archaea; ");
}

bool RareConsensusNotExpected(const SeqFeat* feature) {
  Bioseq* sequence = BioseqFindFromSeqLoc(feature->location);
  const BioSource* source = sequence ? source_descriptor_of(sequence) : nullptr;
  // Without a name the answer is false. Otherwise a missing division or lineage would fail the
  // test below, and the negation would turn that into true.
  if (!organism_name(source)) return false;
  return !(equal_text(division_of(source), "PLN") &&
           begins_with(lineage_of(source), "Eukaryota; Viridiplantae; "));
}

bool IsOrganelleBioseq(ValidStruct* state, Bioseq* sequence) {
  if (!sequence) return false;
  // Inserts false and tells whether the sequence is new, so one lookup serves both cases and the
  // descriptor is searched once per sequence. A source that changes later goes unnoticed while the
  // entry stays in the map.
  const auto [known, is_new] = state->is_organelle.try_emplace(sequence, false);
  if (is_new) {
    const BioSource* source = source_descriptor_of(sequence);
    known->second = source && IsLocationOrganelle(source->genome);
  }
  return known->second;
}

}  // namespace quorl
