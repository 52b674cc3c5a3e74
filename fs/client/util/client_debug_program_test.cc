#include "fs/client/util/client_debug_program.h"

#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/proto/clientdebug.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_call.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/frame_client.h"

namespace kivo::fs {
namespace {

TEST(ClientDebugProgram, LooksIntoARunningClient) {
  // Locals are destroyed in reverse order, so the cluster outlives the home that was given its
  // address.
  standin::StandInCluster cluster;
  standin::KivoHome home({&cluster});
  // The test never calls Export itself, so the variable has to be set before the client opens.
  setenv("KIVO_ENABLE_CLIENT_DEBUG_TOOL", "01", 1);
  auto client = OpenTestClient();
  standin::FrameClient tool(RpcThr::Initialize({}, 1));
  const auto ask = [&](int procedure, const auto& request, auto reply) {
    // Call's own result says whether the exchange worked; the outcome of the question is the
    // status inside the reply.
    EXPECT_EQ(tool.Call(ClientDebugProgramId, procedure, request, &reply), 0);
    return reply;
  };

  GetCidInfoRequest container;
  container.set_cid(2049);
  const auto known = ask(CidInfoProc, container, GetCidInfoResponse());
  EXPECT_EQ(known.status(), 0);
  EXPECT_EQ(known.cid(), 2049u);
  ASSERT_EQ(known.serverinfo_size(), 1);
  EXPECT_EQ(known.serverinfo(0).port(), cluster.server(0).port());
  EXPECT_EQ(known.masterinfo().index(), known.serverinfo(0).index());

  container.set_cid(5);
  EXPECT_EQ(ask(CidInfoProc, container, GetCidInfoResponse()).status(), ENOENT);

  CidCacheRefreshRequest refresh;
  refresh.set_cid(2049);
  EXPECT_EQ(ask(CidCacheRefreshProc, refresh, ClientDebugResponse()).status(), 0);
  EXPECT_EQ(ask(CidCacheRefreshProc, CidCacheRefreshRequest(), ClientDebugResponse()).status(),
            ENOENT);

  ServerInvalidRequest server;
  server.set_index(known.serverinfo(0).index());
  EXPECT_EQ(ask(ServerInvalidProc, server, ClientDebugResponse()).status(), 0);
  // The first call has already dropped the entry, so the same index is now unknown.
  EXPECT_EQ(ask(ServerInvalidProc, server, ClientDebugResponse()).status(), ENOENT);

  GetDivaInfoRequest diva;
  EXPECT_EQ(ask(DivaInfoProc, diva, GetDivaInfoResponse()).divainfo_size(), 1);
  diva.set_index(1);
  EXPECT_EQ(ask(DivaInfoProc, diva, GetDivaInfoResponse()).status(), ENOENT);
  EXPECT_EQ(ask(GetClientAsyncWAsProc, PrintServerRequest(), PrintServerResponse()).status(), 0);

  KivClient::PutClient(std::move(client));
  EXPECT_EQ(ask(CidInfoProc, container, GetCidInfoResponse()).status(), ENOENT);
}

}  // namespace
}  // namespace kivo::fs
