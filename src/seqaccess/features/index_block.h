// What the feature index keeps of a sequence, and of an entity as a whole. For the modules of this
// folder; others see it through seqaccess/features/index.h.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "objects/location.h"
#include "objmgr/bioseq_index.h"
#include "runtime/record.h"
#include "seqaccess/features/index.h"

namespace quorl {

struct IndexedFeature {
  // Null when the record has lost its contents to save memory.
  SeqFeat* feature = nullptr;
  SeqAnnot* annot = nullptr;
  Bioseq* bioseq = nullptr;  // that it lies on
  std::string label;
  int32_t left = 0, right = 0;     // as in FeatureIndexContext
  std::vector<int32_t> intervals;  // start and stop of each
  int32_t dna_stop = -1;
  bool partial_left = false, partial_right = false;
  bool far_location = false, bad_order = false, mixed_strand = false;
  uint8_t strand = 0;        // STRAND_...
  uint8_t feature_type = 0;  // SEQFEAT_..., that the subtype belongs to
  uint8_t subtype = 0;       // FEATDEF_...
  uint32_t item_id = 0;
  // Most lookups pass over it: the second copy of a feature that crosses the origin, a gap that is
  // there already, a coding region on its own protein.
  bool ignore = false;
  int32_t position = 0;          // from 0, in position order
  int32_t reverse_position = 0;  // the same from the right end; known when it is first needed
};

using IndexedFeatures = std::vector<IndexedFeature*>;

struct IndexedDescriptor {
  SeqDescr* descriptor;  // null when the record has lost its contents
  SeqEntry* entry;       // that holds it
  uint32_t item_id;
  uint16_t level;  // below the entity's top
};

// A segment of a segmented or delta sequence.
struct IndexedSegment {
  Owned<SeqLoc, SeqLocFree> location;
  std::string id_key;  // of the sequence that it is taken from
  Bioseq* parent;      // null for a delta sequence
  int32_t offset;      // where it begins in the parent
  int32_t from, to;    // on its own sequence
  uint8_t strand;
  uint32_t item_id;
  // Of this one and those before it in segments_by_id that are taken from the same sequence:
  int32_t farthest = 0;                      // their largest `to`
  const IndexedSegment* earliest = nullptr;  // the first in the parent
};

struct KeptSelection {
  uint8_t subtype;
  FeatureSelection features;
};

struct BioseqIndexBlock {
  BioseqIndexBlock(ObjMgrData* record, uint16_t entity);

  ObjMgrData* const data_record;  // of the sequence, set or submission
  Bioseq* const bioseq;           // null for a set or submission
  const uint16_t entity_id;
  bool lost_contents = false;  // the record's, to save memory; then it must be indexed again
  uint32_t bioseq_item_id = 0;
  int32_t bioseq_position = 0;  // among the sequences of the entity, from 1

  std::vector<std::unique_ptr<IndexedFeature>> features;  // in the order of their numbers
  // A set or submission at the top has those of the whole entity in these two.
  IndexedFeatures features_by_item;
  std::vector<AnnotDesc*> annot_descs_by_item;
  IndexedFeatures features_by_pointer, features_by_label;
  FeatureSelection features_by_position;
  // Those that only joined_features_on() gives. The top has those of the whole entity by number.
  std::vector<std::unique_ptr<IndexedFeature>> joined_features;
  IndexedFeatures joined_by_item;
  std::once_flag reverse_order;
  // Genes, mRNAs, coding regions, publications, sources and operons, those that there are.
  std::vector<KeptSelection> selections;
  IndexedFeatures genes_by_locus_tag;
  // Of a product.
  SeqFeat* product_of = nullptr;  // the last feature that names it
  std::vector<SeqFeat*> product_features;
  SeqFeat* best_protein = nullptr;
  int32_t best_protein_score = INT32_MAX;  // residues that it doesn't cover
  uint8_t best_protein_processed = UINT8_MAX;
  // Where its own annotations name no best one: the first protein feature of the record that lies
  // on it at all, if any.
  std::optional<SeqFeat*> first_protein;

  Bioseq* segmented_parent = nullptr;  // of a part
  std::vector<IndexedSegment> segments;
  std::vector<IndexedSegment*> segments_by_id;  // those from one sequence by their start there
  // Those on sequences that may be built of others. Holds, like the lists above, once the flag is
  // set; not for segments that are no plain stretches.
  std::vector<SegmentIndexContext> deep_segments;
  std::atomic<bool> knows_segments = false;

  // Of the whole entity, in its top record's block.
  std::mutex kinds_lock;
  std::shared_ptr<const void> kinds;           // that a report found (flatfile/record_kinds.cpp)
  std::vector<IndexedDescriptor> descriptors;  // by number
  std::vector<SeqAlign*> alignments;           // number n at n - 1
  std::vector<FeatureWithId> features_by_feature_id;
};

// The index of a sequence, or of a record; null when it has none.
BioseqIndexBlock* index_block(Bioseq* sequence);
BioseqIndexBlock* index_block(const ObjMgrData* record);
BioseqIndexBlock* entity_block(uint16_t entity);
// Hangs a new one on the record when there is none.
BioseqIndexBlock* CreateBioseqExtraBlock(ObjMgrData* record, uint16_t entity);

// The selection that the index keeps for a subtype; null when it keeps none.
const FeatureSelection* kept_selection(const BioseqIndexBlock& block, uint8_t subtype);
bool keeps_selection(uint8_t subtype);

// Of a feature that lies on a loaded sequence.
IndexedFeature* SeqMgrFindSMFeatItemPtr(const SeqFeat* feature);

// Fills a context, if there is one, and gives the feature.
SeqFeat* hand_out(const IndexedFeature& item, const BioseqIndexBlock& block, int32_t position,
                  FeatureIndexContext* context, void* user_data = nullptr);

BioseqIndexContext context_of(const BioseqIndexBlock& sequence);
SegmentIndexContext context_of(const IndexedSegment& segment, const BioseqIndexBlock& whole);

// The text by which a feature identifier is found; empty unless it is a local one.
std::string local_id_text(const FeatId& id);

template <class Context>
void clear_context(Context* context) {
  if (context) *context = {};
}

// Does an item answer a question for a type and subtype, 0 for any?
bool matches(const IndexedFeature& item, uint8_t type, uint8_t subtype);

// Where the search for the first entry that isn't below the wanted one ends; 0 in an empty list.
// Some orders of the index are not quite sorted for the question at hand: then the answer hangs on
// these very steps.
template <class Items, class IsBelow>
size_t search_place(const Items& items, IsBelow is_below) {
  size_t low = 0, high = items.empty() ? 0 : items.size() - 1;
  while (low < high) {
    const size_t middle = (low + high) / 2;
    if (is_below(items[middle])) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return high;
}

// The first entry whose key is the wanted one, or null.
template <class Item, class Key, class KeyOf>
const Item* find_by_key(const std::vector<Item>& items, const Key& wanted, KeyOf key_of) {
  const size_t place = search_place(items, [&](const Item& item) { return key_of(item) < wanted; });
  return place < items.size() && key_of(items[place]) == wanted ? &items[place] : nullptr;
}

}  // namespace quorl
