// RDMA between RPC peers that are both this library.
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "fs/common/blocking_queue.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/rdma/rdmawa.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpcadminserver.pb.h"
#include "testing/admin_client.h"
#include "testing/frame_client.h"
#include "testing/rdma/bare_end.h"
#include "testing/rdma/mover.h"
#include "testing/rdma_network.h"

namespace kivo::fs::standin {
namespace {

using kivo::testing::EnterRdmaNetwork;
using kivo::testing::RdmaAddress;
using kivo::testing::RdmaIp;
using kivo::testing::SimulatedVerbs;
using kivo::testing::VerbsLibrary;
using Vectors = std::vector<iovec>;

const uint16_t kRdmaPort = 21000 + getpid() % 1000;
const uint16_t kTcpPort = kRdmaPort + 1000;

// The server's side of a transfer is the first half of the memory, the client's the second.
char* Far(size_t offset = 0) { return &Mover::Memory()[Mover::Memory().size() / 2 + offset]; }
char* Near(size_t offset = 0) { return &Mover::Memory()[offset]; }

// The server pulls so many pieces of odd sizes, and pushes them back to other places.
int RoundTrip(RpcBinding* server, size_t count) {
  static std::minstd_rand random;
  constexpr size_t kSlot = 6000;
  Vectors from, to;
  for (size_t i = 0; i < count; i++) {
    from.push_back({Far(2 * i * kSlot + random() % 100), 1 + random() % 5800});
    to.push_back({Far((2 * i + 1) * kSlot + random() % 100), from.back().iov_len});
    std::generate_n(static_cast<char*>(from.back().iov_base), from.back().iov_len,
                    std::ref(random));
  }
  if (int err = Mover::Call(server, Mover::kPull, from)) return err;
  if (int err = Mover::Call(server, Mover::kPush, to)) return err;
  for (size_t i = 0; i < count; i++) {
    EXPECT_EQ(memcmp(from[i].iov_base, to[i].iov_base, to[i].iov_len), 0) << i << " of " << count;
  }
  return 0;
}

bool ComesBack(RpcBinding* server) {
  return ComesTrue([&] { return RoundTrip(server, 3) == 0; });
}

std::string Admin(uint16_t port, std::vector<std::string> words) {
  FrameClient client(port);
  std::string out;
  const int err = RunAdminCommand(&client, std::move(words), &out);
  return err ? "error " + std::to_string(err) : out;
}

bool Shows(uint16_t port, const char* command, const std::string& text) {
  return ComesTrue([&] { return Admin(port, {command}).find(text) != std::string::npos; });
}

// Returns once the old connections are down.
void Refresh(RpcBinding* server) {
  static BlockingQueue<int>& down = *new BlockingQueue<int>;
  server->RefreshRdmaConnections([](void*, int err) { down.Enqueue(err); });
  EXPECT_EQ(down.Dequeue(), 0);
}

// Before this process has a thread.
pid_t Fork(const std::function<int()>& body) {
  fflush(nullptr);
  const pid_t child = fork();
  if (child != 0) return child;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  const int result = body();
  fflush(nullptr);
  _exit(result);
}

// A server in a process of its own, which waits to be started.
class ServerProcess {
 public:
  ServerProcess() {
    socketpair(AF_UNIX, SOCK_STREAM, 0, ends_);
    pid_ = Fork([&] {
      char byte;
      if (read(ends_[1], &byte, 1) != 1) return 1;
      byte = Mover::StartServer(kRdmaPort, kTcpPort) > 0;
      Mover::RegisterMemory();
      return write(ends_[1], &byte, 1) == 1 ? pause() : 1;
    });
  }
  ~ServerProcess() {
    kill(pid_, SIGKILL);
    waitpid(pid_, nullptr, 0);
  }

  bool Start() {
    char byte = 0;
    return write(ends_[0], &byte, 1) == 1 && read(ends_[0], &byte, 1) == 1 && byte;
  }

 private:
  int ends_[2];
  pid_t pid_;
};

TEST(RdmaProcesses, PullAndPushAlsoAfterARestart) {
  if (!EnterRdmaNetwork()) GTEST_SKIP();
  auto first = std::make_unique<ServerProcess>();
  ServerProcess second;
  ASSERT_TRUE(first->Start());
  RpcBinding* server = Mover::StartClient(0, kTcpPort, kRdmaPort);
  Mover::RegisterMemory();
  EXPECT_EQ(RoundTrip(server, 1), ESTALE);
  ASSERT_TRUE(Mover::GetReady(server));

  const iovec piece = {Far(), 1000};
  EXPECT_EQ(Mover::Call(server, Mover::kPull, {&piece, 1}), 0);
  EXPECT_TRUE(Shows(kTcpPort, "bindings", "connections 0 in 1000 out 0"));
  EXPECT_TRUE(Shows(kTcpPort, "rdma", "connects 1 disconnects 0 in 1000 out 0"));
  const std::string ends = "[" + RdmaAddress() + "]:" + std::to_string(kRdmaPort) + " -> ";
  const uint16_t myPort = g_Server[0][0].load()->listenPort();
  for (uint16_t port : {kTcpPort, myPort}) {
    EXPECT_TRUE(Shows(port, "rdma", ends));
    EXPECT_TRUE(Shows(port, "rdma", " connected session 1 "));
  }
  EXPECT_TRUE(Shows(myPort, "bindings", "port " + std::to_string(kRdmaPort) + " connections 1"));

  for (size_t count = 1; count <= 81; count += 10) EXPECT_EQ(RoundTrip(server, count), 0);
  EXPECT_EQ(RoundTrip(server, 82), EINVAL);

  first.reset();
  EXPECT_TRUE(ComesTrue([&] { return !g_RdmaHelper->IsRdmaReadyFunc(server); }));
  EXPECT_NE(Mover::Call(server, Mover::kPing), 0);
  server->RefreshRdmaConnections();  // in vain, which must not be the end of it
  EXPECT_TRUE(Shows(myPort, "rdma", "unusable"));
  ASSERT_TRUE(second.Start());
  ASSERT_TRUE(Mover::GetReady(server));
  EXPECT_EQ(RoundTrip(server, 81), 0);
}

// Two modules of this process: the test sees both ends.
class RdmaPeers : public ::testing::Test {
 protected:
  void SetUp() override {
    if (!EnterRdmaNetwork()) GTEST_SKIP();
    port_ = Mover::StartServer(kRdmaPort);
    server_ = Mover::StartClient(1, port_, kRdmaPort);
  }

  RpcBinding* Connect() {
    Mover::RegisterMemory();
    EXPECT_TRUE(Mover::GetReady(server_));
    return Mover::lastCaller;
  }

  static void Done(void* self, int err) { static_cast<RdmaPeers*>(self)->results_.Enqueue(err); }

  int Read(RpcBinding* from, const Vectors& local, const Vectors& remote) {
    g_RdmaHelper->RdmaReadFunc({from, {}}, local, remote, Done, this);
    return results_.Dequeue();
  }

  uint16_t ClientPort() const { return g_Server[0][1].load()->listenPort(); }

  uint16_t port_;
  RpcBinding* server_;
  BlockingQueue<int> results_;
};

TEST_F(RdmaPeers, TransfersThatCannotBeDoneSayWhy) {
  RpcBinding* client = Connect();
  static char unregistered[8];
  const iovec near = {Near(), 8}, far = {Far(), 8}, empty = {};
  const iovec overTheEnd = {&Mover::Memory().back(), 2};
  RpcBinding* withoutPort = Mover::StartClient(1, 1, 0);
  const struct {
    RpcBinding* from;
    Vectors local, remote;
    int result;
  } kCases[] = {
      {client, {empty, near, near}, {far, empty, far, empty}, 0},
      {client, {empty}, {}, 0},
      {client, {near, near}, {far, empty}, EINVAL},
      {client, {near}, {far, far}, EINVAL},
      {client, {near, {unregistered, 8}}, {far, far}, EFAULT},
      {client, {overTheEnd}, {far}, EFAULT},
      {withoutPort, {near}, {far}, EPERM},
      {server_, {far}, {near}, ESTALE},  // who has connected cannot read
      // Only the last request of a chain asks for a completion.
      {client, {near, near, near}, {far, {unregistered, 8}, far}, EAGAIN},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Read(c.from, c.local, c.remote), c.result) << &c - kCases;
  }
  RdmaEPInfo info;
  ASSERT_EQ(g_RdmaHelper->RdmaEndPointInfoFunc(client, &info), 0);
  EXPECT_EQ(info.inBytes, 16u);
  EXPECT_TRUE(ComesBack(server_));
}

TEST_F(RdmaPeers, OnlyKnownPeersAreAcceptedAndOnlyOnce) {
  Connect();
  // The server knows two more peers, of which one is on another host.
  constexpr uint32_t kElsewhere = 0x0a090909;
  for (uint32_t ip : {RdmaIp(), kElsewhere}) {
    RpcBindingRequest request;
    request.add_ip()->set_host(ip);
    request.set_port(7);
    request.set_peerid(77);
    RpcThr::RunOnModule(0, [&] { return RpcBinding::GetBindingTo(request)->SetRdmaPort(8), 0; });
  }
  Admin(port_, {"rdma"});  // the RDMA thread has heard of them
  auto accepts = [](uint32_t ip, uint32_t port, uint64_t hostId) {
    RdmaConnectInfo info;
    info.set_ipaddr(ip);
    info.set_rdmaport(port);
    info.set_hostid(hostId);
    return BareEnd().Connect(kRdmaPort, info.SerializeAsString());
  };
  EXPECT_FALSE(BareEnd().Connect(kRdmaPort));
  EXPECT_FALSE(BareEnd().Connect(kRdmaPort, std::string(56, '\xff')));
  EXPECT_FALSE(accepts(RdmaIp(), 8, 78));
  EXPECT_FALSE(accepts(RdmaIp(), 9, 77));
  EXPECT_FALSE(accepts(kElsewhere, 8, 77));
  EXPECT_TRUE(accepts(RdmaIp(), 8, 77));
  EXPECT_FALSE(accepts(RdmaIp(), Mover::lastCaller.load()->rdmaPort(), Mover::kClientId));
  EXPECT_EQ(RoundTrip(server_, 2), 0);
}

// More is posted than the send queue holds. What is reported as done has arrived, and nothing
// arrives once the connection is down.
TEST_F(RdmaPeers, NothingLandsAfterARefresh) {
  RpcBinding* client = Connect();
  constexpr size_t kTransfers = 40, kPieces = 81, kSize = 16, kBytes = kPieces * kSize;
  memset(Near(), 'n', kBytes);
  auto post = [&] {
    memset(Far(), '.', kTransfers * kBytes);
    for (size_t i = 0; i < kTransfers; i++) {
      Vectors local, remote;
      for (size_t at = 0; at < kBytes; at += kSize) {
        local.push_back({Near(at), kSize});
        remote.push_back({Far(i * kBytes + at), kSize});
      }
      g_RdmaHelper->RdmaWriteFunc(client, local, remote, Done, this);
    }
  };
  auto arrived = [&] { return std::string(Far(), kTransfers * kBytes); };
  post();
  for (size_t i = 0; i < kTransfers; i++) EXPECT_EQ(results_.Dequeue(), 0);
  EXPECT_EQ(arrived(), std::string(kTransfers * kBytes, 'n'));

  for (bool held : {false, true}) {
    if (held && !SimulatedVerbs()) break;
    if (held) SimulatedVerbs()->HoldTransfers(true);
    post();
    Refresh(server_);
    const std::string atTheEnd = arrived();
    if (held) SimulatedVerbs()->HoldTransfers(false);
    for (size_t i = 0; i < kTransfers; i++) {
      const int err = results_.Dequeue();
      if (err == 0) {
        EXPECT_EQ(atTheEnd.substr(i * kBytes, kBytes), std::string(kBytes, 'n'));
      } else {
        EXPECT_EQ(err, EAGAIN);
      }
    }
    ASSERT_TRUE(Mover::GetReady(server_));
    EXPECT_EQ(arrived(), atTheEnd);
  }
  EXPECT_EQ(RoundTrip(server_, 5), 0);
}

TEST_F(RdmaPeers, ComeBackAndLeaveNothingBehind) {
  Connect();
  auto holdings = [] {
    std::ostringstream out;
    const std::filesystem::directory_iterator fds("/proc/self/fd");
    out << std::distance(fds, {}) << " descriptors, " << rdmaWASlab().activeCount() << " records";
    if (SimulatedVerbs()) out << ", " << SimulatedVerbs()->Live();
    return out.str();
  };
  auto settle = [&] {
    for (int i = 0; i < 20; i++) EXPECT_EQ(RoundTrip(server_, 1), 0);  // past all repeats
  };
  settle();
  const std::string before = holdings();
  for (int round = 0; round < 12; round++) {
    if (round % 3 == 0) RpcThr::CloseBinding(server_);
    if (round % 3 == 1) Refresh(server_);
    if (round % 3 == 2 && SimulatedVerbs()) SimulatedVerbs()->BreakConnections();
    if (round % 2) Refresh(server_);  // in the middle of an attempt
    ASSERT_TRUE(ComesBack(server_)) << round;
  }
  settle();
  EXPECT_TRUE(ComesTrue([&] { return holdings() == before; })) << holdings() << "\n" << before;
  // The client's earlier bindings have left the server's listing.
  EXPECT_EQ(std::ranges::count(Admin(port_, {"rdma"}), '>'), 1);
}

TEST_F(RdmaPeers, ConnectOnlyWithMemoryAndThreeTimesAtMost) {
  for (int i = 0; i < 40; i++) ASSERT_EQ(Mover::Call(server_, Mover::kPing), 0);
  auto resolved = [&] {
    RdmaDumpServerInfoRequest request;
    RdmaDumpServerInfoResponse reply;
    request.set_verbose(true);
    EXPECT_EQ(FrameClient(ClientPort())
                  .Call(RpcAdminServerProgramId, RdmaDumpServerInfoProc, request, &reply),
              0);
    return reply.evaddrresolved();
  };
  EXPECT_EQ(resolved(), 0u);
  Connect();
  if (!SimulatedVerbs()) return;

  SimulatedVerbs()->FailCall("unreachable", 1, 100);
  Refresh(server_);
  EXPECT_TRUE(Shows(ClientPort(), "rdma", "unusable"));
  // The TCP connection has its own turn, after the loss of the one that it had opened.
  EXPECT_TRUE(
      ComesTrue([&] { return Mover::Call(server_, Mover::kPing) == 0 && resolved() == 7; }));
  EXPECT_TRUE(Shows(ClientPort(), "rdma", "unusable"));
  for (int i = 0; i < 40; i++) ASSERT_EQ(Mover::Call(server_, Mover::kPing), 0);
  EXPECT_EQ(resolved(), 7u);

  SimulatedVerbs()->FailCall("", 1, 0);
  RpcThr::CloseBinding(server_);
  EXPECT_TRUE(ComesBack(server_));
}

// Each in a process of its own: the start can fail only once.
TEST(RdmaFaults, EachCallFailsInTurn) {
  if (!EnterRdmaNetwork() || getenv("KIVO_TEST_RDMA_ADDRESS")) GTEST_SKIP();
  constexpr int kNotReached = 2;
  int nth = 0, status = 0;
  auto run = [&] {
    SimulatedVerbs()->FailCall("*", nth);
    RpcBinding* server = Mover::StartClient(1, Mover::StartServer(kRdmaPort), kRdmaPort);
    Mover::RegisterMemory();
    const bool started = SimulatedVerbs()->FailedCalls() == 0;
    for (int i = 0; i < 40; i++) EXPECT_EQ(Mover::Call(server, Mover::kPing), 0);
    if (started) {
      EXPECT_TRUE(ComesBack(server));
      EXPECT_TRUE(ComesTrue([] {
        const auto live = SimulatedVerbs()->Live();  // a listener, two devices, two ends
        return live.ids == 5 && live.queuePairs == 2 && live.completionQueues == 2;
      })) << SimulatedVerbs()->Live();
    } else {
      EXPECT_NE(RoundTrip(server, 1), 0);
    }
    return ::testing::Test::HasFailure() ? 1 : SimulatedVerbs()->FailedCalls() ? 0 : kNotReached;
  };
  while (status == 0) {
    nth++;
    waitpid(Fork(run), &status, 0);
  }
  EXPECT_EQ(status, W_EXITCODE(kNotReached, 0)) << "at call " << nth;
  EXPECT_GT(nth, 25);
}

bool HasRdmaThread() {
  for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string name;
    if (std::ifstream(task.path() / "comm") >> name && name.starts_with("Rdma")) return true;
  }
  return false;
}

void ExpectTcpOnly(int adminStatus) {
  const int port = Mover::StartServer(kRdmaPort);
  RpcBinding* server = Mover::StartClient(1, port, kRdmaPort);
  Mover::RegisterMemory();
  for (int i = 0; i < 40; i++) ASSERT_EQ(Mover::Call(server, Mover::kPing), 0);
  EXPECT_EQ(Mover::lastCaller.load()->rdmaPort(), 0);
  EXPECT_NE(RoundTrip(server, 1), 0);
  Refresh(server);
  EXPECT_EQ(Admin(port, {"rdma"}), "error " + std::to_string(adminStatus));
  RdmaListEndPointResponse list;
  EXPECT_EQ(FrameClient(port).Call(RpcAdminServerProgramId, RdmaListEndPointProc,
                                   RdmaListEndPointRequest(), &list),
            0);
  EXPECT_EQ(list.status(), adminStatus);
  EXPECT_FALSE(HasRdmaThread());
}

TEST(RdmaAbsent, SwitchedOff) {
  if (!EnterRdmaNetwork()) GTEST_SKIP();
  setenv("KIVO_RDMA_SUPPORT", "false", 1);
  ExpectTcpOnly(EOPNOTSUPP);
  std::ifstream maps("/proc/self/maps");
  for (std::string line; std::getline(maps, line);) EXPECT_EQ(line.find("verbs"), line.npos);
}

TEST(RdmaAbsent, NoLibraries) {
  if (!EnterRdmaNetwork(VerbsLibrary::kMissing)) GTEST_SKIP();
  ExpectTcpOnly(ENOENT);
}

TEST(RdmaAbsent, ASymbolIsMissing) {
  if (!EnterRdmaNetwork(VerbsLibrary::kLacksASymbol)) GTEST_SKIP();
  ExpectTcpOnly(ENOENT);
  EXPECT_FALSE(g_RdmaHelper->isRdmaLibrariesLoaded);
}

TEST(RdmaAbsent, NoDevice) {
  if (!EnterRdmaNetwork() || getenv("KIVO_TEST_RDMA_ADDRESS")) GTEST_SKIP();
  setenv("KIVO_VERBS_NO_DEVICE", "1", 1);
  ExpectTcpOnly(ENOENT);
  EXPECT_EQ(SimulatedVerbs()->Live(), kivo::testing::VerbsCounts());
}

}  // namespace
}  // namespace kivo::fs::standin
