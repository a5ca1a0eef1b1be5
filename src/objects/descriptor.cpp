/*
 * Describes sequence descriptors and some of the records they hold, manages chains of them, and
 * writes their labels. A descriptor is a list node whose `choice` tells what its data is; the
 * codecs and the label code both cast by it, so the two have to agree. Both SeqDescrAsnWrite and
 * SeqDescrExtraCheck lead to SeqDescrAsnWriteExtra, which can add descriptors attached to the
 * stream as an option. SeqDescLabel picks the name of the kind and leaves the rest to
 * SeqDescLabelContent.
 */
#include "objects/descriptor.h"

#include <cstring>
#include <utility>

#include "objects/alignment.h"
#include "objects/citation/publication.h"
#include "objects/citation/publication_label.h"
#include "objects/codec/codec.h"
#include "objects/codec/descriptor_node.h"
#include "objects/codec/selection.h"
#include "objects/database_blocks.h"
#include "objects/general.h"
#include "objects/index_block.h"
#include "objects/label.h"
#include "objects/organism.h"
#include "runtime/asn/type_path.h"
#include "runtime/asn/value_lists.h"
#include "runtime/errors/progress_monitor.h"
#include "runtime/memory.h"
#include "runtime/record.h"

namespace quorl {

namespace {

constexpr Unit& unit = sequence_unit;

// A numbering by reference has no record: its type is part of the choice, its data the alignment.
class NumberingReference final : public Like<one<kSeqAlign>> {
 public:
  // `field` is the address of the numbering's `data`, from which owner() finds the record around
  // it, because the result goes partly into `choice`. The loop ends well when the type of the
  // whole structure comes back, which marks its end; a null element means failure.
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    Numbering* numbering = owner(field);
    numbering->choice = NUMBERING_REF_NOT_SET;
    if (AsnReadVal(in, type, nullptr) <= 0) return false;
    while (AsnType* element = AsnReadId(in, nullptr, type)) {
      if (element == type) return AsnReadVal(in, type, nullptr) > 0;
      if (element->tag_number == 0) {
        uint8_t by;
        if (!number<uint8_t>.read(&by, in, element)) return false;
        // A value of 1 selects sources and any other but 0 selects alignments. With 0 the choice
        // stays at "not set", as it does when the element is missing.
        if (by) numbering->choice = by == 1 ? NUMBERING_REF_SOURCES : NUMBERING_REF_ALIGNS;
      } else if (!one<kSeqAlign>.read(field, in, element)) {
        return false;
      }
    }
    return false;
  }
  // Turns the choice back into the number that read() takes: 0 when not set, 1 for sources, and 2
  // for alignments as long as NUMBERING_REF_ALIGNS is one above NUMBERING_REF_SOURCES. The number
  // is written even if it is 0, while a null alignment is left out.
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    AsnType* by_element = asn_elements(type);
    const uint8_t choice = owner(field)->choice;
    const auto by = static_cast<uint8_t>(
        choice == NUMBERING_REF_NOT_SET ? 0 : choice - NUMBERING_REF_SOURCES + 1);
    return AsnOpenStruct(out, type, field) && number<uint8_t>.write(&by, out, by_element) &&
           (!Pointer::pointer_in(field) || one<kSeqAlign>.write(field, out, by_element->next)) &&
           AsnCloseStruct(out, type, field);
  }

 private:
  static Numbering* owner(const void* field) { return &RECORD_AROUND(Numbering, data, field); }
};
constexpr NumberingReference numbering_reference;

// Gives the place of the alternative in the description of Numbering below, counted from 0, so the
// two must be kept in the same order. The three choices for a reference share place 2, and -1
// stands for no alternative.
int numbering_place(const void* record) {
  switch (static_cast<const Numbering*>(record)->choice) {
    case NUMBERING_CONT:
      return 0;
    case NUMBERING_ENUM:
      return 1;
    case NUMBERING_REF_NOT_SET:
    case NUMBERING_REF_SOURCES:
    case NUMBERING_REF_ALIGNS:
      return 2;
    case NUMBERING_REAL:
      return 3;
    default:
      return -1;
  }
}

// All names stand in one buffer, with pointers to each.
class NameBuffer final : public Codec {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    // The names are collected first because their number isn't known yet and the string may move
    // as it grows. Pointers into them are made by fill(), once the list is complete; a failed read
    // leaves the record's buffers alone.
    std::string letters;
    int32_t count = 0;
    const bool complete = AsnReadList(in, nullptr, type, [&](AsnType* element) {
      char* name = nullptr;
      if (!text.read(&name, in, element)) return false;
      letters.append(name).push_back('\0');
      Qel_MemFree(name);
      ++count;
      return true;
    });
    if (complete) fill(owner(field), letters, count);
    return complete;
  }
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    const NumEnum& names = owner(field);
    if (!AsnOpenStruct(out, type, &names)) return false;
    // `num` decides how many names are written, so it must not exceed the length of the array.
    for (int32_t i = 0; i < names.num; ++i) {
      if (!text.write(&names.names[i], out, asn_elements(type))) return false;
    }
    return AsnCloseStruct(out, type, &names);
  }
  // Counts as set even without names, so an enumeration can have an empty list.
  bool is_set(const void*, int32_t) const override { return true; }
  // The pointers of `from` lead into its own buffer, so copying them would tie the copy to the
  // original. The letters are gathered anew and the pointers made afresh. What `to` held before is
  // overwritten and not freed, so it must not own any names yet.
  void copy(void* to, const void* from) const override {
    const NumEnum& names = owner(from);
    std::string letters;
    for (int32_t i = 0; i < names.num; ++i) letters.append(names.names[i]).push_back('\0');
    fill(owner(to), letters, names.num);
  }
  // There are two allocations, however many names there are; a single name must never be freed by
  // itself.
  void free(void* field) const override {
    Qel_MemFree(owner(field).buf);
    Qel_MemFree(owner(field).names);
  }

 private:
  static NumEnum& owner(const void* field) { return RECORD_AROUND(NumEnum, names, field); }
  static void fill(NumEnum& names, const std::string& letters, int32_t count) {
    // Replaces the `num` that was read as a field of its own with the number of names actually
    // found.
    names.num = count;
    names.buf = static_cast<char*>(Qel_MemDup(letters.data(), letters.size()));
    names.names = new_array<char*>(static_cast<size_t>(count));
    char* name = names.buf;
    // Each step skips a name and its terminator: from "A" and "BC" come the letters A, 0, B, C, 0
    // and pointers to offsets 0 and 2. The letters must hold `count` terminated names, or the loop
    // would run past them.
    for (int32_t i = 0; i < count; ++i, name += std::strlen(name) + 1) names.names[i] = name;
  }
};
constexpr NameBuffer name_buffer;

}  // namespace

RECORD(MolInfo, "MolInfo", FIELD(biomol), FIELD(tech), FIELD(techexp), FIELD(completeness),
       FIELD(vqmoltype))
RECORD(NumCont, "Num-cont", FIELD(refnum).absent_as(1), FIELD(has_zero),
       FIELD(ascending).absent_as(true))
RECORD(NumEnum, "Num-enum", FIELD(num), FIELD_AS(names, name_buffer))
RECORD(NumReal, "Num-real", FIELD(a), FIELD(b), FIELD(units))
DESCRIBE_WITH(Numbering, "Numbering",
              chosen_by(offsetof(Numbering, choice)).chosen_by(numbering_place),
              ALTERNATIVE(cont, one<kNumCont>), ALTERNATIVE(enum, one<kNumEnum>),
              ALTERNATIVE(ref, numbering_reference).chosen_as(NUMBERING_REF_SOURCES),
              ALTERNATIVE(real, one<kNumReal>).chosen_as(NUMBERING_REAL))
FUNCTIONS(Numbering, Numbering, kNumbering)

RECORD(Pubdesc, "Pubdesc", FIELD_AS(pub, kPubEquiv), FIELD(name), FIELD(fig),
       FIELD_AS(num, one<kNumbering>), FIELD(numexc), FIELD(poly_a), FIELD(maploc), FIELD(seq_raw),
       FIELD(align_group), FIELD(comment), FIELD(reftype))

DESCRIBE_WITH(SeqDescr, "Seqdesc", DESCRIPTOR_NODE.managed(OBJ_SEQDESC),
              ALTERNATIVE(mol_type, number<int32_t>), ALTERNATIVE(modif, nodes<number<int32_t>>),
              ALTERNATIVE(method, number<int32_t>), ALTERNATIVE(name, text),
              ALTERNATIVE(title, text), ALTERNATIVE(org, one<kOrgRef>), ALTERNATIVE(comment, text),
              ALTERNATIVE(num, one<kNumbering>), ALTERNATIVE(maploc, one<kDbtag>),
              ALTERNATIVE(pir, one<kPirBlock>), ALTERNATIVE(mardeck, one<kVQBlock>),
              ALTERNATIVE(pub, one<kPubdesc>), ALTERNATIVE(region, text),
              ALTERNATIVE(user, one<kUserObject>), ALTERNATIVE(sp, one<kSPBlock>),
              ALTERNATIVE(dbxref, one<kDbtag>), ALTERNATIVE(embl, one<kEMBLBlock>),
              ALTERNATIVE(create_date, one<kDate>), ALTERNATIVE(update_date, one<kDate>),
              ALTERNATIVE(prf, one<kPrfBlock>), ALTERNATIVE(pdb, one<kPdbBlock>),
              ALTERNATIVE(het, text), ALTERNATIVE(source, one<kBioSource>),
              ALTERNATIVE(molinfo, one<kMolInfo>))
FUNCTIONS(SeqDescr, SeqDesc, kSeqDescr)

// ---- Lists of descriptors

SeqDescr* SeqDescrNew(SeqDescr* chain) {
  // The allocation is for the larger ObjValNode, and `extended` marks the node as such. Code that
  // finds the mark may rely on the extra room, so it must not be set on a plain ValNode.
  auto* node = reinterpret_cast<SeqDescr*>(new_record<ObjValNode>());
  node->extended = 1;
  // Appends at the end, which takes a walk over the whole chain, and returns the new node rather
  // than the head.
  if (chain) {
    while (chain->next) chain = chain->next;
    chain->next = node;
  }
  return node;
}
SeqDescr* SeqDescrAdd(SeqDescr** head) {
  SeqDescr* node = SeqDescrNew(head ? *head : nullptr);
  // Just an empty list needs its head set, as otherwise the node is already linked at the end.
  // With a null `head` the node stands alone and belongs to the caller.
  if (head && !*head) *head = node;
  return node;
}
SeqDescr* SeqDescrAddPointer(SeqDescr** head, uint8_t choice, void* value) {
  SeqDescr* node = SeqDescrAdd(head);
  node->choice = choice;
  // The pointer is stored as it is, without a copy, and must lead to the type that `choice`
  // implies. Kinds that keep a number, such as DESCR_MOL_TYPE, are read through `int_value`
  // instead and don't fit here.
  node->data.pointer_value = value;
  return node;
}

SeqDescr* SeqDescrFree(SeqDescr* chain) {
  kSeqDescr.free_list(chain);
  // Frees the whole chain, so a node must be unlinked first if the rest is to survive.
  return nullptr;
}
SeqDescr* SeqDescrAsnRead(AsnIo* in, AsnType* type) {
  // The progress monitor can call off the reading before anything is taken from the stream.
  if (!Qel_ProgMon("Read SeqDescr")) return nullptr;
  return static_cast<SeqDescr*>(read_alone(filled_list<kSeqDescr>, in, type, unit, "Seq-descr"));
}
bool SeqDescrAsnWrite(const SeqDescr* chain, AsnIo* out, AsnType* type) {
  // With `anywritten` true, a null chain is reported as a missing value and fails, even if the
  // stream has extra descriptors.
  return SeqDescrAsnWriteExtra(chain, out, type, true);
}
bool SeqDescrExtraCheck(AsnIo* out, AsnType* type) {
  // For a sequence without descriptors of its own: writes a list if the stream's option supplies
  // extra ones, and otherwise succeeds without writing anything.
  return SeqDescrAsnWriteExtra(nullptr, out, type, false);
}

bool SeqDescrAsnWriteExtra(const SeqDescr* chain, AsnIo* out, AsnType* type, bool anywritten) {
  if (!out || !unit.load()) return false;
  // The type can be looked up only after the unit is loaded, hence the order of these two steps.
  if (!type) type = unit.type("Seq-descr");
  // The option can be present and yet hold null, so its presence and its value are asked for
  // separately. Presence decides whether it must be removed at the end, the value whether there is
  // something to write.
  const bool has_option = AsnIoOptionGet(out, kSequenceOptions, kExtraDescriptors, nullptr);
  const auto* extra = option_of<const ValNode>(out, kSequenceOptions, kExtraDescriptors);
  if (!chain && !anywritten && !has_option) return true;

  // Gathers the exits of the writing in one lambda, so that a failure at any point still reaches
  // the removal of the option below.
  const auto write_all = [&] {
    if (!chain && (anywritten || !extra)) {
      AsnNullValueMsg(out, type);
      return false;
    }
    if (!Qel_ProgMon("Write SeqDescr") || !AsnOpenStruct(out, type, chain)) return false;
    AsnType* element = asn_elements(type);
    for (const ValNode& node : each(extra)) {
      // In the extra list a node points to a descriptor, whereas in `chain` the node is the
      // descriptor itself. The extra ones come first.
      if (!SeqDescAsnWrite(record_of<SeqDescr>(&node), out, element)) return false;
    }
    for (const SeqDescr& descriptor : each(chain)) {
      if (!SeqDescAsnWrite(&descriptor, out, element)) return false;
    }
    return AsnCloseStruct(out, type, chain);
  };
  const bool written = write_all();
  // Removed after success and failure alike, so that the next list written to this stream doesn't
  // repeat the extra descriptors.
  if (has_option) AsnIoOptionFree(out, kSequenceOptions, kExtraDescriptors);
  return written;
}

// ---- Labels

int16_t label_descriptor(const ValNode* node, char* buffer, int16_t length, uint8_t kind,
                         std::span<const char* const> type_names,
                         int16_t (*content)(const ValNode*, char*, int16_t)) {
  if (!node || length < 1) return 0;
  // A choice beyond the table falls back to entry 0, so the table needs at least one entry. With
  // the 25 names of SeqDescLabel, choice 24 gives "MolInfo" and choice 25 gives "SeqDesc..".
  const char* type = type_names[node->choice < type_names.size() ? node->choice : 0];
  return write_label(buffer, length, kind, type, [&](LabelWriter& label) {
    label.add_by([&](char* at, int16_t room) { return content(node, at, room); });
  });
}

void add_publication(LabelWriter& label, const Pubdesc* description) {
  if (!description) return;
  // PubLabel takes a single publication, but the description holds a bare chain. This temporary
  // node presents the chain as an equivalent set; it borrows the chain and lasts just for the
  // call.
  const Pub equivalents{
      .choice = PUB_EQUIV, .extended = 0, .data = {description->pub}, .next = nullptr};
  label.add_by([&](char* at, int16_t room) { return PubLabel(&equivalents, at, room, 1); });
}
const char* user_object_text(const UserObject* object) {
  if (!object) return nullptr;
  // The class name takes precedence over the text of the type. The result belongs to the object,
  // and can be null.
  return object->class_name ? object->class_name : object->type ? object->type->str : nullptr;
}
std::string date_text(const Date* date) {
  char written[256];
  // A date that can't be printed gives an empty text, so the label simply lacks it.
  return DatePrint(date, written, sizeof written) ? written : "";
}

int16_t SeqDescLabel(const SeqDescr* descriptor, char* buffer, int16_t length, uint8_t kind) {
  // Indexed by `choice`, so the order matters: entry 12 is "Pub". A new kind needs its name at the
  // matching place.
  static constexpr const char* kTypeNames[] = {
      "SeqDesc..", "MolType",   "Modifier",    "Method", "Name",       "Title",      "Organism",
      "Comment",   "Numbering", "MapLocation", "PIR",    "Mardeck",    "Pub",        "Region",
      "UserObj",   "SWISSPROT", "DbXref",      "EMBL",   "CreateDate", "UpdateDate", "PRF",
      "PDB",       "Heterogen", "BioSrc",      "MolInfo"};
  return label_descriptor(descriptor, buffer, length, kind, kTypeNames, SeqDescLabelContent);
}

int16_t SeqDescLabelContent(const SeqDescr* descriptor, char* buffer, int16_t length) {
  if (!descriptor || length < 1) return 0;
  LabelWriter label(buffer, length);
  const auto add_organism = [&](const OrgRef* organism) {
    // The taxonomic name is preferred, with the common name as a substitute.
    if (organism) label.add(organism->taxname ? organism->taxname : organism->common);
  };
  const auto add_name = [&](const char* path, int32_t value) {
    label.add(AsnEnumStr(path, static_cast<int16_t>(value)));
  };
  const char* separator = "";
  switch (descriptor->choice) {
    case DESCR_MOL_TYPE:
      add_name("KXBB-mol", descriptor->data.int_value);
      break;
    case DESCR_METHOD:
      add_name("KXBB-method", descriptor->data.int_value);
      break;
    case DESCR_MODIF:
      for (const ValNode& modifier : each(record_of<ValNode>(descriptor))) {
        // The first exchange yields the empty text and later ones a comma, so two modifiers come
        // out as "a,b".
        label.add(std::exchange(separator, ","));
        add_name("KXBB-mod", modifier.data.int_value);
      }
      break;
    case DESCR_NAME:
    case DESCR_TITLE:
    case DESCR_COMMENT:
    case DESCR_REGION:
    case DESCR_HET:
      label.add(record_of<char>(descriptor));
      break;
    case DESCR_ORG:
      add_organism(record_of<OrgRef>(descriptor));
      break;
    case DESCR_MAPLOC:
      if (const auto* tag = record_of<Dbtag>(descriptor)) {
        if (tag->db) label.add(std::string(tag->db) + ": ");
        if (tag->tag) label.add(tag->tag->str);
      }
      break;
    case DESCR_PUB:
      add_publication(label, record_of<Pubdesc>(descriptor));
      break;
    case DESCR_USER:
      label.add(user_object_text(record_of<UserObject>(descriptor)));
      break;
    case DESCR_DBXREF:
      // Writes to the buffer itself and returns that length, bypassing `label`. Nothing may be
      // added to the label before this point.
      return DbtagLabel(record_of<Dbtag>(descriptor), buffer, length);
    case DESCR_CREATE_DATE:
    case DESCR_UPDATE_DATE:
      label.add(date_text(record_of<Date>(descriptor)));
      break;
    case DESCR_SOURCE:
      if (const auto* source = record_of<BioSource>(descriptor)) add_organism(source->org);
      break;
    case DESCR_MOLINFO:
      if (const auto* info = record_of<MolInfo>(descriptor)) {
        const auto add_value = [&](const char* path, uint8_t value) {
          // Leaving before the exchange keeps an unset value from using up the empty separator.
          // With `biomol` 0 and the other two set, the text is "tech, completeness" without a
          // comma in front.
          if (!value) return;
          label.add(std::exchange(separator, ", "));
          add_name(path, value);
        };
        add_value("MolInfo.biomol", info->biomol);
        add_value("MolInfo.tech", info->tech);
        add_value("MolInfo.completeness", info->completeness);
        if (info->techexp) {
          // Nothing follows this text, so the separator needs no exchange; it is still empty if
          // the three values were all 0.
          label.add(separator);
          label.add(info->techexp);
        }
      }
      break;
    // Kinds without a case, such as numberings and the database blocks, add no content.
    default:
      break;
  }
  return label.written();
}

}  // namespace quorl
