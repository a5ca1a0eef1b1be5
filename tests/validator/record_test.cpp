// One clean record, and one thing wrong with it in each row: the validator must name that, and
// nothing else.
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "tests/collected_posts.h"
#include "tests/validator/clean_record.h"
#include "tests/validator/findings.h"

namespace quorl {
namespace {

// Checks the validator against kCleanRecord, a nucleotide with its protein, by spoiling it in one
// place at a time and comparing the whole report with the expected text. This first test has to
// hold for the tables to mean anything, since a finding in the unchanged record would turn up in
// their rows too. The tables replace a piece of text, or put a feature, graph or alignment before
// a known spot, and go through findings_after. The tests behind them try extreme numbers, the
// wording of a posted message, and the lookup of error names.
TEST(Validator, HasNothingToSayAboutACleanRecord) {
  EXPECT_EQ(findings_after(kCleanRecord, {}), "");
}

// The comparison is exact, so a row fails for a line too many, a line missing or another order of
// lines. Where one change upsets several checks, the row lists them all. The row that turns the
// nucleotide from dna to rna expects no finding.
TEST(Validator, NamesTheOneThingThatIsWrong) {
  // The text in from has to occur in kCleanRecord exactly so, line breaks and indentation
  // included. Some rows carry more text than they change in order to pick the right place: the
  // taxname is searched for together with the db line that follows it.
  struct Row {
    const char *from, *to, *expected;
  };
  // Residue n comes from the codon at 20 + 3 * (n - 1), and messages count from 1: residue 8
  // starts at 41 and is shown as 42-44. The first delta row has 70 + 10 + 10 = 90 bases and keeps
  // the coding region, 20 to 67, inside its first literal. The second has a gap over 40 to 49,
  // which turns residues 8 to 10 into X. Residue 7 loses its third base to the gap too, but AC
  // with any third base is threonine, so it still matches.
  const Row rows[] = {
      {R"(id { local str "protein" })",
       R"(id { local str "protein" , mardeck { accession "AB1234" , version 1 } })",
       "3 BadSeqIdFormat: Bad accession AB1234\n"},
      {R"(id { local str "dna" } ,
      descr)",
       R"(id { local str "dna" , mardeck { accession "AB123456" , version 1 } , embl { accession "AB123456" , version 1 } } ,
      descr)",
       "3 ConflictingIdsOnBioseq: Conflicting ids on a Bioseq: (vq|AB123456.1| - "
       "emb|AB123456.1|)\n"},
      {"mol aa , length 15", "mol aa , length 15 , topology circular",
       "3 CircularProtein: Non-linear topology set on protein\n"},
      {R"(repr raw , mol aa , length 15 , seq-data iupacaa "MAKLERTWGFHINDP")",
       R"(repr raw , mol aa , length 15 , seq-data iupacaa "MAKLERTWGFHI*DP")",
       "3 MisMatchAA: Residue 13 in protein [?] != translation [N] at lcl|dna:57-59\n"
       "3 StopInProtein: [1] termination symbols in protein sequence (abcD - shining enzyme)\n"},
      {R"(iupacaa "MAKLERTWGFHINDP")", R"(iupacaa "MAKLERTWGFHINDX")",
       "2 TerminalXDiscrepancy: Terminal X count for CDS translation (0) and protein product "
       "sequence (1) are not equal\n"
       "3 TransLen: Given protein length [14] does not match translation length [15]\n"},
      {R"(iupacaa "MAKLERTWGFHINDP")", R"(iupacaa "MAKLERTVGFHINDP")",
       "3 MisMatchAA: Residue 8 in protein [V] != translation [W] at lcl|dna:42-44\n"},
      {R"("CCGTATTACG)", R"("NCGTATTACG)", "2 TerminalNs: N at beginning of sequence\n"},
      {"mol dna , length 90", "mol dna , length 91",
       "4 SeqDataLenWrong: Bioseq.seq_data too short [90] for given length [91]\n"},
      {"repr raw , mol dna , length 90", "repr raw , mol rna , length 90", ""},
      {"class nuc-prot", "class pop-set",
       "3 CDSproductPackagingProblem: Protein product not packaged in nuc-prot set with "
       "nucleotide\n"},
      {"class nuc-prot ,", "class not-set ,",
       "2 BioseqSetClassNotSet: Bioseq_set class not set\n"
       "3 CDSproductPackagingProblem: Protein product not packaged in nuc-prot set with "
       "nucleotide\n"},
      {R"(title "Escherichia coli gene")", R"(title "Escherichia coli gene;")",
       "2 BadPunctuation: Title descriptor ends in bad punctuation\n"},
      {R"(title "Escherichia coli gene" ,)", R"(title "Escherichia coli gene" , title "Another" ,)",
       "3 MultipleTitles: Undesired multiple title descriptors\n"},
      {"molinfo { biomol genomic }", "molinfo { biomol peptide }",
       "3 InvalidForType: Nucleic acid with Molinfo-biomol = peptide\n"},
      {R"( ,
        molinfo { biomol genomic })",
       "", "3 NoMolInfoFound: No Mol-info applies to this Bioseq\n"},
      {"molinfo { biomol genomic }",
       "molinfo { biomol genomic } , create-date std { year 2009 , month 13 , day 2 }",
       "3 BadDate: Create date has error - BAD_MONTH\n"},
      {"molinfo { biomol genomic }", R"(molinfo { biomol genomic } , comment "see [3]")",
       "1 SerialInComment: Comment may refer to reference by serial number - attach reference "
       "specific comments to the reference REMARK instead.\n"},
      {R"("Norway: Bergen")", R"("norway: Bergen")",
       "2 BadCountryCapitalization: Bad country capitalization [norway: Bergen]\n"},
      {R"("Norway: Bergen")", R"("Burma")",
       "1 ReplacedCountryCode: Replaced country name [Burma]\n"},
      {R"("Norway: Bergen" })", R"("Norway" } , { subtype lat-lon , name "60.39 N 5.32 W" })",
       "2 LatLonValue: Longitude should be set to E (eastern hemisphere)\n"},
      {R"("Norway: Bergen" })", R"("Norway" } , { subtype lat-lon , name "60.39N 5.32E" })",
       "2 LatLonFormat: lat_lon format is incorrect - should be dd.dd N|S ddd.dd E|W\n"},
      {R"("Norway: Bergen" })", R"("Norway" } , { subtype collection-date , name "2009-06-14" })",
       "2 BadCollectionDate: Collection_date format is not in DD-Mmm-YYYY format\n"},
      {R"("Norway: Bergen" })", R"("Norway" } , { subtype sex , name "female" })",
       "2 BioSourceInconsistency: Unexpected use of /sex qualifier\n"},
      {R"("Norway: Bergen" })",
       R"("Norway" } , { subtype fwd-primer-seq , name "acgu" } , { subtype rev-primer-seq , name "acgt" })",
       "2 BadPCRPrimerSequence: PCR forward primer sequence format is incorrect, first bad "
       "character is 'u'\n"},
      {R"(subname "K-12" })", R"(subname "K-12" } , { subtype culture-collection , subname "12" })",
       "3 UnstructuredVoucher: Culture_collection should be structured, but is not\n"},
      {R"(subname "K-12" })", R"(subname "K-12" } , { subtype other , subname "strain: X" })",
       "2 StructuredSourceNote: Source note has structured tag 'strain:'\n"},
      {R"(db "taxon")", R"(db "Taxon")",
       "2 IllegalDbXref: Illegal db_xref type Taxon, legal capitalization is taxon\n"},
      {R"("Escherichia coli" ,
        db)",
       R"("Escherichia coli (a" ,
        db)",
       "3 UnbalancedParentheses: Unbalanced parentheses in taxname 'Escherichia coli (a'\n"},
      {R"(lineage "Bacteria; Proteobacteria; Escherichia" ,
)",
       "", "3 MissingLineage: No lineage for this BioSource.\n"},
      {R"(cit "Unpublished")", R"(cit "In press")",
       "3 MissingPubInfo: Unpublished citation text invalid\n"
       "2 MissingPubInfo: Publication date missing\n"},
      {R"(last "Hansen")", R"(last "Hans3n")",
       "3 BadCharInAuthorLastName: Bad characters in author Hans3n\n"},
      {R"(initials "L.")", R"(initials "L." , suffix "VII")",
       "2 BadAuthorSuffix: Bad author suffix VII\n"},
      {R"({ { name name { last "Hansen" , initials "L." } } })",
       R"({ { name name { last "Hansen" , initials "L." } } , { name name { last "et al." } } })",
       "2 AuthorListHasEtAl: Author list ends in et al.\n"},
      {R"(locus "abcD" , locus-tag "EC_001")", R"(locus "EC_001" , locus-tag "EC_001")",
       "3 LocusTagProblem: Gene locus and locus_tag 'EC_001' match\n"},
      {R"(locus-tag "EC_001")", R"(locus-tag "EC 001")",
       "2 LocusTagProblem: Gene locus_tag 'EC 001' should be a single word without any spaces\n"},
      {R"(data gene { locus "abcD" , locus-tag "EC_001" })", "data gene { }",
       "2 GeneRefHasNoData: There is a gene feature where all fields are empty\n"},
      {R"(name { "shining enzyme" })", R"(name { "shining enzyme [Escherichia coli]" })",
       "2 ProteinNameEndsInBracket: Protein name ends with bracket and may contain organism "
       "name\n"},
      {R"(name { "shining enzyme" })", R"(name { "shining enzyme" } , ec { "1.2.3" })",
       "2 BadEcNumberFormat: 1.2.3 is not in proper EC_number format\n"},
      {R"(name { "shining enzyme" } })", R"(desc "shining" })",
       "2 NoNameForProtein: Protein feature has description but no name\n"},
      {"to 14 , id", "to 13 , id",
       "3 NoProtRefFound: No full length Prot-ref feature applied to this Bioseq\n"},
      {"code { id 11 }", "code { id 1 }",
       "2 GenCodeMismatch: Genetic code conflict between CDS (code 1) and BioSource (code 11)\n"},
      {"frame one , code { id 11 } } ,", "frame one , code { id 11 } } , partial TRUE ,",
       "2 PartialsInconsistent: Inconsistent: Product= complete, Location= complete, "
       "Feature.partial= TRUE\n"
       "3 PartialProblem: This SeqFeat should not be partial\n"},
      {R"(frame one , code { id 11 } } ,
        product whole local str "protein" ,)",
       "frame one , code { id 11 } } ,",
       "3 NoProtein: No protein Bioseq given\n"
       "3 MissingCDSproduct: Expected CDS product absent\n"
       "3 NoCdRegionPtr: No CdRegion in nuc-prot set points to this protein\n"},
      {R"(title "A gene")", R"(title "A <SCRIPT gene")",
       "3 EmbeddedScript: Script tag found in item\n"},
      {"frame one , code", "frame one , conflict TRUE , code",
       "3 BadConflictFlag: Coding region conflict flag should not be set\n"},
      {R"(product whole local str "protein" ,
        location int { from 20 , to 67 , strand plus , id local str "dna" } } } } } })",
       R"(except TRUE , product whole local str "protein" ,
        location int { from 20 , to 67 , strand plus , id local str "dna" } , except-text "RNA editing" } } } } })",
       "2 UnnecessaryException: CDS has exception but passes translation test\n"},
      {R"(product whole local str "protein" ,
        location int { from 20 , to 67 , strand plus , id local str "dna" } } } } } })",
       R"(except TRUE , product whole local str "protein" ,
        location int { from 20 , to 67 , strand plus , id local str "dna" } , except-text "miracle" } } } } })",
       "3 ExceptionProblem: miracle is not a legal exception explanation\n"},
      {R"(product whole local str "protein" ,
        location int { from 20 , to 67 , strand plus , id local str "dna" } } } } } })",
       R"(partial TRUE , product whole local str "protein" ,
        location int { from 20 , to 67 , strand plus , id local str "dna" , fuzz-from lim lt } } } } } })",
       "2 PartialsInconsistent: Inconsistent: Product= complete, Location= partial, "
       "Feature.partial= TRUE\n"
       "2 PartialProblem: PartialLocation: 5' partial is not at start AND is not at consensus "
       "splice site\n"},
      {R"(repr raw , mol dna , length 90 ,
        seq-data iupacna "CCGTATTACGCAATCGGACTATGGCTAAACTGGAACGTACCTGGGGCTTTCACATTAACGATCCGTAACGATTACGGTCAATCGGCTAAC")",
       R"(repr delta , mol dna , length 90 , ext delta { literal { length 70 , seq-data iupacna "CCGTATTACGCAATCGGACTATGGCTAAACTGGAACGTACCTGGGGCTTTCACATTAACGATCCGTAACG" } , literal { length 10 } , literal { length 10 } })",
       "3 BadDeltaSeq: There is 1 adjacent gap in delta seq\n"
       "2 BadDeltaSeq: Last delta seq component is a gap\n"
       "3 TerminalGap: Gap at end of sequence\n"},
      {R"(repr raw , mol dna , length 90 ,
        seq-data iupacna "CCGTATTACGCAATCGGACTATGGCTAAACTGGAACGTACCTGGGGCTTTCACATTAACGATCCGTAACGATTACGGTCAATCGGCTAAC")",
       R"(repr delta , mol dna , length 90 , ext delta { literal { length 40 , seq-data iupacna "CCGTATTACGCAATCGGACTATGGCTAAACTGGAACGTAC" } , literal { length 10 , fuzz lim unk } , literal { length 40 , seq-data iupacna "CACATTAACGATCCGTAACGATTACGGTCAATCGGCTAAC" } })",
       "3 MisMatchAA: Residue 8 in protein [W] != translation [X] at lcl|dna:42-44\n"
       "3 MisMatchAA: Residue 9 in protein [G] != translation [X] at lcl|dna:45-47\n"
       "3 MisMatchAA: Residue 10 in protein [F] != translation [X] at lcl|dna:48-50\n"
       "2 FeatureCrossesGap: Feature crosses gap of unknown length\n"},
  };
  for (const Row& row : rows) {
    // Both texts are printed on failure, because the expected findings alone do not tell which row
    // was tried.
    EXPECT_EQ(findings_after(kCleanRecord, {{row.from, row.to}}), row.expected)
        << row.from << " -> " << row.to;
  }
}

// The rows add to the clean record instead of changing it: its gene, coding region and protein
// stay as they are. A finding therefore comes from the new feature or from how it sits beside the
// old ones.
TEST(Validator, NamesWhatIsWrongWithAFeature) {
  struct Row {
    // The text in feature is one or more whole features in braces, without a comma at the end. The
    // row for duplicates holds two, as it takes a pair to be reported.
    const char *feature, *expected;
  };
  // Codons are numbered with the bases in the order T, C, A, G, so 0 * 16 + 3 * 4 + 3 = 15 is TGG,
  // shown as UGG. The interval 70 to 80 lies behind the coding region, which ends at 67, and
  // within the 90 bases; 95 runs past the last one, 89. The intron from 70 to 78 has 9 bases and
  // the space from 75 to 80 between two coding intervals has 6, both under 10. The 5'UTR ends at
  // 15, which leaves four bases before the coding region at 20.
  const Row rows[] = {
      {R"({ data rna { type tRNA , ext tRNA { aa zorveaa 70 , codon { 15 } } } , location int { from 70 , to 80 , strand plus , id local str "dna" } })",
       "3 TrnaCodonWrong: Codon recognized by tRNA (UGG) does not match amino acid (F/Phe) "
       "specified by genetic code (11/Bacterial, Archaeal and Plant Plastid)\n"},
      {R"({ data rna { type rRNA } , location int { from 70 , to 80 , strand plus , id local str "dna" } })",
       "2 InvalidQualifierValue: rRNA has no name\n"},
      {R"({ data imp { key "miscfeature" } , location int { from 70 , to 80 , strand plus , id local str "dna" } })",
       "2 UnknownImpFeatKey: Unknown feature key miscfeature\n"},
      {R"({ data imp { key "repeat_region" } , location int { from 70 , to 80 , strand plus , id local str "dna" } , qual { { qual "rpt_type" , val "odd" } } })",
       "3 InvalidQualifierValue: odd is not a legal value for qualifier rpt_type\n"},
      {R"({ data imp { key "misc_feature" } , location int { from 70 , to 95 , strand plus , id local str "dna" } })",
       "4 Range: Location: SeqLoc [lcl|dna:71-96] out of range\n"},
      {R"({ data imp { key "misc_feature" } , location mix { int { from 70 , to 72 , strand plus , id local str "dna" } , int { from 75 , to 80 , strand minus , id local str "dna" } } })",
       "3 MixedStrand: Location: Mixed strands in SeqLoc [(lcl|dna:71-73, c81-76)]\n"
       "3 SeqLocOrder: Location: Intervals out of order in SeqLoc [(lcl|dna:71-73, c81-76)]\n"},
      {R"({ data imp { key "misc_feature" } , location int { from 70 , to 80 , strand plus , id local str "dna" } , dbxref { { db "Nowhere" , tag id 1 } } })",
       "2 IllegalDbXref: Illegal db_xref type Nowhere\n"},
      {R"({ data imp { key "misc_feature" } , location int { from 70 , to 80 , strand plus , id local str "dna" } , xref { { data gene { locus "zzzZ" } } } })",
       "2 GeneXrefWithoutGene: Feature has gene locus cross-reference but no equivalent gene "
       "feature exists\n"},
      {R"({ data imp { key "misc_feature" } , location int { from 70 , to 80 , strand plus , id local str "dna" } , cit pub { lmid 5 } })",
       "2 FeatureCitationProblem: Citation on feature refers to uid [5] not on a publication in "
       "the record\n"},
      {R"({ data imp { key "intron" } , location int { from 70 , to 78 , strand plus , id local str "dna" } })",
       "2 ShortIntron: Introns should be at least 10 nt long\n"
       "2 NotSpliceConsensusDonor: Splice donor consensus (GT) not found at start of intron, "
       "position 71 of lcl|dna\n"
       "2 NotSpliceConsensusAcceptor: Splice acceptor consensus (AG) not found at end of intron, "
       "position 79 of lcl|dna\n"},
      {R"({ data cdregion { code { id 11 } } , location packed-int { { from 69 , to 74 , strand plus , id local str "dna" } , { from 81 , to 89 , strand plus , id local str "dna" } } , pseudo TRUE })",
       "2 ShortIntron: Introns should be at least 10 nt long\n"},
      {R"({ data imp { key "misc_feature" } , comment "a" , location int { from 70 , to 80 , strand plus , id local str "dna" } } , { data imp { key "misc_feature" } , comment "a" , location int { from 70 , to 80 , strand plus , id local str "dna" } })",
       "2 FeatContentDup: Duplicate feature\n"},
      {R"({ data rna { type mRNA , ext name "a" } , location int { from 30 , to 67 , strand plus , id local str "dna" } })",
       "2 CDSmRNArange: mRNA overlaps or contains CDS but does not completely contain intervals\n"
       "2 CDSwithNoMRNAOverlap: CDS overlapped by 0 mRNAs\n"},
      {R"({ data gene { locus "abcE" , locus-tag "EC_001" } , location int { from 70 , to 80 , strand plus , id local str "dna" } })",
       "3 CollidingLocusTags: Colliding locus_tags in gene features\n"},
      {R"({ data imp { key "5'UTR" } , location int { from 10 , to 15 , strand plus , id local str "dna" } })",
       "2 UTRdoesNotAbutCDS: 5'UTR does not abut CDS\n"},
  };
  for (const Row& row : rows) {
    // The search text is the opening of the coding region, so it is written again behind the new
    // feature, and the coding region goes on unchanged.
    const std::string with = std::string(row.feature) + " , { data cdregion";
    EXPECT_EQ(findings_after(kCleanRecord, {{"{ data cdregion", with}}), row.expected)
        << row.feature;
  }
}

// Writes the bytes of a graph as hex digits, two digits to a byte, so a count of 90 with "28"
// makes 90 bytes. A count of zero gives an empty text.
std::string repeated(int count, const char* text) {
  std::string all;
  for (int i = 0; i < count; ++i) all += text;
  return all;
}

// Graphs are held against the 90 bases of the nucleotide, and alignments against the bases that
// they pair. Each kind has a row without a finding, which shows that the rows after it fail for
// the one number that differs and not for the way the annotation is written.
TEST(Validator, ComparesGraphsAndAlignmentsWithTheSequence) {
  struct Row {
    std::string annotation;
    const char* expected;
  };
  // The byte 28 is hexadecimal for 40, the stated max. With 89 of them and a 00, the last base has
  // no score, at position 90. With 88 bytes for 90 values the two that are missing count as zero,
  // the first at position 89. The alignment of the sequence with itself is perfect at starts 0 and
  // 0; shifted to 45, only 9 of 40 bases agree, and 22.5% is shown as 22%. Three ids for two rows
  // are one too many.
  const Row rows[] = {
      {R"({ data graph { { title "Phrap Quality" , loc int { from 0 , to 89 , id local str "dna" } , numval 90 , graph byte { max 40 , min 0 , axis 0 , values ')" +
           repeated(90, "28") + R"('H } } } })",
       ""},
      {R"({ data graph { { title "Phrap Quality" , loc int { from 0 , to 89 , id local str "dna" } , numval 90 , graph byte { max 40 , min 0 , axis 0 , values ')" +
           repeated(89, "28") + "00" + R"('H } } } })",
       "2 GraphACGTScore: 1 ACGT bases have zero score value - first one at position 90\n"},
      {R"({ data graph { { title "Phrap Quality" , loc int { from 0 , to 89 , id local str "dna" } , numval 90 , graph byte { max 40 , min 0 , axis 0 , values ')" +
           repeated(88, "28") + R"('H } } } })",
       "3 GraphByteLen: SeqGraph (90) and ByteStore (88) length mismatch\n"
       "2 GraphACGTScore: 2 ACGT bases have zero score value - first one at position 89\n"},
      {R"({ data align { { type partial , dim 2 , segs denseg { dim 2 , numseg 1 , ids { local str "dna" , local str "dna" } , starts { 0 , 0 } , lens { 40 } } } } })",
       ""},
      {R"({ data align { { type partial , dim 2 , segs denseg { dim 2 , numseg 1 , ids { local str "dna" , local str "dna" } , starts { 0 , 45 } , lens { 40 } } } } })",
       "2 PercentIdentity: PercentIdentity: This alignment has a percent identity of 22%\n"},
      {R"({ data align { { type partial , dim 2 , segs denseg { dim 2 , numseg 1 , ids { local str "dna" , local str "dna" , local str "protein" } , starts { 0 , 0 } , lens { 40 } } } } })",
       "3 AlignDimSeqIdNotMatch: SeqId: The Seqalign has more or fewer ids than the number of rows "
       "in the alignment (context dna).  Look for possible formatting errors in the ids.\n"},
  };
  for (const Row& row : rows) {
    // The new annotation goes before the feature table, and the opening of that table is repeated
    // because the replacement removes it.
    EXPECT_EQ(
        findings_after(kCleanRecord, {{"{ data ftable", row.annotation + " , { data ftable"}}),
        row.expected)
        << row.annotation;
  }
}

// Asks only that the validator comes back with some finding, not which one, since a wild number
// may upset many checks at once. The fields cover both ends of an interval, the lengths of both
// sequences and the genetic code.
TEST(Validator, SurvivesNumbersThatNoSequenceHas) {
  // One below zero, and the largest and smallest values of a 32-bit int, where adding or
  // subtracting one would overflow.
  for (const char* number : {"-1", "2147483647", "-2147483648"}) {
    for (const char* field : {"from 20", "to 67", "length 90", "length 15", "id 11"}) {
      // Keeps the field name with the space behind it: in "from 20" the space is at 4, so five
      // characters are copied, and the number put behind them gives "from -1".
      const std::string name(field, std::strcspn(field, " ") + 1);
      EXPECT_NE(findings_after(kCleanRecord, {{field, name + number}}), "") << name << number;
    }
  }
}

// Looks at the posted message itself, with the feature, location and sequence it is about, whereas
// the tables compare lines that open with a severity and an error name.
TEST(Validator, PostsWhatAMessageIsAbout) {
  // Set up before the validator runs, so that it is there to receive what is posted.
  const CollectedPosts posts;
  std::string text = kCleanRecord;
  // The 6 is the length of "abcD" with its two quotes. If the locus were not in the clean record,
  // find would give npos and replace would throw instead of leaving the text as it was.
  text.replace(text.find("\"abcD\""), 6, "\"abcD,\"");
  const OwnedEntry entry = read_entry(text);
  const OwnedState state(ValidStructNew());
  // A warning does not make validation fail, so the result is true here. ASSERT ends the test if
  // it is not, as the posts and counts below would then say nothing.
  ASSERT_TRUE(ValidateSeqEntry(entry.get(), state.get()));
  EXPECT_EQ(CollectedPosts::lines(),
            "Gene locus ends with undesired character FEATURE: Gene: abcD, [lcl|dna:21-68] "
            "[lcl|dna: raw, dna len= 90]\n");
  // The finding is also counted in the state under its severity, and the comma in the locus
  // accounts for one warning and no more.
  EXPECT_EQ(state->errorCounts[SEV_WARNING], 1);
}

// Names are looked up by category and subcode, both counted from 1. Category 8 is the last one,
// and its subcode 2 the last in it.
TEST(Validator, KnowsTheNamesOfItsErrors) {
  EXPECT_STREQ(GetValidErrorName(5, 175), "CDSmRNAXrefLocationProblem");
  EXPECT_STREQ(GetValidErrorName(1, 1), "ExtNotAllowed");
  EXPECT_STREQ(GetValidErrorName(8, 2), "AnnotLOCs");
  EXPECT_STREQ(GetValidCategoryName(8), "SEQ_ANNOT");
  // Just outside the tables on each side: the subcode after the last of category 8, subcode 0, the
  // category after the last, and category 0. They have to give a null pointer rather than a
  // neighbouring name.
  for (const auto& [category, subcode] : {std::pair{8, 3}, {1, 0}, {9, 1}, {0, 1}}) {
    EXPECT_EQ(GetValidErrorName(category, subcode), nullptr);
  }
  EXPECT_EQ(GetValidCategoryName(9), nullptr);
}

}  // namespace
}  // namespace quorl
