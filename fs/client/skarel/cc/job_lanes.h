// Jobs that wait for servers. Those of one lane run one after the other, on a thread that lasts as
// long as the lane has any. So a silent server holds up its own lanes and nothing else, which the
// few threads of the write queue could not promise.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

namespace kivo::fs {

class JobLanes {
 public:
  using Lane = std::pair<const void*, uint64_t>;

  explicit JobLanes(const char* threadName) : threadName_(threadName) {}

  // `owner`, which keeps this object alive, is held until the job has run.
  void Run(std::shared_ptr<const void> owner, Lane lane, std::function<void()> job);

 private:
  void Drain(Lane lane);

  const char* const threadName_;
  std::mutex mutex_;  // guards what follows
  std::map<Lane, std::deque<std::function<void()>>> lanes_;
};

}  // namespace kivo::fs
