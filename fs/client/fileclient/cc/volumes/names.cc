// From the numbers of files and volumes back to their names.
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/namecaches.h"
#include "fs/client/fileclient/cc/namespace/entries.h"

namespace kivo::fs {
namespace {

// Asks the DIVA and, if the caller uses the cache, notes the answer there for GetVolumeName and
// Climb alike. Negative results become ENOENT, so callers see 0 or a positive error number.
// Nothing is noted after a failure.
int AskForVolume(KivClient& client, uint32_t volId, bool useCache, MountedVolume* volume) {
  const int err = client.cidCache_->divas().GetVolumeProp(volId, &volume->mountPoint, &volume->name,
                                                          &volume->isClusterRoot);
  if (err == 0 && useCache) client.volumeCache_->CreateVolumeCacheEntry(volId, *volume);
  return err < 0 ? ENOENT : err;
}

// The servers know the path within a volume, and the volume's mount point the way on up. Notes the
// volumes whose mount points were taken from the cache.
int Climb(KivClient& client, GetPathForFidRequest request, bool useCache, std::string* path,
          std::vector<uint32_t>* remembered) {
  constexpr size_t kMaxPath = 4095;
  constexpr int kMaxVolumes = 64;  // mounted one in another
  path->clear();
  for (int i = 0; i < kMaxVolumes; ++i) {
    GetPathForFidResponse response;
    const FsCall call{GetPathForFidProc, "GetPathForFidProc", request.node()};
    if (int err = CallFileServer(client, call, &request, &response)) return err;
    // Each turn yields the part above the one before, so it goes in front: "/c/d" in the inner
    // volume and then "/a/b" in the outer one make "/a/b/c/d".
    path->insert(0, response.pathname());
    if (path->size() > kMaxPath) {
      KTRACE(Client, Err, "mount path longer than %zu characters", kMaxPath + 1);
      return ENAMETOOLONG;
    }
    MountedVolume volume;
    const uint32_t volId = response.volid();
    // A hit is noted in `remembered`, because a mount point from the cache may be out of date; one
    // that was just asked for is not noted.
    if (useCache && client.volumeCache_->GetMountPathFromCache(volId, &volume.mountPoint,
                                                               &volume.isClusterRoot)) {
      remembered->push_back(volId);
    } else if (int err = AskForVolume(client, volId, useCache, &volume)) {
      KTRACE(Client, Err, "could not get mount-point of volid %u, status %d fid %s", volId, err,
             call.fid.Text().c_str());
      return err;
    }
    // The root volume has nothing above it, so the path is whole.
    if (volume.isClusterRoot) return 0;
    // A mount point with cid 0 means that the volume is mounted nowhere.
    if (volume.mountPoint.cid == 0) return ENOENT;
    // The next turn asks for the path of the mount point itself. `request` is this function's own
    // copy, so the caller can start again from the file.
    volume.mountPoint.Put(request.mutable_node());
  }
  // No root after 64 volumes, as when mounts lead round in a circle.
  return ELOOP;
}

}  // namespace

int Volumes::GetVolumeName(uint32_t volId, std::string* name, bool useCache) {
  if (useCache && client().volumeCache_->GetVolNameFromCache(volId, name)) return 0;
  MountedVolume volume;
  if (int err = AskForVolume(client(), volId, useCache, &volume)) {
    KTRACE(Client, Err, "Could not get VolumeName for volid %u", volId);
    return err;
  }
  *name = std::move(volume.name);
  return 0;
}

int Volumes::GetMountPath(const Fid& fid, std::string* path, const MountPathOptions& options) {
  GetPathForFidRequest request;
  if (int err = client().AddCredentials(request.mutable_creds(), options.username)) return err;
  const LookupCache& names = *client().direntCache_;
  // Read before the first request and stored with the path. A removal that happens during the
  // climb then makes the counts differ, where a count taken afterwards would hide it.
  const uint64_t removals = names.removals();
  if (options.useCache && client().pathCache_->GetPathFromCache(fid, names, path)) return 0;
  if (options.skipFSCall) return ENOENT;

  fid.Put(request.mutable_node());
  std::string whole;
  std::vector<uint32_t> remembered;
  int err = Climb(client(), request, options.useCache, &whole, &remembered);
  // One more climb, and only if the cache had a part in the failure. The suspect volumes are
  // forgotten first, so that their mount points are asked for anew; a second failure is final.
  if ((err == ESTALE || err == ENOENT) && !remembered.empty()) {  // others may have moved one
    for (const uint32_t volId : remembered) client().volumeCache_->DeleteVolCacheEntry(volId);
    err = Climb(client(), request, options.useCache, &whole, &remembered);
  }
  if (err != 0) return err;
  // Gets a copy, as `whole` is moved out next.
  if (options.useCache) client().pathCache_->CreatePathCacheEntry(fid, {whole, removals});
  *path = std::move(whole);
  return 0;
}

}  // namespace kivo::fs
