/*
 * Sends single requests to file servers and to services of this host, and reports each through a
 * callback. An entry first passes Enter, then describes the request and starts one of two tasks on
 * the work area: SendToYorm, which retries by way of RunFsExchange, or SendToLocalService, which
 * sends once over a local binding. A request is either a message or raw bytes, and for raw bytes
 * to a file or DB server the functions at the end tell whether it is an update and what status its
 * reply holds. Bucket renames also clear the client's path cache.
 */
#include "fs/client/fileclient/cc/async/yormcomm.h"

#include <algorithm>

#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/namecaches.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

// The paths that went through a bucket are others once it is renamed.
int InvalCachesPostS3Rename(KivClient& client, const Exchange& exchange) {
  // The request may exist as a message or as bytes, and both are brought to bytes so that one
  // parser serves them. The partial form does not insist on required fields.
  const std::string bytes =
      exchange.request ? exchange.request->SerializePartialAsString()
                       : std::string(static_cast<const char*>(exchange.requestBytes.iov_base),
                                     exchange.requestBytes.iov_len);
  S3BucketRenameRequest request;
  // No cache entry is touched if the request can't be read. SendToYorm passes this error on if the
  // sending itself went well.
  if (!request.ParseFromString(bytes)) return EBADMSG;
  for (const FidMsg& fid : request.clientinvalfids()) client.pathCache_->DeletePathCacheEntry(fid);
  return 0;
}

Task<int> SendToYorm(Op& op, FsCall call, Exchange exchange) {
  // Both flags are written through pointers in `call`, so they have to live in this frame until
  // the exchange has ended.
  bool noServer = false, isOpen = false;
  call.foundNoServer = &noServer;
  call.wasOpen = &isOpen;  // the host reads in the reply's bytes what it is told here
  Task<int> send = RunFsExchange(op, call, exchange, nullptr);
  const int err = co_await std::move(send);
  // Also after a failure: only the reply may have been lost.
  const int unread =
      call.procedure == S3BucketRenameProc ? InvalCachesPostS3Rename(op.client(), exchange) : 0;
  // The sign tells the caller where an error comes from: ENOENT in a server's reply stays
  // positive, while ENOENT from the search for a server turns negative. std::abs makes this hold
  // whichever sign came in.
  if (noServer) {
    KTRACE(Client, Err, "SendRequest to server failed, no server found for fid %s",
           call.fid.Text().c_str());
    co_return -std::abs(err);
  }
  // ENOENT is returned like other errors but leaves no trace entry.
  if (err != 0 && err != ENOENT) {
    KTRACE(Client, Err, "SendRequestDone %d:%d %s err %d", call.program, call.procedure,
           call.fid.Text().c_str(), err);
  }
  // The error of sending comes first. A rename that succeeded but whose request could not be
  // parsed ends with EBADMSG, so a result other than 0 does not prove that the server did nothing.
  co_return err != 0 ? err : unread;
}

Task<int> SendToLocalService(Op& op, uint16_t port, uint16_t progId, uint16_t procId,
                             Exchange exchange) {
  CidCache& cache = *op.client().cidCache_;
  RpcBinding* binding = nullptr;
  // Stays EINVAL for a program that matches neither branch, which then ends at the check below
  // with nothing sent.
  int err = EINVAL;
  if (progId == BRASKServerProgramId) {
    err = cache.GetLocalYormBinding(port, &binding);
  } else if (progId == VirtualIPMonitorProgramId) {  // may have to make a ticket
    // Awaited through Blocking, so the slow work is not done directly in this task. The references
    // the lambda captures stay good because this frame waits for it.
    err = co_await Blocking(op, [&] { return cache.GetLocalServiceBinding(port, &binding); });
  }
  if (err != 0) {
    KTRACE(Client, Err, "Failed to get local service binding for proc %d prog %d err: %d", procId,
           progId, err);
    co_return err;
  }
  int status;
  // Counted after the binding is found, so that each start has its end; the early return above
  // comes before both.
  ClientStatsRpcStart(progId, procId);
  // SendOnce wants a place for the status, but the value is not used: `err` is the whole result.
  err = co_await SendOnce(op, binding, progId, procId, exchange, &status);
  ClientStatsRpcEnd(progId, procId);
  co_return err;
}

}  // namespace

// The program number is ignored and `call.program` keeps its default. The caller decides isUpdate
// and the queue.
void YormComms::SendRequestToYorm(KivClient& client, const Fid& fid, uint16_t /*progId*/,
                                  uint16_t procId, const google::protobuf::MessageLite* req,
                                  google::protobuf::MessageLite* resp, bool isUpdate,
                                  uint32_t dispatchQid, bool forceSoftMount, CallbackFunc cb,
                                  void* cbArg, YormRequestWA* wa) {
  if (!Enter(wa, client, nullptr, cb, cbArg)) return;
  const FsCall call{.procedure = procId,
                    .name = "SendRequestToYorm",
                    .fid = fid,
                    .isUpdate = isUpdate,
                    .forceSoftMount = forceSoftMount};
  wa->Start(dispatchQid, SendToYorm(*wa, call, {req, resp}), cb, cbArg, {.postFirst = true});
}

void YormComms::SendRequestToYorm(KivClient& client, const Fid& fid, uint16_t progId,
                                  uint16_t procId, const void* reqBuf, int reqLen,
                                  CopyCallbackFunc respCopyCb, void* respCopyCbArg,
                                  bool /*forceSoftMount*/, CallbackFunc cb, void* cbArg,
                                  YormRequestWA* wa) {
  if (!Enter(wa, client, nullptr, cb, cbArg)) return;
  // This form has no isUpdate argument, so IsUpdateOp works it out from the program and the
  // procedure. A new updating procedure therefore has to be added to the lists below. The
  // forceSoftMount argument has no effect.
  const FsCall call{.procedure = procId,
                    .name = "SendRequestToYorm",
                    .fid = fid,
                    .isUpdate = IsUpdateOp(progId, procId),
                    .needsNewer = true,  // bytes are made for one procedure
                    .program = progId,
                    .forceHardMount = true};
  // GetStatus goes along as the reader of the reply, since raw bytes have no message type to take
  // a status from.
  wa->Start(
      QueueOf(fid),
      SendToYorm(*wa, call, Exchange::Raw(reqBuf, reqLen, respCopyCb, respCopyCbArg, &GetStatus)),
      cb, cbArg, {.postFirst = true});
}

void YormComms::SendRequestToLocalService(KivClient& client, uint16_t port, uint16_t progId,
                                          uint16_t procId, const void* reqBuf, int reqLen,
                                          CopyCallbackFunc respCopyCb, void* respCopyCbArg,
                                          CallbackFunc cb, void* cbArg, YormRequestWA* wa) {
  if (!Enter(wa, client, nullptr, cb, cbArg)) return;
  // The status reader returns 0 for any reply, so an error inside the reply does not become the
  // callback's result. The caller finds it in the bytes that respCopyCb is given.
  const Exchange exchange = Exchange::Raw(reqBuf, reqLen, respCopyCb, respCopyCbArg,
                                          [](uint16_t, uint16_t, int, uint8_t*) { return 0; });
  wa->Start(GetYormCpuQid(0), SendToLocalService(*wa, port, progId, procId, exchange), cb, cbArg,
            {.postFirst = true});
}

// A procedure missing from this list counts as no update, and a request in bytes for it is then
// sent as one that need not go to the master.
bool YormComms::FileServerIsUpdateOp(uint16_t procId) {
  constexpr uint16_t kUpdates[] = {MkdirProc,
                                   UnlinkProc,
                                   RenameProc,
                                   S3BucketRenameProc,
                                   S3BucketDeleteFinishProc,
                                   CreatorContainerMapProc,
                                   CreatorContainerRevMapProc};
  return std::ranges::count(kUpdates, procId) != 0;
}

bool YormComms::DBServerIsUpdateOp(uint16_t procId) {
  constexpr uint16_t kOLTRefreshStatsProc = 124;
  return procId == kOLTRefreshStatsProc;
}

// Procedure numbers have a meaning within their program alone, so both must match. MkdirProc sent
// to the DB server is no update, and neither is anything sent to a third program.
bool YormComms::IsUpdateOp(uint16_t progId, uint16_t procId) {
  return (progId == FileServerProgramId && FileServerIsUpdateOp(procId)) ||
         (progId == DBServerProgramId && DBServerIsUpdateOp(procId));
}

int YormComms::GetStatus(uint16_t progId, uint16_t procId, int respBufLen, uint8_t* respBuf) {
  // The name stays null for any other program, and StatusOfBytes is still called with it.
  const char* service = progId == FileServerProgramId ? "FileServer"
                        : progId == DBServerProgramId ? "DBServer"
                                                      : nullptr;
  return StatusOfBytes(service, progId, procId, respBufLen, respBuf);
}

// This and DBServerStatus fix the program, for callers that know which server has answered.
int YormComms::FileServerStatus(uint16_t procId, int respBufLen, uint8_t* respBuf) {
  return GetStatus(FileServerProgramId, procId, respBufLen, respBuf);
}

int YormComms::DBServerStatus(uint16_t procId, int respBufLen, uint8_t* respBuf) {
  return GetStatus(DBServerProgramId, procId, respBufLen, respBuf);
}

}  // namespace kivo::fs
