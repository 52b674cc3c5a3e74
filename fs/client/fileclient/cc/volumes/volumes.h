// Volumes: their names, where they are mounted, their snapshots and their containers. All of this
// waits for the servers. Without a user name the calling thread's user asks.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/base/capability.h"
#include "fs/client/fileclient/cc/base/fid.h"

namespace google::protobuf {
class MessageLite;
}

namespace kivo::fs {

class CredentialsMsg;
class InodeIteratorCookie;
class InodeListMsg;
class MiniInodeMsg;
class SnapshotList;

namespace diva {
class ContainersInfo;
}

struct MountPathOptions {
  const char* username = nullptr;
  bool useCache = true;     // a path that is remembered will do, and this one is remembered
  bool skipFSCall = false;  // no other will do: ENOENT
};

class Volumes : public Capability<Volumes> {
 public:
  // ---- What numbers stand for

  [[nodiscard]] int GetVolumeName(uint32_t volId, std::string* name, bool useCache = true);
  // A path by which the file can be reached. ENAMETOOLONG for more than 4095 characters, ENOENT in
  // a volume that is not mounted.
  [[nodiscard]] int GetMountPath(const Fid& fid, std::string* path,
                                 const MountPathOptions& options = {});

  // ---- Mounts and volume links. What they change counts at once for this client's look-ups.

  [[nodiscard]] int MountVolume(const Fid& parentFid, const std::string& dirEntryName,
                                const std::string& mountPath, const std::string& volName,
                                const char* username, int mode);
  [[nodiscard]] int UnmountVolume(const Fid& parentFid, const std::string& dirEntryName,
                                  const std::string& volName, const char* username);
  // Unless it is `writeable` the link leads to a mirror of the volume, if there is one.
  [[nodiscard]] int createVolLink(const std::string& vName, const Fid& parentFid,
                                  const std::string& vLink, bool writeable, bool hidden);
  [[nodiscard]] int deleteVolLink(const Fid& parentFid, const std::string& vLink);

  // ---- Snapshots

  // EEXIST when another call has made one of that name. One that this call left unfinished is
  // removed and made again, until the client closes. `vName` is for log lines; an `expirationTime`
  // of 0 is none.
  [[nodiscard]] int createSnapshot(const std::string& vName, int volId, uint32_t rootCid,
                                   const std::string& sName, bool mirrorSnapshot,
                                   int64_t expirationTime, const CredentialsMsg& userCreds);
  [[nodiscard]] int createSnapshot(const std::string& vName, int volId, uint32_t rootCid,
                                   const std::string& sName, bool mirrorSnapshot,
                                   int64_t expirationTime, const char* username);
  // For a user who has these rights in the cluster.
  [[nodiscard]] int createSnapshotLite(const std::string& vName, int volId, uint32_t rootCid,
                                       const std::string& sName, bool mirrorSnapshot,
                                       int64_t expirationTime, const char* username,
                                       int64_t clusterOps);
  // Appends those of a container, and last the container itself, with the `snapid` 1. EPROTO for
  // a list that does not come to an end.
  [[nodiscard]] int GetSnapshotList(uint32_t cid, SnapshotList* snapshotList);

  // ---- Containers. Each listing gives one page, and leaves its outputs alone when it fails.

  // The size in bytes of the container in which the file's name lies.
  [[nodiscard]] int GetNameContainerSize(const Fid& fid, uint64_t* size);
  // *count tells for how many records `inodeMsg` has room, and then how many it got.
  [[nodiscard]] int GetInodesLight(uint32_t cid, uint64_t startInum, uint32_t* count, bool* eof,
                                   MiniInodeMsg* inodeMsg);
  // From the cookie on, which is empty at first and moves on. EPROTO when it does not.
  [[nodiscard]] int GetInodes(uint32_t cid, uint32_t snapCid, InodeIteratorCookie* cookie,
                              bool* eof, InodeListMsg* inodeMsg);
  // At most *numCntrs containers of a volume from *startContainerId on; both are updated, with
  // EPROTO for a list that does not move on. Their ids go into `cntrs`, or with `needTirnGwInfo`
  // their records to the end of `allContainers`.
  [[nodiscard]] int GetContainerList(int volId, bool needTirnGwInfo, int* cntrs, int* numCntrs,
                                     diva::ContainersInfo* allContainers, int* startContainerId,
                                     bool* hasMoreContainers);
  // That of which a snapshot's container was made; any other is its own. 0 with an error.
  uint32_t GetRWContainerId(uint32_t cid, int* errp);

  // CidCache::TIRNGwSendReqToDIVA.
  [[nodiscard]] int TIRNGwSendReqToDIVA(uint16_t procedure,
                                        const google::protobuf::MessageLite& request,
                                        google::protobuf::MessageLite* response, bool needsMaster);
};

}  // namespace kivo::fs
