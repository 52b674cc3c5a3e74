/*
 * Runs the pools through allocating, freeing and shrinking, and counts destructor calls to tell a
 * kept record from a destroyed one. One template checks the cap for both the single-thread and the
 * locked pool. Further tests cover separate instances, the report of operations in flight, and
 * reports taken while four threads allocate and free.
 */
#include "fs/common/memory/work_area_pool.h"

#include <gtest/gtest.h>

#include <thread>

namespace kivo::fs {
namespace {

struct TestWA {
  ~TestWA() { destroyed++; }
  WADebugInfo dbgInfo;
  void* cbarg = nullptr;
  TestWA* anext;
  TestWA* aprev;
  static inline std::atomic<int> destroyed = 0;
};

template <class Pool>
void KeepsUpToTheCap(Pool& pool) {
  // The counter is shared by every test that uses TestWA, so it starts again here.
  TestWA::destroyed = 0;
  TestWA *a = pool.Allocate(), *b = pool.Allocate(), *c = pool.Allocate();
  EXPECT_EQ(pool.activeCount(), 3u);
  for (TestWA* wa : {a, b, c}) pool.Free(wa);
  EXPECT_EQ(pool.activeCount(), 0u);
  EXPECT_EQ(pool.availCount(), 2u);
  // With a cap of 2, a and b fill the idle list and c is destroyed.
  EXPECT_EQ(TestWA::destroyed, 1);
  EXPECT_EQ(pool.Allocate(), b) << "the last one kept is used first";
  EXPECT_EQ(pool.Allocate(), a);
  pool.Free(a);
  pool.Free(b);
  pool.Shrink();
  EXPECT_EQ(pool.availCount(), 0u);
  EXPECT_EQ(TestWA::destroyed, 3);
}

TEST(Slab, KeepsUpToTheCap) {
  Slab<TestWA> slab("test");
  slab.set_maxFreeCount(2);
  KeepsUpToTheCap(slab);
}

TEST(CWASlab, KeepsUpToTheCap) {
  CWASlab<TestWA> slab("test");
  slab.SetMaxFreeCount(2);
  KeepsUpToTheCap(slab);
  // Reused records count too: three allocations at first, then two from the idle list.
  EXPECT_EQ(slab.totalAllocCnt(), 5u);
}

TEST(ISlab, EachInstanceHasItsOwn) {
  ISlab<TestWA> slabs("ScratchSpace");
  slabs.InitInstance();
  std::thread([&] {
    SetMyCpuQueue({.instance = 3, .queue = 7});
    slabs.InitInstance();
    slabs.Free(slabs.Allocate());
  }).join();
  // The thread has been joined, so its unlocked slab may be used from here. Both calls name
  // instance 3 to bring the object back where it came from.
  slabs.Free(slabs.Allocate(3), 3);
  slabs.Free(slabs.Allocate());
}

TEST(CWASlab, ReportsWhatIsInFlight) {
  CWASlab<TestWA> slab("readll");
  slab.SetMaxFreeCount(1);
  TestWA *a = slab.Allocate(), *b = slab.Allocate(), *c = slab.Allocate(), *d = slab.Allocate();
  int arg;
  a->cbarg = &arg;
  a->dbgInfo.Record();
  // Record takes its caller's line by default, so this must stay directly below that call.
  int line = __LINE__ - 1;
  for (TestWA* wa : {c, d}) wa->dbgInfo.Record();
  slab.Free(d);

  std::vector<InFlightWork> report;
  slab.FillThreadInfos(&report);
  ASSERT_EQ(report.size(), 2u) << "b has no position, d is idle";
  EXPECT_EQ(report[0].pool, "readll");
  EXPECT_EQ(report[0].workArea, a);
  EXPECT_EQ(report[0].cbarg, &arg);
  EXPECT_EQ(report[0].position.line(), static_cast<unsigned>(line));
  EXPECT_EQ(report[1].workArea, c);

  EXPECT_EQ(slab.Allocate(), d);
  slab.Free(a);
  report.clear();
  slab.FillThreadInfos(&report);
  ASSERT_EQ(report.size(), 1u) << "d has not recorded anything since it was taken again";
  EXPECT_EQ(report[0].workArea, c);
  for (TestWA* wa : {b, c, d}) slab.Free(wa);
}

TEST(CWASlab, ServesManyThreads) {
  CWASlab<TestWA> slab("test");
  slab.SetMaxFreeCount(3);
  std::vector<std::jthread> threads;
  for (int t = 0; t < 4; t++) {
    threads.emplace_back([&] {
      for (int i = 0; i < 2000; i++) {
        TestWA* wa = slab.Allocate();
        wa->cbarg = wa;
        // Recording comes after cbarg is set: a report that sees this position then sees the
        // argument too.
        wa->dbgInfo.Record();
        slab.Free(wa);
      }
    });
  }
  std::vector<InFlightWork> report;
  for (int i = 0; i < 200; i++) slab.FillThreadInfos(&report);
  for (const InFlightWork& work : report) EXPECT_EQ(work.cbarg, work.workArea);
  // Destroying a jthread joins it, so the totals below are final: 4 * 2000 allocations.
  threads.clear();
  EXPECT_EQ(slab.activeCount(), 0u);
  EXPECT_EQ(slab.totalAllocCnt(), 8000u);
}

}  // namespace
}  // namespace kivo::fs
