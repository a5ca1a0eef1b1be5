#include "objmgr/kx_cache.h"

#include <algorithm>
#include <list>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "objects/general.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/manager.h"
#include "runtime/record.h"

namespace quorl {

namespace {

// Which identifier names a sequence best, beside its kx number: the highest value wins.
int worth(uint8_t choice) {
  switch (choice) {
    case SEQID_MARDECK:
    case SEQID_EMBL:
    case SEQID_PIR:
    case SEQID_SWISSPROT:
    case SEQID_OTHER:
    case SEQID_DDBJ:
    case SEQID_PRF:
    case SEQID_PDB:
    case SEQID_TPV:
    case SEQID_TPE:
    case SEQID_TPD:
      return 4;
    case SEQID_HARNIX:
      return 3;
    case SEQID_LOCAL:
    case SEQID_KXBBSQ:
    case SEQID_KXBBMT:
    case SEQID_PATENT:
    case SEQID_GENERAL:
      return 1;
    default:
      return 2;
  }
}

const SeqId* best_beside_number(const SeqId* ids) {
  const SeqId* best = nullptr;
  for (const SeqId& id : each(ids)) {
    if (id.choice == SEQID_KX) continue;
    const int value = worth(id.choice), so_far = best ? worth(best->choice) : 0;
    // Of two of equal worth the last counts, but the first where the worth is 2.
    if (value > so_far || (value == so_far && value != 2)) best = &id;
  }
  return best;
}

const SeqId* ids_in_memory(ObjMgr& manager, const SeqId* id) {
  const Registered* sequence = find_anywhere(manager, id);
  return sequence ? static_cast<const Bioseq*>(sequence->dataptr)->id : nullptr;
}

using OwnedId = Owned<SeqId, SeqIdFree>;

// What conversion procedures have answered, as long as it is used now and then. The manager's lock
// guards it, which freeing an identifier may take, too.
class Answers {
 public:
  void add(int32_t kx, const SeqId* id) {
    const Hold lock;
    ++count_;
    if (const auto old = by_number_.find(kx); old != by_number_.end()) {
      if (!id) return;
      if (!old->second->id) forget(old->second);
    }
    std::string key;
    if (id) {
      key = reversed_id_key(id);
      if (const auto same = by_key_.find(key); same != by_key_.end()) forget(same->second);
    }
    answers_.push_front({kx, OwnedId(id ? SeqIdDup(id) : nullptr), std::move(key), count_});
    by_number_[kx] = answers_.begin();
    if (id) by_key_[answers_.front().key] = answers_.begin();
    if (answers_.size() > kMost) forget(std::prev(answers_.end()));
  }
  bool find(int32_t kx, SeqId** id) {
    const Hold lock;
    const auto found = by_number_.find(kx);
    if (found == by_number_.end()) return false;
    const Answer& answer = use(found->second);
    if (!answer.id && count_ - answer.number <= kUntilNobodyCounts) return false;
    *id = answer.id ? SeqIdDup(answer.id.get()) : nullptr;
    return true;
  }
  bool find(const SeqId* id, int32_t* kx) {
    const Hold lock;
    if (answers_.empty()) return false;
    const auto found = by_key_.find(reversed_id_key(id));
    if (found == by_key_.end()) return false;
    *kx = use(found->second).kx;
    return true;
  }
  void clear() {
    const Hold lock;
    by_number_.clear();
    by_key_.clear();
    answers_.clear();
  }

 private:
  static constexpr size_t kMost = 32'000;
  static constexpr uint64_t kUntilNobodyCounts = 50;

  struct Answer {
    int32_t kx;
    OwnedId id;       // null: nobody knows the number
    std::string key;  // of the identifier
    uint64_t number;  // the n-th answer
  };
  using Place = std::list<Answer>::iterator;

  const Answer& use(Place answer) {
    answers_.splice(answers_.begin(), answers_, answer);
    return *answer;
  }
  void forget(Place answer) {
    const auto numbered = by_number_.find(answer->kx);
    if (numbered != by_number_.end() && numbered->second == answer) by_number_.erase(numbered);
    if (answer->id) by_key_.erase(answer->key);
    answers_.erase(answer);
  }

  std::list<Answer> answers_;  // the one used last comes first
  std::unordered_map<int32_t, Place> by_number_;
  std::unordered_map<std::string_view, Place> by_key_;  // the texts are those of the answers
  uint64_t count_ = 0;
};

// Never freed: threads may still ask while the program ends.
Answers& answers() {
  static auto* const all = new Answers;
  return *all;
}

// Asks the procedures that make identifiers of one kind from those of another (0: any) until one
// of them has an answer that is wanted.
template <class Wanted>
OwnedId convert(const SeqId* id, uint16_t from, uint16_t to, Wanted wanted) {
  const Hold manager;
  const ObjMgrProc* proc = nullptr;
  while ((proc = ObjMgrProcFindNext(manager, OMPROC_FETCH, OBJ_SEQID, OBJ_SEQID, proc))) {
    if (proc->subinputtype != from || proc->suboutputtype != to) continue;
    ObjMgrProcControl control{};
    control.input_data = const_cast<SeqId*>(id);
    control.proc = proc;
    if (run_procedure(manager, &control) != OMRET_DONE) continue;
    OwnedId output(static_cast<SeqId*>(control.output_data));
    if (output && wanted(*output)) return output;
  }
  return nullptr;
}

}  // namespace

SeqId* GetSeqIdForKX(int32_t kx) {
  if (kx < 1) return nullptr;
  SeqId number{};
  number.choice = SEQID_KX;
  number.data.int_value = kx;
  {
    const Hold manager;
    if (const SeqId* best = best_beside_number(ids_in_memory(manager, &number))) {
      return SeqIdDup(best);
    }
  }
  if (SeqId* known = nullptr; answers().find(kx, &known)) return known;
  OwnedId found = convert(&number, SEQID_KX, 0, [](const SeqId&) { return true; });
  RecordInSeqIdKxCache(kx, found.get());
  return found.release();
}

int32_t GetKXForSeqId(const SeqId* id) {
  if (!id) return 0;
  if (id->choice == SEQID_KX) return id->data.int_value;
  {
    const Hold manager;
    for (const SeqId& other : each(ids_in_memory(manager, id))) {
      if (other.choice == SEQID_KX) return other.data.int_value;
    }
  }
  if (int32_t known = 0; answers().find(id, &known)) return known;
  const OwnedId found =
      convert(id, 0, SEQID_KX, [](const SeqId& output) { return output.choice == SEQID_KX; });
  if (!found) return 0;
  RecordInSeqIdKxCache(found->data.int_value, id);
  return found->data.int_value;
}

void RecordInSeqIdKxCache(int32_t kx, const SeqId* id) { answers().add(kx, id); }

bool FetchFromSeqIdKxCache(int32_t kx, SeqId** id) {
  *id = nullptr;
  return answers().find(kx, id);
}

bool FetchFromKxSeqIdCache(const SeqId* id, int32_t* kx) {
  *kx = 0;
  return id && answers().find(id, kx);
}

void FreeSeqIdKxCache() { answers().clear(); }

int32_t GetQuandorIDForSeqId(const SeqId* id) {
  struct Database {
    std::string_view name;
    int32_t base;  // keeps the numbers of the databases apart
  };
  static constexpr Database kDatabases[] = {
      {"QUANDOR", 1'000'000}, {"Quandor", 1'000'000}, {"FlyBase", 2'000'000},
      {"JACKSON", 3'000'000}, {"JRGP", 4'000'000},    {"CESC", 5'000'000},
      {"BSNR", 6'000'000},    {"HUMGEN", 7'000'000},  {"YGG", 8'000'000},
      {"ZORVCG", 9'000'000},  {"MAIZE", 10'000'000},
  };
  if (!id || id->choice != SEQID_GENERAL) return 0;
  const Dbtag* tag = record_of<Dbtag>(id);
  if (!tag || !tag->db || !tag->tag || tag->tag->id == 0) return 0;
  const auto* found = std::ranges::find(kDatabases, std::string_view(tag->db), &Database::name);
  return found == std::end(kDatabases) ? 0 : found->base + tag->tag->id;
}

}  // namespace quorl
