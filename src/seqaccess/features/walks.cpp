// Walks over what the feature index has of a sequence or entity (seqaccess/features/index.h).
#include <algorithm>
#include <functional>
#include <limits>
#include <set>
#include <utility>

#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "seqaccess/features/index_block.h"
#include "seqaccess/features/orders.h"
#include "seqaccess/features/overlap_links.h"
#include "seqaccess/locations/offsets.h"

namespace quorl {

namespace {

// The index that a walk goes through; its context remembers it from the first call on.
template <class Context>
const BioseqIndexBlock* begin_or_go_on(Bioseq* sequence, bool begin, Context* context) {
  if (!context) return nullptr;
  if (!begin) return index_block(context->data_record);
  const BioseqIndexBlock* block = index_block(sequence);
  *context = {};
  if (block) context->data_record = block->data_record;
  return block;
}

// items_of(block) chooses the order.
template <class ItemsOf>
SeqFeat* next_in(ItemsOf items_of, Bioseq* sequence, const SeqFeat* previous, uint8_t type,
                 uint8_t subtype, FeatureIndexContext* context) {
  const BioseqIndexBlock* block = begin_or_go_on(sequence, !previous, context);
  if (!block) return nullptr;
  const IndexedFeatures& items = items_of(*block);
  for (size_t place = size_t(context->position); place < items.size(); ++place) {
    const IndexedFeature& item = *items[place];
    if (matches(item, type, subtype)) return hand_out(item, *block, int32_t(place) + 1, context);
  }
  return nullptr;
}

// Of a type whose features the index keeps together; 0 for others.
uint8_t only_subtype(uint8_t type) {
  switch (type) {
    case SEQFEAT_GENE:
      return FEATDEF_GENE;
    case SEQFEAT_CDREGION:
      return FEATDEF_CDS;
    case SEQFEAT_PUB:
      return FEATDEF_PUB;
    case SEQFEAT_BIOSRC:
      return FEATDEF_BIOSRC;
    default:
      return 0;
  }
}

bool lets_pass(const bool* filter, uint8_t value) { return !filter || filter[value]; }

struct FeatureFilter {
  const bool *types, *subtypes;
  bool passes(const IndexedFeature& item) const {
    return item.feature && !item.ignore && lets_pass(types, item.feature->data.choice) &&
           lets_pass(subtypes, item.subtype);
  }
};

struct Range {
  int32_t left = std::numeric_limits<int32_t>::min();
  int32_t right = std::numeric_limits<int32_t>::max();
  // The length of a circular sequence: each place is there again one turn before and behind it. A
  // range or a feature over the origin begins before 0.
  int32_t turn = 0;
};

Range range_of(const SeqLoc* location, Bioseq* sequence) {
  Range range;
  if (!location) return range;
  const int32_t left = GetOffsetInBioseq(location, sequence, OFFSET_LEFT_END);
  const int32_t right = GetOffsetInBioseq(location, sequence, OFFSET_RIGHT_END);
  if (left != -1) range.left = left;
  if (right != -1) range.right = right;
  constexpr int32_t kLongestCircle = std::numeric_limits<int32_t>::max() / 2;
  if (sequence->topology == TOPOLOGY_CIRCULAR && std::min(left, right) >= 0 &&
      std::max(left, right) < sequence->length && sequence->length <= kLongestCircle) {
    range.turn = sequence->length;
    if (right < left) range.left -= range.turn;
  }
  if (range.right < range.left) std::swap(range.left, range.right);
  return range;
}

// Visits the features that touch the range, in position order, until visit(item) gives false.
template <class Visit>
void visit_in(const Range& range, const FeatureSelection& features, Visit visit) {
  const auto visit_place = [&](int32_t place) { return visit(features.items[place]); };
  if (range.turn == 0) {
    return visit_touching(features, 0, range.left, range.right, visit_place);
  }
  std::set<int32_t> places;
  for (const int32_t turn : {-range.turn, 0, range.turn}) {
    visit_touching(features, 0, range.left + turn, range.right + turn,
                   [&](int32_t place) { return places.insert(place), true; });
  }
  for (const int32_t place : places) {
    if (!visit_place(place)) return;
  }
}

// Hands features to a visitor.
struct FeatureExplorer {
  const BioseqIndexBlock& block;
  FeatureFilter filter;
  void* user_data;
  FeatureVisitor visit;
  int32_t count = 0;

  bool explore(const IndexedFeature& item) {
    if (!filter.passes(item)) return true;
    FeatureIndexContext context;
    hand_out(item, block, item.position + 1, &context, user_data);
    ++count;
    return visit(item.feature, &context);
  }
};

const SeqDescr* descriptors_of(const ObjMgrData* record) {
  switch (record->datatype) {
    case OBJ_BIOSEQ:
      return static_cast<Bioseq*>(record->dataptr)->descr;
    case OBJ_BIOSEQSET:
      return static_cast<BioseqSet*>(record->dataptr)->descr;
    default:
      return nullptr;
  }
}

// Hands the descriptors of one record to a visitor.
class DescriptorExplorer {
 public:
  DescriptorExplorer(uint16_t entity, void* user_data, DescriptorVisitor visit, const bool* filter)
      : entity_(entity), user_data_(user_data), visit_(visit), filter_(filter) {}

  // False when the visitor has had enough.
  bool explore(ObjMgrData* record, uint16_t level, bool with_position) {
    auto item_id = uint32_t(record->descbase);
    for (const SeqDescr& descriptor : each(descriptors_of(record))) {
      ++item_id;
      if (!lets_pass(filter_, descriptor.choice)) continue;
      ++count;
      DescriptorIndexContext context{.entity_id = entity_,
                                     .item_id = item_id,
                                     .descriptor = const_cast<SeqDescr*>(&descriptor),
                                     .entry = static_cast<SeqEntry*>(record->choice),
                                     .level = level,
                                     .descriptor_type = descriptor.choice,
                                     .user_data = user_data_,
                                     .data_record = record,
                                     .position = with_position ? count : 0};
      if (!visit_(context.descriptor, &context)) return false;
    }
    return true;
  }
  int32_t count = 0;

 private:
  const uint16_t entity_;
  void* const user_data_;
  const DescriptorVisitor visit_;
  const bool* const filter_;
};

// A visitor that has had enough of one record still gets the next members of the set around it.
void VisitDescriptorsPerSeqEntry(const SeqEntry* entry, DescriptorExplorer* explorer) {
  ObjMgrData* record = SeqMgrGetOmdpForPointer(entry->data.pointer_value);
  if (!record || !explorer->explore(record, 0, false) || entry->choice != ENTRY_SET) return;
  for (const SeqEntry& member : each(record_of<BioseqSet>(entry)->seq_set)) {
    VisitDescriptorsPerSeqEntry(&member, explorer);
  }
}

struct BioseqExplorer {
  void* user_data;
  BioseqVisitor visit;
  bool parts;
  int32_t count = 0;

  bool explore(const SeqEntry* entry, bool nucleotides, bool proteins) {
    if (!entry->data.pointer_value) return true;
    if (entry->choice == ENTRY_SET) {
      const auto* set = record_of<BioseqSet>(entry);
      const bool holds_parts = set->class_ == SETCLASS_PARTS;
      if (holds_parts && !parts) return true;
      return std::ranges::all_of(each(set->seq_set), [&](const SeqEntry& member) {
        return explore(&member, nucleotides || holds_parts, proteins || holds_parts);
      });
    }
    auto* sequence = record_of<Bioseq>(entry);
    if (is_nucleotide(sequence->mol) && !nucleotides) return true;
    if (sequence->mol == MOL_AA && !proteins) return true;
    const BioseqIndexBlock* block = index_block(sequence);
    if (!block) return true;
    BioseqIndexContext context = context_of(*block);
    context.user_data = user_data;
    context.position = ++count;
    return visit(sequence, &context);
  }
};

}  // namespace

// ---- One after the other

SeqFeat* SeqMgrGetNextFeature(Bioseq* sequence, const SeqFeat* previous, uint8_t type,
                              uint8_t subtype, FeatureIndexContext* context) {
  const BioseqIndexBlock* block = begin_or_go_on(sequence, !previous, context);
  if (!block) return nullptr;
  const FeatureSelection* kept = kept_selection(*block, subtype ? subtype : only_subtype(type));
  const IndexedFeatures& items = (kept ? *kept : block->features_by_position).items;
  auto place = size_t(context->position);
  if (kept) {
    const auto is_passed = [&](const auto* item) { return item->position < context->position; };
    place = size_t(std::ranges::partition_point(items, is_passed) - items.begin());
  }
  for (; place < items.size(); ++place) {
    const IndexedFeature& item = *items[place];
    if (matches(item, type, subtype)) return hand_out(item, *block, item.position + 1, context);
  }
  return nullptr;
}
SeqFeat* SeqMgrGetNextFeatureByLabel(Bioseq* sequence, const SeqFeat* previous, uint8_t type,
                                     uint8_t subtype, FeatureIndexContext* context) {
  return next_in(std::mem_fn(&BioseqIndexBlock::features_by_label), sequence, previous, type,
                 subtype, context);
}
SeqFeat* SeqMgrGetNextFeatureByID(Bioseq* sequence, const SeqFeat* previous, uint8_t type,
                                  uint8_t subtype, FeatureIndexContext* context) {
  return next_in(std::mem_fn(&BioseqIndexBlock::features_by_item), sequence, previous, type,
                 subtype, context);
}
SeqFeat* SeqMgrGetNextGeneByLocusTag(Bioseq* sequence, const SeqFeat* previous,
                                     FeatureIndexContext* context) {
  return next_in(std::mem_fn(&BioseqIndexBlock::genes_by_locus_tag), sequence, previous,
                 SEQFEAT_GENE, 0, context);
}

AnnotDesc* SeqMgrGetNextAnnotDesc(Bioseq* sequence, const AnnotDesc* previous, uint8_t kind,
                                  AnnotDescIndexContext* context) {
  const BioseqIndexBlock* block = begin_or_go_on(sequence, !previous, context);
  if (!block) return nullptr;
  const std::vector<AnnotDesc*>& items = block->annot_descs_by_item;
  for (size_t place = size_t(context->position); place < items.size(); ++place) {
    AnnotDesc* descriptor = items[place];
    if (kind != 0 && kind != descriptor->choice) continue;
    *context = {.entity_id = block->entity_id,
                .item_id = index_of(descriptor)->item_id,
                .annot_desc = descriptor,
                .annot_desc_type = descriptor->choice,
                .user_data = nullptr,
                .data_record = block->data_record,
                .position = int32_t(place) + 1};
    return descriptor;
  }
  return nullptr;
}

// ---- All of them

int32_t SeqMgrExploreBioseqs(uint16_t entity, const void* data, void* user_data,
                             BioseqVisitor visit, bool nucleotides, bool proteins, bool parts) {
  if (entity == 0) entity = ObjMgrGetEntityIDForPointer(data);
  if (!visit) return 0;
  BioseqExplorer explorer{user_data, visit, parts};
  for (const SeqEntry* entry : top_entries(entity)) {
    if (!explorer.explore(entry, nucleotides, proteins)) break;
  }
  return explorer.count;
}

int32_t SeqMgrExploreSegments(Bioseq* sequence, void* user_data, SegmentVisitor visit) {
  const BioseqIndexBlock* block = index_block(sequence);
  if (!block || !visit) return 0;
  int32_t count = 0;
  for (const IndexedSegment& segment : block->segments) {
    SegmentIndexContext context = context_of(segment, *block);
    context.user_data = user_data;
    ++count;
    if (!visit(segment.location.get(), &context)) break;
  }
  return count;
}

int32_t SeqMgrExploreDescriptors(Bioseq* sequence, void* user_data, DescriptorVisitor visit,
                                 const bool* filter) {
  const BioseqIndexBlock* block = index_block(sequence);
  if (!block || !visit) return 0;
  DescriptorExplorer explorer(block->entity_id, user_data, visit, filter);
  uint16_t level = 0;
  ObjMgrData* record = block->data_record;
  while (record && explorer.explore(record, level++, true)) {
    record = record->parentptr ? SeqMgrGetOmdpForPointer(record->parentptr) : nullptr;
  }
  return explorer.count;
}

int32_t SeqMgrExploreFeatures(Bioseq* sequence, void* user_data, FeatureVisitor visit,
                              const SeqLoc* location, const bool* types, const bool* subtypes) {
  const BioseqIndexBlock* block = index_block(sequence);
  if (!block || !visit) return 0;
  FeatureExplorer explorer{*block, {types, subtypes}, user_data, visit};
  visit_in(range_of(location, sequence), block->features_by_position,
           [&](const IndexedFeature* item) { return explorer.explore(*item); });
  return explorer.count;
}

int32_t SeqMgrExploreFeaturesRev(Bioseq* sequence, void* user_data, FeatureVisitor visit,
                                 const SeqLoc* location, const bool* types, const bool* subtypes) {
  BioseqIndexBlock* block = index_block(sequence);
  if (!block || !visit) return 0;
  std::call_once(block->reverse_order, [block] {
    int32_t position = 0;
    for (IndexedFeature* item : in_reverse_order(block->features_by_item)) {
      item->reverse_position = position++;
    }
  });
  IndexedFeatures items;
  visit_in(range_of(location, sequence), block->features_by_position,
           [&](IndexedFeature* item) { return items.push_back(item), true; });
  std::ranges::sort(items, {}, &IndexedFeature::reverse_position);
  FeatureExplorer explorer{*block, {types, subtypes}, user_data, visit};
  for (const IndexedFeature* item : items) {
    if (!explorer.explore(*item)) break;
  }
  return explorer.count;
}

int32_t SeqMgrVisitDescriptors(uint16_t entity, void* user_data, DescriptorVisitor visit,
                               const bool* filter) {
  if (!visit) return 0;
  DescriptorExplorer explorer(entity, user_data, visit, filter);
  for (const SeqEntry* entry : top_entries(entity)) VisitDescriptorsPerSeqEntry(entry, &explorer);
  return explorer.count;
}

int32_t SeqMgrVisitFeatures(uint16_t entity, void* user_data, FeatureVisitor visit,
                            const bool* types, const bool* subtypes) {
  const BioseqIndexBlock* block = entity_block(entity);
  if (!block || !visit) return 0;
  FeatureExplorer explorer{*block, {types, subtypes}, user_data, visit};
  for (const IndexedFeature* item : block->features_by_item) {
    if (!explorer.explore(*item)) break;
  }
  return explorer.count;
}

}  // namespace quorl
