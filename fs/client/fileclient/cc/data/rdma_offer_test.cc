// Reads and writes by RDMA that go wrong.
#include <gtest/gtest.h>

#include <filesystem>
#include <random>
#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/base/page_set.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/openfile/path_open.h"
#include "fs/common/errors.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_binding.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/eventually.h"
#include "testing/rdma_listener.h"
#include "testing/rdma_network.h"
#include "testing/seal.h"

namespace kivo::fs {
namespace {

using kivo::testing::SimulatedVerbs;
using standin::Call;
using standin::Fault;
using standin::kFileServers;
using standin::RdmaLink;

constexpr size_t kSize = 5 * BlockSize;

// Takes shared pages one by one until PageSet has to fall back to other memory; the last one,
// which isn't shared, isn't counted. All go back when the vector dies at the end of the loop, so
// the number is only steady while nobody else borrows.
int FreePages() {
  int count = 0;
  for (std::vector<PageSet> taken; taken.emplace_back(1).isShared();) ++count;
  return count;
}

// The iterator's own descriptor is counted too, but that is so in each count, and only differences
// matter.
int Descriptors() {
  return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

// The parameter: reads and writes are encrypted, and run on the dispatcher queues.
class RdmaOfferTest : public ::testing::TestWithParam<bool> {
 protected:
  void SetUp() override {
    if (!kivo::testing::EnterRdmaNetwork()) GTEST_SKIP();
    if (GetParam()) setenv("KIVO_USE_ASYNC_DATA_PROCS", "1", 1);
    cluster.emplace(standin::StandInCluster::Options{
        .serverKey = GetParam() ? standin::RandomBytes(standin::kKeySize) : "", .rdma = true});
    home.emplace(std::vector{&*cluster},
                 std::map<std::string, std::string>{{"fs.kivo.disable.rdma.transport", "false"},
                                                    {"fs.kivo.io.remoteonly", "true"}});
    // The cluster and the home have to exist before this connects, and the file and the wait below
    // need the client.
    ASSERT_EQ(connectCluster("default", 0, &client), 0);
    file = Create("/file");
    AwaitRdma();
  }

  std::unique_ptr<InodePlus> Create(const std::string& path) {
    std::unique_ptr<InodePlus> made;
    EXPECT_EQ(create(client, path, READ_WRITE_STREAM, {}, &made), 0);
    // Makes PieceReader ask for encryption in the request itself, where the server would otherwise
    // decide by the file.
    made->inode().encryptOnWire_ = GetParam();
    return made;
  }

  // Writes new bytes, and reads them from the server into shared pages.
  void WriteAndRead(InodePlus& to) {
    // New bytes each time, so that what an earlier round left in the same pages can't pass for a
    // good read.
    const std::string bytes = standin::RandomBytes(kSize);
    ASSERT_EQ(to.pwrite(0, bytes.data(), kSize), static_cast<int>(kSize));
    ASSERT_EQ(to.flushBuffers(), 0);
    const PageSet pages(kSize / BlockSize);
    bool eof, lost = false;
    // Whole shared pages, offset 0 and `buffersLost` are what BorrowPages wants before it offers
    // the caller's buffers themselves. An encrypted read still goes through pages of its own, as
    // it must be decrypted first.
    ASSERT_EQ(client->ReadRPC(to.inode(), 0, pages.vecs(), &eof, {.buffersLost = &lost}),
              static_cast<int>(kSize));
    for (int i = 0; i < pages.size(); ++i) {
      ASSERT_EQ(memcmp(pages[i], &bytes[i * BlockSize], BlockSize), 0);
    }
  }

  // True if neither the write nor the read of one round moved a byte by TCP. A failed assertion in
  // WriteAndRead leaves only that function, so the result means little once HasFailure is true.
  bool GoesByRdma() {
    const uint64_t before = cluster->traffic.byTcp;
    WriteAndRead(*file);
    return cluster->traffic.byTcp == before;
  }
  void AwaitRdma() {
    // A failure ends the wait as well, or it would go on with rounds that can't succeed. It is
    // recorded already, so this assertion needn't fail again.
    ASSERT_TRUE(Eventually([&] { return GoesByRdma() || HasFailure(); }));
  }

  // As if the server had a second address: the connection to that ends, the other stays.
  void LoseSecondConnection() const {
    RpcBinding* const server = client->cidCache_->GetBindingAt(1);
    const std::atomic<uint32_t>& disconnects = server->rdmaEndPoint()->disconnects;
    const uint32_t before = disconnects;
    RpcBinding::Connection second = {server, {}};
    second.ip.CopyFrom(kivo::testing::RdmaIp() + 1);
    g_RdmaHelper->AddRdmaConnectionFunc(second);
    g_RdmaHelper->RdmaConnectFunc(second);
    g_RdmaHelper->RemoveRdmaConnectionFunc(second);
    // The caller goes on only when the loss has been noticed. As the first connection stays,
    // `closures` should not move: RdmaOffer::End compares it, and would skip the refresh after a
    // failed read if it had changed.
    EXPECT_TRUE(Eventually([&] { return disconnects != before; }));
  }

  // Whether the last two requests were one with an offer, then one without.
  template <class Request>
  bool WasRepeatedByTcp(int procedure) {
    const auto sent = cluster->requests<Request>(kFileServers, procedure);
    // Needs at least two requests of this kind, and holds only directly after the round in
    // question: a later request moves both places.
    return sent.end()[-2].has_rdmabaseaddr() && !sent.back().has_rdmabaseaddr();
  }

  // Members are destroyed from the last to the first: the file goes before its client, and the
  // client before the home and the cluster that it talks to.
  std::optional<standin::StandInCluster> cluster;
  std::optional<standin::KivoHome> home;
  FakeClock clock;
  ClientLease client;
  std::unique_ptr<InodePlus> file;
};

// Late: after it was silent for too long, or told that the transfer had failed. Meanwhile another
// connection to it has ended.
TEST_P(RdmaOfferTest, AServerThatComesLateFindsThePagesClosed) {
  const int freePages = FreePages();
  // The flag says whether the server answers EAGAIN or stays silent. A write that is answered is
  // not among them, because End refreshes the connections after an answer only for reads.
  constexpr std::pair<int, bool> kCases[] = {
      {FileReadMCProc, false}, {FileWriteMCProc, false}, {FileReadMCProc, true}};
  for (const auto& [procedure, answers] : kCases) {
    std::mutex mutex;
    std::shared_ptr<RdmaLink> link;
    int late = 0, connection = -1;
    const RdmaLink::Range page = {reinterpret_cast<uint64_t>(shmem.GetShmBase()), BlockSize};
    const auto transferNothing = [&, answers = answers](Call& call) {
      if (answers) LoseSecondConnection();
      std::lock_guard lock(mutex);
      link = call.rdma;
      // After an answer the retry may come on the same connection, so -1 is kept, which stands for
      // none. After silence it has to be another one.
      connection = answers ? -1 : call.connection;
      call.delivery.silent = !answers;
    };
    const auto transferAtTheRetry = [&, procedure = procedure](Call& call) {
      std::lock_guard lock(mutex);
      // Without a link the first call came by TCP, and there is nothing to be late with; the loop
      // below then tries again.
      if (!link) return;
      EXPECT_NE(call.connection, connection);  // or the next link would serve the old call
      std::string bytes(BlockSize, '!');
      // The directions are the server's: for a read it writes into the client's page, for a write
      // it reads from there.
      late = procedure == FileReadMCProc ? link->Write({&page, 1}, bytes)
                                         : link->Read({&page, 1}, &bytes);
    };
    // On a slow machine an earlier call may time out as well; then this one goes by TCP.
    for (bool wasOffered = false; !wasOffered && !HasFailure(); AwaitRdma()) {
      cluster->Inject(kFileServers, procedure, {EAGAIN, transferNothing});
      cluster->Inject(kFileServers, procedure, {0, transferAtTheRetry});
      const int usual = RpcBinding::timeoutSeconds_.exchange(2);
      WriteAndRead(*file);
      // Also reached when an assertion in WriteAndRead fails, since that returns only to here.
      RpcBinding::timeoutSeconds_ = usual;
      std::lock_guard lock(mutex);
      wasOffered = link != nullptr;
    }
    // `late` begins as 0, so this also fails if the retry never got to its transfer.
    EXPECT_EQ(late, EAGAIN) << procedure;
  }
  EXPECT_EQ(FreePages(), freePages);
}

// A read that a server of this host puts into shared memory by itself ends alone.
TEST_P(RdmaOfferTest, ASlowReadOnThisHostLeavesTheConnection) {
  configuredLocalIO = true;
  // They begin different, so the comparison below can't hold unless both handlers have run.
  std::atomic<int> slow = -1, next = -2;
  cluster->Inject(kFileServers, FileReadMCProc, {EIO, [&](Call& call) {
                                                   slow = call.connection;
                                                   call.delivery.silent = true;
                                                 }});
  cluster->Inject(kFileServers, FileReadMCProc, {0, [&](Call& call) { next = call.connection; }});
  std::string bytes = standin::RandomBytes(kSize), into(kSize, 0);
  ASSERT_EQ(file->pwrite(0, bytes.data(), kSize), static_cast<int>(kSize));
  ASSERT_EQ(file->flushBuffers(), 0);
  RpcBinding::timeoutSeconds_ = 2;
  const iovec to{into.data(), kSize};
  bool eof;
  // Without `buffersLost` the server is lent separate pages, not this buffer. So the silent try
  // isn't the last, and the read is repeated as a remote one.
  EXPECT_EQ(client->ReadRPC(file->inode(), 0, {&to, 1}, &eof), static_cast<int>(kSize));
  EXPECT_EQ(into, bytes);
  EXPECT_EQ(slow, next);
  const auto sent = cluster->requests<ReadFileRequest>(kFileServers, FileReadMCProc);
  EXPECT_FALSE(sent.end()[-2].isremote());
  EXPECT_TRUE(sent.back().isremote());
}

TEST_P(RdmaOfferTest, BlocksComePackedOrEachOnItsPage) {
  std::string bytes = standin::RandomBytes(kSize);
  memset(&bytes[BlockSize], 0, BlockSize);
  memset(&bytes[2 * BlockSize], 'x', 2 * BlockSize);  // looks alike wherever it begins
  // Each word comes twice: then all blocks have the checksum 0, and what may be taken for one, too.
  for (size_t i = 0; i < kSize; i += 8) memcpy(&bytes[i], &bytes[i + 4], 4);
  ASSERT_EQ(file->pwrite(0, bytes.data(), kSize), static_cast<int>(kSize));
  for (const int pageEach : {1, 0}) {
    cluster->habits.pageEachBlock = pageEach;
    // A piece that begins at 104 has its mark at BlockSize - 104 of the first page, where a packed
    // second block covers it. At 2 * BlockSize - 1 the first block is a single byte. At 3 *
    // BlockSize no mark is needed, and at 1 there is no room for its 8 bytes, so no offer is made.
    for (const size_t at : {size_t{104}, 2 * BlockSize - 1, 3 * BlockSize, size_t{1}}) {
      std::string into(kSize, 'x');
      // An error becomes an empty string, which fails the comparison.
      into.resize(std::max(0, file->pread(at, into.data(), kSize)));
      EXPECT_TRUE(into == bytes.substr(at)) << at;
    }
  }
  // Right bytes alone would not prove it: after a damaged reply the read is repeated without an
  // offer, which would hide a wrong guess of the layout.
  EXPECT_EQ(cluster->traffic.checksumRetries, 0u);
}

TEST_P(RdmaOfferTest, WhatTheServerCannotTransferGoesByTcp) {
  for (const int status : {EAGAIN, ESTALE, EPERM, EINVAL, ENOMEM, EIO, int{kErrServerRetry}}) {
    cluster->Inject(kFileServers, FileWriteMCProc, Fault::Status(status));
    cluster->Inject(kFileServers, FileReadMCProc, Fault::Status(status));
    WriteAndRead(*file);
    EXPECT_TRUE(WasRepeatedByTcp<WriteFileRequest>(FileWriteMCProc)) << status;
    EXPECT_TRUE(WasRepeatedByTcp<ReadFileRequest>(FileReadMCProc)) << status;
    // A read that ends with EAGAIN or EIO has its connections refreshed. The next status needs a
    // first try with an offer again, so this waits for them.
    AwaitRdma();
  }
}

TEST_P(RdmaOfferTest, AServerWithoutRdmaWritesSwitchesItOffForAnHour) {
  cluster->Inject(kFileServers, FileWriteMCProc, Fault::Status(ENOSYS));
  WriteAndRead(*file);
  EXPECT_TRUE(WasRepeatedByTcp<WriteFileRequest>(FileWriteMCProc));
  // Taken after the first round, whose write has already switched RDMA off for the reads and
  // writes that follow.
  const uint64_t byRdma = cluster->traffic.byRdma;
  WriteAndRead(*file);
  EXPECT_EQ(cluster->traffic.byRdma, byRdma);
  // The exchange also ends the waiting time: with the timer at 0, the next IsPossible turns the
  // support on again, so the round below needs no wait.
  EXPECT_GT(retryRdmaRequestTimer.exchange(0), 110);
  EXPECT_TRUE(GoesByRdma());

  // The same answer by TCP is the server's last word.
  cluster->Inject(kFileServers, FileWriteMCProc, Fault::Status(ENOSYS), cluster->kAlways);
  ASSERT_EQ(file->pwrite(0, "x", 1), 1);
  // The write above only filled a buffer, so the error shows here. End runs only for the try with
  // the offer; the second ENOSYS therefore isn't turned into another repeat.
  EXPECT_NE(file->flushBuffers(), 0);
}

TEST_P(RdmaOfferTest, AReplyThatClaimsWhatDidNotArriveIsDamaged) {
  const Fault moreThanThePages =
      Fault::Alter<ReadFileResponse>([](ReadFileResponse& reply, standin::Payload&) {
        reply.mutable_blockinfo(0)->set_length(1 << 30);
        // PayloadSize takes this length if there is a data key, else the sum of the blocks, so
        // both are set to serve both parameters. Either is far more than the few pages offered,
        // and TakeRdmaPayload refuses it.
        reply.set_encryptedlength(1 << 30);
      });
  cluster->Inject(kFileServers, FileReadMCProc, moreThanThePages);
  WriteAndRead(*file);
  EXPECT_TRUE(WasRepeatedByTcp<ReadFileRequest>(FileReadMCProc));

  // The pages hold the right bytes, but the second try has not offered them.
  const auto claim = [](Call& call) {
    call.reply.data.Clear();
    call.reply.header.hasRdmaPayload = true;
  };
  cluster->Inject(kFileServers, FileReadMCProc, moreThanThePages);
  cluster->Inject(kFileServers, FileReadMCProc, {0, claim});
  std::string into(kSize, 0);
  const iovec buffer = {into.data(), kSize};
  bool eof;
  // The first damaged reply allows one more try, the second ends the read: `++damaged < 2` holds
  // for 1, not for 2.
  EXPECT_EQ(client->ReadRPC(file->inode(), 0, {&buffer, 1}, &eof, {}), -EIO);
}

TEST_P(RdmaOfferTest, ComesBackAfterEveryTroubleAndLeavesNothingBehind) {
  auto* verbs = SimulatedVerbs();
  const auto live = [&] { return verbs ? verbs->Live() : kivo::testing::VerbsCounts(); };
  // Counted while the connection from SetUp is live, so the end of the test has to restore one
  // before it compares.
  const auto before = std::tuple(FreePages(), Descriptors(), live());
  standin::ScriptedPeer& server = cluster->server(0);
  std::vector<std::function<void()>> troubles = {
      [&] { server.rdma()->Disconnect(); }, [&] { server.CloseConnections(); },
      [&] { server.StopAndWait(), server.Start(); },
      [&] { cluster->Inject(kFileServers, FileReadMCProc, Fault::Drop()); },
      [&] { cluster->Inject(kFileServers, FileWriteMCProc, Fault::Drop()); }};
  if (verbs) {
    troubles.push_back([&] { verbs->BreakConnections(); });
    troubles.push_back([&] { verbs->FailCall("transfer", 3); });
  }
  {
    // Leaving this block stops and joins the threads, also when an assertion returns early. Each
    // has a file of its own, or one would overwrite what another is about to compare.
    std::vector<std::jthread> users;
    for (int i = 0; i < 3; ++i) {
      users.emplace_back([this, own = Create("/" + std::to_string(i))](std::stop_token stop) {
        while (!stop.stop_requested() && !HasFailure()) WriteAndRead(*own);
      });
    }
    for (size_t i = 0; i < 3 * troubles.size() && !HasFailure(); ++i) {
      troubles[i % troubles.size()]();
      // Three users move at most 6 * kSize in a round each, so this much takes several rounds
      // begun after the trouble.
      const uint64_t enough = cluster->traffic.byRdma + 30 * kSize;
      ASSERT_TRUE(Eventually([&] { return cluster->traffic.byRdma > enough; })) << i;
    }
  }
  // The server keeps the descriptors of closed connections until it accepts the next, or stops.
  server.StopAndWait();
  server.Start();
  AwaitRdma();
  const auto now = [&] { return std::tuple(FreePages(), Descriptors(), live()); };
  // The result is ignored, as the comparison below repeats the check and prints what differs.
  Eventually([&] { return now() == before; });
  EXPECT_EQ(now(), before);
  EXPECT_EQ(cluster->traffic.checksumRetries, 0u);
}

INSTANTIATE_TEST_SUITE_P(Rdma, RdmaOfferTest, ::testing::Bool());

}  // namespace
}  // namespace kivo::fs
