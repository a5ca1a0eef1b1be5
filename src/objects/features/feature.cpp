/*
 * Tells the codec how each feature record is laid out, field by field, and adds by hand what such
 * descriptions do not cover. The handwritten part reads and writes sets of features, handles the
 * two choices that are stored inside their owner (the id and the data of a feature), and turns a
 * gene or protein feature into a cross-reference. The readers and the set writer load the unit
 * before they use its types, because type names can be looked up only in loaded modules. A SeqFeat
 * passes through the descriptions of its id and data on the way in and out, so a change to one of
 * those choices also affects SeqFeatXref, which shares them.
 */
#include "objects/features/feature.h"

#include "objects/citation/publication.h"
#include "objects/codec/codec.h"
#include "objects/descriptor.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/feature_label.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/general.h"
#include "objects/genetic_code.h"
#include "objects/location.h"
#include "objects/module_texts.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "runtime/errors/progress_monitor.h"
#include "runtime/record.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZorvSeqfeat_asn,  modules::kZorvRsite_asn,
                                      modules::kZorvRNA_asn,      modules::kZorvGene_asn,
                                      modules::kZorvOrganism_asn, modules::kZorvBioSource_asn,
                                      modules::kZorvProtein_asn,  modules::kZorvTxInit_asn};
// The sequence module is not listed, although HeterogenName uses it: that module loads this one,
// so an entry here would close a circle. It is loaded on use instead.
constexpr bool (*needs[])() = {GeneralAsnLoad, SeqLocAsnLoad, PubAsnLoad};

void register_types() {
  manage<SeqFeatNew, SeqFeatAsnRead, SeqFeatAsnWrite, SeqFeatFree,
         [](const SeqFeat* feature, char* buffer, int16_t length, uint8_t kind) {
           // FeatDefLabel knows the kinds 0 to 2. Unchanged, a kind of 3 would get the content
           // without its type in front; as 2 it gets "type: content".
           return FeatDefLabel(feature, buffer, length, kind > 2 ? uint8_t{2} : kind);
         },
         FindFeatDefType>(OBJ_SEQFEAT, "Seq-feat", "SeqFeat", "Sequence Feature",
                          feature_unit.type("Seq-feat"));
}

}  // namespace

// Set up at compile time, so static initializers in other files can already refer to it. The
// modules are loaded on the first call of load().
constinit Unit feature_unit{
    .tree_name = "asnfeat.h27", .texts = texts, .needs = needs, .register_types = register_types};
bool SeqFeatAsnLoad() { return feature_unit.load(); }

namespace {

constexpr Unit& unit = feature_unit;

// Small numbers in one byte; more than it holds is kept as 255.
class Capped final : public Like<number<uint8_t>> {
 public:
  // Reads into a wide number first, since the cut has to happen before the value is narrowed: 300
  // becomes 255, while a plain cast to one byte would leave 44. When reading fails, the field
  // keeps its old value.
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    int32_t value = 0;
    if (!number<int32_t>.read(&value, in, type)) return false;
    *static_cast<uint8_t*>(field) = static_cast<uint8_t>(std::min(value, 255));
    return true;
  }
};
constexpr Capped up_to_255;

// A text whose type stands in the sequence module. That loads this one, not the other way round.
class HeterogenName final : public Like<text> {
 public:
  // The sequence module has to be loaded before the text is read or written. If it cannot be
  // loaded, the stream is left untouched and the call fails.
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    return SeqAsnLoad() && text.read(field, in, type);
  }
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    return SeqAsnLoad() && text.write(field, out, type);
  }
};
constexpr HeterogenName heterogen;

constexpr auto& genetic_code =
    by_functions<GeneticCode, GeneticCodeAsnRead, GeneticCodeAsnWrite, GeneticCodeFree>;
// Citations are read, written and freed by the functions of PubSet. Only the visit to texts goes
// through the description kPubSet, so that a visitor reaches the texts inside the publications.
class Citations final
    : public Like<by_functions<PubSet, PubSetAsnRead, PubSetAsnWrite, PubSetFree>> {
 public:
  void visit_texts(void* field, TextVisitor& visitor) const override {
    one<kPubSet>.visit_texts(field, visitor);
  }
};
constexpr Citations citations;

}  // namespace

// The alternatives stand in the order of the FEATID_ and SEQFEAT_ constants, counted from 1:
// general is the fourth and FEATID_GENERAL is 4, clone is the twenty-first and SEQFEAT_CLONE is
// 21. A new alternative needs its constant at the same position.
DESCRIBE_CHOICE(FeatId, "Feat-id", ALTERNATIVE(kxbb, number<int32_t>),
                ALTERNATIVE(kxim, one<kKxim>), ALTERNATIVE(local, one<kObjectId>),
                ALTERNATIVE(general, one<kDbtag>))
DESCRIBE_CHOICE(SeqFeatData, "SeqFeatData", ALTERNATIVE(gene, one<kGeneRef>),
                ALTERNATIVE(org, one<kOrgRef>), ALTERNATIVE(cdregion, one<kCdRegion>),
                ALTERNATIVE(prot, one<kProtRef>), ALTERNATIVE(rna, one<kRnaRef>),
                ALTERNATIVE(pub, one<kPubdesc>), ALTERNATIVE(seq, one<kSeqLoc>),
                ALTERNATIVE(imp, one<kImpFeat>), ALTERNATIVE(region, text),
                ALTERNATIVE(comment, nothing), ALTERNATIVE(bond, number<int32_t>),
                ALTERNATIVE(site, number<int32_t>), ALTERNATIVE(rsite, one<kRsiteRef>),
                ALTERNATIVE(user, one<kUserObject>), ALTERNATIVE(txinit, one<kTxinit>),
                ALTERNATIVE(num, one<kNumbering>), ALTERNATIVE(psec_str, number<int32_t>),
                ALTERNATIVE(non_std_residue, text), ALTERNATIVE(het, heterogen),
                ALTERNATIVE(biosrc, one<kBioSource>), ALTERNATIVE(clone, one<kCloneRef>))

CHAINED_RECORD(VQQual, "Vq-qual", FIELD(qual), FIELD(val))
CHAINED_RECORD(SeqFeatXref, "SeqFeatXref", FIELD_AS(id, kFeatId), FIELD_AS(data, kSeqFeatData))
RECORD(ImpFeat, "Imp-feat", FIELD(key), FIELD(loc), FIELD(descr))

PART_WITH(residue, Choice, chosen_by(offsetof(Choice, choice)),
          ALTERNATIVE(zorveaa, number<int32_t>), ALTERNATIVE(zorv8aa, number<int32_t>),
          ALTERNATIVE(zorvstdaa, number<int32_t>))
CHAINED_RECORD(CodeBreak, "Code-break", FIELD_AS(loc, one<kSeqLoc>), FIELD_AS(aa, residue))
RECORD(CdRegion, "Cdregion", FIELD(orf), FIELD_AS(frame, up_to_255), FIELD(conflict),
       FIELD_AS(gaps, up_to_255), FIELD_AS(mismatch, up_to_255), FIELD_AS(code, genetic_code),
       FIELD_AS(code_break, list<kCodeBreak>), FIELD_AS(stops, up_to_255))

RECORD(CloneSeq, "Clone-seq", FIELD(type), FIELD(confidence), FIELD_AS(location, one<kSeqLoc>),
       FIELD_AS(seq, one<kSeqLoc>), FIELD(align_id))
LIST_FUNCTIONS(CloneSeq, CloneSeqSet, list<kCloneSeq>, "Clone-seq-set")
RECORD(CloneRef, "Clone-ref", FIELD(name), FIELD(library), FIELD(concordant).always_written(),
       FIELD(unique).always_written(), FIELD(placement_method),
       FIELD_AS(clone_seq, list<kCloneSeq>))

RECORD_WITH(SeqFeat, "Seq-feat", managed(OBJ_SEQFEAT), FIELD_AS(id, kFeatId),
            FIELD_AS(data, kSeqFeatData), FIELD(partial), FIELD(except), FIELD(comment),
            FIELD_AS(product, one<kSeqLoc>), FIELD_AS(location, one<kSeqLoc>),
            FIELD_AS(qual, list<kVQQual>), FIELD(title), FIELD(ext), FIELD_AS(cit, citations),
            FIELD(exp_ev), FIELD_AS(xref, list<kSeqFeatXref>), FIELD_AS(dbxref, nodes<one<kDbtag>>),
            FIELD(pseudo).stripped(1, 5), FIELD(except_text).stripped(1, 5),
            FIELD_AS(ids, nodes<one<kFeatId>>), FIELD_AS(exts, list<kUserObject>))

// ---- Lists of features

namespace {
// Shared by the description of the set and by the loop in SeqFeatSetAsnWriteExtra, so both report
// progress at the same pace.
constexpr int kProgressStep = 20;
}

constinit const List kSeqFeatSet(kSeqFeat, List::kAllowed, SEV_WARNING,
                                 "Empty SET OF Seq-feat. line %ld",
                                 {kProgressStep, "Read SeqFeat", "Write SeqFeat"});

// Needs the type of the set and returns null without it. The type of the elements is ignored.
SeqFeat* SeqFeatSetAsnRead(AsnIo* in, AsnType* set, AsnType*) {
  return set ? static_cast<SeqFeat*>(read_alone(kSeqFeatSet, in, set, unit, nullptr)) : nullptr;
}
bool SeqFeatSetAsnWrite(const SeqFeat* chain, AsnIo* out, AsnType* set, AsnType* element) {
  return SeqFeatSetAsnWriteExtra(chain, out, set, element, nullptr);
}

// Writes the chain and then the extra features into one set. The extras hang on list nodes, so
// features that belong to other chains can be added without touching their next pointers. The
// first failure returns false at once, with the set still open in the stream, so the caller has to
// give up that output.
bool SeqFeatSetAsnWriteExtra(const SeqFeat* chain, AsnIo* out, AsnType* set, AsnType* element,
                             const ValNode* extra) {
  if (!out || !set || !unit.load() || !AsnOpenStruct(out, set, chain)) return false;
  // Callers may leave the element type out; it is then derived from the set, which works only
  // after the unit is loaded.
  if (!element) element = asn_elements(set);
  int count = 0;
  for (const SeqFeat& feature : each(chain)) {
    if (!SeqFeatAsnWrite(&feature, out, element)) return false;
    // Reports after features 20, 40 and so on, so 45 features give two reports. A false answer
    // stops the writing. The extra features are not counted.
    if (++count % kProgressStep == 0 && !Qel_ProgMon("Write SeqFeat")) return false;
  }
  for (const ValNode& node : each(extra)) {
    if (!SeqFeatAsnWrite(record_of<SeqFeat>(&node), out, element)) return false;
  }
  return AsnCloseStruct(out, set, chain);
}

// ---- Choices inside their owner

void SeqFeatDataFree(SeqFeatData* data) {
  if (data) kSeqFeatData.free(data);
}
bool SeqFeatDataAsnRead(AsnIo* in, AsnType* type, SeqFeatData* data) {
  if (!in || !data || !unit.load()) return false;
  // Without a type, the value stands by itself in the input and its type must be read first. A
  // caller that passes a type has already read it.
  if (!type) type = AsnReadId(in, unit.modules, unit.type("SeqFeatData"));
  return type && kSeqFeatData.read(data, in, type);
}
bool SeqFeatDataAsnWrite(const SeqFeatData* data, AsnIo* out, AsnType* type) {
  return kSeqFeatData.write_one(data, out, type);
}

void SeqFeatIdFree(FeatId* id) {
  if (!id) return;
  // The contents go first, then the fields are cleared. That leaves choice 0, the unset state,
  // which SeqFeatIdAsnWrite accepts.
  kFeatId.free(id);
  *id = {};
}
bool SeqFeatIdAsnRead(AsnIo* in, AsnType* type, FeatId* id) {
  if (!in || !id || !unit.load()) return false;
  if (!type) type = AsnReadId(in, unit.modules, unit.type("Feat-id"));
  return type && kFeatId.read(id, in, type);
}
bool SeqFeatIdAsnWrite(const FeatId* id, AsnIo* out, AsnType* type) {
  // An id is optional: choice 0 writes nothing and counts as success. A null pointer is not
  // treated as unset and goes on to write_one. SeqFeatDataAsnWrite makes no such exception.
  return id && id->choice == 0 ? true : kFeatId.write_one(id, out, type);
}
bool SeqFeatIdDup(FeatId* to, const FeatId* from) {
  if (!to || !from) return false;
  kFeatId.copy(to, from);
  return true;
}

// The result belongs to the caller and holds duplicates, so it does not depend on the feature
// staying alive. Other kinds of feature give a warning and a cross-reference with just the id: for
// an RNA, the data stays as SeqFeatXrefNew made it.
SeqFeatXref* SeqFeatToXref(const SeqFeat* feature) {
  if (!feature) return nullptr;
  SeqFeatXref* xref = SeqFeatXrefNew();
  SeqFeatIdDup(&xref->id, &feature->id);
  if (feature->data.choice == SEQFEAT_GENE) {
    xref->data.value.pointer_value = GeneRefDup(record_of<GeneRef>(feature->data));
  } else if (feature->data.choice == SEQFEAT_PROT) {
    xref->data.value.pointer_value = ProtRefDup(record_of<ProtRef>(feature->data));
  } else {
    post_error("zorvobj", SEV_WARNING, 0, 0, "Unsupported SeqFeatToXref");
    return xref;
  }
  // Set only after the data has been duplicated, so an unsupported kind does not leave a choice
  // without its value.
  xref->data.choice = feature->data.choice;
  return xref;
}

}  // namespace quorl
