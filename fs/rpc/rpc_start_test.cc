// Starting modules, and the programs that a running process serves to tools.
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include <future>

#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/security_log.h"
#include "fs/common/trace/trace_tables.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/gtrace.pb.h"
#include "fs/rpc/gtrace_program.h"
#include "fs/rpc/rpc_call.h"
#include "fs/rpc/rpc_server.h"
#include "testing/admin_client.h"
#include "testing/frame_client.h"

namespace kivo::fs {
namespace {

using standin::FrameClient;
using standin::RunAdminCommand;

// Starts modules within the test process and checks the ports and errors that come back, then
// talks to a module through a client that sends frames. Calls take one of two ways: to a host's
// upcall, which answers with raw bytes, or to dispatch threads that run the trace program. A
// started module stays for the rest of the process, so starting it again merely returns its port.
// Where a failure is expected, the tests also check that it leaves no module counted.
TEST(RpcStart, StartsEachModuleOnceAndReportsWhatFails) {
  EXPECT_EQ(RpcThr::Initialize({}, 0), 0);
  int port = RpcThr::Initialize({.processName = "test"}, 1);
  ASSERT_GT(port, 0);
  EXPECT_EQ(RpcThr::Initialize({.port = 1}, 1), port);

  const RpcStartOptions taken{.port = static_cast<uint16_t>(port)};
  // Module 1 asks for the port that module 0 already holds. Its error comes back negated, and the
  // count below stays at 1.
  EXPECT_EQ(RpcThr::InitializeModule(taken, 1), -EADDRINUSE);
  EXPECT_EQ(RpcThr::InitializeModule({}, 4), -EINVAL);
  EXPECT_EQ(RpcThr::numRpcThrServers_, 1);
  // Seven is cut down to the maximum of four. Module 0 keeps running as it was, module 1 starts
  // now that its port is free to choose, and 2 and 3 are new.
  EXPECT_GT(RpcThr::Initialize({.isClient = true}, 7), 0);  // the failed one too
  EXPECT_EQ(RpcThr::numRpcThrServers_, 4);
  EXPECT_NE(g_Server[0][3].load()->clientBindPort(), 0);
}

// A service may be confined to certain kinds of sockets.
TEST(RpcStart, NeedsNoNetlink) {
  ifaddrs* interfaces;
  ASSERT_EQ(getifaddrs(&interfaces), 0);
  LocalAddresses known;
  // Read before the filter is in place, because getifaddrs itself uses netlink. This is the list
  // to compare with.
  known.Load(interfaces, /*populateHostNames=*/false);
  freeifaddrs(interfaces);
  // Jumps count from the next step: a call other than socket skips three and lands on ALLOW, and a
  // socket of another family skips one to the same place. A netlink socket falls through to the
  // error EAFNOSUPPORT.
  sock_filter steps[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_socket, 0, 3),
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, AF_NETLINK, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EAFNOSUPPORT),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
  };
  const sock_fprog filter = {std::size(steps), steps};
  // The kernel wants this before an unprivileged process may install a filter. Threads inherit the
  // filter when they are created, so it must be in place before the module starts.
  ASSERT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
  ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
  ASSERT_GT(RpcThr::Initialize({}, 1), 0);
  const LocalAddresses& found = g_Server[0][0].load()->addresses_;
  EXPECT_FALSE(found.empty());
  for (const IpAddr& ip : known.GetLocalIpAddresses(IPV4)) EXPECT_TRUE(found.IsLocalIP(ip));
}

TEST(RpcStart, TheHostsTraceStreamTakesTheSecurityLayersLines) {
  char text[64] = {};
  FILE* const stream = fmemopen(text, sizeof text, "w");
  ASSERT_GT(RpcThr::Initialize({.traceFp = stream}, 1), 0);
  StampedLog(71, "Obtained a key");
  // The stream is buffered, so the text shows up in the array only after a flush.
  fflush(stream);
  EXPECT_TRUE(std::string(text).ends_with(":  71 Obtained a key\n")) << text;
}

// A host process gets the calls on the RPC thread and answers them with bytes of its own.
TEST(RpcStart, HandsCallsToTheHostProcess) {
  uint16_t port = RpcThr::Initialize({.programs = {600}}, 1);
  // Static because the callbacks are plain function pointers and can't capture anything.
  static std::promise<uint32_t> repliedOn;
  RpcThr::upCall_ = [](uint32_t module, uint64_t binding, uint64_t context, int program,
                       int procedure, uint8_t* msg, int msgLen) {
    EXPECT_EQ(std::tuple(module, program, procedure), std::tuple(0u, 600, 9));
    // Static as well: SendReply does not copy the bytes, and they are still needed when the upcall
    // has returned.
    static std::vector<uint8_t> reply(msg, msg + msgLen);
    RpcThr::SendReply(
        reinterpret_cast<RpcBinding*>(binding), reinterpret_cast<RpcCallContext*>(context), reply,
        [](void*, int err) {
          EXPECT_EQ(err, 0);
          repliedOn.set_value(GlobalDispatch::GetMyQid());
        },
        nullptr);
  };
  FrameClient client(port);
  GTraceResponse request, reply;
  request.set_mode("any");
  EXPECT_EQ(client.Call(600, 9, request, &reply), 0);
  EXPECT_EQ(reply.mode(), "any");
  // On the RPC thread the queue id would not be 0, so this shows that the callback ran on the
  // reply thread.
  EXPECT_EQ(repliedOn.get_future().get(), 0u);  // no dispatcher queue: it may block
}

// The dispatch threads run it, where it may take its time.
struct TraceProgram : testing::Test {
  // Declared before the client, which connects to this port when it is constructed. The two
  // threads run the programs' handlers.
  uint16_t port = RpcThr::Initialize({.numThreads = 2}, 1);
  FrameClient client{port};

  void SetUp() override {
    // Not as the client does, whose flusher empties the buffer now and then.
    ASSERT_EQ(GT.load()->Initialize(2 << 20, GTraceMode::DEFAULT, false, nullptr, 0, 1, 0, 64), 0);
    RpcThr::ExportProgram(new GTraceProgram);
  }

  // `err` is the status that the command should end with. The program's name goes in front, so
  // words[1] in a failure message is the command.
  std::string Run(std::vector<std::string> words, int err = 0) {
    std::string out;
    words.insert(words.begin(), "tracer");
    EXPECT_EQ(RunAdminCommand(&client, words, &out), err) << words[1];
    return out;
  }
  int LevelOf(Module module) { return trace::g_levels[static_cast<int>(module)]; }
};

TEST_F(TraceProgram, SteersTheTracers) {
  Run({"level", "client", "debug"});
  EXPECT_EQ(LevelOf(Module::Client), 4);
  // Names of modules and levels are accepted in capitals too, and "all" reaches a module that was
  // not named.
  Run({"level", "ALL", "FATAL"});
  EXPECT_EQ(LevelOf(Module::Kafka), 0);
  EXPECT_NE(Run({"info"}).find("Kafka                  FATAL"), std::string::npos);
  Run({"level", "all", "default"});
  EXPECT_EQ(LevelOf(Module::Kafka), static_cast<int>(TraceLevel::Info));
  Run({"level", "nobody", "default"}, EINVAL);
  Run({"level", "client", "loud"}, EINVAL);

  Run({"slow", "250"});
  Run({"size", "4096"});
  Run({"mode", "default"});
  // The size is given in KiB: 4096 * 1024 = 4194304 bytes. The 59 characters end two letters into
  // the second line, so the list of modules must follow directly.
  EXPECT_EQ(Run({"info"}).substr(0, 59),
            "mode DEFAULT, 4194304 bytes, slow operations from 250 ms\nGl");
  Run({"size", "0"}, EINVAL);
  // 2097152 KiB would be 2^31 bytes, one more than a signed 32-bit number can hold.
  Run({"size", "2097152"}, EINVAL);
  Run({"mode", "continuous_short"}, EINVAL);
}

TEST_F(TraceProgram, ShowsTheLastRecords) {
  Run({"mode", "default"});
  KTRACE(Global, Err, "the %dth of its kind", 17);
  EXPECT_NE(Run({"print", "1"}).find("the 17th of its kind"), std::string::npos);
  EXPECT_EQ(Run({"print", "0"}), "");
  Run({"reset"});
  // The same record was found before the reset, so its absence now is the work of the reset.
  EXPECT_EQ(Run({"print"}).find("the 17th of its kind"), std::string::npos);
  Run({"dump"});
}

TEST_F(TraceProgram, RefusesWhatItDoesNotServe) {
  GTraceRequest request;
  GTraceResponse reply;
  EXPECT_EQ(client.Call(GTraceProgramId, 2, request, &reply), ENOSYS);
  standin::Frame answer;
  // A single 0xff is the start of a number that never ends, so it can't be parsed as a message.
  // The frame is sent by hand because Call takes a proper message.
  ASSERT_EQ(client.socket().Send(client.Request(GTraceProgramId, GTraceProc, "\xff")), 0);
  ASSERT_EQ(client.socket().Receive(&answer), 0);
  ASSERT_TRUE(reply.ParseFromString(answer.message));
  // The call itself succeeds, and the error stands in the status of the reply.
  EXPECT_EQ(reply.status(), EINVAL);
}

}  // namespace
}  // namespace kivo::fs
