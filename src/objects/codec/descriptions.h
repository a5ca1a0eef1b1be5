// The descriptions of all records (codec.h), by which the modules of the data model refer to each
// other's: kSeqInt is that of SeqInt. Each is defined in its record's own module.
#pragma once

#include "objects/forward.h"

namespace quorl {

// Lets modules name the constant description of a record or choice without including the module
// that defines it. Two lists hold the names, and two short-lived macros turn each name into
// declarations: a record gets its struct, its constant and a DescriptionOf specialization, a
// choice gets the constant alone. Generic code can thus go from a record's struct to its
// description at compile time, while code that means a choice has to name the constant. No
// constant is defined here, so a listed name that is used needs its definition elsewhere to link.
class List;
// An incomplete type is enough, because this header only declares constants of it and binds
// references to them.
class Record;

// clang-format off
#define QUORL_RECORDS(X)                                                                         \
  /* general */                                                                                  \
  X(Date) X(ObjectId) X(Dbtag) X(NameStd) X(PersonId) X(IntFuzz) X(UserObject) X(UserField)      \
  /* location */                                                                                 \
  X(SeqInt) X(SeqPnt) X(PackSeqPnt) X(SeqBond) X(TextSeqId) X(PatentSeqId) X(Kxim) X(PDBSeqId)   \
  /* alignment */                                                                                \
  X(SeqAlign) X(Score) X(DenseDiag) X(DenseSeg) X(StdSeg) X(PackSeg) X(SplicedSeg)               \
  X(SplicedExon) X(SpliceSite) X(ProtPos) X(SparseSeg) X(SparseAlign) X(SparseSegExt)            \
  /* sequence */                                                                                 \
  X(Bioseq) X(SeqHist) X(SeqGap) X(SeqLit) X(MolInfo) X(Pubdesc) X(NumCont) X(NumEnum)           \
  X(NumReal) X(SeqAnnot) X(TextAnnotId) X(AlignDef) X(BioseqSet) X(SeqCodeTable) X(SeqMapTable)  \
  X(SeqCodeSet) X(EMBLBlock) X(SPBlock) X(PirBlock) X(VQBlock) X(PrfBlock) X(PdbBlock)           \
  /* feature */                                                                                  \
  X(SeqFeat) X(VQQual) X(SeqFeatXref) X(CdRegion) X(CodeBreak) X(ImpFeat) X(CloneRef)            \
  X(CloneSeq) X(GeneNomenclature) X(GeneRef) X(ProtRef) X(RNAQual) X(RNAGen) X(RnaRef) X(Txinit) \
  X(OrgRef) X(BinomialOrgName) X(OrgMod) X(TaxElement) X(OrgName) X(SubSource) X(PCRPrimer)      \
  X(PCRReaction) X(BioSource) X(FeatDef) X(FeatDispGroup) X(SeqTableColumnInfo)                  \
  X(SeqTableColumn) X(SeqTable) X(CommonStringTable) X(CommonBytesTable) X(SeqGraph)             \
  X(QuorlDefLine) X(Pssm) X(PssmIntermediateData) X(PssmFinalData) X(PssmParameters)             \
  X(PssmWithParameters) X(BlockProperty) X(CoreBlock) X(LoopConstraint) X(CoreDef)               \
  X(DomdbmakeParameters)                                                                         \
  /* citation */                                                                                 \
  X(Affil) X(Author) X(AuthList) X(CitRetract) X(PubStatusDate) X(Imprint) X(CitArt) X(CitJour)  \
  X(CitBook) X(PatPriority) X(CitPat) X(IdPat) X(CitGen) X(CitSub) X(PharlitEntry)               \
  X(PharlitDorsk) X(PharlitRn) X(PharlitField) X(DocRef) X(LumedoEntry) X(LumedoUrl)             \
  /* exchange */                                                                                 \
  X(VQSeq) X(VQReference) X(VQTagset) X(VQFeature) X(VQXref) X(VQTag) X(VQInterval)              \
  X(VQQualifier) X(VQTagsetRules) X(TSeq) X(SeqSubmit) X(SubmitBlock) X(ContactInfo) X(Project)  \
  X(ProjectDescr) X(Ostrelgene) X(EGDbtag) X(GeneTrack) X(GeneCommentary) X(Maps) X(GeneSource)  \
  X(XtraTerms) X(OtherSource)                                                                    \
  /* print templates */                                                                          \
  X(PrintTemplate) X(PrintFormat) X(PrintFormBlock) X(PrintFormBoolean) X(PrintFormEnum)         \
  X(PrintFormText) X(UserFormat)

// Choices, and records that have their struct from another.
#define QUORL_CHOICES(X)                                                                     \
  X(SeqId) X(SeqLoc) X(ProductPos) X(SplicedExonChunk) X(SplicedSegModifier) X(DeltaSeq)     \
  X(SeqDescr) X(Numbering) X(AnnotId) X(AnnotDesc) X(SeqEntry) X(FeatId) X(SeqFeatData)      \
  X(RsiteRef) X(SeqTableMultiData) X(SeqTableSingleData) X(SeqTableSparseIndex) X(ArticleId) \
  X(Pub) X(PubSet) X(PharlitSi) X(ProjectItem) X(Projdesc) X(MapsMethod) X(INSDSeq)          \
  X(INSDReference) X(INSDTagset) X(INSDFeature) X(INSDXref) X(INSDTag) X(INSDInterval)       \
  X(INSDQualifier) X(INSDTagsetRules) X(PrintForm)
// clang-format on

// The description that belongs to a struct.
template <class T>
struct DescriptionOf;

// For SeqInt this yields the struct SeqInt, the constant kSeqInt and a DescriptionOf whose record
// refers to kSeqInt. The reference can be constexpr although the constant is defined elsewhere, as
// it needs only the object's identity, not its value. T must be a struct of its own: a second name
// for the same struct would specialize DescriptionOf twice, which does not compile.
#define QUORL_DECLARE_RECORD(T)                   \
  struct T;                                       \
  extern const Record k##T;                       \
  template <>                                     \
  struct DescriptionOf<T> {                       \
    static constexpr const Record& record = k##T; \
  };
// These names get no DescriptionOf, so a type never leads to their constant, such as kSeqLoc. The
// extern matters: a const at namespace scope would otherwise be local to each source file.
#define QUORL_DECLARE_CHOICE(T) extern const Record k##T;
// The macros bring their own semicolons, so none follows here. They are undefined afterwards, but
// the two lists stay defined for includers.
QUORL_RECORDS(QUORL_DECLARE_RECORD)
QUORL_CHOICES(QUORL_DECLARE_CHOICE)
#undef QUORL_DECLARE_RECORD
#undef QUORL_DECLARE_CHOICE

// Lists that report it when they are empty, or how far they have come.
extern const List kSeqIdSet, kSeqLocSet, kScoreSet, kSeqAlignSet, kSeqFeatSet, kSeqGraphSet;
// These are of type List, not Record, so they stand outside the macros and have no DescriptionOf.
extern const List kDeltaSeqSet, kTitle, kPubEquiv;

}  // namespace quorl
