// kivo_onc.h by RDMA, which needs the RPC module only. host_program.cc has the rest.
#include <atomic>

#include "fs/rpc/rdma/rdma_init.h"
#include "fs/rpc/test_module.h"
#include "include/kivo/kivo_onc.h"
#include "testing/eventually.h"
#include "testing/onc/rdma_client.h"
#include "testing/onc/record_client.h"
#include "testing/onc/xdr.h"
#include "testing/rdma_network.h"

namespace kivo::fs::standin {
namespace {

// Serves one ONC call over RDMA and checks how its two-part reply travels: the head with the reply
// itself, the data through the write chunk that the client lends. Serve hands over both parts with
// a callback, which frees the head and sets g_sent for the test to wait on.
constexpr uint16_t kPort = 20049;
char g_data[] = "what the program has registered";
std::atomic<int> g_sent = -1;  // the reply, with that error

std::string Accepted(uint32_t xid) { return XdrWriter().Words({xid, 1, 0, 0, 0, 0}).bytes; }

void Serve(ServedCall* call, uint32_t, const uint8_t* message, size_t) {
  // On the heap, for it must outlast Serve until the callback runs. Byte 3 is the low one of the
  // big-endian xid, enough for 7.
  auto* const head = new std::string(Accepted(message[3]));
  const iovec reply[] = {{head->data(), head->size()}, {g_data, sizeof g_data}};
  const auto sent = [](void* head, int err) {
    delete static_cast<std::string*>(head);
    g_sent = err;
  };
  SendONCReply(call, reply, 2, sent, head);
}

TEST(RdmaHostOnc, ARepliesHeadGoesInlineAndItsDataIntoTheChunk) {
  if (!kivo::testing::EnterRdmaNetwork()) GTEST_SKIP();
  InitRdmaHelper(false);
  StartModule(0);
  ASSERT_EQ(RegisterMemory(g_data, sizeof g_data), 0);
  ASSERT_EQ(ExportProgram(100003, Serve), 0);
  ASSERT_GT(ListenONC(0, kPort), 0);

  RdmaClient client;
  ASSERT_EQ(client.Connect(kPort), 0);
  RdmaReply reply;
  ASSERT_EQ(client.Call(RdmaCall(NfsNull(7), {.write = client.Lend({100})}), &reply), 0);
  EXPECT_EQ(reply.rest, Accepted(7));
  // The chunk has room for 100 bytes, but just the 32 of g_data, its NUL included, may count as
  // content.
  EXPECT_EQ(Contents(reply.chunks.write), std::string(g_data, sizeof g_data));
  EXPECT_TRUE(Eventually([] { return g_sent == 0; }));  // the client is there until then
}

}  // namespace
}  // namespace kivo::fs::standin
