// Tells file servers which data will be read soon, or no more. They may do as they like.
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/data/chunk_range.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {

static int Advise(CidCache& cache, uint32_t cid, const AdviseFileRequest& request) {
  RpcBinding* server;
  int serverId;
  if (int err = cache.GetBinding(cid, false, &server, &serverId)) return err;
  AdviseFileResponse response;
  ClientStatsRpcStart(FileServerProgramId, AdviseFileProc);
  const int err =
      RpcThr::SendRequest(server, FileServerProgramId, AdviseFileProc, &request, &response);
  ClientStatsRpcEnd(FileServerProgramId, AdviseFileProc);
  return err != 0 ? err : response.status();
}

int FileData::AdviseFidForRanges(uint32_t rwCid, AdviseFileRequest* request) {
  if (int err = client().AddCredentials(request->mutable_creds())) return err;
  const int err = Advise(*client().cidCache_, rwCid, *request);
  if (err != 0)
    KTRACE(Client, Err, "AdviseFidForRanges: Failed for fid %s with error %d",
           Fid(request->fid()).Text().c_str(), err);
  return err;
}

int FileData::AdviseFile(const Inode& inode, AdviseFileType type, uint64_t startOff,
                         uint64_t length, bool adviseFid) {
  AdviseFileRequest request;
  request.set_type(type);
  if (int err = client().AddCredentials(request.mutable_creds())) return err;
  const uint64_t fileSize = inode.fileSize();
  if (startOff >= fileSize) return 0;
  const uint64_t chunkSize = adviseFid ? 0 : inode.fattr(&KivClntFileAttr::chunkSize);
  uint64_t left = fileSize - startOff;
  if (length != 0) left = std::min(left, length);
  while (left > 0) {
    const ChunkPiece piece = NextPiece(chunkSize, true, startOff, left);
    Fid fid = inode.primaryFid_;
    if (!adviseFid && client().fidmap_->GetFidForOffset(inode, startOff, false, &fid) != 0)
      return 0;
    if (fid.cid != 0) {
      fid.Put(request.mutable_fid());
      request.set_offset(piece.offset);
      request.set_count(piece.length);
      (void)Advise(*client().cidCache_, fid.cid, request);  // advice that is lost does no harm
    }
    startOff += piece.length;
    left -= piece.length;
  }
  return 0;
}

}  // namespace kivo::fs
