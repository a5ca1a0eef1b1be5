#include "align/display_index/id_lists.h"

#include <algorithm>

#include "objects/ids/seqid.h"
#include "runtime/record.h"

namespace quorl {

namespace {

bool same(const SeqId& a, const SeqId& b) { return SeqIdComp(&a, &b) == SEQID_COMP_SAME; }

}  // namespace

bool am_is_new_row(const SeqId* ids, const SeqId* before) {
  return ids && before && !std::ranges::equal(each(ids), each(before), same);
}

bool am_same_ids(const SeqId* others, const SeqId* ids) {
  return std::ranges::all_of(each(ids), [&](const SeqId& id) {
    return std::ranges::any_of(each(others), [&](const SeqId& other) { return same(other, id); });
  });
}

}  // namespace quorl
