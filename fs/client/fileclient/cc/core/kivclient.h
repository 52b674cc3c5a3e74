// The client of one cluster. Everything that a process does there, it does with a method of this
// object, and every request goes through the caches and connections that it owns.
//
// A client is shared by all who use it, from any thread, and gone with the last of them. A method
// stands under the capability to which it belongs, and is implemented in that capability's folder.
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstdint>
#include <ctime>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/core/thread_identity.h"
#include "fs/client/fileclient/cc/data/options.h"
#include "fs/client/fileclient/cc/inode/fid.h"
#include "fs/client/fileclient/cc/namespace/options.h"
#include "fs/common/callback.h"
#include "fs/common/periodic_thread.h"

namespace google::protobuf {
class MessageLite;
}

namespace kivo::fs {

class AdviseFileRequest;
class AttrMsg;
class IpAddr;
class ListInterfaceInfo;
class PathWalk;
class ReaddirEnt;
class RpcBinding;
class RpcEventQueue;
class Server;
class SetattrMsg;
class SetattrRequest;
class SetattrResponse;
class WriteFileRequest;
enum AdviseFileType : int;
enum IPType : int;
enum VolLinkAttributeType : int;
struct ClientOpWA;
struct ClientRpcEvent;
struct DivaIpPortInfo;
struct KivClientInitParams;
struct KivClntFileAttr;
struct Judgement;
struct RpcCallOptions;
struct RpcTry;
struct WriteOptions;

namespace clustermetrics {
enum CommandId : int;
}

class CidCache;  // location/
class InodeTab;  // inode/
class Fidmap;
class IdleFlusherList;
class Inode;
class InodeRef;
class FidCache;  // names/
class LookupCache;
class VolumeCache;
class PathCache;
class UidCache;
class PolicyNameToIdCache;
class PolicyIdToNameCache;
class CompositeIdToPolicyIdCache;
class PolicyIdToCompositeIdCache;

class KivClient : public std::enable_shared_from_this<KivClient> {
 public:
  // ==== Opening and closing (core/)

  struct OpenOptions {
    std::string clusterName;
    const DivaIpPortInfo* divaIpPortInfo = nullptr;
    bool dontCache = false;  // keep no paths
    bool isKvStoreClient = false;
    int numRpcThreads = 1;  // counts for the first client of a process
    // Also for the first: the settings for the process. Null: the built-in ones.
    const KivClientInitParams* params = nullptr;

    // For a client that knows its root container, and a server that has it. 0: the cluster's root.
    uint32_t rootCid = 0;
    const Server* rootCidServer = nullptr;
  };

  // Opens a new client, after initialising the process if it is the first. The registry of clients
  // (openfile/) tells whether there is one already.
  [[nodiscard]] static int GetClient(const OpenOptions& options,
                                     std::shared_ptr<KivClient>* client);
  // Closes a client: what its users still have under way ends soon, and the client with it.
  static void PutClient(std::shared_ptr<KivClient> client);
  // The oldest client of the process, null when there is none.
  static std::shared_ptr<KivClient> GetClientforDebug();

  // Only GetClient makes clients; a test may make one that reaches no cluster.
  explicit KivClient(std::string clusterName, std::string tokenPath = {});
  ~KivClient();
  KivClient(const KivClient&) = delete;
  KivClient& operator=(const KivClient&) = delete;

  const std::string clusterName_;
  const std::string clusterPath_;       // "/kivo/" and the name
  const std::string clusterPathSlash_;  // the same with a slash
  const uint64_t clusterId_;
  // Whether the cluster is a secure one. Its data, too, then travels encrypted where a file asks
  // for it.
  const bool securityEnabled_;

  // Set while the client is opened, constant from then on.
  bool dontCache_ = false;
  bool disableDirentCache_ = false;
  bool isKvStoreClient_ = false;
  bool isHostStatsLocal_ = false;  // the host-statistics service runs on this host
  std::string rootVolumeName_;     // empty for a client that was given its root container

  std::atomic<uint32_t> rootCid_ = 0;  // the root container, and when that was learnt, in seconds
  std::atomic<uint32_t> rootCidLastRefreshed_ = 0;

  // Kinds of clients, which their makers mark.
  std::atomic<bool> isFuseClient_ = false;
  std::atomic<bool> isTirnGateway_ = false;
  std::atomic<bool> isHostStats_ = false;  // the host-statistics service's own
  void MarkAsHostStats() { isHostStats_ = true; }

  // Set as soon as the client closes: nothing is tried without end from then on.
  std::atomic<bool> closeInProgress = false;

  // ---- For the registry of clients

  std::atomic<uint32_t> numConnected_ = 0;      // handles given out and not taken back
  std::atomic<bool> disconnected_ = false;      // a handle was taken back, the last time then,
  std::atomic<uint64_t> disconnectedTime_ = 0;  // in milliseconds
  // Whether nobody is to be given this client any more.
  bool IsMarkedForDisconnect() const;

  // ==== What the client owns. Never null.

  std::unique_ptr<CidCache> cidCache_;
  std::unique_ptr<InodeTab> itab_;
  std::unique_ptr<Fidmap> fidmap_;
  std::unique_ptr<IdleFlusherList> idleFlusherList_;
  std::unique_ptr<FidCache> fidCache_;
  std::unique_ptr<LookupCache> direntCache_;
  std::unique_ptr<VolumeCache> volumeCache_;
  std::unique_ptr<PathCache> pathCache_;
  std::unique_ptr<UidCache> uidCache_;
  std::unique_ptr<PolicyNameToIdCache> policyNameToIdCache_;
  std::unique_ptr<PolicyIdToNameCache> policyIdToNameCache_;
  std::unique_ptr<CompositeIdToPolicyIdCache> compositeIdToPolicyIdCache_;
  std::unique_ptr<PolicyIdToCompositeIdCache> policyIdToCompositeIdCache_;

  // ==== Who asks (core/)

  // The process's own user: that of the ticket in a secure cluster. A record never changes and
  // lives as long as the client; when the user's ticket brings something new, a new one counts.
  struct ProcessUser {
    uint32_t uid = 0;
    uint32_t gid = 0;  // owns what the process creates
    uint32_t egid = 0;
    std::vector<uint32_t> gids = {};  // that of the process first
    std::string ticketUserName = {};  // empty without a ticket

    bool operator==(const ProcessUser&) const = default;
  };
  const ProcessUser& processUser() const { return *processUser_.load(std::memory_order_acquire); }
  uint32_t clientUid() const { return processUser().uid; }
  uint32_t clientGid() const { return processUser().gid; }

  std::atomic<bool> ImpersonationEnabled_ = false;  // the process may act for other users,
  std::atomic<bool> scopedImpersonation_ = false;   // but only for some
  std::atomic<bool> isTenant_ = false;
  std::atomic<bool> forceLocalResolution_ = false;  // look users up on this host only

  // Fills in who asks: the named user, else the calling thread's (thread_identity.h), else the
  // process's. The owner of an object to be made, `sattr`, becomes the same. EINVAL for a user who
  // is not known, ENOENT for one whom the process may not act for.
  [[nodiscard]] int AddCredentials(CredentialsMsg* creds, const char* userName = nullptr,
                                   SetattrMsg* sattr = nullptr,
                                   const int64_t* clusterOps = nullptr);

  // Looks a user up, with the groups and, when the process acts for him, the cluster's leave. A
  // null name is the process's own user. 1 when he is not known.
  [[nodiscard]] int AddCredsForUsername(const char* username, currentUserInfo* user);
  [[nodiscard]] int AddCredsForUid(uint32_t uid, currentUserInfo* user);
  // The user for whom a path is looked up. EINVAL when he is not known.
  [[nodiscard]] int GetCallerUid(const char* username, uint32_t* uid);
  // Of the calling thread, else of the process.
  uint32_t GetThreadLocalUserId() const;
  uint32_t GetThreadLocalEGroupId() const;

  // Whether the cluster knows its users better than this host does.
  bool resolveUserAtDIVA() const;
  // Whether the calling thread may act for the user.
  bool UserValidForOperation(uint32_t userID, const char* userName);

  // The ids of a user and of a group, each if it is named. 0, or -1 with errno set.
  int GetUserCreds(const char* username, const char* groupname, uint32_t* uid, uint32_t* gid);
  bool IsPartOfGroup(uint32_t uid, uint32_t gid);

  // The ids of a user of this host, by name or, without one, by uid. -1 when there is no such user.
  static int GetGidsForUser(const char* username, uint32_t inuid, uint32_t* uid,
                            std::vector<uint32_t>* gids);
  bool IsTicketsUserName(const char* username) const;

  // ==== Requests to file servers (core/fscall.h has the loop)

  // The addresses by which servers are to be asked for, IPType of the wire.
  std::atomic<int> class_ = 1;
  IPType getIPType() const;

  // Judges a try, mends the caches and waits as needed. Returns 0 when the request is done. Else it
  // is to be sent again while *numTries is below the limit, see rpc_reply.h.
  [[nodiscard]] int HandleRpcReply(const RpcTry& sent, int err, int status, int* numTries);
  bool isHardMount(bool forceSoftMount = false) const;

  // 22 for a procedure whose reply has no known status.
  static int GetRespStatus(uint16_t progId, uint16_t procId,
                           const google::protobuf::MessageLite* resp);

  // The number under which a file-server procedure is to be called now: newer ones have older
  // twins, which serve where a server did not know the newer.
  uint16_t ProcedureInUse(uint16_t procedure) const;
  void UseOlderProcedure(uint16_t procedure);
  std::atomic<bool> useMCProc_ = true;  // the newer procedures for reads and writes
  std::atomic<int> numOldRWProc_ = 0;   // calls of the older ones since it was cleared
  std::atomic<bool> useSUProc_ = true;  // the newer ones for attributes and directories
  // Before each read and write: tries the newer procedures again after many calls.
  void CheckIfNewRpcsEnabled();

  // One request to a given server, three tries at most. No cache is asked or changed.
  [[nodiscard]] int MakeRpcBindingCall(RpcBinding* binding, uint16_t procId, uint16_t progId,
                                       const google::protobuf::MessageLite* req,
                                       google::protobuf::MessageLite* resp, const char* name);

  // A request that nobody waits for, see core/async_events.h.
  void SendAsyncRpcRequest(RpcEventQueue* queue, ClientRpcEvent* event);
  void AsyncRpcDone(ClientRpcEvent* event);  // for the queue

  // Tells the container location cache of servers that the caller knows to hold the container, the
  // first as its master.
  void AddIpsToCache(uint32_t cid, std::span<const IpAddr> ips, std::span<const uint16_t> ports,
                     const char* ctx);

  // ==== This host (core/)

  static int GetPhysMemMb();
  // A file server or an NFS server is installed here.
  static bool IsHostStatsLocal();
  // Appends the virtual addresses of this host: those of the object store, or all others.
  static void GetVipInterfaces(ListInterfaceInfo* list, bool s3Vip);

  // ==== Containers and the location service (location/, diva/)

  // Has a node of the cluster carry out an administrative command. Returns 0 when one has accepted
  // it, else -1 or the error of naming the caller.
  [[nodiscard]] int executeCommand(clustermetrics::CommandId command, const std::string& args);

  // Requests of dispatcher queues, which never wait: see location/client_op.h.
  void SendRequestToServer(const RpcTry& to, const google::protobuf::MessageLite& request,
                           google::protobuf::MessageLite* response, CallbackFunc cb, void* cbarg,
                           ClientOpWA* wa, const RpcCallOptions& options);
  void HandleServerReply(int err, int status, CallbackFunc cb, void* cbarg, ClientOpWA* wa);

  // ==== Names and attributes (names/, namespace/)
  //
  // All of this waits for the servers and returns their errors as they are. An output that has a
  // default may be null. What this client changes counts at once for whoever uses it; what others
  // change, a look-up may miss for 5 seconds.

  // ---- From a path to a file

  // Slashes at the ends and doubled ones don't matter.
  //   kErrPathInOtherCluster  *trailpath is where it goes on, "/kivo/other/..."
  //   ES3Bucket               as asked for: *fid is the bucket, *trailpath what follows it, "/key"
  //   ELOOP                   more than 31 links of a kind
  [[nodiscard]] int LookupFid(std::string_view path, Fid* fid, KivClntFileAttr* attr = nullptr,
                              std::string* trailpath = nullptr, const LookupOptions& options = {});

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
  [[nodiscard]] int GetVolumeRootFidAndAttr(const std::string& volume, VolLinkAttributeType type,
                                            const AttrMsg* linkAttr, const Fid* link, Fid* root,
                                            KivClntFileAttr* attr = nullptr);
  // The same for the volume of a container, as its servers know it.
  [[nodiscard]] int GetRootInfo(uint32_t cid, Fid* root);

  // ---- Attributes

  // Those known of a file in use may do for 2 seconds. For a fid without a `uniq`, attr->fid is the
  // whole one.
  [[nodiscard]] int GetAttr(const Fid& fid, KivClntFileAttr* attr,
                            const GetAttrOptions& options = {});
  // Those that attr.mask selects (BitMask). With `perm` a change of the size needs the permission
  // also from the owner; without `flush` buffered writes may reach the file later.
  [[nodiscard]] int SetAttr(const Fid& fid, const KivClntFileAttr& attr, bool perm = true,
                            KivClntFileAttr* retAttr = nullptr, bool flush = true);
  // Asks the server, and remembers nothing.
  [[nodiscard]] int DoGetAttr(const Fid& fid, KivClntFileAttr* attr,
                              const GetAttrOptions& options = {});
  // The bare request, with the caller's credentials.
  [[nodiscard]] int DoSetAttr(SetattrRequest* request, SetattrResponse* response);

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
  [[nodiscard]] int Rename(const Fid& srcParent, const Fid& dstParent, const std::string& src,
                           const std::string& dst);

  // For a file that is removed while somebody uses it: moves it out of sight, under a name by which
  // its last user unlinks it. The second may move it to another directory, and says to which.
  [[nodiscard]] int MakeHidden(const Fid& parent, const std::string& name);
  [[nodiscard]] int MakeHidden(const Fid& parent, const Fid& file, const std::string& name,
                               Fid* directory);
  // The directory for such files of a volume, made if need be. EOPNOTSUPP unless
  // `usePhantomFilesDir` is set.
  [[nodiscard]] int GetPhantomFilesDirFid(const Fid& file, Fid* directory);

  // ---- Extended attributes. EINVAL for a name that is neither "ace" nor of one of the classes
  // "user.", "trusted.", "system.", "security." and "raw.".

  [[nodiscard]] int SetXAttr(const Fid& fid, const std::string& name, const std::string& value);
  [[nodiscard]] int GetXAttr(const Fid& fid, const std::string& name, std::string* value);
  [[nodiscard]] int RemoveXAttr(const Fid& fid, const std::string& name);

  // ---- What numbers stand for

  [[nodiscard]] int GetVolumeName(uint32_t volId, std::string* name);
  // A path by which the file can be reached. ENAMETOOLONG for more than 4095 characters.
  [[nodiscard]] int GetMountPath(const Fid& fid, std::string* path);
  // The size in bytes of the container in which the file's name lies.
  [[nodiscard]] int GetNameContainerSize(const Fid& fid, uint64_t* size);

  // ---- What is known of paths. Needed by whoever learns of changes that others made.

  void DeletePathFromCache(std::string_view path);
  // The same for all below the paths.
  void PurgeFidCacheEntries(std::span<const std::string> paths);
  // Forgets only the names on a path, from a directory on if there is one.
  void RemovePathFromDirentCache(std::string_view path, const Fid* start = nullptr);
  // Remembers the path of a file, unless one is known already.
  void NewFidPath(const Fid& fid, const std::string& path, bool forceUpdate = false);

  // ==== File data (data/)

  // Reads a range of a file into the buffers, up to the end of the file as the client knows it.
  // What is still buffered of it is not seen: see Inode::CheckIfReadOverlapsWrite. Returns how many
  // bytes there were, or a negative error; `eof` tells that the file ended before the buffers did.
  [[nodiscard]] int ReadRPC(Inode& inode, uint64_t startOff, std::span<const iovec> buffers,
                            bool* eof, const ReadOptions& options = {});
  // The same for a file that is not open: that of a fid, or with a name the one in the directory
  // `fid`. The first answer tells what it is, so that `file` comes with the bytes.
  [[nodiscard]] int ReadRPC(const Fid& fid, const std::string& name, uint64_t startOff,
                            std::span<const iovec> buffers, bool* eof, InodeRef* file,
                            const ReadOptions& options = {});
  // Takes bytes for a place in the file; they reach the servers in the background. Returns how many
  // there were, or a negative error, also that of earlier bytes.
  [[nodiscard]] int WriteBuffered(Inode& inode, uint64_t startOff, std::span<const iovec> data,
                                  const WriteOptions& options);
  // Sends what is buffered and has all servers write it to their disks. Nothing is durable unless
  // it returns 0.
  [[nodiscard]] int SyncFileAndConfirm(Inode& inode, const SyncOptions& options = {},
                                       AttrMsg* respAttr = nullptr);
  // The same for one fid, and what its server has already.
  [[nodiscard]] int SyncFileAndConfirm(const Fid& fid, const SyncOptions& options = {},
                                       AttrMsg* respAttr = nullptr);
  // What the servers have already of all of a file.
  [[nodiscard]] int SyncFile(const Inode& inode);
  // Frees whole clusters of a fid, the last one included.
  [[nodiscard]] int PunchHole(const Fid& fid, uint32_t sClusterIdx, uint32_t eClusterIdx,
                              KivClntFileAttr* attr);
  // Tells the servers that a range will be read soon, or no more. Without a length it ends with the
  // file; with `adviseFid` it is one of the file's own fid. The second sends a request as it is.
  [[nodiscard]] int AdviseFile(const Inode& inode, AdviseFileType type, uint64_t startOff,
                               uint64_t length, bool adviseFid = false);
  [[nodiscard]] int AdviseFidForRanges(uint32_t rwCid, AdviseFileRequest* request);

  // Files without a name. The server deletes one two hours after it was made, unless it is
  // confirmed by then, by this or by a sync.
  [[nodiscard]] int CreateDanglingWithTimeout(uint32_t cid, const DanglingOptions& options,
                                              Fid* made);
  [[nodiscard]] int CreateConfirm(const Fid& fid);
  [[nodiscard]] int DeleteDangling(const Fid& fid, uint64_t minSnapId);

  // The parts of erasure-coded stripes. With `alloc` the server chooses the fids, else it makes
  // those given. Some may fail: the outputs tell how many did not, and why the first of them did.
  [[nodiscard]] int CreateStripelets(uint32_t cid, std::span<Fid> fids, bool alloc, uint32_t* made,
                                     uint32_t* firstFailureStatus);
  [[nodiscard]] int DeleteStripelets(std::span<Fid> fids, uint32_t* deleted,
                                     uint32_t* firstFailureStatus);
  // Stripes, of a tiering gateway.
  [[nodiscard]] int ECAllocStripe(RpcBinding* gateway, uint32_t cgId, std::span<Fid> stripes,
                                  uint32_t* made);
  [[nodiscard]] int ECDeleteStripe(RpcBinding* gateway, uint32_t cgId,
                                   std::span<const Fid> stripes);

  // Lets go of a file. With `flush`, returns when the servers have all that was written, and the
  // error if they have not.
  int Close(InodeRef inode, bool flush = true);
  // Sends what is buffered of a file; the second does not wait for it.
  int FlushBuffers(const Fid& fid);
  int FlushBuffersNoWait(Inode& inode);
  // For a file that is about to be cut, or was cut by somebody else: what is remembered of the
  // bytes behind its new end counts no more. The second also takes over the size.
  int FlushAndInvalidateReadPages(const Fid& fid, uint64_t filesize);
  void LocalTruncate(const Fid& fid, uint64_t filesize);

  // Sends the bytes of a write buffer, for a place in the file. They lie in shared memory if
  // `allPagesFromShm`; when `releaseShmPages` is cleared, a server may read them still. An error
  // may be negative.
  [[nodiscard]] int DoWriteRPC(Inode& inode, WriteFileRequest* request, bool allPagesFromShm,
                               std::span<const iovec> data, uint64_t offsetInPrimary,
                               bool* releaseShmPages);
  // Asks for the fids of up to 64 chunks, and sets a bit for each that the file has. That of a hole
  // has no container.
  [[nodiscard]] int FetchFidsForChunks(const Inode& inode, uint64_t chunkIndex, std::span<Fid> fids,
                                       uint64_t* bitmap);
  // The hosts and ports of the servers that hold a byte of the file. None for a hole.
  [[nodiscard]] int GetFidMap(const Inode& inode, uint64_t start,
                              std::vector<std::string>* hostnames, std::vector<uint16_t>* ports);
  // The fid of a chunk. ENOENT for a chunk that the file does not have.
  [[nodiscard]] int GetIdxFid(const Inode& inode, uint64_t index, Fid* fid);
  // The fid of a chunk that is to be written, made if there is none.
  [[nodiscard]] int AllocateFid(const Inode& inode, uint64_t chunkIndex, Fid* fid);

  // ==== Open files (openfile/)

 private:
  [[nodiscard]] int Init(const OpenOptions& options);
  void Close();

  // ---- Who asks

  static ProcessUser HostsUser();
  void SetProcessUser(ProcessUser user);
  currentUserInfo* ThreadsUser() const;
  [[nodiscard]] int CompleteThreadsUser(currentUserInfo* user);
  void CheckImpersonation(const std::string& userName);

  std::mutex processUsersMutex_;
  std::deque<ProcessUser> processUsers_;  // the last one counts
  std::atomic<const ProcessUser*> processUser_;
  bool setSeperateAuditPath_ = false;
  std::atomic<bool> PerformImpersonationCheck_ = false;  // the host's rule applies
  std::atomic<uint32_t> lastImpersonationCheck_ = 0;     // when it was last looked at, in seconds

  // ---- The ticket

  [[nodiscard]] int UpdateCredentials();
  bool HasValidUserTicket() const;
  [[nodiscard]] int CheckAndGetTicket();
  [[nodiscard]] int CheckAndRenewTicket(uint64_t secondsToExpiry);
  [[nodiscard]] int GetTicketUsingToken();
  [[nodiscard]] int PopulateServerTicketAndKey();
  [[nodiscard]] int InitTicketRefresh();
  static void RefreshTicketCB(void* arg, int err);
  bool ShouldHonourToken() const { return !isKvStoreClient_; }

  std::string tokenPath_;             // of a single-sign-on token, empty without one
  time_t ticketLastRefreshTime_ = 0;  // of the ticket in use
  // RPC modules that are just taking a new ticket over. Theirs, too: they may outlive the client.
  const std::shared_ptr<std::atomic<int>> ticketPushes_;

  // ---- Names

  [[nodiscard]] int DoPathWalk(PathWalk* walk, const LookupOptions& options);
  [[nodiscard]] int FollowPath(std::string_view path, const LookupOptions& options, uint32_t uid,
                               KivClntFileAttr* attr, std::optional<PathWalk>* walk);
  [[nodiscard]] int OpenFound(const KivClntFileAttr& attr, uint64_t asked, bool failIfNotRegular,
                              std::string name, InodeRef* file);
  [[nodiscard]] int MakeDirectory(const Fid& parent, const std::string& name,
                                  const MkdirOptions& options, KivClntFileAttr* made);
  [[nodiscard]] int FindDirectory(std::string_view path, Fid* directory, std::string* trailpath,
                                  const Fid* start);
  [[nodiscard]] int MakeMissing(std::string_view missing, MkdirOptions options, Fid* directory,
                                std::string* trailpath);
  [[nodiscard]] int RemoveTree(const Fid& parent, const std::string& name, bool goOn);
  bool DescribeEntry(const ReaddirEnt& entry, const ReaddirOptions& options, KivClntFileAttr* attr);
  bool SkipOwnerAccessCheck(int mask) const;

  // ---- Judging replies, in two steps. The first mends the caches, as far as that needs no answer.
  // The second, for a master that failed, asks the location service for a new one.

  Judgement JudgeAndMend(const RpcTry& sent, int err, int status, int numTries, bool waits);
  Judgement ReportAndJudge(const RpcTry& sent, int err, int numTries, bool waits);

  // ---- Requests that nobody waits for

  bool SendAsyncEvent(ClientRpcEvent* event);
  void RetryAsyncErrEvent(ClientRpcEvent* event);

  // ---- The monitor, started last and stopped first

  void StartMonitorThread();
  void ClientMonitorThread();
  void WatchTicket();

  PeriodicThread monitor_;
};

}  // namespace kivo::fs
