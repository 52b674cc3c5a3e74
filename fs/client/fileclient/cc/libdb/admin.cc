// kivo_admin.h: what KivClient and SecurityHelper have, for programs without our headers.
#include <algorithm>
#include <span>
#include <vector>

#include "baseutils/src/cc/security_helper.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/base/thread_pool.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/daemon/call.h"
#include "fs/client/fileclient/cc/libdb/check.h"
#include "fs/common/errors.h"
#include "fs/proto/fileserver.pb.h"
#include "include/kivo/kivo_admin.h"

namespace kivo::fs {
namespace {

// Any binding of gni.h is a pointer to one of ours.
std::vector<RpcBinding*> ToBindings(const uint64_t* bindings, int count) {
  std::vector<RpcBinding*> divas;
  // A null array gives an empty vector whatever count says, and so does a negative count. The
  // pointers are copied; the bindings stay the caller's.
  for (int i = 0; bindings && i < count; ++i) {
    divas.push_back(reinterpret_cast<RpcBinding*>(bindings[i]));
  }
  return divas;
}

// Asks as the calling thread's user, unless the request names somebody.
template <class Request, class Call>
int AsCaller(KivClient* client, Request* request, const Call& call) {
  // Credentials that came with the request are used and left in it; the clearing below concerns
  // those added here.
  if (request->has_creds()) return call();
  // If none can be had, call is skipped and the error returned. mutable_creds has made the field
  // by then, so it is cleared on that path too; left in place, it would make the next use return
  // above as if the request named somebody.
  int err = client->AddCredentials(request->mutable_creds());
  if (err == 0) err = call();
  request->clear_creds();  // it may be sent again, later or for another user
  return err;
}

}  // namespace

// ---- Snapshots

int createSnapshot(KivClient* client, const char* volume, int volId, uint32_t rootCid,
                   const char* snapshot, bool mirrorSnapshot, int64_t expirationTime,
                   const char* username) {
  // In a forked child Check gives ENOTCONN whatever the arguments are; otherwise a missing one
  // gives EINVAL. username is not among those required.
  if (int err = Check(client && volume && snapshot)) return err;
  return client->createSnapshot(volume, volId, rootCid, snapshot, mirrorSnapshot, expirationTime,
                                username);
}

int GetSnapshotList(KivClient* client, uint32_t cid, SnapshotList* snapshots) {
  if (int err = Check(client && snapshots)) return err;
  return client->GetSnapshotList(cid, snapshots);
}

// ---- Containers

int GetInodesLight(KivClient* client, uint32_t cid, uint64_t startInum, uint32_t* count, bool* eof,
                   MiniInodeMsg* inodes) {
  if (int err = Check(client && count && eof && inodes)) return err;
  return client->GetInodesLight(cid, startInum, count, eof, inodes);
}

int GetInodes(KivClient* client, uint32_t cid, uint32_t snapCid, InodeIteratorCookie* cookie,
              bool* eof, InodeListMsg* inodes) {
  if (int err = Check(client && cookie && eof && inodes)) return err;
  return client->GetInodes(cid, snapCid, cookie, eof, inodes);
}

int GetContainerList(KivClient* client, int volId, bool needTirnGwInfo, int* cids, int* numCids,
                     diva::ContainersInfo* containers, int* startCid, bool* hasMore) {
  // needTirnGwInfo decides which result is wanted: containers when it is true, cids when it is
  // false. The other pointer may be null.
  const bool hasRoom = needTirnGwInfo ? containers != nullptr : cids != nullptr;
  if (int err = Check(client && hasRoom && numCids && startCid && hasMore)) return err;
  return client->GetContainerList(volId, needTirnGwInfo, cids, numCids, containers, startCid,
                                  hasMore);
}

// Returns 0 when the call is refused, and *err tells why: a null client gives 0 with EINVAL. err
// itself may be null.
uint32_t GetRWContainerId(KivClient* client, uint32_t cid, int* err) {
  int unused;
  // Refers to the caller's variable or to the local one, so the lines below need no further null
  // checks.
  int& result = err ? *err : unused;
  result = Check(client);
  return result == 0 ? client->GetRWContainerId(cid, &result) : 0;
}

// ---- Tiered data

int GetVcdListFromContainer(KivClient* client, ContainerVcdListRequest* request,
                            ContainerVcdListResponse* response) {
  if (int err = Check(client && request && response)) return err;
  // Through AsCaller, so the request comes back without creds unless it had them on entry.
  return AsCaller(client, request,
                  [&] { return client->GetVcdListFromContainer(request, response); });
}

int GetContainerVcdStats(KivClient* client, uint32_t cid, ContainerVcdStatsResponse* response) {
  if (int err = Check(client && response)) return err;
  return client->GetContainerVcdStats(cid, response);
}

int GetOffloadReadCookie(KivClient* client, uint32_t cid, uint64_t* cookie) {
  if (int err = Check(client && cookie)) return err;
  return client->GetOffloadReadCookie(cid, cookie);
}

int SendTieredDataPurgeReq(KivClient* client, uint32_t rwCid, TieredDataPurgeRequest* request,
                           uint32_t* staleCids, int* numStale) {
  // A caller that wants just the number may pass null for staleCids with *numStale 0.
  if (int err = Check(client && request && numStale && (staleCids || *numStale == 0))) return err;
  std::vector<uint32_t> stale;
  const int err = AsCaller(client, request,
                           [&] { return client->SendTieredDataPurgeReq(rwCid, request, &stale); });
  // Copies as many as fit and then reports how many there were. With room for 2 and 5 found, 2 are
  // copied and *numStale becomes 5, which tells the caller that 3 are missing. A negative room
  // counts as 0. The room has to be read here, before the next line overwrites it.
  std::copy_n(stale.begin(), std::clamp<int>(*numStale, 0, stale.size()), staleCids);
  *numStale = stale.size();
  // An array that was too short is no error: the code is that of the request alone, and *numStale
  // is written after a failed request too.
  return err;
}

int SendTieredAuditReq(KivClient* client, TieredAuditRequest* request,
                       TieredAuditResponse* response) {
  if (int err = Check(client && request && response)) return err;
  return client->SendTieredAuditReq(request, response);
}

// ---- Moving many files

int newPendingFids(KivClient* client, const FuseFid* fids, int numFids, bool lastSetOfFids,
                   bool stopPrinter) {
  // An empty set is allowed, with fids null, so a caller can pass on just the two flags. A
  // negative count is refused because span would turn it into a huge size.
  if (int err = Check(client && (numFids == 0 || (fids && numFids > 0)))) return err;
  std::vector<Fid> pending;
  for (const FuseFid& fid : std::span(fids, numFids)) pending.push_back(ToFid(&fid));
  client->newPendingFids(pending, lastSetOfFids, stopPrinter);
  return 0;
}

int getNextBatch(KivClient* client, FuseFid* fids, int* numFids) {
  if (int err = Check(client && fids && numFids)) return err;
  // EDEADLK is the code for a wait that would block itself. On a client queue the batch is not
  // even asked for, so no fids are taken and lost.
  if (KivoThreadPool::IsOnClientQueue()) return EDEADLK;
  // The caller's array has to hold a whole batch: *numFids receives the count and is not read as a
  // limit.
  const std::vector<Fid> batch = client->getNextBatch();
  std::ranges::transform(batch, fids, ToFuseFid);
  *numFids = batch.size();
  return 0;
}

// There is no way to return an error here, so a null client makes the call do nothing;
// printerThread and setNumChunks do the same.
void newCompletedFidCount(KivClient* client, int count) {
  if (client) client->newCompletedFidCount(count);
}

void getFileTransferStats(KivClient* client, int* completedFids, int* numPendingFidsTotal,
                          int* currPendingFids, bool* stopPrinter) {
  // Taken in one call, so the four numbers come from the same answer. Without a client they are
  // those of a fresh TransferStats. An out parameter that is null is skipped.
  const Tiering::TransferStats stats =
      client ? client->getFileTransferStats() : Tiering::TransferStats();
  if (completedFids) *completedFids = stats.completedFids;
  if (numPendingFidsTotal) *numPendingFidsTotal = stats.numPendingFidsTotal;
  if (currPendingFids) *currPendingFids = stats.currPendingFids;
  if (stopPrinter) *stopPrinter = stats.stopPrinter;
}

void printerThread(KivClient* client) {
  if (client) client->printerThread();
}

// Has the signature of a pthread start routine. The argument has to be a KivClient pointer passed
// as void*, since the cast back cannot check it; null ends at once.
void* printerThreadStatic(void* client) {
  printerThread(static_cast<KivClient*>(client));
  return nullptr;
}

void setNumChunks(KivClient* client, int numChunks) {
  if (client) client->numChunks_ = numChunks;
}

// ---- Files without a name

int CreateDanglingWithTimeout(KivClient* client, uint32_t cid, uint32_t chunkSize, FuseFid* fid) {
  if (int err = Check(client && fid)) return err;
  // The new fid goes to a local first, so *fid keeps its old value when the call fails.
  Fid made;
  const DanglingOptions options{.subtype = FSTRegNoParent, .chunkSize = chunkSize};
  const int err = client->CreateDanglingWithTimeout(cid, options, &made);
  if (err == 0) *fid = ToFuseFid(made);
  return err;
}

int CreateConfirm(KivClient* client, const FuseFid* fid) {
  if (int err = Check(client && fid)) return err;
  return client->CreateConfirm(ToFid(fid));
}

int PunchHole(KivClient* client, const FuseFid* fid, uint32_t firstCluster, uint32_t lastCluster,
              FuseFileAttr* attr) {
  if (int err = Check(client && fid && attr)) return err;
  KivClntFileAttr known;
  if (int err = client->PunchHole(ToFid(fid), firstCluster, lastCluster, &known)) return err;
  // Set to the caller's fid, so that the converted attributes name the file that was asked for.
  known.fid = ToFid(fid);
  // The hole has been made by now, so an error from the conversion does not mean that the file is
  // unchanged.
  return fuseConvertToFuseFileAttrs(&known, attr);
}

// ---- Requests that name a file by its fid

int SendKVStoreMultiOpDBRequest(KivClient* client, KvStoreMultiOpDBRequest* request,
                                KvStoreMultiOpDBResponse* response) {
  // The fid inside the request is also the target of the call. Reading an unset one would give
  // protobuf's default message instead of an error, hence the test with has_fid.
  if (int err = Check(client && request && request->has_fid() && response)) return err;
  return PositiveCode(client->SendKVStoreMultiOpDBRequest(request->fid(), request, response));
}

int AdviseFidForRanges(KivClient* client, uint32_t rwCid, AdviseFileRequest* request) {
  if (int err = Check(client && request)) return err;
  return PositiveCode(client->AdviseFidForRanges(rwCid, request));
}

// ---- Services of the cluster's own hosts

void enablePrivilegedProcessAccess(bool enable) { isPrivilegedProcess = enable; }

// ---- Services of a secure cluster

int AddNewKivoServerTicketEntries() { return SecurityHelper::AddNewKivoServerTicketEntries(); }

// Results and refusals both go through cb: a null cluster calls it with EINVAL on this thread,
// before the function returns. Without cb nothing is started. Null bindings are no error, as
// ToBindings makes an empty list of them.
void PopulateKivoServerKey(const uint64_t* bindings, int numBindings, const char* cluster,
                           bool checkKeyPresence, CallbackFunc cb, void* arg) {
  if (!cb) return;
  if (int err = Check(cluster)) return cb(arg, err);
  SecurityHelper::PopulateKivoServerKey(ToBindings(bindings, numBindings), cluster,
                                        checkKeyPresence, cb, arg);
}

void PopulateKivoServerTicket(const uint64_t* bindings, int numBindings, const char* cluster,
                              const char* targetCluster, ServerKeyType type, CallbackFunc cb,
                              void* arg) {
  if (!cb) return;
  // Both cluster names are required; a missing one is reported through cb like above.
  if (int err = Check(cluster && targetCluster)) return cb(arg, err);
  SecurityHelper::PopulateKivoServerTicket(ToBindings(bindings, numBindings), cluster,
                                           targetCluster, type, cb, arg);
}

}  // namespace kivo::fs
