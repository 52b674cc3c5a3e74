// One operation with a callback, for a test to wait for.
//
//   TestCall call;
//   file.pread(into, 0, 100, nullptr, call.Done, &call, &call.wa);
//   EXPECT_EQ(call.Get(), 100);
#pragma once

#include <cerrno>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <optional>

#include "fs/client/fileclient/cc/base/op.h"

namespace kivo::fs {

class TestCall {
 public:
  static void Done(void* arg, int result) {
    auto* call = static_cast<TestCall*>(arg);
    const int err = errno;
    std::lock_guard lock(call->mutex_);
    if (call->result_) abort();  // called back twice
    call->result_ = result;
    call->error = err;
    call->queue = GlobalDispatch::GetMyQid();
    call->wasOnExecutor = AsyncTaskExecutor::IsOnExecutor();
    call->ended_.notify_all();
  }

  bool HasEnded() {
    std::lock_guard lock(mutex_);
    return result_.has_value();
  }
  // Waits for the result. Then it can serve another call.
  int Get() {
    std::unique_lock lock(mutex_);
    if (!ended_.wait_for(lock, std::chrono::minutes(1), [this] { return result_.has_value(); })) {
      abort();
    }
    return *std::exchange(result_, {});
  }

  Op wa;
  // As the callback found them.
  int error = 0;
  uint32_t queue = 0;
  bool wasOnExecutor = false;

 private:
  std::mutex mutex_;
  std::condition_variable ended_;
  std::optional<int> result_;
};

}  // namespace kivo::fs
