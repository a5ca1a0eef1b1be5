/*
 * Files features in the index blocks of their sequences and notes on each loaded product which
 * feature makes it. For one feature, the product comes first, then the choice of a sequence, the
 * cut to what its segments use, the offsets, and at last the new item. A feature whose ends can't
 * be placed goes to a separate list, under the sequence where it ends. The sequence found for one
 * feature is the hint for the next, so the order of calls affects speed and the text of warnings.
 * Items are appended in the order of the calls; nothing is sorted here.
 */
#include "seqaccess/features/record_features.h"

#include <algorithm>
#include <string>
#include <tuple>
#include <utility>

#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/feature_label.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "runtime/errors/error_post.h"
#include "runtime/text/text.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/locations/merge.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

std::string short_label(const SeqFeat* feature) {
  char label[80] = "";
  FeatDefLabel(feature, label, sizeof label, 1);
  return label;
}

std::string printed(const SeqLoc* location) {
  const std::string text = location_text(location);
  return text.empty() ? "?" : text;
}

// The label under which a feature is found. An RNA is found by its name alone.
std::string index_label(const SeqFeat* feature) {
  // For an RNA, what follows the first "RNA-" is kept: "tRNA-Ala" gives "Ala". A label without it
  // stays whole.
  char label[128] = "";
  FeatDefLabel(feature, label, sizeof label, 1);
  if (feature->data.choice != SEQFEAT_RNA) return label;
  const char* prefix = Qel_StringStr(label, "RNA-");
  return prefix ? prefix + 4 : label;
}

const ProtRef* protein_of(const SeqFeat* feature) {
  return feature->data.choice == SEQFEAT_PROT ? record_of<ProtRef>(feature->data) : nullptr;
}

// How many residues of its sequence a feature leaves out; -1 when it lies elsewhere.
int32_t uncovered(const SeqFeat* feature, const Bioseq* sequence) {
  const SeqId* id = SeqLocId(feature->location);
  for (SeqId& own : each(sequence->id)) {
    if (!id || SeqIdComp(&own, id) != SEQID_COMP_SAME) continue;
    // A location made on the stack, which borrows the sequence's own id: nothing is to be freed,
    // and it must not outlive this call.
    SeqLoc whole{};
    whole.choice = SEQLOC_WHOLE;
    whole.data.pointer_value = &own;
    return SeqLocAinB(feature->location, &whole);
  }
  return -1;
}

// The protein's name is given by the feature that covers it best; of equal ones by the least
// processed.
struct BestProtein {
  SeqFeat* feature = nullptr;
  int32_t score = INT32_MAX;
  uint8_t processed = UINT8_MAX;

  void consider(SeqFeat* candidate, const Bioseq* sequence) {
    const ProtRef* protein = protein_of(candidate);
    const int32_t left_out = protein ? uncovered(candidate, sequence) : -1;
    if (left_out < 0) return;
    // Pairs compare coverage first: (0, 1) beats (5, 0), though the latter is less processed, and
    // (0, 0) then beats (0, 1). With equal pairs the earlier feature stays.
    if (std::pair(left_out, protein->processed) >= std::pair(score, processed)) return;
    feature = candidate;
    score = left_out;
    processed = protein->processed;
  }
};

bool is_in_gene_product_set(const Bioseq* sequence) {
  const ObjMgrData* record = SeqMgrGetOmdpForPointer(sequence);
  // Climbs through the parents' records; the sequence's own record isn't tested.
  while (record && record->parentptr) {
    record = SeqMgrGetOmdpForPointer(record->parentptr);
    if (record && record->datatype == OBJ_BIOSEQSET &&
        static_cast<BioseqSet*>(record->dataptr)->class_ == SETCLASS_GEN_PROD_SET) {
      return true;
    }
  }
  return false;
}

// These are often asked for by place, also near the end of a circular sequence.
bool is_found_on_both_sides(const SeqFeat* feature, uint8_t subtype) {
  return feature->data.choice == SEQFEAT_GENE || feature->data.choice == SEQFEAT_PUB ||
         feature->data.choice == SEQFEAT_BIOSRC || subtype == FEATDEF_OPERON;
}

}  // namespace

// What record() has found out about one feature before it is filed.
struct FeatureRecorder::Placed {
  SeqFeat* feature;
  SeqAnnot* annot;
  uint32_t item_id;
  uint8_t subtype;
  // May point into the cut location that record() owns, so a Placed must not be kept beyond that
  // call.
  const SeqLoc* location = nullptr;  // the feature's, or what a segmented sequence uses of it
  bool partial5 = false, partial3 = false;
  BioseqIndexBlock* block = nullptr;
  bool far_location = false, is_joined = false;
  IntervalFaults faults = {};
};

FeatureRecorder::FeatureRecorder(uint16_t entity, const SeqEntry* top, bool flip)
    : entity_(entity),
      flip_(flip),
      is_one_protein_(top && top->choice == ENTRY_SEQ && record_of<Bioseq>(top)->mol == MOL_AA) {}

void FeatureRecorder::warn(const char* problem, const SeqFeat* feature, uint32_t item_id) const {
  // For a feature without a sequence this is still the one expected from before, which tells
  // roughly where in the record the trouble is. With none expected the text stays empty.
  const SeqId* best = expected_ ? SeqIdFindBest(expected_->id, 0) : nullptr;
  char record[41] = "";
  if (best) SeqIdWrite(best, record, SEQID_TEXT_FASTA_LONG, sizeof record);
  post_error({"zorvapi", int16_t(entity_), int16_t(item_id), OBJ_SEQFEAT, "seqmgr"}, SEV_WARNING, 0,
             0, "SeqMgr indexing feature %s problem - Feature: %s - Location [%s] - Record [%s]",
             problem, short_label(feature).c_str(), printed(feature->location).c_str(), record);
}

void FeatureRecorder::ProcessFeatureProducts(SeqFeat* feature, uint32_t item_id) {
  Bioseq* product = BioseqFind(SeqLocId(feature->product));
  BioseqIndexBlock* block =
      product ? CreateBioseqExtraBlock(SeqMgrGetOmdpForBioseq(product), entity_) : nullptr;
  if (!block) return;
  // Several features may name the same product. Within a gene product set that is normal and gives
  // no warning.
  if (block->product_of && block->product_of != feature && !is_in_gene_product_set(product)) {
    post_error({"zorvapi", int16_t(entity_), int16_t(item_id), OBJ_SEQFEAT, "seqmgr"}, SEV_WARNING,
               0, 0,
               "SeqMgr indexing cds or rna progenitor already set - Feature: %s - Location [%s] - "
               "Product [%s]",
               short_label(feature).c_str(), printed(feature->location).c_str(),
               printed(feature->product).c_str());
  }
  // The latest feature replaces the one before as the maker, while the list keeps them all.
  block->product_of = feature;
  block->product_features.push_back(feature);
  // The search below is costly and needed once, so a protein found earlier is kept.
  if (feature->data.choice != SEQFEAT_CDREGION || block->best_protein || block->first_protein) {
    return;
  }
  // The label of the coding region needs the protein's name now.
  BestProtein best;
  // Reads the product's annotations directly, since its own features may not have been recorded
  // yet.
  each_feature(product->annot, [&](SeqFeat& candidate) { best.consider(&candidate, product); });
  block->best_protein = best.feature;
  if (!best.feature) block->first_protein = first_protein_on(product);
}

// Finds the earliest protein feature of the record that lies on the product or on the stretches
// its segments use. The record is walked once and its proteins are kept by sequence, so that
// further products in the same entry need just a lookup.
SeqFeat* FeatureRecorder::first_protein_on(Bioseq* product) {
  SeqEntry* entry = top_entry_of(product);
  // Products of another entry make the kept lists useless, and they are built anew.
  if (searched_ != entry) {
    searched_ = entry;
    proteins_.clear();
    proteins_on_.clear();
    each_feature_in(entry, [&](SeqFeat& feature) {
      if (feature.data.choice != SEQFEAT_PROT) return;
      for (const SeqLoc& part : parts_of(feature.location)) {
        // The size before the push below is the place that this feature is about to get. A feature
        // with several parts may be listed more than once.
        proteins_on_[BioseqFindCore(SeqLocId(&part))].push_back(proteins_.size());
      }
      proteins_.push_back(&feature);
    });
  }
  // One past the last place stands for none found.
  size_t first = proteins_.size();
  const auto consider = [&](const Bioseq* sequence, const SeqLoc* stretch) {
    const auto found = proteins_on_.find(sequence);
    if (found == proteins_on_.end()) return;
    for (const size_t place : found->second) {
      // Places rise within each list, so nothing after this one can come before the best so far.
      if (place >= first) break;
      const SeqLoc* location = proteins_[place]->location;
      // On a segment's sequence, a feature counts only if it touches the stretch that is used.
      if (!stretch || SeqLocCompare(location, stretch) != SEQLOC_COMP_NONE) first = place;
    }
  };
  consider(product, nullptr);
  // Of a segmented one, features on its parts count, too.
  for (const SeqLoc& segment : each(sequence_segments(product))) {
    for (const SeqLoc& part : parts_of(&segment)) consider(BioseqFindCore(SeqLocId(&part)), &part);
  }
  return first < proteins_.size() ? proteins_[first] : nullptr;
}

void FeatureRecorder::record(SeqFeat* feature, SeqAnnot* annot, uint32_t item_id, uint8_t subtype) {
  const uint8_t type = feature->data.choice;
  const bool has_product =
      feature->product && (type == SEQFEAT_CDREGION || type == SEQFEAT_PROT || type == SEQFEAT_RNA);
  // Done before the location is looked at, so that the product is linked even when the location's
  // sequence isn't loaded.
  if (has_product) ProcessFeatureProducts(feature, item_id);

  const SeqLoc* location = feature->location;
  Placed placed{feature, annot, item_id, subtype};
  Bioseq* sequence = FindAppropriateBioseq(location, expected_);
  if (!sequence) {
    // No single sequence holds the location as a whole, so the first loaded one that it names
    // takes it, marked as far.
    sequence = FindFirstLocalBioseq(location);
    placed.far_location = sequence != nullptr;
  }
  bool ignore = false;
  if (!sequence) {
    warn("location", feature, item_id);
    // Goes on only for a coding region with a product when the entity is a single protein; other
    // features without a loaded sequence are left out.
    if (type != SEQFEAT_CDREGION || !has_product || !is_one_protein_) return;
    // A protein on its own still tells what it comes from.
    location = feature->product;
    sequence = FindAppropriateBioseq(location, expected_);
    ignore = true;
  }
  placed.block = CreateBioseqExtraBlock(SeqMgrGetOmdpForBioseq(sequence), entity_);
  if (!placed.block) return;
  // Neighbouring features tend to lie on the same sequence, so this one is tried first for the
  // next.
  expected_ = sequence;

  // Must come before the cut, which adds its own flags to those of the full location.
  CheckSeqLocForPartial(feature->location, &placed.partial5, &placed.partial3);
  const Owned<SeqLoc, SeqLocFree> cut(
      cut_to_segments(location, sequence, &placed.partial5, &placed.partial3));
  placed.location = cut ? cut.get() : feature->location;
  int32_t left, right;
  GetLeftAndRightOffsetsInNearBioseq(cut ? cut.get() : location, sequence, &left, &right);
  if (left == -1 || right == -1) {
    warn("mapping", feature, item_id);
    return record_joined(placed);
  }

  if (type == SEQFEAT_PROT) {
    // Goes on from the best found so far on this sequence, as protein features arrive one at a
    // time.
    BestProtein best{placed.block->best_protein, placed.block->best_protein_score,
                     placed.block->best_protein_processed};
    best.consider(feature, sequence);
    placed.block->best_protein = best.feature;
    placed.block->best_protein_score = best.score;
    placed.block->best_protein_processed = best.processed;
  }
  const bool circular = sequence->topology == TOPOLOGY_CIRCULAR;
  const bool over_origin = left > right && circular;
  // Makes the range run upwards through the origin: on a circle of 1000, 900 to 50 becomes
  // -100..50.
  if (over_origin) left -= sequence->length;
  if (left > right) std::swap(left, right);
  placed.faults = CheckForTransSplice(feature, over_origin, false);
  RecordOneFeature(placed, left, right, ignore);
  // The second item adds the length to both ends, and the sum must fit into 32 bits.
  const bool has_room = right <= INT32_MAX - std::max(sequence->length, 0);  // damaged lengths
  if (left < 0 && circular && has_room && is_found_on_both_sides(feature, subtype)) {
    // The same feature again at the far end of the circle: -100..50 becomes 900..1050 with a
    // length of 1000. This copy is marked `ignore`.
    RecordOneFeature(placed, left + sequence->length, right + sequence->length, true);
  }
}

// On the sequence where it ends, with what it has there.
void FeatureRecorder::record_joined(Placed placed) {
  const SeqLoc* location = placed.feature->location;
  // Meant for locations on several sequences; one that names a single sequence gets no page here.
  const SeqLoc* last = SeqLocId(location) ? nullptr : last_part_on_page(location);
  Bioseq* sequence = last ? FindAppropriateBioseq(last, nullptr) : nullptr;
  placed.block = CreateBioseqExtraBlock(SeqMgrGetOmdpForBioseq(sequence), entity_);
  if (!placed.block) return;
  placed.location = location;
  placed.far_location = placed.is_joined = true;
  const auto parts = merged_parts(sequence, location, nullptr, {});
  // With no piece on that sequence there is nothing to show, and the feature stays out of the
  // list.
  if (parts.empty()) return;
  // Spans all pieces whatever their order: 300..400 and 100..200 give 100..400.
  RecordOneFeature(placed, std::ranges::min(parts, {}, &PlacedPart::from).from,
                   std::ranges::max(parts, {}, &PlacedPart::to).to, false);
}

void FeatureRecorder::RecordOneFeature(const Placed& placed, int32_t left, int32_t right,
                                       bool ignore) {
  Bioseq* sequence = placed.block->bioseq;
  const int32_t last = std::max(sequence->length, 0) - 1;
  // Mirroring swaps the ends, so that left stays the smaller one: with a length of 1000, 10..20
  // becomes 979..989, and -100..50 becomes 949..1099.
  if (flip_) std::tie(left, right) = std::pair(last - right, last - left);
  auto& items = placed.is_joined ? placed.block->joined_features : placed.block->features;
  // Items are allocated one by one, so pointers to them stay valid while the list grows.
  IndexedFeature& item = *items.emplace_back(std::make_unique<IndexedFeature>());
  item.feature = placed.feature;
  item.annot = placed.annot;
  item.bioseq = sequence;
  item.label = index_label(placed.feature);
  item.left = left;
  item.right = right;
  item.far_location = placed.far_location;
  item.bad_order = placed.faults.bad_order;
  item.mixed_strand = placed.faults.mixed_strand;
  item.feature_type = FindFeatFromFeatDefType(placed.subtype);
  item.subtype = placed.subtype;
  item.item_id = placed.item_id;
  item.ignore = ignore;
  item.partial_left = placed.partial5;
  item.partial_right = placed.partial3;
  // Intervals come from the location, not from left and right, so both items of a feature over the
  // origin get the same ones.
  auto parts = merged_parts(sequence, placed.location, nullptr, {});
  if (flip_) {
    for (PlacedPart& part : parts) {
      // The same mirroring as for the item's ends, and it must come before the strand and the
      // intervals are taken from the parts.
      std::tie(part.from, part.to) = std::pair(last - part.to, last - part.from);
      if (part.strand == STRAND_UNKNOWN) part.strand = STRAND_PLUS;
    }
  }
  item.strand = strand_of(parts);
  item.intervals = start_stop_pairs(parts);
}

}  // namespace quorl
