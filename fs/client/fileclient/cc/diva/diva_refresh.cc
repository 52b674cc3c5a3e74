// How the table of DIVAs stays up to date: from the clusters file, and from the DIVAs themselves.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/step_threads.h"
#include "fs/client/fileclient/cc/base/stop_wait.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/diva/util_key.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/cluster/diva_ip_port_info.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/errors.h"
#include "fs/common/export.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_binding.h"

KIVO_EXPORT std::atomic<bool> isHostStats_ = false;
KIVO_EXPORT std::atomic<bool> diva_flag = false;

namespace kivo::fs {

std::atomic<const char*> g_clusterConfFile = nullptr;

namespace {

// The override is looked at on each call, so a path set in g_clusterConfFile later on holds from
// the next check or reread.
std::string ClustersFile() {
  const char* ofHost = g_clusterConfFile;
  return ofHost ? ofHost : GetClusterConfFile();
}

// Gives -1 when the file cannot be examined. rereadDivaInfo only compares for inequality, so a
// file that vanishes or comes back counts as changed, too, and so does one with an older time.
int64_t getDivaConfFileMtime() {
  struct stat status;
  return stat(ClustersFile().c_str(), &status) == 0 ? status.st_mtime : -1;
}

// The part that both ways of asking share. AdoptNewDivas sends it as it is, while
// UpdateDivaInfoFile adds the root path and credentials.
diva::ContainerRootLookupRequest DivaListRequest(const std::string& clusterName) {
  diva::ContainerRootLookupRequest request;
  request.set_srcclustername(clusterName);
  request.set_wantdivaips(true);
  request.add_supportedfeatures(KivoClusterDefaults::default_instance().featureset62());
  request.set_ipv6support(true);
  return request;
}

// Takes the numeric hosts first, then the address messages. An entry without an address is dropped
// and takes up none of the 32 places. The result may be empty, in which case ListDivas leaves the
// DIVA out.
std::vector<IpAddr> AddressesOf(const IPPort& diva) {
  constexpr size_t kMaxIps = 32;
  std::vector<IpAddr> ips;
  const auto add = [&ips](const auto& address) {
    IpAddr ip;
    ip.CopyFrom(address);
    if (ip.has_address() && ips.size() < kMaxIps) ips.push_back(ip);
  };
  for (const uint32_t host : diva.hosts()) add(host);
  for (const IpAddrMsg& host : diva.hostipaddrs()) add(host);
  return ips;
}

// The DIVAs of a reply, as clients of that class reach them, the reachable ones first. Each port
// has an entry, next to those of the same DIVA.
std::vector<ListedDiva> ListDivas(const diva::ContainerRootLookupResponse& response,
                                  int clientClass) {
  std::vector<ListedDiva> reachable;
  std::vector<ListedDiva> unreachable;
  // Counts on across both lists and also for DIVAs that get no entry. Gaps do no harm, since the
  // table only compares these numbers for equality or takes their maximum.
  uint32_t divaIndex = 0;
  // The last ones are the unreachable ones.
  const auto list = [&](const auto& divas, int numUnreachable, bool onAllPorts) {
    for (int i = 0; i < divas.size(); ++i) {
      // With 5 DIVAs of which 2 are unreachable, indexes 0 to 2 are valid, 3 and 4 are not.
      const bool isValid = i < divas.size() - numUnreachable;
      ListedDiva diva{AddressesOf(divas[i]), 0, divaIndex++, isValid};
      const auto add = [&, &to = isValid ? reachable : unreachable](int port) {
        if (diva.ips.empty() || port <= 0 || port > UINT16_MAX) return;
        // Each list may grow to one more than DivaTabSz. That extra entry is how the check below
        // notices that something had to be left out: 51 reachable ones give the warning and are
        // cut to 50.
        if (to.size() > DivaTable::DivaTabSz) return;
        diva.port = port;
        to.push_back(diva);
      };
      // The additional ports go before the main one, so within a DIVA they are asked first unless
      // the table is shuffled.
      if (onAllPorts) std::ranges::for_each(divas[i].additionalports(), add);
      add(divas[i].port());
    }
  };
  if (clientClass & 1) list(response.ipports(), response.unreachableipports_size(), true);
  if (clientClass & 2) {
    list(response.externalipports(), response.unreachableextipports_size(), false);
  }

  // The unreachable ones must be at the end: the cut below then hits them first, and
  // DivaTable::Replace takes the first invalid entry as the border between the two groups.
  reachable.insert(reachable.end(), unreachable.begin(), unreachable.end());
  if (reachable.size() > DivaTable::DivaTabSz) {
    KTRACE(Cidcache, Warn, "DIVA lists more DIVAs than there is room for, keeping %d",
           DivaTable::DivaTabSz);
    reachable.resize(DivaTable::DivaTabSz);
  }
  return reachable;
}

// The addresses of all DIVAs lie one after another in divaIps, and divaIpsIdx holds pointers to
// where each DIVA's begin. The end of the last DIVA's is thus the end of all. The span points into
// `info`, which must outlive it.
std::span<const IpAddr> AllAddresses(const DivaIpPortInfo& info) {
  if (info.numDivas == 0) return {};
  const int last = info.numDivas - 1;
  return {info.divaIps, info.divaIpsIdx[last] + info.numIpsPerDiva[last]};
}

bool ShareAddress(std::span<const IpAddr> a, std::span<const IpAddr> b) {
  return std::ranges::any_of(a, [&](const IpAddr& x) {
    return std::ranges::any_of(b, [&](const IpAddr& y) { return x.Equals(y); });
  });
}

// Whether the one tells other processes as much as the other. Ports and the order don't matter.
bool SameDivas(const DivaIpPortInfo& a, const DivaIpPortInfo& b) {
  const auto ofA = AllAddresses(a);
  const auto ofB = AllAddresses(b);
  return a.numAdditionalIpPorts == b.numAdditionalIpPorts &&
         std::is_permutation(ofA.begin(), ofA.end(), ofB.begin(), ofB.end(),
                             [](const IpAddr& x, const IpAddr& y) { return x.Equals(y); });
}

}  // namespace

// The later members are built from client_, as `client` has been moved from by then, so client_
// must stay declared before them. The reread time is set so that the first kIfChangedOrOld call
// finds the table too old: checked at 1000, the sum in rereadDivaInfo is 999, which is less than
// any `now` from 1000 on.
DivaAccess::DivaAccess(Client client)
    : client_(std::move(client)),
      hoststats_(client_.clusterName, client_.addCredentials),
      divaConfFileLastMtime_(getDivaConfFileMtime()),
      divaConfLastCheckedTime_(NowSecs()),
      // The process may have read the file long ago.
      divaConfLastReReadTime_(divaConfLastCheckedTime_ - divaRereadPeriodInSec - 1) {}

// One binding stands for all addresses of a DIVA at one port. DivaTable recognizes entries by this
// pointer alone, so telling a known DIVA from a new one rests on getting the same pointer for the
// same addresses and port.
RpcBinding* DivaAccess::BindingTo(std::span<const IpAddr> ips, uint16_t port) const {
  constexpr uint32_t kFlags = 0x2b;
  RpcBindingRequest request;
  for (const IpAddr& ip : ips) ip.toIPAddress(request.add_ip());
  request.set_port(port);
  request.set_clustername(client_.clusterName);
  request.set_flags(kFlags);
  request.set_keytype(KeyForDiva());
  return RpcBinding::GetBindingTo(request);
}

// Fills the table from what the process has read at its start, without asking a DIVA. It doesn't
// lock divaMtx_, so the caller has to make sure that no other thread uses table_ meanwhile.
void DivaAccess::InitDivaBindings(const DivaIpPortInfo& info) {
  DivaIpPortInfo unreachable;
  UnreachableDivas(client_.isHostStatsLocal).Read(client_.clusterName, &unreachable);
  const auto addresses = [](const DivaIpPortInfo& divas, int i) {
    return std::span(divas.divaIpsIdx[i], divas.numIpsPerDiva[i]);
  };
  std::vector<RpcBinding*> last;  // at the ports that the file names

  // For 20 DIVAs with 3 additional ports each, min(4, 50 / 20) gives 2 ports per DIVA and 40
  // entries. The inner max avoids a division by zero when there is no DIVA.
  const int numDivas = std::min(info.numDivas, info.kMaxDivas);
  // All DIVAs have room, if not all their ports.
  const int numPorts =
      std::min(unreachable.numAdditionalIpPorts + 1, DivaTable::DivaTabSz / std::max(numDivas, 1));
  for (int i = 0; i < numDivas; ++i) {
    if (info.numIpsPerDiva[i] <= 0) continue;
    std::vector<RpcBinding*> bindings;
    for (int port = 0; port < numPorts; ++port) {
      // Additional ports are taken to follow the main one directly, since the file tells only how
      // many there are, not their numbers.
      RpcBinding* binding = BindingTo(addresses(info, i), info.divaPort[i] + port);
      if (!binding) continue;
      bindings.push_back(binding);
      // The file only tells the order: it adds no address.
      for (int j = 0; j < unreachable.numDivas; ++j) {
        if (unreachable.divaPort[j] == info.divaPort[i] + port &&
            ShareAddress(addresses(info, i), addresses(unreachable, j))) {
          last.push_back(binding);
        }
      }
    }
    // One call per DIVA gives all its ports the same divaIndex, by which MoveOn knows what else to
    // avoid when one of them fails.
    table_.AddDiva(bindings);
  }
  // Has to come before PutLast, or it would mix the unreachable ones in among the others again.
  if (ClientSettings().shuffleDivaBindings) table_.Shuffle();

  // With as many addresses as there are entries, no DIVA is better than the others.
  const size_t numIps = AllAddresses(unreachable).size();
  if (numIps == 0 || numIps == table_.entries().size()) return;
  table_.PutLast(last);
  diva_flag = true;
}

// ---- From the clusters file

bool DivaAccess::rereadDivaInfo(Reread when) {
  const int64_t modified = getDivaConfFileMtime();
  const uint32_t now = NowSecs();
  {
    // The lock covers only the decision. AdoptNewDivas locks divaMtx_ itself and waits for the
    // network, so rereadingDivaInfo_ keeps a second thread out instead; that one gets false at
    // once and doesn't wait.
    std::lock_guard lock(divaMtx_);
    divaConfLastCheckedTime_ = now;
    const bool isDue =
        when == Reread::kNow || modified != divaConfFileLastMtime_ ||
        (when == Reread::kIfChangedOrOld && divaConfLastReReadTime_ + divaRereadPeriodInSec < now);
    if (!isDue || rereadingDivaInfo_) return false;
    rereadingDivaInfo_ = true;
    // Noted before the file is read: if it changes during the reading, the next check sees another
    // time and reads it again. A caller that was turned away above leaves the old time, so the
    // change isn't lost.
    divaConfFileLastMtime_ = modified;
  }
  const bool adopted = AdoptNewDivas();
  std::lock_guard lock(divaMtx_);
  rereadingDivaInfo_ = false;
  divaConfLastReReadTime_ = now;
  return adopted;
}

// Asks those DIVAs of the file that the table lacks, one by one, and adds a DIVA only once it has
// answered. The first that also sends a list ends the search, as that list replaces the table.
// True if any was added.
bool DivaAccess::AdoptNewDivas() {
  KTRACE(Cidcache, Debug, "Rereading DIVA conf file");
  ClusterConfParser clusters(ClustersFile().c_str(), ClusterConfParser::Options::kSkip);
  const ClusterConfEntry* cluster = clusters.GetNextEntry();
  while (cluster && cluster->GetClusterName() != client_.clusterName) {
    cluster = clusters.GetNextEntry();
  }
  if (!cluster) {
    KTRACE(Cidcache, Err, "DIVA conf file doesn't have entry for the cluster %s",
           client_.clusterName.c_str());
    return false;
  }

  // Only traced: with no hosts the loop below does nothing, and the table stays as it was.
  if (cluster->GetDIVAHosts().empty()) {
    KTRACE(Cidcache, Err, "DIVA conf file has invalid entry for cluster %s",
           client_.clusterName.c_str());
  }

  const diva::ContainerRootLookupRequest request = DivaListRequest(client_.clusterName);
  bool adopted = false;
  for (const DIVAHost& host : cluster->GetDIVAHosts()) {
    RpcBinding* binding = BindingTo(host.GetIPs(), host.GetPort());
    {
      std::lock_guard lock(divaMtx_);
      if (table_.entries().size() == DivaTable::DivaTabSz) break;
      // A DIVA that is already known is not asked here, so when the file has nothing new this
      // costs no request.
      if (!binding || table_.Contains(binding)) continue;
    }
    if (client_.closing) break;

    // Look-ups wait for this, and the DIVAs that are known may be fine.
    diva::ContainerRootLookupResponse response;
    const int err =
        RpcThr::SendRequest(binding, DivaProgramId, diva::ContainerRootLookupProc, &request,
                            &response, {.timeoutSeconds = 3, .stop = StopsWith::Current()});
    if (err != 0) {
      KTRACE(Cidcache, Err, "Failed to reach new DIVA %s, error %s(%d)",
             binding->GetPeerSockAddr().c_str(), STRERROR(err), err);
      continue;
    }
    {
      // The lock was free during the request, so the table may have filled up since the check
      // above; AddDiva then returns false.
      std::lock_guard lock(divaMtx_);
      adopted |= table_.AddDiva({&binding, 1});
    }
    // The DIVA stays in the table even so, because it could be reached. The next host is asked for
    // the list.
    if (response.status() != 0) {
      KTRACE(Cidcache, Err, "ContainerLookup failed to DIVA: %s, error %s(%d)",
             binding->GetPeerSockAddr().c_str(), STRERROR(response.status()), response.status());
    } else if (!response.ipports().empty()) {
      (void)ProcessDIVAIPs(response, GetClientClass(response));  // the table is good in any case
      break;
    }
  }
  KTRACE(Cidcache, Debug,
         adopted ? "Updated DIVAs info for the cluster %s"
                 : "No new DIVAs found for the cluster %s, not updating DIVAs info",
         client_.clusterName.c_str());
  return adopted;
}

// ---- From the DIVAs

Task<int> DivaAccess::UpdateDivaInfo(Op& op) {
  // A thread may come here again in another operation.
  static thread_local char thisThread = 0;
  // Identifies who is updating. For an operation that blocks its thread this is the thread, so
  // that a nested one is recognized although it has another Op; otherwise it is the operation,
  // since its thread serves others as well.
  const void* self = &op;
  if (op.waits()) self = &thisThread;
  std::unique_lock lock(divaMtx_);
  if (divaInfoUpdater_ == self) co_return 0;  // the request for the list itself found no DIVA
  if (divaInfoUpdater_) {
    // An operation with a callback may need this very thread to get on.
    if (op.waits() && IsOnLookUpThread()) co_return 0;
    // Waits for the count to change, not for divaInfoUpdater_ to become null: another update may
    // have begun before this waiter wakes, and it would wait for that one, too. The result is 0
    // however the update went.
    const uint64_t update = numUpdates_;
    while (numUpdates_ == update) {
      if (int err = co_await WaitUnlessStopped(op, divaInfoUpdateCond_, lock)) co_return err;
    }
    co_return 0;
  }
  constexpr uint64_t kFreshMillis = 30'000;
  // An update at 100'000 serves callers up to 130'000; at 130'001 a new request goes out.
  if (NowMillis() - divaInfoUpdatedTime_ <= kFreshMillis) co_return 0;
  divaInfoUpdater_ = self;
  // Must be released here, since ProcessDIVAIPs locks divaMtx_ at the end of the update.
  lock.unlock();
  const int err = co_await UpdateDivaInfoFile(op, /*givesUpSoon=*/true);
  lock.lock();
  divaInfoUpdater_ = nullptr;
  // After a failure 0 makes the list look old, so the next caller tries again at once instead of
  // after 30 seconds.
  divaInfoUpdatedTime_ = err == 0 ? NowMillis() : 0;
  ++numUpdates_;
  divaInfoUpdateCond_.NotifyAll();
  co_return err;
}

// Blocks until done. Unlike UpdateDivaInfo it asks however fresh the list is, and doesn't register
// as the updater.
int DivaAccess::UpdateDivaInfoFile() {
  Op op;
  return op.Wait(UpdateDivaInfoFile(op, /*givesUpSoon=*/false));
}

Task<int> DivaAccess::UpdateDivaInfoFile(Op& op, bool givesUpSoon) {
  diva::ContainerRootLookupRequest request = DivaListRequest(client_.clusterName);
  request.set_rootpath(KivoClusterDefaults::default_instance().clusterrootname());
  {
    // The list is for everybody. To look a user up takes DIVAs, which may be what is missing.
    const ScopedIdentity asProcess(std::nullopt);
    // Without credentials the request still goes out. mutable_creds has already created the field,
    // so it has to be cleared lest an incomplete one be sent.
    if (client_.addCredentials(request.mutable_creds()) != 0) request.clear_creds();
  }

  const DivaPolicy policy{.procedure = diva::ContainerRootLookupProc,
                          .name = "DIVA request",
                          .retryAgain = !givesUpSoon,
                          .givesUpSoon = givesUpSoon,
                          .maxNotReady = 4,
                          .endsWithEagain = true};
  diva::ContainerRootLookupResponse response;
  if (int err = co_await Call(op, policy, request, &response)) co_return err;
  // Both calls may work with files, so they run within LookUp. The lambda may hold references, as
  // the coroutine keeps `response` alive until the co_await ends.
  co_return co_await LookUp(op, [&] { return ProcessDIVAIPs(response, GetClientClass(response)); });
}

// Tells which of the two lists suits this client: bit 1 for ipports, bit 2 for externalipports, 3
// for both. A list suits if the configuration names one of its DIVAs by address and main port. So
// if only an external address is named, the class is 2 and ListDivas leaves the internal ones out.
int DivaAccess::GetClientClass(const diva::ContainerRootLookupResponse& response) const {
  const auto classBy = [&response](const auto& names) {
    const auto isNamed = [&names](const IPPort& diva) {
      return std::ranges::any_of(AddressesOf(diva),
                                 [&](const IpAddr& ip) { return names(ip, diva.port()); });
    };
    return (std::ranges::any_of(response.ipports(), isNamed) ? 1 : 0) |
           (std::ranges::any_of(response.externalipports(), isNamed) ? 2 : 0);
  };
  const char* const name = client_.clusterName.c_str();
  int clientClass = 0;
  if (FCClusterConfParser* clusters = ccp) {
    clientClass = classBy(
        [&](const IpAddr& ip, int port) { return clusters->ClusterContainsIP(name, ip, port); });
  }
  if (clientClass != 0) return clientClass;
  // The DIVAs may have moved since the process read the file.
  ClusterConfParser file(ClustersFile().c_str(), ClusterConfParser::Options::kSkip);
  if (const ClusterConfEntry* cluster = file.FindEntry(name)) {
    clientClass =
        classBy([&](const IpAddr& ip, int port) { return cluster->ContainsIP(ip, port); });
  }
  // The last resort when neither source names a listed DIVA. If this is 0 as well, ListDivas
  // returns nothing and the table is kept.
  return clientClass != 0 ? clientClass : client_.addressClass.load();
}

int DivaAccess::ProcessDIVAIPs(const diva::ContainerRootLookupResponse& response, int clientClass) {
  std::vector<ListedDiva> divas = ListDivas(response, clientClass);
  if (divas.empty()) return 0;
  hoststats_.updateDivaHoststatsInfo(divas);
  // The bindings are made before the lock is taken, and must be there for Replace, which finds the
  // old entries again by them.
  for (ListedDiva& diva : divas) diva.binding = BindingTo(diva.ips, diva.port);
  {
    std::lock_guard lock(divaMtx_);
    table_.Replace(&divas, ClientSettings().shuffleDivaBindings);
    divaInfoUpdatedTime_ = NowMillis();
  }

  // Has to follow Replace, which also marks as invalid what has failed in this process. Those are
  // thus passed on to other processes along with what the DIVA itself reported.
  DivaIpPortInfo unreachable;
  for (const ListedDiva& diva : divas) {
    if (!diva.isValid) unreachable.AddDiva(diva.ips, diva.port);
  }
  for (const IPPort& diva : response.ipports()) {
    if (diva.additionalports().empty()) continue;
    // The first DIVA with additional ports speaks for all. At most 49, so that together with the
    // main port, which InitDivaBindings adds, one DIVA fits into the table.
    unreachable.numAdditionalIpPorts =
        std::min(diva.additionalports_size(), DivaTable::DivaTabSz - 1);
    break;
  }
  return PersistUnreachableDivas(unreachable);
}

// Leaves the file alone when it would say the same. The result concerns only the file:
// ProcessDIVAIPs has replaced the table by then.
int DivaAccess::PersistUnreachableDivas(const DivaIpPortInfo& unreachable) {
  const UnreachableDivas file(client_.isHostStatsLocal);
  DivaIpPortInfo before;
  file.Read(client_.clusterName, &before);
  if (SameDivas(before, unreachable)) return 0;
  // The service itself must not ask itself.
  const bool isHostStats = client_.isHostStats || isHostStats_;
  if (client_.isHostStatsLocal && !isHostStats) {
    return hoststats_.WriteDivaInfoToFile(file.DivaInfoFileModTime());
  }
  return file.Write(client_.clusterName, unreachable);
}

}  // namespace kivo::fs
