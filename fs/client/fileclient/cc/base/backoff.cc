#include "fs/client/fileclient/cc/base/backoff.h"

#include <sys/time.h>
#include <time.h>

#include <algorithm>
#include <condition_variable>
#include <iterator>
#include <mutex>
#include <random>

#include "fs/client/fileclient/cc/base/stop_wait.h"
#include "fs/common/futex.h"
#include "fs/common/trace/trace.h"
#include "fs/queues/dispatch.h"

namespace kivo::fs {
namespace {

uint64_t SteadyMillis(clockid_t clock) {
  timespec time;
  clock_gettime(clock, &time);
  return time.tv_sec * 1000 + time.tv_nsec / 1'000'000;
}

uint64_t SinceTheEpoch(clockid_t clock) {
  static const uint64_t start = GlobalDispatch::CurrentTimeMillis() - SteadyMillis(CLOCK_MONOTONIC);
  return start + SteadyMillis(clock);
}

class RealClock final : public Clock {
 public:
  uint64_t NowMillis() override { return SinceTheEpoch(CLOCK_MONOTONIC); }

  void Sleep(std::chrono::milliseconds time, const std::atomic<bool>* stop) override {
    MayWaitHere();
    std::unique_lock lock(mutex_);
    wake_.wait_for(lock, time, [stop] { return (stop && *stop) || StopsWith::IsSet(); });
  }
  // With the lock, no thread is between the look at its `stop` and its sleep: it would miss this.
  void WakeAll() {
    std::lock_guard lock(mutex_);
    wake_.notify_all();
  }

 private:
  std::mutex mutex_;
  std::condition_variable wake_;
};

// Never destroyed: threads may wait while the process ends.
RealClock& TheRealClock() {
  static auto* clock = new RealClock;
  return *clock;
}

std::atomic<Clock*> g_clock = nullptr;

Clock& CurrentClock() {
  Clock* clock = g_clock.load(std::memory_order_acquire);
  return clock ? *clock : TheRealClock();
}

}  // namespace

void SetClientClock(Clock* clock) { g_clock.store(clock, std::memory_order_release); }

uint64_t NowMillis() { return CurrentClock().NowMillis(); }

uint32_t NowSecs() {
  Clock* clock = g_clock.load(std::memory_order_acquire);
  return (clock ? clock->NowMillis() : SinceTheEpoch(CLOCK_MONOTONIC_COARSE)) / 1000;
}

uint64_t WallMillis() {
  Clock* clock = g_clock.load(std::memory_order_acquire);
  return clock ? clock->NowMillis() : GlobalDispatch::CurrentTimeMillis();
}

void GetTime(uint32_t* sec, uint32_t* husec) {
  timeval now;
  gettimeofday(&now, nullptr);
  *sec = static_cast<uint32_t>(now.tv_sec);
  *husec = static_cast<uint32_t>(now.tv_usec / 100);
}

void SleepFor(std::chrono::milliseconds time, const std::atomic<bool>* stop) {
  if (time.count() > 0 && !StopsWith::IsSet()) CurrentClock().Sleep(time, stop);
}
bool SkipSleep(std::chrono::milliseconds time, const std::atomic<bool>* stop) {
  Clock& clock = CurrentClock();
  if (clock.IsInstant()) clock.Sleep(time, stop);
  return clock.IsInstant();
}
void WakeSleepers() {
  TheRealClock().WakeAll();
  WakeStopped();
}

int DivaBackoffSecs(int numTries, bool isHardMount) {
  return isHardMount ? std::min(numTries, 90) : 1;
}

int DivaFastBackoffSecs(bool allDivasChecked, int numTries, bool isHardMount) {
  return allDivasChecked ? DivaBackoffSecs(numTries, isHardMount) : 1;
}

int DivaDecrBackoffSecs(int numTries, bool isHardMount) {
  constexpr int kSeconds[] = {15, 5, 3};
  return isHardMount ? kSeconds[std::clamp<size_t>(numTries, 1, std::size(kSeconds)) - 1] : 1;
}

int GatewayBackoffSecs(int numTries) {
  return numTries > 1 ? 1 << std::min((numTries - 1) / 2, 4) : 0;
}

int DivaRandomBackoffMillis(int min, int max) {
  static thread_local std::minstd_rand generator{std::random_device()()};
  return std::uniform_int_distribution(min, max)(generator);
}

int DivaBackoff(int numTries, bool isHardMount, const std::atomic<bool>* stop) {
  const int seconds = DivaBackoffSecs(numTries, isHardMount);
  KTRACE(Client, Debug, "DivaBackoff: numTries: %d, isHardMount: %d, Sleeping for %d seconds",
         numTries, isHardMount, seconds);
  SleepFor(std::chrono::seconds(seconds), stop);
  return seconds;
}

void DivaRandomBackoff(int min, int max, const std::atomic<bool>* stop) {
  SleepFor(std::chrono::milliseconds(DivaRandomBackoffMillis(min, max)), stop);
}

void GatewayBackoff(int numTries, const std::atomic<bool>* stop) {
  SleepFor(std::chrono::seconds(GatewayBackoffSecs(numTries)), stop);
}

}  // namespace kivo::fs
