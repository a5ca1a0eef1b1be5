/*
 * Checks features and what hangs on them: their definition keys, labels, cross references, sources
 * and annotations. The feature helper wraps a piece of data into a whole Seq-feat, so the tables
 * need to name only what differs from row to row. The later tests are about format versions, which
 * act in two places: a writer is given the version to write for, and a reader takes it from the
 * stream, where it must be set before reading starts. The two don't drop the same members, so each
 * side is tested on its own.
 */
#include "objects/features/feature.h"

#include "objects/annotation.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/feature_label.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/organism.h"
#include "tests/objects/record_streams.h"

namespace quorl {
namespace {

using Features = RecordTest;
using Feature = Parsed<SeqFeat, SeqFeatFree>;

// The comment is placed in front of the location, where the type wants it. What is passed as more
// comes last and must begin with its own comma.
Feature feature(const std::string& data, const std::string& more = "",
                const std::string& comment = "") {
  return Feature(SeqFeatAsnRead, "Seq-feat ::= { data " + data +
                                     (comment.empty() ? "" : " , comment \"" + comment + "\"") +
                                     " , location null NULL" + more + " }");
}

TEST_F(Features, EachHasTheDefinitionOfItsKind) {
  // An import key is matched by exact case, so "CDS" is known and "cds" is bad. The name of an RNA
  // of type other is not: "TMRNA" finds the tmRNA definition, and a name such as misc_RNA leaves
  // it among the other RNAs.
  const struct {
    const char* data;
    uint8_t key;
  } kCases[] = {
      {"gene { locus \"a\" }", FEATDEF_GENE},
      {"imp { key \"source\" }", FEATDEF_SOURCE},
      {"imp { key \"CDS\" }", FEATDEF_IMP_CDS},
      {"imp { key \"cds\" }", FEATDEF_BAD},
      {"rna { type tmRNA }", FEATDEF_TMRNA},
      {"rna { type other , ext name \"TMRNA\" }", FEATDEF_TMRNA},
      {"rna { type other , ext name \"misc_RNA\" }", FEATDEF_OTHERRNA},
      {"rna { type premsg }", FEATDEF_PRERNA},
      {"prot { processed mature }", FEATDEF_MAT_PEPTIDE_AA},
      {"region \"r\"", FEATDEF_REGION},
      {"biosrc { org { } }", FEATDEF_BIOSRC},
      {"clone { name \"c\" }", FEATDEF_CLONE},
  };
  for (const auto& c : kCases) EXPECT_EQ(FindFeatDefType(feature(c.data).get()), c.key) << c.data;
  // No feature at all gives 0, so callers may ask without checking first.
  EXPECT_EQ(FindFeatDefType(nullptr), 0);
}

TEST_F(Features, LabelsShowWhatAFeatureIsAbout) {
  // Kind 2 puts the type before the content, and kind 1 gives the content alone, or the type when
  // there is none. An rRNA comment that already says rRNA gets no prefix. A region with a comment
  // uses its own name as the heading. A coding region takes its name from a cross-referenced gene,
  // but an empty locus is passed over for the comment. An STS comment ends at the semicolon, and
  // an exon shows its number qualifier.
  const struct {
    const char *data, *more, *comment;
    uint8_t kind;
    const char* label;
  } kCases[] = {
      {"gene { locus \"abc\" }", "", "", 2, "Gene: abc"},
      {"gene { }", "", "", 2, "Gene: "},
      {"gene { }", "", "", 1, "Gene"},
      {"imp { key \"cds\" }", "", "", 0, "[cds]"},
      {"imp { key \"CDS\" }", "", "", 0, "[CDS]"},
      {"rna { type rRNA }", "", "16S ribosomal RNA", 1, "rRNA-16S ribosomal RNA"},
      {"rna { type rRNA }", "", "16S rRNA", 1, "16S rRNA"},
      {"rna { type tRNA , ext tRNA { aa zorveaa 65 } }", "", "", 1, "tRNA-Ala"},
      {"rna { type tRNA , ext tRNA { aa zorveaa 65 } }", "", "", 2, "tRNA: Ala"},
      {"rna { type ncRNA , ext gen { class \"miRNA\" } }", "", "", 2, "ncRNA: miRNA"},
      {"region \"Domain\"", "", "kinase", 2, "Domain: kinase"},
      {"region \"Domain\"", "", "", 2, "Region: Domain"},
      {"bond disulfide", "", "", 2, "Bond: disulfide"},
      {"pub { pub { phuid 7 } }", "", "", 2, "Cit: QEL7"},
      {"cdregion { }", " , xref { { data gene { locus \"lacZ\" } } }", "", 2, "CDS: lacZ"},
      {"cdregion { }", " , xref { { data gene { locus \"\" } } }", "c", 2, "CDS: c"},
      {"cdregion { }", " , xref { { data prot { name { \"ligase\" } } } }", "", 1, "ligase"},
      {"imp { key \"misc_feature\" }",
       " , qual { { qual \"note\" , val \"x\" } , { qual \"gene\" , val \"y\" } }", "c", 1,
       "/note=x /gene=y; c"},
      {"imp { key \"STS\" }", "", "marker; more", 1, "marker"},
      {"imp { key \"exon\" }", " , qual { { qual \"number\" , val \"3\" } }", "", 1, "3"},
  };
  for (const auto& c : kCases) {
    const Feature f = feature(c.data, c.more, c.comment);
    ASSERT_TRUE(f) << c.data << messages();
    // The returned length must be that of the label itself, which catches a function that writes
    // the right text but counts wrongly.
    EXPECT_EQ(label_text([&](char* buffer, int16_t size) {
                return FeatDefLabel(f.get(), buffer, size, c.kind);
              }),
              std::string(c.label) + "/" + std::to_string(std::string(c.label).size()));
  }
}

// Features name types of the sequence module, which nobody may have loaded yet: in a process of its
// own, that runs nothing else.
TEST(FeaturesAlone, AreReadBeforeAnySequence) {
  // In this style the child starts the program afresh and runs this test alone. A plain fork would
  // inherit the types that earlier tests had loaded, and the test would prove nothing.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(
      {
        const Feature heterogen = feature("het \"heme\"");
        _exit(text_of(heterogen.get(), SeqFeatAsnWrite).find("heme") != std::string::npos ? 0 : 1);
      },
      testing::ExitedWithCode(0), "");
}

TEST_F(Features, SmallNumbersStopAt255) {
  Parsed<CdRegion, CdRegionFree> region(CdRegionAsnRead, "Cdregion ::= { frame two , gaps 300 }");
  // A gap count of 300 is held at 255; cut down to its low byte it would have become 44.
  EXPECT_EQ(region->gaps, 255);
  EXPECT_EQ(region->frame, 2);
}

TEST_F(Features, ATransferRnaKeepsSixCodons) {
  Parsed<RnaRef, RnaRefFree> rna(
      RnaRefAsnRead,
      "RNA-ref ::= { type tRNA , ext tRNA { codon { 1 , 2 , 3 , 4 , 5 , 6 , 7 , 8 } } }");
  // Codons 7 and 8 are dropped without failing the read, so a longer list does not come back
  // whole.
  EXPECT_EQ(text_of(rna.get(), RnaRefAsnWrite),
            "RNA-ref ::= { type tRNA , ext tRNA { codon { 1 , 2 , 3 , 4 , 5 , 6 } } }");
}

TEST_F(Features, CrossReferencesCopyWhatTheyName) {
  const Feature gene = feature(
      "gene { locus \"a\" , pseudo TRUE , formal-name { status official , symbol \"A\" } }");
  const Owned<SeqFeatXref, SeqFeatXrefFree> xref(SeqFeatToXref(gene.get()));
  // The locus and the formal name are copied, but the pseudo flag stays behind with the feature.
  EXPECT_EQ(text_of(xref.get(), SeqFeatXrefAsnWrite),
            "SeqFeatXref ::= { data gene { locus \"a\" , formal-name { status official , symbol "
            "\"A\" } } }");
  const Owned<SeqFeatXref, SeqFeatXrefFree> none(SeqFeatToXref(feature("region \"r\"").get()));
  // An unsupported kind still gives a cross reference, with choice 0 and a message. Callers must
  // look at the choice, as a null check tells them nothing.
  EXPECT_EQ(none->data.choice, 0);
  EXPECT_EQ(messages(), "Unsupported SeqFeatToXref\n");
}

TEST_F(Features, SourcesMatchInWhatCounts) {
  const auto source = [](const char* text) {
    return Parsed<BioSource, BioSourceFree>(BioSourceAsnRead,
                                            std::string("BioSource ::= { ") + text + " }");
  };
  const auto match = [&](const char* a, const char* b) {
    return BioSourceMatch(source(a).get(), source(b).get());
  };
  // A genome of genomic counts the same as none given, and the modifiers of an organism are not
  // compared.
  EXPECT_TRUE(
      match("org { taxname \"a\" }", "genome genomic , org { taxname \"a\" , mod { \"m\" } }"));
  EXPECT_FALSE(match("org { taxname \"a\" }", "genome chloroplast , org { taxname \"a\" }"));
  // The name is compared with its case. Structured names, as in the next check, make no
  // difference: genus a and genus b still match.
  EXPECT_FALSE(match("org { taxname \"a\" }", "org { taxname \"A\" }"));
  EXPECT_TRUE(match("org { orgname { name binomial { genus \"a\" } } }",
                    "org { orgname { name binomial { genus \"b\" } } }"));
  // A subtype on one side alone parts two sources that are otherwise equal.
  EXPECT_FALSE(match("org { } , subtype { { subtype clone , name \"x\" } }", "org { }"));
}

// What older versions of the format don't have is left out for them.
TEST_F(Features, OldVersionsGetWhatTheyKnow) {
  Parsed<OrgName, OrgNameFree> name(
      OrgNameAsnRead, "OrgName ::= { attrib \"a\" , lineage \"l\" , gcode 11 , div \"BCT\" }");
  EXPECT_EQ(text_of(name.get(), OrgNameAsnWrite, 3), "OrgName ::= { attrib \"a\" }");
  // Version 3 lacks three members. The message for div names ASN4 because version 4 lacks it too,
  // as the next write shows. The messages are checked before that write, which strips again.
  EXPECT_EQ(messages(),
            "ASN3: OrgName.lineage stripped\nASN3: OrgName.gcode stripped\nASN4:  OrgName.div "
            "stripped\n");
  EXPECT_EQ(text_of(name.get(), OrgNameAsnWrite, 4),
            "OrgName ::= { attrib \"a\" , lineage \"l\" , gcode 11 }");
  Parsed<ProtRef, ProtRefFree> protein(ProtRefAsnRead,
                                       "Prot-ref ::= { processed transit-peptide }");
  // The whole value is left out for version 3, not replaced by a nearby one; version 5 gets it
  // back.
  EXPECT_EQ(text_of(protein.get(), ProtRefAsnWrite, 3), "Prot-ref ::= { }");
  EXPECT_EQ(text_of(protein.get(), ProtRefAsnWrite, 5),
            "Prot-ref ::= { processed transit-peptide }");
}

TEST_F(Features, ReadersDropWhatTheStreamsVersionLacks) {
  SeqAnnot* annotation = read_from(
      "Seq-annot ::= { id { general { db \"x\" , tag id 2 } , local id 1 } , name \"n\" , "
      "data ftable { { data comment NULL , location null NULL } } }",
      [](AsnIo* in) {
        // The version has to be on the stream before the reader is called, since the reader
        // decides by it while reading.
        in->format_version = 3;
        return SeqAnnotAsnRead(in, nullptr);
      });
  ASSERT_TRUE(annotation);
  EXPECT_EQ(messages(), "ASN3: AnnotIdGeneral stripped\n");
  ASSERT_TRUE(annotation->id);
  // The general identifier stood first, so dropping it must move the head of the list on to the
  // local one and leave nothing behind that.
  EXPECT_EQ(annotation->id->choice, ANNOTID_LOCAL);
  EXPECT_FALSE(annotation->id->next);
  SeqAnnotFree(annotation);

  const Owned<SeqAnnot, SeqAnnotFree> locations(
      read_from("Seq-annot ::= { data locs { null NULL } }", [](AsnIo* in) {
        in->format_version = 3;
        return SeqAnnotAsnRead(in, nullptr);
      }));
  ASSERT_TRUE(locations);
  // Version 3 has no locations here. The annotation is still returned, but with the graph type and
  // no data, so code that goes by the type must be ready for null.
  EXPECT_EQ(locations->type, ANNOT_GRAPH);
  EXPECT_FALSE(locations->data);
}

// Only some members are taken away; the others have been left out by writers alone.
TEST_F(Features, ReadersKeepWhatOldVersionsHaveNevertheless) {
  const std::string text =
      "BioSource ::= { genome virion , org { taxname \"t\" } , is-focus NULL }";
  const Owned<BioSource, BioSourceFree> source(read_from(text, [](AsnIo* in) {
    in->format_version = 4;
    return BioSourceAsnRead(in, nullptr);
  }));
  // Written without a version, the record shows that the reader kept genome and is-focus; the next
  // check shows the writer leaving both out for version 4.
  EXPECT_EQ(text_of(source.get(), BioSourceAsnWrite), text);
  EXPECT_EQ(text_of(source.get(), BioSourceAsnWrite, 4), "BioSource ::= { org { taxname \"t\" } }");
}

TEST_F(Features, AnnotationsAreNotWrittenWithoutTheirIdentifiers) {
  Parsed<SeqAnnot, SeqAnnotFree> annotation(
      SeqAnnotAsnRead,
      "Seq-annot ::= { id { general { db \"x\" , tag id 2 } } , data ftable { } }");
  // The one identifier is of the general kind, which version 3 doesn't have. The writer refuses
  // the whole annotation instead of writing it with no identifier.
  EXPECT_EQ(text_of(annotation.get(), SeqAnnotAsnWrite, 3), "(failed)");
}

}  // namespace
}  // namespace quorl
