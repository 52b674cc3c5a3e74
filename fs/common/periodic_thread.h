// A thread that does something every so often.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace kivo::fs {

class PeriodicThread {
 public:
  PeriodicThread() = default;
  PeriodicThread(const PeriodicThread&) = delete;
  PeriodicThread& operator=(const PeriodicThread&) = delete;
  ~PeriodicThread() { Stop(); }

  // Runs `step` at once, and again each time that `period` has passed since its last end. Returns 0
  // or the system's error, with no thread then. Only once for each object.
  [[nodiscard]] int Start(const char* name, std::chrono::milliseconds period,
                          std::function<void()> step);

  // Runs the next step without waiting for the end of the period.
  void Wake();

  // Returns when the thread has ended, after the step that it was in. Not for the thread itself.
  void Stop();

  bool started() const { return thread_.joinable(); }

 private:
  void Run(std::chrono::milliseconds period, const std::function<void()>& step);

  std::mutex mutex_;  // guards both flags
  std::condition_variable changed_;
  bool woken_ = false;
  bool stopped_ = false;
  std::thread thread_;
};

}  // namespace kivo::fs
