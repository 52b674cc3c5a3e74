/*
 * Sends write buffers in the background by one of two ways. A buffer that needs a thread goes on
 * the crew's queue, where a flusher thread runs and frees it; an asynchronous one is started
 * inside Enq and only counted until its callback comes. Both ways raise the writequeuesize
 * statistic in Enq and lower it in Taken or FlushWriteDone. Enq reports an excess but refuses
 * nothing, so writers hold themselves back with Wait, which Taken ends.
 */
#include "fs/client/fileclient/cc/inode/writequeue.h"

#include <algorithm>

#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/shmem.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

WriteQueue& g_WriteQueue = *new WriteQueue;
std::atomic<int> NumWBufToWaitBehind = 160;

namespace {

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
  if (size() != 0) return 0;
  constexpr int kMaxBuffers = 500;
  const int share = shmem.TotalPages() / 18;  // a buffer has 16 pages while it is filled
  // With 1800 pages the share is 100. Below 18 pages it rounds to 0, which would make every writer
  // wait, so it becomes 500, as a share above 500 does.
  NumWBufToWaitBehind = share >= 1 && share <= kMaxBuffers ? share : kMaxBuffers;

  threads = std::clamp(threads, 1, kMaxThreads);
  KTRACE(Client, Debug, "Initializing %d number of writer/flusher threads", threads);
  return Start(threads);
}

bool WriteQueue::Enq(std::unique_ptr<WriteBuffer> buffer, bool isOneOfMany) {
  clientStats.load()->client.writequeuesize++;
  if (buffer->IsAsync()) {
    ++numSending_;
    // From the call on, flush belongs to FlushWriteDone, which may free it before FlushWriteAsync
    // returns. Nothing after the call may touch it or the buffer.
    auto* flush = new AsyncFlush{this, std::move(buffer)};
    flush->buffer->FlushWriteAsync(&FlushWriteDone, flush);
    return SendsTooMany();
  }
  const auto run = [](void* arg, int) {
    const std::unique_ptr<WriteBuffer> buffer(static_cast<WriteBuffer*>(arg));
    if (int err = buffer->FlushWrite()) KTRACE(Client, Err, "WriteBuf null/err. %d", err);
  };
  std::unique_lock lock(mutex());
  // Read before the buffer is added, hence >= where IsOverLimit has >: with 1000 queued, this one
  // is the 1001st and the answer is true.
  const bool isFull = queued() >= kMaxQueued;
  Add(std::move(lock), {run, buffer.release()}, isOneOfMany);
  return isFull;
}

void WriteQueue::Taken(ptrdiff_t buffers) {
  clientStats.load()->client.writequeuesize -= buffers;
  if (!IsOverLimit()) qfullCond_.NotifyAll();
}

void WriteQueue::FlushWriteDone(void* arg, int err) {
  const std::unique_ptr<AsyncFlush> flush(static_cast<AsyncFlush*>(arg));
  if (err != 0) KTRACE(Client, Err, "WriteBuf null/err. %d", err);
  clientStats.load()->client.writequeuesize--;
  --flush->queue->numSending_;
}

bool WriteQueue::IsFull() {
  std::lock_guard lock(mutex());
  return IsOverLimit();
}

void WriteQueue::Wait() {
  if (IsMine()) return;
  const auto wait = [this](Driver& thread) -> Task<int> {
    std::unique_lock lock(mutex());
    while (IsOverLimit()) (void)co_await qfullCond_.Wait(thread, lock);
    co_return 0;
  };
  Driver thread;
  (void)thread.Wait(wait(thread));
}

AsyncReqBuffer WriteQueue::ScheduleAsyncRequest(std::function<void()> job) {
  std::packaged_task<void()> task(std::move(job));
  // The future has to be taken before the task moves into the Job, as a moved-from task has none
  // to give.
  AsyncReqBuffer done(task.get_future());
  Enq(std::make_unique<Job>(std::move(task)));
  return done;
}

bool WriteQueue::IsOnFlusher() { return g_WriteQueue.IsMine(); }

}  // namespace kivo::fs
