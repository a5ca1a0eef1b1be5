/*
 * Reads an entry that holds equivalent maps: its sequences with their search priorities, and the
 * annotations that align them. This part rests on equivalent_set, which gives null for other
 * entries, so that its callers return an empty list or just the first sequence. Two further
 * functions tell from locations whether they lie on a map, and on which one.
 */
#include "record_utils/maps/equivalent_maps.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"
#include "seqaccess/records/map_records.h"

namespace quorl {

namespace {

const BioseqSet* equivalent_set(const SeqEntry* entry) {
  const auto* set = entry && entry->choice == ENTRY_SET ? record_of<BioseqSet>(entry) : nullptr;
  return set && set->class_ == SETCLASS_EQUIV ? set : nullptr;
}

bool is_virtual_name(const SeqId* id) {
  const auto* local = id && id->choice == SEQID_LOCAL ? record_of<ObjectId>(id) : nullptr;
  if (!local || !local->str) return false;
  const std::string_view name = local->str;
  return name.starts_with("virtual") || name.starts_with("virtural");  // some records misspell it
}

}  // namespace

bool is_EQUIV(const SeqEntry* entry) { return equivalent_set(entry); }

std::vector<int32_t> get_priority_order(const SeqEntry* entry) {
  const BioseqSet* set = equivalent_set(entry);
  const UserObject* order =
      set ? find_user_object(set->descr, DESCR_USER, "Equiv Search Priority") : nullptr;
  const UserField* field = order ? order->data : nullptr;
  // An order that is missing, of another type or empty gives an empty list, and make_Bioseq_list
  // then gives kLastPriority throughout.
  if (!field || field->choice != USERFIELD_INTS || field->num <= 0) return {};
  const auto* priorities = static_cast<const int32_t*>(field->data.pointer_value);
  return {priorities, priorities + field->num};
}

std::vector<EquivalentMap> make_Bioseq_list(SeqEntry* entry) {
  const std::vector<int32_t> order = get_priority_order(entry);
  std::vector<EquivalentMap> maps;
  walk_entry(
      entry, [](BioseqSet&) {},
      [&](Bioseq& sequence) {
        // Priorities go by position in the set: with an order of {2, 1} and three maps, the maps
        // get 2, 1 and kLastPriority.
        const int32_t priority = maps.size() < order.size() ? order[maps.size()] : kLastPriority;
        maps.push_back({&sequence, priority, IsSeqIndexMap(&sequence)});
      });
  if (!is_EQUIV(entry) && maps.size() > 1) maps.resize(1);
  return maps;
}

std::vector<SeqAnnot*> get_equiv_align(const SeqEntry* entry) {
  std::vector<SeqAnnot*> found;
  const BioseqSet* set = equivalent_set(entry);
  for (SeqAnnot& annot : each(set ? set->annot : nullptr)) {
    // The first alignment stands for the whole annotation; the segment types of the others aren't
    // checked.
    const auto* first =
        annot.type == ANNOT_ALIGN ? static_cast<const SeqAlign*>(annot.data) : nullptr;
    if (first && first->segtype == SEGS_STD && !is_annot_for_hist_alignment(&annot)) {
      found.push_back(&annot);
    }
  }
  return found;
}

bool is_map_segment(const SeqLoc* location) {
  constexpr int kDeepest = 20;  // a sequence may name itself
  // Each turn settles the question or goes down to the first part of a segmented sequence; later
  // parts aren't looked at. Running out of turns counts as no map.
  for (int depth = 0; depth < kDeepest; ++depth) {
    if (!location || is_gap(location)) return true;
    const SeqId* id = SeqLocId(location);
    if (!id) return false;
    if (is_virtual_name(id)) return true;
    const Bioseq* sequence = BioseqFind(id);
    if (!sequence) return false;
    if (sequence->repr == REPR_VIRTUAL || sequence->repr == REPR_MAP) return true;
    if (sequence->repr != REPR_SEG || !sequence->seq_ext) return false;
    location = static_cast<const SeqLoc*>(sequence->seq_ext);
  }
  return false;
}

const SeqId* figure_map_seqid(const SeqLoc* locations) {
  constexpr size_t kMostSequences = 20;
  constexpr double kEnough = 0.3;  // of the locations, for a sequence that is no map itself
  std::vector<std::pair<const SeqId*, int>> counts;
  int total = 0;
  for (const SeqLoc& location : each(locations)) {
    const SeqId* id = SeqLocId(&location);
    if (!id) continue;
    auto known =
        std::ranges::find_if(counts, [&](const auto& one) { return SeqIdMatch(one.first, id); });
    if (known == counts.end()) {
      // Once the table is full, locations on new sequences are left out of total as well, so the
      // share tested below is that of the counted ones.
      if (counts.size() == kMostSequences) continue;
      known = counts.insert(known, {id, 0});
    }
    ++known->second;
    ++total;
  }
  if (counts.empty()) return nullptr;
  // The sort is stable, so at equal counts the sequence met first comes first.
  std::ranges::stable_sort(counts, std::ranges::greater(), &std::pair<const SeqId*, int>::second);
  const auto [id, count] = counts[0];
  const Bioseq* sequence = BioseqFind(id);
  if (!sequence || (id->choice != SEQID_LOCAL && id->choice != SEQID_GENERAL)) return nullptr;
  switch (sequence->repr) {
    case REPR_VIRTUAL:
    case REPR_MAP:
      return id;
    case REPR_RAW:
    case REPR_CONST:
      return nullptr;
    default:
      // Passes with more than 0.3 of the counted locations, as the only sequence, or with more
      // than the runner-up: 4 of 10 is enough, while 2 of 10 with a runner-up of 2 gives null. The
      // size is tested before counts[1] is read, which needs a second element.
      return count > kEnough * total || counts.size() == 1 || count > counts[1].second ? id
                                                                                       : nullptr;
  }
}

}  // namespace quorl
