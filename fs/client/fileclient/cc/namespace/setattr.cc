#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/namespace/entries.h"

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

Task<int> ops::SetAttr(Op& op, Fid fid, const KivClntFileAttr& attr, bool perm,
                       KivClntFileAttr* retAttr, bool flush) {
  const int mask = attr.mask;
  if (mask == 0 && !retAttr) co_return 0;
  if (mask == 0) co_return co_await GetAttr(op, fid, retAttr);
  if (((mask & UserBit) && attr.uid == -1) || ((mask & GroupBit) && attr.gid == -1) ||
      ((mask & ModeBit) && attr.mode == -1)) {
    co_return EINVAL;
  }
  if ((mask & TruncateBit) && attr.fileSize > INT64_MAX) co_return EFBIG;

  KivClient& client = op.client();
  InodeTab& itab = *client.itab_;
  SetattrRequest request;
  SetattrResponse response;
  if (int err = AddCreds(op, request.mutable_creds(), "SetAttr: AddCreds err", fid)) co_return err;
  fid.Put(request.mutable_node());
  PutChanges(attr, request.mutable_sattr());
  request.set_needrespattrs(true);
  if (client.SkipOwnerAccessCheck(mask)) {
    request.set_checkpermsforowner(false);
  } else if (mask & TruncateBit) {
    request.set_checkpermsforowner(perm);
  }

  const bool resizes = mask & TruncateBit;
  InodeRef inUse;
  if (resizes || flush) inUse = itab.Lookup(fid);
  uint64_t oldSize = 0;
  if (inUse) {
    (void)co_await inUse->SendBuffers(op);
    if (mask & AtimeBit) (void)co_await inUse->FlushAtimeUpdates(op);  // or it would undo this one
    oldSize = inUse->fileSize();
    if (resizes) inUse->SetTruncatedSize(attr.fileSize);
  }
  const uint64_t asked = itab.Now();
  const int err = co_await DoSetAttr(op, &request, &response);
  // Also after an error: the server may have done it, and only its answer was lost.
  if (resizes) {
    client.fidmap_->ClearAllEntriesForFid(fid);
    if (const InodeRef open = itab.Lookup(fid)) open->OutdateTieredTokens();
  }
  // Pages cached by readers count no more: all, if it is now up to others who may read them; else
  // those past the new end.
  if (mask & (ModeBit | UserBit | GroupBit | CompositePolicyIdBit)) itab.IncrementVersion(fid, 0);
  if (err != 0) {
    if (resizes && inUse) {
      if (inUse->fileSize() == attr.fileSize) inUse->SetTruncatedSize(oldSize);
      inUse->set_filesize(oldSize);  // also if a write has made it grow meanwhile
      inUse->ForgetWritten();
    }
    itab.Invalidate(fid, /*force=*/true);
    KTRACE(Client, Err, "Setattr failed, error %s(%d), Fid %s", STRERROR(err), err,
           fid.Text().c_str());
    co_return err;
  }
  if (resizes) itab.IncrementVersion(fid, attr.fileSize);
  if (!response.has_attr()) {
    itab.Invalidate(fid, /*force=*/true);
    if (!retAttr) co_return 0;
    co_return co_await GetAttr(op, fid, retAttr);
  }
  itab.Changed(fid, {response.attr(), asked}, resizes);
  // Only the server can tell what else, a write or another cut, came before this one; and only once
  // it has all that was written.
  if (resizes && !inUse) inUse = itab.Lookup(fid);  // opened meanwhile
  if (resizes && inUse &&
      (inUse->HasPendingBuffers() || inUse->fileSize() != attr.fileSize ||
       !inUse->fattr(&KivClntFileAttr::valid))) {
    (void)co_await inUse->SendBuffers(op);
    inUse->ForgetWritten();
    itab.Invalidate(fid, /*force=*/true);
    KivClntFileAttr now;
    (void)co_await GetAttr(op, fid, &now);  // after an error the next open asks again
  }
  if (retAttr) {
    GetAttrFromMsg(response.attr(), retAttr);
    retAttr->fid = fid;
  }
  co_return 0;
}

Task<int> ops::DoSetAttr(Op& op, SetattrRequest* request, SetattrResponse* response) {
  return CallFileServer(op, {SetattrSUProc, "SetattrSUProc", request->node(), true}, request,
                        response);
}

}  // namespace kivo::fs
