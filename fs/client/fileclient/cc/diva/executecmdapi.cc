/*
 * Sends commands by RPC to host-statistics services and tells whether one of them took the command
 * on. updateDivaHoststatsInfo turns a list of DIVAs into one binding for each, and executeCommand
 * tries these in turn, starting with the one that accepted last. The list and that position are
 * shared between threads under hoststatsMtx_, which is not held during a call to a service.
 * WriteDivaInfoToFile asks this host alone.
 */
#include "fs/client/fileclient/cc/diva/executecmdapi.h"

#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/diva/diva_table.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/clustermetrics.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {

using clustermetrics::ExecuteCommandRequest;

namespace {

// Whether the service has taken the command on.
bool Accepts(RpcBinding* service, const ExecuteCommandRequest& request,
             std::vector<std::string>* output = nullptr, bool* wasOpen = nullptr,
             uint32_t timeoutSeconds = 0) {
  clustermetrics::ExecuteCommandResponse response;
  // A missing binding counts as EPIPE, so callers may pass null and simply go on to the next
  // service.
  const int err =
      service ? RpcThr::SendRequest(service, HoststatsProgramId, clustermetrics::ExecuteCommandProc,
                                    &request, &response, {.timeoutSeconds = timeoutSeconds})
              : EPIPE;
  if (err == 0 && response.status() == 0) {
    if (output) output->assign(response.stdoutlines().begin(), response.stdoutlines().end());
    return true;
  }
  // Set when a service that was called failed other than by refusing, for example by a time-out.
  // It is not cleared here, so it gathers over all services tried, and the caller must start it at
  // false.
  if (service && err != 0 && err != ECONNREFUSED && wasOpen) *wasOpen = true;
  KTRACE(Client, Debug, "cmd: %d was not scheduled in hoststats, err %d status %d",
         request.commandid(), err, response.status());
  return false;
}

}  // namespace

void HoststatsService::updateDivaHoststatsInfo(std::span<const ListedDiva> divas) {
  std::vector<RpcBinding*> bindings;
  for (size_t i = 0; i < divas.size(); ++i) {
    // The ports of a DIVA follow one another.
    if (i > 0 && divas[i].divaIndex == divas[i - 1].divaIndex) continue;
    constexpr uint32_t kFlags = 8;
    bindings.push_back(
        RpcBinding::GetBindingTo(divas[i].ips, hoststatsPort_, clusterName_, kFlags));
  }
  // The bindings were made before the lock was taken, so other threads wait only for the exchange.
  std::lock_guard lock(hoststatsMtx_);
  divaHoststatsBinding_ = std::move(bindings);
  // The new list may be shorter: position 4 of a list of three would lie outside it.
  if (hoststatsIdx_ >= divaHoststatsBinding_.size()) hoststatsIdx_ = 0;
}

RpcBinding* HoststatsService::OnThisHost() const {
  IpAddr loopback;
  loopback.CopyFrom(0x7f000001);
  return RpcBinding::GetBindingTo({&loopback, 1}, hoststatsPort_, clusterName_, 0);
}

int HoststatsService::executeCommand(clustermetrics::CommandId command, const std::string& args,
                                     bool thisHostFirst, std::vector<std::string>* output,
                                     bool* wasOpen) {
  ExecuteCommandRequest request;
  request.set_commandid(command);
  request.set_args(args);
  if (int err = addCredentials_(request.mutable_creds())) return err;
  if (thisHostFirst && Accepts(OnThisHost(), request, output, wasOpen)) return 0;

  std::unique_lock lock(hoststatsMtx_);
  // A copy, since a service may take long to answer and the list may be replaced meanwhile.
  const std::vector<RpcBinding*> services = divaHoststatsBinding_;
  const size_t first = hoststatsIdx_;
  lock.unlock();
  // The first one gets a second chance, after all others.
  for (size_t i = 0; i <= services.size() && !services.empty(); ++i) {
    // With three services and first = 2 the order is 2, 0, 1, 2. The loop condition keeps an empty
    // list from reaching the division.
    const size_t position = (first + i) % services.size();
    if (!Accepts(services[position], request, output, wasOpen)) continue;
    KTRACE(Client, Debug, "cmd: %d is scheduled in %s hoststats with args: %s", command,
           services[position]->GetPeerSockAddr().c_str(), args.c_str());
    lock.lock();
    // The list may have changed during the call. The position is only a hint where to start, so it
    // need not name the same host, but it must lie inside the list.
    if (position < divaHoststatsBinding_.size()) hoststatsIdx_ = position;
    return 0;
  }
  return -1;
}

int HoststatsService::WriteDivaInfoToFile(uint64_t modTime) {
  ExecuteCommandRequest request;
  request.set_commandid(clustermetrics::WRITE_DIVA_INFO_TO_FILE);
  request.set_reqtime(modTime);
  // The file is for everybody, and to look a user up may take the very DIVAs that it is to name.
  const ScopedIdentity asProcess(std::nullopt);
  // The credentials must be made while asProcess is in force, or they would name the calling user.
  if (int err = addCredentials_(request.mutable_creds())) return err;
  // Whoever opens a cluster comes here, and needs no answer.
  return Accepts(OnThisHost(), request, nullptr, nullptr, /*timeoutSeconds=*/3) ? 0 : -1;
}

}  // namespace kivo::fs
