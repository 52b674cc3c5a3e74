// Runs a stand-in cluster until it is interrupted, for programs that use the library.
//
//   cluster [--servers N] [--divas N] [--replicas N] [--secure] [SETTING=VALUE ...]
//
// A setting goes into the site file of the clients, like fs.kivo.io.remoteonly=true.
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/seal.h"

using namespace kivo::fs::standin;  // NOLINT: this program is about nothing else

int main(int argc, char** argv) {
  StandInCluster::Options options;
  std::map<std::string, std::string> settings;
  const std::map<std::string, int*> numbers = {{"--servers", &options.servers},
                                               {"--divas", &options.divas},
                                               {"--replicas", &options.replicas}};
  bool understood = true;
  for (int i = 1; i < argc; ++i) {
    const std::string word = argv[i];
    const size_t equals = word.find('=');
    if (const auto number = numbers.find(word); number != numbers.end() && i + 1 < argc) {
      *number->second = atoi(argv[++i]);
      understood = understood && *number->second > 0;
    } else if (word == "--secure") {
      options.serverKey = RandomBytes(kKeySize);
    } else if (equals != word.npos) {
      settings[word.substr(0, equals)] = word.substr(equals + 1);
    } else {
      understood = false;
    }
  }
  if (!understood) {
    fprintf(stderr,
            "usage: %s [--servers N] [--divas N] [--replicas N] [--secure] [SETTING=VALUE ...]\n",
            argv[0]);
    return 2;
  }

  // Blocked before the servers' threads start, so that only this one sees them.
  sigset_t signals;
  sigemptyset(&signals);
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&signals, signal);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);

  StandInCluster::KeepFreedMemory();
  StandInCluster cluster(options);
  const KivoHome home({&cluster}, settings);
  for (const char* name : {"KIVO_HOME", "KIVO_TICKETFILE_LOCATION"}) {
    printf("export %s=%s\n", name, getenv(name));
  }
  printf("# The cluster %s runs until this program ends.\n", options.name.c_str());
  fflush(stdout);
  int signal;
  sigwait(&signals, &signal);
  return 0;
}
