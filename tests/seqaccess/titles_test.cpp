/*
 * Builds small sequence records, from text or in memory, and compares the titles made for them
 * with exact strings. Two makers of titles are mostly run side by side on the same record,
 * definition_line and record_title, and the tables give an expected string for each where the two
 * differ. FastaDefLine, which writes a compact form into a caller's buffer, has a table of its
 * own. Titles of nucleotides come from descriptors and ids, those of proteins and transcripts from
 * features, genes and sources found elsewhere in the record. The last test follows one protein
 * while its stored title is added, kept, replaced and removed.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "objects/descriptor.h"
#include "objects/organism.h"
#include "objmgr/entries.h"
#include "runtime/asn/stream.h"
#include "seqaccess/fasta/fasta_writer.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/titles/record_title.h"
#include "seqaccess/titles/title.h"
#include "seqaccess/titles/title_upkeep.h"
#include "seqaccess/titles/unindexed_features.h"
#include "tests/seqaccess/features/annotated_record.h"
#include "tests/seqaccess/records.h"
#include "tests/seqaccess/submission.h"

namespace quorl {
namespace {

// Gives an empty owner when the text can't be parsed, so callers check for null before they use
// the entry. Linking from the top with no parent lets code that starts at a sequence climb to the
// set around it, which is how a source or a coding region kept on the set is reached.
OwnedEntry read_entry(const std::string& text) {
  AsnIoMem* memory = AsnIoMemOpen("r", text.data(), text.size());
  OwnedEntry entry(SeqEntryAsnRead(memory->stream, nullptr));
  AsnIoMemClose(memory);
  if (entry) SeqMgrLinkSeqEntry(entry.get(), 0, nullptr);
  return entry;
}

// The arguments are pasted in as they stand, so one string may hold several items: an id such as
// "local str \"t\" , general { ... }" gives the sequence two ids. The declared length must agree
// with the letters, as in the default data with 4 for ACGT.
std::string nucleotide(
    const std::string& id, const std::string& descriptors,
    const std::string& data = "repr raw , mol dna , length 4 , seq-data iupacna \"ACGT\"") {
  return "seq { id { " + id + " } , descr { " + descriptors + " } , inst { " + data + " } }";
}
// What is passed as more stands before org and must bring its own trailing comma, as "genome
// plasmid ," does.
std::string source(const std::string& name, const std::string& more = "") {
  return "source { " + more + " org { taxname \"" + name + "\" } }";
}

std::string fasta_title(const OwnedEntry& entry) { return definition_line(sequence_of(entry), {}); }
std::string stored_title(const OwnedEntry& entry) {
  return record_title(sequence_of(entry), false, false);
}

// Literals without seq-data are the gaps. The lengths add up to the declared total, 4 + 100 + 4 +
// 96 + 4 = 208, and the two gaps leave three runs of letters, hence "3 ordered pieces" in the
// expected titles.
const std::string two_gaps =
    "repr delta , mol dna , length 208 , ext delta { literal { length 4 , seq-data iupacna "
    "\"ACGT\" } , literal { length 100 } , literal { length 4 , seq-data iupacna \"ACGT\" } , "
    "literal { length 96 } , literal { length 4 , seq-data iupacna \"ACGT\" } }";

TEST(Titles, SayWhatARecordIs) {
  const std::string local = "local str \"t\"";
  const std::string chromosome = "other { accession \"NC_000001\" }";
  struct Case {
    // An empty data makes the loop below fall back on the default letters of nucleotide, which
    // have no gaps.
    std::string id, descriptors, fasta, stored, data = "";
  };
  // A final full stop is dropped, and an empty title counts as none. The phrase for a technique is
  // added only if the title lacks it: "cDNA clone 5" gains ", mRNA sequence", while "mRNA sequence
  // of X" stays as it is. Chain 66 is the character code of B. The two results differ in four
  // rows: htgs-3 without a title, the reassembly keyword, the chromosome not marked as complete,
  // and the comma before "whole genome shotgun".
  const Case cases[] = {
      {local, "title \"Homo sapiens clone X.\"", "Homo sapiens clone X", "Homo sapiens clone X"},
      {local, "comment \"nothing\"", "No definition line found", "No definition line found"},
      {local, "title \"\"", "No definition line found", "No definition line found"},
      {local, "title \"cDNA clone 5\" , molinfo { tech est }", "cDNA clone 5, mRNA sequence",
       "cDNA clone 5, mRNA sequence"},
      {local, "title \"mRNA sequence of X\" , molinfo { tech est }", "mRNA sequence of X",
       "mRNA sequence of X"},
      {local, "molinfo { tech htgs-3 }", "complete sequence",
       "No definition line found, complete sequence"},
      {local, "molinfo { tech htgs-2 } , " + source("Zea mays"),
       "Zea mays, *** SEQUENCING IN PROGRESS ***, 3 ordered pieces",
       "Zea mays, *** SEQUENCING IN PROGRESS ***, 3 ordered pieces", two_gaps},
      {local,
       "molinfo { tech htgs-1 } , mardeck { keywords { \"HTGS_POOLED_MULTICLONE\" } } , " +
           source("Zea mays"),
       "Zea mays, *** SEQUENCING IN PROGRESS ***", "Zea mays, *** SEQUENCING IN PROGRESS ***"},
      {local,
       "molinfo { tech htgs-1 } , mardeck { keywords { \"HTGS_DRAFT\" } } , " + source("Zea mays"),
       "Zea mays, WORKING DRAFT SEQUENCE, 3 unordered pieces",
       "Zea mays, WORKING DRAFT SEQUENCE, 3 unordered pieces", two_gaps},
      {local,
       "molinfo { tech htgs-2 } , mardeck { keywords { \"HTGS_CANCELLED\" } } , " +
           source("Zea mays"),
       "Zea mays, 3 ordered pieces", "Zea mays, 3 ordered pieces", two_gaps},
      {local, "title \"TSA: bar\" , molinfo { tech tsa }", "TSA: bar", "TSA: bar"},
      {"pdb { mol \"1ABC\" , chain 66 }",
       "pdb { deposition str \"1999\" , class \"x\" , compound { \"lysozyme ;\" } , source { } }",
       "Chain B, lysozyme", "Chain B, lysozyme"},
      {"tpv { accession \"BK1\" }",
       "title \"TPA: foo\" , mardeck { keywords { \"TPA:inferential\" } }", "TPA_inf: foo",
       "TPA_inf: foo"},
      {"tpv { accession \"BK1\" }",
       "title \"TPA: foo\" , mardeck { keywords { \"TPA:reassembly\" } }", "TPA: foo",
       "TPA_reasm: foo"},
      {chromosome,
       "molinfo { biomol genomic , completeness complete } , " +
           source("Escherichia coli", "genome plasmid ,"),
       "Escherichia coli unnamed plasmid, complete sequence",
       "Escherichia coli unnamed plasmid, complete sequence"},
      {chromosome,
       "molinfo { biomol genomic } , source { org { taxname \"Foo bar\" } , subtype { { subtype "
       "chromosome , name \"2\" } } }",
       "Foo bar chromosome 2, complete sequence", "Foo bar chromosome 2, complete genome"},
      {"mardeck { accession \"AAAA01000000\" }", "title \"T\" , molinfo { tech wgs }",
       "T whole genome shotgun sequencing project", "T, whole genome shotgun sequencing project"},
      {local,
       "source { org { taxname \"Escherichia coli K-12\" , orgname { mod { { subtype strain , "
       "subname \"K-12\" } } } } }",
       "Escherichia coli K-12", "Escherichia coli K-12"},
      {"patent { seqid 5 , cit { country \"US\" , id app-number \"99/1\" } }", "comment \"none\"",
       "Sequence 5 from Patent US 99/1", "Sequence 5 from Patent US 99/1"},
  };
  for (const Case& c : cases) {
    const OwnedEntry entry =
        read_entry("Seq-entry ::= " + (c.data.empty() ? nucleotide(c.id, c.descriptors)
                                                      : nucleotide(c.id, c.descriptors, c.data)));
    // Leaves the test at the first text that doesn't parse, since the calls below would read
    // through a null entry. The descriptors in the message tell which row it was.
    ASSERT_NE(entry, nullptr) << c.descriptors;
    EXPECT_EQ(fasta_title(entry), c.fasta);
    EXPECT_EQ(stored_title(entry), c.stored);
  }
}

// Titles of records that have none of their own, from what is known of their source.
TEST(Titles, DescribeTheSource) {
  const std::string local = "local str \"t\"", tagged = "general { db \"Lab\" , tag str \"c7\" }";
  const std::string chromosome = "other { accession \"NC_000001\" }";
  // Holds the pieces from which the loop writes the descriptors. The info is the inside of
  // molinfo, and subtypes are pairs of kind and value, written in the order given.
  struct Case {
    std::string id, info, genome, name, strain;
    std::vector<std::pair<std::string, std::string>> subtypes;
    std::string fasta, stored = "";  // stored: empty where it is the same
  };
  // The clone value is a list split at semicolons. Its four names are too many to spell out and
  // become "4 clones", whereas the row with "a;b;c" expects the three names as written. The
  // plasmid name shows up only in the row with tech wgs, not in the one without a technique.
  const std::vector<std::pair<std::string, std::string>> clones = {
      {"clone", "a;b;c;d"}, {"chromosome", "2"}, {"map", "2p"}, {"plasmid-name", "p1"}};
  const std::string complete = "biomol genomic , completeness complete",
                    partial = "biomol genomic , completeness no-left";
  // A strain is cut at its semicolon, so "B73; other" gives "strain B73", and a blank strain or an
  // empty chromosome adds nothing. The first letter of the organism is raised. Words already in
  // the name aren't repeated: "Foamy virus" stays, while "Foamy" becomes "Foamy provirus". With
  // two general ids, definition_line leaves out the tag c7 and record_title keeps it. Among the
  // complete mitochondria, the plain one is a "complete genome", but one with a plasmid name or a
  // chromosome is a "complete sequence".
  const Case cases[] = {
      {local, "", "", "zea mays", "B73; other", clones,
       "Zea mays strain B73 chromosome 2, 4 clones map 2p"},
      {local,
       "tech survey",
       "",
       "Zea mays",
       "",
       {{"clone", "a;b;c"}},
       "Zea mays clone a;b;c, genomic survey sequence"},
      {local, "tech sts", "", "Zea mays", "", {}, "Zea mays, sequence tagged site"},
      {local, "tech htgs-0", "", "Zea mays", "", {}, "Zea mays, LOW-PASS SEQUENCE SAMPLING"},
      {local, "tech htgs-3", "", "Zea mays", "", {}, "Zea mays, complete sequence"},
      {tagged, "tech wgs", "", "Zea mays", "B73", clones,
       "Zea mays strain B73 chromosome 2, 4 clones map 2p plasmid p1 c7, whole genome shotgun "
       "sequence"},
      {tagged, "tech tsa", "", "Zea mays", "", {}, "TSA: Zea mays c7"},
      {tagged + " , general { db \"Lab\" , tag id 5 }",
       "tech tsa",
       "",
       "Zea mays",
       " ",
       {{"chromosome", "2"}, {"chromosome", ""}},
       "TSA: Zea mays chromosome 2",
       "TSA: Zea mays chromosome 2 c7"},
      {local,
       "tech wgs",
       "chloroplast",
       "Zea mays",
       "",
       {},
       "Zea mays chloroplast, whole genome shotgun sequence"},
      {local,
       "tech wgs",
       "chloroplast",
       "Zea chloroplast",
       "",
       {},
       "Zea chloroplast, whole genome shotgun sequence",
       "Zea chloroplast chloroplast, whole genome shotgun sequence"},
      {chromosome,
       complete,
       "plasmid",
       "Escherichia coli",
       "",
       {{"plasmid-name", "pX1"}},
       "Escherichia coli plasmid pX1, complete sequence"},
      {chromosome, partial, "", "Plasmid R1", "", {}, "Plasmid R1, partial sequence"},
      {chromosome,
       complete,
       "mitochondrion",
       "Zea mays",
       "",
       {},
       "Zea mays mitochondrion, complete genome"},
      {chromosome, partial, "mitochondrion", "Zea mays", "", {}, "Zea mays mitochondrion, genome"},
      {chromosome,
       complete,
       "mitochondrion",
       "Zea mays",
       "",
       {{"plasmid-name", "S1 Element"}},
       "Zea mays mitochondrial S1 element, complete sequence"},
      {chromosome,
       complete,
       "mitochondrion",
       "Zea mays",
       "",
       {{"chromosome", "1"}},
       "Zea mays mitochondrion chromosome 1, complete sequence"},
      {chromosome,
       complete,
       "",
       "Influenza A",
       "",
       {{"segment", "4"}},
       "Influenza A segment 4, complete sequence",
       "Influenza A segment 4, complete genome"},
      {chromosome,
       partial,
       "",
       "Influenza A",
       "",
       {{"segment", "RNA 2"}},
       "Influenza A RNA 2, partial sequence",
       "Influenza A RNA 2, genome"},
      {chromosome, complete, "proviral", "Foamy virus", "", {}, "Foamy virus, complete genome"},
      {chromosome, complete, "proviral", "Foamy", "", {}, "Foamy provirus, complete genome"},
  };
  for (const Case& c : cases) {
    std::string descriptors = "source { ";
    // Optional parts are written only when the row has them, so that no keyword is left without
    // its value.
    if (!c.genome.empty()) descriptors += "genome " + c.genome + " , ";
    descriptors += "org { taxname \"" + c.name + "\"";
    // The blank strain of one row isn't empty, so it does get written and tests how the title code
    // treats a name of spaces only.
    if (!c.strain.empty()) {
      descriptors += " , orgname { mod { { subtype strain , subname \"" + c.strain + "\" } } }";
    }
    // Closes org, which has to wait until the optional orgname is inside it. The subtypes that
    // follow belong to the source itself.
    descriptors += " }";
    std::string subtypes;
    for (const auto& [kind, value] : c.subtypes) {
      subtypes +=
          (subtypes.empty() ? "" : " , ") + ("{ subtype " + kind + " , name \"" + value + "\" }");
    }
    if (!subtypes.empty()) descriptors += " , subtype { " + subtypes + " }";
    descriptors += " }";
    if (!c.info.empty()) descriptors += " , molinfo { " + c.info + " }";
    const OwnedEntry entry = read_entry("Seq-entry ::= " + nucleotide(c.id, descriptors));
    ASSERT_NE(entry, nullptr) << descriptors;
    EXPECT_EQ(fasta_title(entry), c.fasta);
    // An empty stored column stands for "same as fasta", so a row that really expected an empty
    // stored title could not be expressed here.
    EXPECT_EQ(stored_title(entry), c.stored.empty() ? c.fasta : c.stored);
  }
}

// Accession, organism and technique are arguments of FastaDefLine and aren't read from the record:
// these records have neither a source nor a molinfo, and still the text starts with "(A1)" and
// ends with "[Zea]".
TEST(Titles, HaveACompactForm) {
  // A delta with a single literal, which counts as one piece and so brings out the singular "1
  // ordered piece".
  const std::string whole =
      "repr delta , mol dna , length 4 , ext delta { literal { length 4 , "
      "seq-data iupacna \"ACGT\" } }";
  struct Case {
    const char *id, *descriptor;
    std::string data;
    uint8_t technique;
    const char* text;
  };
  // All trailing stops and blanks go, so "T. ." becomes "T". For TECH_HTGS_3 the words "complete
  // sequence" are added unless the title has them already, and they aren't added to "No definition
  // line found". Without a title, a patent id still gives "Sequence 5 from Patent US 9".
  const Case cases[] = {
      {"local str \"t\"", "title \"T. .\"", whole, 0, "(A1) T [Zea]"},
      {"local str \"t\"", "comment \"T\"", whole, 0, "(A1) No definition line found [Zea]"},
      {"patent { seqid 5 , cit { country \"US\" , id number \"9\" } }", "comment \"T\"", whole, 0,
       "(A1) Sequence 5 from Patent US 9 [Zea]"},
      {"local str \"t\"", "title \"T\"", two_gaps, TECH_HTGS_1,
       "(A1) T, WORKING DRAFT SEQUENCE, 3 unordered pieces [Zea]"},
      {"local str \"t\"", "title \"T\"", whole, TECH_HTGS_2,
       "(A1) T, WORKING DRAFT SEQUENCE, 1 ordered piece [Zea]"},
      {"local str \"t\"", "title \"T\"", whole, TECH_HTGS_0,
       "(A1) T, LOW-PASS SEQUENCE SAMPLING. [Zea]"},
      {"local str \"t\"", "title \"T\"", whole, TECH_HTGS_3, "(A1) T, complete sequence [Zea]"},
      {"local str \"t\"", "title \"complete sequence of T\"", whole, TECH_HTGS_3,
       "(A1) complete sequence of T [Zea]"},
      {"local str \"t\"", "comment \"T\"", whole, TECH_HTGS_3,
       "(A1) No definition line found [Zea]"},
  };
  for (const Case& c : cases) {
    const OwnedEntry entry = read_entry("Seq-entry ::= " + nucleotide(c.id, c.descriptor, c.data));
    ASSERT_NE(entry, nullptr) << c.text;
    // The longest expected text has 56 characters, so the buffer has room for each row and its
    // terminating zero, and no row depends on how a text is cut.
    char text[100];
    EXPECT_TRUE(FastaDefLine(sequence_of(entry), text, sizeof text, "A1", "Zea", c.technique));
    EXPECT_STREQ(text, c.text);
  }
}

// A coding region with its gene and its protein, in a set that has a title and a source.
OwnedEntry gene_and_protein(const std::string& name, const std::string& exception = "") {
  // The coding region covers all 12 bases: ATG AAA AAA TAA reads as M, K, K and a stop, which
  // matches the protein MKK. There is no gene feature, only the cross-reference with its locus tag
  // on the coding region. Title and source sit on the set, so the protein has to look upwards for
  // its organism.
  std::string text = R"(Seq-entry ::= set {
    class nuc-prot ,
    descr { title "the whole set" , source { org { taxname "Escherichia coli" } } } ,
    seq-set {
      seq {
        id { local str "dna" } ,
        inst { repr raw , mol dna , length 12 , seq-data iupacna "ATGAAAAAATAA" } } ,
      seq {
        id { local str "protein" } ,
        inst { repr raw , mol aa , length 3 , seq-data zorveaa "MKK" } ,
        annot { { data ftable {
          { data prot { name { "NAME" } } , location whole local str "protein" } } } } } } ,
    annot { { data ftable { {
      data cdregion { } ,
      except TRUE ,
      product whole local str "protein" ,
      location int { from 0 , to 11 , id local str "dna" } ,
      xref { { data gene { locus-tag "b0001" } } } ,
      except-text "EXCEPTION" } } } } })";
  // Replaces the first match of each placeholder, in capitals so that the lower-case keywords
  // around them don't match. The name goes in first and stands earlier in the text, so it must not
  // contain the word EXCEPTION itself.
  text.replace(text.find("NAME"), 4, name);
  // Without an exception the text becomes "none", so the feature is still flagged as an exception
  // but with words that leave the title alone.
  text.replace(text.find("EXCEPTION"), 9, exception.empty() ? "none" : exception);
  return read_entry(text);
}

// Stays null when the walk over the entry finds no protein. The entry keeps ownership of what is
// returned.
Bioseq* protein_of(const OwnedEntry& entry) {
  Bioseq* protein = nullptr;
  SeqEntryList(entry.get(), &protein, FindProt, 0, 0);
  return protein;
}

TEST(Titles, OfProteinsComeFromTheirFeatures) {
  struct Case {
    const char *name, *exception, *fasta, *stored;
  };
  // "hypothetical protein" says too little and gets the locus tag b0001 from the cross-reference,
  // which "kinase" doesn't. The exception about low quality adds a prefix in record_title only.
  const Case cases[] = {
      {"kinase", "", "kinase [Escherichia coli]", "kinase [Escherichia coli]"},
      {"hypothetical protein", "", "hypothetical protein b0001 [Escherichia coli]",
       "hypothetical protein b0001 [Escherichia coli]"},
      {"kinase", "low-quality sequence region", "kinase [Escherichia coli]",
       "LOW QUALITY PROTEIN: kinase [Escherichia coli]"},
  };
  for (const Case& c : cases) {
    const OwnedEntry entry = gene_and_protein(c.name, c.exception);
    ASSERT_NE(entry, nullptr);
    EXPECT_EQ(definition_line(protein_of(entry), {}), c.fasta);
    EXPECT_EQ(record_title(protein_of(entry), false, false), c.stored);
  }
}

// To ask for a title must neither index a record nor change it.
TEST(Titles, OfProteinsNeedNoFeatureIndex) {
  // The protein has two names, "signal" on residues 0 to 3 and "kinase ;" on all ten, and the one
  // that covers more is expected. The coding region has 33 bases, ten codons and a stop.
  AnnotatedRecord record(1000);
  Bioseq* protein = record.add_sequence("lcl|prot", 10, false);
  AnnotatedRecord::protein_name(protein, interval("lcl|prot", 0, 3), "signal");
  SeqFeat* whole = AnnotatedRecord::protein_name(protein, interval("lcl|prot", 0, 9), "kinase ;");
  // Of the three genes, "far" and "near" contain the coding region at 100 to 132, and "near" is
  // expected because its 51 bases are the tighter fit. "beside" is shorter still but begins at
  // 110, inside the coding region, and so doesn't contain it.
  record.gene(on_dna(0, 999), "far", "b0001");
  record.gene(on_dna(90, 140), "near", "b0002");
  record.gene(on_dna(110, 140), "beside", "b0003");
  record.coding(on_dna(100, 132), "lcl|prot");
  // Points into the record, so the steps below can change the name in place and ask again without
  // building a new record.
  auto* names = record_of<ProtRef>(whole->data)->name;
  EXPECT_EQ(definition_line(protein, {}), "kinase");
  // The " ;" was cut from the title just made, but it must still be in the record, which shows
  // that the trimming worked on a copy.
  EXPECT_STREQ(record_of<char>(names), "kinase ;");
  // The record owns its name, so the old string is freed first and the new one is a copy on the
  // heap that can be freed along with the record.
  Qel_MemFree(names->data.pointer_value);
  names->data.pointer_value = Qel_StringSave("hypothetical protein");
  EXPECT_EQ(definition_line(protein, {}), "hypothetical protein b0002");
  // With no name left, the title falls back on the locus of the gene: "near gene product".
  names->data.pointer_value = Qel_MemFree(names->data.pointer_value);
  EXPECT_EQ(definition_line(protein, {}), "near gene product");
  // Checked last, after three titles were made, to show that none of them built an index for this
  // entity.
  EXPECT_EQ(SeqMgrFeaturesAreIndexed(protein->index.entity_id), 0);
}

// Products named in several ways, under genes that overlap or stand in pieces.
TEST(Titles, OfProteinsAreTheSameWhenFeaturesAreRemembered) {
  // The seed is fixed and the numbers are reduced with % instead of a library distribution, whose
  // results may differ between standard libraries.
  std::mt19937 random(5);
  // Starts lie at 0 to 899 and an end is at most longest - 1 further on. Even with 300 that gives
  // no more than 1198, well inside the 2000 bases of "n".
  const auto interval = [&random](uint32_t longest) {
    const uint32_t from = random() % 900, to = from + random() % longest;
    return "int { from " + std::to_string(from) + " , to " + std::to_string(to) +
           " , id local str \"n\" }";
  };
  std::string genes, codings, proteins;
  for (int i = 0; i < 60; ++i) {
    const std::string number = std::to_string(i);
    // Every fifth gene, 12 of the 60, is a mix of two intervals drawn independently, so its pieces
    // may overlap or stand in reverse order.
    const std::string place =
        i % 5 ? interval(300) : "mix { " + interval(200) + " , " + interval(200) + " }";
    genes += "{ data gene { locus \"g" + number + "\" } , location " + place + " } ,\n";
    // Each pair holds the id a protein carries and the id by which its coding region refers to it.
    // They differ in case, or one has a version or an accession that the other lacks, so a lookup
    // that compared them as plain text would miss most products. Only the kx pair is identical.
    const std::string ids[][2] = {
        {"embl { accession \"CAA" + number + "\" , version 1 }",
         "embl { accession \"caa" + number + "\" }"},
        {"embl { name \"N" + number + "\" }",
         "embl { name \"n" + number + "\" , accession \"X\" }"},
        {"local str \"p" + number + "\"", "local str \"P" + number + "\""},
        {"general { db \"Lab\" , tag id " + number + " }",
         "general { db \"lab\" , tag id " + number + " }"},
        {"kx " + number, "kx " + number}};
    const auto& [own, other] = ids[i % 5];
    codings +=
        "{ data cdregion { } , product whole " + other + " , location " + interval(60) + " } ,\n";
    proteins += " ,\nseq { id { " + own +
                " } , inst { repr raw , mol aa , length 1 , seq-data iupacaa \"M\" } }";
  }
  const OwnedEntry entry = read_entry(
      "Seq-entry ::= set { seq-set { seq { id { local str \"n\" } , inst { repr virtual , mol dna "
      ", "
      "length 2000 } , annot { { data ftable { " +
      genes + "} } } }" + proteins + " } , annot { { data ftable { " + codings + "} } } }");
  ASSERT_TRUE(entry);
  // Asks for the title of each member of the set in order, the nucleotide "n" first and then the
  // 60 proteins, so the two lists can be compared position by position.
  const auto titles = [&entry] {
    std::vector<std::string> all;
    for (SeqEntry& member : each(record_of<BioseqSet>(entry.get())->seq_set)) {
      all.push_back(definition_line(record_of<Bioseq>(&member), {}));
    }
    return all;
  };
  const std::vector<std::string> plain = titles();
  // Guards the comparison below: had the genes not been found, both lists could agree on titles
  // that say nothing. More than 30 must really have come from a gene.
  EXPECT_GT(
      std::ranges::count_if(plain, [](auto& title) { return title.ends_with("gene product"); }),
      30);
  // The plain titles have to be made before this object exists, and it must live until the second
  // list is complete.
  const RememberedFeatures features;
  EXPECT_EQ(titles(), plain);
}

TEST(Titles, OfProteinsFindTheirGeneInALaterEntryOfASubmission) {
  OwnedEntry first = make_sequence("lcl|first", "ACGT"), second = gene_and_protein("");
  // Taken before the entry is handed over below. The pointer stays good because release passes on
  // the same object without copying it.
  Bioseq* protein = protein_of(second);
  auto* set = record_of<BioseqSet>(second.get());
  auto* coding = static_cast<SeqFeat*>(set->annot->data);
  // Removes the gene named on the coding region itself, so that the title can only come from the
  // gene feature added next. The protein has no name either, as gene_and_protein got an empty
  // string.
  coding->xref = SeqFeatXrefFree(coding->xref);
  GeneRef* gene = GeneRefNew();
  gene->locus = Qel_StringSave("catA");
  AnnotatedRecord::add(record_of<Bioseq>(set->seq_set), SEQFEAT_GENE, gene,
                       interval("lcl|dna", 0, 11));

  // The submission takes over both entries. The one with the gene comes second, so a search that
  // stops at the first entry would not find "catA".
  const OwnedSubmission submission = submission_of({first.release(), second.release()});
  EXPECT_EQ(definition_line(protein, {}), "catA gene product [Escherichia coli]");
  EXPECT_TRUE(InstantiateProteinTitles(0, protein));
  EXPECT_STREQ(BioseqGetTitle(protein), "catA gene product [Escherichia coli]");
}

// Nothing here frees the result, so the caller has to hand it on to a descriptor or a feature.
BioSource* source_of(const char* name) {
  BioSource* source = BioSourceNew();
  source->org = OrgRefNew();
  source->org->taxname = Qel_StringSave(name);
  return source;
}

TEST(Titles, OfProteinsNameTheOrganismOfTheirPieceOfSequence) {
  struct Case {
    const char *organism, *title;
  };
  // The source feature at 50 to 500 encloses the coding region at 100 to 132, so its "Phage
  // lambda" wins over the organism on the set. A set that is a "synthetic construct" is the
  // exception and keeps its own name.
  const Case cases[] = {{"Escherichia coli", "kinase [Phage lambda]"},
                        {"synthetic construct", "kinase [synthetic construct]"}};
  for (const Case& c : cases) {
    AnnotatedRecord record(1000);
    Bioseq* protein = record.add_sequence("lcl|prot", 10, false);
    AnnotatedRecord::protein_name(protein, interval("lcl|prot", 0, 9), "kinase");
    record.coding(on_dna(100, 132), "lcl|prot");
    AnnotatedRecord::add(record.dna, SEQFEAT_BIOSRC, source_of("Phage lambda"), on_dna(50, 500));
    SeqDescrAddPointer(&record.set()->descr, DESCR_SOURCE, source_of(c.organism));
    EXPECT_EQ(definition_line(protein, {}), c.title);
    EXPECT_EQ(record_title(protein, false, false), c.title);
  }
}

TEST(Titles, OfTranscriptsNameProductAndGene) {
  struct Case {
    std::string accession, organism, product, title;
  };
  // For Drosophila the protein's CG123-PA is turned into the transcript's CG123-RA, and "isoform
  // A" into "transcript variant A"; for the mouse the product stays as written. NM rows end in
  // mRNA although the molinfo says rRNA. The NR row uses that rRNA and the gene, and ignores the
  // product.
  const Case cases[] = {
      {"NM_000001", "Drosophila melanogaster", "CG123-PA, isoform A",
       "Drosophila melanogaster CG123-RA, transcript variant A (eve), mRNA"},
      {"NM_000001", "Mus musculus", "CG123-PA", "Mus musculus CG123-PA (eve), mRNA"},
      {"NR_000001", "Mus musculus", "ignored", "Mus musculus eve, rRNA"},
  };
  for (const Case& c : cases) {
    const std::string id = "other { accession \"" + c.accession + "\" }";
    const OwnedEntry entry = read_entry(
        "Seq-entry ::= set { class nuc-prot , descr { " + source(c.organism) +
        " , molinfo { biomol rRNA } } , seq-set { seq { id { " + id +
        " } , inst { repr raw , mol rna , length 12 , seq-data iupacna \"ATGAAAAAATAA\" } } , "
        "seq { id { local str \"p\" } , inst { repr raw , mol aa , length 3 , seq-data zorveaa "
        "\"MKK\" } , annot { { data ftable { { data prot { name { \"" +
        c.product +
        "\" } } , location whole local str \"p\" } } } } } } , annot { { data ftable { " +
        "{ data gene { locus \"eve\" } , location whole " + id + " } , { data cdregion { } , " +
        "product whole local str \"p\" , location whole " + id + " } } } } }");
    ASSERT_NE(entry, nullptr);
    // Looks the transcript up by its id among the loaded records. The first two rows share an
    // accession, which works because each entry is freed at the end of its pass.
    Bioseq* transcript = BioseqFind(parse_id(("oth|" + c.accession).c_str()).get());
    EXPECT_EQ(definition_line(transcript, {}), c.title);
    EXPECT_EQ(record_title(transcript, false, false), c.title);
  }
}

TEST(Titles, AreKeptUpToDateInRecords) {
  const OwnedEntry entry = gene_and_protein("kinase");
  Bioseq* protein = protein_of(entry);
  // Updating only refreshes a title that is there. The protein has none, so it gets none, and the
  // title of the set doesn't count as its own.
  UpdateProteinTitle(protein);
  EXPECT_EQ(BioseqGetTitle(protein), nullptr);
  SeqDescrAddPointer(&protein->descr, DESCR_TITLE, Qel_StringSave("outdated"));
  // Reports success but leaves an existing title alone, even an outdated one. Replacing it takes
  // UpdateProteinTitle, as the next step shows.
  EXPECT_TRUE(InstantiateProteinTitles(0, protein));
  EXPECT_STREQ(BioseqGetTitle(protein), "outdated");
  UpdateProteinTitle(protein);
  EXPECT_STREQ(BioseqGetTitle(protein), "kinase [Escherichia coli]");
  // Once the title is cleared, the same InstantiateProteinTitles call that kept "outdated" above
  // does make a new one.
  EXPECT_TRUE(ClearProteinTitlesInNucProts(0, protein));
  EXPECT_EQ(BioseqGetTitle(protein), nullptr);
  EXPECT_TRUE(InstantiateProteinTitles(0, protein));
  EXPECT_STREQ(BioseqGetTitle(protein), "kinase [Escherichia coli]");
  // None of the steps on the protein may touch the title of the set that holds it.
  EXPECT_STREQ(SeqEntryGetTitle(entry.get()), "the whole set");
}

}  // namespace
}  // namespace quorl
