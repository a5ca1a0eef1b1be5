#include "align/location_lists.h"

#include <algorithm>
#include <utility>

#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

Span range_of(const SeqLoc* location) { return {SeqLocStart(location), SeqLocStop(location)}; }

int32_t shared_positions(const LocationPair& pair) {
  return std::max(range_of(pair[0]).common(range_of(pair[1])).length(), 0);
}

template <class Visit>
void each_sequence(SeqEntry* entry, Visit visit) {
  walk_entry(
      entry, [](BioseqSet&) {}, visit);
}

void SAM_ExtractSipsCallback(SeqEntry* entry, void* nodes, int32_t, int16_t) {
  static_cast<ListBuilder<ValNodeFree>*>(nodes)->add(0, record_of<Bioseq>(entry)->id);
}

}  // namespace

int32_t MaxLengthSeqLoc(const SeqLoc* locations) {
  int32_t longest = 0;
  for (const SeqLoc& location : each(locations)) longest = std::max(longest, SeqLocLen(&location));
  return longest;
}

OuterEnds SeqLocListMatch(const SeqLoc* locations, const SeqLoc* partners) {
  OuterEnds ends;
  for (; locations && partners; locations = locations->next, partners = partners->next) {
    const Span own = range_of(locations), other = range_of(partners);
    ends.before |= own.from < other.from;
    ends.behind |= own.to > other.to;
  }
  return ends;
}

std::optional<SharedRange> is_loc_overlap(const SeqLoc* a, const SeqLoc* b,
                                          std::optional<int32_t> max_gap) {
  Span first = range_of(a), second = range_of(b);
  const Span shared = first.common(second);
  if (!shared.empty()) return SharedRange{shared};
  if (first.from > second.from) std::swap(first, second);
  const int32_t gap = second.from - first.to;
  if (!max_gap || gap > *max_gap) return std::nullopt;
  return SharedRange{{first.to, second.from}, gap};
}

std::optional<int> select_overlap_loc(const LocationPair& first, const LocationPair& second) {
  const int32_t a = shared_positions(first), b = shared_positions(second);
  if (a == 0 && b == 0) return std::nullopt;
  return b > a ? 1 : 0;
}

void expand_seq_loc(int32_t from, int32_t to, uint8_t strand, SeqLoc* location) {
  if (location->choice == SEQLOC_INT) {
    const Span own = range_of(location);
    if (from >= own.from) from = -1;
    if (to <= own.to) to = -1;
  }
  update_seq_loc(from, to, strand, location);
}

SeqLoc* seqloc2fuzzloc(SeqLoc* location, bool lower, bool higher) {
  if (!location || location->choice != SEQLOC_INT) return location;
  auto* interval = record_of<SeqInt>(location);
  if (lower) IntFuzzFree(std::exchange(interval->if_from, new_limit(LIM_LT)));
  if (higher) IntFuzzFree(std::exchange(interval->if_to, new_limit(LIM_GT)));
  return location;
}

SeqLoc* SeqEntryToSeqLoc(SeqEntry* entry, SequenceFilter filter) {
  ListBuilder<SeqLocSetFree> locations;
  each_sequence(entry, [&](const Bioseq& sequence) {
    const bool is_protein = sequence.mol == MOL_AA;
    const bool passes =
        filter == SequenceFilter::kAll || is_protein == (filter == SequenceFilter::kProteins);
    if (!passes) return;
    locations.append(
        SeqLocIntNew(0, sequence.length - 1, STRAND_PLUS, SeqIdFindBest(sequence.id, 0)));
  });
  return locations.release();
}

ValNode* SAM_ExtractSips(SeqEntry* entry) {
  ListBuilder<ValNodeFree> nodes;
  BioseqList(entry, &nodes, SAM_ExtractSipsCallback, 0, 0);
  return nodes.release();
}

SeqId* SAM_SeqIdFromSeqLoc(const SeqLoc* locations) {
  ListBuilder<SeqIdSetFree> ids;
  for (const SeqLoc& location : each(locations)) {
    const SeqId* id = location.choice == SEQLOC_INT ? SeqLocId(&location) : nullptr;
    if (!id) {
      post_error("samutil", SEV_ERROR, 0, 0, "SAM_SeqIdFromSeqLoc: Error");
      return nullptr;
    }
    ids.append(SeqIdDup(id));
  }
  return ids.release();
}

SeqId* ValNodeSeqIdListDup(const ValNode* ids) {
  ListBuilder<SeqIdSetFree> copies;
  for (const ValNode& node : each(ids)) copies.append(SeqIdDup(record_of<SeqId>(&node)));
  return copies.release();
}

std::string matching_seqid(const SeqId* ids) {
  for (const SeqId& id : each(ids)) {
    const auto same = std::ranges::count_if(
        each(ids), [&](const SeqId& other) { return SeqIdForSameBioseq(&id, &other); });
    if (same > 1) return single_id_text(id, SEQID_TEXT_FASTA_LONG);
  }
  return "";
}

std::vector<std::string> SeqIdListToCharArray(const SeqId* ids, size_t count) {
  std::vector<std::string> texts;
  for (const SeqId& id : each(ids)) {
    if (texts.size() == count) break;
    texts.push_back(seqid_text(&id, SEQID_TEXT_FASTA_SHORT));
  }
  return texts;
}

}  // namespace quorl
