/*
 * Finds the coding regions of an entry that have a location, and derives the splice sites between
 * their exons. Both functions pick features by the same test, and both give new records that the
 * caller must free.
 */
#include "seqaccess/records/coding_regions.h"

#include "objects/features/feature.h"
#include "objects/location.h"
#include "objects/visitors.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "seqaccess/locations/product_mapping.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

bool is_placed_coding_region(const SeqFeat& feature) {
  return feature.data.choice == SEQFEAT_CDREGION && feature.location;
}

SeqLoc* end_of_exon(const SeqLoc* exon) {
  const uint8_t strand = SeqLocStrand(exon);
  // On the minus strand an exon is read downward, so its last base is the lower end: 100 to 199
  // ends at 100.
  const int32_t end = strand == STRAND_MINUS ? SeqLocStart(exon) : SeqLocStop(exon);
  return SeqLocPntNew(end, strand, SeqLocId(exon), false);
}

}  // namespace

SeqFeat* FindCodingRegion(SeqEntry* entry) {
  const SeqFeat* first = find_feature_in(entry, is_placed_coding_region);
  return first ? AsnIoMemCopy(first, SeqFeatAsnRead, SeqFeatAsnWrite) : nullptr;
}

SeqLoc* FindSpliceSites(SeqEntry* entry, bool on_protein) {
  ListBuilder<SeqLocSetFree> sites;
  each_feature_in(entry, [&](const SeqFeat& feature) {
    if (!is_placed_coding_region(feature)) return;
    const SeqLoc* exon = SeqLocFindNext(feature.location, nullptr);
    // Looks one exon ahead, because no splice follows the last one: three exons give two sites.
    while (const SeqLoc* next = exon ? SeqLocFindNext(feature.location, exon) : nullptr) {
      Owned<SeqLoc, SeqLocFree> site(end_of_exon(exon));
      // The converted location is made before reset frees the one it is made from.
      if (on_protein) site.reset(dnaLoc_to_aaLoc(&feature, site.get(), true, nullptr, false));
      sites.append(site.release());
      exon = next;
    }
  });
  if (sites.empty()) return nullptr;
  return ValNodeAddPointer(nullptr, SEQLOC_EQUIV, sites.release());
}

}  // namespace quorl
