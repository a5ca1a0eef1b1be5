// The names of the data model's records, for headers that only point at them.
//
// A choice of the data model is a ValNode: its `choice` is the alternative, counted from 1, and its
// data holds the alternative's value. Each such choice has a name of its own here.
#pragma once

#include "runtime/types.h"

namespace quorl {

// A choice that is kept inside its owner's record.
struct Choice {
  uint8_t choice;  // 0 when not set
  DataValue value;
};

// The record that a choice holds: record_of<SeqInt>(location).
template <class T>
T* record_of(const ValNode* node) {
  return static_cast<T*>(node->data.pointer_value);
}
template <class T>
T* record_of(const Choice& choice) {
  return static_cast<T*>(choice.value.pointer_value);
}

// general.h
struct Date;
struct ObjectId;
struct Dbtag;
struct NameStd;
struct PersonId;
struct IntFuzz;
struct UserObject;
struct UserField;

// location.h
using SeqId = ValNode;
using SeqLoc = ValNode;
struct SeqInt;
struct SeqPnt;
struct PackSeqPnt;
struct SeqBond;
struct TextSeqId;
struct PatentSeqId;
struct Kxim;
struct PDBSeqId;

// alignment.h, spliced_alignment.h
struct SeqAlign;
struct Score;
struct DenseDiag;
struct DenseSeg;
struct StdSeg;
struct PackSeg;
struct SplicedSeg;
struct SparseSeg;

// sequence.h, residue_data.h, descriptor.h, annotation.h, entry.h
struct Bioseq;
struct SeqHist;
struct SeqGap;
struct SeqLit;
using DeltaSeq = ValNode;
using SeqDescr = ValNode;  // one descriptor; a list of them is a chain
using Numbering = ValNode;
struct MolInfo;
struct Pubdesc;
struct SeqAnnot;
using AnnotId = ValNode;
using AnnotDesc = ValNode;
struct AlignDef;
struct BioseqSet;
using SeqEntry = ValNode;

// residue_codes.h, genetic_code.h
struct SeqCodeTable;
struct SeqMapTable;
struct SeqCodeSet;
using GeneticCode = ValNode;

// database_blocks.h
struct EMBLBlock;
struct SPBlock;
struct PirBlock;
struct VQBlock;
struct PrfBlock;
struct PdbBlock;

// feature.h, gene_rna_protein.h, organism.h
struct SeqFeat;
using FeatId = Choice;
using SeqFeatData = Choice;
struct VQQual;
struct SeqFeatXref;
struct CdRegion;
struct CodeBreak;
struct ImpFeat;
struct CloneRef;
struct GeneRef;
struct ProtRef;
struct RnaRef;
struct TrnaExt;
struct Txinit;
using RsiteRef = ValNode;
struct OrgRef;
struct OrgName;
struct BioSource;

// feature_table.h, graph.h, score_matrix.h, definition_line.h
struct SeqTable;
struct SeqGraph;
struct Pssm;
struct PssmWithParameters;
struct QuorlDefLine;

// citation/
using Pub = ValNode;
using PubSet = ValNode;
using Title = ValNode;
using ArticleId = ValNode;
struct Affil;
struct Author;
struct AuthList;
struct Imprint;
struct CitArt;
struct CitJour;
struct CitBook;
struct CitPat;
struct IdPat;
struct CitGen;
struct CitSub;
struct PharlitEntry;
struct LumedoEntry;

// exchange/
struct SeqSubmit;
struct SubmitBlock;
struct ContactInfo;
struct Project;
struct VQSeq;
struct TSeq;

}  // namespace quorl
