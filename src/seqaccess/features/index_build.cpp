// Building the feature index of an entity (seqaccess/features/index.h).
#include <algorithm>
#include <tuple>
#include <utility>

#include "objects/annotation.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entity_ids.h"
#include "objmgr/entries.h"
#include "objmgr/locked_entity.h"
#include "runtime/clock.h"
#include "runtime/threads/locks.h"
#include "seqaccess/features/index_block.h"
#include "seqaccess/features/orders.h"
#include "seqaccess/features/overlap_links.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/features/record_features.h"
#include "seqaccess/gather/visitor.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/record_cleanup.h"

namespace quorl {

namespace {

// One at a time: a record is numbered and its index filled without other locks.
QelMutex indexing_mutex;

// Calls visit(const VisitedItem&) for all items of some types.
template <class Visit>
void visit_items(uint16_t entity, std::initializer_list<uint16_t> types, const ValNode* extra,
                 Visit visit) {
  bool filter[OBJ_MAX] = {};
  for (const uint16_t type : types) filter[type] = true;
  const auto pass_on = [](const VisitedItem* item) {
    (*static_cast<Visit*>(item->user_data))(*item);
    return true;
  };
  GatherObjectsInEntityEx(entity, 0, nullptr, pass_on, &visit, filter, extra);
}

uint32_t first_numbered_feature(const ValNode* holders) {
  for (const ValNode& holder : each(holders)) {
    const SeqFeat* numbered =
        find_feature(record_of<Bioseq>(&holder)->annot,
                     [](const SeqFeat& feature) { return feature.index.item_id != 0; });
    if (numbered) return numbered->index.item_id;
  }
  return 0;
}

class IndexBuilder {
 public:
  IndexBuilder(uint16_t entity, ObjMgrData* top, bool flip, const ValNode* extra)
      : entity_(entity),
        top_(top),
        extra_(extra),
        first_extra_(first_numbered_feature(extra)),
        recorder_(entity, GetTopSeqEntryForEntityID(entity), flip) {}

  void build() {
    RecordSegmentsInBioseqs();
    Bioseq* segmented = nullptr;
    for (SeqEntry* entry : top_entries(entity_)) IndexSegmentedParts(entry, false, &segmented);
    visit_items(entity_, {OBJ_BIOSEQ, OBJ_BIOSEQSET, OBJ_ANNOTDESC, OBJ_SEQFEAT, OBJ_SEQALIGN},
                extra_, [this](const VisitedItem& item) { RecordFeaturesInBioseqs(item); });
    for (BioseqIndexBlock* block : sequences_) IndexRecordedFeatures(block);
    for (BioseqIndexBlock* block : sequences_) DoSegmentedProtein(block);
    index_whole_entity();
  }

 private:
  BioseqIndexBlock* block_of(const void* sequence) const {
    return CreateBioseqExtraBlock(SeqMgrGetOmdpForPointer(sequence), entity_);
  }

  void RecordSegmentsInBioseqs();
  void add_segment(BioseqIndexBlock* block, const SeqLoc* location, Bioseq* parent,
                   uint32_t item_id);
  void IndexSegmentedParts(SeqEntry* entry, bool among_parts, Bioseq** segmented);
  void RecordFeaturesInBioseqs(const VisitedItem& item);
  void record_sequence(const VisitedItem& item);
  template <class Holder>
  void record_descriptors(const Holder* holder);
  void record_annot_desc(const VisitedItem& item);
  void IndexRecordedFeatures(BioseqIndexBlock* block);
  void hide_repeated_gaps(const BioseqIndexBlock& block) const;
  void DoSegmentedProtein(BioseqIndexBlock* block);
  void index_whole_entity();

  const uint16_t entity_;
  ObjMgrData* const top_;
  const ValNode* const extra_;  // holders of more features,
  const uint32_t first_extra_;  // the number of the first of those, or 0
  FeatureRecorder recorder_;
  std::vector<BioseqIndexBlock*> sequences_;  // in the order of the record
  std::vector<IndexedDescriptor> descriptors_;
  std::vector<SeqAlign*> alignments_;
  std::vector<AnnotDesc*> annot_descs_;
  // The annotation whose descriptors are being recorded, and the sequence that it is about.
  const void* described_ = nullptr;
  BioseqIndexBlock* described_sequence_ = nullptr;
};

// ---- Segments

void IndexBuilder::RecordSegmentsInBioseqs() {
  int32_t literals = 0;
  visit_items(entity_, {OBJ_BIOSEQ_SEG, OBJ_BIOSEQ_DELTA}, nullptr, [&](const VisitedItem& item) {
    auto* sequence = static_cast<Bioseq*>(item.parent);
    BioseqIndexBlock* block = block_of(sequence);
    const bool has_segments = sequence->repr == REPR_SEG || sequence->repr == REPR_DELTA;
    if (!block || !has_segments) return;
    const auto* part = static_cast<const ValNode*>(item.item);
    if (item.item_type == OBJ_BIOSEQ_SEG) {
      add_segment(block, part, sequence, item.item_id);
    } else if (part->choice == DELTA_LOC) {
      add_segment(block, record_of<SeqLoc>(part), nullptr, item.item_id);
    } else if (part->choice == DELTA_LITERAL) {
      const Owned<SeqLoc, SeqLocFree> literal(
          literal_location(record_of<SeqLit>(part)->length, ++literals));
      add_segment(block, literal.get(), nullptr, item.item_id);
    }
  });
}

void IndexBuilder::add_segment(BioseqIndexBlock* block, const SeqLoc* location, Bioseq* parent,
                               uint32_t item_id) {
  const bool interval = location->choice == SEQLOC_INT;
  const int32_t from = interval ? SeqLocStart(location) : 0;
  const int32_t to = interval ? SeqLocStop(location) : SeqLocLen(location) - 1;
  if (from < 0 || to < from) return;
  int64_t offset = 0;
  if (!block->segments.empty()) {
    const IndexedSegment& last = block->segments.back();
    offset = int64_t{last.offset} + last.to - last.from + 1;
  }
  if (offset > INT32_MAX) return;
  const SeqId* id = SeqLocId(location);
  block->segments.push_back({.location = Owned<SeqLoc, SeqLocFree>(SeqLocCopy(location)),
                             .id_key = id ? reversed_id_key(id) : "",
                             .parent = parent,
                             .offset = int32_t(offset),
                             .from = from,
                             .to = to,
                             .strand = SeqLocStrand(location),
                             .item_id = item_id});
}

// Does a segment lie on a loaded sequence that isn't built of others?
bool is_plain(const IndexedSegment& segment) {
  const Bioseq* part = BioseqFindCore(SeqLocId(segment.location.get()));
  if (!part || part->repr == REPR_DELTA || sequence_segments(part)) return false;
  return std::ranges::any_of(
      each(part->id), [&](const SeqId& id) { return reversed_id_key(&id) == segment.id_key; });
}

void find_deep_segments(BioseqIndexBlock* block) {
  if (block->bioseq->repr != REPR_SEG) return;
  int64_t stretches = 0;
  for (const SeqLoc& segment : each(sequence_segments(block->bioseq))) {
    if (segment.choice == SEQLOC_NULL) continue;
    if (segment.choice != SEQLOC_INT && segment.choice != SEQLOC_WHOLE) return;
    ++stretches;
  }
  if (stretches != std::ssize(block->segments)) return;  // some have no length
  for (const IndexedSegment& segment : block->segments) {
    if (!is_plain(segment)) block->deep_segments.push_back(context_of(segment, *block));
  }
  block->knows_segments = true;
}

void sort_segments(BioseqIndexBlock* block) {
  for (IndexedSegment& segment : block->segments) block->segments_by_id.push_back(&segment);
  std::ranges::sort(block->segments_by_id, {}, [](const IndexedSegment* segment) {
    return std::tuple(std::string_view(segment->id_key), segment->from, segment->offset);
  });
  const IndexedSegment* last = nullptr;
  for (IndexedSegment* segment : block->segments_by_id) {
    const bool goes_on = last && last->id_key == segment->id_key;
    segment->farthest = goes_on ? std::max(last->farthest, segment->to) : segment->to;
    const bool is_earliest = !goes_on || segment->offset < last->earliest->offset;
    segment->earliest = is_earliest ? segment : last->earliest;
    last = segment;
  }
}

// Within a segmented set the segmented sequence comes first, then the set of its parts.
void IndexBuilder::IndexSegmentedParts(SeqEntry* entry, bool among_parts, Bioseq** segmented) {
  if (!entry->data.pointer_value) return;
  if (entry->choice == ENTRY_SET) {
    const auto* set = record_of<BioseqSet>(entry);
    among_parts |= set->class_ == SETCLASS_PARTS;
    for (SeqEntry& member : each(set->seq_set)) {
      IndexSegmentedParts(&member, among_parts, segmented);
    }
    if (set->class_ == SETCLASS_SEGSET) *segmented = nullptr;
    return;
  }
  auto* sequence = record_of<Bioseq>(entry);
  BioseqIndexBlock* block = block_of(sequence);
  if (!block) return;
  const bool is_part = sequence->repr == REPR_RAW || IsNonGappedLiteral(sequence);
  if (is_part && among_parts && *segmented) block->segmented_parent = *segmented;
  if (sequence->repr == REPR_SEG) *segmented = sequence;
  sort_segments(block);
  find_deep_segments(block);
}

// ---- Features, descriptors and alignments

void IndexBuilder::RecordFeaturesInBioseqs(const VisitedItem& item) {
  switch (item.item_type) {
    case OBJ_BIOSEQ:
      record_sequence(item);
      break;
    case OBJ_BIOSEQSET: {
      const auto* set = static_cast<BioseqSet*>(item.item);
      record_descriptors(set);
      break;
    }
    case OBJ_ANNOTDESC:
      record_annot_desc(item);
      break;
    case OBJ_SEQFEAT:
      recorder_.record(static_cast<SeqFeat*>(item.item), static_cast<SeqAnnot*>(item.parent),
                       item.item_id, item.subtype);
      break;
    case OBJ_SEQALIGN:
      alignments_.push_back(static_cast<SeqAlign*>(item.item));
      break;
    default:
      break;
  }
}

void IndexBuilder::record_sequence(const VisitedItem& item) {
  auto* sequence = static_cast<Bioseq*>(item.item);
  BioseqIndexBlock* block = block_of(sequence);
  if (!block) return;
  sequences_.push_back(block);
  block->bioseq_item_id = item.item_id;
  block->bioseq_position = int32_t(sequences_.size());
  recorder_.expect_on(sequence);
  record_descriptors(sequence);
}

uint16_t depth_of(const IndexBlock& item) {
  uint16_t depth = 0;
  for (const BioseqSet* set = set_around(item); set; set = set_around(set->index)) ++depth;
  return depth;
}

// Of a sequence or set.
template <class Holder>
void IndexBuilder::record_descriptors(const Holder* holder) {
  if (ObjMgrData* record = SeqMgrGetOmdpForPointer(holder)) {
    record->descbase = int32_t(descriptors_.size());
  }
  const uint16_t level = depth_of(holder->index);
  for (SeqDescr& descriptor : each(holder->descr)) {
    const IndexBlock* number = index_of(&descriptor);
    descriptors_.push_back({.descriptor = &descriptor,
                            .entry = holder->entry,
                            .item_id = number ? number->item_id : 0,
                            .level = level});
  }
}

// The descriptors of a feature table belong to the sequence of its first feature.
void IndexBuilder::record_annot_desc(const VisitedItem& item) {
  if (described_ != item.parent) {
    described_ = item.parent;
    described_sequence_ = nullptr;
    const auto* annot = static_cast<const SeqAnnot*>(item.parent);
    if (annot->type == ANNOT_FTABLE) {
      for (const SeqFeat& feature : each(static_cast<SeqFeat*>(annot->data))) {
        Bioseq* sequence = BioseqFindFromSeqLoc(feature.location);
        if (!sequence) continue;
        described_sequence_ = block_of(sequence);
        break;
      }
    }
  }
  auto* descriptor = static_cast<AnnotDesc*>(item.item);
  annot_descs_.push_back(descriptor);
  if (described_sequence_) described_sequence_->annot_descs_by_item.push_back(descriptor);
}

// ---- Orders

// Where the features of a protein end on the nucleotide that codes for it.
void find_dna_stops(const BioseqIndexBlock& protein) {
  const SeqFeat* coding = protein.product_of;
  if (!coding || coding->data.choice != SEQFEAT_CDREGION) return;
  Bioseq* nucleotide = BioseqFindFromSeqLoc(coding->location);
  if (!nucleotide) return;
  for (IndexedFeature* item : protein.features_by_position.items) {
    item->dna_stop = stop_on_nucleotides(coding, nucleotide, item->feature->location);
  }
}

// Features from outside the record may repeat its gaps.
void IndexBuilder::hide_repeated_gaps(const BioseqIndexBlock& block) const {
  const IndexedFeature* previous = nullptr;
  for (IndexedFeature* item : block.features_by_position.items) {
    const bool repeated = previous && previous->subtype == FEATDEF_GAP &&
                          item->subtype == FEATDEF_GAP && previous->left == item->left &&
                          previous->right == item->right;
    if (repeated && item->item_id >= first_extra_) item->ignore = true;
    previous = item;
  }
}

void select_features(BioseqIndexBlock* block) {
  std::vector<KeptSelection>& selections = block->selections;
  for (IndexedFeature* item : block->features_by_position.items) {
    if (!keeps_selection(item->subtype)) continue;
    auto place = std::ranges::find(selections, item->subtype, &KeptSelection::subtype);
    if (place == selections.end()) place = selections.insert(place, {item->subtype, {}});
    place->features.items.push_back(item);
  }
  for (KeptSelection& selection : selections) link_overlaps(&selection.features);
}

void IndexBuilder::IndexRecordedFeatures(BioseqIndexBlock* block) {
  if (block->features.empty()) return;
  for (const auto& item : block->features) block->features_by_item.push_back(item.get());
  const IndexedFeatures& by_item = block->features_by_item;
  block->features_by_pointer = in_pointer_order(by_item);
  block->features_by_position.items = in_position_order(by_item);
  link_overlaps(&block->features_by_position);
  const IndexedFeatures& by_position = block->features_by_position.items;
  int32_t position = 0;
  for (IndexedFeature* item : by_position) item->position = position++;
  if (first_extra_ != 0) hide_repeated_gaps(*block);

  select_features(block);
  block->features_by_label = in_label_order(by_item);
  block->genes_by_locus_tag = in_locus_tag_order(kept_selection(*block, FEATDEF_GENE)->items);
  if (block->bioseq->mol == MOL_AA) find_dna_stops(*block);
}

// A part of a segmented protein has the name of the whole; the whole may be named by a feature that
// covers it.
void IndexBuilder::DoSegmentedProtein(BioseqIndexBlock* block) {
  const Bioseq* protein = block->bioseq;
  if (protein->mol != MOL_AA || block->best_protein) return;
  if (protein->repr == REPR_SEG) {
    for (const IndexedFeature* item : block->features_by_label) {
      const bool names_all = item->feature->data.choice == SEQFEAT_PROT && !item->ignore &&
                             item->left == 0 && item->right == protein->length - 1;
      if (names_all) block->best_protein = item->feature;
    }
  } else if (const BioseqIndexBlock* whole = index_block(block->segmented_parent)) {
    block->best_protein = whole->best_protein;
  }
}

// ---- The entity

void IndexBuilder::index_whole_entity() {
  BioseqIndexBlock* block = CreateBioseqExtraBlock(top_, entity_);
  if (top_->datatype != OBJ_BIOSEQ) {
    IndexedFeatures& all = block->features_by_item;
    for (const BioseqIndexBlock* sequence : sequences_) {
      all.insert(all.end(), sequence->features_by_item.begin(), sequence->features_by_item.end());
    }
    std::ranges::sort(
        all, {}, [](const IndexedFeature* item) { return std::pair(item->item_id, item->ignore); });
    block->annot_descs_by_item = std::move(annot_descs_);
  }
  for (const BioseqIndexBlock* sequence : sequences_) {
    for (const auto& item : sequence->joined_features) block->joined_by_item.push_back(item.get());
  }
  std::ranges::sort(block->joined_by_item, {}, &IndexedFeature::item_id);
  for (const IndexedFeature* item : block->features_by_item) {
    std::string text = item->ignore ? "" : local_id_text(item->feature->id);
    if (text.empty()) continue;
    block->features_by_feature_id.push_back({item->feature, item, std::move(text)});
  }
  sort_by_feature_id(&block->features_by_feature_id);
  block->descriptors = std::move(descriptors_);
  block->alignments = std::move(alignments_);
  const Hold manager;  // from now on other threads may rely on it
  top_->indextime = Qel_GetSecs();
}

bool is_whole_index(uint16_t entity) {
  return SeqMgrFeaturesAreIndexed(entity) != 0 && !entity_block(entity)->lost_contents;
}

// A sequence by itself, without annotations: there is nothing to index.
bool is_bare_sequence(uint16_t entity) {
  const ObjMgrData* record = ObjMgrGetData(entity);
  return record && record->datatype == OBJ_BIOSEQ && !record->choice &&
         !static_cast<const Bioseq*>(record->dataptr)->annot;
}

// A record that was registered by itself gets the entry that wraps it.
bool wrap_top(uint16_t entity, const ObjMgrData* top) {
  if (GetTopSeqEntryForEntityID(entity)) return true;
  if (top->datatype != OBJ_BIOSEQ && top->datatype != OBJ_BIOSEQSET) return false;
  SeqEntry* entry = SeqEntryNew();
  entry->choice = top->datatype == OBJ_BIOSEQ ? ENTRY_SEQ : ENTRY_SET;
  entry->data.pointer_value = top->dataptr;
  return SeqMgrSeqEntry(top->datatype, top->dataptr, entry);
}

}  // namespace

uint16_t SeqMgrIndexFeatures(uint16_t entity, const void* data) {
  return SeqMgrIndexFeaturesEx(entity, data, false, nullptr);
}

void index_features_once(const void* data) {
  const uint16_t entity = ObjMgrGetEntityIDForPointer(data);
  if (is_whole_index(entity) || is_bare_sequence(entity)) return;
  const MutexGuard one_at_a_time(indexing_mutex);
  if (!is_whole_index(entity)) SeqMgrIndexFeatures(entity, nullptr);
}

uint16_t SeqMgrIndexFeaturesEx(uint16_t entity, const void* data, bool flip, const ValNode* extra) {
  const MutexGuard one_at_a_time(indexing_mutex);
  if (entity == 0) entity = ObjMgrGetEntityIDForPointer(data);
  const LockedEntity locked(entity, true);
  if (!locked.record) return 0;
  entity = locked.record->EntityID;
  ObjMgrData* top = SeqMgrGetOmdpForPointer(locked.record->dataptr);
  SeqMgrClearFeatureIndexes(entity, nullptr);
  if (!wrap_top(entity, top)) return 0;
  BasicSeqEntryCleanup(GetTopSeqEntryForEntityID(entity));
  for (const ValNode& holder : each(extra)) {
    each_feature(record_of<Bioseq>(&holder)->annot,
                 [](SeqFeat& feature) { CleanUpSeqFeat(&feature); });
  }
  AssignIDsInEntityEx(entity, 0, nullptr, extra);
  const EntityScope scope(top);
  IndexBuilder(entity, top, flip, extra).build();
  return entity;
}

}  // namespace quorl
