// One biological sequence: its identifiers, descriptors, molecule, residues (or what it is built
// from), annotations and history.
#pragma once

#include "objects/forward.h"
#include "objects/index_block.h"

namespace quorl {

enum : uint8_t {
  REPR_NOT_SET = 0,
  REPR_VIRTUAL = 1,
  REPR_RAW = 2,
  REPR_SEG = 3,
  REPR_CONST = 4,
  REPR_REF = 5,
  REPR_CONSEN = 6,
  REPR_MAP = 7,
  REPR_DELTA = 8,
  REPR_OTHER = 255
};
enum : uint8_t {
  MOL_NOT_SET = 0,
  MOL_DNA = 1,
  MOL_RNA = 2,
  MOL_AA = 3,
  MOL_NA = 4,
  MOL_OTHER = 255
};
constexpr bool is_nucleotide(uint8_t molecule) {
  return molecule == MOL_DNA || molecule == MOL_RNA || molecule == MOL_NA;
}
enum : uint8_t {
  TOPOLOGY_NOT_SET = 0,
  TOPOLOGY_LINEAR = 1,
  TOPOLOGY_CIRCULAR = 2,
  TOPOLOGY_TANDEM = 3,
  TOPOLOGY_OTHER = 255
};
enum : uint8_t {
  STRANDEDNESS_NOT_SET = 0,
  STRANDEDNESS_SS = 1,
  STRANDEDNESS_DS = 2,
  STRANDEDNESS_MIXED = 3,
  STRANDEDNESS_OTHER = 255
};
enum : uint8_t { SEQEXT_SEG = 1, SEQEXT_REF, SEQEXT_MAP, SEQEXT_DELTA };

struct Bioseq {
  SeqId* id;
  SeqDescr* descr;
  uint8_t repr;    // REPR_...
  uint8_t mol;     // MOL_...
  int32_t length;  // -1 when unknown
  IntFuzz* fuzz;
  uint8_t topology;       // TOPOLOGY_...
  uint8_t strand;         // STRANDEDNESS_...
  uint8_t seq_data_type;  // SEQCODE_..., the alphabet of seq_data
  uint8_t seq_ext_type;   // SEQEXT_..., 0 when there is none
  void* seq_data;         // a ByteStore, or a SeqGap for SEQCODE_GAP
  void* seq_ext;          // by type: SeqLoc chain, one SeqLoc, SeqFeat chain, DeltaSeq chain
  SeqAnnot* annot;
  SeqHist* hist;
  IndexBlock index;
  SeqEntry* entry;          // the node that wraps this sequence
  ObjMgrData* data_record;  // the object manager's record of this sequence, once it was asked for
};

// What a sequence is built from. Null when there is nothing, and when a damaged record has
// something else there than its representation says.
SeqLoc* sequence_segments(const Bioseq*);       // REPR_SEG: a chain; REPR_REF: one location
SeqFeat* sequence_map(const Bioseq*);           // REPR_MAP
DeltaSeq* sequence_delta_parts(const Bioseq*);  // REPR_DELTA

struct SeqHist {
  SeqAlign* assembly;
  Date* replace_date;
  SeqId* replace_ids;
  Date* replaced_by_date;
  SeqId* replaced_by_ids;
  bool deleted;
  Date* deleted_date;
};

bool SeqAsnLoad();
bool BioseqLoad();  // with the residue alphabets

Bioseq* BioseqNew();
Bioseq* BioseqFree(Bioseq*);
Bioseq* BioseqAsnRead(AsnIo*, AsnType*);
bool BioseqAsnWrite(const Bioseq*, AsnIo*, AsnType*);
Bioseq* BioseqFreeComponents(Bioseq*);  // all but the identifiers
// The sequence's own members (representation to history).
bool BioseqInstAsnRead(Bioseq*, AsnIo*, AsnType*);
bool BioseqInstAsnWrite(const Bioseq*, AsnIo*, AsnType*);
int16_t BioseqLabel(const Bioseq*, char* buffer, int16_t length, uint8_t kind);

SeqHist* SeqHistNew();
SeqHist* SeqHistFree(SeqHist*);
SeqHist* SeqHistAsnRead(AsnIo*, AsnType*);
bool SeqHistAsnWrite(const SeqHist*, AsnIo*, AsnType*);

}  // namespace quorl
