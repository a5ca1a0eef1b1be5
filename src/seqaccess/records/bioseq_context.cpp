/*
 * Collects the entries around a sequence and finds the descriptors and features that apply to it.
 * BioseqContextNew climbs the object manager's parent links once and keeps the entries; the
 * getters work from that list, so they do not notice a later change of parents. Descriptors are
 * searched level by level outward, while features are searched in the whole tree under the
 * outermost entry and tested against the sequence. A context borrows the sequence and the entries,
 * which must outlive it.
 */
#include "seqaccess/records/bioseq_context.h"

#include <optional>

#include "objects/annotation.h"
#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/registry.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

struct BioseqContext {
  static constexpr int kMaxLevels = 20;
  Bioseq* sequence;
  // 0 when the sequence has no entry: descriptors then come from the sequence itself, and features
  // from a search of `own`.
  int32_t count;
  SeqEntry* levels[kMaxLevels];  // from the sequence's own entry outward
  SeqEntry own;                  // stands in for an entry when the sequence has none
};

namespace {

// The places on a sequence that a feature must touch to refer to it.
class TestLocations {
 public:
  // A sequence with segments is tested by these too, since a feature may be placed on the pieces
  // instead of the whole.
  explicit TestLocations(const Bioseq* sequence)
      : whole_(whole_location(SeqIdFindBest(sequence->id, 0))) {
    SeqLoc* const segments = sequence_segments(sequence);
    if (!segments) return;
    parts_.choice = SEQLOC_MIX;
    // Borrows the sequence's own chain, which is why `parts_` is a plain value while `whole_` is
    // owned and freed.
    parts_.data.pointer_value = segments;
  }
  bool touched_by(const SeqLoc* location) const {
    return location && (SeqLocCompare(location, whole_.get()) != SEQLOC_COMP_NONE ||
                        (parts_.choice && SeqLocCompare(location, &parts_) != SEQLOC_COMP_NONE));
  }

 private:
  Owned<SeqLoc, SeqLocFree> whole_;
  SeqLoc parts_{};
};

}  // namespace

BioseqContext* BioseqContextNew(Bioseq* sequence) {
  if (!sequence) return nullptr;
  const Hold manager;
  ObjMgrData* record = ObjMgrFindByData(manager, sequence);
  const ObjMgrData* top = ObjMgrFindTop(manager, record);
  if (!top) return nullptr;
  if (top->tempload == TL_CACHED) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "BioseqContextNew: bsp is TL_CACHED");
    return nullptr;
  }
  auto* context = new_record<BioseqContext>();
  context->sequence = sequence;
  context->own.choice = ENTRY_SEQ;
  context->own.data.pointer_value = sequence;
  // No entry wraps the sequence, so `own` serves alone and no parents are climbed.
  if (!record->choice) return context;
  for (; record; record = ObjMgrFindByData(manager, record->parentptr)) {
    // A record without an entry takes no level, but the climb goes on through its parent.
    if (!record->choice) continue;
    if (context->count == BioseqContext::kMaxLevels) {
      post_error("ObjMgr", SEV_ERROR, 0, 0, "BioseqContextNew: more than %d levels",
                 BioseqContext::kMaxLevels);
      // Levels beyond the limit are reported and dropped. The context stays usable, but its
      // outermost level is then the twentieth entry and not the real top.
      continue;
    }
    context->levels[context->count++] = static_cast<SeqEntry*>(record->choice);
  }
  return context;
}

BioseqContext* BioseqContextFree(BioseqContext* context) {
  return static_cast<BioseqContext*>(Qel_MemFree(context));
}

// If a sequence and the set around it have one title each, the first call gives the sequence's, a
// second call with that answer the set's, and a third null. A `current` that is on no level gives
// null.
SeqDescr* BioseqContextGetSeqDescr(BioseqContext* context, int16_t kind, const SeqDescr* current,
                                   SeqEntry** holder) {
  if (holder) *holder = nullptr;
  if (!context) return nullptr;
  if (context->count == 0) return BioseqGetSeqDescr(context->sequence, kind, current);
  for (int32_t level = 0; level < context->count; ++level) {
    SeqEntry* entry = context->levels[level];
    if (current) {
      // Still on the way to the level that holds the last answer.
      const SeqDescr* here = nullptr;
      while ((here = SeqEntryGetSeqDescr(entry, 0, here)) && here != current) {
      }
      if (!here) continue;
    }
    SeqDescr* found = SeqEntryGetSeqDescr(entry, kind, current);
    // Levels further out are searched from the head of their lists. Were `current` kept, they
    // would be skipped for not holding it.
    current = nullptr;
    if (!found) continue;
    if (holder) *holder = entry;
    return found;
  }
  return nullptr;
}

char* BioseqContextGetTitle(BioseqContext* context) {
  const SeqDescr* title = BioseqContextGetSeqDescr(context, DESCR_TITLE, nullptr, nullptr);
  return title ? record_of<char>(title) : nullptr;
}

SeqFeat* BioseqContextGetSeqFeat(BioseqContext* context, uint8_t kind, const SeqFeat* current,
                                 SeqAnnot** holder, int16_t side) {
  if (holder) *holder = nullptr;
  if (!context) return nullptr;
  SeqEntry* entry = context->count > 0 ? context->levels[context->count - 1] : &context->own;
  return SeqEntryGetSeqFeat(entry, kind, current, holder, side, context->sequence);
}

// Every call walks from the start of the entry up to `current` again, so `current` must lie in
// this same entry, or nothing is found.
SeqFeat* SeqEntryGetSeqFeat(SeqEntry* entry, uint8_t kind, const SeqFeat* current,
                            SeqAnnot** holder, int16_t side, Bioseq* sequence) {
  if (holder) *holder = nullptr;
  std::optional<TestLocations> places;
  if (sequence) places.emplace(sequence);
  auto refers = [&](const SeqFeat& feature) {
    return !places || (side != FEATURE_PRODUCT && places->touched_by(feature.location)) ||
           (side != FEATURE_LOCATION && places->touched_by(feature.product));
  };
  SeqFeat* found = nullptr;
  auto search = [&](SeqAnnot* annotations) {
    for (SeqAnnot& annotation : each(annotations)) {
      // `data` is cast to a chain of features, which holds only for a feature table.
      if (annotation.type != ANNOT_FTABLE) continue;
      for (SeqFeat& feature : each(static_cast<SeqFeat*>(annotation.data))) {
        // The walk itself goes on after a hit; this makes the searches that remain end at once and
        // keeps the first hit.
        if (found) return;
        if (current) {
          // `current` is recognised by its address, whatever its kind or place, and the features
          // after it start to count.
          if (&feature == current) current = nullptr;
        } else if ((kind == 0 || feature.data.choice == kind) && refers(feature)) {
          found = &feature;
          if (holder) *holder = &annotation;
        }
      }
    }
  };
  walk_entry(
      entry, [&](BioseqSet& set) { search(set.annot); },
      [&](Bioseq& member) { search(member.annot); });
  return found;
}

}  // namespace quorl
