/*
 * Describes the alignment record and its parts field by field for the generic record code, and
 * makes the text labels of alignments. alignment_unit ties together the module's text, the loads
 * it needs and the registration of its object types. A set has no record of its own: it is a chain
 * of alignments, which kSeqAlignSet reads, writes and frees. What `segs` points to depends on
 * `segtype`, both in the description and in the labels.
 */
#include "objects/alignment.h"

#include "objects/codec/codec.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/label.h"
#include "objects/location.h"
#include "objects/module_texts.h"
#include "objects/outside.h"
#include "objects/spliced_alignment.h"
#include "runtime/record.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZorvSeqalign_asn};
constexpr bool (*needs[])() = {GeneralAsnLoad, SeqLocAsnLoad};

// One record is registered under two object types. Both share the node and the functions for
// making, reading, writing and freeing, but each has its own label function, so that the label
// names the right type.
void register_types() {
  constexpr auto subtype = [](const SeqAlign* align) { return align->type; };
  AsnType* node = alignment_unit.type("Seq-align");
  manage<SeqAlignNew, SeqAlignAsnRead, SeqAlignAsnWrite, SeqAlignFree, SeqAlignLabel, subtype>(
      OBJ_SEQALIGN, "Seq-align", "SeqAlign", "Sequence Alignment", node);
  manage<SeqAlignNew, SeqAlignAsnRead, SeqAlignAsnWrite, SeqAlignFree, SeqHistAlignLabel, subtype>(
      OBJ_SEQHIST_ALIGN, "Seq-align", "SeqHistAlign", "Sequence History Alignment", node);
}

}  // namespace

constinit Unit alignment_unit{
    .tree_name = "asnalign.h64", .texts = texts, .needs = needs, .register_types = register_types};
bool SeqAlignAsnLoad() { return alignment_unit.load(); }

namespace {

constexpr Unit& unit = alignment_unit;

// Sizes of the arrays. A dimension of 0 stands for 2.
template <class Segments>
int64_t rows(const Segments& s) {
  return s.dim ? s.dim : 2;
}
template <class Segments>
int64_t segments(const Segments& s) {
  return s.numseg;
}
// Counted in 64 bits, as dim 3 with a billion segments is more than an int32_t holds. A dim of 0
// with 5 segments gives 10 cells.
int64_t cells(const DenseSeg& s) { return rows(s) * segments(s); }

// A dimension or number of segments, which can't be less than 1.
template <class T, Literal message>
class Positive final : public Like<number<T>> {
 public:
  // Refuses negative numbers as well as 0, after the value has been stored. So a Dense-seg with
  // dim 0 can't be read, although rows() takes one made in memory as having 2 rows.
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    if (!number<T>.read(field, in, type)) return false;
    if (*static_cast<T*>(field) > 0) return true;
    post_error("zorvobj", SEV_ERROR, 0, 0, "%s", message.text);
    return false;
  }
};
template <class T, Literal message>
constexpr Positive<T, message> positive;

// Neither field is in the record's description below, so both have to be freed by hand. The index
// goes through its own freefunc, which knows what lies behind the common head.
void free_memory_only_fields(void* record) {
  auto* align = static_cast<SeqAlign*>(record);
  SeqAlignIndexFree(align->saip);
  SeqIdFree(align->master);
}

}  // namespace

// `choice` says which member of `value` is in use. The alternatives stand in another order than
// SCORE_INT = 1 and SCORE_REAL = 2, so each names its number with chosen_as().
PART_WITH(score_value, Score, chosen_by(offsetof(Score, choice)),
          FIELD_AS(value, number<double>).called("real").chosen_as(SCORE_REAL),
          FIELD_AS(value, number<int32_t>).called("int").chosen_as(SCORE_INT))
DESCRIBE(Score, "Score", FIELD(id), PLACED("value", score_value))
NEW_FUNCTION(Score)
constinit const List kScoreSet(kScore, List::kRefused, SEV_FATAL, "Empty SET OF Score.  line %ld");
LIST_FUNCTIONS(Score, ScoreSet, kScoreSet, "Score-set")

RECORD(DenseDiag, "Dense-diag", FIELD(dim), FIELD_AS(id, kSeqIdSet).called("ids"),
       ARRAY(starts, &rows<DenseDiag>, "Too %s starts in Dense-diag"), FIELD(len),
       ARRAY(strands, &rows<DenseDiag>, "Too %s strands in Dense-diag"),
       FIELD_AS(scores, kScoreSet))
RECORD(DenseSeg, "Dense-seg", FIELD_AS(dim, positive<int16_t, "DenseSegAsnRead: dim = 0">),
       FIELD_AS(numseg, positive<int32_t, "DenseSegAsnRead: numseg = 0">), FIELD_AS(ids, kSeqIdSet),
       ARRAY(starts, &cells, "Too %s starts in Dense-seg"),
       ARRAY(lens, &segments<DenseSeg>, "Too %s lens in Dense-seg"),
       ARRAY(strands, &cells, "Too %s strands in Dense-seg"), FIELD_AS(scores, kScoreSet))
RECORD(StdSeg, "Std-seg", FIELD(dim), FIELD_AS(ids, kSeqIdSet), FIELD_AS(loc, kSeqLocSet),
       FIELD_AS(scores, kScoreSet))
RECORD(PackSeg, "Packed-seg", FIELD(dim), FIELD(numseg), FIELD_AS(ids, kSeqIdSet),
       ARRAY(starts, &rows<PackSeg>, "Too %s starts in Packed-seg"), FIELD(present),
       ARRAY(lens, &segments<PackSeg>, "Too %s lens in Packed-seg"),
       ARRAY(strands, &rows<PackSeg>, "Too %s strands in Packed-seg"), FIELD_AS(scores, kScoreSet))

constexpr const char* kNoSuchSegments = "ASN3: SeqAlign.segs > 3 stripped";
// No alternative names its number here, so their order has to be that of the SEGS_ values: dendiag
// is 1, sparse is 7. As `segs` is an untyped pointer, a segtype that doesn't fit it would make
// this code treat the record as a wrong type.
PART_WITH(align_segs, SeqAlign, chosen_by(offsetof(SeqAlign, segtype)),
          FIELD_AS(segs, list<kDenseDiag>).called("dendiag"),
          FIELD_AS(segs, one<kDenseSeg>).called("denseg"),
          FIELD_AS(segs, list<kStdSeg>).called("std"),
          FIELD_AS(segs, one<kPackSeg>).called("packed").not_in(3, 3, kNoSuchSegments),
          FIELD_AS(segs, kSeqAlignSet).called("disc").not_in(3, 3, kNoSuchSegments),
          FIELD_AS(segs, one<kSplicedSeg>).called("spliced").not_in(3, 3, kNoSuchSegments),
          FIELD_AS(segs, one<kSparseSeg>).called("sparse").not_in(3, 3, kNoSuchSegments))
RECORD_WITH(
    SeqAlign, "Seq-align", managed(OBJ_SEQALIGN).on_freeing(free_memory_only_fields), FIELD(type),
    FIELD(dim), FIELD_AS(score, kScoreSet), PLACED("segs", align_segs),
    FIELD_AS(bounds, kSeqLocSet).not_in(3, 3, "ASN3: SeqAlign.bounds stripped"),
    FIELD_AS(id, not_empty<nodes<one<kObjectId>>>).stripped(3, 3, "ASN3: SeqAlign.id stripped"),
    FIELD_AS(ext, list<kUserObject>).stripped(3, 3, "ASN3: SeqAlign.ext stripped"))
constinit const List kSeqAlignSet(kSeqAlign, List::kAllowed, SEV_NONE, nullptr,
                                  {10, "Read SeqAlign", "Write SeqAlign"});

// As a set is its chain, a new one already holds one alignment and isn't empty.
SeqAlign* SeqAlignSetNew() { return SeqAlignNew(); }
SeqAlign* SeqAlignSetFree(SeqAlign* chain) {
  kSeqAlignSet.free(&chain);
  return nullptr;
}
SeqAlign* SeqAlignSetAsnRead(AsnIo* in, AsnType* set, AsnType*) {
  return static_cast<SeqAlign*>(read_alone(kSeqAlignSet, in, set, unit, "Seq-align-set"));
}
// The unit has to be loaded before it is asked for the default type. `set` replaces that type
// where the chain stands inside another one; the element type isn't used.
bool SeqAlignSetAsnWrite(const SeqAlign* chain, AsnIo* out, AsnType* set, AsnType*) {
  if (!out || !unit.load()) return false;
  return kSeqAlignSet.write(&chain, out, set ? set : unit.type("Seq-align-set"));
}
SeqAlign* SpecialSeqAlignSetAsnRead(AsnIo* in, AsnType* type) {
  return SeqAlignSetAsnRead(in, type, nullptr);
}
bool SpecialSeqAlignSetAsnWrite(const SeqAlign* chain, AsnIo* out, AsnType* type) {
  return SeqAlignSetAsnWrite(chain, out, type, nullptr);
}
bool GenericSeqAlignSetAsnWrite(const SeqAlign* chain, AsnIo* out) {
  return SeqAlignSetAsnWrite(chain, out, nullptr, nullptr);
}

// Returns null even when the index could not be freed, which is only reported. AlignIndex is just
// the head of an index, so there is no freeing it without a freefunc.
AlignIndex* SeqAlignIndexFree(AlignIndex* index) {
  if (!index) return nullptr;
  if (!index->freefunc) {
    post_error("zorvobj", SEV_ERROR, 0, 0, "SeqAlignIndexFree: saip lacking a freefunc");
  } else if (!index->freefunc(index)) {
    post_error("zorvobj", SEV_ERROR, 0, 0, "SeqAlignFreeFunc: saip->freefunc returned FALSE");
  }
  return nullptr;
}

// ---- Labels

namespace {

// The identifiers of the first segment's rows: the first two, and whether there are more.
std::string rows_text(const SeqAlign* align) {
  std::string written;
  int count = 0;
  const auto add_row = [&](const SeqId* id) {
    // Rows without an identifier count, too, and leave an empty place: four rows whose second has
    // none give "lcl|a,,...". From the fourth on nothing is added.
    if (++count > 3) return;
    if (count > 1) written += ",";
    if (count == 3) {
      written += "...";
    } else if (id) {
      char one_id[41];
      SeqIdWrite(id, one_id, SEQID_TEXT_FASTA_SHORT, sizeof one_id);
      written += one_id;
    }
  };
  const auto add_rows = [&](const SeqId* ids) {
    for (const SeqId& id : each(ids)) add_row(&id);
  };
  if (!align->segs) return written;
  // Only the first record of a chain is read. Kinds of segments without a branch here give an
  // empty text.
  if (align->segtype == SEGS_DENDIAG) {
    add_rows(static_cast<DenseDiag*>(align->segs)->id);
  } else if (align->segtype == SEGS_DENSEG) {
    add_rows(static_cast<DenseSeg*>(align->segs)->ids);
  } else if (align->segtype == SEGS_STD) {
    for (const SeqLoc& row : each(static_cast<StdSeg*>(align->segs)->loc)) add_row(SeqLocId(&row));
  }
  return written;
}

int16_t label_alignment(const SeqAlign* align, char* buffer, int16_t length, uint8_t kind,
                        const char* type_name) {
  if (!align || !buffer || length < 1) return 0;
  LabelWriter label(buffer, length);
  const std::string content = rows_text(align);
  // Kind 0 is the type name, 1 the rows and 2 both, as in "SeqAlign: lcl|a,lcl|b". With kind 1 a
  // packed alignment has no text for its rows, so the name stands in for it.
  if (kind == 0 || kind == 2 || (kind == 1 && content.empty())) label.add(type_name);
  if (kind == 2) label.add(": ");
  if (kind != 0) label.add(content);
  return label.written();
}

}  // namespace

int16_t SeqAlignLabel(const SeqAlign* align, char* buffer, int16_t length, uint8_t kind) {
  return label_alignment(align, buffer, length, kind, "SeqAlign");
}
int16_t SeqHistAlignLabel(const SeqAlign* align, char* buffer, int16_t length, uint8_t kind) {
  return label_alignment(align, buffer, length, kind, "SeqHistAlign");
}

}  // namespace quorl
