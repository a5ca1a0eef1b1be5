/*
 * Checks the small helpers that work on locations, identifiers, node lists and ranges. The tests
 * are independent of each other, and most build their few records in place. Two themes run through
 * them: what happens at the borders of a range or list, and who owns a record after a call has put
 * it into a list or taken it out.
 */
#include <gtest/gtest.h>

#include "align/id_order.h"
#include "align/list_places.h"
#include "align/location_lists.h"
#include "align/row_letters.h"
#include "align/shown_records.h"
#include "objmgr/load_cache.h"
#include "objmgr/registry.h"
#include "runtime/lists/value_node.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/features/annotated_record.h"

namespace quorl {
namespace {

using OwnedLocations = Owned<SeqLoc, SeqLocSetFree>;

// All locations made here lie on one sequence, so only their positions decide whether they meet.
OwnedLocation at(int32_t from, int32_t to) { return OwnedLocation(interval("lcl|a", from, to)); }

TEST(Locations, ShareARangeOrMeetAtAGap) {
  const OwnedLocation a = at(10, 20), b = at(25, 30), c = at(15, 40), d = at(0, 100);
  EXPECT_FALSE(is_loc_overlap(a.get(), b.get()));
  // From 20 to 25 is a distance of 5, so an allowed gap of 4 is just too small and 5 is enough.
  EXPECT_FALSE(is_loc_overlap(a.get(), b.get(), 4));
  // The order of the two makes no difference. When they don't overlap, the range runs from the end
  // of the lower one to the start of the upper one.
  for (const auto& meeting :
       {is_loc_overlap(a.get(), b.get(), 5), is_loc_overlap(b.get(), a.get(), 5)}) {
    ASSERT_TRUE(meeting);
    EXPECT_EQ(meeting->range, (Span{20, 25}));
    EXPECT_EQ(meeting->gap, 5);
  }
  EXPECT_EQ(is_loc_overlap(a.get(), c.get())->range, (Span{15, 20}));
  // Picks the pair that shares more. a and b share nothing, a and c share 15 to 20, so the second
  // pair wins. Next, a and d share 11 positions against 6. Where neither pair overlaps there is no
  // choice.
  EXPECT_EQ(select_overlap_loc({a.get(), b.get()}, {a.get(), c.get()}), 1);
  EXPECT_EQ(select_overlap_loc({a.get(), d.get()}, {a.get(), c.get()}), 0);
  EXPECT_EQ(select_overlap_loc({a.get(), b.get()}, {b.get(), a.get()}), std::nullopt);
}

TEST(Locations, GrowButNeverShrink) {
  const OwnedLocation location = at(10, 20);
  // The start 12 lies inside and changes nothing, while the end moves from 20 to 30. The strand is
  // replaced.
  expand_seq_loc(12, 30, STRAND_MINUS, location.get());
  EXPECT_EQ(SeqLocStart(location.get()), 10);
  EXPECT_EQ(SeqLocStop(location.get()), 30);
  EXPECT_EQ(SeqLocStrand(location.get()), STRAND_MINUS);
  // A start of -1 means none is given and isn't taken as a lower position. The unknown strand
  // leaves the minus strand in place, which the partial ends below depend on.
  expand_seq_loc(-1, 25, STRAND_UNKNOWN, location.get());
  EXPECT_EQ(SeqLocStart(location.get()), 10);
  EXPECT_EQ(SeqLocStop(location.get()), 30);
  // Marks the lower end only. On the minus strand that is the 3' end.
  seqloc2fuzzloc(location.get(), true, false);
  bool partial5, partial3;
  CheckSeqLocForPartial(location.get(), &partial5, &partial3);
  EXPECT_FALSE(partial5);  // the lower end is the last one here
  EXPECT_TRUE(partial3);
}

TEST(LocationLists, AreComparedInPairs) {
  // Owns both locations until it returns, so the match reads live records, and only the two flags
  // leave.
  const auto ends = [](SeqLoc* a, SeqLoc* b) {
    const OwnedLocation first(a), second(b);
    const OuterEnds outer = SeqLocListMatch(a, b);
    return std::pair(outer.before, outer.behind);
  };
  const auto interval_at = [](int32_t from, int32_t to) { return interval("lcl|a", from, to); };
  EXPECT_EQ(ends(interval_at(10, 20), interval_at(5, 25)), std::pair(false, false));
  // The first flag says that the first list starts ahead of the second, 5 against 10; the other
  // that it ends behind it. A location inside the other sets neither.
  EXPECT_EQ(ends(interval_at(5, 20), interval_at(10, 25)), std::pair(true, false));
  EXPECT_EQ(ends(interval_at(5, 30), interval_at(10, 25)), std::pair(true, true));
  EXPECT_TRUE(SeqLocListMatch(nullptr, nullptr).none());
}

TEST(LocationLists, NameTheSequencesOfAnEntry) {
  AnnotatedRecord record(30);
  record.add_sequence("lcl|protein", 9, false);
  SeqEntry* entry = record.top();
  // Goes from the entry to locations to identifiers, and puts a blank behind each name, the last
  // one included.
  const auto names = [&](SequenceFilter filter) {
    std::string text;
    const OwnedLocations locations(SeqEntryToSeqLoc(entry, filter));
    const OwnedId ids(SAM_SeqIdFromSeqLoc(locations.get()));
    for (const SeqId& id : each(ids.get())) text += single_id_text(id, SEQID_TEXT_REPORT) + " ";
    return text;
  };
  EXPECT_EQ(names(SequenceFilter::kAll), "dna protein ");
  EXPECT_EQ(names(SequenceFilter::kProteins), "protein ");
  EXPECT_EQ(names(SequenceFilter::kNucleotides), "dna ");
  const OwnedLocations proteins(SeqEntryToSeqLoc(entry, SequenceFilter::kProteins));
  const OwnedLocations all(SeqEntryToSeqLoc(entry, SequenceFilter::kAll));
  // The filter decides what is measured: the protein has 9 residues, the DNA 30.
  EXPECT_EQ(MaxLengthSeqLoc(proteins.get()), 9);
  EXPECT_EQ(MaxLengthSeqLoc(all.get()), 30);

  const Owned<ValNode, ValNodeFree> nodes(SAM_ExtractSips(entry));
  const OwnedId copies(ValNodeSeqIdListDup(nodes.get()));
  // Looks for an identifier that occurs twice and gives its text, or an empty text if all differ.
  EXPECT_EQ(matching_seqid(copies.get()), "");
  EXPECT_EQ(matching_seqid(OwnedId(ids_of({"x", "y", "y"})).get()), "lcl|y");
  const std::vector<std::string> first_two{"lcl|x", "lcl|y"};
  // The number is an upper limit. It cuts off z here, and below it adds nothing to a list of only
  // two.
  EXPECT_EQ(SeqIdListToCharArray(OwnedId(ids_of({"x", "y", "z"})).get(), 2), first_two);
  EXPECT_EQ(SeqIdListToCharArray(OwnedId(ids_of({"x", "y"})).get(), 3), first_two);
  const OwnedLocation whole(whole_location(copies.get()));
  // A location for whole sequences gives no identifiers, unlike those made from the entry above.
  EXPECT_EQ(SAM_SeqIdFromSeqLoc(whole.get()), nullptr);
}

TEST(SequenceLetters, AreReadFromEndToEnd) {
  const OwnedEntry entry = make_sequence("lcl|letters", "ACGTAC");
  const OwnedId id = parse_id("lcl|letters");
  EXPECT_EQ(load_seq_data(id.get(), 1, 3), "CGT");
  // Ends outside the sequence are cut to 0 and 5. Both ends are included, as 1 to 3 gives three
  // letters, yet equal ends give none.
  EXPECT_EQ(load_seq_data(id.get(), -1, 99), "ACGTAC");
  EXPECT_EQ(load_seq_data(id.get(), 3, 3), "");
}

TEST(ShownRecords, AreFreedWithTheirViewerOrWhenMemoryIsNeeded) {
  const OwnedEntry entry = make_sequence("lcl|shown", "ACGT");
  const Bioseq* sequence = sequence_of(entry);
  EXPECT_TRUE(SAM_MakeViewerFree(sequence));
  EXPECT_TRUE(ObjMgrTestOptions(OMOPT_FREE_IF_NO_LISTENER, ObjMgrGetEntityIDForPointer(sequence)));
  EXPECT_TRUE(SAM_MakeTemp(sequence));
  EXPECT_TRUE(ObjMgrIsTemp(sequence));
  // The address of a local variable is unknown to the object manager, so both calls have to refuse
  // it.
  const int unknown = 0;
  EXPECT_FALSE(SAM_MakeViewerFree(&unknown));
  EXPECT_FALSE(SAM_MakeTemp(&unknown));
}

TEST(NodeLists, AreEditedByPlace) {
  ValNode* list = nullptr;
  for (const int32_t number : {1, 2, 3}) ValNodeAddInt(&list, 0, number);
  // Without a list to add to, the node stands alone and belongs to the test until it is put
  // somewhere.
  ValNode* node = ValNodeAddInt(nullptr, 0, 4);
  // A list of three has places 0 to 3, where 3 appends. A refused node is not linked, so it can be
  // used again below.
  EXPECT_FALSE(SAM_ValNodePut(&list, node, 4));
  EXPECT_TRUE(SAM_ValNodePut(&list, node, 3));
  EXPECT_EQ(SAM_ValNodeByPosition(list, 3), node);
  EXPECT_EQ(SAM_ValNodeByPosition(list, 4), nullptr);
  EXPECT_EQ(SAM_ValNodeExtract(&list, 3), node);
  EXPECT_EQ(SAM_ValNodeExtract(&list, 3), nullptr);
  // Place 0 changes the head, which is why the call takes the address of the list.
  EXPECT_TRUE(SAM_ValNodePut(&list, node, 0));
  EXPECT_EQ(list, node);
  // The node is part of the list again and is freed with it, so it must not be freed by itself.
  ValNodeFree(list);
}

TEST(SequenceIdentifiers, HaveAnOrderForRows) {
  const auto order = [](const char* a, const char* b) {
    return SAM_OrderSeqID(parse_id(a).get(), parse_id(b).get());
  };
  EXPECT_EQ(order("kx|5", "kx|5"), 0);
  // Numbers are compared by value: as text, 40 would come before 5.
  EXPECT_LT(order("kx|5", "kx|40"), 0);
  EXPECT_GT(order("vq|X00001.1|", "lcl|z"), 0);          // by kind
  EXPECT_GT(order("vq|X00001.1|", "emb|X00002.1|"), 0);  // by text
  const OwnedId one(ids_of({"a"})), two(ids_of({"a", "b"}));
  // The two orders disagree about a list that begins like a longer one: the chain order puts the
  // shorter one behind, the lexical order puts it first.
  EXPECT_GT(SAM_OrderSeqIDChain(one.get(), two.get()), 0);
  EXPECT_LT(SAM_LexicalComp(one.get(), two.get()), 0);
  EXPECT_FALSE(SAM_SeqIdCompareAll(one.get(), two.get()));
  // The same identifiers in another order still count as equal.
  EXPECT_TRUE(SAM_SeqIdCompareAll(parse_id("kx|5|lcl|a").get(), parse_id("lcl|a|kx|5").get()));
}

TEST(AlignmentIdentifiers, CompareByKindAndValue) {
  const auto numbers = [](std::initializer_list<int32_t> values) {
    ValNode* list = nullptr;
    for (const int32_t value : values) ValNodeAddInt(&list, ALIGN_ID_NUMBER, value);
    return Owned<ValNode, ValNodeFree>(list);
  };
  const auto ids = numbers({5, 7}), seven = numbers({7}), five = numbers({5});
  EXPECT_TRUE(SAM_AlignIdIn(five.get(), ids.get()));
  EXPECT_FALSE(SAM_AlignIdIn(seven.get(), ids.get()));  // the first of its kind decides
  // All entries have to agree, and the second list has one more.
  EXPECT_FALSE(SAM_AlignIdCompare(five.get(), ids.get()));
  const Owned<ValNode, ValNodeFree> copy(SAM_AlignIdDupList(five.get()));
  EXPECT_TRUE(SAM_AlignIdCompare(five.get(), copy.get()));

  // The nodes live on the stack and only borrow the identifiers, which a and b free.
  ValNode text{}, other{};
  text.choice = other.choice = ALIGN_ID_OBJECT;
  const Owned<ObjectId, ObjectIdFree> a(new_text_id("a")), b(new_text_id("b"));
  text.data.pointer_value = a.get();
  other.data.pointer_value = b.get();
  EXPECT_EQ(SAM_AlignIdComp(&text, &other), SEQID_COMP_DIFFERENT);
  EXPECT_EQ(SAM_AlignIdComp(&text, &text), SEQID_COMP_SAME);
  // Identifiers of different kinds can't be compared, which is told apart from being different.
  EXPECT_EQ(SAM_AlignIdComp(&text, five.get()), SEQID_COMP_UNCERTAIN);
}

// Checked while compiling, so a wrong result stops the build, and the functions have to stay
// constexpr. The first two numbers are placed relative to the last two.
TEST(Ranges, LieToEachOther) {
  static_assert(SAM_RangeOverlap(10, 20, 21, 30) == RANGE_BEFORE);
  static_assert(SAM_RangeOverlap(31, 40, 21, 30) == RANGE_AFTER);
  static_assert(SAM_RangeOverlap(15, 25, 20, 30) == RANGE_OVER_START);
  // A range that sticks out at both ends is reported as lying over the start.
  static_assert(SAM_RangeOverlap(10, 40, 20, 30) == RANGE_OVER_START);
  static_assert(SAM_RangeOverlap(25, 35, 20, 30) == RANGE_OVER_END);
  // The lower border belongs to the range.
  static_assert(SAM_InRange(20, 20, 30) == RANGE_INSIDE && SAM_InRange(19, 20, 30) == RANGE_BEFORE);
}

}  // namespace
}  // namespace quorl
