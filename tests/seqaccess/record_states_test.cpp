// A record gives the same answers just read, asked a second time, and indexed.
#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "objects/descriptor.h"
#include "objects/exchange/short_record.h"
#include "objects/features/feature.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "runtime/asn/stream.h"
#include "runtime/files/printed.h"
#include "seqaccess/fasta/fasta_stream.h"
#include "seqaccess/features/index.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/gather/visitor.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/records/sequence_edit.h"
#include "seqaccess/titles/feature_title.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Two parts with the sequence that they make up, a scaffold of one of them, and a protein whose
// coding region stands in the set, between genes of both strands.
constexpr std::string_view kRecord = R"(Seq-entry ::= set { class nuc-prot ,
  descr { source { org { taxname "Mus musculus" } } , title "mouse" } ,
  seq-set {
    set { class segset , seq-set {
      seq { id { local str "whole" } , inst { repr seg , mol dna , length 40 ,
        ext seg { whole local str "part1" , whole local str "part2" } } } ,
      set { class parts , seq-set {
        seq { id { local str "part1" } , inst { repr raw , mol dna , length 20 ,
          seq-data iupacna "ACGATGAAAGTTTAACGCGC" } } ,
        seq { id { local str "part2" } , inst { repr raw , mol dna , length 20 ,
          seq-data iupacna "TTTTTTTTTTTTTTTTTTTT" } } } } } } ,
    seq { id { local str "scaffold" } , inst { repr delta , mol dna , length 25 , ext delta {
      literal { length 5 } ,
      loc int { from 0 , to 19 , strand minus , id local str "part1" } } } } ,
    seq { id { local str "protein" } ,
      inst { repr raw , mol aa , length 3 , seq-data iupacaa "MKV" } } } ,
  annot { { data ftable {
    { data gene { locus "backwards" } ,
      location int { from 3 , to 14 , strand minus , id local str "part1" } } ,
    { data gene { locus "forwards" } ,
      location int { from 0 , to 19 , strand plus , id local str "part1" } } ,
    { data cdregion { } , product whole local str "protein" ,
      location int { from 3 , to 14 , strand plus , id local str "part1" } } } } } })";

// Parses the text anew on each call, so every caller gets a record that nobody has asked about or
// indexed. The caller owns the entry, and pointers from find() are good for as long as it lives.
OwnedEntry read_record() {
  SeqEntryLoad();
  // The reader is given a pointer to characters that may be written, so it works on a copy of the
  // constant text.
  std::string text(kRecord);
  AsnIoMem* in = AsnIoMemOpen("r", text.data(), text.size());
  OwnedEntry entry(SeqEntryAsnRead(in->stream, nullptr));
  AsnIoMemClose(in);
  return entry;
}

Bioseq* find(const char* id) { return BioseqFind(parse_id(id).get()); }

// The record has a single coding region, so the first match is the one that is meant.
SeqFeat* coding_region(SeqEntry* entry) {
  return find_feature_in(
      entry, [](const SeqFeat& feature) { return feature.data.choice == SEQFEAT_CDREGION; });
}

// Inserts the whole sequence in front of a fresh ACGT and counts the features that arrived with
// it. For part1 these are two genes and the coding region, hence 3.
std::string features_inserted_from(const char* id) {
  const OwnedEntry target = make_sequence("lcl|target", "ACGT");
  EXPECT_TRUE(BioseqInsert(parse_id(id).get(), 0, kToLastResidue, STRAND_PLUS,
                           parse_id("lcl|target").get(), 0, true, true, false));
  int count = 0;
  each_feature_in(target.get(), [&](const SeqFeat&) { ++count; });
  return std::to_string(count);
}

TEST(RecordStates, DontChangeAnswers) {
  // These locations name their sequences by identifier, so they can be made before a record is
  // read and serve for each new one.
  const OwnedLocation on_part(interval("lcl|part1", 3, 14));
  const OwnedLocation on_both =
      several(SEQLOC_MIX, interval("lcl|part2", 2, 5), interval("lcl|part1", 7, 9));
  // Each question comes with the one answer that holds in all three states. For the protein's
  // title, the gene "backwards" has exactly the range of the coding region but lies on the other
  // strand, so the wider gene "forwards" must give the name.
  const struct {
    const char* question;
    std::function<std::string(SeqEntry*)> ask;
    const char* answer;
  } cases[] = {
      {"organism of an exchange record",
       [](SeqEntry*) {
         const Owned<TSeq, TSeqFree> record(BioseqToTSeq(find("lcl|part1")));
         return std::string(or_empty(record->orgname));
       },
       "Mus musculus"},
      {"features that come along", [](SeqEntry*) { return features_inserted_from("lcl|part1"); },
       "3"},
      {"title of a protein", [](SeqEntry*) { return FindProtDefLine(find("lcl|protein"), false); },
       "forwards gene product"},
      {"place of a part in a scaffold",
       [&](SeqEntry*) {
         // The scaffold starts with 5 unknown residues and then has part1 reversed, so position p
         // of the part lies at 5 + (19 - p). The left end of the location, 3, comes to 21.
         return std::to_string(
             GetOffsetInBioseq(on_part.get(), find("lcl|scaffold"), OFFSET_LEFT_END));
       },
       "21"},
      {"end of a location on two parts",
       [&](SeqEntry*) {
         LocationPoint point;
         // Although part2 is listed first in the location, part1 comes first in the sequence they
         // make up. There the ends are 7 and 20 + 2 = 22, so the answer is 7 on part1.
         EXPECT_TRUE(GetThePointForOffset(on_both.get(), &point, OFFSET_LEFT_END));
         return seqid_text(point.id, SEQID_TEXT_REPORT) + " " + std::to_string(point.position);
       },
       "part1 7"},
      {"the outermost set that belongs with a part",
       [](SeqEntry* entry) {
         // The answer must be the outer set with the protein, not the inner set of the segmented
         // sequence.
         return std::string(GetBestTopParentForData(0, find("lcl|part2")) == entry ? "all" : "");
       },
       "all"},
      {"the sequence that a part belongs to",
       [&](SeqEntry*) {
         // The location lies on part1, but the answer is the segmented sequence that uses this
         // part.
         return seqid_text(BioseqFindFromSeqLoc(on_part.get())->id, SEQID_TEXT_REPORT);
       },
       "whole"},
      {"head of a coding region",
       [](SeqEntry* entry) {
         const std::string text =
             printed([&](std::FILE* file) { CdRegionFastaStream(coding_region(entry), file, {}); });
         // Keeps the first word of the heading, which names the whole sequence although the coding
         // region is located on part1.
         return text.substr(0, text.find(' '));
       },
       ">lcl|whole_cds_3"},
  };
  for (const auto& one : cases) {
    // Reading again for each question keeps the first answer free of anything that an earlier
    // question left behind.
    const OwnedEntry entry = read_record();
    ASSERT_TRUE(entry);
    EXPECT_EQ(one.ask(entry.get()), one.answer) << one.question << ", just read";
    EXPECT_EQ(one.ask(entry.get()), one.answer) << one.question << ", asked again";
    SeqMgrIndexFeatures(ObjMgrGetEntityIDForChoice(entry.get()), nullptr);
    EXPECT_EQ(one.ask(entry.get()), one.answer) << one.question << ", indexed";
  }
}

TEST(RecordStates, NewDescriptorsOfASetAreFoundAndPassed) {
  const OwnedEntry entry = read_record();
  Bioseq* part = find("lcl|part1");
  // The record is indexed at the end of the first round, so the second title is added to a record
  // that already has an index.
  for (const bool indexed : {false, true}) {
    // The title goes to the outer set, while the search starts from a part two sets further in.
    SeqDescr* added = SeqDescrAddPointer(&record_of<BioseqSet>(entry.get())->descr, DESCR_TITLE,
                                         Qel_StringSave("more"));
    int titles = 0;
    const SeqDescr* last = nullptr;
    while (const SeqDescr* next = GetNextDescriptorUnindexed(part, DESCR_TITLE, last)) {
      last = next;
      // Stops the test if the search hands out a descriptor again, which would otherwise make this
      // loop endless.
      ASSERT_LE(++titles, 3);
    }
    // The record's own title and one new one make 2, and the second round adds another. The newest
    // must come last.
    EXPECT_EQ(titles, indexed ? 3 : 2);
    EXPECT_EQ(last, added);
    SeqMgrIndexFeatures(ObjMgrGetEntityIDForChoice(entry.get()), nullptr);
  }
}

TEST(RecordStates, AMemberOutlivesItsSet) {
  OwnedEntry entry = read_record();
  // The outer set has three members: the inner set, the scaffold and the protein. The second one's
  // link leads to the protein.
  SeqEntry* before_last = record_of<BioseqSet>(entry.get())->seq_set->next;
  // Unhooks the protein before the set is freed, so that it has one owner and survives the reset.
  const OwnedEntry protein(std::exchange(before_last->next, nullptr));
  entry.reset();
  EXPECT_FALSE(set_around(record_of<Bioseq>(protein.get())->index));
  // The coding region went with the set, so nothing is left to name the protein after.
  EXPECT_EQ(FindProtDefLine(record_of<Bioseq>(protein.get()), false), "unnamed protein product");
}

// The thread sanitizer tells when one still numbers the items that others read.
TEST(RecordStates, ThreadsWriteOneRecordThatWasJustRead) {
  const auto written = [](SeqEntry* entry) {
    return printed([=](std::FILE* file) {
      SeqEntryFastaStream(entry, file, {}, {});
      CdRegionFastaStream(coding_region(entry), file, {});
    });
  };
  // The text to compare with comes from a record of its own. The one for the threads must be
  // untouched, or the first numbering of its items would already be over when they start.
  const std::string alone = written(read_record().get());
  const OwnedEntry entry = read_record();
  // The vector has its full size before the threads start, since each of them writes to an element
  // by reference.
  std::vector<std::string> texts(4);
  std::vector<std::thread> threads;
  for (std::string& text : texts) threads.emplace_back([&] { text = written(entry.get()); });
  for (std::thread& thread : threads) thread.join();
  for (const std::string& text : texts) EXPECT_EQ(text, alone);
}

}  // namespace
}  // namespace quorl
