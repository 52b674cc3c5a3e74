// ONC clients at a module's ONC port: those of libtirpc, and ones that misbehave.
#include <rpc/rpc.h>

#include <cstdarg>
#include <random>

#include "fs/common/cluster/cluster_options.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/stats.h"
#include "fs/rpc/rpc_connection.h"
#include "testing/onc/onc_host.h"
#include "testing/onc/xdr.h"
#include "testing/seal.h"
#include "testing/ticket.h"

namespace kivo::fs::standin {
namespace {

using Onc = OncHost;

// The size is the seed, so equal sizes give equal bytes and a failing run can be repeated.
std::string Noise(size_t size) {
  std::mt19937 random(size);
  std::string bytes(size, 0);
  for (char& byte : bytes) byte = random();
  return bytes;
}

class TirpcClient {
 public:
  explicit TirpcClient(uint16_t port) : connection_(port) {
    sockaddr_storage address;
    const unsigned size = SocketAddress("127.0.0.1", port, &address);
    netbuf server = {size, size, &address};
    // Larger than the longest call, 131072 bytes of data and its headers, so that libtirpc sends
    // each as one fragment; the server ends connections that send more than one.
    constexpr unsigned kOneFragment = 200000;
    client_ =
        clnt_vc_create(connection_.fd(), &server, NfsProgram::kId, 3, kOneFragment, kOneFragment);
    client_->cl_auth = authunix_create_default();
  }
  ~TirpcClient() {
    auth_destroy(client_->cl_auth);
    clnt_destroy(client_);
  }

  bool Null() { return Call(NfsProgram::kNull, {}, {}); }
  bool Write(uint64_t offset, std::string data) {
    return Call(
        NfsProgram::kWrite,
        [&](XDR* x) { return Place(x, offset, data.size()) && Words(x, {2}) && Bytes(x, &data); },
        [&](XDR* x) { return Words(x, {0, 0, 0, static_cast<uint32_t>(data.size())}); });
  }
  std::string Read(uint64_t offset, uint32_t count) {
    std::string data(count, 0);
    EXPECT_TRUE(Call(
        NfsProgram::kRead, [&](XDR* x) { return Place(x, offset, count); },
        [&](XDR* x) { return Words(x, {0, 0, count, 0}) && Bytes(x, &data); }));
    return data;
  }

 private:
  using Coder = std::function<bool(XDR*)>;

  // Writes the words, or expects them.
  static bool Words(XDR* x, std::initializer_list<uint32_t> words) {
    // Encoding leaves the copy as it is, so the comparison holds. Decoding overwrites it, so a 5
    // where 0 is expected fails the whole call.
    return std::ranges::all_of(words, [&](uint32_t word) {
      uint32_t coded = word;
      return xdr_uint32_t(x, &coded) && coded == word;
    });
  }
  static bool Bytes(XDR* x, std::string* data) {
    char* bytes = data->data();
    // When decoding, this is the limit: longer data is refused, while shorter data fills the front
    // and leaves the string's length alone.
    u_int size = data->size();
    return xdr_bytes(x, &bytes, &size, size);
  }
  static bool Place(XDR* x, uint64_t offset, uint32_t count) {
    std::string handle = "file";
    return Bytes(x, &handle) && xdr_uint64_t(x, &offset) && Words(x, {count});
  }
  // libtirpc wants a C function with variable arguments, so the coder travels as a pointer. An
  // empty one codes nothing and succeeds, as in Null.
  static bool_t Code(XDR* x, ...) {
    va_list args;
    va_start(args, x);
    const Coder& coder = *va_arg(args, Coder*);
    va_end(args);
    return !coder || coder(x);
  }
  bool Call(uint32_t procedure, Coder arguments, Coder results) {
    return clnt_call(client_, procedure, Code, &arguments, Code, &results, (timeval{60, 0})) ==
           RPC_SUCCESS;
  }

  RecordClient connection_;
  CLIENT* client_;
};

class OncBesideNative : public OncHost, public ::testing::WithParamInterface<bool> {
  void SetUp() override {
    if (GetParam()) SetClusterConfParsingDone();  // from now on clusters are secure
    OncHost::SetUp();
  }
};
// Bool() gives false, then true: the secure run comes last, as nothing here takes that setting
// back.
INSTANTIATE_TEST_SUITE_P(Secure, OncBesideNative, ::testing::Bool());

TEST_P(OncBesideNative, WhatIsWrittenIsReadBack) {
  Key key;
  key.set_key(RandomBytes(kKeySize));
  ASSERT_EQ(Security::GetSecurityInstance()->SetKey(ServerKey, key), 0);
  // Makes at least one echo call and goes on beside the writes and reads. The destructor requests
  // the stop and joins while the key still exists.
  std::jthread native([&](std::stop_token stop) {
    auto client = GetParam() ? std::make_unique<FrameClient>(port_, MakeTicket(key.key(), 1))
                             : std::make_unique<FrameClient>(port_);
    ASSERT_TRUE(!GetParam() || client->Authenticate() == 0);
    AuthenticationReq request, reply;
    do {
      ASSERT_EQ(client->Call(EchoProgram::kId, EchoProgram::kEcho, request, &reply), 0);
    } while (!stop.stop_requested());
  });
  TirpcClient client(oncPort_);
  EXPECT_TRUE(client.Null());
  // 1, 1537, 3001 and 100001 leave 1 when divided by 4 and need three bytes of XDR padding; the
  // others need none. The offsets vary likewise.
  for (size_t size : {1, 1000, 1537, 3001, 65536, 100001, 131072}) {
    const std::string data = Noise(size);
    ASSERT_TRUE(client.Write(size, data)) << size;
    EXPECT_TRUE(client.Read(size, size) == data) << size;
  }
}

TEST_F(Onc, RecordsArriveInAnyPieces) {
  const std::string data = Noise(5001);
  // The writes don't overlap: one covers bytes 7 to 5007, the other starts at 6000. So the read
  // must return the first one's data.
  const std::string calls = Record(NfsWrite(1, 7, data)) + Record(NfsNull(2)) +
                            Record(NfsWrite(3, 6000, data.substr(0, 1600))) +
                            Record(NfsRead(4, 7, data.size()));
  for (size_t piece : {calls.size(), size_t{1}, size_t{1541}}) {
    // Without this, the read could be satisfied by what the previous round wrote.
    RpcThr::RunOnModule(0, [&] { return std::ranges::fill(nfs_->file(), 0), 0; });
    RecordClient client(oncPort_);
    for (size_t at = 0; at < calls.size(); at += piece)
      ASSERT_EQ(client.Send(calls.substr(at, piece)), 0);
    std::map<uint32_t, std::string> replies;
    for (int i = 0; i < 4; i++) {
      std::string reply;
      ASSERT_EQ(client.Receive(&reply), 0);
      replies[XdrReader{reply}.Word()] = reply;
    }
    EXPECT_EQ(replies.size(), 4u);
    // 44 is six words of reply header (24 bytes), then status, attribute flag, count, end-of-file
    // flag and data length (20 bytes).
    EXPECT_TRUE(replies[4].substr(44, data.size()) == data) << piece;
  }
}

TEST_F(Onc, BadRecordsEndTheirConnection) {
  auto sized = [](std::string call, size_t size) { return call.resize(size), Record(call); };
  // Words count from 0: transaction id, message type, RPC version, program. So changed(2, 3)
  // claims RPC version 3.
  auto changed = [](size_t word, uint32_t value) {
    return Record(NfsNull(1).replace(4 * word, 4, XdrWriter().Word(value).bytes));
  };
  const std::string write = NfsWrite(1, 0, "");
  // Pairs such as 23 and 24, or 1536 and 1537, lie on either side of a limit. Procedure 7 is WRITE
  // in version 3, but under version 4 it may not be longer than other calls. Zeroing a record's
  // first byte clears the bit that marks the last fragment.
  const struct {
    std::string bytes;
    const char* line;  // null: it is answered
  } cases[] = {
      {sized(NfsNull(1), 23), "too short, 23"},
      {sized(NfsNull(1), 24), nullptr},
      {sized(NfsNull(1), 1536), nullptr},
      {sized(NfsNull(1), 1537), "no support for >1k"},
      {sized(OncCallBytes(1, NfsProgram::kId, 4, 7), 1537), "no support for >1k"},
      {sized(write, 131571), nullptr},
      {sized(write, 131572), "too long, 131572"},
      {Record(write).replace(0, 1, 1, 0), "fragments"},
      {changed(1, 1), "bad call"},
      {changed(2, 3), "bad call"},
      {changed(3, 100005), "prog not found"},
      // Also the start of a request that sets the trace level.
      {Record(XdrWriter()
                  .Words({0x08057a7f, 0, 2, RpcAdminServerProgramId, 1, TraceLevelProc})
                  .bytes.append(107, 0)),
       "prog not found"},
  };
  RecordClient good(oncPort_);
  std::string reply;
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    ::testing::internal::CaptureStderr();
    RecordClient client(oncPort_);
    const int err = client.Send(test.bytes);
    // The connection may be reset while a long record is still being sent, so an error from Send
    // counts as the outcome too.
    EXPECT_EQ(err ? err : client.Receive(&reply), test.line ? ECONNRESET : 0);
    const std::string log = ::testing::internal::GetCapturedStderr();
    EXPECT_TRUE(test.line ? log.find(test.line) != log.npos : log.empty()) << log;
    EXPECT_EQ(good.Call(NfsNull(1), &reply), 0);
  }
  // The low 16 bits of 0x10000 are zero: cut to 16 bits it would be procedure 0, NULL, whose reply
  // ends in 0.
  ASSERT_EQ(good.Call(OncCallBytes(1, NfsProgram::kId, 3, 0x10000), &reply), 0);
  EXPECT_EQ(reply.back(), 3) << "no such procedure, and not NULL";
}

TEST_F(Onc, OnlyListedSubnetsConnect) {
  EXPECT_EQ(RpcServer(0, 1).ListenONC(0), -EINVAL);
  // Connects before there is a list and is answered after every step, even those that refuse its
  // address: lists apply to new connections.
  RecordClient early(oncPort_, "127.2.0.1");
  std::string reply;
  ASSERT_EQ(early.Call(NfsNull(1), &reply), 0);
  const struct {
    const char* subnets;
    int err;
    bool first, second;  // admitted
  } steps[] = {{"nonsense", EINVAL, true, true},
               {"127.1.0.0/16,127.2.0.0/16", 0, true, true},
               {"127.1.0.0/16", 0, true, false},
               {"nonsense", EINVAL, true, false},
               {nullptr, 0, true, true},
               {"10.0.0.0/8", 0, false, false},
               {"", 0, true, true}};
  for (const auto& step : steps) {
    SCOPED_TRACE(&step - steps);
    EXPECT_EQ(Await([&](auto done, auto arg, auto) {
                server_->AcceptONCRequestsOnlyFrom(step.subnets, done, arg);
              }),
              step.err);
    EXPECT_EQ(RecordClient(oncPort_, "127.1.0.1").Call(NfsNull(1), &reply) == 0, step.first);
    EXPECT_EQ(RecordClient(oncPort_, "127.2.0.1").Call(NfsNull(1), &reply) == 0, step.second);
    EXPECT_EQ(early.Call(NfsNull(1), &reply), 0);
  }
}

// The test is the program.
class OncByHand : public OncHost {
 protected:
  void SetUp() override {
    OncHost::SetUp();
    TakeOverNfs();
    client_.emplace(oncPort_);
  }
  // Every call fetched must have been ended by then, be it by a reply, a release or a rejection.
  void TearDown() override { EXPECT_EQ(Contexts(), 0); }

  // Overwrites binding_ and call_, so end the call in hand first. The bytes may stop short of a
  // whole record; if there are none, this just fetches a call that is already due.
  void Arrive(std::string_view bytes) {
    ASSERT_EQ(client_->Send(bytes), 0);
    std::tie(binding_, call_) = RpcThr::FetchNewCall(0);
  }
  int Reply(std::span<const iovec> reply) {
    return Await([&](auto... end) { binding_->SendONCReply(call_, reply, end...); });
  }
  int Release() {
    return Await([&](auto... end) { binding_->ReleaseResources(call_, end...); });
  }
  int CloseConnection() {
    return Await([&](auto... end) { binding_->CloseIncomingConnection(call_, end...); });
  }

  const std::string write_ = Record(NfsWrite(1, 0, std::string(20000, 'w')));
  std::string buffer_ = std::string(1 << 20, 0), reply_;
  const iovec room_ = {buffer_.data(), buffer_.size()};
  std::optional<RecordClient> client_;
  RpcBinding* binding_;
  RpcCallContext* call_;
};

TEST_F(OncByHand, ClientsVanish) {
  ASSERT_EQ(client_->Send(write_.substr(0, 1000)), 0);
  client_.emplace(oncPort_);

  Arrive(write_.substr(0, 10000));
  client_->Vanish();
  // Over half of the record never comes, so this must fail and not wait for it.
  EXPECT_NE(RpcThr::GetData(binding_, call_, {&room_, 1}), 0);
  EXPECT_EQ(Reply({&room_, 1}), -ENOTCONN);

  client_.emplace(oncPort_);
  Arrive(Record(NfsNull(1)));
  // The byte shows that the reply is under way, and 200 vectors of 1 MiB are far more than socket
  // buffers hold, so it breaks off in the middle. That error is positive, unlike the one for a
  // connection already gone.
  std::jthread leaving([&] {
    char byte;
    EXPECT_EQ(recv(client_->fd(), &byte, 1, 0), 1);
    client_->Vanish();
  });
  EXPECT_GT(Reply(std::vector(200, room_)), 0);
}

TEST_F(OncByHand, CallsAreDroppedWithTheirData) {
  // Three writes are dropped in three ways, their data unread. If any of it stayed in the stream,
  // the null call behind them would not arrive intact.
  Arrive(write_ + write_ + write_ + Record(NfsNull(1)));
  EXPECT_EQ(Release(), 0);
  std::tie(binding_, call_) = RpcThr::FetchNewCall(0);
  binding_->KafkaRejectCall(call_);
  std::tie(binding_, call_) = RpcThr::FetchNewCall(0);
  EXPECT_EQ(Reply({}), 0);
  std::tie(binding_, call_) = RpcThr::FetchNewCall(0);
  EXPECT_EQ(call_->message(), NfsNull(1));
  binding_->RejectCall(call_);  // which ONC has no words for
  // Had a dropped call been answered, that answer would be received here instead.
  EXPECT_EQ(client_->Receive(&reply_), ECONNRESET);

  client_.emplace(oncPort_);
  Arrive(write_);
  EXPECT_EQ(CloseConnection(), 0);
  EXPECT_EQ(client_->Receive(&reply_), ECONNRESET);
  EXPECT_EQ(RpcThr::GetData(binding_, call_, {&room_, 1}), ENOTCONN);
  EXPECT_EQ(Release(), 0);

  // A caller in this process is not left waiting.
  RpcThr::ExportProgram(new RpcProgram(600));
  std::jthread caller([&] {
    AuthenticationReq request, reply;
    EXPECT_EQ(RpcThr::SendRequest(BindingTo(port_), 600, 1, &request, &reply), ECONNABORTED);
  });
  std::tie(binding_, call_) = RpcThr::FetchNewCall(0);
  // Must wake the caller, or its thread could not be joined.
  EXPECT_EQ(Release(), 0);
}

TEST_F(OncByHand, RepliesAreExactlyTheirVectors) {
  Arrive(Record(NfsNull(1)));
  // 4096 vectors of 1 MiB make 2^32 bytes, more than the 31-bit length in a record mark can tell.
  // The connection stays usable for the next call.
  EXPECT_EQ(Reply(std::vector(4096, room_)), -E2BIG);
  Arrive(Record(NfsNull(2)));
  // With its 4-byte mark this becomes 1025 vectors of one byte, one more than Linux takes in a
  // single writev.
  std::string record = Record(Noise(1021));
  std::vector<iovec> bytes;
  for (char& byte : record) bytes.push_back({&byte, 1});
  EXPECT_EQ(Reply(bytes), 0);
  ASSERT_EQ(client_->Receive(&reply_), 0);
  EXPECT_EQ(reply_, record.substr(4));
}

TEST_F(OncByHand, ReadingPausesOnRequest) {
  Arrive(Record(NfsNull(1)));
  const int sock = call_->sock();
  server_->StopReadNotify(sock);
  EXPECT_EQ(Release(), 0);
  ASSERT_EQ(client_->Send(Record(NfsNull(2))), 0);
  EXPECT_EQ(Contexts(), 0);
  server_->ResumeReadNotify(sock);
  Arrive("");
  EXPECT_EQ(Release(), 0);

  int pair[2];
  char byte = 0;
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_DGRAM, 0, pair), 0);
  server_->ListenOnUdpSocket(pair[0]);
  for (int i = 0; i < 3; i++) ASSERT_EQ(send(pair[1], &byte, 1, 0), 1);
  // Peeking takes nothing from the queue, so it runs empty only once the server has read all
  // three.
  EXPECT_TRUE(Eventually([&] { return recv(pair[0], &byte, 1, MSG_PEEK | MSG_DONTWAIT) < 0; }));
}

TEST_F(Onc, AClientThatNeverReadsHasToWait) {
  // Room for eight replies of 128 KiB, hence at most eight contexts below; the 1000 reads ask for
  // 125 MiB.
  RpcConnection::mostUnanswered_ = 1 << 20;
  RecordClient client(oncPort_);
  std::string calls, reply;
  for (int i = 0; i < 1000; i++) calls += Record(NfsRead(i, 0, 128 << 10));
  ASSERT_EQ(client.Send(calls), 0);
  QueryBindingsResponse listing;
  auto paused = [](const RpcConnectionInfo& info) {
    return info.onc() && info.readnotifydisabled() && info.writenotifyenabled();
  };
  ASSERT_TRUE(Eventually([&] {
    EXPECT_EQ(FrameClient(port_).Call(RpcAdminServerProgramId, QueryBindingProc,
                                      QueryBindingsRequest(), &listing),
              0);
    return std::ranges::any_of(listing.connections(), paused);
  }));
  EXPECT_LE(Contexts(), 8);
  EXPECT_EQ(RecordClient(oncPort_).Call(NfsNull(1), &reply), 0);
  client.Vanish();
  // Calls whose replies can no longer be sent must still end and free their contexts; those not
  // yet read are never started.
  EXPECT_TRUE(Eventually([&] { return Contexts() == 0 && nfs_->ended == nfs_->calls; }));
  EXPECT_LT(nfs_->calls, 1000);
}

}  // namespace
}  // namespace kivo::fs::standin
