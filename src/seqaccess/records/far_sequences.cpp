#include "seqaccess/records/far_sequences.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <unordered_set>
#include <vector>

#include "objects/alignment.h"
#include "objects/content_visitors.h"
#include "objects/ids/seqid_kinds.h"
#include "objects/location.h"
#include "objects/residue_data.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/kx_cache.h"
#include "objmgr/registry.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"
#include "runtime/threads/workers.h"

namespace quorl {

namespace {

constexpr int32_t kThreads = 5;

template <class Visit>
void each_id(const SeqLoc* location, Visit& visit) {
  VisitSeqIdsInSeqLoc(const_cast<SeqLoc*>(location), &visit, [](SeqId* id, void* data) {
    if (id->choice != SEQID_NOT_SET) (*static_cast<Visit*>(data))(*id);
  });
}

template <class Visit>
void each_component_id(const Bioseq& sequence, Visit& visit) {
  for (SeqLoc& segment : each(sequence_segments(&sequence))) each_id(&segment, visit);
  for (const DeltaSeq& piece : each(sequence_delta_parts(&sequence))) {
    if (piece.choice == DELTA_LOC) each_id(record_of<SeqLoc>(&piece), visit);
  }
}

template <class Visit>
void each_far_id(SeqEntry* entry, FarSequences kind, const SeqLoc* location, Visit visit) {
  switch (kind) {
    case FAR_COMPONENTS:
      return walk_entry(
          entry, [](BioseqSet&) {},
          [&](const Bioseq& sequence) { each_component_id(sequence, visit); });
    case FAR_LOCATIONS:
      return each_feature_in(entry, [&](SeqFeat& feature) { each_id(feature.location, visit); });
    case FAR_PRODUCTS:
      return each_feature_in(entry, [&](SeqFeat& feature) {
        if (feature.product) each_id(feature.product, visit);
      });
    default:
      if (location) each_id(location, visit);
  }
}

// Accessions whose number is worth asking for, because all sequences with a number are fetched
// together.
bool may_have_number(const SeqId& id) {
  switch (id.choice) {
    case SEQID_MARDECK:
    case SEQID_EMBL:
    case SEQID_OTHER:
    case SEQID_DDBJ:
    case SEQID_TPV:
    case SEQID_TPE:
    case SEQID_TPD: {
      const auto* text = record_of<TextSeqId>(&id);
      return text && text->version > 0;
    }
    default:
      return false;
  }
}

class Collection {
 public:
  explicit Collection(bool use_threads) : use_threads_(use_threads) {}

  void note(const SeqId& id) {
    if (id.choice == SEQID_KX) return note_number(id.data.int_value);
    if (BioseqFindCore(&id) || !known_texts_.insert(reversed_id_key(&id)).second) return;
    const int32_t number = may_have_number(id) ? GetKXForSeqId(&id) : 0;
    if (number > 0) {
      note_number(number);
    } else {
      others_.push_back(&id);
    }
  }

  // Locks the sequences whose numbers were noted, then the numbered pieces that these are made of,
  // and so on.
  void FetchFromUidList() {
    while (!numbers_.empty()) {
      std::vector<int32_t> numbers = std::exchange(numbers_, {});
      std::ranges::sort(numbers);
      std::vector<Bioseq*> found(numbers.size());
      share_work(use_threads_ ? kThreads : 1, numbers.size(), [&](size_t i) {
        SeqId id{};
        id.choice = SEQID_KX;
        id.data.int_value = numbers[i];
        if (!BioseqFindCore(&id)) found[i] = BioseqLockById(&id);
      });
      auto note_piece = [this](const SeqId& id) {
        if (id.choice == SEQID_KX) note_number(id.data.int_value);
      };
      for (Bioseq* sequence : found) {
        if (!sequence) continue;
        locked_.add(0, sequence);
        each_component_id(*sequence, note_piece);
      }
    }
  }

  LockedSequences FetchFromSipList() {
    for (const SeqId* id : others_) {
      if (BioseqFindCore(id)) continue;  // it came with one of the others
      if (Bioseq* sequence = BioseqLockById(id)) locked_.add(0, sequence);
    }
    return LockedSequences(locked_.release());
  }

 private:
  void note_number(int32_t number) {
    if (number > 0 && known_numbers_.insert(number).second) numbers_.push_back(number);
  }

  const bool use_threads_;
  std::unordered_set<int32_t> known_numbers_;
  std::unordered_set<std::string> known_texts_;
  std::vector<int32_t> numbers_;      // to be locked
  std::vector<const SeqId*> others_;  // the same, without a number
  ListBuilder<UnlockFarComponents> locked_;
};

// Does a record go out of memory when nobody has locked it?
bool is_temporary(const Bioseq* sequence) {
  const Hold manager;
  const ObjMgrData* top = ObjMgrFindTop(manager, ObjMgrFindByData(manager, sequence));
  return !top || top->tempload != TL_NOT_TEMP;
}

}  // namespace

ValNode* UnlockFarComponents(ValNode* sequences) {
  for (const ValNode& node : each(sequences)) BioseqUnlock(record_of<Bioseq>(&node));
  return ValNodeFree(sequences);
}

LockedSequences LockFarComponents(SeqEntry* entry) {
  return LockFarComponentsEx(entry, FAR_COMPONENTS, nullptr);
}

LockedSequences LockFarComponentsEx(SeqEntry* entry, uint32_t kinds, const SeqLoc* location) {
  const char* threads = std::getenv("ADV_LOCK_FAR_COMPONENTS");
  return AdvcLockFarComponents(entry, kinds, location, Qel_StringICmp(threads, "Multi") == 0);
}

LockedSequences AdvcLockFarComponents(SeqEntry* entry, uint32_t kinds, const SeqLoc* location,
                                      bool use_threads) {
  if (!entry) return nullptr;
  const SearchScope everywhere(nullptr);
  if (location) kinds |= FAR_GIVEN;
  Collection sequences(use_threads);
  for (const FarSequences kind : {FAR_COMPONENTS, FAR_LOCATIONS, FAR_PRODUCTS, FAR_GIVEN}) {
    if (!(kinds & kind)) continue;
    bool has_texts = false;
    each_far_id(entry, kind, location,
                [&](const SeqId& id) { has_texts |= id.choice != SEQID_KX; });
    if (has_texts) LookupFarSeqIDs(entry, kind);
  }
  for (const FarSequences kind : {FAR_COMPONENTS, FAR_LOCATIONS, FAR_PRODUCTS, FAR_GIVEN}) {
    if (!(kinds & kind)) continue;
    each_far_id(entry, kind, location, [&](const SeqId& id) { sequences.note(id); });
    sequences.FetchFromUidList();
  }
  return sequences.FetchFromSipList();
}

LockedSequences LockFarAlignmentBioseqs(SeqAlign* alignments) {
  std::unordered_set<std::string> known;
  ListBuilder<UnlockFarComponents> locked;
  auto lock = [&](const SeqId& id) {
    if (!known.insert(reversed_id_key(&id)).second) return;
    Bioseq* sequence = BioseqLockById(&id);
    if (!sequence) return;
    if (is_temporary(sequence)) {
      locked.add(0, sequence);
    } else {
      BioseqUnlock(sequence);
    }
  };
  for (SeqAlign& alignment : each(alignments)) {
    VisitSeqIdsInSeqAlign(&alignment, &lock, [](SeqId* id, void* data) {
      (*static_cast<decltype(lock)*>(data))(*id);
    });
  }
  return LockedSequences(locked.release());
}

}  // namespace quorl
