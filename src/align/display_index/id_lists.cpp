#include "align/display_index/id_lists.h"

#include <algorithm>

#include "objects/ids/seqid.h"
#include "runtime/record.h"

namespace quorl {

bool am_is_new_row(const SeqId* ids, const SeqId* before) {
  const auto same = [](const SeqId& a, const SeqId& b) { return SeqIdMatch(&a, &b); };
  return ids && before && !std::ranges::equal(each(ids), each(before), same);
}

bool am_same_ids(const SeqId* others, const SeqId* ids) {
  return std::ranges::all_of(
      each(ids), [others](const SeqId& id) { return SeqIdOrderInList(&id, others) > 0; });
}

}  // namespace quorl
