// For tests: a module that serves ONC clients beside its own.
#pragma once

#include <deque>
#include <future>
#include <thread>

#include "fs/rpc/rpcadminserver.pb.h"
#include "fs/rpc/test_module.h"
#include "testing/eventually.h"
#include "testing/frame_client.h"
#include "testing/onc/nfs_program.h"
#include "testing/onc/record_client.h"

namespace kivo::fs::standin {

class OncHost : public ::testing::Test {
 protected:
  void SetUp() override {
    port_ = StartModule(0);
    server_ = g_Server[0][0];
    server_->ExportProgram(nfs_, GlobalDispatch::CpuQ_Rpc);
    oncPort_ = server_->ListenONC(0);
    ASSERT_GT(oncPort_, 0);
  }

  // From now on the test itself answers NFS calls, which it gets by RpcThr::FetchNewCall.
  static void TakeOverNfs() { RpcThr::ExportProgram(new RpcProgram(NfsProgram::kId)); }

  // Starts an operation with a callback, its argument and a record, and waits for its result. A
  // second call of the callback ends the test.
  template <class Start>
  static int Await(Start start) {
    struct Waiting {
      std::promise<int> result;
      RpcWorkArea wa;
    };
    static auto& kept = *new std::deque<Waiting>;
    Waiting& waiting = kept.emplace_back();
    auto result = waiting.result.get_future();
    start([](void* arg, int err) { static_cast<Waiting*>(arg)->result.set_value(err); }, &waiting,
          &waiting.wa);
    return result.get();
  }

  // What the admin program tells.
  int Contexts() {
    QueryContextsResponse reply;
    EXPECT_EQ(FrameClient(port_).Call(RpcAdminServerProgramId, QueryContextProc,
                                      QueryContextsRequest(), &reply),
              0);
    return reply.contexts_size() - 1;  // but for the question itself
  }

  NfsProgram* const nfs_ = new NfsProgram;
  RpcServer* server_;
  uint16_t port_;
  int oncPort_;
};

}  // namespace kivo::fs::standin
