/*
 * Collects gene names from an entry of maps and finds where wanted names lie. BuildGeneList walks
 * the entry and, through the parts of segmented sequences, the other entries that these come from.
 * get_location_for_query goes map by map: load_gdata_marks searches for each one, and the finds
 * are merged into one gene and one span. Both ways take the same four kinds of features, and both
 * index the features before they ask for labels.
 */
#include "record_utils/maps/map_genes.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <set>

#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/feature_label.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/general.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "record_utils/maps/equivalent_maps.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index.h"
#include "seqaccess/gather/gather.h"
#include "seqaccess/gather/stack_interval.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Room for 20 characters and a terminator. A longer wanted name can't equal a label and matches
// only through a gene's names in check_landmark.
constexpr int16_t kLabelSize = 21;

bool has_name(uint8_t subtype) {
  return subtype == FEATDEF_GENE || subtype == FEATDEF_CDS || subtype == FEATDEF_TRNA ||
         subtype == FEATDEF_REP_ORIGIN;
}

std::string label_of(const SeqFeat& feature) {
  char label[kLabelSize] = "";
  FeatDefLabel(&feature, label, sizeof label, 1);
  return label;
}

bool same(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, to_upper, to_upper);
}

// Calls visit(name) for each name of a gene but its label.
template <class Visit>
void each_other_name(const GeneRef& gene, Visit visit) {
  for (const ValNode& synonym : each(gene.syn)) {
    if (const char* text = record_of<char>(&synonym)) visit(text);
  }
  for (const ValNode& reference : each(gene.db)) {
    const auto* tag = record_of<Dbtag>(&reference);
    // References to Mardeck are passed over, and so are tags that have no text.
    if (!tag || !tag->tag || Qel_StringICmp(tag->db, "Mardeck") == 0) continue;
    if (tag->tag->str) visit(tag->tag->str);
  }
}

// Those of annotations, and those that a map consists of.
template <class Visit>
void each_mapped_feature(SeqEntry* entry, Visit visit) {
  each_feature_in(entry, visit);
  walk_entry(
      entry, [](BioseqSet&) {},
      [&](Bioseq& sequence) {
        for (const SeqFeat& feature : each(sequence_map(&sequence))) visit(feature);
      });
}

// A segmented sequence of many parts is a map by itself, unless it is empty.
bool shows_parts(const Bioseq& sequence) {
  constexpr auto kFewParts = 5;
  if (sequence.repr != REPR_SEG) return false;
  const auto parts = each(sequence_segments(&sequence));
  // Three parts are shown with or without features; eight are shown only if the sequence's
  // annotations hold no feature.
  return std::ranges::distance(parts) < kFewParts ||
         !find_feature(sequence.annot, [](const SeqFeat&) { return true; });
}

void load_gene_list(SeqEntry* entry, std::set<const SeqEntry*>* known,
                    std::vector<std::string>* names) {
  const EntityScope own(entry);
  // An entry is taken only once, which also ends the recursion when entries refer to each other.
  if (!entry || !known->insert(entry).second) return;
  // Coding regions have the names of their proteins, which the index finds.
  index_features_once(entry->data.pointer_value);
  each_mapped_feature(entry, [&](const SeqFeat& feature) {
    const uint8_t subtype = FindFeatDefType(&feature);
    if (!has_name(subtype)) return;
    // Names are copied as strings, so they outlive the locks on the entries they came from.
    // Repeated names are kept.
    if (std::string label = label_of(feature); !label.empty()) names->push_back(std::move(label));
    if (subtype != FEATDEF_GENE) return;
    each_other_name(*record_of<GeneRef>(feature.data),
                    [&](const char* name) { names->emplace_back(name); });
  });
  walk_entry(
      entry, [](BioseqSet&) {},
      [&](Bioseq& sequence) {
        if (!shows_parts(sequence)) return;
        for (const SeqLoc& part : each(sequence_segments(&sequence))) {
          const SeqId* id = SeqLocId(&part);
          Bioseq* locked = id ? BioseqLockById(id) : nullptr;
          // Parts within the same entry are left out, as this walk meets them anyway. The lock is
          // held until the recursion is over, because that reads the entry of the locked sequence.
          if (locked && !ObjMgrIsChild(entry->data.pointer_value, locked)) {
            load_gene_list(top_entry_of(locked), known, names);
          }
          BioseqUnlock(locked);
        }
      });
}

}  // namespace

std::vector<std::string> BuildGeneList(SeqEntry* entry) {
  std::vector<std::string> names;
  std::set<const SeqEntry*> known;
  load_gene_list(entry, &known, &names);
  return names;
}

bool check_landmark(const SeqFeat& gene, std::string_view name) {
  if (gene.data.choice != SEQFEAT_GENE) return false;
  const auto& data = *record_of<GeneRef>(gene.data);
  bool found = data.locus && same(data.locus, name);
  // The visitor can't stop early, so |= keeps an earlier match while the remaining names are
  // compared.
  each_other_name(data, [&](const char* other) { found |= same(other, name); });
  return found;
}

bool IS_NUM_GENE(std::string_view name) {
  // atol gives 0 both for zero and for text, so a leading 0 is tested apart: 0 and 12q count as
  // numbers, geneA doesn't.
  return name.starts_with('0') || std::atol(std::string(name).c_str()) != 0;
}

std::vector<FoundGene> load_gdata_marks(SeqEntry* entry, const SeqLoc* target, int32_t offset,
                                        const std::vector<WantedGene>& wanted,
                                        int16_t segment_levels) {
  // The callback captures nothing; what it needs travels through user_data. The target and the
  // wanted names are borrowed and must last until the gather is over.
  struct Search {
    const SeqLoc* target;
    const std::vector<WantedGene>& wanted;
    std::vector<FoundGene> found;
  } search{target, wanted, {}};
  const EntityScope own(entry);
  GatherParams params{};
  params.target = target;
  params.offset = offset;
  params.feats_on_location = params.no_intervals = true;
  params.segment_levels = segment_levels;
  if (entry) index_features_once(entry->data.pointer_value);
  GatherSeqEntry(
      entry, &search,
      [](GatherItemContext* context) {
        if (context->this_type != OBJ_SEQFEAT && context->this_type != OBJ_BIOSEQ_MAPFEAT) {
          return true;
        }
        const auto& feature = *static_cast<const SeqFeat*>(context->this_item);
        auto& [target, wanted, found] = *static_cast<Search*>(context->user_data);
        if (!has_name(FindFeatDefType(&feature))) return true;
        const std::string label = label_of(feature);
        for (const WantedGene& one : wanted) {
          if (!same(label, one.name) && !check_landmark(feature, one.name)) continue;
          // A landmark is recorded once, at the first place the gather meets; other wanted names
          // keep each place where they match.
          const bool is_known = one.is_landmark && std::ranges::any_of(found, [&](const auto& old) {
                                  return same(old.name, one.name);
                                });
          if (is_known) continue;
          const MappedSpan& place = context->extremes;
          // With a target the bounds are those on the target; without one they are those of the
          // feature's own location. get_location_for_query replaces the priority with that of the
          // map.
          found.push_back({one.name, one.is_landmark, &feature,
                           target ? place.left : SeqLocStart(feature.location),
                           target ? place.right : SeqLocStop(feature.location), kLastPriority});
        }
        return true;
      },
      &params);
  return std::move(search.found);
}

std::optional<QueryPlace> get_location_for_query(SeqEntry* entry,
                                                 const std::vector<WantedGene>& wanted) {
  std::vector<FoundGene> found;
  for (const EquivalentMap& map : make_Bioseq_list(entry)) {
    // Lives for this turn only, which is enough, as the finds keep bounds and a pointer to the
    // feature but not the interval.
    const StackInterval all(0, map.sequence->length - 1, STRAND_PLUS, map.sequence->id);
    const int16_t levels = shows_parts(*map.sequence) ? 1 : 0;
    for (FoundGene& gene : load_gdata_marks(entry, all, 0, wanted, levels)) {
      gene.priority = map.priority;
      found.push_back(std::move(gene));
    }
  }
  if (found.empty()) return std::nullopt;
  // The gene is the first with the lowest priority, while left and right span the finds on all
  // maps. Finds at 50-60 with priority 2 and at 80-90 with priority 1 give the second gene and the
  // span 50-90.
  return QueryPlace{*std::ranges::min_element(found, {}, &FoundGene::priority),
                    std::ranges::min(found, {}, &FoundGene::left).left,
                    std::ranges::max(found, {}, &FoundGene::right).right};
}

}  // namespace quorl
