// Modules of one process call each other over real sockets.
#include "fs/rpc/rpc_call.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <numeric>
#include <thread>

#include "fs/common/errors.h"
#include "fs/rpc/test_module.h"

namespace kivo::fs {
namespace {

constexpr auto kEcho = EchoProgram::kEcho;
constexpr auto kId = EchoProgram::kId;

std::string Pattern(size_t size) {
  std::string bytes(size, 0);
  std::iota(bytes.begin(), bytes.end(), 1);
  return bytes;
}

// Cuts the bytes into buffers of at most that size.
std::vector<iovec> Cut(std::string* bytes, size_t size) {
  std::vector<iovec> pieces;
  for (size_t at = 0; at < bytes->size(); at += size) {
    pieces.push_back({bytes->data() + at, std::min(size, bytes->size() - at)});
  }
  return pieces;
}

class RpcCall : public testing::Test {
 protected:
  static void SetUpTestSuite() { StartModule(0); }

  AuthenticationReq request_, reply_;
};

TEST_F(RpcCall, SmallCalls) {
  RpcBinding* server = BindingTo(StartModule(1));
  for (int i = 1; i < 100; i++) {
    request_.set_challenge(i);
    ASSERT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_), 0);
    ASSERT_EQ(reply_.challenge(), i);
  }
  EXPECT_EQ(RpcThr::SendRequest(server, kId, EchoProgram::kReject, &request_, &reply_), ENOSYS);
  EXPECT_EQ(RpcThr::SendRequest(server, kId, EchoProgram::kSilence, &request_, &reply_,
                                {.timeoutSeconds = 1}),
            ETIMEDOUT);
  EXPECT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_), 0);
  // The server closes the connection over a program that it does not know.
  EXPECT_EQ(RpcThr::SendRequest(server, 501, kEcho, &request_, &reply_), ECONNRESET);
  EXPECT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_), 0);
}

TEST_F(RpcCall, BulkDataTravelsBothWays) {
  RpcBinding* server = BindingTo(StartModule(1));
  for (size_t size : {1, 1536, 1537, 65536, 3 << 20}) {
    for (size_t piece : {size, size / 3 + 1, size_t{997}}) {
      std::string sent = Pattern(size), received(size, 0);
      std::vector<iovec> from = Cut(&sent, piece), to = Cut(&received, size - piece / 2);
      ASSERT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_,
                                    {.requestData = from, .replyData = to}),
                0)
          << size << " in pieces of " << piece;
      ASSERT_TRUE(sent == received) << size << " in pieces of " << piece;
    }
  }
}

}  // namespace
}  // namespace kivo::fs
