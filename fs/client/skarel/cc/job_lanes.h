// Jobs that wait for servers. Those of one lane run one after the other, and a thread stays with a
// lane as long as it has any. The threads serve all lanes of the process that have the same name.
// A silent server holds up its own lanes and nothing else: others take the place of threads that
// are stuck, which the few of the write queue could not promise.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

namespace kivo::fs {

struct LateCrew;

class JobLanes {
 public:
  using Lane = std::pair<const void*, uint64_t>;

  // Jobs that wait for those of other lanes need a name of their own.
  explicit JobLanes(const char* threadName);

  // `owner`, which keeps this object alive, is held until the job has run.
  void Run(std::shared_ptr<const void> owner, Lane lane, std::function<void()> job);

 private:
  struct Turn;

  void Drain(Lane lane);

  LateCrew& threads_;
  std::mutex mutex_;  // guards what follows
  std::map<Lane, std::deque<std::function<void()>>> lanes_;
};

}  // namespace kivo::fs
