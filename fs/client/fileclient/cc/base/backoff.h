// Time as the client sees it, and how long its loops wait between two tries.
//
// Whatever waits, or tells how old something is, asks here, so that a test can let hours pass in
// no time (base/fake_clock.h). Dispatcher queues never wait: they take the plain numbers below and
// set a timer.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <utility>

namespace kivo::fs {

class Clock {
 public:
  virtual ~Clock() = default;
  virtual uint64_t NowMillis() = 0;  // since the epoch
  // Returns before the time is over when `stop`, if any, is set, see WakeSleepers.
  virtual void Sleep(std::chrono::milliseconds time, const std::atomic<bool>* stop) = 0;
  // Whether sleeping takes no real time.
  virtual bool IsInstant() const { return false; }
};

// The clock of the process; null puts the real one back. The clock outlives its use.
void SetClientClock(Clock* clock);

// To tell how old something is. It goes on evenly, also when somebody sets the clock of the host;
// as long as nobody does, it is the time since the epoch.
uint64_t NowMillis();
uint32_t NowSecs();  // costs next to nothing

// The time since the epoch, for what others read or compare: time stamps, the end of a ticket.
uint64_t WallMillis();
// The time as wire messages carry it: seconds, and hundreds of microseconds within the second.
void GetTime(uint32_t* sec, uint32_t* husec);

// Waits, but not on when `stop` is set: KivClient::closeInProgress for what is done for a client.
void SleepFor(std::chrono::milliseconds time, const std::atomic<bool>* stop = nullptr);
// For code that would set a timer: true when the clock has let the time pass without one.
bool SkipSleep(std::chrono::milliseconds time, const std::atomic<bool>* stop);
// Lets all threads and operations that sleep look at their `stop`. Call it after setting one.
void WakeSleepers();

// What the calling thread does until the end of the scope is of no use once *stop is set: its
// sleeps end then, and so do its operations (StartOptions::stop has their rule). Null interrupts an
// outer scope, for a callback of the host.
class StopsWith {
 public:
  explicit StopsWith(const std::atomic<bool>* stop) : outer_(std::exchange(current_, stop)) {}
  StopsWith(const StopsWith&) = delete;
  ~StopsWith() { current_ = outer_; }

  static const std::atomic<bool>* Current() { return current_; }
  static bool IsSet() { return current_ && *current_; }

 private:
  static inline thread_local const std::atomic<bool>* current_ = nullptr;

  const std::atomic<bool>* const outer_;
};

// ---- Seconds to wait after try `numTries`, which counts from 1

// Grows by one up to 90 on a hard mount.
int DivaBackoffSecs(int numTries, bool isHardMount);
// The same once every DIVA was asked; before that the next one is asked soon.
int DivaFastBackoffSecs(bool allDivasChecked, int numTries, bool isHardMount);
// Long at first, then shorter, on a hard mount.
int DivaDecrBackoffSecs(int numTries, bool isHardMount);
// 0, 1, 2, 2, 4, 4, 8, 8 and then 16.
int GatewayBackoffSecs(int numTries);
// Any number of milliseconds from min to max, so that many clients don't come back at once.
int DivaRandomBackoffMillis(int min, int max);

// ---- The same, waited for

int DivaBackoff(int numTries, bool isHardMount, const std::atomic<bool>* stop = nullptr);
void DivaRandomBackoff(int min, int max, const std::atomic<bool>* stop = nullptr);
void GatewayBackoff(int numTries, const std::atomic<bool>* stop = nullptr);

}  // namespace kivo::fs
