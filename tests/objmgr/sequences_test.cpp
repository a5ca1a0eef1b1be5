// Finding, fetching and locking sequences, and the cache of what was fetched.
#include <gtest/gtest.h>

#include <ctime>
#include <vector>

#include "objmgr/bioseq_lock.h"
#include "objmgr/entity_ids.h"
#include "objmgr/entries.h"
#include "objmgr/kx_cache.h"
#include "objmgr/load_cache.h"
#include "runtime/errors/error_post.h"
#include "seqaccess/gather/gather.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/records/bioseq_context.h"
#include "tests/objmgr/numbered_source.h"
#include "tests/seqaccess/submission.h"

namespace quorl {
namespace {

// Looks only among the sequences in memory. A record whose contents were ditched is returned as it
// is, while BioseqFind loads it again.
Bioseq* find(const char* id) { return BioseqFindCore(parse_id(id).get()); }

// Without a version the accession alone decides, and with one the version must agree. The prefixes
// vq, emb and dbj are taken as one, sp is not. Case doesn't matter, and a different name does no
// harm beside a matching accession.
TEST(SequenceIndex, FindsByAccessionWithAndWithoutVersionAndByName) {
  const OwnedEntry entry = make_sequence("vq|X00001.2|NAME", "ACGT");
  Bioseq* sequence = sequence_of(entry);
  for (const char* id :
       {"vq|X00001.2|", "vq|x00001|", "vq||NAME", "emb|X00001.2|OTHER", "dbj|X00001|"}) {
    // Otherwise the answer to one spelling could come from the search before it.
    ClearBioseqFindCache();
    EXPECT_EQ(find(id), sequence) << id;
  }
  ClearBioseqFindCache();
  EXPECT_EQ(find("vq|X00001.3|"), nullptr);
  EXPECT_EQ(find("sp|X00001.2|"), nullptr);
}

TEST(SequenceIndex, TellsIdentifiersOfAnyLengthApart) {
  // The two identifiers differ only in their last character, behind 150 equal ones, so a key cut
  // short would mix them up.
  const std::string common(150, 'x');
  const OwnedEntry one = make_sequence(("lcl|" + common + "1").c_str(), "A");
  const OwnedEntry other = make_sequence(("lcl|" + common + "2").c_str(), "C");
  ClearBioseqFindCache();
  EXPECT_EQ(find(("lcl|" + common + "2").c_str()), sequence_of(other));
  EXPECT_EQ(find(("lcl|" + common + "1").c_str()), sequence_of(one));
  EXPECT_EQ(find(("lcl|" + common).c_str()), nullptr);
}

TEST(SequenceIndex, IdentifiersMayComeLaterAndChange) {
  OwnedEntry entry(SeqEntryNew());
  entry->choice = ENTRY_SEQ;
  Bioseq* sequence = BioseqNew();
  entry->data.pointer_value = sequence;
  EXPECT_EQ(find("lcl|late"), nullptr);
  // The sequence was made without an identifier and nobody tells the index of this one. The next
  // search has to notice it by itself.
  sequence->id = parse_id("lcl|late").release();
  EXPECT_EQ(find("lcl|late"), sequence);

  SeqIdSetFree(sequence->id);
  sequence->id = parse_id("lcl|new").release();
  // A change of an identifier that is already indexed is different: the index must be told, after
  // the new one is in place, or the old one would go on leading here.
  SeqMgrReplaceInBioseqIndex(sequence);
  EXPECT_EQ(find("lcl|late"), nullptr);
  EXPECT_EQ(find("lcl|new"), sequence);
  SeqMgrDeleteFromBioseqIndex(sequence);
  EXPECT_EQ(find("lcl|new"), nullptr);
  SeqMgrAddToBioseqIndex(sequence);
  EXPECT_EQ(find("lcl|new"), sequence);
  SeqMgrClearBioseqIndex();
  EXPECT_EQ(find("lcl|new"), nullptr);
  // Clearing the index leaves the sequence itself alone, so it can be added again.
  SeqMgrAddToBioseqIndex(sequence);
  EXPECT_EQ(find("lcl|new"), sequence);
}

TEST(SequenceIndex, AScopeLimitsTheSearchesOfItsThreadWhileItsEntryLives) {
  const OwnedEntry first = make_sequence("lcl|twice", "A");
  OwnedEntry second = make_sequence("lcl|twice", "C");
  const OwnedEntry outside = make_sequence("lcl|outside", "G");
  EXPECT_EQ(find("lcl|twice"), sequence_of(first));
  // The call returns the scope that was set before, here none.
  EXPECT_EQ(SeqEntrySetScope(second.get()), nullptr);
  EXPECT_EQ(find("lcl|twice"), sequence_of(second));
  EXPECT_EQ(find("lcl|outside"), nullptr);
  // The scope limits only searches. Locking by identifier reaches a sequence outside it.
  EXPECT_EQ(BioseqLockById(parse_id("lcl|outside").get()), sequence_of(outside));
  BioseqUnlock(sequence_of(outside));
  EXPECT_EQ(SeqEntryGetScope(), second.get());
  // The scope ends with its entry, so searches find the first of the two again.
  second.reset();
  EXPECT_EQ(SeqEntryGetScope(), nullptr);
  EXPECT_EQ(find("lcl|twice"), sequence_of(first));
}

TEST(SequenceIndex, ASubmissionIsAScopeToo) {
  const auto submitted = [](OwnedEntry entry) { return submission_of({entry.release()}); };
  OwnedEntry first = make_sequence("lcl|twice", "A"), second = make_sequence("lcl|twice", "C");
  // The entries move into submissions below, so plain pointers to the sequences are kept for
  // comparison.
  const Bioseq *one = sequence_of(first), *other = sequence_of(second);
  const OwnedSubmission earlier = submitted(std::move(first)), later = submitted(std::move(second));
  const EntityScope own(other);
  {
    // A null scope lifts the limit for this block only; the one set by own is back after it.
    const SearchScope everywhere(nullptr);
    EXPECT_EQ(BioseqFindSpecial(parse_id("lcl|twice").get()), one);
  }
  EXPECT_EQ(find("lcl|twice"), other);
  // Entity number 0 means no entity, and leaves the scope as it was.
  const EntityScope none(uint16_t{0});
  EXPECT_EQ(find("lcl|twice"), other) << "the caller's stays";
}

TEST(SequenceIndex, KeysAreReversedCapitalsWithoutTheName) {
  char key[80];
  const OwnedId id = parse_id("emb|x00001.2|NAME");
  EXPECT_TRUE(MakeReversedSeqIdString(id.get(), key, sizeof key));
  // The identifier becomes VQ|X00001.2| and is then written backwards, so emb and vq share one
  // key.
  EXPECT_STREQ(key, "|2.10000X|QV");
  // The name is missing from the key, but the identifier itself must come out unchanged.
  EXPECT_STREQ(record_of<TextSeqId>(id.get())->name, "NAME");
  EXPECT_TRUE(MakeReversedSeqIdString(parse_id("kx|123").get(), key, sizeof key));
  // A number is reversed too, without any prefix.
  EXPECT_STREQ(key, "321");
}

TEST(SequenceIndex, KxNumbersLeadToTheOtherIdentifierAndBack) {
  const OwnedEntry entry = make_sequence("kx|77|vq|X00001.2|NAME", "ACGT");
  const OwnedId id(GetSeqIdForKX(77));
  // The sequence has two identifiers, and the one that isn't the number is returned, as a copy
  // that the caller owns.
  EXPECT_EQ(seqid_text(id.get(), 1), "vq|X00001.2|NAME");
  EXPECT_EQ(GetKXForSeqId(id.get()), 77);
  EXPECT_EQ(GetSeqIdForKX(78), nullptr);
  EXPECT_EQ(GetKXForSeqId(parse_id("lcl|none").get()), 0);
  // The number of this database is moved up by 2,000,000, so 42 becomes 2,000,042. A database that
  // isn't known gives 0.
  EXPECT_EQ(GetQuandorIDForSeqId(parse_id("gnl|FlyBase|42").get()), 2'000'042);
  EXPECT_EQ(GetQuandorIDForSeqId(parse_id("gnl|Other|42").get()), 0);
}

// Runs each test on records made by NumberedSource. Everything loaded is freed afterwards, even
// what a test left locked, and the count of notes must be back at 0, which shows that no user data
// was lost on the way.
class FetchedSequences : public testing::Test {
 protected:
  void SetUp() override {
    SeqEntryLoad();
    ErrSetMessageLevel(SEV_MAX);
    NumberedSource::enable(1000);
  }
  void TearDown() override {
    ObjMgrFreeCache(kAllLoaded);
    EXPECT_EQ(NumberedSource::notes, 0);
    EXPECT_EQ(find("lcl|1"), nullptr);
  }
  static Bioseq* lock(int32_t number) { return BioseqLockById(numbered_id(number).get()); }
  // The load state lies in the manager's record: TL_LOADED while the contents are there, TL_CACHED
  // once they are ditched and only the shell remains.
  static uint8_t state(Bioseq* sequence) { return SeqMgrGetOmdpForBioseq(sequence)->tempload; }
};

TEST_F(FetchedSequences, TheFiveUsedLastStayWhole) {
  // The vector starts with one null, so that the index equals the number of the record.
  std::vector<Bioseq*> loaded(1);
  for (int32_t number = 1; number <= 7; ++number) {
    loaded.push_back(lock(number));
    ASSERT_EQ(loaded.back()->length, number);
    if (number != 1) BioseqUnlock(loaded.back());
  }
  EXPECT_EQ(state(loaded[1]), TL_LOADED) << "locked";
  // Records 2 to 7 are unlocked, one more than the five that stay whole, so the one used longest
  // ago was ditched. Number 1 is locked and doesn't count.
  EXPECT_EQ(state(loaded[2]), TL_CACHED);
  EXPECT_EQ(state(loaded[3]), TL_LOADED);
  EXPECT_EQ(loaded[2]->seq_data, nullptr);
  EXPECT_EQ(find("lcl|2"), loaded[2]);
  BioseqUnlock(loaded[1]);
  // Now 1 joins the unlocked ones as the latest used, and 3 is the oldest of the six.
  EXPECT_EQ(state(loaded[3]), TL_CACHED);
  EXPECT_EQ(NumberedSource::calls, 7);

  const uint16_t entity = ObjMgrGetEntityIDForPointer(loaded[2]);
  Bioseq* again = BioseqFind(numbered_id(2).get());
  // The contents come back into the same structure under the same entity number, so pointers held
  // elsewhere remain good.
  EXPECT_EQ(again, loaded[2]) << "who points at a record may go on to do so";
  EXPECT_NE(again->seq_data, nullptr);
  EXPECT_EQ(ObjMgrGetEntityIDForPointer(again), entity);
  EXPECT_EQ(NumberedSource::reloads, 1);
  // Seven first loads and one reload made eight notes, so one of the two for record 2 has been
  // freed.
  EXPECT_EQ(NumberedSource::notes, 7);
  EXPECT_EQ(lock(2), again);
  EXPECT_TRUE(BioseqUnlockById(numbered_id(2).get()));
  // The lock taken by the call before is already gone, and one unlock too many is refused.
  EXPECT_FALSE(BioseqUnlock(again));
  EXPECT_TRUE(BioseqUnlock(BioseqLock(again)));
}

TEST_F(FetchedSequences, RecordsCanBeDitchedAndLoadedAgainOneByOne) {
  Bioseq* first = lock(1);
  Bioseq* second = lock(2);
  BioseqUnlock(second);
  // Only the second record is unlocked, so it is the one that loses its contents.
  EXPECT_TRUE(ObjMgrReapOne(nullptr));
  EXPECT_EQ(state(second), TL_CACHED);
  EXPECT_FALSE(ObjMgrReapOne(nullptr)) << "the other one is locked";
  ObjMgrData* record = SeqMgrGetOmdpForBioseq(second);
  // The flag says whether to lock the record as well. False brings the contents back and leaves
  // the count at 0; true raises it to 1.
  EXPECT_EQ(BioseqReload(record, false), record);
  EXPECT_NE(second->seq_data, nullptr);
  EXPECT_EQ(record->lockcnt, 0);
  EXPECT_EQ(BioseqReload(record, true)->lockcnt, 1);
  BioseqUnlock(second);
  BioseqUnlock(first);
  EXPECT_EQ(BioseqReload(nullptr, true), nullptr);
}

TEST_F(FetchedSequences, AHoldKeepsEverythingUntilItEnds) {
  ObjMgrSetHold();
  std::vector<Bioseq*> loaded;
  for (int32_t number = 1; number <= 20; ++number) BioseqUnlock(loaded.emplace_back(lock(number)));
  // During a hold even this call frees nothing, though it reports success.
  EXPECT_TRUE(ObjMgrFreeCache(kAllLoaded));
  EXPECT_EQ(state(loaded[0]), TL_LOADED);
  // The result is the number of holds still open. With none left the limit of five applies again,
  // and records 16 to 20 stay whole; index 14 is record 15.
  EXPECT_EQ(ObjMgrClearHold(), 0);
  EXPECT_EQ(state(loaded[14]), TL_CACHED);
  EXPECT_EQ(state(loaded[15]), TL_LOADED);
}

TEST_F(FetchedSequences, FreeingTheCacheSparesWhatIsLockedUnlessAllIsMeant) {
  Bioseq* locked = lock(1);
  for (int32_t number = 2; number <= 8; ++number) BioseqUnlock(lock(number));
  // Of the unlocked records 2 to 8, the last five are whole and 2 and 3 are ditched. This call
  // drops just the ditched ones.
  ObjMgrFreeCache(OBJ_SEQENTRY);
  EXPECT_EQ(find("lcl|2"), nullptr);
  EXPECT_NE(find("lcl|8"), nullptr);
  // Whole records go too, but not the locked one, which is left for the cleanup after the test.
  ObjMgrFreeCache(kAllUnlocked);
  EXPECT_EQ(find("lcl|8"), nullptr);
  EXPECT_EQ(find("lcl|1"), locked);
}

TEST_F(FetchedSequences, MemoryComesFirstThenTheProcedureRegisteredLast) {
  const OwnedEntry own = make_sequence("lcl|5", "ACGT");
  EXPECT_EQ(lock(5), sequence_of(own));
  BioseqUnlock(sequence_of(own));
  EXPECT_EQ(NumberedSource::calls, 0);
  // The source stops at 1000, so nobody can make this one.
  EXPECT_EQ(lock(1001), nullptr);
  EXPECT_EQ(BioseqLockById(parse_id("gnl|SeqLit|7").get()), nullptr);
  // With fetching off only memory is searched. The switch is global and must be turned on again
  // for later tests.
  SeqMgrSetFetchOnLock(false);
  EXPECT_EQ(lock(6), nullptr);
  SeqMgrSetFetchOnLock(true);

  static std::atomic<int> asked;
  asked = 0;
  ObjMgrProcLoad(
      OMPROC_FETCH, "Later", "Later", OBJ_SEQID, 0, OBJ_BIOSEQ, 0, nullptr,
      [](ObjMgrProcControl*) -> int16_t { return ++asked, OMRET_OK; }, 0);
  Bioseq* fetched = lock(6);
  // The procedure loaded last is asked first, and since it has no answer, the numbered source
  // comes next.
  EXPECT_EQ(asked, 1);
  EXPECT_EQ(NumberedSource::calls, 1);
  BioseqUnlock(fetched);
}

// Only what was loaded can be loaded again.
TEST_F(FetchedSequences, WhatAnotherFunctionHasAlreadyStaysWhole) {
  // The replacement function below can't capture, so the entries it hands out have to be static.
  static std::vector<OwnedEntry> own;
  for (int32_t number = 1; number <= 7; ++number) {
    own.push_back(make_sequence(("lcl|own" + std::to_string(number)).c_str(), "ACGT"));
  }
  SeqMgrSetBSFetchTop([](const SeqId* id, bool temporary) {
    const std::string text = seqid_text(id, SEQID_TEXT_FASTA_SHORT);
    // The digit at the end picks the entry, so "lcl|alias3" gives own[2]. Everything else goes to
    // the usual function.
    return text.starts_with("lcl|alias") ? sequence_of(own[size_t(text.back() - '1')])
                                         : BSFetchFunc(id, temporary);
  });
  // Seven records are used and unlocked, more than the five that may stay whole. Ditching one of
  // them would lose its contents for good.
  for (int32_t number = 1; number <= 7; ++number) {
    const OwnedId alias = parse_id(("lcl|alias" + std::to_string(number)).c_str());
    EXPECT_TRUE(BioseqUnlock(BioseqLockById(alias.get())));
  }
  Bioseq* loaded = lock(5);
  EXPECT_EQ(state(loaded), TL_LOADED);
  BioseqUnlock(loaded);
  // Put back before the entries are cleared, because the replacement points into them.
  SeqMgrSetBSFetchTop(BSFetchFunc);
  for (const OwnedEntry& entry : own) EXPECT_NE(sequence_of(entry)->seq_data, nullptr);
  own.clear();
}

TEST_F(FetchedSequences, AChangedSourceReplacesTheDitchedRecord) {
  // The sixth record pushes the first one out, which the test needs to be ditched.
  for (int32_t number = 1; number <= 6; ++number) BioseqUnlock(lock(number));
  Bioseq* old = find("lcl|1");
  ASSERT_EQ(state(old), TL_CACHED);
  old->length = 99;  // as if the source had held another sequence then
  Bioseq* changed = lock(1);
  ASSERT_NE(changed, nullptr);
  // The source now gives a sequence of length 1 where 99 is remembered. The old structure isn't
  // filled with something else; a new record takes its place in the index.
  EXPECT_NE(changed, old);
  EXPECT_EQ(changed->length, 1);
  EXPECT_EQ(find("lcl|1"), changed);
  BioseqUnlock(changed);
}

TEST_F(FetchedSequences, AGatherWalkLoadsADitchedRecordAgain) {
  for (int32_t number = 1; number <= 6; ++number) BioseqUnlock(lock(number));
  Bioseq* ditched = find("lcl|1");
  ASSERT_EQ(state(ditched), TL_CACHED);
  bool whole = false;
  EXPECT_TRUE(GatherEntity(
      ObjMgrGetEntityIDForPointer(ditched), &whole,
      [](GatherItemContext* context) {
        const auto* sequence = static_cast<Bioseq*>(context->this_item);
        // Stores whether the contents are there while the walk is at the sequence, and returns the
        // same value, so the walk goes on only if they are.
        return *static_cast<bool*>(context->user_data) = sequence->seq_data != nullptr;
      },
      nullptr));
  EXPECT_TRUE(whole);
  // The walk must leave no lock behind, or the record could never be ditched again.
  EXPECT_EQ(SeqMgrGetOmdpForBioseq(ditched)->lockcnt, 0);
}

TEST_F(FetchedSequences, ContextsLookOutwardFromTheSequence) {
  Bioseq* sequence = lock(3);
  BioseqContext* context = BioseqContextNew(sequence);
  EXPECT_EQ(BioseqContextGetTitle(context), nullptr);
  BioseqContextFree(context);
  EXPECT_EQ(SeqEntryFind(sequence->id), ObjMgrGetChoiceForData(sequence));
  BioseqUnlock(sequence);
  // Five more records are used after number 3, which is enough to ditch it.
  for (int32_t number = 4; number <= 8; ++number) BioseqUnlock(lock(number));
  EXPECT_EQ(BioseqContextNew(sequence), nullptr) << "its contents are gone";
}

// Twenty times as many records may cost twenty times as much, and more where they don't fit into
// the processor's cache, but not four hundred times.
TEST_F(FetchedSequences, TimeGrowsInProportion) {
  auto seconds = [](int32_t records) {
    const std::clock_t start = std::clock();  // of this process, whatever else the machine does
    std::vector<OwnedEntry> entries;
    // Indexing is held while the entries are made and let go before the first search, so the time
    // covers building the index in bulk.
    SeqMgrHoldIndexing(true);
    for (int32_t i = 0; i < records; ++i) {
      entries.push_back(make_sequence(("lcl|own" + std::to_string(i)).c_str(), "A"));
    }
    SeqMgrHoldIndexing(false);
    for (const OwnedEntry& entry : entries) {
      EXPECT_EQ(BioseqLockById(sequence_of(entry)->id), sequence_of(entry));
      BioseqUnlock(sequence_of(entry));
    }
    // The clock is read before the entries are freed, so freeing them isn't measured.
    return double(std::clock() - start) / CLOCKS_PER_SEC;
  };
  seconds(100'000);  // so that the memory is there
  // The smaller of two runs is taken, so that a chance delay in one of them doesn't loosen the
  // limit.
  const double few = std::min(seconds(5'000), seconds(5'000));
  // The factor 250 leaves ample room above the twentyfold that is due, yet stays well below the
  // four hundredfold of quadratic growth.
  EXPECT_LT(seconds(100'000), 250 * few);
}

}  // namespace
}  // namespace quorl
