/*
 * Walks the parts of an entity that lie on given locations and turns them into one flat list of
 * map items. CollectItemForSeqLoc runs a gather for each location, and the gather hands what it
 * meets to Collector::visit, which has it sorted by type. The collector carries state between
 * calls: an annotation sets the name, the score flag and the skip flag for the features after it,
 * so it has to arrive before them.
 */
#include "search_api/maps/map_items.h"

#include <algorithm>
#include <utility>

#include "objects/annotation.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/feature_label.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "runtime/record.h"
#include "search_api/maps/equivalent_maps.h"
#include "search_api/maps/map_genes.h"
#include "seqaccess/gather/gather.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"
#include "seqaccess/records/delta_gaps.h"

namespace quorl {

namespace {

constexpr int16_t kLabelSize = 101;

std::string id_label(const SeqId* ids) {
  const SeqId* best = SeqIdFindBest(ids, 0);
  if (!best) return "";
  return single_id_text(*best, SEQID_TEXT_REPORT);
}

class Collector {
 public:
  Collector(const MapSelection& selection, std::vector<MapItem>& items)
      : selection_(selection), items_(items) {}

  // The gather takes a plain function and a user pointer, through which the collector comes back.
  // True is returned whatever the item was, even if it added nothing.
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
        if (record_of<SeqLit>(piece)->length > 0) new_item(context).is_gap = IsDeltaSeqGap(piece);
        return;
      }
      case OBJ_SEQFEAT:
        if (!skips_features_) add_feature(context, *static_cast<const SeqFeat*>(context.this_item));
        return;
      case OBJ_BIOSEQ_MAPFEAT:
        // Features of a map itself are taken whatever the annotation flags and chosen subtypes
        // say.
        return add_feature(context, *static_cast<const SeqFeat*>(context.this_item));
      default:
        return;
    }
  }

  // The reference is good only until the next item is added, since the vector may move its items
  // then.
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

  void begin_annotation(const SeqAnnot* annot) {
    annotation_.clear();
    for (const AnnotDesc& descriptor : each(annot->desc)) {
      // With several names the last one wins; without one the name stays empty, as the previous
      // annotation's was cleared.
      if (descriptor.choice == ANNOTDESC_NAME) annotation_ = record_of<char>(&descriptor);
    }
    has_scores_ = is_lod_score_annot(annot);
    skips_features_ = selection_.only_user_defined && !annot_is_user_defined(annot);
  }

  void add_piece(const GatherItemContext& context, const SeqLoc* location) {
    const bool is_empty = !location || is_gap(location);
    // A piece that is a segment of a map adds no item, while a missing location counts as a gap.
    if (!is_empty && is_map_segment(location)) return;
    MapItem& item = new_item(context);
    item.is_gap = is_empty;
    if (!item.is_gap) item.label = id_label(SeqLocId(location));
  }

  void add_feature(const GatherItemContext& context, const SeqFeat& feature) {
    const uint8_t subtype = FindFeatDefType(&feature);
    const bool belongs_to_map = context.this_type == OBJ_BIOSEQ_MAPFEAT;
    if (!belongs_to_map && !selection_.subtypes[subtype]) return;
    MapItem& item = new_item(context);
    item.subtype = subtype;
    item.has_product = feature.product;
    if (!belongs_to_map) item.annotation = annotation_;
    for (const MappedSpan& range : context.ranges) {
      item.intervals.push_back({range.left, range.right});
    }
    // Features of a score annotation carry their score in bin_order and leave without a label,
    // band or landmark check.
    if (has_scores_ && !belongs_to_map) {
      item.bin_order = GetLODScoreBitValue(feature);
      return;
    }
    const UserObject* band =
        feature.data.choice == SEQFEAT_USER ? record_of<UserObject>(feature.data) : nullptr;
    item.band = get_band_type(band);
    // A band takes its label from the user object and ends here, so marker fields, the feature
    // label and landmarks apply to the rest only.
    if (item.band != Band::none) {
      item.label = get_band_name(band);
      const char* subdivision = field_text(find_user_field(band, "Subdivision"));
      if (subdivision) item.subdivision = subdivision;
      return;
    }
    item.marker_type = field_number(find_user_field(feature.ext, "Marker Type"));
    item.marker_category = field_number(find_user_field(feature.ext, "Marker Category"));
    item.bin_order = field_number(find_user_field(feature.ext, "Bin Order"));
    char label[kLabelSize] = "";
    FeatDefLabel(&feature, label, sizeof label, 1);
    item.label = label;
    // A landmark is matched by the finished label or by check_landmark, so the label has to be set
    // first.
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
  std::vector<MapItem> items;
  Collector collector(selection, items);
  GatherParams params = {};
  params.feats_on_location = true;
  // Everything is ignored first, then the six types that Collector::add handles are let through; a
  // type added there needs an entry here as well.
  std::ranges::fill(params.ignore, true);
  for (const uint16_t type : {OBJ_BIOSEQ, OBJ_SEQANNOT, OBJ_SEQFEAT, OBJ_BIOSEQ_MAPFEAT,
                              OBJ_BIOSEQ_SEG, OBJ_BIOSEQ_DELTA}) {
    params.ignore[type] = false;
  }
  for (const SeqLoc& location : each(locations)) {
    // A shallow copy cut off from the list, so that the gather sees one location at a time and the
    // caller's list stays unchanged.
    SeqLoc alone = location;
    alone.next = nullptr;
    params.target = &alone;
    params.offset = offset;
    GatherEntity(entity, &collector, Collector::visit, &params);
    // Locations are laid end to end: from offset 0, lengths of 500 and 300 put the second at 500
    // and a third at 800. A negative length counts as 0.
    offset += std::max(SeqLocLen(&alone), 0);
  }
  return items;
}

}  // namespace quorl
