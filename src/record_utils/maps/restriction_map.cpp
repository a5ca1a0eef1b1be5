/*
 * Edits restriction maps, on which each enzyme is one feature with a packed list of its cutting
 * sites. Inserting a site creates the enzyme's feature when needed, and deleting the last site
 * removes it. The point functions unpack the list into a vector, change that and write it back, so
 * sites are numbered through the whole chain of blocks. A separate function makes ranges on
 * circular sequences.
 */
#include "record_utils/maps/restriction_map.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/feature_tables.h"

namespace quorl {

namespace {

std::vector<int32_t> all_points(const PackSeqPnt* points) {
  std::vector<int32_t> all;
  each_point(points, [&](int32_t point) { all.push_back(point); });
  return all;
}

// Keeps the first block and refills it, so pointers to the list stay valid; only the blocks behind
// it are freed.
void store(const std::vector<int32_t>& all, PackSeqPnt* points) {
  points->next = PackSeqPntFree(points->next);
  points->used = 0;
  for (const int32_t point : all) PackSeqPntPut(points, point);
}

// The link to the enzyme's feature, or to the end of the map; null for another kind of sequence.
SeqFeat** find_enzyme(Bioseq* map, const char* name) {
  // Holds the address of the pointer that leads to a feature, not the feature. Through it the
  // callers can append at the end or unlink a feature without knowing the one before.
  SeqFeat** link = map ? map_features(map) : nullptr;
  for (; link && *link; link = &(*link)->next) {
    if ((*link)->data.choice != SEQFEAT_RSITE) return nullptr;
    const auto* site = record_of<RsiteRef>((*link)->data);
    const bool is_it =
        site && site->choice == RSITE_STR && Qel_StringICmp(record_of<char>(site), name) == 0;
    if (is_it) break;
  }
  return link;
}

// The feature gets its own copies of name and identifier. It has no sites yet and belongs to no
// map until the caller links it.
SeqFeat* new_enzyme(const char* name, const SeqId* id) {
  PackSeqPnt* points = PackSeqPntNew();
  points->id = SeqIdDup(id);
  SeqFeat* feature = SeqFeatNew();
  feature->data.choice = SEQFEAT_RSITE;
  feature->data.value.pointer_value = ValNodeAddPointer(nullptr, RSITE_STR, Qel_StringSave(name));
  feature->location = ValNodeAddPointer(nullptr, SEQLOC_PACKED_PNT, points);
  return feature;
}

PackSeqPnt* sites_of(const SeqFeat* enzyme) {
  const SeqLoc* location = enzyme ? enzyme->location : nullptr;
  return location && location->choice == SEQLOC_PACKED_PNT ? record_of<PackSeqPnt>(location)
                                                           : nullptr;
}

}  // namespace

void PackSeqPntInsert(PackSeqPnt* points, int32_t point) {
  std::vector<int32_t> all = all_points(points);
  // Expects the points in ascending order and keeps them so. A point that is already there is
  // added again, behind its equals.
  all.insert(std::ranges::upper_bound(all, point), point);
  store(all, points);
}

// Gives null when the last point goes, as the list itself is then freed; the caller must put the
// result in place of its old pointer. A number out of range changes nothing.
PackSeqPnt* PackSeqPntDelete(PackSeqPnt* points, int32_t number) {
  std::vector<int32_t> all = all_points(points);
  if (number < 0 || size_t(number) >= all.size()) return points;
  all.erase(all.begin() + number);
  store(all, points);
  return all.empty() ? PackSeqPntFree(points) : points;
}

bool insert_new_rsite(Bioseq* map, const char* enzyme, int32_t position) {
  SeqFeat** link = find_enzyme(map, enzyme);
  // Checked before a feature is made, so a bad position leaves no enzyme without sites on the map.
  if (!link || position < 0 || position >= map->length) return false;
  if (!*link) *link = new_enzyme(enzyme, map->id);
  PackSeqPnt* sites = sites_of(*link);
  if (sites) PackSeqPntInsert(sites, position);
  return sites;
}

bool delete_rsite(Bioseq* map, const char* enzyme, int32_t number) {
  SeqFeat** link = find_enzyme(map, enzyme);
  PackSeqPnt* sites = link ? sites_of(*link) : nullptr;
  if (!sites || number < 0 || number >= PackSeqPntNum(sites)) return false;
  (*link)->location->data.pointer_value = PackSeqPntDelete(sites, number);
  // The location now holds null if that was the last site, and the enzyme's feature is then
  // unlinked and freed. Its `next` is cleared first to keep the rest of the list out of it.
  if (!sites_of(*link)) {
    SeqFeat* unused = std::exchange(*link, (*link)->next);
    unused->next = nullptr;
    SeqFeatFree(unused);
  }
  return true;
}

SeqLoc* make_range(int32_t from, int32_t to, int32_t length, const SeqId* id) {
  // Negative positions count from the end: with a length of 100, -10 is 90. Those still negative
  // after that are refused.
  if (from < 0) from += length;
  if (to < 0) to += length;
  if (from < 0 || to < 0 || from >= length || to >= length) return nullptr;
  if (from <= to) return SeqLocIntNew(from, to, STRAND_PLUS, id);
  // The range runs across the origin: from 90 to 10 on a length of 100 becomes 90 to 99 followed
  // by 0 to 10.
  SeqLoc* chain = SeqLocIntNew(from, length - 1, STRAND_PLUS, id);
  chain->next = SeqLocIntNew(0, to, STRAND_PLUS, id);
  return SeqLocPackage(chain);
}

}  // namespace quorl
