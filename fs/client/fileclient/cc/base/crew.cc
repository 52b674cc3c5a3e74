#include "fs/client/fileclient/cc/base/crew.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>

#include "fs/common/errors.h"
#include "fs/common/periodic_thread.h"
#include "fs/common/thread.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

constexpr std::chrono::milliseconds kLookEvery{500};
constexpr int kLooksUntilStuck = 4;  // while others of the crew get on
constexpr std::chrono::seconds kIdleUntilEnd{60};

// Looks at all crews. A thread of its own, so that no job can hold it up.
class CrewWatch {
 public:
  static void Add(Crew* crew) {
    static auto& watch = *new CrewWatch;
    std::lock_guard lock(watch.mutex_);
    watch.crews_.push_back(crew);
    if (watch.thread_) return;
    auto thread = std::make_unique<PeriodicThread>();
    const int err = thread->Start("CrewWatch", kLookEvery, [] { watch.LookAtAll(); });
    if (err == 0) watch.thread_ = std::move(thread);  // else the next crew tries again
  }

 private:
  void LookAtAll() {
    std::unique_lock lock(mutex_);
    const std::vector<Crew*> crews = crews_;
    lock.unlock();
    for (Crew* crew : crews) {
      crew->Look();
      crew->Looked();
    }
  }

  std::mutex mutex_;  // guards what follows
  std::vector<Crew*> crews_;
  std::unique_ptr<PeriodicThread> thread_;
};

int Crew::Start(size_t threads, bool getsHelp) {
  getsHelp_ = getsHelp;
  {
    std::lock_guard lock(mutex_);
    numThreads_ = threads;
  }
  const int err = StartThreads(threads);
  std::unique_lock lock(mutex_);
  size_ = numThreads_;
  lock.unlock();
  if (size_ == 0) return err;
  CrewWatch::Add(this);
  return 0;
}

// They count already.
int Crew::StartThreads(size_t count) {
  for (; count > 0; --count) {
    std::unique_lock lock(mutex_);
    const std::string name = name_ + std::to_string(numStarted_++);
    lock.unlock();
    if (int err = StartThread(name.c_str(), [this] { Work(); })) {
      KTRACE(Client, Err, "Error starting thread %s: %s(%d)", name.c_str(), STRERROR(err), err);
      lock.lock();
      numThreads_ -= count;
      return err;
    }
  }
  return 0;
}

void Crew::Add(std::unique_lock<std::mutex> lock, const AsyncTask& job, bool isOneOfMany) {
  jobs_.push_back(job);
  isOneOfMany ? idle_.WakeOneUnlessComing(std::move(lock)) : idle_.WakeOne(std::move(lock));
}

void Crew::AddFromJob(const AsyncTask& job) {
  std::unique_lock lock(mutex_);
  if (!IsMine() || current_->next < current_->batch.size()) {
    return Add(std::move(lock), job, /*isOneOfMany=*/true);
  }
  jobs_.push_back(job);
}

// False when the thread is to end.
bool Crew::WaitForJobs(std::unique_lock<std::mutex>& lock) {
  while (jobs_.empty()) {
    if (numThreads_ > mostThreads_) return false;
    idle_.Wait(lock);
  }
  return true;
}

void Crew::Work() {
  Worker me;
  me.crew = this;
  current_ = &me;
  std::unique_lock lock(mutex_);
  workers_.push_back(&me);
  while (WaitForJobs(lock)) {
    const size_t share = (jobs_.size() + numThreads_ - 1) / numThreads_;
    const auto end = jobs_.begin() + std::min(mostAtOnce_, share);
    me.batch.assign(jobs_.begin(), end);
    jobs_.erase(jobs_.begin(), end);
    me.next = 1;
    me.isAtWork = true;
    me.seen = me.ended;
    me.looks = -1;
    Taken(me.batch.size());
    jobs_.empty() ? lock.unlock() : idle_.WakeOneUnlessComing(std::move(lock));
    Run(&me);
    Ran();
    lock = std::unique_lock(mutex_);
    me.isAtWork = false;
  }
  std::erase(workers_, &me);
  --numThreads_;
  current_ = nullptr;
  if (numThreads_ > mostThreads_) idle_.WakeOne(std::move(lock));  // to end as well
}

void Crew::Run(Worker* me) {
  constexpr auto kRelaxed = std::memory_order_relaxed;  // the mutex orders the rest
  for (size_t i = 0; i < me->batch.size(); i = me->next.fetch_add(1, kRelaxed)) {
    const AsyncTask job = me->batch[i];
    job.func(job.arg, job.err);
    me->ended.store(me->ended.load(kRelaxed) + 1, kRelaxed);
  }
}

// Counts the threads that are stuck. Jobs that a thread which may be stuck has taken along, but not
// begun, go back to the pool.
size_t Crew::CountStuck() {
  uint64_t ended = 0;
  for (const Worker* worker : workers_) ended += worker->ended;
  const bool stands = std::exchange(endedBefore_, ended) == ended;
  size_t stuck = 0;
  bool isAnyStuck = false;
  for (Worker* worker : workers_) {
    if (!worker->isAtWork) continue;
    const uint64_t now = worker->ended;
    worker->looks = std::exchange(worker->seen, now) == now ? worker->looks + 1 : 0;
    if (worker->looks < 1) continue;
    isAnyStuck = true;
    if (stands || worker->looks >= kLooksUntilStuck) ++stuck;
    const size_t size = worker->batch.size();
    const size_t next = worker->next.exchange(size);
    if (next >= size) continue;
    jobs_.insert(jobs_.begin(), worker->batch.begin() + next, worker->batch.end());
    Taken(-static_cast<ptrdiff_t>(size - next));
  }
  isAnyStuck_ = isAnyStuck;
  return stuck;
}

// The usual number stays beside those at work.
void Crew::LetIdleOnesEnd() {
  const size_t needed = size_ + std::ranges::count(workers_, true, &Worker::isAtWork);
  const auto now = std::chrono::steady_clock::now();
  if (numThreads_ <= needed) neededAt_ = now;
  mostThreads_ = now - neededAt_ < kIdleUntilEnd ? SIZE_MAX : needed;
}

void Crew::Look() {
  std::unique_lock lock(mutex_);
  const size_t stuck = CountStuck();
  LetIdleOnesEnd();
  if (jobs_.empty() && numThreads_ <= mostThreads_) return;
  if (!idle_.empty()) return idle_.WakeOne(std::move(lock));  // to end, or for what was put back
  const size_t most = std::min(size_ + 2 * stuck, std::max<size_t>(size_, most_));
  if (!getsHelp_ || numThreads_ >= most) return;
  const size_t count = std::min(jobs_.size(), most - numThreads_);
  numThreads_ += count;
  lock.unlock();
  (void)StartThreads(count);  // what fails now is tried again at the next look
}

bool LateCrew::HasThreads(size_t threads) {
  if (size() != 0) return true;
  static std::mutex starting;
  std::lock_guard lock(starting);
  return size() != 0 || Start(threads) == 0;
}

}  // namespace kivo::fs
