// Attributes of files, their access times, and root directories.

#include "fs/client/fileclient/cc/core/backoff.h"
#include "fs/client/fileclient/cc/core/fscall.h"
#include "fs/client/fileclient/cc/core/kivclient.h"
#include "fs/client/fileclient/cc/inode/idleflusher.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {

std::atomic<bool> g_isNfs4Client = false;

int KivClient::GetAttr(const Fid& fid, KivClntFileAttr* attr, const GetAttrOptions& options) {
  if (!options.skipCacheRead && itab_->FillFattrFromInodeCache(fid, attr, isFuseClient_)) return 0;
  const uint64_t asked = itab_->changes();
  if (int err = DoGetAttr(fid, attr, options)) return err;
  itab_->Refresh(attr->fid, {*attr, asked});
  return 0;
}

int KivClient::DoGetAttr(const Fid& fid, KivClntFileAttr* attr, const GetAttrOptions& options) {
  GetattrRequest request;
  GetattrResponse response;
  fid.Put(request.mutable_node());
  request.set_fromnfs(g_isNfs4Client);
  if (options.userCreds) {
    *request.mutable_creds() = *options.userCreds;
  } else if (int err = AddCredentials(request.mutable_creds(), options.username)) {
    return err;
  }
  const FsCall call{.procedure = GetattrProc,
                    .name = "GetattrProc",
                    .fid = fid,
                    .forceSoftMount = options.forceSoftMount};
  if (int err = CallFileServer(*this, call, &request, &response)) return err;
  KivClntFileAttr told;
  GetAttrFromMsg(response.attr(), &told);
  told.fid = fid;
  if (fid.uniq == 0) told.fid.uniq = response.attr().childuniq();
  *attr = std::move(told);
  return 0;
}

bool KivClient::GetAttrFromCache(const Fid& fid, KivClntFileAttr* attr) {
  return itab_->FillFattrFromInodeCache(fid, attr, /*isFuse=*/false);
}

bool KivClient::GetFileSizeFromCache(const Fid& fid, uint64_t* size) {
  return itab_->FileSizeFromCache(fid, size);
}

int KivClient::GetFileSize(const Fid& fid, uint64_t* size, const char* username) {
  KivClntFileAttr attr;
  const int err = DoGetAttr(fid, &attr, {.username = username});
  *size = attr.fileSize;
  return err;
}

void KivClient::CheckAndUpdateAtime(Inode& inode) {
  constexpr uint32_t kCheckEverySecs = 3600;
  const KivoClusterDefaults& defaults = KivoClusterDefaults::default_instance();
  const uint32_t cid = inode.primaryFid_.cid;
  const bool isSnapshot = cid > defaults.snapcontainermin() && cid <= defaults.snapcontainermax();
  if (isSnapshot || !inode.fattr(&KivClntFileAttr::atimeUpdateNeeded)) return;

  // One of all the readers looks into it.
  const uint32_t now = NowSecs();
  uint32_t last = inode.lastAtimeUpdateChecked_;
  if (now <= last + kCheckEverySecs ||
      !inode.lastAtimeUpdateChecked_.compare_exchange_strong(last, now) ||
      !inode.isAtimeUpdateNeeded()) {
    return;
  }
  CredentialsMsg reader;
  if (AddCredentials(&reader) != 0) return;  // the read itself says why
  idleFlusherList_->EnqueueInodeDeferredOp(inode, InodeDeferredOpType::SETATIME, reader);
}

int KivClient::DoUpdateAtime(const Fid& fid) {
  SetattrRequest request;
  SetattrResponse response;
  fid.Put(request.mutable_node());
  request.mutable_sattr()->set_setserveratime(true);
  request.set_needrespattrs(true);
  request.set_checkpermsforowner(true);
  const int err =
      CallFileServer(*this, {UpdateAtimeProc, "UpdateAtimeProc", fid, true}, &request, &response);
  if (err == 0 && response.has_attr()) {
    itab_->UpdateFattrATime(fid, response.attr());
    itab_->UpdateFattrATimeUpdateNeeded(fid, response.attr());
  }
  return err;
}

Fid KivClient::GetRootFid() {
  const uint32_t expiry = GetExpireCidCacheInSecs();
  const bool isExpired = expiry != 0 && NowSecs() > rootCidLastRefreshed_ + expiry;
  Fid root;
  if ((dontCache_ || isExpired) && !rootVolumeName_.empty() &&
      GetVolumeRootFidAndAttr(rootVolumeName_, VolLinkAttrTypeMirror, nullptr, nullptr, &root) ==
          0) {
    rootCid_ = root.cid;
    rootCidLastRefreshed_ = NowSecs();
  }
  return Fid::VolumeRoot(rootCid_);
}

int KivClient::GetVolumeRootFidAndAttr(const std::string& volume, VolLinkAttributeType type,
                                       const AttrMsg* linkAttr, const Fid* link, Fid* root,
                                       KivClntFileAttr* attr) {
  uint32_t cid = 0;
  const auto find = [&](bool* isRemembered) {
    if (int err = cidCache_->GetCidForVolume(volume, type, &cid, linkAttr, link, isRemembered)) {
      return err;
    }
    *root = Fid::VolumeRoot(cid);
    return attr ? GetAttr(*root, attr) : 0;
  };
  bool isRemembered = false;
  const int err = find(&isRemembered);
  if (!isRemembered || (err != ENOENT && err != ESTALE)) return err;
  cidCache_->MarkVolumeStale(volume, cid);  // it has moved
  return find(nullptr);
}

int KivClient::GetRootInfo(uint32_t cid, Fid* root) {
  GetRootRequest request;
  GetRootResponse response;
  request.set_cid(cid);
  const int err = CallFileServer(*this, {GetRootProc, "GetRootProc", Fid::VolumeRoot(cid)},
                                 &request, &response);
  if (err == 0) *root = response.fid();
  return err;
}

}  // namespace kivo::fs
