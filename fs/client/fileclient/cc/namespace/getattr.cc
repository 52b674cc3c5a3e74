// Attributes of files, their access times, and root directories.

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/idleflusher.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {

std::atomic<bool> g_isNfs4Client = false;

int FileNames::GetAttr(const Fid& fid, KivClntFileAttr* attr, const GetAttrOptions& options) {
  if (!options.skipCacheRead &&
      client().itab_->FillFattrFromInodeCache(fid, attr, client().isFuseClient_))
    return 0;
  const uint64_t asked = client().itab_->changes();
  if (int err = DoGetAttr(fid, attr, options)) return err;
  client().itab_->Refresh(attr->fid, {*attr, asked});
  return 0;
}

int FileNames::DoGetAttr(const Fid& fid, KivClntFileAttr* attr, const GetAttrOptions& options) {
  GetattrRequest request;
  GetattrResponse response;
  fid.Put(request.mutable_node());
  if (g_isNfs4Client) request.set_fromnfs(true);
  if (options.userCreds) {
    *request.mutable_creds() = *options.userCreds;
  } else if (int err = client().AddCredentials(request.mutable_creds(), options.username)) {
    return err;
  }
  const FsCall call{.procedure = GetattrProc,
                    .name = "GetattrProc",
                    .fid = fid,
                    .forceSoftMount = options.forceSoftMount};
  if (int err = CallFileServer(client(), call, &request, &response)) return err;
  KivClntFileAttr told;
  GetAttrFromMsg(response.attr(), &told);
  told.fid = fid;
  if (fid.uniq == 0) told.fid.uniq = response.attr().childuniq();
  *attr = std::move(told);
  return 0;
}

bool FileNames::GetAttrFromCache(const Fid& fid, KivClntFileAttr* attr) {
  return client().itab_->FillFattrFromInodeCache(fid, attr, /*isFuse=*/false);
}

bool FileNames::GetFileSizeFromCache(const Fid& fid, uint64_t* size) {
  return client().itab_->FileSizeFromCache(fid, size);
}

int FileNames::GetFileSize(const Fid& fid, uint64_t* size, const char* username) {
  KivClntFileAttr attr;
  const int err = DoGetAttr(fid, &attr, {.username = username});
  *size = attr.fileSize;
  return err;
}

void FileNames::CheckAndUpdateAtime(Inode& inode) {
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
  if (client().AddCredentials(&reader) != 0) return;  // the read itself says why
  client().idleFlusherList_->EnqueueInodeDeferredOp(inode, InodeDeferredOpType::SETATIME, reader);
}

int FileNames::DoUpdateAtime(const Fid& fid) {
  SetattrRequest request;
  SetattrResponse response;
  fid.Put(request.mutable_node());
  request.mutable_sattr()->set_setserveratime(true);
  request.set_needrespattrs(true);
  request.set_checkpermsforowner(true);
  const int err = CallFileServer(client(), {UpdateAtimeProc, "UpdateAtimeProc", fid, true},
                                 &request, &response);
  if (err == 0 && response.has_attr()) {
    client().itab_->UpdateFattrATime(fid, response.attr());
    client().itab_->UpdateFattrATimeUpdateNeeded(fid, response.attr());
  }
  return err;
}

Fid FileNames::GetRootFid() {
  const uint32_t expiry = GetExpireCidCacheInSecs();
  const bool isExpired = expiry != 0 && NowSecs() > client().rootCidLastRefreshed_ + expiry;
  Fid root;
  if ((client().dontCache_ || isExpired) && !client().rootVolumeName_.empty() &&
      GetVolumeRootFidAndAttr(client().rootVolumeName_, VolLinkAttrTypeMirror, nullptr, nullptr,
                              &root) == 0) {
    client().rootCid_ = root.cid;
    client().rootCidLastRefreshed_ = NowSecs();
  }
  return Fid::VolumeRoot(client().rootCid_);
}

int FileNames::GetVolumeRootFidAndAttr(const std::string& volume, VolLinkAttributeType type,
                                       const AttrMsg* linkAttr, const Fid* link, Fid* root,
                                       KivClntFileAttr* attr) {
  uint32_t cid = 0;
  const auto find = [&](bool* isRemembered) {
    if (int err =
            client().cidCache_->GetCidForVolume(volume, type, &cid, linkAttr, link, isRemembered)) {
      return err;
    }
    *root = Fid::VolumeRoot(cid);
    return attr ? GetAttr(*root, attr) : 0;
  };
  bool isRemembered = false;
  const int err = find(&isRemembered);
  if (!isRemembered || (err != ENOENT && err != ESTALE)) return err;
  client().cidCache_->MarkVolumeStale(volume, cid);  // it has moved
  return find(nullptr);
}

int FileNames::GetRootInfo(uint32_t cid, Fid* root) {
  GetRootRequest request;
  GetRootResponse response;
  request.set_cid(cid);
  const int err = CallFileServer(client(), {GetRootProc, "GetRootProc", Fid::VolumeRoot(cid)},
                                 &request, &response);
  if (err == 0) *root = response.fid();
  return err;
}

}  // namespace kivo::fs
