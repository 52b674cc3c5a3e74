#include "fs/client/fileclient/cc/call/fscall.h"

#include <algorithm>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/rpc_reply.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"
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

// A server may answer a request with "not here" or "later" for as long as somebody asks.
void LogRefusal(CidCache& cache, const RpcTry& sent, const FsDescribe& describe, int status,
                uint64_t* since) {
  constexpr uint64_t kMillis = 10'000;
  const uint64_t now = NowMillis();
  if (*since == 0) *since = now;
  if (now - *since < kMillis || !cache.MayTellOfRefusal(sent.serverId)) return;
  KTRACE(Client, Err, "%s is tried again and again, %s says %s(%d)", describe().c_str(),
         sent.binding->GetPeerSockAddr().c_str(), STRERROR(status), status);
}

// What becomes of a change that goes out again because its reply was lost.
enum class Effect : uint8_t {
  kSame,   // a repeat does no harm
  kGone,   // refused, for it is gone: that was wanted, so 0
  kAsk,    // refused, for it is done: FsCall::isOurs tells by whom
  kAgain,  // would be done twice: not sent again after a try that may have been carried out
};
struct Repeat {
  bool Refuses(int status) const { return status == refusal || (other != 0 && status == other); }

  uint16_t program;
  uint16_t procedure;
  Effect effect = Effect::kSame;
  int refusal = 0;
  int other = 0;
};

// What is not listed is kSame. New files and snapshots are, too: their makers know them by a stamp.
// So are these, of which nothing tells whose work a repeat meets: directories, symbolic links and
// tables made by name; splits and merges of tablets; puts that have a version id made (a repeat
// makes another one); joining a group (it makes another member).
constexpr Repeat kRepeats[] = {
    {FileServerProgramId, UnlinkProc, Effect::kGone, ENOENT},
    {FileServerProgramId, RmdirProc, Effect::kGone, ENOENT},
    {FileServerProgramId, VolUnmountProc, Effect::kGone, ENOENT},
    {FileServerProgramId, VolLinkRemoveProc, Effect::kGone, ENOENT},
    {FileServerProgramId, RemoveXAttrProc, Effect::kGone, ENOENT, ENODATA},
    {FileServerProgramId, DeleteDanglingProc, Effect::kGone, ESTALE},
    {FileServerProgramId, RenameProc, Effect::kAsk, ENOENT, ESTALE},
    {FileServerProgramId, HardLinkProc, Effect::kAsk, EEXIST},
    {FileServerProgramId, DirConnectProc, Effect::kAsk, EEXIST},
    {FileServerProgramId, VolMountProc, Effect::kAsk, EEXIST, EBUSY},
    {FileServerProgramId, VolLinkAddProc, Effect::kAsk, EEXIST},
    {FileServerProgramId, CreateKvstoreProc, Effect::kAsk, EEXIST},
    {FileServerProgramId, S3BucketCreateFinishProc, Effect::kAsk, EEXIST},

    {DBServerProgramId, ColumnFamilyCreateProc, Effect::kAsk, EEXIST},
    {DBServerProgramId, ColumnFamilyModifyProc, Effect::kAsk, ENOENT},  // the old name
    {DBServerProgramId, ColumnFamilyDeleteProc, Effect::kGone, ENOENT},
    {DBServerProgramId, TableReplicaAddProc, Effect::kAsk, EEXIST},
    {DBServerProgramId, TableReplicaAddWithCopyProc, Effect::kAsk, EEXIST},
    {DBServerProgramId, TableReplicaEditProc, Effect::kAsk, ENOENT},  // the old place
    {DBServerProgramId, TableReplicaRemoveProc, Effect::kGone, ENOENT},
    {DBServerProgramId, TableUpstreamAddProc, Effect::kAsk, EEXIST},
    {DBServerProgramId, TableUpstreamRemoveProc, Effect::kGone, ENOENT},
    {DBServerProgramId, IncrementProc, Effect::kAgain},
    {DBServerProgramId, AppendProc, Effect::kAgain},
    {DBServerProgramId, CheckAndPutProc, Effect::kAgain},
    {DBServerProgramId, UpdateAndGetProc, Effect::kAgain},
    {DBServerProgramId, JsonUpdateAndGetProc, Effect::kAgain},
};

Repeat RepeatOf(const FsCall& call) {
  if (call.wasOpen) return {};
  const auto found = std::ranges::find_if(kRepeats, [&](const Repeat& repeat) {
    return repeat.program == call.program && repeat.procedure == call.procedure;
  });
  return found == std::end(kRepeats) ? Repeat{} : *found;
}

// The result of a call that a server refuses with `status`, after a try without an answer.
Task<int> JudgeRefusal(Op& op, const FsCall& call, int status) {
  const Repeat repeat = RepeatOf(call);
  if (!repeat.Refuses(status)) return Task<int>::Ready(status);
  if (repeat.effect == Effect::kGone) return Task<int>::Ready(0);
  return call.isOurs ? (*call.isOurs)(op, status) : Task<int>::Ready(status);
}

}  // namespace

bool MayHaveBeenCarriedOut(int err) {
  // One that is not there at all never got it.
  return err != 0 && err != ECONNREFUSED && !KivoTicketErr(err) && err != kErrAuthenticateAgain &&
         err != ENOSYS;
}

Task<int> RunFsCall(Op& op, FsCall call, FsSend send, FsDescribe describe) {
  KivClient& client = op.client();
  CidCache& cache = *client.cidCache_;
  RpcTry sent{.progId = call.program,
              .fid = call.fid,
              .isUpdate = call.isUpdate,
              .forceSoftMount = call.forceSoftMount,
              .needsNewer = call.needsNewer,
              .forceHardMount = call.forceHardMount,
              .mayHaveMoved = true};
  const bool hasTwins = call.program == FileServerProgramId && !call.needsNewer;
  const auto turnsToAnyCopy = [&] {
    return call.anyCopyIfReadOnly && cache.IsSnapOrMirror(call.fid.cid) &&
           std::exchange(sent.isUpdate, false);
  };
  int numTries = 0;
  bool hasNewLeave = false;
  bool isOpen = false;  // a try has no answer, and may have been carried out
  uint64_t refusedSince = 0;
  while (true) {
    int err = 0;
    if (op.IsStopped()) co_return ECANCELED;
    // Once the server of a certain place has failed, another one has that place.
    if (call.serverIndex == -1 || !sent.binding) {
      err = co_await cache.GetBinding(op, call.fid.cid, sent.isUpdate || call.readsFromMaster,
                                      &sent.binding, &sent.serverId, call.forceSoftMount,
                                      call.serverIndex);
    }
    if (err == ECANCELED) co_return err;
    if (err != 0) {
      if (turnsToAnyCopy()) continue;
      if (call.foundNoServer) {
        *call.foundNoServer = true;
      } else {
        LogNoServer(cache, call, describe);
      }
      co_return err;
    }
    sent.procId = hasTwins ? client.ProcedureInUse(call.procedure) : call.procedure;
    const Timing timing;

    // A server that is down is not asked. A thread that may give up soon tries it once, and no
    // other.
    const bool alive = cache.IsServerAlive(sent.serverId);
    if (!alive && call.forceSoftMount && !op.hasBlockingRules() && call.errIfDown)
      co_return call.errIfDown;
    const bool lastChance =
        !alive && call.forceSoftMount && (op.hasBlockingRules() || call.triesDownServer);
    if (lastChance) numTries = MaxTries(false);
    FsReply reply{.err = EAGAIN};
    if (alive || lastChance) {
      KTRACE(Client, Debug, "%s", describe().c_str());
      KTRACE(Client, Debug, "%s to fileserver %s", call.name,
             sent.binding->GetPeerSockAddr().c_str());
      const FsTry attempt{sent.binding, sent.procId, numTries};
      ClientStatsRpcStart(call.program, sent.procId);
      reply = co_await send(op, attempt);
      ClientStatsRpcEnd(call.program, sent.procId);
      if (reply.err == ECANCELED) co_return reply.err;  // no server is to blame
      reply.status = PositiveCode(reply.status);
      if (reply.isTooBig) co_return reply.err;
      if (!reply.neverSent && MayHaveBeenCarriedOut(reply.err)) {
        isOpen = true;
        if (call.wasOpen) *call.wasOpen = true;
        reply.last |= RepeatOf(call).effect == Effect::kAgain;
      }
      if (reply.isRepeated) continue;
      // The cluster's leave to act for the user has expired: the server has done nothing.
      if (reply.err == 0 && reply.status == ETIME && !std::exchange(hasNewLeave, true)) {
        const bool isWorthATry = co_await op.RenewLeave(client.isHardMount(sent));
        if (isWorthATry) continue;
      }
    } else if (numTries == MaxTries(client.isHardMount()) - 1) {
      cache.DumpCidInfo(call.fid.cid);
    }

    if (reply.err != 0 || reply.status != 0) turnsToAnyCopy();
    err = co_await client.HandleRpcReply(op, sent, reply.err, reply.status, &numTries);
    if (reply.status == ESTALE) sent.mayHaveMoved = false;
    if (call.program == FileServerProgramId) timing.Log(call, describe, *sent.binding, err);
    if (reply.isUncounted && numTries == 1) numTries = 0;
    if (reply.last) co_return reply.err != 0 ? reply.err : reply.status;
    // So says the location service when it is told of a server that has failed.
    if (err == ETIME && !std::exchange(hasNewLeave, true)) {
      const bool isWorthATry = co_await op.RenewLeave(client.isHardMount(sent));
      if (isWorthATry) {
        numTries = 0;
        continue;
      }
    }
    if (TriesAgain(err, numTries, client.isHardMount(sent))) {
      if (reply.err == 0 && reply.status != 0) {
        LogRefusal(cache, sent, describe, reply.status, &refusedSince);
      }
      continue;
    }
    // Only what a server says of the change itself can mean that it is done.
    const bool isRefusal = err != 0 && reply.err == 0 && reply.status == err;
    if (!isOpen || !isRefusal) co_return err;
    co_return co_await JudgeRefusal(op, call, err);
  }
}

Task<int> RunFsExchange(Op& op, FsCall call, Exchange exchange, FsDescribe describe) {
  if (int err = BeginExchange(op, exchange)) co_return err;
  const auto send = [&](Op& sender, const FsTry& attempt) -> Task<FsReply> {
    if (call.timesSent) ++*call.timesSent;
    FsReply reply;
    exchange.neverSent = &reply.neverSent;
    reply.err = co_await SendOnce(sender, attempt.binding, call.program, attempt.procedure,
                                  exchange, &reply.status);
    reply.isTooBig = reply.err == E2BIG && (!exchange.request || IsTooBig(*exchange.request));
    co_return reply;
  };
  const auto tell = [&] { return describe ? describe() : DescribeFsCall(call); };
  co_return co_await RunFsCall(op, call, &send, &tell);
}

std::string DescribeFsCall(const FsCall& call) {
  return std::string(call.name) + " fid " + call.fid.Text();
}

bool IsTooBig(const google::protobuf::MessageLite& request) {
  constexpr size_t kEncryption = 1024;  // more than it adds
  return request.ByteSizeLong() + kEncryption > FramePrefix::kMaxMessage;
}

}  // namespace kivo::fs
