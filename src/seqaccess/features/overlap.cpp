// The features that overlap a location (seqaccess/features/index.h).
#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <optional>
#include <span>
#include <utility>

#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/entity_ids.h"
#include "runtime/text/text_scan.h"
#include "seqaccess/features/index_block.h"
#include "seqaccess/features/overlap_links.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/merge.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/locations/strands.h"

namespace quorl {

namespace {

constexpr int64_t kNoOverlap = -1;

// What features are compared with.
struct Query {
  const SeqLoc* location;
  int32_t left, right;  // extremes on the sequence
  uint8_t strand;
  std::vector<int32_t> intervals;  // start and stop of each
  int32_t circle = 0;              // length of a circular sequence
};

// Do all boundaries between the query's exons coincide with neighbouring ones of the item?
bool CheckInternalExonBoundaries(std::span<const int32_t> query, std::span<const int32_t> item) {
  if (query.size() > item.size()) return false;
  const auto inner = query.subspan(1, query.size() - 2);  // without the outer start and stop
  for (size_t at = 1; at + inner.size() < item.size(); at += 2) {
    if (item[at] == inner[0]) return std::ranges::equal(inner, item.subspan(at, inner.size()));
  }
  return false;
}

bool any_parts(const SeqLoc* a, const SeqLoc* b, auto compare) {
  for (const SeqLoc& part_a : parts_of(a)) {
    for (const SeqLoc& part_b : parts_of(b)) {
      if (compare(SeqLocCompare(&part_a, &part_b))) return true;
    }
  }
  return false;
}

// How far the item is from being the query: the smaller, the better.
int64_t TestForOverlap(const IndexedFeature& item, const Query& query, int16_t overlap) {
  const int64_t distance =
      std::llabs(int64_t{query.left} - item.left) + std::llabs(int64_t{item.right} - query.right);
  const bool touches = item.right >= query.left && item.left <= query.right;
  const bool is_whole_circle = query.circle > 0 && item.right - item.left + 1 >= query.circle;
  const bool contains = is_whole_circle || (item.left <= query.left && item.right >= query.right);
  switch (overlap) {
    case OVERLAP_EXTREMES:
      return touches ? distance : kNoOverlap;
    case OVERLAP_CONTAINED:
      return contains ? distance : kNoOverlap;
    case OVERLAP_SUBSET:
    case OVERLAP_INTERNAL_BOUNDARIES: {
      if (!contains || !item.feature) return kNoOverlap;
      const int32_t left_over = SeqLocAinB(query.location, item.feature->location);
      if (left_over < 0) return kNoOverlap;
      const bool accepted = overlap == OVERLAP_SUBSET || query.intervals.size() <= 2 ||
                            CheckInternalExonBoundaries(query.intervals, item.intervals);
      return accepted ? left_over : kNoOverlap;
    }
    case OVERLAP_INTERVALS:
    case OVERLAP_EQUAL_INTERVAL: {
      if (!touches || !item.feature) return kNoOverlap;
      const bool found = any_parts(query.location, item.feature->location, [&](int16_t result) {
        return overlap == OVERLAP_INTERVALS ? result != SEQLOC_COMP_NONE
                                            : result == SEQLOC_COMP_EQUAL;
      });
      return found ? distance : kNoOverlap;
    }
    case OVERLAP_EQUAL_EXTREMES:
      return distance == 0 ? 0 : kNoOverlap;
    default:
      return kNoOverlap;
  }
}

// A gene that is put together from both strands fits when one of its parts does.
bool TransSplicedStrandsMatch(const IndexedFeature& item, const Query& query) {
  const SeqFeat* feature = item.feature;
  if (!feature || !feature->except || !Qel_StringISearch(feature->except_text, "trans-splicing")) {
    return false;
  }
  for (const SeqLoc& part : parts_of(feature->location)) {
    const bool holds = SeqLocAinB(query.location, &part) >= 0;
    if (holds && StrandsMatch(SeqLocStrand(&part), query.strand)) return true;
  }
  return false;
}

enum class Accept { by_strand, trans_spliced_too };

int64_t accepted_score(const IndexedFeature& item, const Query& query, int16_t overlap,
                       Accept accept) {
  const bool odd = accept == Accept::trans_spliced_too && (item.bad_order || item.mixed_strand);
  const int64_t result = TestForOverlap(item, query, odd ? int16_t{OVERLAP_SUBSET} : overlap);
  if (result < 0) return kNoOverlap;
  const bool strands_agree =
      StrandsMatch(item.strand, query.strand) || (odd && TransSplicedStrandsMatch(item, query));
  return strands_agree ? result : kNoOverlap;
}

// Where the location lies on the sequence; false when it doesn't.
bool measure(const SeqLoc* location, const BioseqIndexBlock& block, int16_t overlap, Query* query) {
  Bioseq* sequence = block.bioseq;
  const SeqId* id = SeqLocId(location);
  const bool circular = sequence->topology == TOPOLOGY_CIRCULAR;
  std::optional<EntityScope> scope;
  Owned<SeqLoc, SeqLocFree> cut;
  query->location = location;
  if (id && SeqIdIn(id, sequence->id)) {
    GetLeftAndRightOffsetsInBioseq(location, sequence, &query->left, &query->right, circular);
  } else {
    // Other sequences of the record lead there.
    scope.emplace(ObjMgrGetData(block.entity_id));
    bool partial5 = false, partial3 = false;
    cut.reset(cut_to_segments(location, sequence, &partial5, &partial3));
    if (cut) location = cut.get();
    query->left = GetOffsetInNearBioseq(location, sequence, OFFSET_LEFT_END);
    query->right = GetOffsetInNearBioseq(location, sequence, OFFSET_RIGHT_END);
  }
  if (query->left == -1 || query->right == -1) return false;
  query->circle = circular ? sequence->length : 0;
  if (query->left > query->right && circular) query->left -= sequence->length;
  if (query->left > query->right) std::swap(query->left, query->right);

  const auto parts = merged_parts(sequence, location, nullptr, {});
  query->strand = strand_of(parts);
  if (overlap == OVERLAP_INTERNAL_BOUNDARIES) query->intervals = start_stop_pairs(parts);
  return true;
}

// Visits what touches the query: visit(place).
template <class Visit>
void visit_near(const FeatureSelection& selection, const Query& query, Visit visit) {
  const auto& [items, links, wider_links] = selection;
  auto start = int32_t(
      search_place(items, [&](const IndexedFeature* item) { return item->right < query.left; }));
  if (items[start]->left > query.left && start > 0 && links[start - 1] != -1) --start;
  visit_touching(selection, start, query.left, query.right, [&](int32_t place) {
    visit(place);
    return true;
  });
  // Those that begin before the start come last: the first of equally good ones wins.
  int32_t earlier = find_reaching(selection, links[start], query.left);
  for (; earlier != -1; earlier = find_reaching(selection, links[earlier], query.left)) {
    visit(earlier);
  }
}

struct Visitor {
  FeatureVisitor call = nullptr;
  void* user_data = nullptr;
  int32_t count = 0;  // of calls
};

SeqFeat* SeqMgrGetBestOverlappingFeat(const SeqLoc* location, uint8_t subtype,
                                      const FeatureSelection* selection, int32_t* position,
                                      int16_t overlap, Accept accept, FeatureIndexContext* context,
                                      Visitor* visitor = nullptr) {
  clear_context(context);
  if (position) *position = 0;
  const BioseqIndexBlock* block = index_block(BioseqFindFromSeqLoc(location));
  if (!block) return nullptr;
  if (const FeatureSelection* kept = kept_selection(*block, subtype)) selection = kept;
  Query query;
  if (!selection || selection->items.empty() || !measure(location, *block, overlap, &query)) {
    return nullptr;
  }
  int64_t best_score = INT64_MAX;
  int32_t best = 0;
  bool calls = visitor != nullptr;
  const auto consider = [&](int32_t place, const Query& at) {
    const IndexedFeature& item = *selection->items[place];
    // A visitor wants each feature once.
    if (!item.feature || (visitor && item.ignore)) return;
    const int64_t its_score = accepted_score(item, at, overlap, accept);
    if (its_score < 0) return;
    if (its_score < best_score) {
      best_score = its_score;
      best = place;
    }
    if (!calls) return;
    FeatureIndexContext its_context;
    hand_out(item, *block, item.position + 1, &its_context, visitor->user_data);
    ++visitor->count;
    calls = visitor->call(item.feature, &its_context);
  };
  visit_near(*selection, query, [&](int32_t place) { consider(place, query); });
  // What runs over the origin of a circle lies in front of its start, all else behind that.
  if (query.left < 0 || selection->items.front()->left < 0) {
    const int32_t length = block->bioseq->length;
    Query turned = query;
    turned.left += query.left < 0 ? length : -length;
    turned.right += query.left < 0 ? length : -length;
    visit_near(*selection, turned, [&](int32_t place) {
      const bool is_known =
          accepted_score(*selection->items[place], query, overlap, accept) != kNoOverlap;
      if (!is_known) consider(place, turned);
    });
  }
  if (best_score == INT64_MAX) return nullptr;
  if (position) *position = best + 1;
  const IndexedFeature& item = *selection->items[best];
  return hand_out(item, *block, item.position + 1, context);
}

SeqFeat* find_around(const SeqLoc* location, uint8_t subtype, FeatureIndexContext* context,
                     int16_t overlap = OVERLAP_CONTAINED) {
  return SeqMgrGetBestOverlappingFeat(location, subtype, nullptr, nullptr, overlap,
                                      Accept::by_strand, context);
}

}  // namespace

SeqFeat* SeqMgrGetOverlappingGene(const SeqLoc* location, FeatureIndexContext* context) {
  return SeqMgrGetBestOverlappingFeat(location, FEATDEF_GENE, nullptr, nullptr, OVERLAP_CONTAINED,
                                      Accept::trans_spliced_too, context);
}
SeqFeat* SeqMgrGetOverlappingmRNA(const SeqLoc* location, FeatureIndexContext* context) {
  return find_around(location, FEATDEF_MRNA, context);
}
SeqFeat* SeqMgrGetLocationSupersetmRNA(const SeqLoc* location, FeatureIndexContext* context) {
  return find_around(location, FEATDEF_MRNA, context, OVERLAP_SUBSET);
}
SeqFeat* SeqMgrGetOverlappingCDS(const SeqLoc* location, FeatureIndexContext* context) {
  return find_around(location, FEATDEF_CDS, context);
}
SeqFeat* SeqMgrGetOverlappingPub(const SeqLoc* location, FeatureIndexContext* context) {
  return find_around(location, FEATDEF_PUB, context);
}
SeqFeat* SeqMgrGetOverlappingSource(const SeqLoc* location, FeatureIndexContext* context) {
  return find_around(location, FEATDEF_BIOSRC, context);
}
SeqFeat* SeqMgrGetOverlappingOperon(const SeqLoc* location, FeatureIndexContext* context) {
  return find_around(location, FEATDEF_OPERON, context);
}

SeqFeat* SeqMgrGetOverlappingFeature(const SeqLoc* location, uint8_t subtype,
                                     const FeatureSelection* selection, int32_t* position,
                                     int16_t overlap, FeatureIndexContext* context) {
  return SeqMgrGetBestOverlappingFeat(location, subtype, selection, position, overlap,
                                      Accept::by_strand, context);
}

int32_t SeqMgrGetAllOverlappingFeatures(const SeqLoc* location, uint8_t subtype,
                                        const FeatureSelection* selection, int16_t overlap,
                                        void* user_data, FeatureVisitor visit) {
  if (!visit) return 0;
  Visitor visitor{visit, user_data};
  SeqMgrGetBestOverlappingFeat(location, subtype, selection, nullptr, overlap, Accept::by_strand,
                               nullptr, &visitor);
  return visitor.count;
}

int32_t TestFeatOverlap(const SeqFeat* a, const SeqFeat* b, int16_t overlap) {
  const IndexedFeature *item_a = SeqMgrFindSMFeatItemPtr(a), *item_b = SeqMgrFindSMFeatItemPtr(b);
  if (!item_a || !item_b || !StrandsMatch(item_b->strand, item_a->strand)) return -1;
  const Query query{a->location, item_a->left, item_a->right, item_a->strand, item_a->intervals};
  return int32_t(std::min<int64_t>(TestForOverlap(*item_b, query, overlap), INT32_MAX));
}

FeatureSelection SeqMgrBuildFeatureIndex(Bioseq* sequence, uint8_t type, uint8_t subtype) {
  FeatureSelection selection;
  const BioseqIndexBlock* block = index_block(sequence);
  if (!block) return selection;
  std::ranges::copy_if(block->features_by_position.items, std::back_inserter(selection.items),
                       [&](const IndexedFeature* item) {
                         return (type == 0 || item->feature_type == type) &&
                                (subtype == 0 || item->subtype == subtype);
                       });
  link_overlaps(&selection);
  return selection;
}

}  // namespace quorl
