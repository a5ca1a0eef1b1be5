/*
 * Reads single facts from a sequence or a tree of entries, and converts between residue offsets
 * and the numbers shown for them. The descriptor getters share next_descriptor, which resumes
 * behind the caller's last answer, so a caller loops by passing each answer back in. Searches for
 * a first match go through FindSE, a depth-first walk that ends at the first hit, while
 * SeqEntryList and BioseqList call back and thread a running number through the recursion.
 * BioseqGetNumbering picks a numbering, which NumberingValue and NumberingOffset apply in opposite
 * directions. The pointers returned lead to existing records, not to copies.
 */
#include "seqaccess/records/bioseq_access.h"

#include <cmath>

#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// With `current` given, its own next link is followed and `list` is ignored, so `current` must
// still be linked in its list.
SeqDescr* next_descriptor(const SeqDescr* list, int16_t kind, const SeqDescr* current) {
  for (const SeqDescr& descriptor : each(current ? current->next : list)) {
    if (kind == 0 || descriptor.choice == kind) return const_cast<SeqDescr*>(&descriptor);
  }
  return nullptr;
}

char* text_of(const SeqDescr* title) { return title ? record_of<char>(title) : nullptr; }

// The entry of the first sequence in the tree that passes the test.
template <class Test>
SeqEntry* FindSE(SeqEntry* entry, Test test) {
  // The test is passed by value and so copied at each level of the recursion. A test with state
  // must hold it by reference, as the counter of FindNthBioseq does.
  if (!entry || !entry->data.pointer_value) return nullptr;
  if (entry->choice == ENTRY_SEQ) return test(*record_of<Bioseq>(entry)) ? entry : nullptr;
  for (SeqEntry& member : each(record_of<BioseqSet>(entry)->seq_set)) {
    if (SeqEntry* found = FindSE(&member, test)) return found;
  }
  return nullptr;
}

template <class Test>
Bioseq* find_sequence(SeqEntry* entry, Test test) {
  const SeqEntry* found = FindSE(entry, test);
  return found ? record_of<Bioseq>(found) : nullptr;
}

// Counts the segments, or only the gaps, that the sequence is built of.
int32_t count_segments(const Bioseq* sequence, int32_t* lengths, bool gaps) {
  const EntityScope own(sequence);
  int32_t count = 0;
  switch (sequence->repr) {
    case REPR_SEG:
    case REPR_REF:
      for (const SeqLoc& part : each(sequence_segments(sequence))) {
        // The count goes in and comes back advanced, so it is also the next free index in
        // `lengths` across all parts.
        count = SeqLocGetSegLens(&part, lengths, count, gaps);
      }
      return count;
    case REPR_DELTA:
      for (const DeltaSeq& piece : each(sequence_delta_parts(sequence))) {
        if (piece.choice == DELTA_LOC) {
          count = SeqLocGetSegLens(record_of<SeqLoc>(&piece), lengths, count, gaps);
        } else if (!gaps) {
          // A literal is one segment of its own length, and does not count when only gaps are
          // asked for.
          if (lengths) lengths[count] = record_of<SeqLit>(&piece)->length;
          ++count;
        }
      }
      return count;
    default:
      // Any other representation is one undivided segment without gaps.
      if (gaps) return 0;
      if (lengths) lengths[0] = sequence->length;
      return 1;
  }
}

// Overwrites an earlier hit, so the last match of a walk stays. Without a match `data` is left
// alone, so the caller must set its pointer to null before the walk.
void keep_if(SeqEntry* entry, void* data, bool wanted(uint8_t)) {
  if (entry->choice != ENTRY_SEQ) return;
  auto* sequence = record_of<Bioseq>(entry);
  if (wanted(sequence->mol)) *static_cast<Bioseq**>(data) = sequence;
}

}  // namespace

uint8_t Bioseq_repr(const Bioseq* sequence) { return sequence->repr; }

int32_t BioseqGetLen(const Bioseq* sequence) { return sequence ? sequence->length : -1; }

// Only raw and constant sequences count as having residues of their own; for the others the stored
// type is not looked at.
uint8_t BioseqGetCode(const Bioseq* sequence) {
  const bool own = sequence && (sequence->repr == REPR_RAW || sequence->repr == REPR_CONST);
  return own ? sequence->seq_data_type : 0;
}

SeqDescr* BioseqGetSeqDescr(const Bioseq* sequence, int16_t kind, const SeqDescr* current) {
  return sequence ? next_descriptor(sequence->descr, kind, current) : nullptr;
}

char* BioseqGetTitle(const Bioseq* sequence) {
  return text_of(BioseqGetSeqDescr(sequence, DESCR_TITLE, nullptr));
}

// A numbering descriptor of the sequence wins, then the first publication descriptor that brings a
// numbering, then the shared default. Descriptors of the sets around the sequence are not
// consulted.
Numbering* BioseqGetNumbering(const Bioseq* sequence) {
  if (!sequence) return nullptr;
  if (const SeqDescr* own = BioseqGetSeqDescr(sequence, DESCR_NUM, nullptr)) {
    return record_of<Numbering>(own);
  }
  for (const SeqDescr& descriptor : each(sequence->descr)) {
    if (descriptor.choice != DESCR_PUB) continue;
    if (Numbering* published = record_of<Pubdesc>(&descriptor)->num) return published;
  }
  return NumberingDefaultGet();
}

// The size of the array is not checked. A caller can pass null first to learn the count, then call
// again with an array of that size.
int32_t BioseqGetSegLens(const Bioseq* sequence, int32_t* lengths) {
  return sequence ? count_segments(sequence, lengths, false) : -1;
}

int32_t BioseqGetGaps(const Bioseq* sequence) {
  return sequence ? count_segments(sequence, nullptr, true) : -1;
}

bool BioseqMatch(const Bioseq* sequence, const SeqId* id) {
  return sequence && SeqIdIn(id, sequence->id);
}

// The result is the number for whatever comes next. From 0, a set of two sequences is visited as 0
// and its members as 1 and 2, and 3 comes back. With a null `visit` the entries are just counted.
int32_t SeqEntryList(SeqEntry* entry, void* data, SeqEntryFunc visit, int32_t index,
                     int16_t indent) {
  if (!entry) return index;
  if (visit) visit(entry, data, index, indent);
  ++index;
  if (entry->choice == ENTRY_SET) {
    for (SeqEntry& member : each(record_of<BioseqSet>(entry)->seq_set)) {
      index = SeqEntryList(&member, data, visit, index, int16_t(indent + 1));
    }
  }
  return index;
}

// Sets take no number but still deepen the indent: from 0, a set of two sequences visits them as 0
// and 1, both at indent + 1, and gives 2.
int32_t BioseqList(SeqEntry* entry, void* data, SeqEntryFunc visit, int32_t index, int16_t indent) {
  if (!entry) return index;
  if (entry->choice == ENTRY_SEQ) {
    if (visit) visit(entry, data, index, indent);
    return index + 1;
  }
  // Such a set holds the pieces of another sequence; listing them too would count the same
  // residues twice.
  if (Bioseq_set_class(entry) == SETCLASS_PARTS) return index;
  for (SeqEntry& member : each(record_of<BioseqSet>(entry)->seq_set)) {
    index = BioseqList(&member, data, visit, index, int16_t(indent + 1));
  }
  return index;
}

// Looks at the entry's own list, neither at its members nor at the sets around it.
// BioseqContextGetSeqDescr climbs outward with it.
SeqDescr* SeqEntryGetSeqDescr(const SeqEntry* entry, int16_t kind, const SeqDescr* current) {
  if (!entry) return nullptr;
  const SeqDescr* list = entry->choice == ENTRY_SEQ ? record_of<Bioseq>(entry)->descr
                                                    : record_of<BioseqSet>(entry)->descr;
  return next_descriptor(list, kind, current);
}

char* SeqEntryGetTitle(const SeqEntry* entry) {
  return text_of(SeqEntryGetSeqDescr(entry, DESCR_TITLE, nullptr));
}

// Null and a set entry without data also give 0, so callers can compare the class without checks
// of their own.
uint8_t Bioseq_set_class(const SeqEntry* entry) {
  const bool is_set = entry && entry->choice == ENTRY_SET && entry->data.pointer_value;
  return is_set ? record_of<BioseqSet>(entry)->class_ : 0;
}

Bioseq* BioseqFindInSeqEntry(const SeqId* id, SeqEntry* entry) {
  return find_sequence(entry, [id](const Bioseq& sequence) { return BioseqMatch(&sequence, id); });
}

Bioseq* FindNucBioseq(SeqEntry* entry) {
  return find_sequence(entry, [](const Bioseq& sequence) { return is_nucleotide(sequence.mol); });
}

Bioseq* find_big_bioseq(SeqEntry* entry) {
  Bioseq* longest = nullptr;
  walk_entry(
      entry, [](BioseqSet&) {},
      [&](Bioseq& sequence) {
        // The strict comparison keeps the first of several equally long sequences.
        if (!longest || sequence.length > longest->length) longest = &sequence;
      });
  return longest;
}

SeqEntry* FindNthBioseq(SeqEntry* entry, int32_t n) {
  // The sequence that brings the counter to 0 is the answer: n = 2 passes the first sequence at 1
  // and stops at the second.
  return FindSE(entry, [&n](const Bioseq&) { return --n == 0; });
}

void FindNuc(SeqEntry* entry, void* data, int32_t, int16_t) {
  keep_if(entry, data, [](uint8_t molecule) { return is_nucleotide(molecule); });
}

void FindProt(SeqEntry* entry, void* data, int32_t, int16_t) {
  keep_if(entry, data, [](uint8_t molecule) { return molecule == MOL_AA; });
}

bool SeqEntryContainsSeqIdOfMolType(SeqEntry* entry, const SeqId* id, bool nucleotide) {
  return FindSE(entry, [&](const Bioseq& sequence) {
    return is_nucleotide(sequence.mol) != nucleotide && (!id || SeqIdMatch(sequence.id, id));
  });
}

int16_t MolTypeForKX(SeqEntry* entry, int32_t kx) {
  // An identifier on the stack is enough, as the search just compares it.
  SeqId id{};
  id.choice = SEQID_KX;
  id.data.int_value = kx;
  const Bioseq* sequence = BioseqFindInSeqEntry(&id, entry);
  return !sequence ? 0 : is_nucleotide(sequence->mol) ? 2 : 1;
}

// Numbering without a zero steps over it: the numbers on its far side are one further away.

int32_t NumberingOffset(const Numbering* numbering, const DataValue* value) {
  if (!numbering || !value) return -1;
  switch (numbering->choice) {
    case NUMBERING_CONT: {
      auto* cont = record_of<NumCont>(numbering);
      const int32_t number = value->int_value, first = cont->refnum;
      if (cont->ascending) {
        // From -2 without a zero the numbers run -2, -1, 1, so 1 lies at offset 1 + 2 - 1 = 2. The
        // step is taken only when the two numbers lie on opposite sides of the missing zero.
        return number - first - (first < 0 && !cont->has_zero && number > 0);
      }
      // Downward from 2 the numbers run 2, 1, -1, so -1 lies at offset 2 + 1 - 1 = 2.
      return first - number - (first > 0 && !cont->has_zero && number < 0);
    }
    case NUMBERING_ENUM: {
      auto* names = record_of<NumEnum>(numbering);
      // If a name occurs twice, the offset of the first one is given.
      for (int32_t i = 0; i < names->num; ++i) {
        if (!Qel_StringCmp(names->names[i], static_cast<char*>(value->pointer_value))) return i;
      }
      return -1;
    }
    case NUMBERING_REAL: {
      auto* real = record_of<NumReal>(numbering);
      const double offset = (value->real_value - real->b) / real->a;
      const double whole = std::trunc(offset);
      // Written as a negation so that NaN fails as well, as from 0 / 0 when `a` is 0. The limit
      // also leaves room for the 1 that rounding may add below.
      if (!(std::abs(whole) < INT32_MAX)) return -1;
      // Rounds a positive offset to the nearest whole one: 2.4 gives 2 and 2.5 gives 3.
      return int32_t(whole) + (offset - whole >= 0.5);
    }
    default:
      post_error("SeqAccess", SEV_ERROR, 0, 0, "Num-ref not supported yet");
      return -1;
  }
}

// The result tells which member of `value` was filled; for NUMBERING_BAD and NUMBERING_NO_VALUE it
// is left untouched.
int16_t NumberingValue(const Numbering* numbering, int32_t offset, DataValue* value) {
  if (!numbering || !value) return NUMBERING_BAD;
  switch (numbering->choice) {
    case NUMBERING_CONT: {
      auto* cont = record_of<NumCont>(numbering);
      const int32_t first = cont->refnum;
      const int32_t number = cont->ascending ? offset + first : first - offset;
      if (cont->ascending) {
        // Reverses the step of NumberingOffset: from -2, offset 2 comes to 0, which this numbering
        // lacks, so it becomes 1.
        value->int_value = number + (first < 0 && !cont->has_zero && number >= 0);
      } else {
        // Downward from 2, offset 2 comes to 0 and becomes -1.
        value->int_value = number - (first > 0 && !cont->has_zero && number < 1);
      }
      return NUMBERING_INTEGER;
    }
    case NUMBERING_ENUM: {
      auto* names = record_of<NumEnum>(numbering);
      if (offset < 0 || offset >= names->num) return NUMBERING_NO_VALUE;
      value->pointer_value = names->names[offset];
      return NUMBERING_NAME;
    }
    case NUMBERING_REAL: {
      auto* real = record_of<NumReal>(numbering);
      // With a = 0.5 and b = 10, offset 4 is shown as 12, and NumberingOffset leads from 12 back
      // to 4.
      value->real_value = real->a * offset + real->b;
      return NUMBERING_REAL_VALUE;
    }
    default:
      post_error("SeqAccess", SEV_ERROR, 0, 0, "Num-ref not supported yet");
      return NUMBERING_NO_VALUE;
  }
}

// A null identifier, or one for which BioseqFind gives no sequence, is not refused but numbered by
// the default.
int16_t NumberingValueBySeqId(const SeqId* id, int32_t offset, DataValue* value) {
  const Bioseq* sequence = id ? BioseqFind(id) : nullptr;
  return NumberingValue(sequence ? BioseqGetNumbering(sequence) : NumberingDefaultGet(), offset,
                        value);
}

// Both objects are static and shared by all callers, so a change made through the result would
// change the default everywhere.
Numbering* NumberingDefaultGet() {
  static NumCont from_one{.refnum = 1, .has_zero = false, .ascending = true};
  static Numbering numbering{.choice = NUMBERING_CONT,
                             .extended = 0,
                             .data = {.pointer_value = &from_one},
                             .next = nullptr};
  return &numbering;
}

}  // namespace quorl
