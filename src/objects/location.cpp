/*
 * Describes sequence identifiers and locations to the ASN.1 codec, from which reading, writing,
 * copying and freeing are generated, and registers both kinds of object with the object manager.
 * Each RECORD or DESCRIBE_WITH table ties the members of a struct, or the alternatives of a choice
 * node, to codecs; SeqLoc refers to itself through mix and equiv, so a location can hold a chain
 * of locations. Two codecs are written by hand, since packed intervals and packed points are laid
 * out differently in memory than in ASN.1. The PackSeqPnt functions at the end keep the block
 * chain that the packed point codec reads and fills.
 */
#include "objects/location.h"

#include <iterator>
#include <utility>

#include "objects/citation/bibliography.h"
#include "objects/codec/codec.h"
#include "objects/features/feature.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/label.h"
#include "objects/module_texts.h"
#include "objects/outside.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/asn/value_lists.h"
#include "runtime/memory.h"
#include "runtime/record.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZorvSeqloc_asn};
// Loaders of the modules whose types appear in the tables below, such as Dbtag, IdPat and FeatId;
// they are handed to the unit together with its own text.
constexpr bool (*needs[])() = {GeneralAsnLoad, BiblioAsnLoad, SeqFeatAsnLoad};

void register_types() {
  // Both objects are plain choice nodes without a New function of their own, so new_choice_node
  // makes them and choice_of tells their kind.
  manage<new_choice_node, SeqLocAsnRead, SeqLocAsnWrite, SeqLocFree, SeqLocLabel, choice_of>(
      OBJ_SEQLOC, "Seq-loc", "SeqLoc", "Sequence Location", location_unit.type("Seq-loc"));
  manage<new_choice_node, SeqIdAsnRead, SeqIdAsnWrite, SeqIdFree, SeqIdLabel, choice_of>(
      OBJ_SEQID, "Seq-id", "SeqID", "Sequence ID", location_unit.type("Seq-id"));
}

}  // namespace

// Being constinit, the unit is complete before any dynamic initialization runs, so start-up code
// elsewhere can already use it.
constinit Unit location_unit{
    .tree_name = "asnloc.h64", .texts = texts, .needs = needs, .register_types = register_types};
bool SeqLocAsnLoad() { return location_unit.load(); }

namespace {

// The readers and writers that LOCATION_LIST generates refer to the unit by this short name.
constexpr Unit& unit = location_unit;

// The intervals of a packed location are locations themselves, each holding one SeqInt.
class PackedIntervals final : public Like<nodes<one<kSeqInt>, SEQLOC_INT>> {
 public:
  // The base codec handles the elements as bare SeqInt values, but in memory each one sits in a
  // SeqLoc node, so copying and freeing go through the SeqLoc list.
  void copy(void* to, const void* from) const override { list<kSeqLoc>.copy(to, from); }
  void free(void* field) const override { list<kSeqLoc>.free(field); }
};
constexpr PackedIntervals any_intervals;
// Both the packed_int alternative and the PackSeqInt functions use this wrapped form, so the rule
// against empty lists holds on either way in.
constexpr auto& packed_intervals = not_empty<any_intervals>;

// The points of a packed location fill one block after the other.
class PackedPoints final : public Codec {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    // The field is the pnts array inside the first block; last then follows the tail of the chain
    // while points arrive.
    PackSeqPnt* last = first(field);
    return AsnReadList(in, nullptr, type, [&](AsnType* element) {
      int32_t point;
      if (!number<int32_t>.read(&point, in, element)) return false;
      // PackSeqPntPut turns down a negative point, which is then reported through
      // asn_refuse_number, and its result decides whether reading goes on.
      return add(last, point) || asn_refuse_number(in, element);
    });
  }
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    if (!AsnOpenStruct(out, type, field)) return false;
    // Block borders do not show in the output: 130 points, held as 100 and 30, are written as one
    // run of 130 elements.
    for (const PackSeqPnt& block : each(first(field))) {
      for (int i = 0; i < block.used; ++i) {
        if (!number<int32_t>.write(&block.pnts[i], out, asn_elements(type))) return false;
      }
    }
    return AsnCloseStruct(out, type, field);
  }
  // The list counts as present even with no points in it, so an empty one is still opened and
  // closed when written.
  bool is_set(const void*, int32_t) const override { return true; }
  void copy(void* to, const void* from) const override {
    // Points are appended to the target, not laid over it, so its first block has to arrive with
    // used at 0 and no next block.
    PackSeqPnt* last = first(to);
    for (const PackSeqPnt& block : each(first(from))) {
      for (int i = 0; i < block.used; ++i) add(last, block.pnts[i]);
    }
  }
  void free(void* field) const override {
    // Only the blocks after the first are freed here, because the first is the record that owns
    // this field. Exchanging next for null also leaves that record without a pointer to freed
    // blocks.
    for (PackSeqPnt& block : each(std::exchange(first(field)->next, nullptr))) {
      // The pnts field of kPackSeqPnt is described by this same codec, so a block still linked to
      // its successors would have them freed a second time by a nested call.
      block.next = nullptr;
      kPackSeqPnt.free_one(&block);
    }
  }

 private:
  // Steps back from the address of the pnts member to the record around it, so the field passed in
  // must be the pnts of a real PackSeqPnt.
  static PackSeqPnt* first(const void* field) { return &RECORD_AROUND(PackSeqPnt, pnts, field); }
  static bool add(PackSeqPnt*& last, int32_t point) {
    const bool added = PackSeqPntPut(last, point);
    // After the 101st point a second block hangs on the first, and last moves onto it. Without
    // this step each call of PackSeqPntPut would walk the chain from the start again.
    if (last->next) last = last->next;
    return added;
  }
};
constexpr PackedPoints packed_points;

}  // namespace

// ---- Identifiers

RECORD(TextSeqId, "Textseq-id", FIELD(name), FIELD(accession), FIELD(release),
       FIELD(version).absent_as(kNoVersion))
RECORD(PatentSeqId, "Patent-seq-id", FIELD(seqid), FIELD(cit))
RECORD(Kxim, "Kximport-id", FIELD(id), FIELD(db), FIELD(release))
RECORD(PDBSeqId, "PDB-seq-id", FIELD(mol), FIELD(chain).absent_as(' '), FIELD(rel))

DESCRIBE_WITH(SeqId, "Seq-id", chosen_by(offsetof(SeqId, choice)).managed(OBJ_SEQID),
              ALTERNATIVE(local, one<kObjectId>), ALTERNATIVE(kxbbsq, number<int32_t>),
              ALTERNATIVE(kxbbmt, number<int32_t>), ALTERNATIVE(kxim, one<kKxim>),
              ALTERNATIVE(mardeck, one<kTextSeqId>), ALTERNATIVE(embl, one<kTextSeqId>),
              ALTERNATIVE(pir, one<kTextSeqId>), ALTERNATIVE(swissprot, one<kTextSeqId>),
              ALTERNATIVE(patent, one<kPatentSeqId>), ALTERNATIVE(other, one<kTextSeqId>),
              ALTERNATIVE(general, one<kDbtag>), ALTERNATIVE(kx, number<int32_t>),
              ALTERNATIVE(ddbj, one<kTextSeqId>), ALTERNATIVE(prf, one<kTextSeqId>),
              ALTERNATIVE(pdb, one<kPDBSeqId>), ALTERNATIVE(tpv, one<kTextSeqId>),
              ALTERNATIVE(tpe, one<kTextSeqId>), ALTERNATIVE(tpd, one<kTextSeqId>),
              ALTERNATIVE(harnix, one<kTextSeqId>), ALTERNATIVE(named_annot_track, one<kTextSeqId>))
FUNCTIONS(SeqId, SeqId, kSeqId)
constinit const List kSeqIdSet(kSeqId, List::kRefused, SEV_FATAL, "Empty SET OF Seq-id. line %ld");
SET_FUNCTIONS(SeqId, SeqId, kSeqIdSet)

SeqId* SeqIdDup(const SeqId* id) { return static_cast<SeqId*>(kSeqId.copy_one(id)); }
// List codecs work on the field that holds the head of a chain, so the addresses of the two head
// pointers are passed, and copied starts as null.
SeqId* SeqIdSetDup(const SeqId* ids) {
  SeqId* copied = nullptr;
  kSeqIdSet.copy(&copied, &ids);
  return copied;
}

int16_t SeqIdLabel(const SeqId* id, char* buffer, int16_t length, uint8_t kind) {
  if (!id || length < 1) return 0;
  return write_label(buffer, length, kind, "SeqID", [id](LabelWriter& label) {
    char written[40];
    // The size of the local buffer bounds the text, whatever length the caller's buffer has.
    SeqIdWrite(id, written, SEQID_TEXT_FASTA_SHORT, sizeof written);
    label.add(written);
  });
}

// ---- Locations

RECORD(SeqInt, "Seq-interval", FIELD(from), FIELD(to), FIELD(strand), FIELD_AS(id, one<kSeqId>),
       FIELD(if_from).called("fuzz-from"), FIELD(if_to).called("fuzz-to"))
RECORD(SeqPnt, "Seq-point", FIELD(point), FIELD(strand), FIELD_AS(id, one<kSeqId>), FIELD(fuzz))
RECORD(SeqBond, "Seq-bond", FIELD(a), FIELD(b))
RECORD(PackSeqPnt, "Packed-seqpnt", FIELD(strand), FIELD_AS(id, one<kSeqId>), FIELD(fuzz),
       FIELD_AS(pnts, packed_points).called("points"))

DESCRIBE_WITH(SeqLoc, "Seq-loc", chosen_by(offsetof(SeqLoc, choice)).managed(OBJ_SEQLOC),
              ALTERNATIVE(null, nothing), ALTERNATIVE(empty, one<kSeqId>),
              ALTERNATIVE(whole, one<kSeqId>), ALTERNATIVE(int, one<kSeqInt>),
              ALTERNATIVE(packed_int, packed_intervals), ALTERNATIVE(pnt, one<kSeqPnt>),
              ALTERNATIVE(packed_pnt, one<kPackSeqPnt>), ALTERNATIVE(mix, kSeqLocSet),
              ALTERNATIVE(equiv, kSeqLocSet), ALTERNATIVE(bond, one<kSeqBond>),
              ALTERNATIVE(feat, one<kFeatId>))
FUNCTIONS(SeqLoc, SeqLoc, kSeqLoc)
constinit const List kSeqLocSet(kSeqLoc, List::kRefused, SEV_FATAL,
                                "Empty SET OF Seq-loc.  line %ld");
// This list is also the codec of the mix and equiv alternatives above, so a change to how it
// treats empty sets reaches nested locations too.
SET_FUNCTIONS(SeqLoc, SeqLoc, kSeqLocSet)

SeqLoc* SeqLocCopy(const SeqLoc* location) {
  // Unlike SeqIdDup, this copy goes through the ASN.1 writer and reader, so it depends on the
  // location being one that both accept.
  return AsnIoMemCopy(location, SeqLocAsnRead, SeqLocAsnWrite);
}

// These chains have no struct of their own, so the macro gives each a reader and a writer from a
// codec and the name of its ASN.1 type.
#define LOCATION_LIST(prefix, codec, own_type)                                \
  SeqLoc* prefix##AsnRead(AsnIo* in, AsnType* type) {                         \
    return static_cast<SeqLoc*>(read_alone(codec, in, type, unit, own_type)); \
  }                                                                           \
  bool prefix##AsnWrite(const SeqLoc* chain, AsnIo* out, AsnType* type) {     \
    return write_alone(codec, chain, out, type, unit, own_type);              \
  }
// Mix and equiv share a codec and differ only in the type name.
LOCATION_LIST(SeqLocMix, kSeqLocSet, "Seq-loc-mix")
LOCATION_LIST(SeqLocEquiv, kSeqLocSet, "Seq-loc-equiv")
LOCATION_LIST(PackSeqInt, packed_intervals, "Packed-seqint")
#undef LOCATION_LIST

int16_t SeqLocLabel(const SeqLoc* location, char* buffer, int16_t length, uint8_t kind) {
  if (!location || length < 1) return 0;
  return write_label(buffer, length, kind, "SeqLoc", [location](LabelWriter& label) {
    char* printed = SeqLocPrint(location);
    label.add(printed);
    // SeqLocPrint hands over a new text, so it is released once the label has taken it.
    Qel_MemFree(printed);
  });
}

int32_t PackSeqPntNum(const PackSeqPnt* first) {
  int32_t count = 0;
  for (const PackSeqPnt& block : each(first)) count += block.used;
  return count;
}

// Finds the point by taking off the size of each block passed: with 100 points in the first block,
// index 150 becomes 50 in the second. Since used is subtracted and not a fixed 100, partly filled
// blocks are counted correctly.
int32_t PackSeqPntGet(const PackSeqPnt* first, int32_t index) {
  if (index < 0) return -1;
  for (const PackSeqPnt& block : each(first)) {
    if (index < block.used) return block.pnts[index];
    index -= block.used;
  }
  return -1;
}

// Appends to the last block, whichever block of the chain is passed in. Negative points are
// refused, which keeps -1 free as the answer of PackSeqPntGet for an index outside.
bool PackSeqPntPut(PackSeqPnt* block, int32_t point) {
  if (!block || point < 0) return false;
  while (block->next) block = block->next;
  // A full block gets a successor, and block moves onto it, so the point below lands in its first
  // place. A block is extended only when a point is waiting, so no empty block is left at the end.
  if (block->used == std::size(block->pnts)) block = block->next = PackSeqPntNew();
  block->pnts[block->used++] = point;
  return true;
}

}  // namespace quorl
