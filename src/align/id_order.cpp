#include "align/id_order.h"

#include <string>

#include "objects/ids/seqid.h"
#include "objmgr/bioseq_index.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr uint32_t kinds(std::initializer_list<uint8_t> choices) {
  uint32_t set = 0;
  for (const uint8_t choice : choices) set |= 1u << choice;
  return set;
}

constexpr uint32_t kNucleotideArchives = kinds({SEQID_MARDECK, SEQID_EMBL, SEQID_DDBJ});
constexpr uint32_t kArchivesAndThirdParties =
    kNucleotideArchives | kinds({SEQID_TPV, SEQID_TPE, SEQID_TPD, SEQID_HARNIX});
constexpr uint32_t kNumbers = kinds({SEQID_KXBBSQ, SEQID_KXBBMT, SEQID_KX});

bool has_kind(const SeqId* id, uint32_t set) { return id->choice < 32 && (set >> id->choice) & 1; }

int sign(int difference) { return (difference > 0) - (difference < 0); }

// Compares two lists by their elements; `at_end` tells how the shorter one compares.
template <class Compare>
int compare_lists(const SeqId* a, const SeqId* b, int at_end, Compare compare) {
  for (; a && b; a = a->next, b = b->next) {
    if (const int order = compare(a, b)) return order;
  }
  return b ? at_end : a ? -at_end : 0;
}

}  // namespace

int SAM_OrderSeqID(const SeqId* a, const SeqId* b) {
  const bool comparable = a->choice == b->choice || (has_kind(a, kNucleotideArchives) &&
                                                     has_kind(b, kArchivesAndThirdParties));
  if (!comparable) return b->choice < a->choice ? 1 : -1;
  if (has_kind(a, kNumbers)) {
    return (a->data.int_value > b->data.int_value) - (a->data.int_value < b->data.int_value);
  }
  return sign(seqid_text(a, SEQID_TEXT_FASTA_SHORT).compare(seqid_text(b, SEQID_TEXT_FASTA_SHORT)));
}

int SAM_OrderSeqIDChain(const SeqId* a, const SeqId* b) {
  return compare_lists(a, b, 1, SAM_OrderSeqID);
}

int SAM_LexicalComp(const SeqId* a, const SeqId* b) {
  return compare_lists(a, b, -1, [](const SeqId* one, const SeqId* other) {
    return sign(reversed_id_key(one).compare(reversed_id_key(other)));
  });
}

int AlnMgr2OrderSeqIds(const SeqId* a, const SeqId* b) {
  if (!a || !b) return (b != nullptr) - (a != nullptr);
  return Qel_StringICmp(seqid_text(a, SEQID_TEXT_ACC_VERSION).c_str(),
                        seqid_text(b, SEQID_TEXT_ACC_VERSION).c_str());
}

bool SAM_SeqIdCompareAll(const SeqId* a, const SeqId* b) {
  if (!a || !b) return false;
  const SeqId* other = b;
  for (const SeqId* id = a; id || other; id = id->next, other = other->next) {
    if (!id || !other) return false;
  }
  for (; a; a = a->next) {
    if (!SeqIdIn(a, b)) return false;
  }
  return true;
}

}  // namespace quorl
