// A C program's files, with RDMA and with all that can keep it from having it.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <regex>

#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/admin_client.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/frame_client.h"
#include "testing/rdma_network.h"
#include "testing/seal.h"

namespace kivo::fs::standin {
namespace {

using kivo::testing::VerbsFolder;
using kivo::testing::VerbsLibrary;

std::string TextOf(const std::filesystem::path& path) {
  return (std::ostringstream() << std::ifstream(path).rdbuf()).str();
}

// rdma_program, with those words of env(1) before it.
class Program {
 public:
  // The shell's exec and then env both replace themselves, so pid_ is the program's own and can be
  // looked up in /proc. Its errors go into the same pipe as its output, so that log holds both.
  explicit Program(const std::string& environment = "") {
    const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const std::string command = "exec env " + environment + " KIVO_ENABLE_CLIENT_DEBUG_TOOL=1 '" +
                                (folder / "rdma_program").string() + "' 2>&1";
    int in[2], out[2];
    // Without O_CLOEXEC the child would keep the writing end of its own input open and never see
    // that input end. The copies that dup2 makes lack the flag and survive.
    EXPECT_TRUE(pipe2(in, O_CLOEXEC) == 0 && pipe2(out, O_CLOEXEC) == 0);
    if ((pid_ = fork()) == 0) {
      dup2(in[0], STDIN_FILENO);
      dup2(out[1], STDOUT_FILENO);
      execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
      _exit(127);
    }
    close(in[0]);
    close(out[1]);
    input_ = in[1];
    output_ = fdopen(out[0], "r");
  }

  // Closing the input ends the program's loop. What it still prints is read up to the end before
  // the wait, since a program stuck on a full pipe would never exit. One more "done" there is an
  // error.
  ~Program() {
    close(input_);
    EXPECT_FALSE(AwaitDone());
    fclose(output_);
    int status;
    waitpid(pid_, &status, 0);
    EXPECT_EQ(status, 0) << log;
  }

  bool Round() { return write(input_, "\n", 1) == 1 && AwaitDone(); }

  // Whether it has a verbs library loaded, or a thread for RDMA.
  bool HasTracesOfRdma() const {
    const std::filesystem::path process = "/proc/" + std::to_string(pid_);
    std::string names = TextOf(process / "maps");
    // Each thread's name gets a line break before it, so that the last alternative below matches
    // only at the start of a name.
    for (const auto& thread : std::filesystem::directory_iterator(process / "task")) {
      names += "\n" + TextOf(thread.path() / "comm");
    }
    return std::regex_search(names, std::regex("libkivo_verbs|libibverbs|librdmacm|\nRdma"));
  }

  std::string log;

 private:
  // Adds lines to log until one ends in "done", which itself is not added. False at the end of the
  // output.
  bool AwaitDone() {
    for (char line[4096]; fgets(line, sizeof line, output_); log += line) {
      if (std::string_view(line).ends_with("done\n")) return true;
    }
    return false;
  }

  pid_t pid_;
  int input_;
  FILE* output_;
};

class RdmaFiles : public ::testing::Test {
 protected:
  void SetUp() override {
    if (!kivo::testing::EnterRdmaNetwork()) GTEST_SKIP();
    // Writing to a program that has died must fail in Round, not kill the test.
    signal(SIGPIPE, SIG_IGN);
  }

  void Start(StandInCluster::Options options = {}, const char* disabled = "false") {
    options.rdma = true;
    cluster = std::make_unique<StandInCluster>(options);
    home.emplace(std::vector{cluster.get()},
                 std::map<std::string, std::string>{{"fs.kivo.disable.rdma.transport", disabled},
                                                    {"fs.kivo.io.remoteonly", "true"},
                                                    {"dfs.block.size", "262144"}});
    // Takes the program's port from the header of its write requests, so Admin can reach it only
    // after a round has been made.
    const auto notePort = [this](Call& call) { programPort = call.request.header.port; };
    cluster->Inject(kFileServers, FileWriteMCProc, {0, notePort}, Procedures::kAlways);
  }

  int Admin(const char* command, std::string* out) {
    FrameClient client(programPort);
    return RunAdminCommand(&client, {command}, out);
  }

  // Runs rounds until the handshakes are over, then more, in which nothing may go by TCP.
  void ExpectAllByRdma(Program& program) {
    StandInCluster::Traffic& traffic = cluster->traffic;
    // Two rounds in a row without TCP count as the end of the handshakes. With byTcp at 500, 0,
    // 900, 0 and 0, quiet goes 0, 1, 0, 1, 2, and the loop ends after the fifth round.
    for (int quiet = 0, rounds = 0; quiet < 2; ++rounds) {
      ASSERT_LT(rounds, 100) << program.log;
      traffic.byTcp = 0;
      ASSERT_TRUE(program.Round());
      quiet = traffic.byTcp == 0 ? quiet + 1 : 0;
    }
    // The counter stands at 0 here and is no longer reset, so the check covers all three rounds
    // together.
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(program.Round());
    EXPECT_EQ(traffic.byTcp, 0u);
    EXPECT_EQ(traffic.checksumRetries, 0u);
    EXPECT_EQ(program.log.find("DoWriteRPC"), std::string::npos) << program.log;
  }

  // `answer`: of the admin program about the RDMA server.
  void ExpectAllByTcp(const std::string& environment, int answer) {
    SCOPED_TRACE(environment);
    Program program(environment);
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(program.Round());
    EXPECT_EQ(cluster->traffic.byRdma, 0u);
    std::string out;
    EXPECT_EQ(Admin("rdma", &out), answer);
    if (answer == EOPNOTSUPP) {
      EXPECT_FALSE(program.HasTracesOfRdma());
    }
  }

  std::unique_ptr<StandInCluster> cluster;
  // Comes after cluster, whose address it is given, and so is destroyed before it.
  std::optional<KivoHome> home;
  std::atomic<uint16_t> programPort = 0;
};

TEST_F(RdmaFiles, TravelByRdmaAndTheAdminProgramShowsIt) {
  Start({.servers = 2});
  Program program;
  ExpectAllByRdma(program);
  EXPECT_TRUE(program.HasTracesOfRdma());
  std::string out;
  ASSERT_EQ(Admin("bindings", &out), 0);
  uint64_t bytes = 0;
  for (int i = 0; i < 2; ++i) {
    std::smatch found;
    const std::regex line("connections 1 in ([1-9]\\d*) out ([1-9]\\d*)");
    ASSERT_TRUE(std::regex_search(out, found, line)) << out;
    // found points into out, so its numbers are taken before out is cut to what follows the match,
    // where the next server is looked for.
    bytes += std::stoull(found[1]) + std::stoull(found[2]);
    out = found.suffix();
  }
  EXPECT_EQ(bytes, cluster->traffic.byRdma);
  ASSERT_EQ(Admin("rdma", &out), 0);
  EXPECT_NE(out.find(" connected "), out.npos) << out;
}

// The parameter is a set of bits: 1 compresses, 2 encrypts, 4 uses the asynchronous procedures. So
// 3 is compressed and encrypted, and 7 is all three.
class RdmaFilesOfKind : public RdmaFiles, public ::testing::WithParamInterface<int> {};

TEST_P(RdmaFilesOfKind, TravelByRdma) {
  const bool compressed = GetParam() & 1, encrypted = GetParam() & 2, onQueues = GetParam() & 4;
  Start({.compressor = compressed ? 2 : 0, .serverKey = encrypted ? RandomBytes(kKeySize) : ""});
  {
    std::lock_guard lock(cluster->mutex);
    cluster->Walk("/")->attr->set_wiresecurityenabled(encrypted);
  }
  Program program(onQueues ? "KIVO_USE_ASYNC_DATA_PROCS=1" : "");
  ExpectAllByRdma(program);
  const auto writes = cluster->requests<WriteFileRequest>(kFileServers, FileWriteMCProc);
  // One such write is enough, as part of the program's data does not shrink when compressed.
  EXPECT_TRUE(std::ranges::any_of(writes, [&](const WriteFileRequest& write) {
    return write.has_rdmabaseaddr() && write.has_datakey() == encrypted &&
           write.blockinfo(0).iscompressed() == compressed;
  }));
}

INSTANTIATE_TEST_SUITE_P(Rdma, RdmaFilesOfKind, ::testing::Values(1, 2, 3, 4, 7));

TEST_F(RdmaFiles, GoByTcpWhenTheSettingSaysSo) {
  Start({}, "true");
  ExpectAllByTcp("", EOPNOTSUPP);
}

TEST_F(RdmaFiles, GoByTcpWhereThereIsNoRdma) {
  Start();
  ExpectAllByTcp("-u KIVO_RDMA_SUPPORT", EOPNOTSUPP);
  ExpectAllByTcp("KIVO_RDMA_SUPPORT=false", EOPNOTSUPP);
  if (!kivo::testing::SimulatedVerbs()) return;
  ExpectAllByTcp("LD_LIBRARY_PATH=" + VerbsFolder(VerbsLibrary::kMissing), ENOENT);
  ExpectAllByTcp("LD_LIBRARY_PATH=" + VerbsFolder(VerbsLibrary::kLacksASymbol), ENOENT);
  ExpectAllByTcp("KIVO_VERBS_NO_DEVICE=1", ENOENT);
  ExpectAllByTcp("KIVO_VERBS_FAIL=ibv_reg_mr:1:1000", 0);
}

TEST_F(RdmaFiles, ArriveWhicheverVerbsCallFails) {
  if (!kivo::testing::SimulatedVerbs()) GTEST_SKIP();
  Start();
  // Each turn starts a new program with a later call to fail, and the first whose data goes by
  // RDMA ends the test.
  for (int nth = 1;; ++nth) {
    SCOPED_TRACE(nth);
    Program program("KIVO_VERBS_FAIL=*:" + std::to_string(nth) + ":1000");
    const uint64_t before = cluster->traffic.byRdma;
    const auto hasFailed = [&] { return program.log.find("verbs: ") != std::string::npos; };
    for (int rounds = 0; !hasFailed(); ++rounds) {
      ASSERT_TRUE(rounds < 100 && program.Round()) << program.log;
      if (cluster->traffic.byRdma == before) continue;
      EXPECT_GT(nth, 10);
      return;  // it makes no more calls than that
    }
    // The program checks what it reads, so this round shows that files still arrive after the
    // failure.
    ASSERT_TRUE(program.Round());
  }
}

}  // namespace
}  // namespace kivo::fs::standin
