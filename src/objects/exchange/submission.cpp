/*
 * Reads, writes, labels and compares submissions. A submission has a block with contact and
 * release details, and a chain whose type depends on datatype: entries, annotations or identifiers
 * to delete. The tables pick the codec by datatype, so code that fills data has to set both
 * together. Hooks enter a submission in the object manager when it is made and take it out when it
 * is freed. The label functions go from the submission down to its contact or block, and block
 * comparison goes down to the contact in the same way.
 */
#include "objects/exchange/submission.h"

#include "objects/citation/bibliography.h"
#include "objects/citation/citation_match.h"
#include "objects/codec/codec.h"
#include "objects/entry.h"
#include "objects/general.h"
#include "objects/label.h"
#include "objects/module_texts.h"
#include "runtime/asn/type_path.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZorvSubmit_asn};
constexpr bool (*needs[])() = {SeqSetAsnLoad};

void register_types() {
  // The three types have no subtypes, so the manager gets 0 for them whatever the record.
  constexpr auto no_subtype = [](const void*) { return 0; };
  manage<SeqSubmitNew, SeqSubmitAsnRead, SeqSubmitAsnWrite, SeqSubmitFree, SeqSubmitLabel,
         no_subtype>(OBJ_SEQSUB, "Seq-submit", "SeqSubmit", "Sequence Data Submission",
                     submit_unit.type("Seq-submit"));
  manage<SubmitBlockNew, SubmitBlockAsnRead, SubmitBlockAsnWrite, SubmitBlockFree, SubmitBlockLabel,
         no_subtype>(OBJ_SUBMIT_BLOCK, "Submit-block", "SubmitBlock", "Data Submission Block",
                     submit_unit.type("Submit-block"));
  manage<ContactInfoNew, ContactInfoAsnRead, ContactInfoAsnWrite, ContactInfoFree, ContactInfoLabel,
         no_subtype>(OBJ_SEQSUB_CONTACT, "Contact-info", "Contact Info", "Contact Info",
                     submit_unit.type("Contact-info"));
}

}  // namespace

constinit Unit submit_unit{
    .tree_name = "asnsubmt.h61", .texts = texts, .needs = needs, .register_types = register_types};
bool SubmitAsnLoad() { return submit_unit.load(); }

namespace {

constexpr Unit& unit = submit_unit;

// Overrides reading alone, so that the entries are read with the submission that holds them at
// hand; the rest comes from the plain list codec.
class Entries final : public Like<list<kSeqEntry>> {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    SeqEntry* first = nullptr;
    // `field` is the address of SeqSubmit::data, and RECORD_AROUND steps back from it to the
    // submission. Using this codec for another member would give a wrong address.
    const bool complete =
        read_member_entries(in, type, &first, OBJ_SEQSUB, &RECORD_AROUND(SeqSubmit, data, field));
    // Stored whatever the result, so after an incomplete read the entries in `first` still hang
    // from the submission.
    Pointer::store(field, first);
    return complete;
  }
};
constexpr Entries entries;

void register_submission(void* submission) { ObjMgrAdd(OBJ_SEQSUB, submission); }
// Returns nothing, so a pointer the manager does not know is reported, but the hook has no way to
// stop the freeing.
void forget_submission(void* submission) {
  if (ObjMgrDelete(OBJ_SEQSUB, submission)) return;
  post_error("zorvobj", SEV_ERROR, 0, 0, "SeqSubmitFree: pointer not registered");
}

// A set without members has no kind.
bool settle_kind(void* record) {
  auto* submission = static_cast<SeqSubmit*>(record);
  // With data null, datatype would name a chain that is not there; 0 also makes SeqSubmitLabel say
  // "Not Set".
  if (!submission->data) submission->datatype = 0;
  return true;
}

}  // namespace

// ContactInfo and SubmitBlock leave registration to managed(), while SeqSubmit brings its own
// hooks. In submitted_data three codecs share the one data member and datatype tells which
// applies; their order is also that of kTypes in SeqSubmitLabel.
RECORD_WITH(ContactInfo, "Contact-info", managed(OBJ_SEQSUB_CONTACT), FIELD(name),
            FIELD_AS(address, nodes<text>), FIELD(phone), FIELD(fax), FIELD(email), FIELD(telex),
            FIELD(owner_id), FIELD(password), FIELD(last_name), FIELD(first_name),
            FIELD(middle_initial), FIELD(contact))
RECORD_WITH(SubmitBlock, "Submit-block", managed(OBJ_SUBMIT_BLOCK), FIELD(contact), FIELD(cit),
            FIELD(hup), FIELD(reldate), FIELD(subtype), FIELD(tool), FIELD(user_tag),
            FIELD(comment))
PART_WITH(submitted_data, SeqSubmit, chosen_by(offsetof(SeqSubmit, datatype)),
          FIELD_AS(data, entries).called("entrys"),
          FIELD_AS(data, list<kSeqAnnot>).called("annots"),
          FIELD_AS(data, list<kSeqId>).called("delete"))
DESCRIBE_WITH(SeqSubmit, "Seq-submit",
              on_made(register_submission).on_complete(settle_kind).on_freeing(forget_submission),
              FIELD(sub), PLACED("data", submitted_data))
NEW_FUNCTION(SeqSubmit)

SeqSubmit* SeqSubmitFree(SeqSubmit* submission) {
  // The codec that frees data is picked by datatype, so changing datatype without replacing data
  // would free the chain as the wrong type.
  kSeqSubmit.free_one(submission);
  return nullptr;
}
SeqSubmit* SeqSubmitAsnRead(AsnIo* in, AsnType* type) {
  // A named object lives until the function returns and so spans the whole read; an unnamed one
  // would be gone before read_new starts.
  const ReadingRecord reading;
  return static_cast<SeqSubmit*>(kSeqSubmit.read_new(in, type));
}
bool SeqSubmitAsnWrite(const SeqSubmit* submission, AsnIo* out, AsnType* type) {
  // No codec in submitted_data fits a value outside this range. That includes the 0 that
  // settle_kind gives to an empty set. A null submission passes on to write_one.
  if (submission &&
      (submission->datatype < SUBMIT_ENTRIES || submission->datatype > SUBMIT_DELETIONS)) {
    Qel_ErrPost(67, 1, "Unknown Seq-submit type = %d", submission->datatype);
    return false;
  }
  return kSeqSubmit.write_one(submission, out, type);
}

// ---- Labels: kind 0 is the type, 1 the content, others are both

int16_t SeqSubmitLabel(const SeqSubmit* submission, char* buffer, int16_t length, uint8_t kind) {
  static constexpr const char* kTypes[] = {"Not Set", "Entries", "Annotations", "Deletions"};
  if (!submission || length < 1) return 0;
  // A datatype of 2 gives "Annotations"; 4 or more falls back to "Not Set" instead of reading past
  // the table.
  const char* type = kTypes[submission->datatype < std::size(kTypes) ? submission->datatype : 0];
  const auto add_content = [submission](LabelWriter& label) {
    const SubmitBlock* block = submission->sub;
    if (!block) return;
    // The nested label is asked for with kind 1, content alone, so that it adds no type name of
    // its own. It writes into the room that is left and returns its length.
    label.add_by([block](char* at, int16_t room) {
      return block->contact ? ContactInfoLabel(block->contact, at, room, 1)
                            : SubmitBlockLabel(block, at, room, 1);
    });
  };
  // A null type leaves out the type and a false flag leaves out the content, so kinds from 2 up
  // give both.
  return write_label(buffer, length, kind == 1 ? nullptr : type, kind != 0, add_content);
}

int16_t SubmitBlockLabel(const SubmitBlock* block, char* buffer, int16_t length, uint8_t kind) {
  if (!block || length < 1) return 0;
  // The subtype's name comes from the module, so the unit has to be loaded first; a failed load or
  // a number without a name ends as "TypeNotSet".
  const char* type = SubmitAsnLoad() ? AsnEnumStr("Submit-block.subtype", block->subtype) : nullptr;
  if (!type) type = "TypeNotSet";
  const auto add_content = [block](LabelWriter& label) {
    // The parts bring their own separators: with hup set, tool "abc" and user tag "t1", the
    // content is " HUP abc[t1]".
    if (block->hup) label.add(" HUP");
    char date[256];
    // A date that DatePrint cannot print is left out, and the uninitialised buffer is then not
    // read.
    if (block->reldate && DatePrint(block->reldate, date, sizeof date)) {
      label.add(std::string(" Rel:") + date);
    }
    if (block->tool) label.add(std::string(" ") + block->tool);
    if (block->user_tag) label.add(std::string("[") + block->user_tag + "]");
    if (block->comment) label.add(std::string(" ") + block->comment);
  };
  return write_label(buffer, length, kind == 1 ? nullptr : type, kind != 0, add_content);
}

int16_t ContactInfoLabel(const ContactInfo* contact, char* buffer, int16_t length, uint8_t kind) {
  if (!contact || length < 1) return 0;
  const char* type = kind == 1 ? nullptr : "Contact Info";
  return write_label(buffer, length, type, kind != 0, [contact](LabelWriter& label) {
    // An author takes precedence over the texts; without one the order is name, last_name,
    // "NotSet".
    if (const Author* author = contact->contact) {
      return label.add_by(
          [author](char* at, int16_t room) { return PersonIdLabel(author->name, at, room, 1); });
    }
    label.add(contact->name ? contact->name : contact->last_name ? contact->last_name : "NotSet");
  });
}

// ---- Comparison

bool SubmitBlockMatch(const SubmitBlock* a, const SubmitBlock* b) {
  // Two missing blocks match; one missing block does not match a present one.
  if (!a || !b) return a == b;
  for (auto text : {&SubmitBlock::tool, &SubmitBlock::user_tag, &SubmitBlock::comment}) {
    if (Qel_StringCmp(a->*text, b->*text)) return false;
  }
  // ContactInfoMatch is true on a match, while CitSubMatch and DateMatch give 0, hence the
  // comparisons. For these two, a value missing on both sides counts as equal before any call is
  // made.
  return a->hup == b->hup && a->subtype == b->subtype && ContactInfoMatch(a->contact, b->contact) &&
         ((!a->cit && !b->cit) || CitSubMatch(a->cit, b->cit) == 0) &&
         ((!a->reldate && !b->reldate) || DateMatch(a->reldate, b->reldate, true) == 0);
}

bool ContactInfoMatch(const ContactInfo* a, const ContactInfo* b) {
  if (!a || !b) return a == b;
  // Case counts in these texts, but not in the address lines below.
  for (auto text :
       {&ContactInfo::name, &ContactInfo::phone, &ContactInfo::fax, &ContactInfo::telex,
        &ContactInfo::last_name, &ContactInfo::first_name, &ContactInfo::middle_initial}) {
    if (Qel_StringCmp(a->*text, b->*text)) return false;
  }
  const ValNode* line_a = a->address;
  const ValNode* line_b = b->address;
  for (; line_a && line_b; line_a = line_a->next, line_b = line_b->next) {
    if (Qel_StringICmp(record_of<char>(line_a), record_of<char>(line_b))) return false;
  }
  // The loop stops at the end of the shorter address, so both chains must be used up here: three
  // lines against two leave line_a set, and the contacts differ.
  return !line_a && !line_b &&
         ((!a->owner_id && !b->owner_id) || ObjectIdMatch(a->owner_id, b->owner_id)) &&
         AuthorMatch(a->contact, b->contact);
}

}  // namespace quorl
