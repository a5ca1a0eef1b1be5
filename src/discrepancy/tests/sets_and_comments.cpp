// How a record is packed, whether its sequences have quality scores, and comments that differ.
#include <algorithm>
#include <map>

#include "discrepancy/item_text.h"
#include "discrepancy/runs.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "objects/annotation.h"
#include "objects/entry_selection.h"
#include "objmgr/entries.h"
#include "record_utils/edit/new_items.h"
#include "record_utils/fields/field_values.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index.h"

namespace quorl {
namespace {

ObjectList sets_of(Entries entries, std::initializer_list<uint8_t> classes) {
  ObjectList found;
  each_set(entries, [&](BioseqSet* set) {
    if (std::find(classes.begin(), classes.end(), set->class_) != classes.end()) {
      found.push_back(object_of(set));
    }
  });
  return found;
}

const char* GetSetClassName(uint8_t set_class) {
  constexpr const char* kNames[] = {"  ",      "Nuc-prot",  "Segset",       "Conset",  "Parts",
                                    "Kxbb",    "KX",        "Mardeck",      "PIR",     "Pubset",
                                    "Equiv",   "Swissprot", "PDB-entry",    "Mut-set", "Pop-set",
                                    "Phy-set", "Eco-set",   "Gen-prod-set", "WGS-set"};
  if (set_class == SETCLASS_OTHER) return "Other";
  return set_class < std::size(kNames) ? kNames[set_class] : "unknown";
}

template <class Node>
Node** end_of(Node** chain) {
  while (*chain) chain = &(*chain)->next;
  return chain;
}

// What is said about a set holds for its members, not for others of the set around it. The first
// one gets the descriptors themselves, to which a report may still point.
void hand_down_descriptors(BioseqSet* set) {
  const auto add_to = [](SeqEntry& member, SeqDescr** descriptors) {
    SeqDescrPack(member.choice == ENTRY_SEQ ? &record_of<Bioseq>(&member)->descr
                                            : &record_of<BioseqSet>(&member)->descr,
                 descriptors);
  };
  if (!set->seq_set || !set->descr) return;
  for (SeqEntry& member : each(set->seq_set->next)) {
    SeqDescr* copies = AsnIoMemCopy(set->descr, SeqDescrAsnRead, SeqDescrAsnWrite);
    add_to(member, &copies);
  }
  add_to(*set->seq_set, &set->descr);
}

// Sets of this class hold no others of it: what those have moves up, behind the other members. The
// emptied entries are the caller's.
void ReorganizeDoubleMardeckSets(BioseqSet* set, std::vector<SeqEntry*>* emptied) {
  std::vector<SeqEntry*> members;
  const auto take_members = [&members](BioseqSet* from) {
    for (SeqEntry& member : each(std::exchange(from->seq_set, nullptr))) members.push_back(&member);
  };
  take_members(set);
  SeqEntry** members_end = &set->seq_set;
  SeqAnnot** annotations_end = end_of(&set->annot);
  for (size_t i = 0; i < members.size(); ++i) {
    SeqEntry* member = members[i];
    auto* inner = member->choice == ENTRY_SET ? record_of<BioseqSet>(member) : nullptr;
    if (!inner || set->class_ != SETCLASS_MARDECK || inner->class_ != SETCLASS_MARDECK) {
      if (inner) ReorganizeDoubleMardeckSets(inner, emptied);
      *members_end = member;
      members_end = &member->next;
      continue;
    }
    const bool is_alone = !set->seq_set && i + 1 == members.size();
    if (is_alone) {
      SeqDescrPack(&inner->descr, &set->descr);  // what stood closer to the members counts first
      std::swap(inner->descr, set->descr);
    } else {
      hand_down_descriptors(inner);
    }
    *annotations_end = std::exchange(inner->annot, nullptr);
    annotations_end = end_of(annotations_end);
    take_members(inner);
    emptied->push_back(member);
  }
  *members_end = nullptr;
}

void RemoveDoubleMardeckSets(uint16_t entity, std::span<BioseqSet* const> sets) {
  const std::vector<SeqEntry*> entries = top_entries(entity);
  if (entries.empty()) return;
  const EntryParent above = GetSeqEntryParent(entries[0]);
  SeqMgrClearFeatureIndexes(entity, nullptr);
  std::vector<SeqEntry*> emptied;
  for (BioseqSet* set : sets) ReorganizeDoubleMardeckSets(set, &emptied);
  for (SeqEntry* entry : entries) SeqMgrLinkSeqEntry(entry, above.type, above.record);
  for (SeqEntry* entry : emptied) SeqEntryFree(entry);
}

}  // namespace

void FindSegSets(ItemList* items, Entries entries) {
  add_item(items, DISC_SEGSETS_PRESENT, "%d segsets are present",
           sets_of(entries, {SETCLASS_SEGSET}));
}

void FindNonWGSSets(ItemList* items, Entries entries) {
  add_item(
      items, DISC_NONWGS_SETS_PRESENT, "%d sets are of type eco, mut, phy or pop",
      sets_of(entries, {SETCLASS_MUT_SET, SETCLASS_POP_SET, SETCLASS_PHY_SET, SETCLASS_ECO_SET}));
}

// Sets go only behind the last object, because the list still points to them.
void FixNonWGSSets(const ObjectList& objects, FixLog* log) {
  std::map<uint16_t, std::vector<BioseqSet*>> outer_sets;  // by entity
  for (const DiscrepancyObject& one : objects) {
    if (one.type != OBJ_BIOSEQSET) continue;
    auto* set = static_cast<BioseqSet*>(one.object);
    write_log(log, described("Bioseq-set class changed from %s to mardeck\n", 0,
                             {GetSetClassName(set->class_)}));
    set->class_ = SETCLASS_MARDECK;
    const EntryParent parent = GetSeqEntryParent(set->entry);
    auto* outer = parent.type == OBJ_BIOSEQSET ? static_cast<BioseqSet*>(parent.record) : set;
    std::vector<BioseqSet*>& known = outer_sets[GetEntityIdFromObject(one.type, set)];
    if (known.empty() || known.back() != outer) known.push_back(outer);  // neighbours share one
  }
  for (const auto& [entity, sets] : outer_sets) RemoveDoubleMardeckSets(entity, sets);
}

void CheckForQualityScores(ItemList* items, Entries entries) {
  bool some_have = false, some_lack = false;
  each_nucleotide(entries, [&](const Bioseq* sequence) {
    const auto annotations = each(sequence->annot);
    const bool has = std::any_of(annotations.begin(), annotations.end(),
                                 [](const SeqAnnot& one) { return one.type == ANNOT_GRAPH; });
    (has ? some_have : some_lack) = true;
  });
  if (!some_have && !some_lack) return;
  items->push_back(heading_item(DISC_QUALITY_SCORES,
                                !some_lack  ? "Quality scores are present on all sequences."
                                : some_have ? "Quality scores are missing on some sequences."
                                            : "Quality scores are missing on all sequences.",
                                {}));
}

void FindMismatchedComments(ItemList* items, Entries entries) {
  ObjectList comments;
  each_descriptor(entries, DESCR_COMMENT,
                  [&](SeqDescr* descriptor) { comments.push_back(object_of(descriptor)); });
  sort_by_object(&comments);
  const auto text_of = [](const DiscrepancyObject& one) {
    return std::string_view(record_of<char>(static_cast<SeqDescr*>(one.object)));
  };
  const auto have_same_text = [&](const auto& a, const auto& b) {
    return text_of(a) == text_of(b);
  };
  ItemList by_text;
  for (const auto run : runs_of(comments, have_same_text)) {
    add_item(&by_text, DISC_MISMATCHED_COMMENTS, "%d comments contain %s",
             ObjectList(run.begin(), run.end()), {text_of(run[0])});
  }
  if (by_text.size() < 2) return;
  items->push_back(
      parent_item(DISC_MISMATCHED_COMMENTS, "Mismatched comments were found", std::move(by_text)));
}

// All comments of the entities become the first one that is listed.
void FixMismatchedComments(const ObjectList& objects, FixLog* log) {
  if (objects.empty() || objects[0].type != OBJ_SEQDESC) return;
  const char* first = record_of<char>(static_cast<SeqDescr*>(objects[0].object));
  if (Qel_StringHasNoText(first)) return;
  const std::string text = first;
  for (const uint16_t entity : entities_of(objects)) {
    each_descriptor(top_entries(entity), DESCR_COMMENT, [&](SeqDescr* descriptor) {
      Qel_MemFree(descriptor->data.pointer_value);
      descriptor->data.pointer_value = Qel_StringSave(text.c_str());
    });
  }
  write_log(log, "Replaced all coments with '" + text + "'\n");
}

}  // namespace quorl
