// Where the containers of one cluster are. Every request to a file server asks here for a server:
//
//   RpcBinding* server;
//   int serverId;
//   if (int err = cidCache.GetBinding(fid.cid, isUpdate, &server, &serverId)) return err;
//
// and what it learns from the answer goes back in, with the id of that server. What is not known,
// the location service (DIVA) is asked for. That takes, on a hard mount, for as long as no
// DIVA answers: what has no Op makes the calling thread wait, and is not for dispatcher queues.
//
// Any thread may use it. Ids of servers and bindings stay valid as long as the cache.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/location/failure_reports.h"
#include "fs/client/fileclient/cc/location/memory_limits.h"

namespace kivo::fs {

class AttrMsg;
class GatewayInfo;
class GetCidInfoResponse;
class GetDivaInfoResponse;
class IpAddr;
class KivClient;
class RpcBinding;
class Server;
enum VolLinkAttributeType : int;
struct DivaIpPortInfo;
struct DivaPolicy;
struct FServer;
struct currentUserInfo;

namespace diva {
class ClusterGroupListResponse;
class ContainerInfo;
class ContainerLookupResponse;
class FileServerRegisterRequest;
}  // namespace diva

class ContainerTable;
class DivaAccess;
class LockedEntry;
class Registration;
class ServerTable;
class SnapshotMap;
class VolumeNames;

class CidCache {
 public:
  explicit CidCache(KivClient& client);
  ~CidCache();
  CidCache(const CidCache&) = delete;
  CidCache& operator=(const CidCache&) = delete;

  // ==== Opening, before anyone else uses it

  // For a cluster that is reached through its location service. EAGAIN without a DIVA, else the
  // error of looking the root volume up.
  [[nodiscard]] int Init(const char* rootVolName, const DivaIpPortInfo* divas,
                         uint32_t* rootVolCid);
  // For a client that knows its root container and a server that has it. It can do without DIVAs.
  [[nodiscard]] int Init(uint32_t rootCid, const Server& rootCidServer,
                         const DivaIpPortInfo* divas);

  KivClient& client() const { return client_; }
  const MemoryLimits& memoryLimits() const { return memoryLimits_; }

  // Whether requests are tried without end as long as an error may go away.
  std::atomic<bool> hardMount_ = false;
  // For how many seconds what it was told counts; 0: for ever. Set when the client is opened.
  std::atomic<uint32_t> lifetimeSecs_;

  // ==== Servers for requests

  // A server that holds the container: for an update its master, else the nearest that works.
  //   EINVAL  no container has the number 0
  //   ENODEV  no server is usable: after three tries, so never on a hard mount; or the DIVA names
  //           none, or no master for an update: on a hard mount after a minute
  //   EPERM   no DIVA is known that could be asked
  //   or an error of asking the DIVA
  [[nodiscard]] int GetBinding(uint32_t cid, bool isUpdate, RpcBinding** binding, int* serverId,
                               bool forceSoftMount = false);
  // With a `serverIndex`, the server at that place in the container's list: EINVAL when there is no
  // such place, ENODEV when it is down.
  Task<int> GetBinding(Op& op, uint32_t cid, bool isUpdate, RpcBinding** binding, int* serverId,
                       bool forceSoftMount = false, int serverIndex = -1);
  // All ways to that server: it may listen on several ports.
  [[nodiscard]] int GetAllBindings(uint32_t cid, bool isUpdate,
                                   std::span<RpcBinding* const>* bindings, int* serverId = nullptr);

  // False for a server that failed and was not heard of since. Costs no lock.
  bool IsServerAlive(int serverId) const;
  // Whether a server that failed may be up at another place by now. Then nobody waits before the
  // first look at where its containers are.
  bool MayHaveMoved(int serverId) const;
  RpcBinding* GetBindingAt(int serverId) const;  // null when there is no such server

  // The id of the container's master, as far as the cache knows it; else -1. Asks nobody.
  int KnownMaster(uint32_t cid) const;

  // For the log, which tells of a server that does not answer once, and how often when it answers
  // again. Count returns how many requests that makes, from the first that `isTold` of, and
  // Answered how many there were.
  uint32_t CountUnanswered(int serverId, bool isTold);
  uint32_t Unanswered(int serverId) const;
  uint32_t Answered(int serverId);
  // Whether the caller is to log that the server refuses a request again and again: once a minute,
  // however many requests that happens to.
  bool MayTellOfRefusal(int serverId);

  // Lets all requests of the process go to one replica: that at this place in the list of a
  // container's servers. -1, the usual course, leaves the choice to the cache.
  static void SetServerIndex(int index);
  static int GetServerIndex();
  static bool AreRequestsTargetedToServer() { return GetServerIndex() != -1; }

  // ==== What requests learn

  // The server did not answer: it leaves the container's list, and no request goes there for a
  // while.
  void RemoveServer(uint32_t cid, bool isUpdate, int serverId);
  // The server answered that it does not hold the container.
  void HandleEnodevForCid(uint32_t cid, bool isUpdate, int serverId);
  // What is known of the container is wrong.
  void RemoveEntryForCid(uint32_t cid);
  // The container's master failed: the DIVA names a new one. Returns 0 when it has, or says that
  // the old one lives, which may have moved. Without an answer it gives up on a soft mount, with
  // EAGAIN; on a hard one only for a caller who cannot wait, with ECONNRESET.
  [[nodiscard]] int ReportNodeFailure(uint32_t cid, RpcBinding* binding, int serverId,
                                      bool waits = true);
  Task<int> ReportNodeFailure(Op& op, uint32_t cid, RpcBinding* binding, int serverId, bool waits);

  // A server's reply described a container. Returns a binding to use, null when the record is of
  // no use. `ctx` says in log lines where it came from.
  RpcBinding* AddContainerInfo(uint32_t cid, const diva::ContainerInfo& info, const char* ctx);
  // The caller knows servers that hold the container, the first as its master.
  RpcBinding* AddEntriesForCid(uint32_t cid, std::span<const IpAddr> ips,
                               std::span<const uint16_t> ports, const char* ctx);
  // A snapshot's container is where the container is that it was taken of.
  void AddSnapMapEntry(uint32_t snapCid, uint32_t rwCid);
  void SetVolIdForCid(uint32_t cid, uint64_t volId);
  // What is known of the container stays until this is taken back.
  void SetNoDelete(uint32_t cid, bool noDelete);

  // ==== Questions about containers

  // 0 for a container that is no snapshot's, or not known as one.
  uint32_t GetRWCid(uint32_t snapCid) const;
  bool IsSnapOrMirror(uint32_t cid) const;      // false for one that is not cached
  int ValidNumFileServers(uint32_t cid) const;  // how many of its servers are usable now
  [[nodiscard]] int IsMirror(uint32_t cid, bool* isMirror);
  [[nodiscard]] int GetVolIdForCid(uint32_t cid, uint64_t* volId);
  Task<int> GetVolIdForCid(Op& op, uint32_t cid, uint64_t* volId);

  // The servers of a container, in the order in which they are tried. Of the outputs, which are
  // appended to, only those given are filled.
  [[nodiscard]] int GetHostsPortsForCid(uint32_t cid, std::vector<std::string>* hostnames,
                                        std::vector<uint16_t>* ports, std::string* master,
                                        uint16_t* masterPort);
  [[nodiscard]] int GetIpPortsForCid(uint32_t cid, std::vector<IpAddr>* ips,
                                     std::vector<int>* ports);
  // What the DIVA says of them.
  [[nodiscard]] int getContainerInfo(std::span<const uint32_t> cids,
                                     diva::ContainerLookupResponse* response);
  // Writes what is known of the container to the log.
  void DumpCidInfo(uint32_t cid) const;

  // ==== Volumes

  // The container that holds a volume's root directory. A volume link is given with its attributes
  // and the directory from which it was reached. They tell whether the volume itself or a mirror of
  // it is meant, and whether what is cached is still what the link says.
  [[nodiscard]] int GetCidForVolume(const std::string& volname, VolLinkAttributeType vtype,
                                    uint32_t* volcid, const AttrMsg* volLinkAttr = nullptr,
                                    const Fid* from = nullptr, bool* fromVolCache = nullptr);
  Task<int> GetCidForVolume(Op& op, const std::string& volname, VolLinkAttributeType vtype,
                            uint32_t* volcid, const AttrMsg* volLinkAttr = nullptr,
                            const Fid* from = nullptr, bool* fromVolCache = nullptr);
  // With a callback (async/lookup.cc), on the executor. What a client needs to know of ZooKeeper
  // and the DIVAs it has asked for when it was opened. Always 0.
  int GetCidForVolume(const char* volname, VolLinkAttributeType vtype, const AttrMsg* volLinkAttr,
                      uint32_t* volcid, const Fid* pfid, bool needZkInfo, bool needDivaInfo,
                      bool* fromVolCache, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                      Op* wa);
  void AddVolumeEntry(const std::string& volname, uint32_t cid);
  void RemoveVolume(const std::string& volname);
  // The volume's root was not found in that container.
  void MarkVolumeStale(const std::string& volname, uint32_t cid);

  // ==== Tiering gateways (gateway_bindings.cc). Those of volumes: tier/vol_cache.h.

  // Appends the gateway of each of the container's servers that has one, `capacity` at most. What
  // was cached before they were asked for may lack them. EFAULT when the container is not found.
  [[nodiscard]] int GetTirnGatewayInfo(uint32_t cid, std::vector<GatewayInfo>* gateways,
                                       size_t capacity);
  // One of them, and the file server that it is attached to. ENODEV when none has that id.
  [[nodiscard]] int GetTirnGwBinding(uint32_t cid, uint64_t gatewayId, RpcBinding** binding,
                                     int* serverId);
  // All ways to a gateway, and the first of them or null.
  std::vector<RpcBinding*> GetBindingToTirnGw(const GatewayInfo& gateway) const;
  RpcBinding* GetNewTirnGatewayBinding(const GatewayInfo& gateway) const;

  // ==== Services of this host

  // Its file server at this port; EINVAL for a port that file servers don't use.
  [[nodiscard]] int GetLocalYormBinding(uint16_t port, RpcBinding** binding) const;
  // Any other service, which trusts the utilities of its host.
  [[nodiscard]] int GetLocalServiceBinding(uint16_t port, RpcBinding** binding);

  // ==== The location service (diva/)

  // All that a DIVA can tell, and the way to ask for more.
  DivaAccess& divas() { return *divas_; }
  // A request about tiers or volumes. Returns the status of the reply, which is 0 for a procedure
  // that ReplyReader::kTiering does not know. A soft mount ends with EAGAIN when no DIVA answers.
  Task<int> TIRNGwSendReqToDIVA(Op& op, uint16_t procedure,
                                const google::protobuf::MessageLite& request,
                                google::protobuf::MessageLite* response, bool needsMaster);

  // The ids of a user and of a group, each if it is named.
  [[nodiscard]] int GetUserCredsFromDIVA(const char* username, const char* groupname, uint32_t* uid,
                                         uint32_t* gid);

  // ==== Daemons (registration/). Never two of the first two at a time

  // Makes a daemon known to the cluster: under *fsId, or if that is 0 under the id of this host and
  // mount. `fuse_home`, which may be null, holds the files "hostname" and "hostid". *shutdown is
  // set when the daemon is to stop, which may come with the result 0.
  [[nodiscard]] int RegisterPosixClient(const char* mntPath, uint64_t* fsId, int* shutdown,
                                        bool registerAsNfs, const char* fuse_home);
  // Keeps it known, and does what the cluster asks. *reregister, which may be null, is only ever
  // set; the interval, in milliseconds, only when the cluster names one.
  [[nodiscard]] int PosixClientHeartbeat(uint64_t fsId, int* reregister, bool heartbeatAsNfs,
                                         uint32_t* heartbeatInterval);
  // Appends this host's usable network devices.
  void PopulateDeviceInfo(diva::FileServerRegisterRequest* request) const;
  // Looks at the process's memory, see memory_guard.h. May end the process.
  void CheckMemoryThresholds();
  // Asks for the members of the cluster's group, and makes them known: see cluster_group.h. A
  // failure is the reply's status.
  diva::ClusterGroupListResponse GetCGInfoAndUpdateGlobalConf();

  // ==== For the client debug program. ENOENT for a container, server or DIVA that is not known

  [[nodiscard]] int FillCidInfo(uint32_t cid, GetCidInfoResponse* info) const;
  [[nodiscard]] int FillDivaInfo(int index, GetDivaInfoResponse* info) const;  // 0: all of them
  [[nodiscard]] int ResetCidCacheEntry(uint32_t cid);     // it is looked up again at its next use
  [[nodiscard]] int InvalidateServerEntry(int serverId);  // the server is no longer used

 private:
  // What is known of a container beside the record that describes it.
  struct Source {
    const char* name;               // where the record came from, for log lines
    bool isTurn = false;            // it was the caller's turn to look the container up
    bool mayBeMirror = false;       // when it says so
    bool onMasterFailover = false;  // it names a new master
    bool isSeed = false;            // it need not list all ways to reach a server
    std::string srcCluster = {};
  };

  // ---- Looking containers up (container_lookup.cc)

  // What is known of the container, asking a DIVA if need be. A DIVA that names no server, or no
  // master for an update, is asked again for a minute on a hard mount: it, or the servers, may have
  // just started. `quiet` for a caller who can do without an answer.
  [[nodiscard]] int AllocateAndFillEntry(uint32_t cid, bool isUpdate, LockedEntry* entry,
                                         bool quiet = false);
  Task<int> AllocateAndFillEntry(Op& op, uint32_t cid, bool isUpdate, LockedEntry* entry,
                                 bool quiet = false, bool needTirnGwInfo = false);
  Task<int> TryToFillEntry(Op& op, uint32_t cid, bool isUpdate, LockedEntry* entry, bool quiet,
                           bool needTirnGwInfo);
  Task<int> AskForContainers(Op& op, DivaPolicy policy, std::span<const uint32_t> cids,
                             diva::ContainerLookupResponse* response, bool needTirnGwInfo = false);
  void UpdateTirnGwInfo(const FServer& server, const GatewayInfo& gateway);
  [[nodiscard]] int ServersWithGateways(const char* caller, uint32_t cid,
                                        std::vector<FServer*>* servers);
  RpcBinding* AddContainerInfo(uint32_t cid, const diva::ContainerInfo& info, const Source& source);
  [[nodiscard]] int PopulateEntry(uint32_t cid, const diva::ContainerInfo& info,
                                  const Source& source, LockedEntry* entry);
  // The server that the record describes; null without a way to reach it.
  FServer* FindServer(const Server& server, bool compareServerBindings);

  // ---- What requests learn (server_failure.cc)

  Task<int> TellOfFailure(Op& op, uint32_t cid, RpcBinding* binding, int serverId, bool waits);

  // ---- Choosing servers (server_choice.cc)

  // The container on whose servers this one is: another one for a snapshot's.
  uint32_t LocatedCid(uint32_t cid) const;
  Task<int> LocateBinding(Op& op, uint32_t cid, bool isUpdate, RpcBinding** binding, int* serverId,
                          bool forceSoftMount, int serverIndex, bool isSnapshot);
  // Of a snapshot, which is on these servers, any copy will do: nobody waits for a master.
  Task<int> ChooseServer(Op& op, uint32_t cid, bool isUpdate, bool forceSoftMount, FServer** server,
                         int serverIndex = -1, bool isSnapshot = false);
  RpcBinding* BindingOf(FServer& server, uint32_t cid) const;

  // ---- Looking volumes up (volume_lookup.cc)

  // `opening` when this is the first request of all: it also asks for what the client has to know
  // of the cluster.
  Task<int> GetCidForVolume(Op& op, const std::string& volname,
                            const std::optional<std::string>& mirrorOf, uint64_t linkMillis,
                            bool opening, uint32_t* volcid, bool* fromVolCache);
  Task<int> LookUpVolume(Op& op, const std::string& volname,
                         const std::optional<std::string>& mirrorOf, bool opening,
                         uint32_t* volcid);

  // The client's own, see topology.h. Empty until a DIVA told it.
  std::string myTopology() const;
  bool PlaceIsOld() const;

  static std::shared_ptr<Registration> NewRegistration(CidCache& cache);

  KivClient& client_;
  const std::unique_ptr<DivaAccess> divas_;
  const std::unique_ptr<ServerTable> servers_;
  const std::unique_ptr<ContainerTable> containers_;
  const std::unique_ptr<SnapshotMap> snapshots_;
  const std::unique_ptr<VolumeNames> volumes_;
  FailureReports failureReports_;

  MemoryLimits memoryLimits_;
  std::atomic<bool> hasLocalTicket_ = false;  // for services of this host
  uint32_t keyOffset_ = 0;  // shifts the choice among a server's bindings, see BindingOf

  mutable std::mutex placeMutex_;  // guards the place
  struct {
    std::string topology;
    uint32_t lastRefreshed = 0;  // in seconds
  } place_;

  // Shared only so that its type need not be known here.
  const std::shared_ptr<Registration> registration_ = NewRegistration(*this);
};

// The `lifetimeSecs_` of the caches to come.
void SetExpireCidCacheInSecs(uint32_t seconds);

}  // namespace kivo::fs
