// The loop in which DIVAs are asked.
#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/rpc_reply.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

enum class Answer {
  kFinal,
  kNone,       // the DIVA could not be asked
  kNotMaster,  // only the master can answer
  kNotReady,   // the DIVA is starting
  kLater,      // another DIVA may be able to answer
  kAgain,      // the same will be able soon
};

Answer Judge(const DivaPolicy& policy, int err, int status) {
  if (KivoTicketErr(err) || (err == ENOSYS && policy.mayBeUnknown)) return Answer::kFinal;
  if (err != 0) return Answer::kNone;
  switch (status) {
    case EROFS:
      return Answer::kNotMaster;
    case ESRCH:
      return Answer::kNotReady;
    case kErrServerRetry:
      return policy.retryLater ? Answer::kLater : Answer::kFinal;
    case EAGAIN:
    case ENOENT:
      return policy.retryAgain ? Answer::kAgain : Answer::kFinal;
  }
  return Answer::kFinal;
}

void Log(const DivaPolicy& policy, Answer answer, const RpcBinding* diva, int err, int status) {
  const bool isFailure = err != 0 ? !(err == ENOSYS && policy.mayBeUnknown)
                                  : status != 0 && answer == Answer::kFinal && !policy.callerJudges;
  const TraceLevel level = isFailure && !policy.quiet ? TraceLevel::Err : TraceLevel::Debug;
  if (!trace::Enabled(Module::Cidcache, level)) return;
  const std::string peer = diva ? diva->GetPeerSockAddr() : "";
  if (KivoTicketErr(err)) {
    trace::Write(Module::Cidcache, level, __FILE__, __LINE__,
                 "%s failed since there is %s to reach DIVA. Use kivologin to obtain a ticket and "
                 "retry",
                 policy.name, KivoTicketErrStr(err));
  } else if (err != 0) {
    trace::Write(Module::Cidcache, level, __FILE__, __LINE__,
                 "%s to DIVA %s failed with RPC error %s(%d)", policy.name, peer.c_str(),
                 STRERROR(err), err);
  } else {
    trace::Write(Module::Cidcache, level, __FILE__, __LINE__, "%s to DIVA %s returned %s(%d)",
                 policy.name, peer.c_str(), STRERROR(status), status);
  }
}

}  // namespace

bool NeedsMasterDiva(uint16_t program, uint16_t procedure) {
  constexpr uint16_t kForMaster[] = {
      diva::ContainerAssignProc,    diva::ContainerOnFileServerFailProc,
      diva::VolumeLookupProc,       diva::SnapshotRemoveProc,
      diva::FileServerRegisterProc, diva::FileServerHeartbeatProc,
      diva::ClusterInfoProc,        diva::DIVAConfigProc,
      diva::ClusterGroupListProc,
  };
  return program == DivaProgramId && std::ranges::count(kForMaster, procedure) != 0;
}

DivaPolicy PlainDivaPolicy(uint16_t program, uint16_t procedure, bool needsMaster) {
  return {.procedure = procedure,
          .name = "DIVA request",
          .program = program,
          .needsMaster = needsMaster,
          .callerJudges = true,
          .retryAgain = true,
          .maxNotReady = 4,
          .endsWithEagain = true};
}

DivaPolicy CallbackDivaPolicy(uint16_t program, uint16_t procedure, const char* name) {
  return {.procedure = procedure,
          .name = name,
          .program = program,
          .needsMaster = NeedsMasterDiva(program, procedure),
          .allMayLackIt = true,
          .needsDiva = true,
          .callerJudges = true,
          .maxNotReady = 4,
          .endsWithEagain = true};
}

int DivaAccess::Call(const DivaPolicy& policy, const google::protobuf::MessageLite& request,
                     google::protobuf::MessageLite* response, GetStatusFn getStatus) {
  Op op;
  return op.Wait(Call(op, policy, {&request, response, getStatus}));
}

Task<int> DivaAccess::Call(Op& op, DivaPolicy policy, Exchange exchange) {
  const auto isHardMount = [&] { return client_.hardMount && !policy.givesUp; };
  bool needsMaster = policy.needsMaster;
  bool allDivasChecked = false;
  int numTries = 0;
  int numNotReady = 0;
  while (true) {
    RpcBinding* diva;
    int status;
    const int err = co_await SendReqToDIVA(op, policy.program, policy.procedure, exchange,
                                           needsMaster, &diva, &status);
    const Answer answer = Judge(policy, err, status);
    Log(policy, answer, diva, err, status);

    if (!diva && policy.needsDiva) co_return err;

    int seconds = 0;
    switch (answer) {
      case Answer::kFinal:
        co_return err != 0 || policy.callerJudges ? err : status;
      case Answer::kNone:
        allDivasChecked = co_await MoveToNextDiva(op, diva, &numTries, needsMaster);
        if (err == ENOSYS && allDivasChecked && policy.allMayLackIt) co_return err;
        if (isHardMount() || !policy.hurries) {
          seconds = DivaFastBackoffSecs(allDivasChecked, numTries, isHardMount());
        }
        break;
      case Answer::kNotMaster:
        needsMaster = true;
        allDivasChecked =
            co_await MoveToNextDiva(op, diva, &numTries, needsMaster, /*invalidate=*/false);
        break;
      case Answer::kNotReady:
        if (ClientSettings().hardMount) client_.hardMount = true;
        ++numNotReady;
        if (!needsMaster) {
          allDivasChecked = co_await MoveToNextDiva(op, diva, &numTries, needsMaster);
          break;
        }
        numTries = std::min<int>(numTries + 1, policy.maxNotReadySecs);
        seconds = DivaFastBackoffSecs(allDivasChecked || !policy.hurries, numTries, isHardMount());
        break;
      case Answer::kLater:
        allDivasChecked = co_await MoveToNextDiva(op, diva, &numTries, needsMaster);
        break;
      case Answer::kAgain:
        seconds = DivaBackoffSecs(++numTries, isHardMount());
        break;
    }

    // Such a client has nowhere to move to, and has not waited for it.
    if (client_.isKvStoreClient) seconds = DivaBackoffSecs(numTries, isHardMount());

    const int last = err != 0 ? err : status;
    if (client_.closing) co_return last;
    const bool goesOn = policy.awaitsStart && answer == Answer::kNotReady;
    if (!isHardMount() && !goesOn) {
      if (allDivasChecked) co_return policy.endsWithEagain&& last != EROFS ? EAGAIN : last;
      if (policy.maxNotReady != 0 && numNotReady >= policy.maxNotReady) co_return last;
    }
    if (seconds > 0) {
      KTRACE(Cidcache, Info, "Backoff in function %s at %d numTries %d hardMount %d", policy.name,
             __LINE__, numTries, isHardMount());
      (void)co_await Delay(op, std::chrono::seconds(seconds), &client_.closing);
    }
    if (policy.triesOnce && !isHardMount()) co_return last;
  }
}

int DivaAccess::SendReqToDIVAWithErrorHandling(uint16_t program, uint16_t procedure,
                                               const google::protobuf::MessageLite& request,
                                               google::protobuf::MessageLite* response,
                                               bool needsMaster, GetStatusFn getStatus) {
  return Call(PlainDivaPolicy(program, procedure, needsMaster), request, response, getStatus);
}

int DivaAccess::MakeDIVARpcCall(uint16_t procedure, const google::protobuf::MessageLite& request,
                                google::protobuf::MessageLite* response, GetStatusFn getStatus) {
  const DivaPolicy policy{.procedure = procedure,
                          .name = "DIVA request",
                          .needsMaster = NeedsMasterDiva(DivaProgramId, procedure),
                          .mayBeUnknown = true,
                          .maxNotReadySecs = 9,
                          .triesOnce = true};
  return Call(policy, request, response, getStatus);
}

}  // namespace kivo::fs
