#include "fs/client/skarel/cc/job_lanes.h"

#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/common/thread.h"

namespace kivo::fs {

void JobLanes::Run(std::shared_ptr<const void> owner, Lane lane, std::function<void()> job) {
  {
    std::lock_guard lock(mutex_);
    const auto [place, isNew] = lanes_.try_emplace(lane);
    place->second.push_back(std::move(job));
    if (!isNew) return;
  }
  const auto drain = [this, owner = std::move(owner), lane] { Drain(lane); };
  if (StartThread(threadName_, drain) != 0) g_WriteQueue.ScheduleAsyncRequest(drain);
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
