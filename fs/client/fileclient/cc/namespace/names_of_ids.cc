// From the numbers of files and volumes back to their names, and what their containers are like.
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/lookupcache.h"
#include "fs/client/fileclient/cc/names/namecaches.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

// Goes to diva without a look at the cache, so callers try volumeCache_ first. A good answer is
// stored there and spares the next caller the request.
int AskForVolume(KivClient& client, uint32_t volId, MountedVolume* volume) {
  const int err = client.cidCache_->divas().GetVolumeProp(volId, &volume->mountPoint, &volume->name,
                                                          &volume->isClusterRoot);
  if (err == 0) {
    client.volumeCache_->CreateVolumeCacheEntry(volId, *volume);
  } else {
    KTRACE(Client, Err, "Could not get VolumeName for volid %u", volId);
  }
  // Negative results all become ENOENT, so -1 and -5 look alike to the caller, while positive ones
  // pass as they are.
  return err < 0 ? ENOENT : err;
}

}  // namespace

int FileNames::GetVolumeName(uint32_t volId, std::string* name) {
  if (client().volumeCache_->GetVolNameFromCache(volId, name)) return 0;
  MountedVolume volume;
  if (int err = AskForVolume(client(), volId, &volume)) return err;
  *name = std::move(volume.name);
  return 0;
}

// The servers know the path within a volume, and the volume's mount point the way on up.
int FileNames::GetMountPath(const Fid& fid, std::string* path) {
  constexpr size_t kMaxPath = 4095;
  constexpr int kMaxVolumes = 64;  // mounted one in another
  // Read before the first request. A removal that happens while the servers are asked then counts
  // as later than the entry made below, which carries this older number.
  const uint64_t removals = client().direntCache_->removals();
  if (client().pathCache_->GetPathFromCache(fid, *client().direntCache_, path)) return 0;
  GetPathForFidRequest request;
  std::string whole;
  Fid at = fid;
  for (int i = 0; i < kMaxVolumes; ++i) {
    GetPathForFidResponse response;
    at.Put(request.mutable_node());
    if (int err = CallFileServer(client(), {GetPathForFidProc, "GetPathForFidProc", at}, &request,
                                 &response)) {
      return err;
    }
    // Each round yields the part above the one before, so it goes in front: "/x/f" from the first
    // volume and "/a/vol" from the next give "/a/vol/x/f".
    whole.insert(0, response.pathname());
    // Exactly 4095 bytes still pass.
    if (whole.size() > kMaxPath) return ENAMETOOLONG;
    MountedVolume volume;
    if (!client().volumeCache_->GetMountPathFromCache(response.volid(), &volume.mountPoint,
                                                      &volume.isClusterRoot)) {
      if (int err = AskForVolume(client(), response.volid(), &volume)) return err;
    }
    // Only the cluster's root volume completes the path. Any other one sends the loop on from its
    // mount point.
    if (volume.isClusterRoot) {
      client().pathCache_->CreatePathCacheEntry(fid, {whole, removals});
      *path = std::move(whole);
      return 0;
    }
    at = volume.mountPoint;
  }
  // After 64 volumes without the root volume the mounts are taken for a circle.
  return ELOOP;
}

int FileNames::GetNameContainerSize(const Fid& fid, uint64_t* size) {
  ContainerStatRequest request;
  ContainerStatResponse response;
  request.set_cid(fid.cid);
  const int err =
      CallFileServer(client(), {ContainerStatProc, "ContainerStatProc", fid}, &request, &response);
  // The server counts blocks and the caller gets bytes. On an error *size stays untouched.
  if (err == 0) *size = response.nblocks() * BlockSize;
  return err;
}

}  // namespace kivo::fs
