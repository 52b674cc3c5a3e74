// Threads that run what callers need not wait for.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>

#include "fs/client/fileclient/cc/base/crew.h"
#include "fs/common/trace/stats.h"

namespace kivo::fs {

// A job. It belongs to the code that queues it, and stays until it has run.
class ClientAsyncHandle {
 public:
  virtual void doWork() = 0;

 protected:
  ~ClientAsyncHandle() = default;
};

// The dispatcher queues of the file client.
enum ClientCpuQid : uint32_t {
  ClientCpuQMasterDIVA = 4,
  ClientCpuQSlaveDIVA,
  ClientCpuQYorm1,
  ClientCpuQYormMax = ClientCpuQYorm1 + 15,
};

// There are two pools in a process: the normal one, whose queue is bounded, and one for jobs that
// must not wait behind others. Jobs run side by side and in any order. Both last as long as the
// process.
class KivoThreadPool final : private Crew {
 public:
  // Starts both, and threads for all queues above, as the settings ask for them. Once. Where the
  // host may have no more threads, fewer do; without any it fails, and the next call tries again.
  [[nodiscard]] static int Init();
  // The threads for the queues alone.
  [[nodiscard]] static int InitForClient();
  // How many of the queues for files are served; starts the threads if need be.
  static uint32_t NumFileQueues();
  // Whether the calling thread is one of them.
  static bool IsOnClientQueue();

  // Waits while the queue is full, or then returns false; but a job of the pool itself never waits.
  // Only after Init.
  static bool EnqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull);
  // For what was admitted before, and for ends: the threads that bring these must not wait.
  static void EnqueuePastLimit(ClientAsyncHandle* handle);
  // The same for one that a server has kept. Once it answers, many may come at once, so they take
  // no room from others.
  static void EnqueueAnswered(ClientAsyncHandle* handle);
  static void EnqueueHighPriHandle(ClientAsyncHandle* handle);
  // The same as the last thing that a job of that pool does. Wakes nobody if its thread is free
  // then.
  static void EnqueueHighPriFromJob(ClientAsyncHandle* handle);

  // The normal pool, null before Init. For callers that queue their work elsewhere but keep to its
  // limit.
  static KivoThreadPool* GetInstance();
  bool enqueueOrWait(bool failIfQueueFull);

  // Makes a pool whose queue holds `maxQueueSize` jobs, any number when that is 0. `size` counts
  // them in the client's statistics.
  KivoThreadPool(uint32_t maxQueueSize, StatCounter ClientStats::* size);
  [[nodiscard]] int StartWorkers(int threads);  // 1 to 1024, or as many as there can be
  bool enqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull);

 private:
  bool WaitForRoom(std::unique_lock<std::mutex>& lock, bool failIfQueueFull);
  void Add(std::unique_lock<std::mutex> lock, const AsyncTask& job);
  void Taken(ptrdiff_t jobs) override;
  // A full queue makes producers wait for work done, not for work taken.
  void Ran() override { handleServiced_.notify_all(); }

  const uint32_t maxQueueSize_;
  StatCounter ClientStats::* const size_;
  std::condition_variable handleServiced_;  // with the crew's mutex
  std::atomic<size_t> numAnswered_ = 0;     // jobs that came so and have not begun
};

}  // namespace kivo::fs
