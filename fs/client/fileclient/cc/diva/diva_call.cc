// The loop in which DIVAs are asked.
#include <algorithm>
#include <array>
#include <cerrno>
#include <map>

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

// Sends one request to DIVAs until an answer is final or the policy ends the tries.
// DivaAccess::Call does the work: each pass picks a DIVA or lets SendReqToDIVA pick one, Judge
// turns the RPC error and the status into an Answer, and the switch on it decides between
// returning, moving to the next DIVA and waiting. needsMaster, allDivasChecked, numTries and
// numNotReady carry what was learned from pass to pass. Log builds its line from the wording table
// through PatternOf. The policy builders and the blocking entries only choose how Call behaves.
enum class Answer {
  kFinal,
  kNone,       // the DIVA could not be asked
  kNotMaster,  // only the master can answer
  kNotReady,   // the DIVA is starting
  kLater,      // another DIVA may be able to answer
  kAgain,      // the same will be able soon
};

// The status counts only when err is 0. ENOSYS is final just for a policy with mayBeUnknown;
// otherwise it is kNone and Call moves on to another DIVA. With err 0 and status ENOENT the result
// is kAgain if retryAgain is set, else kFinal.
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

// Tells MoveToNextDiva what to hold against the DIVA that is being left. One that merely isn't the
// master gets no failure. One that replied but can't serve the request, ENOSYS included, gets
// kAll, and the other RPC errors are split into refused connections and silence.
DivaTable::Failure FailureOf(Answer answer, int err) {
  using enum DivaTable::Failure;
  if (answer == Answer::kNotMaster) return kNone;
  if (answer != Answer::kNone || err == ENOSYS) return kAll;
  return err == ECONNREFUSED ? kRefused : kSilent;
}

// What the log says when a request fails, by the name of its policy. {diva} stands for the DIVA,
// {text} and {code} for the error, {proc} for the procedure, {about} for what the request names.
struct Wording {
  std::string_view name;
  const char* withoutTicket;  // the request's name, or the whole line if there is a {why}
  const char* unanswered;
  const char* refused;
};
constexpr Wording kPlainWording = {
    "DIVA request", "ContainerLookup RPC",
    "RPC proc {proc} to DIVA failed with error {code}({text}), diva {diva}",
    "RPC proc {proc} to DIVA failed with error {code}({text}), diva {diva}"};
// PatternOf finds an entry by comparing its name with policy.name, so the two must stay spelled
// alike. A null text means that PatternOf builds the sentence from the name.
constexpr Wording kWordings[] = {
    kPlainWording,
    {"DIVA RPC", "DIVA RPC",
     "Send to DIVA {diva} failed with RPC error {text}({code}) RPC Id: {proc}",
     "DIVA RPC failed to diva {diva} returned error {text}({code}), RPC Id: {proc}"},
    {"ContainerLookup", "ContainerLookup RPC", nullptr,
     "DIVA {diva} ContainerLookup RPC failed with error {text}({code}) for cid {about}"},
    {"GetContainerInfo", nullptr, "ContainerLookupProc to DIVA {diva} failed, error {text}({code})",
     nullptr},
    {"ContainerRootLookup",
     "Lookup of volume {about} failed since there is {why} to reach DIVA {diva}. Use kivologin to "
     "obtain a ticket and retry",
     "Lookup of volume {about} failed for DIVA {diva}, error {text}, {next} ...",
     "Lookup of volume {about} failed while sending request to DIVA {diva}, received error {code}"},
    {"ReportNodeFailure", "ReportNodeFailure RPC",
     "ReportNodeFailure failed for server: {server} DIVA: {diva} with error {code} for cid {about}",
     nullptr},
    {"ClusterInfoRequest", nullptr, nullptr,
     "ClusterInfoRequest failed to DIVA {diva}, returned error {text}({code})"},
    {"GetZkConnectStringRequest", "GetZkConnectStringRequest RPC", nullptr,
     "GetZkConnectStringRequest failed to DIVA {diva}, returned error {text}({code})"},
    {"VolumeLookupRequest", "VolumeLookupRequest RPC", nullptr, nullptr},
    {"VolumePropertiesLookupRequest", nullptr,
     "VolumePropertiesLookupRequest to DIVA {diva} failed, RPC returned err {text}({code})",
     "VolumePropertiesLookupRequest to DIVA {diva} failed, diva returned err {text}({code})"},
    {"VolumeContainersMap", nullptr, nullptr,
     "ListVolumeContainers to DIVA: {diva} failed, error {text}({code}) "},
    {"ResolveUser", nullptr, "ResolveUser failed to DIVA {diva}, username {about}",
     "GetUserInfoFromDIVA failed to DIVA {diva}, could not get userinfo for user {about}, error "
     "{code}"},
    {"SnapshotRemove", nullptr,
     "SnapshotRemove to DIVA {diva} failed, error {text}({code}) for snapshotId {about}", nullptr},
};

// Picks the text by kind of error: ticket, RPC, then status. A name without an entry gets an empty
// Wording and so the general sentences. VolumeLookupRequest with status 2 has no refused text and
// becomes "VolumeLookupRequest to DIVA {diva} returned {text}({code})".
std::string PatternOf(const DivaPolicy& policy, int err) {
  const std::string name = policy.name;
  const auto found = std::ranges::find(kWordings, name, &Wording::name);
  const Wording wording = found == std::end(kWordings) ? Wording{} : *found;
  if (KivoTicketErr(err)) {
    const std::string own = wording.withoutTicket ? wording.withoutTicket : name;
    if (own.find("{why}") != own.npos) return own;
    return own +
           " failed since there is {why} to reach DIVA. Use kivologin to obtain a ticket and retry";
  }
  if (const char* own = err != 0 ? wording.unanswered : wording.refused) return own;
  return name + (err != 0 ? " to DIVA {diva} failed with RPC error {text}({code})"
                          : " to DIVA {diva} returned {text}({code})");
}

// The request's type is known only at run time, so each cast is a test. A type not listed here, or
// a lookup with an empty list of containers, gives an empty text.
std::string SubjectOf(const google::protobuf::MessageLite* request) {
  using namespace diva;
  if (auto* r = dynamic_cast<const ContainerRootLookupRequest*>(request)) return r->rootpath();
  if (auto* r = dynamic_cast<const ContainerLookupRequest*>(request)) {
    return r->containerid().empty() ? "" : std::to_string(r->containerid(0));
  }
  if (auto* r = dynamic_cast<const ContainerOnFileServerFailRequest*>(request))
    return std::to_string(r->containerid());
  if (auto* r = dynamic_cast<const ResolveUserRequest*>(request)) {
    return r->has_username() ? r->username() : std::to_string(r->uid());
  }
  if (auto* r = dynamic_cast<const SnapshotRemoveRequest*>(request))
    return std::to_string(r->snapshotid());
  return "";
}

std::string FailedServerOf(const google::protobuf::MessageLite* request) {
  auto* report = dynamic_cast<const diva::ContainerOnFileServerFailRequest*>(request);
  IpAddr ip;
  if (report) ip.CopyFrom(report->fileserver());
  return ip.toString();
}

void Log(const DivaPolicy& policy, const Exchange& exchange, Answer answer, const RpcBinding* diva,
         int err, int status, bool isHardMount) {
  // Only these answers make a status an error in the log. Statuses that merely send Call to
  // another DIVA, such as EROFS, are written at Debug, and so are those that the caller judges
  // itself.
  const bool isRefused =
      answer == Answer::kAgain || (answer == Answer::kFinal && !policy.callerJudges);
  const bool isFailure =
      err != 0 ? !(err == ENOSYS && policy.mayBeUnknown) : status != 0 && isRefused;
  const TraceLevel level = isFailure && !policy.quiet ? TraceLevel::Err : TraceLevel::Debug;
  const int code = err != 0 ? err : status;
  // Leaves before the map is built, so that a success or a disabled level costs no formatting.
  if (code == 0 || !trace::Enabled(Module::Cidcache, level)) return;
  const std::map<std::string, std::string> fields = {
      {"diva", diva ? diva->GetPeerSockAddr() : ""},
      {"text", STRERROR(code)},
      {"code", std::to_string(code)},
      {"why", KivoTicketErr(err) ? KivoTicketErrStr(err) : ""},
      {"proc", std::to_string(policy.procedure)},
      {"about", SubjectOf(exchange.request)},
      {"server", FailedServerOf(exchange.request)},
      {"next", isHardMount ? "backing off" : "trying another DIVA"}};
  std::string line = PatternOf(policy, err);
  // Each value is skipped once it is put in, so braces inside a user name or path are not
  // expanded. If "22" replaces {code} at 10, at becomes 11 and the loop's ++at goes on at 12. For
  // an empty value the -1 and the ++ cancel out. An unknown field stays as it is.
  for (size_t at = 0; (at = line.find('{', at)) != line.npos; ++at) {
    const size_t length = line.find('}', at) - at;
    const auto field = fields.find(line.substr(at + 1, length - 1));
    if (field == fields.end()) continue;
    line.replace(at, length + 1, field->second);
    at += field->second.size() - 1;
  }
  // The line goes in as an argument, not as the format, because names and paths in it may contain
  // a percent sign.
  trace::Write(Module::Cidcache, level, __FILE__, __LINE__, "%s", line.c_str());
}

}  // namespace

// Procedure numbers count only within the DIVA program; for another program the result is false
// even if the number is in the list.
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

// With callerJudges the result is 0 for any final status, so callers must read the status in the
// response. EAGAIN and ENOENT never get that far, since retryAgain has them tried again.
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

// The policy and the exchange are copies because the loop changes both. What the exchange points
// to, and op, must outlive the task.
Task<int> DivaAccess::Call(Op& op, DivaPolicy policy, Exchange exchange) {
  // Evaluated anew at each use, since givesUp is set just below and client_.hardMount can change
  // during the loop.
  const auto isHardMount = [&] { return client_.hardMount && !policy.givesUp; };
  if (policy.givesUpSoon) {
    policy.givesUp = policy.hurries = true;
    policy.maxNotReady = 3;
  }
  bool needsMaster = policy.needsMaster;
  // The first round of a question that any DIVA can answer, and the DIVAs that it has been to.
  // There is none where each would have as long as in the next.
  int fewSeconds = FewSeconds(policy);
  const bool isQuicker = policy.givesUpSoon || fewSeconds < RpcBinding::timeoutSeconds_;
  // The nested DivaBut asks whether there is a second DIVA besides the first. With only one, a
  // short try would have nowhere to go next, so just questions about users, which can have several
  // rounds, begin with it.
  bool isFirstRound = policy.anyCanAnswer && isQuicker && !client_.isKvStoreClient &&
                      (policy.isAboutUser || DivaBut(std::array{DivaBut({})}));
  std::vector<const RpcBinding*> asked;
  // One user may take much longer than others, whoever is asked, or a request may be lost: about a
  // user there are more such rounds, and each DIVA has twice the time of the one before.
  bool isWorthAnotherRound = false;
  bool allDivasChecked = false;
  int numTries = 0;
  uint64_t begin = NowMillis();
  int numNotReady = 0;
  bool hasNewLeave = false;
  bool wasReset = false;
  while (true) {
    RpcBinding* diva = nullptr;
    const bool hurriesOn = isFirstRound && !needsMaster;
    if (hurriesOn) {
      diva = DivaBut(asked);
      if (!diva && policy.givesUpSoon) co_return policy.endsWithEagain ? EAGAIN : ETIMEDOUT;
      if (!diva && std::exchange(isWorthAnotherRound, false)) {
        asked.clear();
        continue;
      }
      // The hurried rounds are over. The count and the clock start afresh, so that the short tries
      // don't lengthen the waits of the normal ones.
      if (!diva) {
        isFirstRound = false;
        numTries = 0;
        begin = NowMillis();
        continue;
      }
      asked.push_back(diva);
    }
    // Checked again before every try, repeats included, because the condition may have changed
    // while the last one waited.
    if (policy.precondition) {
      const int unmet = co_await Blocking(op, policy.precondition->check);
      if (unmet != 0) co_return unmet;
    }
    // Outside the hurried round 0 is passed, which leaves the time limit to SendReqToDIVA. It also
    // picks the DIVA when diva is still null, and reports it through the pointer.
    exchange.timeoutSeconds = policy.givesUpSoon || hurriesOn ? fewSeconds : 0;
    const uint64_t start = NowMillis();
    int status;
    const int err = co_await SendReqToDIVA(op, policy.program, policy.procedure, exchange,
                                           needsMaster, &diva, &status);
    // A refused connection never carried the request, so the change can't have been made. After
    // any other error it may have been, and the caller has to know.
    if (policy.precondition && err != 0 && err != ECONNREFUSED) policy.precondition->isOpen = true;
    if (err == ECANCELED) co_return err;  // no DIVA is to blame
    if (hurriesOn && err == ETIMEDOUT && !client_.closing) {
      if (!policy.isAboutUser) continue;
      // With 5 seconds at first, a limit of 30 and two silent DIVAs on a hard mount, the tries
      // take 5 and 10, then 20 and 30 in a second round. The last timeout leaves no room to grow,
      // so no third round follows.
      fewSeconds = std::min(2 * fewSeconds, RpcBinding::timeoutSeconds_.load());
      isWorthAnotherRound = isHardMount() && fewSeconds < RpcBinding::timeoutSeconds_;
      // Those who wait for this user may do so for long, while all is well for others.
      if (unanswered_ <= 1) Log(policy, exchange, Answer::kNone, diva, err, status, isHardMount());
      continue;
    }
    if (hurriesOn && err == 0) {
      std::lock_guard lock(divaMtx_);
      table_.StayWith(diva);
    }
    // An expired leave is renewed once per request. If the next reply says ETIME again, it is
    // judged like any other status, so this can't loop.
    if (err == 0 && status == ETIME && exchange.creds && !std::exchange(hasNewLeave, true)) {
      const bool isWorthATry = co_await op.RenewLeave(isHardMount());
      if (isWorthATry) continue;
    }
    const Answer answer = Judge(policy, err, status);
    // Only final answers in a round open to any DIVA are measured, separately for questions about
    // users and for others. start is taken after the precondition, so its check isn't counted.
    if (err == 0 && answer == Answer::kFinal && policy.anyCanAnswer && !needsMaster) {
      answerMillis_[policy.isAboutUser] = NowMillis() - start;
    }
    // Of a series of tries without an answer the first is told, and each that ends its request.
    if (answer != Answer::kNone || unanswered_ <= 1) {
      Log(policy, exchange, answer, diva, err, status, isHardMount());
    }

    if (!diva && policy.needsDiva) co_return err;

    const auto moveOn = [&] {
      return MoveToNextDiva(op, diva, &numTries, &begin, needsMaster, FailureOf(answer, err),
                            /*looksForOthers=*/!policy.givesUpSoon);
    };
    int seconds = 0;
    switch (answer) {
      case Answer::kFinal:
        // If the caller judges, a status such as ENOENT comes back as 0 and is found only in the
        // response.
        co_return err != 0 || policy.callerJudges ? err : status;
      case Answer::kNone:
        // A connection that ends says little of the only DIVA there is.
        if (err == ECONNRESET && numDivaBindings() == 1 && !std::exchange(wasReset, true)) {
          // Without this, a hurried round would find its only DIVA already asked and end, instead
          // of trying it once more.
          asked.clear();
          continue;
        }
        allDivasChecked = co_await moveOn();
        // Not even a hard mount goes on here: waiting won't give the DIVAs a procedure that they
        // all lack.
        if (err == ENOSYS && allDivasChecked && policy.allMayLackIt) co_return err;
        if (isHardMount() || !policy.hurries) {
          seconds = DivaFastBackoffSecs(allDivasChecked, numTries, isHardMount());
        }
        break;
      case Answer::kNotMaster:
        // Stays set for the rest of the request, which also ends the hurried round, as hurriesOn
        // requires it to be false.
        needsMaster = true;
        allDivasChecked = co_await moveOn();
        break;
      case Answer::kNotReady:
        if (ClientSettings().hardMount) client_.hardMount = true;
        ++numNotReady;
        if (!needsMaster) {
          allDivasChecked = co_await moveOn();
          break;
        }
        // The count stops at the policy's limit: with 9 it climbs to 9 and stays there, so the
        // backoff gets no larger number however long the master takes.
        numTries = std::min<int>(numTries + 1, policy.maxNotReadySecs);
        seconds = DivaFastBackoffSecs(allDivasChecked || !policy.hurries, numTries, isHardMount());
        break;
      case Answer::kLater:
        allDivasChecked = co_await moveOn();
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
      // EROFS is kept even with endsWithEagain, so the caller can tell that no master was found. A
      // last error of ECONNREFUSED, by contrast, becomes EAGAIN.
      if (allDivasChecked) co_return policy.endsWithEagain&& last != EROFS ? EAGAIN : last;
      if (policy.maxNotReady != 0 && numNotReady >= policy.maxNotReady) co_return last;
    }
    if (seconds > 0) {
      KTRACE(Cidcache, Info, "Backoff in function %s at %d numTries %d hardMount %d", policy.name,
             __LINE__, numTries, isHardMount());
      (void)co_await Delay(op, std::chrono::seconds(seconds), &client_.closing);
    }
    // Delay's own result is ignored above; a stop during the wait is noticed here, before another
    // request goes out.
    if (op.IsStopped()) co_return ECANCELED;
    if (policy.triesOnce && answer != Answer::kNotMaster && !isHardMount()) co_return last;
  }
}

int DivaAccess::SendReqToDIVAWithErrorHandling(uint16_t program, uint16_t procedure,
                                               const google::protobuf::MessageLite& request,
                                               google::protobuf::MessageLite* response,
                                               bool needsMaster, GetStatusFn getStatus) {
  return Call(PlainDivaPolicy(program, procedure, needsMaster), request, response, getStatus);
}

// callerJudges is off, so a final status is itself the result. On a soft mount one failure ends
// the call, except that a DIVA which isn't the master leads to another try.
int DivaAccess::MakeDIVARpcCall(uint16_t procedure, const google::protobuf::MessageLite& request,
                                google::protobuf::MessageLite* response, GetStatusFn getStatus) {
  const DivaPolicy policy{.procedure = procedure,
                          .name = "DIVA RPC",
                          .needsMaster = NeedsMasterDiva(DivaProgramId, procedure),
                          .mayBeUnknown = true,
                          .maxNotReadySecs = 9,
                          .triesOnce = true};
  return Call(policy, request, response, getStatus);
}

}  // namespace kivo::fs
