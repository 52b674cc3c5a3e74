// Has the gateway of a file's volume offload or recall the file, and tells the user how that went.
#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/net/ipaddr.h"
#include "fs/common/trace/standard_error.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/tirngateway.pb.h"

namespace kivo::fs {
namespace {

namespace gw = tirngateway;

// Eight requests have seven pauses between them, so a lookup that keeps getting EAGAIN sleeps 70
// seconds in all before it fails.
constexpr int MaxRequestsForGateway = 8;
constexpr int TimeBetweenRequestsForGateway = 10;  // all times are in seconds
constexpr int MaxTimeForGatewayDownDetection = 30;
constexpr int MaxPollTimeAtGateway = 3600;  // without progress
// After 21 pauses of 10 seconds, 210 in all, the next "not ready" is passed on as the answer.
constexpr int FileTransferGwNotReadyRetriesMax = 21;
constexpr int FileTransferGwNotReadyRetrySleepInterval = 10;

// Larger files are asked about less often. The shifts bind tighter than the comparisons, so the
// limits are 160 MiB and 8 MiB: a file of 100 MiB is polled every 10 seconds, one of exactly 8 MiB
// every 5.
int PollInterval(uint64_t fileSize) {
  return fileSize > 160 << 20 ? 30 : fileSize > 8 << 20 ? 10 : 5;
}

// What a state of the gateway means.
constexpr char kBusy[] = "Gateway busy.  Please retry after some time.";
// A row gives the status to return and the text to show. `isFinal` ends the polling, whether the
// transfer went well or not; the other states keep a blocking command waiting.
constexpr struct State {
  int state;
  int status;
  const char* message;
  bool isFinal = false;
  const char* outcome = nullptr;  // in its place: "File offload completed."
} kStates[] = {
    {gw::FILE_TRANSFER_SUCCESS, diva::FTOS_SUCCESS, "", true, "completed."},
    {gw::FILE_TRANSFER_FAILURE, diva::OP_FAIL, "", true, "failed."},
    {gw::FILE_NOT_FOUND, diva::INVALID_FILE, "File not found.", true},
    {gw::FILE_EMPTY, diva::FILE_EMPTY, "File empty.", true},
    {gw::FILE_TRANSFER_ABORTED, diva::FTOS_ABORTED, "Transfer aborted.", true},
    {gw::FILE_TRANSFER_IN_PROGRESS, diva::FTOS_TRANSFER_IN_PROGRESS, "File transfer in progress."},
    {gw::FILE_QUEUED, diva::FTOS_REQ_QUEUED, "File transfer request queued."},
    {gw::FILE_JOB_NOT_AVAILABLE, diva::FTOS_JOB_NOT_AVAILABLE,
     "File has no active transfer in progress.", true},
    {gw::FILE_ABORT_IN_PROGRESS, diva::FTOS_ABORT_IN_PROGRESS, "File transfer being aborted."},
    {gw::FILE_MAX_PENDING_REACHED, diva::OP_FAIL, kBusy},
    {gw::FILE_PERMISSION_DENIED, diva::FTOS_EPERM, "File transfer request permission denied.",
     true},
    {gw::FILE_VOL_NOT_ASSIGNED, diva::NO_GATEWAY, "Gateway not ready for volume."},
    {gw::FILE_GW_NOT_READY, diva::OP_FAIL, kBusy},
    {gw::FILE_TRANSFER_ABORTED_SHARDED_VOLTASK, diva::FTOS_ABORTED,
     "Transfer aborted due to pending volume tier task.", true},
};
// Not final, so polling goes on past a reply that can't be understood. If it is the last word, the
// command fails without a text.
constexpr State kUnknownState{0, diva::OP_FAIL, ""};

// A state that is absent or unknown would read as the first: success.
const State& StateOf(const gw::FileTransferResponse& reply) {
  if (!reply.has_transferstatus()) return kUnknownState;
  return *std::ranges::find(kStates, reply.transferstatus(), &State::state);
}

// Whatever is neither offload nor recall counts as an abort here, STATUS and NONE included.
int fidTransferToFileTransferOp(int opcode) {
  return opcode == gw::OFFLOAD  ? diva::FILE_OFFLOAD
         : opcode == gw::RECALL ? diva::FILE_RECALL
                                : diva::FILE_ABORT;
}

// One command, from the search for its gateway to its message.
class Transfer {
 public:
  // Keeps references to the request and the result, so both must outlive it.
  Transfer(KivClient& client, const TierRequest& how, TierResult* result)
      : client_(client), how_(how), result_(*result) {}

  // Returns a diva status, not an errno. Everything that stays the same between attempts is put
  // into request_ here; credentials are added later, for each attempt.
  int Run(const std::string& name, Inode& inode, gw::FidTransferOp opcode) {
    if (inode.fattr(&KivClntFileAttr::fileType) != FTRegular) {
      return Fail(diva::INVALID_FILE, "Operation supported on regular files only");
    }
    // The gateway reads what the servers have, which may be nothing yet.
    result_.error = opcode == gw::OFFLOAD ? inode.FlushBuffers() : 0;
    // The errno stays in result_.error for the caller, next to the general OP_FAIL.
    if (result_.error != 0) return FailWith(result_.error);
    diva::ContainerLookupResponse found;
    if (client_.cidCache_->getContainerInfo({&inode.primaryFid_.cid, 1}, &found) != 0 ||
        found.containers().empty()) {
      return Fail(diva::OP_FAIL, "Unable to determine volume info.");
    }
    const diva::ContainerInfo& container = found.containers(0);
    // The read-write volume is preferred where the container names one.
    request_.set_volid(container.has_rwvolumeid() ? container.rwvolumeid() : container.volumeid());
    request_.set_opcode(opcode);
    request_.set_filepath(name);
    request_.set_isblockingreq(how_.blocking);
    inode.primaryFid_.Put(request_.mutable_primaryfid());
    // A uniq of 0 means that the caller names no particular transfer, and then no id is sent.
    // Otherwise the high half of the hash goes first, as the field is a plain list.
    if (how_.uniq != 0) {
      request_.mutable_ftid()->add_shahash(how_.shaHigh);
      request_.mutable_ftid()->add_shahash(how_.shaLow);
      request_.mutable_ftid()->set_uniq(how_.uniq);
    }
    pollInterval_ = PollInterval(inode.fileSize());

    // EINVAL means that the lookup was answered, but with no gateway or volume in the reply, or
    // with another volume than the one asked about. Other errors mean that the lookup itself
    // failed.
    if (int err = GetTirnGatewayInfo()) {
      return Fail(diva::NO_GATEWAY, err == EINVAL ? "Volume is not a tiered volume."
                                                  : "Unable to determine gateway info.");
    }
    if (!binding_) return Fail(diva::OP_FAIL, "Unable to connect to gateway.");
    return AskUntilAnswered();
  }

  // Also for failures before Run, hence public. It prints before it moves the text away, and
  // leaves respValid false, as no answer of a gateway stands behind the status.
  int Fail(int status, std::string message) {
    if (how_.verbose) PrintError("%s\n", message.c_str());
    result_.message = std::move(message);
    return status;
  }

 private:
  int FailWith(int err) {
    return Fail(diva::OP_FAIL, "Error with file transfer (code : " + std::to_string(err) + ")\n");
  }

  // False when the client closes.
  bool Sleep(int seconds) {
    // The flag goes along with the time, and is looked at again afterwards, so that callers can
    // use the result as their condition for going on.
    SleepFor(std::chrono::seconds(seconds), &client_.closeInProgress);
    return !client_.closeInProgress;
  }

  // Sets the address and the binding, which stays null for a gateway that can't be reached.
  int GetTirnGatewayInfo() {
    // Called once at the start, and again when a gateway is lost. A lookup that fails leaves the
    // old address and binding in place.
    diva::VolumeTierGatewayRequest request;
    diva::VolumeTierGatewayResponse response;
    request.set_volumeid(request_.volid());
    request.set_iptype(client_.getIPType());
    Op op(client_);
    for (int sent = 1;; ++sent) {
      const int err = op.Wait(client_.cidCache_->TIRNGwSendReqToDIVA(
          op, diva::VolumeTierGatewayProc, request, &response, /*needsMaster=*/true));
      if (err == 0) break;
      // The order matters: after the last request it returns at once, without another pause.
      if (err != EAGAIN || sent == MaxRequestsForGateway || !Sleep(TimeBetweenRequestsForGateway))
        return err;
    }
    if (!response.has_volumeid() || !response.has_gatewayinfo()) {
      KTRACE(Client, Err, "Tierfile transfer failed, Cannot determine gateway for volume %d",
             request.volumeid());
      return EINVAL;
    }
    if (response.volumeid() != request.volumeid()) return EINVAL;
    const GatewayInfo& gateway = response.gatewayinfo();
    // Cleared first, or a gateway that lists no address would seem to have that of the one before.
    address_ = {};
    if (!gateway.serveraddresses().empty()) {
      address_.CopyFrom(gateway.serveraddresses(0));
      port_ = gateway.serveraddresses(0).port();
    }
    binding_ = client_.cidCache_->GetNewTirnGatewayBinding(gateway);
    return 0;
  }

  int AskUntilAnswered() {
    // `busy` counts over the whole command and does not start anew with another gateway.
    for (int busy = 0;;) {
      const int err = PerformTierFileTask();
      if (err == EIO) {
        // The lookup overwrites address_, so the old one is kept as text to compare. If the same
        // gateway is named after 30 seconds, nothing has taken over and the command fails; with
        // another address, the whole request is sent again.
        const std::string old = address_.toString();
        if (!Sleep(MaxTimeForGatewayDownDetection) || GetTirnGatewayInfo() != 0 ||
            address_.toString() == old) {
          return Fail(diva::NO_GATEWAY, "Lost connection to gateway.");
        }
        if (!binding_) return Fail(diva::OP_FAIL, "Unable to connect to gateway\n");
      } else if (err == EINPROGRESS) {
        // Polling has seen no progress for too long, or was cut short because the client closes.
        return Fail(diva::OP_TIMEOUT, "Gateway taking too long.");
      } else if (err != 0) {
        return FailWith(err);
      } else if (!how_.blocking || state_->state != gw::FILE_GW_NOT_READY ||
                 busy++ == FileTransferGwNotReadyRetriesMax ||
                 !Sleep(FileTransferGwNotReadyRetrySleepInterval)) {
        // The gateway's state is the answer. A blocking command gets here with "not ready" only
        // when its retries are used up or the client closes.
        return fileTxferToRetStatus();
      }
    }
  }

  // Once more when the cluster's leave to act for the user has ended.
  int Send(gw::FileTransferRequest* request, gw::FileTransferResponse* reply) {
    Op op(client_);
    // Sends twice at most. The exchange yields false on the first ETIME, which allows a renewal,
    // and true on the second, which returns.
    for (bool hasNewLeave = false;;) {
      reply->Clear();
      const int err = RpcThr::SendRequest(binding_, TIRNGatewayServerProgramId,
                                          gw::FileTransferProc, request, reply);
      if (err != 0 || reply->status() != ETIME || std::exchange(hasNewLeave, true)) return err;
      const bool isWorthATry = op.Wait(op.RenewLeave());
      // Returns 0 because the call itself went through. The reply still holds ETIME, which Ask
      // then takes for a refusal.
      if (!isWorthATry || client_.AddCredentials(request->mutable_creds()) != 0) return 0;
    }
  }

  // EIO when another gateway has to be found, EINVAL when this one refuses.
  int Ask(gw::FileTransferRequest* request, gw::FileTransferResponse* reply, bool isFirst) {
    // Any failure of the call counts as a lost gateway, whatever its code, so that
    // AskUntilAnswered looks for a new one.
    if (int err = Send(request, reply)) {
      KTRACE(Client, Debug, "TFT:Unable to schedule file transfer, rpc error: %d", err);
      return EIO;
    }
    // Noted only once the gateway has replied, so the result never names one that could not be
    // reached.
    result_.gateway = '[' + address_.toString() + "]:" + std::to_string(port_);
    if (isFirst && how_.verbose) printf("Using gateway %s\n", result_.gateway.c_str());
    if (reply->status() != 0) return EINVAL;
    // Points into the constant table, not into the reply, so it stays good after the reply is
    // moved or cleared.
    state_ = &StateOf(*reply);
    // A gateway that doesn't have the volume is treated like one that is gone: wait, then look up
    // who has it now.
    return state_->state == gw::FILE_VOL_NOT_ASSIGNED ? EIO : 0;
  }

  int PerformTierFileTask() {
    opcode_ = request_.opcode();
    // request_ is used again for each attempt, and credentials from an earlier one must not stay
    // in it.
    request_.clear_creds();
    if (int err = client_.AddCredentials(request_.mutable_creds())) {
      KTRACE(Client, Err, "PerformTierFileTask, AddCredentials failed with err: %d", err);
      return err;
    }
    gw::FileTransferResponse reply;
    if (int err = Ask(&request_, &reply, /*isFirst=*/true)) return err;
    if (how_.blocking) {
      constexpr int kRefusals[] = {gw::FILE_NOT_FOUND, gw::FILE_MAX_PENDING_REACHED,
                                   gw::FILE_PERMISSION_DENIED, gw::FILE_GW_NOT_READY};
      // Polling needs the id of the transfer, so a queued reply without one is an error.
      if (state_->state == gw::FILE_QUEUED) return reply.has_ftid() ? Poll(reply.ftid()) : EINVAL;
      // A blocking command expects to be queued or to be refused for one of the reasons above.
      // Those refusals are answers and give 0; any other state gives EFAULT.
      if (std::ranges::count(kRefusals, state_->state) == 0) return EFAULT;
    } else if (reply.has_opcode()) {
      // The reply may tell which operation the transfer is. A STATUS request answered with OFFLOAD
      // and success then reads "File offload completed."
      opcode_ = reply.opcode();
    }
    if (how_.resp) *how_.resp = std::move(reply);
    return 0;
  }

  // EINPROGRESS when nothing has happened for too long.
  int Poll(const gw::FileTransferId& id) {
    // A copy, so that request_ keeps the original operation. If this gateway is lost while
    // polling, AskUntilAnswered can send the command itself to the next one.
    gw::FileTransferRequest request = request_;
    request.set_opcode(gw::STATUS);
    *request.mutable_ftid() = id;
    gw::FileTransferResponse reply;
    std::array<int, 2> seen{};
    // Sleeps before it asks, as the transfer has only just been queued. When the client closes,
    // the loop ends and EINPROGRESS is returned.
    for (int polls = 1; Sleep(pollInterval_); ++polls) {
      (void)client_.AddCredentials(request.mutable_creds());  // else the old ones will do
      if (int err = Ask(&request, &reply, /*isFirst=*/false)) return err;
      constexpr int kWithoutJob[] = {gw::FILE_NOT_FOUND, gw::FILE_EMPTY, gw::FILE_JOB_NOT_AVAILABLE,
                                     gw::FILE_PERMISSION_DENIED};
      // States that mean there is no transfer to count are left out, so their numbers are neither
      // printed nor taken for progress.
      if (reply.has_stats() && std::ranges::count(kWithoutJob, state_->state) == 0) {
        const gw::FileTransferStats& stats = reply.stats();
        if (how_.verbose) {
          printf("fids scheduled: %d ; fids completed: %d ; fids failed: %d\n", stats.totalfids(),
                 stats.completedfids(), stats.failedfids());
          // Shows the line at once even where stdout is buffered, as the next may be 30 seconds
          // away.
          fflush(stdout);
        }
        const std::array<int, 2> now{stats.completedfids(), stats.failedfids()};
        // A change in either count starts the wait anew: polls goes to 0 here and to 1 for the
        // next round.
        if (std::exchange(seen, now) != now) polls = 0;
      }
      // Looked at after the counts, so the last ones are still printed. A transfer that failed
      // gives 0 too; fileTxferToRetStatus tells the difference from state_.
      if (state_->isFinal) return 0;
      // With an interval of 30 seconds the limit is 120, so it gives up at the 121st poll in a row
      // without a change.
      if (polls > MaxPollTimeAtGateway / pollInterval_) break;
    }
    return EINPROGRESS;
  }

  // Turns state_ and opcode_ into the result. In the two states excluded here no operation is
  // known to have been accepted, and result_.opcode keeps its initial value.
  int fileTxferToRetStatus() {
    const State& state = *state_;
    if (state.state != gw::FILE_JOB_NOT_AVAILABLE && state.state != gw::FILE_PERMISSION_DENIED) {
      result_.opcode = fidTransferToFileTransferOp(opcode_);
    }
    result_.respValid = true;
    result_.message = state.message;
    if (state.outcome) {
      // A failed recall reads "File recall failed."; for an abort or a status the word is
      // "transfer".
      const char* what = opcode_ == gw::OFFLOAD  ? "offload"
                         : opcode_ == gw::RECALL ? "recall"
                                                 : "transfer";
      result_.message = std::string("File ") + what + ' ' + state.outcome;
    }
    if (how_.verbose && !result_.message.empty()) {
      const char* const text = result_.message.c_str();
      // Only success goes to the normal output. Even "queued" and "in progress" are printed by
      // PrintError.
      if (state.status == diva::FTOS_SUCCESS) {
        printf("%s\n", text);
      } else {
        PrintError("%s\n", text);
      }
    }
    return state.status;
  }

  KivClient& client_;
  const TierRequest& how_;
  TierResult& result_;
  // Filled once by Run and sent for each attempt; only its credentials change in between.
  gw::FileTransferRequest request_;
  int pollInterval_ = 0;

  IpAddr address_;  // the gateway's first; it alone tells one gateway from another
  uint16_t port_ = 0;
  RpcBinding* binding_ = nullptr;

  const State* state_ = &kUnknownState;  // the last that it told,
  int opcode_ = gw::NONE;                // and of which operation
};

}  // namespace

int Tiering::TierFileTransfer(const std::string& name, Inode* inode, int opcode,
                              const TierRequest& request, TierResult* result) {
  *result = {};
  BecomeLatestTransfer();
  Transfer transfer(client(), request, result);
  // Checked as a plain number, since the cast to the enum below would accept anything.
  if (!gw::FidTransferOp_IsValid(opcode))
    return transfer.Fail(diva::OP_FAIL, "Unknown tier command.");
  InodeRef opened;
  // A caller that has the file open passes its inode and the name is only sent along; otherwise it
  // is opened by name, and `opened` holds it until Run is done.
  if (int err = inode ? 0 : client().Open(name, &opened)) {
    return transfer.Fail(diva::INVALID_FILE,
                         std::string("Tierfile transfer failed, ") + STRERROR(err));
  }
  return transfer.Run(name, inode ? *inode : *opened, static_cast<gw::FidTransferOp>(opcode));
}

int Tiering::TierOp(const std::string& name, Inode* inode, int iop, const TierRequest& request,
                    TierResult* result) {
  if (iop == diva::FILE_TIERSTATUS) {
    // This status comes from TierStatus and needs no Transfer. FILE_TIEROP_STATUS below is the
    // other kind, and asks the gateway about a transfer.
    const int status = TierStatus(name, request.verbose, result);
    if (status == diva::OP_FAIL)
      PrintError("Unable to determine status. %s.\n", STRERROR(result->error));
    return status;
  }
  // An iop that matches none of these is passed on as 0.
  int opcode = 0;
  if (iop == diva::FILE_OFFLOAD) opcode = gw::OFFLOAD;
  if (iop == diva::FILE_RECALL) opcode = gw::RECALL;
  if (iop == diva::FILE_ABORT) opcode = gw::ABORT;
  if (iop == diva::FILE_TIEROP_STATUS) opcode = gw::STATUS;
  return TierFileTransfer(name, inode, opcode, request, result);
}

int Tiering::DivaTransferStatusToErrno(int status) {
  // An empty file is no error, as there is nothing to move. Queued and in progress both give
  // EEXIST, so a request that was just queued without blocking does too.
  constexpr std::pair<int, int> kErrnos[] = {
      {diva::FTOS_SUCCESS, 0},         {diva::NO_LOCAL_DATA, 0},
      {diva::FILE_EMPTY, 0},           {diva::HAS_LOCAL_DATA, 0},
      {diva::INVALID_FILE, ENOENT},    {diva::FTOS_JOB_NOT_AVAILABLE, ENOENT},
      {diva::FILE_NOT_TIERED, EINVAL}, {diva::FTOS_TRANSFER_IN_PROGRESS, EEXIST},
      {diva::FTOS_REQ_QUEUED, EEXIST}, {diva::FTOS_EPERM, EPERM},
  };
  const auto* found = std::ranges::find(kErrnos, status, &std::pair<int, int>::first);
  // All that is not listed becomes EIO, such as OP_FAIL, NO_GATEWAY, OP_TIMEOUT and FTOS_ABORTED.
  return found == std::end(kErrnos) ? EIO : found->second;
}

}  // namespace kivo::fs
