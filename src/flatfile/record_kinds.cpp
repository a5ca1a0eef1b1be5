/*
 * Sums up a record as flags and a feature count, gathered in one walk over its sets and sequences
 * and a second over its features. Flags are only ever raised, so a single sequence or descriptor
 * can set one for the whole record; just only_local is settled after the first walk.
 * kinds_of_record keeps the result in the entity's feature index and makes it anew when the count
 * of identifier changes has moved on. Without an index, each call walks the record again.
 */
#include "flatfile/record_kinds.h"

#include "flatfile/items.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index_block.h"

namespace quorl {

namespace {

void LookForSeqIDs(const Bioseq& sequence, RecordKinds& kinds, bool& has_local, bool& has_other) {
  bool has_number = false, has_unversioned = false;
  for (const SeqId& id : each(sequence.id)) {
    const TextSeqId* text = text_id(&id);
    const std::string_view accession = view(text ? text->accession : nullptr);
    switch (id.choice) {
      case SEQID_LOCAL:
        has_local = true;
        continue;
      case SEQID_SWISSPROT:
        kinds.swissprot = kinds.other_database_accession = true;
        continue;
      case SEQID_KX:
        has_number = true;
        break;
      case SEQID_OTHER:
        kinds.reference = true;
        kinds.reference_contig |= accession.starts_with("NT_") || accession.starts_with("NW_") ||
                                  accession.starts_with("NG_");
        kinds.reference_chromosome |= accession.starts_with("NC_");
        break;
      case SEQID_GENERAL:
        kinds.general |= !IsSkippableDbtag(record_of<Dbtag>(&id));
        break;
      case SEQID_MARDECK:
      case SEQID_TPV:
        // Judged by length alone: "U12345" has six characters and sets the flag, "AF123456" has
        // eight and doesn't.
        kinds.other_database_accession |= accession.size() == 6;
        break;
      case SEQID_KXIM:
      case SEQID_NAMED_ANNOT_TRACK:
        break;
      default:
        kinds.other_database_accession = true;
    }
    has_other = true;
    if (!is_international(id.choice)) continue;
    const bool third_party = is_third_party_id(id.choice);
    kinds.mardeck |= id.choice == SEQID_MARDECK;
    (third_party ? kinds.third_party : kinds.international) = true;
    kinds.third_party_own |= id.choice == SEQID_TPV;
    // A nonempty accession can only come from a text identifier, so text isn't null where its
    // version is read.
    has_unversioned |= !accession.empty() && text->version <= 0;
  }
  // Both must be found on the same sequence, which is why the two local flags start anew for each
  // one.
  kinds.lacks_version |= has_number && has_unversioned;
}

bool LookFarFeatFetchPolicy(const SeqDescr& descriptor) {
  if (descriptor.choice != DESCR_USER || !descriptor.data.pointer_value) return false;
  const auto& object = *record_of<UserObject>(&descriptor);
  if (!is_type(object, "FeatureFetchPolicy")) return false;
  return Qel_StringICmp(std::string(field_text(object, "Policy")).c_str(), "OnlyNearFeatures") == 0;
}

bool FindMultiIntervalGenes(const SeqFeat& feature) {
  if (feature.data.choice != SEQFEAT_GENE || !feature.location) return false;
  const uint8_t kind = feature.location->choice;
  return kind == SEQLOC_PACKED_INT || kind == SEQLOC_PACKED_PNT || kind == SEQLOC_MIX ||
         kind == SEQLOC_EQUIV;
}

RecordKinds LookForGEDetc(SeqEntry* entry) {
  RecordKinds kinds;
  bool has_local = false, has_other = false;
  const auto look_at = [&](const SeqDescr* descriptors) {
    for (const SeqDescr& descriptor : each(descriptors)) {
      kinds.near_features_only |= LookFarFeatFetchPolicy(descriptor);
    }
  };
  walk_entry(
      entry, [&](BioseqSet& set) { look_at(set.descr); },
      [&](Bioseq& sequence) {
        look_at(sequence.descr);
        LookForSeqIDs(sequence, kinds, has_local, has_other);
        (is_nucleotide(sequence.mol) ? kinds.nucleotide : kinds.protein) = true;
      });
  // Known only after all sequences: a local identifier on one and an accession on another make it
  // false, and so does a record without identifiers.
  kinds.only_local = has_local && !has_other;
  each_feature_in(entry, [&](const SeqFeat& feature) {
    ++kinds.feature_count;
    kinds.multi_interval_genes |= FindMultiIntervalGenes(feature);
  });
  return kinds;
}

struct RememberedKinds {
  RecordKinds kinds;
  uint64_t identifier_changes;  // before them
};

}  // namespace

RecordKinds kinds_of_record(uint16_t entity) {
  SeqEntry* top = GetTopSeqEntryForEntityID(entity);
  BioseqIndexBlock* index = entity_block(entity);
  if (!index) return LookForGEDetc(top);
  // Read before the walk. Should an identifier change meanwhile, the result is stored under the
  // old count, and the next call walks again.
  const uint64_t changes = count_identifier_changes();
  // Held through the walk, so that threads asking together wait for one result and don't each make
  // it.
  const std::lock_guard guard(index->kinds_lock);
  const auto* known = static_cast<const RememberedKinds*>(index->kinds.get());
  if (known && known->identifier_changes == changes) return known->kinds;
  const RememberedKinds found = {LookForGEDetc(top), changes};
  index->kinds = std::make_shared<const RememberedKinds>(found);
  return found.kinds;
}

}  // namespace quorl
