// The operations on names, attributes and policies, for callers who must not wait. They run the
// tasks that the blocking methods run (namespace/file_names.h, access/access_control.h), where it
// is told what they do.
//
// Each ends in one cb(cbArg, err): on the queue of the file or directory that it names first, or
// inside the call when nothing had to be waited for. Until then the caller leaves the work area
// alone and keeps the outputs and, unless they are said to be copied, names and other inputs. Fids
// and credentials are always copied; without credentials the calling thread's user asks. EINVAL
// for a null work area, name or needed output.
//
// The daemon's and the gateway's calls (daemon/call.h, gateway/call.h) start the same tasks
// directly.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/access/access_control.h"
#include "fs/client/fileclient/cc/base/capability.h"
#include "fs/client/fileclient/cc/namespace/ops.h"

namespace kivo::fs {

namespace diva {
class ClusterInfoResponse;
}

using AuditRequestWA = Op;
using CheckAtimeUpdateWA = Op;
using ClientCloseWA = Op;
using ClientFlushBuffersWA = Op;
using ClientOpenWA = Op;
using ClientPathWalkWA = Op;
using ClientReaddirWA = Op;
using CloseFileWA = Op;
using CompositePolicyIdsWA = Op;
using CompositePolicyNamesWA = Op;
using CreateCompPolicyWA = Op;
using CreateDeviceWA = Op;
using CreateWA = Op;
using DoGetAttrWA = Op;
using DoSetAttrWA = Op;
using GetAttrWA = Op;
using GetCidForVolumeWA = Op;
using GetClusterInfoWA = Op;
using GetDiskStatForFidWA = Op;
using GetDiskStatusWA = Op;
using GetPhantomFilesDirFidWA = Op;
using GetPolicyNamesWA = Op;
using GetUserPermissionWA = Op;
using GetVolumeRootFidAndAttrWA = Op;
using GetXAttrWA = Op;
using InvalReadPagesWA = Op;
using ItabFlushBuffersWA = Op;
using LinkWA = Op;
using ListXAttrWA = Op;
using LookupFidWA = Op;
using MakeHiddenWA = Op;
using MkDirWA = Op;
using NeedAtimeUpdateWA = Op;
using OpenFidWA = Op;
using ReadLinkWA = Op;
using ReleaseInodeWA = Op;
using RemoveXAttrWA = Op;
using RenameWA = Op;
using RmdirWA = Op;
using RmdirsWA = Op;
using SecurityPolicyIdsWA = Op;
using SecurityPolicyNamesWA = Op;
using SetAtimeWA = Op;
using SetAttrWA = Op;
using SetMtimeWA = Op;
using SetPolicyNamesWA = Op;
using SetXAttrWA = Op;
using SymlinkWA = Op;
using UnlinkWA = Op;

class AsyncNames : public Capability<AsyncNames> {
 public:
  // ---- From a path to a file

  // The path, which is copied, ends with the character at `end`, if that is not null. *trailpath
  // is written only with kErrPathInOtherCluster and ES3Bucket, and is the caller's to free().
  // `username` counts without credentials. The callback comes on the queue of `startFid`, never
  // inside the call.
  void LookupFid(const char* start, const char* end, char** trailpath, Fid* returnFid,
                 bool resolve_last, const Fid* startFid, KivClntFileAttr* fattr,
                 const char* username, bool* attrFromCache, bool isTable, bool skipCache,
                 bool abortAtS3Bucket, const CredentialsMsg* userCreds, CallbackFunc cb,
                 void* cbArg, LookupFidWA* wa);
  // The same on the calling thread's queue, and inside the call for a path that is known.
  void PathWalk(const char* start, const char* end, char** trailpath, Fid* returnFid,
                bool resolve_last, const Fid* startFid, KivClntFileAttr* fattr,
                const char* username, bool* attrFromCache, bool isTable, bool skipCache,
                bool abortAtS3Bucket, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                ClientPathWalkWA* wa);
  // Without `inodePtr` the file is let go of again.
  void Open(const Fid& fid, bool failIfNotRegular, InodeRef* inodePtr, const CredentialsMsg* creds,
            CallbackFunc cb, void* cbArg, ClientOpenWA* wa);
  // Calls back on the executor. Always 0.
  int GetVolumeRootFidAndAttr(const char* volName, VolLinkAttributeType vtype,
                              const AttrMsg* volLinkAttr, Fid* f, KivClntFileAttr* fattr,
                              const Fid* pfid, const CredentialsMsg* creds, CallbackFunc cb,
                              void* cbArg, GetVolumeRootFidAndAttrWA* wa);

  // ---- Attributes. `username` has no effect.

  void GetAttr(const Fid& fid, KivClntFileAttr* fattr, const char* username, bool* inodeCreated,
               bool isTable, bool forceSoftMount, const CredentialsMsg* creds, CallbackFunc cb,
               void* cbArg, GetAttrWA* wa);
  void DoGetAttr(const Fid& fid, KivClntFileAttr* fattr, const char* username, bool forceSoftMount,
                 const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, DoGetAttrWA* wa);
  void SetAttr(const Fid& fid, const KivClntFileAttr* fattr, bool perm, KivClntFileAttr* retAttr,
               bool flush, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
               SetAttrWA* wa);
  // A request without credentials gets those of the calling thread's user.
  void DoSetAttr(SetattrRequest* req, SetattrResponse* resp, int mask, CallbackFunc cb, void* cbArg,
                 DoSetAttrWA* wa);
  // The caller holds the inode.
  void CheckAndUpdateAtime(Inode& inode, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                           CheckAtimeUpdateWA* wa);
  void DoUpdateAtime(const Fid& fid, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                     SetAttrWA* wa);
  void GetUserPermission(const Fid& fid, int accessBitsIn, int* accessBitsOut,
                         const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                         GetUserPermissionWA* wa);

  // Sizes as DivaAccess tells them, on the calling thread's queue if it has one.
  void GetDiskStatusForFid(const Fid& fid, uint64_t* capacity, uint64_t* used,
                           const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                           GetDiskStatForFidWA* wa);
  void GetDiskStatus(uint64_t* capacity, uint64_t* used, const CredentialsMsg* creds,
                     CallbackFunc cb, void* cbArg, GetDiskStatusWA* wa);
  void GetClusterInfo(diva::ClusterInfoResponse* resp, bool diskUsageOnly,
                      const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                      GetClusterInfoWA* wa);

  // ---- New entries. Credentials without a group can own nothing: EINVAL.

  // `fattr` is copied. `parentPath`, if it is absolute, is remembered as that of the new entry.
  // With 0 and EEXIST the outputs, which may be null, are those of the file that has the name.
  void Create(const Fid& parent, const char* name, const KivClntFileAttr& fattr,
              const char* parentPath, InodeRef* inodePtr, KivClntFileAttr* respFattr,
              uint64_t* nameSizeInBytes, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
              CreateWA* wa);
  void CreateDevice(const Fid& parent, const char* name, const KivClntFileAttr& fattr,
                    const char* parentPath, KivClntFileAttr* respFattr, const CredentialsMsg* creds,
                    CallbackFunc cb, void* cbArg, CreateDeviceWA* wa);
  void Mkdir(const Fid& parentFid, const char* name, int mask, int mode, Fid* childFid,
             bool compress, uint64_t chunkSize, char** trailpath, uint64_t* nameSizeInBytes,
             KivClntFileAttr* childAttr, bool isBucketDir, const CredentialsMsg* creds,
             CallbackFunc cb, void* cbArg, MkDirWA* wa);
  void CreateSymlink(const Fid& parentFid, const char* target, const char* linkname, Fid* childFid,
                     KivClntFileAttr* childAttrs, const CredentialsMsg* creds, CallbackFunc cb,
                     void* cbArg, SymlinkWA* wa);
  // As much of the target as `len` bytes hold beside a closing zero.
  void Readlink(const Fid& fid, char* path, int len, const CredentialsMsg* creds, CallbackFunc cb,
                void* cbArg, ReadLinkWA* wa);
  void Link(const Fid& file, const Fid& directory, const char* name, KivClntFileAttr* fattr,
            const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, LinkWA* wa);

  // ---- Listings, removal and renaming

  // With `isFuseCall` one request from *inCookie on, for `bufsize` bytes, "." and ".." included;
  // else the whole directory. With `showVols` a volume link has the type FTVolLink. Entries are
  // remembered by their directory, so `dirname` is not needed.
  void Readdir(const Fid& dirFid, const char* dirname, std::vector<KivClntFileAttr>* fattrs,
               bool showVols, bool showHidden, bool dontCacheFids, bool isFuseCall,
               const uint64_t* inCookie, uint32_t bufsize, bool needsChildAttrs,
               uint32_t numEntries, bool* eod, const CredentialsMsg* creds, CallbackFunc cb,
               void* cbArg, ClientReaddirWA* wa);
  void Unlink(const Fid& parentFid, const char* name, const CredentialsMsg* creds, CallbackFunc cb,
              void* cbArg, UnlinkWA* wa);
  void Rmdir(const Fid& parent, const char* name, const CredentialsMsg* creds, CallbackFunc cb,
             void* cbArg, RmdirWA* wa);
  // Without a name it empties `parentFid`. On the calling thread's queue if it has one.
  void Rmdirs(const Fid& parentFid, const char* name, const CredentialsMsg* creds, CallbackFunc cb,
              void* cbArg, RmdirsWA* wa);
  void Rename(const Fid& srcParentFid, const Fid& dstParentFid, const char* src, const char* dst,
              const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, RenameWA* wa);
  // These two need credentials.
  void MakeHidden(const Fid& parentFid, const Fid& childFid, const char* path, Fid* destFilesDirFid,
                  const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, MakeHiddenWA* wa);
  void GetPhantomFilesDirFid(const Fid& fid, Fid* phantomFilesDirFid, const CredentialsMsg* creds,
                             CallbackFunc cb, void* cbArg, GetPhantomFilesDirFidWA* wa);

  // ---- Flushing and closing. The callbacks come on the executor, where they may block.

  void FlushBuffers(const Fid& fid, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                    ClientFlushBuffersWA* wa);
  void FlushAndInvalidateReadPages(const Fid& fid, uint64_t filesize, const CredentialsMsg* creds,
                                   CallbackFunc cb, void* cbArg, InvalReadPagesWA* wa);
  // After the last user of a hidden file the callback comes once it is unlinked. Close returns 0.
  int Close(InodeRef inode, bool flush, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
            ClientCloseWA* wa);
  void ReleaseInode(InodeRef inode, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                    ReleaseInodeWA* wa);

  // ---- Extended attributes. Names, values and the hint are copied; a response may be null.

  void GetXAttr(const Fid& fid, std::string_view name, GetXAttrResponse* resp,
                const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, GetXAttrWA* wa);
  void SetXAttr(const Fid& fid, std::string_view name, std::string_view value, const Fid* hintAce,
                const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, SetXAttrWA* wa);
  void ListXAttr(const Fid& fid, ListXAttrResponse* resp, const CredentialsMsg* creds,
                 CallbackFunc cb, void* cbArg, ListXAttrWA* wa);
  void RemoveXAttr(const Fid& fid, std::string_view name, const CredentialsMsg* creds,
                   CallbackFunc cb, void* cbArg, RemoveXAttrWA* wa);

  // ---- Security policies. Lists of names are copied.

  // Translations, on the calling thread's queue if it has one.
  void FillSecurityPolicyIds(std::string_view names, std::vector<uint32_t>* ids,
                             const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                             SecurityPolicyIdsWA* wa);
  void FillCompositePolicyIds(uint32_t compositePolicyId, std::vector<uint32_t>* retIds,
                              const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                              CompositePolicyIdsWA* wa);
  void FillSecurityPolicyNames(std::span<const uint32_t> ids, std::string* names,
                               uint32_t* numNames, const CredentialsMsg* creds, CallbackFunc cb,
                               void* cbArg, SecurityPolicyNamesWA* wa);
  void FillSecurityPolicyNames(uint32_t compositePolicyId, std::string* names, uint32_t* numNames,
                               const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                               CompositePolicyNamesWA* wa);
  // These two never call back inside the call.
  void SetSecurityPolicy(const Fid& fid, std::string_view value, const CredentialsMsg* creds,
                         CallbackFunc cb, void* cbArg, SetPolicyNamesWA* wa);
  void GetSecurityPolicyNames(const Fid& fid, GetXAttrResponse* resp, const CredentialsMsg* creds,
                              CallbackFunc cb, void* cbArg, GetPolicyNamesWA* wa);
  void CreateCompositePolicy(const Fid& fid, const CompositePolicyInfo* reqCpInfo,
                             uint32_t* compositePolicyId, uint32_t* failedPolicyId,
                             const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                             CreateCompPolicyWA* wa);
  void DoExternalAudit(const Fid& fid, ExternalAuditRequest* req, const CredentialsMsg* creds,
                       CallbackFunc cb, void* cbArg, AuditRequestWA* wa);

 private:
  // Readies the work area. False, after the callback with EINVAL, without one or unless `isValid`.
  [[nodiscard]] bool Begin(bool isValid, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                           Op* wa);
};

}  // namespace kivo::fs
