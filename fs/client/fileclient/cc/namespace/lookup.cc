// From a path to a file, and what is remembered of that.

#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/namecaches.h"
#include "fs/client/fileclient/cc/namespace/entries.h"
#include "fs/client/fileclient/cc/namespace/pathwalk.h"
#include "fs/proto/braskcommon.pb.h"

namespace kivo::fs {
namespace {

GetAttrOptions AttrOptions(const LookupOptions& options) {
  return {.forceSoftMount = options.forceSoftMount,
          .isTable = options.isTable,
          .fromInode = options.attrFromInode};
}

// Whether the FidCache has a place for what the path leads to.
bool IsWholePath(const LookupOptions& options) {
  // The FidCache is asked by path, so it can't hold a walk from another start, one that stops at a
  // last link, or one that may end early at a bucket. LookUp uses the same test before it stores
  // an entry.
  return !options.start && options.resolveLast && !options.abortAtS3Bucket;
}

// Asks for the names still ahead of the walk. A failed call is not returned but handed to the walk
// by TakeReply, which decides how to go on. Only a failure to add credentials comes back as an
// error, and that stops FollowPath at once.
Task<int> AskServer(Op& op, PathWalk* walk, bool abortAtS3Bucket) {
  PathWalkPlusRequest request;
  PathWalkPlusResponse response;
  if (int err = op.AddCredentials(request.mutable_creds())) {
    KTRACE(Client, Err, "DoPathWalk: AddCreds err %s(%d)", STRERROR(err), err);
    co_return err;
  }
  request.set_abortats3bucket(abortAtS3Bucket);
  walk->PutRequest(&request);
  const FsCall call{PathWalkPlusProc, "PathWalkPlusProc", walk->directory()};
  const auto describe = [&] {
    std::string text = DescribeFsCall(call) + " path ";
    for (const std::string& name : request.pathcomponents()) text += '/' + name;
    return text;
  };
  // Taken before the call, since the reply may be older than what is learnt while it is under way.
  // LookUp passes this moment to Refresh along with the attributes.
  walk->asked = op.client().itab_->Now();
  const int err = co_await CallFileServer(op, call, &request, &response, describe);
  for (const PathWalkComponentResult& result : response.presult()) {
    if (!result.has_snapmap()) continue;
    op.client().cidCache_->AddSnapMapEntry(result.snapmap().snapcid(), result.snapmap().rwcid());
  }
  walk->TakeReply(err, response);
  co_return 0;
}

Task<int> CrossSymlink(Op& op, PathWalk* walk, std::string_view path) {
  std::string target;
  const int err = co_await ops::Readlink(op, walk->found().fid, &target);
  if (err != 0) {
    KTRACE(Client, Err, "ProcessSymlinkInResponse: readlink failed for path %s",
           std::string(path).c_str());
  }
  // An absolute target starts again at the root, so the root's fid is renewed first. The result is
  // ignored: if renewal fails, the walk goes on with the root known so far.
  if (target.starts_with('/')) (void)co_await ops::RenewRootFid(op);
  walk->TakeTarget(err, target, op.client().clusterName_, op.client().KnownRootFid());
  co_return 0;
}

Task<int> CrossVolumeLink(Op& op, PathWalk* walk) {
  CidCache& cache = *op.client().cidCache_;
  const KivClntVolAttr& volume = *walk->found().volAttr;
  // Comes before GetCidForVolume because that asks the same cache, which could otherwise answer
  // with the very cid that the walk reports as stale.
  if (walk->staleCid() != 0) cache.MarkVolumeStale(volume.volName, walk->staleCid());
  uint32_t cid = 0;
  bool fromCache = false;
  const int err = co_await cache.GetCidForVolume(op, volume.volName, volume.volLinkAttrType, &cid,
                                                 &walk->volumeLink(), &walk->metFrom(), &fromCache);
  if (err != 0) {
    KTRACE(Client, Err, "ProcessVolLinkInResponse: GetCidForVolume failed for vol %s, err %s(%d)",
           volume.volName.c_str(), STRERROR(err), err);
  }
  walk->TakeVolume(err, Fid::VolumeRoot(cid), fromCache);
  co_return 0;
}

// Asks for the next thing that the walk needs.
Task<int> Step(Op& op, PathWalk* walk, std::string_view path, bool abortAtS3Bucket) {
  if (walk->next() == PathWalk::Next::kServer) return AskServer(op, walk, abortAtS3Bucket);
  if (walk->next() == PathWalk::Next::kLink) return CrossSymlink(op, walk, path);
  return CrossVolumeLink(op, walk);
}

// With `isKnown`, *fid is what the FidCache says, and the attributes are wanted.
Task<int> LookUp(Op& op, std::string_view path, Fid* fid, bool isKnown, KivClntFileAttr* attr,
                 std::string* trailpath, LookupOptions options) {
  KivClient& client = op.client();
  if (isKnown) {
    const int err = co_await ops::GetAttr(op, *fid, attr, AttrOptions(options));
    if (err == 0 && options.attrFromCache) *options.attrFromCache = true;
    if (err == 0) co_return 0;
    // The remembered fid gave no attributes, so the entry goes and the path is walked anew. That
    // error is dropped; the caller gets the outcome of the walk.
    client.fidCache_->DeleteFidCacheEntry(path);
  }

  std::optional<PathWalk> walk;
  const int err = co_await FollowPath(op, path, options, attr, &walk);
  // A stop at a bucket is an error to the caller, yet it still yields a fid.
  if (err == 0 || err == ES3Bucket) *fid = walk->found().fid;
  if (trailpath && (err == kErrPathInOtherCluster || err == ES3Bucket)) {
    *trailpath = walk->trailpath();
  }
  if (err != 0) {
    KTRACE(Client, Debug, "Pathwalk failed with error %d for path %.*s", err,
           static_cast<int>(path.size()), path.data());
    co_return err;
  }
  // If the walk brought no valid attributes, FollowPath got them by GetAttr, so the flag is set as
  // for a known fid above.
  if (attr && options.attrFromCache && !walk->found().valid) *options.attrFromCache = true;
  if (walk->found().valid) client.itab_->Refresh(*fid, {walk->found(), walk->asked});
  if (IsWholePath(options)) {
    client.fidCache_->CreateFidCacheEntry(path, {*fid, op.uid(), walk->learnt(), walk->names()});
  }
  co_return 0;
}

}  // namespace

// Drives a PathWalk step by step until it wants nothing more. The walk stays in *walk on failure
// too, because callers then read missing(), directory() or trailpath() from it.
Task<int> FollowPath(Op& op, std::string_view path, LookupOptions options, KivClntFileAttr* attr,
                     std::optional<PathWalk>* walk) {
  KivClient& client = op.client();
  if (!options.start) (void)co_await ops::RenewRootFid(op);
  const Fid start = options.start ? *options.start : client.KnownRootFid();
  PathWalk::Options how{!options.start, options.resolveLast,
                        !options.skipCache && !options.abortAtS3Bucket};
  // 0 keeps the default limit of PathWalk.
  if (options.maxChain != 0) how.maxChain = options.maxChain;
  while (true) {
    PathWalk& now = walk->emplace(path, start, how, *client.direntCache_, op.uid());
    while (now.next() != PathWalk::Next::kEnd) {
      if (int err = co_await Step(op, &now, path, options.abortAtS3Bucket)) co_return err;
    }
    int err = now.err();
    if (err == 0 && attr) {
      *attr = now.found();
      if (!attr->valid) err = co_await ops::GetAttr(op, attr->fid, attr, AttrOptions(options));
    }
    // It led to a file that is gone, or through one that is no directory any more.
    const bool isOutdated = now.err() == 0 || err == ESTALE || err == ENOTDIR;
    // Only a walk that used the cache gets a second try. Say a remembered name leads to a fid that
    // is gone: GetAttr fails, and the next round asks the server for the name. ENOENT from the
    // walk itself is returned as it is.
    if (err == 0 || !now.usedCache() || !isOutdated) co_return err;
    how.useCache = false;
  }
}

Task<int> ops::LookupFid(Op& op, std::string_view path, Fid* fid, KivClntFileAttr* attr,
                         std::string* trailpath, LookupOptions options) {
  KivClient& client = op.client();
  while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
  // The trailing slashes are off by now, so "/a/" and "/a" share one entry. A limit on the chain
  // of links rules the cache out, as an entry is not checked against it.
  const bool isKnown = IsWholePath(options) && !options.skipCache && options.maxChain == 0 &&
                       client.fidCache_->GetFidFromCache(path, op.uid(), *client.direntCache_, fid);
  if (isKnown && !attr) return Task<int>::Ready(0);
  return LookUp(op, path, fid, isKnown, attr, trailpath, options);
}

// Turns `err` into 0 if the name stands for `file` after all. The server is asked past the caches,
// and a last link is not followed, so a link can be compared itself. If the look-up fails, `err`
// stays. `directory` is a copy because the options point to it while the coroutine is suspended.
Task<int> UnlessNamed(Op& op, int err, Fid file, Fid directory, std::string_view name) {
  Fid there;
  const LookupOptions options{.start = &directory, .resolveLast = false, .skipCache = true};
  const int lookup = co_await ops::LookupFid(op, name, &there, nullptr, nullptr, options);
  co_return lookup == 0 && there == file ? 0 : err;
}

void FileNames::RemovePathFromDirentCache(std::string_view path, const Fid* start) {
  client().direntCache_->RemovePath(start ? *start : KnownRootFid(), path);
}

void FileNames::DeletePathFromCache(std::string_view path) {
  client().fidCache_->DeleteFidCacheEntry(path);
  RemovePathFromDirentCache(path);
}

void FileNames::PurgeFidCacheEntries(std::span<const std::string> paths) {
  for (const std::string& path : paths) RemovePathFromDirentCache(path);
  for (const Fid& fid : client().fidCache_->PurgeFidCacheEntries(paths))
    client().itab_->Invalidate(fid, false);
}

void FileNames::NewFidPath(const Fid& fid, const std::string& path, bool forceUpdate) {
  // Read before the cache is asked: if a name is removed in between, the new entry carries the
  // older count and not one that already includes the removal.
  const uint64_t removals = client().direntCache_->removals();
  std::string known;
  if (forceUpdate || !client().pathCache_->GetPathFromCache(fid, *client().direntCache_, &known)) {
    client().pathCache_->CreatePathCacheEntry(fid, {path, removals});
  }
}

}  // namespace kivo::fs
