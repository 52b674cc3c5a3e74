// Runs a stand-in cluster for programs that use the library: until it is interrupted, or for as
// long as the command runs that it is given.
//
//   cluster [--servers N] [--divas N] [--replicas N] [--compressor N] [--secure] [--unrest]
//           [--rdma] [--renewals] [--leaps SECONDS] [--policy NAME ...] [--table PATH ...]
//           [--stream PATH:PARTITIONS ...] [--habit NAME=NUMBER ...] [SETTING=VALUE ...]
//           [-- COMMAND ...]
//
// With --unrest its file servers stop, start, drop connections and lose containers all the time; it
// wants 3 servers and 3 replicas. Where there are several servers of the location service, they
// stop and start, too. The tablets of tables split, merge and move; the first
// tablet of a stream, which keeps its groups, moves every few seconds.
//
// With --renewals the ticket for a secure cluster lasts ten seconds and is renewed every two. Its
// holder may act for other users.
//
// With --rdma file data travels by RDMA, in the network of testing/rdma_network.h; where there can
// be none, the exit status is 77. A command fails if none of its data went that way.
//
// With --leaps the clocks of the cluster and the command leap ahead by so many seconds each second.
//
// With --habit its servers do what is told in testing/cluster/habits.h.
//
// --stream makes a stream in the root directory, whose topics are created on first use.
//
// A setting goes into the site file of the clients, like fs.kivo.io.remoteonly=true.
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <numeric>
#include <random>
#include <thread>

#include "fs/common/files.h"
#include "fs/common/security/key_file.h"
#include "fs/proto/security.pb.h"
#include "testing/clock/clock.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"
#include "testing/rdma_listener.h"
#include "testing/rdma_network.h"
#include "testing/seal.h"
#include "testing/ticket.h"

using namespace kivo::fs::standin;  // NOLINT: this program is about nothing else

// Runs a command in this environment, open to signals. Returns its exit status.
static int Run(char** command) {
  sigset_t none;
  sigemptyset(&none);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK);
  posix_spawnattr_setsigmask(&attributes, &none);
  pid_t pid;
  const int err = posix_spawnp(&pid, command[0], nullptr, &attributes, command, environ);
  posix_spawnattr_destroy(&attributes);
  if (err != 0) {
    fprintf(stderr, "%s: %s\n", command[0], strerror(err));
    return 127;
  }
  int status;
  while (waitpid(pid, &status, 0) < 0) {
  }
  return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

// Each container always keeps two servers, of which one runs.
static void MakeUnrest(const std::stop_token& stop, StandInCluster& cluster,
                       const std::map<std::string, int>& streams) {
  std::mt19937 random(1);  // NOLINT: the same unrest every time
  const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
  const auto pause = [&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(20 + below(300)));
  };
  const int servers = cluster.options().servers;
  std::vector<uint32_t> cids;
  for (const auto& [cid, container] : cluster.containers) cids.push_back(cid);
  const auto restart = [&](ScriptedPeer& peer) {
    peer.StopAndWait();
    pause();
    peer.Start();
  };
  const int divas = cluster.options().divas;
  for (; !stop.stop_requested(); pause()) {
    cluster.tables().Stir(random);
    for (const auto& [path, partitions] : streams) {
      const Fid stream = cluster.tables().Find(path);
      if (stream != Fid() && below(8) == 0) cluster.tables().MoveTablet(stream, "");
    }
    const int server = below(servers);
    if (cluster.options().rdma) cluster.server(below(servers)).rdma()->Disconnect();
    switch (below(divas > 1 ? 4 : 3)) {
      case 0:
        restart(cluster.server(server));
        break;
      case 3:
        restart(cluster.diva(below(divas)));
        break;
      case 1:
        cluster.server(server).CloseConnections();
        break;
      default:
        std::vector<int> holders(servers);
        std::iota(holders.begin(), holders.end(), 0);
        std::shuffle(holders.begin(), holders.end(), random);
        holders.resize(std::min(servers, 2 + below(servers - 1)));
        cluster.MoveContainer(cids[below(cids.size())], holders);
    }
  }
}

static void RenewTicket(const StandInCluster::Options& cluster, const KivoHome& home) {
  using namespace kivo::fs;  // NOLINT
  TicketAndKey ticket = MakeTicket(cluster.serverKey, getuid(), 10);
  ticket.set_canuserimpersonate(true);
  const std::string file = ReplaceEntry("", cluster.name, EncodeEntry(ticket));
  if (ReplaceFile(home.path() + "/ticket", file) != 0) abort();
}

int main(int argc, char** argv) {
  char** command = nullptr;
  StandInCluster::Options options;
  int leaps = 0;  // of the clock, in seconds
  std::map<std::string, std::string> settings;
  const std::map<std::string, int*> numbers = {{"--servers", &options.servers},
                                               {"--divas", &options.divas},
                                               {"--replicas", &options.replicas},
                                               {"--compressor", &options.compressor},
                                               {"--leaps", &leaps}};
  std::vector<std::string> policies;
  std::vector<std::string> tables;     // each has the one family f
  std::map<std::string, int> streams;  // and their partitions
  std::map<std::string, int> habits;
  bool understood = true;
  bool unrest = false;
  bool renewals = false;
  for (int i = 1; i < argc; ++i) {
    const std::string word = argv[i];
    const size_t equals = word.find('=');
    if (word == "--" && i + 1 < argc) {
      command = argv + i + 1;
      break;
    }
    if (const auto number = numbers.find(word); number != numbers.end() && i + 1 < argc) {
      *number->second = atoi(argv[++i]);
      understood = understood && *number->second > 0;
    } else if (word == "--stream" && i + 1 < argc) {
      const std::string stream = argv[++i];
      const size_t colon = stream.rfind(':');
      const int partitions = colon == stream.npos ? 0 : atoi(&stream[colon + 1]);
      understood = understood && stream.rfind('/') == 0 && partitions > 0 && partitions < 4096;
      streams[stream.substr(0, colon)] = partitions;
    } else if (word == "--habit" && i + 1 < argc) {
      const std::string habit = argv[++i];
      const size_t end = std::min(habit.size(), habit.find('='));
      const std::string name = habit.substr(0, end);
      habits[name] = end == habit.size() ? 1 : atoi(&habit[end + 1]);
      understood = understood && Habits().ByName().contains(name);
    } else if (word == "--secure") {
      options.serverKey = RandomBytes(kKeySize);
    } else if (word == "--policy" && i + 1 < argc) {
      policies.push_back(argv[++i]);
    } else if (word == "--table" && i + 1 < argc) {
      tables.push_back(argv[++i]);
    } else if (word == "--rdma") {
      if (!kivo::testing::EnterRdmaNetwork()) return 77;
      options.rdma = true;
      settings.insert(
          {{"fs.kivo.disable.rdma.transport", "false"}, {"fs.kivo.io.remoteonly", "true"}});
    } else if (word == "--unrest") {
      unrest = true;
    } else if (word == "--renewals") {
      renewals = true;
    } else if (equals != word.npos) {
      settings[word.substr(0, equals)] = word.substr(equals + 1);
    } else {
      understood = false;
    }
  }
  if (!understood || (renewals && options.serverKey.empty()) ||
      (unrest && std::min(options.servers, options.replicas) < 3)) {
    fprintf(
        stderr,
        "usage: %s [--servers N] [--divas N] [--replicas N] [--compressor N] [--secure]"
        " [--unrest] [--rdma] [--renewals] [--leaps SECONDS] [--policy NAME ...]"
        " [--table PATH ...] [--stream PATH:PARTITIONS ...] [--habit NAME=NUMBER ...]"
        " [SETTING=VALUE ...] [-- COMMAND ...]\n",
        argv[0]);
    return 2;
  }

  // Blocked before the servers' threads start, so that only this one sees them.
  sigset_t signals;
  sigemptyset(&signals);
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&signals, signal);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);

  if (leaps > 0) KivoShareClock();
  StandInCluster::KeepFreedMemory();
  StandInCluster cluster(options);
  for (const auto& [name, number] : habits) *cluster.habits.ByName().at(name) = number;
  for (const std::string& name : policies) cluster.AddPolicy(name);
  for (const std::string& path : tables) cluster.tables().AddTable(path);
  const KivoHome home({&cluster}, settings);
  for (const auto& [path, partitions] : streams) {
    cluster.streams().AddStream(path, {.partitions = partitions});
  }
  std::jthread trouble, renewer, clock;
  if (leaps > 0) {
    clock = std::jthread([leaps](const std::stop_token& stop) {
      for (int tenths = 1; !stop.stop_requested(); ++tenths) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        if (tenths % 10 == 0) kivo::fs::AdvanceClock(std::chrono::seconds(leaps));
      }
    });
  }
  if (renewals) {
    RenewTicket(options, home);
    renewer = std::jthread([&](const std::stop_token& stop) {
      for (int tenths = 1; !stop.stop_requested(); ++tenths) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        if (tenths % 20 == 0) RenewTicket(options, home);
      }
    });
  }
  if (unrest) trouble = std::jthread(MakeUnrest, std::ref(cluster), streams);
  if (command) {
    const int status = Run(command);
    if (!options.rdma) return status;
    printf("%lu bytes by RDMA, %lu by TCP\n", cluster.traffic.byRdma.load(),
           cluster.traffic.byTcp.load());
    return status != 0 ? status : cluster.traffic.byRdma == 0;
  }
  for (const char* name :
       {"KIVO_HOME", "KIVO_TICKETFILE_LOCATION", "KIVO_TEST_CLOCK", "LD_PRELOAD"}) {
    if (const char* value = getenv(name)) printf("export %s=%s\n", name, value);
  }
  printf("# The cluster %s runs until this program ends.\n", options.name.c_str());
  fflush(stdout);
  int signal;
  sigwait(&signals, &signal);
  return 0;
}
