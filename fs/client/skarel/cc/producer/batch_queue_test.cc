// The producer's parts that need no server: pool, batches, and which of them leave.

#include "fs/client/skarel/cc/producer/batch_queue.h"

#include <gtest/gtest.h>

#include <thread>

namespace kivo::fs {
namespace {

TEST(BufferPool, ServesWaitersInOrderAndNobodyBeforeThem) {
  EXPECT_EQ(BufferPool(int64_t{4} << 30).MaxPoolSz(), uint64_t{4} << 30);
  BufferPool pool(0);
  EXPECT_EQ(pool.ForceFlushThreshSz(), 7168u);
  BufferPoolClaim held[4], small, late;
  // A record of 3000 bytes claims 2072 here, so four hold 8288. Another 1953 would make 10,241,
  // and are refused.
  for (auto& claim : held) ASSERT_EQ(pool.GetClaimForRecord(3000, &claim, pool.kRefuse), 0);
  EXPECT_EQ(pool.BytesUsed(), 4 * 2072u);
  EXPECT_EQ(pool.GetClaimForRecord(1953, &small, pool.kRefuse), ENOMEM);

  for (const int outcome : {0, EINVAL}) {
    std::jthread waiter([&] {
      EXPECT_EQ(pool.GetClaimForRecord(2072, outcome == 0 ? &late : &held[0], pool.kWait), outcome);
    });
    while (!pool.HasWaiters()) std::this_thread::yield();
    // Even one byte is refused while a thread waits.
    EXPECT_EQ(pool.GetClaimForRecord(1, &small, pool.kRefuse), ENOMEM);
    // The release lets the waiter have its claim; in the second round Close ends the wait with
    // EINVAL. The jthread joins as the round ends, so its check is done by then.
    outcome == 0 ? pool.ReleaseClaim(&held[0]) : pool.Close();
  }
  // This makes 10,288 bytes, more than was refused above, and the pool is closed; kOverdraw gets
  // it all the same.
  EXPECT_EQ(pool.GetClaimForRecord(2000, &small, pool.kOverdraw), 0);
  EXPECT_EQ(pool.BytesUsed(), 4 * 2072u + 2000);
}

class BatchQueueTest : public testing::Test {
 protected:
  // Returns whether the last batch took it.
  bool Add(uint64_t bytes, int64_t time = -1) {
    // The batch keeps the link's address, which stays valid because a deque doesn't move its
    // elements when it grows at the end.
    NewRecord record{&links.emplace_back(), {}, time, bytes};
    EXPECT_EQ(pool.GetClaimForRecord(bytes, &record.claim, pool.kRefuse), 0);
    if (queue->AddToLastBatch(&record)) return true;
    queue->AddToNewBatch(&record);
    return false;
  }
  void AddFull(int batches) {
    while (batches-- > 0) Add(16'384);
  }
  // How many batches leave.
  size_t Take(bool force = false) {
    std::optional<BatchRun> run = queue->TakeRun(force);
    return run ? runs.emplace_back(std::move(*run)).batches.size() : 0;
  }

  BufferPool pool{32 << 20};
  std::deque<RecordCallbackCtx> links;
  std::optional<BatchQueue> queue{std::in_place, true, false};
  std::vector<BatchRun> runs;
};

TEST_F(BatchQueueTest, ABatchEndsByCountSizeOrTime) {
  // The first record finds no batch, and the 65th finds one that has 64.
  for (int i = 0; i < 65; ++i) EXPECT_EQ(Add(1), i % 64 != 0);
  // With the byte from the 65th record this makes 16,384, so the batch is full.
  EXPECT_TRUE(Add(16'382) && Add(1));
  EXPECT_FALSE(Add(1, 1000));
  EXPECT_TRUE(Add(1, 31'000));
  EXPECT_FALSE(Add(1, 31'001));
  EXPECT_FALSE(Add(1, INT64_MAX));
  // A negative time counts as none, which a batch with a time refuses.
  EXPECT_FALSE(Add(1, INT64_MIN));
  // In a row that has a time, a record without one would read as having that.
  EXPECT_TRUE(Add(1));
  EXPECT_FALSE(Add(1, 0));
  EXPECT_TRUE(Add(1, 30'000));
  EXPECT_FALSE(Add(1));
}

TEST_F(BatchQueueTest, FullBatchesLeaveWhenTheyFillAPutAndOthersWhenAsked) {
  AddFull(7);
  // One byte short of full, so just seven batches are ready: 114,688 bytes of the 131,072 for a
  // put.
  Add(16'383);
  EXPECT_EQ(Take(), 0u);
  Add(1);
  AddFull(2);
  Add(1);
  EXPECT_EQ(Take(), 8u);
  EXPECT_EQ(Take(), 0u);
  // Batches 9 and 10. The open 11th would be the third, and stays.
  EXPECT_EQ(Take(true), 2u);
  const int64_t mark = queue->RaiseMark();
  EXPECT_EQ(Take(), 1u);
  Add(1);
  EXPECT_EQ(Take(), 0u);
  // The runs begin at batches 1, 9 and 11, so a mark of 11 needs all three, in whatever order they
  // end.
  for (const int run : {2, 0, 1}) {
    EXPECT_FALSE(queue->IsDoneUpTo(mark));
    queue->RunDone(runs[run]);
  }
  EXPECT_TRUE(queue->IsDoneUpTo(mark));
  EXPECT_EQ(queue->totalSize(), 1u);

  queue.emplace(false, false);
  AddFull(16);
  EXPECT_EQ(Take(), 8u);
  EXPECT_EQ(Take(true), 0u);
  queue->RunDone(runs.back());
  EXPECT_EQ(Take(), 8u);
}

TEST_F(BatchQueueTest, NumberedBatchesStayWithinTheWindow) {
  queue.emplace(true, true);
  AddFull(2);
  EXPECT_EQ(Take(true), 1u);
  queue->FailWaitingBatches(EACCES);
  queue->RunDone(runs.back());
  AddFull(3);
  // Batch 2, which was waiting at the failure. Batches 3 to 5 came later and are not in its run.
  EXPECT_EQ(Take(), 1u);
  EXPECT_EQ(runs.back().err, EACCES);
  queue->RunDone(runs.back());

  runs.clear();
  EXPECT_EQ(Take(true), 1u);
  queue->SetProducerId(7, 5);
  EXPECT_EQ(Take(true), 0u);
  queue->RunDone(runs[0]);
  EXPECT_EQ(Take(true), 2u);
  AddFull(9);
  // Rows 1 and 2 are on their way, so the window of 5 has room for 3, 4 and 5.
  EXPECT_EQ(Take(true), 3u);
  EXPECT_EQ(std::tie(runs[2].producerId, runs[2].firstSeqNum, runs[2].err), std::tuple(7, 3, 0));
  queue->RunDone(runs[2]);
  // Row 1 is still unanswered, and 1 + 5 - 6 leaves no room, though rows 3 to 5 are done.
  EXPECT_EQ(Take(true), 0u);
  queue->RunDone(runs[1]);
  EXPECT_EQ(Take(true), 5u);
}

}  // namespace
}  // namespace kivo::fs
