// Attributes of files, their access times, and root directories.

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/inode/idleflusher.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/namespace/entries.h"

namespace kivo::fs {
namespace {

// Gets attributes from the inode table if it can, else from the file server, and teaches the table
// what the reply says. GetAttr picks the way, DoGetAttr is the bare request, and this function
// joins request and table. Its stamp is taken before asking, so that a reply doesn't pass for
// newer than changes made meanwhile. Access times and the root container are renewed only now and
// then, by times kept in the inode and the client.
Task<int> FetchAttr(Op& op, Fid fid, KivClntFileAttr* attr, GetAttrOptions options) {
  InodeTab& itab = *op.client().itab_;
  const uint64_t asked = itab.Now();
  if (int err = co_await ops::DoGetAttr(op, fid, attr, options)) co_return err;
  // Has to come before CreateOrUpdate, which would make the inode that is looked for. attr->fid is
  // used because DoGetAttr may have completed its `uniq`.
  if (options.inodeCreated) *options.inodeCreated = !itab.Lookup(attr->fid);
  if (options.isTable) {
    itab.CreateOrUpdate(attr->fid, {*attr, asked}, InodeTab::Update::kTouch);
  } else {
    itab.Refresh(attr->fid, {*attr, asked});
  }
  co_return 0;
}

// The inode is used again after the wait, so it must outlive the task. Failing to learn the
// attributes counts as no need, and nothing is queued.
Task<int> UpdateAtimeLater(Op& op, Inode& inode) {
  const int isNeeded = co_await ops::IsAtimeUpdateNeeded(op, inode.primaryFid_);
  if (!isNeeded) co_return 0;
  op.client().idleFlusherList_->EnqueueInodeDeferredOp(inode, InodeDeferredOpType::SETATIME,
                                                       op.asker());
  co_return 0;
}

// Returns 0 even on failure. The id and its time change only on success, so the old root goes on
// serving and an expired one is asked for again at the next call.
Task<int> AskForRootFid(Op& op) {
  KivClient& client = op.client();
  uint32_t cid = 0;
  const int err = co_await client.cidCache_->GetCidForVolume(op, client.rootVolumeName_,
                                                             VolLinkAttrTypeMirror, &cid);
  if (err == 0) {
    client.rootCid_ = cid;
    client.rootCidLastRefreshed_ = NowSecs();
  }
  co_return 0;
}

}  // namespace

std::atomic<bool> g_isNfs4Client = false;

// The lower bound is outside the range and the upper one inside: with bounds of 100 and 200, 101
// and 200 are snapshots but 100 is not. Both are the message's built-in defaults, not values read
// from the cluster.
bool IsSnapCid(uint32_t cid) {
  const KivoClusterDefaults& defaults = KivoClusterDefaults::default_instance();
  return cid > defaults.snapcontainermin() && cid <= defaults.snapcontainermax();
}

Task<int> ops::GetAttr(Op& op, Fid fid, KivClntFileAttr* attr, GetAttrOptions options) {
  KivClient& client = op.client();
  if (!options.skipCacheRead &&
      client.itab_->FillFattrFromInodeCache(fid, attr, client.isFuseClient_)) {
    // Set only on a hit; a miss leaves it alone, so the caller must start it as false.
    if (options.fromInode) *options.fromInode = true;
    return Task<int>::Ready(0);
  }
  return FetchAttr(op, fid, attr, options);
}

Task<int> ops::DoGetAttr(Op& op, Fid fid, KivClntFileAttr* attr, GetAttrOptions options) {
  GetattrRequest request;
  GetattrResponse response;
  fid.Put(request.mutable_node());
  if (g_isNfs4Client) request.set_fromnfs(true);
  if (int err = AddCreds(op, request.mutable_creds(), "DoGetAttr: AddCreds error", fid, "fid")) {
    co_return err;
  }
  const FsCall call{.procedure = GetattrProc,
                    .name = "GetattrProc",
                    .fid = fid,
                    .forceSoftMount = options.forceSoftMount};
  if (int err = co_await CallFileServer(op, call, &request, &response)) co_return err;
  if (!response.has_attr()) co_return EIO;
  attr->InitZero();
  GetAttrFromMsg(response.attr(), attr);
  attr->fid = fid;
  // Asked for 2049.16.0, a reply with childuniq 131 gives 2049.16.131. A `uniq` that the caller
  // did pass is kept as it is.
  if (fid.uniq == 0) attr->fid.uniq = response.attr().childuniq();
  co_return 0;
}

bool FileNames::GetAttrFromCache(const Fid& fid, KivClntFileAttr* attr) {
  return client().itab_->FillFattrFromInodeCache(fid, attr, /*isFuse=*/false);
}

bool FileNames::GetFileSizeFromCache(const Fid& fid, uint64_t* size) {
  return client().itab_->FileSizeFromCache(fid, size);
}

// Null for `username` is fine: ActFor then changes nothing. The inode table is neither asked nor
// updated.
int FileNames::GetFileSize(const Fid& fid, uint64_t* size, const char* username) {
  KivClntFileAttr attr;
  const int err = DoGetAttr(fid, &attr, {}, {.username = username});
  *size = attr.fileSize;
  return err;
}

Task<int> ops::IsAtimeUpdateNeeded(Op& op, Fid fid) {
  KivClntFileAttr attr;
  const int err = co_await GetAttr(op, fid, &attr);
  // ESTALE only means that the file is gone, which is no news for the log; the answer is then 0
  // like for other errors.
  if (err != 0 && err != ESTALE) {
    KTRACE(Client, Err, "getattr failed: rpc error %s(%d) for file %s", STRERROR(err), err,
           fid.Text().c_str());
  }
  co_return err == 0 && attr.atimeUpdateNeeded;
}

Task<int> ops::CheckAndUpdateAtime(Op& op, Inode& inode) {
  constexpr uint32_t kCheckEverySecs = 3600;
  if (IsSnapCid(inode.primaryFid_.cid) || !inode.fattr(&KivClntFileAttr::atimeUpdateNeeded)) {
    return Task<int>::Ready(0);
  }
  // One of all the readers looks into it.
  const uint32_t now = NowSecs();
  uint32_t last = inode.lastAtimeUpdateChecked_;
  // With a last check at 10000, a reader at 13600 is still turned away and one at 13601 goes on.
  // If two get that far, the first exchange stores the new time and the second fails, as the old
  // value is gone. The hour is claimed before the outcome is known, so a failed check isn't
  // repeated sooner.
  if (now <= last + kCheckEverySecs ||
      !inode.lastAtimeUpdateChecked_.compare_exchange_strong(last, now)) {
    return Task<int>::Ready(0);
  }
  return UpdateAtimeLater(op, inode);
}

Task<int> ops::DoUpdateAtime(Op& op, Fid fid) {
  SetattrRequest request;
  SetattrResponse response;
  fid.Put(request.mutable_node());
  request.mutable_sattr()->set_setserveratime(true);
  request.set_needrespattrs(true);
  request.set_checkpermsforowner(true);
  if (int err = AddCreds(op, request.mutable_creds(), "DoUpdateAtime: AddCreds err", fid)) {
    co_return err;
  }
  const FsCall call{UpdateAtimeProc, "UpdateAtimeProc", fid, true};
  const int err = co_await CallFileServer(op, call, &request, &response);
  // Goes by the attributes, not by `err`. The flag is taken over along with the time, since
  // CheckAndUpdateAtime goes by it.
  if (response.has_attr()) {
    op.client().itab_->UpdateFattrATime(fid, response.attr());
    op.client().itab_->UpdateFattrATimeUpdateNeeded(fid, response.attr());
  }
  co_return err;
}

Task<int> ops::RenewRootFid(Op& op) {
  const KivClient& client = op.client();
  const uint64_t expiry = client.cidCache_->lifetimeSecs_;
  // A lifetime of 0 means no expiry. With 300 and a refresh at 1000, the root is good up to 1300
  // and expired from 1301.
  const bool isExpired = expiry != 0 && NowSecs() > client.rootCidLastRefreshed_ + expiry;
  if ((client.dontCache_ || isExpired) && !client.rootVolumeName_.empty()) return AskForRootFid(op);
  return Task<int>::Ready(0);
}

Task<int> ops::GetVolumeRootFidAndAttr(Op& op, std::string_view volume, VolLinkAttributeType type,
                                       const AttrMsg* linkAttr, const Fid* link, Fid* root,
                                       KivClntFileAttr* attr) {
  CidCache& cache = *op.client().cidCache_;
  const std::string name(volume);
  for (bool isFirst = true;; isFirst = false) {
    uint32_t cid = 0;
    bool isRemembered = false;
    int err = co_await cache.GetCidForVolume(op, name, type, &cid, linkAttr, link, &isRemembered);
    if (err != 0) {
      KTRACE(Client, Err, "GetVolumeRootFidAndAttr: GetCidForVolume failed for vol %s, err %s(%d)",
             name.c_str(), STRERROR(err), err);
      co_return err;
    }
    *root = Fid::VolumeRoot(cid);
    if (attr) err = co_await GetAttr(op, *root, attr);
    // Only a remembered container gets a second try. If GetAttr finds it gone, it is marked stale
    // so that the next round doesn't get the same one, and that round's result is final. Without
    // `attr` nothing is checked, and a remembered container is returned as it is.
    if (!isFirst || !isRemembered || (err != ENOENT && err != ESTALE)) co_return err;
    cache.MarkVolumeStale(name, cid);  // it has moved
  }
}

int FileNames::GetRootInfo(uint32_t cid, Fid* root) {
  GetRootRequest request;
  GetRootResponse response;
  request.set_cid(cid);
  const FsCall call{GetRootProc, "GetRootProc", Fid::VolumeRoot(cid)};
  if (int err = CallFileServer(client(), call, &request, &response)) {
    KTRACE_FAILURE(err, "GetRoot rpc failed, error %d for fid %s", err, call.fid.Text().c_str());
    return err;
  }
  *root = response.fid();
  return 0;
}

}  // namespace kivo::fs
