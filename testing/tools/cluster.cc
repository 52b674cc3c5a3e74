// Runs a stand-in cluster for programs that use the library: until it is interrupted, or for as
// long as the command runs that it is given. `cluster --help` tells its options.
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

#include "testing/clock/clock.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"
#include "testing/cluster/tier.h"
#include "testing/rdma_listener.h"
#include "testing/rdma_network.h"
#include "testing/seal.h"

using namespace kivo::fs::standin;  // NOLINT: this program is about nothing else

static constexpr char kUsage[] = R"(usage: %s [OPTION ...] [SETTING=VALUE ...] [-- COMMAND ...]

Runs a cluster on this host for as long as the command runs, or until it is interrupted: then it
prints the environment with which other programs find it. A setting goes into the clients' site file,
like fs.kivo.io.remoteonly=true.

What there is
  --table PATH          a table with the family f
  --stream PATH:N       a stream in the root directory, whose topics, made on first use, have N
                        partitions
  --policy NAME         a security policy
  --servers N           file servers (1)
  --divas N             servers of the location service (1)
  --replicas N          servers that have each container (1)
  --compressor N        new files are compressed: 1 by LZF, 2 by LZ4, 3 by zlib
  --tier                tiering gateways, to which data can be offloaded
  --secure              clients need a ticket, and get one
  --rdma                file data travels by RDMA, in a network of its own. The exit status is 77 where
                        there can be none; a command fails if none of its data went that way, or if it
                        had to read anything twice

What happens to it
  --unrest              file servers stop, start, drop connections and lose containers all the time;
                        tablets split, merge and move. Wants 3 servers and 3 replicas
  --silent NAME:FROM[:SECONDS]
                        server0, diva0 or gateway0 falls silent after FROM seconds, for good or for so
                        many: connections stay, new ones are accepted, nothing is answered
  --lose N              one request in N is lost, before or after it is done
  --seed N              chooses which; a command that fails tells it
  --renewals            with --secure: the ticket lasts ten seconds and is renewed every two, and its
                        holder may act for other users
  --leaves SECONDS      how long each leave to do so lasts (3600)
  --leaps SECONDS       the clocks of cluster and command leap ahead by so much each second
  --habit NAME[=N]      servers do what testing/cluster/habits.h tells
)";

// Runs a command in this environment, open to signals. Returns its exit status.
static int Run(char** command) {
  // main has blocked the signals that it waits for, and a command would inherit that. With an
  // empty mask it can be interrupted.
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
  // Tried again when a signal interrupts it. A command that a signal ended gives 128 plus its
  // number, as in a shell: 143 for SIGTERM.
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
  // Taken once, so containers that are made later stay where they are.
  for (const auto& [cid, container] : cluster.containers) cids.push_back(cid);
  // Stopping, pausing and starting happen in this one thread, so it takes down one server at a
  // time. As a container is given at least two holders, the other one goes on.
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
    // Case 3 can come up only with several location servers, so a single one is not stopped.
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
        // With three servers this leaves two or three of the shuffled numbers. main demands at
        // least three for unrest, which also keeps the argument of below above zero.
        holders.resize(std::min(servers, 2 + below(servers - 1)));
        cluster.MoveContainer(cids[below(cids.size())], holders);
    }
  }
}

// When a server falls silent.
struct Silence {
  // Seven letters and the terminating zero, which is as much as sscanf in main may write;
  // "gateway" needs them all.
  char kind[8] = "";
  int number = 0;
  int from = 0;
  int seconds = 0;  // 0: for good
};

// Null when there is no such server.
static ScriptedPeer* FindServer(StandInCluster& cluster, const Silence& silence) {
  const std::string_view kind = silence.kind;
  const auto is = [&](const char* name, int count) {
    return kind == name && silence.number >= 0 && silence.number < count;
  };
  if (is("server", cluster.options().servers)) return &cluster.server(silence.number);
  if (is("diva", cluster.options().divas)) return &cluster.diva(silence.number);
  // While tiering is off the count is 0, so no gateway is found; main enables it before it looks.
  if (is("gateway", cluster.tier().enabled() ? 2 : 0))
    return &cluster.tier().gateway(silence.number);
  return nullptr;
}

int main(int argc, char** argv) {
  char** command = nullptr;
  StandInCluster::Options options;
  int leaps = 0;  // of the clock, in seconds
  std::map<std::string, std::string> settings;
  int leaveSeconds = 3600;
  int oneLostIn = 0;
  int seed = std::random_device()() >> 1;
  const std::map<std::string, int*> numbers = {{"--servers", &options.servers},
                                               {"--leaves", &leaveSeconds},
                                               {"--lose", &oneLostIn},
                                               {"--seed", &seed},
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
  bool tier = false;
  std::vector<Silence> silences;
  for (int i = 1; i < argc; ++i) {
    const std::string word = argv[i];
    const size_t equals = word.find('=');
    if (word == "--help") {
      printf(kUsage, argv[0]);
      return 0;
    }
    // A -- with nothing after it falls through and ends as a usage error. argv closes with a null
    // pointer, so its tail can serve as the command's own argument list.
    if (word == "--" && i + 1 < argc) {
      command = argv + i + 1;
      break;
    }
    if (const auto number = numbers.find(word); number != numbers.end() && i + 1 < argc) {
      *number->second = atoi(argv[++i]);
      // atoi gives 0 for what is no number, so that and 0 itself are refused along with negative
      // ones.
      understood = understood && *number->second > 0;
    } else if (word == "--stream" && i + 1 < argc) {
      const std::string stream = argv[++i];
      // The last colon divides, so a path may hold others: /a:b:4 is /a:b with 4 partitions.
      // Without a colon, or without a number after it, the count is 0 and the option is refused.
      const size_t colon = stream.rfind(':');
      const int partitions = colon == stream.npos ? 0 : atoi(&stream[colon + 1]);
      understood = understood && stream.rfind('/') == 0 && partitions > 0 && partitions < 4096;
      streams[stream.substr(0, colon)] = partitions;
    } else if (word == "--habit" && i + 1 < argc) {
      const std::string habit = argv[++i];
      const size_t end = std::min(habit.size(), habit.find('='));
      const std::string name = habit.substr(0, end);
      habits[name] = end == habit.size() ? 1 : atoi(&habit[end + 1]);
      // Unknown names are refused here, so that at() finds the name when the habits are set below.
      // A NAME alone sets 1.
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
      // insert leaves alone what is already in the map, and a later SETTING=VALUE replaces what
      // this adds, so settings from the command line win on either side of --rdma.
      settings.insert(
          {{"fs.kivo.disable.rdma.transport", "false"}, {"fs.kivo.io.remoteonly", "true"}});
    } else if (word == "--unrest") {
      unrest = true;
    } else if (word == "--tier") {
      tier = true;
    } else if (word == "--silent" && i + 1 < argc) {
      Silence& silence = silences.emplace_back();
      // The seconds may be missing: three fields suffice, and seconds stays 0, which means for
      // good.
      understood = understood && sscanf(argv[++i], "%7[a-z]%d:%d:%d", silence.kind, &silence.number,
                                        &silence.from, &silence.seconds) >= 3;
    } else if (word == "--renewals") {
      renewals = true;
    } else if (equals != word.npos) {
      settings[word.substr(0, equals)] = word.substr(equals + 1);
    } else {
      understood = false;
    }
  }
  // Looked at after all options were read, so their order does not matter. The server key is
  // filled in by --secure, so an empty one shows that there would be no ticket to renew.
  if (!understood || (renewals && options.serverKey.empty()) ||
      (unrest && std::min(options.servers, options.replicas) < 3)) {
    fprintf(stderr, kUsage, argv[0]);
    return 2;
  }

  // Blocked before the servers' threads start, so that only this one sees them.
  sigset_t signals;
  sigemptyset(&signals);
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&signals, signal);
  // With a command the signals stay blocked here to the end: an interrupt from the terminal
  // reaches the command, and its status is then returned after the threads are joined.
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);

  if (leaps > 0) KivoShareClock();
  StandInCluster::KeepFreedMemory();
  StandInCluster cluster(options);
  for (const auto& [name, number] : habits) *cluster.habits.ByName().at(name) = number;
  cluster.callers().leaveSeconds = leaveSeconds;
  for (const std::string& name : policies) cluster.AddPolicy(name);
  for (const std::string& path : tables) cluster.tables().AddTable(path);
  KivoHome home({&cluster}, settings);
  for (const auto& [path, partitions] : streams) {
    cluster.streams().AddStream(path, {.partitions = partitions});
  }
  if (tier) cluster.tier().Enable();
  std::vector<std::jthread> silencers;
  for (const Silence& silence : silences) {
    ScriptedPeer* const server = FindServer(cluster, silence);
    if (!server) {
      fprintf(stderr, "there is no %s%d\n", silence.kind, silence.number);
      return 2;
    }
    // Captures by value, since server ends with each turn of the loop. It waits in tenths of a
    // second so that the join at the end need not last until a distant time.
    silencers.emplace_back([=](const std::stop_token& stop) {
      for (int tenths = 0; tenths < 10 * silence.from && !stop.stop_requested(); ++tenths) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
      }
      if (stop.stop_requested()) return;
      if (silence.seconds == 0)
        server->Freeze();
      else
        server->Freeze(std::chrono::seconds(silence.seconds));
    });
  }
  if (oneLostIn != 0) {
    // Two faults are set, each with half of the wanted frequency: --lose 100 gives one in 200 to
    // either, together about one in 100. The doubled seed plus 0 or 1 gives every seed a pair of
    // its own, 14 and 15 for 7; the cast keeps that doubling from overflowing an int.
    const auto lose = [&](Fault fault, uint64_t salt) {
      cluster.InjectAtRandom(Procedures::kAny, Procedures::kAny, std::move(fault), 2 * oneLostIn,
                             2 * static_cast<uint64_t>(seed) + salt);
    };
    lose(Fault::Lose(), 0);
    lose(Fault::Drop(), 1);
  }
  const auto renew = [&home] { home.GiveTickets({.mayActForOthers = true, .lifetime = 10}); };
  std::jthread trouble, renewer, clock;  // joined before what they use goes
  if (leaps > 0) {
    clock = std::jthread([leaps](const std::stop_token& stop) {
      for (int tenths = 1; !stop.stop_requested(); ++tenths) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        if (tenths % 10 == 0) kivo::fs::AdvanceClock(std::chrono::seconds(leaps));
      }
    });
  }
  if (renewals) {
    // The first ticket is given before the command starts. After that one follows every 20 tenths,
    // well before the ten seconds of the last are over.
    renew();
    renewer = std::jthread([&](const std::stop_token& stop) {
      for (int tenths = 1; !stop.stop_requested(); ++tenths) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        if (tenths % 20 == 0) renew();
      }
    });
  }
  // The thread has its own copy of streams, but works on the cluster itself. std::jthread puts its
  // stop token before these arguments.
  if (unrest) trouble = std::jthread(MakeUnrest, std::ref(cluster), streams);
  if (command) {
    const int status = Run(command);
    if (status != 0 && oneLostIn != 0) fprintf(stderr, "the lost calls had --seed %d\n", seed);
    if (!options.rdma) return status;
    const auto& [byTcp, byRdma, retries] = cluster.traffic;
    printf("%lu bytes by RDMA, %lu by TCP, %lu reads repeated\n", byRdma.load(), byTcp.load(),
           retries.load());
    // The command's own failure goes first. After a success the status is 1 if no byte went by
    // RDMA or a read was repeated, else 0.
    return status != 0 ? status : byRdma == 0 || retries != 0;
  }
  for (const char* name :
       {"KIVO_HOME", "KIVO_TICKETFILE_LOCATION", "KIVO_TEST_CLOCK", "LD_PRELOAD"}) {
    // Printed as shell code that can be evaluated; the line with # after it is a comment there.
    if (const char* value = getenv(name)) printf("export %s=%s\n", name, value);
  }
  printf("# The cluster %s runs until this program ends.\n", options.name.c_str());
  // Into a pipe or a file, stdout is buffered until it fills, and this program now sleeps. Without
  // the flush a reader would wait in vain for the environment.
  fflush(stdout);
  int signal;
  // A signal that came since the mask was set is pending and ends the wait at once. Returning from
  // main then lets the destructors join the threads and take the cluster down.
  sigwait(&signals, &signal);
  return 0;
}
