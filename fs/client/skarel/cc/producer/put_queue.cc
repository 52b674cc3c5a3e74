/*
 * Feeds a producer's waiting puts to threads of the write queue and caps how many bytes are on
 * their way. Add, Resume and Vacate change the state under the mutex and end in CallThread, which
 * keeps at most one unstarted job queued. That job runs Work, which begins resumed puts first,
 * then new ones while there is room.
 */
#include "fs/client/skarel/cc/producer/put_queue.h"

#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/skarel/cc/producer/flush_buffer.h"

namespace kivo::fs {
namespace {

constexpr uint64_t kRoom = 64 * BatchQueue::kPutBytes;
// A tiny put counts as this much, so at most 1024 puts hold room at once.
constexpr uint64_t kLeastRoomOfAPut = kRoom / 1024;
constexpr int kStepsOfAJob = 32;  // then others in the write queue have their turn

}  // namespace

class PutQueue::Job final : public WriteBuffer {
 public:
  explicit Job(PutQueue& queue) : keepsProducer_(queue.gate_), queue_(queue) {}
  int FlushWrite() override {
    queue_.Work();
    return 0;
  }

 private:
  const Gate::Pass keepsProducer_;
  PutQueue& queue_;
};

PutQueue::PutQueue(Gate& gate) : gate_(gate) {}
PutQueue::~PutQueue() = default;

bool PutQueue::Add(std::unique_ptr<SkarelFlushBuffer> flush) {
  Lock lock(mutex_);
  new_.push_back(std::move(flush));
  return CallThread(lock);
}

void PutQueue::Resume(std::unique_ptr<SkarelFlushBuffer> flush) {
  Lock lock(mutex_);
  resumed_.push_back(std::move(flush));
  CallThread(lock);
}

void PutQueue::Vacate(SkarelFlushBuffer& flush) {
  Lock lock(mutex_);
  // The exchange leaves 0 behind, so a second call for the same put subtracts nothing.
  roomTaken_ -= std::exchange(flush.room_, 0);
  CallThread(lock);
}

bool PutQueue::HasWork() const {
  // Asks for some room, not for enough: the last put let in may overshoot kRoom, and a large one
  // cannot get stuck.
  return !resumed_.empty() || (!new_.empty() && roomTaken_ < kRoom);
}

// Ends every change, and unlocks. Nothing waits for a thread that is at work: that may be in a
// callback.
bool PutQueue::CallThread(Lock& lock) {
  const bool calls = HasWork() && !std::exchange(isThreadCalled_, true);
  std::unique_ptr<Job> job = calls ? std::make_unique<Job>(*this) : nullptr;
  lock.unlock();
  return calls && g_WriteQueue.Enq(std::move(job));
}

void PutQueue::Work() {
  Lock lock(mutex_);
  // Cleared before the work, so that a change made meanwhile can queue another job.
  isThreadCalled_ = false;
  for (int steps = 0; steps < kStepsOfAJob && HasWork(); ++steps) {
    const bool isNew = resumed_.empty();
    auto& from = isNew ? new_ : resumed_;
    std::unique_ptr<SkarelFlushBuffer> flush = std::move(from.front());
    from.pop_front();
    if (isNew) roomTaken_ += flush->room_ = std::max(flush->run_.size, kLeastRoomOfAPut);
    // Unlocks, and calls a thread for what is left before this put is sent. After the last step
    // too, nothing is left behind.
    CallThread(lock);
    SkarelFlushBuffer::FlushWrite(std::move(flush));
    lock.lock();
  }
}

}  // namespace kivo::fs
