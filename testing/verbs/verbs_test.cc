// Holds for a real device too, which is how the simulated one is kept honest.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <rdma/rdma_cma.h>

#include <thread>

#include "testing/rdma_network.h"

namespace kivo::testing {
namespace {

constexpr int kAll = IBV_ACCESS_LOCAL_WRITE | IBV_ACCESS_REMOTE_READ | IBV_ACCESS_REMOTE_WRITE;

// One end of a connection, with a page of memory.
struct End {
  // The queue pair goes before the completion queue it uses and before its id, as both orders are
  // required. The id must have been set, as it is not tested for null.
  ~End() {
    if (mr) VERB(ibv_dereg_mr)(mr);
    if (id->qp) VERB(rdma_destroy_qp)(id);
    if (cq) VERB(ibv_destroy_cq)(cq);
    VERB(rdma_destroy_id)(id);
  }

  void Equip(int access) {
    cq = VERB(ibv_create_cq)(id->verbs, 16, nullptr, nullptr, 0);
    // Four sends and four receives of one piece each, without inline data. Both directions share
    // one completion queue, and 16 entries leave room for all eight.
    ibv_qp_init_attr attr = {nullptr, cq, cq, nullptr, {4, 4, 1, 1, 0}, IBV_QPT_RC, 0};
    ASSERT_EQ(VERB(rdma_create_qp)(id, id->pd, &attr), 0);
    mr = VERB(ibv_reg_mr)(id->pd, memory.data(), memory.size(), access);
  }

  // The local side starts at the beginning of `memory`, while `offset` and `keyError` shift only
  // the remote address and key, to spoil them on purpose. IBV_WR_SEND does not use them.
  ibv_wc_status Run(ibv_wr_opcode opcode, uint32_t length, const End& peer, int offset = 0,
                    uint32_t keyError = 0) {
    ibv_sge piece = {reinterpret_cast<uint64_t>(memory.data()), length, mr->lkey};
    ibv_send_wr wr = {}, *bad;
    wr.sg_list = &piece;
    wr.num_sge = 1;
    wr.opcode = opcode;
    // Without the flag a successful request would leave no completion, and Next would wait for
    // ever.
    wr.send_flags = IBV_SEND_SIGNALED;
    wr.wr.rdma = {reinterpret_cast<uint64_t>(peer.memory.data()) + offset,
                  peer.mr->rkey + keyError};
    EXPECT_EQ(ibv_post_send(id->qp, &wr, &bad), 0);
    return Next().status;
  }

  void PostReceive(uint32_t length) {
    ibv_sge piece = {reinterpret_cast<uint64_t>(memory.data()), length, mr->lkey};
    ibv_recv_wr wr = {0, nullptr, &piece, 1}, *bad;
    EXPECT_EQ(ibv_post_recv(id->qp, &wr, &bad), 0);
  }

  // Waits without a time limit. It returns the oldest completion, whether of a send or a receive.
  ibv_wc Next() {
    ibv_wc wc;
    while (ibv_poll_cq(cq, 1, &wc) == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return wc;
  }

  rdma_cm_id* id = nullptr;
  ibv_cq* cq = nullptr;
  ibv_mr* mr = nullptr;
  // Registered by address, so its size must not change while `mr` exists.
  std::string memory = std::string(4096, '.');
};

class RdmaVerbs : public ::testing::Test {
 protected:
  void SetUp() override {
    if (!EnterRdmaNetwork()) GTEST_SKIP();
    active_ = VERB(rdma_create_event_channel)();
    passive_ = VERB(rdma_create_event_channel)();
    VERB(rdma_create_id)(passive_, &listener_, nullptr, RDMA_PS_TCP);
    // Port 0 lets the library choose a free one, which Connect then reads from the listener.
    sockaddr_in address = {AF_INET, 0, {htonl(RdmaIp())}, {}};
    ASSERT_EQ(VERB(rdma_bind_addr)(listener_, reinterpret_cast<sockaddr*>(&address)), 0);
    ASSERT_EQ(VERB(rdma_listen)(listener_, 3), 0);
  }

  void TearDown() override {
    // SetUp was skipped, so there is nothing to undo.
    if (!listener_) return;
    VERB(rdma_destroy_id)(listener_);
    for (auto* channel : {active_, passive_}) VERB(rdma_destroy_event_channel)(channel);
    if (SimulatedVerbs()) {
      // Every End is gone by now, since the test's local variables are destroyed before TearDown.
      EXPECT_EQ(SimulatedVerbs()->Live(), VerbsCounts());
    }
  }

  // Returns the event's id, and its private data in `data_`.
  rdma_cm_id* Expect(rdma_event_channel* channel, rdma_cm_event_type type) {
    rdma_cm_event* event;
    EXPECT_EQ(VERB(rdma_get_cm_event)(channel, &event), 0);
    EXPECT_EQ(event->event, type);
    const rdma_conn_param& param = event->param.conn;
    // Copied before the acknowledgement, which frees the event and its data.
    data_ = std::string_view(static_cast<const char*>(param.private_data), param.private_data_len);
    rdma_cm_id* id = event->id;
    VERB(rdma_ack_cm_event)(event);
    return id;
  }

  void Connect(End* a, End* b, int accessOfB = kAll) {
    VERB(rdma_create_id)(active_, &a->id, nullptr, RDMA_PS_TCP);
    VERB(rdma_resolve_addr)(a->id, nullptr, rdma_get_local_addr(listener_), 5000);
    Expect(active_, RDMA_CM_EVENT_ADDR_RESOLVED);
    VERB(rdma_resolve_route)(a->id, 5000);
    Expect(active_, RDMA_CM_EVENT_ROUTE_RESOLVED);
    // Has to wait until the address is resolved, since only then does the id have a device, and
    // has to precede rdma_connect, which needs the queue pair.
    a->Equip(kAll);
    // One read at a time each way. The retry count for a missing receive is 0, so a send without
    // one fails instead of waiting.
    rdma_conn_param param = {"hi", 2, 1, 1, 0, 7, 0, 0, 0};
    ASSERT_EQ(VERB(rdma_connect)(a->id, &param), 0);
    b->id = Expect(passive_, RDMA_CM_EVENT_CONNECT_REQUEST);
    // The two bytes arrive padded with 54 zeros to the 56 of a request.
    EXPECT_EQ(data_, "hi" + std::string(54, '\0'));
    b->Equip(accessOfB);
    ASSERT_EQ(VERB(rdma_accept)(b->id, &param), 0);
    Expect(active_, RDMA_CM_EVENT_ESTABLISHED);
    EXPECT_EQ(data_.size(), 196u);
    Expect(passive_, RDMA_CM_EVENT_ESTABLISHED);
  }

  // The order matters: the passive end hears of the disconnect first, and the active end gets its
  // event only after the passive one has disconnected too.
  void Disconnect(End* a, End* b) {
    VERB(rdma_disconnect)(a->id);
    Expect(passive_, RDMA_CM_EVENT_DISCONNECTED);
    VERB(rdma_disconnect)(b->id);
    Expect(active_, RDMA_CM_EVENT_DISCONNECTED);
  }

  rdma_event_channel *active_ = nullptr, *passive_ = nullptr;
  rdma_cm_id* listener_ = nullptr;
  std::string data_;
};

TEST_F(RdmaVerbs, MovesBytesAndFlushesAtTheEnd) {
  End a, b;
  Connect(&a, &b);
  a.memory.replace(0, 3, "abc");
  // 4093 + 3 is 4096, so the write ends exactly at the last byte of the page.
  EXPECT_EQ(a.Run(IBV_WR_RDMA_WRITE, 3, b, 4093), IBV_WC_SUCCESS);
  // Starts one byte before the written ones, so the start of a.memory becomes ".abc", which is
  // sent below.
  EXPECT_EQ(a.Run(IBV_WR_RDMA_READ, 4, b, 4092), IBV_WC_SUCCESS);
  b.PostReceive(100);
  // The send uses up one receive. The other is still posted at the disconnect and has to be
  // flushed.
  b.PostReceive(100);
  EXPECT_EQ(a.Run(IBV_WR_SEND, 4, b), IBV_WC_SUCCESS);
  EXPECT_EQ(b.Next().byte_len, 4u);
  // The fifth character is still the original dot, so no more than four bytes were written.
  EXPECT_EQ(b.memory.substr(0, 5), ".abc.");
  Disconnect(&a, &b);
  EXPECT_EQ(b.Next().status, IBV_WC_WR_FLUSH_ERR);
}

TEST_F(RdmaVerbs, RefusesWhatADeviceRefuses) {
  const struct {
    ibv_wr_opcode opcode;
    // `access` is what b's memory is registered with. A write of 8 bytes at offset 4090 would end
    // at 4098, beyond the 4096 registered.
    int access, offset;
    uint32_t keyError;
    ibv_wc_status status;
  } cases[] = {
      {IBV_WR_RDMA_WRITE, kAll, 4090, 0, IBV_WC_REM_ACCESS_ERR},
      {IBV_WR_RDMA_READ, kAll, -1, 0, IBV_WC_REM_ACCESS_ERR},
      {IBV_WR_RDMA_READ, kAll, 0, 0x10000, IBV_WC_REM_ACCESS_ERR},
      {IBV_WR_RDMA_WRITE, kAll & ~IBV_ACCESS_REMOTE_WRITE, 0, 0, IBV_WC_REM_ACCESS_ERR},
      {IBV_WR_SEND, kAll, 0, 0, IBV_WC_RNR_RETRY_EXC_ERR},
  };
  for (const auto& c : cases) {
    // Each case needs a new connection, because the error leaves the queue pair unusable.
    End a, b;
    Connect(&a, &b, c.access);
    EXPECT_EQ(a.Run(c.opcode, 8, b, c.offset, c.keyError), c.status) << &c - cases;
    // This read would be valid in itself. It is flushed because the failure before it put the
    // queue pair in error.
    EXPECT_EQ(a.Run(IBV_WR_RDMA_READ, 8, b), IBV_WC_WR_FLUSH_ERR);
    Disconnect(&a, &b);
  }
}

}  // namespace
}  // namespace kivo::testing
