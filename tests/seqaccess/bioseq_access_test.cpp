/*
 * Checks the numbering of residues and the walk through nested entries. The numbering tests turn
 * an offset into a DataValue and mostly feed that value back, so the two directions are held
 * against each other. The entry test builds a small tree, lists it through a callback, and then
 * finds its sequences by id, by position and by molecule type.
 */
#include "seqaccess/records/bioseq_access.h"

#include <gtest/gtest.h>

#include "objects/descriptor.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(Numberings, WithoutAZeroStepOverIt) {
  struct Case {
    NumCont numbering;
    std::vector<int32_t> numbers;  // at the offsets 0, 1, ...
  };
  // From -2 without a zero, offset 2 would reach 0 and is moved on to 1; with a zero it stays 0.
  const Case cases[] = {
      {{.refnum = 1, .has_zero = false, .ascending = true}, {1, 2, 3}},
      {{.refnum = -2, .has_zero = false, .ascending = true}, {-2, -1, 1, 2}},
      {{.refnum = -2, .has_zero = true, .ascending = true}, {-2, -1, 0, 1}},
      {{.refnum = 2, .has_zero = false, .ascending = false}, {2, 1, -1, -2}},
      {{.refnum = 2, .has_zero = true, .ascending = false}, {2, 1, 0, -1}},
  };
  for (const Case& c : cases) {
    NumCont cont = c.numbering;
    Numbering numbering{};
    numbering.choice = NUMBERING_CONT;
    numbering.data.pointer_value = &cont;
    for (int32_t offset = 0; offset < int32_t(c.numbers.size()); ++offset) {
      DataValue value;
      EXPECT_EQ(NumberingValue(&numbering, offset, &value), NUMBERING_INTEGER);
      EXPECT_EQ(value.int_value, c.numbers[offset]);
      EXPECT_EQ(NumberingOffset(&numbering, &value), offset) << value.int_value;
    }
  }
}

TEST(Numberings, MayBeNamesOrMeasures) {
  char first[] = "10a", second[] = "10b";
  char* names[] = {first, second};
  NumEnum list{.num = 2, .buf = nullptr, .names = names};
  Numbering numbering{};
  numbering.choice = NUMBERING_ENUM;
  numbering.data.pointer_value = &list;
  DataValue value;
  ASSERT_EQ(NumberingValue(&numbering, 1, &value), NUMBERING_NAME);
  EXPECT_STREQ(static_cast<char*>(value.pointer_value), "10b");
  EXPECT_EQ(NumberingOffset(&numbering, &value), 1);
  EXPECT_EQ(NumberingValue(&numbering, 2, &value), NUMBERING_NO_VALUE);

  NumReal real{.a = 0.5, .b = 1.0, .units = nullptr};
  numbering.choice = NUMBERING_REAL;
  numbering.data.pointer_value = &real;
  ASSERT_EQ(NumberingValue(&numbering, 4, &value), NUMBERING_REAL_VALUE);
  EXPECT_EQ(value.real_value, 3.0);
  // Offsets round to the nearest: with 0.5 a step from 1.0, 3.2 lies 4.4 steps on and gives 4,
  // while 3.3 lies 4.6 on and gives 5. 1e300 has no offset that fits an int32_t and gives -1.
  for (const auto& [number, offset] : {std::pair(3.2, 4), {3.3, 5}, {1e300, -1}}) {
    value.real_value = number;
    EXPECT_EQ(NumberingOffset(&numbering, &value), offset) << number;
  }
}

TEST(Entries, AreWalkedFromTheOutsideIn) {
  // A set of a sequence and a set of parts.
  const auto set_of = [](uint8_t set_class, std::initializer_list<SeqEntry*> members) {
    BioseqSet* set = BioseqSetNew();
    set->class_ = set_class;
    // Points at the link to be filled next, first the set's own and then each member's `next`, so
    // the order of the members is kept.
    SeqEntry** next = &set->seq_set;
    for (SeqEntry* member : members) {
      *next = member;
      next = &member->next;
    }
    SeqEntry* entry = SeqEntryNew();
    entry->choice = ENTRY_SET;
    entry->data.pointer_value = set;
    return entry;
  };
  const OwnedEntry entry(set_of(
      SETCLASS_SEGSET, {make_sequence("kx|7", "ACGT").release(),
                        set_of(SETCLASS_PARTS, {make_sequence("kx|8", "MK", false).release()})}));
  // Writes each entry as index.indent, with + for a set, and last the index that the lister
  // returns as the next free one.
  const auto walk = [&](auto list) {
    std::string seen;
    const int32_t next = list(
        entry.get(), &seen,
        [](SeqEntry* each, void* data, int32_t index, int16_t indent) {
          *static_cast<std::string*>(data) += std::to_string(index) + "." + std::to_string(indent) +
                                              (each->choice == ENTRY_SEQ ? " " : "+ ");
        },
        0, 0);
    return seen + std::to_string(next);
  };
  EXPECT_EQ(walk(SeqEntryList), "0.0+ 1.1 2.1+ 3.2 4");
  // The sequence inside the parts set is not listed, and the outer set takes no index.
  EXPECT_EQ(walk(BioseqList), "0.1 1");
  EXPECT_EQ(BioseqFindInSeqEntry(parse_id("kx|8").get(), entry.get())->length, 2);
  EXPECT_EQ(BioseqFindInSeqEntry(parse_id("kx|9").get(), entry.get()), nullptr);
  // Counting starts at 1, so 2 is the protein of two residues.
  EXPECT_EQ(BioseqGetLen(record_of<Bioseq>(FindNthBioseq(entry.get(), 2))), 2);
  EXPECT_EQ(FindNthBioseq(entry.get(), 3), nullptr);
  // 2 stands for a nucleotide, 1 for a protein and 0 for a number that isn't found.
  EXPECT_EQ(MolTypeForKX(entry.get(), 7), 2);
  EXPECT_EQ(MolTypeForKX(entry.get(), 8), 1);
  EXPECT_EQ(MolTypeForKX(entry.get(), 9), 0);
  EXPECT_TRUE(SeqEntryContainsSeqIdOfMolType(entry.get(), parse_id("kx|7").get(), false));
  EXPECT_FALSE(SeqEntryContainsSeqIdOfMolType(entry.get(), parse_id("kx|7").get(), true));
}

}  // namespace
}  // namespace quorl
