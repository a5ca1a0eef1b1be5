/*
 * Compares identifiers in pairs and carries that over to lists. compare_lists walks two lists in
 * step until a pair differs, while have_same_elements looks up the elements of one list in the
 * other, whatever their order. For the nodes that alignments use as identifiers, the list
 * functions rest on SAM_AlignIdComp, which has a third answer, uncertain, for nodes it can't
 * compare.
 */
#include "align/id_order.h"

#include <algorithm>

#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objmgr/bioseq_index.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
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

// The range check comes first, as a shift by 32 or more bits is undefined.
bool has_kind(const SeqId* id, uint32_t set) { return id->choice < 32 && (set >> id->choice) & 1; }

int sign(int difference) { return (difference > 0) - (difference < 0); }

// Compares two lists by their elements; `at_end` tells how the shorter one compares.
template <class Compare>
int compare_lists(const SeqId* a, const SeqId* b, int at_end, Compare compare) {
  for (; a && b; a = a->next, b = b->next) {
    if (const int order = compare(a, b)) return order;
  }
  // Reached when one list is the beginning of the other, or equal to it: with at_end 1, a list of
  // two comes behind one of three that begins with the same two.
  return b ? at_end : a ? -at_end : 0;
}

// Is each element of a list in the other one, which is as long?
template <class Node, class IsIn>
bool have_same_elements(const Node* a, const Node* b, IsIn is_in) {
  // Two empty lists don't match. With equal lengths and no repeated element, a look in one
  // direction is enough.
  if (!a || !b || std::ranges::distance(each(a)) != std::ranges::distance(each(b))) return false;
  return std::ranges::all_of(each(a), [&](const Node& element) { return is_in(&element, b); });
}

}  // namespace

int SAM_OrderSeqID(const SeqId* a, const SeqId* b) {
  const bool comparable = a->choice == b->choice || (has_kind(a, kNucleotideArchives) &&
                                                     has_kind(b, kArchivesAndThirdParties));
  // The kinds differ here, and the one with the lower number comes first.
  if (!comparable) return b->choice < a->choice ? 1 : -1;
  // Different kinds get this far only if the first is a nucleotide archive, so here both are of
  // the same kind. The numbers are compared, not subtracted, as a difference could overflow.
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
  // If only the first is null, this is 1 - 0 = 1, which puts it last; two nulls give 0.
  if (!a || !b) return (b != nullptr) - (a != nullptr);
  return Qel_StringICmp(seqid_text(a, SEQID_TEXT_ACC_VERSION).c_str(),
                        seqid_text(b, SEQID_TEXT_ACC_VERSION).c_str());
}

bool SAM_SeqIdCompareAll(const SeqId* a, const SeqId* b) {
  return have_same_elements(a, b, SeqIdIn);
}

bool SAM_AlignIdCompare(const ValNode* a, const ValNode* b) {
  return have_same_elements(a, b, SAM_AlignIdIn);
}

uint8_t SAM_AlignIdComp(const ValNode* a, const ValNode* b) {
  if (!a || !b || a->choice != b->choice) return SEQID_COMP_UNCERTAIN;
  bool same;
  switch (a->choice) {
    case ALIGN_ID_OBJECT:
      same = ObjectIdMatch(record_of<ObjectId>(a), record_of<ObjectId>(b));
      break;
    case ALIGN_ID_NUMBER:
    case ALIGN_ID_OTHER_NUMBER:
      same = a->data.int_value == b->data.int_value;
      break;
    default:
      post_error("samutil", SEV_ERROR, 0, 0, "AlignIdComp: unsupported type [%d]", a->choice);
      return SEQID_COMP_UNCERTAIN;
  }
  return same ? SEQID_COMP_SAME : SEQID_COMP_DIFFERENT;
}

bool SAM_AlignIdIn(const ValNode* id, const ValNode* ids) {
  for (const ValNode& other : each(id ? ids : nullptr)) {
    const uint8_t order = SAM_AlignIdComp(id, &other);
    if (order != SEQID_COMP_UNCERTAIN) return order == SEQID_COMP_SAME;
  }
  return false;
}

ValNode* SAM_AlignIdDup(const ValNode* id) {
  if (!id) return nullptr;
  auto* copy = new_record<ValNode>();
  copy->choice = id->choice;
  copy->data = id->data;
  // The copied data still points to the source's ObjectId, which would then have two owners.
  // Numbers are complete as they are.
  if (id->choice == ALIGN_ID_OBJECT) {
    copy->data.pointer_value = ObjectIdDup(record_of<ObjectId>(id));
  }
  return copy;
}

ValNode* SAM_AlignIdDupList(const ValNode* ids) {
  ListBuilder<ValNodeFree> copies;
  for (const ValNode& id : each(ids)) copies.append(SAM_AlignIdDup(&id));
  return copies.release();
}

}  // namespace quorl
