// The entries of the tasks, in both forms.
#include "fs/client/fileclient/cc/tier/tiering.h"

#include "fs/client/fileclient/cc/base/sync_wrapper.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tier/ops.h"
#include "fs/client/fileclient/cc/tier/vol_cache.h"

namespace kivo::fs {

// Needs the full VolCache type, which the header only declares. That is why the constructor stands
// here, after vol_cache.h is included.
Tiering::Tiering() : volCache_(std::make_unique<VolCache>()), batches_(NewBatches()) {}
// Defaulted here and not in the header, because deleting what the unique_ptr holds needs VolCache
// to be complete.
Tiering::~Tiering() = default;

// Leaves volCache_ null, and GetVolCache dereferences it unchecked, so nothing may ask for the
// cache after this. A second call does nothing. batches_ is const and stays until the destructor.
void Tiering::CloseTiering() { volCache_.reset(); }

int Tiering::TieredReadRPC(Inode& inode, uint64_t reqOff, std::span<const iovec> buffers, bool* eof,
                           const ReadOptions& options) {
  // Lives on this stack frame, so the call has to wait for the task before it returns; the task
  // holds a reference to it.
  Op op(client());
  return SyncWrapper::Count(op, inode.primaryFid_,
                            ReadTiered(op, inode, reqOff, buffers, 0, eof, options));
}

// The read may go on after this returns. The inode, the iovec array behind the span, its buffers,
// `eof` and `wa` must therefore live until it is done. `options` need not, as ReadTiered takes
// them by value.
void Tiering::TieredRead(Inode& inode, uint64_t reqOff, std::span<const iovec> buffers, bool* eof,
                         const ReadOptions& options, const CredentialsMsg* creds, CallbackFunc cb,
                         void* cbArg, TieredReadWA* wa) {
  // Comes before ReadTiered is given *wa. If it returns false, no task is made and `wa` is left
  // alone from here on.
  if (!EnterCounting(wa, client(), creds, cb, cbArg)) return;
  // The 0 is the count of bytes already in the buffers: this entry starts a read afresh, while
  // other callers of ReadTiered may go on with one.
  wa->Start(QueueOf(inode.primaryFid_), ReadTiered(*wa, inode, reqOff, buffers, 0, eof, options),
            cb, cbArg);
}

int Tiering::GetECProps(const Fid& fid, bool* isECTier, uint64_t* ecStripeletSize) {
  Op op(client());
  return op.Wait(ops::GetECProps(op, fid, isECTier, ecStripeletSize));
}

void Tiering::GetECProps(const Fid& fid, bool* isECTier, uint64_t* ecStripeletSize,
                         const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                         GetECPropsWA* wa) {
  // The caller's credentials go in here, before the task is made; the blocking form has no such
  // parameter and builds its Op from the client alone.
  if (!Enter(wa, client(), creds, cb, cbArg)) return;
  wa->Start(QueueOf(fid), ops::GetECProps(*wa, fid, isECTier, ecStripeletSize), cb, cbArg);
}

int Tiering::SendReqToTIRNGw(const Fid& fid, uint16_t procedure,
                             const google::protobuf::MessageLite& request,
                             google::protobuf::MessageLite* response, const RpcCallOptions& data) {
  Op op(client());
  return op.Wait(ops::SendReqToTIRNGw(op, fid, procedure, request, response, data));
}

void Tiering::SendReqToTIRNGw(const Fid& fid, uint16_t procedure,
                              const google::protobuf::MessageLite& request,
                              google::protobuf::MessageLite* response, const RpcCallOptions& data,
                              CallbackFunc cb, void* cbArg, SendReqToTIRNGwWA* wa) {
  // Null because this entry, unlike the other ones with a callback, takes no credentials.
  if (!Enter(wa, client(), nullptr, cb, cbArg)) return;
  wa->Start(QueueOf(fid), ops::SendReqToTIRNGw(*wa, fid, procedure, request, response, data), cb,
            cbArg);
}

int Tiering::GetTirnGatewayInfo(uint32_t cid, std::vector<GatewayInfo>* gateways, size_t capacity,
                                bool refresh) {
  CidCache& cache = *client().cidCache_;
  const uint32_t rwCid = cache.GetRWCid(cid);
  // The entry is dropped under the RW cid if there is one: for cid 7 with RW cid 5 that of 5 goes,
  // and with 0, meaning none, that of 7. It must happen before the lookup below, or that could
  // answer from the old entry.
  if (refresh) cache.RemoveEntryForCid(rwCid != 0 ? rwCid : cid);
  // Asks with the cid as given, even when the entry removed was that of its RW cid.
  return cache.GetTirnGatewayInfo(cid, gateways, capacity);
}

int Tiering::GetClusterDesc(const Fid& fid, uint64_t clusterIdx, uint32_t count,
                            ScanFileClustersResponse* resp, bool needVcdLocationToken,
                            bool isTierFileOp) {
  Op op(client());
  return op.Wait(
      ops::GetClusterDesc(op, fid, clusterIdx, count, resp, needVcdLocationToken, isTierFileOp));
}

void Tiering::GetClusterDesc(const Fid& fid, uint64_t clusterIdx, uint32_t count,
                             ScanFileClustersResponse* resp, bool needVcdLocationToken,
                             bool isTierFileOp, const CredentialsMsg* creds, CallbackFunc cb,
                             void* cbArg, GetClusterDescWA* wa) {
  if (!Enter(wa, client(), creds, cb, cbArg)) return;
  wa->Start(
      QueueOf(fid),
      ops::GetClusterDesc(*wa, fid, clusterIdx, count, resp, needVcdLocationToken, isTierFileOp),
      cb, cbArg);
}

}  // namespace kivo::fs
