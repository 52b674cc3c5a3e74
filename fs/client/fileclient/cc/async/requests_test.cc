// Requests of a host's own to file servers, DIVAs and services of this host.
#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/async/divacomm.h"
#include "fs/client/fileclient/cc/async/test_call.h"
#include "fs/client/fileclient/cc/async/yormcomm.h"
#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/namecaches.h"
#include "fs/common/errors.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/bare_user.h"
#include "testing/cluster/kivo_home.h"

namespace kivo::fs {
namespace {

using standin::Fault;

// The members are built in the order they are declared: the cluster and its home must exist before
// the client opens, and the client before its root fid can be read. They go away in reverse, so
// the client is gone before the cluster it talks to.
class RequestsTest : public testing::Test {
 protected:
  // A soft mount lets requests to a failing server end with an error. On a hard mount, the cases
  // whose faults never stop would hang.
  RequestsTest() { client->cidCache_->hardMount_ = false; }

  // Replaces the whole text, so `reply` holds the latest reply that was copied and nothing of
  // earlier ones.
  static void Copy(int length, uint8_t* bytes, void* to) {
    static_cast<std::string*>(to)->assign(reinterpret_cast<char*>(bytes), length);
  }
  // Waits for the callback before returning, which is why `request` can be a reference and `call`
  // can serve one request after another.
  int SendRaw(const Fid& fid, uint16_t procedure, const std::string& request) {
    YormComms::SendRequestToYorm(*client, fid, FileServerProgramId, procedure, request.data(),
                                 request.size(), Copy, &reply, false, call.Done, &call, &call.wa);
    return call.Get();
  }

  // Two DIVAs, so that a request one of them fails can go on to the other.
  standin::StandInCluster cluster{{.divas = 2}};
  standin::KivoHome home{{&cluster}};
  const std::shared_ptr<KivClient> client = OpenTestClient();
  const Fid root = client->GetRootFid();
  FakeClock clock;
  TestCall call;
  std::string reply;
};

TEST_F(RequestsTest, BytesAreTriedWithoutEndAndMessagesAsTheMountSays) {
  GetattrRequest request;
  GetattrResponse response;
  root.Put(request.mutable_node());
  // Sends the request as a message and names queue 1 itself. forceSoftMount is false, so how long
  // it is tried depends on the client's mount.
  const auto send = [&](const Fid& fid) {
    YormComms::SendRequestToYorm(*client, fid, FileServerProgramId, GetattrProc, &request,
                                 &response, false, GetYormCpuQid(1), false, call.Done, &call,
                                 &call.wa);
    return call.Get();
  };
  // One batch of 20 faults serves both forms. The message gives up within it and reports EAGAIN;
  // the bytes are then retried through whatever is left and succeed.
  cluster.Inject(FileServerProgramId, GetattrProc, Fault::Status(kErrServerRetry), 20);
  EXPECT_EQ(send(root), EAGAIN);
  EXPECT_EQ(call.queue, GetYormCpuQid(1));
  EXPECT_EQ(SendRaw(root, GetattrProc, request.SerializeAsString()), 0);
  // The form in bytes has no queue argument and runs on the fid's own queue.
  EXPECT_EQ(call.queue, QueueOf(root));
  ASSERT_TRUE(response.ParseFromString(reply));
  EXPECT_EQ(response.attr().type(), FTDirectory);

  // Negative because no server was found for the container. A server's own ENOENT would arrive as
  // a positive number.
  EXPECT_EQ(send(Fid(999999, 1, 1)), -ENOENT);
  // GetStatus can't read the reply of this procedure, and that becomes the result.
  EXPECT_EQ(SendRaw(root, SyncFileProc, ""), EPROTONOSUPPORT);
  // A rejected call ends with ENOSYS although the fault never stops and bytes are tried as on a
  // hard mount.
  cluster.Inject(FileServerProgramId, GetattrProc, Fault::Reject(2), cluster.kAlways);
  EXPECT_EQ(SendRaw(root, GetattrProc, request.SerializeAsString()), ENOSYS);
  // The program counts as well as the procedure: a number that means an update to the file server
  // need not mean one to the DB server.
  EXPECT_TRUE(YormComms::IsUpdateOp(FileServerProgramId, UnlinkProc));
  EXPECT_FALSE(YormComms::IsUpdateOp(DBServerProgramId, MkdirProc));
}

TEST_F(RequestsTest, ARenamedBucketLosesItsCachedPath) {
  const standin::Fid made = standin::BareUser(&cluster).Mkdir(standin::BareUser::root(), "old");
  const Fid bucket(made.cid, made.cinum, made.uniq);
  S3BucketRenameRequest request;
  root.Put(request.mutable_srcdirfid());
  request.set_oldbucketname("old");
  request.set_newbucketname("new");
  // These are the fids whose cached paths the client drops after the rename.
  bucket.Put(request.add_clientinvalfids());
  client->pathCache_->CreatePathCacheEntry(bucket, {"/old"});
  EXPECT_EQ(SendRaw(root, S3BucketRenameProc, request.SerializeAsString()), 0);
  // False means there was nothing left to delete: the rename itself has removed the entry.
  EXPECT_FALSE(client->pathCache_->DeletePathCacheEntry(bucket));

  // Its host is told what the reply's bytes say, though the first try has done it.
  request.set_oldbucketname("new");
  request.set_newbucketname("newer");
  client->pathCache_->CreatePathCacheEntry(bucket, {"/new"});
  cluster.Inject(FileServerProgramId, S3BucketRenameProc, Fault::Drop());
  // The first try renames the bucket but its reply is lost, so the second no longer finds "new"
  // and reports ENOENT. The cached path has to go even so.
  EXPECT_EQ(SendRaw(root, S3BucketRenameProc, request.SerializeAsString()), ENOENT);
  EXPECT_FALSE(client->pathCache_->DeletePathCacheEntry(bucket));
}

TEST_F(RequestsTest, DivasAreAskedUntilOneAnswers) {
  diva::ContainerLookupRequest request;
  request.add_containerid(root.cid);
  const std::string bytes = request.SerializeAsString();
  // `result` is what the callback gets, `status` what the reply says. In the first row they
  // differ: EIO travels inside a reply that arrived, so the result is 0.
  const struct {
    Fault fault;
    int times;
    int result;
    int status = 0;
  } cases[] = {
      {Fault::Status(EIO), 1, 0, EIO},  // for the caller to judge
      {Fault::Status(EROFS), 1, 0},
      {Fault::Drop(), 1, 0},
      {Fault::Drop(), cluster.kAlways, EAGAIN},
      {Fault::Reject(2), cluster.kAlways, ENOSYS},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    // True in the last row alone, to show that a rejection ends the request even on a hard mount.
    // The row before it drops every call and needs a soft mount to end.
    client->cidCache_->hardMount_ = c.result == ENOSYS;
    clock.Advance(std::chrono::hours(1));  // all DIVAs count as usable again
    cluster.Inject(DivaProgramId, diva::ContainerLookupProc, c.fault, c.times);
    DivaCommManager::SendRequestToDiva(*client->cidCache_, DivaProgramId, diva::ContainerLookupProc,
                                       bytes.data(), bytes.size(), Copy, &reply, call.Done, &call,
                                       &call.wa);
    EXPECT_EQ(call.Get(), c.result);
    EXPECT_EQ(call.queue, 5u);
    // Faults set to kAlways would otherwise reach into the next row.
    cluster.Heal();
    // After a failure `reply` still holds the bytes of an earlier row, so there is nothing to
    // parse.
    if (c.result != 0) continue;
    diva::ContainerLookupResponse response;
    ASSERT_TRUE(response.ParseFromString(reply));
    EXPECT_EQ(response.status(), c.status);
  }
}

TEST_F(RequestsTest, AServiceOfThisHostIsAskedOnce) {
  const auto send = [&](uint16_t port, uint16_t program) {
    YormComms::SendRequestToLocalService(*client, port, program, 1, "ping", 4, Copy, &reply,
                                         call.Done, &call, &call.wa);
    return call.Get();
  };
  standin::ScriptedPeer monitor;
  // Gives a port from 5660 to 5691, so test processes whose ids differ modulo 32 don't collide.
  // Process 100 gets 5664, as 100 % 32 is 4.
  standin::ScriptedPeer index({.port = static_cast<uint16_t>(5660 + getpid() % 32)});
  for (auto [peer, program] :
       {std::pair(&monitor, VirtualIPMonitorProgramId), {&index, BRASKServerProgramId}}) {
    peer->Serve(program, 1,
                [](standin::Call& asked) { asked.reply.message = asked.request.message + "!"; });
    // Without this, the second round could pass on the "ping!" left by the first.
    reply.clear();
    EXPECT_EQ(send(peer->port(), program), 0);
    EXPECT_EQ(reply, "ping!");
    peer->Inject(program, 1, Fault::Drop());
    EXPECT_NE(send(peer->port(), program), 0);
    // One call answered and one dropped make two, so the dropped one was not tried again.
    EXPECT_EQ(peer->calls(program, 1), 2u);
  }
  // 5692 lies just past the ports that the index can have above.
  EXPECT_EQ(send(5692, BRASKServerProgramId), EINVAL);
  // The port is a live one, but the program is neither of the two that are served locally.
  EXPECT_EQ(send(monitor.port(), FileServerProgramId), EINVAL);
}

TEST_F(RequestsTest, ABlockingCallOnAQueueIsRefused) {
  GlobalDispatchWA post;
  // Runs on a dispatch queue, where a blocking call could wait for work that needs this same
  // queue. skipCacheRead keeps the cache from answering. Done is called by hand to bring the
  // result to the waiting test.
  const auto block = [](void* arg, int) {
    auto* self = static_cast<decltype(this)>(arg);
    KivClntFileAttr attr;
    TestCall::Done(&self->call, self->client->GetAttr(self->root, &attr, {.skipCacheRead = true}));
  };
  GlobalDispatch::ExecuteAt(GetYormCpuQid(0), block, this, 0, &post);
  EXPECT_EQ(call.Get(), EDEADLK);
}

TEST(WorkAreas, EachKindOfProcessHasItsPools) {
  for (const auto& [kind, pools] : {std::pair(diva::POSIX_CLIENT_FUSE, 31),
                                    {diva::NFS_V4, 9},
                                    {diva::S3, 23},
                                    {diva::NFS_V3, 0}}) {
    AsyncWASlabs slabs;
    slabs.Init(kind);
    std::vector<std::unique_ptr<AsyncWASlabs::Slab>> made;
    // Steps through the slab pointers as if they were an array, so it relies on the members
    // between these two lying side by side with one type. A pool declared outside them would not
    // be counted.
    for (auto* slab = &slabs.createFidWASlab_; slab <= &slabs.getAttrSpecialLLWASlab_; ++slab) {
      // Takes over the slab, which is then freed at the end of the round.
      if (*slab) made.emplace_back(*slab);
    }
    EXPECT_EQ(made.size(), pools);
    // Also runs for the kind without pools, so both functions have to accept a null slab.
    FreeWA(slabs.kcWriteWASlab_, AllocateWA(slabs.kcWriteWASlab_));
    if (pools != 0) {
      // The comparison turns into a count: 1 work area is available after the free, but 0 for S3.
      EXPECT_EQ(slabs.kcWriteWASlab_->availCount(), kind != diva::S3);
    }
  }
}

}  // namespace
}  // namespace kivo::fs
