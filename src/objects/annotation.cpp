/*
 * Describes sequence annotations to the codec as tables of fields and alternatives, and adds by
 * hand what those can't say: whole lists, extra features and labels. Two codec templates deal with
 * what format version 3 lacks: one refuses to write an identifier, the other turns data just read
 * into an empty graph set. Extra features travel as options on the stream.
 * SeqAnnotSetAsnWriteExtra takes them from kExtraFeatures and adds an annotation for them;
 * SeqAnnotAsnWriteExtra passes them on as kMoreFeatures, where the feature table codec finds them.
 */
#include "objects/annotation.h"

#include "objects/alignment.h"
#include "objects/codec/codec.h"
#include "objects/codec/descriptor_node.h"
#include "objects/codec/selection.h"
#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/features/feature_table.h"
#include "objects/general.h"
#include "objects/graph.h"
#include "objects/label.h"
#include "objects/location.h"
#include "runtime/errors/progress_monitor.h"
#include "runtime/record.h"

namespace quorl {

namespace {

constexpr Unit& unit = sequence_unit;

// A feature table, to which SeqAnnotAsnWriteExtra may add features of other lists.
class FeatureTable final : public Like<kSeqFeatSet> {
 public:
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    return SeqFeatSetAsnWriteExtra(static_cast<SeqFeat*>(Pointer::pointer_in(field)), out, type,
                                   asn_elements(type),
                                   option_of<ValNode>(out, kSequenceOptions, kMoreFeatures));
  }
};
constexpr FeatureTable feature_table;

// The message is an argument to "%s", so a percent sign in it isn't read as a format.
void report(const char* message) { post_error("zorvobj", SEV_ERROR, 0, 0, "%s", message); }

// An identifier that version 3 can't hold. An annotation without it would be another one, so it
// isn't written at all.
template <const auto& record, Literal message>
class NewerId final : public Like<one<record>> {
 public:
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    if (out->format_version != 3) return one<record>.write(field, out, type);
    report(message.text);
    return false;
  }
};
template <const auto& record, Literal message>
constexpr NewerId<record, message> newer_id;

// A list that version 3 knows in no annotation. What is left of one is an empty set of graphs.
template <const auto& items, Literal message>
class NewerData final : public Like<items> {
 public:
  // The items are read in full before the version is looked at, so the stream stands behind them
  // and reading can go on. For version 3 they are then freed, and the annotation turns from
  // ANNOT_IDS (4) or ANNOT_LOCS (5) into ANNOT_GRAPH (3) with a null chain.
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    if (!items.read(field, in, type)) return false;
    if (in->format_version != 3) return true;
    report(message.text);
    items.free(field);
    // Steps back from the address of `data` to the record around it, so this codec fits no field
    // but SeqAnnot::data. `type` has to change along with `data`, as it says what the pointer
    // holds.
    SeqAnnot& annot = RECORD_AROUND(SeqAnnot, data, field);
    annot.data = nullptr;
    annot.type = ANNOT_GRAPH;
    return true;
  }
};
template <const auto& items, Literal message>
constexpr NewerData<items, message> newer_data;

}  // namespace

RECORD(TextAnnotId, "Textannot-id", FIELD(name), FIELD(accession), FIELD(release),
       FIELD(version).absent_as(kNoVersion))
CHOICE(AnnotId, "Annot-id", ALTERNATIVE(local, one<kObjectId>), ALTERNATIVE(zorv, number<int32_t>),
       ALTERNATIVE(general, newer_id<kDbtag, "ASN3: AnnotIdGeneral stripped">)
           .dropped(3, 3, "ASN3: AnnotIdGeneral stripped"),
       ALTERNATIVE(other, newer_id<kTextAnnotId, "ASN3: AnnotIdOther stripped">)
           .dropped(3, 3, "ASN3: AnnotIdOther stripped"))
constexpr List annotation_ids(kAnnotId, List::kRefused, SEV_WARNING,
                              "Empty SET OF Annot-id. line %ld");
SET_FUNCTIONS(AnnotId, AnnotId, annotation_ids)

RECORD(AlignDef, "Align-def", FIELD(align_type), FIELD_AS(ids, kSeqIdSet))
DESCRIBE_WITH(AnnotDesc, "Annotdesc", DESCRIPTOR_NODE, ALTERNATIVE(name, text),
              ALTERNATIVE(title, text), ALTERNATIVE(comment, text), ALTERNATIVE(pub, one<kPubdesc>),
              ALTERNATIVE(user, one<kUserObject>), ALTERNATIVE(create_date, one<kDate>),
              ALTERNATIVE(update_date, one<kDate>), ALTERNATIVE(src, one<kSeqId>),
              ALTERNATIVE(align, one<kAlignDef>).not_in(3, 3, "ASN3: AnnotDescrAlign stripped"),
              ALTERNATIVE(region, one<kSeqLoc>).stripped(1, 5, "ASN6: AnnotDescrRegion stripped"))
FUNCTIONS(AnnotDesc, AnnotDesc, kAnnotDesc)

AnnotDesc* AnnotDescrFree(AnnotDesc* chain) {
  kAnnotDesc.free_list(chain);
  return nullptr;
}
AnnotDesc* AnnotDescrAsnRead(AsnIo* in, AsnType* type) {
  // A false from the monitor ends the read before anything is taken from the stream.
  if (!Qel_ProgMon("Read AnnotDescr")) return nullptr;
  return static_cast<AnnotDesc*>(
      read_alone(filled_list<kAnnotDesc>, in, type, unit, "Annot-descr"));
}
bool AnnotDescrAsnWrite(const AnnotDesc* chain, AsnIo* out, AsnType* type) {
  return write_alone(filled_list<kAnnotDesc>, chain, out, type, unit, "Annot-descr");
}

constexpr const char* kNoSuchData = "ASN3: SeqAnnot > 3 stripped";
// The alternatives share the one pointer `data`, and `type` selects among them by position:
// ANNOT_FTABLE (1) is the first, ANNOT_SEQ_TABLE (6) the last. A new kind needs the same place
// here and in the enum.
PART_WITH(annotation_data, SeqAnnot, chosen_by(offsetof(SeqAnnot, type)),
          FIELD_AS(data, feature_table).called("ftable"),
          FIELD_AS(data, kSeqAlignSet).called("align"),
          FIELD_AS(data, kSeqGraphSet).called("graph"),
          FIELD_AS(data, newer_data<kSeqIdSet, "ASN3: SeqFeat.ids stripped">)
              .called("ids")
              .stripped(3, 3, kNoSuchData),
          FIELD_AS(data, newer_data<kSeqLocSet, "ASN3: SeqFeat.locs stripped">)
              .called("locs")
              .stripped(3, 3, kNoSuchData),
          FIELD_AS(data, one<kSeqTable>).called("seq-table").stripped(3, 3, kNoSuchData))
RECORD_WITH(SeqAnnot, "Seq-annot",
            announced("Read SeqAnnot", "Write SeqAnnot").managed(OBJ_SEQANNOT),
            FIELD_AS(id, annotation_ids), FIELD(db), FIELD(name),
            FIELD_AS(desc, filled_list<kAnnotDesc>), PLACED("data", annotation_data))

bool SeqAnnotAsnWriteExtra(const SeqAnnot* annot, AsnIo* out, AsnType* type, const ValNode* extra) {
  if (!extra || !out) return SeqAnnotAsnWrite(annot, out, type);
  // The option must go again before returning, also after a failed write, or the next feature
  // table on this stream would get the same features.
  AsnIoOptionNew(out, kSequenceOptions, kMoreFeatures, {const_cast<ValNode*>(extra)}, nullptr);
  const bool written = SeqAnnotAsnWrite(annot, out, type);
  AsnIoOptionFree(out, kSequenceOptions, kMoreFeatures);
  return written;
}

// ---- Lists of annotations

SeqAnnot* SeqAnnotSetAsnRead(AsnIo* in, AsnType* set, AsnType*) {
  static constexpr List annotations(kSeqAnnot, List::kRefused, SEV_WARNING,
                                    "Empty SET OF Seq-annot.  line %ld");
  return set ? static_cast<SeqAnnot*>(read_alone(annotations, in, set, unit, nullptr)) : nullptr;
}
bool SeqAnnotSetAsnWrite(const SeqAnnot* chain, AsnIo* out, AsnType* set, AsnType* element) {
  // With true, an empty chain is an error and not just nothing to do.
  return SeqAnnotSetAsnWriteExtra(chain, out, set, element, true);
}
bool SeqAnnotSetExtraCheck(AsnIo* out, AsnType* set, AsnType* element) {
  return SeqAnnotSetAsnWriteExtra(nullptr, out, set, element, false);
}

bool SeqAnnotSetAsnWriteExtra(const SeqAnnot* chain, AsnIo* out, AsnType* set, AsnType* element,
                              bool anywritten) {
  if (!out || !set || !unit.load()) return false;
  // The presence of the option, not the list in it, decides whether one more annotation is written
  // and whether there is an option to remove.
  const bool has_option = AsnIoOptionGet(out, kSequenceOptions, kExtraFeatures, nullptr);
  const auto* extra = option_of<const ValNode>(out, kSequenceOptions, kExtraFeatures);
  if (!chain && !anywritten && !has_option) return true;
  if (!element) element = asn_elements(set);

  // A lambda, so that its early returns still reach the removal of the option below.
  const auto write_all = [&] {
    if (!chain && anywritten) {
      AsnNullValueMsg(out, set);
      return false;
    }
    if (!AsnOpenStruct(out, set, chain)) return false;
    for (const SeqAnnot& annot : each(chain)) {
      if (!SeqAnnotAsnWrite(&annot, out, element)) return false;
    }
    if (has_option) {
      // The waiting features get a feature table of their own. Its `data` stays null from the
      // empty braces, so it holds no others, and there is nothing in it to free.
      SeqAnnot further{};
      further.type = ANNOT_FTABLE;
      if (!SeqAnnotAsnWriteExtra(&further, out, element, extra)) return false;
    }
    return AsnCloseStruct(out, set, chain);
  };
  const bool written = write_all();
  // Done after a failure too. A second call on the same stream finds no option, so with a null
  // chain and `anywritten` false it returns true and writes nothing.
  if (has_option) AsnIoOptionFree(out, kSequenceOptions, kExtraFeatures);
  return written;
}

// ---- Labels

int16_t SeqAnnotLabel(const SeqAnnot* annot, char* buffer, int16_t length) {
  static constexpr const char* kTypeNames[] = {"SeqAnnot..", "FeatureTable", "Alignments",
                                               "Graphs",     "SeqIds",       "SeqLocs"};
  if (!annot || length < 1) return 0;
  LabelWriter label(buffer, length);
  // Values 1 to 5 pick their own name. The rest fall back to entry 0, which keeps the index in
  // range.
  label.add(kTypeNames[annot->type < std::size(kTypeNames) ? annot->type : 0]);
  return label.written();
}

int16_t AnnotDescLabel(const AnnotDesc* descriptor, char* buffer, int16_t length, uint8_t kind) {
  // In the order of the ANNOTDESC_... values, behind an entry 0 that belongs to none of them:
  // ANNOTDESC_PUB (4) finds "Pub".
  static constexpr const char* kTypeNames[] = {"AnnotDesc..", "Name",    "Title",      "Comment",
                                               "Pub",         "UserObj", "CreateDate", "UpdateDate",
                                               "Src",         "Align",   "Region"};
  return label_descriptor(descriptor, buffer, length, kind, kTypeNames, AnnotDescLabelContent);
}

int16_t AnnotDescLabelContent(const AnnotDesc* descriptor, char* buffer, int16_t length) {
  if (!descriptor || length < 1) return 0;
  LabelWriter label(buffer, length);
  switch (descriptor->choice) {
    case ANNOTDESC_NAME:
    case ANNOTDESC_TITLE:
    case ANNOTDESC_COMMENT:
      label.add(record_of<char>(descriptor));
      break;
    case ANNOTDESC_PUB:
      add_publication(label, record_of<Pubdesc>(descriptor));
      break;
    case ANNOTDESC_USER:
      label.add(user_object_text(record_of<UserObject>(descriptor)));
      break;
    case ANNOTDESC_CREATE_DATE:
    case ANNOTDESC_UPDATE_DATE:
      label.add(date_text(record_of<Date>(descriptor)));
      break;
    case ANNOTDESC_SRC:
    case ANNOTDESC_ALIGN:
    case ANNOTDESC_REGION:
      label.add("???");
      break;
    // An unknown choice adds no text and isn't reported.
    default:
      break;
  }
  return label.written();
}

}  // namespace quorl
