// The one order in which all items of an entity are walked and numbered.
#pragma once

#include <cstdint>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/entry.h"
#include "objects/exchange/submission.h"
#include "objects/features/feature.h"
#include "objects/graph.h"
#include "objects/location.h"
#include "objects/registry_hooks.h"
#include "objects/sequence.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

// list, single and entry fill in where the item stands; visit then sets id and depth and clears
// the link of the top item.
struct WalkedItem {
  uint16_t type;  // OBJ_...
  void* item;
  uint16_t parent_type;  // 0 at the top
  void* parent;
  void** link;             // that points to the item; null at the top
  void* previous;          // of the same list; for sequences and sets, their entry
  uint16_t previous_type;  // 0 where there is no list
  SeqEntry* entry;         // that wraps a sequence or set
  uint32_t id;             // number within its type, from 1
  int32_t depth;           // 0 at the top
};

// end stops the walk, pass_over goes on with the next item in the list, and enter goes through the
// contents first.
enum class Walk { end, pass_over, enter };

// Can an item of the wanted type be found below one of this type? Sequences, sets and submissions
// are walked in any case.
constexpr bool leads_to(uint16_t type, uint16_t wanted) {
  switch (type) {
    case OBJ_SEQANNOT:
      // The range test depends on the numeric order of the OBJ_ constants: any type numbered
      // between these two counts as held by an annotation.
      return (wanted >= OBJ_ANNOTDESC && wanted <= OBJ_SEQGRAPH) || wanted == OBJ_PUB_SET ||
             wanted == OBJ_SEQFEAT_CIT;
    case OBJ_SEQFEAT:
    case OBJ_BIOSEQ_MAPFEAT:
      return wanted == OBJ_PUB_SET || wanted == OBJ_SEQFEAT_CIT;
    case OBJ_PUB_SET:
      // The members are walked as OBJ_PUB when the set is the top, and as OBJ_SEQFEAT_CIT when it
      // belongs to a feature.
      return wanted == OBJ_PUB || wanted == OBJ_SEQFEAT_CIT;
    case OBJ_SEQHIST:
    case OBJ_SEQHIST_ALIGN:
      // A history alignment can hold others, and those are walked as OBJ_SEQALIGN.
      return wanted == OBJ_SEQHIST_ALIGN || wanted == OBJ_SEQALIGN;
    case OBJ_SUBMIT_BLOCK:
      return wanted == OBJ_SEQSUB_CONTACT || wanted == OBJ_SEQSUB_CIT;
    default:
      return false;
  }
}

// The locations that a sequence is made of when it is segmented, or refers to others; null for
// other kinds.
inline SeqLoc** segment_list(Bioseq* sequence) {
  SeqLoc* segments = sequence_segments(sequence);
  if (!segments) return nullptr;
  // A reference is one location, which may itself be a list.
  const bool holds_list =
      sequence->repr == REPR_REF && segments->choice != SEQLOC_FEAT && !IS_one_loc(segments, false);
  // This is the address of the field and not the first location, so that the first one too has a
  // link pointing to it. For a reference whose one location holds a list, the locations inside are
  // walked and the holder is not.
  return reinterpret_cast<SeqLoc**>(holds_list ? &segments->data.pointer_value
                                               : &sequence->seq_ext);
}

// Visitor has:
//   bool wants_list(uint16_t type);        false: such lists are neither visited nor numbered
//   Walk visit(const WalkedItem&);         pass_over leaves out what the item holds
//   void enter_member(SeqEntry*);          around each entry of a set or submission
//   void leave_member(SeqEntry*);
//   bool leave_sequence(Bioseq*);          behind all that a sequence holds; false ends the walk
template <class Visitor>
class ItemWalk {
 public:
  // The visitor is held by reference and must outlive the walk.
  explicit ItemWalk(Visitor& visitor) : visitor_(visitor) {}

  // False when the visitor has ended the walk. A type that is no item has nothing to walk.
  bool walk(uint16_t type, void* top);
  // Has to name the same types as the switch in walk, which does nothing for others and still
  // gives true.
  static bool can_walk(uint16_t type);
  // Can be called for annotations whose parent isn't walked itself. Numbers run on over several
  // calls on the same object.
  bool annotations(SeqAnnot** head, uint16_t parent_type, void* parent);
  // Walks just the publications of a feature; the feature itself is neither visited nor numbered.
  bool citations(SeqFeat* feature) {
    return publication_set(&feature->cit, {OBJ_SEQFEAT, feature}, OBJ_SEQFEAT_CIT);
  }

 private:
  struct Parent {
    uint16_t type;
    void* item;
  };

  // Every item passes through here, and numbers are given out nowhere else. What a visitor passes
  // over isn't counted: if it skips an annotation with three features, the first feature of the
  // next annotation gets number 1, not 4. Numbers from two walks agree just when nothing of that
  // type was left out in one of them alone.
  template <class Inside>
  bool visit(WalkedItem item, Inside inside) {
    // The top's link points to the walker's own field and not into a record, so changing it would
    // have no effect on the data.
    if (item.link == &top_) item.link = nullptr;
    item.id = ++counts_[item.type];
    item.depth = depth_;
    const Walk next = visitor_.visit(item);
    if (next != Walk::enter) return next == Walk::pass_over;
    ++depth_;
    const bool go_on = inside();
    --depth_;
    return go_on;
  }

  // Leaving out a list also leaves out everything below it: without OBJ_SEQANNOT no annotation's
  // features are reached, even if OBJ_SEQFEAT is wanted.
  template <class Node, class Inside>
  bool list(uint16_t type, Node** head, Parent parent, Inside inside) {
    if (!visitor_.wants_list(type)) return true;
    Node* previous = nullptr;
    // The link is read again after the visit to find the next node, so a visitor that takes the
    // node out of the list must end the walk.
    for (Node** link = head; *link; link = &(*link)->next) {
      Node* node = *link;
      const WalkedItem item{.type = type,
                            .item = node,
                            .parent_type = parent.type,
                            .parent = parent.item,
                            .link = reinterpret_cast<void**>(link),
                            .previous = previous,
                            .previous_type = type,
                            .entry = nullptr,
                            .id = 0,
                            .depth = 0};
      if (!visit(item, [&] { return inside(node); })) return false;
      previous = node;
    }
    return true;
  }
  template <class Node>
  bool list(uint16_t type, Node** head, Parent parent) {
    return list(type, head, parent, [](Node*) { return true; });
  }

  // An item that stands alone in a field of its parent.
  template <class Record, class Inside>
  bool single(uint16_t type, Record** field, Parent parent, Inside inside) {
    // An empty field counts as walked. wants_list isn't asked here, so a caller that needs it must
    // ask first.
    if (!*field) return true;
    const WalkedItem item{.type = type,
                          .item = *field,
                          .parent_type = parent.type,
                          .parent = parent.item,
                          .link = reinterpret_cast<void**>(field),
                          .previous = nullptr,
                          .previous_type = 0,
                          .entry = nullptr,
                          .id = 0,
                          .depth = 0};
    return visit(item, inside);
  }

  bool entries(SeqEntry** head, Parent parent) {
    SeqEntry* previous = nullptr;
    for (SeqEntry** link = head; *link; link = &(*link)->next) {
      // An entry without a record still gets both calls. When the walk ends inside a member,
      // leave_member isn't called for it.
      visitor_.enter_member(*link);
      if (!entry(link, previous, parent)) return false;
      visitor_.leave_member(*link);
      previous = *link;
    }
    return true;
  }
  bool entry(SeqEntry** link, SeqEntry* previous, Parent parent);
  bool inside_sequence(Bioseq* sequence);
  bool inside_set(BioseqSet* set);
  bool inside_submission(SeqSubmit* submission);
  bool inside_submit_block(SubmitBlock* block);
  bool features(uint16_t type, SeqFeat** head, Parent parent) {
    return list(type, head, parent, [&](SeqFeat* feature) {
      return publication_set(&feature->cit, {type, feature}, OBJ_SEQFEAT_CIT);
    });
  }
  // The set is a holder whose data field points to the list of members. It is an item of its own,
  // one level above them.
  bool publication_set(PubSet** set, Parent parent, uint16_t member_type) {
    return single(OBJ_PUB_SET, set, parent, [&] {
      return list(member_type, held_list<Pub>(*set), {OBJ_PUB_SET, *set});
    });
  }
  // A discontinuous alignment keeps a list of further alignments in segs. A history alignment with
  // two parts gives one OBJ_SEQHIST_ALIGN, then two OBJ_SEQALIGN with it as their parent, and the
  // parts may be divided again.
  bool alignments(uint16_t type, SeqAlign** head, Parent parent) {
    return list(type, head, parent, [&](SeqAlign* alignment) {
      return alignment->segtype != SEGS_DISC ||
             alignments(OBJ_SEQALIGN, field_of<SeqAlign>(alignment->segs), {type, alignment});
    });
  }

  // Untyped fields that hold a list.
  template <class Node>
  static Node** field_of(void*& field) {
    // Takes the field by reference so that the link given to visitors is the one in the record,
    // not a copy of it.
    return reinterpret_cast<Node**>(&field);
  }
  template <class Node>
  static Node** held_list(ValNode* holder) {
    return field_of<Node>(holder->data.pointer_value);
  }

  Visitor& visitor_;
  // The last number given out for each type. It is never set back, so numbering afresh takes a new
  // ItemWalk.
  uint32_t counts_[OBJ_MAX] = {};
  int32_t depth_ = 0;
  // Holds the pointer to the top, so that the top can be walked through a link like other items;
  // visit knows it by this address.
  void* top_ = nullptr;
};

template <class Visitor>
bool ItemWalk<Visitor>::can_walk(uint16_t type) {
  switch (type) {
    case OBJ_SEQENTRY:
    case OBJ_BIOSEQ:
    case OBJ_BIOSEQSET:
    case OBJ_SEQDESC:
    case OBJ_SEQANNOT:
    case OBJ_ANNOTDESC:
    case OBJ_SEQFEAT:
    case OBJ_SEQALIGN:
    case OBJ_SEQGRAPH:
    case OBJ_SEQSUB:
    case OBJ_SUBMIT_BLOCK:
    case OBJ_SEQSUB_CONTACT:
    case OBJ_SEQHIST:
    case OBJ_SEQHIST_ALIGN:
    case OBJ_PUB:
    case OBJ_SEQSUB_CIT:
    case OBJ_PUB_SET:
    case OBJ_SEQID:
      return true;
    default:
      return false;
  }
}

template <class Visitor>
bool ItemWalk<Visitor>::walk(uint16_t type, void* top) {
  if (!top) return true;
  top_ = top;
  const Parent none{0, nullptr};
  switch (type) {
    // Just this entry is walked, not those that follow it in its list.
    case OBJ_SEQENTRY:
      return entry(field_of<SeqEntry>(top_), nullptr, none);
    case OBJ_BIOSEQ:
    case OBJ_BIOSEQSET: {
      // A bare sequence or set is given an entry for the time of the walk. The visitor sees it as
      // the item's entry and must not keep it beyond this call.
      SeqEntry wrapper{};
      wrapper.choice = type == OBJ_BIOSEQ ? ENTRY_SEQ : ENTRY_SET;
      wrapper.data.pointer_value = top;
      top_ = &wrapper;
      return entry(field_of<SeqEntry>(top_), nullptr, none);
    }
    // Here, and for the other types that go through list, the records that follow the top are
    // walked too, also with depth 0 and no parent. They do have a link, as it lies in the record
    // before them.
    case OBJ_SEQANNOT:
      return annotations(field_of<SeqAnnot>(top_), 0, nullptr);
    case OBJ_SEQFEAT:
      return features(type, field_of<SeqFeat>(top_), none);
    case OBJ_SEQALIGN:
    case OBJ_SEQHIST_ALIGN:
      return alignments(type, field_of<SeqAlign>(top_), none);
    case OBJ_SEQGRAPH:
      return list(type, field_of<SeqGraph>(top_), none);
    case OBJ_SEQSUB:
      return single(type, field_of<SeqSubmit>(top_), none,
                    [&] { return inside_submission(static_cast<SeqSubmit*>(top)); });
    case OBJ_SUBMIT_BLOCK:
      return single(type, field_of<SubmitBlock>(top_), none,
                    [&] { return inside_submit_block(static_cast<SubmitBlock*>(top)); });
    case OBJ_SEQHIST:
      return single(type, field_of<SeqHist>(top_), none, [&] {
        // A visitor that ends the walk among these alignments still gets true from walk.
        alignments(OBJ_SEQHIST_ALIGN, &static_cast<SeqHist*>(top)->assembly, {type, top});
        return true;
      });
    case OBJ_PUB_SET:
      return publication_set(field_of<PubSet>(top_), none, OBJ_PUB);
    case OBJ_SEQSUB_CONTACT:
    case OBJ_SEQSUB_CIT:
      return single(type, &top_, none, [] { return true; });
    case OBJ_SEQDESC:
    case OBJ_ANNOTDESC:
    case OBJ_PUB:
    case OBJ_SEQID:
      return list(type, field_of<ValNode>(top_), none);
    default:
      return true;
  }
}

template <class Visitor>
bool ItemWalk<Visitor>::entry(SeqEntry** link, SeqEntry* previous, Parent parent) {
  SeqEntry* entry = *link;
  void* record = entry->data.pointer_value;
  // An entry that holds no record is neither visited nor numbered.
  if (!record) return true;
  const bool is_sequence = entry->choice == ENTRY_SEQ;
  // The item is the sequence or set, while link and previous refer to entries; that is why
  // previous_type is OBJ_SEQENTRY. An entry never gets a number of its own.
  const WalkedItem item{.type = is_sequence ? OBJ_BIOSEQ : OBJ_BIOSEQSET,
                        .item = record,
                        .parent_type = parent.type,
                        .parent = parent.item,
                        .link = reinterpret_cast<void**>(link),
                        .previous = previous,
                        .previous_type = OBJ_SEQENTRY,
                        .entry = entry,
                        .id = 0,
                        .depth = 0};
  return visit(item, [&] {
    return is_sequence ? inside_sequence(static_cast<Bioseq*>(record))
                       : inside_set(static_cast<BioseqSet*>(record));
  });
}

// The order here settles the numbers. The parts of a divided history alignment, for example, take
// their OBJ_SEQALIGN numbers before the alignments in the annotations do. leave_sequence comes
// last, and is not called when the sequence was passed over or the walk ended within it.
template <class Visitor>
bool ItemWalk<Visitor>::inside_sequence(Bioseq* sequence) {
  const Parent self{OBJ_BIOSEQ, sequence};
  bool go_on = true;
  // At most one of these applies, as all three kinds are kept in seq_ext.
  if (sequence_map(sequence)) {
    go_on = features(OBJ_BIOSEQ_MAPFEAT, field_of<SeqFeat>(sequence->seq_ext), self);
  } else if (sequence_delta_parts(sequence)) {
    go_on = list(OBJ_BIOSEQ_DELTA, field_of<DeltaSeq>(sequence->seq_ext), self);
  } else if (SeqLoc** segments = segment_list(sequence)) {
    go_on = list(OBJ_BIOSEQ_SEG, segments, self);
  }
  return go_on &&
         single(OBJ_SEQHIST, &sequence->hist, self,
                [&] {
                  // Who has seen enough of a history's alignments still wants the rest.
                  alignments(OBJ_SEQHIST_ALIGN, &sequence->hist->assembly,
                             {OBJ_SEQHIST, sequence->hist});
                  return true;
                }) &&
         list(OBJ_SEQDESC, &sequence->descr, self) &&
         annotations(&sequence->annot, OBJ_BIOSEQ, sequence) && visitor_.leave_sequence(sequence);
}

// The set's own descriptors and annotations come before its members. If it has two features and
// its first sequence has one, that one is number 3.
template <class Visitor>
bool ItemWalk<Visitor>::inside_set(BioseqSet* set) {
  const Parent self{OBJ_BIOSEQSET, set};
  return list(OBJ_SEQDESC, &set->descr, self) && annotations(&set->annot, OBJ_BIOSEQSET, set) &&
         entries(&set->seq_set, self);
}

template <class Visitor>
bool ItemWalk<Visitor>::annotations(SeqAnnot** head, uint16_t parent_type, void* parent) {
  return list(OBJ_SEQANNOT, head, {parent_type, parent}, [&](SeqAnnot* annotation) {
    const Parent self{OBJ_SEQANNOT, annotation};
    if (!list(OBJ_ANNOTDESC, &annotation->desc, self)) return false;
    // The type tells what the untyped data field holds. For other kinds just the annotation and
    // its descriptors are walked.
    switch (annotation->type) {
      case ANNOT_FTABLE:
        return features(OBJ_SEQFEAT, field_of<SeqFeat>(annotation->data), self);
      case ANNOT_ALIGN:
        return alignments(OBJ_SEQALIGN, field_of<SeqAlign>(annotation->data), self);
      case ANNOT_GRAPH:
        return list(OBJ_SEQGRAPH, field_of<SeqGraph>(annotation->data), self);
      default:
        return true;
    }
  });
}

template <class Visitor>
bool ItemWalk<Visitor>::inside_submission(SeqSubmit* submission) {
  const Parent self{OBJ_SEQSUB, submission};
  const bool go_on = single(OBJ_SUBMIT_BLOCK, &submission->sub, self,
                            [&] { return inside_submit_block(submission->sub); });
  // A submission without a block goes on to its data; this stops just when the visitor has ended
  // the walk.
  if (!go_on) return false;
  switch (submission->datatype) {
    case SUBMIT_ENTRIES:
      return entries(field_of<SeqEntry>(submission->data), self);
    case SUBMIT_ANNOTS:
      return annotations(field_of<SeqAnnot>(submission->data), OBJ_SEQSUB, submission);
    case SUBMIT_DELETIONS:
      return list(OBJ_SEQID, field_of<SeqId>(submission->data), self);
    default:
      return true;
  }
}

// single doesn't ask whether a type is wanted, so it is asked here for both fields; an unwanted
// one is then neither visited nor counted.
template <class Visitor>
bool ItemWalk<Visitor>::inside_submit_block(SubmitBlock* block) {
  const Parent self{OBJ_SUBMIT_BLOCK, block};
  const auto nothing = [] { return true; };
  return (!visitor_.wants_list(OBJ_SEQSUB_CONTACT) ||
          single(OBJ_SEQSUB_CONTACT, &block->contact, self, nothing)) &&
         (!visitor_.wants_list(OBJ_SEQSUB_CIT) ||
          single(OBJ_SEQSUB_CIT, &block->cit, self, nothing));
}

}  // namespace quorl
