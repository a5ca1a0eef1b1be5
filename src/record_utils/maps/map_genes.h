// Genes on maps, found by the names that biologists know them by.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// All names under which something could be looked for: genes with their synonyms and numbers in
// databases, coding regions, transfer RNAs and origins of replication. Also those on the parts of
// segmented sequences that have few of them, or no features of their own.
std::vector<std::string> BuildGeneList(SeqEntry* entry);

// Is it one of the gene's names, whatever its case?
bool check_landmark(const SeqFeat& gene, std::string_view name);
bool IS_NUM_GENE(std::string_view name);  // a number, not a name

struct WantedGene {
  std::string name;
  bool is_landmark = false;  // shown once only
};
struct FoundGene {
  std::string name;
  bool is_landmark;
  // The record of a part may leave memory: hold the cache (ObjMgrSetHold) as long as this is used.
  const SeqFeat* feature;
  int32_t left, right;  // 0-based, on the target, with the offset
  int32_t priority;     // of its map, the lowest first
};
// Those that lie on the target, and with segment levels (GatherParams) on its parts. Without a
// target all, where they lie on their own sequences.
std::vector<FoundGene> load_gdata_marks(SeqEntry* entry, const SeqLoc* target, int32_t offset,
                                        const std::vector<WantedGene>& wanted,
                                        int16_t segment_levels = 0);

// The place to show for a query by names: the best gene, and the stretch that holds all of them. Of
// maps of one chromosome the first in the order of search counts.
struct QueryPlace {
  FoundGene best;
  int32_t left, right;
};
std::optional<QueryPlace> get_location_for_query(SeqEntry* entry,
                                                 const std::vector<WantedGene>& wanted);

}  // namespace quorl
