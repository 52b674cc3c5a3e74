// The way to the location service of one cluster: the table of its DIVAs, kept up to date, and the
// one loop in which they are asked. CidCache owns it and has the requests themselves.
//
// Any thread may use it. What takes no Op is not for dispatcher queues: it waits for the answer,
// and for DIVAs to come back.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/exchange.h"
#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/diva/diva_policy.h"
#include "fs/client/fileclient/cc/diva/diva_table.h"
#include "fs/client/fileclient/cc/diva/executecmdapi.h"
#include "fs/client/fileclient/cc/diva/unreachable_divas.h"
#include "fs/proto/reply.h"

namespace kivo::fs {

class GetDivaInfoResponse;
class KivClient;
enum IPType : int;
struct DivaIpPortInfo;
struct currentUserInfo;

namespace diva {
class ClusterInfoResponse;
class ContainerRootLookupResponse;
class VolumeContainersMapResponse;
class VolumeLookupResponse;
class VolumePropertiesLookupResponse;
}  // namespace diva

class DivaAccess {
 public:
  // The client for which DIVAs are asked, as far as it matters here.
  struct Client {
    const std::string& clusterName;
    const bool& isKvStoreClient;  // needs no DIVA and waits for none
    const bool& isHostStatsLocal;
    const std::atomic<bool>& isHostStats;
    const std::atomic<int>& addressClass;  // KivClient::class_
    const std::atomic<bool>& closing;      // nothing is tried again from then on
    std::atomic<bool>& hardMount;          // also set here: by a DIVA that is not ready yet
    std::function<int(CredentialsMsg*)> addCredentials;
    KivClient* owner = nullptr;  // can renew the leave to act for a user
  };
  DivaAccess(KivClient& client, std::atomic<bool>& hardMount);
  explicit DivaAccess(Client client);

  // Takes over the DIVAs of the clusters file, before anyone else uses this. Those that the user's
  // processes could not reach of late come last.
  void InitDivaBindings(const DivaIpPortInfo& info);

  // ==== Requests

  // Sends the request until it is answered, or until the policy has no further try. Returns the
  // status of the reply, or the error that ended the tries.
  Task<int> Call(Op& op, DivaPolicy policy, Exchange exchange);
  template <class Response>
  Task<int> Call(Op& op, const DivaPolicy& policy, const google::protobuf::MessageLite& request,
                 Response* response) {
    return Call(op, policy, {&request, response, &StatusOf<Response>});
  }
  [[nodiscard]] int Call(const DivaPolicy& policy, const google::protobuf::MessageLite& request,
                         google::protobuf::MessageLite* response, GetStatusFn getStatus);
  template <class Response>
  [[nodiscard]] int Call(const DivaPolicy& policy, const google::protobuf::MessageLite& request,
                         Response* response) {
    return Call(policy, request, response, &StatusOf<Response>);
  }

  // The plain way for requests of any program that DIVA nodes serve. Returns 0 when there is a
  // reply, whose status is the caller's to judge. On ENOENT and EAGAIN the DIVA is asked again,
  // without end: a `getStatus` that takes such an answer for final gives 0 for it.
  [[nodiscard]] int SendReqToDIVAWithErrorHandling(uint16_t program, uint16_t procedure,
                                                   const google::protobuf::MessageLite& request,
                                                   google::protobuf::MessageLite* response,
                                                   bool needsMaster, GetStatusFn getStatus);
  // The same for a procedure of the DIVA program, which knows who can answer. A soft mount asks
  // once, unless only the master can answer. Returns the status, too.
  [[nodiscard]] int MakeDIVARpcCall(uint16_t procedure,
                                    const google::protobuf::MessageLite& request,
                                    google::protobuf::MessageLite* response, GetStatusFn getStatus);

  // ---- For code that has a loop of its own

  // The DIVA to ask next; null when there is none.
  RpcBinding* GetDivaBinding(bool needsMaster);
  // Sends once, to that DIVA, and tells which it was. EPIPE when there is none.
  [[nodiscard]] int SendReqToDIVA(uint16_t program, uint16_t procedure,
                                  const google::protobuf::MessageLite& request,
                                  google::protobuf::MessageLite* response, bool needsMaster,
                                  RpcBinding** diva);

  // ==== What a DIVA can tell (diva_queries.cc)

  // Sizes in bytes: of the cluster; and of the volume that holds a file, which is the cluster's
  // when the volume has no quota. Only the outputs given are filled.
  [[nodiscard]] int getDiskStatus(uint64_t* capacity, uint64_t* used);
  [[nodiscard]] int GetDiskStatusForFid(const Fid& fid, uint64_t* capacity, uint64_t* used);
  [[nodiscard]] int getClusterInfo(diva::ClusterInfoResponse* response, bool diskUsageOnly);
  Task<int> getDiskStatus(Op& op, uint64_t* capacity, uint64_t* used);
  Task<int> GetDiskStatusForFid(Op& op, Fid fid, uint64_t* capacity, uint64_t* used);
  Task<int> getClusterInfo(Op& op, diva::ClusterInfoResponse* response, bool diskUsageOnly);
  // Where the cluster's ZooKeeper is; empty when no DIVA tells.
  std::string getZkConnectString();

  // Whether the container's volume is a mirror.
  [[nodiscard]] int IsMirror(uint32_t cid, bool* isMirror);
  [[nodiscard]] int GetVolumeProperties(uint32_t volId,
                                        diva::VolumePropertiesLookupResponse* response);
  // The directory on which a volume is mounted, and its name. -2 for a volume that is not mounted.
  [[nodiscard]] int GetVolumeProp(uint32_t volId, Fid* mntPnt, std::string* volumeName,
                                  bool* isClusterRoot);
  // One page of the containers of the volume that has the container `nameCid`, from `startCid` on.
  [[nodiscard]] int ListVolumeContainers(uint32_t nameCid, uint32_t startCid,
                                         diva::VolumeContainersMapResponse* response);
  [[nodiscard]] int DeleteSnapshot(uint32_t snapshotId, const CredentialsMsg& userCreds);

  // A user as the cluster knows him, by name or else by uid: his ids, his name and, when this
  // process may act for him, the leave to do so. With `givesUpSoon` it waits some seconds for
  // each DIVA at most. EAGAIN, ESRCH or EROFS when none was there to answer.
  Task<int> GetUserInfoFromDIVA(Op& op, const std::string& username, uint32_t uid, bool givesUpSoon,
                                currentUserInfo* user);
  [[nodiscard]] int GetUserCredsFromDIVA(const char* username, const char* groupname, uint32_t* uid,
                                         uint32_t* gid);

  // ==== The table of DIVAs

  int numDivaBindings() const;
  std::vector<RpcBinding*> GetDivaBindings() const;  // all of them, in their order
  // Describes a DIVA, or for index 0 all of them. ENOENT when there is no such one.
  [[nodiscard]] int FillDivaInfo(int index, GetDivaInfoResponse* info) const;

  // By which addresses the client reaches the cluster, after what a DIVA listed and the clusters
  // file says: 1 for internal ones, 2 for external ones, 3 for both. May read the file.
  int GetClientClass(const diva::ContainerRootLookupResponse& response) const;
  // Takes over the DIVAs that a DIVA listed, for a client of that class. Returns 0, or the error of
  // telling other processes which of them are unreachable.
  int ProcessDIVAIPs(const diva::ContainerRootLookupResponse& response, int clientClass);
  // Asks a DIVA for the list and takes it over.
  [[nodiscard]] int UpdateDivaInfoFile();

  // Looks for new DIVAs in the clusters file, unless another thread does. True when one answered.
  enum class Reread { kNow, kIfChanged, kIfChangedOrOld };
  bool rereadDivaInfo(Reread when = Reread::kNow);

  // ==== Administrative commands

  HoststatsService& hoststats() { return hoststats_; }

 private:
  static constexpr uint32_t divaRereadPeriodInSec = 600;

  IPType getIPType() const;
  int AddCredentials(Op& op, CredentialsMsg* creds) const;
  Op ForThread() const { return client_.owner ? Op(*client_.owner) : Op(); }
  // Asks for the calling thread's user, whose credentials it fills in.
  template <class Request, class Response>
  int Ask(const DivaPolicy& policy, Request* request, Response* response);
  Task<int> LookUpVolume(Op& op, uint32_t cid, diva::VolumeLookupResponse* response);
  bool CurrentDiva(bool needsMaster, RpcBinding** diva);
  // The current DIVA, or another one that was not asked yet; null when there is none.
  RpcBinding* DivaBut(std::span<const RpcBinding* const> asked) const;
  // How long one may take to answer while others could do so in its place.
  int FewSeconds(const DivaPolicy& policy) const;
  // Sends it to *diva, or to the current one if that is null.
  Task<int> SendReqToDIVA(Op& op, uint16_t program, uint16_t procedure, const Exchange& exchange,
                          bool needsMaster, RpcBinding** diva, int* status);
  // That DIVA did not do: from now on all requests go to the next one. Adds to the number of tries.
  // True when no usable one is left, after looking for others and waiting a while if told to: then
  // *begin, when the request began to ask them, is now.
  Task<int> MoveToNextDiva(Op& op, const RpcBinding* diva, int* numTries, uint64_t* begin,
                           bool moveMaster, DivaTable::Failure failure, bool looksForOthers);
  Task<int> UpdateDivaInfo(Op& op);
  // `givesUpSoon`, whatever the mount is, for a request that has found no DIVA.
  Task<int> UpdateDivaInfoFile(Op& op, bool givesUpSoon);
  bool AdoptNewDivas();
  RpcBinding* BindingTo(std::span<const IpAddr> ips, uint16_t port) const;
  // Lets other processes know.
  int PersistUnreachableDivas(const DivaIpPortInfo& unreachable);

  const Client client_;
  HoststatsService hoststats_;

  // Requests since the last answer. The log tells of the first, and of their number at the end.
  std::atomic<uint32_t> unanswered_ = 0;
  std::atomic<bool> outageTold_ = false;  // that no DIVA is usable
  // How long the last answer took that any could give. Those about users have the second.
  std::atomic<uint64_t> answerMillis_[2] = {};

  mutable std::mutex divaMtx_;  // guards what follows
  DivaTable table_;

  // The one thread or started operation that asks for the list, if any; the others wait for its
  // success or failure.
  const void* divaInfoUpdater_ = nullptr;
  Condition divaInfoUpdateCond_;
  uint64_t numUpdates_ = 0;           // tries, with and without success
  uint64_t divaInfoUpdatedTime_ = 0;  // when the last list was taken over, in milliseconds

  // The clusters file, with times in seconds.
  bool rereadingDivaInfo_ = false;
  int64_t divaConfFileLastMtime_;
  uint32_t divaConfLastCheckedTime_;
  uint32_t divaConfLastReReadTime_;
};

// The clusters file in which new DIVAs are looked for, if a host program has one of its own; else
// null. The program sets it before it opens a client.
extern std::atomic<const char*> g_clusterConfFile;

}  // namespace kivo::fs

// For host programs. One that is the host-statistics service itself sets the first. The second
// tells that some client asks unreachable DIVAs last.
extern "C" std::atomic<bool> isHostStats_;
extern "C" std::atomic<bool> diva_flag;
