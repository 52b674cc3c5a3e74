// Calls to a secure cluster with tickets from a file that others write.
#include <gtest/gtest.h>

#include "fs/common/cluster/cluster_options.h"
#include "fs/common/errors.h"
#include "fs/common/files.h"
#include "fs/common/security/key_file.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_call.h"
#include "testing/scripted_peer.h"
#include "testing/temp_home.h"
#include "testing/ticket.h"

namespace kivo::fs {
namespace {

constexpr int kProgram = 500;
constexpr int kWhoAmI = 1;
const std::string kServerKey(32, 's');

// Makes one line of a ticket file: the cluster's name, then the encoded ticket. A negative
// lifetime gives a ticket that is already over, and another key one that the server cannot open.
std::string Line(uint32_t uid, int64_t lifetime = 3600, const std::string& key = kServerKey) {
  return "alpha " + EncodeEntry(standin::MakeTicket(key, uid, lifetime)) + "\n";
}

}  // namespace

// Connects a binding to a scripted server that answers with the user of the ticket shown in the
// last challenge. The result of a call therefore tells which ticket the client presented.
class SecureCall : public ::testing::Test {
 protected:
  SecureCall() {
    // Only the name is set here. No file exists until a test writes one.
    setenv("KIVO_TICKETFILE_LOCATION", path_.c_str(), 1);
    SetClusterConfParsingDone();
    EXPECT_GT(RpcThr::Initialize({.isClient = true}, 1), 0);
    server_.Inject(SecureServerProgramId, ChallengeResponseProc,
                   {.after =
                        [this](standin::Call& call) {
                          Ticket ticket;
                          EXPECT_EQ(standin::OpenTicket(kServerKey, call.request.ticket, &ticket),
                                    0);
                          user_ = ticket.usercreds().uid();
                        }},
                   1000);
    server_.on<CredentialsMsg, CredentialsMsg>(
        kProgram, kWhoAmI, [this](const auto&, CredentialsMsg& reply, standin::Call&) {
          reply.set_uid(user_);
          return 0;
        });
    RpcBindingRequest request;
    request.add_ip()->set_host(0x7F000001);
    request.set_port(server_.port());
    request.set_clustername("alpha");
    binding_ = RpcBinding::GetBindingTo(request);
  }

  // The user whom the server sees, or the error.
  int Call() {
    CredentialsMsg request, reply;
    int err;
    do {
      err = RpcThr::SendRequest(binding_, kProgram, kWhoAmI, &request, &reply);
    } while (err == ECONNRESET);  // caught by the end of a connection that the test closed
    // Errors are negated to keep them apart from users: user 4 gives 4, an expired ticket gives
    // -EKEYEXPIRED.
    return err ? -err : static_cast<int>(reply.uid());
  }

  kivo::testing::TempHome home_;
  // Built from home_, which therefore has to be declared before it.
  const std::string path_ = home_.path() / "ticket";
  standin::ScriptedPeer server_{{.serverKey = kServerKey}};
  std::atomic<uint32_t> user_ = 0;  // whose ticket opened the last connection
  RpcBinding* binding_;
};

TEST_F(SecureCall, TheTicketFileDecides) {
  EXPECT_EQ(Call(), -kErrNoTicket);
  const std::string good = Line(1);
  // The good ticket comes last, because the connection it opens stays up and would serve later
  // calls whatever the file says. The cases before it also show that a failure does not stick to
  // the binding.
  struct {
    const char* name;
    std::string file;
    int result;
  } cases[] = {
      {"half written", good.substr(0, 100), -kErrNoTicket},
      {"expired", Line(2, -5), -EKEYEXPIRED},
      {"foreign", Line(3, 3600, std::string(32, 'x')), -kErrInvalidTicket},
      {"good", good, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    ASSERT_EQ(ReplaceFile(path_, c.file), 0);
    EXPECT_EQ(Call(), c.result);
  }

  // A renewed ticket serves the next connection; a damaged file leaves it in force.
  ASSERT_EQ(ReplaceFile(path_, Line(4)), 0);
  // Without this the connection of user 1 would carry the next call, no challenge would run and
  // user_ would stay 1.
  server_.CloseConnections();
  EXPECT_EQ(Call(), 4);
  ASSERT_EQ(ReplaceFile(path_, Line(5).substr(0, 100)), 0);
  server_.CloseConnections();
  // A new challenge has run, so 4 means that the ticket read earlier was presented again, and not
  // the damaged one of user 5.
  EXPECT_EQ(Call(), 4);
}

}  // namespace kivo::fs
