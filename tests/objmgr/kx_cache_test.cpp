/*
 * Checks the translation between numbers and sequence identifiers, and the cache in front of it.
 * Two fetch procedures answer for numbers from 1 up to highest and count each call in asked, so a
 * test can tell a cached answer from a fresh one. The fixture empties the cache around each test,
 * because cache and procedures outlive a single test.
 */
#include "objmgr/kx_cache.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "objmgr/types_procs.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

int asked = 0;
int32_t highest = 0;  // the procedures know 1 to this as "lcl|n1" ...

// Returning OMRET_OK without output means that the number is not known here; OMRET_DONE goes with
// an identifier that is handed over to the caller.
int16_t id_of_number(ObjMgrProcControl* control) {
  ++asked;
  const int32_t number = static_cast<SeqId*>(control->input_data)->data.int_value;
  if (number > highest) return OMRET_OK;
  control->output_data = parse_id(("lcl|n" + std::to_string(number)).c_str()).release();
  return OMRET_DONE;
}

int16_t number_of_id(ObjMgrProcControl* control) {
  ++asked;
  const std::string text = seqid_text(static_cast<SeqId*>(control->input_data), 1);
  // The digits start behind the five characters of the prefix. Other identifiers become 0, which
  // the range check turns away.
  const int32_t number = text.starts_with("lcl|n") ? std::atoi(text.c_str() + 5) : 0;
  if (number < 1 || number > highest) return OMRET_OK;
  control->output_data = parse_id(("kx|" + text.substr(5)).c_str()).release();
  return OMRET_DONE;
}

class KxNumbers : public testing::Test {
 protected:
  void SetUp() override {
    ObjMgrProcLoad(OMPROC_FETCH, "IdOfNumber", "", OBJ_SEQID, SEQID_KX, OBJ_SEQID, 0, nullptr,
                   id_of_number, 0);
    ObjMgrProcLoad(OMPROC_FETCH, "NumberOfId", "", OBJ_SEQID, 0, OBJ_SEQID, SEQID_KX, nullptr,
                   number_of_id, 0);
    FreeSeqIdKxCache();
    asked = 0;
    highest = 100'000;
  }
  void TearDown() override {
    // The procedures stay registered, but with a limit of 0 they know no number, so later tests
    // get no answers from them.
    highest = 0;
    FreeSeqIdKxCache();
  }
  static std::string name_of(int32_t number) {
    const OwnedId id(GetSeqIdForKX(number));
    return id ? seqid_text(id.get(), 1) : "";
  }
};

TEST_F(KxNumbers, AProcedureIsAskedOnce) {
  EXPECT_EQ(name_of(7), "lcl|n7");
  EXPECT_EQ(name_of(7), "lcl|n7");
  // The answer to the first question serves the opposite direction too, so asked stays at 1.
  EXPECT_EQ(GetKXForSeqId(parse_id("lcl|n7").get()), 7);
  EXPECT_EQ(asked, 1);
  EXPECT_EQ(GetKXForSeqId(parse_id("lcl|n8").get()), 8);
  EXPECT_EQ(name_of(8), "lcl|n8");
  EXPECT_EQ(asked, 2);
  EXPECT_EQ(name_of(0), "");
  EXPECT_EQ(GetKXForSeqId(parse_id("kx|9").get()), 9);
  EXPECT_EQ(asked, 2) << "these need no procedure";
}

TEST_F(KxNumbers, WhatNobodyKnowsIsAskedAgainForAWhile) {
  highest = 3;
  EXPECT_EQ(name_of(1000), "");
  highest = 1000;
  EXPECT_EQ(name_of(1000), "lcl|n1000") << "a procedure knows it by now";
  EXPECT_EQ(name_of(2000), "");
  // Fifty other lookups after the miss, 2000 is still asked for again and found.
  for (int32_t number = 1; number <= 50; ++number) name_of(number);
  highest = 2000;
  EXPECT_EQ(name_of(2000), "lcl|n2000");
  EXPECT_EQ(name_of(3000), "");
  // These are 51 lookups, one more than before. Now the miss stands, although the procedure would
  // know 3000.
  for (int32_t number = 51; number <= 101; ++number) name_of(number);
  highest = 3000;
  EXPECT_EQ(name_of(3000), "");
}

TEST_F(KxNumbers, TheAnswersUsedLastAreKept) {
  for (int32_t number = 1; number <= 40'000; ++number) {
    name_of(number);
    // Number 1 is used again after every thousand others, so it never becomes the oldest answer,
    // while 2 is used once and has been dropped by the end.
    if (number % 1000 == 0) name_of(1);
  }
  asked = 0;
  EXPECT_EQ(name_of(1), "lcl|n1");
  EXPECT_EQ(name_of(39'999), "lcl|n39999");
  EXPECT_EQ(asked, 0);
  EXPECT_EQ(name_of(2), "lcl|n2");
  EXPECT_EQ(asked, 1);
}

TEST_F(KxNumbers, MemoryComesFirst) {
  // The sequence in memory bears both identifiers, so neither direction needs a procedure.
  const OwnedEntry entry = make_sequence("kx|55|lcl|in_memory", "ACGT");
  EXPECT_EQ(name_of(55), "lcl|in_memory");
  EXPECT_EQ(GetKXForSeqId(parse_id("lcl|in_memory").get()), 55);
  EXPECT_EQ(asked, 0);
}

}  // namespace
}  // namespace quorl
