// Everything that a map shows along a stretch of it: sequences, their pieces and gaps, features and
// bands.
#pragma once

#include <bitset>
#include <cstdint>
#include <string>
#include <vector>

#include "objects/forward.h"
#include "objects/registry_hooks.h"
#include "record_utils/maps/aligned_summary.h"
#include "record_utils/maps/map_genes.h"
#include "seqaccess/records/map_records.h"

namespace quorl {

struct MapItem {
  uint16_t type;  // OBJ_BIOSEQ, OBJ_BIOSEQ_SEG, OBJ_BIOSEQ_DELTA, OBJ_SEQFEAT, OBJ_BIOSEQ_MAPFEAT
  uint16_t entity_id;
  uint32_t item_id;
  const void* item;  // the record's own
  MapStretch extremes;
  uint8_t strand;                     // STRAND_...
  std::vector<MapStretch> intervals;  // of a feature
  std::string label;
  bool is_gap = false;  // of pieces

  // Of features:
  uint8_t subtype = 0;  // FEATDEF_...
  Band band = Band::none;
  std::string subdivision = {};  // of the band
  std::string annotation = {};   // that it comes from
  bool has_product = false, is_landmark = false;
  bool has_citation = false;  // in the literature database
  bool is_in_mardeck = false;
  int32_t marker_type = 0, marker_category = 0;  // 0 for none
  int32_t bin_order = 0;                         // place on the map, or the odds of linkage
};

struct MapSelection {
  std::bitset<256> subtypes;           // of the features that are shown (FEATDEF_...)
  bool only_user_defined = false;      // annotations
  std::vector<std::string> landmarks;  // names of genes
};

// The locations lie end to end; positions count from `offset`.
std::vector<MapItem> CollectItemForSeqLoc(uint16_t entity, const SeqLoc* locations, int32_t offset,
                                          const MapSelection& selection);

// The genes as items along a location, under the names by which they were found.
std::vector<MapItem> convert_gdata_to_featnode(const std::vector<FoundGene>& genes,
                                               const SeqLoc* location, int32_t offset);

// Take the matching items out of the list, and give them.
struct MapItemKind {
  uint16_t type;           // OBJ_...
  uint16_t entity_id = 0;  // 0 for any
  uint8_t subtype = 0;     // of features, 0 for any
  enum : uint8_t { kAnyGene, kNamedGene, kNumberedGene } genes = kAnyGene;
};
std::vector<MapItem> extract_node_list(std::vector<MapItem>* items, const MapItemKind& kind);
// Features that are so short that maps draw them as a flag on a pole, and those that always are.
std::vector<MapItem> extract_lollipop_feature(std::vector<MapItem>* items, int32_t longest,
                                              const std::bitset<256>& subtypes = {});

}  // namespace quorl
