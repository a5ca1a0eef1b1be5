// Walks over all items of an entity, in one fixed order, with what the caller wants to know of
// each: its number, its place in the tree, and where it falls on a target location.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/registry_hooks.h"
#include "seqaccess/gather/align_rows.h"

namespace quorl {

// What to gather. All zero: everything, unmeasured.
struct GatherParams {
  SeqEntry* scope;         // only items inside this entry
  bool feats_on_location;  // with a target: test a feature by its location
  bool feats_on_product;   // ... and by its product
  // With one of these and a whole sequence as target: take its features from the feature index,
  // behind its annotations and unmeasured.
  bool use_feature_index;
  const SeqLoc* target;  // only items on this location, measured along it
  int32_t offset;        // added to every measured place
  bool ignore[OBJ_MAX];  // types that are not wanted
  bool no_intervals;     // extremes only, not each interval
  bool other_rows_only;  // see gather_align_data
  // With a target on a sequence that is put together from others: what lies on those, too. 1 for
  // its parts, 3 for their parts, and so on by twos. The records of the parts are fetched.
  int16_t segment_levels;
  int16_t current_level;      // of this walk; those over the parts count it up from 0
  bool skip_touched_parts;    // not the parts in which a feature of the record begins or ends
  bool skip_top_annotations;  // no annotations at level 0
  bool map_features;          // rewrite each feature's location onto the target ...
  const SeqId* new_id;        // ... which then has this identifier
  bool no_reload;             // take a ditched record as it is
};

struct GatherStackEntry {
  uint32_t item_id;
  uint16_t item_type;
  void* item;
  uint8_t temp_load;
};

// One item. All of it belongs to the walk and is valid during the call only, except for
// mapped_location and extra_locations, which the callback takes over.
struct GatherItemContext {
  uint16_t entity_id;
  uint32_t item_id;                                // number within its type, from 1
  void *this_item, *previous_item, *parent_item;   // the previous one of the same list
  uint16_t this_type, previous_type, parent_type;  // OBJ_..., 0 for none
  void** previous_link;                            // the link that points to this item
  SeqEntry* entry;                                 // that wraps a sequence or set
  void* user_data;
  uint8_t temp_load;  // TL_..., the entity's state when the walk began
  bool on_hold;       // the cache was held then

  // With a target:
  MappedSpan extremes;             // of this item
  std::vector<MappedSpan> ranges;  // each interval of a feature
  AlignData* align_data;           // the rows of an alignment
  bool propagated;                 // a descriptor of a set around the target sequence
  bool from_product;               // the feature lies there by its product
  bool reversed;                   // the target lies on the minus strand
  Bioseq* target_sequence;
  SeqLoc* mapped_location;               // the feature's location, rewritten
  std::vector<SeqLoc*> extra_locations;  // those of its code breaks or its anticodon

  int16_t segment_level;  // current_level of the parameters

  int32_t depth;                        // below the entity's top
  std::vector<GatherStackEntry> stack;  // the path: entry d is the last item at depth d
};

// Gives true to go on, false to end the walk; on a part of the target, the walk over this part.
using GatherCallback = bool (*)(GatherItemContext*);

// False when there is no such entity, or its contents cannot be had; true even when the callback
// ended the walk.
bool GatherEntity(uint16_t entity, void* user_data, GatherCallback, const GatherParams* params);
bool GatherSeqEntry(SeqEntry* entry, void* user_data, GatherCallback, const GatherParams* params);

// One item only, by number or by address. True also when there is none.
bool GatherItem(uint16_t entity, uint32_t item_id, uint16_t item_type, void* user_data,
                GatherCallback, const GatherParams* params = nullptr);
bool GatherData(uint16_t entity, const void* item, uint16_t item_type, void* user_data,
                GatherCallback);
uint32_t GatherItemIDByData(uint16_t entity, uint16_t item_type, const void* item);  // 0 for none
inline uint32_t GetItemIDGivenPointer(uint16_t entity, uint16_t item_type, const void* item) {
  return GatherItemIDByData(entity, item_type, item);
}

// Prepares to gather one entry of a larger record. 1: gather the whole entity; 2: the parameters
// select the entry (for a sequence by a new target, which the caller frees); 0: it is not possible.
int16_t FocusSeqEntry(SeqEntry* entry, GatherParams* params);

}  // namespace quorl
