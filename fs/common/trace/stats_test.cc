/*
 * Exercises the counters that processes share through System V shared memory. The first three
 * tests cover a private segment reached by its id, a keyed segment that is created, attached and
 * replaced by a larger one, and changes to its mode and owner. The last two cover the port read
 * from the configuration and counting with no segment attached. Tests with a key build it from the
 * process id, so within one process they share the same key and each must remove its segment
 * before the next begins.
 */
#include "fs/common/trace/stats.h"

#include <gtest/gtest.h>
#include <sys/shm.h>
#include <unistd.h>

#include <fstream>

#include "testing/temp_home.h"

namespace kivo::fs {
namespace {

// A key that no other process uses, and its segment removed at the end.
struct SegmentKey {
  // Linux process ids stay below 2^22, so they never reach the top byte and two live processes get
  // different keys.
  SegmentKey() : key(0x4b000000 | getpid()) {}
  // Size 0 looks up the existing segment whatever its size. IPC_RMID frees the key at once, while
  // the memory lives on until the last mapping of it is gone.
  ~SegmentKey() { shmctl(shmget(key, 0, 0), IPC_RMID, nullptr); }
  const int key;
};

TEST(Stats, PrivateSegmentIsSharedByItsId) {
  int shmid;
  Stats* stats = Stats::CreateAnonymousShm(sizeof(Stats), &shmid, StatsProcessIdClient);
  ASSERT_NE(stats, nullptr);
  stats->client.readrpcscompleted += 5;
  stats->client.readrpcscompleted--;

  const StatsProcessInfo& info = stats->attachedProcesses[StatsProcessIdClient];
  EXPECT_STREQ(info.procName, "CLNT");
  EXPECT_EQ(info.pid, getpid());
  EXPECT_EQ(stats->lastPid, getpid());
  // The start time counts clock ticks since boot: at 100 ticks per second, 12345 means 123.45
  // seconds. The comparison below allows one second of slack.
  const double sinceBoot = static_cast<double>(info.startTime) / sysconf(_SC_CLK_TCK);
  double uptime = 0;
  std::ifstream("/proc/uptime") >> uptime;
  EXPECT_LE(sinceBoot, uptime + 1);

  // A marker: attaching by id must neither overwrite the last pid nor fill in a process slot.
  stats->lastPid = 1;
  const Stats* viewed = Stats::AttachShm(shmid, StatsProcessIdQelt);
  ASSERT_NE(viewed, nullptr);
  EXPECT_EQ(viewed->client.readrpcscompleted, 4u);
  EXPECT_EQ(viewed->lastPid, 1);
  EXPECT_EQ(viewed->attachedProcesses[StatsProcessIdQelt].pid, 0);
}

TEST(Stats, KeyedSegmentGrowsWhenTooSmall) {
  const SegmentKey segment;
  const int size = sizeof(Stats);
  EXPECT_EQ(Stats::AttachShm(segment.key, size, StatsProcessIdQUON), nullptr);

  Stats* first = Stats::CreateShm(segment.key, size, StatsProcessIdFuse, 0600);
  ASSERT_NE(first, nullptr);
  first->rpc.pokes = 7;
  Stats* second = Stats::AttachShm(segment.key, size, StatsProcessIdQUON);
  ASSERT_NE(second, nullptr);
  EXPECT_EQ(second->rpc.pokes, 7u);
  EXPECT_STREQ(first->attachedProcesses[StatsProcessIdQUON].procName, "QUON");

  // The segment exists but is too small, so attaching fails, while creating replaces it. The new
  // one counts from 0, and the old mapping still reads 7.
  EXPECT_EQ(Stats::AttachShm(segment.key, 100 * size, StatsProcessIdQUON), nullptr);
  Stats* grown = Stats::CreateShm(segment.key, 100 * size, StatsProcessIdFuse, 0600);
  ASSERT_NE(grown, nullptr);
  EXPECT_EQ(grown->rpc.pokes, 0u);
  EXPECT_EQ(first->rpc.pokes, 7u);
}

TEST(Stats, ChangesOwnerAndMode) {
  const SegmentKey segment;
  ASSERT_NE(Stats::CreateShm(segment.key, sizeof(Stats), StatsProcessIdFuse, 0600), nullptr);
  const auto change = [&](uint32_t mode, const char* user, const char* group) {
    return Stats::ShmChangePerms(segment.key, sizeof(Stats), mode, user, group);
  };
  EXPECT_EQ(change(0, nullptr, nullptr), 0);
  EXPECT_EQ(change(0640, nullptr, nullptr), 0);
  // Both failing calls pass mode 0, and the mode read back below is still the 0640 set before
  // them.
  EXPECT_EQ(change(0, "no-such-user", nullptr), ENOENT);
  EXPECT_EQ(change(0, nullptr, "no-such-group"), ENOENT);
  shmid_ds state;
  ASSERT_EQ(shmctl(shmget(segment.key, 0, 0), IPC_STAT, &state), 0);
  EXPECT_EQ(state.shm_perm.mode & 0777, 0640);
}

TEST(Stats, KeyOfTheNodeIsTheFileServersPort) {
  const kivo::testing::TempHome home;
  EXPECT_EQ(Stats::GetYormPort(), 5660);
  // A blank after the equals sign is accepted, and so is a last line without a newline. A blank
  // before the sign makes it another key, so the default port stays.
  const std::pair<const char*, int> cases[] = {{"# none\n", 5660},
                                               {"a=b\n\nyorm.server.port=7777\n", 7777},
                                               {"yorm.server.port= 7778", 7778},
                                               {"yorm.server.port =7779\n", 5660}};
  for (const auto& [text, port] : cases) {
    home.Write("conf/yorm.conf", text);
    EXPECT_EQ(Stats::GetYormPort(), port) << text;
  }
}

TEST(Stats, CountsBeforeThereIsASegment) {
  // Two separate calls must reach the same storage, or the count would be lost.
  StatsOf(kStatsInstances - 1).rpc.rdma.numConnects++;
  EXPECT_EQ(StatsOf(kStatsInstances - 1).rpc.rdma.numConnects, 1u);
}

}  // namespace
}  // namespace kivo::fs
