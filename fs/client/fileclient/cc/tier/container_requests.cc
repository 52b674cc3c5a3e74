// Requests about the tiered data of a container, for the programs that move it.
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

// Clears first, because the message may come from a request that the caller uses again and may
// still hold older credentials.
int AddCreds(KivClient& client, CredentialsMsg* creds) {
  creds->Clear();
  const int err = client.AddCredentials(creds);
  if (err != 0) KTRACE(Client, Err, "AddCredentials failed with err: %d", err);
  return err;
}

// To the container's master, with the credentials that the request has.
FsCall ForMaster(uint16_t procedure, const char* name, const Fid& fid) {
  // Since addsCreds is false, the request must have its credentials before CallFileServer runs;
  // the methods below call AddCreds first, except for GetVcdListFromContainer.
  return {.procedure = procedure, .name = name, .fid = fid, .isUpdate = true, .addsCreds = false};
}

// Hands err back unchanged, so that a call can be traced and returned in one statement.
int Logged(const FsCall& call, int err) {
  if (err != 0)
    KTRACE(Client, Err, "%s failed with err %d for fid %s", call.name, err,
           call.fid.Text().c_str());
  return err;
}

}  // namespace

// Adds no credentials of its own and does not touch req; the caller decides whether there are any.
int Tiering::GetVcdListFromContainer(ContainerVcdListRequest* req, ContainerVcdListResponse* resp) {
  const FsCall call = ForMaster(ContainerVcdListProc, "ContainerVcdListProc", {req->cid(), 0, 0});
  return Logged(call, CallFileServer(client(), call, req, resp));
}

int Tiering::SendTieredAuditReq(TieredAuditRequest* req, TieredAuditResponse* resp) {
  if (int err = AddCreds(client(), req->mutable_creds())) return err;
  // The filelet's fid takes precedence and the primary fid serves only when it is absent. The fid
  // chosen determines where the request goes.
  const FsCall call = ForMaster(TieredAuditProc, "TieredAuditProc",
                                req->has_fileletfid() ? req->fileletfid() : req->primaryfid());
  return Logged(call, CallFileServer(client(), call, req, resp));
}

int Tiering::GetContainerVcdStats(uint32_t cid, ContainerVcdStatsResponse* resp) {
  resp->Clear();
  ContainerVcdStatsRequest request;
  request.set_cid(cid);
  if (int err = AddCreds(client(), request.mutable_creds())) return err;
  // Built without ForMaster, so this query is not marked as an update.
  const FsCall call{ContainerVcdStatsProc, "ContainerVcdStatsProc", {cid, 0, 0}};
  const int err = CallFileServer(client(), call, &request, resp);
  if (err != 0) KTRACE(Client, Err, "ContainerVcdStatsProc failed with err: %d, cid: %u", err, cid);
  return err;
}

int Tiering::GetOffloadReadCookie(uint32_t cid, uint64_t* cookie) {
  ContainerInitiateOffloadRequest request;
  ContainerInitiateOffloadResponse response;
  request.set_cid(cid);
  if (int err = AddCreds(client(), request.mutable_creds())) return err;
  const FsCall call =
      ForMaster(ContainerInitiateOffloadProc, "ContainerInitiateOffloadProc", {cid, 0, 0});
  // *cookie is written only on success and keeps its old value otherwise.
  if (int err = CallFileServer(client(), call, &request, &response)) {
    KTRACE(Client, Err, " ContainerInitiateOffload failed with err %d for cid %u", err, cid);
    return err;
  }
  *cookie = response.cookie();
  return 0;
}

int Tiering::SendTieredDataPurgeReq(uint32_t rwCid, TieredDataPurgeRequest* req,
                                    std::vector<uint32_t>* staleCids) {
  // Emptied before the first return, so that the caller never finds containers of an earlier call.
  staleCids->clear();
  if (req->vcdlists().empty()) return EINVAL;
  // The request is addressed with the container from rwCid and the rest from the first list: rwCid
  // 5 and a first fid with cinum 7 and uniq 9 give {5, 7, 9}. The container number of that fid is
  // ignored.
  const FidMsg& first = req->vcdlists(0).fid();
  TieredDataPurgeResponse response;
  const FsCall call =
      ForMaster(TieredDataPurgeProc, "TieredDataPurgeProc", {rwCid, first.cinum(), first.uniq()});
  const int err = CallFileServer(client(), call, req, &response);
  if (err != 0) KTRACE(Client, Err, "TieredDataPurgeProc failed with err %d", err);
  // Copied even after an error. An error of the call itself then wins over ESTALE, which is
  // returned only if the call succeeded but named stale containers.
  staleCids->assign(response.stalecontainers().begin(), response.stalecontainers().end());
  if (err != 0 || staleCids->empty()) return err;
  KTRACE(Client, Err,
         "TieredDataPurgeProc returned stale containers,  Marking error for current request as "
         "ESTALE");
  return ESTALE;
}

}  // namespace kivo::fs
