#include "fs/client/fileclient/cc/call/client_op.h"

#include <gtest/gtest.h>

#include <thread>

#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::KivoHome;
using standin::StandInCluster;

// A request as code without a thread for it makes it: the test's own thread serves its queue.
class ClientOpTest : public testing::Test {
 protected:
  ClientOpTest() { GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_FS); }

  int Run(bool isUpdate) {
    wa.numTries = 0;
    tries.clear();
    to = {.progId = FileServerProgramId,
          .procId = static_cast<uint16_t>(isUpdate ? SetattrProc : GetattrProc),
          .fid = kRoot,
          .isUpdate = isUpdate};
    do {
      Send();
      for (isJudged = false; !isJudged; std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
        GlobalDispatch::Dispatch(false);
      }
    } while (TriesAgain(tries.back(), wa.numTries, client->isHardMount()));
    return tries.back();
  }

  void Send() {
    ASSERT_EQ(cache.GetBinding(kRoot.cid, to.isUpdate, &to.binding, &to.serverId), 0);
    if (to.isUpdate) {
      kRoot.Put(setattr.mutable_node());
      setattr.mutable_sattr()->set_mode(0755);
      client->SendRequestToServer(to, setattr, &setattrDone, &Answered, this, &wa, {});
    } else {
      kRoot.Put(getattr.mutable_node());
      client->SendRequestToServer(to, getattr, &getattrDone, &Answered, this, &wa, {});
    }
  }
  static void Answered(void* arg, int err) {
    auto* test = static_cast<ClientOpTest*>(arg);
    const int status = test->to.isUpdate ? test->setattrDone.status() : test->getattrDone.status();
    test->client->HandleServerReply(err, err ? 0 : status, &Judged, test, &test->wa);
  }
  static void Judged(void* arg, int err) {
    auto* test = static_cast<ClientOpTest*>(arg);
    test->tries.push_back(err);
    test->isJudged = true;
  }

  const Fid kRoot{2049, 16, 2};
  StandInCluster cluster{{.servers = 2, .replicas = 2}};
  KivoHome home{{&cluster}};
  const std::shared_ptr<KivClient> client = OpenTestClient();
  CidCache& cache = *client->cidCache_;

  RpcTry to;
  GetattrRequest getattr;
  GetattrResponse getattrDone;
  SetattrRequest setattr;
  SetattrResponse setattrDone;
  ClientOpWA wa;
  std::vector<int> tries;  // how each was judged
  bool isJudged;
};

using Tries = std::vector<int>;

TEST_F(ClientOpTest, RepliesAreJudgedWithoutWaiting) {
  EXPECT_EQ(Run(false), 0);
  EXPECT_TRUE(getattrDone.has_attr());

  cluster.Inject(FileServerProgramId, GetattrProc, Fault::Status(ENODEV));
  EXPECT_EQ(Run(false), 0);
  EXPECT_EQ(tries, (Tries{EAGAIN, 0}));
  cluster.Inject(FileServerProgramId, GetattrProc, Fault::Status(ESTALE), 2);
  EXPECT_EQ(Run(false), ESTALE);
  cluster.Inject(FileServerProgramId, GetattrProc, Fault::Status(EACCES));
  EXPECT_EQ(Run(false), EACCES);
}

TEST_F(ClientOpTest, AnUpdateFindsTheNewMaster) {
  EXPECT_EQ(Run(true), 0);
  cluster.server(0).Stop();
  EXPECT_EQ(Run(true), 0);
  EXPECT_EQ(tries, (Tries{EAGAIN, 0}));
  EXPECT_EQ(cluster.server(1).connections(), 1);
}

}  // namespace
}  // namespace kivo::fs
