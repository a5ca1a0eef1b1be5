/*
 * Writes lists of HSPs into a stream and reads them back, checking their order, how they are
 * grouped and who owns them afterwards. The fixture has one current stream, which writing, reading
 * and the destructor use. Most tests open it with a collector, write, and then read; one puts a
 * queue in its place, with a reader in another thread. The last two fill one stream for each chunk
 * of a query and merge these into a combined stream.
 */
#include "search_core/hsp/hsp_stream.h"

#include <gtest/gtest.h>

#include <thread>

#include "search_core/engine/options.h"
#include "search_core/engine/query_split.h"
#include "search_core/hsp/hit_list.h"
#include "search_core/hsp/hsp_writers.h"
#include "tests/search_core/hsp/hsp_fixture.h"

namespace quorl {
namespace {

using testing::new_list;
using testing::scores;

class HspStreamTest : public ::testing::Test {
 protected:
  // Replaces the current stream without freeing the previous one, so a test that opens several has
  // to hold on to the others. The options are members because the stream is given their address.
  QuorlHSPStream* open(QuorlProgramNumber program, int32_t query_count, int32_t composition = 0) {
    hit_options.program = program;
    hit_options.hit_list_size = 10;
    ext_options.composition_mode = composition;
    QuorlHSPWriterInfo* info =
        QuorlHSPCollectorInfoNew(QuorlHSPCollectorParamsNew(&hit_options, composition, true));
    stream = QuorlHSPStreamNew(program, &ext_options, true, query_count,
                               QuorlHSPWriterNew(&info, nullptr));
    // The writer takes over the info and clears the pointer.
    EXPECT_EQ(info, nullptr);
    return stream;
  }
  // Gives the same e-value to all HSPs of the list. The cleared pointer shows that the stream now
  // owns it.
  void write(int32_t oid, const std::vector<testing::Box>& boxes, double evalue = 0) {
    Quorl_HSPList* list = new_list(oid, boxes);
    for (int32_t i = 0; i < list->hsp_count; ++i) list->hsps[i]->evalue = evalue;
    EXPECT_EQ(QuorlHSPStreamWrite(stream, &list), 0);
    EXPECT_EQ(list, nullptr);
  }
  // The ordinal ids and queries that reading gives.
  std::vector<std::pair<int32_t, int32_t>> read_all() {
    std::vector<std::pair<int32_t, int32_t>> read;
    // Ends at the first status other than success. The pairs hold the query first and then the
    // ordinal id, and the lists read are the caller's to free.
    for (Quorl_HSPList* list; QuorlHSPStreamRead(stream, &list) == kQuorlHSPStream_Success;) {
      read.emplace_back(list->query_index, list->oid);
      Quorl_HSPListFree(list);
    }
    return read;
  }
  // Frees only the stream that is current at the end; others must be gone by then.
  ~HspStreamTest() override { QuorlHSPStreamFree(stream); }

  QuorlHitSavingOptions hit_options{};
  QuorlExtensionOptions ext_options{};
  QuorlHSPStream* stream = nullptr;
};

using Read = std::vector<std::pair<int32_t, int32_t>>;

TEST_F(HspStreamTest, SubjectsComeBackInTheOrderOfTheDatabase) {
  open(kQuorlp, 2);
  write(7, {{9, 0, 1, 0, 1, 0}});
  // For this program the context is the query, so the one list splits into two: query 1 with 9 and
  // 7, query 0 with 8.
  write(3, {{9, 0, 1, 0, 1, 1}, {8, 0, 1, 0, 1, 0}, {7, 0, 1, 0, 1, 1}});
  write(5, {{9, 0, 1, 0, 1, 1}});
  QuorlHSPStreamResultBatch* batch = Quorl_HSPStreamResultBatchInit(2);
  // Takes all lists of the lowest ordinal id at once, one for each query. The single reads below
  // go on with subjects 5 and 7.
  ASSERT_EQ(QuorlHSPStreamBatchRead(stream, batch), 0);
  ASSERT_EQ(batch->count, 2);
  EXPECT_EQ(batch->lists[0]->oid, 3);
  EXPECT_EQ(batch->lists[0]->hsp_count + batch->lists[1]->hsp_count, 3);
  Quorl_HSPStreamResultBatchReset(batch);
  Quorl_HSPStreamResultBatchFree(batch);
  EXPECT_EQ(read_all(), (Read{{1, 5}, {0, 7}}));

  Quorl_HSPList* late = new_list(1, {});
  // Once reading has begun the stream accepts nothing more, and a refused list stays with the
  // caller.
  EXPECT_EQ(QuorlHSPStreamWrite(stream, &late), -1);
  ASSERT_NE(late, nullptr);
  Quorl_HSPListFree(late);
}

TEST_F(HspStreamTest, WithCompositionAdjustmentTheBestSubjectsComeFirst) {
  open(kQuorlp, 3, 2);
  write(7, {{50, 0, 1, 0, 1, 1}}, 1e-5);
  write(8, {{90, 0, 1, 0, 1, 1}}, 1e-20);
  write(9, {{60, 0, 1, 0, 1, 1}}, 1e-9);
  write(4, {{60, 0, 1, 0, 1, 2}}, 1e-9);
  // Query by query, with the lowest e-value first: 1e-20, 1e-9, 1e-5. In database order subject 4
  // would have led.
  EXPECT_EQ(read_all(), (Read{{1, 8}, {1, 9}, {1, 7}, {2, 4}}));
}

TEST_F(HspStreamTest, ProfileHitsAreGroupedByProfile) {
  open(kQdomain, 2);
  // Here the context tells the profile and query_index the query. Reading turns this around: there
  // is one list for each profile, whose number becomes the ordinal id, and the contexts go back to
  // 0.
  Quorl_HSPList* list = new_list(0, {{9, 0, 1, 0, 1, 4}, {8, 0, 1, 0, 1, 1}, {7, 0, 1, 0, 1, 4}});
  list->query_index = 1;
  QuorlHSPStreamWrite(stream, &list);
  ASSERT_EQ(QuorlHSPStreamRead(stream, &list), 0);
  EXPECT_EQ(list->oid, 1);
  EXPECT_EQ(list->query_index, 1);
  Quorl_HSPListFree(list);
  ASSERT_EQ(QuorlHSPStreamRead(stream, &list), 0);
  EXPECT_EQ(list->oid, 4);
  EXPECT_EQ(scores(list), (std::vector<int32_t>{9, 7}));
  EXPECT_EQ(list->hsps[0]->context, 0);
  Quorl_HSPListFree(list);
}

TEST_F(HspStreamTest, PipesRunOnceAtTheEndOfTheirStage) {
  open(kQuorlp, 1);
  // Static, as the functions of a pipe are plain pointers and their lambdas cannot capture
  // anything. Being static, the counters also need to be set back at the start.
  static int runs[2];
  runs[0] = runs[1] = 0;
  static int freed;
  freed = 0;
  const auto pipe = [](int which) {
    return new QuorlHSPPipe{
        &runs[which], [](void* count, Quorl_HSPResults*) { return ++*static_cast<int*>(count); },
        [](QuorlHSPPipe* done) -> QuorlHSPPipe* {
          ++freed;
          delete done;
          return nullptr;
        },
        nullptr};
  };
  QuorlHSPStreamRegisterPipe(stream, pipe(0), kPrelimSearchStage);
  QuorlHSPStreamRegisterPipe(stream, pipe(1), kTracebackStage);
  QuorlHSPPipe* stray = pipe(0);
  // There is no stage 3. The refused pipe remains the caller's, who has to free it.
  EXPECT_EQ(QuorlHSPStreamRegisterPipe(stream, stray, 3), -1);
  stray->free(stray);
  QuorlHSPStreamClose(stream);
  // Closing again must not run the pipe a second time.
  QuorlHSPStreamClose(stream);
  EXPECT_EQ(runs[0], 1);
  EXPECT_EQ(runs[1], 0);
  Quorl_HSPResults* results = Quorl_HSPResultsNew(1);
  QuorlHSPStreamTBackClose(stream, results);
  QuorlHSPStreamTBackClose(stream, results);
  EXPECT_EQ(runs[1], 1);
  // The two registered pipes and the stray one: the stream has released its own by now, before it
  // is freed itself.
  EXPECT_EQ(freed, 3);
  Quorl_HSPResultsFree(results);
}

TEST_F(HspStreamTest, TheQueuePassesListsToAnotherThread) {
  QuorlHSPWriterInfo* info = QuorlHSPQueueInfoNew(QuorlHSPQueueParamsNew());
  stream = QuorlHSPStreamNew(kQuorln, &ext_options, false, 1, QuorlHSPWriterNew(&info, nullptr));
  int64_t sum = 0;
  // The data pointer is fetched before the thread starts, so the thread itself never touches the
  // fixture's stream.
  std::thread reader([&, data = QuorlHSPStreamGetWriter(stream)->data] {
    for (Quorl_HSPList* list; QuorlHSPQueueRead(data, &list) == 0;) {
      // Reading 0, 1, 2 gives 5, while 0, 2, 1 would give 7. After 30 lists the sum is near 5e13,
      // which needs the 64 bits.
      sum = sum * 3 + list->oid;  // the order counts
      Quorl_HSPListFree(list);
    }
  });
  int64_t expected = 0;
  for (int32_t oid = 0; oid < 30; ++oid) {
    write(oid, {{1, 0, 1, 0, 1}});
    // An empty list is accepted but must not reach the reader, where its 99 would change the sum.
    write(99, {});
    expected = expected * 3 + oid;
  }
  // Closing is what ends the reader's loop. Only after the join may sum be read here without a
  // lock.
  QuorlHSPStreamClose(stream);
  reader.join();
  EXPECT_EQ(sum, expected);
}

// A query of 1,000 letters was searched in two chunks that overlap from 500 to 600.
TEST_F(HspStreamTest, ChunksOfASplitQueryComeTogether) {
  SplitQueryBlk* split = SplitQueryBlkNew(2);
  SplitQueryBlk_SetChunkOverlapSize(split, 100);
  for (uint32_t chunk = 0; chunk < 2; ++chunk) {
    SplitQueryBlk_AddQueryToChunk(split, 0, chunk);
    SplitQueryBlk_AddContextToChunk(split, 0, chunk);
    SplitQueryBlk_AddContextOffsetToChunk(split, 500 * chunk, chunk);
  }
  QuorlHSPStream* combined = open(kQuorlp, 1);
  for (uint32_t chunk = 0; chunk < 2; ++chunk) {
    // Makes the part the current stream, so the writes below go there and not into combined.
    QuorlHSPStream* part = open(kQuorlp, 1);
    if (chunk == 0) {
      write(1, {{70, 10, 60, 0, 50}});
      // This one runs up to the end of the chunk at 600. In chunk 1 its continuation starts at 0 +
      // 500, and both lie on the diagonal 50 - 450 = 100 - 500 = -400, so they join.
      write(3, {{80, 450, 600, 50, 200}});
      write(9, {{60, 20, 70, 0, 50}});
    } else {
      write(3, {{90, 0, 200, 100, 300}});
      write(4, {{40, 300, 350, 0, 50}});
    }
    EXPECT_EQ(QuorlHSPStreamMerge(split, chunk, part, combined), 0);
    QuorlHSPStreamFree(part);
  }
  // Makes the merged stream current again for read_all and for the destructor, as the parts are
  // already freed.
  stream = combined;
  Quorl_HSPList* list;
  ASSERT_EQ(QuorlHSPStreamRead(stream, &list), 0);
  EXPECT_EQ(list->oid, 1);
  Quorl_HSPListFree(list);
  ASSERT_EQ(QuorlHSPStreamRead(stream, &list), 0);
  ASSERT_EQ(scores(list), (std::vector<int32_t>{90}));
  EXPECT_EQ(list->hsps[0]->query.offset, 450);
  // The end of 200 in chunk 1 plus its offset of 500.
  EXPECT_EQ(list->hsps[0]->query.end, 700);
  Quorl_HSPListFree(list);
  ASSERT_EQ(QuorlHSPStreamRead(stream, &list), 0);
  // Alone in its chunk, this HSP is only moved: 300 + 500.
  EXPECT_EQ(list->hsps[0]->query.offset, 800);
  Quorl_HSPListFree(list);
  EXPECT_EQ(read_all(), (Read{{0, 9}}));
  SplitQueryBlkFree(split);
}

// On the minus strand the later chunk of a query comes first.
TEST_F(HspStreamTest, ChunksComeTogetherOnTheMinusStrandToo) {
  SplitQueryBlk* split = SplitQueryBlkNew(2);
  SplitQueryBlk_SetChunkOverlapSize(split, 100);
  // Chunk 0 covers bases 0 to 600, which are 400 to 1,000 counted from the other end. Chunk 1
  // covers 500 to 1,000, which are 0 to 500 there.
  constexpr uint32_t kOffsets[2][2] = {{0, 400}, {500, 0}};  // of both strands in 1,000 bases
  for (uint32_t chunk = 0; chunk < 2; ++chunk) {
    SplitQueryBlk_AddQueryToChunk(split, 0, chunk);
    for (int32_t strand = 0; strand < 2; ++strand) {
      SplitQueryBlk_AddContextToChunk(split, strand, chunk);
      SplitQueryBlk_AddContextOffsetToChunk(split, kOffsets[chunk][strand], chunk);
    }
  }
  QuorlHSPStream* combined = open(kQuorln, 1);
  for (uint32_t chunk = 0; chunk < 2; ++chunk) {
    QuorlHSPStream* part = open(kQuorln, 1);
    if (chunk == 0) {
      // With the offset of 400 this is 400 to 700 of the minus strand. The HSP of chunk 1 stays at
      // 300 to 500 and lies on the same diagonal, -200, so together they span 300 to 700.
      write(3, {{80, 0, 300, 200, 500, 1}});
    } else {
      write(3, {{90, 300, 500, 100, 300, 1}});
    }
    EXPECT_EQ(QuorlHSPStreamMerge(split, chunk, part, combined), 0);
    QuorlHSPStreamFree(part);
  }
  stream = combined;
  Quorl_HSPList* list;
  ASSERT_EQ(QuorlHSPStreamRead(stream, &list), 0);
  EXPECT_EQ(scores(list), (std::vector<int32_t>{90}));
  EXPECT_EQ(list->hsps[0]->query.offset, 300);
  EXPECT_EQ(list->hsps[0]->query.end, 700);
  Quorl_HSPListFree(list);
  SplitQueryBlkFree(split);
}

}  // namespace
}  // namespace quorl
