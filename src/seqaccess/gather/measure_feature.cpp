#include "seqaccess/gather/measure_feature.h"

#include <algorithm>

#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// Each point is a range of its own.
bool measure_points(const PackSeqPnt* points, const SeqLoc* target, int32_t offset,
                    GatherItemContext* context) {
  if (!SeqIdForSameBioseq(points->id, SeqLocId(target))) return false;
  const int32_t start = SeqLocStart(target), stop = SeqLocStop(target);
  const uint8_t strand = SeqLocStrand(target);
  const bool turned = strand == STRAND_MINUS;
  each_point(points, [&](int32_t point) {
    if (point < start || point > stop) return;
    const int64_t passed = turned ? stop - point : point - start;
    const int32_t place = clamped_position(offset + passed);
    context->ranges.push_back({place, place, false, false, strand});
  });
  if (context->ranges.empty()) return false;
  const auto [first, last] = std::ranges::minmax_element(context->ranges, {}, &MappedSpan::left);
  context->extremes = {first->left, last->left, false, false, strand};
  if (turned) std::ranges::reverse(context->ranges);
  return true;
}

void measure_intervals(const SeqLoc* location, const TargetView& target, int32_t offset,
                       GatherItemContext* context) {
  MappedSpan span;
  for (const SeqLoc& part : parts_of(location)) {
    if (SeqLocOffset(target.location, &part, &span, offset)) context->ranges.push_back(span);
  }
  if (target.reversed) std::ranges::reverse(context->ranges);
}

// The feature's location on the target's sequence, with the places of odd amino acids in it.
void rewrite(const SeqFeat* feature, const SeqLoc* location, const GatherParams& params,
             const TargetView& target, GatherItemContext* context) {
  auto remap = [&](const SeqLoc* old) {
    return SeqLocReMap(params.new_id, target.location, old, params.offset, target.reversed);
  };
  context->mapped_location = remap(location);
  if (!params.feats_on_location) return;
  if (feature->data.choice == SEQFEAT_CDREGION) {
    for (const CodeBreak& code_break : each(record_of<CdRegion>(feature->data)->code_break)) {
      context->extra_locations.push_back(remap(code_break.loc));
    }
  } else if (feature->data.choice == SEQFEAT_RNA) {
    const auto* rna = record_of<RnaRef>(feature->data);
    const auto* transfer =
        rna && rna->ext.choice == RNAEXT_TRNA ? record_of<TrnaExt>(rna->ext) : nullptr;
    if (transfer && transfer->anticodon) {
      context->extra_locations.push_back(remap(transfer->anticodon));
    }
  }
}

}  // namespace

bool measure_feature(const SeqFeat* feature, const GatherParams& params, const TargetView& target,
                     GatherItemContext* context) {
  context->ranges.clear();
  context->from_product = false;
  context->mapped_location = nullptr;
  context->extra_locations.clear();
  auto lies_there = [&](const SeqLoc* location) {
    return SeqLocOffset(target.location, location, &context->extremes, params.offset);
  };
  const SeqLoc* location = nullptr;  // that lies on the target
  if (params.feats_on_location && feature->location) {
    if (feature->location->choice == SEQLOC_PACKED_PNT) {
      const auto* points = record_of<PackSeqPnt>(feature->location);
      if (measure_points(points, target.location, params.offset, context)) return true;
    } else if (lies_there(feature->location)) {
      location = feature->location;
    }
  }
  if (!location && params.feats_on_product && lies_there(feature->product)) {
    location = feature->product;
    context->from_product = true;
  }
  if (!location) return false;
  if (!params.no_intervals) measure_intervals(location, target, params.offset, context);
  if (params.map_features) rewrite(feature, location, params, target, context);
  return true;
}

}  // namespace quorl
