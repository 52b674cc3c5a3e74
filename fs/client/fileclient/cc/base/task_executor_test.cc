/*
 * Follows the executor from before its start through four tasks on one thread. The executor is
 * shared by the whole process, so the first check needs it not yet started.
 */
#include "fs/client/fileclient/cc/base/task_executor.h"

#include <gtest/gtest.h>

#include <future>
#include <vector>

namespace kivo::fs {
namespace {

TEST(AsyncTaskExecutor, RunsTasksInTheirOrder) {
  static std::vector<int> ran;  // by the one thread
  AsyncTask tasks[3];
  for (int i = 0; i < 3; ++i) tasks[i] = {[](void*, int err) { ran.push_back(err); }, nullptr, i};
  EXPECT_EQ(AsyncTaskExecutor::SubmitTask(&tasks[0]), -1);

  EXPECT_EQ(AsyncTaskExecutor::Init(1), 0);
  // Changes nothing, since a thread already runs.
  EXPECT_EQ(AsyncTaskExecutor::Init(10), 0);
  for (AsyncTask& task : tasks) EXPECT_EQ(AsyncTaskExecutor::SubmitTask(&task), 0);

  // As the callback of an operation that failed with 110.
  std::promise<int> result;
  AsyncTask last{[](void* arg, int err) { static_cast<std::promise<int>*>(arg)->set_value(err); },
                 &result};
  const CallbackFunc callback = AsyncTaskExecutor::SubmitTask;
  callback(&last, 110);
  // Waits for the last task. With a single thread the three before it have ended, so `ran` can be
  // read without a lock.
  EXPECT_EQ(result.get_future().get(), 110);
  EXPECT_EQ(ran, (std::vector<int>{0, 1, 2}));
  EXPECT_EQ(AsyncTaskExecutor::GetServicedCount(), 4u);
}

}  // namespace
}  // namespace kivo::fs
