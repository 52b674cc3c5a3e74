// What the client does about the answers of file servers. What they mean stands in rpc_reply.cc.

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/rpc_reply.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/reply.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

// What a log line is about: the server, the procedure and the file.
struct Names {
  explicit Names(const RpcTry& sent)
      : peer(sent.binding->GetPeerSockAddr()), fid(sent.fid.Text()) {}
  // Held as strings, so that the c_str() pointers passed to the log stay valid as long as the
  // Names object does.
  const std::string peer;
  const std::string fid;
};

void LogReply(const RpcTry& sent, int status) {
  // Asked first because this runs for every answer, and Names builds two strings.
  if (!trace::Enabled(Module::Client, TraceLevel::Debug)) return;
  const char* what = status == 0        ? "Successfully received response"
                     : status == ESRCH  ? "Received NoMasterForContainer err response"
                     : status == ENODEV ? "Received ContainerNotOnNode err reponse"
                     : status == ESTALE ? "Received ESTALE err response"
                                        : nullptr;
  const Names names(sent);
  if (what) {
    KTRACE(Client, Debug, "%s from %s to rpc %d.%d fid %s", what, names.peer.c_str(), sent.progId,
           sent.procId, names.fid.c_str());
  } else {
    KTRACE(Client, Debug, "Received error response from %s to rpc %d.%d fid %s err %d",
           names.peer.c_str(), sent.progId, sent.procId, names.fid.c_str(), status);
  }
}

// Only the first of a series is worth a line of its own.
bool IsFirst(const RpcTry& sent, int numTries) { return numTries == 0 && !sent.forceSoftMount; }

// `unanswered` counts the requests since the server's last answer.
void LogFailure(const RpcTry& sent, int err, int numTries, uint32_t unanswered) {
  // Written for each try, whatever the series, and returns before the rule for first failures
  // below.
  if (err == ENOSYS && sent.progId == DBServerProgramId) {
    const Names names(sent);
    KTRACE(Client, Err,
           "rpc to %s failed with err %s(%d), %d.%d(UpdateAndGetProc) fid %s upd %d numtries %d",
           names.peer.c_str(), STRERROR(err), err, sent.progId, sent.procId, names.fid.c_str(),
           sent.isUpdate, numTries);
    return;
  }
  // An error line needs both the first try of a request that is not forced soft and the first
  // unanswered request of the server. If two requests fail at one server with counts 1 and 2, the
  // first gets an error line and the second a debug line.
  const bool first = IsFirst(sent, numTries) && unanswered == 1;
  if (!trace::Enabled(Module::Client, first ? TraceLevel::Err : TraceLevel::Debug)) return;
  const Names names(sent);
  if (first) {
    KTRACE(Client, Err, "rpc to %s failed with err %s(%d), %d.%d fid %s upd %d", names.peer.c_str(),
           STRERROR(err), err, sent.progId, sent.procId, names.fid.c_str(), sent.isUpdate);
  } else {
    KTRACE(Client, Debug, "Rpc to %s, %d.%d fid %s upd %d failed with err %d", names.peer.c_str(),
           sent.progId, sent.procId, names.fid.c_str(), sent.isUpdate, err);
  }
}

void LogReport(const RpcTry& sent, int report, int numTries, uint32_t unanswered) {
  const Names names(sent);
  // Any other result of the report fails the update and is logged each time. These two are logged
  // only at the start of a series. The count may also be 0 there, since a report can follow a
  // status, and a server that sent a status has answered.
  if (report != EAGAIN && report != ECONNRESET) {
    KTRACE(Client, Err, "rpc %d.%d, failing update on fid %s", sent.progId, sent.procId,
           names.fid.c_str());
  } else if (numTries == 0 && unanswered <= 1) {
    KTRACE(Client, Err, "rpc %d.%d%s fid: %s for server: %s, sleeping...", sent.progId, sent.procId,
           report == EAGAIN ? " (ReportNodeFailure) failed, EAGAIN for update on"
                            : " failed, DIVA not reachable",
           names.fid.c_str(), names.peer.c_str());
  }
}

}  // namespace

bool KivClient::isHardMount(bool forceSoftMount) const {
  // Closing makes every mount soft, which is what ends requests that would otherwise be tried for
  // ever.
  return !forceSoftMount && !closeInProgress && cidCache_->hardMount_;
}

bool KivClient::isHardMount(const RpcTry& sent) const {
  // forceHardMount wins over forceSoftMount and over the mount's own setting; only closing ends
  // it.
  return sent.forceHardMount ? !closeInProgress : isHardMount(sent.forceSoftMount);
}

// Keeps the count of unanswered requests, lets JudgeReply decide, and then makes the repairs that
// need no waiting. The count and the log come first, so they cover every reply, whatever the
// judgement.
Judgement KivClient::JudgeAndMend(const RpcTry& sent, int err, int status, int numTries,
                                  bool waits) {
  if (err == ENOSYS || err == kErrAuthenticateAgain) {  // the server lives
    // The count is left alone, for the server did respond. Passing 1 lets the first try of a
    // request have its error line.
    LogFailure(sent, err, numTries, 1);
  } else if (err != 0) {
    LogFailure(sent, err, numTries,
               cidCache_->CountUnanswered(sent.serverId, IsFirst(sent, numTries)));
  } else {
    // A single lost request is not announced. After three, the line says 3.
    if (const uint32_t unanswered = cidCache_->Answered(sent.serverId); unanswered > 1) {
      KTRACE(Client, Err, "%s answers again, after %u requests without an answer",
             sent.binding->GetPeerSockAddr().c_str(), unanswered);
    }
    LogReply(sent, status);
  }
  const Judgement judged = JudgeReply(sent, err, status, numTries, isHardMount(sent), waits);
  switch (judged.repair) {
    case Repair::kNone:
    // Left to HandleRpcReply, since the report has to be awaited and this function is no
    // coroutine.
    case Repair::kReportFailure:
      break;
    // Forgets all that is cached for the container, while the next two cases also pass the server
    // concerned and whether it was an update.
    case Repair::kDropContainer:
      cidCache_->RemoveEntryForCid(sent.fid.cid);
      break;
    case Repair::kNotOnServer:
      cidCache_->HandleEnodevForCid(sent.fid.cid, sent.isUpdate, sent.serverId);
      break;
    case Repair::kDropServer:
      cidCache_->RemoveServer(sent.fid.cid, sent.isUpdate, sent.serverId);
      break;
    case Repair::kOlderProcedure:
      UseOlderProcedure(sent.procId);
      break;
  }
  return judged;
}

// `judged` goes in with the tries so far and comes out replaced by the judgement on the report, so
// the caller must first save what it still needs of the old one.
Task<int> KivClient::ReportAndJudge(Op& op, const RpcTry& sent, int err, bool waits,
                                    Judgement* judged) {
  const int report =
      co_await cidCache_->ReportNodeFailure(op, sent.fid.cid, sent.binding, sent.serverId, waits);
  if (report != 0) {
    LogReport(sent, report, judged->numTries, cidCache_->Unanswered(sent.serverId));
  }
  *judged = JudgeReport(err, report, judged->numTries, isHardMount(sent), waits);
  co_return judged->err;
}

// `numTries` is read and written back, so the caller has to pass the same variable for all tries
// of a request.
Task<int> KivClient::HandleRpcReply(Op& op, const RpcTry& sent, int err, int status,
                                    int* numTries) {
  Judgement judged = JudgeAndMend(sent, err, status, *numTries, op.hasBlockingRules());
  // Worked out now because ReportAndJudge overwrites `judged`, and with it the repair.
  const bool serverFailed =
      judged.repair == Repair::kReportFailure || judged.repair == Repair::kDropServer;
  if (judged.repair == Repair::kReportFailure) {
    // The server may have answered with a status that calls for a report. JudgeReport takes only
    // one error, so the status takes its place.
    if (err == 0) err = status;
    (void)co_await ReportAndJudge(op, sent, err, op.hasBlockingRules(), &judged);
  }
  *numTries = judged.numTries;
  // After the first failure the container may already be served elsewhere, so the next try goes
  // out at once. From the second on the wait stays, or a container without a server would be asked
  // for in a tight loop.
  if (serverFailed && *numTries == 1 && cidCache_->MayHaveMoved(sent.serverId)) judged.delay = {};
  if (judged.delay.count() > 0) {
    KTRACE(Client, Info, "Backoff in function %s at %d numTries %d hardMount %d", "HandleRpcReply",
           __LINE__, judged.numTries, isHardMount(sent));
    (void)co_await Delay(op, judged.delay);
  }
  co_return judged.err;
}

// For a thread outside any coroutine: it blocks until the report and the wait are over.
int KivClient::HandleRpcReply(const RpcTry& sent, int err, int status, int* numTries) {
  Op op(*this);
  return op.Wait(HandleRpcReply(op, sent, err, status, numTries));
}

int KivClient::GetRespStatus(uint16_t progId, uint16_t procId,
                             const google::protobuf::MessageLite* resp) {
  // A missing response gives -1, which does not pass through PositiveCode. A response in which no
  // status can be found counts as EINVAL.
  if (!resp) return -1;
  return PositiveCode(StatusOf(ReplyReader::kClient, progId, procId, *resp).value_or(EINVAL));
}

namespace {

// The newer procedures, the switch that tells whether the servers know them, and their twins.
struct Twins {
  uint16_t newer;
  uint16_t older;
  // A pointer to a member, because the table is shared by all clients while each has its own
  // switches.
  std::atomic<bool> KivClient::* inUse;
};
// Twins that share a switch fall back together: a server that rejects MkdirSUProc also turns
// SetattrSUProc into SetattrProc.
constexpr Twins kTwins[] = {
    {FileReadMCProc, FileReadProc, &KivClient::useMCProc_},
    {FileWriteMCProc, FileWriteProc, &KivClient::useMCProc_},
    {MkdirSUProc, MkdirProc, &KivClient::useSUProc_},
    {SetattrSUProc, SetattrProc, &KivClient::useSUProc_},
};

}  // namespace

// A number that is not a newer procedure in the table comes back unchanged, so an older one may be
// passed too.
uint16_t KivClient::ProcedureInUse(uint16_t procedure) const {
  for (const Twins& twins : kTwins) {
    if (twins.newer == procedure && !(this->*twins.inUse)) return twins.older;
  }
  return procedure;
}

void KivClient::UseOlderProcedure(uint16_t procedure) {
  for (const Twins& twins : kTwins) {
    // Setting it again does no harm, so several requests may be rejected at the same time. An
    // older number matches no entry and changes nothing.
    if (twins.newer == procedure) this->*twins.inUse = false;
  }
}

void KivClient::CheckIfNewRpcsEnabled() {
  constexpr int kCallsWithOlder = 8192;
  // Counts only while the older procedures are in use. Calls 1 to 8192 return here and call 8193
  // turns the newer ones on again. Only the switch for reads and writes is tried anew, not
  // useSUProc_.
  if (useMCProc_ || ++numOldRWProc_ <= kCallsWithOlder) return;
  // Reset before the switch goes on, so that another rejection is followed by a full count.
  numOldRWProc_ = 0;
  useMCProc_ = true;
}

// Sends to the one server of `binding`, without looking for another or mending the location cache.
// `resp` must not be null: GetRespStatus would give -1, and a call that went through would count
// as failed.
int KivClient::MakeRpcBindingCall(RpcBinding* binding, uint16_t procId, uint16_t progId,
                                  const google::protobuf::MessageLite* req,
                                  google::protobuf::MessageLite* resp, const char* name) {
  KTRACE(Client, Debug, "Rpc: %s to Server: %s", name ? name : "(nil)",
         binding->GetPeerSockAddr().c_str());
  constexpr int kTries = 3;
  for (int numTries = 1;; ++numTries) {
    int err = RpcThr::SendRequest(binding, progId, procId, req, resp);
    // The status is read only if the transport succeeded; otherwise the response may hold nothing
    // of this try.
    if (err == 0) err = GetRespStatus(progId, procId, resp);
    if (err == 0) return 0;
    const bool again = err == EAGAIN || err == kErrServerRetry || err == kErrAuthenticateAgain;
    // Waits follow the first and second try only. The third failure, or an error that another try
    // cannot help, is returned as it is.
    if (!again || numTries == kTries) {
      KTRACE(Client, Err, "failed response from %s for rpc %d.%d err %d numTries %d",
             binding->GetPeerSockAddr().c_str(), progId, procId, err, numTries);
      return err;
    }
    GatewayBackoff(numTries, &closeInProgress);
  }
}

}  // namespace kivo::fs
