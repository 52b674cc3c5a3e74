#include "fs/client/fileclient/cc/base/step_threads.h"

#include <string>

#include "fs/common/blocking_queue.h"
#include "fs/common/errors.h"
#include "fs/common/thread.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

thread_local const void* t_pool = nullptr;

class Pool {
 public:
  Pool(const char* name, int size) : name_(name), size_(size) {}

  void Run(AsyncTask* task) {
    tasks_.Enqueue(task);
    std::lock_guard lock(startMutex_);
    for (; started_ < size_; ++started_) {
      const auto work = [this] {
        t_pool = this;
        for (;;) {
          const AsyncTask next = *tasks_.Dequeue();
          next.func(next.arg, next.err);
        }
      };
      if (int err = StartThread((name_ + std::to_string(started_)).c_str(), work)) {
        KTRACE(Client, Err, "Error creating %s%d: %s(%d)", name_.c_str(), started_, STRERROR(err),
               err);
        break;
      }
    }
  }

 private:
  const std::string name_;
  const int size_;
  BlockingQueue<AsyncTask*> tasks_;
  std::mutex startMutex_;
  int started_ = 0;
};

// Never destroyed: their threads end with the process.
Pool& LookUps() {
  static auto* pool = new Pool("LookUp", 4);
  return *pool;
}
Pool& Others() {
  static auto* pool = new Pool("BlockingStep", kStepThreads);
  return *pool;
}

}  // namespace

void RunStep(AsyncTask* task, bool othersWait) { (othersWait ? LookUps() : Others()).Run(task); }
bool IsOnStepThread() { return t_pool; }
bool IsOnLookUpThread() { return t_pool == &LookUps(); }

}  // namespace kivo::fs
