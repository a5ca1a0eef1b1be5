/*
 * Reads, writes, labels and frees biological sequences and their history, and registers the types
 * of sequences, annotations and descriptors with the object manager. The record descriptions in
 * the middle drive the work, with small codecs and hooks where a member needs special care. A
 * sequence enters the sequence manager when it is made and leaves it before it is freed. A reader
 * that wants one sequence attaches a selection to the stream: the identifier codec compares and
 * marks it as found, and BioseqAsnRead consults that mark for later sequences.
 */
#include "objects/sequence.h"

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/citation/publication.h"
#include "objects/codec/annotation_members.h"
#include "objects/codec/codec.h"
#include "objects/codec/residue_member.h"
#include "objects/codec/selection.h"
#include "objects/database_blocks.h"
#include "objects/descriptor.h"
#include "objects/exchange/flat_record.h"
#include "objects/exchange/short_record.h"
#include "objects/features/feature.h"
#include "objects/general.h"
#include "objects/graph.h"
#include "objects/ids/seqid.h"
#include "objects/label.h"
#include "objects/location.h"
#include "objects/module_texts.h"
#include "objects/residue_codes.h"
#include "objects/residue_data.h"
#include "runtime/asn/type_path.h"
#include "runtime/memory.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZorvSequence_asn};
constexpr bool (*needs[])() = {GeneralAsnLoad,  SeqLocAsnLoad,     SeqAlignAsnLoad, SeqFeatAsnLoad,
                               SeqResAsnLoad,   PubAsnLoad,        SeqCodeAsnLoad,  SeqBlockAsnLoad,
                               objvqseqAsnLoad, objinsdseqAsnLoad, objtseqAsnLoad};

// The last function given for each type yields its subtype: `repr` for a sequence, `type` for an
// annotation, and the choice of the node for both kinds of descriptor.
void register_types() {
  manage<BioseqNew, BioseqAsnRead, BioseqAsnWrite, BioseqFree, BioseqLabel, [](const Bioseq* bsp) {
    return bsp->repr;
  }>(OBJ_BIOSEQ, "Bioseq", "Bioseq", "Biological Sequence", sequence_unit.type("Bioseq"));
  manage<SeqAnnotNew, SeqAnnotAsnRead, SeqAnnotAsnWrite, SeqAnnotFree,
         [](const SeqAnnot* annot, char* buffer, int16_t length, uint8_t) {
           return SeqAnnotLabel(annot, buffer, length);
         },
         [](const SeqAnnot* annot) { return annot->type; }>(OBJ_SEQANNOT, "Seq-annot", "SeqAnnot",
                                                            "Sequence Annotation",
                                                            sequence_unit.type("Seq-annot"));
  constexpr auto new_descriptor = [] { return SeqDescrNew(nullptr); };
  manage<new_descriptor, SeqDescAsnRead, SeqDescAsnWrite, SeqDescFree, SeqDescLabel, choice_of>(
      OBJ_SEQDESC, "Seqdesc", "SeqDesc", "Sequence Descriptor", sequence_unit.type("Seqdesc"));
  manage<new_descriptor, AnnotDescAsnRead, AnnotDescAsnWrite, AnnotDescFree, AnnotDescLabel,
         choice_of>(OBJ_ANNOTDESC, "Annotdesc", "AnnotDesc", "Annot Descriptor",
                    sequence_unit.type("Annotdesc"));
}

}  // namespace

constinit Unit sequence_unit{
    .tree_name = "asnseq.h20", .texts = texts, .needs = needs, .register_types = register_types};
bool SeqAsnLoad() { return sequence_unit.load(); }

// Loads more than SeqAsnLoad: the alphabets are needed as well. When they fail, the result is
// false although the definitions are already in place.
bool BioseqLoad() {
  if (!SeqAsnLoad()) return false;
  if (SeqCodeSetLoad()) return true;
  post_error("zorvobj", SEV_ERROR, 0, 0, "SeqCodeSetLoad failed");
  return false;
}

namespace {

constexpr Unit& unit = sequence_unit;

// A sequence without identifiers can be written, but not read.
constexpr List sequence_ids(kSeqId, List::kNotRead, SEV_FATAL, "Empty SET OF Seq-id. line %ld");

// The identifiers come first, so that an unwanted sequence can be read past.
class Identifiers final : public Like<sequence_ids> {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    // Taken before the list is read, while the stream stands inside the sequence, so that
    // skip_sequence knows which level it has to leave.
    const int level = AsnGetLevel(in);
    if (!sequence_ids.read(field, in, type)) return false;
    auto* selection = option_of<SequenceSelection>(in, kSequenceOptions, kFindOne);
    if (!selection) return true;
    // Without `skip_rest`, a sequence that does not match is still read in full and only `found`
    // tells the difference.
    if (SeqIdIn(selection->wanted, static_cast<SeqId*>(Pointer::pointer_in(field)))) {
      selection->found = true;
    } else if (selection->skip_rest) {
      skip_sequence(in, level);
      // False makes the caller give up this record; here it does not mean that the input is
      // damaged. The stream already stands behind the sequence.
      return false;
    }
    return true;
  }

 private:
  static void skip_sequence(AsnIo* in, int level_inside) {
    // Values are read without being stored until the end of the sequence brings the level below
    // that of its members. The test in the loop also stops at the end of the input or at an error,
    // where the level might not change any more.
    while (AsnGetLevel(in) >= level_inside) {
      AsnType* element = AsnReadId(in, nullptr, nullptr);
      if (!element || AsnReadVal(in, element, nullptr) <= 0) return;
    }
  }
};
constexpr Identifiers identifiers;

// Descriptors and annotations may be written though the sequence has none (see descriptor.h).
class Descriptors final : public Like<descriptor_list> {
 public:
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    // The last argument of the call below tells whether there is a chain, since this codec is also
    // called for an empty one.
    auto* chain = static_cast<SeqDescr*>(Pointer::pointer_in(field));
    return SeqDescrAsnWriteExtra(chain, out, type, chain != nullptr);
  }
};
constexpr Descriptors descriptors;
class Annotations final : public Like<annotation_list> {
 public:
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    auto* chain = static_cast<SeqAnnot*>(Pointer::pointer_in(field));
    return SeqAnnotSetAsnWriteExtra(chain, out, type, asn_elements(type), chain != nullptr);
  }
};
constexpr Annotations annotations;

constexpr List replaced_alignments(kSeqAlign, List::kAllowed, SEV_NONE, nullptr,
                                   {10, "Read SeqHist", "Write SeqHist"});

// Gives the index of the alternative in `deletion`: 0 for the flag, 1 for the date, -1 for
// neither. The flag wins when both are set, so the date is not chosen then.
int how_deleted(const void* record) {
  const auto* history = static_cast<const SeqHist*>(record);
  return history->deleted ? 0 : history->deleted_date ? 1 : -1;
}

// Edits may leave nothing of an extension.
int kept_extension(const void* record) {
  // The types count from 1 and the alternatives from 0, so type 1 chooses "seg" at index 0. A null
  // extension, type 0 or a type beyond SEQEXT_DELTA gives -1, no alternative.
  const auto* sequence = static_cast<const Bioseq*>(record);
  return sequence->seq_ext && sequence->seq_ext_type <= SEQEXT_DELTA ? sequence->seq_ext_type - 1
                                                                     : -1;
}

void register_sequence(void* bsp) { SeqMgrAdd(OBJ_BIOSEQ, bsp); }
// Before anything of it goes, so that nobody finds a sequence that is half freed.
void forget_sequence(void* bsp) {
  // Must run while the sequence is still whole. One that was not registered is only reported.
  if (SeqMgrDelete(OBJ_BIOSEQ, bsp)) return;
  post_error("zorvobj", SEV_ERROR, 0, 0, "BioseqFree: pointer not registered");
}

}  // namespace

// The parts have no records of their own: their fields lie directly in SeqHist or Bioseq, though
// the stream nests them.
PART(replaces, SeqHist, FIELD(replace_date).called("date"),
     FIELD_AS(replace_ids, kSeqIdSet).called("ids"))
PART(replaced_by, SeqHist, FIELD(replaced_by_date).called("date"),
     FIELD_AS(replaced_by_ids, kSeqIdSet).called("ids"))
PART_WITH(deletion, SeqHist, chosen_by(how_deleted), FIELD(deleted).called("bool"),
          FIELD(deleted_date).called("date"))
RECORD(SeqHist, "Seq-hist", FIELD_AS(assembly, replaced_alignments), PLACED("replaces", replaces),
       PLACED("replaced-by", replaced_by), PLACED("deleted", deletion))

PART_WITH(extension, Bioseq, chosen_by(offsetof(Bioseq, seq_ext_type)).chosen_by(kept_extension),
          FIELD_AS(seq_ext, kSeqLocSet).called("seg"),
          FIELD_AS(seq_ext, one<kSeqLoc>).called("ref"),
          FIELD_AS(seq_ext, not_empty<kSeqFeatSet>).called("map"),
          FIELD_AS(seq_ext, kDeltaSeqSet).called("delta"))
PART_WITH(instance, Bioseq, announced("Read SeqInst", "Write SeqInst"), FIELD(repr), FIELD(mol),
          FIELD_AS(length, (at_least<int32_t, 0>)).absent_as(-1), FIELD(fuzz),
          FIELD(topology).absent_as(TOPOLOGY_LINEAR), FIELD(strand),
          FIELD_AS(seq_data, residues<Bioseq>), PLACED("ext", extension), FIELD(hist))
DESCRIBE_WITH(
    Bioseq, "Bioseq",
    announced("Read Bioseq", "Write Bioseq").on_made(register_sequence).on_freeing(forget_sequence),
    FIELD_AS(id, identifiers), FIELD_AS(descr, descriptors).always_written(),
    PLACED("inst", instance), FIELD_AS(annot, annotations).always_written())

NEW_FUNCTION(Bioseq)

Bioseq* BioseqFree(Bioseq* bsp) {
  kBioseq.free_one(bsp);
  return nullptr;
}

// Empties a sequence but keeps the record, its identifiers and its place in the sequence manager.
// `repr`, `mol`, `length` and the type codes keep their values too, so a type code alone does not
// prove that data is present; test the pointer.
Bioseq* BioseqFreeComponents(Bioseq* bsp) {
  if (!bsp) return nullptr;
  bsp->descr = SeqDescrFree(bsp->descr);
  bsp->seq_data = SeqDataFree(bsp->seq_data, bsp->seq_data_type);
  bsp->fuzz = IntFuzzFree(bsp->fuzz);
  // Works on the whole record, because the type of the extension decides how it is freed. The
  // pointer is cleared afterwards so that a later BioseqFree does not free it again.
  extension.free(bsp);
  bsp->seq_ext = nullptr;
  annotations.free(&bsp->annot);
  bsp->annot = nullptr;
  bsp->hist = SeqHistFree(bsp->hist);
  return bsp;
}

Bioseq* BioseqAsnRead(AsnIo* in, AsnType* type) {
  const auto* selection =
      in ? option_of<SequenceSelection>(in, kSequenceOptions, kFindOne) : nullptr;
  // Once the wanted sequence is found, later ones are passed over without reading even their
  // identifiers. If the third of five matches, the first two are skipped after their identifiers,
  // the third is read, and the last two are skipped here. Nothing here clears `found`, so a new
  // search needs a fresh mark. A null `type` leads to the ordinary read.
  if (selection && selection->found && selection->skip_rest && type) {
    AsnSkipValue(in, type);
    return nullptr;
  }
  return static_cast<Bioseq*>(kBioseq.read_new(in, type));
}
bool BioseqAsnWrite(const Bioseq* bsp, AsnIo* out, AsnType* type) {
  return kBioseq.write_one(bsp, out, type);
}

// Fills the instance members of an existing sequence instead of making a new one. A caller that
// passes `type` has already read that identifier from the stream; with null it is read here.
bool BioseqInstAsnRead(Bioseq* bsp, AsnIo* in, AsnType* type) {
  if (!bsp || !in || !unit.load()) return false;
  if (!type) type = AsnReadId(in, unit.modules, unit.type("Seq-inst"));
  return type && instance.read(bsp, in, type);
}
bool BioseqInstAsnWrite(const Bioseq* bsp, AsnIo* out, AsnType* type) {
  if (!out || !unit.load()) return false;
  if (!type) type = unit.type("Seq-inst");
  if (bsp) return instance.write(bsp, out, type);
  AsnNullValueMsg(out, type);
  return false;
}

// Both the representation and the type of the extension must agree before the untyped pointer is
// cast. Segments and a reference are both SeqLoc, so one function serves the two. The result still
// belongs to the sequence.
SeqLoc* sequence_segments(const Bioseq* bsp) {
  const bool wanted = bsp->repr == REPR_SEG || bsp->repr == REPR_REF;
  const bool present = bsp->seq_ext_type == SEQEXT_SEG || bsp->seq_ext_type == SEQEXT_REF;
  return wanted && present ? static_cast<SeqLoc*>(bsp->seq_ext) : nullptr;
}
SeqFeat* sequence_map(const Bioseq* bsp) {
  const bool fits = bsp->repr == REPR_MAP && bsp->seq_ext_type == SEQEXT_MAP;
  return fits ? static_cast<SeqFeat*>(bsp->seq_ext) : nullptr;
}
DeltaSeq* sequence_delta_parts(const Bioseq* bsp) {
  const bool fits = bsp->repr == REPR_DELTA && bsp->seq_ext_type == SEQEXT_DELTA;
  return fits ? static_cast<DeltaSeq*>(bsp->seq_ext) : nullptr;
}

// Kind 0 gives the description alone, 1 the identifiers alone, and any other both, joined by ": ".
// For a sequence of 120 residues the description ends in " len= 120"; an absent length, kept as
// -1, shows as " len= -1".
int16_t BioseqLabel(const Bioseq* bsp, char* buffer, int16_t length, uint8_t kind) {
  if (!bsp || length < 1) return 0;
  LabelWriter label(buffer, length);
  if (kind != 0) {
    // Identifiers get at most this much room, however large the caller's buffer is.
    char ids[40];
    SeqIdWrite(bsp->id, ids, SEQID_TEXT_FASTA_LONG, sizeof ids);
    label.add(ids);
    if (kind == 1) return label.written();
    label.add(": ");
  }
  // A value without a name gives an empty text, since a std::string must not be made from null.
  const auto name_of = [](const char* path, uint8_t value) {
    const char* name = AsnEnumStr(path, value);
    return std::string(name ? name : "");
  };
  // In one piece, so that a cut anywhere is marked.
  label.add(name_of("Seq-inst.repr", bsp->repr) + ", " + name_of("Seq-inst.mol", bsp->mol) +
            " len= " + std::to_string(bsp->length));
  return label.written();
}

}  // namespace quorl
