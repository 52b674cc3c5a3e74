/*
 * Tests the limit of the write queue and the lending of shared memory pages. The queue is the
 * process's own, with a single thread that a first job blocks, so that the count of waiting jobs
 * is exact. The pages come from a segment small enough to run out, and each step depends on what
 * the steps before it took or gave back.
 */
#include "fs/client/fileclient/cc/inode/writequeue.h"

#include <gtest/gtest.h>
#include <sys/shm.h>

#include <atomic>
#include <semaphore>

#include "fs/client/fileclient/cc/base/page_set.h"
#include "fs/client/fileclient/cc/base/shmem.h"
#include "fs/common/host_users.h"
#include "testing/temp_home.h"

namespace kivo::fs {
namespace {

TEST(WriteQueue, TellsWhenThereIsTooMuch) {
  std::binary_semaphore started(0), go(0);
  ASSERT_EQ(g_WriteQueue.Init(1), 0);
  const AsyncReqBuffer first = g_WriteQueue.ScheduleAsyncRequest([&] {
    started.release();
    go.acquire();
    g_WriteQueue.Wait();  // it would wait for itself
  });
  started.acquire();
  std::atomic<int> done = 0;
  int queued = 0;
  for (; !g_WriteQueue.IsFull(); ++queued) g_WriteQueue.ScheduleAsyncRequest([&] { ++done; });
  // The blocked job has left the queue and is not counted. 1000 waiting jobs are still within the
  // limit, so the loop ends after the 1001st.
  EXPECT_EQ(queued, WriteQueue::kMaxQueued + 1);

  go.release();
  g_WriteQueue.Wait();
  EXPECT_FALSE(g_WriteQueue.IsFull());
  // With one thread and a first-in, first-out queue, the end of this job means that all earlier
  // ones have ended, and with them their use of the locals here.
  g_WriteQueue.ScheduleAsyncRequest([] {}).WaitOnCompletion();
  EXPECT_EQ(done, queued);
}

TEST(Shmem, LendsPagesThatTheDaemonsGroupReaches) {
  const kivo::testing::TempHome home;
  HostGroup group;
  ASSERT_EQ(FindHostGroup("daemon", &group), 0);
  home.Write("conf/daemon.conf", "kivo.daemon.user=root\nkivo.daemon.group=daemon\n");
  constexpr int kTotal = 24, kReadAhead = 2, kLarge = 4;
  ASSERT_EQ(shmem.Init(kTotal, kReadAhead, kLarge), 0);
  shmid_ds state;
  ASSERT_EQ(shmctl(shmem.GetShmid(), IPC_STAT, &state), 0);
  EXPECT_EQ(state.shm_segsz, kTotal * Shmem::kPageSize);
  EXPECT_EQ(state.shm_perm.mode & 0777, 0660);
  EXPECT_EQ(state.shm_perm.gid, group.gid);

  void* const page = shmem.AllocPage();
  EXPECT_EQ(shmem.GetPageIndex(page), kTotal - kLarge - 1);
  shmem.FreePage(page);
  void* const ahead = shmem.AllocRAPage();
  EXPECT_TRUE(ahead && shmem.AllocRAPage());
  EXPECT_FALSE(shmem.AllocRAPage());
  shmem.FreeRAPage(ahead);
  EXPECT_EQ(shmem.GetNumAvailRAPages(), 1);

  // 19 are left: enough for one set, and the next comes from elsewhere.
  const auto isShared = [](const PageSet& pages) {
    const iovec last{pages[pages.size() - 1], Shmem::kPageSize};
    return shmem.IovecUsesOnlyShmem(std::span(&last, 1));
  };
  PageSet shared(16);
  EXPECT_TRUE(isShared(shared));
  EXPECT_FALSE(isShared(PageSet(16)));
  // Trim keeps 3 pages and gives 13 back, so 16 are free. The growth needs more than that and
  // takes none of them, as the next set of 16 shows.
  shared.Trim(3);
  shared.Grow(20);
  EXPECT_FALSE(isShared(shared));
  EXPECT_TRUE(isShared(PageSet(16)));
  shmem.Lend(shared.vecs().first(3), std::make_shared<RpcLoan>());
  shared = PageSet();
  // The 3 lent pages stay out although their set is gone: 19 - 3 = 16, so 17 do not fit and 16 do.
  EXPECT_FALSE(isShared(PageSet(17)));
  EXPECT_TRUE(isShared(PageSet(16)));
}

}  // namespace
}  // namespace kivo::fs
