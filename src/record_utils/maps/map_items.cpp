/*
 * Turns what lies along a list of locations into one flat list of items, which can then be split
 * by kind. CollectItemForSeqLoc gathers the entity once for each location, and one Collector
 * appends what it is shown to the list of that call. An annotation adds no item itself; it sets
 * how the features that follow are treated, so it has to be visited before them. Genes that were
 * already found become items of the same form without a gather. The extract functions move their
 * matches out of the list, so what one call takes, a later one no longer sees.
 */
#include "record_utils/maps/map_items.h"

#include <algorithm>
#include <functional>
#include <iterator>

#include "objects/annotation.h"
#include "objects/citation/publication.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/feature_label.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "record_utils/maps/equivalent_maps.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/gather/gather.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"
#include "seqaccess/records/delta_gaps.h"

namespace quorl {

namespace {

constexpr int16_t kLabelSize = 101;

// Gives an empty label when there is no identifier to choose from, so callers needn't check.
std::string id_label(const SeqId* ids) {
  const SeqId* best = SeqIdFindBest(ids, 0);
  if (!best) return "";
  return single_id_text(*best, SEQID_TEXT_REPORT);
}

// Is there a citation that the literature database has?
bool is_cited(const SeqFeat& feature) {
  // No citation gives false, and a lone PUB_PHARLIT gives true at once. Of the other kinds only
  // PUB_GEN has a list to search; the rest leave `pubs` null and end as false.
  if (!feature.cit || feature.cit->choice == PUB_PHARLIT) return feature.cit;
  const Pub* pubs = feature.cit->choice == PUB_GEN ? record_of<Pub>(feature.cit) : nullptr;
  return std::ranges::any_of(each(pubs), [](const Pub& pub) { return pub.choice == PUB_PHUID; });
}

// What the feature says of its place on other maps, and of its records elsewhere.
void add_references(const SeqFeat& feature, MapItem& item) {
  item.has_citation = is_cited(feature);
  item.marker_type = field_number(find_user_field(feature.ext, "Marker Type"));
  item.marker_category = field_number(find_user_field(feature.ext, "Marker Category"));
  item.bin_order = field_number(find_user_field(feature.ext, "Bin Order"));
  const auto* gene =
      feature.data.choice == SEQFEAT_GENE ? record_of<GeneRef>(feature.data) : nullptr;
  for (const ValNode& reference : each(gene ? gene->db : nullptr)) {
    const auto* tag = record_of<Dbtag>(&reference);
    if (!tag) continue;
    item.is_in_mardeck |= Qel_StringICmp(tag->db, "Mardeck") == 0;
    const bool is_bin = Qel_StringCmp(tag->db, "1000:1 Bin") == 0 && tag->tag;
    // The user field goes before the tags: a tag counts only while the order is still 0, so of
    // several bins the first one that isn't 0 stays.
    if (item.bin_order == 0 && is_bin) item.bin_order = tag->tag->id;
  }
}

// The items that stay go to the front, so `rest` is the tail with the matches. The partition is
// stable, which keeps the order in both lists, and the tail is moved from before it is erased.
template <class Test>
std::vector<MapItem> extract(std::vector<MapItem>* items, Test test) {
  const auto rest = std::ranges::stable_partition(*items, std::not_fn(test));
  std::vector<MapItem> taken(std::make_move_iterator(rest.begin()),
                             std::make_move_iterator(rest.end()));
  items->erase(rest.begin(), rest.end());
  return taken;
}

// Makes items from the objects of a gather. The fields at the end carry the current annotation
// from one visit to the next. The selection and the list are only referred to, so both must
// outlive the collector.
class Collector {
 public:
  Collector(const MapSelection& selection, std::vector<MapItem>& items)
      : selection_(selection), items_(items) {}

  static bool visit(GatherItemContext* context) {
    static_cast<Collector*>(context->user_data)->add(*context);
    return true;
  }

 private:
  void add(const GatherItemContext& context) {
    switch (context.this_type) {
      case OBJ_SEQANNOT:
        return begin_annotation(static_cast<const SeqAnnot*>(context.this_item));
      case OBJ_BIOSEQ:
        new_item(context).label = id_label(static_cast<const Bioseq*>(context.this_item)->id);
        return;
      case OBJ_BIOSEQ_SEG:
        return add_piece(context, static_cast<const SeqLoc*>(context.this_item));
      case OBJ_BIOSEQ_DELTA: {
        const auto* piece = static_cast<const DeltaSeq*>(context.this_item);
        if (piece->choice == DELTA_LOC) return add_piece(context, record_of<SeqLoc>(piece));
        // A literal of length 0 takes no room on the map and gives no item. Others do, whether
        // they are gaps or not.
        if (record_of<SeqLit>(piece)->length > 0) new_item(context).is_gap = IsDeltaSeqGap(piece);
        return;
      }
      case OBJ_SEQFEAT:
        if (!skips_features_) add_feature(context, *static_cast<const SeqFeat*>(context.this_item));
        return;
      case OBJ_BIOSEQ_MAPFEAT:
        return add_feature(context, *static_cast<const SeqFeat*>(context.this_item));
      default:
        return;
    }
  }

  // The reference holds only until the next item is added, as the list may then move. The callers
  // finish one item before they begin another.
  MapItem& new_item(const GatherItemContext& context) {
    return items_.emplace_back(MapItem{.type = context.this_type,
                                       .entity_id = context.entity_id,
                                       .item_id = context.item_id,
                                       .item = context.this_item,
                                       .extremes = {context.extremes.left, context.extremes.right},
                                       .strand = context.extremes.strand,
                                       .intervals = {},
                                       .label = ""});
  }

  // Replaces all three settings, so that nothing of the previous annotation reaches the features
  // of this one. Features of the map itself (OBJ_BIOSEQ_MAPFEAT) heed none of them.
  void begin_annotation(const SeqAnnot* annot) {
    const char* name = annot_name(annot);
    annotation_ = name ? name : "";
    has_scores_ = is_lod_score_annot(annot);
    skips_features_ = selection_.only_user_defined && !annot_is_user_defined(annot);
  }

  void add_piece(const GatherItemContext& context, const SeqLoc* location) {
    // A missing location counts as a gap, like one that says so. The test comes first because the
    // calls below need a location. Pieces that are map segments give no item here.
    const bool is_empty = !location || is_gap(location);
    if (!is_empty && is_map_segment(location)) return;
    MapItem& item = new_item(context);
    item.is_gap = is_empty;
    if (!item.is_gap) item.label = id_label(SeqLocId(location));
  }

  void add_feature(const GatherItemContext& context, const SeqFeat& feature) {
    const uint8_t subtype = FindFeatDefType(&feature);
    const bool belongs_to_map = context.this_type == OBJ_BIOSEQ_MAPFEAT;
    // The selection applies to features from annotations; those of the map itself are all taken. A
    // subtype has 8 bits, so it can't lie outside the 256 flags.
    if (!belongs_to_map && !selection_.subtypes[subtype]) return;
    MapItem& item = new_item(context);
    item.subtype = subtype;
    item.has_product = feature.product;
    if (!belongs_to_map) item.annotation = annotation_;
    for (const MappedSpan& range : context.ranges) {
      item.intervals.push_back({range.left, range.right});
    }
    // In an annotation of scores `bin_order` holds the score instead of a place. Such an item ends
    // here, without label, references or landmark.
    if (has_scores_ && !belongs_to_map) {
      item.bin_order = GetLODScoreBitValue(feature);
      return;
    }
    const UserObject* band =
        feature.data.choice == SEQFEAT_USER ? record_of<UserObject>(feature.data) : nullptr;
    item.band = get_band_type(band);
    // A band is labelled by its own name and skips the references and landmarks below. Its
    // subdivision may be missing, and a string can't be assigned from null.
    if (item.band != Band::none) {
      item.label = get_band_name(band);
      const char* subdivision = field_text(find_user_field(band, "Subdivision"));
      if (subdivision) item.subdivision = subdivision;
      return;
    }
    add_references(feature, item);
    // Starts as an empty text. It has room for 100 characters and the closing zero.
    char label[kLabelSize] = "";
    FeatDefLabel(&feature, label, sizeof label, 1);
    item.label = label;
    // The label has to match a wanted name exactly, while the names of the gene match whatever
    // their case.
    item.is_landmark = std::ranges::any_of(selection_.landmarks, [&](const std::string& name) {
      return name == item.label || check_landmark(feature, name);
    });
  }

  const MapSelection& selection_;
  std::vector<MapItem>& items_;
  std::string annotation_;
  bool has_scores_ = false, skips_features_ = false;
};

}  // namespace

std::vector<MapItem> CollectItemForSeqLoc(uint16_t entity, const SeqLoc* locations, int32_t offset,
                                          const MapSelection& selection) {
  const EntityScope own(entity);
  std::vector<MapItem> items;
  index_features_once(BioseqFindFromSeqLoc(locations));  // finds the proteins that give names
  Collector collector(selection, items);
  GatherParams params = {};
  params.feats_on_location = true;
  // Everything is ignored at first, and then just the types that Collector::add handles are let
  // through.
  std::ranges::fill(params.ignore, true);
  for (const uint16_t type : {OBJ_BIOSEQ, OBJ_SEQANNOT, OBJ_SEQFEAT, OBJ_BIOSEQ_MAPFEAT,
                              OBJ_BIOSEQ_SEG, OBJ_BIOSEQ_DELTA}) {
    params.ignore[type] = false;
  }
  for (const SeqLoc& location : each(locations)) {
    // A copy without its successor makes the gather see one location at a time, each with its own
    // offset. The record's own chain isn't touched.
    SeqLoc alone = location;
    alone.next = nullptr;
    params.target = &alone;
    params.offset = offset;
    GatherEntity(entity, &collector, Collector::visit, &params);
    // The next location begins where this one ends: with an offset of 100 and a length of 50 it
    // starts at 150. A negative length counts as 0, so that positions never run backwards.
    offset += std::max(SeqLocLen(&alone), 0);
  }
  return items;
}

// Genes that don't lie on the location are left out, so the result may be shorter than `genes`.
// The features are read here and stay referenced by the items, so they must remain in memory.
// Intervals and annotation stay empty.
std::vector<MapItem> convert_gdata_to_featnode(const std::vector<FoundGene>& genes,
                                               const SeqLoc* location, int32_t offset) {
  std::vector<MapItem> items;
  for (const FoundGene& gene : genes) {
    MappedSpan place;
    if (!SeqLocOffset(location, gene.feature->location, &place, offset)) continue;
    MapItem& item = items.emplace_back(MapItem{.type = OBJ_SEQFEAT,
                                               .entity_id = gene.feature->index.entity_id,
                                               .item_id = gene.feature->index.item_id,
                                               .item = gene.feature,
                                               .extremes = {place.left, place.right},
                                               .strand = place.strand,
                                               .intervals = {},
                                               .label = gene.name});
    item.subtype = FindFeatDefType(gene.feature);
    item.is_landmark = true;
    add_references(*gene.feature, item);
  }
  return items;
}

std::vector<MapItem> extract_node_list(std::vector<MapItem>* items, const MapItemKind& kind) {
  return extract(items, [&](const MapItem& item) {
    if (item.type != kind.type || (kind.entity_id && item.entity_id != kind.entity_id)) {
      return false;
    }
    if (kind.subtype && item.subtype != kind.subtype) return false;
    if (kind.genes == MapItemKind::kAnyGene) return true;
    // Both sides are true for a number when numbers are wanted, and both false for a name when
    // names are. An empty label is put to the same test.
    return IS_NUM_GENE(item.label) == (kind.genes == MapItemKind::kNumberedGene);
  });
}

std::vector<MapItem> extract_lollipop_feature(std::vector<MapItem>* items, int32_t longest,
                                              const std::bitset<256>& subtypes) {
  return extract(items, [&](const MapItem& item) {
    const bool is_feature = item.type == OBJ_SEQFEAT || item.type == OBJ_BIOSEQ_MAPFEAT;
    // Both ends belong to the item: from 10 to 14 is a length of 5, which is still taken when
    // `longest` is 5.
    const int32_t length = item.extremes.right - item.extremes.left + 1;
    return is_feature && (length <= longest || subtypes[item.subtype]);
  });
}

}  // namespace quorl
