// The segments of two special alignments: a transcript or protein laid onto a genome exon by exon
// (SplicedSeg), and pairwise rows against one master sequence (SparseSeg).
#pragma once

#include "objects/forward.h"

namespace quorl {

// Plain structs that form two trees: a SplicedSeg leads to a chain of exons and each exon to a
// chain of chunks, while a SparseSeg leads to a chain of pairwise rows. Where a value can take
// several forms it is a ValNode, and one of the enums that start at 1 tells which form it has.
// Those ValNode types have no New function, since they have no struct of their own.
enum : uint16_t { PRODUCT_TRANSCRIPT = 0, PRODUCT_PROTEIN = 1 };
enum : uint8_t { PRODUCTPOS_NUCPOS = 1, PRODUCTPOS_PROTPOS };
enum : uint8_t {
  CHUNK_MATCH = 1,
  CHUNK_MISMATCH,
  CHUNK_DIAG,
  CHUNK_PRODUCT_INS,
  CHUNK_GENOMIC_INS
};
enum : uint8_t { SPLICED_START_CODON_FOUND = 1, SPLICED_STOP_CODON_FOUND };

using ProductPos = ValNode;          // NUCPOS an integer, PROTPOS a ProtPos
using SplicedExonChunk = ValNode;    // a length
using SplicedSegModifier = ValNode;  // a Boolean

struct SplicedExon;
struct SparseAlign;
struct SparseSegExt;

struct SplicedSeg {
  // Zero in one of these four members does not say whether a value was given; its bit here does.
  uint32_t present_bits;  // product_strand, genomic_strand, poly_a, product_length
  SeqId *product_id, *genomic_id;
  uint16_t product_strand, genomic_strand;
  // Zero is PRODUCT_TRANSCRIPT and there is no present bit for this member, so an unset type reads
  // as a transcript.
  uint16_t product_type;  // PRODUCT_...
  SplicedExon* exons;
  int32_t poly_a;
  int32_t product_length;
  SplicedSegModifier* modifiers;
};

struct SpliceSite {
  char* bases;
};

struct ProtPos {
  int32_t amin, frame;
};

struct SplicedExon {
  SplicedExon* next;
  // Test the choice before using the data: a PRODUCTPOS_PROTPOS node holds a pointer, and a
  // PRODUCTPOS_NUCPOS node holds a plain number that must not be followed.
  ProductPos *product_start, *product_end;
  int32_t genomic_start, genomic_end;
  SeqId *product_id, *genomic_id;
  // Unlike SplicedSeg, an exon has no present bits, so a strand of 0 looks the same as one that
  // was not given.
  uint16_t product_strand, genomic_strand;
  SplicedExonChunk* parts;
  Score* scores;
  SpliceSite *acceptor_before_exon, *donor_after_exon;
  bool partial;
  UserObject* ext;
};

struct SparseSeg {
  SeqId* master_id;
  SparseAlign* rows;
  Score* row_scores;
  SparseSegExt* ext;
};

struct SparseAlign {
  SparseAlign* next;
  SeqId *first_id, *second_id;
  int32_t numseg;
  // The chains run in step, the nth nodes together describing segment n. Adding or removing a
  // segment means changing each chain in use, and numseg with them.
  ValNode *first_starts, *second_starts, *lens, *second_strands;  // integers
  Score* seg_scores;
};

struct SparseSegExt {
  SparseSegExt* next;
  int32_t index;
};

SplicedSeg* SplicedSegNew();
SplicedSeg* SplicedSegFree(SplicedSeg*);
SplicedSeg* SplicedSegAsnRead(AsnIo*, AsnType*);
bool SplicedSegAsnWrite(const SplicedSeg*, AsnIo*, AsnType*);
SplicedExon* SplicedExonNew();
SplicedExon* SplicedExonFree(SplicedExon*);
SplicedExon* SplicedExonAsnRead(AsnIo*, AsnType*);
bool SplicedExonAsnWrite(const SplicedExon*, AsnIo*, AsnType*);
SpliceSite* SpliceSiteNew();
SpliceSite* SpliceSiteFree(SpliceSite*);
SpliceSite* SpliceSiteAsnRead(AsnIo*, AsnType*);
bool SpliceSiteAsnWrite(const SpliceSite*, AsnIo*, AsnType*);
ProtPos* ProtPosNew();
ProtPos* ProtPosFree(ProtPos*);
ProtPos* ProtPosAsnRead(AsnIo*, AsnType*);
bool ProtPosAsnWrite(const ProtPos*, AsnIo*, AsnType*);
SparseSeg* SparseSegNew();
SparseSeg* SparseSegFree(SparseSeg*);
SparseSeg* SparseSegAsnRead(AsnIo*, AsnType*);
bool SparseSegAsnWrite(const SparseSeg*, AsnIo*, AsnType*);
SparseAlign* SparseAlignNew();
SparseAlign* SparseAlignFree(SparseAlign*);
SparseAlign* SparseAlignAsnRead(AsnIo*, AsnType*);
bool SparseAlignAsnWrite(const SparseAlign*, AsnIo*, AsnType*);
SparseSegExt* SparseSegExtNew();
SparseSegExt* SparseSegExtFree(SparseSegExt*);
SparseSegExt* SparseSegExtAsnRead(AsnIo*, AsnType*);
bool SparseSegExtAsnWrite(const SparseSegExt*, AsnIo*, AsnType*);
ProductPos* ProductPosFree(ProductPos*);
ProductPos* ProductPosAsnRead(AsnIo*, AsnType*);
bool ProductPosAsnWrite(const ProductPos*, AsnIo*, AsnType*);
SplicedExonChunk* SplicedExonChunkFree(SplicedExonChunk*);
SplicedExonChunk* SplicedExonChunkAsnRead(AsnIo*, AsnType*);
bool SplicedExonChunkAsnWrite(const SplicedExonChunk*, AsnIo*, AsnType*);
SplicedSegModifier* SplicedSegModifierFree(SplicedSegModifier*);
SplicedSegModifier* SplicedSegModifierAsnRead(AsnIo*, AsnType*);
bool SplicedSegModifierAsnWrite(const SplicedSegModifier*, AsnIo*, AsnType*);

}  // namespace quorl
