/*
 * Walks the nested structures below a location, alignment, user object or publication and hands
 * each item found to a visitor. The exported counting functions pass such a walk to count_items,
 * which wraps the caller's callback in a visitor that counts. The walks recurse with that same
 * visitor by reference, so one count covers all levels. FindUopByTag uses the user object walk
 * directly, with a visitor that compares instead of counting. A null root gives a count of zero or
 * a null result.
 */
#include "objects/content_visitors.h"

#include "objects/alignment.h"
#include "objects/citation/bibliography.h"
#include "objects/citation/publication.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "objects/location.h"
#include "objects/spliced_alignment.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// ---- Identifiers

template <class Visit>
void visit_id(SeqId* id, Visit& visit) {
  // Visits this one node and not what is chained to it; visit_ids is the one that follows the
  // chain.
  if (id) visit(*id);
}
template <class Visit>
void visit_ids(SeqId* ids, Visit& visit) {
  for (SeqId& id : each(ids)) visit(id);
}
template <class Record, class Visit>
void visit_id_of(Record* record, Visit& visit) {
  // Fits records with a member `id`. A null record is passed over, as when a bond has just one of
  // its two points.
  if (record) visit_id(record->id, visit);
}

template <class Visit>
void visit_ids_of(SeqLoc* location, Visit& visit) {
  // A null location is taken as choice 0 and treated like a kind without identifiers.
  switch (location ? location->choice : 0) {
    case SEQLOC_EMPTY:
    case SEQLOC_WHOLE:
      visit_id(record_of<SeqId>(location), visit);
      break;
    case SEQLOC_INT:
      visit_id_of(record_of<SeqInt>(location), visit);
      break;
    case SEQLOC_PNT:
      visit_id_of(record_of<SeqPnt>(location), visit);
      break;
    case SEQLOC_PACKED_PNT:
      visit_id_of(record_of<PackSeqPnt>(location), visit);
      break;
    case SEQLOC_PACKED_INT:
    case SEQLOC_MIX:
    case SEQLOC_EQUIV:
      // The data of these three kinds is itself a chain of locations, so each part is walked in
      // turn. A mix of two intervals and a bond with both points makes 2 + 2 = 4 visits if all
      // have an identifier.
      for (SeqLoc& part : each(record_of<SeqLoc>(location))) visit_ids_of(&part, visit);
      break;
    case SEQLOC_BOND:
      if (auto* bond = record_of<SeqBond>(location)) {
        visit_id_of(bond->a, visit);
        visit_id_of(bond->b, visit);
      }
      break;
    default:
      break;
  }
}

template <class Visit>
void visit_ids_of(SeqAlign* alignment, Visit& visit) {
  void* segments = alignment ? alignment->segs : nullptr;
  if (!segments) return;
  switch (alignment->segtype) {
    case SEGS_DENDIAG:
      for (DenseDiag& diagonal : each(static_cast<DenseDiag*>(segments))) {
        visit_ids(diagonal.id, visit);
      }
      break;
    case SEGS_DENSEG:
      visit_ids(static_cast<DenseSeg*>(segments)->ids, visit);
      break;
    case SEGS_STD:
      for (StdSeg& segment : each(static_cast<StdSeg*>(segments))) {
        visit_ids(segment.ids, visit);
        // A standard segment can name a sequence twice, in its own identifiers and in the location
        // of a row, and both nodes are visited. Two identifiers and two interval rows make four
        // visits: nothing is merged, so the count is of nodes, not of distinct sequences.
        for (SeqLoc& row : each(segment.loc)) visit_ids_of(&row, visit);
      }
      break;
    case SEGS_PACKED:
      visit_ids(static_cast<PackSeg*>(segments)->ids, visit);
      break;
    case SEGS_DISC:
      for (SeqAlign& member : each(static_cast<SeqAlign*>(segments))) visit_ids_of(&member, visit);
      break;
    case SEGS_SPLICED: {
      auto* spliced = static_cast<SplicedSeg*>(segments);
      visit_id(spliced->product_id, visit);
      visit_id(spliced->genomic_id, visit);
      // Exons may carry identifiers besides those of the whole alignment. With both set above and
      // three exons that have just a product of their own, there are 2 + 3 = 5 visits.
      for (SplicedExon& exon : each(spliced->exons)) {
        visit_id(exon.product_id, visit);
        visit_id(exon.genomic_id, visit);
      }
      break;
    }
    case SEGS_SPARSE: {
      auto* sparse = static_cast<SparseSeg*>(segments);
      visit_id(sparse->master_id, visit);
      for (SparseAlign& row : each(sparse->rows)) {
        visit_id(row.first_id, visit);
        visit_id(row.second_id, visit);
      }
      break;
    }
    default:
      break;
  }
}

// ---- User objects

template <class Visit>
void visit_user_objects(UserObject* objects, Visit& visit);

template <class Visit>
void visit_objects_in_fields(UserField* fields, Visit& visit) {
  for (UserField& field : each(fields)) {
    // The pointer may be used only after `choice` has shown that the field holds objects or
    // fields, since other kinds keep other data in the same union.
    void* held = field.data.pointer_value;
    if (field.choice == USERFIELD_OBJECT || field.choice == USERFIELD_OBJECTS) {
      visit_user_objects(static_cast<UserObject*>(held), visit);
    } else if (field.choice == USERFIELD_FIELDS) {
      visit_objects_in_fields(static_cast<UserField*>(held), visit);
    }
  }
}

template <class Visit>
void visit_user_objects(UserObject* objects, Visit& visit) {
  for (UserObject& object : each(objects)) {
    // An object comes before what its fields hold, and those before the next object in the chain.
    // FindUopByTag's notion of the first match rests on this order.
    visit(object);
    visit_objects_in_fields(object.data, visit);
  }
}

// ---- Authors

template <class Visit>
void visit_authors(const Pub* publications, Visit& visit) {
  for (const Pub& publication : each(publications)) {
    // The data of an equivalent set is a chain of publications, so it is walked like the outer
    // one.
    if (publication.choice == PUB_EQUIV) {
      visit_authors(record_of<Pub>(&publication), visit);
      continue;
    }
    const AuthList* authors = authors_of(publication);
    // In a standard list alone are the nodes read as Author records; with another choice the cast
    // below would be wrong.
    if (!authors || authors->choice != AUTHLIST_STD) continue;
    for (const ValNode& node : each(authors->names)) {
      const auto* author = record_of<Author>(&node);
      const PersonId* name = author ? author->name : nullptr;
      // The choice has to be checked before the cast, as `data` is a NameStd just for this kind of
      // person.
      if (name && name->choice == PERSON_NAME && name->data) {
        visit(*static_cast<NameStd*>(name->data));
      }
    }
  }
}

// Calls walk(visit) with a visitor that counts the items and passes them on.
template <class Item, class Walk>
int32_t count_items(void* data, void (*callback)(Item*, void*), Walk walk) {
  int32_t count = 0;
  // The walks take the visitor by reference and must go on doing so: a copy made during recursion
  // would still count here, but a visitor with state of its own would lose it.
  auto visit = [&](Item& item) {
    ++count;
    if (callback) callback(&item, data);
  };
  walk(visit);
  return count;
}

}  // namespace

int32_t VisitSeqIdsInSeqLoc(SeqLoc* location, void* data, void (*visit)(SeqId*, void*)) {
  return count_items(data, visit, [&](auto& each_id) { visit_ids_of(location, each_id); });
}

int32_t VisitSeqIdsInSeqAlign(SeqAlign* alignment, void* data, void (*visit)(SeqId*, void*)) {
  return count_items(data, visit, [&](auto& each_id) { visit_ids_of(alignment, each_id); });
}

int32_t VisitUserObjectsInUop(UserObject* object, void* data, void (*visit)(UserObject*, void*)) {
  return count_items(data, visit,
                     [&](auto& each_object) { visit_user_objects(object, each_object); });
}

int32_t VisitUserFieldsInUop(UserObject* object, void* data, void (*visit)(UserField*, void*)) {
  // Goes through the object's own list of fields without descending. A field that holds three
  // others counts as one, and chained objects are left out.
  return count_items(data, visit, [&](auto& each_field) {
    for (UserField& field : each(object ? object->data : nullptr)) each_field(field);
  });
}

UserObject* FindUopByTag(UserObject* object, const char* type) {
  if (Qel_StringHasNoText(type)) return nullptr;
  UserObject* found = nullptr;
  auto compare = [&](UserObject& other) {
    // The walk can't be stopped early, so `!found` keeps a later match from replacing the first.
    if (!found && other.type && Qel_StringCmp(other.type->str, type) == 0) found = &other;
  };
  visit_user_objects(object, compare);
  return found;
}

int32_t VisitAuthorsInPub(Pubdesc* publication, void* data, void (*visit)(NameStd*, void*)) {
  return count_items(data, visit, [&](auto& each_name) {
    if (publication) visit_authors(publication->pub, each_name);
  });
}

}  // namespace quorl
