// The tests of the discrepancy report, each with its name in configurations and on the command
// line, its title, the functions that find and fix, the reports that it belongs to (D: the
// discrepancy report, O: the on-caller tool), and whether it suits genomes (G) and big sequences
// (B).
#pragma once

// clang-format off
#define DISCREPANCY_TESTS(X) \
  X(MISSING_GENES, "Missing Genes", AddMissingAndSuperfluousGeneDiscrepancies, nullptr, D, G) \
  X(EXTRA_GENES, "Extra Genes", AddMissingAndSuperfluousGeneDiscrepancies, nullptr, D, G) \
  X(MISSING_LOCUS_TAGS, "Missing Locus Tags", \
    AddDiscrepanciesForMissingOrNonUniqueGeneLocusTags, nullptr, D, G) \
  X(DUPLICATE_LOCUS_TAGS, "Duplicate Locus Tags", \
    AddDiscrepanciesForMissingOrNonUniqueGeneLocusTags, nullptr, D, G) \
  X(BAD_LOCUS_TAG_FORMAT, "Bad Locus Tag Format", \
    AddDiscrepanciesForMissingOrNonUniqueGeneLocusTags, nullptr, D, G) \
  X(INCONSISTENT_LOCUS_TAG_PREFIX, "Inconsistent Locus Tag Prefix", \
    AddDiscrepanciesForMissingOrNonUniqueGeneLocusTags, nullptr, D, G) \
  X(NON_GENE_LOCUS_TAG, "Nongene Locus Tag", \
    AddDiscrepanciesForNonGeneLocusTags, nullptr, D|O, G) \
  X(DISC_COUNT_NUCLEOTIDES, "Count nucleotide sequences", CountNucSeqs, nullptr, O, G|B) \
  X(MISSING_PROTEIN_ID, "Missing Protein ID", FindMissingProteinIDs, nullptr, D, G) \
  X(INCONSISTENT_PROTEIN_ID, "Inconsistent Protein ID", FindMissingProteinIDs, nullptr, D, G) \
  X(FEATURE_LOCATION_CONFLICT, "Feature Location Conflict", \
    FindCDSmRNAGeneLocationDiscrepancies, nullptr, D, G) \
  X(GENE_PRODUCT_CONFLICT, "Gene Product Conflict", FindCDSGeneProductConflicts, nullptr, D, G) \
  X(DUPLICATE_GENE_LOCUS, "Duplicate Gene Locus", FindDuplicateGeneLocus, nullptr, D, G) \
  X(EC_NUMBER_NOTE, "EC Number Note", AddECNumberNoteDiscrepancies, nullptr, D, G) \
  X(PSEUDO_MISMATCH, "Pseudo Mismatch", FindPseudoDiscrepancies, nullptr, D|O, G) \
  X(JOINED_FEATURES, "Joined Features", AddJoinedFeatureDiscrepancies, nullptr, D, G) \
  X(OVERLAPPING_GENES, "Overlapping Genes", AddOverlappingGeneDiscrepancies, nullptr, D, 0) \
  X(OVERLAPPING_CDS, "Overlapping CDS", \
    AddOverlappingCodingRegionDiscrepancies, MarkOverlappingCDSs, D, G) \
  X(CONTAINED_CDS, "Contained CDS", AddContainedCodingRegionDiscrepancies, nullptr, D, G) \
  X(RNA_CDS_OVERLAP, "CDS RNA Overlap", AddRNACDSOverlapDiscrepancies, nullptr, D, G) \
  X(SHORT_CONTIG, "Short Contig", FindShortContigs, nullptr, D, G|B) \
  X(INCONSISTENT_BIOSOURCE, "Inconsistent BioSource", \
    FindNonmatchingContigSources, nullptr, D, G|B) \
  X(SUSPECT_PRODUCT_NAMES, "Suspect Product Name", FindSuspectProductNames, nullptr, D, G) \
  X(INCONSISTENT_SOURCE_DEFLINE, "Inconsistent Source And Definition Line", \
    FindInconsistentSourceAndDefline, nullptr, D, 0) \
  X(PARTIAL_CDS_COMPLETE_SEQUENCE, "Partial CDSs in Complete Sequences", \
    FindParticalCDSsInCompleteSequences, nullptr, D, G) \
  X(EC_NUMBER_ON_UNKNOWN_PROTEIN, "Hypothetical or Unknown Protein with EC Number", \
    FindUnknownProteinsWithECNumbers, nullptr, D, G) \
  X(TAX_LOOKUP_MISSING, "Find Missing Tax Lookups", nullptr, nullptr, D, 0) \
  X(TAX_LOOKUP_MISMATCH, "Find Tax Lookup Mismatches", nullptr, nullptr, D, 0) \
  X(SHORT_SEQUENCES, "Find Short Sequences", FindShortSequences, nullptr, D, G|B) \
  X(SUSPECT_PHRASES, "Suspect Phrases", FindSuspectPhrases, nullptr, D, G) \
  X(DISC_SUSPICIOUS_NOTE_TEXT, "Find Suspicious Phrases in Note Text", \
    FindSuspiciousPhraseInNoteText, nullptr, O, G) \
  X(COUNT_TRNAS, "Count tRNAs", tRNACountFeaturesAndFindDups, nullptr, D, 0) \
  X(FIND_DUP_TRNAS, "Find Duplicate tRNAs", tRNACountFeaturesAndFindDups, nullptr, D, 0) \
  X(FIND_BADLEN_TRNAS, "Find short and long tRNAs", tRNAFindBadLength, nullptr, D|O, 0) \
  X(FIND_STRAND_TRNAS, "Find tRNAs on the same strand", FindtRNAsOnSameStrand, nullptr, D, 0) \
  X(COUNT_RRNAS, "Count rRNAs", rRNACountFeaturesAndFindDups, nullptr, D, 0) \
  X(FIND_DUP_RRNAS, "Find Duplicate rRNAs", rRNACountFeaturesAndFindDups, nullptr, D, 0) \
  X(RNA_NO_PRODUCT, "Find RNAs without Products", FindRNAsWithoutProducts, nullptr, D|O, G) \
  X(TRANSL_NO_NOTE, "Transl_except without Note", FindTranslExceptNotes, nullptr, D, 0) \
  X(NOTE_NO_TRANSL, "Note without Transl_except", FindTranslExceptNotes, nullptr, D, 0) \
  X(TRANSL_TOO_LONG, "Transl_except longer than 3", FindTranslExceptNotes, nullptr, D, 0) \
  X(CDS_TRNA_OVERLAP, "CDS tRNA overlaps", FindCDSOverlappingtRNAs, nullptr, D, 0) \
  X(COUNT_PROTEINS, "Count Proteins", CountProteins, nullptr, D, 0) \
  X(DISC_FEAT_OVERLAP_SRCFEAT, "Features Intersecting Source Features", \
    FindFeaturesOverlappingSrcFeatures, nullptr, D, 0) \
  X(MISSING_GENPRODSET_PROTEIN, "CDS on GenProdSet without protein", \
    CheckListForGenProdSets, nullptr, D, G) \
  X(DUP_GENPRODSET_PROTEIN, "Multiple CDS on GenProdSet, same protein", \
    CheckListForGenProdSets, nullptr, D, G) \
  X(MISSING_GENPRODSET_TRANSCRIPT_ID, "mRNA on GenProdSet without transcript ID", \
    CheckListForGenProdSets, nullptr, D, G) \
  X(DISC_DUP_GENPRODSET_TRANSCRIPT_ID, "mRNA on GenProdSet with duplicate ID", \
    CheckListForGenProdSets, nullptr, D, G) \
  X(DISC_PERCENT_N, "Greater than 10 percent Ns", \
    PercentNDiscrepanciesForSeqEntry, nullptr, D, G|B) \
  X(N_RUNS, "Runs of 20 or more Ns", BaseCountAndNRunDiscrepancies, nullptr, D, G|B) \
  X(ZERO_BASECOUNT, "Zero Base Counts", BaseCountAndNRunDiscrepancies, nullptr, D, G|B) \
  X(ADJACENT_PSEUDOGENES, "Adjacent PseudoGenes with Identical Text", \
    FindAdjacentPseudoGenes, nullptr, D, G) \
  X(NO_ANNOTATION, "Bioseqs without Annotations", FindBioseqsWithoutAnnotation, nullptr, D, G|B) \
  X(DISC_INFLUENZA_DATE_MISMATCH, "Influenza Strain/Collection Date Mismatch", \
    FindInfluenzaStrainCollectionDateMismatches, nullptr, D|O, 0) \
  X(DISC_SHORT_INTRON, "Introns shorter than 10 nt", FindShortIntrons, nullptr, D|O, G) \
  X(DISC_MISSING_VIRAL_QUALS, \
    "Viruses should specify collection-date, country, and specific-host", \
    FindMissingViralQuals, nullptr, O, 0) \
  X(DISC_SRC_QUAL_PROBLEM, "Source Qualifier Report", CheckBioSourceQuals, nullptr, O, 0) \
  X(DISC_MISSING_SRC_QUAL, "All sources in a record should have the same qualifier set", \
    CheckBioSourceQuals, nullptr, O, 0) \
  X(DISC_DUP_SRC_QUAL, "Each source in a record should have unique values for qualifiers", \
    CheckBioSourceQuals, nullptr, O, 0) \
  X(DISC_DUP_SRC_QUAL_DATA, "Each qualifier on a source should have different values", \
    CheckBioSourceQuals, nullptr, O, 0) \
  X(DISC_HAPLOTYPE_MISMATCH, "Sequences with the same haplotype should match", \
    ReportHaplotypeSequenceMismatch, nullptr, O, 0) \
  X(DISC_FEATURE_MOLTYPE_MISMATCH, \
    "Sequences with rRNA or misc_RNA features should be genomic DNA", \
    ReportFeatureMoltypeMismatch, ChangeMoltypeToGenomicDNA, O, 0) \
  X(DISC_CDS_WITHOUT_MRNA, \
    "Coding regions on eukaryotic genomic DNA should have mRNAs with matching products", \
    ReportCDSWithoutmRNA, AddMissingmRNA, O, G) \
  X(DISC_EXON_INTRON_CONFLICT, "Exon and intron locations should abut", \
    CheckIntronAndExonLocations, nullptr, O, 0) \
  X(DISC_FEATURE_COUNT, "Count features present or missing from sequences", \
    CountFeaturesOnSequences, nullptr, O, G) \
  X(DISC_SPECVOUCHER_TAXNAME_MISMATCH, \
    "BioSources with the same specimen voucher should have the same taxname", \
    CollectSpecVoucherTaxnameDiscrepancies, nullptr, O, 0) \
  X(DISC_GENE_PARTIAL_CONFLICT, \
    "Feature partialness should agree with gene partialness if endpoints match", \
    ReportPartialConflicts, nullptr, O, 0) \
  X(DISC_FLATFILE_FIND_ONCALLER, "Flatfile representation of object contains suspect text", \
    FindTextInFlatfileOncaller, OncallerToolSpellFix, O, 0) \
  X(DISC_CDS_PRODUCT_FIND, "Coding region product contains suspect text", \
    FindTextInCDSProduct, nullptr, O, 0) \
  X(DISC_DUP_DEFLINE, "Definition lines should be unique", FindDupDeflines, nullptr, O, 0) \
  X(DUP_DISC_ATCC_CULTURE_CONFLICT, "ATCC strain should also appear in culture collection", \
    CheckATCCStrainCultureCollConflict, AddATCCStrainToCultureColl, O, G) \
  X(DISC_USA_STATE, "For country USA, state should be present and abbreviated", \
    CheckUSAStates, FixUSAStates, O, G) \
  X(DISC_INCONSISTENT_MOLTYPES, \
    "All non-protein sequences in a set should have the same moltype", \
    CheckMoltypes, nullptr, O, 0) \
  X(DISC_SUBMITBLOCK_CONFLICT, "Records should have identical submit-blocks", \
    CheckSubmitBlockConflicts, nullptr, O, 0) \
  X(DISC_POSSIBLE_LINKER, "Possible linker sequence after poly-A tail", \
    CheckForLinkerSequence, nullptr, O, 0) \
  X(DISC_TITLE_AUTHOR_CONFLICT, "Publications with the same titles should have the same authors", \
    CheckForTitleAuthorConflicts, nullptr, O, 0) \
  X(DISC_BAD_GENE_STRAND, "Genes and features that share endpoints should be on the same strand", \
    CheckGeneFeatureStrandConflicts, nullptr, O, 0) \
  X(DISC_MAP_CHROMOSOME_CONFLICT, \
    "Eukaryotic sequences with a map source qualifier should also have a chromosome source " \
    "qualifier", \
    CheckForMapChromosomeConflicts, nullptr, O, 0) \
  X(DISC_RBS_WITHOUT_GENE, "RBS features should have an overlapping gene", \
    CheckForRBSWithoutGene, nullptr, O, G) \
  X(DISC_CITSUBAFFIL_CONFLICT, "All Cit-subs should have identical affiliations", \
    FindMismatchedCitSubAffiliations, nullptr, O, 0) \
  X(DISC_REQUIRED_CLONE, "Uncultured or environmental sources should have clone", \
    FindRequiredClones, nullptr, O, 0) \
  X(DISC_SOURCE_QUALS_KELVASK, "Source Qualifier test for Kelvask", \
    CheckBioSourceQualsKelvask, nullptr, 0, G) \
  X(DISC_mRNA_ON_WRONG_SEQUENCE_TYPE, \
    "Eukaryotic sequences that are not genomic or macronuclear should not have mRNA " \
    "features", \
    ReportmRNAOnNonGenomicEukaryoticSequences, nullptr, O, 0) \
  X(DISC_RETROVIRIDAE_DNA, \
    "When the organism lineage contains 'Retroviridae' and the molecule type is 'DNA', the " \
    "location should be set as 'proviral'", \
    CheckRetroviridaeDNA, MakeLocationProviral, O, 0) \
  X(DISC_CHECK_AUTH_CAPS, "Check for correct capitalization in author names", \
    CheckAuthCaps, FixAuthCaps, O, 0) \
  X(DISC_CHECK_RNA_PRODUCTS_AND_COMMENTS, \
    "Check for gene or genes in rRNA and tRNA products and comments", \
    CheckRNAProductsAndComments, nullptr, O, 0) \
  X(DISC_MICROSATELLITE_REPEAT_TYPE, "Microsatellites must have repeat type of tandem", \
    CheckMicrosatelliteRepeatType, AddRepeatTypeTandem, O, 0) \
  X(DISC_MITOCHONDRION_REQUIRED, \
    "If D-loop or control region misc_feat is present, source must be mitochondrial", \
    CheckMitochondrionRequired, MakeLocationMitochondrial, O, 0) \
  X(DISC_UNPUB_PUB_WITHOUT_TITLE, "Unpublished pubs should have titles", \
    FindUnpubPubsWithoutTitles, nullptr, O, 0) \
  X(DISC_QUALITY_SCORES, "Check for Quality Scores", CheckForQualityScores, nullptr, D, G|B) \
  X(DISC_INTERNAL_TRANSCRIBED_SPACER_RRNA, \
    "rRNA product names should not contain 'internal', 'transcribed', or 'spacer'", \
    InternalTranscribedSpacerrRNA, nullptr, O, 0) \
  X(DISC_PARTIAL_PROBLEMS, "Find partial feature ends on sequences that could be extended", \
    FindExtendablePartials, FixExtendablePartials, D, G) \
  X(DISC_BACTERIAL_PARTIAL_NONEXTENDABLE_PROBLEMS, \
    "Find partial feature ends on bacterial sequences that cannot be extended", \
    FindBacterialNonExtendablePartials, FixBacterialNonExtendablePartials, D, G) \
  X(DISC_BACTERIAL_PARTIAL_NONEXTENDABLE_EXCEPTION, \
    "Find partial feature ends on bacterial sequences that cannot be extended but have " \
    "exceptions", \
    FindBacterialNonExtendablePartialsWithExceptions, nullptr, D, G) \
  X(DISC_SUSPECT_RRNA_PRODUCTS, "rRNA product names should not contain 'partial' or 'domain'", \
    FindSuspectrRNAProducts, nullptr, D, G) \
  X(DISC_SUSPECT_MISC_FEATURES, "suspect misc_feature comments", \
    FindBadMiscFeatures, nullptr, D, G) \
  X(DISC_BACTERIA_MISSING_STRAIN, "Missing strain on bacterial 'Genus sp. strain'", \
    FindMissingBacteriaStrain, nullptr, O, 0) \
  X(DISC_MISSING_DEFLINES, "Missing definition lines", FindMissingDefinitionLines, nullptr, O, 0) \
  X(DISC_MISSING_AFFIL, "Missing affiliation", FindMissingAffiliations, nullptr, O, 0) \
  X(DISC_BACTERIA_SHOULD_NOT_HAVE_ISOLATE, "Bacterial sources should not have isolate", \
    FindBacteriaIsolate, nullptr, O, 0) \
  X(DISC_BACTERIA_SHOULD_NOT_HAVE_MRNA, "Bacterial sequences should not have mRNA features", \
    FindBacteriamRNA, nullptr, O, G) \
  X(DISC_CDS_HAS_NEW_EXCEPTION, "Coding region has new exception", \
    FindCDSNewException, nullptr, O, G) \
  X(DISC_TRINOMIAL_SHOULD_HAVE_QUALIFIER, \
    "Trinomial sources should have corresponding qualifier", \
    FindTrinomialWithoutQualifier, nullptr, O, G) \
  X(DISC_METAGENOMIC, "Source has metagenomic qualifier", FindMetagenomic, nullptr, O, G) \
  X(DISC_METAGENOME_SOURCE, "Source has metagenome_source qualifier", \
    FindMetagenomeSource, nullptr, O, G) \
  X(ONCALLER_GENE_MISSING, "Missing genes", OnCallerMissingAndSuperfluousGenes, nullptr, O, 0) \
  X(ONCALLER_SUPERFLUOUS_GENE, "Superfluous genes", \
    OnCallerMissingAndSuperfluousGenes, nullptr, O, 0) \
  X(DISC_SHORT_RRNA, "Short rRNA Features", FindShortrRNAs, nullptr, D, G) \
  X(ONCALLER_CHECK_AUTHORITY, "Authority and Taxname should match first two words", \
    CheckAuthorityTaxnameConflict, nullptr, O, 0) \
  X(ONCALLER_CONSORTIUM, "Submitter blocks and publications have consortiums", \
    FindConsortiums, RemoveConsortiums, O, 0) \
  X(ONCALLER_STRAIN_CULTURE_COLLECTION_MISMATCH, "Strain and culture-collection values conflict", \
    FindStrainCultureCollectionMismatch, nullptr, O, 0) \
  X(ONCALLER_MULTISRC, "Comma or semicolon appears in strain or isolate", \
    FindMultiSrc, nullptr, O, 0) \
  X(ONCALLER_MULTIPLE_CULTURE_COLLECTION, "Multiple culture-collection quals", \
    FindMultipleCultureCollection, nullptr, O, 0) \
  X(DISC_SEGSETS_PRESENT, "Segsets present", FindSegSets, nullptr, D, G) \
  X(DISC_NONWGS_SETS_PRESENT, "Eco, mut, phy or pop sets present", \
    FindNonWGSSets, FixNonWGSSets, D, G) \
  X(DISC_FEATURE_LIST, "Feature List", GetFeatureList, nullptr, D, 0) \
  X(DISC_CATEGORY_HEADER, "Category Header", nullptr, nullptr, D, 0) \
  X(DISC_MISMATCHED_COMMENTS, "Mismatched Comments", \
    FindMismatchedComments, FixMismatchedComments, D, G) \
  X(DISC_STRAIN_TAXNAME_MISMATCH, "BioSources with the same strain should have the same taxname", \
    CollectStrainTaxnameDiscrepancies, nullptr, O, 0) \
  X(DISC_HUMAN_HOST, "'Human' in host should be 'Homo sapiens'", \
    FindHumanHosts, FixHumanHosts, O, G) \
  X(DISC_BAD_BACTERIAL_GENE_NAME, \
    "Genes on bacterial sequences should start with lowercase letters", \
    FindBadBacterialGeneNames, nullptr, D, 0)
// clang-format on
