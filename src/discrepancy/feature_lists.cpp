/*
 * Picks features of a sequence by how their locations compare with a given one. One template walks
 * the indexed features and leaves the choice to a test on the comparison's result. The two
 * location queries differ only in that test, and the query over source features runs the first of
 * them for each source feature on each nucleotide sequence.
 */
#include "discrepancy/feature_lists.h"

#include "discrepancy/walks.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

template <class Takes>
ObjectList list_features(Bioseq* sequence, const SeqLoc* location, uint8_t type, uint8_t subtype,
                         Takes takes) {
  ObjectList found;
  if (!sequence || !location) return found;
  const int32_t right = SeqLocStop(location);
  for (const FeatureIndexContext& at : features_on(sequence, type, subtype)) {
    // The early end needs features_on to give features by ascending left: once one starts behind
    // the location's right end, no later one can touch it.
    if (at.left > right) break;
    if (takes(SeqLocCompare(at.feature->location, location))) {
      found.push_back(object_of(at.feature));
    }
  }
  return found;
}

}  // namespace

ObjectList ListFeaturesInLocation(Bioseq* sequence, const SeqLoc* location, uint8_t type,
                                  uint8_t subtype) {
  return list_features(sequence, location, type, subtype,
                       [](int16_t how) { return how == SEQLOC_COMP_A_IN_B; });
}

ObjectList ListFeaturesOverlappingLocation(Bioseq* sequence, const SeqLoc* location, uint8_t type,
                                           uint8_t subtype) {
  // Any shared position is enough here, so equal locations and features that contain the whole
  // location are taken as well.
  return list_features(sequence, location, type, subtype,
                       [](int16_t how) { return how != SEQLOC_COMP_NONE; });
}

ObjectList ListCodingRegionsContainedInSourceFeatures(SeqEntry* entry) {
  ObjectList found;
  each_nucleotide({&entry, 1}, [&](Bioseq* sequence) {
    for (const FeatureIndexContext& source : features_on(sequence, 0, FEATDEF_BIOSRC)) {
      append(&found, ListFeaturesInLocation(sequence, source.feature->location, SEQFEAT_CDREGION,
                                            FEATDEF_CDS));
    }
  });
  return found;
}

}  // namespace quorl
