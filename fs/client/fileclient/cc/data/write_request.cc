// Sends the bytes of write buffers to the file servers.
#include "fs/client/fileclient/cc/core/fscall.h"
#include "fs/client/fileclient/cc/core/kivclient.h"
#include "fs/client/fileclient/cc/core/process_init.h"
#include "fs/client/fileclient/cc/inode/idleflusher.h"
#include "fs/client/fileclient/cc/inode/shmem.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {

int KivClient::DoWriteRPC(Inode& inode, WriteFileRequest* request, bool allPagesFromShm,
                          std::span<const iovec> data, uint64_t offsetInPrimary,
                          bool* releaseShmPages) {
  CheckIfNewRpcsEnabled();
  request->set_needrespattrs(true);
  request->set_checkpermsforowner(!isFuseClient_);
  WriteFileResponse response;
  const FsCall call{FileWriteMCProc, "Write", request->fid(), /*isUpdate=*/true};
  const auto send = [&](const FsTry& attempt) {
    const bool isLocal =
        allPagesFromShm && configuredLocalIO && attempt.binding->IsPeerOnSameHost();
    request->set_isremote(!isLocal);
    if (isLocal) request->set_shmsegid(shmem.GetShmid());
    response.Clear();
    const int err =
        RpcThr::SendRequest(attempt.binding, FileServerProgramId, attempt.procedure, request,
                            &response, {.requestData = isLocal ? std::span<const iovec>() : data});
    if (isLocal && err != 0) *releaseShmPages = false;
    return FsReply{err, err ? 0 : response.status()};
  };
  if (int err = RunFsCall(*this, call, send, [&] { return DescribeFsCall(call); })) return err;

  // The reply's size is not that of the whole file.
  AttrMsg* attr = response.mutable_postopattr();
  attr->clear_type();
  attr->clear_size();
  if (attr->has_mtime() && TimeFromMsg(attr->mtime()) < inode.fattr(&KivClntFileAttr::mtime)) {
    attr->clear_mtime();
  }
  inode.SetAttrsFromMsg(*attr, false);

  const bool isInFile =
      inode.fattr(&KivClntFileAttr::dataInPrimaryFid) && offsetInPrimary < ClusterSize;
  if (!isInFile && !response.islastfilelet()) {
    const CredentialsMsg& writer = request->creds();
    idleFlusherList_->EnqueueInodeDeferredOp(inode, InodeDeferredOpType::SETMTIME, writer.uid(),
                                             writer.gids_size() > 0 ? writer.gids(0) : kNoGroup);
  }
  return 0;
}

}  // namespace kivo::fs
