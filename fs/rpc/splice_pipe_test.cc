#include "fs/rpc/splice_pipe.h"

#include <gtest/gtest.h>

#include <random>

#include "fs/common/trace/stats.h"
#include "fs/rpc/test_module.h"

namespace kivo::fs {
namespace {

TEST(Splice, CutsBuffersAtPages) {
  alignas(4096) static char memory[5 * 4096];
  const struct {
    size_t offset, length;
    std::vector<size_t> cuts;
  } kCases[] = {{3840, 10000, {256, 8192, 1552}},
                {100, 4096, {4096}},
                {100, 8192, {3996, 4096, 100}},
                {0, 8192, {8192}},
                {0, 8200, {8192, 8}},
                {100, 4100, {3996, 0, 104}},
                {4000, 4192, {96, 4096}}};
  for (const auto& c : kCases) {
    iovec vec[3];
    std::vector<size_t> cuts;
    char* next = memory + c.offset;
    for (const iovec& piece : std::span(vec, SplitVec(next, c.length, vec))) {
      EXPECT_EQ(piece.iov_base, next);
      next += cuts.emplace_back(piece.iov_len);
    }
    EXPECT_EQ(cuts, c.cuts);
  }
}

class Splicing : public testing::Test {
 protected:
  // Has the bytes echoed: unaligned, more than the pipe takes, with small buffers in between.
  uint64_t SplicedOfEcho(RpcBinding* server) {
    const uint64_t before = StatsOf(0).rpc.splicedBytes;
    std::string back(bytes_.size() - 1, 0);
    const iovec into = {back.data(), back.size()};
    EXPECT_EQ(RpcThr::SendRequest(server, EchoProgram::kId, EchoProgram::kEcho, &request_, &reply_,
                                  {.requestData = data_, .replyData = {&into, 1}}),
              0);
    EXPECT_TRUE(back == bytes_.substr(1));
    return StatsOf(0).rpc.splicedBytes - before;
  }

  static std::string Noise(size_t size) {
    std::string bytes(size, 0);
    std::ranges::generate(bytes, std::minstd_rand());
    return bytes;
  }

  static constexpr size_t kLarge = 1500'000, kSmall = 20'000;
  std::string bytes_ = Noise(1 + 2 * kLarge + kSmall);
  const iovec data_[3] = {
      {&bytes_[1], kLarge}, {&bytes_[1 + kLarge], kSmall}, {&bytes_[1 + kLarge + kSmall], kLarge}};
  AuthenticationReq request_, reply_;
};

TEST_F(Splicing, KeepsTheOrderOfBytesAndLeavesThisHostAlone) {
  StartModule(0);
  EXPECT_EQ(SplicedOfEcho(BindingTo(StartModule(1))), 0u);
  SplicePipe::alsoToThisHost = true;
  RpcBinding* server = BindingTo(StartModule(2));
  for (int i = 0; i < 3; ++i) {
    const uint64_t spliced = SplicedOfEcho(server);
    EXPECT_GT(spliced, kLarge);
    EXPECT_LE(spliced, 2 * kLarge);  // never the reply
  }
}

// The host may have closed its standard streams. What it prints must not end up in a connection.
TEST_F(Splicing, NothingTakesThePlaceOfAStandardStream) {
  const UniqueFd input(dup(STDIN_FILENO));
  close(STDIN_FILENO);
  StartModule(0);
  SplicePipe::alsoToThisHost = true;
  RpcBinding* server = BindingTo(StartModule(1));
  EXPECT_GT(SplicedOfEcho(server), 0u);
  EXPECT_EQ(fcntl(STDIN_FILENO, F_GETFD), -1);
  dup2(input.get(), STDIN_FILENO);
}

TEST_F(Splicing, CanBeTurnedOff) {
  SplicePipe::alsoToThisHost = true;
  ASSERT_GT(RpcThr::InitializeModule({.forceDisableVmSplice = true}, 0), 0);
  EXPECT_EQ(SplicedOfEcho(BindingTo(StartModule(1))), 0u);
  EXPECT_TRUE(g_Server[0][1].load()->doVmSplice_);
  setenv("KIVO_DISABLE_VMSPLICE", "1", 1);
  StartModule(2);
  EXPECT_FALSE(g_Server[0][2].load()->doVmSplice_);
}

TEST_F(Splicing, ACallWithoutAnAnswerTakesItsPagesBackFromTheSocket) {
  SplicePipe::alsoToThisHost = true;
  StartModule(0);
  RpcBinding* server = BindingTo(StartModule(1));
  SplicedOfEcho(server);
  const uint64_t closed = StatsOf(0).rpc.numDisconnects;
  // Little enough for the socket to take it all, though nobody reads.
  const iovec data = {bytes_.data(), SplicePipe::kLeast + 2 * SplicePipe::kPageSize};
  EXPECT_EQ(RpcThr::SendRequest(server, EchoProgram::kId, EchoProgram::kSilence, &request_, &reply_,
                                {.requestData = {&data, 1}, .timeoutSeconds = 1}),
            ETIMEDOUT);
  EXPECT_GT(StatsOf(0).rpc.numDisconnects, closed);
}

}  // namespace
}  // namespace kivo::fs
