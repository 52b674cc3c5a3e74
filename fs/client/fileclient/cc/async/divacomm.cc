/*
 * Sends requests to DIVA with a callback, and reads the status out of replies. Both forms of
 * SendRequestToDiva pack their request and reply into an Exchange and meet in StartRequest, which
 * chooses the policy and the queue and runs AskDiva. A container assignment instead lives in an
 * Assignment on the heap: Run sends it and feeds the reply to the container cache, then Done calls
 * the caller back and frees it. The status functions start nothing and work on a reply already in
 * hand.
 */
#include "fs/client/fileclient/cc/async/divacomm.h"

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/net/ipaddr.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {
namespace {

// The exchange is taken by value on purpose: StartRequest is handed a temporary, which is gone
// while this task still waits for its reply.
Task<int> AskDiva(Op& op, DivaPolicy policy, Exchange exchange) {
  (void)co_await GoHome(op);
  co_return co_await op.client().cidCache_->divas().Call(op, policy, exchange);
}

void StartRequest(CidCache& cache, uint16_t progId, uint16_t procId, const Exchange& exchange,
                  CallbackFunc cb, void* cbArg, Op* wa) {
  if (!Enter(wa, cache.client(), nullptr, cb, cbArg)) return;
  const DivaPolicy policy = CallbackDivaPolicy(progId, procId, "RPC");
  // The same policy steers the call and picks the queue, so requests that need the master run on
  // the master's queue.
  wa->Start(DivaQueue(policy.needsMaster), AskDiva(*wa, policy, exchange), cb, cbArg);
}

// Lives until the caller's callback has returned.
struct Assignment {
  // Any failure returns before the cache, respPtr or respLen is touched, so the caller may look at
  // the two only after an error of 0.
  Task<int> Run(Op& op) {
    if (int err = op.AddCredentials(request.mutable_creds())) co_return err;
    CidCache& cache = *op.client().cidCache_;
    const DivaPolicy policy =
        CallbackDivaPolicy(DivaProgramId, diva::ContainerAssignProc, "ContainerAssign");
    diva::ContainerAssignResponse response;
    if (int err = co_await cache.divas().Call(op, policy, request, &response)) co_return err;
    // Done before the callback, so the caller finds the assigned containers in the cache by then.
    for (const diva::ContainerInfo& info : response.containers()) {
      cache.AddContainerInfo(info.containerid(), info, "ContainerAssignDone");
    }
    if (respPtr && respLen) {
      // Kept in a member, not a local, because the caller gets a pointer into it that has to
      // outlive this task. Both pointers must be given for the bytes to be made at all.
      bytes = response.SerializePartialAsString();
      *respPtr = reinterpret_cast<uint8_t*>(bytes.data());
      *respLen = static_cast<int>(bytes.size());
    }
    co_return 0;
  }
  static void Done(void* arg, int err) {
    // Takes back ownership from SendContainerAssignReq. The object, and with it the reply's bytes,
    // goes when this returns, that is after the callback; it must therefore run just once.
    const std::unique_ptr<Assignment> self(static_cast<Assignment*>(arg));
    self->cb(self->cbArg, err);
  }

  // These four are filled by position in SendContainerAssignReq, so their order matters.
  uint8_t** respPtr;
  int* respLen;
  CallbackFunc cb;
  void* cbArg;
  diva::ContainerAssignRequest request = {};
  std::string bytes = {};
};

}  // namespace

void DivaCommManager::SendRequestToDiva(CidCache& cidcache, uint16_t progId, uint16_t procId,
                                        const google::protobuf::MessageLite* req,
                                        google::protobuf::MessageLite* resp, GetStatusFn getStatus,
                                        CallbackFunc cb, void* cbArg, DivaSendRequestWA* wa) {
  StartRequest(cidcache, progId, procId, {req, resp, getStatus}, cb, cbArg, wa);
}

void DivaCommManager::SendRequestToDiva(CidCache& cidcache, uint16_t progId, uint16_t procId,
                                        const void* reqBuf, int reqLen, CopyCallbackFunc respCopyCb,
                                        void* respCopyCbArg, CallbackFunc cb, void* cbArg,
                                        DivaSendRequestWA* wa) {
  // A reply in bytes has no caller's function to judge it, so GetStatus below, which picks the
  // service by program id, is passed along.
  StartRequest(cidcache, progId, procId,
               Exchange::Raw(reqBuf, reqLen, respCopyCb, respCopyCbArg, &GetStatus), cb, cbArg, wa);
}

void DivaCommManager::AsyncBackOff(long millis, CallbackFunc cb, void* cbArg, int err,
                                   GlobalDispatchWA* gdWa) {
  // A negative delay counts as none: -5 becomes 0.
  GlobalDispatch::AddTimed(std::max(millis, 0L), cb, cbArg, err, gdWa);
}

void DivaCommManager::SendContainerAssignReq(KivClient& client, uint32_t volId,
                                             bool fetchMetaContainers, const IpAddr* clientIp,
                                             uint32_t port, uint8_t** respPtr, int* respLen,
                                             CallbackFunc cb, void* cbArg, ContainerAssignWA* wa) {
  if (!Enter(wa, client, nullptr, cb, cbArg)) return;
  // Made only after Enter has agreed, since from here on Done alone frees it.
  auto* assignment = new Assignment{respPtr, respLen, cb, cbArg};
  diva::ContainerAssignRequest& request = assignment->request;
  request.set_volumeid(volId);
  request.set_needmetacontainers(fetchMetaContainers);
  request.set_ipv6support(true);
  IPAddress* address = request.mutable_client();
  // The port goes only with an address the caller gave; the host's own first address is sent with
  // port 0. If there is neither, the request still carries an address message, left empty.
  if (clientIp && clientIp->has_address()) {
    SocketAddr(*clientIp, port).toIPAddress(address);
  } else if (const std::vector<IpAddr> ips = RpcThr::GetLocalIpAddresses(); !ips.empty()) {
    SocketAddr(ips.front(), 0).toIPAddress(address);
  }
  // Done is the callback here, and the caller's own is called from within it.
  wa->Start(DivaQueue(/*needsMaster=*/true), assignment->Run(*wa), &Assignment::Done, assignment,
            {.endOnExecutor = true});
}

int DivaCommManager::GetStatus(uint16_t progId, uint16_t procId, int respBufLen, uint8_t* respBuf) {
  // A program other than these three leaves the name null, and StatusOfBytes settles what that
  // comes to.
  const char* service = progId == DivaProgramId           ? "DivaServer"
                        : progId == DivaS3ServerProgramId ? "DivaS3Server"
                        : progId == PolicyServerProgramId ? "PolicyServer"
                                                          : nullptr;
  return StatusOfBytes(service, progId, procId, respBufLen, respBuf);
}

int DivaCommManager::DivaServerStatus(uint16_t procId, int respBufLen, uint8_t* respBuf) {
  return GetStatus(DivaProgramId, procId, respBufLen, respBuf);
}

int DivaCommManager::DivaS3ServerStatus(uint16_t procId, int respBufLen, uint8_t* respBuf) {
  return GetStatus(DivaS3ServerProgramId, procId, respBufLen, respBuf);
}

int DivaCommManager::PolicyServerStatus(uint16_t procId, int respBufLen, uint8_t* respBuf) {
  return GetStatus(PolicyServerProgramId, procId, respBufLen, respBuf);
}

// The reply's type is fixed in the function, so this and the two below each suit the replies of
// one procedure only.
int DivaCommManager::GetContainerAssignProcStatus(google::protobuf::MessageLite* resp) {
  return StatusOf<diva::ContainerAssignResponse>(resp);
}

int DivaCommManager::GetClusterInfoProcStatus(google::protobuf::MessageLite* resp) {
  return StatusOf<diva::ClusterInfoResponse>(resp);
}

int DivaCommManager::GetVolumeLookupProcStatus(google::protobuf::MessageLite* resp) {
  return StatusOf<diva::VolumeLookupResponse>(resp);
}

}  // namespace kivo::fs
