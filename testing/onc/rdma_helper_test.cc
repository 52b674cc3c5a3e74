// The engine's side of RDMA, against a table that only takes notes.
#include "fs/rpc/rdma_helper.h"

#include "fs/common/blocking_queue.h"
#include "testing/onc/onc_host.h"
#include "testing/onc/xdr.h"

namespace kivo::fs::standin {
namespace {

// Tests the engine's use of RDMA without a device. The fixture sets functions in g_RdmaHelper that
// write down what the engine asks of the transport, and HandIn plays the part of the transport
// that delivers a call. What the functions saw comes back through g_notes in order of arrival,
// partly from threads of their own. The queue belongs to the whole process, so a test has to take
// out all the notes it causes, or a later one reads them.
BlockingQueue<std::string>& g_notes = *new BlockingQueue<std::string>;

template <char kWhat>
void Note(const RpcBinding::Connection& connection) {
  g_notes.Enqueue(kWhat + connection.ip.toString());
}

class RdmaTable : public OncHost {
 protected:
  static constexpr int kClient = 77;

  RdmaTable() {
    g_RdmaHelper->AddRdmaConnectionFunc = Note<'+'>;
    g_RdmaHelper->RdmaConnectFunc = Note<'>'>;
    g_RdmaHelper->RdmaDisconnectFunc = Note<'<'>;
    g_RdmaHelper->OncDropRdmaCallFunc = [](void* self) { g_notes.Enqueue(self ? "drop" : "?"); };
  }

  // Each note is followed by a space, so expected strings end with one, too.
  static std::string Notes(int count) {
    std::string notes;
    while (count-- > 0) notes += g_notes.Dequeue() + " ";
    return notes;
  }

  RpcBinding* Connect() {
    return RpcBinding::CreateAnonRdmaOnc(kClient, 0x0a000001, 20049, 900, 0, 0).binding;
  }

  // The engine is given a view of the bytes, not the string, so the call is kept in calls_. That
  // is a deque because adding to its end leaves the earlier strings where they are. The 28 is the
  // room left free at the start of replyBuf_, and `this` comes back to the reply function as
  // `self`.
  int HandIn(std::string call) {
    const std::string& kept = calls_.emplace_back(std::move(call));
    return RpcServer::HandleDataArrivedOnRdmaOnc(
        0, 0, kClient, {reinterpret_cast<const uint8_t*>(kept.data()), kept.size()}, replyBuf_, 28,
        this);
  }

  std::deque<std::string> calls_;
  uint8_t replyBuf_[4096];
};

TEST_F(RdmaTable, HearsOfPortsAndAddresses) {
  RpcBinding* binding = BindingTo(5660, {0x0a000001, 0x0a000002});
  binding->SetRdmaPort(7000);
  binding->SetRdmaPort(7001);
  binding->RefreshRdmaConnections();
  // The second SetRdmaPort changes nothing: the first port stays. Of the six notes, refreshing
  // accounts for the last four, and both connections are ended before either is made again.
  EXPECT_EQ(binding->rdmaPort(), 7000);
  EXPECT_EQ(Notes(6), "+10.0.0.1 +10.0.0.2 <10.0.0.1 <10.0.0.2 >10.0.0.1 >10.0.0.2 ");

  g_RdmaHelper->InitRdmaServerFunc = [](int, int, uint64_t hostId, auto,
                                        const rpc_rdma_attrs& attrs) {
    EXPECT_EQ(attrs.port_type, PT_ONC);
    g_notes.Enqueue(std::to_string(hostId) + ":" + std::to_string(attrs.rdmaPort));
  };
  EXPECT_GT(server_->ListenONC(0, 20049), 0);
  EXPECT_EQ(Notes(1), "100:20049 ");
}

TEST_F(RdmaTable, CarriesCallsOfOncClients) {
  // Completes on another thread, after this function may have returned. It fills in 'r' because
  // the data of the write below consists of that letter.
  g_RdmaHelper->OncSendRdmaReadFunc = [](void*, auto buffers, CallbackFunc done, void* arg) {
    std::thread([=] {
      for (const iovec& buffer : buffers) memset(buffer.iov_base, 'r', buffer.iov_len);
      done(arg, 0);
    }).detach();
  };
  g_RdmaHelper->OncSendRdmaReplyFunc = [](void* self, auto reply, CallbackFunc done, void* arg) {
    EXPECT_EQ(reply[0].iov_base, static_cast<decltype(this)>(self)->replyBuf_ + 28);
    // The pieces are copied before the thread starts, so the note does not depend on their memory
    // once `done` has run.
    std::string bytes;
    for (const iovec& piece : reply)
      bytes.append(static_cast<char*>(piece.iov_base), piece.iov_len);
    std::thread([=] {
      done(arg, 0);
      g_notes.Enqueue(bytes);
    }).detach();
  };
  RpcBinding* binding = Connect();
  EXPECT_EQ(binding->GetPeerSockAddr(), "10.0.0.1:900");
  EXPECT_EQ(binding->rdmaPort(), 900);

  const std::string data(3000, 'r'), write = NfsWrite(1, 5, data);
  // Only the part before the data is handed in; the data itself has to come through the read
  // function. As 3000 is a multiple of four there is no padding, and cutting 3000 bytes leaves
  // everything up to the length word.
  ASSERT_EQ(HandIn(write.substr(0, write.size() - data.size())), 0);
  EXPECT_EQ(g_notes.Dequeue(), XdrWriter().Words({1, 1, 0, 0, 0, 0, 0, 0, 0, 3000, 2, 0, 1}).bytes);
  ASSERT_EQ(HandIn(NfsRead(2, 5, 3000)), 0);
  // Eleven words precede the data of a read's reply, which makes 44 bytes.
  EXPECT_EQ(g_notes.Dequeue().substr(44), data);

  // These are turned away on arrival: a call cut to 23 of its 40 bytes, and two for programs other
  // than NFS. Hence only the write and the read are counted as ended.
  EXPECT_EQ(HandIn(NfsNull(3).substr(0, 23)), -1);
  EXPECT_EQ(HandIn(OncCallBytes(3, 100005, 3, 0)), -1);
  EXPECT_EQ(HandIn(OncCallBytes(3, RpcAdminServerProgramId, 3, 1)), -1);
  EXPECT_TRUE(Eventually([&] { return nfs_->ended == 2; }));
  EXPECT_EQ(Contexts(), 0);
}

// However a call ends, the transport gets its buffers back.
TEST_F(RdmaTable, CallsWithoutAReplyAreGivenBack) {
  TakeOverNfs();
  RpcBinding* binding = Connect();
  auto next = [&] {
    EXPECT_EQ(HandIn(NfsNull(1)), 0);
    return RpcThr::FetchNewCall(0).second;
  };
  const iovec room = {replyBuf_, 100};
  auto reply = [&](RpcCallContext* call) {
    return Await([&](auto... end) { binding->SendONCReply(call, {&room, 1}, end...); });
  };
  RpcCallContext* call = next();
  EXPECT_EQ(RpcThr::GetData(binding, call, {&room, 1}), EOPNOTSUPP);
  EXPECT_EQ(reply(call), EOPNOTSUPP);
  binding->KafkaRejectCall(next());
  // One drop belongs to the call whose reply failed, the other to the one that KafkaRejectCall
  // refused.
  EXPECT_EQ(Notes(2), "drop drop ");

  // This call stays open while RejectCall refuses a second one, which ends the connection as well.
  // The open call can then no longer be answered, but its buffers still go back.
  call = next();
  binding->RejectCall(next());
  EXPECT_EQ(Notes(2), "drop <10.0.0.1 ");
  EXPECT_EQ(reply(call), -ENOTCONN);
  // A call that arrives after the end is accepted with 0 and dropped, which gives the second of
  // these notes.
  EXPECT_EQ(HandIn(NfsNull(1)), 0);
  EXPECT_EQ(Notes(2), "drop drop ");
  EXPECT_NE(Connect(), binding);
  EXPECT_EQ(Contexts(), 0);
}

}  // namespace
}  // namespace kivo::fs::standin
