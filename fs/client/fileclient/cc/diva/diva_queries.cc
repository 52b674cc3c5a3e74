// What is asked of DIVAs about the cluster, its volumes and its users.
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

// Builds the requests about the cluster, volumes and users, hands them to DivaAccess::Call with a
// policy for each kind, and unpacks the replies. Most requests get their credentials from
// AddCredentials first, and pass them on through Renewed so that Call can refresh them when they
// expire. The task forms do the work for the cluster and for volume lookups, and their blocking
// twins make an Op with ForThread and wait for them. The disk figures come from a volume's quota
// or else from the whole cluster.
constexpr DivaPolicy kVolumeLookup{.procedure = diva::VolumeLookupProc,
                                   .name = "VolumeLookupRequest",
                                   .needsMaster = true,
                                   .callerJudges = true,
                                   .maxNotReadySecs = 9};

constexpr DivaPolicy kClusterInfo{.procedure = diva::ClusterInfoProc,
                                  .name = "ClusterInfoRequest",
                                  .needsMaster = true,
                                  .maxNotReadySecs = 9};

// The entries with a callback try all requests in one way.
DivaPolicy ForForm(const Op& op, const DivaPolicy& own) {
  // Under the callback policy the caller judges the status, whatever own says, and own's waiting
  // limits don't apply. The master is needed only if NeedsMasterDiva says so.
  return op.hasBlockingRules() ? own : CallbackDivaPolicy(own.program, own.procedure, own.name);
}

// The credentials of a request that Call renews for each try, which takes a client.
CredentialsMsg* Renewed(const Op& op, CredentialsMsg* creds) {
  return op.hasClient() ? creds : nullptr;
}

// Either pointer may be null. Use is capped at the capacity only when the capacity is asked for
// too: 100 MB with 150 used gives 104857600 for both, while used alone gives 157286400.
void SetSizes(uint64_t capacityMb, uint64_t usedMb, uint64_t* capacity, uint64_t* used) {
  constexpr int kMbBits = 20;
  if (capacity) *capacity = capacityMb << kMbBits;
  if (used) *used = (capacity ? std::min(usedMb, capacityMb) : usedMb) << kMbBits;
}

// Passes the error through unchanged; it only adds a log line for the case that a setting causes.
int Unresolved(int err) {
  if (err == EOPNOTSUPP) {
    KTRACE(Cidcache, Err, "Client asked to resolve users at DIVA, but config is disabled");
  }
  return err;
}

}  // namespace

IPType DivaAccess::getIPType() const { return static_cast<IPType>(client_.addressClass.load()); }

int DivaAccess::AddCredentials(Op& op, CredentialsMsg* creds) const {
  return op.hasClient() ? op.AddCredentials(creds) : client_.addCredentials(creds);
}

// The blocking path for requests that carry the client's credentials. Nothing is sent if they
// can't be had. The request and response live in the caller's frame, which is fine because Wait
// returns only after Call is done.
template <class Request, class Response>
int DivaAccess::Ask(const DivaPolicy& policy, Request* request, Response* response) {
  Op op = ForThread();
  if (int err = AddCredentials(op, request->mutable_creds())) return err;
  return op.Wait(Call(
      op, policy, {request, response, &StatusOf<Response>, Renewed(op, request->mutable_creds())}));
}

// ---- The cluster

Task<int> DivaAccess::getClusterInfo(Op& op, diva::ClusterInfoResponse* response,
                                     bool diskUsageOnly) {
  diva::ClusterInfoRequest request;
  request.set_diskusageonly(diskUsageOnly);
  request.set_iptype(getIPType());
  if (int err = AddCredentials(op, request.mutable_creds())) {
    KTRACE(Client, Err, "GetClusterInfo:AddCreds err %s(%d)", STRERROR(err), err);
    co_return err;
  }
  const Exchange exchange{&request, response, &StatusOf<diva::ClusterInfoResponse>,
                          Renewed(op, request.mutable_creds())};
  const int err = co_await Call(op, ForForm(op, kClusterInfo), exchange);
  // The status is read here as well, because under the callback policy Call returns 0 even when
  // the DIVA refused.
  co_return err != 0 ? err : PositiveCode(response->status());
}

int DivaAccess::getClusterInfo(diva::ClusterInfoResponse* response, bool diskUsageOnly) {
  Op op = ForThread();
  return op.Wait(getClusterInfo(op, response, diskUsageOnly));
}

Task<int> DivaAccess::getDiskStatus(Op& op, uint64_t* capacity, uint64_t* used) {
  diva::ClusterInfoResponse cluster;
  if (int err = co_await getClusterInfo(op, &cluster, /*diskUsageOnly=*/true)) co_return err;
  SetSizes(cluster.clustercapacitysizemb(), cluster.clusteroccupiedsizemb(), capacity, used);
  co_return 0;
}

int DivaAccess::getDiskStatus(uint64_t* capacity, uint64_t* used) {
  Op op = ForThread();
  return op.Wait(getDiskStatus(op, capacity, used));
}

std::string DivaAccess::getZkConnectString() {
  // With mayBeUnknown an ENOSYS is final, so a DIVA without this procedure leads straight to the
  // fallback below, not to a search for another DIVA.
  constexpr DivaPolicy kPolicy{.procedure = diva::GetZkConnectStringProc,
                               .name = "GetZkConnectStringRequest",
                               .mayBeUnknown = true,
                               .anyCanAnswer = true,
                               .maxNotReadySecs = 9};
  diva::GetZkConnectStringRequest request;
  request.set_iptype(getIPType());
  diva::GetZkConnectStringResponse response;
  if (Ask(kPolicy, &request, &response) == 0 && response.has_zkconnectstring()) {
    return response.zkconnectstring();
  }
  // Older DIVAs tell it with the rest.
  for (const bool diskUsageOnly : {true, false}) {
    diva::ClusterInfoResponse cluster;
    // The short form is tried first and the full one only if that fails or lacks the string. An
    // empty result means that none of the three requests gave one.
    if (getClusterInfo(&cluster, diskUsageOnly) == 0 && cluster.has_zkconnectstring()) {
      return cluster.zkconnectstring();
    }
  }
  return {};
}

// ---- Volumes

Task<int> DivaAccess::LookUpVolume(Op& op, uint32_t cid, diva::VolumeLookupResponse* response) {
  diva::VolumeLookupRequest request;
  request.set_rootcid(cid);
  request.set_needclusterinfo(true);
  if (int err = AddCredentials(op, request.mutable_creds())) co_return err;
  const Exchange exchange{&request, response, &StatusOf<diva::VolumeLookupResponse>,
                          Renewed(op, request.mutable_creds())};
  // The policy lets the caller judge, so an unknown volume is no error in the log. Its ENOENT
  // comes from the response in the next line.
  const int err = co_await Call(op, ForForm(op, kVolumeLookup), exchange);
  co_return err != 0 ? err : PositiveCode(response->status());
}

int DivaAccess::IsMirror(uint32_t cid, bool* isMirror) {
  // Container 0 is not looked up, and *isMirror keeps the value that the caller gave it.
  if (cid == 0) return 0;
  diva::VolumeLookupResponse response;
  Op op = ForThread();
  if (int err = op.Wait(LookUpVolume(op, cid, &response))) return err;
  *isMirror = response.volinfo().volproperties().ismirrorvol();
  return 0;
}

int DivaAccess::GetDiskStatusForFid(const Fid& fid, uint64_t* capacity, uint64_t* used) {
  Op op = ForThread();
  return op.Wait(GetDiskStatusForFid(op, fid, capacity, used));
}

Task<int> DivaAccess::GetDiskStatusForFid(Op& op, Fid fid, uint64_t* capacity, uint64_t* used) {
  CredentialsMsg creds;
  if (int err = AddCredentials(op, &creds)) {
    KTRACE(Client, Err, "GetDiskStatusForFid: AddCreds error %s(%d) fid %s", STRERROR(err), err,
           fid.Text().c_str());
    co_return err;
  }
  diva::VolumeLookupResponse response;
  const int err = co_await LookUpVolume(op, fid.cid, &response);
  // No volume is known for this container, so the figures of the whole cluster are given instead
  // of an error.
  if (err == ENOENT) co_return co_await getDiskStatus(op, capacity, used);
  if (err != 0) co_return err;
  // A quota of 0 means that the volume has no limit of its own. The cluster's figures then serve,
  // and they are already in this reply because LookUpVolume asks for them.
  if (response.volinfo().volproperties().volumequotasizemb() != 0) {
    const diva::VolumeQuotaInfo& quota = response.volinfo().volquota();
    SetSizes(quota.volumequotasizemb(), quota.volumeusedsizemb(), capacity, used);
  } else {
    SetSizes(response.clustercapacitysizemb(), response.clusteroccupiedsizemb(), capacity, used);
  }
  co_return 0;
}

int DivaAccess::GetVolumeProperties(uint32_t volId,
                                    diva::VolumePropertiesLookupResponse* response) {
  // Any DIVA can answer, so a silent one is left after a few seconds. On a soft mount hurries also
  // drops the wait after a DIVA that could not be asked.
  constexpr DivaPolicy kPolicy{.procedure = diva::VolumePropertiesLookupProc,
                               .name = "VolumePropertiesLookupRequest",
                               .anyCanAnswer = true,
                               .hurries = true,
                               .maxNotReadySecs = 9};
  diva::VolumePropertiesLookupRequest request;
  request.set_volumeid(volId);
  return Ask(kPolicy, &request, response);
}

int DivaAccess::GetVolumeProp(uint32_t volId, Fid* mntPnt, std::string* volumeName,
                              bool* isClusterRoot) {
  diva::VolumePropertiesLookupResponse response;
  // Every failure becomes -2 and the outputs stay untouched, so callers can't tell an unknown
  // volume from unreachable DIVAs.
  if (GetVolumeProperties(volId, &response) != 0) {
    KTRACE(Cidcache, Err, "GetVolumeMountPoint: volume %u is not mounted", volId);
    return -2;
  }
  const diva::VolumeProperties& volume = response.volproperties();
  *mntPnt = Fid(volume.mountdirfid());
  *volumeName = volume.volumename();
  *isClusterRoot = *volumeName == KivoClusterDefaults::default_instance().clusterrootname();
  return 0;
}

int DivaAccess::ListVolumeContainers(uint32_t nameCid, uint32_t startCid,
                                     diva::VolumeContainersMapResponse* response) {
  // On a soft mount the first failure is returned, unless it only says that the master must be
  // asked.
  constexpr DivaPolicy kPolicy{
      .procedure = diva::VolumeContainersMapProc, .name = "VolumeContainersMap", .triesOnce = true};
  diva::VolumeContainersMapRequest request;
  request.set_namecontainer(nameCid);
  request.set_startcontainerid(startCid);
  request.set_iptype(getIPType());
  return Ask(kPolicy, &request, response);
}

int DivaAccess::DeleteSnapshot(uint32_t snapshotId, const CredentialsMsg& userCreds) {
  // The caller's credentials are sent, not the client's. With retryLater a kErrServerRetry makes
  // Call try another DIVA instead of returning it.
  constexpr DivaPolicy kPolicy{.procedure = diva::SnapshotRemoveProc,
                               .name = "SnapshotRemove",
                               .needsMaster = true,
                               .retryLater = true,
                               .maxNotReadySecs = 9};
  diva::SnapshotRemoveRequest request;
  request.set_snapshotid(snapshotId);
  *request.mutable_creds() = userCreds;
  diva::SnapshotRemoveResponse response;
  return Call(kPolicy, request, &response);
}

// ---- Users

Task<int> DivaAccess::GetUserInfoFromDIVA(Op& op, const std::string& username, uint32_t uid,
                                          bool givesUpSoon, currentUserInfo* user) {
  // retryAgain is off, so an ENOENT for an unknown user is final. Running out of DIVAs gives
  // EAGAIN, which keeps "no such user" apart from "nobody could say".
  const DivaPolicy policy{.procedure = diva::ResolveUserProc,
                          .name = "ResolveUser",
                          .anyCanAnswer = true,
                          .isAboutUser = true,
                          .retryLater = true,
                          .maxNotReadySecs = 9,
                          .givesUpSoon = givesUpSoon,
                          .endsWithEagain = true};
  diva::ResolveUserRequest request;
  // The name wins over the uid, which is used only when the name is empty.
  if (username.empty()) {
    request.set_uid(uid);
  } else {
    request.set_username(username);
  }
  diva::ResolveUserResponse response;
  if (int err = co_await Call(op, policy, request, &response)) co_return Unresolved(err);

  const CredentialsMsg& creds = response.creds();
  // A user without a uid or without a single group is of no use to the caller, and counts as
  // unknown. *user is not changed in that case.
  if (!creds.has_uid() || creds.gids().empty()) co_return ENOENT;
  user->userID = creds.uid();
  user->groups.assign(creds.gids().begin(), creds.gids().end());
  user->userName = creds.username();
  // Set only if the reply has one; otherwise a value already in *user stays.
  if (creds.has_encryptedimpersonationmsg()) {
    user->encryptedImpersonationMsg = creds.encryptedimpersonationmsg();
  }
  co_return 0;
}

int DivaAccess::GetUserCredsFromDIVA(const char* username, const char* groupname, uint32_t* uid,
                                     uint32_t* gid) {
  diva::ResolveCredsRequest request;
  request.mutable_creds()->set_uid(getuid());
  if (username) request.set_username(username);
  if (groupname) request.set_groupname(groupname);
  diva::ResolveCredsResponse response;
  // Nobody of that name: that won't change soon.
  const auto getStatus = [](google::protobuf::MessageLite* reply) {
    // The plain policy tries ENOENT again, which on a hard mount would go on without end for a
    // name that doesn't exist. Shown to Call as 0, it ends the request at once.
    const int status = StatusOf<diva::ResolveCredsResponse>(reply);
    return status == ENOENT ? 0 : status;
  };
  DivaPolicy policy = PlainDivaPolicy(DivaProgramId, diva::ResolveCredsProc, /*needsMaster=*/false);
  policy.anyCanAnswer = policy.isAboutUser = true;
  int err = Call(policy, request, &response, getStatus);
  // Reads the real status, which getStatus may have hidden from Call, so an unknown name still
  // comes back as ENOENT.
  if (err == 0) err = response.status();
  if (err != 0) return Unresolved(err);
  // Only the id whose name was given is written, so the pointer for the other may be null.
  if (username) *uid = response.uid();
  if (groupname) *gid = response.gid();
  return 0;
}

}  // namespace kivo::fs
