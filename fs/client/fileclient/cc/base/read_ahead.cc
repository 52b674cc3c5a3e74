#include "fs/client/fileclient/cc/base/read_ahead.h"

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/common/blocking_queue.h"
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
    work_.Enqueue(std::move(work));
    return true;
  }

  bool HandOver(std::function<void()> work) { return work_.HandOver(std::move(work)); }
  int numThreads() const { return numThreads_; }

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
    while (true) work_.Dequeue()();
  }

  BlockingQueue<std::function<void()>> work_;
  int numThreads_ = 0;  // constant after the constructor
};

}  // namespace

bool ReadAhead(std::function<void()> work) { return RAList::Get().enq(std::move(work)); }
bool ReadAheadAtOnce(std::function<void()> work) { return RAList::Get().HandOver(std::move(work)); }
bool HasReadAheadThreads() { return RAList::Get().numThreads() > 0; }

}  // namespace kivo::fs
