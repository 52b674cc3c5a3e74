#include "fs/client/fileclient/cc/base/rpc_reply.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/common/errors.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

// Counts a try. On a hard mount the count goes round, or stays at its highest so that the longest
// wait stays. On a soft mount the last one ends the series.
bool Counted(Judgement* judgement, bool hardMount, bool goesRound) {
  int& tries = judgement->numTries;
  if (tries + 1 < MaxTries(hardMount)) {
    ++tries;
  } else if (!hardMount) {
    tries = MaxTries(false);
    return false;
  } else if (goesRound) {
    tries = 0;
  }
  return true;
}

Judgement Final(int err, bool hardMount) { return {err, MaxTries(hardMount)}; }

milliseconds RandomDelay() { return milliseconds(DivaRandomBackoffMillis(100, 500)); }

Judgement JudgeStatus(const RpcTry& sent, int status, int numTries, bool hardMount, bool waits) {
  Judgement again{EAGAIN, numTries};
  switch (status) {
    case 0:
      return {0, numTries};

    case ESRCH:  // the server is no longer the container's master
      if (!Counted(&again, hardMount, true)) return again;
      return {ESRCH, again.numTries, RandomDelay(), Repair::kDropContainer};

    case ENODEV:  // nor does it hold the container
      if (!Counted(&again, hardMount, true)) return again;
      again.repair = Repair::kNotOnServer;
      if (again.numTries > 1) {
        again.delay = seconds(1);
        if (!waits) again.err = ENODEV;
      }
      return again;

    case ESTALE:  // the file may have moved with its container: look once more
      if (numTries != 0 && (!sent.mayHaveMoved || numTries >= MaxTries(hardMount))) {
        return Final(ESTALE, hardMount);
      }
      return {EAGAIN, std::max(numTries, 1), {}, Repair::kDropContainer};

    case kErrTiered:
    case kErrTieredVolume:
      if (!Counted(&again, hardMount, false)) return again;
      return {status, again.numTries, seconds(GatewayBackoffSecs(again.numTries))};

    case ENOSYS:  // perhaps another server of the container knows the procedure
      if (!waits || numTries >= MaxTries(false) - 1) return Final(ENOSYS, hardMount);
      return {EAGAIN, numTries + 1, seconds(1)};

    case kErrQuickRetry:
      if (!waits) break;
      if (!Counted(&again, hardMount, false)) return again;
      again.delay = milliseconds(10) * again.numTries;
      return again;

    case kErrAuthenticateAgain:
      if (!waits) break;
      [[fallthrough]];
    case kErrServerRetry:
      if (!Counted(&again, hardMount, false)) return again;
      again.delay = seconds(DivaBackoffSecs(again.numTries, hardMount));
      return again;
  }
  return Final(status, hardMount);
}

Judgement JudgeFailure(const RpcTry& sent, int err, int numTries, bool hardMount) {
  if (FatalError(err)) return {err, numTries};
  if (err == ENOSYS) {
    if (sent.progId == DBServerProgramId || sent.progId == SkarelServerProgramId ||
        sent.progId == BRASKServerProgramId) {
      return Final(ENOSYS, hardMount);
    }
    switch (sent.procId) {
      case FileReadMCProc:
      case FileWriteMCProc:
      case MkdirSUProc:
      case SetattrSUProc:
        if (sent.needsNewer) return Final(ENOSYS, hardMount);
        return {EAGAIN, numTries, {}, Repair::kOlderProcedure};
      case LookupProc:
      case HardLinkProc:
      case KvStoreMultiOpDBProc:
        return Final(ENOSYS, hardMount);
    }
    // No other procedure will do, so it would never end. What is only read may have another server.
    if (sent.needsNewer && (sent.isUpdate || numTries >= MaxTries(false) - 1)) {
      return Final(ENOSYS, hardMount);
    }
  }
  if (sent.isUpdate) return {EAGAIN, numTries, {}, Repair::kReportFailure};

  Judgement again{EAGAIN, numTries, {}, Repair::kDropServer};
  if (Counted(&again, hardMount, false)) {
    again.delay = seconds(DivaBackoffSecs(again.numTries, hardMount));
  }
  return again;
}

}  // namespace

bool FatalError(int err) { return err == EKEYEXPIRED || err == kErrNoTicket; }

bool TriesAgain(int err, int numTries, bool hardMount) {
  return err != 0 && err != ENOSYS && !FatalError(err) && numTries < MaxTries(hardMount);
}

bool KivoTicketErr(int err) { return FatalError(err) || err == kErrInvalidTicket; }

const char* KivoTicketErrStr(int err) {
  switch (err) {
    case EKEYEXPIRED:
      return "expired ticket";
    case kErrNoTicket:
      return "no ticket";
    case kErrInvalidTicket:
      return "invalid ticket";
  }
  return "unknown reason";
}

Judgement JudgeReply(const RpcTry& sent, int err, int status, int numTries, bool hardMount,
                     bool waits) {
  // An update that reached no master is for the DIVA to mend, which names a new one. The same codes
  // from the transport say that the client's knowledge of the container is old.
  const auto noMaster = [](int code) { return code == ESRCH || code == ENODEV; };
  if (sent.isUpdate && noMaster(err ? err : status)) {
    std::swap(err, status);
  } else if (err == kErrAuthenticateAgain) {  // the server lives, and wants the same call again
    err = 0;
    status = kErrServerRetry;
  }
  return err ? JudgeFailure(sent, err, numTries, hardMount)
             : JudgeStatus(sent, status, numTries, hardMount, waits);
}

Judgement JudgeReport(int err, int report, int numTries, bool hardMount, bool waits) {
  Judgement again{EAGAIN, numTries};
  switch (report) {
    case 0:  // there is a new master, or the old one lives
      if (Counted(&again, hardMount, false)) again.delay = RandomDelay();
      return again;
    case EAGAIN:
      if (Counted(&again, hardMount, false)) {
        again.delay = seconds(DivaBackoffSecs(again.numTries, hardMount));
      }
      return again;
    case ECONNRESET:  // no DIVA to be reached
      again.err = ECONNRESET;
      if (Counted(&again, hardMount, false)) {
        again.delay = seconds(DivaDecrBackoffSecs(again.numTries, hardMount));
      }
      return again;
    case ETIME:  // the user's leave has expired, which says nothing of the server
      return Final(ETIME, hardMount);
  }
  return Final(waits ? err : report, hardMount);
}

}  // namespace kivo::fs
