/*
 * Tests an EventLoop that runs on a detached thread, where Run() first ties it to the queue
 * CpuQ_Rpc. Handlers and posted functions run on that thread and release a semaphore that the
 * test's thread acquires, so each wait also orders the data they share. Sockets are added before
 * Run(), so the loop knows them from its first wait.
 */
#include "fs/rpc/event_loop.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <semaphore>

#include "fs/queues/dispatch.h"

namespace kivo::fs {
namespace {

// One end of a socket pair in the loop, the other in the test's hand.
struct Socket final : SocketHandler {
  UniqueFd near, far;
  // Set before the socket is added: calling an empty std::function throws.
  std::function<void(uint32_t)> ready;

  Socket() {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends), 0);
    near.Reset(ends[0]);
    far.Reset(ends[1]);
  }
  void SocketReady(uint32_t events) override { ready(events); }
};

struct Fixture : testing::Test {
  // Lives as long as the process: the loop never ends.
  EventLoop& loop = *new EventLoop;
  // Static, because the loop's thread can outlive the fixture. It holds one release at most, so
  // each must be acquired before the next.
  static inline std::binary_semaphore done{0};

  void SetUp() override { ASSERT_EQ(loop.Init(), 0); }
  void Run() {
    // Binds the EventLoop itself and not `this`, as the thread goes on after the fixture is gone.
    std::thread([&loop = loop] {
      auto wake = [](void* loop) { static_cast<EventLoop*>(loop)->Wake(); };
      GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_Rpc, 0, wake, &loop);
      loop.Run();
    }).detach();
  }
  static void Done(void* done, int) { static_cast<std::binary_semaphore*>(done)->release(); }
  // Returns once the loop has run what was posted, and handled what was ready, before.
  void RoundTrip() {
    // May live on the stack because acquire() returns only after Done has run.
    GlobalDispatchWA wa;
    GlobalDispatch::ExecuteAt(GlobalDispatch::CpuQ_Rpc, &Done, &done, 0, &wa);
    done.acquire();
  }
};

using EventLoopTest = Fixture;

TEST_F(EventLoopTest, ServesSocketsPostsAndTimers) {
  Socket& socket = *new Socket;
  static GlobalDispatchWA wa;
  socket.ready = [&](uint32_t events) {
    char byte;
    // Taking the byte ends the readiness. Without a byte no timer is set, so `wa` is not queued a
    // second time.
    if (!(events & EPOLLIN) || read(socket.near.get(), &byte, 1) != 1) return;
    GlobalDispatch::AddTimed(1, &Done, &done, 0, &wa);
  };
  ASSERT_EQ(loop.Add(socket.near.get(), &socket), 0);
  Run();
  for (int i = 0; i < 10; i++) {
    RoundTrip();
    ASSERT_EQ(write(socket.far.get(), "x", 1), 1);
    done.acquire();
  }
}

// Two sockets become ready at once, and whoever comes first removes and deletes the other.
TEST_F(EventLoopTest, DropsWhatWasReportedOfARemovedSocket) {
  // Nothing is written to either pair: an idle connected socket is ready just for writing, and
  // that is the event this test waits for.
  static std::array<Socket*, 2> sockets = {new Socket, new Socket};
  static int calls = 0;
  for (int i : {0, 1}) {
    sockets[i]->ready = [this, i](uint32_t) {
      calls++;
      Socket* other = std::exchange(sockets[1 - i], nullptr);
      loop.Remove(other->near.get(), other);
      delete other;
      done.release();
    };
    ASSERT_EQ(loop.Add(sockets[i]->near.get(), sockets[i]), 0);
  }
  Run();
  done.acquire();
  // The handler's release can come before the loop is through with its batch; the round trip waits
  // for the rest before `calls` is read.
  RoundTrip();
  EXPECT_EQ(calls, 1);
}

TEST_F(EventLoopTest, LetsACallerTakeItsPlaceOnlyWhileItWaits) {
  static std::thread::id ranOn[2];
  static uint32_t queue;
  static GlobalDispatchWA wa;
  auto step = [](void*) {
    ranOn[0] = std::this_thread::get_id();
    queue = GlobalDispatch::GetMyQid();
    auto posted = [](void*, int) {
      ranOn[1] = std::this_thread::get_id();
      done.release();
    };
    GlobalDispatch::Execute(posted, nullptr, 0, &wa);
    return true;
  };
  auto takePlace = [&] { return loop.RunInPlace(0, GlobalDispatch::CpuQ_Rpc, step, nullptr); };
  EXPECT_FALSE(takePlace());  // it does not run yet
  // The thread may not have reached its wait yet, so the place is asked for until it is given.
  Run();
  while (!takePlace()) std::this_thread::yield();
  done.acquire();
  EXPECT_EQ(ranOn[0], std::this_thread::get_id());
  EXPECT_NE(ranOn[1], std::this_thread::get_id());
  EXPECT_EQ(queue, GlobalDispatch::CpuQ_Rpc);
  EXPECT_EQ(GlobalDispatch::GetMyQid(), 0);

  static std::binary_semaphore started{0}, goOn{0};
  auto work = [](void*, int) {
    started.release();
    goOn.acquire();
  };
  GlobalDispatch::ExecuteAt(GlobalDispatch::CpuQ_Rpc, work, nullptr, 0, &wa);
  // From here the loop's thread is inside `work` and not waiting, so its place must be refused.
  started.acquire();
  EXPECT_FALSE(takePlace());
  goOn.release();
}

}  // namespace
}  // namespace kivo::fs
