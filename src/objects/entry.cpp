/*
 * Reads, writes, frees and labels the two records that wrap sequences: an entry, and a set of
 * entries. The tables in DESCRIBE_WITH drive the shared codec, and most of the functions only call
 * it. The two records recurse into each other: a set reads its members as entries, and an entry's
 * choice leads to a sequence or to a set. When the stream carries a SetSelection, BioseqSetAsnRead
 * hands the set to read_selected_set instead, at any depth.
 */
#include "objects/entry.h"

#include <tuple>

#include "objects/codec/annotation_members.h"
#include "objects/codec/codec.h"
#include "objects/codec/selection.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/label.h"
#include "objects/location.h"
#include "objects/module_texts.h"
#include "objects/sequence.h"
#include "runtime/asn/type_path.h"
#include "runtime/asn/value_lists.h"
#include "runtime/memory.h"
#include "runtime/record.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZorvSeqset_asn};
constexpr bool (*needs[])() = {GeneralAsnLoad, SeqAsnLoad};

void register_types() {
  manage<BioseqSetNew, BioseqSetAsnRead, BioseqSetAsnWrite, BioseqSetFree, BioseqSetLabel,
         [](const BioseqSet* set) { return set->class_; }>(OBJ_BIOSEQSET, "Bioseq-set", "BioseqSet",
                                                           "Set of Biol. Sequences",
                                                           entry_unit.type("Bioseq-set"));
  manage<SeqEntryNew, SeqEntryAsnRead, SeqEntryAsnWrite, SeqEntryFree, SeqEntryLabel, choice_of>(
      OBJ_SEQENTRY, "Seq-entry", "SeqEntry", "Sequence Entry", entry_unit.type("Seq-entry"));
}

}  // namespace

constinit Unit entry_unit{
    .tree_name = "asnsset.h65", .texts = texts, .needs = needs, .register_types = register_types};
bool SeqSetAsnLoad() { return entry_unit.load(); }
// BioseqLoad runs only when the set module has loaded; a failure of either gives false.
bool SeqEntryLoad() { return SeqSetAsnLoad() && BioseqLoad(); }

namespace {

constexpr Unit& unit = entry_unit;

class SetMembers final : public Like<list<kSeqEntry>> {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    // The codec is handed only the address of the field, so the set around it is found by stepping
    // back by the field's offset. The set is needed as the parent of the entries read.
    BioseqSet& set = RECORD_AROUND(BioseqSet, seq_set, field);
    return read_member_entries(in, type, &set.seq_set, OBJ_BIOSEQSET, &set);
  }
};
constexpr SetMembers set_members;

void register_set(void* set) { SeqMgrAdd(OBJ_BIOSEQSET, set); }
void forget_set(void* set) {
  if (SeqMgrDelete(OBJ_BIOSEQSET, set)) return;
  post_error("zorvobj", SEV_ERROR, 0, 0, "BioseqSetFree: pointer not registered");
}

bool register_entry(void* record) {
  auto* entry = static_cast<SeqEntry*>(record);
  // This runs when the entry is complete, because the manager is told of the wrapped sequence or
  // set together with the node that wraps it.
  SeqMgrSeqEntry(entry_item_type(entry), entry->data.pointer_value, entry);
  return true;
}

}  // namespace

// A level of -32768 counts as absent, so a level of 0 stays a real value. class_ has its
// underscore because class is a C++ keyword.
DESCRIBE_WITH(BioseqSet, "Bioseq-set", on_made(register_set).on_freeing(forget_set), FIELD(id),
              FIELD(coll), FIELD(level).absent_as(-32768), FIELD(class_).called("class"),
              FIELD(release), FIELD(date), FIELD_AS(descr, descriptor_list),
              FIELD_AS(seq_set, set_members), FIELD_AS(annot, annotation_list))
DESCRIBE_WITH(
    SeqEntry, "Seq-entry", chosen_by(offsetof(SeqEntry, choice)).on_complete(register_entry),
    ALTERNATIVE(seq, by_functions<Bioseq, BioseqAsnRead, BioseqAsnWrite, BioseqFree>),
    ALTERNATIVE(set, by_functions<BioseqSet, BioseqSetAsnRead, BioseqSetAsnWrite, BioseqSetFree>))
NEW_FUNCTION(SeqEntry)
SeqEntry* SeqEntryFree(SeqEntry* entry) {
  kSeqEntry.free_one(entry);
  return nullptr;
}
SeqEntry* SeqEntryAsnRead(AsnIo* in, AsnType* type) {
  const ReadingRecord reading;
  return static_cast<SeqEntry*>(kSeqEntry.read_new(in, type));
}
bool SeqEntryAsnWrite(const SeqEntry* entry, AsnIo* out, AsnType* type) {
  return kSeqEntry.write_one(entry, out, type);
}

NEW_FUNCTION(BioseqSet)
BioseqSet* BioseqSetFree(BioseqSet* set) {
  kBioseqSet.free_one(set);
  return nullptr;
}

// Empties a set without freeing the record itself: level, class_, index and entry keep their
// values. Each freed field is overwritten at once, so that a later BioseqSetFree does not meet the
// old pointer.
BioseqSet* BioseqSetFreeComponents(BioseqSet* set, bool parts) {
  if (!set) return nullptr;
  set->id = ObjectIdFree(set->id);
  set->coll = DbtagFree(set->coll);
  set->release = static_cast<char*>(Qel_MemFree(set->release));
  set->date = DateFree(set->date);
  set->descr = SeqDescrFree(set->descr);
  if (parts) {
    kSeqEntry.free_list(set->seq_set);
    set->seq_set = nullptr;
  } else {
    // The entry nodes stay linked and only their contents go. A nested set is emptied with parts
    // false again, so the whole tree keeps its shape.
    for (SeqEntry& member : each(set->seq_set)) SeqEntryFreeComponents(&member);
  }
  annotation_list.free(&set->annot);
  set->annot = nullptr;
  return set;
}

SeqEntry* SeqEntryFreeComponents(SeqEntry* entry) {
  if (!entry) return nullptr;
  if (entry->choice == ENTRY_SEQ) {
    BioseqFreeComponents(record_of<Bioseq>(entry));
  } else if (entry->choice == ENTRY_SET) {
    BioseqSetFreeComponents(record_of<BioseqSet>(entry), false);
  }
  return entry;
}

// Any choice but ENTRY_SEQ counts as a set, an unset one too. The entry must not be null.
uint16_t entry_item_type(const SeqEntry* entry) {
  return entry->choice == ENTRY_SEQ ? OBJ_BIOSEQ : OBJ_BIOSEQSET;
}

bool read_member_entries(AsnIo* in, AsnType* type, SeqEntry** members, uint16_t parent_type,
                         void* parent) {
  return AsnReadList(in, nullptr, type, [&](AsnType* element) {
    // The link is filled before the test, so on a failure the chain still ends in null and the
    // entries read earlier stay reachable for the caller.
    SeqEntry* entry = *members = SeqEntryAsnRead(in, element);
    if (!entry) return false;
    ObjMgrConnect(entry_item_type(entry), entry->data.pointer_value, parent_type, parent);
    members = &entry->next;
    return true;
  });
}

BioseqSet* BioseqSetAsnRead(AsnIo* in, AsnType* type) {
  const ReadingRecord reading;
  if (auto* selection = in ? option_of<SetSelection>(in, kSetOptions, kFindOne) : nullptr) {
    return read_selected_set(in, type, *selection);
  }
  return static_cast<BioseqSet*>(kBioseqSet.read_new(in, type));
}
bool BioseqSetAsnWrite(const BioseqSet* set, AsnIo* out, AsnType* type) {
  return kBioseqSet.write_one(set, out, type);
}

// ---- Labels

namespace {

// How well a sequence names its set: by accession, by text identifier, as a nucleotide, by length.
auto rank_as_name(const Bioseq& bsp) {
  bool has_accession = false;
  bool has_text_id = false;
  for (const SeqId& id : each(bsp.id)) {
    switch (id.choice) {
      case SEQID_MARDECK:
      case SEQID_EMBL:
      case SEQID_OTHER:
      case SEQID_DDBJ:
      case SEQID_TPV:
      case SEQID_TPE:
      case SEQID_TPD:
      case SEQID_HARNIX:
        has_text_id = true;
        // These hold a TextSeqId as well, so their accession is tested with the next group.
        [[fallthrough]];
      case SEQID_PIR:
      case SEQID_SWISSPROT:
      case SEQID_PRF:
        if (record_of<TextSeqId>(&id)->accession) has_accession = true;
        break;
      default:
        break;
    }
  }
  // Tuples compare from the left: a protein of 100 residues with an accession ranks above a
  // nucleotide sequence of 5000 without one, and length decides only when the rest is equal.
  return std::tuple(has_accession, has_text_id, is_nucleotide(bsp.mol), bsp.length);
}

// The best so far is carried into nested sets, so sequences at all depths compete together. On
// equal rank the earlier one stays, as the test is a strict greater-than.
const Bioseq* best_name(const BioseqSet& set, const Bioseq* best = nullptr) {
  for (const SeqEntry& member : each(set.seq_set)) {
    if (!member.data.pointer_value) continue;
    if (member.choice == ENTRY_SET) {
      best = best_name(*record_of<BioseqSet>(&member), best);
    } else if (const auto* bsp = record_of<Bioseq>(&member);
               !best || rank_as_name(*bsp) > rank_as_name(*best)) {
      best = bsp;
    }
  }
  return best;
}

}  // namespace

int16_t BioseqSetLabel(const BioseqSet* set, char* buffer, int16_t length, uint8_t kind) {
  if (!set || length < 1) return 0;
  const char* type = kind == 1 ? nullptr : AsnEnumStr("Bioseq-set.class", set->class_);
  return write_label(buffer, length, type, kind != 0, [set](LabelWriter& label) {
    const Bioseq* bsp = best_name(*set);
    if (!bsp) return label.add("(No Bioseqs)");
    char ids[40];
    // The identifier is limited to these 40 bytes, however long the caller's buffer is.
    SeqIdWrite(bsp->id, ids, SEQID_TEXT_FASTA_LONG, sizeof ids);
    label.add(ids);
  });
}

int16_t SeqEntryLabel(const SeqEntry* entry, char* buffer, int16_t length, uint8_t kind) {
  if (!entry) return 0;
  return entry->choice == ENTRY_SEQ
             ? BioseqLabel(record_of<Bioseq>(entry), buffer, length, kind)
             : BioseqSetLabel(record_of<BioseqSet>(entry), buffer, length, kind);
}

}  // namespace quorl
