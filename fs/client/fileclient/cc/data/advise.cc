// Tells file servers which data will be read soon, or no more. They may do as they like.
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/data/chunk_range.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

// Tells the servers of a range's fids that its data will or will not be needed. A request gets its
// type, token and credentials once from Begin; SetRange then puts in the fid and range, which
// ops::AdviseFile does anew for each piece of the file. Pieces go out one after another through
// this function, which sends once to the server that the container cache names. ops::AdviseFid
// goes through CallFileServer instead, and the FileData methods run such tasks for a thread that
// waits.
Task<int> Advise(Op& op, uint32_t cid, const AdviseFileRequest& request) {
  RpcBinding* server;
  int serverId;
  if (int err = co_await op.client().cidCache_->GetBinding(op, cid, false, &server, &serverId)) {
    co_return err;
  }
  AdviseFileResponse response;
  ClientStatsRpcStart(FileServerProgramId, AdviseFileProc);
  const int err =
      co_await Send(op, server, FileServerProgramId, AdviseFileProc, &request, &response);
  ClientStatsRpcEnd(FileServerProgramId, AdviseFileProc);
  // The status in the reply counts only when the call itself came through.
  co_return err != 0 ? err : response.status();
}

// Fills in what stays the same for all pieces of a range, so it runs once, before SetRange. A type
// that the protocol does not know is refused with EINVAL while the request is still empty.
int Begin(Op& op, AdviseFileType type, const AdviseOptions& options, AdviseFileRequest* request) {
  if (!AdviseFileType_IsValid(type)) return EINVAL;
  request->set_type(type);
  if (options.accessToken) {
    request->set_tieredaccesstoken(*options.accessToken);
    request->set_tieredtokenexpirytime(options.tokenExpiryTime);
  }
  const int err = op.AddCredentials(request->mutable_creds());
  if (err != 0) KTRACE(Client, Err, "AdviseFile: AddCreds error %s(%d)", STRERROR(err), err);
  return err;
}

void SetRange(const Fid& fid, uint64_t offset, uint64_t length, AdviseFileRequest* request) {
  fid.Put(request->mutable_fid());
  request->set_offset(offset);
  request->set_count(length);
}

}  // namespace

Task<int> ops::AdviseFile(Op& op, const Inode& inode, AdviseFileType type, uint64_t startOff,
                          uint64_t length, AdviseOptions options) {
  AdviseFileRequest request;
  if (int err = Begin(op, type, options, &request)) co_return err;
  const uint64_t fileSize = inode.fileSize();
  // Without this, the subtraction below would wrap round to a huge length for a start behind the
  // end.
  if (startOff >= fileSize) co_return 0;
  Inode::Layout layout = inode.layout();
  // With a chunk size of 0, NextPiece gives back the whole range at its offset in the file, so the
  // loop runs once.
  if (options.adviseFid) layout.chunkSize = 0;
  uint64_t left = fileSize - startOff;
  // In a file of 1000 bytes, a start of 200 leaves 800, both with a length of 0 and with one of
  // 5000.
  if (length != 0) left = std::min(left, length);
  while (left > 0) {
    const ChunkPiece piece = NextPiece(layout.chunkSize, layout.dataInPrimaryFid, startOff, left);
    Fid fid;
    if (options.adviseFid) {
      fid = inode.primaryFid_;
    } else if (int err = co_await op.client().fidmap_->GetFidForOffset(op, inode, startOff, false,
                                                                       &fid)) {
      // This ends the advice for the rest of the range too, not just for this piece.
      co_return op.waits() ? 0 : err;
    }
    // A hole has no container and so no server to tell; the loop steps over it.
    if (fid.cid != 0) {
      SetRange(fid, piece.offset, piece.length, &request);
      (void)co_await Advise(op, fid.cid, request);  // advice that is lost does no harm
    }
    startOff += piece.length;
    left -= piece.length;
  }
  co_return 0;
}

Task<int> ops::AdvisePiece(Op& op, Fid fid, AdviseFileType type, uint64_t offset, uint64_t length,
                           AdviseOptions options) {
  AdviseFileRequest request;
  if (int err = Begin(op, type, options, &request)) co_return err;
  SetRange(fid, offset, length, &request);
  co_return co_await Advise(op, fid.cid, request);
}

Task<int> ops::AdviseFid(Op& op, Fid fid, uint64_t offset, uint64_t length, bool needsToBeCached) {
  AdviseFileRequest request;
  AdviseFileResponse response;
  const AdviseFileType type = needsToBeCached ? ADVISE_FILE_WILLNEED : ADVISE_FILE_DONTNEED;
  if (int err = Begin(op, type, {}, &request)) co_return err;
  SetRange(fid, offset, length, &request);
  const FsCall call{AdviseFileProc, "AdviseFileProc", fid};
  co_return co_await CallFileServer(op, call, &request, &response);
}

// Adds credentials to the caller's own request. The server is chosen by `rwCid`, not by the fid in
// the request.
int FileData::AdviseFidForRanges(uint32_t rwCid, AdviseFileRequest* request) {
  if (int err = client().AddCredentials(request->mutable_creds())) return err;
  Op op(client());
  const int err = op.Wait(Advise(op, rwCid, *request));
  if (err != 0) {
    KTRACE(Client, Err, "AdviseFidForRanges: Failed for fid %s with error %d",
           Fid(request->fid()).Text().c_str(), err);
  }
  return err;
}

int FileData::AdviseFile(const Inode& inode, AdviseFileType type, uint64_t startOff,
                         uint64_t length, bool adviseFid) {
  Op op(client());
  return op.Wait(ops::AdviseFile(op, inode, type, startOff, length, {.adviseFid = adviseFid}));
}

}  // namespace kivo::fs
