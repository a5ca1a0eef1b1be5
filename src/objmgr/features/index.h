// The index of an entity's features and descriptors by sequence, and what it hands to its callers
// with each item.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

struct ObjMgrData;

struct FeatureIndexContext {
  uint16_t entity_id;
  uint32_t item_id;
  SeqFeat* feature;
  SeqAnnot* annot;
  Bioseq* bioseq;
  char* label;
  int32_t left, right;  // 0-based extremes on the sequence
  int32_t dna_stop;     // on a protein: where the feature ends on the nucleotide; -1 if unknown
  bool partial_left, partial_right, far_location, bad_order, mixed_strand;
  uint8_t strand;        // STRAND_...
  uint8_t feature_type;  // SEQFEAT_...
  uint8_t subtype;       // FEATDEF_...
  int32_t interval_count;
  int32_t* intervals;  // start and stop of each, in the feature's order; the index's own
  void* user_data;
  ObjMgrData* data_record;  // of the sequence
  int32_t position;         // from 1, in the order that was asked for
};

struct DescriptorIndexContext {
  uint16_t entity_id;
  uint32_t item_id;
  SeqDescr* descriptor;
  SeqEntry* entry;          // that holds it
  uint16_t level;           // sets between the sequence and the holder, 0 for its own
  uint8_t descriptor_type;  // DESCR_...
  void* user_data;
  ObjMgrData* data_record;  // of the sequence or set that holds it
  int32_t position;         // from 1, counting all descriptors from the sequence outward
};

// When the entity's features were indexed; 0 when they are not.
int32_t SeqMgrFeaturesAreIndexed(uint16_t entity);
// Drops the index of an entity: the given one, or for 0 the one that holds the pointer.
bool SeqMgrClearFeatureIndexes(uint16_t entity, const void* data);

// The next descriptor of a kind (0 for any) that applies to the sequence, its own first. The
// context keeps the place between calls. Needs no index.
SeqDescr* SeqMgrGetNextDescriptor(Bioseq* sequence, const SeqDescr* previous, uint8_t kind,
                                  DescriptorIndexContext* context);
// The feature that names a protein; null when the features are not indexed.
SeqFeat* SeqMgrGetBestProteinFeature(Bioseq* protein, FeatureIndexContext* context);

}  // namespace quorl
