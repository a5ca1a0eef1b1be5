#include "seqaccess/titles/unindexed_features.h"

#include "objects/entry.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

bool lies_on(const SeqLoc* location, const Bioseq* sequence) {
  return location && BioseqMatch(sequence, SeqLocId(location));
}

const SeqFeat* GetLongestProtFeat(SeqAnnot* annotations, const Bioseq* protein) {
  const SeqFeat* longest = nullptr;
  int32_t length = 0;
  each_feature(annotations, [&](const SeqFeat& feature) {
    if (feature.data.choice != SEQFEAT_PROT || !lies_on(feature.location, protein)) return;
    const int32_t covered = SeqLocLen(feature.location);
    if (covered <= length) return;
    longest = &feature;
    length = covered;
  });
  return longest;
}

const BioseqSet* set_of_parts(const IndexBlock& index) {
  const BioseqSet* set = set_around(index);
  const bool holds_parts = set && (set->class_ == SETCLASS_PARTS || set->class_ == SETCLASS_SEGSET);
  return holds_parts ? set : nullptr;
}

}  // namespace

const SeqFeat* GetLongestProteinUnindexed(const Bioseq* protein) {
  const SeqFeat* longest = GetLongestProtFeat(protein->annot, protein);
  const BioseqSet* set = set_of_parts(protein->index);
  for (; set && !longest; set = set_of_parts(set->index)) {
    longest = GetLongestProtFeat(set->annot, protein);
  }
  return longest;
}

const SeqFeat* GatherProtCDS(const Bioseq* protein) {
  return find_feature_in(top_entry_of(protein), [protein](const SeqFeat& feature) {
    return feature.data.choice == SEQFEAT_CDREGION && lies_on(feature.product, protein);
  });
}

const SeqFeat* GetBestGeneUnindexed(const SeqLoc* location, SeqEntry* entry) {
  const SeqFeat* best = nullptr;
  int32_t least = INT32_MAX;
  each_feature_in(entry, [&](const SeqFeat& feature) {
    if (feature.data.choice != SEQFEAT_GENE) return;
    const int32_t difference = SeqLocAinB(location, feature.location);
    if (difference < 0 || difference >= least) return;
    best = &feature;
    least = difference;
  });
  return best;
}

}  // namespace quorl
