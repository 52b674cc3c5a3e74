#include "fs/client/fileclient/cc/base/read_ahead.h"

#include <condition_variable>
#include <deque>
#include <mutex>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/common/thread.h"

namespace kivo::fs {
namespace {

// What is to be done, the oldest first. Never destroyed: its threads end with the process.
class RAList {
 public:
  static RAList& Get() {
    static auto* list = new RAList;
    return *list;
  }

  bool enq(std::function<void()> work) {
    if (numThreads_ == 0) return false;
    {
      std::lock_guard lock(mutex_);
      work_.push_back(std::move(work));
    }
    added_.notify_one();
    return true;
  }

 private:
  RAList() {
    const int asked = ClientSettings().maxRAThreads;
    const int wanted = asked == 0 ? 16 : std::min(asked, 64);
    while (numThreads_ < wanted) {
      const std::string name = "ReadAhead" + std::to_string(numThreads_);
      if (StartThread(name.c_str(), [this] { Run(); }) != 0) break;
      ++numThreads_;
    }
  }

  void Run() {
    std::unique_lock lock(mutex_);
    while (true) {
      added_.wait(lock, [this] { return !work_.empty(); });
      const std::function<void()> work = std::move(work_.front());
      work_.pop_front();
      lock.unlock();
      work();
      lock.lock();
    }
  }

  std::mutex mutex_;  // guards the work
  std::condition_variable added_;
  std::deque<std::function<void()>> work_;
  int numThreads_ = 0;  // constant after the constructor
};

}  // namespace

bool ReadAhead(std::function<void()> work) { return RAList::Get().enq(std::move(work)); }

}  // namespace kivo::fs
