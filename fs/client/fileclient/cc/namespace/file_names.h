// The client's operations on names and attributes.
//
// All of this waits for the servers and returns their errors as they are. An output that has a
// default may be null. What this client changes counts at once for whoever uses it; what others
// change, a look-up may miss for 5 seconds. Dispatcher queues use the tasks of ops.h.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/base/capability.h"
#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/namespace/ops.h"

namespace kivo::fs {

class IpAddr;

// Whether the container is one of a snapshot.
bool IsSnapCid(uint32_t cid);

class FileNames : public Capability<FileNames> {
 public:
  // ---- From a path to a file

  // Slashes at the ends and doubled ones don't matter.
  //   kErrPathInOtherCluster  *trailpath is where it goes on, "/kivo/other/..."
  //   ES3Bucket               as asked for: *fid is the bucket, *trailpath what follows it, "/key"
  //   ELOOP                   more than 31 links of a kind
  [[nodiscard]] int LookupFid(std::string_view path, Fid* fid, KivClntFileAttr* attr = nullptr,
                              std::string* trailpath = nullptr, LookupOptions options = {},
                              const Caller& caller = {});

  // Opens what the path leads to. EINVAL for anything but a file, with `failIfNotRegular`.
  [[nodiscard]] int Open(std::string_view path, InodeRef* file, bool failIfNotRegular = false,
                         std::string* trailpath = nullptr, const Fid* start = nullptr);
  [[nodiscard]] int Open(const Fid& fid, InodeRef* file, bool failIfNotRegular = false);
  // For callers who know servers of the container. The first opens a regular file by its name in a
  // directory; the second asks nobody, for it is told all that is needed.
  [[nodiscard]] int OpenFid(const Fid& parent, std::string_view name, std::span<const IpAddr> ips,
                            std::span<const uint16_t> ports, InodeRef* file);
  [[nodiscard]] int OpenFidWithParams(const Fid& fid, std::span<const IpAddr> ips,
                                      std::span<const uint16_t> ports, uint64_t chunkSize,
                                      uint64_t fileSize, InodeRef* file);

  // The cluster's root directory, and that of a volume. `link` tells from where the volume was
  // reached, `linkAttr` what the link there says.
  Fid GetRootFid();
  Fid KnownRootFid() const;  // asks nobody, however old it is
  [[nodiscard]] int GetVolumeRootFidAndAttr(const std::string& volume, VolLinkAttributeType type,
                                            const AttrMsg* linkAttr, const Fid* link, Fid* root,
                                            KivClntFileAttr* attr = nullptr);
  // The same for the volume of a container, as its servers know it.
  [[nodiscard]] int GetRootInfo(uint32_t cid, Fid* root);

  // ---- Attributes

  // Those known of a file in use may do for 2 seconds. For a fid without a `uniq`, attr->fid is the
  // whole one.
  [[nodiscard]] int GetAttr(const Fid& fid, KivClntFileAttr* attr,
                            const GetAttrOptions& options = {}, const Caller& caller = {});
  // Those that attr.mask selects (BitMask). With `perm` a change of the size needs the permission
  // also from the owner; without `flush` buffered writes may reach the file later.
  [[nodiscard]] int SetAttr(const Fid& fid, const KivClntFileAttr& attr, bool perm = true,
                            KivClntFileAttr* retAttr = nullptr, bool flush = true);
  // Asks the server, and remembers nothing.
  [[nodiscard]] int DoGetAttr(const Fid& fid, KivClntFileAttr* attr,
                              const GetAttrOptions& options = {}, const Caller& caller = {});
  // The bare request, with the caller's credentials.
  [[nodiscard]] int DoSetAttr(SetattrRequest* request, SetattrResponse* response);

  // Whether the daemon that the client serves has checked who may change these attributes.
  bool SkipOwnerAccessCheck(int mask) const;

  // What is known without a request; false when nothing is. The size includes buffered writes.
  bool GetAttrFromCache(const Fid& fid, KivClntFileAttr* attr);
  bool GetFileSizeFromCache(const Fid& fid, uint64_t* size);
  // That which the server knows.
  [[nodiscard]] int GetFileSize(const Fid& fid, uint64_t* size, const char* username = nullptr);

  // Before each read of a file: sees to its access time.
  void CheckAndUpdateAtime(Inode& inode);
  // Has the server set the access time, and takes it over.
  [[nodiscard]] int DoUpdateAtime(const Fid& fid);

  // ---- New entries of a directory

  // A file, of which `wanted` gives the mode and, with ChunkSizeBit in its mask, the chunk size.
  // EEXIST comes with the file that has the name, EISDIR with none.
  [[nodiscard]] int Create(const Fid& parent, const std::string& name,
                           const KivClntFileAttr& wanted, InodeRef* file,
                           uint64_t* nameSizeInBytes = nullptr);
  // A pipe, socket or device: `wanted` says which, by `filesubType`, `major` and `minor`.
  [[nodiscard]] int CreateDevice(const Fid& parent, const std::string& name,
                                 const KivClntFileAttr& wanted, KivClntFileAttr* made = nullptr);
  // EEXIST comes with the directory that has the name. A link to a directory is as good as one.
  [[nodiscard]] int Mkdir(const Fid& parent, const std::string& name, const MkdirOptions& options,
                          Fid* child, KivClntFileAttr* attr = nullptr,
                          std::string* trailpath = nullptr);
  // Makes sure that a directory exists: `child` in `parent`, or the latter if there is no child.
  // Those missing on the way to the parent are made too, or else cause ENOENT.
  [[nodiscard]] int TraverseAndCreateDirs(std::string_view parent, std::string_view child,
                                          const MkdirOptions& options, bool createIntermediate,
                                          Fid* directory, std::string* trailpath = nullptr,
                                          const Fid* start = nullptr);
  [[nodiscard]] int createSymlink(const Fid& parent, const std::string& target,
                                  const std::string& name, Fid* child = nullptr,
                                  KivClntFileAttr* attr = nullptr);
  [[nodiscard]] int Readlink(const Fid& link, std::string* target);
  // Gives a file one more name.
  [[nodiscard]] int Link(const Fid& file, const Fid& parent, const std::string& name,
                         KivClntFileAttr* attr = nullptr);

  // ---- Listings. Entries are appended, also when an error ends them.

  [[nodiscard]] int Readdir(const Fid& directory, std::vector<KivClntFileAttr>* entries,
                            const ReaddirOptions& options = {}, bool* eod = nullptr);
  // Just what the server sends: volume links are not looked up.
  [[nodiscard]] int ReaddirLite(const Fid& directory, std::vector<KivClntFileAttr>* entries,
                                const ReaddirLiteOptions& options = {}, bool* eod = nullptr);

  // ---- Removal and renaming

  [[nodiscard]] int Unlink(const Fid& parent, const std::string& name);
  [[nodiscard]] int Rmdir(const Fid& parent, const std::string& name);
  // A directory with all below it; with an empty name, only what is in `parent`. No link is
  // followed, no mounted volume emptied. The first ends at the first error; the second removes what
  // it can, and returns the error of removing the directory, or without a name the first one.
  [[nodiscard]] int Rmdirs(const Fid& parent, const std::string& name);
  [[nodiscard]] int RmdirsBatched(const Fid& parent, const std::string& name);
  // `moved` as in ops.h.
  [[nodiscard]] int Rename(const Fid& srcParent, const Fid& dstParent, const std::string& src,
                           const std::string& dst, const Fid& moved = {});

  // For a file that is removed while somebody uses it: moves it out of sight, under a name by which
  // its last user unlinks it. The first tells which file has the name; EISDIR for a directory. The
  // second may move it to another directory, and says to which.
  [[nodiscard]] int MakeHidden(const Fid& parent, const std::string& name, Fid* found = nullptr);
  [[nodiscard]] int MakeHidden(const Fid& parent, const Fid& file, const std::string& name,
                               Fid* directory);
  // The directory for such files of a volume, made if need be. EOPNOTSUPP unless
  // `usePhantomFilesDir` is set.
  [[nodiscard]] int GetPhantomFilesDirFid(const Fid& file, Fid* directory);

  // ---- What is known of paths. For code that learns of changes that others made.

  void DeletePathFromCache(std::string_view path);
  // The same for all below the paths.
  void PurgeFidCacheEntries(std::span<const std::string> paths);
  // Forgets only the names on a path, from a directory on if there is one.
  void RemovePathFromDirentCache(std::string_view path, const Fid* start = nullptr);
  // Remembers the path of a file, unless one is known already.
  void NewFidPath(const Fid& fid, const std::string& path, bool forceUpdate = false);
};

}  // namespace kivo::fs
