// What this host is: its virtual addresses and its roles in the cluster.

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include <cstring>
#include <memory>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/net/ipaddr.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {
namespace {

// In host byte order. The caller must have checked for AF_INET, since the cast does not.
uint32_t Ipv4(const sockaddr* address) {
  return ntohl(reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr);
}

}  // namespace

// On failure the list stays as it was, and the caller is not told.
void KivClient::GetVipInterfaces(ListInterfaceInfo* list, bool s3Vip) {
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) {
    KTRACE(Client, Err, "getifaddrs failed: err=%s", strerror(errno));
    return;
  }
  const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> owner(first, freeifaddrs);
  for (const ifaddrs* at = first; at; at = at->ifa_next) {
    // A virtual address stands on an alias of its device; those of the object store are marked.
    if (!at->ifa_addr || at->ifa_addr->sa_family != AF_INET || !at->ifa_netmask) continue;
    // With s3Vip false, "eth0:1" is listed and "eth0:~mc1" is not; with true it is the other way
    // round. Plain "eth0" is never listed.
    if (!strchr(at->ifa_name, ':') || (strstr(at->ifa_name, ":~mc") != nullptr) != s3Vip) continue;
    InterfaceInfo* device = list->add_devices();
    device->set_devicename(at->ifa_name);
    device->set_ip(Ipv4(at->ifa_addr));
    device->set_netmask(Ipv4(at->ifa_netmask));
    device->set_alias(true);
  }
}

// Borrows the message of a registration to have it filled in, then appends its devices to what the
// list already holds.
void KivClient::GetInterfaces(ListInterfaceInfo* list) const {
  diva::FileServerRegisterRequest request;
  cidCache_->PopulateDeviceInfo(&request);
  list->mutable_devices()->MergeFrom(request.devices());
}

bool KivClient::IsHostStatsLocal() {
  return access(InstallPath("/roles/fileserver").c_str(), F_OK) == 0 ||
         access(InstallPath("/roles/nfs").c_str(), F_OK) == 0;
}

// Other bits of class_ are masked out, and with neither address bit set the internal addresses are
// used.
IPType KivClient::getIPType() const {
  const int type = class_ & INTERNAL_EXTERNAL_BOTH;
  return type == 0 ? INTERNAL_ONLY : static_cast<IPType>(type);
}

int KivClient::GetPhysMemMb() {
  struct sysinfo host;
  sysinfo(&host);
  // Adding half a MiB before the shift rounds to the nearest: 1000.6 MiB gives 1001. The product
  // is made in 64 bits, as totalram may be narrower.
  return static_cast<int>((uint64_t{host.totalram} * host.mem_unit + (512 << 10)) >> 20);
}

void KivClient::AddIpsToCache(uint32_t cid, std::span<const IpAddr> ips,
                              std::span<const uint16_t> ports, const char* ctx) {
  // Empty lists, or lists of different lengths, are ignored without an error.
  if (!ips.empty() && ips.size() == ports.size()) cidCache_->AddEntriesForCid(cid, ips, ports, ctx);
}

}  // namespace kivo::fs
