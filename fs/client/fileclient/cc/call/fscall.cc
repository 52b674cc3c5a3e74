#include "fs/client/fileclient/cc/call/fscall.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/rpc_reply.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/frame.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

bool Profiled() { return trace::Enabled(Module::ProfileRpc, TraceLevel::Debug); }

// Logs how long tries take, when somebody wants to know. The time includes the wait before the next
// try.
class Timing {
 public:
  Timing() : start_(slowOpsTraceThreshold > 0 || Profiled() ? NowMillis() : 0) {}

  void Log(const FsCall& call, const FsDescribe& describe, const RpcBinding& binding,
           int err) const {
    if (start_ == 0) return;
    const auto millis = static_cast<long>(NowMillis() - start_);
    const int threshold = slowOpsTraceThreshold;
    const bool slow = threshold > 0 && millis >= threshold;
    if (!slow && !Profiled()) return;
    const std::string what = describe();
    const std::string peer = binding.GetPeerSockAddr();
    if (slow) {
      KTRACE(Client, Err, "%s", what.c_str());
      KTRACE(Client, Err, "%s to fileserver %s took %ld ms error %d", call.name, peer.c_str(),
             millis, err);
    }
    KTRACE(ProfileRpc, Debug, "Profile: %s", what.c_str());
    KTRACE(ProfileRpc, Debug, "Profile: %s to fileserver %s took %ld ms error %d", call.name,
           peer.c_str(), millis, err);
  }

 private:
  const uint64_t start_;
};

void LogNoServer(CidCache& cache, const FsCall& call, const FsDescribe& describe) {
  const TraceLevel level = call.forceSoftMount ? TraceLevel::Debug : TraceLevel::Err;
  if (trace::Enabled(Module::Client, level)) {
    trace::Write(Module::Client, level, __FILE__, __LINE__, "%s", describe().c_str());
    trace::Write(Module::Client, level, __FILE__, __LINE__, "%s GetBinding failed for cid %u",
                 call.name, call.fid.cid);
  }
  if (!call.forceSoftMount) cache.DumpCidInfo(call.fid.cid);
}

FsReply SendCounted(const FsSend& send, const FsTry& attempt) {
  ClientStatsRpcStart(FileServerProgramId, attempt.procedure);
  FsReply reply = send(attempt);
  reply.status = PositiveCode(reply.status);
  ClientStatsRpcEnd(FileServerProgramId, attempt.procedure);
  return reply;
}

}  // namespace

int RunFsCall(KivClient& client, const FsCall& call, const FsSend& send,
              const FsDescribe& describe) {
  CidCache& cache = *client.cidCache_;
  RpcTry sent{.progId = FileServerProgramId,
              .fid = call.fid,
              .isUpdate = call.isUpdate,
              .forceSoftMount = call.forceSoftMount,
              .needsNewer = call.needsNewer};
  int numTries = 0;
  while (true) {
    int err = cache.GetBinding(call.fid.cid, call.isUpdate, &sent.binding, &sent.serverId,
                               call.forceSoftMount);
    if (err != 0) {
      LogNoServer(cache, call, describe);
      return err;
    }
    sent.procId = call.needsNewer ? call.procedure : client.ProcedureInUse(call.procedure);
    const Timing timing;

    // A server that is down is not asked. A request that may give up soon tries it once, and no
    // other.
    const bool alive = cache.IsServerAlive(sent.serverId);
    if (!alive && call.forceSoftMount) numTries = MaxTries(false);
    FsReply reply{.err = EAGAIN};
    if (alive || call.forceSoftMount) {
      KTRACE(Client, Debug, "%s", describe().c_str());
      KTRACE(Client, Debug, "%s to fileserver %s", call.name,
             sent.binding->GetPeerSockAddr().c_str());
      reply = SendCounted(send, {sent.binding, sent.procId, numTries});
      if (reply.isTooBig) return reply.err;
    } else if (numTries == MaxTries(client.isHardMount()) - 1) {
      cache.DumpCidInfo(call.fid.cid);
    }

    err = client.HandleRpcReply(sent, reply.err, reply.status, &numTries);
    timing.Log(call, describe, *sent.binding, err);
    if (reply.last) return reply.err != 0 ? reply.err : reply.status;
    if (!TriesAgain(err, numTries, client.isHardMount(call.forceSoftMount))) return err;
  }
}

std::string DescribeFsCall(const FsCall& call) {
  return std::string(call.name) + " fid " + call.fid.Text();
}

bool IsTooBig(const google::protobuf::MessageLite& request) {
  constexpr size_t kEncryption = 1024;  // more than it adds
  return request.ByteSizeLong() + kEncryption > FramePrefix::kMaxMessage;
}

int AddCallersCredentials(KivClient& client, CredentialsMsg* creds) {
  return client.AddCredentials(creds);
}

}  // namespace kivo::fs
