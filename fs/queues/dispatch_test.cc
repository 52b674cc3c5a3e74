/*
 * Tests the dispatcher with real threads. Two tests bind a queue to their own thread and call
 * Dispatch there, so their callbacks may use locals. The others give queues to detached threads,
 * keep what those threads touch in statics, and learn through semaphores when the callbacks have
 * run.
 */
#include "fs/queues/dispatch.h"

#include <gtest/gtest.h>

#include <semaphore>

namespace kivo::fs {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// A posted lambda that owns its record.
struct Task {
  std::function<void()> run;
  GlobalDispatchWA wa;

  static void Run(void* arg, int) { static_cast<Task*>(arg)->run(); }
  void Post(uint32_t queue) { GlobalDispatch::ExecuteAt(queue, &Run, this, 0, &wa); }
  void After(uint64_t millis) { GlobalDispatch::AddTimed(millis, &Run, this, 0, &wa); }
};

// A queue served until the test's process ends, as every queue is.
void Serve(uint32_t queue) {
  std::thread([queue] {
    GlobalDispatch::SetMyCpuQid(queue);
    GlobalDispatch::Dispatch(true);
  }).detach();
}

TEST(Dispatch, KeepsTheOrderOfEachPosterAndLosesNothing) {
  constexpr int kPosters = 8, kPosts = 20000;
  static int seen[kPosters];
  static int late = 0;
  static std::counting_semaphore<> done(0);
  struct Post {
    GlobalDispatchWA wa;
    int poster;
  };
  static std::vector<Post> posts(kPosters * kPosts);
  Serve(GlobalDispatch::CpuQ_FS);
  std::vector<std::jthread> threads;
  for (int poster = 0; poster < kPosters; poster++) {
    threads.emplace_back([poster] {
      for (int i = 0; i < kPosts; i++) {
        Post& post = posts[poster * kPosts + i];
        post.poster = poster;
        GlobalDispatch::ExecuteAt(
            GlobalDispatch::CpuQ_FS,
            [](void* arg, int number) {
              int poster = static_cast<Post*>(arg)->poster;
              // The post's number travels as err: a poster's third post carries 2 and must find
              // seen at 2. Until the last release only the queue's thread touches these counters,
              // so plain ints do.
              late += seen[poster]++ != number;
              if (seen[poster] == kPosts) done.release();
            },
            &post, i, &post.wa);
        if (i % 64 == 0) std::this_thread::yield();  // let the queue fall asleep now and then
      }
    });
  }
  for (int i = 0; i < kPosters; i++) done.acquire();
  EXPECT_EQ(late, 0);
}

// Two queues wake each other a thousand times: one lost wake-up and the test hangs.
TEST(Dispatch, WakesASleepingQueue) {
  static std::binary_semaphore done(0);
  static int turns = 0;
  static Task ball;
  ball.run = [] {
    // Only one post is under way at a time, so turns needs no lock though two threads count it.
    if (++turns == 20000) return done.release();
    bool here = GlobalDispatch::GetMyQid() == GlobalDispatch::CpuQ_FS;
    ball.Post(here ? GlobalDispatch::CpuQ_IOMgr : GlobalDispatch::CpuQ_FS);
  };
  Serve(GlobalDispatch::CpuQ_FS);
  Serve(GlobalDispatch::CpuQ_IOMgr);
  ball.Post(GlobalDispatch::CpuQ_FS);
  done.acquire();
}

TEST(Dispatch, TimersAreStableAndNeverEarly) {
  GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_FS);
  EXPECT_EQ(GlobalDispatch::TimeTillFirstEvent(), -1);
  std::string ran;
  Task far, second, third, first;
  Clock::time_point start = Clock::now();
  far.run = [&] { ADD_FAILURE() << "ran hours early"; };
  second.run = [&] { ran += '2'; };
  third.run = [&] { ran += '3'; };
  first.run = [&] {
    ran += '1';
    EXPECT_GE(Clock::now() - start, milliseconds(5));
  };
  // The largest delay there is: simply added to the present time it would wrap round to one less
  // than now, and the timer would run at once.
  far.After(UINT64_MAX);
  second.After(20);
  third.After(20);
  first.After(5);
  EXPECT_GT(GlobalDispatch::TimeTillFirstEvent(), 0);
  while (ran.size() < 3) GlobalDispatch::Dispatch(false);
  EXPECT_EQ(ran, "123");
  EXPECT_GE(Clock::now() - start, milliseconds(20));
}

TEST(Dispatch, ASleepingQueueRunsItsTimersAndWhatIsPostedMeanwhile) {
  static std::binary_semaphore posted(0), timed(0);
  static Task start, timer, post;
  static Clock::time_point due;
  start.run = [] {
    due = Clock::now() + milliseconds(100);
    timer.After(100);
  };
  timer.run = [] { timed.release(); };
  post.run = [] { posted.release(); };
  Serve(GlobalDispatch::CpuQ_FS);
  start.Post(GlobalDispatch::CpuQ_FS);
  // Gives the queue time to fall asleep on its 100 ms timer, so that the post has to cut that wait
  // short.
  std::this_thread::sleep_for(milliseconds(5));
  post.Post(GlobalDispatch::CpuQ_FS);
  posted.acquire();
  timed.acquire();
  EXPECT_GE(Clock::now(), due);
}

// The protocol of an event loop: one pass a turn, then a wait that the first post ends.
TEST(Dispatch, ServesAnEventLoopInPassesAndWakesItOnce) {
  static int wakes = 0;
  GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_Rpc1, 0, [](void*) { wakes++; }, nullptr);
  int ran = 0;
  std::vector<Task> tasks(300);
  for (Task& task : tasks) task.run = [&] { ran++; };
  auto postAll = [&] {
    // The temporary jthread joins at the end of this statement, so all 300 posts are made when
    // postAll returns.
    std::jthread([&] {
      for (Task& task : tasks) task.Post(GlobalDispatch::CpuQ_Rpc1);
    });
  };

  postAll();
  EXPECT_EQ(wakes, 0);
  // One pass runs at most 256 callbacks: 44 of the 300 are left, hence true. The second pass runs
  // those, and its false means that the queue counts as asleep.
  EXPECT_TRUE(GlobalDispatch::Dispatch(true));
  EXPECT_EQ(ran, 256);
  EXPECT_FALSE(GlobalDispatch::Dispatch(true));
  EXPECT_EQ(ran, 300);

  postAll();  // the loop sleeps
  EXPECT_EQ(wakes, 1);
  EXPECT_TRUE(GlobalDispatch::Dispatch(true));
  EXPECT_FALSE(GlobalDispatch::Dispatch(true));
  // The last pass left the queue asleep; without this call the next post would raise wakes to 2.
  GlobalDispatch::MarkInDispatch();
  postAll();  // the loop is busy with its sockets
  EXPECT_EQ(wakes, 1);

  CallbackFunc history[9] = {};
  // The array has room for 9 but 8 come back, so the newest is at index 7.
  EXPECT_EQ(GlobalDispatch::GetDispatchHistory(GlobalDispatch::CpuQ_Rpc1, history), 8);
  EXPECT_EQ(history[7], &Task::Run);
}

}  // namespace
}  // namespace kivo::fs
