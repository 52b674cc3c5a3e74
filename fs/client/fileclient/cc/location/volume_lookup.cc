// Volumes are looked up by name at the location service.
#include <cerrno>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/container_table.h"
#include "fs/client/fileclient/cc/location/topology.h"
#include "fs/client/fileclient/cc/location/volume_names.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {
namespace {

// LookUpVolume works on a copy of this, because awaitsStart differs from call to call.
constexpr DivaPolicy kRootLookup{.procedure = diva::ContainerRootLookupProc,
                                 .name = "ContainerRootLookup",
                                 .anyCanAnswer = true,
                                 .hurries = true};

}  // namespace

// The blocking form: it makes an operation of its own and waits until the task below has run to
// its end.
int CidCache::GetCidForVolume(const std::string& volname, VolLinkAttributeType vtype,
                              uint32_t* volcid, const AttrMsg* volLinkAttr, const Fid* from,
                              bool* fromVolCache) {
  Op op(client_);
  return op.Wait(GetCidForVolume(op, volname, vtype, volcid, volLinkAttr, from, fromVolCache));
}

Task<int> CidCache::GetCidForVolume(Op& op, const std::string& volname, VolLinkAttributeType vtype,
                                    uint32_t* volcid, const AttrMsg* volLinkAttr, const Fid* from,
                                    bool* fromVolCache) {
  if (vtype < VolLinkAttrTypeDefault || vtype > VolLinkAttrTypeMirror) {
    KTRACE(Cidcache, Err,
           "Volume Link to %s, failing with error %s(%d), has unknown vollink type %d",
           volname.c_str(), STRERROR(ENOENT), ENOENT, vtype);
    co_return ENOENT;
  }
  // Within a mirror a link leads to the mirror of the other volume, unless it says otherwise.
  std::optional<std::string> mirrorOf;
  // An empty string asks for a mirror without naming a source cluster. That is a different key in
  // volumes_ from no value at all, which means the volume itself.
  if (vtype == VolLinkAttrTypeMirror) mirrorOf.emplace();
  // A writable link leads to the volume itself wherever it lies, so the container that holds the
  // link need not be looked up.
  if (from && from->cid != 0 && vtype != VolLinkAttrTypeWritable) {
    LockedEntry entry;
    if (int err = co_await AllocateAndFillEntry(op, LocatedCid(from->cid), false, &entry)) {
      co_return err;
    }
    // The source cluster of the link's container replaces the empty string, so the mirror asked
    // for comes from the same cluster as the one the link is in.
    if (mirrorOf || entry->isMirror) mirrorOf = entry->srcCluster;
  }
  uint64_t linkMillis = 0;
  if (volLinkAttr) {
    // The time is brought to milliseconds, with ten husec to each: 100 sec and 25 husec give
    // 100002. A result of 0 counts as no link time further down.
    linkMillis = volLinkAttr->mtime().sec() * uint64_t{1000} + volLinkAttr->mtime().husec() / 10;
  }
  const auto find = [&] {
    return GetCidForVolume(op, volname, mirrorOf, linkMillis, false, volcid, fromVolCache);
  };
  // The lambda refers to locals of this coroutine, so the task is awaited here, which keeps them
  // alive, and not handed on.
  co_return co_await op.ForAll(find);
}

Task<int> CidCache::GetCidForVolume(Op& op, const std::string& volname,
                                    const std::optional<std::string>& mirrorOf, uint64_t linkMillis,
                                    bool opening, uint32_t* volcid, bool* fromVolCache) {
  uint32_t cid = 0;
  // Read once, so that a change of dontCache_ during the call cannot part Lookup from its
  // LookedUp.
  const bool isKept = !client_.dontCache_;  // else each asks for itself, and none waits for others
  if (isKept) {
    if (int err = co_await volumes_->Lookup(op, volname, mirrorOf, linkMillis, &cid)) co_return err;
  }
  if (cid != 0) {
    *volcid = cid;
    // Set on a hit and otherwise left alone, so the caller has to start it as false.
    if (fromVolCache) *fromVolCache = true;
    co_return 0;
  }
  const int err = co_await LookUpVolume(op, volname, mirrorOf, opening, &cid);
  // Needed after a failure too: Lookup left an entry with cid 0 that others wait on, and only this
  // call ends it. On each failure of LookUpVolume cid is 0, which removes the entry and lets a
  // waiter try for itself.
  if (isKept) volumes_->LookedUp(volname, mirrorOf, linkMillis, cid);
  if (err == 0) *volcid = cid;
  co_return err;
}

Task<int> CidCache::LookUpVolume(Op& op, const std::string& volname,
                                 const std::optional<std::string>& mirrorOf, bool opening,
                                 uint32_t* volcid) {
  diva::ContainerRootLookupRequest request;
  request.set_rootpath(volname);
  request.set_wantmirror(mirrorOf.has_value());
  // An empty name stays out of the request; wantmirror alone then says that a mirror is wanted.
  if (mirrorOf && !mirrorOf->empty()) request.set_srcclustername(*mirrorOf);
  // The reply brings the client's place only on request, so it is asked for along with a volume
  // once the known one is missing or too old.
  request.set_wantclienttopo(PlaceIsOld());
  if (opening) {
    request.set_needzkinfo(true);
    request.set_wantdivaips(true);
  }
  request.add_supportedfeatures(KivoClusterDefaults::default_instance().featureset62());
  request.set_ipv6support(true);
  if (opening) {
    // The thread's user may be another cluster's, and need this one to be looked up.
    const ScopedIdentity asProcess(std::nullopt);
    if (int err = client_.AddCredentials(request.mutable_creds())) co_return err;
  } else if (int err = op.AddCredentials(request.mutable_creds())) {
    co_return err;
  }

  KTRACE(Cidcache, Debug, "Requesting Volume %s srcCluster %s wantMirror %d", volname.c_str(),
         mirrorOf ? mirrorOf->c_str() : "null", mirrorOf.has_value());
  diva::ContainerRootLookupResponse response;
  DivaPolicy policy = kRootLookup;
  policy.awaitsStart = opening;
  Task<int> call = divas_->Call(op, policy,
                                {&request, &response, &StatusOf<diva::ContainerRootLookupResponse>,
                                 opening ? nullptr : request.mutable_creds()});
  if (int err = co_await std::move(call)) {
    static std::atomic<bool> printOnceFlag = true;  // callers try names that need not exist
    // The exchange lets one caller in the whole process through, even when several fail at once.
    if (printOnceFlag.exchange(false)) {
      KTRACE(Cidcache, Err, "Lookup of volume %s failed for DIVA, error %d, wantMirror %d",
             volname.c_str(), err, mirrorOf.has_value());
    }
    // Callers see the passing state as EAGAIN and not as a missing process.
    co_return err == ESRCH ? EAGAIN : err;  // the DIVAs are starting
  }

  if (opening && !response.ipports().empty()) {
    const int flags = divas_->GetClientClass(response);
    // The table is good even if no file tells of it.
    (void)co_await LookUp(op, [&] { return divas_->ProcessDIVAIPs(response, flags); });
    KTRACE(Cidcache, Info, "Setting client class, flags are %d", flags);
    client_.class_ = flags;
  }
  if (!response.zkconnectstring().empty()) client_.KeepZkConnectString(response.zkconnectstring());
  if (response.has_clienttopo()) {
    KTRACE(Cidcache, Debug, "Setting myTopology to %s ", response.clienttopo().c_str());
    // This comes before the mirrors are sorted, so that even the first reply is ranked by the
    // place it has just brought.
    std::lock_guard lock(placeMutex_);
    place_ = {response.clienttopo(), NowSecs()};
  }

  Topology::SortMirrorContainers(&response, myTopology());
  // After the sort the first mirror is the one to use. A reply without mirrors falls back to the
  // plain container, and if that is absent too, protobuf yields an empty message whose id is 0.
  const diva::ContainerInfo& info =
      response.mirrorcontainers().empty() ? response.container() : response.mirrorcontainers(0);
  *volcid = info.containerid();
  if (*volcid == 0) co_return ENODEV;
  // The reply also tells where the container lies, so it is passed on here under the container's
  // number, along with whether it may be a mirror and of which cluster.
  AddContainerInfo(*volcid, info,
                   {.name = "ContainerRootLookup",
                    .mayBeMirror = response.ismirror(),
                    .srcCluster = response.srcclustername()});
  co_return 0;
}

void CidCache::AddVolumeEntry(const std::string& volname, uint32_t cid) {
  volumes_->Add(volname, cid);
}
void CidCache::RemoveVolume(const std::string& volname) { volumes_->Remove(volname); }
void CidCache::MarkVolumeStale(const std::string& volname, uint32_t cid) {
  volumes_->MarkStale(volname, cid);
}

// Returns a copy, because another lookup may replace place_ as soon as the lock is released.
std::string CidCache::myTopology() const {
  std::lock_guard lock(placeMutex_);
  return place_.topology;
}

bool CidCache::PlaceIsOld() const {
  // Copied once, so that the test for 0 and the sum see the same value. The 64 bits keep the sum
  // from wrapping.
  const uint64_t lifetime = lifetimeSecs_;
  std::lock_guard lock(placeMutex_);
  // A lifetime of 0 means that a known place never gets old. With a lifetime of 60, a place learnt
  // at second 1000 is asked for again from second 1061 on.
  return place_.topology.empty() || (lifetime != 0 && place_.lastRefreshed + lifetime < NowSecs());
}

}  // namespace kivo::fs
