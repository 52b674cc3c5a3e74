// From a path to a file, and what is remembered of that.

#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/namecaches.h"
#include "fs/client/fileclient/cc/namespace/pathwalk.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/braskcommon.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

GetAttrOptions AttrOptions(const LookupOptions& options) {
  return {.username = options.username,
          .userCreds = options.userCreds,
          .forceSoftMount = options.userCreds != nullptr};
}

}  // namespace

// Asks for all that the walk needs, to its end.
int FileNames::DoPathWalk(PathWalk* walk, const LookupOptions& options) {
  PathWalkPlusRequest request;
  PathWalkPlusResponse response;
  while (true) {
    switch (walk->next()) {
      case PathWalk::Next::kServer: {
        walk->PutRequest(&request);
        if (!request.has_creds()) {
          if (options.userCreds) {
            *request.mutable_creds() = *options.userCreds;
          } else if (int err = client().AddCredentials(request.mutable_creds(), options.username)) {
            return err;
          }
          request.set_abortats3bucket(options.abortAtS3Bucket);
        }
        const FsCall call{PathWalkPlusProc, "PathWalkPlusProc", walk->directory()};
        const int err = CallFileServer(client(), call, &request, &response, [&] {
          std::string text = DescribeFsCall(call) + " path ";
          for (const std::string& name : request.pathcomponents()) text += '/' + name;
          return text;
        });
        for (const PathWalkComponentResult& result : response.presult()) {
          if (!result.has_snapmap()) continue;
          client().cidCache_->AddSnapMapEntry(result.snapmap().snapcid(), result.snapmap().rwcid());
        }
        walk->TakeReply(err, response);
        break;
      }
      case PathWalk::Next::kLink: {
        std::string target;
        const int err = Readlink(walk->found().fid, &target);
        walk->TakeTarget(err, target, client().clusterName_, GetRootFid());
        break;
      }
      case PathWalk::Next::kVolume: {
        const KivClntVolAttr& volume = *walk->found().volAttr;
        if (walk->staleCid() != 0)
          client().cidCache_->MarkVolumeStale(volume.volName, walk->staleCid());
        uint32_t cid = 0;
        bool fromCache = false;
        const int err =
            client().cidCache_->GetCidForVolume(volume.volName, volume.volLinkAttrType, &cid,
                                                &walk->volumeLink(), &volume.fid, &fromCache);
        walk->TakeVolume(err, Fid::VolumeRoot(cid), fromCache);
        break;
      }
      case PathWalk::Next::kEnd:
        return walk->err();
    }
  }
}

// Follows a path, to the attributes of its end if they are wanted. Afterwards `walk` tells more.
int FileNames::FollowPath(std::string_view path, const LookupOptions& options, uint32_t uid,
                          KivClntFileAttr* attr, std::optional<PathWalk>* walk) {
  const Fid start = options.start ? *options.start : GetRootFid();
  const auto follow = [&](bool useCache) {
    const PathWalk::Options how{!options.start, options.resolveLast, useCache,
                                options.maxChain ? options.maxChain : PathWalk::kMaxLinks};
    walk->emplace(path, start, how, *client().direntCache_, uid);
    if (int err = DoPathWalk(&**walk, options)) return err;
    if (!attr) return 0;
    *attr = (*walk)->found();
    if (attr->valid) return 0;
    return GetAttr(attr->fid, attr, AttrOptions(options));
  };
  const int err = follow(!options.skipCache && !options.abortAtS3Bucket);
  if (err == 0 || !(*walk)->usedCache()) return err;
  // It led to a file that is gone, or through one that is no directory any more.
  const bool isOutdated = (*walk)->err() == 0 || err == ESTALE || err == ENOTDIR;
  return isOutdated ? follow(false) : err;
}

int FileNames::LookupFid(std::string_view path, Fid* fid, KivClntFileAttr* attr,
                         std::string* trailpath, const LookupOptions& options) {
  uint32_t uid = 0;
  if (options.userCreds) {
    uid = options.userCreds->uid();
  } else if (int err = client().GetCallerUid(options.username, &uid)) {
    KTRACE(Client, Err, "PathWalk failed for path %.*s client().GetCallerUid error %d",
           static_cast<int>(path.size()), path.data(), err);
    return err;
  }
  while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);

  const bool isWholePath = !options.start && options.resolveLast && !options.abortAtS3Bucket;
  if (isWholePath && !options.skipCache && options.maxChain == 0 &&
      client().fidCache_->GetFidFromCache(path, uid, *client().direntCache_, fid)) {
    if (!attr || GetAttr(*fid, attr, AttrOptions(options)) == 0) return 0;
    client().fidCache_->DeleteFidCacheEntry(path);
  }

  const uint64_t asked = client().itab_->changes();
  std::optional<PathWalk> walk;
  const int err = FollowPath(path, options, uid, attr, &walk);
  if (err == 0 || err == ES3Bucket) *fid = walk->found().fid;
  if (trailpath && (err == kErrPathInOtherCluster || err == ES3Bucket)) {
    *trailpath = walk->trailpath();
  }
  if (err != 0) {
    KTRACE(Client, Debug, "Pathwalk failed with error %d for path %.*s", err,
           static_cast<int>(path.size()), path.data());
    return err;
  }
  if (walk->found().valid && !client().isFuseClient_)
    client().itab_->Refresh(*fid, {walk->found(), asked});
  if (isWholePath)
    client().fidCache_->CreateFidCacheEntry(path, {*fid, uid, walk->learnt(), walk->names()});
  return 0;
}

void FileNames::RemovePathFromDirentCache(std::string_view path, const Fid* start) {
  client().direntCache_->RemovePath(start ? *start : GetRootFid(), path);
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
  const uint64_t removals = client().direntCache_->removals();
  std::string known;
  if (forceUpdate || !client().pathCache_->GetPathFromCache(fid, *client().direntCache_, &known)) {
    client().pathCache_->CreatePathCacheEntry(fid, {path, removals});
  }
}

}  // namespace kivo::fs
