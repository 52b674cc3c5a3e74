/*
 * Sends single requests to the DIVAs of a cluster and moves on to another DIVA when one fails.
 * SendReqToDIVA takes the current entry of table_, after a look at the clusters file when that is
 * due, and reports which DIVA it asked; a retry loop hands that one to MoveToNextDiva, which
 * changes the choice for later requests. The table is shared between threads and guarded by
 * divaMtx_, which is released before files are read, requests are sent or entries are logged. Two
 * atomics, unanswered_ and outageTold_, keep an outage from filling the log.
 */
#include "fs/client/fileclient/cc/diva/diva_access.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/clientdebug.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {

// A non-null *diva on entry is asked as given; a null one is replaced by the current DIVA. The
// return value is the error of sending, while the status within the reply goes to *status, so both
// have to be looked at.
Task<int> DivaAccess::SendReqToDIVA(Op& op, uint16_t program, uint16_t procedure,
                                    const Exchange& exchange, bool needsMaster, RpcBinding** diva,
                                    int* status) {
  RpcBinding* current;
  // CurrentDiva fills `current` even when it returns false, so a DIVA whose file check is merely
  // overdue stays usable until the lookup puts its own result there.
  if (!CurrentDiva(needsMaster, &current)) {
    (void)co_await LookUp(op, [&] { return (current = GetDivaBinding(needsMaster)) != nullptr; });
  }
  if (!*diva) *diva = current;
  *status = 0;
  // Cleared before the EPIPE return as well, so nothing of an earlier try is left in the response.
  if (exchange.response) exchange.response->Clear();
  if (!*diva) co_return EPIPE;
  KTRACE(Cidcache, Debug, "Sending RPC to DIVA: %s", (*diva)->GetPeerSockAddr().c_str());
  const uint64_t start = NowMillis();
  int err = co_await SendOnce(op, *diva, program, procedure, exchange, status);
  if (err == kErrAuthenticateAgain) {  // the DIVA is fine: it has started anew
    // Repeated once only; a second such error goes back to the caller like any other.
    err = co_await SendOnce(op, *diva, program, procedure, exchange, status);
  }
  if (err == 0) {
    outageTold_ = false;
    if (unanswered_ != 0) {
      // Takes the count and resets it in one step, so of several threads that get answers at once
      // only one reports it. A single failure was already logged, so only a count from 2 up gets a
      // line.
      const uint32_t unanswered = unanswered_.exchange(0);
      if (unanswered > 1) {
        KTRACE(Cidcache, Err, "DIVA %s answers, after %u requests without an answer",
               (*diva)->GetPeerSockAddr().c_str(), unanswered);
      }
    }
  } else if (err != ENOSYS && err != ECANCELED && ++unanswered_ == 1) {
    // Only the first failure since the last answer gets here. ENOSYS and ECANCELED end the
    // condition before the increment, so they don't count as unanswered.
    KTRACE(Cidcache, Err, "Send to DIVA: %s received error %s(%d)",
           (*diva)->GetPeerSockAddr().c_str(), STRERROR(err), err);
  }
  KTRACE(ProfileRpc, Debug,
         "Profile: DivaRpcDone: server %s took %ld msec for ProgId: %u ProcId: %u error %d ",
         (*diva)->GetPeerSockAddr().c_str(), static_cast<long>(NowMillis() - start), program,
         procedure, err);
  co_return err;
}

int DivaAccess::SendReqToDIVA(uint16_t program, uint16_t procedure,
                              const google::protobuf::MessageLite& request,
                              google::protobuf::MessageLite* response, bool needsMaster,
                              RpcBinding** diva) {
  // The status is taken as 0 whatever the reply says, so the caller has to judge the response
  // itself.
  const Exchange exchange{&request, response, [](google::protobuf::MessageLite*) { return 0; }};
  *diva = nullptr;
  int status;
  Op op;
  return op.Wait(SendReqToDIVA(op, program, procedure, exchange, needsMaster, diva, &status));
}

RpcBinding* DivaAccess::DivaBut(std::span<const RpcBinding* const> asked) const {
  std::lock_guard lock(divaMtx_);
  return table_.CurrentBut(asked, NowMillis());
}

// A service that is merely slow gets the time that it needs: to ask it again and again would only
// make it slower.
int DivaAccess::FewSeconds(const DivaPolicy& policy) const {
  const int ofOthers = RpcBinding::timeoutSeconds_;
  const int least = policy.isAboutUser ? 10 : std::clamp(ofOthers / 20, 1, 5);
  const int most = std::min(25, ofOthers);
  // Dividing milliseconds by 500 gives twice the time in seconds: 4000 ms become 8. With a general
  // timeout of 60 the bounds are 3 and 25, so 8 stands, while a last answer of 20000 ms gives 40
  // and is cut to 25. The upper bound is applied last, so a short general timeout beats even the
  // 10 seconds for users.
  const auto twiceTheLast = static_cast<int>(answerMillis_[policy.isAboutUser] / 500);
  return std::min(std::max(twiceTheLast, least), most);
}

// False when the clusters file should be looked at first.
bool DivaAccess::CurrentDiva(bool needsMaster, RpcBinding** diva) {
  std::lock_guard lock(divaMtx_);
  *diva = table_.Current(needsMaster);
  // A check at second 1000 counts until second 1600.
  const bool isFileChecked = divaConfLastCheckedTime_ + divaRereadPeriodInSec >= NowSecs();
  return client_.isKvStoreClient || (*diva && isFileChecked);
}

RpcBinding* DivaAccess::GetDivaBinding(bool needsMaster) {
  RpcBinding* diva;
  if (CurrentDiva(needsMaster, &diva)) return diva;
  rereadDivaInfo(Reread::kIfChanged);
  // The result is ignored on purpose: after the reread, whatever the table holds is the answer,
  // even null.
  CurrentDiva(needsMaster, &diva);
  return diva;
}

Task<int> DivaAccess::MoveToNextDiva(Op& op, const RpcBinding* diva, int* numTries, uint64_t* begin,
                                     bool moveMaster, DivaTable::Failure failure,
                                     bool looksForOthers) {
  ++*numTries;
  if (client_.isKvStoreClient) co_return true;
  {
    std::lock_guard lock(divaMtx_);
    const bool hasBeenToAll = *numTries >= table_.size();
    const bool found = table_.MoveOn(diva, moveMaster, failure, NowMillis(), hasBeenToAll, *begin);
    // With 3 DIVAs, tries 1 to 6 may go on to the next one, which gives each about two turns; the
    // seventh goes on to look for others.
    if (found && *numTries <= 2 * table_.size()) co_return false;
  }
  KTRACE(Cidcache, Debug, "No valid diva binding is found");
  if (!looksForOthers) co_return true;
  const bool adopted =
      co_await LookUp(op, [this] { return rereadDivaInfo(Reread::kIfChangedOrOld); });
  // Lowers the count so that the new table gets tries of its own: 7 tries with 3 DIVAs go back to
  // 3, which leaves three more before the limit.
  if (adopted) {
    *numTries = std::min(*numTries, numDivaBindings());
    co_return false;
  }
  if (client_.closing) co_return true;
  // Only the first to get here lists the table; the next answer from a DIVA arms it again.
  if (!outageTold_.exchange(true)) {
    std::unique_lock lock(divaMtx_);
    const DivaTable table = table_;
    lock.unlock();
    for (int i = 0; i < table.size(); ++i) {
      const DivaTable::Entry& entry = table.entries()[i];
      KTRACE(Cidcache, Err, "%s at DIVA index: %d InvalTime: %lu",
             entry.binding->GetPeerSockAddr().c_str(), i, entry.divaInvalidTime);
    }
    KTRACE(Cidcache, Err, "MoveToNextDiva: No valid DIVA entries, sleep 5 seconds");
  }
  (void)co_await UpdateDivaInfo(op);
  (void)co_await Delay(op, std::chrono::seconds(5), &client_.closing);
  *begin = NowMillis();
  co_return true;
}

int DivaAccess::numDivaBindings() const {
  std::lock_guard lock(divaMtx_);
  return table_.size();
}

std::vector<RpcBinding*> DivaAccess::GetDivaBindings() const {
  std::lock_guard lock(divaMtx_);
  std::vector<RpcBinding*> bindings;
  for (const DivaTable::Entry& entry : table_.entries()) bindings.push_back(entry.binding);
  return bindings;
}

int DivaAccess::FillDivaInfo(int index, GetDivaInfoResponse* info) const {
  std::unique_lock lock(divaMtx_);
  const DivaTable table = table_;
  lock.unlock();

  // The time is taken once, so all entries are judged valid or not at the same moment.
  const auto describe = [&, now = NowMillis()](int i, DivaEntryInfo* diva) {
    const DivaTable::Entry& entry = table.entries()[i];
    diva->set_index(i);
    diva->set_invalidtime(entry.divaInvalidTime);
    if (!entry.IsInvalid(now)) diva->set_valid(1);
    IpAddr ip;
    uint16_t port = entry.binding->port();
    entry.binding->GetPeer(&ip, &port);
    ip.toIpAddrMsg(diva->mutable_hostipaddr());
    diva->set_port(port);
  };
  // Index 0 means all, so it passes even for an empty table and then adds no entries. With 3
  // DIVAs, 1 and 2 are accepted, while 3 and -1 give ENOENT.
  if (index < 0 || (index > 0 && index >= table.size())) return ENOENT;
  if (index > 0) {
    describe(index, info->add_divainfo());
    return 0;
  }
  if (table.masterDivaIdx() >= 0) describe(table.masterDivaIdx(), info->mutable_masterdivainfo());
  if (table.curDiva() > 0) describe(table.curDiva(), info->mutable_curdivainfo());
  for (int i = 0; i < table.size(); ++i) describe(i, info->add_divainfo());
  return 0;
}

}  // namespace kivo::fs
