// Records that disagree on how they were submitted, and sequences whose kind of molecule does not
// fit the others or their features.
#include <algorithm>
#include <map>

#include "discrepancy/gathered_values.h"
#include "discrepancy/item_text.h"
#include "discrepancy/runs.h"
#include "discrepancy/tests/submission_of.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "objects/citation/bibliography.h"
#include "objects/citation/publication.h"
#include "objects/exchange/submission.h"
#include "objects/general.h"
#include "record_utils/edit/new_items.h"
#include "record_utils/fields/field_values.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"
#include "seqaccess/flat_terms/person_names.h"

namespace quorl {
namespace {

bool same(const char* a, const char* b) { return Qel_StringCmp(a, b) == 0; }

template <class T>
bool same_record(const T* a, const T* b, AsnWriter<T> writer) {
  return a && b ? AsnIoMemComp(a, b, writer) : a == b;
}

bool CitSubMatchExceptDate(const CitSub* a, const CitSub* b) {
  if (!a || !b) return a == b;
  return same(a->descr, b->descr) && a->medium == b->medium &&
         same_record(a->authors, b->authors, AuthListAsnWrite) &&
         same_record(a->imp, b->imp, ImprintAsnWrite);
}

bool SubmitBlockMatchExceptDate(const SubmitBlock* a, const SubmitBlock* b) {
  if (!a || !b) return a == b;
  return same_record(a->contact, b->contact, ContactInfoAsnWrite) &&
         CitSubMatchExceptDate(a->cit, b->cit) && a->hup == b->hup &&
         (!a->hup || DateMatch(a->reldate, b->reldate, true) == 0) && a->subtype == b->subtype &&
         same(a->tool, b->tool) && same(a->user_tag, b->user_tag) && same(a->comment, b->comment);
}

std::string affiliation_of(const CitSub* submission) {
  return GetFlatFileAffilString(submission->authors ? submission->authors->affil : nullptr);
}

constexpr FieldType kMolecule{FIELD_MOLINFO, MOLINFOFIELD_MOLECULE};
constexpr FieldType kMoleculeClass{FIELD_MOLINFO, MOLINFOFIELD_CLASS};

std::string moltype_of(Bioseq* sequence) {
  const auto has_text = [](const auto& value) {
    return value && Qel_StringDoesHaveText(value->c_str());
  };
  const auto molecule = GetFieldValueForObject(OBJ_BIOSEQ, sequence, kMolecule);
  const auto kind = GetFieldValueForObject(OBJ_BIOSEQ, sequence, kMoleculeClass);
  return (has_text(molecule) ? *molecule : "genomic") + (has_text(kind) ? " " + *kind : "");
}

}  // namespace

const CitSub* CitSubFromPubEquiv(const Pub* publications) {
  for (const Pub& one : each(publications)) {
    if (one.choice == PUB_SUB) return record_of<CitSub>(&one);
    if (one.choice != PUB_EQUIV) continue;
    if (const CitSub* inner = CitSubFromPubEquiv(record_of<Pub>(&one))) return inner;
  }
  return nullptr;
}

SeqSubmit* FindSeqSubmitForSeqEntry(const SeqEntry* entry) {
  const EntryParent parent = GetSeqEntryParent(entry);
  return parent.type == OBJ_SEQSUB ? static_cast<SeqSubmit*>(parent.record) : nullptr;
}

void CheckMoltypes(ItemList* items, Entries entries) {
  bool is_consistent = true;
  for (size_t i = 0; i < entries.size(); ++i) {
    GatheredValues moltypes;
    each_nucleotide(entries.subspan(i, 1), [&](Bioseq* sequence) {
      moltypes.push_back({moltype_of(sequence), object_of(sequence)});
    });
    heap_sort(moltypes, [](const GlobalDiscrepancy& a, const GlobalDiscrepancy& b) {
      return a.value.compare(b.value);
    });
    if (moltypes.empty() || moltypes.front().value == moltypes.back().value) continue;
    is_consistent = false;
    ItemList parts;
    const auto are_same = [](const auto& a, const auto& b) { return a.value == b.value; };
    for (const auto run : runs_of(moltypes, are_same)) {
      add_item(&parts, DISC_INCONSISTENT_MOLTYPES, "%d sequences have moltype %s",
               objects_in(run, &GlobalDiscrepancy::object), {run[0].value});
    }
    items->push_back(parent_item(DISC_INCONSISTENT_MOLTYPES,
                                 "%d sequences have inconsistent moltypes", std::move(parts)));
  }
  if (is_consistent) {
    items->push_back(heading_item(DISC_INCONSISTENT_MOLTYPES, "Moltypes are consistent", {}));
  }
}

void CheckSubmitBlockConflicts(ItemList* items, Entries entries) {
  if (entries.size() < 2) return;
  struct Group {
    const SubmitBlock* block;
    ObjectList records;
  };
  std::vector<Group> groups;
  ObjectList without;
  for (SeqEntry* entry : entries) {
    if (!entry || !entry->data.pointer_value) continue;
    const DiscrepancyObject record{entry_item_type(entry), entry->data.pointer_value};
    const SeqSubmit* submission = FindSeqSubmitForSeqEntry(entry);
    if (!submission || !submission->sub) {
      without.push_back(record);
      continue;
    }
    const auto group = std::find_if(groups.begin(), groups.end(), [&](const Group& one) {
      return one.block == submission->sub || SubmitBlockMatchExceptDate(one.block, submission->sub);
    });
    if (group == groups.end()) {
      groups.push_back({submission->sub, {record}});
    } else {
      group->records.push_back(record);
    }
  }
  if (groups.empty() || (groups.size() == 1 && without.empty())) return;
  ItemList parts;
  add_item(&parts, DISC_SUBMITBLOCK_CONFLICT, "%d records have no submit-block",
           std::move(without));
  for (Group& group : groups) {
    add_item(&parts, DISC_SUBMITBLOCK_CONFLICT, "%d records have identical submit-blocks",
             std::move(group.records));
  }
  items->push_back(
      heading_item(DISC_SUBMITBLOCK_CONFLICT, "SubmitBlock Conflicts", std::move(parts)));
}

void FindMismatchedCitSubAffiliations(ItemList* items, Entries entries) {
  std::map<std::string, ObjectList> by_affiliation;  // those without one first
  size_t count = 0;
  each_publication(entries, [&](const Pubdesc* publication, const DiscrepancyObject& object) {
    const CitSub* submission = CitSubFromPubEquiv(publication->pub);
    if (!submission) return;
    by_affiliation[affiliation_of(submission)].push_back(object);
    ++count;
  });
  if (count == 0) {
    items->push_back(heading_item(DISC_CITSUBAFFIL_CONFLICT, "No citsubs were found!", {}));
  }
  if (count < 2) return;
  ItemList parts;
  bool has_blank = false;
  for (auto& [affiliation, objects] : by_affiliation) {
    const bool is_blank = Qel_StringHasNoText(affiliation.c_str());
    has_blank |= is_blank;
    sort_by_item_text(&objects);
    add_item(&parts, DISC_CITSUBAFFIL_CONFLICT,
             is_blank ? "%d Cit-subs have no affiliation" : "%d CitSubs have affiliation %s",
             std::move(objects), {affiliation});
  }
  if (parts.size() == 1 && !has_blank) return;
  items->push_back(heading_item(DISC_CITSUBAFFIL_CONFLICT, "Citsub affiliation conflicts found",
                                std::move(parts)));
}

void ReportFeatureMoltypeMismatch(ItemList* items, Entries entries) {
  add_item(items, DISC_FEATURE_MOLTYPE_MISMATCH,
           "%d sequences have rRNA or misc_RNA features but are not genomic DNA",
           collect_sequences(entries, [](Bioseq* sequence) {
             return (!features_on(sequence, 0, FEATDEF_RRNA).empty() ||
                     !features_on(sequence, 0, FEATDEF_OTHERRNA).empty()) &&
                    !IsGenomicDNASequence(sequence);
           }));
}

// A descriptor of a set changes for all sequences that it applies to.
void ChangeMoltypeToGenomicDNA(const ObjectList& objects, FixLog* log) {
  for (const DiscrepancyObject& one : objects) {
    if (one.type != OBJ_BIOSEQ) continue;
    auto* sequence = static_cast<Bioseq*>(one.object);
    SeqDescr* descriptor = first_descriptor(sequence, DESCR_MOLINFO);
    if (!descriptor) descriptor = CreateNewDescriptorOnBioseq(sequence, DESCR_MOLINFO);
    if (!descriptor) continue;
    if (!descriptor->data.pointer_value) descriptor->data.pointer_value = new_record<MolInfo>();
    record_of<MolInfo>(descriptor)->biomol = BIOMOL_GENOMIC;
    sequence->mol = MOL_DNA;
    sequence->strand = STRANDEDNESS_NOT_SET;
    write_log(log, "Changed biomol for " + best_id_text(sequence) + "\n");
  }
}

}  // namespace quorl
