#include <gtest/gtest.h>

#include "objects/descriptor.h"
#include "objmgr/entries.h"
#include "runtime/asn/stream.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/titles/record_title.h"
#include "seqaccess/titles/title.h"
#include "seqaccess/titles/title_upkeep.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

OwnedEntry read_entry(const std::string& text) {
  AsnIoMem* memory = AsnIoMemOpen("r", text.data(), text.size());
  OwnedEntry entry(SeqEntryAsnRead(memory->stream, nullptr));
  AsnIoMemClose(memory);
  if (entry) SeqMgrLinkSeqEntry(entry.get(), 0, nullptr);
  return entry;
}

std::string nucleotide(
    const std::string& id, const std::string& descriptors,
    const std::string& data = "repr raw , mol dna , length 4 , seq-data iupacna \"ACGT\"") {
  return "seq { id { " + id + " } , descr { " + descriptors + " } , inst { " + data + " } }";
}
std::string source(const std::string& name, const std::string& more = "") {
  return "source { " + more + " org { taxname \"" + name + "\" } }";
}

std::string fasta_title(const OwnedEntry& entry) { return definition_line(sequence_of(entry), {}); }
std::string stored_title(const OwnedEntry& entry) {
  return record_title(sequence_of(entry), false, false);
}

TEST(Titles, SayWhatARecordIs) {
  const std::string local = "local str \"t\"";
  const std::string chromosome = "other { accession \"NC_000001\" }";
  const std::string two_gaps =
      "repr delta , mol dna , length 208 , ext delta { literal { length 4 , seq-data iupacna "
      "\"ACGT\" } , literal { length 100 } , literal { length 4 , seq-data iupacna \"ACGT\" } , "
      "literal { length 96 } , literal { length 4 , seq-data iupacna \"ACGT\" } }";
  struct Case {
    std::string id, descriptors, fasta, stored, data = "";
  };
  const Case cases[] = {
      {local, "title \"Homo sapiens clone X.\"", "Homo sapiens clone X", "Homo sapiens clone X"},
      {local, "comment \"nothing\"", "No definition line found", "No definition line found"},
      {local, "title \"\"", "No definition line found", "No definition line found"},
      {local, "title \"cDNA clone 5\" , molinfo { tech est }", "cDNA clone 5, mRNA sequence",
       "cDNA clone 5, mRNA sequence"},
      {local, "title \"mRNA sequence of X\" , molinfo { tech est }", "mRNA sequence of X",
       "mRNA sequence of X"},
      {local, "molinfo { tech htgs-2 } , " + source("Zea mays"),
       "Zea mays, *** SEQUENCING IN PROGRESS ***, 3 ordered pieces",
       "Zea mays, *** SEQUENCING IN PROGRESS ***, 3 ordered pieces", two_gaps},
      {local,
       "molinfo { tech htgs-1 } , mardeck { keywords { \"HTGS_POOLED_MULTICLONE\" } } , " +
           source("Zea mays"),
       "Zea mays, *** SEQUENCING IN PROGRESS ***", "Zea mays, *** SEQUENCING IN PROGRESS ***"},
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
    ASSERT_NE(entry, nullptr) << c.descriptors;
    EXPECT_EQ(fasta_title(entry), c.fasta);
    EXPECT_EQ(stored_title(entry), c.stored);
  }
}

// A coding region with its gene and its protein, in a set that has a title and a source.
OwnedEntry gene_and_protein(const std::string& name, const std::string& exception = "") {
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
  text.replace(text.find("NAME"), 4, name);
  text.replace(text.find("EXCEPTION"), 9, exception.empty() ? "none" : exception);
  return read_entry(text);
}

Bioseq* protein_of(const OwnedEntry& entry) {
  Bioseq* protein = nullptr;
  SeqEntryList(entry.get(), &protein, FindProt, 0, 0);
  return protein;
}

TEST(Titles, OfProteinsComeFromTheirFeatures) {
  struct Case {
    const char *name, *exception, *fasta, *stored;
  };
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

TEST(Titles, AreKeptUpToDateInRecords) {
  const OwnedEntry entry = gene_and_protein("kinase");
  Bioseq* protein = protein_of(entry);
  UpdateProteinTitle(protein);
  EXPECT_EQ(BioseqGetTitle(protein), nullptr);
  SeqDescrAddPointer(&protein->descr, DESCR_TITLE, Qel_StringSave("outdated"));
  EXPECT_TRUE(InstantiateProteinTitles(0, protein));
  EXPECT_STREQ(BioseqGetTitle(protein), "outdated");
  UpdateProteinTitle(protein);
  EXPECT_STREQ(BioseqGetTitle(protein), "kinase [Escherichia coli]");
  EXPECT_TRUE(ClearProteinTitlesInNucProts(0, protein));
  EXPECT_EQ(BioseqGetTitle(protein), nullptr);
  EXPECT_TRUE(InstantiateProteinTitles(0, protein));
  EXPECT_STREQ(BioseqGetTitle(protein), "kinase [Escherichia coli]");
  EXPECT_STREQ(SeqEntryGetTitle(entry.get()), "the whole set");
}

}  // namespace
}  // namespace quorl
