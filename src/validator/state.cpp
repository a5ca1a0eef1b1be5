/*
 * Turns the finding of a check into a message about the object at hand. ValidErr drops what is
 * below the cutoff, counts the rest and formats the text; then it either hands the message in
 * parts to the caller's function, or appends a description of the object and posts it to the error
 * log. The object comes from the ObjectAtHand part of the state, which LookAt changes for a time
 * and then puts back. Locations that are to show accessions are rewritten on copies, so that
 * printing a message leaves the record as it was.
 */
#include "validator/state.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <initializer_list>
#include <string_view>
#include <utility>

#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/features/feature_label.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/label.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entries.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/text/word_automaton.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {
namespace {

using OwnedLocation = Owned<SeqLoc, SeqLocFree>;

constexpr size_t kLongestPost = 1022;  // with the description of the object
constexpr size_t kLongestLocation = 800;
// Is passed to the label functions as an int16_t, so it can't go above 32767.
constexpr int16_t kLabelSize = 3000;

// A label that a function of the data model writes into a buffer.
template <class Write>
std::string label_by(Write write) {
  char buffer[kLabelSize];
  // Gives an empty text when the writer puts nothing into the buffer.
  buffer[0] = '\0';
  write(buffer, int16_t(sizeof buffer));
  return buffer;
}

std::string sequence_label(const Bioseq* sequence, bool by_accession) {
  return label_by([&](char* buffer, int16_t size) {
    return by_accession ? WorstBioseqLabel(sequence, buffer, size, 1)
                        : BioseqLabel(sequence, buffer, size, 2);
  });
}
std::string set_label(const BioseqSet* set, uint8_t kind) {
  return label_by(
      [&](char* buffer, int16_t size) { return BioseqSetLabel(set, buffer, size, kind); });
}
std::string feature_label(const SeqFeat* feature) {
  return label_by(
      [&](char* buffer, int16_t size) { return FeatDefLabel(feature, buffer, size, 2); });
}
std::string descriptor_label(const SeqDescr* descriptor) {
  return label_by(
      [&](char* buffer, int16_t size) { return SeqDescLabel(descriptor, buffer, size, 2); });
}

std::string by_accession(const SeqLoc* location) {
  // ChangeSeqLocToBestID writes into its argument, so it gets a copy; the record's own identifiers
  // must not change because a message is printed.
  const OwnedLocation copy(AsnIoMemCopy<SeqLoc>(location, SeqLocAsnRead, SeqLocAsnWrite));
  ChangeSeqLocToBestID(copy.get());
  return printed_location(copy.get());
}

std::string accession_of(const Bioseq* sequence) {
  if (!sequence) return "";
  const SeqId* id = SeqIdFindWorst(sequence->id);
  if (!id) return "";
  char buffer[64];
  SeqIdWrite(id, buffer, SEQID_TEXT_REPORT, sizeof buffer);
  return buffer;
}

Bioseq* first_sequence(const BioseqSet* set) {
  SeqEntry* entry = set && set->entry ? FindNthBioseq(set->entry, 1) : nullptr;
  return entry ? record_of<Bioseq>(entry) : nullptr;
}

// The first there is of feature, descriptor, sequence and set decides. A descriptor is traced to
// its parent through its index, and a set is represented by the first sequence inside it. The
// result is empty when no sequence is found, which hand_over passes on as null.
std::string accession_of(const ObjectAtHand& object) {
  if (const SeqFeat* feature = object.currentFeature) {
    return accession_of(BioseqFindFromSeqLoc(feature->location));
  }
  if (object.currentDescriptor) {
    const IndexBlock* index = index_of(object.currentDescriptor);
    if (!index) return "";
    if (index->parent_type == OBJ_BIOSEQ) {
      return accession_of(static_cast<Bioseq*>(index->parent));
    }
    return accession_of(first_sequence(set_around(*index)));
  }
  return accession_of(object.currentBioseq ? object.currentBioseq
                                           : first_sequence(object.currentSet));
}

// Adds pieces to a post as far as there is room. One that doesn't fit is marked at its end.
void add(std::string* post, std::initializer_list<std::string_view> pieces) {
  for (const std::string_view piece : pieces) {
    // std::min keeps the subtraction from wrapping when the message alone is longer than
    // kLongestPost; such a message stays whole and gets no description. At a size of 1020, a piece
    // of 10 has room for 2 characters, and the second becomes '>'.
    const size_t room = kLongestPost - std::min(kLongestPost, post->size());
    post->append(piece.substr(0, room));
    if (room > 0 && piece.size() > room) post->back() = '>';
  }
}

void add_description(std::string* post, const ValidStruct& state) {
  const bool accessions = state.useAccessionLabels;
  if (const SeqFeat* feature = state.currentFeature) {
    const auto print = accessions ? by_accession : printed_location;
    // The views point into temporary strings, which live until the end of this statement; the list
    // can't be stored and used later.
    add(post, {" FEATURE: ", feature_label(feature)});
    if (feature->location) add(post, {" [", print(feature->location), "]"});
    // With accessions the printed location already names the sequence by its accession, so its
    // label is left out.
    const Bioseq* sequence = accessions ? nullptr : BioseqFindFromSeqLoc(feature->location);
    if (sequence) add(post, {" [", sequence_label(sequence, false), "]"});
    if (feature->product) add(post, {" -> [", print(feature->product), "]"});
    return;
  }
  if (state.currentDescriptor) {
    add(post, {" DESCRIPTOR: ", descriptor_label(state.currentDescriptor)});
  }
  if (state.currentBioseq) {
    add(post, {" BIOSEQ: ", sequence_label(state.currentBioseq, accessions)});
  } else if (state.currentSet) {
    add(post, {" BIOSEQ-SET: ", set_label(state.currentSet, accessions ? 1 : 2)});
  }
}

// A general identifier gives "db:tag" and a local one the bare tag; a tag without a string gives
// its number, as in "db:12". Without either choice the text is empty.
std::string feature_id_text(const SeqFeat& feature) {
  const ObjectId* tag = nullptr;
  std::string text;
  if (feature.id.choice == FEATID_GENERAL) {
    const auto* general = record_of<Dbtag>(feature.id);
    if (general && general->db) text = std::string(general->db) + ":";
    tag = general ? general->tag : nullptr;
  } else if (feature.id.choice == FEATID_LOCAL) {
    tag = record_of<ObjectId>(feature.id);
  }
  if (!tag) return text;
  return text + (tag->str ? tag->str : std::to_string(tag->id));
}

// The strings declared here own what ValidMessage points at, so they have to live until the
// callback returns. Empty parts become null, but a feature's feature_id and the label of an object
// are passed even when empty. Locations show accessions here whatever the options say.
void hand_over(const ValidStruct& state, int severity, ErrorKind kind, const std::string& text) {
  const bool accessions = state.useAccessionLabels || state.callbackAccessionLabels;
  std::string label, context, feature_id, location, product;
  const char* type = nullptr;
  if (const SeqFeat* feature = state.currentFeature) {
    type = "FEATURE";
    label = feature_label(feature);
    feature_id = feature_id_text(*feature);
    if (feature->location) location = "[" + by_accession(feature->location) + "]";
    if (feature->product) product = "[" + by_accession(feature->product) + "]";
    const Bioseq* sequence = BioseqFindFromSeqLoc(feature->location);
    if (sequence) context = "[" + sequence_label(sequence, false) + "]";
  } else if (state.currentDescriptor) {
    type = "DESCRIPTOR";
    label = descriptor_label(state.currentDescriptor);
    if (state.currentBioseq) {
      context = "BIOSEQ: " + sequence_label(state.currentBioseq, accessions);
    } else if (state.currentSet) {
      context = "BIOSEQ-SET: " + set_label(state.currentSet, accessions ? 1 : 2);
    }
  } else if (state.currentBioseq) {
    type = "BIOSEQ";
    label = sequence_label(state.currentBioseq, state.callbackAccessionLabels);
  } else if (state.currentSet) {
    type = "BIOSEQ-SET";
    label = set_label(state.currentSet, 2);
  }
  const auto or_null = [](const std::string& part) {
    return part.empty() ? nullptr : part.c_str();
  };
  const std::string accession = accession_of(state);
  state.messageCallback({.severity = severity,
                         .kind = kind,
                         .item = state.item,
                         .accession = or_null(accession),
                         .feature_id = state.currentFeature ? feature_id.c_str() : nullptr,
                         .text = text.c_str(),
                         .object_type = type,
                         .label = type ? label.c_str() : nullptr,
                         .context = or_null(context),
                         .location = or_null(location),
                         .product = or_null(product)},
                        state.callbackUserData);
}

template <class Record>
ItemNumber number_of(const Record* record) {
  return record
             ? ItemNumber{record->index.entity_id, record->index.item_type, record->index.item_id}
             : ItemNumber{};
}

}  // namespace

ValidStruct* ValidStructNew() { return new ValidStruct; }

void ValidStructClear(ValidStruct* state) {
  // Assigns the ValidEntryState part alone, so where a field is declared decides whether it is
  // forgotten with the entry. The options and automata of ValidStruct itself stay.
  if (state) static_cast<ValidEntryState&>(*state) = ValidEntryState();
}

// The state owns both automata, but not callbackUserData. Returning null lets a caller clear its
// pointer in the same statement.
ValidStruct* ValidStructFree(ValidStruct* state) {
  if (!state) return nullptr;
  TextFsaFree(state->sourceQualFsa);
  TextFsaFree(state->sgmlFsa);
  delete state;
  return nullptr;
}

void ValidErr(ValidStruct* state, int severity, ErrorKind kind, const char* format, ...) {
  // The cutoff is held against the severity as given, before clamping, and a finding below it
  // isn't counted either.
  if (!state || severity < state->reportCutoff) return;
  // Keeps the index below within errorCounts, whose last element is that of SEV_FATAL.
  severity = std::clamp<int>(severity, SEV_NONE, SEV_FATAL);
  ++state->errorCounts[severity];

  va_list arguments, again;
  va_start(arguments, format);
  // The first vsnprintf only measures, but uses up its argument list, so the second needs a copy.
  // The size of the second includes the terminating zero, which lands on the string's own. A
  // negative result, from a failed format, becomes an empty text.
  va_copy(again, arguments);
  std::string text(size_t(std::max(0, std::vsnprintf(nullptr, 0, format, arguments))), '\0');
  std::vsnprintf(text.data(), text.size() + 1, format, again);
  va_end(again);
  va_end(arguments);

  // The caller's function takes the place of the log. It gets the text without a description, as
  // the object's parts are passed by themselves.
  if (state->messageCallback) {
    hand_over(*state, severity, kind, text);
    return;
  }
  if (state->accessionOnlyMessages) {
    text = accession_of(*state);
  } else {
    add_description(&text, *state);
  }
  const ItemNumber& item = state->item;
  const ErrorSource source("valid", int16_t(item.entity_id), int16_t(item.item_id), item.item_type);
  // The text may hold a percent sign from the record, so it is passed as an argument and not as
  // the format.
  post_error(source, severity, kind.category, kind.subcode, "%s", text.c_str());
}

// The delegated constructor saves the old object before this body changes the state. Sequence and
// set stay at hand; only feature, descriptor and item are replaced.
LookAt::LookAt(ValidStruct* state, SeqFeat* feature) : LookAt(state) {
  state->currentFeature = feature;
  state->currentDescriptor = nullptr;
  state->item = item_number_of(feature);
}

LookAt::LookAt(ValidStruct* state, SeqDescr* descriptor, Bioseq* sequence)
    : LookAt(state, {nullptr, sequence, nullptr, descriptor, item_number_of(descriptor)}) {}

LookAt::LookAt(ValidStruct* state, const SeqDescr* item) : LookAt(state) {
  // A descriptor without an index leaves the number that was there, where item_number_of would
  // give zeros.
  if (index_of(item)) state->item = item_number_of(item);
}

ItemNumber item_number_of(const SeqFeat* feature) { return number_of(feature); }
ItemNumber item_number_of(const Bioseq* sequence) { return number_of(sequence); }
ItemNumber item_number_of(const BioseqSet* set) { return number_of(set); }
ItemNumber item_number_of(const SeqDescr* descriptor) {
  const IndexBlock* index = index_of(descriptor);
  return index ? ItemNumber{index->entity_id, index->item_type, index->item_id} : ItemNumber{};
}

// Swaps the contents and not the node, so pointers to id and its place in a list stay good. The
// copy takes over the old contents and frees them. worst belongs to the sequence, so it has to be
// duplicated first.
SeqId* ChangeSeqIdToBestID(SeqId* id) {
  const Bioseq* sequence = BioseqFindCore(id);
  const SeqId* worst = sequence ? SeqIdFindWorst(sequence->id) : nullptr;
  if (!worst) return nullptr;
  SeqId* copy = SeqIdDup(worst);
  std::swap(id->choice, copy->choice);
  std::swap(id->data, copy->data);
  SeqIdFree(copy);
  return SeqIdStripLocus(id);
}

// Goes along the chain of locations and calls itself for the kinds that hold a chain of their own,
// so a mix of intervals is changed down to the identifiers of its parts.
void ChangeSeqLocToBestID(SeqLoc* location) {
  const auto point = [](const SeqPnt* at) {
    if (at) ChangeSeqIdToBestID(at->id);
  };
  for (SeqLoc& part : each(location)) {
    if (!part.data.pointer_value) continue;
    switch (part.choice) {
      case SEQLOC_EMPTY:
      case SEQLOC_WHOLE:
        ChangeSeqIdToBestID(record_of<SeqId>(&part));
        break;
      case SEQLOC_INT:
        ChangeSeqIdToBestID(record_of<SeqInt>(&part)->id);
        break;
      case SEQLOC_PNT:
        point(record_of<SeqPnt>(&part));
        break;
      case SEQLOC_PACKED_PNT:
        ChangeSeqIdToBestID(record_of<PackSeqPnt>(&part)->id);
        break;
      case SEQLOC_BOND:
        point(record_of<SeqBond>(&part)->a);
        point(record_of<SeqBond>(&part)->b);
        break;
      case SEQLOC_PACKED_INT:
      case SEQLOC_MIX:
      case SEQLOC_EQUIV:
        ChangeSeqLocToBestID(record_of<SeqLoc>(&part));
        break;
      default:
        break;
    }
  }
}

// For mode 2 the identifier and ": " come first, and BioseqLabel then fills the room that is left.
// The locus is stripped from a duplicate, so the sequence keeps its identifier whole.
int16_t WorstBioseqLabel(const Bioseq* sequence, char* buffer, int16_t size, uint8_t mode) {
  if (!sequence || !buffer || size < 1) return 0;
  LabelWriter label(buffer, size);
  if (mode != 0) {
    char text[40] = "";
    if (const SeqId* worst = SeqIdFindWorst(sequence->id)) {
      const Owned<SeqId, SeqIdFree> id(SeqIdStripLocus(SeqIdDup(worst)));
      SeqIdWrite(id.get(), text, SEQID_TEXT_FASTA_SHORT, sizeof text);
    }
    label.add(text);
    if (mode != 1) label.add(": ");
  }
  if (mode != 1) {
    // The data model's own label is the identifier, ": " and the same text.
    label.add_by([&](char* at, int16_t room) { return BioseqLabel(sequence, at, room, 0); });
  }
  return label.written();
}

std::string printed_location(const SeqLoc* location) {
  std::string text = location_text(location);
  // A text of 900 characters becomes its first 797 and "...", 800 in all; one of exactly 800 stays
  // whole.
  if (text.size() > kLongestLocation) text = text.substr(0, kLongestLocation - 3) + "...";
  return text;
}

}  // namespace quorl
