#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

void PutChanges(const KivClntFileAttr& attr, SetattrMsg* change) {
  const auto isSet = [&](BitMask bit) { return (attr.mask & bit) != 0; };
  if (isSet(ModeBit)) change->set_mode(attr.mode);
  if (isSet(UserBit)) change->set_uid(attr.uid);
  if (isSet(GroupBit)) change->set_gid(attr.gid);
  if (isSet(TruncateBit)) change->set_size64(attr.fileSize);
  if (isSet(MtimeBit)) PutTime(attr.mtime, change->mutable_mtime());
  if (isSet(AtimeBit)) PutTime(attr.atime, change->mutable_atime());
  if (isSet(TruncateBit) || (isSet(ServerMtimeBit) && !isSet(MtimeBit))) {
    change->set_setservermtime(true);
  }
  if (isSet(TruncateBit) || isSet(ServerCtimeBit)) change->set_setserverctime(true);
  if (isSet(WireSecureBit)) change->set_wiresecurityenabled(attr.wireSecurityEnabled);
  if (isSet(DiskFlushBit)) change->set_diskflushenabled(attr.diskFlushEnabled);
  if (isSet(CompressBit)) change->set_cancompress(attr.canCompress);
  if (isSet(ChunkSizeBit)) change->set_chunksize(attr.chunkSize);
  if (isSet(CompressorTypeBit)) change->set_compressortype(attr.compressorType);
  if (isSet(AuditBit)) change->set_audit(attr.audit);
  if (isSet(CompositePolicyIdBit)) change->set_compositepolicyid(attr.compositePolicyId);
}

}  // namespace

// The daemon has checked by then who may do that.
bool FileNames::SkipOwnerAccessCheck(int mask) const {
  constexpr int kChecked =
      UserBit | GroupBit | MtimeBit | AtimeBit | ModeBit | TruncateBit | ServerCtimeBit;
  return client().isFuseClient_ && (mask & kChecked) != 0;
}

int FileNames::SetAttr(const Fid& fid, const KivClntFileAttr& attr, bool perm,
                       KivClntFileAttr* retAttr, bool flush) {
  const int mask = attr.mask;
  if (mask == 0) return retAttr ? GetAttr(fid, retAttr) : 0;
  if (((mask & UserBit) && attr.uid == -1) || ((mask & GroupBit) && attr.gid == -1) ||
      ((mask & ModeBit) && attr.mode == -1)) {
    return EINVAL;
  }

  SetattrRequest request;
  SetattrResponse response;
  fid.Put(request.mutable_node());
  PutChanges(attr, request.mutable_sattr());
  request.set_needrespattrs(true);
  if (SkipOwnerAccessCheck(mask)) {
    request.set_checkpermsforowner(false);
  } else if (mask & TruncateBit) {
    request.set_checkpermsforowner(perm);
  }

  // The writers hear of it when their bytes can't be sent.
  const InodeRef resized = mask & TruncateBit ? client().itab_->Lookup(fid) : InodeRef();
  const uint64_t oldSize = resized ? resized->fileSize() : 0;
  if (resized) {
    client().itab_->FlushBuffersOnTruncate(fid, attr.fileSize);
  } else if (flush) {
    (void)client().itab_->FlushBuffers(fid);
  }
  const uint64_t asked = client().itab_->changes();
  const int err = DoSetAttr(&request, &response);
  // Also after an error: the server may have done it, and only its answer was lost.
  if (mask & TruncateBit) client().fidmap_->ClearAllEntriesForFid(fid);
  if (err != 0) {
    if (resized && resized->fileSize() == attr.fileSize) resized->SetTruncatedSize(oldSize);
    KTRACE(Client, Err, "Setattr failed, error %s(%d), Fid %s", STRERROR(err), err,
           fid.Text().c_str());
    return err;
  }
  // Pages cached by readers count no more: those past the new end, or all, if it is now up to
  // others who may read them.
  if (mask & (TruncateBit | ModeBit | UserBit | GroupBit)) {
    client().itab_->IncrementVersion(fid, mask & TruncateBit ? attr.fileSize : 0);
  }
  if (!response.has_attr()) return retAttr ? GetAttr(fid, retAttr, {.skipCacheRead = true}) : 0;
  client().itab_->Changed(fid, {response.attr(), asked});
  if (retAttr) {
    GetAttrFromMsg(response.attr(), retAttr);
    retAttr->fid = fid;
  }
  return 0;
}

int FileNames::DoSetAttr(SetattrRequest* request, SetattrResponse* response) {
  return CallFileServer(client(), {SetattrSUProc, "SetattrSUProc", request->node(), true}, request,
                        response);
}

}  // namespace kivo::fs
