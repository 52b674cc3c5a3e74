// Makes what was written to a file durable.
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {

// Calls sync(fid) for all that hold bytes of the file, its own fid last.
template <class Sync>
static int ForEachFid(KivClient& client, const Inode& inode, Sync sync) {
  const uint64_t chunkSize = inode.fattr(&KivClntFileAttr::chunkSize);
  if (chunkSize != 0) {
    // The first chunk has a fid of its own, too, for what does not lie in the file's.
    for (uint64_t offset = std::min(ClusterSize, chunkSize - 1);;
         offset = (offset / chunkSize + 1) * chunkSize) {
      Fid fid;
      bool eof = false;
      if (int err = client.fidmap_->GetFidForOffset(inode, offset, false, &fid, nullptr, &eof)) {
        return err;
      }
      if (eof) break;
      if (fid.cid == 0 || fid == inode.primaryFid_) continue;
      if (int err = sync(fid)) return err;
    }
  }
  return sync(inode.primaryFid_);
}

static int SendSync(KivClient& client, const Fid& fid, SyncFileAndConfirmRequest* request,
                    SyncFileAndConfirmResponse* response) {
  fid.Put(request->mutable_fid());
  const int err = CallFileServer(
      client, {SyncFileAndConfirmProc, "SyncFileAndConfirmProc", fid, true}, request, response);
  if (err != 0) {
    KTRACE(Client, Err, "SyncFileAndConfirmProc, failed for fid %s, error %d(%s)",
           fid.Text().c_str(), err, STRERROR(err));
  }
  return err;
}

int FileData::SyncFileAndConfirm(const Fid& fid, const SyncOptions& options, AttrMsg* respAttr) {
  SyncFileAndConfirmRequest request;
  SyncFileAndConfirmResponse response;
  request.set_confirmcreate(options.confirmCreate);
  if (respAttr) request.set_needrespattrs(true);
  if (options.maxOff != 0) {
    request.set_minoff(options.minOff);
    request.set_maxoff(options.maxOff);
  }
  if (options.verifyBlocks != 0) request.set_verifynumlogicalblocks(options.verifyBlocks);
  if (options.verifyParent) options.verifyParent->Put(request.mutable_verifyparent());
  if (options.sattr) *request.mutable_sattr() = *options.sattr;
  const uint64_t asked = client().itab_->changes();
  if (int err = SendSync(client(), fid, &request, &response)) return err;
  if (respAttr && response.has_postopattr()) {
    *respAttr = response.postopattr();
    client().itab_->Refresh(fid, {*respAttr, asked});
  }
  return 0;
}

int FileData::SyncFileAndConfirm(Inode& inode, const SyncOptions& options, AttrMsg* respAttr) {
  // Bytes that were lost on their way are no less lost for a sync of the others.
  if (int err = inode.FlushBuffers()) return err;
  return ForEachFid(client(), inode, [&](const Fid& fid) {
    if (fid == inode.primaryFid_) return SyncFileAndConfirm(fid, options, respAttr);
    SyncFileAndConfirmRequest request;
    SyncFileAndConfirmResponse response;
    return SendSync(client(), fid, &request, &response);
  });
}

int FileData::SyncFile(const Inode& inode) {
  return ForEachFid(client(), inode, [&](const Fid& fid) {
    SyncFileRequest request;
    SyncFileResponse response;
    fid.Put(request.mutable_node());
    request.set_invalcache(false);
    request.set_needrespattrs(false);
    return CallFileServer(client(), {SyncFileProc, "SyncFileProc", fid, true}, &request, &response);
  });
}

}  // namespace kivo::fs
