// Records of several sequences that belong together: the parts of a segmented one, a genome with
// its transcripts and proteins, exons. Each row changes one thing of a clean record.
#include "tests/validator/findings.h"

namespace quorl {
namespace {

constexpr char kPublication[] = R"(pub { pub { gen { cit "Unpublished" ,
  authors { names std { { name name { last "Hansen" , initials "L." } } } } , title "A gene" } } })";
constexpr char kCat[] = R"(source { org { taxname "Felis catus" ,
  db { { db "taxon" , tag id 5 } } ,
  orgname { lineage "Eukaryota; Metazoa" , gcode 1 , mgcode 2 , div "MAM" } } })";

struct Row {
  std::vector<Change> changes;
  const char* expected;
};
void expect_findings(const std::string& record, const std::vector<Row>& rows) {
  for (const Row& row : rows) {
    EXPECT_EQ(findings_after(record, row.changes), row.expected)
        << (row.changes.empty() ? "unchanged" : row.changes[0].from + " -> " + row.changes[0].to);
  }
}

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
          {{{"length 40", "length 50"}},
           "4 SeqDataLenWrong: Bioseq.seq_data too short [40] for given length [50]\n"},
          {{{"class parts", "class pop-set"}},
           "4 FeaturePackagingProblem: There is 1 mispackaged feature in this record.\n"
           "4 SegSetNotParts: Segmented set contains wrong Bioseq-set, its class is "
           "\"pop-set\".\n"},
          {{{R"(strand plus , id local str "a")", R"(strand plus , id local str "all")"}},
           "3 LocOnSegmentedBioseq: Feature location on segmented bioseq, not on parts\n"},
      });
}

// An exon of 21 bases, an intron, an exon of 27: "MAKLERT" and "WGFHINDP".
constexpr char kContig[] =
    "CCATGGCTAAACTGGAACGTACCGTCCCCCCCCCCCCCCCCAGTGGGGCTTTCACATTAACGATCCGTAACCCC";
constexpr char kExons[] = R"(mix {
    int { from 2 , to 22 , strand plus , id local str "dna" } ,
    int { from 43 , to 69 , strand plus , id local str "dna" } })";
constexpr char kProtein[] = R"(seq { id { local str "protein" } ,
  descr { molinfo { biomol peptide , tech concept-trans } } ,
  inst { repr raw , mol aa , length 15 , seq-data iupacaa "MAKLERTWGFHINDP" } ,
  annot { { data ftable { { data prot { name { "purr protein" } } ,
    location int { from 0 , to 14 , id local str "protein" } } } } } })";

std::string contig() {
  return R"(seq { id { local str "dna" } ,
  descr { title "Felis catus contig" , molinfo { biomol genomic } } ,
  inst { repr raw , mol dna , length 74 , seq-data iupacna ")" +
         std::string(kContig) + "\" }";
}

TEST(SplicedFeatures, HaveTheirSitesBesideTheExons) {
  const std::string record = std::string("Seq-entry ::= set { class nuc-prot , descr {\n") +
                             kPublication + " ,\n" + kCat + " } , seq-set {\n" + contig() +
                             " } ,\n" + kProtein + R"( } ,
  annot { { data ftable { { data cdregion { frame one , code { id 1 } } ,
    product whole local str "protein" , location )" +
                             kExons + " } } } } }\n";
  constexpr char kNoDonor[] =
      "2 NotSpliceConsensusDonor: Splice donor consensus (GT) not found after exon ending at "
      "position 23 of lcl|dna\n";
  const Change no_donor = {"ACCGTCC", "ACCCTCC"}, rare_donor = {"ACCGTCC", "ACCGCCC"};
  const Change plant = {"Metazoa\"", "Viridiplantae; Streptophyta\""}, plants = {"MAM", "PLN"};
  const Change excepted = {"product whole", "except TRUE , product whole"},
               reason = {"to 69 , strand plus , id local str \"dna\" } }",
                         "to 69 , strand plus , id local str \"dna\" } } ,\n"
                         "except-text \"nonconsensus splice site\""};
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
      });
}

TEST(GenomicProductSets, HoldWhatTheContigMakes) {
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
  const auto longer_by = [&](const std::string& tail) {
    return std::vector<Change>{{"length 48", "length 58"}, {transcript, transcript + tail}};
  };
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
      });
}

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
  constexpr char kMixed[] =
      " InconsistentBioSources: Population set contains inconsistent organisms.\n";
  const std::string warning = "2" + std::string(kMixed), error = "3" + std::string(kMixed);
  expect_findings(record, {
                              {{}, ""},
                              {{{"\"Felis catus\"", "\"felis Catus\""}}, ""},
                              {{{"\"Felis catus\"", "\"Felis catus lybica\""}}, warning.c_str()},
                              {{{"\"Felis catus\"", "\"Mus musculus\""}}, error.c_str()},
                          });
}

}  // namespace
}  // namespace quorl
