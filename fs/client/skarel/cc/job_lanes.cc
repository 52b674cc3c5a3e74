#include "fs/client/skarel/cc/job_lanes.h"

#include <string>

#include "fs/client/fileclient/cc/base/crew.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"

namespace kivo::fs {
namespace {

constexpr size_t kThreads = 16;
// Of a thousand streams on several servers, those of one may keep a thread each, or more.
constexpr size_t kMostThreads = 1024;

LateCrew& ThreadsNamed(const char* name) {
  static std::mutex mutex;
  // Never destroyed: their threads end with the process.
  static auto& crews = *new std::map<std::string, LateCrew, std::less<>>;
  std::lock_guard lock(mutex);
  return crews.try_emplace(name, name, /*mostAtOnce=*/1, kMostThreads).first->second;
}

}  // namespace

// One lane's, until it has no jobs.
struct JobLanes::Turn {
  std::shared_ptr<const void> owner;
  JobLanes& lanes;
  Lane lane;
};

JobLanes::JobLanes(const char* threadName) : threads_(ThreadsNamed(threadName)) {}

void JobLanes::Run(std::shared_ptr<const void> owner, Lane lane, std::function<void()> job) {
  {
    std::lock_guard lock(mutex_);
    const auto [place, isNew] = lanes_.try_emplace(lane);
    place->second.push_back(std::move(job));
    if (!isNew) return;
  }
  const auto drain = [](void* arg, int) {
    const std::unique_ptr<Turn> turn(static_cast<Turn*>(arg));
    turn->lanes.Drain(turn->lane);
  };
  const AsyncTask task{drain, new Turn{std::move(owner), *this, lane}};
  if (threads_.HasThreads(kThreads)) return threads_.Add(task);
  g_WriteQueue.ScheduleAsyncRequest([task] { task.func(task.arg, 0); });
}

void JobLanes::Drain(Lane lane) {
  std::unique_lock lock(mutex_);
  for (auto& jobs = lanes_[lane]; !jobs.empty(); lock.lock()) {
    const std::function<void()> job = std::move(jobs.front());
    jobs.pop_front();
    lock.unlock();
    job();
  }
  lanes_.erase(lane);
}

}  // namespace kivo::fs
