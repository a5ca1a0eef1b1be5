/*
 * Turns names into identifiers, climbs from a sequence to the entry of the outermost set it
 * belongs with, and compares list nodes for sorting.
 */
#include "record_utils/entry_helpers.h"

#include <cstring>

#include "objects/entry.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_context.h"
#include "objmgr/registry_hooks.h"
#include "runtime/text/text.h"
#include "seqaccess/ids/seqid.h"

namespace quorl {

SeqId* MakeSeqID(const char* text) {
  if (Qel_StringHasNoText(text)) return nullptr;
  // A bare "seq1" is parsed as "lcl|seq1"; a bar means that the text already names its kind.
  return strchr(text, '|') ? SeqIdParse(text) : SeqIdParse((std::string("lcl|") + text).c_str());
}

SeqEntry* GetTopSeqEntryForEntityID(uint16_t entity) {
  return SeqMgrGetSeqEntryForEntityID(entity);
}

SeqEntry* GetBestTopParentForData(uint16_t entity, Bioseq* sequence) {
  if (!sequence) return GetTopSeqEntryForEntityID(entity);
  SeqEntry* best = sequence->entry;
  const IndexBlock* at = &sequence->index;
  // Stops at the first set of another class, even if a fitting one lies further out.
  while (at->parent && at->parent_type == OBJ_BIOSEQSET) {
    auto* set = static_cast<BioseqSet*>(at->parent);
    const bool belongs = set->class_ == SETCLASS_NUC_PROT || set->class_ == SETCLASS_SEGSET ||
                         set->class_ == SETCLASS_PARTS;
    if (!belongs) break;
    best = set->entry;
    at = &set->index;
  }
  return best;
}

int SortByIntvalue(ValNode* const* a, ValNode* const* b) {
  const int32_t one = (*a)->data.int_value, other = (*b)->data.int_value;
  // Compares, since a difference could overflow.
  return one < other ? -1 : one > other;
}

}  // namespace quorl
