// Runs the gateway against a stand-in, and looks at what it has left there.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/shm.h>

#include <filesystem>
#include <future>
#include <random>

#include "fs/common/files.h"
#include "fs/common/security/key_file.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/security.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/object_store.h"
#include "testing/cluster/tables/tables.h"
#include "testing/seal.h"
#include "testing/ticket.h"

namespace kivo::fs::standin {
namespace {

// Members are built in the order they are declared and destroyed in reverse, so the store and the
// home, which both point to the cluster, are gone before it is. The constructor body runs last,
// because it copies files inside the home.
struct Site {
  explicit Site(const StandInCluster::Options& options = {}) : cluster(options) {
    std::filesystem::copy(home.path() + "/hadoop/hadoop-3.3.4/etc/hadoop/core-site.xml",
                          home.path() + "/conf/quon-core-site.xml");
    // Set in the environment of the test itself, so that each gateway started later by system() or
    // popen() inherits it.
    setenv("KIVO_CLIENT_ADDITIONAL_SHMEM", "16777216", 1);
  }

  // Gives the raw wait status of the shell: 0 means that the gateway exited with 0, and any other
  // value is not its plain exit code.
  int Run(const std::string& arguments) { return system((GATEWAY " " + arguments).c_str()); }

  // Objects that have no name, or those of them that were confirmed.
  int Objects(bool confirmed = false) {
    // Takes the cluster's lock itself, which is why RunALife calls it before locking, and why it
    // can count while servers are still being stirred.
    const std::lock_guard lock(cluster.mutex);
    int count = 0;
    for (const auto& [cid, container] : cluster.containers) {
      for (const Node* node : cluster.tree.NodesOf(cid, 0)) {
        count += node->attr->subtype() == FSTRegS3Object && (node->confirmed || !confirmed);
      }
    }
    return count;
  }

  StandInCluster cluster;
  ObjectStores store{&cluster};
  KivoHome home{{&cluster}, {{"fs.kivo.io.remoteonly", "true"}}};
};

// The library knows one port for a node's commands: tests take turns at it.
struct Turn {
  Turn() { EXPECT_EQ(flock(file, LOCK_EX), 0); }
  ~Turn() { close(file); }
  const int file = open("/tmp/kivo-hoststats.lock", O_CREAT | O_RDONLY | O_CLOEXEC, 0666);
};

void RunALife(const std::string& serverKey) {
  Site site({.servers = 2, .serverKey = serverKey});
  {
    const Turn turn;
    const ScriptedPeer node({.port = 1111, .serverKey = serverKey, .others = &site.cluster});
    // The port depends on the process, to let tests run side by side: 5660 to 5691, for instance
    // 5668 for process 1000, since 1000 % 32 is 8.
    ScriptedPeer index(
        {.port = static_cast<uint16_t>(5660 + getpid() % 32), .serverKey = serverKey});
    index.Serve(kIndexServers, 99, [](Call& call) { call.reply.message = call.request.message; });
    EXPECT_EQ(site.Run("life " + std::to_string(index.port())), 0);
  }
  EXPECT_EQ(site.Objects(), 0);
  const std::lock_guard lock(site.cluster.mutex);
  EXPECT_TRUE(site.store.accounts.empty() && site.store.buckets.empty() &&
              site.store.volumes.empty());
  EXPECT_EQ(site.store.commands.size(), 4u);
  // The directory itself has to remain, and only its entries must be gone.
  EXPECT_TRUE(site.cluster.Walk("/mine") && site.cluster.Walk("/mine")->entries.empty());
}

TEST(Gateway, AnAccountLivesAndLeavesNothing) { RunALife(""); }
TEST(Gateway, TheSameInASecureCluster) { RunALife(RandomBytes(kKeySize)); }

// Fails the request after `skip` others in each call. False if none had so many.
bool AdministerThrough(const Fault& fault, int skip) {
  Site site;
  const Turn turn;
  const ScriptedPeer node({.port = 1111, .others = &site.cluster});
  int orders[2];
  // Both ends close on exec, then the reading end is exempted, because the shell opens it as
  // /dev/fd/N. The writing end must stay out of the child, which would otherwise never see the end
  // of its input.
  EXPECT_TRUE(pipe2(orders, O_CLOEXEC) == 0 && fcntl(orders[0], F_SETFD, 0) == 0);
  FILE* host = popen((GATEWAY " admin </dev/fd/" + std::to_string(orders[0])).c_str(), "r");
  // Skips other output up to the next status line. If the output ends first, the result is -1,
  // which no caller accepts.
  const auto status = [&] {
    int told = -1;
    for (char line[256]; fgets(line, sizeof line, host) && sscanf(line, "status %d", &told) != 1;) {
    }
    return told;
  };
  // The temporary guard lives until the end of the return expression, so look() runs under the
  // lock. The result is returned by value, and no reference outlives the lock.
  const auto locked = [&](auto look) { return std::lock_guard(site.cluster.mutex), look(); };
  std::atomic<bool> happened = false;
  // Gives an order with the fault armed, heals the cluster, and repeats the order if it failed.
  // The first try may have done its work before the failure was reported, so the repetition may
  // also answer `ifDone`: EEXIST after a creation, ENOENT after a removal.
  const auto finish = [&](char what, int ifDone) {
    const auto order = [&] {
      dprintf(orders[1], "%c %d\n", what, locked([&] { return site.store.lastAccount; }));
      return status();
    };
    const auto note = [&](Call& call) {
      happened = true;
      if (fault.after) fault.after(call);
    };
    site.cluster.Inject(Procedures::kAny, Procedures::kAny, {fault.status, note}, 1, skip);
    int err = order();
    site.cluster.Heal();
    if (err != 0) err = order();
    EXPECT_TRUE(err == 0 || err == ifDone) << what << " gave " << err << " after " << skip;
  };
  // The gateway reports once before it gets an order. Reading that here keeps the later answers in
  // step with their orders, and keeps the fault out of the start.
  EXPECT_EQ(status(), 0);
  finish('A', EEXIST);
  finish('B', EEXIST);
  EXPECT_TRUE(locked([&] {
    return site.store.accounts.size() == 1 && site.store.accounts.begin()->second.confirmed &&
           site.store.buckets.size() == 1;
  }));
  finish('b', ENOENT);
  finish('a', ENOENT);
  EXPECT_TRUE(locked([&] { return site.store.volumes.empty() && site.store.accounts.empty(); }));
  // Closing the writing end is what ends the gateway's input, so it has to come before pclose(),
  // which waits for the exit.
  for (const int end : orders) close(end);
  EXPECT_EQ(pclose(host), 0);
  return happened;
}

TEST(Gateway, AdministrationThatFailedCanBeRepeated) {
  EXPECT_TRUE(AdministerThrough(Fault::Status(EACCES), 5));
}

// It takes minutes: a loaded library really waits for each new volume.
TEST(Gateway, DISABLED_TheSameWhicheverRequestFails) {
  for (const Fault& fault : {Fault::Status(EACCES), Fault::Drop()}) {
    // If the longest order makes n requests, skips 0 to n - 1 each hit one, and the run with n
    // hits none and ends the loop.
    for (int skip = 0; AdministerThrough(fault, skip);) ++skip;
  }
}

TEST(Gateway, ObjectsReadBackWhileServersHaveNoRest) {
  Site site({.servers = 3, .replicas = 3});
  StandInCluster& cluster = site.cluster;
  {
    const std::lock_guard lock(cluster.mutex);
    Node* root = cluster.Walk("/");
    cluster.tree.Link(root, "b", cluster.tree.Create(*root, FTDirectory, root->fid.cid));
  }
  cluster.tables().AddTable("/b/olt", {.families = {"oltdef"}});
  // Declared after the site, so its destructor stops and joins the thread while the cluster still
  // exists. One server at a time is down, for up to 99 ms, and it is started again before the stop
  // is looked at, so none stays down.
  const std::jthread unrest([&](const std::stop_token& stop) {
    std::mt19937 random(1);  // NOLINT: the same unrest every time
    for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(300))) {
      cluster.tables().Stir(random);
      ScriptedPeer& server = cluster.server(random() % 3);
      server.StopAndWait();
      std::this_thread::sleep_for(std::chrono::milliseconds(random() % 100));
      server.Start();
    }
  });
  EXPECT_EQ(site.Run("threads"), 0);
  EXPECT_GE(site.Objects(/*confirmed=*/true), 4 * 4);
}

TEST(Gateway, AWriteThatFailsUnheardFailsTheSyncAndTheClose) {
  for (const int procedure : {FileWriteMCProc, AllocateFidProc}) {
    Site site;
    site.cluster.Inject(kFileServers, procedure, Fault::Status(EDQUOT), Procedures::kAlways);
    EXPECT_EQ(site.Run("refused"), 0) << procedure;
    // Objects left unconfirmed are allowed here, as this counts confirmed ones only.
    EXPECT_EQ(site.Objects(/*confirmed=*/true), 0);
  }
}

// Passes one connection on to a port, and returns all that went either way.
std::string Relay(int listener, uint16_t port) {
  const sockaddr_in to{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
  // Initializers in braces run from left to right, so this waits for the caller before the second
  // socket is made.
  pollfd ends[] = {{accept(listener, nullptr, nullptr), POLLIN, 0},
                   {socket(AF_INET, SOCK_STREAM, 0), POLLIN, 0}};
  std::string seen;
  bool open = connect(ends[1].fd, reinterpret_cast<const sockaddr*>(&to), sizeof to) == 0;
  while (open && poll(ends, 2, -1) > 0) {
    const int from = ends[0].revents ? 0 : 1;
    char bytes[4096];
    const ssize_t got = read(ends[from].fd, bytes, sizeof bytes);
    open = got > 0 && send(ends[1 - from].fd, bytes, got, MSG_NOSIGNAL) == got;
    if (open) seen.append(bytes, got);
  }
  for (const pollfd& end : ends) close(end.fd);
  return seen;
}

TEST(Gateway, TwoCallEachOtherInTheClearOnlyInAPlainCluster) {
  for (const bool secure : {false, true}) {
    Site site({.serverKey = secure ? RandomBytes(kKeySize) : ""});
    // The caller's ticket is sealed with the key of the server's.
    const TicketAndKey servers = MakeTicket(RandomBytes(kKeySize), getuid());
    const auto give = [&](const TicketAndKey& ticket) {
      return ReplaceFile(site.home.path() + "/ticket",
                         ReplaceEntry("", "standin", EncodeEntry(ticket)));
    };
    ASSERT_EQ(give(servers), 0);
    // One that no connection of another process gets meanwhile.
    const uint16_t port = 20000 + (2 * getpid() + secure) % 10000;
    FILE* server = popen((GATEWAY " serve " + std::to_string(port) + " " +
                          std::to_string(site.cluster.server(0).port()))
                             .c_str(),
                         "r");
    char line[256] = "";
    while (strcmp(line, "listening\n") != 0) ASSERT_TRUE(fgets(line, sizeof line, server));
    // Both processes read their ticket from the same file, so it is replaced only after the server
    // has said that it listens.
    ASSERT_EQ(give(MakeTicket(servers.userkey().key(), getuid())), 0);

    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    socklen_t size = sizeof address;
    // Without a bind(), listen() makes the system choose a free port, which getsockname() then
    // tells.
    ASSERT_EQ(listen(listener, 1), 0);
    ASSERT_EQ(getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size), 0);
    auto wire = std::async(std::launch::async, Relay, listener, port);
    EXPECT_EQ(
        site.Run("ask " + std::to_string(ntohs(address.sin_port)) + (secure ? " 1 0" : " 0 0")), 0);
    // get() waits until the relay has seen the connection close, so the search covers the whole
    // conversation. The text must be found in the plain round and be absent in the secure one.
    EXPECT_EQ(wire.get().find("your eyes") == std::string::npos, secure);
    close(listener);
    EXPECT_EQ(pclose(server), 0);

    // Without IPC_CREAT this only finds a segment that exists already; if there is none, both
    // calls give -1. The server has exited by now, but a System V segment outlives its process.
    const void* segment = shmat(shmget(0x4b000000 + getpid(), 0, 0), nullptr, SHM_RDONLY);
    ASSERT_NE(reinterpret_cast<intptr_t>(segment), -1);
    // Byte 6456 is element 807 of the 64-bit array.
    EXPECT_EQ(static_cast<const uint64_t*>(segment)[(6232 + 224) / 8], 4711u);
  }
}

TEST(Gateway, OnlyFileServersMaySendBulkData) {
  Site site;
  site.cluster.Serve(600, 5, [](Call& call) { call.reply.data = Payload("bulk"); });
  // The gateway must still exit with 0: EPROTO is only an argument to it.
  EXPECT_EQ(site.Run("ask " + std::to_string(site.cluster.server(0).port()) + " 0 " +
                     std::to_string(EPROTO)),
            0);
}

}  // namespace
}  // namespace kivo::fs::standin
