#include "fs/client/skarel/cc/job_lanes.h"

#include <gtest/gtest.h>

#include <atomic>
#include <semaphore>
#include <thread>

#include "testing/eventually.h"

namespace kivo::fs {
namespace {

using namespace std::chrono_literals;

TEST(JobLanes, FewThreadsServeManyAndStuckOnesHoldUpNone) {
  static std::atomic<int> running = 0, most = 0, ended = 0;
  static std::counting_semaphore<> gate(0);
  most = ended = 0;
  const auto lanes = std::make_shared<JobLanes>("Lanes");
  const auto run = [&](uint64_t lane, std::function<void()> job) {
    lanes->Run(lanes, {nullptr, lane}, std::move(job));
  };
  for (int i = 0; i < 200; ++i) {
    run(i, [] {
      const int now = ++running;
      for (int seen = most; now > seen && !most.compare_exchange_weak(seen, now);) continue;
      std::this_thread::sleep_for(100ms);
      --running;
      ++ended;
    });
  }
  EXPECT_TRUE(Eventually([] { return ended == 200; }));
  EXPECT_LT(most, 100);

  for (int i = 0; i < 50; ++i) run(i, [] { gate.acquire(); });
  run(50, [] { ++ended; });
  EXPECT_TRUE(Eventually([] { return ended == 201; }));
  gate.release(50);
}

}  // namespace
}  // namespace kivo::fs
