#include "seqaccess/gather/gather.h"

#include <algorithm>
#include <utility>

#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/entity_ids.h"
#include "objmgr/load_cache.h"
#include "objmgr/locked_entity.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/features/index.h"
#include "seqaccess/gather/item_walk.h"
#include "seqaccess/gather/measure_feature.h"
#include "seqaccess/gather/target_parts.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// The one item that GatherItem and GatherData look for.
struct Wanted {
  uint16_t type = 0;  // 0 when everything is walked
  uint32_t id = 0;
  const void* item = nullptr;
  bool is(const WalkedItem& walked) const {
    return walked.type == type && (item ? walked.item == item : walked.id == id);
  }
};

// The target's sequence, looked for in the walked entry first.
Bioseq* lock_target(const SeqLoc* target, SeqEntry* scope) {
  const SeqId* id = SeqLocId(target);
  if (!id) return nullptr;
  if (scope) {
    const SearchScope inside(scope);
    if (Bioseq* own = BioseqFindCore(id)) return BioseqLock(own);
  }
  const SearchScope everywhere(nullptr);
  return BioseqLockById(id);
}

bool covers(const SeqLoc* target, const Bioseq* sequence) {
  if (!SeqIdIn(SeqLocId(target), sequence->id)) return false;
  return target->choice == SEQLOC_WHOLE ||
         (target->choice == SEQLOC_INT && SeqLocStart(target) == 0 &&
          SeqLocStop(target) == sequence->length - 1);
}

// Can the features of the target be taken from the feature index? Builds it.
bool is_indexed_target(Bioseq* sequence, const GatherParams& params) {
  const bool wanted = params.use_feature_index && !params.ignore[OBJ_SEQFEAT] &&
                      (params.feats_on_location || params.feats_on_product);
  if (!wanted || !sequence || sequence->repr != REPR_RAW || !covers(params.target, sequence)) {
    return false;
  }
  index_features_once(sequence);
  return !SeqMgrGetParentOfPart(sequence, nullptr) && SeqMgrGetBioseqContext(sequence, nullptr);
}

class GatherWalk {
 public:
  GatherWalk(const LockedEntity& entity, void* user_data, GatherCallback callback,
             const GatherParams& params, const Wanted& wanted)
      : params_(params), wanted_(wanted), callback_(callback) {
    const ObjMgrData* record = entity.record;
    context_.entity_id = record->EntityID;
    context_.user_data = user_data;
    context_.temp_load = entity.temp_load;
    context_.on_hold = entity.on_hold;
    context_.segment_level = params.current_level;
    auto* top = static_cast<SeqEntry*>(record->choice);
    if (params.target) {
      context_.reversed = SeqLocStrand(params.target) == STRAND_MINUS;
      context_.target_sequence = lock_target(params.target, top ? top : params.scope);
      if (context_.target_sequence && params.segment_levels > params.current_level) {
        parts_ = TargetParts(params.target, context_.target_sequence, params.offset);
      }
      indexed_ = is_indexed_target(context_.target_sequence, params);
    }
    in_scope_ = !wanted.type &&
                (!params.scope || ObjMgrIsChild(params.scope->data.pointer_value, record->dataptr));
  }
  ~GatherWalk() {
    FreeAlignData(context_.align_data);
    BioseqUnlock(context_.target_sequence);
  }
  GatherWalk(const GatherWalk&) = delete;
  GatherWalk& operator=(const GatherWalk&) = delete;

  void run(const ObjMgrData* record) {
    const bool go_on = record->choice ? items_.walk(OBJ_SEQENTRY, record->choice)
                                      : items_.walk(record->datatype, record->dataptr);
    if (go_on && (!params_.scope || scope_is_done_)) gather_parts(record);
  }

  // For ItemWalk.
  void enter_member(SeqEntry* entry) {
    if (entry == params_.scope) in_scope_ = true;
  }
  void leave_member(SeqEntry* entry) {
    if (entry != params_.scope) return;
    in_scope_ = false;
    scope_is_done_ = true;
  }
  bool wants_list(uint16_t type) {
    if (wanted_.type) return type == wanted_.type || leads_to(type, wanted_.type);
    if (type == OBJ_SEQANNOT && params_.skip_top_annotations && params_.current_level == 0) {
      return false;
    }
    if (type == OBJ_SEQFEAT && indexed_) return false;
    // Whether citations are walked depends on their feature.
    return type == OBJ_SEQFEAT_CIT || !params_.ignore[type];
  }
  Walk visit(const WalkedItem& item);
  bool leave_sequence(Bioseq* sequence);

 private:
  bool pass_indexed(SeqFeat* feature, bool from_product);
  bool is_passed(const WalkedItem& item);
  bool start_sequence(Bioseq* sequence);
  bool applies_to_target(const void* holder);
  bool lies_on_target(const SeqFeat* feature);
  bool measure_part(const WalkedItem& part);
  bool measure_alignment(const SeqAlign* alignment);
  void fill_context(const WalkedItem& item);
  void gather_parts(const ObjMgrData* record);

  const GatherParams& params_;
  const Wanted wanted_;
  const GatherCallback callback_;
  ItemWalk<GatherWalk> items_{*this};
  GatherItemContext context_{};
  TargetParts parts_;
  bool in_scope_;
  bool scope_is_done_ = false;
  bool indexed_ = false;  // the target's features come from the feature index
  // Of the sequence that is being walked:
  bool sequence_is_passed_ = false;
  bool sequence_is_on_target_ = false;
  int32_t part_number_ = 0;
  int64_t part_offset_ = 0;
  bool alignments_apply_ = true;  // false in the history of a sequence off the target
  // Of the descriptors that are being walked:
  const void* descriptor_holder_ = nullptr;
  bool descriptors_apply_ = false;
};

Walk GatherWalk::visit(const WalkedItem& item) {
  if (context_.stack.size() <= size_t(item.depth)) context_.stack.resize(size_t(item.depth) + 1);
  context_.stack[size_t(item.depth)] = {item.id, item.type, item.item, context_.temp_load};
  if (wanted_.type) {
    if (!wanted_.is(item)) return Walk::enter;
    fill_context(item);
    callback_(&context_);
    return Walk::end;
  }
  const bool passed = is_passed(item);
  // An empty target has nothing on it.
  if (item.item == context_.target_sequence && !sequence_is_on_target_) return Walk::end;
  if (passed) {
    fill_context(item);
    const bool goes_on = callback_(&context_);
    // The callback has taken them over.
    context_.mapped_location = nullptr;
    context_.extra_locations.clear();
    if (!goes_on) return Walk::end;
  }
  switch (item.type) {
    case OBJ_SEQFEAT:
    case OBJ_BIOSEQ_MAPFEAT:
      // A feature outside of the scope still numbers its citations; one that misses the target
      // doesn't.
      if (!in_scope_) return Walk::enter;
      return passed && !params_.ignore[OBJ_SEQFEAT_CIT] ? Walk::enter : Walk::pass_over;
    case OBJ_SEQHIST:
    case OBJ_PUB_SET:
    case OBJ_SUBMIT_BLOCK:
      return params_.ignore[item.type] ? Walk::pass_over : Walk::enter;
    default:
      return Walk::enter;
  }
}

bool GatherWalk::leave_sequence(Bioseq* sequence) {
  if (!indexed_ || sequence != context_.target_sequence) return true;
  if (params_.feats_on_location) {
    FeatureIndexContext place;
    SeqFeat* feature = nullptr;
    while ((feature = SeqMgrGetNextFeatureByID(sequence, feature, 0, 0, &place))) {
      if (!pass_indexed(feature, false)) return false;
    }
  }
  return !params_.feats_on_product ||
         std::ranges::all_of(SeqMgrGetSfpProductList(sequence),
                             [this](SeqFeat* feature) { return pass_indexed(feature, true); });
}

bool GatherWalk::pass_indexed(SeqFeat* feature, bool from_product) {
  const IndexBlock& index = feature->index;
  fill_context({.type = OBJ_SEQFEAT,
                .item = feature,
                .parent_type = index.parent_type,
                .parent = index.parent,
                .link = index.previous_link,
                .previous = nullptr,
                .previous_type = OBJ_SEQFEAT,
                .entry = nullptr,
                .id = index.item_id,
                .depth = context_.depth});
  context_.ranges.clear();
  context_.from_product = from_product;
  return callback_(&context_) && (params_.ignore[OBJ_SEQFEAT_CIT] || items_.citations(feature));
}

// Is the item for the callback? Measures it on the target, if there is one.
bool GatherWalk::is_passed(const WalkedItem& item) {
  if (item.type == OBJ_BIOSEQ) return start_sequence(static_cast<Bioseq*>(item.item));
  if (params_.ignore[item.type]) return false;
  switch (item.type) {
    case OBJ_SUBMIT_BLOCK:
    case OBJ_SEQSUB_CONTACT:
    case OBJ_SEQSUB_CIT:
    case OBJ_SEQID:
      return true;  // whatever the scope
    case OBJ_BIOSEQ_SEG:
    case OBJ_BIOSEQ_DELTA:
      return sequence_is_passed_ && measure_part(item);
    default:
      break;
  }
  if (!in_scope_) return false;
  if (!params_.target) return true;
  switch (item.type) {
    case OBJ_SEQDESC:
      return applies_to_target(item.parent);
    case OBJ_SEQFEAT:
    case OBJ_BIOSEQ_MAPFEAT:
      return lies_on_target(static_cast<SeqFeat*>(item.item));
    case OBJ_SEQHIST:
      alignments_apply_ = sequence_is_on_target_;
      return true;
    case OBJ_SEQANNOT:
      alignments_apply_ = true;
      return true;
    case OBJ_SEQHIST_ALIGN:
    case OBJ_SEQALIGN:
      return alignments_apply_ && measure_alignment(static_cast<SeqAlign*>(item.item));
    default:
      return true;
  }
}

bool GatherWalk::start_sequence(Bioseq* sequence) {
  part_number_ = 0;
  part_offset_ = params_.offset;
  bool is_target = true;
  if (params_.target) {
    SeqLoc whole{};
    whole.choice = SEQLOC_WHOLE;
    whole.data.pointer_value = SeqIdFindBest(sequence->id, 0);
    sequence_is_on_target_ =
        SeqLocOffset(params_.target, &whole, &context_.extremes, params_.offset) ||
        SeqLocOffset(parts_.location(), &whole, &context_.extremes, params_.offset);
    is_target = sequence == context_.target_sequence && sequence_is_on_target_;
  }
  sequence_is_passed_ = is_target && in_scope_ && !params_.ignore[OBJ_BIOSEQ];
  return sequence_is_passed_;
}

// Descriptors apply to the sequence that has them, and to all that are in a set that has them.
bool GatherWalk::applies_to_target(const void* holder) {
  if (!context_.target_sequence) return true;
  if (holder != std::exchange(descriptor_holder_, holder)) {
    context_.propagated = holder != context_.target_sequence;
    descriptors_apply_ = ObjMgrIsChild(holder, context_.target_sequence);
  }
  return descriptors_apply_;
}

bool GatherWalk::lies_on_target(const SeqFeat* feature) {
  const bool found =
      measure_feature(feature, params_, {params_.target, context_.reversed}, &context_) ||
      (parts_.location() &&
       measure_feature(feature, params_, {parts_.location(), false}, &context_));
  if (found && params_.skip_touched_parts) parts_.touch(context_.extremes);
  return found;
}

bool GatherWalk::measure_part(const WalkedItem& item) {
  if (!params_.target) return true;
  if (parts_.location()) {
    const MappedSpan* place = parts_.place_of(++part_number_);
    if (place) context_.extremes = *place;
    return place != nullptr;
  }
  const auto* part = static_cast<ValNode*>(item.item);
  int32_t length;
  uint8_t strand = STRAND_PLUS;
  if (item.type == OBJ_BIOSEQ_DELTA && part->choice == DELTA_LITERAL) {
    length = record_of<SeqLit>(part)->length;
  } else {
    const auto* location = item.type == OBJ_BIOSEQ_DELTA ? record_of<SeqLoc>(part) : part;
    length = std::max(SeqLocLen(location), 0);
    strand = SeqLocStrand(location);
  }
  context_.extremes = {clamped_position(part_offset_), clamped_position(part_offset_ + length - 1),
                       false, false, strand};
  part_offset_ += length;
  return true;
}

bool GatherWalk::measure_alignment(const SeqAlign* alignment) {
  const auto rows_on = [&](const SeqLoc* target, int32_t offset) {
    return gather_align_data(target, alignment, offset, !params_.no_intervals,
                             params_.other_rows_only);
  };
  FreeAlignData(context_.align_data);
  context_.align_data = rows_on(params_.target, params_.offset);
  for (const TargetParts::Piece& piece : parts_.pieces()) {
    if (context_.align_data) break;
    SeqLoc alone = *piece.location;  // each may lie on another sequence
    alone.next = nullptr;
    context_.align_data = rows_on(&alone, piece.offset);
  }
  return context_.align_data != nullptr;
}

void GatherWalk::fill_context(const WalkedItem& item) {
  context_.this_item = item.item;
  context_.this_type = item.type;
  context_.item_id = item.id;
  context_.previous_item = item.previous;
  context_.previous_type = item.previous_type;
  context_.parent_item = item.parent;
  context_.parent_type = item.parent_type;
  context_.previous_link = item.link;
  context_.entry = item.entry;
  context_.depth = item.depth;
}

// What lies on the sequences that the target is made of, but in other records.
void GatherWalk::gather_parts(const ObjMgrData* record) {
  for (const TargetParts::Piece& piece : parts_.pieces()) {
    if (piece.touched) continue;
    SeqId* id = SeqLocId(piece.location);
    Bioseq* sequence = id ? BioseqLockById(id) : nullptr;
    if (!sequence) continue;
    if (!ObjMgrIsChild(record->dataptr, sequence)) {
      SeqLoc target = *piece.location;
      target.next = nullptr;
      GatherParams params = params_;
      params.target = &target;
      params.offset = piece.offset;
      params.scope = nullptr;
      params.ignore[OBJ_BIOSEQ] = true;
      --params.segment_levels;
      ++params.current_level;
      const uint16_t entity = ObjMgrGetEntityIDForPointer(sequence);
      const EntityScope own(entity);
      GatherEntity(entity, context_.user_data, callback_, &params);
    }
    BioseqUnlock(sequence);
  }
}

bool gather(uint16_t entity, void* user_data, GatherCallback callback, const GatherParams* params,
            const Wanted& wanted) {
  if (entity == 0 || !callback) return false;
  static constexpr GatherParams kEverything{};
  if (!params) params = &kEverything;
  const LockedEntity locked(entity, !params->no_reload);
  if (!locked.record) return false;
  GatherWalk(locked, user_data, callback, *params, wanted).run(locked.record);
  return true;
}

}  // namespace

bool GatherEntity(uint16_t entity, void* user_data, GatherCallback callback,
                  const GatherParams* params) {
  return gather(entity, user_data, callback, params, {});
}

bool GatherSeqEntry(SeqEntry* entry, void* user_data, GatherCallback callback,
                    const GatherParams* params) {
  return GatherEntity(ObjMgrGetEntityIDForChoice(entry), user_data, callback, params);
}

bool GatherItem(uint16_t entity, uint32_t item_id, uint16_t item_type, void* user_data,
                GatherCallback callback, const GatherParams* params) {
  return item_type < OBJ_MAX &&
         gather(entity, user_data, callback, params, {item_type, item_id, nullptr});
}

bool GatherData(uint16_t entity, const void* item, uint16_t item_type, void* user_data,
                GatherCallback callback) {
  return item_type < OBJ_MAX && gather(entity, user_data, callback, nullptr, {item_type, 0, item});
}

uint32_t GatherItemIDByData(uint16_t entity, uint16_t item_type, const void* item) {
  uint32_t found = 0;
  GatherData(entity, item, item_type, &found, [](GatherItemContext* context) {
    *static_cast<uint32_t*>(context->user_data) = context->item_id;
    return false;
  });
  return found;
}

int16_t FocusSeqEntry(SeqEntry* entry, GatherParams* params) {
  *params = {};
  const Hold manager;
  ObjMgrData* record = entry ? ObjMgrFindByData(manager, entry->data.pointer_value) : nullptr;
  const ObjMgrData* top = ObjMgrFindTop(manager, record);
  if (!top) return 0;
  if (top == record) return 1;
  if (entry->choice == ENTRY_SEQ) {
    params->target = whole_location(SeqIdFindBest(record_of<Bioseq>(entry)->id, 0));
    return 2;
  }
  if (top->tempload == TL_CACHED) {
    post_error("Gather", SEV_ERROR, 0, 0, "FocusSeqEntry: Scope to BioseqSet on Cached record");
    return 0;
  }
  params->scope = entry;
  return 2;
}

}  // namespace quorl
