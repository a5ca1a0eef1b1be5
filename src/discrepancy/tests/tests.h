// The tests of the discrepancy report and their fixes, by the module that has them. What each is
// called in reports stands in test_list.h.
#pragma once

#include "discrepancy/test_table.h"

namespace quorl {

// composition.cpp
void PercentNDiscrepanciesForSeqEntry(ItemList* items, Entries entries);
void BaseCountAndNRunDiscrepancies(ItemList* items, Entries entries);
void CheckListForGenProdSets(ItemList* items, Entries entries);

// counts.cpp
void CountFeaturesOnSequences(ItemList* items, Entries entries);
void GetFeatureList(ItemList* items, Entries entries);

// exons.cpp
void AddJoinedFeatureDiscrepancies(ItemList* items, Entries entries);
void CheckIntronAndExonLocations(ItemList* items, Entries entries);
void ReportPartialConflicts(ItemList* items, Entries entries);
void CheckGeneFeatureStrandConflicts(ItemList* items, Entries entries);
void CheckForRBSWithoutGene(ItemList* items, Entries entries);

// flat_file_text.cpp
void FindTextInFlatfileOncaller(ItemList* items, Entries entries);
void OncallerToolSpellFix(const ObjectList& objects, FixLog* log);

// gene_coverage.cpp
void AddMissingAndSuperfluousGeneDiscrepancies(ItemList* items, Entries entries);
void OnCallerMissingAndSuperfluousGenes(ItemList* items, Entries entries);

// gene_places.cpp
void FindCDSmRNAGeneLocationDiscrepancies(ItemList* items, Entries entries);
void FindCDSGeneProductConflicts(ItemList* items, Entries entries);
void FindDuplicateGeneLocus(ItemList* items, Entries entries);

// haplotypes.cpp
void ReportHaplotypeSequenceMismatch(ItemList* items, Entries entries);

// locus_tags.cpp
void AddDiscrepanciesForMissingOrNonUniqueGeneLocusTags(ItemList* items, Entries entries);
void AddDiscrepanciesForNonGeneLocusTags(ItemList* items, Entries entries);
void FindMissingProteinIDs(ItemList* items, Entries entries);

// missing_mrna.cpp
void ReportCDSWithoutmRNA(ItemList* items, Entries entries);
void AddMissingmRNA(const ObjectList& objects, FixLog* log);
void ReportmRNAOnNonGenomicEukaryoticSequences(ItemList* items, Entries entries);

// organism_names.cpp
void CollectSpecVoucherTaxnameDiscrepancies(ItemList* items, Entries entries);
void CollectStrainTaxnameDiscrepancies(ItemList* items, Entries entries);
void CheckATCCStrainCultureCollConflict(ItemList* items, Entries entries);
void AddATCCStrainToCultureColl(const ObjectList& objects, FixLog* log);
void FindMissingBacteriaStrain(ItemList* items, Entries entries);
void FindTrinomialWithoutQualifier(ItemList* items, Entries entries);
void CheckAuthorityTaxnameConflict(ItemList* items, Entries entries);
void FindStrainCultureCollectionMismatch(ItemList* items, Entries entries);
void FindMultiSrc(ItemList* items, Entries entries);
void FindMultipleCultureCollection(ItemList* items, Entries entries);
void FindHumanHosts(ItemList* items, Entries entries);
void FixHumanHosts(const ObjectList& objects, FixLog* log);

// overlaps.cpp
void AddOverlappingGeneDiscrepancies(ItemList* items, Entries entries);
void AddOverlappingCodingRegionDiscrepancies(ItemList* items, Entries entries);
void MarkOverlappingCDSs(const ObjectList& objects, FixLog* log);
void AddContainedCodingRegionDiscrepancies(ItemList* items, Entries entries);
void AddRNACDSOverlapDiscrepancies(ItemList* items, Entries entries);
void FindCDSOverlappingtRNAs(ItemList* items, Entries entries);
void FindFeaturesOverlappingSrcFeatures(ItemList* items, Entries entries);

// partial_ends.cpp
void FindExtendablePartials(ItemList* items, Entries entries);
void FixExtendablePartials(const ObjectList& objects, FixLog* log);
void FindBacterialNonExtendablePartials(ItemList* items, Entries entries);
void FindBacterialNonExtendablePartialsWithExceptions(ItemList* items, Entries entries);
void FixBacterialNonExtendablePartials(const ObjectList& objects, FixLog* log);

// product_names.cpp
void FindSuspectProductNames(ItemList* items, Entries entries);
void FindTextInCDSProduct(ItemList* items, Entries entries);
void FindSuspectPhrases(ItemList* items, Entries entries);
void FindSuspiciousPhraseInNoteText(ItemList* items, Entries entries);
void FindUnknownProteinsWithECNumbers(ItemList* items, Entries entries);
void AddECNumberNoteDiscrepancies(ItemList* items, Entries entries);
void CheckRNAProductsAndComments(ItemList* items, Entries entries);
void FindSuspectrRNAProducts(ItemList* items, Entries entries);
void FindBadMiscFeatures(ItemList* items, Entries entries);
void InternalTranscribedSpacerrRNA(ItemList* items, Entries entries);
void FindShortrRNAs(ItemList* items, Entries entries);
void FindCDSNewException(ItemList* items, Entries entries);

// pseudogenes.cpp
void FindAdjacentPseudoGenes(ItemList* items, Entries entries);
void FindPseudoDiscrepancies(ItemList* items, Entries entries);
void FindShortIntrons(ItemList* items, Entries entries);

// publications.cpp
void CheckUSAStates(ItemList* items, Entries entries);
void FixUSAStates(const ObjectList& objects, FixLog* log);
void CheckForTitleAuthorConflicts(ItemList* items, Entries entries);
void CheckAuthCaps(ItemList* items, Entries entries);
void FixAuthCaps(const ObjectList& objects, FixLog* log);
void FindUnpubPubsWithoutTitles(ItemList* items, Entries entries);
void FindMissingAffiliations(ItemList* items, Entries entries);
void FindConsortiums(ItemList* items, Entries entries);
void RemoveConsortiums(const ObjectList& objects, FixLog* log);

// rna.cpp
void tRNACountFeaturesAndFindDups(ItemList* items, Entries entries);
void rRNACountFeaturesAndFindDups(ItemList* items, Entries entries);
void tRNAFindBadLength(ItemList* items, Entries entries);
void FindtRNAsOnSameStrand(ItemList* items, Entries entries);
void FindRNAsWithoutProducts(ItemList* items, Entries entries);
void FindTranslExceptNotes(ItemList* items, Entries entries);

// sequences.cpp
void FindShortContigs(ItemList* items, Entries entries);
void FindShortSequences(ItemList* items, Entries entries);
void FindNonmatchingContigSources(ItemList* items, Entries entries);
void FindInconsistentSourceAndDefline(ItemList* items, Entries entries);
void FindParticalCDSsInCompleteSequences(ItemList* items, Entries entries);
void CountProteins(ItemList* items, Entries entries);
void CountNucSeqs(ItemList* items, Entries entries);
void FindBioseqsWithoutAnnotation(ItemList* items, Entries entries);
void FindMissingDefinitionLines(ItemList* items, Entries entries);
void CheckForLinkerSequence(ItemList* items, Entries entries);
void FindDupDeflines(ItemList* items, Entries entries);

// sets_and_comments.cpp
void FindSegSets(ItemList* items, Entries entries);
void FindNonWGSSets(ItemList* items, Entries entries);
void FixNonWGSSets(const ObjectList& objects, FixLog* log);
void CheckForQualityScores(ItemList* items, Entries entries);
void FindMismatchedComments(ItemList* items, Entries entries);
void FixMismatchedComments(const ObjectList& objects, FixLog* log);

// source_qualifiers.cpp
void CheckBioSourceQuals(ItemList* items, Entries entries);
void CheckBioSourceQualsKelvask(ItemList* items, Entries entries);

// sources.cpp
void FindInfluenzaStrainCollectionDateMismatches(ItemList* items, Entries entries);
void FindMissingViralQuals(ItemList* items, Entries entries);
void FindRequiredClones(ItemList* items, Entries entries);
void CheckRetroviridaeDNA(ItemList* items, Entries entries);
void MakeLocationProviral(const ObjectList& objects, FixLog* log);
void CheckForMapChromosomeConflicts(ItemList* items, Entries entries);
void CheckMitochondrionRequired(ItemList* items, Entries entries);
void MakeLocationMitochondrial(const ObjectList& objects, FixLog* log);
void FindBacteriaIsolate(ItemList* items, Entries entries);
void FindBacteriamRNA(ItemList* items, Entries entries);
void FindMetagenomic(ItemList* items, Entries entries);
void FindMetagenomeSource(ItemList* items, Entries entries);
void FindBadBacterialGeneNames(ItemList* items, Entries entries);
void CheckMicrosatelliteRepeatType(ItemList* items, Entries entries);
void AddRepeatTypeTandem(const ObjectList& objects, FixLog* log);

// submissions.cpp
void CheckMoltypes(ItemList* items, Entries entries);
void CheckSubmitBlockConflicts(ItemList* items, Entries entries);
void FindMismatchedCitSubAffiliations(ItemList* items, Entries entries);
void ReportFeatureMoltypeMismatch(ItemList* items, Entries entries);
void ChangeMoltypeToGenomicDNA(const ObjectList& objects, FixLog* log);

}  // namespace quorl
