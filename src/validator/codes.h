// What the validator can find wrong: eight categories of errors and the names of their kinds.
//
// A category is an enumeration, so that a message cannot pair a kind with another category's
// number. The names stand in message files and in the scripts of users: they stay as they are.
#pragma once

#include <cstdint>

namespace quorl {

// clang-format off
#define VALID_INST_ERRORS(X) \
  X(ExtNotAllowed) X(ExtBadOrMissing) X(SeqDataNotFound) X(SeqDataNotAllowed) X(ReprInvalid) \
  X(CircularProtein) X(DSProtein) X(MolNotSet) X(MolOther) X(FuzzyLen) X(InvalidLen) \
  X(InvalidAlphabet) X(SeqDataLenWrong) X(SeqPortFail) X(InvalidResidue) X(StopInProtein) \
  X(PartialInconsistent) X(ShortSeq) X(NoIdOnBioseq) X(BadDeltaSeq) X(LongHtgsSequence) \
  X(LongLiteralSequence) X(SequenceExceeds350kbp) X(ConflictingIdsOnBioseq) X(MolNuclAcid) \
  X(ConflictingBiomolTech) X(SeqIdNameHasSpace) X(IdOnMultipleBioseqs) \
  X(DuplicateSegmentReferences) X(TrailingX) X(BadSeqIdFormat) X(PartsOutOfOrder) \
  X(BadSecondaryAccn) X(ZeroKxNumber) X(RnaDnaConflict) X(HistoryKxCollision) \
  X(KxWithoutAccession) X(MultipleAccessions) X(HistAssemblyMissing) X(TerminalNs) \
  X(UnexpectedIdentifierChange) X(InternalNsInSeqLit) X(SeqLitGapLength0) X(TpaAssmeblyProblem) \
  X(SeqLocLength) X(MissingGaps) X(CompleteTitleProblem) X(CompleteCircleProblem) X(BadHTGSeq) \
  X(GapInProtein) X(BadProteinStart) X(TerminalGap) X(OverlappingDeltaRange) X(LeadingX) \
  X(InternalNsInSeqRaw) X(InternalNsAdjacentToGap) X(CaseDifferenceInSeqID) \
  X(DeltaComponentIsKx0) X(FarFetchFailure) X(InternalGapsInSeqRaw) X(SelfReferentialSequence) \
  X(WholeComponent) X(TSAHistAssemblyMissing) X(ProteinsHaveGeneralID) X(HighNContent) \
  X(SeqLitDataLength0) X(DSmRNA) X(HighNContentStretch) X(HighNContentPercent)

// The place in a list is the number of the kind, from 1: BioSourceMissing is 1 and InvalidForType
// 2. The same name may stand in another list with another number, as InvalidForType does as 1
// among the feature errors; the scoped enumerations keep them apart.
#define VALID_DESCR_ERRORS(X) \
  X(BioSourceMissing) X(InvalidForType) X(FileOpenCollision) X(Unknown) X(NoPubFound) \
  X(NoOrgFound) X(MultipleBioSources) X(NoMolInfoFound) X(BadCountryCode) X(NoTaxonID) \
  X(InconsistentBioSources) X(MissingLineage) X(SerialInComment) X(BioSourceNeedsFocus) \
  X(BadOrganelle) X(MultipleChromosomes) X(BadSubSource) X(BadOrgMod) \
  X(InconsistentProteinTitle) X(Inconsistent) X(ObsoleteSourceLocation) X(ObsoleteSourceQual) \
  X(StructuredSourceNote) X(UnnecessaryBioSourceFocus) X(PellorinTrackingWithoutStatus) \
  X(UnwantedCompleteFlag) X(CollidingPublications) X(TransgenicProblem) X(TaxonomyLookupProblem) \
  X(MultipleTitles) X(PellorinTrackingOnNonTovlith) X(BioSourceInconsistency) \
  X(FastaBracketTitle) X(MissingText) X(BadCollectionDate) X(BadPCRPrimerSequence) \
  X(BadPunctuation) X(BadPCRPrimerName) X(BioSourceOnProtein) X(BioSourceDbTagConflict) \
  X(DuplicatePCRPrimerSequence) X(MultipleNames) X(MultipleComments) X(LatLonProblem) \
  X(LatLonFormat) X(LatLonRange) X(LatLonValue) X(LatLonCountry) X(LatLonState) \
  X(BadSpecificHost) X(PellorinTrackingIllegalStatus) X(ReplacedCountryCode) \
  X(BadInstitutionCode) X(BadCollectionCode) X(BadVoucherID) X(UnstructuredVoucher) \
  X(ChromosomeLocation) X(MultipleSourceQualifiers) X(UnbalancedParentheses) \
  X(MultipleSourceVouchers) X(BadCountryCapitalization) X(WrongVoucherType) X(UserObjectProblem) \
  X(TitleHasLMID) X(BadKeyword) X(NoOrganismInTitle) X(MissingChromosome) X(LatLonAdjacent)

// A new kind belongs at the end. Put before BadDate, it would move BadDate from 8 to 9, and
// numbers already written down or used in the message file would then point to the wrong kind.
#define VALID_GENERIC_ERRORS(X) \
  X(NonAsciiAsn) X(Spell) X(AuthorListHasEtAl) X(MissingPubInfo) X(UnnecessaryPubEquiv) \
  X(BadPageNumbering) X(PharlitEntryPub) X(BadDate) X(StructuredCitGenCit) \
  X(CollidingSerialNumbers) X(EmbeddedScript) X(PublicationInconsistency) X(SgmlPresentInText) \
  X(UnexpectedPubStatusComment)

// Spelling matters as much as order: codes.cpp makes the text of each name from the entry itself,
// so renaming one changes both the enumerator and what GetValidErrorName returns.
#define VALID_PKG_ERRORS(X) \
  X(NoCdRegionPtr) X(NucProtProblem) X(SegSetProblem) X(EmptySet) X(NucProtNotSegSet) \
  X(SegSetNotParts) X(SegSetMixedBioseqs) X(PartsSetMixedBioseqs) X(PartsSetHasSets) \
  X(FeaturePackagingProblem) X(GenomicProductPackagingProblem) X(InconsistentMolInfoBiomols) \
  X(ArchaicFeatureLocation) X(ArchaicFeatureProduct) X(GraphPackagingProblem) \
  X(InternalMardeckSet) X(ConSetProblem) X(NoBioseqFound) X(INSDTovlithPackaging) \
  X(GPSnonGPSPackaging) X(TovlithPopSet) X(BioseqSetClassNotSet)

// The longest of the lists. The enumerations hold their values in a uint8_t, so none of the lists
// can grow beyond 255 kinds; the compiler rejects an enumerator that doesn't fit.
#define VALID_FEAT_ERRORS(X) \
  X(InvalidForType) X(PartialProblem) X(InvalidType) X(Range) X(MixedStrand) X(SeqLocOrder) \
  X(CdTransFail) X(StartCodon) X(InternalStop) X(NoProtein) X(MisMatchAA) X(TransLen) X(NoStop) \
  X(TranslExcept) X(NoProtRefFound) X(NotSpliceConsensus) X(OrfCdsHasProduct) \
  X(GeneRefHasNoData) X(ExceptInconsistent) X(ProtRefHasNoData) X(GenCodeMismatch) X(RNAtype0) \
  X(UnknownImpFeatKey) X(UnknownImpFeatQual) X(WrongQualOnImpFeat) X(MissingQualOnImpFeat) \
  X(PseudoCdsHasProduct) X(IllegalDbXref) X(FarLocation) X(DuplicateFeat) X(UnnecessaryGeneXref) \
  X(TranslExceptPhase) X(TrnaCodonWrong) X(BothStrands) X(CDSgeneRange) X(CDSmRNArange) \
  X(OverlappingPeptideFeat) X(SerialInComment) X(MultipleCDSproducts) X(FocusOnBioSourceFeature) \
  X(PeptideFeatOutOfFrame) X(InvalidQualifierValue) X(MultipleMRNAproducts) X(mRNAgeneRange) \
  X(TranscriptLen) X(TranscriptMismatches) X(CDSproductPackagingProblem) X(DuplicateInterval) \
  X(PolyAsiteNotPoint) X(ImpFeatBadLoc) X(LocOnSegmentedBioseq) X(UnnecessaryCitPubEquiv) \
  X(ImpCDShasTranslation) X(ImpCDSnotPseudo) X(MissingMRNAproduct) X(AbuttingIntervals) \
  X(CollidingGeneNames) X(MultiIntervalGene) X(FeatContentDup) X(BadProductSeqId) \
  X(RnaProductMismatch) X(MissingCDSproduct) X(BadTrnaCodon) X(BadTrnaAA) X(OnlyGeneXrefs) \
  X(UTRdoesNotAbutCDS) X(BadConflictFlag) X(ConflictFlagSet) X(LocusTagProblem) \
  X(CollidingLocusTags) X(AltStartCodon) X(PartialsInconsistent) X(GenesInconsistent) \
  X(DuplicateTranslExcept) X(TranslExceptAndRnaEditing) X(NoNameForProtein) \
  X(TaxonDbxrefOnFeature) X(UnindexedFeature) X(CDSmRNAmismatch) X(UnnecessaryException) \
  X(LocusTagProductMismatch) X(MrnaTransFail) X(PseudoCdsViaGeneHasProduct) X(MissingGeneXref) \
  X(FeatureCitationProblem) X(NestedSeqLocMix) X(WrongQualOnFeature) X(MissingQualOnFeature) \
  X(CodonQualifierUsed) X(UnknownFeatureQual) X(BadCharInAuthorName) X(PolyATail) \
  X(ProteinNameEndsInBracket) X(CDSwithMultipleMRNAs) X(MultipleEquivBioSources) \
  X(MultipleEquivPublications) X(BadFullLengthFeature) X(RedundantFields) \
  X(CDSwithNoMRNAOverlap) X(FeatureProductInconsistency) X(ImproperBondLocation) \
  X(GeneXrefWithoutGene) X(SeqFeatXrefProblem) X(ProductFetchFailure) X(SuspiciousGeneXref) \
  X(MissingTrnaAA) X(CollidingFeatureIDs) X(ExceptionProblem) X(PolyAsignalNotRange) \
  X(OldLocusTagMismtach) X(DuplicateGeneOntologyTerm) X(InvalidInferenceValue) \
  X(HpotheticalProteinMismatch) X(FeatureRefersToAccession) X(SelfReferentialProduct) \
  X(ITSdoesNotAbutRRNA) X(FeatureSeqIDCaseDifference) X(FeatureLocationIsKx0) \
  X(GapFeatureProblem) X(PseudoCdsHasProtXref) X(ErroneousException) X(SegmentedGeneProblem) \
  X(WholeLocation) X(BadEcNumberFormat) X(BadEcNumberValue) X(EcNumberProblem) \
  X(VectorContamination) X(MinusStrandProtein) X(BadProteinName) X(GeneXrefWithoutLocus) \
  X(UTRdoesNotExtendToEnd) X(CDShasTooManyXs) X(SuspiciousFrame) X(TerminalXDiscrepancy) \
  X(UnnecessaryTranslExcept) X(SuspiciousQualifierValue) X(NotSpliceConsensusDonor) \
  X(NotSpliceConsensusAcceptor) X(RareSpliceConsensusDonor) X(SeqFeatXrefNotReciprocal) \
  X(SeqFeatXrefFeatureMissing) X(FeatureInsideGap) X(FeatureCrossesGap) X(BadAuthorSuffix) \
  X(BadAnticodonAA) X(BadAnticodonCodon) X(BadAnticodonStrand) X(UndesiredGeneSynonym) \
  X(UndesiredProteinName) X(FeatureBeginsOrEndsInGap) X(GeneOntologyTermMissingGOID) \
  X(PseudoRnaHasProduct) X(PseudoRnaViaGeneHasProduct) X(BadRRNAcomponentOrder) \
  X(BadRRNAcomponentOverlap) X(MissingGeneLocusTag) X(MultipleProtRefs) X(BadInternalCharacter) \
  X(BadTrailingCharacter) X(BadTrailingHyphen) X(MultipleGeneOverlap) X(BadCharInAuthorLastName) \
  X(PseudoCDSmRNArange) X(ExtendablePartialProblem) X(GeneXrefNeeded) X(RubiscoProblem) \
  X(UnqualifiedException) X(ProteinNameHasLMID) X(BadGeneOntologyFormat) \
  X(InconsistentGeneOntologyTermAndId) X(MultiplyAnnotatedGenes) X(ReplicatedGeneSequence) \
  X(ShortIntron) X(GeneXrefStrandProblem) X(CDSmRNAXrefLocationProblem)

// Alignment checks in alignments/structure.cpp report these kinds, apart from QuorlAligns and
// ShortAln, which they don't use. Kinds that start with Segs are for parts with rows of their own,
// those with AlignDim for an alignment that has one set of rows.
#define VALID_ALIGN_ERRORS(X) \
  X(SeqIdProblem) X(StrandRev) X(DensegLenStart) X(StartLessthanZero) X(StartMorethanBiolen) \
  X(EndLessthanZero) X(EndMorethanBiolen) X(LenLessthanZero) X(LenMorethanBiolen) X(SumLenStart) \
  X(AlignDimSeqIdNotMatch) X(SegsDimSeqIdNotMatch) X(FastaLike) X(NullSegs) X(SegmentGap) \
  X(SegsDimOne) X(AlignDimOne) X(Segtype) X(QuorlAligns) X(PercentIdentity) X(ShortAln) \
  X(UnexpectedAlignmentType)

// Related kinds needn't stand together, as numbers follow the place and not the meaning:
// GraphACGTScore is 13 and GraphACGTScoreMany 18.
#define VALID_GRAPH_ERRORS(X) \
  X(GraphMin) X(GraphMax) X(GraphBelow) X(GraphAbove) X(GraphByteLen) X(GraphOutOfOrder) \
  X(GraphBioseqLen) X(GraphSeqLitLen) X(GraphSeqLocLen) X(GraphStartPhase) X(GraphStopPhase) \
  X(GraphDiffNumber) X(GraphACGTScore) X(GraphNScore) X(GraphGapScore) X(GraphOverlap) \
  X(GraphBioseqId) X(GraphACGTScoreMany) X(GraphNScoreMany) X(GraphLocInvalid)

// With two entries, 1 and 2 are the only subcodes that have a name in this category;
// GetValidErrorName(8, 3) gives null.
#define VALID_ANNOT_ERRORS(X) \
  X(AnnotIDs) X(AnnotLOCs)

// clang-format on

#define VALID_ENUMERATOR(name) name,
// Each list is expanded behind `none`, which takes 0, so that the first kind becomes 1 as in the
// message file. The name tables in codes.cpp have no entry for `none` and are therefore read at
// subcode - 1. Both sides expand the same list and can't drift apart.
enum class InstError : uint8_t { none, VALID_INST_ERRORS(VALID_ENUMERATOR) };
enum class DescrError : uint8_t { none, VALID_DESCR_ERRORS(VALID_ENUMERATOR) };
enum class GenericError : uint8_t { none, VALID_GENERIC_ERRORS(VALID_ENUMERATOR) };
enum class PkgError : uint8_t { none, VALID_PKG_ERRORS(VALID_ENUMERATOR) };
enum class FeatError : uint8_t { none, VALID_FEAT_ERRORS(VALID_ENUMERATOR) };
// Worked through for one kind: StrandRev is second in its list, so its value is 2, and its name is
// found at index 1 of the table.
enum class AlignError : uint8_t { none, VALID_ALIGN_ERRORS(VALID_ENUMERATOR) };
enum class GraphError : uint8_t { none, VALID_GRAPH_ERRORS(VALID_ENUMERATOR) };
enum class AnnotError : uint8_t { none, VALID_ANNOT_ERRORS(VALID_ENUMERATOR) };
#undef VALID_ENUMERATOR

// The pair of numbers under which a fault is known outside the enumerations. It can be built only
// from one of the eight enumerations, or copied, so category and subcode fit together from the
// start. The fields stay open to change, however, and a later assignment isn't checked.
struct ErrorKind {
  uint8_t category;  // from 1, in the order above
  uint8_t subcode;   // from 1, in the order of its list

  // The constructors are not explicit on purpose of use: a function that takes an ErrorKind can be
  // called with a plain InstError::ShortSeq. The type of the argument selects the constructor and
  // with it the category, so two enumerations must never share a number. A value of `none` gives
  // subcode 0, for which there is no name.
  constexpr ErrorKind(InstError kind) : category(1), subcode(uint8_t(kind)) {}
  constexpr ErrorKind(DescrError kind) : category(2), subcode(uint8_t(kind)) {}
  constexpr ErrorKind(GenericError kind) : category(3), subcode(uint8_t(kind)) {}
  constexpr ErrorKind(PkgError kind) : category(4), subcode(uint8_t(kind)) {}
  constexpr ErrorKind(FeatError kind) : category(5), subcode(uint8_t(kind)) {}
  // AlignError::StrandRev becomes category 6 and subcode 2, which the name functions turn back
  // into "SEQ_ALIGN" and "StrandRev".
  constexpr ErrorKind(AlignError kind) : category(6), subcode(uint8_t(kind)) {}
  constexpr ErrorKind(GraphError kind) : category(7), subcode(uint8_t(kind)) {}
  // A ninth category would need a list, an enumeration, a constructor here with the next number,
  // and a name table with its row at the end of kCategories in codes.cpp. Without that row both
  // name functions return null for it.
  constexpr ErrorKind(AnnotError kind) : category(8), subcode(uint8_t(kind)) {}
};

// "SEQ_INST" for 1 and so on; null for numbers that there are not.
const char* GetValidCategoryName(int category);
// Null when either number is out of range, which includes subcode 0, so test the result before
// printing it. The text lives as long as the program and must not be freed.
const char* GetValidErrorName(int category, int subcode);
// What the message file "valid.msg" says of it; null when there is none.
const char* GetValidExplanation(int category, int subcode);

}  // namespace quorl
