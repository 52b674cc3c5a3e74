// A thread that does something every so often.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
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
  // Lets the thread end by itself after the step that it is in, for which nobody waits then: the
  // step has to hold what it uses. Any thread may call it at any time, also before Start.
  void LetGo();

  bool started() const;

 private:
  // What the thread uses, so that it may outlive the object.
  struct Loop {
    void Run(std::chrono::milliseconds period, const std::function<void()>& step);

    std::mutex mutex;  // guards what follows
    std::condition_variable changed;
    bool isWoken = false;
    bool isStopped = false;
    std::thread thread;
  };

  const std::shared_ptr<Loop> loop_ = std::make_shared<Loop>();
};

}  // namespace kivo::fs
