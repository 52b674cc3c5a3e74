// A pool: its jobs, first in, first out, and the threads that run them side by side.
//
// A thread that is stuck in a job does not count. Every half second a watch looks at all pools. A
// thread that has been in the same job since the last look gives back the jobs that it has taken
// along, and if jobs wait, another thread takes its place: at once when the whole pool stands, else
// after two seconds. Once there have been too many for a minute, idle ones end.
#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

#include "fs/client/fileclient/cc/base/task_executor.h"
#include "fs/common/idle_threads.h"

namespace kivo::fs {

class Crew {
 public:
  static constexpr size_t kMost = 128;

  // Threads are named `name` and a number. Each takes up to `mostAtOnce` jobs at a time, but no
  // more than its fair share. There are `most` threads at most, unless more are the usual number. A
  // crew that has started any is never destroyed.
  explicit Crew(const char* name, size_t mostAtOnce = 1, size_t most = kMost)
      : name_(name), mostAtOnce_(mostAtOnce), most_(most) {}
  Crew(const Crew&) = delete;

  // Starts so many threads, or as many as there can be. 0 when there is one. Only once after that;
  // what was added before waits. A crew without help keeps to its number, whatever they are stuck
  // in.
  [[nodiscard]] int Start(size_t threads, bool getsHelp = true);
  size_t size() const { return size_; }  // the usual number; 0 before Start

  // Adds a job, whose func(arg, err) runs soon. Takes over a lock of the mutex. For one of many
  // short jobs no thread is woken while another is on its way: that one wakes the next.
  void Add(std::unique_lock<std::mutex> lock, const AsyncTask& job, bool isOneOfMany = false);
  void Add(const AsyncTask& job) { Add(std::unique_lock(mutex_), job); }
  // For the last thing that a job of this crew does. Wakes nobody if its thread is free then.
  void AddFromJob(const AsyncTask& job);

  // Whether the calling thread is one of this crew, or of any. A thread that serves a queue must
  // not wait for room in it.
  bool IsMine() const { return current_ && current_->crew == this; }
  static bool IsOnAny() { return current_; }
  // Whether a job should wait for a server that it asks, which is the quickest way as long as all
  // servers answer. Once a thread of its crew is stuck, it should rather leave the thread.
  static bool MayWait() { return !current_ || !current_->crew->isAnyStuck_; }

 protected:
  ~Crew() = default;

  // Guards the queue, and what a derived class wants it to.
  std::mutex& mutex() { return mutex_; }
  size_t queued() const { return jobs_.size(); }  // with the mutex held
  // A thread has taken so many jobs off the queue, or put them back if that is negative. With the
  // mutex held.
  virtual void Taken(ptrdiff_t) {}
  // A thread has run what it took.
  virtual void Ran() {}
  // The watch has looked at the crew.
  virtual void Looked() {}

 private:
  friend class CrewWatch;

  // On the stack of its thread, which alone writes to it but for `next`; all but the atomic members
  // with the mutex held.
  struct Worker {
    Crew* crew = nullptr;
    std::vector<AsyncTask> batch;
    std::atomic<size_t> next = 0;     // the first of the batch that is not begun
    std::atomic<uint64_t> ended = 0;  // jobs, ever
    bool isAtWork = false;
    // The watch's: what it saw last, and for how many looks in a row.
    uint64_t seen = 0;
    int looks = 0;
  };

  int StartThreads(size_t count);
  void Work();
  bool WaitForJobs(std::unique_lock<std::mutex>& lock);
  void Run(Worker* me);
  void Look();
  size_t CountStuck();
  void LetIdleOnesEnd();

  static inline constinit thread_local Worker* current_ = nullptr;

  const char* const name_;
  const size_t mostAtOnce_;
  const size_t most_;
  std::atomic<size_t> size_ = 0;
  std::atomic<bool> isAnyStuck_ = false;  // at the last look
  bool getsHelp_ = true;

  std::mutex mutex_;  // guards what follows
  std::deque<AsyncTask> jobs_;
  IdleThreads idle_;
  std::vector<Worker*> workers_;
  size_t numThreads_ = 0;  // those that are starting included
  uint64_t numStarted_ = 0;
  size_t mostThreads_ = SIZE_MAX;  // idle ones end while there are more
  // The watch's: jobs of all that had ended at the last look, and when no thread was too many.
  uint64_t endedBefore_ = 0;
  std::chrono::steady_clock::time_point neededAt_;
};

// Starts its threads once there is a job for them.
struct LateCrew : Crew {
  using Crew::Crew;

  // Where no thread can start, which the log tells, the job waits for the next one, which tries
  // again.
  void Run(const AsyncTask& job, size_t threads) {
    (void)HasThreads(threads);
    Add(job);
  }
  [[nodiscard]] bool HasThreads(size_t threads);
};

}  // namespace kivo::fs
