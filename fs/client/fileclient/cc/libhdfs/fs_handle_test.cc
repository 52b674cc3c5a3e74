// One process that serves several users.
#include <fcntl.h>
#include <gtest/gtest.h>

#include <deque>

#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "include/kivo/hdfs.h"
#include "testing/cluster/side_by_side.h"

namespace {

using kivo::fs::AdvanceClock;
using kivo::fs::Eventually;
using kivo::fs::standin::KivoHome;
using kivo::fs::standin::SideBySide;
using kivo::fs::standin::StandInCluster;

// Two clusters, the first of them the default, and tickets that let the process act for others.
// The home takes the addresses of both clusters, so it must be declared after them.
struct FsHandle : testing::Test {
  FsHandle() {
    home.GiveTickets({.mayActForOthers = true});
    // In the default cluster daemon is 1 and bin is 2. If daemon's 1 were carried over to the far
    // cluster, he would be taken for bin there.
    far.renumbered = {{"daemon", {2, 2}}, {"bin", {1, 1}}};  // each has the other's number here
  }

  StandInCluster cluster{{.others = {"far"}, .serverKey = kivo::fs::standin::RandomBytes(32)}};
  StandInCluster far{{.name = "far", .serverKey = kivo::fs::standin::RandomBytes(32)}};
  KivoHome home{{&cluster, &far}};
};

TEST_F(FsHandle, ServesItsUserForLongerThanALeaveLasts) {
  const hdfsFS fs = hdfsConnectAsUser("default", 0, "daemon");
  ASSERT_TRUE(fs);
  EXPECT_EQ(hdfsCreateDirectory(fs, "/early"), 0);
  // The same handle has to work on both sides of this, without a new connect.
  cluster.callers().EndLeaves();
  EXPECT_EQ(hdfsCreateDirectory(fs, "/late"), 0);
  hdfsDisconnect(fs);
}

// A hard mount waits for the leave as for everything else that servers which are away would give.
TEST_F(FsHandle, WaitsForALeaveUntilTheLocationServiceIsBack) {
  const hdfsFS fs = hdfsConnectAsUser("default", 0, "daemon");
  const hdfsFile file = hdfsOpenFile(fs, "/file", O_WRONLY, 0, 0, 0);
  ASSERT_TRUE(file);
  cluster.habits.judgeData = 1;
  cluster.diva(0).Stop();
  // The leaves end while the diva is down, so a new one can't be had until the thread below starts
  // it again, 1.5 seconds later.
  cluster.callers().EndLeaves();
  std::jthread mends([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(1500));
    cluster.diva(0).Start();
    AdvanceClock(std::chrono::seconds(5));
  });
  EXPECT_EQ(hdfsWrite(fs, file, "late", 4), 4);
  EXPECT_EQ(hdfsFlush(fs, file), 0);
  EXPECT_EQ(hdfsCloseFile(fs, file), 0);
  EXPECT_EQ(cluster.Contents("/file"), "late");
  hdfsDisconnect(fs);
}

TEST_F(FsHandle, NobodyIsAskedAboutBecauseAnotherDisconnects) {
  const hdfsFS fs = hdfsConnectAsUser("default", 0, "daemon");
  // Makes a call for the user first and reads the counter after it. A lookup that this call causes
  // is thus in the count, and equal counts mean that neither the disconnect nor the second call
  // asked again.
  const auto asked = [&] {
    EXPECT_EQ(hdfsExists(fs, "/"), 0);
    return cluster.calls(kivo::fs::DivaProgramId, kivo::fs::diva::ResolveUserProc);
  };
  const uint64_t before = asked();
  hdfsDisconnect(hdfsConnect("default", 0));
  EXPECT_EQ(asked(), before);
  hdfsDisconnect(fs);
}

TEST_F(FsHandle, NobodyNeedsARightToActForHimself) {
  // True only if connecting and disconnecting both succeed; it leaves no handle open.
  const auto connects = [](uid_t uid) {
    const hdfsFS fs = hdfsConnectAsUid("default", 0, uid);
    return fs && hdfsDisconnect(fs) == 0;
  };
  const hdfsFS before = hdfsConnectAsUid("default", 0, 1);
  EXPECT_TRUE(before);
  home.GiveTickets({.mayActForOthers = false});
  AdvanceClock(std::chrono::seconds(31));  // when the client looks at it
  // Since the process could act for others before, FindUser refuses uid 1 rather than fall back to
  // the process user. The loss of the right is not seen at once, hence the polling.
  EXPECT_TRUE(Eventually([&] { return !connects(1); }));
  EXPECT_TRUE(connects(getuid()));
  hdfsDisconnect(before);
}

TEST_F(FsHandle, OnlyWhoMayNotWriteIsRefused) {
  const hdfsFS owner = hdfsConnectAsUser("default", 0, "daemon");
  const hdfsFS other = hdfsConnectAsUser("default", 0, "bin");
  for (StandInCluster* there : {&cluster, &far}) {
    SCOPED_TRACE(there->options().name);
    // Both clusters are reached through the same two handles, which were connected to the default
    // one; the path picks the cluster.
    const std::string path = "/kivo/" + there->options().name + "/f";
    const auto open = [&](hdfsFS fs, int flags) {
      return hdfsOpenFile(fs, path.c_str(), flags, 0, 0, 0);
    };
    ASSERT_EQ(hdfsCloseFile(owner, open(owner, O_WRONLY)), 0);
    ASSERT_EQ(hdfsChmod(owner, path.c_str(), 0666), 0);
    // Opened with O_APPEND, as a plain O_WRONLY would empty the file.
    const hdfsFile mine = open(owner, O_WRONLY | O_APPEND);
    const hdfsFile his = open(other, O_WRONLY | O_APPEND);
    ASSERT_TRUE(mine && his);
    there->habits.judgeData = 1;
    // Both files are open by now: 0666 let bin in, 0600 leaves only daemon. The refusal must
    // therefore strike a file that was opened rightfully.
    ASSERT_EQ(hdfsChmod(owner, path.c_str(), 0600), 0);
    // The result is not checked, since the write may only be buffered. The close has to tell of
    // the refusal.
    hdfsWrite(other, his, "no", 2);
    EXPECT_EQ(hdfsCloseFile(other, his), -1);
    EXPECT_EQ(hdfsWrite(owner, mine, "yes", 3), 3);
    EXPECT_EQ(hdfsCloseFile(owner, mine), 0);
    EXPECT_EQ(there->Contents("/f"), "yes");
  }
  hdfsDisconnect(other);
  hdfsDisconnect(owner);
}

// A directory that only its user may enter, and a file there that stays open.
struct Desk {
  Desk(hdfsFS fs, uint32_t uid) : fs(fs), home("/" + std::to_string(uid)) {
    // EXPECT rather than ASSERT, because ASSERT returns from the function and can't be used in a
    // constructor.
    EXPECT_EQ(hdfsCreateDirectory(fs, home.c_str()), 0);
    EXPECT_EQ(hdfsChmod(fs, home.c_str(), 0700), 0);
    log = hdfsOpenFile(fs, (home + "/log").c_str(), O_WRONLY, 0, 0, 0);
    book = hdfsOpenFile(fs, (home + "/log").c_str(), O_RDONLY, 0, 0, 0);
    EXPECT_TRUE(log && book);
  }

  int Work() {
    // The counter is atomic, so simultaneous calls get different names and none finds its
    // directory made by another.
    const std::string file = home + "/" + std::to_string(++works);
    char byte;
    const bool isWritten = hdfsWrite(fs, log, "x", 1) == 1;
    // Counts the byte as soon as the write accepts it, even if a later step fails, because the
    // size of the log is compared with this at the end.
    taken += isWritten;
    const bool isDone =  // the flush tells of the write, too
        hdfsFlush(fs, log) == 0 && isWritten && hdfsPread(fs, book, 0, &byte, 1) == 1 &&
        hdfsCreateDirectory(fs, file.c_str()) == 0 && hdfsExists(fs, file.c_str()) == 0;
    return isDone ? 0 : errno;
  }

  const hdfsFS fs;
  const std::string home;
  std::atomic<int> works = 0;
  std::atomic<size_t> taken = 0;
  hdfsFile log, book;
};

TEST(FsHandles, ServeAllUsersThroughBadDays) {
  SideBySide people({});
  // The workers keep references to the desks. Appending to a deque leaves references to its
  // elements valid, where a vector would have to move them.
  std::deque<Desk> desks;
  const auto add = [&](hdfsFS fs, uint32_t uid) {
    ASSERT_TRUE(fs);
    people.Add({uid, [&desk = desks.emplace_back(fs, uid)] { return desk.Work(); }});
  };
  add(hdfsConnect("default", 0), SideBySide::kProcess);
  add(hdfsConnectAsUser("default", 0, "daemon"), 1);
  add(hdfsConnectAsUid("default", 0, 2), 2);
  people.LiveOn();
  for (Desk& desk : desks) {
    EXPECT_EQ(hdfsCloseFile(desk.fs, desk.log), 0);
    // Each accepted write added one byte, so after the close the size has to equal the count.
    EXPECT_EQ(people.cluster.Contents(desk.home + "/log")->size(), desk.taken);
    EXPECT_EQ(hdfsCloseFile(desk.fs, desk.book), 0);
    EXPECT_EQ(hdfsDisconnect(desk.fs), 0);
  }
}

// Two clients of one process would neither see nor order each other's writes.
TEST(HdfsHandles, ShareTheirClientThoughOneDisconnects) {
  StandInCluster cluster;
  const KivoHome home{{&cluster}, {{"fs.kivo.stale.client.cleanup.interval", "1"}}};
  const hdfsFS first = hdfsConnect("default", 0);
  const hdfsFile file = hdfsOpenFile(first, "/file", O_WRONLY, 0, 0, 0);
  ASSERT_EQ(hdfsWrite(first, file, "buffered", 8), 8);
  // Another handle comes and goes while the eight bytes are still unflushed; this must not take
  // the client from the first one.
  ASSERT_EQ(hdfsDisconnect(hdfsConnect("default", 0)), 0);

  const hdfsFS later = hdfsConnect("default", 0);
  const hdfsFile end = hdfsOpenFile(later, "/file", O_WRONLY | O_APPEND, 0, 0, 0);
  // The append position is 8 only if the new handle sees the unflushed bytes of the first, which
  // it does by sharing its client.
  EXPECT_EQ(hdfsTell(later, end), 8);
  EXPECT_EQ(hdfsCloseFile(later, end), 0);
  EXPECT_EQ(hdfsCloseFile(first, file), 0);
  EXPECT_EQ(hdfsDisconnect(first), 0);
  EXPECT_EQ(hdfsDisconnect(later), 0);
}

}  // namespace
