// Whatever the process writes in the background: one queue, first in, first out, and the threads
// that serve it.
#pragma once

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <mutex>

#include "fs/client/fileclient/cc/base/crew.h"
#include "fs/common/futex.h"
#include "fs/queues/task.h"

namespace kivo::fs {

class WriteBuffer {
 public:
  virtual ~WriteBuffer() = default;
  // Sends the buffer and returns when that is done, well or not. The buffer tells a failure to
  // those that it concerns.
  virtual int FlushWrite() = 0;

  // Whether the buffer needs no thread to be sent. The queue then calls FlushWriteAsync at once,
  // whose `cb` may free the buffer.
  virtual bool IsAsync() const { return false; }
  virtual void FlushWriteAsync(CallbackFunc cb, void* cbarg) { cb(cbarg, FlushWrite()); }
};

// A job on one of the queue's threads.
class AsyncReqBuffer {
 public:
  explicit AsyncReqBuffer(std::future<void> done) : done_(std::move(done)) {}
  void WaitOnCompletion() const {
    MayWaitHere();
    done_.wait();
  }

 private:
  std::future<void> done_;
};

class WriteQueue final : private Crew {
 public:
  static constexpr int kMaxThreads = 128;
  static constexpr int kMaxQueued = 1000;  // from which on writers should wait

  WriteQueue() : Crew("WrFlusher") {}

  // Starts the threads, if there are none yet. 0 when there is at least one, else the system's
  // error.
  [[nodiscard]] int Init(int threads);

  // Queues a buffer in any case, and returns whether there are too many now. One that needs no
  // thread may end inside the call, so its owner holds no lock. For one of many short jobs no
  // thread is woken while another is on its way: that one wakes the next.
  bool Enq(std::unique_ptr<WriteBuffer> buffer, bool isOneOfMany = false);
  bool IsFull();
  // Returns when there are no longer too many. At once for the queue's own threads, which have to
  // see to that.
  void Wait();
  // The same for buffers that need no thread, which wait for servers. They have a limit of their
  // own, for their writers alone.
  bool SendsTooMany() const { return numSending_ > kMaxQueued; }

  AsyncReqBuffer ScheduleAsyncRequest(std::function<void()> job);
  // Whether the calling thread is one of the queue's, which must not wait for its jobs.
  static bool IsOnFlusher();

 private:
  static void FlushWriteDone(void* flush, int err);
  bool IsOverLimit() const { return queued() > kMaxQueued; }
  void Taken(ptrdiff_t buffers) override;

  std::mutex initMtx_;  // guards the start

  std::atomic<int> numSending_ = 0;  // buffers that need none
  Condition qfullCond_;              // with the crew's mutex
};

// The process's own. Never destroyed: its threads end with the process.
extern WriteQueue& g_WriteQueue;

// How many buffers of one file there may be before its writers wait.
extern std::atomic<int> NumWBufToWaitBehind;

}  // namespace kivo::fs
