#include "fs/client/fileclient/cc/registration/registration.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/file.h>

#include <filesystem>
#include <fstream>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/registration/heartbeat_stats.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/files.h"
#include "fs/common/unique_fd.h"
#include "fs/rpc/rpc_call.h"
#include "testing/cluster/daemons.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

// Hooks through which an NFS server hands over referrals. They are plain function pointers, so a
// test can set them to lambdas that capture nothing.
extern "C" int (*addReferralsCb)(int, char**, char**);
extern "C" int (*clearReferralsCb)();

namespace kivo::fs {
namespace {

using Command = diva::FileServerCommand;
using standin::Fault;
using testing::ElementsAre;

// The members depend on their order: `home` is built from `cluster`, and on the way out the
// client's reference is dropped before either of them goes.
class Registering : public testing::Test {
 protected:
  // Without an address a registration ends in EADDRNOTAVAIL, so on such a host the tests are
  // skipped rather than failed.
  void SetUp() override {
    client = OpenTestClient();
    if (RpcThr::GetLocalIpAddresses().empty()) GTEST_SKIP() << "this host has no address";
  }

  // `id` and `shutdown` keep their values between calls, so a test that wants to see one set again
  // zeroes it first.
  int Register(bool asNfs = false, const char* mount = "/mnt") {
    return client->RegisterPosixClient(mount, &id, &shutdown, asNfs, nullptr);
  }
  // `again` likewise stays 1 after a heartbeat has asked for a new registration, until the test
  // clears it.
  int Heartbeat(bool asNfs = false) { return client->FuseHeartbeat(id, &again, asNfs, &interval); }
  auto Registrations() {
    return cluster.requests<diva::FileServerRegisterRequest>(DivaProgramId,
                                                             diva::FileServerRegisterProc);
  }
  auto Heartbeats() {
    return cluster.requests<diva::FileServerHeartbeatRequest>(DivaProgramId,
                                                              diva::FileServerHeartbeatProc);
  }
  void Write(const char* file, const std::string& text) {
    std::ofstream(home.path() + file) << text;
  }

  FakeClock clock;
  standin::StandInCluster cluster{{.divas = 3}};
  standin::KivoHome home{{&cluster}};
  std::shared_ptr<KivClient> client;
  uint64_t id = 0;
  int shutdown = 0, again = 0;
  uint32_t interval = 0;
};

TEST_F(Registering, NamesTheAddressesThatTheHostHasByThen) {
  ASSERT_EQ(Register(), 0);
  // This range is reserved for documentation, so no address of the host should lie in it. The
  // failure, and the success once the variable is gone, show that addresses are looked up at each
  // registration.
  setenv("KIVO_SUBNETS", "203.0.113.0/24", 1);  // as if the host had lost them all
  EXPECT_EQ(Register(), EADDRNOTAVAIL);
  unsetenv("KIVO_SUBNETS");
  EXPECT_EQ(Register(), 0);
}

TEST_F(Registering, HeartbeatsThroughAChangeOfMasterAndRegistersAgainWhenTold) {
  Write("/hostid", "1a2b\n");
  ASSERT_EQ(Register(), 0);
  // The host id is read as hexadecimal: 1a2b is 4096 + 2560 + 32 + 11 = 6699. It seeds a hash of
  // the four bytes of the mount path, so that two mounts on one host get different ids. The mask
  // clears the top bit, which keeps the id positive as a signed number.
  EXPECT_EQ(id, MurmurHash64A("/mnt", 4, 6699) & INT64_MAX);
  const diva::FileServerRegisterRequest first = Registrations().back();
  EXPECT_EQ(first.hostname(), "testhost");
  EXPECT_EQ(first.posixclientinfo().mountpath(), "/mnt");
  // `nfsserver` is set for a POSIX client too; `registerasclient` is what sets it apart, for an
  // NFS server leaves that out.
  EXPECT_TRUE(first.registerasclient() && first.nfsserver() && first.has_hbstats());
  // IPv4 and IPv6 addresses travel in separate fields, and a host may have one kind alone, so the
  // sum is checked.
  EXPECT_GT(first.serveraddresses_size() + first.serveripv6addrs_size(), 0);
  for (const InterfaceInfo& device : first.devices()) EXPECT_EQ(device.serverid(), id);
  ListInterfaceInfo interfaces;
  client->GetInterfaces(&interfaces);
  EXPECT_FALSE(ChangeInDeviceInfo(first.devices(), interfaces.devices()));

  EXPECT_EQ(Heartbeat(), 0);
  EXPECT_EQ(interval, 1000u);
  // A new master that knows the daemon is found within the heartbeat, with no need to register
  // again.
  cluster.daemons().Change([](auto& state) { state.master = 1; });
  EXPECT_EQ(Heartbeat(), 0);
  EXPECT_EQ(again, 0);

  // The next master has never heard of the daemon.
  cluster.diva(1).StopAndWait();
  cluster.daemons().Change([](auto& state) { state.registered.clear(); });
  // The altered reply shows that a heartbeat also refreshes what the client believes of the
  // cluster's RDMA support.
  cluster.Inject(DivaProgramId, diva::FileServerHeartbeatProc,
                 Fault::Alter<diva::FileServerHeartbeatResponse>(
                     [](auto& reply, auto&) { reply.set_supportrdmatransport(false); }),
                 standin::Procedures::kAlways);
  EXPECT_EQ(Heartbeat(), 0);
  EXPECT_EQ(again, 1);
  EXPECT_FALSE(client->supportRdmaTransport_);
  // Numbers start at 0, so this third heartbeat has 2: neither change of master restarted the
  // count.
  EXPECT_EQ(Heartbeats().back().requestnum(), 2u);
  EXPECT_TRUE(Heartbeats().back().nfsclientheartbeat());

  // Registering again has to work without the host id file and to name the same server, or the
  // cluster would take the daemon for a new one.
  std::filesystem::remove(home.path() + "/hostid");
  ASSERT_EQ(Register(), 0);
  EXPECT_EQ(Registrations().back().fileserverid(), first.fileserverid());
  again = 0;
  EXPECT_EQ(Heartbeat(), 0);
  EXPECT_EQ(again + shutdown, 0);
}

TEST_F(Registering, NeedsTheNameAndTheIdOfTheHost) {
  // An NFS server's id is the host id itself, without the hash. Digits may be of either case and
  // are read up to the first other character, so "0x1a2b" gives 0, and of seventeen digits the
  // first sixteen count. With no digit at all the daemon is told to stop. The name is the first
  // line, of 1 to 255 characters; a bad name gives ENOENT too, but leaves `shutdown` at 0.
  const struct {
    std::string name, hostId;
    int result, shutdown;
    uint64_t id;
  } kCases[] = {{"node1", "1A2b\n", 0, 0, 6699},
                {std::string(255, 'n') + "\nmore", "0x1a2b", 0, 0, 0},
                {"node1\n", "123456789abcdef01", 0, 0, 0x123456789abcdef0},
                {"node1\n", "g1", ENOENT, 1, 0},
                {std::string(256, 'n'), "1", ENOENT, 0, 0},
                {"\n", "1", ENOENT, 0, 0},
                {"", "1", ENOENT, 0, 0}};
  for (const auto& c : kCases) {
    Write("/hostname", c.name);
    Write("/hostid", c.hostId);
    id = shutdown = 0;
    EXPECT_EQ(Register(/*asNfs=*/true), c.result) << c.name << c.hostId;
    EXPECT_EQ(std::pair(shutdown, id), std::pair(c.shutdown, c.id)) << c.name << c.hostId;
  }
  // A home path of 250 characters gives EINVAL, although the last case left the host without a
  // name, which by itself gives ENOENT.
  EXPECT_EQ(
      client->RegisterPosixClient("/mnt", &id, &shutdown, false, std::string(250, 'h').c_str()),
      EINVAL);
}

TEST_F(Registering, TellsTheDaemonToStopWhenTheClusterWillNotHaveIt) {
  // A refusal by status is passed on as it is, while a call rejected by the RPC layer becomes
  // ENOSYS. Both are final and set `shutdown`.
  for (const auto& [fault, result] :
       {std::pair(Fault::Status(EPERM), EPERM), {Fault::Reject(2), ENOSYS}}) {
    shutdown = 0;
    cluster.Inject(DivaProgramId, diva::FileServerRegisterProc, fault);
    EXPECT_EQ(Register(), result);
    EXPECT_EQ(shutdown, 1);
  }
  shutdown = 0;
  // ESRCH is retried inside the one call, so five such replies in a row do not reach the caller.
  cluster.Inject(DivaProgramId, diva::FileServerRegisterProc, Fault::Status(ESRCH), 5);
  EXPECT_EQ(Register(), 0) << "a DIVA that is starting is waited for";
  EXPECT_EQ(shutdown, 0);
  using Reply = diva::FileServerRegisterResponse;
  // A reply that leaves the field out counts as support. Only an explicit false stops the daemon,
  // as the next step shows, and then the registration itself still returns 0.
  const auto sayNothing = [](Reply& reply, auto&) { reply.clear_isposixclientsupported(); };
  cluster.Inject(DivaProgramId, diva::FileServerRegisterProc, Fault::Alter<Reply>(sayNothing));
  EXPECT_EQ(Register(), 0);
  EXPECT_EQ(shutdown, 0);
  cluster.daemons().Change([](auto& state) { state.supportsPosixClients = false; });
  EXPECT_EQ(Register(), 0);
  EXPECT_EQ(shutdown, 1);

  // A refused heartbeat does not use up its number: the one after it still carries 0.
  cluster.Inject(DivaProgramId, diva::FileServerHeartbeatProc, Fault::Status(EPERM));
  EXPECT_EQ(Heartbeat(), EPERM);
  EXPECT_EQ(Heartbeat(), 0);
  EXPECT_EQ(Heartbeats().back().requestnum(), 0u);
}

TEST_F(Registering, AnNfsServerRelaysBetweenTheClusterAndTheMonitor) {
  // The monitor's port is fixed, so tests take turns.
  const UniqueFd turn(open("/tmp/kivo-test-9995.lock", O_RDONLY | O_CREAT | O_CLOEXEC, 0644));
  // Waits until no other process holds the lock. `turn` is declared before `monitor`, so the port
  // is given up before the lock is.
  ASSERT_EQ(flock(turn.get(), LOCK_EX), 0);
  standin::ScriptedPeer monitor({.port = 9995});
  monitor.on<VirtualIPMonitorRequest, VirtualIPMonitorResponse>(
      VirtualIPMonitorProgramId, VirtualIPMonitorProc, [](auto&, auto& reply, standin::Call&) {
        // Each answer reports one failed address, which the next heartbeat has to pass on to the
        // DIVA.
        reply.add_failedvips()->set_state("down");
        return 0;
      });
  // Flattens the monitor's requests into one list: 16, 21, 0 is a single request with two
  // commands, and 16, 0, 21, 0 would be two requests.
  const auto relayed = [&] {
    std::vector<int> works;  // each request ends with 0
    for (const auto& request : monitor.requests<VirtualIPMonitorRequest>(VirtualIPMonitorProgramId,
                                                                         VirtualIPMonitorProc)) {
      for (const Command& command : request.fileservercmds()) works.push_back(command.work());
      works.push_back(0);
    }
    return works;
  };

  ASSERT_EQ(Register(/*asNfs=*/true), 0);
  EXPECT_FALSE(Registrations().back().has_registerasclient());
  cluster.daemons().Queue(Command::TAKEOVER_VIRTUAL_IP);
  // The command arrives with a heartbeat that is not made as an NFS server, so the monitor hears
  // nothing, and it is not kept for a later one either.
  ASSERT_EQ(Heartbeat(/*asNfs=*/false), 0);
  EXPECT_THAT(relayed(), ElementsAre());
  for (const auto work : {Command::RELINQUISH_VIRTUAL_IP, Command::CONTAINER_DELETE,
                          Command::RELINQUISH_ALL_VIPS_REREG}) {
    cluster.daemons().Queue(work);
  }
  ASSERT_EQ(Heartbeat(true), 0);
  // Of the three queued commands two are passed on, together and in order, and the daemon is asked
  // to register again.
  EXPECT_THAT(relayed(), ElementsAre(16, 21, 0));
  EXPECT_EQ(std::exchange(again, 0), 1);

  // What failed is told until a heartbeat has been accepted.
  cluster.Inject(DivaProgramId, diva::FileServerHeartbeatProc, Fault::Status(EPERM));
  // The monitor's answer came after the last heartbeat had gone out. The first one here tells the
  // failed address but is refused, the second tells it again and is accepted, and the third has
  // nothing left to tell.
  for (const int failed : {1, 1, 0}) {
    (void)Heartbeat(true);
    EXPECT_EQ(Heartbeats().back().failedvips_size(), failed);
  }

  // The eighth heartbeat finds that the devices have gone.
  if (Registrations().back().devices().empty()) return;
  setenv("NFS_LOOPBACK_HONOUR_SUBNETS", "true", 1);
  setenv("KIVO_SUBNETS", "203.0.113.255/32", 1);
  // Four heartbeats as an NFS server lie behind, counting the refused one, hence the start at 4.
  // Up to 7 the loss of the devices goes unnoticed, as they are not compared each time.
  for (int i = 4; i < 8; ++i) ASSERT_EQ(Heartbeat(true), 0);
  EXPECT_EQ(again, 0);
  const size_t sent = Heartbeats().size();
  EXPECT_EQ(Heartbeat(true), 0);
  EXPECT_EQ(again, 1);
  // The heartbeat that notices is not sent to the DIVA at all. Instead the monitor gets one more
  // request, with command 17, and the daemon is to register again.
  EXPECT_EQ(Heartbeats().size(), sent);
  EXPECT_THAT(relayed(), ElementsAre(16, 21, 0, 17, 0));
}

TEST_F(Registering, AnNfsServerHearsOfReferralsAndTellsOfTheirExports) {
  // Static because the callbacks below become plain function pointers and cannot capture a local
  // variable.
  static std::string heard;
  // The comma operator appends first and then returns 0 for success.
  clearReferralsCb = [] { return heard += "clear ", 0; };
  addReferralsCb = [](int count, char** names, char** ips) {
    for (int i = 0; i < count; ++i) heard += std::string(names[i]) + "=" + ips[i] + " ";
    return 0;
  };
  cluster.daemons().AddMember(cluster);
  cluster.daemons().Change([](auto& state) {
    // The first name holds a space and characters that mean something to a shell, to prove that it
    // reaches the helper program unsplit and unexpanded.
    for (const auto& [name, ips] : {std::pair("a b;$x", "10.0.0.1,10.0.0.2"), {"c", "10.0.0.3"}}) {
      state.referrals.emplace_back().set_name(name);
      state.referrals.back().set_ips(ips);
    }
  });
  ASSERT_EQ(Register(/*asNfs=*/true), 0);
  // The old referrals are cleared before the new ones are added, and the callback gets the full
  // address list of each.
  EXPECT_EQ(heard, "clear a b;$x=10.0.0.1,10.0.0.2 c=10.0.0.3 ");

  const std::string path = (std::ostringstream() << "/tmp/extnfs" << std::hex << id).str();
  std::string arguments;
  // The helper runs on its own, so its arguments are awaited for up to 6000 steps of 10 ms, a
  // minute.
  for (int i = 0; i < 6000 && ReadFile(home.path() + "/server/getexportsinfo.args", &arguments);
       ++i) {
    usleep(10'000);
  }
  // Unlike the callback, the helper gets just the first address of each referral, in one argument
  // of names and addresses in turn.
  EXPECT_EQ(arguments, path + "\n30\na b;$x,10.0.0.1,c,10.0.0.3\n");

  diva::GetNfsExportsResponse exports;
  exports.add_server()->set_name("c");
  const std::string real = home.path() + "/exports";
  const auto write = [&](const std::string& to) {
    std::ofstream(to) << exports.SerializeAsString();
  };
  write(real);
  // Things at the path that the heartbeat must ignore: a symbolic link, a file with a second link,
  // a FIFO, a file of 1 GiB and one of another owner. Both links lead to valid exports, so it is
  // the kind of file that rules them out and not the content.
  const std::function<bool()> kPlanted[] = {
      [&] { return symlink(real.c_str(), path.c_str()) == 0; },
      [&] { return link(real.c_str(), path.c_str()) == 0; },
      [&] { return mkfifo(path.c_str(), 0600) == 0; },
      [&] { return write(path), truncate(path.c_str(), 1 << 30) == 0; },
      [&] { return write(path), chown(path.c_str(), 4711, -1) == 0; }};
  for (const auto& plant : kPlanted) {
    // A plant may fail, as chown does without privileges, and is then passed over.
    if (plant()) {
      EXPECT_EQ(Heartbeat(true), 0);
      EXPECT_FALSE(Heartbeats().back().has_extnfsserversinfo()) << &plant - kPlanted;
    }
    // An ignored file may still be there, and would make the next link or FIFO fail.
    unlink(path.c_str());
  }
  write(path);
  EXPECT_EQ(Heartbeat(true), 0);
  EXPECT_EQ(Heartbeats().back().extnfsserversinfo().SerializeAsString(),
            exports.SerializeAsString());
  // `remove` returns false when there was nothing to remove: the heartbeat has taken the file away
  // after reading it.
  EXPECT_FALSE(std::filesystem::remove(path));
}

TEST(Devices, ChangeWithAnAddressButNotWithTheirOrder) {
  const auto list = [](std::initializer_list<const char*> addresses) {
    Devices devices;
    for (const char* text : addresses) {
      IpAddr ip;
      ip.parseString(text, true);
      InterfaceInfo* device = devices.Add();
      device->set_devicename("eth0");
      // The two families are stored in different fields, so the comparison has to look at both.
      ip.has_ipv4() ? device->set_ip(ip.ipv4()) : ip.toIpAddrMsg(device->mutable_hostipaddr());
    }
    return devices;
  };
  const Devices before = list({"10.0.0.1", "fd00::1"});
  EXPECT_FALSE(ChangeInDeviceInfo(before, list({"fd00::1", "10.0.0.1"})));
  EXPECT_TRUE(ChangeInDeviceInfo(before, list({"10.0.0.2", "fd00::1"})));
  EXPECT_TRUE(ChangeInDeviceInfo(before, list({"10.0.0.1", "fd00::2"})));
  // Both lists have two entries and each entry on the right occurs on the left, so a mere search
  // would find no change. An entry may be matched once.
  EXPECT_TRUE(ChangeInDeviceInfo(before, list({"10.0.0.1", "10.0.0.1"})));
  EXPECT_TRUE(ChangeInDeviceInfo(before, list({"10.0.0.1"})));
}

TEST(HeartbeatStats, TellCountersByTheirGrowthFromTheNodesSegment) {
  const standin::KivoHome home({});
  ASSERT_TRUE(AttachNodeStats(StatsProcessIdFuse));
  Stats& node = StatsOf(0);
  // Attaching a second time has to give the same segment, not a new one.
  ASSERT_TRUE(AttachNodeStats(StatsProcessIdFuse));
  EXPECT_EQ(&StatsOf(0), &node);
  EXPECT_EQ(node.attachedProcesses[StatsProcessIdFuse].pid, getpid());
  const auto told = [] {
    diva::FileServerHeartbeatStats stats;
    FillHeartbeatStats(&stats);
    return std::vector<uint64_t>{stats.cpuidle(), stats.rpccount(), stats.pktsout(),
                                 stats.memorytotalmb()};
  };
  node.cpu.idle = 30, node.cpu.uptime = 120, node.rpc.callsRecd = 7, node.mem.totalMB = 64;
  node.netw.bytesIn[1] = 1, node.netw.pktsOut[1] = 5, node.netw.pktsOut[2] = 100;
  // The first call counts from zero: idle is 30 of 120, or 25 percent. The 100 packets of the
  // second interface are left out; it has received no bytes.
  EXPECT_THAT(told(), ElementsAre(25, 7, 5, 64));
  // Nothing has grown, so the counters give 0, while memory is told as it stands. With no time
  // passed idle is given as 99.
  EXPECT_THAT(told(), ElementsAre(99, 0, 0, 64));
  node.cpu.idle += 10, node.cpu.uptime += 10, node.rpc.callsRecd += 2;
  // Idle for 10 of 10 would be 100 percent, but 99 is the most that is told.
  EXPECT_THAT(told(), ElementsAre(99, 2, 0, 64));
}

TEST(MemoryGuard, TrimsThenAlarmsThenEndsTheProcess) {
  const MemoryLimits limits = MemoryLimits::ForHeap(8192);
  // In KiB: 8192 MiB is 8388608, the alarm lies at 1.1 times that and the end at 1.3 times, both
  // rounded down.
  const uint64_t heap = 8388608, alarm = 9227468, die = 10905190;
  std::deque<uint64_t> sizes;
  MemoryGuard guard(limits, [&](VMInfo* info) {
    // `at` throws when the list is empty, so a reading that a step did not plan for fails the
    // test.
    info->vmRSS = sizes.at(0);
    sizes.pop_front();
    return 0;
  });
  // The limits themselves are still allowed: at `alarm` nothing is trimmed, and `die` after a trim
  // raises the alarm but does not end the process. Size is judged again after the trim, so die + 1
  // that shrinks to `alarm` passes. Once raised, the alarm holds until a first reading is below
  // `heap`; a trim down to 1 neither clears it nor changes the size reported.
  const struct {
    std::deque<uint64_t> sizes;  // before and after a trim
    uint64_t reported;           // 0: no alarm
  } kSteps[] = {{{alarm}, 0},   {{die + 1, alarm}, 0},  {{alarm + 1, die}, die},
                {{heap}, heap}, {{alarm + 1, 1}, heap}, {{heap - 1}, 0}};
  for (const auto& step : kSteps) {
    sizes = step.sizes;
    guard.CheckMemoryThresholds();
    diva::FileServerHeartbeatStats stats;
    guard.PopulateMemoryStats(&stats);
    // Leftover sizes would mean that a trim, and the reading after it, did not take place.
    EXPECT_TRUE(sizes.empty());
    EXPECT_EQ(stats.yormmemoryusagehigh(), step.reported != 0) << &step - kSteps;
    EXPECT_EQ(stats.yormmemoryusagemb(), step.reported / 1024) << &step - kSteps;
  }
}

TEST(MemoryGuardDeathTest, HeartbeatsEndADaemonThatIsFarTooLarge) {
  // This style starts the test program afresh for the child, since a mere fork of a process with
  // threads may deadlock.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto daemon = [] {
    // Has to precede the opening of the client, so that its guard is set up with a limit that the
    // process surely exceeds.
    setenv("NFS4_HEAPSIZE", "1", 1);
    standin::StandInCluster cluster;
    std::shared_ptr<KivClient> client;
    {
      // The home is removed at the end of this block, because the child leaves without running
      // destructors.
      const standin::KivoHome home({&cluster});
      client = OpenTestClient();
    }
    uint32_t interval;
    // A heartbeat that returns makes the exit code 1 plus its result, so the 0 expected below
    // stands for the guard ending the process.
    _exit(1 + client->FuseHeartbeat(1, nullptr, false, &interval));
  };
  EXPECT_EXIT(daemon(), testing::ExitedWithCode(0), "shutdown due to extremely high memory usage");
}

}  // namespace
}  // namespace kivo::fs
