// A position-specific score matrix with the data it was made from and the parameters of a profile
// database. Lists of numbers are list nodes that hold one number each.
#pragma once

#include <vector>

#include "objects/forward.h"

namespace quorl {

struct PssmIntermediateData {
  ValNode* resFreqsPerPos;          // integers
  ValNode* weightedResFreqsPerPos;  // reals, as the next four
  ValNode* freqRatios;
  ValNode* informationContent;
  ValNode* gaplessColumnWeights;
  ValNode* sigma;
  ValNode* intervalSizes;    // integers
  ValNode* numMatchingSeqs;  // integers
};

struct PssmFinalData {
  ValNode* scores;  // integers
  double lambda, kappa, h;
  int32_t scalingFactor;
  double lambdaUngapped, kappaUngapped, hUngapped;
};

struct Pssm {
  bool isProtein;
  ObjectId* identifier;
  int32_t numRows;     // size of the alphabet
  int32_t numColumns;  // length of the query
  ValNode* rowLabels;  // texts
  bool byRow;          // false: one column of the matrix after the other
  SeqEntry* query;
  PssmIntermediateData* intermediateData;
  PssmFinalData* finalData;
};

// The lists that have a number for each position and letter.
struct PssmNumbers {
  std::vector<double> freqRatios, scores;
};
// Reads a record that stands alone on the stream, and these lists of it beside it: most of the time
// would go into their nodes.
PssmWithParameters* read_matrix_record(AsnIo* in, PssmNumbers* numbers);

struct BlockProperty {
  BlockProperty* next;
  int32_t type, intvalue;
  char* textvalue;
};

struct CoreBlock {
  CoreBlock* next;
  int32_t start, stop, minstart, maxstop;
  BlockProperty* property;
};

struct LoopConstraint {
  LoopConstraint* next;
  int32_t minlength, maxlength;
};

struct CoreDef {
  int32_t nblocks;
  CoreBlock* blocks;
  LoopConstraint* loops;
};

struct DomdbmakeParameters {
  char* matrixName;
  int32_t gapOpen, gapExtend;
};

struct PssmParameters {
  int32_t pseudocount;
  DomdbmakeParameters* rpsdbparams;
  CoreDef* constraints;
};

struct PssmWithParameters {
  Pssm* pssm;
  PssmParameters* params;
};

bool objscorematAsnLoad();

Pssm* PssmNew();
Pssm* PssmFree(Pssm*);
Pssm* PssmAsnRead(AsnIo*, AsnType*);
bool PssmAsnWrite(const Pssm*, AsnIo*, AsnType*);
PssmIntermediateData* PssmIntermediateDataNew();
PssmIntermediateData* PssmIntermediateDataFree(PssmIntermediateData*);
PssmIntermediateData* PssmIntermediateDataAsnRead(AsnIo*, AsnType*);
bool PssmIntermediateDataAsnWrite(const PssmIntermediateData*, AsnIo*, AsnType*);
PssmFinalData* PssmFinalDataNew();
PssmFinalData* PssmFinalDataFree(PssmFinalData*);
PssmFinalData* PssmFinalDataAsnRead(AsnIo*, AsnType*);
bool PssmFinalDataAsnWrite(const PssmFinalData*, AsnIo*, AsnType*);
PssmParameters* PssmParametersNew();
PssmParameters* PssmParametersFree(PssmParameters*);
PssmParameters* PssmParametersAsnRead(AsnIo*, AsnType*);
bool PssmParametersAsnWrite(const PssmParameters*, AsnIo*, AsnType*);
PssmWithParameters* PssmWithParametersNew();
PssmWithParameters* PssmWithParametersFree(PssmWithParameters*);
PssmWithParameters* PssmWithParametersAsnRead(AsnIo*, AsnType*);
bool PssmWithParametersAsnWrite(const PssmWithParameters*, AsnIo*, AsnType*);
BlockProperty* BlockPropertyNew();
BlockProperty* BlockPropertyFree(BlockProperty*);
BlockProperty* BlockPropertyAsnRead(AsnIo*, AsnType*);
bool BlockPropertyAsnWrite(const BlockProperty*, AsnIo*, AsnType*);
CoreBlock* CoreBlockNew();
CoreBlock* CoreBlockFree(CoreBlock*);
CoreBlock* CoreBlockAsnRead(AsnIo*, AsnType*);
bool CoreBlockAsnWrite(const CoreBlock*, AsnIo*, AsnType*);
LoopConstraint* LoopConstraintNew();
LoopConstraint* LoopConstraintFree(LoopConstraint*);
LoopConstraint* LoopConstraintAsnRead(AsnIo*, AsnType*);
bool LoopConstraintAsnWrite(const LoopConstraint*, AsnIo*, AsnType*);
CoreDef* CoreDefNew();
CoreDef* CoreDefFree(CoreDef*);
CoreDef* CoreDefAsnRead(AsnIo*, AsnType*);
bool CoreDefAsnWrite(const CoreDef*, AsnIo*, AsnType*);
DomdbmakeParameters* DomdbmakeParametersNew();
DomdbmakeParameters* DomdbmakeParametersFree(DomdbmakeParameters*);
DomdbmakeParameters* DomdbmakeParametersAsnRead(AsnIo*, AsnType*);
bool DomdbmakeParametersAsnWrite(const DomdbmakeParameters*, AsnIo*, AsnType*);

}  // namespace quorl
