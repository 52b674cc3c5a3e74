// A producer's puts that wait for a thread of the write queue: to be sent, or to have their reply
// taken. Waking a thread costs as much as a small put. So the write queue has one job for all of
// them, and the thread that takes it calls the next only if there is more to do.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>

#include "fs/client/skarel/cc/producer/gate.h"

namespace kivo::fs {

class SkarelFlushBuffer;

// Any thread may call it.
class PutQueue {
 public:
  // Its jobs stay inside the gate.
  explicit PutQueue(Gate& gate);
  ~PutQueue();

  // It is begun once those on their way leave room for its encoded rows. Returns whether the write
  // queue is too long now.
  bool Add(std::unique_ptr<SkarelFlushBuffer> flush);
  // After a reply or a pause. It goes before the new ones.
  void Resume(std::unique_ptr<SkarelFlushBuffer> flush);

  // For a put that has ended or begins a pause, and so gives up its room.
  void Vacate(SkarelFlushBuffer& flush);

 private:
  class Job;
  using Lock = std::unique_lock<std::mutex>;
  bool HasWork() const;
  bool CallThread(Lock& lock);
  void Work();

  Gate& gate_;
  std::mutex mutex_;  // guards what follows
  std::deque<std::unique_ptr<SkarelFlushBuffer>> new_;
  std::deque<std::unique_ptr<SkarelFlushBuffer>> resumed_;
  uint64_t roomTaken_ = 0;
  bool isThreadCalled_ = false;  // the job is in the write queue
};

}  // namespace kivo::fs
