// One Java process that serves several users of a secure cluster.
#include "testing/cluster/side_by_side.h"
#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"
#include "testing/java/java_vm.h"

namespace kivo::fs::standin {
namespace {

// The parameter names the kind of work, and is handed to Java as it is.
class JavaUsers : public testing::TestWithParam<const char*> {};

TEST_P(JavaUsers, AreServedInTheirNamesThroughBadDays) {
  if (!JavaVm::kCanRun) GTEST_SKIP() << "No Java VM runs under this sanitizer";
  SideBySide people({});
  people.cluster.tables().AddTable("/t");
  Streams& streams = people.cluster.streams();
  streams.SetTopic(streams.AddStream("/s", {.partitions = 3}), "t", 3);
  JavaVm vm({});
  const auto work = [&](std::string name) {
    // The name is copied, since the function runs after work has returned; the VM is only referred
    // to and must outlive LiveOn.
    return [&vm, name] {
      const JavaVm::Outcome outcome = vm.Run("Users.work", GetParam(), name);
      EXPECT_EQ(outcome.thrown, "");
      // A thrown call has no number to parse, so it counts as -1 instead of letting std::stoi
      // throw.
      return outcome.thrown.empty() ? std::stoi(outcome.result) : -1;
    };
  };
  // The empty name is for the process itself, next to the users 1 and 2.
  people.Add({SideBySide::kProcess, work("")});
  people.Add({1, work("daemon")});
  people.Add({2, work("bin")});
  people.LiveOn();
  EXPECT_EQ(JavaVm::Complaints(), "");
}

INSTANTIATE_TEST_SUITE_P(WithOpen, JavaUsers, testing::Values("files", "tables", "streams"));

TEST(JavaWriters, OnlyWhoMayNoLongerWriteIsRefused) {
  if (!JavaVm::kCanRun) GTEST_SKIP() << "No Java VM runs under this sanitizer";
  StandInCluster cluster{{.serverKey = RandomBytes(32)}};
  KivoHome home{{&cluster}};
  home.GiveTickets({.uid = SideBySide::kProcess, .mayActForOthers = true});
  JavaVm vm({});
  const auto write = [&](const char* name) { return vm.Run("Users.write", name).result; };
  EXPECT_EQ(write("daemon"), "0");
  EXPECT_EQ(write("bin"), "0");
  // Holds the lock for this block only, so that the cluster can take it again for the writes
  // below.
  if (const std::lock_guard lock(cluster.mutex); true) {
    cluster.Walk("/shared")->attr->set_mode(0600);
  }
  // Set after both users have written once, so that the changed mode is tested on users already
  // served. 13 is EACCES.
  cluster.habits.judgeData = 1;
  EXPECT_EQ(write("bin"), "13");
  EXPECT_EQ(write("daemon"), "0");
}

}  // namespace
}  // namespace kivo::fs::standin
