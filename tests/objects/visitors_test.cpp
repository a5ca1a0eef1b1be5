/*
 * Parses small records from text and checks what the visitor functions count, hand to a callback
 * or find in them. Each parsed object belongs to a Parsed holder that frees it at the end of its
 * test, so pointers taken from it are good only until then. Where the callback is null, the visit
 * serves as a plain count.
 */
#include "objects/visitors.h"

#include "objects/alignment.h"
#include "objects/content_visitors.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "tests/objects/record_streams.h"

namespace quorl {
namespace {

class Visitors : public RecordTest {};

// The text in more goes behind the inst block, so it has to bring its own leading comma. Each
// sequence made here carries two descriptors, a title and a publication, and the counts below rest
// on that.
std::string sequence(const char* id, const char* more = "") {
  return std::string("seq { id { local str \"") + id +
         "\" }, descr { title \"t\", pub { pub { lmid 1 } } }, inst { repr virtual, mol dna, "
         "length "
         "9 }" +
         more + " }\n";
}

TEST_F(Visitors, CountWhatARecordHolds) {
  const std::string annotations =
      ", annot { { data ftable { { data pub { pub { lmid 2 } }, location whole local str \"a\" }, "
      "{ "
      "data comment NULL, location whole local str \"a\" } } }, \n{ data graph { { loc whole local "
      "str "
      "\"a\", numval 1, graph int { max 1, min 1, axis 0, values { 1 } } } } }, { data align { { "
      "type "
      "disc, segs disc { { type partial, dim 2, segs denseg { dim 2, numseg 1, ids { local str "
      "\"a\", "
      "local str \"b\" }, starts { 0, 0 }, lens { 3 } } } } } } } }";
  const Parsed<SeqEntry, SeqEntryFree> entry(
      SeqEntryAsnRead, "Seq-entry ::= set { class mut-set, descr { title \"all\" }, seq-set { " +
                           sequence("a", annotations.c_str()) + ", set { class segset, seq-set { " +
                           sequence("whole") + ", set { class parts, seq-set { " + sequence("b") +
                           ", " + sequence("c") + " } } } } } }");
  ASSERT_TRUE(entry) << messages();
  SeqEntry* all = entry.get();
  // The four are a, whole, b and c; members of nested sets count too.
  EXPECT_EQ(VisitBioseqsInSep(all, nullptr, nullptr), 4);
  // Only a and whole count here, since b and c lie in the parts set.
  EXPECT_EQ(VisitSequencesInSep(all, nullptr, SEQUENCES_MAIN, nullptr), 2);
  EXPECT_EQ(VisitBioseqsInSet(record_of<BioseqSet>(all), nullptr, nullptr), 4);
  // These are the outer mut-set, the segset and the parts set.
  EXPECT_EQ(VisitSetsInSep(all, nullptr, nullptr), 3);
  // One title on the outer set and two descriptors on each of four sequences make 1 + 4 * 2 = 9.
  EXPECT_EQ(VisitDescriptorsInSep(all, nullptr, nullptr), 9);
  EXPECT_EQ(VisitDescriptorsInSet(record_of<BioseqSet>(all), nullptr, nullptr), 9);
  // Four come from the descriptors and the fifth is the data of the first feature, so publications
  // are sought in annotations as well.
  EXPECT_EQ(VisitPubdescsInSep(all, nullptr, nullptr), 5);
  EXPECT_EQ(VisitFeaturesInSep(all, nullptr, nullptr), 2);
  EXPECT_EQ(VisitAnnotsInSep(all, nullptr, nullptr), 3);
  EXPECT_EQ(VisitGraphsInSep(all, nullptr, nullptr), 1);
  SeqAlign* alignment = nullptr;
  // The data pointer reaches the callback unchanged, so it can carry the address of the variable
  // to fill.
  const auto keep = [](SeqAlign* found, void* data) { *static_cast<SeqAlign**>(data) = found; };
  EXPECT_EQ(VisitAlignmentsInSep(all, &alignment, keep), 1);
  EXPECT_EQ(VisitSeqIdsInSeqAlign(alignment, nullptr, nullptr), 2);
  EXPECT_EQ(VisitBioseqsInSep(nullptr, nullptr, nullptr), 0);
}

TEST_F(Visitors, FindUserObjectsInsideOthers) {
  const Parsed<UserObject, UserObjectFree> object(
      UserObjectAsnRead,
      "User-object ::= { type str \"outer\", data { { label str \"a\", data fields { { label str "
      "\"b\", data object { type str \"inner\", data { } } } } }, { label str \"c\", data int 1 } "
      "} "
      "}");
  ASSERT_TRUE(object);
  EXPECT_EQ(VisitUserObjectsInUop(object.get(), nullptr, nullptr), 2);
  // The text has three fields. Two is the count of the outer object's own, a and c; b, nested in
  // the list under a, is left out.
  EXPECT_EQ(VisitUserFieldsInUop(object.get(), nullptr, nullptr), 2);
  EXPECT_STREQ(FindUopByTag(object.get(), "inner")->type->str, "inner");
  EXPECT_EQ(FindUopByTag(object.get(), "outer"), object.get());
  // Tags are compared with regard to case.
  EXPECT_EQ(FindUopByTag(object.get(), "Inner"), nullptr);
}

TEST_F(Visitors, SeeTheNamesOfAuthors) {
  const Parsed<Pubdesc, PubdescFree> publication(
      PubdescAsnRead,
      "Pubdesc ::= { pub { lmid 3, equiv { gen { cit \"x\", authors { names std { { name name { "
      "last "
      "\"Doe\" } }, { name consortium \"All\" } } } } }, man { cit { title { name \"t\" }, authors "
      "{ "
      "names std { { name name { last \"Roe\" } } } }, imp { date std { year 2000 } } }, type "
      "thesis "
      "}, sub { authors { names str { \"Poe\" } } } } }");
  ASSERT_TRUE(publication);
  std::string names;
  // Only structured personal names reach the callback. The consortium All and the plain string Poe
  // are passed over, while names nested in equiv and man are found in the order of the text.
  VisitAuthorsInPub(publication.get(), &names, [](NameStd* name, void* data) {
    *static_cast<std::string*>(data) += std::string(name->last) + " ";
  });
  EXPECT_EQ(names, "Doe Roe ");
}

TEST_F(Visitors, StripNamesOfIdentifiersWithAccessions) {
  // The name goes only if an accession is there to identify the record without it. In the second
  // case the name is all there is, and a local identifier has none to strip.
  for (const auto& [id, stripped] : {std::pair("vq|X00001.1|NAME", "vq|X00001.1|"),
                                     {"vq||NAME", "vq||NAME"},
                                     {"lcl|name", "lcl|name"}}) {
    const Owned<SeqId, SeqIdSetFree> parsed(SeqIdParse(id));
    EXPECT_EQ(seqid_text(SeqIdStripLocus(parsed.get()), SEQID_TEXT_FASTA_SHORT), stripped);
  }
}

}  // namespace
}  // namespace quorl
