/*
 * Exercises the object manager's registry: how records get entity numbers, join into trees, are
 * locked, and go away again. Procedures and user data are covered too, with listeners that write
 * what they hear into a shared list. The registry is global and outlives each test, so the tests
 * compare with numbers they were given, and the one that uses up all numbers gives them back.
 */
#include "objmgr/registry.h"

#include <gtest/gtest.h>

#include <vector>

#include "objects/alignment.h"
#include "objmgr/entity_ids.h"
#include "objmgr/selection.h"
#include "objmgr/types_procs.h"
#include "objmgr/user_data.h"
#include "runtime/errors/error_post.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

class Registry : public testing::Test {
 protected:
  void SetUp() override {
    SeqEntryLoad();
    // Several tests provoke errors on purpose, and the high level keeps their messages quiet.
    ErrSetMessageLevel(SEV_MAX);
  }
};

TEST_F(Registry, ParentsLeadToTheTopOfTheTree) {
  OwnedEntry member = make_sequence("lcl|a", "ACGT");
  Bioseq* sequence = sequence_of(member);
  BioseqSet* set = BioseqSetNew();
  // The set takes over the member, while the plain pointer to the sequence stays good for as long
  // as the tree lives.
  set->seq_set = member.release();
  OwnedEntry top(SeqEntryNew());
  top->choice = ENTRY_SET;
  top->data.pointer_value = set;
  // Asking for a number registers the sequence as an entity of its own, which the connection below
  // has to undo.
  const uint16_t own = ObjMgrGetEntityIDForPointer(sequence);
  EXPECT_NE(own, 0);

  // This ties the set to the entry that wraps it, so that the entity can later be found by that
  // entry as well.
  SeqMgrSeqEntry(OBJ_BIOSEQSET, set, top.get());
  EXPECT_TRUE(ObjMgrConnect(OBJ_BIOSEQ, sequence, OBJ_BIOSEQSET, set));
  EXPECT_EQ(ObjMgrGetData(own), nullptr) << "a part is no entity of its own";
  EXPECT_TRUE(ObjMgrIsChild(set, sequence));
  EXPECT_FALSE(ObjMgrIsChild(sequence, set));
  const uint16_t entity = ObjMgrGetEntityIDForPointer(sequence);
  EXPECT_EQ(entity, ObjMgrGetEntityIDForChoice(top.get()));
  EXPECT_EQ(ObjMgrGetChoiceForEntityID(entity), top.get());
  EXPECT_EQ(ObjMgrFindByData(ObjMgrGet(), top.get()), ObjMgrGetData(entity));

  EXPECT_EQ(ObjMgrLock(OBJ_BIOSEQ, sequence, true), 1);
  EXPECT_EQ(ObjMgrGetData(entity)->lockcnt, 1) << "locks count for the whole tree";
  // The lock was set through the sequence and is released through the set, because both lead to
  // the same count at the top. One release too many returns -1.
  EXPECT_EQ(ObjMgrLock(OBJ_BIOSEQSET, set, false), 0);
  EXPECT_EQ(ObjMgrLock(OBJ_BIOSEQSET, set, false), -1);

  // Freeing the top entry also takes the entity out of the registry, so nothing is left to delete
  // for the sequence.
  top.reset();
  EXPECT_EQ(ObjMgrGetData(entity), nullptr);
  EXPECT_FALSE(ObjMgrDelete(OBJ_BIOSEQ, sequence));
}

TEST_F(Registry, TheLowestFreeEntityNumberComesNext) {
  std::vector<uint16_t> numbers;
  for (int i = 0; i < 3; ++i) numbers.push_back(ObjMgrNextAvailEntityID(nullptr));
  ObjMgrRecycleEntityID(numbers[1], nullptr);
  // Giving a number back twice must not put it on offer twice. If the numbers were 1, 2 and 3, the
  // next ones are 2 and then 4.
  ObjMgrRecycleEntityID(numbers[1], nullptr);
  EXPECT_EQ(ObjMgrNextAvailEntityID(nullptr), numbers[1]);
  EXPECT_EQ(ObjMgrNextAvailEntityID(nullptr), numbers[2] + 1);

  const int32_t assigned = ObjMgrCountAssignedEntityIDs();
  // A number can be claimed ahead of its turn. Continuing the example, 6 is taken by hand, so the
  // next ones are 5 and 7.
  ObjMgrRemoveEntityIDFromRecycle(uint16_t(numbers[2] + 3), nullptr);
  EXPECT_EQ(ObjMgrCountAssignedEntityIDs(), assigned + 1);
  EXPECT_EQ(ObjMgrNextAvailEntityID(nullptr), numbers[2] + 2);
  EXPECT_EQ(ObjMgrNextAvailEntityID(nullptr), numbers[2] + 4);
  // The three numbers handed out or claimed since the count was taken go back, which brings it to
  // its old value.
  for (int i = 2; i <= 4; ++i) ObjMgrRecycleEntityID(uint16_t(numbers[2] + i), nullptr);
  EXPECT_EQ(ObjMgrCountAssignedEntityIDs(), assigned);

  std::vector<uint16_t> rest;
  while (const uint16_t next = ObjMgrNextAvailEntityID(nullptr)) rest.push_back(next);
  // Numbers have 16 bits, so 65535 is the last one, and 0 then says that none is left.
  EXPECT_EQ(rest.back(), 65535);
  // The numbers are shared by the whole process, so later tests depend on getting them back.
  for (uint16_t number : rest) ObjMgrRecycleEntityID(number, nullptr);
  for (uint16_t number : numbers) ObjMgrRecycleEntityID(number, nullptr);
  ObjMgrRecycleEntityID(uint16_t(numbers[2] + 1), nullptr);
}

TEST_F(Registry, OnlyKnownTypesAreRegisteredByHand) {
  SeqAlign* alignment = SeqAlignNew();
  const uint16_t entity = ObjMgrRegister(OBJ_SEQALIGN, alignment);
  EXPECT_NE(entity, 0);
  // Registering the same record twice gives the same number.
  EXPECT_EQ(ObjMgrRegister(OBJ_SEQALIGN, alignment), entity);
  char other;
  EXPECT_EQ(ObjMgrRegister(OBJ_FASTA, &other), 0);
  EXPECT_EQ(ObjMgrTypeLoad(OBJ_MAX, "x", "x", "x", nullptr, nullptr, nullptr, nullptr, nullptr,
                           nullptr, nullptr),
            0);
  ObjMgrFreeByEntityID(entity);
  EXPECT_EQ(ObjMgrGetData(entity), nullptr);
}

int16_t done(ObjMgrProcControl*) { return OMRET_DONE; }

TEST_F(Registry, ProceduresRunByPriorityThenInOrderOfRegistration) {
  auto load = [](const char* name, int16_t priority) {
    return ObjMgrProcLoad(OMPROC_FILTER, name, name, OBJ_SEQFEAT, 0, OBJ_SEQFEAT, 0, nullptr, done,
                          priority);
  };
  const uint16_t first = load("first", 0), second = load("second", 0);
  const uint16_t low = load("low", 5), low_too = load("low too", 5), low_three = load("low 3", 5);
  // Loading a known name again keeps its procedure number but takes the new priority, which moves
  // it from the front to the end.
  EXPECT_EQ(load("first", 100), first);
  std::vector<uint16_t> order;
  const ObjMgrProc* proc = nullptr;
  // Null starts the search, and passing the last find continues behind it.
  while ((proc = ObjMgrProcFindNext(nullptr, OMPROC_FILTER, 0, 0, proc))) {
    order.push_back(proc->procid);
  }
  // Lower priorities come first: 0, then the three with 5 in the order in which they were loaded,
  // then 100.
  EXPECT_EQ(order, (std::vector<uint16_t>{second, low, low_too, low_three, first}));
  load("off", INT16_MAX);
  EXPECT_EQ(ObjMgrProcFindNext(nullptr, OMPROC_FILTER, 0, 0, nullptr)->procid, second);
}

std::vector<uint16_t> heard;
int16_t listen(const ObjMgrMessage* message) {
  // Message and user key are packed into one number, so 304 is message 3 heard by the listener
  // with key 4.
  heard.push_back(uint16_t(message->message * 100 + message->listener->userkey));
  // A listener may use the manager, and may remove others.
  if (message->listener->userkey == 1) ObjMgrFreeUserData(message->entityID, 0, 0, 2);
  // This answer asks the manager to remove the listener that gives it.
  return message->listener->userkey == 3 ? OMRET_DELETE : OMRET_OK;
}

TEST_F(Registry, ListenersHearOfTheirEntityUntilTheyAreRemoved) {
  // The variable is static because the free function is a plain function pointer and its lambda
  // can't capture.
  static int freed;
  freed = 0;
  OwnedEntry entry = make_sequence("lcl|a", "ACGT");
  const uint16_t entity = ObjMgrGetEntityIDForChoice(entry.get());
  for (uint16_t key = 1; key <= 4; ++key) {
    ObjMgrUserData* data = ObjMgrAddUserData(entity, 7, OMPROC_VIEW, key);
    data->messagefunc = listen;
    data->freefunc = [](void*) -> void* { return ++freed, nullptr; };
  }
  heard.clear();
  EXPECT_TRUE(ObjMgrSendMsg(OMMSG_UPDATE, entity, 1, OBJ_BIOSEQ));
  // Listener 1 removes 2 before its turn, so 302 is missing. Listener 3 still hears the message
  // and is removed for its answer. That makes two freed.
  EXPECT_EQ(heard, (std::vector<uint16_t>{301, 303, 304}));
  EXPECT_EQ(freed, 2);
  heard.clear();
  // The message names procedure 8, but the listeners were all added for 7.
  EXPECT_TRUE(ObjMgrSendProcMsg(OMMSG_UPDATE, entity, 1, OBJ_BIOSEQ, 0, 8, nullptr));
  EXPECT_TRUE(heard.empty()) << "meant for another procedure";
  entry.reset();
  // The end of the entity is a message too, and the two listeners left hear it before their data
  // is freed.
  EXPECT_EQ(heard, (std::vector<uint16_t>{101, 104}));
  EXPECT_EQ(freed, 4);
  EXPECT_FALSE(ObjMgrSendMsg(OMMSG_UPDATE, entity, 1, OBJ_BIOSEQ));
}

TEST_F(Registry, AnEntityCanGoWithItsLastListener) {
  // The entry is released because the manager is to free it, along with the entity, after the last
  // listener.
  SeqEntry* entry = make_sequence("lcl|a", "ACGT").release();
  const uint16_t entity = ObjMgrGetEntityIDForChoice(entry);
  ObjMgrSetOptions(OMOPT_FREE_IF_NO_LISTENER, entity);
  ObjMgrAddUserData(entity, 7, OMPROC_VIEW, 1)->messagefunc = listen;
  ObjMgrAddUserData(entity, 8, OMPROC_VIEW, 1);
  EXPECT_TRUE(ObjMgrFreeUserData(entity, 8, 0, 0));
  // Procedure 7 still has its data here, so the entity stays.
  EXPECT_NE(ObjMgrGetData(entity), nullptr);
  EXPECT_TRUE(ObjMgrFreeUserData(entity, 7, 0, 0));
  EXPECT_EQ(ObjMgrGetData(entity), nullptr);
}

TEST_F(Registry, AResetForgetsTheRecordsButFreesNone) {
  static int freed;
  freed = 0;
  OwnedEntry entry = make_sequence("lcl|a", "ACGT");
  const uint16_t entity = ObjMgrGetEntityIDForChoice(entry.get());
  ObjMgrAddUserData(entity, 7, OMPROC_VIEW, 1)->freefunc = [](void*) -> void* {
    return ++freed, nullptr;
  };
  ObjMgrSelect(entity, 1, OBJ_BIOSEQ, REGION_NONE, nullptr);
  ObjMgrLock(OBJ_BIOSEQ, sequence_of(entry), true);
  ObjMgrResetAll();
  // User data belongs to the manager, so its free function runs during the reset, whereas the
  // sequence belongs to the test and can still be read below.
  EXPECT_EQ(freed, 1);
  EXPECT_EQ(ObjMgrGetData(entity), nullptr);
  EXPECT_EQ(ObjMgrGetSelected(), nullptr);
  EXPECT_EQ(BioseqFindCore(sequence_of(entry)->id), nullptr);
  EXPECT_EQ(sequence_of(entry)->length, 4);
  EXPECT_EQ(ObjMgrRegister(OBJ_BIOSEQ, sequence_of(entry)), 1) << "the numbers begin anew";
  entry.reset();
  // The entry was registered again after the reset, so freeing it has to clear the new number 1.
  EXPECT_EQ(ObjMgrGetData(1), nullptr);
}

}  // namespace
}  // namespace quorl
