/*
 * Reads from a stream only what surrounds one wanted sequence. SeqEntryAsnGet puts two selections
 * on the stream, one for sets and one for sequences; nested sets find the first and come back here
 * through read_selected_set. Each SelectedSet then reads its members, watches the shared state,
 * and either stays or gives way to the member it took, passing on its descriptors and annotations.
 * At the end a leftover wrapping set is removed, and features of other sequences are freed unless
 * the whole entry was asked for.
 */
#include "objects/entry_selection.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "objects/annotation.h"
#include "objects/codec/codec.h"
#include "objects/codec/selection.h"
#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/location.h"
#include "objects/outside.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "runtime/asn/value_lists.h"
#include "runtime/lists/free_where.h"
#include "runtime/memory.h"
#include "runtime/record.h"

namespace quorl {

AsnModule* AllObjLoad() { return SeqSetAsnLoad() ? AsnAllModPtr() : nullptr; }

namespace {

// The class of the sets that a retcode asks for.
uint8_t wanted_class(int16_t retcode) {
  switch (retcode) {
    case GET_SEGMENTED_SET:
      return SETCLASS_SEGSET;
    case GET_NUC_PROT_SET:
      return SETCLASS_NUC_PROT;
    case GET_PUB_SET:
      return SETCLASS_PUB_SET;
    default:
      return SETCLASS_NOT_SET;
  }
}

void append(SeqAnnot** chain, SeqAnnot* more) {
  while (*chain) chain = &(*chain)->next;
  *chain = more;
}

// Reads one set, and decides at its end what of it is worth keeping.
class SelectedSet {
 public:
  SelectedSet(AsnIo* in, SetSelection& selection)
      : in_(in),
        selection_(selection),
        single_(selection.retcode == GET_BIOSEQ),
        was_in_set_(selection.in_set) {}

  BioseqSet* read(AsnType* type) {
    if (!type) type = AsnReadId(in_, entry_unit.modules, kBioseqSet.own_type());
    if (!type) return nullptr;
    set_ = BioseqSetNew();
    if (read_members(type)) return keep_what_is_wanted();
    in_->failed = true;
    return BioseqSetFree(set_);
  }

 private:
  bool read_members(AsnType* type) {
    if (AsnReadVal(in_, type, nullptr) <= 0) return false;
    while (AsnType* element = AsnReadId(in_, entry_unit.modules, type)) {
      if (element == type) return AsnReadVal(in_, type, nullptr) > 0;
      // Tag numbers index the member table, so the order of the fields in the description of
      // BioseqSet must follow the module.
      const Member& member = kBioseqSet.members()[static_cast<size_t>(element->tag_number)];
      const bool good =
          member.offset == offsetof(BioseqSet, seq_set) ? read_entries(element)
          : member.offset == offsetof(BioseqSet, annot) && single_ && !taken_
              ? AsnSkipValue(in_, element)
              : member.codec->read(reinterpret_cast<char*>(set_) + member.offset, in_, element);
      if (!good) return false;
      // Zero is ruled out first, because wanted_class gives zero for codes without a class of
      // their own. Nested sets see in_set only if the class comes before the entries in the
      // stream.
      if (!single_ && set_->class_ && set_->class_ == wanted_class(selection_.retcode)) {
        is_wanted_ = selection_.in_set = true;
      }
    }
    return false;
  }

  // Entries that hold nothing wanted come back null and are left out.
  bool read_entries(AsnType* type) {
    SeqEntry** tail = &set_->seq_set;
    return AsnReadList(in_, nullptr, type, [&](AsnType* element) {
      if (taken_) return AsnSkipValue(in_, element);
      SeqEntry* entry = SeqEntryAsnRead(in_, element);
      if (!entry) return true;
      ObjMgrConnect(entry_item_type(entry), entry->data.pointer_value, OBJ_BIOSEQSET, set_);
      if (is_taken()) {
        // The entries kept so far are dropped and the taken one becomes the only member. tail is
        // not moved, as later entries are skipped and nothing is linked through it again.
        kSeqEntry.free_list(set_->seq_set);
        set_->seq_set = taken_ = entry;
      } else {
        *tail = entry;
        tail = &entry->next;
      }
      return true;
    });
  }

  bool found() const {
    const auto* sequence = option_of<SequenceSelection>(in_, kSequenceOptions, kFindOne);
    return sequence && sequence->found;
  }

  // Is the entry that was just read all that is wanted of this set?
  bool is_taken() {
    // For a single sequence, an entry that comes back at all is the one. Otherwise kSetChosen says
    // that a nested set has settled the matter.
    if (single_ || selection_.state == kSetChosen) return true;
    const bool innermost =
        selection_.retcode == GET_SEGMENTED_SET || selection_.retcode == GET_NUC_PROT_SET;
    // Example for GET_NUC_PROT_SET: inside such a set in_set is true, so no member is taken; the
    // set marks itself kSetChosen at its end, and the set around it then takes it. With no such
    // set around, the entry with the sequence is taken at once.
    if (!innermost || selection_.in_set || !found()) return false;
    selection_.state = kSetChosen;
    return true;
  }

  BioseqSet* keep_what_is_wanted() {
    if (!taken_ && single_) return BioseqSetFree(set_);
    // The flag is shared by all sets on the stream, so it is put back before a sibling set is
    // read.
    selection_.in_set = was_in_set_;
    if (!taken_) {
      if (found()) selection_.state = is_wanted_ ? kSetChosen : kFoundInOtherSet;
    } else if (is_wanted_ && selection_.state != kSetChosen) {
      selection_.state = kSetChosen;
    } else if (taken_->choice == ENTRY_SET) {
      return fold_into_member();
    }
    return set_;
  }

  // The set that was taken replaces this one, with what this one says.
  BioseqSet* fold_into_member() {
    auto* inner = record_of<BioseqSet>(taken_);
    ObjMgrConnect(OBJ_BIOSEQSET, inner, 0, nullptr);
    // Only the node goes; SeqEntryFree would free the inner set too.
    Qel_MemFree(taken_);
    // The list still points to that node, so it is cleared before BioseqSetFree walks it.
    set_->seq_set = nullptr;
    append(&inner->annot, std::exchange(set_->annot, nullptr));
    SeqDescrPack(&inner->descr, &set_->descr);
    BioseqSetFree(set_);
    return inner;
  }

  AsnIo* in_;
  SetSelection& selection_;
  const bool single_;
  const bool was_in_set_;
  bool is_wanted_ = false;
  BioseqSet* set_ = nullptr;
  SeqEntry* taken_ = nullptr;
};

// The only sequence of a set takes its place, with what the set says.
void unwrap(SeqEntry* entry) {
  auto* set = record_of<BioseqSet>(entry);
  SeqEntry* member = set->seq_set;
  if (!member || member->choice != ENTRY_SEQ) return;
  auto* sequence = record_of<Bioseq>(member);
  ObjMgrConnect(OBJ_BIOSEQ, sequence, 0, nullptr);
  set->seq_set = member->next;
  Qel_MemFree(member);
  SeqDescrPack(&sequence->descr, &set->descr);
  append(&sequence->annot, std::exchange(set->annot, nullptr));
  BioseqSetFree(set);
  entry->choice = ENTRY_SEQ;
  entry->data.pointer_value = sequence;
  // The entry was registered while it still held the set, so the manager must learn its new
  // content.
  SeqMgrSeqEntry(OBJ_BIOSEQ, sequence, entry);
}

}  // namespace

BioseqSet* read_selected_set(AsnIo* in, AsnType* type, SetSelection& selection) {
  return entry_unit.load() ? SelectedSet(in, selection).read(type) : nullptr;
}

SeqEntry* SeqEntryAsnGet(AsnIo* in, AsnType* type, SeqId* wanted, int16_t retcode) {
  if (!in || !wanted || retcode < GET_WHOLE_ENTRY || retcode > GET_PUB_SET) return nullptr;
  // Both selections live on this stack frame, so their options come off the stream right after the
  // read, before any return.
  SetSelection set{.wanted = wanted, .retcode = retcode, .in_set = false, .state = kSearching};
  SequenceSelection sequence{.wanted = wanted, .found = false, .skip_rest = retcode == GET_BIOSEQ};
  AsnIoOptionNew(in, kSetOptions, kFindOne, {&set}, nullptr);
  AsnIoOptionNew(in, kSequenceOptions, kFindOne, {&sequence}, nullptr);
  const bool had_failed = in->failed;
  const ReadingRecord reading;
  SeqEntry* entry = SeqEntryAsnRead(in, type);
  AsnIoOptionFree(in, kSetOptions, kFindOne);
  AsnIoOptionFree(in, kSequenceOptions, kFindOne);
  if (!entry) return nullptr;
  in->failed = had_failed;  // sequences that were not wanted have marked the stream
  if (!sequence.found) return SeqEntryFree(entry);

  if (entry->choice == ENTRY_SET) {
    const uint8_t set_class = record_of<BioseqSet>(entry)->class_;
    // A set of another class is mere wrapping. With A{B{sequence}} and GET_BIOSEQ, B keeps the
    // sequence, A folds into B, and unwrap puts the sequence in B's place.
    if (retcode == GET_BIOSEQ || (retcode == GET_SEGMENTED_SET && set_class != SETCLASS_SEGSET) ||
        (retcode == GET_NUC_PROT_SET && set_class != SETCLASS_NUC_PROT)) {
      unwrap(entry);
    }
  }
  // Annotations taken over from outer sets may concern sequences that were left out; a whole entry
  // leaves none out.
  if (retcode != GET_WHOLE_ENTRY) SeqEntryClearFeatures(entry);
  return entry;
}

void SeqDescrPack(SeqDescr** head, SeqDescr** more) {
  if (!head || !more) return;
  bool has_title = false;
  SeqDescr** tail = head;
  for (; *tail; tail = &(*tail)->next) has_title |= (*tail)->choice == DESCR_TITLE;
  for (SeqDescr& descriptor : each(std::exchange(*more, nullptr))) {
    descriptor.next = nullptr;
    // has_title speaks only of the head as it was: head [title] and more [title, org] give [title,
    // org], while a head without a title receives all of more.
    if (has_title && descriptor.choice == DESCR_TITLE) {
      SeqDescFree(&descriptor);
    } else {
      *tail = &descriptor;
      tail = &descriptor.next;
    }
  }
}

// ---- Features of other sequences

void SeqEntryClearFeatures(SeqEntry* entry) {
  std::vector<SeqLoc> sequences;  // whole, by each of their identifiers
  walk_entry(
      entry, [](BioseqSet&) {},
      [&](Bioseq& sequence) {
        for (SeqId& id : each(sequence.id)) {
          // The identifiers are borrowed from the entry, not copied, so they must outlive this
          // list.
          sequences.push_back(
              {.choice = SEQLOC_WHOLE, .extended = 0, .data = {&id}, .next = nullptr});
        }
      });
  const auto concerns_entry = [&](const SeqLoc* location) {
    return location && std::ranges::any_of(sequences, [location](const SeqLoc& sequence) {
             return SeqLocCompare(location, &sequence) != 0;
           });
  };

  // A match by product is enough: a coding feature stays with an entry that holds only its
  // protein.
  const auto is_foreign = [&](const SeqFeat& feature) {
    return !concerns_entry(feature.location) && !concerns_entry(feature.product);
  };
  const auto loses_all = [&](SeqAnnot& annot) {
    if (annot.type != ANNOT_FTABLE) return false;
    auto* features = static_cast<SeqFeat*>(annot.data);
    free_where(&features, is_foreign, SeqFeatFree);
    annot.data = features;
    // A table that was empty from the start is removed too; other kinds of annotation never are.
    return !features;
  };
  const auto clear = [&](auto& record) { free_where(&record.annot, loses_all, SeqAnnotFree); };
  walk_entry(entry, clear, clear);
}

}  // namespace quorl
