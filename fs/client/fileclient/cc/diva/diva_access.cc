#include "fs/client/fileclient/cc/diva/diva_access.h"

#include <cerrno>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/clientdebug.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {

int DivaAccess::SendReqToDIVA(uint16_t program, uint16_t procedure,
                              const google::protobuf::MessageLite& request,
                              google::protobuf::MessageLite* response, bool needsMaster,
                              RpcBinding** diva) {
  *diva = GetDivaBinding(needsMaster);
  response->Clear();
  if (!*diva) return EPIPE;
  KTRACE(Cidcache, Debug, "Sending RPC to DIVA: %s", (*diva)->GetPeerSockAddr().c_str());
  const uint64_t start = NowMillis();
  int err = RpcThr::SendRequest(*diva, program, procedure, &request, response);
  if (err == kErrAuthenticateAgain) {  // the DIVA is fine: it has started anew
    err = RpcThr::SendRequest(*diva, program, procedure, &request, response);
  }
  KTRACE(ProfileRpc, Debug,
         "Profile: DivaRpcDone: server %s took %ld msec for ProgId: %u ProcId: %u error %d ",
         (*diva)->GetPeerSockAddr().c_str(), static_cast<long>(NowMillis() - start), program,
         procedure, err);
  return err;
}

RpcBinding* DivaAccess::GetDivaBinding(bool needsMaster) {
  {
    std::lock_guard lock(divaMtx_);
    RpcBinding* diva = table_.Current(needsMaster);
    const bool isFileChecked = divaConfLastCheckedTime_ + divaRereadPeriodInSec >= NowSecs();
    if (client_.isKvStoreClient || (diva && isFileChecked)) return diva;
  }
  rereadDivaInfo(Reread::kIfChanged);
  std::lock_guard lock(divaMtx_);
  return table_.Current(needsMaster);
}

bool DivaAccess::MoveToNextDiva(const RpcBinding* diva, int* numTries, bool moveMaster,
                                bool invalidate) {
  ++*numTries;
  if (client_.isKvStoreClient) return true;
  {
    std::lock_guard lock(divaMtx_);
    const bool found = table_.MoveOn(diva, moveMaster, invalidate, NowMillis());
    if (found && *numTries <= 2 * table_.size()) return false;
  }
  KTRACE(Cidcache, Debug, "No valid diva binding is found");
  if (rereadDivaInfo(Reread::kIfChangedOrOld)) {
    *numTries = std::min(*numTries, numDivaBindings());
    return false;
  }
  if (client_.closing) return true;
  KTRACE(Cidcache, Err, "MoveToNextDiva: No valid DIVA entries, sleep 5 seconds");
  UpdateDivaInfo();
  SleepFor(std::chrono::seconds(5), &client_.closing);
  return true;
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
