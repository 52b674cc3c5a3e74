/*
 * Puts the clocks of its own process ahead and checks what they tell, how long timed waits last
 * and what a program started afterwards sees. No leap is taken back, so tests that run in one
 * process inherit the leaps of earlier ones, and each measures from a time that it takes itself.
 * Waits are tried both begun after a leap and interrupted by one.
 */
#include "testing/clock/clock.h"

#include <gtest/gtest.h>
#include <sys/epoll.h>
#include <unistd.h>

#include <condition_variable>
#include <future>
#include <latch>
#include <mutex>
#include <thread>

namespace kivo::fs {
namespace {

using namespace std::chrono_literals;  // NOLINT

template <class Clock, class Function>
auto Taken(Function function) {
  const auto start = Clock::now();
  function();
  return Clock::now() - start;
}

TEST(Clock, AllClocksAreAhead) {
  const time_t before = time(nullptr);
  const auto steps = [] { AdvanceClock(1h); };
  EXPECT_GE(Taken<std::chrono::steady_clock>(steps), 1h);
  EXPECT_GE(Taken<std::chrono::system_clock>(steps), 1h);
  // The function has run twice by now, hence two hours; the limit below would catch an hour
  // counted twice.
  EXPECT_GE(time(nullptr), before + 2 * 3600);
  EXPECT_LT(time(nullptr), before + 2 * 3600 + 60);
}

// Each of them waits until a time that it takes from a clock which is a day ahead.
TEST(Clock, WaitsLastNoLongerThanBefore) {
  AdvanceClock(24h);
  std::mutex mutex;
  std::condition_variable changed;
  std::timed_mutex taken;
  std::promise<void> never;
  const std::future<void> future = never.get_future();
  taken.lock();
  std::unique_lock lock(mutex);
  EXPECT_EQ(changed.wait_for(lock, 5ms), std::cv_status::timeout);
  EXPECT_EQ(changed.wait_until(lock, std::chrono::system_clock::now() + 5ms),
            std::cv_status::timeout);
  EXPECT_EQ(future.wait_for(5ms), std::future_status::timeout);
  // Needs a thread of its own: trying a timed_mutex that the caller already owns is undefined.
  std::thread([&] { EXPECT_FALSE(taken.try_lock_for(5ms)); }).join();
  taken.unlock();
}

TEST(Clock, WaitsEndWhenTheirTimeHasCome) {
  std::latch ready(3);
  std::thread onCondition([&] {
    std::mutex mutex;
    std::condition_variable changed;
    std::unique_lock lock(mutex);
    ready.arrive_and_wait();
    EXPECT_FALSE(changed.wait_for(lock, 1h, [] { return false; }));
  });
  std::thread onEvents([&] {
    const int epoll = epoll_create1(0);
    ready.arrive_and_wait();
    epoll_event event;
    // Nothing is registered here, so a count above 0 would be the library's own wake-up event
    // leaking out.
    EXPECT_EQ(epoll_wait(epoll, &event, 1, 3600'000), 0);
    close(epoll);
  });
  ready.arrive_and_wait();
  std::this_thread::sleep_for(10ms);
  // 59 minutes leave the condition's hour unfinished, so it has to wait again; 61 in all end it.
  AdvanceClock(59min);
  AdvanceClock(2min);
  onCondition.join();
  onEvents.join();
}

TEST(Clock, ProgramsCanShareIt) {
  const time_t before = time(nullptr);
  // Has to come before popen, as the child takes the clock from its environment.
  KivoShareClock();
  AdvanceClock(1h);
  FILE* const date = popen("date +%s", "r");
  long seconds = 0;
  EXPECT_EQ(fscanf(date, "%ld", &seconds), 1);
  EXPECT_EQ(pclose(date), 0);
  EXPECT_GE(seconds, before + 3600);
}

}  // namespace
}  // namespace kivo::fs
