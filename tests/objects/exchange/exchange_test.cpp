/*
 * Checks the records that carry sequences to and from other formats: flat records, the short
 * sequence form, submissions, projects and gene records. Most tests parse a text, convert or label
 * the record and compare the result as text again. Where two ways lead to the same output, such as
 * building a short record or writing it straight from the sequence, both must agree. The rest is
 * about what counts as given, as equal or as too empty to write.
 */
#include "objects/entry.h"
#include "objects/exchange/flat_record.h"
#include "objects/exchange/gene_record.h"
#include "objects/exchange/project.h"
#include "objects/exchange/short_record.h"
#include "objects/exchange/submission.h"
#include "objects/sequence.h"
#include "tests/objects/record_streams.h"

namespace quorl {
namespace {

using Exchange = RecordTest;

TEST_F(Exchange, FlatRecordsServeBothFormats) {
  Owned<VQInterval, VQIntervalFree> interval(VQIntervalNew());
  interval->accession = Qel_StringSave("X1");
  // Numbers that were never set are left out, while the text below gives from as 0 and must get it
  // back. The record therefore has to remember that a value was given, apart from the value
  // itself.
  EXPECT_EQ(text_of(interval.get(), VQIntervalAsnWrite), "VQInterval ::= { accession \"X1\" }");
  const char* with_zero = "VQInterval ::= { from 0 , iscomp FALSE , accession \"X1\" }";
  Parsed<VQInterval, VQIntervalFree> read(VQIntervalAsnRead, with_zero);
  EXPECT_EQ(text_of(read.get(), VQIntervalAsnWrite), with_zero);
  // The record read as one type is handed to the writer of the other. Only the name in front
  // changes, which holds as long as both formats share one structure.
  EXPECT_EQ(text_of(read.get(), INSDIntervalAsnWrite),
            "INSDInterval ::= { from 0 , iscomp FALSE , accession \"X1\" }");
}

TEST_F(Exchange, ASequenceInShortForm) {
  Parsed<SeqEntry, SeqEntryFree> entry(
      SeqEntryAsnRead,
      "Seq-entry ::= seq { id { kx 5 , swissprot { accession \"P1\" , version 2 } , general { db "
      "\"d\" , tag "
      "id 3 } } , descr { title \"a protein\" , source { org { common \"mouse\" , db { { db "
      "\"TAXON\" , tag "
      "id 10090 } } } } } , inst { repr raw , mol aa , length 4 , seq-data zorveaa \"MK*V\" } }");
  auto* bsp = record_of<Bioseq>(entry.get());
  const Owned<TSeq, TSeqFree> record(BioseqToTSeq(bsp));
  const std::string text = text_of(record.get(), TSeqAsnWrite);
  // The parts come from different places: accver joins accession P1 and version 2, sid is the
  // general identifier in its gnl form, taxid is the tag of the TAXON entry, and orgname is the
  // common name, as there is no taxname.
  EXPECT_EQ(text,
            "TSeq ::= { seqtype protein , kx 5 , accver \"P1.2\" , sid \"gnl|d|3\" , taxid 10090 , "
            "orgname "
            "\"mouse\" , defline \"a protein\" , length 4 , sequence \"MK*V\" }");
  // Writing straight from the sequence must give the same text as building the record first.
  EXPECT_EQ(
      one_line(written_by([&](AsnIo* out) { return BioseqAsnWriteAsTSeq(bsp, out, nullptr); })),
      text);
}

TEST_F(Exchange, SubmissionsAreLabelledAndCompared) {
  // The extra members go behind the citation and must bring their own leading comma. Blocks made
  // with "" are therefore equal in content but separate in memory.
  const auto block = [](const std::string& more) {
    return Parsed<SubmitBlock, SubmitBlockFree>(
        SubmitBlockAsnRead,
        "Submit-block ::= { contact { name \"Ann\" } , cit { authors { names str { \"A\" } } } " +
            more + " }");
  };
  const auto a = block(", hup TRUE , subtype update , tool \"T\" , user-tag \"tag\"");
  const auto label = [&](uint8_t kind) {
    return label_text(
        [&](char* buffer, int16_t size) { return SubmitBlockLabel(a.get(), buffer, size, kind); });
  };
  // The length counts both blanks behind the colon: 7 for "update:", 2 blanks, 3 for "HUP", 1
  // blank and 6 for "T[tag]" make 19.
  EXPECT_EQ(label(2), "update:  HUP T[tag]/19");
  EXPECT_EQ(label(0), "update/6");
  EXPECT_TRUE(SubmitBlockMatch(block("").get(), block("").get()));
  EXPECT_FALSE(SubmitBlockMatch(block("").get(), a.get()));
  // A release date on one side alone is enough to tell two blocks apart.
  EXPECT_FALSE(SubmitBlockMatch(block("").get(), block(", reldate str \"x\"").get()));

  Parsed<SeqSubmit, SeqSubmitFree> empty(SeqSubmitAsnRead,
                                         "Seq-submit ::= { sub { contact { } , cit { authors { "
                                         "names str { \"A\" } } } } , data entrys { } }");
  // An empty set of entries can be read, but its kind is not kept: datatype stays 0, and the
  // record can't be written again.
  EXPECT_EQ(empty->datatype, 0);
  EXPECT_EQ(text_of(empty.get(), SeqSubmitAsnWrite), "(failed)");
  EXPECT_EQ(messages(), "Unknown Seq-submit type = 0\n");
}

TEST_F(Exchange, ProjectsAreNamedByTheirItems) {
  Parsed<Project, ProjectFree> project(
      ProjectAsnRead,
      "Project ::= { data proj { { data protuid { 1 , 2 , 3 } } , { data structid NULL } } }");
  const auto label = [](const Project* p) {
    return label_text([&](char* buffer, int16_t size) { return ProjectLabel(p, buffer, size); });
  };
  // A project made of projects is named by that fact, not by what the inner ones hold. The inner
  // project below is named by the kind of its identifiers.
  EXPECT_EQ(label(project.get()), "Subproject/10");
  EXPECT_EQ(label(record_of<Project>(project->data)), "Protein UID/11");
}

TEST_F(Exchange, GeneRecordsAlwaysTellTheirNumbers) {
  const Owned<GeneCommentary, GeneCommentaryFree> commentary(GeneCommentaryNew());
  commentary->type = COMMENTARY_MRNA;
  // The version was never set and is written as 0 all the same, unlike the unset numbers of an
  // interval.
  EXPECT_EQ(text_of(commentary.get(), GeneCommentaryAsnWrite),
            "Gene-commentary ::= { type mRNA , version 0 }");
}

}  // namespace
}  // namespace quorl
