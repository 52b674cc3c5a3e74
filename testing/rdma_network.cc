#include "testing/rdma_network.h"

#include <arpa/inet.h>
#include <dlfcn.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <vector>

namespace kivo::testing {
namespace {

constexpr char kRealDevice[] = "KIVO_TEST_RDMA_ADDRESS";
constexpr char kInside[] = "KIVO_TEST_IN_NAMESPACE";

std::string SetUpCommand() {
  return "(PATH=$PATH:/sbin:/usr/sbin; printf '%s\\n' 'link set lo up' "
         "'link add rdma0 type veth peer name rdma1' 'addr add " +
         RdmaAddress() + "/24 dev rdma0' 'link set rdma0 up' 'link set rdma1 up' | ip -batch -)";
}

void RestartInNamespace() {
  std::vector<std::string> words = {"unshare",
                                    "-Urn",
                                    "sh",
                                    "-c",
                                    SetUpCommand() + " && exec \"$0\" \"$@\"",
                                    std::filesystem::read_symlink("/proc/self/exe")};
  std::ifstream arguments("/proc/self/cmdline");
  std::string word;
  std::getline(arguments, word, '\0');
  while (std::getline(arguments, word, '\0')) words.push_back(word);
  arguments.close();
  std::vector<char*> argv;
  for (std::string& each : words) argv.push_back(each.data());
  argv.push_back(nullptr);
  setenv(kInside, "1", 1);
  fflush(nullptr);
  execvp(argv[0], argv.data());
  unsetenv(kInside);
}

}  // namespace

bool EnterRdmaNetwork(VerbsLibrary library) {
  setenv("KIVO_RDMA_SUPPORT", "true", 1);
  if (getenv(kRealDevice)) {
    if (library != VerbsLibrary::kWhole) puts("The real verbs libraries cannot be made faulty.");
    return library == VerbsLibrary::kWhole;
  }
  if (getenv(kInside)) return true;
  if (system(("unshare -Urn sh -c \"" + SetUpCommand() + "\"").c_str()) == 0) {
    const char* others = getenv("LD_LIBRARY_PATH");
    const std::string path = VerbsFolder(library) + (others ? std::string(":") + others : "");
    setenv("LD_LIBRARY_PATH", path.c_str(), 1);
    RestartInNamespace();
  }
  puts("No network namespace with a veth pair can be made here, so RDMA is not tested.");
  return false;
}

std::string RdmaAddress() {
  const char* real = getenv(kRealDevice);
  return real ? real : "198.51.100.1";
}

uint32_t RdmaIp() { return ntohl(inet_addr(RdmaAddress().c_str())); }

std::string VerbsFolder(VerbsLibrary library) {
  constexpr const char* kNames[] = {"/whole", "/lacking", "/missing"};
  return std::string(KIVO_VERBS_DIR) + kNames[static_cast<int>(library)];
}

VerbsControls* SimulatedVerbs() {
  auto find = reinterpret_cast<VerbsControls* (*)()>(FindVerb("kivo_verbs_controls"));
  return find ? find() : nullptr;
}

void* FindVerb(const char* name) {
  // The connection manager's library brings the other with it.
  static void* const library = dlopen("librdmacm.so.1", RTLD_NOW);
  return library ? dlsym(library, name) : nullptr;
}

}  // namespace kivo::testing
