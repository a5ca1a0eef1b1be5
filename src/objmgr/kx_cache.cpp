#include "objmgr/kx_cache.h"

#include <algorithm>
#include <string_view>

#include "objects/general.h"
#include "objects/location.h"
#include "objects/sequence.h"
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

}  // namespace

SeqId* GetSeqIdForKX(int32_t kx) {
  if (kx < 1) return nullptr;
  SeqId wanted{};
  wanted.choice = SEQID_KX;
  wanted.data.int_value = kx;
  const Hold manager;
  const Registered* sequence = find_anywhere(manager, &wanted);
  const SeqId* best = nullptr;
  for (const SeqId& id : each(sequence ? static_cast<Bioseq*>(sequence->dataptr)->id : nullptr)) {
    if (id.choice == SEQID_KX) continue;
    const int value = worth(id.choice), so_far = best ? worth(best->choice) : 0;
    // Of two of equal worth the last counts, but the first where the worth is 2.
    if (value > so_far || (value == so_far && value != 2)) best = &id;
  }
  return best ? SeqIdDup(best) : nullptr;
}

int32_t GetKXForSeqId(const SeqId* id) {
  if (!id) return 0;
  if (id->choice == SEQID_KX) return id->data.int_value;
  const Hold manager;
  const Registered* sequence = find_anywhere(manager, id);
  for (const SeqId& other :
       each(sequence ? static_cast<Bioseq*>(sequence->dataptr)->id : nullptr)) {
    if (other.choice == SEQID_KX) return other.data.int_value;
  }
  return 0;
}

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
