/*
 * Manages the block of index data that hangs on an object manager record, and turns its items into
 * the contexts that callers receive. CreateBioseqExtraBlock attaches a block and registers two
 * callbacks: one clears the pointers into contents that are about to go, the other deletes the
 * block. The index_block overloads and entity_block lead from a record, a sequence or an entity to
 * its block. The remaining functions search a block or copy from it.
 */
#include "seqaccess/features/index_block.h"

#include <algorithm>

#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entity_ids.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "runtime/text/text.h"
#include "seqaccess/features/placement.h"

namespace quorl {

namespace {

// The record owns its block through this callback. Clearing the fields makes index_block give null
// afterwards, and lets CreateBioseqExtraBlock attach a new block.
void SeqMgrFreeBioseqExtraFunc(ObjMgrData* record) {
  delete index_block(record);
  record->extradata = nullptr;
  record->reapextra = nullptr;
  record->freeextra = nullptr;
}

// The record is about to lose its contents. What the index knows by itself stays.
void SeqMgrReapBioseqExtraFunc(ObjMgrData* record) {
  BioseqIndexBlock& block = *index_block(record);
  block.lost_contents = true;
  // The items themselves stay, with their places, labels and numbers; only their pointers into the
  // record are cleared. From then on matches() turns them down.
  for (const auto* items : {&block.features, &block.joined_features}) {
    for (const auto& item : *items) {
      item->feature = nullptr;
      item->annot = nullptr;
    }
  }
  for (IndexedDescriptor& item : block.descriptors) {
    item.descriptor = nullptr;
    item.entry = nullptr;
  }
  for (FeatureWithId& entry : block.features_by_feature_id) entry.feature = nullptr;
  block.annot_descs_by_item.clear();
  block.alignments.clear();
  block.product_of = nullptr;
  block.product_features.clear();
  block.best_protein = nullptr;
  block.first_protein.reset();
}

}  // namespace

// For a record that isn't a sequence, bioseq stays null.
BioseqIndexBlock::BioseqIndexBlock(ObjMgrData* record, uint16_t entity)
    : data_record(record),
      bioseq(record->datatype == OBJ_BIOSEQ ? static_cast<Bioseq*>(record->dataptr) : nullptr),
      entity_id(entity) {}

BioseqIndexBlock* index_block(const ObjMgrData* record) {
  return record ? static_cast<BioseqIndexBlock*>(record->extradata) : nullptr;
}
BioseqIndexBlock* index_block(Bioseq* sequence) {
  return sequence ? index_block(SeqMgrGetOmdpForBioseq(sequence)) : nullptr;
}
BioseqIndexBlock* entity_block(uint16_t entity) { return index_block(ObjMgrGetData(entity)); }

// Calling it again is harmless: an existing block is returned as it is, and the entity passed then
// is ignored.
BioseqIndexBlock* CreateBioseqExtraBlock(ObjMgrData* record, uint16_t entity) {
  if (!record) return nullptr;
  if (BioseqIndexBlock* block = index_block(record)) return block;
  auto* block = new BioseqIndexBlock(record, entity);
  record->extradata = block;
  record->reapextra = SeqMgrReapBioseqExtraFunc;
  record->freeextra = SeqMgrFreeBioseqExtraFunc;
  return block;
}

bool keeps_selection(uint8_t subtype) {
  switch (subtype) {
    case FEATDEF_GENE:
    case FEATDEF_MRNA:
    case FEATDEF_CDS:
    case FEATDEF_PUB:
    case FEATDEF_BIOSRC:
    case FEATDEF_OPERON:
      return true;
    default:
      return false;
  }
}

// Tells "none on this sequence" from "not kept": a sequence without genes gives the shared empty
// selection for FEATDEF_GENE, while a subtype that keeps_selection refuses gives null unless the
// block holds one. The caller doesn't own the result.
const FeatureSelection* kept_selection(const BioseqIndexBlock& block, uint8_t subtype) {
  static const FeatureSelection kEmpty;
  const auto found = std::ranges::find(block.selections, subtype, &KeptSelection::subtype);
  if (found != block.selections.end()) return &found->features;
  return keeps_selection(subtype) ? &kEmpty : nullptr;
}

IndexedFeature* SeqMgrFindSMFeatItemPtr(const SeqFeat* feature) {
  if (!feature) return nullptr;
  // Has to be set up before the location is resolved, so that the lookup of the sequence happens
  // within the feature's own entity.
  const EntityScope own(feature);
  const BioseqIndexBlock* block = index_block(BioseqFindFromSeqLoc(feature->location));
  if (!block) return nullptr;
  auto* const* found = find_by_key(block->features_by_pointer, feature,
                                   [](const IndexedFeature* item) { return item->feature; });
  return found ? *found : nullptr;
}

// Only for the block of a sequence, because bioseq is dereferenced without a check.
BioseqIndexContext context_of(const BioseqIndexBlock& block) {
  const Bioseq* sequence = block.bioseq;
  return {.entity_id = block.entity_id,
          .item_id = block.bioseq_item_id,
          .bioseq = block.bioseq,
          .entry = sequence->entry,
          .parent_set = set_around(sequence->index),
          .segment_count = int32_t(block.segments.size()),
          .user_data = nullptr,
          .data_record = block.data_record,
          .position = block.bioseq_position};
}

// The segment must be the element inside whole.segments, not a copy: its position is worked out
// from its address. The third element lies 2 past the start, which gives 3.
SegmentIndexContext context_of(const IndexedSegment& segment, const BioseqIndexBlock& whole) {
  return {.entity_id = whole.entity_id,
          .item_id = segment.item_id,
          .location = segment.location.get(),
          .parent = segment.parent,
          .offset = segment.offset,
          .from = segment.from,
          .to = segment.to,
          .strand = segment.strand,
          .user_data = nullptr,
          .data_record = whole.data_record,
          .position = int32_t(&segment - whole.segments.data()) + 1};
}

// The choice is tested before the record is read as an ObjectId. A blank text falls back to the
// number, so an identifier with no text and id 17 gives "17"; one that isn't local gives an empty
// string.
std::string local_id_text(const FeatId& id) {
  const auto* local = id.choice == FEATID_LOCAL ? record_of<ObjectId>(id) : nullptr;
  if (!local) return "";
  return Qel_StringHasNoText(local->str) ? std::to_string(local->id) : local->str;
}

// The null test comes first because the type is read from the feature itself, while the subtype
// comes from the index item. With both filters 0, every item passes that still has its feature and
// isn't ignored.
bool matches(const IndexedFeature& item, uint8_t type, uint8_t subtype) {
  return item.feature && !item.ignore && (type == 0 || type == item.feature->data.choice) &&
         (subtype == 0 || subtype == item.subtype);
}

// Overwrites the whole context, including user_data. The label and intervals are not copied but
// point into the item, so they last no longer than it does. Intervals are stored as pairs of start
// and stop: 6 numbers make a count of 3. When the feature pointer has been cleared, the type comes
// from the item's own copy, and the context is still filled although the result is null.
SeqFeat* hand_out(const IndexedFeature& item, const BioseqIndexBlock& block, int32_t position,
                  FeatureIndexContext* context, void* user_data) {
  if (!context) return item.feature;
  *context = {.entity_id = block.entity_id,
              .item_id = item.item_id,
              .feature = item.feature,
              .annot = item.annot,
              .bioseq = item.bioseq,
              .label = item.label.c_str(),
              .left = item.left,
              .right = item.right,
              .dna_stop = item.dna_stop,
              .partial_left = item.partial_left,
              .partial_right = item.partial_right,
              .far_location = item.far_location,
              .bad_order = item.bad_order,
              .mixed_strand = item.mixed_strand,
              .strand = item.strand,
              .feature_type = item.feature ? item.feature->data.choice : item.feature_type,
              .subtype = item.subtype,
              .interval_count = int32_t(item.intervals.size() / 2),
              .intervals = item.intervals.data(),
              .user_data = user_data,
              .data_record = block.data_record,
              .position = position};
  return item.feature;
}

}  // namespace quorl
