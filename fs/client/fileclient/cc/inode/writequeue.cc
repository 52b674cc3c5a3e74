#include "fs/client/fileclient/cc/inode/writequeue.h"

#include <algorithm>
#include <string>

#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/shmem.h"
#include "fs/common/errors.h"
#include "fs/common/thread.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

WriteQueue& g_WriteQueue = *new WriteQueue;
std::atomic<int> NumWBufToWaitBehind = 160;

namespace {

thread_local bool t_isFlusher = false;

// Runs a function in the place of a buffer.
class Job final : public WriteBuffer {
 public:
  explicit Job(std::packaged_task<void()> run) : run_(std::move(run)) {}
  int FlushWrite() override {
    run_();
    return 0;
  }

 private:
  std::packaged_task<void()> run_;
};

struct AsyncFlush {
  WriteQueue* queue;
  std::unique_ptr<WriteBuffer> buffer;
};

}  // namespace

int WriteQueue::Init(int threads) {
  std::lock_guard lock(initMtx_);
  if (isServed_) return 0;
  constexpr int kMaxBuffers = 500;
  const int share = shmem.TotalPages() / 18;  // a buffer has 16 pages while it is filled
  NumWBufToWaitBehind = share >= 1 && share <= kMaxBuffers ? share : kMaxBuffers;

  threads = std::clamp(threads, 1, kMaxThreads);
  KTRACE(Client, Debug, "Initializing %d number of writer/flusher threads", threads);
  int failed = 0;
  for (int i = 0; i < threads; ++i) {
    if (int err = StartThread(("WrFlusher" + std::to_string(i)).c_str(), [this] { Flusher(); })) {
      KTRACE(Client, Err, "Failed to start WrFlusher%d, error %s(%d)", i, STRERROR(err), err);
      failed = err;
    } else {
      isServed_ = true;
    }
  }
  return isServed_ ? 0 : failed;
}

bool WriteQueue::Enq(std::unique_ptr<WriteBuffer> buffer, bool isOneOfMany) {
  const bool isAsync = buffer->IsAsync();
  clientStats.load()->client.writequeuesize++;
  std::unique_lock lock(qMtx_);
  if (isAsync) {
    ++numAsync_;
  } else {
    queue_.push_back(std::move(buffer));
  }
  const bool isFull = IsOverLimit();
  if (isAsync) {
    lock.unlock();
    auto* flush = new AsyncFlush{this, std::move(buffer)};
    flush->buffer->FlushWriteAsync(&FlushWriteDone, flush);
  } else if (isOneOfMany) {
    flushers_.WakeOneUnlessComing(std::move(lock));
  } else {
    flushers_.WakeOne(std::move(lock));
  }
  return isFull;
}

void WriteQueue::FlushWriteDone(void* arg, int err) {
  const std::unique_ptr<AsyncFlush> flush(static_cast<AsyncFlush*>(arg));
  if (err != 0) KTRACE(Client, Err, "WriteBuf null/err. %d", err);
  clientStats.load()->client.writequeuesize--;
  WriteQueue& queue = *flush->queue;
  std::lock_guard lock(queue.qMtx_);
  --queue.numAsync_;
  if (!queue.IsOverLimit()) queue.qfullCond_.NotifyAll();
}

bool WriteQueue::IsFull() {
  std::lock_guard lock(qMtx_);
  return IsOverLimit();
}

Task<int> WriteQueue::Wait(Driver& op) {
  std::unique_lock lock(qMtx_);
  while (IsOverLimit()) (void)co_await qfullCond_.Wait(op, lock);
  co_return 0;
}

void WriteQueue::Wait() {
  Driver thread;
  (void)thread.Wait(Wait(thread));
}

AsyncReqBuffer WriteQueue::ScheduleAsyncRequest(std::function<void()> job) {
  std::packaged_task<void()> task(std::move(job));
  AsyncReqBuffer done(task.get_future());
  Enq(std::make_unique<Job>(std::move(task)));
  return done;
}

bool WriteQueue::IsOnFlusher() { return t_isFlusher; }

void WriteQueue::Flusher() {
  t_isFlusher = true;
  for (;;) {
    std::unique_ptr<WriteBuffer> buffer;
    {
      std::unique_lock lock(qMtx_);
      while (queue_.empty()) flushers_.Wait(lock);
      buffer = std::move(queue_.front());
      queue_.pop_front();
      if (!IsOverLimit()) qfullCond_.NotifyAll();
      if (!queue_.empty()) flushers_.WakeOneUnlessComing(std::move(lock));
    }
    clientStats.load()->client.writequeuesize--;
    if (int err = buffer->FlushWrite()) KTRACE(Client, Err, "WriteBuf null/err. %d", err);
  }
}

}  // namespace kivo::fs
