// Offloading, recalling, and the other requests about tiered data.
#include <fcntl.h>

#include "fs/client/fileclient/cc/call/async_events.h"
#include "fs/client/fileclient/cc/tier/test_tier.h"
#include "include/kivo/hdfs.h"
#include "include/kivo/kivo_admin.h"

namespace kivo::fs::test {
namespace {

using tirngateway::FileTransferProc;
using tirngateway::FileTransferResponse;

// The volume is not tiered until a test calls Enable(). Run puts status and message into one
// string, so that one comparison checks both, and Answer alters gateway replies to force the rarer
// outcomes.
class TierCommands : public TierTest {
 protected:
  TierCommands() : TierTest({.servers = 2, .chunkSize = 256 << 10, .compressor = 2}) {}

  // "0 File offload completed."
  std::string Run(int command, bool blocking = true, const std::string& path = "/f") {
    // The result is a member so that a test can also look at the gateway, the opcode or respValid
    // of the command it has just run.
    const int status = client->TierOp(path, nullptr, command, {.blocking = blocking}, &result);
    return std::to_string(status) + ' ' + result.message;
  }
  // Lets `skip` replies to file transfers pass and then alters the next `times`. The change is
  // captured by value, since the fault is used after this call has returned.
  void Answer(const std::function<void(FileTransferResponse&)>& change, int times = 1,
              int skip = 0) {
    const auto alter = [change](FileTransferResponse& reply, auto&) { change(reply); };
    cluster.Inject(kGateways, FileTransferProc, Fault::Alter<FileTransferResponse>(alter), times,
                   skip);
  }

  TierResult result;
};

// Reads in a process of its own, so that nothing buffered or cached by this test's client can
// supply the bytes. At most 4 MiB are taken, and a program that exits with an error yields
// "failed".
std::string ReadByProgram(const std::string& path) {
  FILE* output = popen((PRINT_FILE " " + path).c_str(), "r");
  std::string bytes(4 << 20, 0);
  bytes.resize(fread(bytes.data(), 1, bytes.size(), output));
  return pclose(output) == 0 ? bytes : "failed";
}

TEST_F(TierCommands, AFileIsOffloadedReadAndRecalled) {
  std::string contents = SomeBytes(1'100'000);
  // These 600,000 zeros are never written: the writes below cover 0 to 200,000 and 800,000 to
  // 1,100,000. The hole must read as zeros both when offloaded and after the recall.
  std::fill(&contents[200'000], &contents[800'000], 0);
  hdfsFS fs = hdfsConnect("default", 0);
  hdfsFile file = hdfsOpenFile(fs, "/f", O_WRONLY, 0, 0, 0);
  ASSERT_EQ(hdfsPwrite(fs, file, 0, contents.data(), 200'000), 200'000);
  ASSERT_EQ(hdfsPwrite(fs, file, 800'000, &contents[800'000], 300'000), 300'000);
  ASSERT_EQ(hdfsCloseFile(fs, file), 0);
  ASSERT_EQ(hdfsDisconnect(fs), 0);
  // Without a tier the status query and the offload are refused with different codes, 4 and 6.
  EXPECT_EQ(Run(diva::FILE_TIERSTATUS), "4 File is not on a tiered volume.");
  EXPECT_EQ(Run(diva::FILE_OFFLOAD), "6 Volume is not a tiered volume.");

  Enable();
  EXPECT_EQ(Run(diva::FILE_OFFLOAD), "0 File offload completed.");
  // Checked before the next Run, which is handed the same result object.
  EXPECT_EQ(result.gateway, "[127.0.0.1]:" + std::to_string(tier.gateway(0).port()));
  EXPECT_EQ(Run(diva::FILE_TIERSTATUS), "1 File does not have local data.");
  EXPECT_BYTES(ReadByProgram("/f"), contents);
  EXPECT_GT(Locations(), 0);

  tier.Recall("/f", 16, 1);
  // The verbose listing goes to stdout, hence the capture; the plain status is the return value.
  testing::internal::CaptureStdout();
  EXPECT_EQ(client->TierStatus("/f", /*verbose=*/true, &result), diva::HAS_LOCAL_DATA);
  const std::string listing = testing::internal::GetCapturedStdout();
  EXPECT_EQ(std::ranges::count(listing, '\n'), 6) << listing;
  EXPECT_TRUE(listing.ends_with("\t\tYes\nFile has local data.\n")) << listing;

  EXPECT_EQ(Run(diva::FILE_RECALL), "0 File recall completed.");
  // After the full recall no cluster may be left purged, whereas HAS_LOCAL_DATA alone was already
  // reported before it.
  EXPECT_EQ(tier.CountPurged("/f"), 0);
  EXPECT_EQ(Run(diva::FILE_TIERSTATUS), "8 File has local data.");
  EXPECT_BYTES(ReadByProgram("/f"), contents);
}

TEST_F(TierCommands, TransfersThatNobodyWaitsFor) {
  Enable();
  Create("/f", 0, "bytes");
  // Without blocking, a command reports how things stand instead of waiting for the end: 13 when
  // nothing runs, 12 once queued, 11 while in progress and 9 after the abort.
  EXPECT_EQ(Run(diva::FILE_TIEROP_STATUS, false), "13 File has no active transfer in progress.");
  // The opcode is filled in only when there is a transfer to tell about, as the check after the
  // queued recall shows.
  EXPECT_FALSE(result.opcode);
  EXPECT_EQ(Run(diva::FILE_RECALL, false), "12 File transfer request queued.");
  EXPECT_EQ(Run(diva::FILE_TIEROP_STATUS, false), "11 File transfer in progress.");
  EXPECT_EQ(result.opcode, diva::FILE_RECALL);
  EXPECT_EQ(Run(diva::FILE_ABORT, false), "9 Transfer aborted.");
  // A reply that lacks the transfer status has to end as a failure with an empty message, not as a
  // success.
  Answer([](auto& reply) { reply.clear_transferstatus(); });
  EXPECT_EQ(Run(diva::FILE_OFFLOAD, false), "2 ");

  EXPECT_EQ(Run(5), "2 Unknown tier command.");
  // A directory and a missing path share status 3, so only the message tells them apart.
  EXPECT_EQ(Run(diva::FILE_OFFLOAD, true, "/"), "3 Operation supported on regular files only");
  EXPECT_EQ(Run(diva::FILE_OFFLOAD, true, "/none"),
            "3 Tierfile transfer failed, No such file or directory");
  EXPECT_EQ(KivClient::DivaTransferStatusToErrno(15), EIO);
}

TEST_F(TierCommands, WhatIsStillBufferedIsOffloadedToo) {
  Enable();
  // Two files, because the flush before the offload must succeed for one and fail for the other.
  const File file = Create("/f"), lost = Create("/lost");
  EXPECT_EQ(file->pwrite(0, "bytes", 5), 5);
  EXPECT_EQ(Run(diva::FILE_OFFLOAD), "0 File offload completed.");
  // The purged cluster proves that the five bytes had reached the file server before the gateway
  // moved them.
  EXPECT_EQ(tier.CountPurged("/f"), 1);

  // The write below still returns 5, as the bytes are only buffered; the fault strikes when the
  // offload flushes them. ENOSPC is 28 on Linux, the code in the message.
  cluster.Inject(kFileServers, FileWriteMCProc, Fault::Status(ENOSPC));
  EXPECT_EQ(lost->pwrite(0, "bytes", 5), 5);
  EXPECT_EQ(Run(diva::FILE_OFFLOAD, true, "/lost"), "2 Error with file transfer (code : 28)\n");
  // Reporting the error through the offload must not use it up: closeFile has to return it again.
  EXPECT_EQ(lost->closeFile(), ENOSPC) << "its writer has to know, too";
}

TEST_F(TierCommands, ATransferOutlastsItsGatewayButNotItsPatience) {
  Enable();
  Create("/f", 0, "bytes");
  // 22 replies of "not ready" lead to 21 sleeps, because the last one ends the command instead of
  // causing another wait. The second round shows that each command starts counting anew.
  for (int round = 0; round < 2; ++round) {
    Answer([](auto& reply) { reply.set_transferstatus(tirngateway::FILE_GW_NOT_READY); }, 22);
    // Drops the sleeps recorded so far, so that the check below sees only those of the next
    // command.
    clock.TakeSleeps();
    EXPECT_EQ(Run(diva::FILE_OFFLOAD), "2 Gateway busy.  Please retry after some time.");
    EXPECT_EQ(clock.TakeSleeps(), std::vector<int64_t>(21, 10'000));
  }
  // The first request passes and the one after it fails. The message carries 22, which is EINVAL
  // on Linux, rather than the injected EIO.
  cluster.Inject(kGateways, FileTransferProc, Fault::Status(EIO), 1, 1);
  EXPECT_EQ(Run(diva::FILE_OFFLOAD), "2 Error with file transfer (code : 22)\n");
  // From the second reply on, all are empty, so the transfer never comes to an end and the command
  // has to give up by itself, after 721 sleeps.
  Answer([](auto& reply) { reply.Clear(); }, cluster.kAlways, 1);
  clock.TakeSleeps();
  EXPECT_EQ(Run(diva::FILE_OFFLOAD), "7 Gateway taking too long.");
  EXPECT_EQ(clock.TakeSleeps().size(), 721);
  // The fault above was set for good and would spoil the following transfers as well.
  cluster.Heal();

  // The tier moves to gateway 1 just as the first reply is on its way. The recall must still
  // complete, and the result must name the new gateway.
  Answer([this](auto&) { tier.Configure([](TierSettings& settings) { settings.gateway = 1; }); });
  EXPECT_EQ(Run(diva::FILE_RECALL), "0 File recall completed.");
  EXPECT_TRUE(result.gateway.starts_with("[127.0.0.2]"));
  tier.gateway(1).StopAndWait();
  // With the gateway stopped there is no reply to judge, which respValid tells apart from a reply
  // that reports a failure.
  EXPECT_EQ(Run(diva::FILE_OFFLOAD), "6 Lost connection to gateway.");
  EXPECT_FALSE(result.respValid);
}

TEST_F(TierCommands, ATransferOutlastsTheLeaveToActForItsUser) {
  Enable();
  Create("/f", 0, "bytes");
  const ScopedIdentity user(currentUserInfo{.userName = "daemon"});
  // ETIME comes once, either at the first request or at the one after it. In both places the
  // command has to carry on and succeed.
  for (const int polls : {0, 1}) {
    cluster.Inject(kGateways, FileTransferProc, Fault::Status(ETIME), 1, polls);
    EXPECT_EQ(Run(diva::FILE_OFFLOAD), "0 File offload completed.");
  }
}

TEST_F(TierCommands, AMirrorsGatewayIsAskedWhatItHas) {
  Enable({.isMirror = true, .scanLimit = 2});
  // Makes the client fetch the entry of this container again, now that Enable has given the volume
  // a tier.
  client->cidCache_->RemoveEntryForCid(client->GetRootFid().cid);
  Create("/f", 0, SomeBytes(256 << 10));
  tier.Offload("/f");
  EXPECT_EQ(Run(diva::FILE_TIERSTATUS), "1 File does not have local data.");
  std::vector<int> asked;
  using tirngateway::IsVcdPresentProc, tirngateway::IsVcdPresentResponse;
  for (const auto& request :
       cluster.requests<tirngateway::IsVcdPresentRequest>(kGateways, IsVcdPresentProc)) {
    asked.push_back(request.lvcdids_size());
  }
  // Four VCDs in three requests, none of them with more than the scan limit of 2.
  EXPECT_EQ(asked, (std::vector{1, 2, 1}));

  const auto present = [](IsVcdPresentResponse& reply, auto&) { reply.set_ispresent(0, true); };
  // Two requests pass and the reply to the third is changed, so the data is found only at the last
  // VCD. One that is present is enough for "File has local data".
  cluster.Inject(kGateways, IsVcdPresentProc, Fault::Alter<IsVcdPresentResponse>(present), 1, 2);
  EXPECT_EQ(Run(diva::FILE_TIERSTATUS), "8 File has local data.");
  // After the first scan, each reply promises more but describes the same single cluster. The
  // status query must give up on such a server with 71, which is EPROTO on Linux, and not loop.
  const auto stay = [](ScanFileClustersResponse& reply, auto&) {
    reply.set_hasmore(true);
    reply.clear_ownedblocks();
    reply.add_ownedblocks()->set_len(ClusterSize);
  };
  cluster.Inject(kFileServers, FileClusterScanProc, Fault::Alter<ScanFileClustersResponse>(stay),
                 cluster.kAlways, 1);
  EXPECT_EQ(Run(diva::FILE_TIERSTATUS), "2 Error determining status (71)");
}

TEST_F(TierCommands, RequestsAboutContainers) {
  const uint32_t cid = client->GetRootFid().cid;
  uint64_t cookie = 0;
  EXPECT_EQ(client->GetOffloadReadCookie(cid, &cookie), 0);
  EXPECT_EQ(cookie, 4711);
  ContainerVcdStatsResponse stats;
  EXPECT_EQ(client->GetContainerVcdStats(cid, &stats), 0);
  ContainerVcdListRequest list;
  ContainerVcdListResponse listed;
  list.set_cid(cid);
  EXPECT_EQ(client->GetVcdListFromContainer(&list, &listed), 0);
  // The request belongs to the caller and must come back without credentials.
  EXPECT_FALSE(list.has_creds());
  cluster.callers().Take();  // for C++ hosts, the caller is named
  // Unlike the method above, the free function has to make the caller known to the servers. Taking
  // the recorded callers first removes those of the earlier requests.
  EXPECT_EQ(kivo::fs::GetVcdListFromContainer(client.get(), &list, &listed), 0);
  for (const auto& [caller, times] : cluster.callers().Take()) {
    EXPECT_NE(caller.uid, standin::Caller::kNobody) << caller;
  }
  EXPECT_FALSE(list.has_creds());
  TieredAuditRequest audit;
  TieredAuditResponse audited;
  client->GetRootFid().Put(audit.mutable_fileletfid());
  EXPECT_EQ(client->SendTieredAuditReq(&audit, &audited), 0);
  // Here, by contrast, the method fills the credentials into the caller's own request.
  EXPECT_TRUE(audit.has_creds());

  TieredDataPurgeRequest purge;
  std::vector<uint32_t> stale;
  // Without any VCD list there is no fid to address, so this fails before a request is sent.
  EXPECT_EQ(client->SendTieredDataPurgeReq(cid, &purge, &stale), EINVAL);
  purge.add_vcdlists();
  // The call itself succeeds, but a stale container in the reply turns it into ESTALE, and the
  // list is handed over all the same.
  const auto tell = [](TieredDataPurgeResponse& reply, auto&) { reply.add_stalecontainers(9); };
  cluster.Inject(kFileServers, TieredDataPurgeProc, Fault::Alter<TieredDataPurgeResponse>(tell));
  EXPECT_EQ(client->SendTieredDataPurgeReq(cid, &purge, &stale), ESTALE);
  EXPECT_EQ(stale, std::vector{9u});
}

TEST_F(TierCommands, EventsReachTheGatewayOfAContainer) {
  Enable();
  const Fid root = client->GetRootFid();
  std::vector<GatewayInfo> gateways;
  EXPECT_EQ(client->GetTirnGatewayInfo(0, &gateways, 4, false), EINVAL);
  ASSERT_EQ(client->GetTirnGatewayInfo(root.cid, &gateways, 4, /*refresh=*/true), 0);
  ASSERT_EQ(gateways.size(), 1);

  using tirngateway::CGAllocStripeProc, tirngateway::CGAllocStripeResponse;
  using tirngateway::IsVcdPresentProc, tirngateway::IsVcdPresentResponse;
  // This handler always fails, to show that an error from the gateway reaches the event unchanged.
  tier.gateway(0).on<tirngateway::CGAllocStripeRequest, CGAllocStripeResponse>(
      kGateways, CGAllocStripeProc, [](auto&...) { return ENOSPC; });
  tirngateway::IsVcdPresentRequest request;
  request.mutable_creds();
  RpcEventQueue queue(JudgeEventsOf(*client));
  // The response is taken by value so that each call has one of the right type, which lives until
  // GetEvents has returned. A result of -1 means that no event came.
  const auto send = [&](uint16_t procedure, auto response, int64_t gateway) {
    ClientRpcEvent event;
    event.rpcProgId = kGateways;
    event.rpcProcId = procedure;
    event.request = &request;
    event.response = &response;
    event.fid = root;
    event.gatewayId = gateway;
    client->SendAsyncRpcRequest(&queue, &event);
    RpcEvent* done;
    return queue.GetEvents(1, {&done, 1}) == 1 ? done->err : -1;
  };
  const int64_t id = gateways[0].gatewayid();
  EXPECT_EQ(send(IsVcdPresentProc, IsVcdPresentResponse(), id), 0);
  // No gateway has this id, so the event must end with ENODEV.
  EXPECT_EQ(send(IsVcdPresentProc, IsVcdPresentResponse(), id + 1), ENODEV);
  EXPECT_EQ(send(CGAllocStripeProc, CGAllocStripeResponse(), id), ENOSPC);
}

TEST_F(TierCommands, AdviceWithACallback) {
  const File file = Create("/f", 0, SomeBytes(300'000));
  EXPECT_EQ(CallBack([&](auto... end) {
              client->AdviseFile(file->inode(), ADVISE_FILE_WILLNEED, 32768, 0, {}, nullptr,
                                 end...);
            }),
            0);
  std::vector<uint64_t> ranges;
  for (const auto& request : cluster.requests<AdviseFileRequest>(kFileServers, AdviseFileProc)) {
    ranges.insert(ranges.end(), {request.offset(), request.count()});
  }
  // Pairs of offset and count. A count of 0 means up to the end of the file: 32768 up to 65536,
  // from there 196,608 up to the chunk's end at 262,144, and then the remaining 37,856 bytes at
  // offset 0 of the next chunk.
  EXPECT_EQ(ranges, (std::vector<uint64_t>{32768, 32768, 65536, 196'608, 0, 37'856}));
  cluster.Inject(kFileServers, AdviseFileProc, Fault::Status(EPERM));
  EXPECT_EQ(CallBack([&](auto... end) {
              client->AdviseFid(file->inode().primaryFid_, 0, 1, false, nullptr, end...);
            }),
            EPERM);
}

TEST_F(TierCommands, BatchesAreOfOneContainer) {
  std::vector<Fid> fids;
  // The second number is the position in the list, so all fids differ even within one container.
  for (const uint32_t cid : {1, 2, 1, 1, 1, 1}) fids.emplace_back(cid, fids.size(), 0);
  // Called from another thread because it has to wait until the fids below are handed in.
  auto first = std::async(std::launch::async, [&] { return client->getNextBatch(); });
  client->newPendingFids(fids, /*lastSetOfFids=*/true, /*stopPrinter=*/true);
  // A batch takes at most four fids and skips those of other containers. fids[5] is of container 1
  // as well but no longer fits, so it comes by itself after fids[1].
  EXPECT_EQ(first.get(), (std::vector{fids[0], fids[2], fids[3], fids[4]}));
  client->newCompletedFidCount(3);
  testing::internal::CaptureStdout();
  // Returns after printing because stopPrinter was set above; otherwise the test would hang here.
  client->printerThread();
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "3 completed/1 queued/0 total\n");
  EXPECT_EQ(client->getNextBatch(), std::vector{fids[1]});
  EXPECT_EQ(client->getNextBatch(), std::vector{fids[5]});
  // lastSetOfFids was true, so an empty batch signals the end instead of waiting for more.
  EXPECT_TRUE(client->getNextBatch().empty());
}

}  // namespace
}  // namespace kivo::fs::test
