// Many threads with the same records.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/load_cache.h"
#include "runtime/asn/stream.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "tests/objmgr/numbered_source.h"

namespace quorl {
namespace {

// Record n holds n bytes of sequence data, so a wrong record, or one whose data went away under a
// lock, shows in the size.
TEST(ObjectManagerThreads, LockReadAndUnlockWhileTheCacheIsFull) {
  constexpr int32_t kRecords = 40;
  constexpr int kRounds = 3000;
  SeqEntryLoad();
  ErrSetMessageLevel(SEV_MAX);
  NumberedSource::enable(kRecords);
  std::atomic<int> wrong = 0;
  auto work = [&](unsigned seed) {
    std::minstd_rand random(seed);
    for (int i = 0; i < kRounds; ++i) {
      // Gives 1 to 40: a draw of 79 leaves 39 and becomes 40.
      const auto number = int32_t(random() % kRecords + 1);
      const OwnedId id = numbered_id(number);
      Bioseq* sequence = BioseqLockById(id.get());
      const auto* residues = sequence ? static_cast<ByteStore*>(sequence->seq_data) : nullptr;
      if (!residues || residues->content.size() != size_t(number)) ++wrong;
      // What sequence access asks of records that it does not lock.
      if (SeqLocLen(
              Owned<SeqLoc, SeqLocFree>(whole_location(numbered_id(number % 7 + 1).get())).get()) !=
          number % 7 + 1) {
        ++wrong;
      }
      // Odd rounds unlock by pointer and even ones by id. Either has to undo this round's lock, or
      // lockcnt would not be back at 0 below.
      if (i % 2 ? !BioseqUnlock(sequence) : !BioseqUnlockById(id.get())) ++wrong;
    }
  };
  std::vector<std::thread> threads;
  for (unsigned seed = 1; seed <= 8; ++seed) threads.emplace_back(work, seed);
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);

  int whole = 0;
  for (int32_t number = 1; number <= kRecords; ++number) {
    Bioseq* sequence = BioseqFindCore(numbered_id(number).get());
    if (!sequence) continue;
    const ObjMgrData* record = SeqMgrGetOmdpForBioseq(sequence);
    EXPECT_EQ(record->lockcnt, 0) << number;
    whole += record->tempload == TL_LOADED;
  }
  EXPECT_EQ(whole, 5);
  EXPECT_LE(NumberedSource::notes, kRecords) << "no record is kept twice";
  ObjMgrFreeCache(kAllLoaded);
  EXPECT_EQ(NumberedSource::notes, 0);
}

TEST(ObjectManagerThreads, GetTheirRecordsWhileOthersEmptyTheCache) {
  constexpr int32_t kRecords = 3;
  constexpr int kRounds = 20000;
  SeqEntryLoad();
  ErrSetMessageLevel(SEV_MAX);
  NumberedSource::enable(kRecords);
  std::atomic<int> wrong = 0, at_work = 4;
  auto work = [&] {
    for (int i = 0; i < kRounds; ++i) {
      const OwnedId id = numbered_id(i % kRecords + 1);
      Bioseq* sequence = BioseqLockById(id.get());
      if (!sequence || sequence->length != i % kRecords + 1) ++wrong;
      BioseqUnlock(sequence);
      // No lock is held here, so the main thread may have freed the record since the unlock, and
      // the length must still come out right.
      if (sequence_length(id.get(), true) != i % kRecords + 1) ++wrong;
    }
    --at_work;
  };
  std::vector<std::thread> threads;
  // The count is read once, before the first thread starts, because a thread that is done lowers
  // at_work.
  for (int i = at_work; i > 0; --i) threads.emplace_back(work);
  while (at_work > 0) ObjMgrFreeCache(kAllUnlocked);
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
  ObjMgrFreeCache(kAllLoaded);
}

// Gives the text of a record line by line. Before each, another thread looks for a sequence in it.
struct WatchedText {
  std::string text;
  size_t given = 0;
  int looks = 0, found = 0;

  static int64_t read(void* data, void* buffer, size_t size) {
    auto& self = *static_cast<WatchedText*>(data);
    self.look();
    // The end is just behind the next newline, or the end of the text if there is none. "ab\ncd"
    // gives 3 bytes, then 2, then 0, which ends the input.
    const size_t end = std::min(self.text.find('\n', self.given), self.text.size() - 1) + 1;
    const size_t count = std::min(size, end - self.given);
    self.text.copy(static_cast<char*>(buffer), count, self.given);
    self.given += count;
    return int64_t(count);
  }
  void look() {
    // The join keeps the counters free of races. It also makes the reader wait, so a search that
    // waited for the reading to end would hang here.
    std::thread([this] {
      ++looks;
      found += BioseqFindCore(parse_id("lcl|first").get()) != nullptr;
    }).join();
  }
};

TEST(ObjectManagerThreads, SeeARecordOnlyWhenItIsWhole) {
  SeqEntryLoad();
  ErrSetMessageLevel(SEV_MAX);
  // The earlier level is kept and put back at the end for the tests that follow.
  const int16_t fatal_level = ErrSetFatalLevel(SEV_MAX);
  const std::string record =
      "Seq-entry ::= set { seq-set {\n"
      "seq { id { local str \"first\" } , inst { repr virtual , mol dna , length 9 } } ,\n"
      "set { seq-set {\n"
      "seq { id { local str \"second\" } , inst { repr virtual , mol dna , length 9 } } } } } ,\n"
      "annot {\n"
      "{ data ftable { { data comment NULL , location whole local str \"first\" } } } } }\n";
  for (const bool is_damaged : {false, true}) {
    // Cutting 9 characters takes the last newline and four closing braces, so both sequences are
    // complete but the set around them is not.
    WatchedText input{is_damaged ? record.substr(0, record.size() - 9) : record};
    AsnIo* in = AsnIoNew(kAsnText | kAsnInput, nullptr, &input, WatchedText::read, nullptr);
    // The entry lives until the end of this pass, so that the look after the reading can still
    // find its sequence.
    const OwnedEntry entry(SeqEntryAsnRead(in, nullptr));
    AsnIoFree(in, false);
    EXPECT_EQ(entry == nullptr, is_damaged);
    // The text has six lines, and each read gives at most one of them after one look.
    EXPECT_GE(input.looks, 6) << "the text is read as it comes";
    EXPECT_EQ(input.found, 0);
    input.look();
    EXPECT_EQ(input.found, is_damaged ? 0 : 1);
  }
  ErrSetFatalLevel(fatal_level);
}

}  // namespace
}  // namespace quorl
