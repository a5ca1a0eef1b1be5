/*
 * Carries a stretch of a map over to the contigs that alignments place there. FindContigList picks
 * the alignments, from the history's assembly or else from the first annotation marked as
 * consistent, and MapContigPosition turns their standard segments into intervals on the other
 * sequences. These are gathered with their offsets first, then sorted and chained.
 */
#include "record_utils/maps/contig_places.h"

#include <algorithm>
#include <vector>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "record_utils/maps/map_scale.h"
#include "runtime/record.h"
#include "search_api/report/display/annotation_marks.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"
#include "seqaccess/records/map_records.h"

namespace quorl {

namespace {

struct Place {
  int32_t offset;  // in the stretch
  SeqLoc* location;
};

void add_places(const SeqLoc* location, const StdSeg& segment, std::vector<Place>& places) {
  const SeqId* map = SeqLocId(location);
  const auto rows = each(segment.loc);
  // The row on the map's own sequence gives the scale for the other rows; a segment without one
  // adds no places.
  const auto own = std::find_if(rows.begin(), rows.end(), [&](const SeqLoc& row) {
    return !is_gap(&row) && SeqIdForSameBioseq(SeqLocId(&row), map);
  });
  if (own == rows.end()) return;
  const int32_t start = SeqLocStart(location);
  // Only the overlap counts: for a stretch of 100-300 and a row of 200-400, from is 200, to is 300
  // and the offset is 100.
  const int32_t from = std::max(start, SeqLocStart(&*own));
  const int32_t to = std::min(SeqLocStop(location), SeqLocStop(&*own));
  if (from > to) return;
  for (const SeqLoc& row : rows) {
    // Length 0 skips the map's own row and gaps. For the others the scale is the length of the
    // whole contig, not the bounds of its row.
    const int32_t length =
        &row == &*own || is_gap(&row) ? 0 : sequence_length(SeqLocId(&row), true);
    if (length <= 0) continue;
    places.push_back({from - start, SeqLocIntNew(map_position_by_ratio(from, &*own, length),
                                                 map_position_by_ratio(to, &*own, length),
                                                 STRAND_PLUS, SeqLocId(&row))});
  }
}

}  // namespace

SeqLoc* MapContigPosition(const SeqLoc* location, const SeqAlign* aligns) {
  if (!location || !SeqLocId(location)) return nullptr;
  std::vector<Place> places;
  for (const SeqAlign& align : each(aligns)) {
    if (align.segtype != SEGS_STD) continue;
    for (const StdSeg& segment : each(static_cast<const StdSeg*>(align.segs))) {
      add_places(location, segment, places);
    }
  }
  // The places hold bare pointers until the chain takes them over. The sort is stable, so equal
  // offsets keep the order of the alignments.
  std::ranges::stable_sort(places, {}, &Place::offset);
  ListBuilder<SeqLocSetFree> chain;
  for (const Place& place : places) chain.append(place.location);
  return chain.release();
}

SeqLoc* FindContigList(const SeqLoc* location) {
  const SeqId* id = location ? SeqLocId(location) : nullptr;
  const Bioseq* map = id ? BioseqFind(id) : nullptr;
  if (!map || FindContigDB(map->id) == ContigDatabase::none) return nullptr;
  if (map->hist && map->hist->assembly) return MapContigPosition(location, map->hist->assembly);
  constexpr int32_t kConsistent = 1;
  for (const SeqAnnot& annot : each(map->annot)) {
    const AlignmentMark mark = get_align_annot_qual(&annot);
    if (is_annot_for_hist_alignment(&annot) && mark.kind == AlignmentMark::kConsistency &&
        mark.value == kConsistent) {
      return MapContigPosition(location, static_cast<const SeqAlign*>(annot.data));
    }
  }
  return nullptr;
}

}  // namespace quorl
