#include "fs/client/fileclient/cc/base/client_stats.h"

#include <gtest/gtest.h>

#include <vector>

#include "fs/proto/common.pb.h"

namespace kivo::fs {
namespace {

TEST(ClientStats, CallsMoveTheirCounters) {
  const ClientStats& now = clientStats.load()->client;
  const struct {
    int program, procedure;
    std::vector<const StatCounter*> inProgress, completed;
  } cases[] = {
      {FileServerProgramId,
       122,
       {&now.rpcsinprogress, &now.fsrpcsinprogress, &now.readrpcsinprogress},
       {&now.totalrpcscompleted, &now.fsrpcscompleted, &now.readrpcscompleted}},
      {FileServerProgramId,
       7,
       {&now.rpcsinprogress, &now.fsrpcsinprogress},
       {&now.totalrpcscompleted, &now.fsrpcscompleted}},
      {DBServerProgramId, 5, {&now.rpcsinprogress}, {&now.totalrpcscompleted}},
      {DivaProgramId, 1, {&now.rpcsinprogress}, {&now.totalrpcscompleted}},
      {TIRNGatewayServerProgramId,
       20,
       {&now.rpcsinprogress, &now.tirngwrpcsinprogress, &now.freevouchersrpcsinprogress},
       {&now.totalrpcscompleted, &now.tirngwrpcscompleted, &now.freevouchersrpcscompleted}},
  };
  const auto* first = reinterpret_cast<const StatCounter*>(&now);
  const auto sum = [&] {
    uint64_t sum = 0;
    for (size_t i = 0; i < sizeof now / sizeof *first; ++i) sum += first[i];
    return sum;
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::Message() << test.program << '.' << test.procedure);
    const uint64_t before = sum();
    ClientStatsRpcStart(test.program, test.procedure);
    for (const auto* counter : test.inProgress) EXPECT_EQ(*counter, 1u);
    EXPECT_EQ(sum(), before + test.inProgress.size());
    ClientStatsRpcEnd(test.program, test.procedure);
    for (const auto* counter : test.inProgress) EXPECT_EQ(*counter, 0u);
    for (const auto* counter : test.completed) EXPECT_GE(*counter, 1u);
    EXPECT_EQ(sum(), before + test.completed.size());
  }
}

}  // namespace
}  // namespace kivo::fs
