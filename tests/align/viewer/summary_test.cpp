/*
 * Checks the finished texts: the heading and summary of a study, and whole alignments printed as
 * pages, listings or FASTA. Study tests build a set by hand, hang publications, organisms and
 * alignments on it and compare what is printed. Display tests make the records first, since rows
 * take their letters from them by id, then an alignment over those ids, and catch what is written
 * to a file as a string.
 */
#include <gtest/gtest.h>

#include <utility>

#include "align/alignment_access.h"
#include "align/viewer/display_text.h"
#include "align/viewer/study_summary.h"
#include "align/viewer/whole_display.h"
#include "objects/annotation.h"
#include "objects/citation/bibliography.h"
#include "objects/citation/publication.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "objects/organism.h"
#include "objmgr/registry.h"
#include "runtime/files/printed.h"
#include "runtime/settings/config_values.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(StudySummary, NamesTheArticleAndTheOrganisms) {
  const OwnedEntry entry(SeqEntryNew());
  entry->choice = ENTRY_SET;
  BioseqSet* members = BioseqSetNew();
  // The set belongs to the entry from here on, and so does what is added to it below; members only
  // serves to reach it.
  entry->data.pointer_value = members;
  EXPECT_EQ(OVR_PrintStudyName(OVR_GetArticleInfo(entry.get())), "<h2>Unpublished study.</h2>");

  CitGen* citation = CitGenNew();
  citation->title = Qel_StringSave("Frogs & toads");
  citation->authors = AuthListNew();
  citation->authors->choice = AUTHLIST_STR;
  citation->authors->names = ValNodeAddPointer(nullptr, 0, Qel_StringSave("Bray N"));
  Pubdesc* publication = PubdescNew();
  publication->pub = ValNodeAddPointer(nullptr, PUB_GEN, citation);
  ValNodeAddPointer(&members->descr, DESCR_PUB, publication);
  // A name is listed just once, be it scientific or common. The repeated pair adds nothing, the
  // third source adds only "toad", and "Rana b" comes without its "frog", which was already named.
  for (const auto& [name, common] :
       {std::pair{"Rana a", "frog"}, {"Rana a", "frog"}, {"Rana a", "toad"}, {"Rana b", "frog"}}) {
    BioSource* source = BioSourceNew();
    source->org = OrgRefNew();
    source->org->taxname = Qel_StringSave(name);
    source->org->common = Qel_StringSave(common);
    ValNodeAddPointer(&members->descr, DESCR_SOURCE, source);
  }
  EXPECT_EQ(OVR_PrintStudyName(OVR_GetArticleInfo(entry.get())),
            "<h2>Frogs &amp; toads (Bray N <i>et al.</i>)<BR></h2>");
  const std::string none = OVR_PrintPopSetSummary(entry.get(), 0);
  EXPECT_NE(none.find("Rana a (frog), \ntoad, \nRana b."), none.npos) << none;
  EXPECT_NE(none.find("This entry contains no sequence alignment.<BR></UL>"), none.npos);

  members->annot = SeqAnnotNew();
  members->annot->type = ANNOT_ALIGN;
  // Starts are given segment by segment, with -1 for a gap: five columns with both rows, then two
  // in which "b" has none. That makes the 7 letters expected below.
  members->annot->data = make_dense({"a", "b"}, {0, 0, 5, -1}, {5, 2});
  const std::string one = OVR_PrintPopSetSummary(entry.get(), 0);
  EXPECT_NE(one.find("Sequence Alignment no. 1 : 2 sequences, 7 letters <BR>"), one.npos) << one;
}

TEST(WholeDisplay, ShowsPagesFromAMultipleOfTen) {
  const std::string letters = "ACGTACGTACGTTTTTTTTTTTTTTTGGGGGG" + std::string(200, 'A');
  const OwnedEntry first = make_sequence("lcl|a", letters),
                   second = make_sequence("lcl|b", letters);
  const OwnedAlign align(make_dense({"a", "b"}, {0, 0}, {232}, {1, 1}));
  const auto text_of = [](SeqAlign* shown, const DisplayColumns& columns, uint32_t flags) {
    return printed(
        [&](std::FILE* file) { OVR_DisplayDefaultAlign(shown, columns, {.flags = flags}, file); });
  };
  const uint32_t flags = kNameColumn | kPositions | kDottedLetters;
  // Column 17 is moved back to 10, so columns 10 to 25 are shown: one g and fifteen t. The second
  // row is the same and turns into sixteen dots.
  const std::string text = text_of(align.get(), {.first = 17, .last = 25}, flags);
  EXPECT_NE(text.find("gttttttttttttttt"), text.npos) << text;
  EXPECT_EQ(text.find("acgt"), text.npos) << text;
  EXPECT_NE(text.find("................"), text.npos) << text;
  // The second of four pages.
  const std::string page =
      text_of(align.get(), {.first = 70, .last = 139}, flags | kHtmlDisplay | kPlainNames);
  EXPECT_NE(page.find("[1..70]"), page.npos) << page;
  EXPECT_NE(page.find("[141..210]"), page.npos) << page;

  EXPECT_EQ(text_of(align.get(), {.first = 0, .last = 3}, kGappedFasta),
            ">lcl|a No definition line found\nACGT\n>lcl|b No definition line found\nACGT\n\n");
  // Here the first row jumps far past the end of its sequence, and nothing is printed.
  const OwnedAlign damaged(make_dense({"a", "b"}, {0, 0, 2000000000, -1}, {5, 5}));
  EXPECT_EQ(text_of(damaged.get(), {}, 0), "");
  // The same jump between two parts of a set makes the display fail.
  const OwnedAlign apart =
      set_of({make_dense({"a", "b"}, {0, 0}, {5}), make_dense({"a", "b"}, {2000000000, 9}, {5})});
  EXPECT_FALSE(
      OVR_DisplayDefaultAlign(apart.get(), {}, {.styles = OVR_InitDefSAPdispStyles_QUORL}, stdout));
  // One row without a record is enough to leave the whole display empty.
  const OwnedAlign missing(make_dense({"a", "nobody"}, {0, 0}, {5}));
  EXPECT_EQ(text_of(missing.get(), {}, 0), "");
}

TEST(WholeDisplay, ShowsWhatIsNotAlignedAtTheEnds) {
  const OwnedEntry first = make_sequence("lcl|a", "AAACCCGG"),
                   second = make_sequence("lcl|b", "TTCCCA");
  // Only CCC is aligned. The loose ends are shown right next to it, three letters against two in
  // front and two against one behind, and the shorter ones are filled up on the outside.
  const OwnedAlign align(make_dense({"a", "b"}, {3, 2}, {3}));
  const DefaultDisplay settings{.flags = kNameColumn | kPlainLetters,
                                .styles = OVR_InitTessvueSAPdispStyles};
  EXPECT_EQ(
      printed([&](std::FILE* file) { OVR_DisplayDefaultAlign(align.get(), {}, settings, file); }),
      "a       aaacccgg\nb       ~ttccca~\n\n");
}

TEST(WholeDisplay, ArrangesItsColumnsByFlags) {
  const OwnedEntry first = make_sequence("lcl|first", "ACGTACGTACGTTTTTTGGG"),
                   second = make_sequence("lcl|second_row", "CCCAAAAAACGTACGTACGT");
  const auto text_of = [](uint32_t flags) {
    // The second row lies on the minus strand, so its bases 0 to 11 are shown as acgttttttggg and
    // numbered from 12 down to 1. Its eight last columns are a gap.
    const OwnedAlign align(
        make_dense({"first", "second_row"}, {0, 0, 12, -1}, {12, 8}, {1, 2, 1, 2}));
    return printed(
        [&](std::FILE* file) { OVR_DisplayDefaultAlign(align.get(), {}, {.flags = flags}, file); });
  };
  // Letters equal to the first row become dots, gaps stay dashes, and a blank follows each ten
  // columns. The scales leave the same blank, so that 10 and 20 stand over their columns.
  EXPECT_EQ(text_of(kNumberScale | kTickScale | kGroupedLetters | kDottedLetters | kNameColumn |
                    kStrandColumn | kPositions),
            "\n                         10         20 \n"
            "                     .    |     .    | \n"
            "first      > 1   acgtacgtac gttttttggg  20\n"
            "second_row <FONT COLOR=#FF0000>< </FONT>12  ....ttt.tg .g--------  1\n\n");
  EXPECT_EQ(text_of(kRowNumbers | kPlainLetters | kNameColumn | kPositions | kComparisonLines),
            "[   1] first      1   acgtacgtacgttttttggg  20\n"
            "                      ||||   |  |         \n"
            "[   2] second_row 12  acgttttttggg--------  1\n\n");
  // A listing begins with the number of rows and of columns, here 2 and 20.
  EXPECT_EQ(text_of(kListing | kPlainLetters),
            "      2  20\nfirst      acgtacgtacgttttttggg\nsecond_row acgttttttggg--------\n\n");
}

TEST(WholeDisplay, LinksRowsToTheirRecordsWhateverTheirNames) {
  const OwnedEntry first = make_sequence("pdb|1ABC|A", "MKVLLA", false),
                   second = make_sequence("lcl|b", "MKVLLA", false);
  const OwnedAlign align(make_dense({"a", "b"}, {0, 0}, {6}));
  // A reference to the head of the id list, so that assigning to it below puts the new id into the
  // alignment.
  SeqId*& query = static_cast<DenseSeg*>(align->segs)->ids;
  // The second id is unhooked before the first is freed, as it could not be reached through a
  // freed one.
  SeqId* const subject = std::exchange(query->next, nullptr);
  SeqIdFree(query);
  query = SeqIdDup(sequence_of(first)->id);
  query->next = subject;
  Qel_TransientSetAppParam("zorv", "LINKS", "RETRIEVAL", "http://site");
  const std::string text = printed([&](std::FILE* file) {
    OVR_DisplayDefaultAlign(align.get(), {}, {.flags = kHtmlDisplay | kQueryAndSubject}, file);
  });
  // The setting is taken back before the checks, so that a failing one does not leave it to later
  // tests.
  Qel_TransientSetAppParam("zorv", "LINKS", nullptr, nullptr);
  EXPECT_NE(text.find("http://site/ostrel/utils/qmap.cgi?uid=1ABCA&form=6&db=p&Dopt=g"), text.npos)
      << text;
  EXPECT_NE(text.find(">Query:</a>"), text.npos) << text;
}

TEST(WholeDisplay, PrintsAllAlignmentsOfARecord) {
  const OwnedEntry entry = make_sequence("lcl|a", "ACGTACGTACGTAAAA"),
                   other = make_sequence("lcl|b", "ACGTACCTACGTAAAA");
  // The annotations hang on the record of "a" as a list, and their alignments are printed in that
  // order, each closed by a "//" line. The second starts at position 4 of "a", which is shown as
  // 5.
  SeqAnnot* first = sequence_of(entry)->annot =
      SeqAnnotForSeqAlign(make_dense({"a", "b"}, {0, 0}, {14}, {1, 1}));
  first->next = SeqAnnotForSeqAlign(make_dense({"a", "b"}, {4, 0}, {4}, {1, 1}));
  EXPECT_EQ(SeqAlignToBS(ObjMgrGetEntityIDForChoice(entry.get())),
            "\n                      10     \n"
            "a       > 1   acgtacgtac gtaa  14\n"
            "b       > 1   ......c... ....  14\n\n\n//\n"
            "\n                  \n"
            "a       > 5   acgt  8\n"
            "b       > 1   ....  4\n\n\n//\n");
}

TEST(StudySummary, NamesTheJournal) {
  const OwnedEntry entry(SeqEntryNew());
  entry->choice = ENTRY_SET;
  BioseqSet* members = BioseqSetNew();
  entry->data.pointer_value = members;
  CitArt* article = CitArtNew();
  ValNodeAddPointer(&article->title, TITLE_NAME, Qel_StringSave("Frogs"));
  article->authors = AuthListNew();
  article->authors->choice = AUTHLIST_STR;
  article->authors->names = ValNodeAddPointer(nullptr, 0, Qel_StringSave("Bray N"));
  article->from = CITART_JOURNAL;
  CitJour* journal = CitJourNew();
  article->source = journal;
  ValNodeAddPointer(&journal->title, TITLE_NAME, Qel_StringSave("Pond"));
  journal->imp = ImprintNew();
  journal->imp->volume = Qel_StringSave("12");
  journal->imp->issue = Qel_StringSave("3");
  journal->imp->pages = Qel_StringSave("45-67");
  journal->imp->date = DateNew();
  DateWrite(journal->imp->date, 1999, 0, 0, nullptr);
  Pubdesc* publication = PubdescNew();
  publication->pub = ValNodeAddPointer(nullptr, PUB_ARTICLE, article);
  ValNodeAddPointer(&members->descr, DESCR_PUB, publication);
  // Another one says nothing about its author.
  CitGen* other = CitGenNew();
  other->title = Qel_StringSave("More frogs");
  // This citation comes second in the list. Its title replaces the one of the article, while
  // author and journal, which it lacks, stay as the article gave them.
  ValNodeAddPointer(&publication->pub, PUB_GEN, other);
  EXPECT_EQ(OVR_PrintStudyName(OVR_GetArticleInfo(entry.get())),
            "<h2>More frogs (Bray N <i>et al.</i>, <i>Pond 12 (3), 45-67 (1999)</i>)<BR></h2>");
  // The issue is emptied in place and stays owned by the journal. Without a number its brackets
  // vanish too, and the comma follows the volume directly.
  journal->imp->issue[0] = '\0';
  EXPECT_EQ(OVR_GetArticleInfo(entry.get()).journal, "Pond 12, 45-67 (1999)");
}

}  // namespace
}  // namespace quorl
