// The client of one cluster. Everything that a process does there, it does with a method of this
// object, and every request goes through the caches and connections that it owns.
//
// A client is shared by all who use it, from any thread, and gone with the last of them. It is the
// sum of its capabilities (base/capability.h); here stand opening, closing, identity and what it
// owns.
#pragma once

#include <atomic>
#include <cstdint>
#include <ctime>
#include <deque>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/access/access_control.h"
#include "fs/client/fileclient/cc/async/async_data.h"
#include "fs/client/fileclient/cc/async/async_names.h"
#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/data/file_data.h"
#include "fs/client/fileclient/cc/kv/kv_store.h"
#include "fs/client/fileclient/cc/namespace/file_names.h"
#include "fs/client/fileclient/cc/objectstore/object_store.h"
#include "fs/client/fileclient/cc/putbuffer/put_buffers.h"
#include "fs/client/fileclient/cc/table/table_client.h"
#include "fs/client/fileclient/cc/tableadmin/table_admin.h"
#include "fs/client/fileclient/cc/tier/tiering.h"
#include "fs/client/fileclient/cc/volumes/volumes.h"
#include "fs/common/callback.h"
#include "fs/common/periodic_thread.h"

namespace google::protobuf {
class MessageLite;
}

namespace kivo::fs {

class IpAddr;
class ListInterfaceInfo;
class RpcBinding;
class RpcEventQueue;
class Server;
class SetattrMsg;
enum IPType : int;
struct ClientOpWA;
struct ClientRpcEvent;
struct DivaIpPortInfo;
struct KivClientInitParams;
struct Judgement;
struct RpcCallOptions;
struct RpcTry;

namespace clustermetrics {
enum CommandId : int;
}

class CidCache;  // location/
class InodeTab;  // inode/
class Fidmap;
class IdleFlusherList;
class FidCache;  // names/
class LookupCache;
class VolumeCache;
class PathCache;
class UidCache;

class KivClient : public std::enable_shared_from_this<KivClient>,
                  public FileNames,      // namespace/
                  public AccessControl,  // access/
                  public Volumes,        // volumes/
                  public KvStore,        // kv/
                  public ObjectStore,    // objectstore/
                  public FileData,       // data/
                  public Tiering,        // tier/
                  public AsyncData,      // async/
                  public AsyncNames,     // async/
                  public TableClient,    // table/
                  public TableAdmin,     // tableadmin/
                  public PutBuffers {    // putbuffer/
 public:
  // What both a blocking method and an entry with a callback are called.
  using AccessControl::CreateCompositePolicy, AsyncNames::CreateCompositePolicy;
  using AccessControl::DoExternalAudit, AsyncNames::DoExternalAudit;
  using AccessControl::FillSecurityPolicyIds, AsyncNames::FillSecurityPolicyIds;
  using AccessControl::FillSecurityPolicyNames, AsyncNames::FillSecurityPolicyNames;
  using AccessControl::GetSecurityPolicyNames, AsyncNames::GetSecurityPolicyNames;
  using AccessControl::GetUserPermission, AsyncNames::GetUserPermission;
  using AccessControl::GetXAttr, AsyncNames::GetXAttr;
  using AccessControl::ListXAttr, AsyncNames::ListXAttr;
  using AccessControl::RemoveXAttr, AsyncNames::RemoveXAttr;
  using AccessControl::SetSecurityPolicy, AsyncNames::SetSecurityPolicy;
  using AccessControl::SetXAttr, AsyncNames::SetXAttr;
  using FileData::AdviseFile, AsyncData::AdviseFile;
  using FileData::Close, AsyncNames::Close;
  using FileData::DoWriteRPC, AsyncData::DoWriteRPC;
  using FileData::FlushAndInvalidateReadPages, AsyncNames::FlushAndInvalidateReadPages;
  using FileData::FlushBuffers, AsyncNames::FlushBuffers;
  using FileNames::CheckAndUpdateAtime, AsyncNames::CheckAndUpdateAtime;
  using FileNames::Create, AsyncNames::Create;
  using FileNames::CreateDevice, AsyncNames::CreateDevice;
  using FileNames::DoGetAttr, AsyncNames::DoGetAttr;
  using FileNames::DoSetAttr, AsyncNames::DoSetAttr;
  using FileNames::DoUpdateAtime, AsyncNames::DoUpdateAtime;
  using FileNames::GetAttr, AsyncNames::GetAttr;
  using FileNames::GetPhantomFilesDirFid, AsyncNames::GetPhantomFilesDirFid;
  using FileNames::GetVolumeRootFidAndAttr, AsyncNames::GetVolumeRootFidAndAttr;
  using FileNames::Link, AsyncNames::Link;
  using FileNames::LookupFid, AsyncNames::LookupFid;
  using FileNames::MakeHidden, AsyncNames::MakeHidden;
  using FileNames::Mkdir, AsyncNames::Mkdir;
  using FileNames::Open, AsyncNames::Open;
  using FileNames::Readdir, AsyncNames::Readdir;
  using FileNames::Readlink, AsyncNames::Readlink;
  using FileNames::Rename, AsyncNames::Rename;
  using FileNames::Rmdir, AsyncNames::Rmdir;
  using FileNames::Rmdirs, AsyncNames::Rmdirs;
  using FileNames::SetAttr, AsyncNames::SetAttr;
  using FileNames::Unlink, AsyncNames::Unlink;

  // ==== Opening and closing (client/)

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
  std::atomic<bool> disconnected_ = false;      // nobody has used it for long; the last did then,
  std::atomic<uint64_t> disconnectedTime_ = 0;  // in milliseconds
  // Whether nobody is to be given this client any more.
  bool IsMarkedForDisconnect() const;

  // From the settings. Java's latest open sets both anew.
  std::atomic<bool> setSeperateAuditPath_ = false;
  std::atomic<bool> asyncSubscriptionCallbackEnabled_ = false;

  // ---- For Java

  // Of the paths that Java is told. The first one that is not empty stays.
  std::string getAuthority() const;
  void OfferAuthority(const std::string& authority);
  // Where the cluster's ZooKeeper is. With `cached` an answer of the last half hour will do, and
  // any when no other is to be had. Empty when there never was one.
  std::string getZkConnectString(bool cached);
  void KeepZkConnectString(const std::string& told);

  // ==== What the client owns. Never null.

  std::unique_ptr<CidCache> cidCache_;
  std::unique_ptr<InodeTab> itab_;
  std::unique_ptr<Fidmap> fidmap_;
  std::unique_ptr<IdleFlusherList> idleFlusherList_;
  std::unique_ptr<FidCache> fidCache_;
  std::unique_ptr<LookupCache> direntCache_;
  std::unique_ptr<VolumeCache> volumeCache_;
  std::unique_ptr<PathCache> pathCache_;
  std::shared_ptr<UidCache> uidCache_;

  // ==== Who asks (call/)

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

  std::atomic<bool> ImpersonationEnabled_ = false;  // the process may act for other users now,
  std::atomic<bool> scopedImpersonation_ = false;   // but only for some
  std::atomic<bool> isTenant_ = false;
  std::atomic<bool> forceLocalResolution_ = false;  // look users up on this host only

  // Whether it may act for others, after a look at what the administrator says by now.
  bool MayImpersonate();
  // Whether it ever might. Then others are refused once it may not, and never served as the
  // process's own user.
  bool HadImpersonation() const { return hadImpersonation_; }

  // Fills in who asks: the named user, else the calling thread's (thread_identity.h), else the
  // process's. The owner of an object to be made, `sattr`, becomes the same. EINVAL for a user who
  // is not known, ENOENT for one whom the process may not act for.
  [[nodiscard]] int AddCredentials(CredentialsMsg* creds, const char* userName = nullptr,
                                   SetattrMsg* sattr = nullptr,
                                   const int64_t* clusterOps = nullptr);

  // The calling thread's user, for what is done later in that name, and who that is now. The error
  // of one who is refused.
  [[nodiscard]] int NameCaller(Asker* caller, uint32_t* uid = nullptr);

  // Fills in the number that a user who is named has in this cluster. EINVAL for one unknown.
  [[nodiscard]] int FindUser(currentUserInfo* user);
  // Whether the process's own user has that name.
  bool IsOwnName(const std::string& name) const;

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

  // ==== Requests to file servers (call/fscall.h has the loop)

  // The addresses by which servers are to be asked for, IPType of the wire.
  std::atomic<int> class_ = 1;
  IPType getIPType() const;

  // Judges a try, mends the caches and waits as needed. Returns 0 when the request is done. Else it
  // is to be sent again while *numTries is below the limit, see rpc_reply.h.
  [[nodiscard]] int HandleRpcReply(const RpcTry& sent, int err, int status, int* numTries);
  Task<int> HandleRpcReply(Op& op, const RpcTry& sent, int err, int status, int* numTries);
  bool isHardMount(bool forceSoftMount = false) const;
  bool isHardMount(const RpcTry& sent) const;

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

  // A request that nobody waits for, see call/async_events.h.
  void SendAsyncRpcRequest(RpcEventQueue* queue, ClientRpcEvent* event);
  void AsyncRpcDone(ClientRpcEvent* event);  // for the queue

  // Tells the container location cache of servers that the caller knows to hold the container, the
  // first as its master.
  void AddIpsToCache(uint32_t cid, std::span<const IpAddr> ips, std::span<const uint16_t> ports,
                     const char* ctx);

  // ==== This host (client/)

  static int GetPhysMemMb();
  // A file server or an NFS server is installed here.
  static bool IsHostStatsLocal();
  // Appends the virtual addresses of this host: those of the object store, or all others.
  static void GetVipInterfaces(ListInterfaceInfo* list, bool s3Vip);

  // Appends its network devices, as a registration lists them.
  void GetInterfaces(ListInterfaceInfo* list) const;

  // ==== Daemons (registration/): see CidCache

  [[nodiscard]] int RegisterPosixClient(const char* fuseMount, uint64_t* fsId, int* shutdown,
                                        bool registerAsNfs, const char* fuse_home);
  [[nodiscard]] int FuseHeartbeat(uint64_t fsId, int* reRegister, bool heartbeatAsNfs,
                                  uint32_t* heartbeatInterval);
  // Whether data may travel by RDMA: the cluster tells daemons, or a host says so.
  void SetSupportRdmaTransport(bool val);
  std::atomic<bool> supportRdmaTransport_ = true;

  // ==== Containers and the location service (location/, diva/)

  // Has a node of the cluster carry out an administrative command. Returns 0 when one has accepted
  // it, and the lines that it printed; else -1 or the error of naming the caller. `wasOpen` is set
  // if one that was asked before has not answered: that may have done it.
  [[nodiscard]] int executeCommand(clustermetrics::CommandId command, const std::string& args,
                                   std::vector<std::string>* output = nullptr,
                                   bool* wasOpen = nullptr);

  // Requests of dispatcher queues, which never wait: see call/client_op.h.
  void SendRequestToServer(const RpcTry& to, const google::protobuf::MessageLite& request,
                           google::protobuf::MessageLite* response, CallbackFunc cb, void* cbarg,
                           ClientOpWA* wa, const RpcCallOptions& options);
  void HandleServerReply(int err, int status, CallbackFunc cb, void* cbarg, ClientOpWA* wa);

 private:
  friend class Op;
  std::atomic<int> startedOps_ = 0;  // that have not ended: the destructor waits for them

  [[nodiscard]] int Init(const OpenOptions& options);
  void BeginClose();

  // ---- Who asks

  static ProcessUser HostsUser();
  void SetProcessUser(ProcessUser user);
  currentUserInfo* ThreadsUser() const;
  [[nodiscard]] int AddCredentialsOf(currentUserInfo* user, CredentialsMsg* creds,
                                     SetattrMsg* sattr, bool mayAsk = true);
  void MarkCredentials(CredentialsMsg* creds) const;
  bool ActsForOthers() const { return !securityEnabled_ || ImpersonationEnabled_; }
  bool CouldActForOthers() const { return ActsForOthers() || hadImpersonation_; }
  bool IsProcessUser(const currentUserInfo& user) const;
  bool NeedsCluster(const currentUserInfo& user) const;
  bool LookUp(currentUserInfo* user, bool mayAsk);
  Task<int> LookUp(Op& op, currentUserInfo* user);
  [[nodiscard]] int CompleteThreadsUser(currentUserInfo* user, bool mayAsk,
                                        const KnownUser** known);
  [[nodiscard]] int Ask(uint32_t uid, const std::string& name, currentUserInfo* user);
  [[nodiscard]] static int TakeAnswer(int err, const currentUserInfo& asked, currentUserInfo* user);
  void AddCredentialsOfNamed(const currentUserInfo& named, CredentialsMsg* creds) const;
  void CheckImpersonation(const std::string& userName);
  void SetImpersonation(bool isAllowed);

  std::mutex processUsersMutex_;
  std::deque<ProcessUser> processUsers_;  // the last one counts
  std::atomic<const ProcessUser*> processUser_;
  std::atomic<bool> hadImpersonation_ = false;
  std::atomic<bool> PerformImpersonationCheck_ = false;  // the host's rule applies
  std::atomic<uint32_t> lastImpersonationCheck_ = 0;     // when it was last looked at, in seconds

  // ---- For Java

  mutable std::mutex textsMutex_;  // guards what follows
  std::string authority_;
  std::string zkConnectString_;
  uint32_t zkFetchTime_ = 0;  // in seconds

  // ---- The ticket

  [[nodiscard]] int UpdateCredentials();
  void TellIfNoTicket() const;  // to whoever wonders why the cluster can't be connected to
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

  // ---- Judging replies, in two steps. The first mends the caches, as far as that needs no answer.
  // The second, for a master that failed, asks the location service for a new one.

  Judgement JudgeAndMend(const RpcTry& sent, int err, int status, int numTries, bool waits);
  Task<int> ReportAndJudge(Op& op, const RpcTry& sent, int err, bool waits, Judgement* judged);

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
