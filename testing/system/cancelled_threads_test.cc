// A host cancels threads that are inside the library, which must not end the process.
#include <gtest/gtest.h>
#include <pthread.h>
#include <unistd.h>

#include <random>

#include "include/kivo/hdfs.h"
#include "include/kivo/streams.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace {

using Step = void (*)(void**);

struct Host {
  Step step;
  void* handle;
};

// Cancels the thread after up to two milliseconds, wherever it is then.
void RunAndCancel(Host* host) {
  static std::minstd_rand random;
  const auto run = [](void* arg) -> void* {
    auto* host = static_cast<Host*>(arg);
    host->step(&host->handle);
    while (true) pause();
  };
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, nullptr, run, host), 0);
  usleep(random() % 2000);
  ASSERT_EQ(pthread_cancel(thread), 0);
  ASSERT_EQ(pthread_join(thread, nullptr), 0);
}

TEST(CancelledThreads, DoNotEndTheirProcess) {
  kivo::fs::standin::StandInCluster cluster;
  const kivo::fs::standin::KivoHome home{{&cluster}};
  for (int i = 0; i < 200; ++i) {
    Host leaves{[](void** fs) { hdfsDisconnect(static_cast<hdfsFS>(*fs)); },
                hdfsConnectNewInstance("default", 0)};
    ASSERT_TRUE(leaves.handle);
    RunAndCancel(&leaves);

    Host reads{[](void** consumer) { (void)streams_consumer_create(nullptr, consumer); }, nullptr};
    RunAndCancel(&reads);
    if (reads.handle) {
      EXPECT_EQ(streams_consumer_destroy(reads.handle), 0);
    }
  }
}

}  // namespace
