// Records of several sequences that belong together: the parts of a segmented one, a genome with
// its transcripts and proteins, exons. Each row changes one thing of a clean record.
#include "tests/record_utils/small_records.h"
#include "tests/seqaccess/submission.h"
#include "tests/validator/clean_record.h"
#include "tests/validator/findings.h"

namespace quorl {
namespace {

// Builds records as ASN.1 text, replaces pieces of that text, and compares what the validator
// reports with the lines expected. Where a table of changes is used, one base record goes to
// expect_findings with lists of replacements, so a replacement has to match the base text down to
// its spaces and line breaks. The other tests build whole entries or submissions and read the
// lines from findings or findings_after. The publication and source below sit on an outer set and
// cover its members. An expected line opens with its severity, 2 for a warning, 3 for an error.
constexpr char kPublication[] = R"(pub { pub { gen { cit "Unpublished" ,
  authors { names std { { name name { last "Hansen" , initials "L." } } } } , title "A gene" } } })";
// The genetic code has to stay 1, the code that the coding regions in these tests name, or a
// conflict between the two would be reported. The lineage is filled in because a source without
// one is an error. Lineage and division are also the texts that the splice test swaps to turn the
// cat into a plant.
constexpr char kCat[] = R"(source { org { taxname "Felis catus" ,
  db { { db "taxon" , tag id 5 } } ,
  orgname { lineage "Eukaryota; Metazoa" , gcode 1 , mgcode 2 , div "MAM" } } })";

// The sequence "all" holds no bases of its own: it refers to the parts a and b, 20 bases each, and
// the null between them adds nothing to the length, which is therefore 40. The parts set has to
// list the same sequences in the same order as ext seg. A feature belongs on a part and not on the
// segmented sequence, which is why the clean record places its feature on a.
TEST(SegmentedRecords, HaveTheirPartsBesideThem) {
  const std::string record = std::string("Seq-entry ::= set { class segset , descr {\n") +
                             kPublication + " ,\ntitle \"Felis catus genes\" ,\n" + kCat + R"( } ,
  seq-set {
    seq { id { local str "all" } , descr { molinfo { biomol genomic } } ,
      inst { repr seg , mol dna , length 40 ,
        ext seg { whole local str "a" , null NULL , whole local str "b" } } ,
      annot { { data ftable { { data imp { key "misc_feature" } ,
        location int { from 5 , to 15 , strand plus , id local str "a" } } } } } } ,
    set { class parts , seq-set {
      seq { id { local str "a" } , descr { molinfo { biomol genomic } } ,
        inst { repr raw , mol dna , length 20 , seq-data iupacna "CCGTATTACGCAATCGGACT" } } ,
      seq { id { local str "b" } , descr { molinfo { biomol genomic } } ,
        inst { repr raw , mol dna , length 20 , seq-data iupacna "ATGGCTAAACTGGAACGTAC" } } } } } }
)";
  // Rows that change the number of segments also change the stated length, so that the packaging
  // alone is wrong. Dropping b leaves 20 bases and one part too many; a further reference to bases
  // 0 to 19 of a makes 20 + 20 + 20 = 60 and one part too few. A length of 50 on its own shows up
  // as data too short, 40 against 50. Turning the parts set into a pop-set trips two checks, since
  // the feature on a then counts as mispackaged too.
  expect_findings(
      record,
      {
          {{}, ""},
          {{{R"(whole local str "a" , null NULL , whole local str "b")",
             R"(whole local str "b" , whole local str "a")"}},
           "3 PartsOutOfOrder: Segmented bioseq seq_ext does not correspond to parts packaging "
           "order\n"},
          {{{"length 40", "length 20"}, {R"( , null NULL , whole local str "b")", ""}},
           "3 PartsOutOfOrder: Parts set contains too many Bioseqs\n"},
          {{{"length 40", "length 60"},
            {R"(whole local str "b" })",
             R"(whole local str "b" , int { from 0 , to 19 , id local str "a" } })"}},
           "2 DuplicateSegmentReferences: Segmented sequence has multiple references to lcl|a that "
           "are not SEQLOC_WHOLE\n"
           "3 PartsOutOfOrder: Parts set does not contain enough Bioseqs\n"},
          // Of three, the second one becomes the first.
          {{{"length 40", "length 60"},
            {R"(null NULL , whole local str "b")",
             R"(int { from 0 , to 19 , id local str "a" } , whole local str "a")"}},
           "2 DuplicateSegmentReferences: Segmented sequence has multiple references to lcl|a that "
           "are not SEQLOC_WHOLE\n"
           "2 DuplicateSegmentReferences: Segmented sequence has multiple references to lcl|a that "
           "are not SEQLOC_WHOLE\n"
           "3 PartsOutOfOrder: Segmented bioseq seq_ext does not correspond to parts packaging "
           "order\n"},
          {{{"length 40", "length 50"}},
           "4 SeqDataLenWrong: Bioseq.seq_data too short [40] for given length [50]\n"},
          {{{"class parts", "class pop-set"}},
           "4 FeaturePackagingProblem: There is 1 mispackaged feature in this record.\n"
           "4 SegSetNotParts: Segmented set contains wrong Bioseq-set, its class is "
           "\"pop-set\".\n"},
          {{{R"(strand plus , id local str "a")", R"(strand plus , id local str "all")"}},
           "3 LocOnSegmentedBioseq: Feature location on segmented bioseq, not on parts\n"},
          // What the comment says comes first.
          {{{R"(key "misc_feature" } ,)", R"(key "misc_feature" } , comment "as in [1]" ,)"},
            {R"(strand plus , id local str "a")", R"(strand plus , id local str "all")"}},
           "1 SerialInComment: Feature comment may refer to reference by serial number - attach "
           "reference specific comments to the reference REMARK instead.\n"
           "3 LocOnSegmentedBioseq: Feature location on segmented bioseq, not on parts\n"},
      });
}

// An exon of 21 bases, an intron, an exon of 27: "MAKLERT" and "WGFHINDP".
constexpr char kContig[] =
    "CCATGGCTAAACTGGAACGTACCGTCCCCCCCCCCCCCCCCAGTGGGGCTTTCACATTAACGATCCGTAACCCC";
// Coordinates count from 0 with both ends included, while messages count from 1. The first exon, 2
// to 22, is seven codons, and the second, 43 to 69, is nine, the last of them the stop TAA. The
// intron between them, 23 to 42, is 20 bases that begin with GT and end with AG, so both splice
// sites hold. Together the exons give 48 bases, which is 15 residues and the stop.
constexpr char kExons[] = R"(mix {
    int { from 2 , to 22 , strand plus , id local str "dna" } ,
    int { from 43 , to 69 , strand plus , id local str "dna" } })";
// The 15 residues are what the 48 coding bases translate to without the stop, and the protein
// feature spans all of them, 0 to 14. Residues, length and feature have to change along with the
// exons of kContig, or the translation no longer matches.
constexpr char kProtein[] = R"(seq { id { local str "protein" } ,
  descr { molinfo { biomol peptide , tech concept-trans } } ,
  inst { repr raw , mol aa , length 15 , seq-data iupacaa "MAKLERTWGFHINDP" } ,
  annot { { data ftable { { data prot { name { "purr protein" } } ,
    location int { from 0 , to 14 , id local str "protein" } } } } } })";

// The text is left open: its last brace closes inst but not seq. A caller either closes the
// sequence at once, as the splice test does, or adds an annot to it first, as the genomic product
// test does. The length 74 is that of kContig, 23 + 20 + 27 + 4, and has to follow it.
std::string contig() {
  return R"(seq { id { local str "dna" } ,
  descr { title "Felis catus contig" , molinfo { biomol genomic } } ,
  inst { repr raw , mol dna , length 74 , seq-data iupacna ")" +
         std::string(kContig) + "\" }";
}

// The coding region is annotated on the nuc-prot set, which holds both the contig it lies on and
// the protein it makes. The rows that change bases touch only the ends of the intron and leave the
// codons alone, so the protein still matches and the splice checks are the ones to respond.
TEST(SplicedFeatures, HaveTheirSitesBesideTheExons) {
  const std::string record = std::string("Seq-entry ::= set { class nuc-prot , descr {\n") +
                             kPublication + " ,\n" + kCat + " } , seq-set {\n" + contig() +
                             " } ,\n" + kProtein + R"( } ,
  annot { { data ftable { { data cdregion { frame one , code { id 1 } } ,
    product whole local str "protein" , location )" +
                             kExons + " } } } } }\n";
  // The first exon ends at 22 counted from 0, hence 23 in the message. In the same way the
  // acceptor row has 44 for the second exon, which starts at 43.
  constexpr char kNoDonor[] =
      "2 NotSpliceConsensusDonor: Splice donor consensus (GT) not found after exon ending at "
      "position 23 of lcl|dna\n";
  // Both edits change the bases just behind ACC, the last codon of the first exon: GTCC becomes
  // CTCC, which is no donor, or GCCC, which has the rare GC. ACC is part of the search text only
  // to find the spot and stays as it is.
  const Change no_donor = {"ACCGTCC", "ACCCTCC"}, rare_donor = {"ACCGTCC", "ACCGCCC"};
  // Lineage and division are swapped together so that the two agree. With them the rare donor
  // passes without a finding, whereas the same GC in the cat is reported.
  const Change plant = {"Metazoa\"", "Viridiplantae; Streptophyta\""}, plants = {"MAM", "PLN"};
  // An exception takes two edits, since the fields of an ASN.1 SEQUENCE come in a fixed order: the
  // except flag goes before product, and except-text goes after location. The search text for the
  // reason therefore ends with the two braces that close the last interval and the mix of kExons.
  const Change excepted = {"product whole", "except TRUE , product whole"},
               reason = {"to 69 , strand plus , id local str \"dna\" } }",
                         "to 69 , strand plus , id local str \"dna\" } } ,\n"
                         "except-text \"nonconsensus splice site\""};
  // The acceptor row turns the closing AG of the intron into CC and keeps TGG, the first codon of
  // the second exon. An exception silences a missing donor, but becomes a finding itself when the
  // sites are in order. The transcript rows use a single interval up to 69 that runs across the
  // intron, so its boundaries cannot match those of the coding region; starting at 1 instead of 2
  // adds the complaint about the partial end.
  expect_findings(
      record,
      {
          {{}, ""},
          {{no_donor}, kNoDonor},
          {{rare_donor},
           "1 RareSpliceConsensusDonor: Rare splice donor consensus (GC) found instead of (GT) "
           "after exon ending at position 23 of lcl|dna\n"},
          {{rare_donor, plant, plants}, ""},
          {{{"CAGTGG", "CCCTGG"}},
           "2 NotSpliceConsensusAcceptor: Splice acceptor consensus (AG) not found before exon "
           "starting at position 44 of lcl|dna\n"},
          {{no_donor, excepted, reason}, ""},
          {{excepted, reason},
           "2 UnnecessaryException: feature has exception but passes splice site test\n"},
          // A transcript that is cut off where the coding region ends may begin anywhere.
          {{with_feature(R"(rna { type mRNA , ext name "a" } , partial TRUE)",
                         at(2, 69, "plus", " , fuzz-from lim lt"))},
           "2 CDSmRNArange: mRNA contains CDS but internal intron-exon boundaries do not match\n"},
          {{with_feature(R"(rna { type mRNA , ext name "a" } , partial TRUE)",
                         at(1, 69, "plus", " , fuzz-from lim lt"))},
           "2 PartialProblem: PartialLocation: Start does not include first/last residue of "
           "sequence\n"
           "2 CDSmRNArange: mRNA contains CDS but internal intron-exon boundaries do not match\n"},
      });
}

// The record ties three levels together: the contig carries gene, mRNA and coding region, the
// inner nuc-prot set holds the transcript and the protein, and a further coding region covers
// bases 0 to 47 of the transcript. The protein is thus the product of two coding regions, one on
// the contig and one on the transcript, which the clean row accepts.
TEST(GenomicProductSets, HoldWhatTheContigMakes) {
  // The two exons of kContig joined without the intron, 21 + 27 = 48 bases. A base that differs
  // from them is reported as a mismatch, so this has to change together with kContig and kExons.
  constexpr char kTranscript[] = "ATGGCTAAACTGGAACGTACCTGGGGCTTTCACATTAACGATCCGTAA";
  const std::string record = std::string("Seq-entry ::= set { class gen-prod-set , descr {\n") +
                             kPublication + " ,\n" + kCat + " } , seq-set {\n" + contig() + R"( ,
  annot { { data ftable {
    { data gene { locus "catA" } ,
      location int { from 2 , to 69 , strand plus , id local str "dna" } } ,
    { data rna { type mRNA , ext name "purr protein" } ,
      product whole local str "mrna" , location )" +
                             kExons + R"( } ,
    { data cdregion { frame one , code { id 1 } } ,
      product whole local str "protein" , location )" +
                             kExons + R"( } } } } } ,
set { class nuc-prot , seq-set {
  seq { id { local str "mrna" } , descr { title "Felis catus mRNA" , molinfo { biomol mRNA } } ,
    inst { repr raw , mol rna , length 48 ,
      seq-data iupacna ")" + kTranscript +
                             "\" } } ,\n" + kProtein + R"( } ,
  annot { { data ftable { { data cdregion { frame one , code { id 1 } } ,
    product whole local str "protein" ,
    location int { from 0 , to 47 , strand plus , id local str "mrna" } } } } } } } }
)";
  const std::string transcript = kTranscript;
  // This serves as search text, so it has to repeat the contig's coding region to the letter,
  // including the line break and the six spaces before product. The coding region on the
  // transcript has another layout and location and is not matched.
  const std::string coding = std::string(
                                 "{ data cdregion { frame one , code { id 1 } } ,\n      product "
                                 "whole local str \"protein\" , location ") +
                             kExons + " }";
  // Gives the mRNA on the contig an exception with this reason. kExons stands in the record twice,
  // first for the mRNA and then for the coding region, so the second edit depends on the first
  // copy being the one replaced. If the coding region were moved ahead of the mRNA, the reason
  // would land on the wrong feature.
  const auto mrna_excepted = [](const std::string& reason) {
    return std::vector<Change>{
        {"ext name \"purr protein\" } ,", "ext name \"purr protein\" } , except TRUE ,"},
        {kExons, std::string(kExons) + " , except-text \"" + reason + "\""}};
  };
  // The stop TAA becomes TGA. That is one mismatch out of 48 bases but still a stop in genetic
  // code 1, so the protein stays right and the transcript check alone responds.
  const Change with_tga = {transcript, transcript.substr(0, 45) + "TGA"};
  // The tail lies behind the coding region at 0 to 47 and leaves the translation alone. The new
  // length is fixed at 58, so a tail has to be exactly 10 bases long, or the sequence data would
  // not fit the stated length.
  const auto longer_by = [&](const std::string& tail) {
    return std::vector<Change>{{"length 48", "length 58"}, {transcript, transcript + tail}};
  };
  // Ten As pass as a polyA tail, while nine As and a T are 90%, below the limit of 95%. RNA
  // editing as a reason excuses a mismatch but not a wrong length, and where the transcript fits,
  // the exception itself is the finding. Without a product the mRNA is reported from its own side
  // and again from that of the transcript, which no mRNA feature on the contig makes any more. A
  // product id that is nowhere in the record adds a third line.
  expect_findings(
      record,
      {
          {{}, ""},
          {{{R"(product whole local str "mrna" ,)", ""}},
           "2 GenomicProductPackagingProblem: Product of mRNA feature (?) not packaged in genomic "
           "product set\n"
           "2 GenomicProductPackagingProblem: Nucleotide bioseq should be product of mRNA feature "
           "on contig, but is not\n"},
          {{{transcript, transcript.substr(0, 45) + "TGA"}},
           "3 TranscriptMismatches: There are 1 mismatches out of 48 bases between the transcript "
           "and product sequence\n"},
          {longer_by("AAAAAAAAAA"),
           "1 PolyATail: Transcript length [48] less than product length [58], but tail is 100% "
           "polyA\n"},
          {longer_by("AAAAAAAAAT"),
           "3 TranscriptLen: Transcript length [48] less than product length [58], and tail < 95% "
           "polyA\n"},
          // One protein of two coding regions, which only a transcript may share with its genome.
          {{{coding, coding + " ,\n" + coding},
            {"product whole local str \"protein\" ,\n    location int", "location int"}},
           "2 FeatContentDup: Duplicate feature\n"
           "2 CDSwithNoMRNAOverlap: CDS overlapped by 0 mRNAs\n"
           "4 MultipleCDSproducts: Same product Bioseq from multiple CDS features\n"
           "3 NoProtein: No protein Bioseq given\n"
           "3 MissingCDSproduct: Expected CDS product absent\n"},
          // The feature may say why the product differs.
          {mrna_excepted("RNA editing"),
           "2 UnnecessaryException: mRNA has exception but passes transcription test\n"},
          {mrna_excepted("RNA editing") + with_tga, ""},
          {mrna_excepted("mismatches in transcription") + with_tga, ""},
          {mrna_excepted("unclassified transcription discrepancy") + with_tga, ""},
          {mrna_excepted("transcribed product replaced") + with_tga,
           "2 UnqualifiedException: mRNA has unqualified transcribed product replaced exception\n"},
          {mrna_excepted("RNA editing") + Change{"length 48", "length 58"} +
               Change{transcript, transcript + "ACGTACGTAC"},
           "3 TranscriptLen: Transcript length [48] less than product length [58], and tail < 95% "
           "polyA\n"},
          {{{R"("purr protein" } ,
      product whole local str "mrna")",
             R"("purr protein" } ,
      product whole local str "far")"}},
           "2 GenomicProductPackagingProblem: Product of mRNA feature (lcl|far) not packaged in "
           "genomic product set\n"
           "3 MissingMRNAproduct: Product Bioseq of mRNA feature is not packaged in the record\n"
           "2 GenomicProductPackagingProblem: Nucleotide bioseq should be product of mRNA feature "
           "on contig, but is not\n"},
      });
}

// The two members are alike except for their ids, and a replacement reaches just one of them; if
// both names changed together, the rows that expect a finding would stay silent. Each member
// carries its own source, so the set itself supplies only the publication.
TEST(PopulationSets, HaveOneOrganism) {
  const auto member = [](const char* id) {
    return std::string("seq { id { local str \"") + id +
           R"(" } , descr { title "Some sequence" , molinfo { biomol genomic } ,
      source { org { taxname "Felis catus" , db { { db "taxon" , tag id 5 } } ,
        orgname { lineage "Eukaryota; Metazoa" , gcode 1 , mgcode 2 , div "MAM" } } } } ,
    inst { repr raw , mol dna , length 12 , seq-data iupacna "ACGTACGTACGT" } })";
  };
  const std::string record = std::string("Seq-entry ::= set { class pop-set , descr {\n") +
                             kPublication + " } , seq-set {\n" + member("a") + " ,\n" +
                             member("b") + " } }\n";
  // The severity is left off so that either number can be put before the same text.
  constexpr char kMixed[] =
      " InconsistentBioSources: Population set contains inconsistent organisms.\n";
  // The rows take these as c_str(), so both strings have to outlive the call below.
  const std::string warning = "2" + std::string(kMixed), error = "3" + std::string(kMixed);
  // Names that differ only in case count as one organism. A name that merely goes on from the
  // other, as Felis catus lybica does, is a warning, and a wholly different one is an error.
  expect_findings(record, {
                              {{}, ""},
                              {{{"\"Felis catus\"", "\"felis Catus\""}}, ""},
                              {{{"\"Felis catus\"", "\"Felis catus lybica\""}}, warning.c_str()},
                              {{{"\"Felis catus\"", "\"Mus musculus\""}}, error.c_str()},
                          });
}

// A set of a class, with descriptors and members.
std::string set_of(const std::string& set_class, const std::vector<std::string>& members,
                   const std::string& more = "") {
  std::string all;
  // The comma goes between members and not behind the last one. Without members the text stays
  // empty and so does the seq-set, which the pub-set row relies on.
  for (const std::string& one : members) all += (all.empty() ? "" : " ,\n") + one;
  // The descriptors sit on the set and hold for its members, which therefore need neither
  // publication nor source. The text in more comes after the members, where the annotation of the
  // set itself belongs, and has to bring its own leading comma.
  return "set { class " + set_class + " , descr {\n" + kPublication + " ,\n" + kCat +
         " } , seq-set {\n" + all + " }" + more + " }";
}
// Twelve bases with their own title and molinfo but no source or publication, which set_of
// supplies from above. more_ids goes straight behind the local id, inside the same braces, so it
// has to begin with a comma. The molecule stays dna whatever biomol says.
std::string base_sequence(const std::string& id, const std::string& biomol = "genomic",
                          const std::string& more_ids = "") {
  return "seq { id { local str \"" + id + "\"" + more_ids + " } , descr { title \"Felis catus " +
         id + "\" , molinfo { biomol " + biomol +
         " } } , inst { repr raw , mol dna , length 12 , seq-data iupacna \"ACGTACGTACGT\" } }";
}

// Here the fault lies in how a class of set is filled, so a row builds a record of its own instead
// of changing a common one. The sequences a and b are sound in themselves, which leaves the
// packaging as the thing that is reported.
TEST(Sets, HoldWhatTheirClassSays) {
  const std::string a = base_sequence("a"), b = base_sequence("b");
  // An inner set without descriptors, so that publication and source come from the set around it.
  // With an empty member it is a set with nothing inside, as the equiv row needs.
  const auto bare = [](const std::string& set_class, const std::string& member) {
    return "set { class " + set_class + " , seq-set { " + member + " } }";
  };
  struct Row {
    std::string record, expected;
  };
  // The three nuc-prot rows share a finding, since none of them has a protein; a second nucleotide
  // or an inner eco-set adds another. Two inner mardeck sets give the same line twice, once for
  // each. An accession under "other" is enough for a finding in a pop-set, whereas the eco-set row
  // is about having it beside a ddbj one.
  const Row rows[] = {
      {set_of("not-set", {a}), "2 BioseqSetClassNotSet: Bioseq_set class not set\n"},
      {set_of("nuc-prot", {a}), "3 NucProtProblem: No proteins in nuc-prot set\n"},
      {set_of("nuc-prot", {a, b}),
       "3 NucProtProblem: No proteins in nuc-prot set\n"
       "4 NucProtProblem: Multiple unsegmented nucleotides in nuc-prot set\n"},
      {set_of("nuc-prot", {bare("eco-set", a)}),
       "3 NucProtProblem: No proteins in nuc-prot set\n"
       "4 NucProtNotSegSet: Nuc-prot Bioseq-set contains wrong Bioseq-set, its class is "
       "\"eco-set\".\n"},
      {set_of("segset", {a}), "3 SegSetProblem: No segmented Bioseq in segset\n"},
      {set_of("parts", {a, bare("parts", b)}),
       "4 PartsSetHasSets: Parts set contains unwanted Bioseq-set, its class is \"parts\".\n"},
      {set_of("mardeck", {bare("mardeck", a), bare("mardeck", b)}),
       "2 InternalMardeckSet: Bioseq-set contains internal Mardeck Bioseq-set\n"
       "2 InternalMardeckSet: Bioseq-set contains internal Mardeck Bioseq-set\n"},
      {set_of("phy-set", {a, base_sequence("b", "mRNA")}),
       "2 InconsistentMolInfoBiomols: Pop/phy/mut/eco set contains inconsistent MolInfo biomols\n"},
      {set_of("pop-set", {a, base_sequence("b", "genomic",
                                           " , other { accession \"NM_123456\" , version 1 }")}),
       "4 TovlithPopSet: Tovlith record should not be a Pop-set\n"},
      {set_of("eco-set",
              {base_sequence("a", "genomic", " , ddbj { accession \"AB123456\" , version 1 }"),
               base_sequence("b", "genomic", " , other { accession \"NM_123456\" , version 1 }")}),
       "3 INSDTovlithPackaging: INSD and Tovlith records should not be present in the same set\n"},
      {set_of("eco-set", {a, bare("gen-prod-set", b)}),
       "3 GPSnonGPSPackaging: Genomic product set and mut/pop/phy/eco set records should not be "
       "present in the same set\n"},
      {set_of("gen-prod-set", {a},
              " , annot { { data ftable { { data comment NULL , location " +
                  std::string("int { from 0 , to 5 , id local str \"a\" }") + " } } } }"),
       "4 GenomicProductPackagingProblem: Seq-annot packaged directly on genomic product set\n"},
      {set_of("pub-set", {}), "3 NoBioseqFound: No Bioseqs in this entire record.\n"},
      {set_of("equiv", {a, bare("equiv", "")}), "2 EmptySet: No Bioseqs in this set\n"},
  };
  for (const Row& row : rows) {
    EXPECT_EQ(findings_after("Seq-entry ::= " + row.record, {}), row.expected) << row.record;
  }
}

// The changes start from kCleanRecord, whose gene lies at 20 to 67. They concern checks that weigh
// one place of the record against another: features against genes and sequences, ids against ids,
// and citations on features against the publications of the record.
TEST(Records, AreCheckedAsAWhole) {
  // Search text for the gene of the clean record, so line break and indentation have to agree with
  // it. The row that uses it puts another feature in its place, which leaves the record without
  // any gene.
  constexpr char kGene[] = R"({ data gene { locus "abcD" , locus-tag "EC_001" } ,
            location int { from 20 , to 67 , strand plus , id local str "dna" } })";
  constexpr char kCitation[] = R"(gen {
          cit "Unpublished" ,
          authors { names std { { name name { last "Hansen" , initials "L." } } } } ,
          title "A gene" })";
  const std::string tpa =
      R"(user { type str "TpaAssembly" , data { { label id 0 , data int 1 } } })";
  // The number stands beside the citation inside the same pub, as a second form of one
  // publication. That gives a feature something to refer to with lmid 5.
  const std::string numbered = std::string(kCitation) + " , lmid 5";
  // The serial number has to come before the title, because the fields of the citation have a
  // fixed order.
  const Change serial = {"title \"A gene\"", "serial-number 5 , title \"A gene\""};
  const std::string protein_end = R"(location int { from 0 , to 14 , id local str "protein" } })";
  // A feature at 70 to 80 is clear of the gene at 20 to 67, so only its citation can be at fault.
  const auto cited = [](const std::string& citation) {
    return with_feature(R"(imp { key "misc_feature" })", at(70, 80),
                        " , cit pub { " + citation + " }");
  };
  // Puts another annotation before the first feature table. The search text is used up by the
  // replacement, so it is written again at the end to open the table as before.
  const auto annotation = [](const std::string& data) {
    return Change{"{ data ftable", "{ data " + data + " } , { data ftable"};
  };
  // A feature with a cross-reference to the missing gene q gives two findings, one for the record
  // and one for the feature. The ids lab|A and LAB|a also count twice: as two ids of one sequence
  // that conflict, and as two spellings of the same id. An unmatched citation is named by its
  // number when it has an lmid, but not when it has a serial number.
  expect_findings(
      kCleanRecord,
      {
          {{{std::string("pub {\n      pub {\n        ") + kCitation + " } }", "title \"x\""}},
           "3 NoPubFound: No publications anywhere on this entire record.\n"},
          {{annotation(R"(ids { local str "dna" })")},
           "3 AnnotIDs: Record contains Seq-annot.data.ids\n"},
          {{annotation("locs { " + at(0, 5) + " }")},
           "3 AnnotLOCs: Record contains Seq-annot.data.locs\n"},
          {{{kGene,
             feature("comment NULL", at(1, 5), R"( , xref { { data gene { locus "q" } } })")}},
           "2 OnlyGeneXrefs: There are 1 gene xrefs and no gene features in this record.\n"
           "2 GeneXrefWithoutGene: Feature has gene locus cross-reference but no equivalent gene "
           "feature exists\n"},
          {{{protein_end, protein_end + " ,\n" + feature("comment NULL", at(1, 5))}},
           "4 FeaturePackagingProblem: There is 1 mispackaged feature in this record.\n"},
          {{{R"(id local str "dna" } } } } } } ,)", R"(id local str "DNA" } } } } } } ,)"}},
           "3 FeatureSeqIDCaseDifference: Sequence identifier in feature location differs in "
           "capitalization with identifier on Bioseq\n"},
          {{with_descriptor(tpa),
            {R"(id { local str "dna" })",
             R"(id { local str "dna" , kx 5 , tpe { accession "BK123456" , version 1 } })"}},
           "2 TpaAssmeblyProblem: There are 1 TPAs without history in this record, but the record "
           "has a kx number assignment.\n"
           "1 HistAssemblyMissing: TPA record lcl|dna should have Seq-hist.assembly for PRIMARY "
           "block\n"},
          {{{R"(id { local str "dna" })",
             R"(id { local str "dna" , general { db "lab" , tag str "A" } ,
                general { db "LAB" , tag str "a" } })"}},
           "3 ConflictingIdsOnBioseq: Conflicting ids on a Bioseq: (gnl|lab|A - gnl|LAB|a)\n"
           "4 CaseDifferenceInSeqID: Sequence identifier differs only by case - gnl|LAB|a and "
           "gnl|lab|A\n"},
          // Publications by their numbers.
          {{{kCitation, numbered}, cited("lmid 5")}, ""},
          {{{kCitation, numbered + " , lmid 6"},
            with_descriptor("pub { pub { " + numbered + " } }")},
           "2 CollidingPublications: Multiple conflicting lmids in a single publication\n"
           "2 CollidingPublications: Multiple equivalent publications annotated on this sequence "
           "[Hansen,L.Unpublished|Ag; Hansen,L.]\n"
           "2 CollidingPublications: Multiple publications with same identifier\n"},
          // Of two numbers the last one counts.
          {{{kCitation, numbered + " , lmid 6"}, cited("lmid 5")},
           "2 CollidingPublications: Multiple conflicting lmids in a single publication\n"
           "2 FeatureCitationProblem: Citation on feature refers to uid [5] not on a publication "
           "in the record\n"},
          {{{kCitation, numbered}, cited("lmid 6")},
           "2 FeatureCitationProblem: Citation on feature refers to uid [6] not on a publication "
           "in the record\n"},
          // By the numbers that a record gives them, or by a text alone.
          {{serial, cited("gen { serial-number 5 }")}, ""},
          {{serial, cited("gen { serial-number 6 }")},
           "2 FeatureCitationProblem: Citation on feature refers to a publication not in the "
           "record\n"},
          {{with_descriptor("pub { pub { gen { cit \"In press\" } } }"),
            cited("gen { cit \"In press\" }")},
           "3 MissingPubInfo: Unpublished citation text invalid\n"
           "2 MissingPubInfo: Publication date missing\n"
           "3 MissingPubInfo: Publication has no author names\n"},
          {{{kCitation, numbered}, with_descriptor("pub { pub { " + numbered + " } }")},
           "2 CollidingPublications: Multiple equivalent publications annotated on this sequence "
           "[Hansen,L.Unpublished|Ag; Hansen,L.]\n"
           "2 CollidingPublications: Multiple publications with same identifier\n"},
      });
}

// Whichever entry is checked.
TEST(Submissions, AreCountedAsAWhole) {
  const auto entry = [](const std::string& id, const std::string& annotation) {
    return read_entry("Seq-entry ::= seq { id { local str \"" + id +
                      "\" } , inst { repr raw , mol dna , length 4 , seq-data iupacna \"ACGT\" }" +
                      annotation + " }")
        .release();
  };
  // The locus q belongs to no gene in either entry, and the location is on the second entry, b.
  const std::string named = feature("comment NULL", at(0, 1, "plus", "", "b"),
                                    R"( , xref { { data gene { locus "q" } } })");
  // A plain pointer is kept because this entry is checked after it has become part of the
  // submission. Only this one has a feature; the entry before it has no annotation at all.
  SeqEntry* last = entry("b", " , annot { { data ftable { " + named + " } } }");
  const OwnedSubmission submission = submission_of({entry("a", ""), last});
  const OwnedState state(ValidStructNew());
  const std::string lines = findings(state.get(), last);
  // Only a part of the line is looked for, since entries as bare as these may draw other findings
  // as well.
  EXPECT_NE(lines.find("There are 1 gene xrefs and no gene features"), lines.npos) << lines;
}

// Some findings compare all of a record, which is checked entry by entry.
TEST(Records, HaveEachFindingOnce) {
  // Each member brings one fault of each kind that is counted: gene a has no locus-tag while gene
  // b has one, the intron from 60 to 64 is 5 bases long where 10 is the least, and its feature id
  // 7 is the same in all members.
  const auto member = [](const std::string& id) {
    const auto part = [&](const std::string& data, int from, int to) {
      return feature(data, at(from, to, "plus", "", id));
    };
    // Spelled out instead of built with part, because this feature needs an id, which stands
    // before data.
    const std::string intron = "{ id local id 7 , data imp { key \"intron\" } , location " +
                               at(60, 64, "plus", "", id) + " }";
    return "seq { id { local str \"" + id +
           "\" } , descr { molinfo { tech wgs } } , inst { repr virtual , mol dna , length 90 } , "
           "annot { { data ftable { " +
           part("gene { locus \"a\" }", 0, 9) + " ,\n" +
           part("gene { locus \"b\" , locus-tag \"T_1\" }", 20, 29) + " ,\n" + intron + " } } } }";
  };
  // Returns how often each of the three texts occurs, in the order of the list. A space follows
  // every number, which is why the expected text ends with one.
  const auto counts = [](const std::string& lines) {
    std::string all;
    for (const std::string finding :
         {"Missing gene locus tag", "Introns should be at least", "Colliding feature ID"}) {
      int count = 0;
      // The step past the start of a hit is what ends the loop; without it find would return the
      // same place again and again.
      for (size_t i = 0; (i = lines.find(finding, i)) != lines.npos; ++i) ++count;
      all += std::to_string(count) + " ";
    }
    return all;
  };
  const OwnedState state(ValidStructNew());
  const OwnedEntry set = read_entry("Seq-entry ::= set { class kx , seq-set { " + member("a") +
                                    " ,\n" + member("b") + " ,\n" + member("c") + " } }");
  // Three members give three genes without a tag and three short introns. Of three features with
  // id 7 the first has nothing to collide with, which leaves two collisions. If the comparison
  // were repeated for each member, the counts would be higher.
  EXPECT_EQ(counts(findings(state.get(), set.get())), "3 3 2 ");
  std::vector<SeqEntry*> entries;
  for (const char* id : {"d", "e", "f"}) {
    entries.push_back(read_entry("Seq-entry ::= " + member(id)).release());
  }
  const OwnedSubmission submission = submission_of({entries[0], entries[1], entries[2]});
  // Only the first entry is passed in, yet the counts are those of all three, the same as for the
  // set. The state is the one already used above, so anything left over in it would show here as
  // well.
  EXPECT_EQ(counts(findings(state.get(), entries[0])), "3 3 2 ");
}

TEST(Submissions, NameTheirSubmitters) {
  const std::string clean = kCleanRecord;
  // The text in country is a whole field with its name, since it follows a comma in the
  // affiliation of the citation. The affiliation of the contact has no country in any call. The
  // text in entry may hold several entries with commas between them.
  const auto all_findings = [&](const std::string& country, const std::string& entry) {
    std::string text = R"(Seq-submit ::= { sub {
  contact { contact { name name { last "Hansen" } , affil std { affil "Here" } } } ,
  cit { authors { names std { { name name { last "Hansen" } } } ,
    affil std { affil "Here" , )" +
                       country + R"( } } , date std { year 2001 } } } ,
data entrys { )" + entry +
                       " } }\n";
    // The type definitions for entries and submissions have to be loaded before the text can be
    // read.
    SeqEntryLoad();
    SubmitAsnLoad();
    AsnIoMem* in = AsnIoMemOpen("r", text.data(), text.size());
    const OwnedSubmission submission(SeqSubmitAsnRead(in->stream, nullptr));
    AsnIoMemClose(in);
    const OwnedState state(ValidStructNew());
    // A text that cannot be read gives a word that no expected text contains. An empty string
    // would look like a record without findings.
    return submission ? findings(state.get(), static_cast<SeqEntry*>(submission->data))
                      : "unreadable";
  };
  // Drops the type name in front, since inside a submission an entry is a plain value. If the
  // clean record no longer held "set {", substr would throw.
  const std::string entry = clean.substr(clean.find("set {"));
  const std::string no_country =
      "2 MissingPubInfo: Submission citation affiliation has no country\n";
  const std::string no_state = "2 MissingPubInfo: Submission citation affiliation has no state\n";
  EXPECT_EQ(all_findings("country \"Norway\"", entry), no_country);  // of the contact
  // Told for each entry, in which there is nothing else to say.
  EXPECT_EQ(all_findings("country \"Norway\"", entry + " ,\n" + renumbered(entry, "2")),
            no_country + no_country);
  // For each sequence, and for the submission.
  EXPECT_EQ(all_findings("country \"USA\"", entry), no_state + no_state + no_state + no_country);
}

// Whether the untagged gene is reported depends on the other member, which does have a locus-tag,
// so the check has to look beyond the sequence at hand.
TEST(Collections, CompareTheNamesOfGenesAcrossMembers) {
  const auto member = [](const std::string& id, const std::string& gene) {
    return sequence_text(id, "dna", 900, "molinfo { biomol genomic, tech wgs }",
                         ", annot { { data ftable { { data gene { " + gene +
                             " }, location int { from 0, to 89, id local str \"" + id +
                             "\" } } } } }");
  };
  const std::string named = member("a", "locus \"abc\", locus-tag \"T_1\""),
                    unnamed = member("b", "locus \"xyz\"");
  const std::string wanted = "2 MissingGeneLocusTag: Missing gene locus tag\n";
  // Both orders are tried, because a check that knew only the tags seen so far would miss an
  // untagged gene that comes before the tagged one.
  for (const std::string& members : {named + ", " + unnamed, unnamed + ", " + named}) {
    const TextRecord record("set { class kx, seq-set { " + members + " } }");
    const OwnedState state(ValidStructNew());
    const std::string lines = findings(state.get(), record.entry());
    const size_t first = lines.find(wanted);
    EXPECT_NE(first, lines.npos) << lines;
    // If the line is missing altogether, first + 1 wraps round to 0 and this search finds nothing
    // either, so only the check above fails.
    EXPECT_EQ(lines.find(wanted, first + 1), lines.npos) << "once";
  }
}

}  // namespace
}  // namespace quorl
